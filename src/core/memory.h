// Zeroing, filling and copying, of ranges and of image regions.
//
// The names follow the library's scheme, the order of the arguments is (source or value, destination,
// count). memcpy and memset do the work wherever they can: they already choose the widest vectors
// and, for very large ranges, the stores that pass the caches.
#pragma once

#include <bit>
#include <cstring>
#include <cwchar>
#include <type_traits>

#include "core/rows.h"

namespace kel {

// One pixel of any type and channel count, moved as bytes: no float operation ever touches it, so
// that a NaN keeps its bits.
template <int Size> struct __attribute__((may_alias)) Pixel { uint8_t bytes[Size]; };

// `count` copies of one pixel. Borders are made of very short fills, so these are stores of the pattern
// that overlap where the length is no power of two; long ones are the C library's wherever it has them.
template <int Size> void fillPixels(const void* value, void* dst, int64_t count) {
  const Pixel<Size> pixel = *static_cast<const Pixel<Size>*>(value);
  auto* out = static_cast<Pixel<Size>*>(dst);

  if constexpr (16 % Size != 0) {
    // Three channels: 48 bytes hold a whole number of pixels.
    constexpr int inPattern = 48 / Size;
    if (count >= inPattern) {
      Pixel<Size> pattern[inPattern];
      for (auto& p : pattern) p = pixel;
      for (; count >= inPattern; count -= inPattern, out += inPattern) std::memcpy(out, pattern, 48);
    }
    for (; count > 0; --count) *out++ = pixel;
  } else {
    const int64_t bytes = count * Size;
    if constexpr (Size == 1) {
      if (bytes >= 256) {
        std::memset(dst, pixel.bytes[0], size_t(bytes));
        return;
      }
    }
    if constexpr (Size == sizeof(wchar_t)) {
      // wmemset fills garbage at addresses that no wchar_t can have.
      if (bytes >= 256 && reinterpret_cast<uintptr_t>(dst) % alignof(wchar_t) == 0) {
        std::wmemset(static_cast<wchar_t*>(dst), std::bit_cast<wchar_t>(pixel), size_t(count));
        return;
      }
    }
    Pixel<Size> pattern[16 / Size];
    for (auto& p : pattern) p = pixel;
    char* const begin = static_cast<char*>(dst);
    const auto storeOverlapping = [&](auto width) {  // width <= bytes
      for (int64_t i = 0; i < bytes - width; i += width) std::memcpy(begin + i, pattern, width);
      std::memcpy(begin + bytes - width, pattern, width);
    };
    if (bytes >= 16)
      storeOverlapping(std::integral_constant<int, 16>());
    else if (bytes >= 8 && Size <= 8)
      storeOverlapping(std::integral_constant<int, 8>());
    else if (bytes >= 4 && Size <= 4)
      storeOverlapping(std::integral_constant<int, 4>());
    else
      for (; count > 0; --count) *out++ = pixel;
  }
}

// --- Ranges: kernels check nothing, the others their pointers and count ---

inline void ZeroKernel_8u(void* dst, int64_t bytes) { std::memset(dst, 0, size_t(bytes)); }
inline void CopyKernel_8u(const void* src, void* dst, int64_t bytes) { std::memcpy(dst, src, size_t(bytes)); }

// For the rows of an image, whose ends lie anywhere: there memcpy can take half as long again.
void CopyRowKernel_8u(const void* src, void* dst, int64_t bytes);

KelResult Zero_8u(uint8_t* dst, int32_t n);
KelResult Zero_16s(int16_t* dst, int32_t n);
KelResult Zero_32f(float* dst, int32_t n);

KelResult Copy_8u(const uint8_t* src, uint8_t* dst, int32_t n);
KelResult Copy_32f(const float* src, float* dst, int32_t n);

KelResult Set_8u(uint8_t value, uint8_t* dst, int32_t n);
KelResult Set_32f(float value, float* dst, int32_t n);
void Set_32s(int32_t value, int32_t* dst, int64_t n);
void Set_64f(double value, double* dst, int64_t n);

// --- Image regions: pointers, then the size are checked; any step works, negative ones too ---

KelResult Set_8u_C1R(uint8_t value, uint8_t* dst, int32_t dstStep, KelSize size);
KelResult Set_16u_C1R(uint16_t value, uint16_t* dst, int32_t dstStep, KelSize size);

// Source and destination must not overlap.
template <class T, int Channels>
KelResult copyRegion(const T* src, int32_t srcStep, T* dst, int32_t dstStep, KelSize size);

inline constexpr auto& Copy_8u_C1R = copyRegion<uint8_t, 1>;
inline constexpr auto& Copy_8u_C3R = copyRegion<uint8_t, 3>;
inline constexpr auto& Copy_16u_C1R = copyRegion<uint16_t, 1>;
inline constexpr auto& Copy_16u_C3R = copyRegion<uint16_t, 3>;
inline constexpr auto& Copy_16u_C4R = copyRegion<uint16_t, 4>;
inline constexpr auto& Copy_32f_C1R = copyRegion<float, 1>;
inline constexpr auto& Copy_32f_C3R = copyRegion<float, 3>;
inline constexpr auto& Copy_32f_C4R = copyRegion<float, 4>;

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
