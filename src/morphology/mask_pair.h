// The masks of operations that are made of a dilation and an erosion: the caller's and the same turned by 180 degrees.
#pragma once

#include <cstdint>

namespace kel::morphology {

// What a KelMorphAdvSpec (of masks KelMorphSpec or KelMorphBitSpec) and a KelMorphAdvSpecL (of KelMorphSpecL) begin
// with. Callers keep them at any address, so they are read with load().
template <class Spec> struct MaskPair {
  const Spec* mask;
  const Spec* second;  // the one for the second step
  const Spec* turned;
  int32_t keepsNegative;  // 64-bit top-hats and black-hats don't raise negative results to 0
};

}  // namespace kel::morphology
