// Dilation and erosion with masks of values, which are added to the pixels under them.
#include <algorithm>
#include <cstring>
#include <limits>

#include "core/buffer_size.h"
#include "core/check.h"
#include "core/numbers.h"
#include "core/simd.h"
#include "kelcv/morphology.h"
#include "morphology/morphology.h"

// Callers keep it at any address. The mask's values follow it as they were given, four bytes each: an operation takes
// them for numbers of its own kind.
struct KelMorphGraySpec {
  const void* values;
  KelSize maskSize;
  KelPoint anchor;
  KelSize largest;  // region that it was built for
};

namespace kel::morphology {
namespace {

// Adds a value of the mask to pixels.
template <class T> struct Addend {
  using Value = float;
  Floats value;

  explicit Addend(float value) : value(spread(value)) {}
  Floats operator+(Floats pixels) const { return pixels + value; }
};

// Sums that leave the range of a byte stay at its end.
template <> struct Addend<uint8_t> {
  using Value = int32_t;
  Bytes more, less;  // one of them is 0

  explicit Addend(int32_t value)
      : more(spread(saturate<uint8_t>(value))), less(spread(saturate<uint8_t>(-int64_t(value)))) {}
  Bytes operator+(Bytes pixels) const { return subtractSaturated(addSaturated(pixels, more), less); }
};

// The best sums for Count vectors of pixels. row(v) is the image row under row v of the mask, pixels(row, u, i) what
// lies under its column u for vector i.
template <Op op, class T, int Count, class Row, class Pixels, class Write>
[[gnu::always_inline]] inline void bestSums(const KelMorphGraySpec& spec, Row row, Pixels pixels, Write write) {
  using Limits = std::numeric_limits<T>;
  Lanes<T> best[Count];
  std::fill_n(best, Count, spread(op == Op::Dilate ? Limits::lowest() : Limits::max()));
  auto* value = anywhere(static_cast<const typename Addend<T>::Value*>(spec.values));
  for (int v = 0; v < spec.maskSize.height; ++v) {
    const auto* const in = row(v);
    for (int u = 0; u < spec.maskSize.width; ++u, ++value) {
      const Addend<T> addend(*value);
      for (int i = 0; i < Count; ++i) {
        const Lanes<T> sums = addend + pixels(in, u, i);  // one that is not a number changes nothing
        best[i] = op == Op::Dilate ? maximum(sums, best[i]) : minimum(sums, best[i]);
      }
    }
  }
  for (int i = 0; i < Count; ++i) write(i, best[i]);
}

template <Op op, class T>
KelResult morphGray(Rows<const T> src, Rows<T> dst, KelSize size, KelBorderKind border,
                    const KelMorphGraySpec* record) {
  if (!record) return kelErrNullPtr;
  if (const KelResult failed = checkImages(size.width, size.height, src, dst)) return failed;
  if (border != kelBorderReplicate) return kelErrBadArg;
  if (src.first() == dst.first()) return kelErrInPlace;
  const auto spec = load<KelMorphGraySpec>(record);
  if (size.width > spec.largest.width || size.height > spec.largest.height) return kelErrSize;

  // Where the mask lies inside the rows, whole vectors are computed; the last ones overlap those before them.
  const int64_t left = spec.anchor.x, right = size.width - (spec.maskSize.width - 1 - left);
  for (int64_t y = 0; y < size.height; ++y) {
    const auto row = [=](int v) { return src[std::clamp<int64_t>(y - spec.anchor.y + v, 0, size.height - 1)]; };
    auto* const out = dst[y];
    for (int64_t x = 0; x < size.width;) {
      const auto computeVectors = [&](auto count) {
        constexpr int Count = count(), lanes = laneCount<T>;
        if (x < left || x >= right || right - left < Count * lanes) return false;
        const int64_t begin = std::min(x, right - Count * lanes);
        bestSums<op, T, Count>(
            spec, row, [=](auto* in, int u, int i) { return load<Lanes<T>>(in + begin - left + u + i * lanes); },
            [=](int i, Lanes<T> best) { store(out + begin + i * lanes, best); });
        x = begin + Count * lanes;
        return true;
      };
      if (computeVectors(std::integral_constant<int, 8>()) || computeVectors(std::integral_constant<int, 1>()))
        continue;
      bestSums<op, T, 1>(
          spec, row,
          [=](auto* in, int u, int) { return spread(T(in[std::clamp<int64_t>(x - left + u, 0, size.width - 1)])); },
          [=](int, Lanes<T> best) { out[x] = best[0]; });
      ++x;
    }
  }
  return kelOk;
}

KelResult graySpecSize(KelSize roiSize, const void* mask, KelSize maskSize, int* pSpecSize) {
  if (!mask || !pSpecSize) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  return reportSize(ByteCount(sizeof(KelMorphGraySpec)) + ByteCount(4) * maskSize.width * maskSize.height, pSpecSize);
}

template <class Value>
KelResult buildGraySpec(KelMorphGraySpec* spec, KelSize roiSize, const Value* mask, KelSize maskSize, KelPoint anchor) {
  if (!mask || !spec) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  if (anchor.x < 0 || anchor.x >= maskSize.width || anchor.y < 0 || anchor.y >= maskSize.height) return kelErrAnchor;
  // The caller's values may lie in the record, so they are moved before anything is written.
  const int64_t count = int64_t(maskSize.width) * maskSize.height;
  char* const values = reinterpret_cast<char*>(spec) + sizeof(KelMorphGraySpec);
  std::memmove(values, mask, size_t(count) * sizeof(Value));
  store(spec, KelMorphGraySpec{values, maskSize, anchor, roiSize});
  return kelOk;
}

}  // namespace
}  // namespace kel::morphology

using namespace kel::morphology;

KelResult keliMorphGrayGetSize_8u_C1R(KelSize roiSize, const int32_t* pMask, KelSize maskSize, int* pSpecSize) {
  return graySpecSize(roiSize, pMask, maskSize, pSpecSize);
}
KelResult keliMorphGrayGetSize_32f_C1R(KelSize roiSize, const float* pMask, KelSize maskSize, int* pSpecSize) {
  return graySpecSize(roiSize, pMask, maskSize, pSpecSize);
}
KelResult keliMorphGrayInit_8u_C1R(KelMorphGraySpec* pSpec, KelSize roiSize, const int32_t* pMask, KelSize maskSize,
                                   KelPoint anchor) {
  return buildGraySpec(pSpec, roiSize, pMask, maskSize, anchor);
}
KelResult keliMorphGrayInit_32f_C1R(KelMorphGraySpec* pSpec, KelSize roiSize, const float* pMask, KelSize maskSize,
                                    KelPoint anchor) {
  return buildGraySpec(pSpec, roiSize, pMask, maskSize, anchor);
}

KelResult keliGrayDilateBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, const KelMorphGraySpec* pSpec) {
  return morphGray<Op::Dilate, uint8_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pSpec);
}
KelResult keliGrayDilateBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                       KelBorderKind borderType, const KelMorphGraySpec* pSpec) {
  return morphGray<Op::Dilate, float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pSpec);
}
KelResult keliGrayErodeBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const KelMorphGraySpec* pSpec) {
  return morphGray<Op::Erode, uint8_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pSpec);
}
KelResult keliGrayErodeBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, const KelMorphGraySpec* pSpec) {
  return morphGray<Op::Erode, float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pSpec);
}
