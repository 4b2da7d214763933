// The masks of operations that are made of a dilation and an erosion: the caller's and the same turned by 180 degrees.
#pragma once

#include <type_traits>

#include "kelcv/morphology.h"
#include "morphology/morphology.h"

namespace kel {

// What a KelMorphAdvSpec or KelMorphAdvSpecL begins with. Callers keep it at any address, so it is read with load().
struct MaskPair {
  const void* mask;    // a KelMorphSpec or KelMorphBitSpec, in the 64-bit interface a KelMorphSpecL
  const void* second;  // the one for the second step
  const void* turned;
  int32_t keepsNegative;  // 64-bit top-hats and black-hats don't raise negative results to 0
};

}  // namespace kel
