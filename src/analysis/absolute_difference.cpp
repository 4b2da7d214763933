// |a - b|, element by element.
#include "core/check.h"
#include "core/numbers.h"
#include "core/simd.h"
#include "kelcv/analysis.h"

namespace kel::analysis {
namespace {

// The larger minus the smaller is never negative, so unsigned lanes cannot wrap and need no wider
// type: 3 and 250 give 250 - 3 = 247. Floats take the overload below instead, since a plain
// function is preferred to a template.
template <class V> V difference(V a, V b) { return maximum(a, b) - minimum(a, b); }
// Small integers are subtracted as int, and the order of the operands keeps the result at 0 or
// above, so the cast back to an unsigned T loses nothing.
template <std::integral T> T difference(T a, T b) { return T(a > b ? a - b : b - a); }

// -e first, so that a NaN difference stays the NaN it was.
Floats difference(Floats a, Floats b) {
  const Floats e = a - b;
  return maximum(-e, e);
}
float difference(float a, float b) {
  const float e = a - b;
  // For 1 and 4, e is -3 and its negative is returned. With a NaN the comparison is false, so e
  // itself comes back.
  return -e > e ? -e : e;
}

// What a row holds from x on, as a vector or an element. A constant is the same everywhere.
template <class V, class Source> V valuesAt(int64_t x, Source source) {
  // Decided at compile time, so that one row loop serves both an image and a constant. The
  // constant is returned as it is for a single element and spread over all lanes for a vector.
  if constexpr (std::is_pointer_v<Source>)
    return load<V>(source + x);
  else if constexpr (std::is_same_v<V, Source>)
    return source;
  else
    return spread(source);
}

// Here b is a row or a constant passed by value, and width counts elements, not pixels.
template <class T, class Second>
void differenceRow(const Anywhere<const T>* a, Second b, Anywhere<T>* out, int64_t width) {
  using V = Lanes<T>;
  constexpr int lanes = laneCount<T>, block = 4 * lanes;
  // Every difference is formed from what is there at its turn. In a block that would not be so where the destination
  // begins a little behind a source.
  const auto isInTheWay = [=](const auto* source) {
    // Compared as integers, because the pointers may belong to different arrays.
    const intptr_t behind = reinterpret_cast<intptr_t>(out) - reinterpret_cast<intptr_t>(source);
    // One element behind, out[0] is source[1], and the second difference has to read the first
    // result; a block would have loaded the old value already. At distance 0 each element is read
    // before it is overwritten, and from a whole block on, the writes only reach later blocks.
    return behind > 0 && behind < block * intptr_t(sizeof(T));
  };
  bool inBlocks = !isInTheWay(a);
  // A constant has no address and cannot be overwritten, and the test would not compile for it.
  if constexpr (std::is_pointer_v<Second>) inBlocks = inBlocks && !isInTheWay(b);

  int64_t x = 0;
  for (; inBlocks && x + block <= width; x += block) {
    // Four loads before four stores take three quarters of the time of one after the other.
    V first[4], second[4];
    for (int i = 0; i < 4; ++i) {
      first[i] = valuesAt<V>(x + i * lanes, a);
      second[i] = valuesAt<V>(x + i * lanes, b);
    }
    for (int i = 0; i < 4; ++i) store(out + x + i * lanes, difference(first[i], second[i]));
  }
  // Takes what is left after the last whole block, or the entire row if blocks were ruled out.
  for (; x < width; ++x) out[x] = difference(valuesAt<T>(x, a), valuesAt<T>(x, b));
}

template <class T, int Channels>
KelResult absoluteDifference(Rows<const T> a, Rows<const T> b, Rows<T> out, KelSize size) {
  // Channels lie side by side and are treated alike, so 10 pixels of three channels are a row of
  // 30 elements. Widened before the product, which could exceed an int.
  const int64_t width = int64_t(size.width) * Channels;
  if (const KelResult failed = checkImages(width, size.height, a, b, out)) return failed;
  for (int64_t y = 0; y < size.height; ++y) differenceRow<T>(a[y], b[y], out[y], width);
  return kelOk;
}

// The constant already has the type of the pixels, which valuesAt relies on to tell an element
// from a vector.
template <class T> KelResult differenceToConstant(Rows<const T> a, T value, Rows<T> out, KelSize size) {
  if (const KelResult failed = checkImages(size.width, size.height, a, out)) return failed;
  for (int64_t y = 0; y < size.height; ++y) differenceRow<T>(a[y], value, out[y], size.width);
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel;
using namespace kel::analysis;

KelResult keliAbsDiff_8u_C1R(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step, uint8_t* pDst,
                             int dstStep, KelSize roiSize) {
  return absoluteDifference<uint8_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiff_8u_C3R(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step, uint8_t* pDst,
                             int dstStep, KelSize roiSize) {
  return absoluteDifference<uint8_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiff_16u_C1R(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step, uint16_t* pDst,
                              int dstStep, KelSize roiSize) {
  return absoluteDifference<uint16_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiff_32f_C1R(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step, float* pDst,
                              int dstStep, KelSize roiSize) {
  return absoluteDifference<float, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiffC_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                              int value) {
  // The constant is brought into the range of the pixels before the subtraction: 300 counts as
  // 255, so a pixel of 10 becomes 245.
  return differenceToConstant<uint8_t>({pSrc, srcStep}, saturate<uint8_t>(value), {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiffC_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                               int value) {
  return differenceToConstant<uint16_t>({pSrc, srcStep}, saturate<uint16_t>(value), {pDst, dstStep}, roiSize);
}
KelResult keliAbsDiffC_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize, float value) {
  return differenceToConstant<float>({pSrc, srcStep}, value, {pDst, dstStep}, roiSize);
}
