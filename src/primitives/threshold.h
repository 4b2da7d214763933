#pragma once

#include "core/rows.h"

namespace kel {

// Copies a region and replaces by `value` every pixel above the threshold, in place or not. Checked are pointers, the
// size, and steps below 1.
KelResult ThresholdAbove_8u_C1R(const uint8_t* pSrc, int32_t srcStep, uint8_t* pDst, int32_t dstStep, KelSize size,
                                uint8_t threshold, uint8_t value);
KelResult ThresholdAbove_16u_C1R(const uint16_t* pSrc, int32_t srcStep, uint16_t* pDst, int32_t dstStep, KelSize size,
                                 uint16_t threshold, uint16_t value);

}  // namespace kel
