// Sobel and Scharr derivatives of images with borders, and the sizes of their work buffers.
//
// All filters take source and step, destination and step, region, mask, border, border value and work
// buffer. The y derivatives rise downwards; of x there are both signs. Floats may be filtered in place,
// with equal steps; the last bits of the result can differ then.
#pragma once

#include <type_traits>

#include "kelcv/types.h"

namespace kel {

template <class T> using DerivativeOf = std::conditional_t<sizeof(T) == 1, int16_t, T>;

// Type is kelDiffFilterSobel or kelDiffFilterScharr, the latter for 3x3 only; X is the direction in which the
// x derivative rises, or 0 for the y derivative.
template <KelDiffFilterType Type, int X, class T>
KelResult derivativeBorder(const T* src, int32_t srcStep, DerivativeOf<T>* dst, int32_t dstStep, KelSize region,
                           KelMaskCode mask, KelBorderKind border, T borderValue, uint8_t* buffer);

inline constexpr auto& FilterSobelDxBorder_32f_C1R = derivativeBorder<kelDiffFilterSobel, 1, float>;
inline constexpr auto& FilterSobelNegDxBorder_32f_C1R = derivativeBorder<kelDiffFilterSobel, -1, float>;
inline constexpr auto& FilterSobelDyBorder_32f_C1R = derivativeBorder<kelDiffFilterSobel, 0, float>;
inline constexpr auto& FilterScharrDxBorder_32f_C1R = derivativeBorder<kelDiffFilterScharr, 1, float>;
inline constexpr auto& FilterScharrDyBorder_32f_C1R = derivativeBorder<kelDiffFilterScharr, 0, float>;

inline constexpr auto& FilterSobelDxBorder_8u16s_C1R = derivativeBorder<kelDiffFilterSobel, 1, uint8_t>;
inline constexpr auto& FilterSobelNegDxBorder_8u16s_C1R = derivativeBorder<kelDiffFilterSobel, -1, uint8_t>;
inline constexpr auto& FilterSobelDyBorder_8u16s_C1R = derivativeBorder<kelDiffFilterSobel, 0, uint8_t>;
inline constexpr auto& FilterScharrDxBorder_8u16s_C1R = derivativeBorder<kelDiffFilterScharr, 1, uint8_t>;
inline constexpr auto& FilterScharrDyBorder_8u16s_C1R = derivativeBorder<kelDiffFilterScharr, 0, uint8_t>;

// The work buffer of these filters in bytes, for types 32f to 32f, 8u to 16s and 16s to 16s.
KelResult FilterDerivBorderGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind srcType, KelDataKind dstType,
                                         int32_t channels, int32_t* size);
KelResult FilterDerivBorderGetBufferSizeNo16s(KelSize region, KelMaskCode mask, KelDataKind srcType,
                                              KelDataKind dstType, int32_t channels, int32_t* size);
KelResult FilterScharrBorderGetBufferSize(KelSize region, KelMaskCode mask, KelDataKind srcType, KelDataKind dstType,
                                          int32_t channels, int32_t* size);

}  // namespace kel
