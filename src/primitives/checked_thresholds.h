// Thresholds behind checks.
#pragma once

#include "core/rows.h"

namespace kel {

// Copies a region and replaces by `value` every pixel above the threshold, in place or not. After the size, steps are
// checked: they must be 1 at least.
KelResult ThresholdAbove_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, KelSize size,
                                uint8_t threshold, uint8_t value);
KelResult ThresholdAbove_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep, KelSize size,
                                 uint16_t threshold, uint16_t value);

enum KelCmpOp : int32_t { kelCmpLess = 0, kelCmpGreater = 4 };

// Elements on one side of the level (LT: the lesser ones) become the level, and so does every NaN; in place or not.
// The side is checked last.
KelResult Threshold_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, KelSize size, float level,
                            KelCmpOp side);
KelResult ThresholdLT_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, KelSize size,
                              float level);
KelResult ThresholdLT_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep, KelSize size,
                              int16_t level);
KelResult Threshold_32f(const float* src, float* dst, int32_t n, float level, KelCmpOp side);
KelResult ThresholdLT_32f(const float* src, float* dst, int32_t n, float level);

}  // namespace kel
