// Line segments, after Hough, by chance: points vote one by one, and as soon as a line has enough votes, it is
// followed from the last of them. The points of a segment take no further part.
#include "core/scratch.h"
#include "features/hough/hough_grid.h"
#include "kelcv/features.h"

// Made for a grid of lines, by the initialiser, at any address.
struct __attribute__((packed)) KelHoughProbLineSpec {
  KelPointPolar step;
  int32_t hint;  // the caller's, not used
  struct __attribute__((packed)) {
    float cosine, sine;  // in distances between two lines
  } angles[];
};

namespace kel::features {
namespace {

// The same numbers every time, so that an image always has the same segments.
class Chance {
 public:
  uint32_t below(uint32_t n) {
    state_ = (state_ & UINT32_MAX) * 4164903690 + (state_ >> 32);
    return uint32_t(state_) % n;
  }

 private:
  uint64_t state_ = UINT64_MAX;
};

// The votes of all lines.
class Votes {
 public:
  Votes(const HoughGrid& grid, const KelHoughProbLineSpec& spec, Scratch& scratch)
      : spec_(spec),
        angles_(int32_t(grid.lastAngle) + 1),
        distances_(int32_t(grid.distances)),
        middle_(grid.middle()),
        votes_(scratch.takeZeros<int32_t>(int64_t(angles_) * distances_, 4)) {}

  // Returns the first of the angles whose line has most votes now, or -1 if that is less than enough.
  int32_t add(KelPoint point, int32_t enough) {
    int32_t best = -1, most = enough - 1;
    forEachLine(point, [&](int32_t angle, int32_t& votes) {
      if (++votes > most) most = votes, best = angle;
    });
    return best;
  }
  void remove(KelPoint point) {
    forEachLine(point, [](int32_t, int32_t& votes) { --votes; });
  }

 private:
  // Of the lines through a point, those on the grid: if its steps are large, some are not.
  template <class Do> void forEachLine(KelPoint point, Do line) const {
    // First the distances of some lines at once, then their votes, which lie far apart.
    constexpr int32_t some = 64;
    const float x = float(point.x), y = float(point.y);
    for (int32_t first = 0; first < angles_; first += some) {
      const int32_t n = std::min(angles_ - first, some);
      const auto* const angles = spec_.angles + first;
      int32_t distances[some];
      for (int32_t i = 0; i < n; ++i) distances[i] = middle_ + int32_t(x * angles[i].cosine + y * angles[i].sine);

      int32_t* row = votes_ + int64_t(first) * distances_;
      for (int32_t i = 0; i < n; ++i, row += distances_) {
        if (uint32_t(distances[i]) < uint32_t(distances_)) line(first + i, row[distances[i]]);
      }
    }
  }

  const KelHoughProbLineSpec& spec_;
  const int32_t angles_, distances_, middle_;
  int32_t* const votes_;
};

// From pixel to pixel along a line, in 65536ths of a pixel.
struct Walk {
  int64_t x, y, stepX, stepY;

  Walk(KelPoint from, float cosine, float sine)
      : x(from.x * int64_t(65536) + 32768), y(from.y * int64_t(65536) + 32768) {
    if (std::abs(sine) > std::abs(cosine)) {
      stepX = sine < 0 ? 65536 : -65536;
      stepY = int64_t(cosine * 65536.0f / std::abs(sine));
    } else {
      stepX = int64_t(sine * -65536.0f / std::abs(cosine));
      stepY = cosine > 0 ? 65536 : -65536;
    }
  }
  Walk back() const {
    Walk other = *this;
    other.stepX = -stepX, other.stepY = -stepY;
    return other;
  }
  void go() { x += stepX, y += stepY; }
  KelPoint pixel() const { return {int32_t(x >> 16), int32_t(y >> 16)}; }
};

// The points that have not become part of a segment.
class Points {
 public:
  Points(Rows<const uint8_t> image, KelSize size, Scratch& scratch)
      : size_(size),
        waiting_(scratch.take<uint32_t>(int64_t(size.width) * size.height, 4)),
        present_(scratch.take<uint8_t>(int64_t(size.width) * size.height, 1)) {
    uint32_t place = 0;
    for (int64_t y = 0; y < size.height; ++y) {
      const uint8_t* const row = image[y];
      for (int64_t x = 0; x < size.width; ++x, ++place) {
        present_[place] = row[x] != 0;
        waiting_[count_] = place;
        count_ += row[x] != 0;
      }
    }
  }

  bool allDrawn() const { return count_ == 0; }
  KelPoint draw(Chance& chance) {
    const uint32_t i = chance.below(count_), place = waiting_[i];
    waiting_[i] = waiting_[--count_];
    return {int32_t(place % uint32_t(size_.width)), int32_t(place / uint32_t(size_.width))};
  }

  uint8_t& at(KelPoint p) const { return present_[int64_t(p.y) * size_.width + p.x]; }

