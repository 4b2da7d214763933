// Reconstruction by raster passes, down and up by turns, until one changes nothing.
//
// A pass takes each row together with the row before it, and lets the values run along the row. Marks
// remember which rows may still change; after the first passes few do.
//
// Values spread as in a dilation or an erosion, and the opposite extremum stops them at the mask. The order of its
// arguments decides about zeros of both signs and about the way of a NaN.
#include <algorithm>
#include <bit>

#include "core/buffer_size.h"
#include "core/check.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "kelcv/reconstruction.h"
#include "morphology/extremum.h"

namespace kel::morphology {
namespace {

// --- Rows ---

// A NaN that stays one has not changed; else an image with NaN would never be finished.
template <class T> bool differ(T a, T b) { return a != b && (a == a || b == b); }

// out = the values that reach a row from itself and from the row before it. Not inlined: among the passes Clang does
// not turn these loops into vectors, and images of bytes take five times as long.
template <Op op, class T>
[[gnu::noinline]] void gather(const Anywhere<T>* before, const Anywhere<T>* row, T* out, int64_t width,
                              bool diagonals) {
  const auto reach = [=](int64_t x, T fromBefore) { out[x] = extremum<op>(fromBefore, T(row[x])); };
  if (!diagonals || width == 1) {
    for (int64_t x = 0; x < width; ++x) reach(x, before[x]);
    return;
  }
  const int64_t last = width - 1;
  reach(0, extremum<op>(T(before[0]), T(before[1])));
  for (int64_t x = 1; x < last; ++x) {
    reach(x, extremum<op>(extremum<op>(T(before[x - 1]), T(before[x])), T(before[x + 1])));
  }
  reach(last, extremum<op>(T(before[last - 1]), T(before[last])));
}

// Lets the values of `from` run along the row, to the right or to the left, and says whether the row changed.
// `from` may be the row itself.
template <Op op, bool Right, class T>
bool runOneByOne(const Anywhere<T>* from, const Anywhere<T>* mask, Anywhere<T>* row, int64_t width) {
  bool changed = false;
  T running = from[Right ? 0 : width - 1];
  for (int64_t i = 0; i < width; ++i) {
    const int64_t x = Right ? i : width - 1 - i;
    running = extremum<opposite(op)>(T(mask[x]), extremum<op>(T(from[x]), running));
    changed |= differ(running, T(row[x]));
    row[x] = running;
  }
  return changed;
}

// What a pixel does to the value that arrives from its neighbour: lifts it to `lowest`, cuts it off at `highest`.
// So do several pixels together, which lets a whole group find its way in a few steps.
template <class V> struct Passage {
  V lowest, highest;

  V operator()(V value) const { return maximum(lowest, minimum(highest, value)); }
};

// The passages through each pixel of a group and all before it.
template <bool Right, int Pixels = 1, class V> Passage<V> joinPassages(Passage<V> p) {
  using T = std::remove_cvref_t<decltype(p.lowest[0])>;
  if constexpr (Pixels == laneCount<T>) {
    return p;
  } else {
    const V least = spread(kLoser<T, Op::Dilate>), most = spread(kLoser<T, Op::Erode>);
    const auto before = [](V v, V outside) {
      return Right ? joined<laneCount<T> - Pixels>(outside, v) : joined<Pixels>(v, outside);
    };
    return joinPassages<Right, 2 * Pixels, V>({p(before(p.lowest, least)), p(before(p.highest, most))});
  }
}

// The same as runOneByOne for integers, and for floats among which are no NaN and no zeros but +0.
template <Op op, bool Right, class T>
bool runInGroups(const Anywhere<T>* from, const Anywhere<T>* mask, Anywhere<T>* row, int64_t width) {
  using V = Lanes<T>;
  constexpr int lanes = laneCount<T>;
  const int64_t last = width - lanes;
  V running = spread(T(from[Right ? 0 : width - 1]));
  Bytes changes{};
  const auto group = [&](int64_t x) {
    const V value = load<V>(from + x), limit = load<V>(mask + x);
    const V stopped = extremum<opposite(op)>(value, limit);
    const Passage<V> passage = op == Op::Dilate ? Passage<V>{stopped, limit} : Passage<V>{limit, stopped};
    const V result = joinPassages<Right>(passage)(running);
    changes |= (Bytes)result ^ load<Bytes>(row + x);
    store(row + x, result);
    running = Right ? spreadLast(result) : spreadFirst(result);
  };
  for (int64_t i = 0; i <= last; i += lanes) group(Right ? i : last - i);
  // The rest together with pixels before it, which stay as they are now.
  if (width % lanes != 0) {
    running = spread(T(row[Right ? last - 1 : lanes]));
    group(Right ? last : 0);
  }
  return signBits(changes == 0) != 0xFFFF;
}

// Subnormal numbers are zeros of yet other bits in threads that take them for zero. Only their bits tell: compilers may
// take it that no thread does.
bool hasNaNOrOtherZero(Rows<const float> image, KelSize size) {
  constexpr int32_t infinity = 0x7F800000, smallestNormal = 0x00800000;
  int32_t found = 0;
  for (int y = 0; y < size.height && !found; ++y) {
    const auto* const row = image[y];
    for (int x = 0; x < size.width; ++x) {
      const int32_t bits = std::bit_cast<int32_t>(float(row[x])), magnitude = bits & INT32_MAX;
      found |= (magnitude > infinity) | ((bits != 0) & (magnitude < smallestNormal));
    }
  }
  return found;
}

// --- Passes ---

template <Op op, class T> class Reconstruction {
 public:
  Reconstruction(Rows<const T> mask, Rows<T> marker, KelSize size, bool diagonals, uint8_t* buffer)
      : mask_(mask), marker_(marker), width_(size.width), height_(size.height), diagonals_(diagonals) {
    Scratch scratch(buffer);
    gathered_ = scratch.take<T>(width_, 32);
    marks_ = scratch.take<uint8_t>(height_, 1);
    inGroups_ = width_ >= laneCount<T>;
    if constexpr (std::is_same_v<T, float>) {
      inGroups_ = inGroups_ && !hasNaNOrOtherZero(mask, size) && !hasNaNOrOtherZero(marker, size);
    }
  }

  void run() {
    // Once over everything, down and up.
    markAll();
    runAlone<true>(0);
    runAlone<false>(0);
    pass<true>(kBothWays);
    markAll();
    pass<false>(kBothWays);
    markAll();

    // Then only where something may still change. Passes that keep finding as much to do as those before
    // them are in a maze, where running both ways pays.
    for (int way = kOneWay;;) {
      const int down = pass<true>(way);
      if (down == 0) return;
      const int up = pass<false>(way);
      if (up == 0) return;
      if (up > 0.9 * down && way > kBothWays) way -= 1;
    }
  }

 private:
  // How far values run in each row that a pass visits. For floats, where zeros have signs, the result hangs
  // on what happens to the first row too, which has no row before it.
  enum {
    kOneWay = 2,         // in the direction of the pass; the first row if it is marked
    kBothWaysFirst = 1,  // right, then left; the first row in the direction of the pass
    kBothWays = 0        // right, then left; the first row stays as it is
  };

  void markAll() { std::fill_n(marks_, height_, uint8_t(1)); }

  template <bool Right> bool runFrom(const Anywhere<T>* from, int64_t y) {
    if constexpr (!std::is_same_v<T, double>) {
      if (inGroups_) return runInGroups<op, Right, T>(from, mask_[y], marker_[y], width_);
    }
    return runOneByOne<op, Right, T>(from, mask_[y], marker_[y], width_);
  }
  template <bool Right> bool runAlone(int64_t y) { return runFrom<Right>(marker_[y], y); }

  // Returns how many rows changed.
  template <bool Down> int pass(int way) {
    constexpr int step = Down ? 1 : -1;
    const int64_t first = Down ? 0 : height_ - 1, end = Down ? height_ : -1;
    int changedRows = 0;
    bool changed = false;  // the row before
    if (way == kBothWaysFirst || (way == kOneWay && marks_[first])) {
      marks_[first] = runAlone<Down>(first);
      if (way == kOneWay) changedRows = changed = marks_[first];
    }
    for (int64_t y = first + step; y != end; y += step) {
      if (!changed && !marks_[y]) continue;
      gather<op, T>(marker_[y - step], marker_[y], gathered_, width_, diagonals_);
      if (way == kOneWay) {
        changed = runFrom<Down>(anywhere<const T>(gathered_), y);
      } else {
        changed = runFrom<true>(anywhere<const T>(gathered_), y);
        changed |= runAlone<false>(y);
      }
      marks_[y] = changed;
      marks_[y - step] |= changed;
      changedRows += changed;
    }
    return changedRows;
  }

  Rows<const T> mask_;
  Rows<T> marker_;
  int64_t width_, height_;
  bool diagonals_, inGroups_;
  T* gathered_;
  uint8_t* marks_;  // rows that the next pass has to visit
};

template <Op op, class T>
KelResult reconstruct(Rows<const T> mask, Rows<T> marker, KelSize size, uint8_t* buffer, KelNormKind norm) {
  if (!mask || !marker || !buffer) return kelErrNullPtr;
  if (const KelResult failed = checkImages(size.width, size.height, mask, marker)) return failed;
  if (norm != kelNormInf && norm != kelNormL1) return kelErrBadArg;
  Reconstruction<op, T>(mask, marker, size, norm == kelNormInf, buffer).run();
  return kelOk;
}

}  // namespace
}  // namespace kel::morphology

