// The x and the y derivative of an image with borders in one pass, and with them the length and the angle
// of the gradient. GradientVectorGetBufferSize tells the size of the work buffer.
//
// Sobel's dx falls toward the right, Scharr's rises; dy rises downwards for both, and the angle is
// atan2(dy, dx). An output that is not wanted is null. The norm is only looked at if the magnitude is wanted.
// The border is checked first, and the size and the mask last.
#pragma once

#include "filters/derivatives/derivatives.h"

namespace kel {

// Type is kelDiffFilterSobel or kelDiffFilterScharr, the latter for 3x3 only.
template <KelDiffFilterType Type, class T>
KelResult gradientBorder(const T* src, int32_t srcStep, filters::DerivativeOf<T>* dx, int32_t dxStep,
                         filters::DerivativeOf<T>* dy, int32_t dyStep, filters::DerivativeOf<T>* magnitude,
                         int32_t magnitudeStep, float* angle, int32_t angleStep, KelSize region, KelMaskCode mask,
                         KelGradientNorm norm, KelBorderKind border, T borderValue, uint8_t* buffer);

inline constexpr auto& GradientVectorSobelBorder_8u16s_C1R = gradientBorder<kelDiffFilterSobel, uint8_t>;
inline constexpr auto& GradientVectorScharrBorder_8u16s_C1R = gradientBorder<kelDiffFilterScharr, uint8_t>;
inline constexpr auto& GradientVectorSobelBorder_32f_C1R = gradientBorder<kelDiffFilterSobel, float>;
inline constexpr auto& GradientVectorScharrBorder_32f_C1R = gradientBorder<kelDiffFilterScharr, float>;

}  // namespace kel
