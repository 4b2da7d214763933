// Scores the window that begins at each candidate pixel and drops the pixels whose score is too low.
#include "analysis/haar_classifier.h"
#include "core/check.h"
#include "core/simd.h"

namespace kel::analysis {
namespace {

// --- Arithmetic, for one pixel or for four neighbours ---
//
// V is a number or a vector of them. Both do the same operations in the same order, so that a pixel's fate does not
// depend on its neighbours.

// The sum of a rectangle. Integer tables wrap, and so do the differences of their elements: what is left is right
// again.
template <class V> V box(const float* const corner[4]) {
  return (load<V>(corner[0]) - load<V>(corner[1])) - (load<V>(corner[2]) - load<V>(corner[3]));
}
template <class V> V box(const int32_t* const corner[4]) {
  using U = std::conditional_t<std::is_same_v<V, Ints>, UInts, uint32_t>;
  return V((load<U>(corner[0]) - load<U>(corner[1])) - (load<U>(corner[2]) - load<U>(corner[3])));
}

template <class V> struct FloatScore {
  using Total = V;
  using Sum = V;

  V norm;
  FloatScore(const float* norm, int) : norm(load<V>(norm)) {}

  static V weighted(const float* const corner[4], float weight) { return box<V>(corner) * weight; }
  static V weighted(const int32_t* const corner[4], float weight) {
    if constexpr (std::is_same_v<V, Floats>) {
      return toFloats(box<Ints>(corner)) * weight;
    } else {
      return float(box<int32_t>(corner)) * weight;
    }
  }
  V leaf(V sum, const KelHaarWeakClassifier<float>& c) const {
    return sum < norm * c.threshold ? V{} + c.below : V{} + c.above;
  }
  static auto isBelow(V total, float threshold) { return total < threshold; }
};

// Four 64-bit integers: those of pixels 0 and 2, and of pixels 1 and 3.
struct FourLongs {
  Longs even, odd;

