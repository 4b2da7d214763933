// The x and the y derivative of an image with borders in one pass, and with them the length and the angle
// of the gradient. Of all this, only the size of the work buffer is asked for by others.
//
// Sobel's dx falls toward the right, Scharr's rises; dy rises downwards for both, and the angle is
// atan2(dy, dx). An output that is not wanted is null. The norm is only looked at if the magnitude is wanted.
#pragma once

#include "filters/derivatives/derivatives.h"

namespace kel::filters {

// Type is kelDiffFilterSobel or kelDiffFilterScharr, the latter for 3x3 only.
template <KelDiffFilterType Type, class T>
KelResult gradientBorder(const T* src, int32_t srcStep, DerivativeOf<T>* dx, int32_t dxStep, DerivativeOf<T>* dy,
                         int32_t dyStep, DerivativeOf<T>* magnitude, int32_t magnitudeStep, float* angle,
                         int32_t angleStep, KelSize region, KelMaskCode mask, KelGradientNorm norm,
                         KelBorderKind border, T borderValue, uint8_t* buffer);

inline constexpr auto& GradientVectorSobelBorder_8u16s_C1R = gradientBorder<kelDiffFilterSobel, uint8_t>;
inline constexpr auto& GradientVectorScharrBorder_8u16s_C1R = gradientBorder<kelDiffFilterScharr, uint8_t>;
inline constexpr auto& GradientVectorSobelBorder_32f_C1R = gradientBorder<kelDiffFilterSobel, float>;
inline constexpr auto& GradientVectorScharrBorder_32f_C1R = gradientBorder<kelDiffFilterScharr, float>;

// The work buffer in bytes, for sources of 8, 16 or 32 bits and one or three channels.
KelResult GradientVectorGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind type, int32_t channels, int* size);

}  // namespace kel::filters
