// Zeroing, filling and copying, of ranges and of image regions. The order of the arguments is (source or value,
// destination, count).
#pragma once

#include "core/memory.h"

namespace kel {

// --- Ranges ---

inline void ZeroKernel_8u(void* dst, int64_t bytes) { std::memset(dst, 0, size_t(bytes)); }
inline void CopyKernel_8u(const void* src, void* dst, int64_t bytes) { std::memcpy(dst, src, size_t(bytes)); }

KelResult Zero_8u(uint8_t* dst, int32_t n);
KelResult Zero_16s(int16_t* dst, int32_t n);
KelResult Zero_32f(float* dst, int32_t n);

KelResult Copy_8u(const uint8_t* src, uint8_t* dst, int32_t n);
KelResult Copy_16u(const uint16_t* src, uint16_t* dst, int32_t n);
KelResult Copy_32f(const float* src, float* dst, int32_t n);

KelResult Set_8u(uint8_t value, uint8_t* dst, int32_t n);
KelResult Set_32f(float value, float* dst, int32_t n);
void Set_32s(int32_t value, int32_t* dst, int64_t n);
void Set_64f(double value, double* dst, int64_t n);

// --- Image regions: any step works, negative ones too ---

KelResult Set_8u_C1R(uint8_t value, uint8_t* dst, int32_t dstStep, KelSize size);
KelResult Set_16u_C1R(uint16_t value, uint16_t* dst, int32_t dstStep, KelSize size);

// Source and destination must not overlap.
template <class T, int Channels, class Size = KelSize>
KelResult copyRegion(const T* src, decltype(Size::width) srcStep, T* dst, decltype(Size::width) dstStep, Size size);

inline constexpr auto& Copy_8u_C1R = copyRegion<uint8_t, 1>;
inline constexpr auto& Copy_8u_C3R = copyRegion<uint8_t, 3>;
inline constexpr auto& Copy_16u_C1R = copyRegion<uint16_t, 1>;
inline constexpr auto& Copy_16u_C3R = copyRegion<uint16_t, 3>;
inline constexpr auto& Copy_16u_C4R = copyRegion<uint16_t, 4>;
inline constexpr auto& Copy_32f_C1R = copyRegion<float, 1>;
inline constexpr auto& Copy_32f_C3R = copyRegion<float, 3>;
inline constexpr auto& Copy_32f_C4R = copyRegion<float, 4>;
inline constexpr auto& Copy_8u_C1R_L = copyRegion<uint8_t, 1, KelSizeL>;

// Copies the first three channels of four; the destination keeps its own fourth.
template <class T> KelResult copyThreeOfFour(const T* src, int32_t srcStep, T* dst, int32_t dstStep, KelSize size);

inline constexpr auto& Copy_8u_AC4R = copyThreeOfFour<uint8_t>;
inline constexpr auto& Copy_16u_AC4R = copyThreeOfFour<uint16_t>;
inline constexpr auto& Copy_32f_AC4R = copyThreeOfFour<float>;

// --- Single channels and masks of byte rows; n counts pixels ---

void CopyToChannelKernel_8u_C4(const uint8_t* src, uint8_t* dst, int64_t n);    // dst[4i] = src[i]
void CopyFromChannelKernel_8u_C4(const uint8_t* src, uint8_t* dst, int64_t n);  // dst[i] = src[4i]
// What the mask does not select is not written, not even with its own value.
void SetMaskedKernel_8u(uint8_t value, uint8_t* dst, int64_t n, const uint8_t* mask);
void CopyMaskedKernel_8u(const uint8_t* src, uint8_t* dst, int64_t n, const uint8_t* mask);

}  // namespace kel
