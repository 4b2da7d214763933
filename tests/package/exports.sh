#!/bin/sh
# The shared library exports what its headers declare, nothing but names out of the library's list,
# calls its own functions and no one else's, and needs no C++ runtime.
set -eu
library=$1 headers=$2
names=$(dirname "$0")/names.txt
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

nm -D --defined-only "$library" | awk '{print $3}' | sort >"$work/exported"
cat "$headers"/kelcv/*.h | grep -oE '\bkel(i|cv)[A-Z][A-Za-z0-9_]*\(' | tr -d '(' | sort -u >"$work/declared"
sort "$names" >"$work/names"

fail=0
complain() {
  [ -s "$work/found" ] || return 0
  echo "$1" && sed 's/^/  /' "$work/found" && fail=1
}
comm -23 "$work/exported" "$work/names" >"$work/found" && complain 'exported, but not a name of the library:'
comm -23 "$work/exported" "$work/declared" >"$work/found" && complain 'exported, but not declared in a header:'
comm -13 "$work/exported" "$work/declared" >"$work/found" && complain 'declared, but not exported:'
{ nm "$library" | grep -q ' [tT] DllMain$' || echo DllMain; } >"$work/found" && complain 'missing, the entry routine:'
readelf -Wr "$library" | grep -o ' kel[A-Za-z0-9_]*' >"$work/found" && complain 'called through the dynamic linker:'
readelf -d "$library" | grep 'NEEDED.*libstdc++' >"$work/found" && complain 'needs the C++ runtime:'
[ -s "$work/exported" ] || { echo 'exports nothing' && fail=1; }
exit $fail