  // The last point on the way that can be reached without a longer gap.
  KelPoint endOf(Walk walk, int32_t longestGap) const {
    KelPoint end = walk.pixel();
    int32_t gap = 0;
    for (KelPoint p = end; uint32_t(p.x) < uint32_t(size_.width) && uint32_t(p.y) < uint32_t(size_.height);
         walk.go(), p = walk.pixel()) {
      if (at(p)) {
        end = p;
        gap = 0;
      } else if (gap++ >= longestGap) {
        break;
      }
    }
    return end;
  }

  // Takes away the points up to the end, and their votes too if there are any given.
  void remove(Walk walk, KelPoint end, Votes* votes) {
    for (;; walk.go()) {
      const KelPoint p = walk.pixel();
      if (at(p) && votes) votes->remove(p);
      at(p) = 0;
      if (p.x == end.x && p.y == end.y) return;
    }
  }

 private:
  const KelSize size_;
  uint32_t* const waiting_;
  uint8_t* const present_;
  uint32_t count_ = 0;
};

struct Wanted {
  int32_t votes, length, longestGap;
};

struct Segments {
  KelLineSegment* first;
  int32_t most, *count;
};

KelResult findSegments(Rows<const uint8_t> image, KelSize size, const HoughGrid& grid, const KelHoughProbLineSpec& spec,
                       Wanted wanted, Segments out, uint8_t* buffer) {
  Scratch scratch(buffer);
  Votes votes(grid, spec, scratch);
  Points points(image, size, scratch);
  Chance chance;
  *out.count = 0;
  while (!points.allDrawn()) {
    const KelPoint point = points.draw(chance);
    if (!points.at(point)) continue;
    const int32_t angle = votes.add(point, wanted.votes);
    if (angle < 0) continue;

    const Walk there(point, spec.angles[angle].cosine, spec.angles[angle].sine), back = there.back();
    const KelPoint a = points.endOf(there, wanted.longestGap), b = points.endOf(back, wanted.longestGap);
    const bool isLong = std::max(std::abs(a.x - b.x), std::abs(a.y - b.y)) >= wanted.length;
    points.remove(there, a, isLong ? &votes : nullptr);
    points.remove(back, b, isLong ? &votes : nullptr);
    if (!isLong) continue;
    if (*out.count >= out.most) return kelWarnOutputFull;
    out.first[(*out.count)++] = {a.x, a.y, b.x, b.y};
  }
  return kelOk;
}

// Callers allocate by these numbers, so they are fixed, whatever the search uses.
double specSize(const HoughGrid& grid) { return 8 * grid.lastAngle + 20; }
double bufferSize(KelSize size, const HoughGrid& grid) {
  return 9.0 * size.width * size.height + 4 * grid.distances * (grid.lastAngle + 1);
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

KelResult keliHoughProbLineGetSize_8u_C1R(KelSize roiSize, KelPointPolar delta, int* pSpecSize, int* pBufSize) {
  if (!pSpecSize || !pBufSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  if (!isPositive(delta)) return kelErrBadArg;
  const HoughGrid grid(roiSize, delta);
  const KelResult result = reportWrappedSize(specSize(grid), pSpecSize);
  return std::max(result, reportWrappedSize(bufferSize(roiSize, grid), pBufSize));
}

KelResult keliHoughProbLineInit_8u32f_C1R(KelSize roiSize, KelPointPolar delta, int hint, KelHoughProbLineSpec* pSpec) {
  if (isEmpty(roiSize)) return kelErrSize;
  if (!isPositive(delta)) return kelErrBadArg;
  if (!pSpec) return kelErrNullPtr;
  const HoughGrid grid(roiSize, delta);
  if (specSize(grid) > INT32_MAX) return kelErrSizeTooLarge;

  pSpec->step = delta;
  pSpec->hint = hint;
  const double scale = double(1.0f / delta.rho);
  float theta = 0;
  for (int32_t i = 0; i <= int32_t(grid.lastAngle); ++i, theta += delta.theta) {
    pSpec->angles[i] = {float(std::cos(double(theta)) * scale), float(std::sin(double(theta)) * scale)};
  }
  return kelOk;
}

KelResult keliHoughProbLine_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, int threshold, int lineLength,
                                      int lineGap, KelLineSegment* pLine, int maxLineCount, int* pLineCount,
                                      uint8_t* pBuffer, const KelHoughProbLineSpec* pSpec) {
  if (!pSrc || !pLine || !pLineCount || !pBuffer || !pSpec) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  if (threshold < 1 || lineLength < 0 || lineGap < 0) return kelErrBadArg;
  const HoughGrid grid(roiSize, pSpec->step);
  if (bufferSize(roiSize, grid) > INT32_MAX) return kelErrSizeTooLarge;

  return findSegments({pSrc, srcStep}, roiSize, grid, *pSpec, {threshold, lineLength, lineGap},
                      {pLine, maxLineCount, pLineCount}, pBuffer);
}
