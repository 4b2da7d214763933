// Sobel and Scharr derivatives of images with borders, and the sizes of their work buffers.
//
// All filters take source and step, destination and step, region, mask, border, border value and work
// buffer. The y derivatives rise downwards; of x there are both signs. Floats may be filtered in place,
// with equal steps; the last bits of the result can differ then.
#pragma once

#include <type_traits>

#include "kelcv/types.h"

namespace kel::filters {

template <class T> using DerivativeOf = std::conditional_t<sizeof(T) == 1, int16_t, T>;

// X is the direction in which an x derivative rises, or 0 for a y derivative. Masks are 3x3, and 5x5 for Sobel.
enum class Derivative {
  Sobel,
  Scharr,
  Prewitt,
  SecondSobel,  // of second order
  Diagonal,     // a pixel less its upper left (X = -1) or upper right neighbour
};
template <Derivative Kind, int X, class T>
KelResult derivativeBorder(const T* src, int32_t srcStep, DerivativeOf<T>* dst, int32_t dstStep, KelSize region,
                           KelMaskCode mask, KelBorderKind border, T borderValue, uint8_t* buffer);

inline constexpr auto& FilterSobelDxBorder_32f_C1R = derivativeBorder<Derivative::Sobel, 1, float>;
inline constexpr auto& FilterSobelNegDxBorder_32f_C1R = derivativeBorder<Derivative::Sobel, -1, float>;
inline constexpr auto& FilterSobelDyBorder_32f_C1R = derivativeBorder<Derivative::Sobel, 0, float>;
inline constexpr auto& FilterScharrDxBorder_32f_C1R = derivativeBorder<Derivative::Scharr, 1, float>;
inline constexpr auto& FilterScharrDyBorder_32f_C1R = derivativeBorder<Derivative::Scharr, 0, float>;

inline constexpr auto& FilterSobelDxBorder_8u16s_C1R = derivativeBorder<Derivative::Sobel, 1, uint8_t>;
inline constexpr auto& FilterSobelNegDxBorder_8u16s_C1R = derivativeBorder<Derivative::Sobel, -1, uint8_t>;
inline constexpr auto& FilterSobelDyBorder_8u16s_C1R = derivativeBorder<Derivative::Sobel, 0, uint8_t>;
inline constexpr auto& FilterScharrDxBorder_8u16s_C1R = derivativeBorder<Derivative::Scharr, 1, uint8_t>;
inline constexpr auto& FilterScharrDyBorder_8u16s_C1R = derivativeBorder<Derivative::Scharr, 0, uint8_t>;

// No exported function stands on these.
inline constexpr auto& DerivPrewittNegDx_32f_C1 = derivativeBorder<Derivative::Prewitt, -1, float>;
inline constexpr auto& DerivPrewittDy_32f_C1 = derivativeBorder<Derivative::Prewitt, 0, float>;
inline constexpr auto& DerivDiagUpLeft_32f_C1 = derivativeBorder<Derivative::Diagonal, -1, float>;
inline constexpr auto& DerivDiagUpRight_32f_C1 = derivativeBorder<Derivative::Diagonal, 1, float>;
inline constexpr auto& DerivSecondDx_32f_C1 = derivativeBorder<Derivative::SecondSobel, 1, float>;
inline constexpr auto& DerivSecondDy_32f_C1 = derivativeBorder<Derivative::SecondSobel, 0, float>;

inline constexpr auto& DerivPrewittNegDx_8u16s_C1 = derivativeBorder<Derivative::Prewitt, -1, uint8_t>;
inline constexpr auto& DerivPrewittDy_8u16s_C1 = derivativeBorder<Derivative::Prewitt, 0, uint8_t>;
inline constexpr auto& DerivDiagUpLeft_8u16s_C1 = derivativeBorder<Derivative::Diagonal, -1, uint8_t>;
inline constexpr auto& DerivDiagUpRight_8u16s_C1 = derivativeBorder<Derivative::Diagonal, 1, uint8_t>;
inline constexpr auto& DerivSecondDx_8u16s_C1 = derivativeBorder<Derivative::SecondSobel, 1, uint8_t>;
inline constexpr auto& DerivSecondDy_8u16s_C1 = derivativeBorder<Derivative::SecondSobel, 0, uint8_t>;

// The work buffer of these filters in bytes, for types 32f to 32f, 8u to 16s and 16s to 16s.
KelResult FilterDerivBorderGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind srcType, KelDataKind dstType,
                                         int32_t channels, int* size);
KelResult FilterScharrBorderGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind srcType, KelDataKind dstType,
                                          int32_t channels, int* size);
// No exported function stands on this one.
KelResult FilterDerivBorderGetBufferSizeNo16s(KelSize region, KelMaskCode mask, KelDataKind srcType,
                                              KelDataKind dstType, int32_t channels, int* size);

// What both derivatives in one pass take, with the length and the angle of the gradient: for sources of 8, 16 or 32
// bits and one or three channels.
KelResult GradientVectorGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind type, int32_t channels, int* size);

}  // namespace kel::filters
