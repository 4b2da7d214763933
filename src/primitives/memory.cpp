/*
 * Zeroes, fills and copies ranges and image regions, whole, by channel or under a mask. The
 * functions that return a KelResult check pointers first and sizes second, then pass the work on,
 * mostly to shared helpers that see only element sizes and counts. Those that return nothing check
 * nothing and take 64-bit counts, so their callers answer for the arguments. Both masked functions
 * share one walk over the mask and differ only in what they write.
 */
#include "primitives/memory.h"

#include "core/simd.h"

namespace kel {
namespace {

// An empty range is an error, not a call without effect: n = 0 gives kelErrSize.
template <class T> KelResult zeroRange(T* dst, int32_t n) {
  if (!dst) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  // The byte count needs 64 bits: 2^29 floats are already 2^31 bytes, one more than int32_t holds.
  ZeroKernel_8u(dst, int64_t(n) * int64_t(sizeof(T)));
  return kelOk;
}

template <class T> KelResult copyRange(const T* src, T* dst, int32_t n) {
  if (!src || !dst) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  CopyKernel_8u(src, dst, int64_t(n) * int64_t(sizeof(T)));
  return kelOk;
}

template <class T> KelResult fillRange(T value, T* dst, int32_t n) {
  if (!dst) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  // The value is handed over by address and the fill chosen by element size alone, so float and
  // int32_t both use the one for 4 bytes.
  fillPixels<sizeof(T)>(&value, dst, n);
  return kelOk;
}

template <class T> KelResult fillRegion(T value, Rows<T> dst, KelSize size) {
  if (!dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  // A region without gaps is one long row.
  if (dst.step() == int64_t(size.width) * int64_t(sizeof(T))) {
    // For uint16_t and a width of 100, a step of 200 leads here. A step of 256 takes the other
    // branch, which leaves the 56 bytes behind each row untouched.
    fillPixels<sizeof(T)>(&value, dst.first(), int64_t(size.width) * size.height);
  } else {
    for (int y = 0; y < size.height; ++y) fillPixels<sizeof(T)>(&value, dst[y], size.width);
  }
  return kelOk;
}

// Calls write(i, Bytes()) or write(i, uint8_t()) for 16 bytes or one, all of them selected.
template <class Write> void writeSelected(int64_t n, const uint8_t* mask, Write write) {
  int64_t i = 0;
  for (; i + 16 <= n; i += 16) {
    // Any mask byte other than 0 selects; the comparison marks the zero bytes, one bit for each.
    const int unselected = signBits(load<Bytes>(mask + i) == 0);
    if (unselected == 0) {
      write(i, Bytes());
    } else {
      // Visits the set bits from the lowest up, clearing each in turn. If only bytes 2 and 5 are
      // selected, unselected is 0xFFDB and bits 0x24, so i + 2 and i + 5 are written. Without the
      // 0xFFFF the inverted upper bits would lead to writes beyond the block.
      for (int bits = ~unselected & 0xFFFF; bits != 0; bits &= bits - 1) write(i + __builtin_ctz(bits), uint8_t());
    }
  }
  // The last elements, 15 at most, go singly, so that nothing at or beyond n is read or written.
  for (; i < n; ++i) {
    if (mask[i]) write(i, uint8_t());
  }
}

}  // namespace

KelResult Zero_8u(uint8_t* dst, int32_t n) { return zeroRange(dst, n); }
KelResult Zero_16s(int16_t* dst, int32_t n) { return zeroRange(dst, n); }
KelResult Zero_32f(float* dst, int32_t n) { return zeroRange(dst, n); }

KelResult Copy_8u(const uint8_t* src, uint8_t* dst, int32_t n) { return copyRange(src, dst, n); }
KelResult Copy_16u(const uint16_t* src, uint16_t* dst, int32_t n) { return copyRange(src, dst, n); }
KelResult Copy_32f(const float* src, float* dst, int32_t n) { return copyRange(src, dst, n); }

KelResult Set_8u(uint8_t value, uint8_t* dst, int32_t n) { return fillRange(value, dst, n); }
KelResult Set_32f(float value, float* dst, int32_t n) { return fillRange(value, dst, n); }
void Set_32s(int32_t value, int32_t* dst, int64_t n) { fillPixels<4>(&value, dst, n); }
void Set_64f(double value, double* dst, int64_t n) { fillPixels<8>(&value, dst, n); }

KelResult Set_8u_C1R(uint8_t value, uint8_t* dst, int32_t dstStep, KelSize size) {
  return fillRegion<uint8_t>(value, {dst, dstStep}, size);
}
KelResult Set_16u_C1R(uint16_t value, uint16_t* dst, int32_t dstStep, KelSize size) {
  return fillRegion<uint16_t>(value, {dst, dstStep}, size);
}

// The step type follows the size type. The row length is counted in elements, so 640 pixels of 3
// channels make 1920.
template <class T, int Channels, class Size>
KelResult copyRegion(const T* src, decltype(Size::width) srcStep, T* dst, decltype(Size::width) dstStep, Size size) {
  if (!src || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  copyRows<T>({src, srcStep}, {dst, dstStep}, int64_t(size.width) * Channels, size.height);
  return kelOk;
}
template KelResult copyRegion<uint8_t, 1>(const uint8_t*, int32_t, uint8_t*, int32_t, KelSize);
template KelResult copyRegion<uint8_t, 3>(const uint8_t*, int32_t, uint8_t*, int32_t, KelSize);
template KelResult copyRegion<uint16_t, 1>(const uint16_t*, int32_t, uint16_t*, int32_t, KelSize);
template KelResult copyRegion<uint16_t, 3>(const uint16_t*, int32_t, uint16_t*, int32_t, KelSize);
template KelResult copyRegion<uint16_t, 4>(const uint16_t*, int32_t, uint16_t*, int32_t, KelSize);
template KelResult copyRegion<float, 1>(const float*, int32_t, float*, int32_t, KelSize);
template KelResult copyRegion<float, 3>(const float*, int32_t, float*, int32_t, KelSize);
template KelResult copyRegion<float, 4>(const float*, int32_t, float*, int32_t, KelSize);
template KelResult copyRegion<uint8_t, 1>(const uint8_t*, int64_t, uint8_t*, int64_t, KelSizeL);

template <class T> KelResult copyThreeOfFour(const T* src, int32_t srcStep, T* dst, int32_t dstStep, KelSize size) {
  if (!src || !dst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  const Rows<const T> from(src, srcStep);
  const Rows<T> to(dst, dstStep);
  for (int y = 0; y < size.height; ++y) {
    const auto* s = reinterpret_cast<const Pixel<4 * sizeof(T)>*>(from[y]);
    auto* d = reinterpret_cast<Pixel<4 * sizeof(T)>*>(to[y]);
    // Pixel sets the stride, the length what is copied: for uint16_t 6 of every 8 bytes, so the
    // destination keeps its fourth channel.
    for (int x = 0; x < size.width; ++x) std::memcpy(d + x, s + x, 3 * sizeof(T));
  }
  return kelOk;
}
template KelResult copyThreeOfFour<uint8_t>(const uint8_t*, int32_t, uint8_t*, int32_t, KelSize);
template KelResult copyThreeOfFour<uint16_t>(const uint16_t*, int32_t, uint16_t*, int32_t, KelSize);
template KelResult copyThreeOfFour<float>(const float*, int32_t, float*, int32_t, KelSize);

// Writes the first of every four bytes and keeps the other three; for another channel the caller
// moves dst, by 2 for the third.
void CopyToChannelKernel_8u_C4(const uint8_t* src, uint8_t* dst, int64_t n) {
  for (int64_t i = 0; i < n; ++i) dst[4 * i] = src[i];
}
void CopyFromChannelKernel_8u_C4(const uint8_t* src, uint8_t* dst, int64_t n) {
  for (int64_t i = 0; i < n; ++i) dst[i] = src[4 * i];
}
void SetMaskedKernel_8u(uint8_t value, uint8_t* dst, int64_t n, const uint8_t* mask) {
  // The second argument matters only by its type, which picks the vector or the single store.
  writeSelected(n, mask, [=]<class V>(int64_t i, V) {
    if constexpr (std::is_same_v<V, Bytes>)
      store(dst + i, spread(value));
    else
      dst[i] = value;
  });
}
void CopyMaskedKernel_8u(const uint8_t* src, uint8_t* dst, int64_t n, const uint8_t* mask) {
  // Loads happen only where the mask selects, so source bytes at other places are not read.
  writeSelected(n, mask, [=]<class V>(int64_t i, V) { store(dst + i, load<V>(src + i)); });
}

}  // namespace kel
