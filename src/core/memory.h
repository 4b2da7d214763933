// Pixels filled and copied as bytes.
//
// memcpy and memset do the work wherever they can: they already choose the widest vectors and, for very large
// ranges, the stores that pass the caches.
#pragma once

#include <array>
#include <bit>
#include <cstring>
#include <cwchar>
#include <type_traits>

#include "core/rows.h"
#include "core/simd.h"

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

// `count` copies of one pixel. Borders are made of very short fills, so these are stores that overlap; long ones are
// the C library's wherever it has them.
template <int Size> void fillPixels(const void* value, void* dst, int64_t count) {
  static_assert(48 % Size == 0 && Size <= 16);
  const Pixel<Size> pixel = *static_cast<const Pixel<Size>*>(value);
  char *out = static_cast<char*>(dst), *const end = out + count * Size;
  if constexpr (Size == 1) {
    if (count >= 256) {
      std::memset(dst, pixel.bytes[0], size_t(count));
      return;
    }
  }
  if constexpr (Size == sizeof(wchar_t)) {
    // wmemset fills garbage at addresses that no wchar_t can have.
    if (count * Size >= 256 && reinterpret_cast<uintptr_t>(dst) % alignof(wchar_t) == 0) {
      std::wmemset(static_cast<wchar_t*>(dst), std::bit_cast<wchar_t>(pixel), size_t(count));
      return;
    }
  }

  const auto oneByOne = [&] {
    for (; out < end; out += Size) std::memcpy(out, &pixel, Size);
  };
  if (16 % Size != 0 && end - out < 16) return oneByOne();  // for so few no pattern pays

  // A pattern of 48 bytes holds a whole number of pixels: it begins with a pixel and ends with one.
  constexpr int inHalf = Size >= 8 ? 8 : int(std::bit_floor(unsigned(Size)));
  static constexpr auto order = [] {
    std::array<uint8_t, 48> places{};
    for (int i = 0; i < 48; ++i) places[i] = uint8_t(i % Size < inHalf ? i % Size : i % Size - inHalf + 8);
    return places;
  }();
  int64_t low = 0, high = 0;  // a pixel in two parts, as processors read it: 2 + 1 bytes, 4 + 2 or 8 + 4
  std::memcpy(&low, value, inHalf);
  std::memcpy(&high, static_cast<const char*>(value) + inHalf, Size - inHalf);
  const Bytes parts = (Bytes)Longs{low, high};
  const Bytes first = shuffle(parts, load<Bytes>(&order[0]));
  const Bytes middle = shuffle(parts, load<Bytes>(&order[16]));
  const Bytes last = shuffle(parts, load<Bytes>(&order[32]));
  for (; end - out > 48; out += 48) store(out, first), store(out + 16, middle), store(out + 32, last);
  if (end - out >= 16) {
    store(out, first);
    if (end - out > 32) store(out + 16, middle);
    store(end - 16, last);
  } else if (end - out >= 8) {
    store8Bytes(out, first), store8Bytes(end - 8, joined<8>(last, last));
  } else if (end - out >= 4) {
    store4Bytes(out, first), store4Bytes(end - 4, joined<12>(last, last));
  } else {
    oneByOne();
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
