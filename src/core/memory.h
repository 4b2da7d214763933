// Pixels filled and copied as bytes.
//
// memcpy and memset do the work wherever they can: they already choose the widest vectors and, for very large
// ranges, the stores that pass the caches.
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

// A pixel that callers pass by its address, copied before anything is written: theirs may lie in the destination.
// Stands wherever the address stood; none stays none.
template <class T, int Channels> class OwnPixel {
 public:
  OwnPixel(const T* passed) : isThere_(passed) {
    if (passed) std::memcpy(values_, passed, sizeof values_);
  }
  operator const T*() const { return isThere_ ? values_ : nullptr; }

 private:
  T values_[Channels] = {};
  bool isThere_;
};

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

// For the rows of an image, whose ends lie anywhere: there memcpy can take half as long again.
void CopyRowKernel_8u(const void* src, void* dst, int64_t bytes);

// Copies a region whose width counts elements. It must not overlap the destination.
template <class T> void copyRows(std::type_identity_t<Rows<const T>> src, Rows<T> dst, int64_t width, int64_t height) {
  const int64_t rowBytes = width * int64_t(sizeof(T));
  if (src.step() == rowBytes && dst.step() == rowBytes) {  // without gaps it is one long row
    std::memcpy(dst.first(), src.first(), size_t(rowBytes * height));
  } else {
    for (int64_t y = 0; y < height; ++y) CopyRowKernel_8u(src[y], dst[y], rowBytes);
  }
}

}  // namespace kel
