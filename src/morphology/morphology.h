// What all of morphology shares.
#pragma once

#include "core/border.h"
#include "kelcv/morphology.h"

// What callers keep for the 64-bit interface, at any address: the mask as images of bytes and more need it, and as
// images of bits do. Both lie behind it.
struct KelMorphSpecL {
  KelMorphSpec* mask;
  KelMorphBitSpec* bits;
};

namespace kel::morphology {

enum class Op { Dilate, Erode };
constexpr Op opposite(Op op) { return op == Op::Dilate ? Op::Erode : Op::Dilate; }

}  // namespace kel::morphology
