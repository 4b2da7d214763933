// The arrival time of a front that leaves the zero pixels and moves one pixel in each unit of time.
//
// Sweeps go up and down by turns, until one changes nothing. In every row they go right and then left, and give
// each pixel the time at which the front comes from the row before and from the pixel before.
#include <algorithm>
#include <cmath>

#include "core/buffer_size.h"
#include "core/check.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "core/square_root.h"
#include "kelcv/distance.h"

namespace kel::distance {
namespace {

// The times of a pixel that the front has yet to reach, and of a neighbour outside the image. Both are later than any
// other, and yet their squares are finite: callers may have exceptions on.
constexpr float kUnreached = 1e15f, kNone = 1e18f;

// The time at a pixel whose neighbours the front reaches at p and q: if both help, it comes in at an angle.
float arrival(float p, float q) {
  const float between = p - q;
  if (!(std::abs(between) < 1)) return std::min(p, q) + 1;
  return ((p + q) + ScalarSqrt_32f(2 - between * between)) * 0.5f;
}
Floats arrival(Floats p, Floats q) {
  const Floats between = p - q, square = between * between;
  return select(square < 1.0f, ((p + q) + squareRoot(2.0f - minimum(square, spread(1.0f)))) * 0.5f,
                minimum(p, q) + 1.0f);
}

// The same into the zero region, where times are negative.
float arrivalInside(float p, float q) {
  if (p == 0) return q - 1;
  if (q == 0) return p - 1;
  const float between = p - q;
  if (!(std::abs(between) < 1)) return std::max(p, q) - 1;
  return ((p + q) - ScalarSqrt_32f(2 - between * between)) * 0.5f;
}

template <bool Signed> class FastMarching {
 public:
  // `depth`: how far times go below 0.
  FastMarching(Rows<const uint8_t> src, Rows<float> dst, KelSize size, float depth, uint8_t* buffer)
      : src_(src), dst_(dst), width_(size.width), height_(size.height), depth_(depth) {
    Scratch scratch(buffer);
    outside_ = scratch.take<float>(width_, 4);
    marks_ = scratch.take<uint8_t>(height_ + 2, 1) + 1;
  }

  void run() {
    std::fill_n(outside_, width_, kNone);
    std::fill_n(marks_ - 1, height_ + 2, uint8_t(1));
    for (int64_t y = 0; y < height_; ++y) {
      auto* const row = dst_[y];
      for (int64_t x = 0; x < width_; ++x) row[x] = src_[y][x] ? kUnreached : 0;
      if (y == 0 && src_[0][0]) row[0] = 999999;  // there the front starts if there is no zero pixel
      const auto* const above = y == 0 ? anywhere<const float>(outside_) : dst_[y - 1];
      scan<true>(y, above);
      scan<false>(y, above);
    }
    edgesCount_ = true;
    if (!sweep<false>()) return;
    edgesCount_ = false;
    while (sweep<true>() && sweep<false>()) {
    }
  }

 private:
  // Visits all rows but the one where the sweep before ended. Says whether anything changed.
  template <bool Down> bool sweep() {
    constexpr int step = Down ? 1 : -1;
    const int64_t first = Down ? 0 : height_ - 1, end = Down ? height_ : -1;
    marks_[first] = 0;
    bool anyChanged = false;
    for (int64_t y = first + step; y != end; y += step) {
      if (!marks_[y]) continue;
      bool changed = scan<true>(y, dst_[y - step]);
      changed |= scan<false>(y, dst_[y - step]);
      marks_[y] = changed;
      marks_[y - 1] |= changed, marks_[y + 1] |= changed;
      anyChanged |= changed;
    }
    return anyChanged;
  }

  // Along a row; `before` is the row that the front may come from.
  template <bool Right> bool scan(int64_t y, const Anywhere<float>* before) const {
    const uint8_t* const src = src_[y];
    auto* const row = dst_[y];
    bool changed = false;
    const auto visit = [&](int64_t from, int64_t to) {
      for (int64_t i = from; i < to; ++i) {
        const int64_t x = Right ? i : width_ - 1 - i;
        changed |= update(src[x], row[x], before[x], i == 0 ? kNone : float(row[Right ? x - 1 : x + 1]));
      }
    };
    // On the way back the last pixel has been seen.
    int64_t i = 1;
    if (Right) visit(0, 1);
    for (; i + 4 <= width_; i += 4) {
      const int64_t x = Right ? i : width_ - 4 - i;
      if (!isSettled(src + x, row + x, before + x, row + (Right ? x - 1 : x + 1))) visit(i, i + 4);
    }
    visit(i, width_);
    return changed;
  }

  // Would four pixels keep their times? Then none of them changes what the next one sees.
  static bool isSettled(const uint8_t* src, const Anywhere<float>* times, const Anywhere<float>* before,
                        const Anywhere<float>* beside) {
    const Ints isZero = lowInts(load4Bytes<Bytes>(src)) == 0;
    Floats p = load<Floats>(before), q = load<Floats>(beside);
    if (Signed) {
      if (signBits(isZero)) return !signBits((isZero == 0) | (p != 0.0f) | (q != 0.0f));
      p = maximum(p, Floats{}), q = maximum(q, Floats{});
    }
    return !signBits((isZero == 0) & (arrival(p, q) < load<Floats>(times)));
  }

  // Offers a pixel the time at which the front comes from two neighbours, and says whether it changes anything.
  bool update(bool isOpen, Anywhere<float>& time, float p, float q) const {
    if (isOpen) {
      // All of the zero region is where the front starts.
      if (Signed) p = std::max(p, 0.0f), q = std::max(q, 0.0f);
      const float earlier = arrival(p, q);
      if (!(earlier < time)) return false;
      time = earlier;
      return true;
    }
    if (!Signed) return false;
    // Inside it, 0 is where nothing has arrived, and times rise towards the edge.
    if (p == kNone) p = 0;
    if (q == kNone) q = 0;
    if (p > 0 || q > 0) {
      time = -1e-10f;
      return edgesCount_;
    }
    if (p == 0 && q == 0) return false;
    const float later = arrivalInside(p, q);
    if (!(later >= -depth_) || !(time == 0 || later > time)) return false;
    time = later;
    return true;
  }

  Rows<const uint8_t> src_;
  Rows<float> dst_;
  int64_t width_, height_;
  float depth_;
  float* outside_;           // the row above the first
  uint8_t* marks_;           // rows to visit, and one more on either side
  bool edgesCount_ = false;  // as changes, each time they are seen: so there is at least one sweep down
};

}  // namespace
}  // namespace kel::distance

using namespace kel;
using namespace kel::distance;

KelResult keliFastMarchingGetBufferSize_8u32f_C1R(KelSize roiSize, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  // More than it takes, but callers count on these very sizes.
  return reportSize((roundUp(roiSize.width, 32) + 5) * (int64_t(roiSize.height) + 3) + 40, pBufferSize);
}

KelResult keliFastMarching_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                     float radius, uint8_t* pBuffer) {
  const Rows<const uint8_t> src(pSrc, srcStep);
  const Rows<float> dst(pDst, dstStep);
  if (!src || !dst || !pBuffer) return kelErrNullPtr;
  if (const KelResult failed = checkImages(roiSize.width, roiSize.height, src, dst)) return failed;
  if (radius < 0) return kelErrBadArg;
  if (radius == 0) {
    FastMarching<false>(src, dst, roiSize, 0, pBuffer).run();
  } else {
    FastMarching<true>(src, dst, roiSize, radius + 1e-5f, pBuffer).run();
  }
  return kelOk;
}
