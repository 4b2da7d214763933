// A Haar classifier in the caller's memory: a header, the weak classifiers, their rectangles, and at the
// end room for the places of the corners in one image. It may start at any address, so the structs are
// packed and all padding is written out. W is the type of weights, thresholds and leaf values: float or
// int32_t.
#pragma once

#include "core/rows.h"
#include "kelcv/analysis.h"

namespace kel::analysis {

// The sum of a rectangle is I(0) - I(1) - I(2) + I(3), I being the integral image at corner 0 to 3. Corner 3
// is the one that the caller gave, corner 0 lies opposite.
template <class W> struct __attribute__((packed)) KelHaarRect {
  KelPoint corner[4];
  W weight;
};

template <class W> struct __attribute__((packed)) KelHaarWeakClassifier {
  int32_t count, padding;
  KelHaarRect<W>* rects;
  W threshold, below, above;  // what a sum below the threshold adds to the score, and any other sum
  int32_t word;               // place in the caller's arrays times 256, plus 1 if tilted

  uint32_t place() const { return uint32_t(word) >> 8; }
};
inline constexpr int kMostHaarClassifiers = 1 << 24;  // whose places fit there

// Offsets of a rectangle's corners in an integral image, in elements.
struct __attribute__((packed)) HaarOffsets {
  int32_t corner[4];
};

static_assert(sizeof(KelHaarRect<float>) == 36 && sizeof(KelHaarWeakClassifier<float>) == 32);

}  // namespace kel::analysis

struct __attribute__((packed)) KelHaarClassifier {
  int32_t count, rectCount;
  void* classifiers;
  int32_t hasTilted;
  int32_t pairs;            // so many classifiers at the front have two rectangles each,
  int32_t pairsAndTriples;  // so many two or three
  int32_t padding;
  kel::analysis::HaarOffsets* offsets;  // for each rectangle
  uint8_t unused[24];

  template <class W> kel::analysis::KelHaarWeakClassifier<W>* begin() const {
    return static_cast<kel::analysis::KelHaarWeakClassifier<W>*>(classifiers);
  }
  template <class W> kel::analysis::KelHaarWeakClassifier<W>* end() const { return begin<W>() + count; }
};
static_assert(sizeof(KelHaarClassifier) == 64);
