#!/bin/sh
# Whatever the project around it asks for, the library is compiled in the same way.
set -eu
cmake=$1 build=$2 source=$3 compiler=$4 flags=$5
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

cat >"$work/CMakeLists.txt" <<TEXT
cmake_minimum_required(VERSION 3.21)
project(surroundings C CXX)
add_subdirectory("$source" kelcv)
TEXT
"$cmake" -S "$work" -B "$work/build" -G Ninja -DCMAKE_CXX_COMPILER="$compiler" -DCMAKE_BUILD_TYPE=Release \
  -DCMAKE_CXX_FLAGS="$flags -ffast-math" -DCMAKE_UNITY_BUILD=ON >/dev/null
# One file will do. It is full of what fast mathematics would change.
object=CMakeFiles/kelcv_objects.dir/src/distance/euclidean.cpp.o
"$cmake" --build "$work/build" --target "kelcv/$object" >/dev/null
cmp "$work/build/kelcv/$object" "$build/$object"