using namespace kel;
using namespace kel::morphology;

KelResult keliMorphReconstructGetBufferSize(KelSize roiSize, KelDataKind dataType, int numChannels, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  const int64_t element = dataType == kelType8u    ? 1
                          : dataType == kelType16u ? 2
                          : dataType == kelType32f ? 4
                          : dataType == kelType64f ? 8
                                                   : 0;
  if (element == 0) return kelErrDataType;
  if (numChannels != 1) return kelErrChannels;
  // More than it takes, but callers count on these very sizes.
  int64_t bytes = 4 * element * roiSize.width + roiSize.height + 160 + element;
  if (dataType == kelType16u) bytes += roiSize.height + 160;
  return reportSize(bytes, pBufferSize);
}

KelResult keliMorphReconstructDilate_8u_C1IR(const uint8_t* pMask, int maskStep, uint8_t* pMarker, int markerStep,
                                             KelSize roiSize, uint8_t* pBuffer, KelNormKind norm) {
  return reconstruct<Op::Dilate, uint8_t>({pMask, maskStep}, {pMarker, markerStep}, roiSize, pBuffer, norm);
}
KelResult keliMorphReconstructDilate_16u_C1IR(const uint16_t* pMask, int maskStep, uint16_t* pMarker, int markerStep,
                                              KelSize roiSize, uint8_t* pBuffer, KelNormKind norm) {
  return reconstruct<Op::Dilate, uint16_t>({pMask, maskStep}, {pMarker, markerStep}, roiSize, pBuffer, norm);
}
KelResult keliMorphReconstructDilate_32f_C1IR(const float* pMask, int maskStep, float* pMarker, int markerStep,
                                              KelSize roiSize, uint8_t* pBuffer, KelNormKind norm) {
  return reconstruct<Op::Dilate, float>({pMask, maskStep}, {pMarker, markerStep}, roiSize, pBuffer, norm);
}
KelResult keliMorphReconstructDilate_64f_C1IR(const double* pMask, int maskStep, double* pMarker, int markerStep,
                                              KelSize roiSize, uint8_t* pBuffer, KelNormKind norm) {
  return reconstruct<Op::Dilate, double>({pMask, maskStep}, {pMarker, markerStep}, roiSize, pBuffer, norm);
}
KelResult keliMorphReconstructErode_8u_C1IR(const uint8_t* pMask, int maskStep, uint8_t* pMarker, int markerStep,
                                            KelSize roiSize, uint8_t* pBuffer, KelNormKind norm) {
  return reconstruct<Op::Erode, uint8_t>({pMask, maskStep}, {pMarker, markerStep}, roiSize, pBuffer, norm);
}
KelResult keliMorphReconstructErode_16u_C1IR(const uint16_t* pMask, int maskStep, uint16_t* pMarker, int markerStep,
                                             KelSize roiSize, uint8_t* pBuffer, KelNormKind norm) {
  return reconstruct<Op::Erode, uint16_t>({pMask, maskStep}, {pMarker, markerStep}, roiSize, pBuffer, norm);
}
KelResult keliMorphReconstructErode_32f_C1IR(const float* pMask, int maskStep, float* pMarker, int markerStep,
                                             KelSize roiSize, uint8_t* pBuffer, KelNormKind norm) {
  return reconstruct<Op::Erode, float>({pMask, maskStep}, {pMarker, markerStep}, roiSize, pBuffer, norm);
}
KelResult keliMorphReconstructErode_64f_C1IR(const double* pMask, int maskStep, double* pMarker, int markerStep,
                                             KelSize roiSize, uint8_t* pBuffer, KelNormKind norm) {
  return reconstruct<Op::Erode, double>({pMask, maskStep}, {pMarker, markerStep}, roiSize, pBuffer, norm);
}
