/*
 * Packs weak classifiers and their weighted rectangles into one block of the caller's memory,
 * turns chosen ones by 45 degrees, and finds the window they span. The caller gets the number of
 * bytes from keliHaarClassifierGetSize, then passes the same counts to one of the Init functions;
 * the remaining functions work on the state this leaves. Rectangles become four corners on the way
 * in, and later steps read only those. Classifiers are regrouped as well, so each carries its
 * place in the caller's arrays, by which a mask finds it.
 */
#include "analysis/haar_classifier.h"

#include <algorithm>

#include "core/buffer_size.h"
#include "core/scratch.h"

namespace kel::analysis {
namespace {

// The corners of a rectangle, 0 to 3.
struct Corners {
  KelPoint at[4];
};
// {2, 3, 4, 5} gives (6, 8), (2, 8), (6, 3), (2, 3). As in the two tilted forms below, corner 0 is
// the lowest and corner 2 the rightmost, which windowSize relies on.
Corners straight(KelRect r) {
  return {{{r.x + r.width, r.y + r.height}, {r.x, r.y + r.height}, {r.x + r.width, r.y}, {r.x, r.y}}};
}
// At 45 degrees, from the upper left corner: width runs down to the right, height down to the left.
Corners tiltedDown(KelRect r) {
  // {5, 1, 3, 2} gives (6, 6), (3, 3), (8, 4), (5, 1).
  return {{{r.x + r.width - r.height, r.y + r.width + r.height},
           {r.x - r.height, r.y + r.height},
           {r.x + r.width, r.y + r.width},
           {r.x, r.y}}};
}
// From the lower left corner: width runs up to the right, height up to the left.
Corners tiltedUp(KelRect r) {
  // {4, 6, 3, 2} gives (4, 8), (2, 6), (7, 5), (5, 3): here corner 0 is the starting point and
  // corner 3 the top.
  return {{{r.x, r.y + r.height},
           {r.x - r.height, r.y},
           {r.x + r.width, r.y + r.height - r.width},
           {r.x + r.width - r.height, r.y - r.width}}};
}

// Corners are kept in 32 bits. The lowest one is the first to leave them.
bool fits(KelRect r, bool tilted) {
  // Added in 64 bits, so that the test itself cannot overflow. With y = 2147483640 and width and
  // height 5, the straight bottom 2147483645 fits, the tilted one 2147483650 does not.
  const int64_t right = int64_t(r.x) + r.width, bottom = int64_t(r.y) + r.height + (tilted ? r.width : 0);
  return right <= INT32_MAX && bottom <= INT32_MAX;
}

// Leaves the weight alone, so that tilt can move a rectangle that already has one.
template <class W> void setCorners(KelHaarRect<W>& rect, const Corners& corners) {
  for (int i = 0; i < 4; ++i) rect.corner[i] = corners.at[i];
}

// The sum of all counts, or 0 if one of them is below 1.
int64_t countRects(const int32_t* counts, int length) {
  // 0 can only mean a bad count, because callers make sure first that length is at least 1.
  int64_t sum = 0;
  for (int i = 0; i < length; ++i) {
    if (counts[i] < 1) return 0;
    sum += counts[i];
  }
  return sum;
}

// The rectangles of all classifiers follow each other in rects and weights, counts[i] of them for
// classifier i. The state holds absolute pointers into its own block, so a byte copy of it would
// still point to the old one.
template <class W, bool Tilted>
KelResult initialise(KelHaarClassifier* state, const KelRect* rects, const W* weights, const W* thresholds,
                     const W* below, const W* above, const int32_t* counts, int length) {
  if (!state || !rects || !weights || !thresholds || !below || !above || !counts) return kelErrNullPtr;
  if (length < 1) return kelErrSize;
  if (length > kMostHaarClassifiers) return kelErrSizeTooLarge;
  const int64_t rectCount = countRects(counts, length);
  if (rectCount == 0) return kelErrSize;

  auto* classifier = reinterpret_cast<KelHaarWeakClassifier<W>*>(state + 1);
  auto* rect = reinterpret_cast<KelHaarRect<W>*>(classifier + length);
  *state = {length, int32_t(rectCount), classifier, Tilted, 0, 0, 0, nullptr, {}};

  // Classifiers with the same number of rectangles stand together: pairs, triples, all others. Tilted ones
  // stay as they are.
  const auto groupOf = [](int count) { return Tilted ? 2 : count == 2 ? 0 : count == 3 ? 1 : 2; };
  int stored = 0;
  // One pass for each group keeps the caller's order within it. Counts {3, 2, 4, 2} are stored as
  // places 1, 3, 0, 2, with pairs = 2 and pairsAndTriples = 3.
  for (int group = 0; group < 3; ++group) {
    int64_t first = 0;  // rectangle of classifier i
    // first must grow before i does, and also for classifiers that this pass skips, or the later
    // ones would get the wrong rectangles.
    for (int i = 0; i < length; first += counts[i], ++i) {
      if (groupOf(counts[i]) != group) continue;
      *classifier++ = {counts[i], 0, rect, thresholds[i], below[i], above[i], int32_t(uint32_t(i) << 8 | Tilted)};
      ++stored;
      // rect runs on through all passes, so rectangles lie in the order of the stored classifiers,
      // while k still follows the caller's order.
      for (int64_t k = first; k < first + counts[i]; ++k, ++rect) {
        const KelRect r = rects[k];
        if (r.x < 0 || r.y < 0 || r.width < 1 || r.height < 1) return kelErrBadArg;
        // The left corner x - height may be -1 but no less: x = 3 allows height 4, not 5.
        if (Tilted && r.height > int64_t(r.x) + 1) return kelErrBadArg;  // would leave the window at the left
        if (!fits(r, Tilted)) return kelErrBadArg;
        setCorners(*rect, Tilted ? tiltedDown(r) : straight(r));
        rect->weight = weights[k];
      }
    }
    // stored is not reset between groups, so these are ends of ranges from the front. Both stay 0
    // in a tilted state, where everything is in the last group.
    if (group == 0) state->pairs = stored;
    if (group == 1) state->pairsAndTriples = stored;
  }
  // Has to come after the loops, when rect points just behind the last rectangle.
  state->offsets = Scratch(rect).take<HaarOffsets>(rectCount, 64);
  return kelOk;
}

// A flag other than 0 turns the selected classifiers downwards, 0 upwards.
template <class W> KelResult tilt(const uint8_t* mask, int flag, KelHaarClassifier* state) {
  if (!state || !mask) return kelErrNullPtr;
  // given can read only straight corners, so a state with tilted ones is refused. All classifiers
  // to be turned must therefore be selected in a single call.
  if (state->hasTilted) return kelErrBadArg;
  const auto forEachSelected = [=](auto use) {
    for (auto* classifier = state->begin<W>(); classifier != state->end<W>(); ++classifier) {
      // The mask is in the caller's order, not in that of the stored classifiers.
      if (mask[classifier->place()]) use(*classifier);
    }
  };
  // Undoes straight. From tilted corners the differences would be width - height and width +
  // height instead.
  const auto given = [](const KelHaarRect<W>& rect) {
    const KelPoint first = rect.corner[3], opposite = rect.corner[0];
    return KelRect{first.x, first.y, opposite.x - first.x, opposite.y - first.y};
  };
  bool fit = true;
  forEachSelected([&](const auto& classifier) {
    // Upwards needs no test: nothing goes beyond x + width and y + height, which initialise has
    // checked.
    for (int i = 0; i < classifier.count; ++i) fit &= !flag || fits(given(classifier.rects[i]), true);
  });
  if (!fit) return kelErrBadArg;
  // Starts only after every selected rectangle has passed, so a failure leaves the state
  // unchanged.
  forEachSelected([=](auto& classifier) {
    for (int i = 0; i < classifier.count; ++i) {
      auto& rect = classifier.rects[i];
      setCorners(rect, flag ? tiltedDown(given(rect)) : tiltedUp(given(rect)));
    }
    classifier.word = 1;
    // Set in here so that a mask that selects nothing leaves the state open to another call.
    state->hasTilted = 1;
  });
  return kelOk;
}

template <class W> KelResult windowSize(const KelHaarClassifier* state, KelSize* size) {
  if (!state || !size) return kelErrNullPtr;
  KelSize window{0, 0};
  for (auto* classifier = state->begin<W>(); classifier != state->end<W>(); ++classifier) {
    for (int i = 0; i < classifier->count; ++i) {
      // Straight {2, 3, 4, 5} needs a window of 6 by 8, {5, 1, 3, 2} tilted downwards one of 8 by
      // 6.
      const KelPoint right = classifier->rects[i].corner[2], bottom = classifier->rects[i].corner[0];
      window = {std::max(window.width, right.x), std::max(window.height, bottom.y)};
    }
  }
  *size = window;
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel;
using namespace kel::analysis;

KelResult keliHaarClassifierGetSize(KelDataKind dataType, KelSize roiSize, const int32_t* pNum, int length,
                                    int* pSize) {
  if (!pNum || !pSize) return kelErrNullPtr;
  if (length < 1 || isEmpty(roiSize)) return kelErrSize;
  if (length > kMostHaarClassifiers) return kelErrSizeTooLarge;
  const int64_t rects = countRects(pNum, length);
  if (rects == 0) return kelErrSize;
  if (dataType != kelType32s && dataType != kelType32f) return kelErrDataType;
  // Two rows of scores, which nothing uses. Callers allocate by this number, so it is fixed.
  const int64_t twoRows = dataType == kelType32f ? roundUp(8 * int64_t(roiSize.width), 32) + 16 : 0;
  // Stands for int32_t too, since both types take four bytes.
  constexpr int64_t each = sizeof(KelHaarWeakClassifier<float>),
                    eachRect = sizeof(KelHaarRect<float>) + sizeof(HaarOffsets);
  // For kelType32s and counts {2, 3} this is 64 + 2 * 32 + 5 * 52 + 64 = 452.
  return reportSize(int64_t(sizeof(KelHaarClassifier)) + length * each + rects * eachRect + twoRows + 64, pSize);
}

KelResult keliHaarClassifierInit_32f(KelHaarClassifier* pState, const KelRect* pFeature, const float* pWeight,
                                     const float* pThreshold, const float* pVal1, const float* pVal2,
                                     const int32_t* pNum, int length) {
  return initialise<float, false>(pState, pFeature, pWeight, pThreshold, pVal1, pVal2, pNum, length);
}
KelResult keliHaarClassifierInit_32s(KelHaarClassifier* pState, const KelRect* pFeature, const int32_t* pWeight,
                                     const int32_t* pThreshold, const int32_t* pVal1, const int32_t* pVal2,
                                     const int32_t* pNum, int length) {
  return initialise<int32_t, false>(pState, pFeature, pWeight, pThreshold, pVal1, pVal2, pNum, length);
}
// Marks the state as tilted from the start, so keliTiltHaarFeatures_32f refuses it.
KelResult keliTiltedHaarClassifierInit_32f(KelHaarClassifier* pState, const KelRect* pFeature, const float* pWeight,
                                           const float* pThreshold, const float* pVal1, const float* pVal2,
                                           const int32_t* pNum, int length) {
  return initialise<float, true>(pState, pFeature, pWeight, pThreshold, pVal1, pVal2, pNum, length);
}
KelResult keliTiltedHaarClassifierInit_32s(KelHaarClassifier* pState, const KelRect* pFeature, const int32_t* pWeight,
                                           const int32_t* pThreshold, const int32_t* pVal1, const int32_t* pVal2,
                                           const int32_t* pNum, int length) {
  return initialise<int32_t, true>(pState, pFeature, pWeight, pThreshold, pVal1, pVal2, pNum, length);
}

// The state does not record its element type: the caller must pair _32f and _32s functions with
// the matching Init.
KelResult keliTiltHaarFeatures_32f(const uint8_t* pMask, int flag, KelHaarClassifier* pState) {
  return tilt<float>(pMask, flag, pState);
}
KelResult keliTiltHaarFeatures_32s(const uint8_t* pMask, int flag, KelHaarClassifier* pState) {
  return tilt<int32_t>(pMask, flag, pState);
}

KelResult keliGetHaarClassifierSize_32f(const KelHaarClassifier* pState, KelSize* pSize) {
  return windowSize<float>(pState, pSize);
}
KelResult keliGetHaarClassifierSize_32s(const KelHaarClassifier* pState, KelSize* pSize) {
  return windowSize<int32_t>(pState, pSize);
}