  void operator+=(FourLongs v) { even += v.even, odd += v.odd; }
  FourLongs operator<<(int bits) const { return {shiftUp(even, bits), shiftUp(odd, bits)}; }
  Ints operator<(FourLongs v) const { return select(Ints{-1, 0, -1, 0}, (Ints)(even < v.even), (Ints)(odd < v.odd)); }
};
FourLongs product(Ints a, int32_t b) {
  const __m128i even = (__m128i)a, odd = _mm_srli_epi64(even, 32), factor = _mm_set1_epi32(b);
  return {(Longs)_mm_mul_epi32(even, factor), (Longs)_mm_mul_epi32(odd, factor)};
}
int64_t product(int32_t a, int32_t b) { return int64_t(a) * b; }

// Integers: weighted sums have 64 bits, scores wrap.
template <class V> struct IntegerScore {
  using Total = std::conditional_t<std::is_same_v<V, Ints>, UInts, uint32_t>;
  using Sum = decltype(product(V{}, 0));

  V norm;
  int shift;
  IntegerScore(const int32_t* norm, int scaleFactor) : norm(load<V>(norm)), shift(int(-int64_t(scaleFactor) & 63)) {}

  static Sum weighted(const int32_t* const corner[4], int32_t weight) { return product(box<V>(corner), weight); }
  Total leaf(Sum sum, const KelHaarWeakClassifier<int32_t>& c) const {
    return sum << shift < product(norm, c.threshold) ? Total{} + uint32_t(c.below) : Total{} + uint32_t(c.above);
  }
  static auto isBelow(Total total, int32_t threshold) { return V(total) < threshold; }
};

// For numbers or vectors of the type V.
template <class V>
using Score = std::conditional_t<std::is_same_v<V, float> || std::is_same_v<V, Floats>, FloatScore<V>, IntegerScore<V>>;

// --- Where the corners of a rectangle lie for one pixel ---

// In one image, at offsets that were formed once for all pixels.
template <class Element> struct PlacedCorners {
  const Element* pixel;
  const HaarOffsets* next;  // rectangles are asked for in the order of the record

  template <class W> void find(const KelHaarWeakClassifier<W>&, int, const Element* corner[4]) {
    for (int i = 0; i < 4; ++i) corner[i] = pixel + next->corner[i];
    ++next;
  }
};

// In the straight or in the tilted image, as the classifier asks.
template <class Element> struct MixedCorners {
  Rows<const Element> straight, tilted;  // beginning at the pixel

  template <class W> void find(const KelHaarWeakClassifier<W>& classifier, int rect, const Element* corner[4]) {
    const auto& image = classifier.word & 1 ? tilted : straight;
    for (int i = 0; i < 4; ++i) {
      const KelPoint p = classifier.rects[rect].corner[i];
      corner[i] = image.from(p.y, p.x).first();
    }
  }
};

// --- Engine ---

template <class Element, class Weight, class Score, class Corners>
auto isRejected(const KelHaarClassifier& state, const Score& score, Corners corners, Weight threshold) {
  typename Score::Total total{};
  for (auto* classifier = state.begin<Weight>(); classifier != state.end<Weight>(); ++classifier) {
    typename Score::Sum sum{};
    for (int i = 0; i < classifier->count; ++i) {
      const Element* corner[4];
      corners.find(*classifier, i, corner);
      sum += Score::weighted(corner, classifier->rects[i].weight);
    }
    total += score.leaf(sum, *classifier);
  }
  return Score::isBelow(total, threshold);
}

// Candidates are few, as a rule, and stand together: four neighbours are scored if one of them is one.
template <class Element, class W, class CornersAt>
KelResult apply(const KelHaarClassifier& state, Rows<const W> norms, Rows<uint8_t> masks, KelSize size, int* positive,
                W threshold, int scaleFactor, CornersAt cornersAt) {
  int kept = 0;
  for (int y = 0; y < size.height; ++y) {
    const W* norm = norms.from(y, 0).first();
    uint8_t* mask = masks[y];
    // Between two candidates of a row every pixel may be scored: its corners lie between theirs. Beyond
    // them corners may lie outside the image.
    int x = 0, end = size.width;
    while (x < end && mask[x] == 0) ++x;
    while (x < end && mask[end - 1] == 0) --end;
    for (; x + 4 <= end; x += 4) {
      const Ints candidates = load4Bytes<Ints>(mask + x);
      if (candidates[0] == 0) continue;
      const Score<Lanes<W>> score(norm + x, scaleFactor);
      const Ints rejected = isRejected<Element>(state, score, cornersAt(x, y), threshold);
      for (int i = 0; i < 4; ++i) {
        if (rejected[i]) mask[x + i] = 0;
        kept += mask[x + i] != 0;
      }
    }
    for (; x < end; ++x) {
      if (mask[x] == 0) continue;
      if (isRejected<Element>(state, Score<W>(norm + x, scaleFactor), cornersAt(x, y), threshold)) mask[x] = 0;
      kept += mask[x] != 0;
    }
  }
  *positive = kept;
  return kelOk;
}

// Forms the offsets of all corners for an image. Says no if one of them does not fit.
template <class W> bool placeCorners(const KelHaarClassifier& state, int64_t pitch) {
  HaarOffsets* offsets = state.offsets;
  for (auto* classifier = state.begin<W>(); classifier != state.end<W>(); ++classifier) {
    for (int i = 0; i < classifier->count; ++i, ++offsets) {
      for (int k = 0; k < 4; ++k) {
        const KelPoint p = classifier->rects[i].corner[k];
        const int64_t offset = p.y * pitch + p.x;
        if (offset != int32_t(offset)) return false;
        offsets->corner[k] = int32_t(offset);
      }
    }
  }
  return true;
}

// --- Checks ---

template <class Element, class W>
KelResult check(Rows<const Element> src, Rows<const Element> tilted, Rows<const W> norms, Rows<uint8_t> masks,
                KelSize size, const int* positive, int scaleFactor, const KelHaarClassifier* state) {
  if (!positive || !state) return kelErrNullPtr;
  if (const KelResult failed = checkImages(size.width, size.height, src, tilted, norms, masks)) return failed;
  if (scaleFactor > 0) return kelErrBadArg;
  return kelOk;
}

template <class Element, class W>
KelResult applyMixed(Rows<const Element> src, Rows<const Element> tilted, Rows<const W> norms, Rows<uint8_t> masks,
                     KelSize size, int* positive, W threshold, const KelHaarClassifier* state, int scaleFactor = 0) {
  if (const KelResult failed = check(src, tilted, norms, masks, size, positive, scaleFactor, state)) return failed;
  // The tilted table has one more row above the image and one more column at its left.
  return apply<Element>(*state, norms, masks, size, positive, threshold, scaleFactor, [=](int x, int y) {
    return MixedCorners<Element>{src.from(y, x), tilted.from(y + int64_t(1), x + int64_t(1))};
  });
}

template <class Element, class W>
KelResult applyStraight(Rows<const Element> src, Rows<const W> norms, Rows<uint8_t> masks, KelSize size, int* positive,
                        W threshold, const KelHaarClassifier* state, int scaleFactor = 0) {
  if (const KelResult failed = check(src, src, norms, masks, size, positive, scaleFactor, state)) return failed;
  if (!state->offsets) return kelErrNullPtr;
  if (placeCorners<W>(*state, src.step() / int64_t(sizeof(Element)))) {
    const HaarOffsets* const offsets = state->offsets;
    return apply<Element>(*state, norms, masks, size, positive, threshold, scaleFactor, [=](int x, int y) {
      return PlacedCorners<Element>{src.from(y, x).first(), offsets};
    });
  }
  return apply<Element>(*state, norms, masks, size, positive, threshold, scaleFactor, [=](int x, int y) {
    return MixedCorners<Element>{src.from(y, x), src.from(y, x)};
  });
}

}  // namespace
}  // namespace kel::analysis

using namespace kel::analysis;

KelResult keliApplyHaarClassifier_32f_C1R(const float* pSrc, int srcStep, const float* pNorm, int normStep,
                                          uint8_t* pMask, int maskStep, KelSize roiSize, int* pPositive,
                                          float threshold, KelHaarClassifier* pState) {
  return applyStraight<float, float>({pSrc, srcStep}, {pNorm, normStep}, {pMask, maskStep}, roiSize, pPositive,
                                     threshold, pState);
}
KelResult keliApplyHaarClassifier_32s32f_C1R(const int32_t* pSrc, int srcStep, const float* pNorm, int normStep,
                                             uint8_t* pMask, int maskStep, KelSize roiSize, int* pPositive,
                                             float threshold, KelHaarClassifier* pState) {
  return applyStraight<int32_t, float>({pSrc, srcStep}, {pNorm, normStep}, {pMask, maskStep}, roiSize, pPositive,
                                       threshold, pState);
}
KelResult keliApplyHaarClassifier_32s_C1RSfs(const int32_t* pSrc, int srcStep, const int32_t* pNorm, int normStep,
                                             uint8_t* pMask, int maskStep, KelSize roiSize, int* pPositive,
                                             int threshold, KelHaarClassifier* pState, int scaleFactor) {
  return applyStraight<int32_t, int32_t>({pSrc, srcStep}, {pNorm, normStep}, {pMask, maskStep}, roiSize, pPositive,
                                         threshold, pState, scaleFactor);
}

KelResult keliApplyMixedHaarClassifier_32f_C1R(const float* pSrc, int srcStep, const float* pTilt, int tiltStep,
                                               const float* pNorm, int normStep, uint8_t* pMask, int maskStep,
                                               KelSize roiSize, int* pPositive, float threshold,
                                               const KelHaarClassifier* pState) {
  return applyMixed<float, float>({pSrc, srcStep}, {pTilt, tiltStep}, {pNorm, normStep}, {pMask, maskStep}, roiSize,
                                  pPositive, threshold, pState);
}
KelResult keliApplyMixedHaarClassifier_32s32f_C1R(const int32_t* pSrc, int srcStep, const int32_t* pTilt, int tiltStep,
                                                  const float* pNorm, int normStep, uint8_t* pMask, int maskStep,
                                                  KelSize roiSize, int* pPositive, float threshold,
                                                  const KelHaarClassifier* pState) {
  return applyMixed<int32_t, float>({pSrc, srcStep}, {pTilt, tiltStep}, {pNorm, normStep}, {pMask, maskStep}, roiSize,
                                    pPositive, threshold, pState);
}
KelResult keliApplyMixedHaarClassifier_32s_C1RSfs(const int32_t* pSrc, int srcStep, const int32_t* pTilt, int tiltStep,
                                                  const int32_t* pNorm, int normStep, uint8_t* pMask, int maskStep,
                                                  KelSize roiSize, int* pPositive, int threshold,
                                                  const KelHaarClassifier* pState, int scaleFactor) {
  return applyMixed<int32_t, int32_t>({pSrc, srcStep}, {pTilt, tiltStep}, {pNorm, normStep}, {pMask, maskStep}, roiSize,
                                      pPositive, threshold, pState, scaleFactor);
}
