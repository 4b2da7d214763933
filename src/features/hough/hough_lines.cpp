// Straight lines, after Hough: every point votes for the lines that pass through it, and lines with more votes
// than their neighbours are found.
//
// Angle by angle: the votes of three neighbouring angles are all it takes to find the lines of the middle one.
#include "core/numbers.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "features/hough/hough_grid.h"
#include "features/nonzero.h"
#include "kelcv/features.h"

namespace kel::features {
namespace {

// Cosine and sine of an angle, in 1024ths of the distance between two lines. With tiny distances they exceed 32 bits.
struct Direction {
  int64_t cosine, sine;
};

// The points of an image that are not 0, each as y * pitch + x.
class Points {
 public:
  Points(Rows<const uint8_t> image, KelSize size, float distanceStep, Scratch& scratch)
      : points_(scratch.take<uint32_t>(int64_t(size.width) * size.height)), end_(points_) {
    const float reach = 1024 * (float(size.width) + float(size.height)) / distanceStep;
    paired_ = std::max(size.width, size.height) <= INT16_MAX && 1024 / distanceStep <= INT16_MAX && reach < 0x1p24f;
    pitch_ = paired_ ? 1 << 16 : uint32_t(size.width);

    for (int64_t y = 0; y < size.height; ++y) {
      const uint32_t first = uint32_t(y) * pitch_;
      forNonzero(image[y], size.width, [&](int64_t x) { *end_++ = first + uint32_t(x); });
    }
  }

  // Adds a vote for each point where its line's distance from the first pixel stands; votes[middle] is 0. With
  // floats the last digits of very large numbers get lost, which can move a vote.
  void vote(Direction direction, bool withFloats, int32_t middle, int32_t* votes) const {
    const auto [cosine, sine] = direction;
    const uint32_t* point = points_;
    if (paired_) {
      const Shorts factors = spreadPair(int16_t(cosine), int16_t(sine));
      const int32_t half = 512 + (middle << 10);
      for (; end_ - point >= 4; point += 4) {
        const auto places = (Longs)((dotPairs(load<Shorts>(point), factors) + half) >> 10);
        for (const int64_t two : {places[0], places[1]}) {
          ++votes[int32_t(two)];
          ++votes[two >> 32];
        }
      }
    }
    for (; point != end_; ++point) {
      const uint32_t x = *point % pitch_, y = *point / pitch_;
      const int64_t distance = withFloats ? roundToLong(float(x) * float(cosine) + float(y) * float(sine))
                                          : int64_t(x) * cosine + int64_t(y) * sine;
      ++votes[((distance + 512) >> 10) + middle];
    }
  }

 private:
  uint32_t* const points_;
  uint32_t* end_;
  uint32_t pitch_;
  bool paired_;  // as nearly always, coordinates and factors fit 16 bits, and floats would be exact
};

struct Line {
  int32_t distance, angle, votes;

  // More votes come first, then the smaller angle, then the smaller distance.
  bool operator<(const Line& other) const {
    if (votes != other.votes) return votes > other.votes;
    return angle != other.angle ? angle < other.angle : distance < other.distance;
  }
};

// The first lines of all that were found. Until they are complete they are a heap, the last one in front.
class FirstLines {
 public:
  FirstLines(int32_t most, int32_t threshold, Scratch& scratch)
      : lines_(scratch.take<Line>(most)), most_(most), votesToBeat_(threshold) {}

  int32_t votesToBeat() const { return votesToBeat_; }
  bool lostSome() const { return lostSome_; }

  void add(Line line) {
    if (count_ < most_) {
      lines_[count_++] = line;
      std::push_heap(lines_, lines_ + count_);
      return;
    }
    lostSome_ = true;
    if (line < lines_[0]) {
      std::pop_heap(lines_, lines_ + count_);
      lines_[count_ - 1] = line;
      std::push_heap(lines_, lines_ + count_);
    }
    votesToBeat_ = std::max(votesToBeat_, lines_[0].votes);  // of equal ones, the first found wins
  }

  int32_t write(const HoughGrid& grid, KelPointPolar step, KelPointPolar* out) {
    std::sort_heap(lines_, lines_ + count_);
    for (int32_t i = 0; i < count_; ++i) {
      out[i] = {float(lines_[i].distance - grid.middle()) * step.rho, float(lines_[i].angle) * step.theta};
    }
    return count_;
  }

 private:
  Line* const lines_;
  const int32_t most_;
  int32_t count_ = 0, votesToBeat_;
  bool lostSome_ = false;
};

// Finds the lines of an angle in its votes and those of the angles before and after. Of equal neighbours the
// first wins.
void findPeaks(const int32_t* before, const int32_t* votes, const int32_t* after, int32_t distances, int32_t angle,
               FirstLines& lines) {
  for (int32_t i = 0; i < distances; ++i) {
    while (i + 4 < distances && signBits(load<Ints>(votes + i) > lines.votesToBeat()) == 0) i += 4;
    const int32_t v = votes[i];
    if (v <= lines.votesToBeat()) continue;
    if (v > votes[i - 1] && v >= votes[i + 1] && v > before[i] && v >= after[i]) lines.add({i, angle, v});
  }
}

struct Request {
  Rows<const uint8_t> image;
  KelSize size;
  KelPointPolar step;
  int32_t threshold;
  KelPointPolar* lines;
  int32_t maxLineCount;
  int* lineCount;
  uint8_t* buffer;
};

// Callers allocate by this number, so it is fixed, whatever the search uses.
double bufferSize(KelSize size, const HoughGrid& grid, int32_t maxLineCount) {
  return 16 * (grid.distances + 4) + size.height * (4.0 * size.width + 64) + 16.0 * maxLineCount + 8 * grid.lastAngle +
         232;
}

KelResult check(const Request& r) {
  const auto [rho, theta] = r.step;
  if (r.image.step() < 1) return kelErrStep;
  if (isEmpty(r.size) || r.maxLineCount < 1) return kelErrSize;
  if (!isPositive(r.step) || rho > float(int64_t(r.size.width) + r.size.height) || double(theta) > 3.14159) {
    return kelErrBadArg;
  }
  if (r.threshold < 1) return kelErrBadArg;
  const HoughGrid grid(r.size, r.step);
  return bufferSize(r.size, grid, r.maxLineCount) > INT32_MAX ? kelErrSizeTooLarge : kelOk;
}

// Without a window, all lines are wanted.
KelResult findLines(const Request& r, const KelPointPolar* window) {
  const HoughGrid grid(r.size, r.step);
  const int32_t distances = int32_t(grid.distances), lastAngle = int32_t(grid.lastAngle), middle = grid.middle();

  // Rounding can move a vote beyond the first or the last distance, by so many cells at most.
  const int32_t beyond = 2 + distances / (1 << 21);
  Scratch scratch(r.buffer);
  const int64_t pitch = distances + 2 * beyond;
  int32_t* const votes = scratch.takeZeros<int32_t>(3 * pitch) + beyond;
  FirstLines lines(r.maxLineCount, r.threshold, scratch);
  const Points points(r.image, r.size, r.step.rho, scratch);

  // What lies outside of these has no votes. The votes just before the first distance count as a neighbour's.
  int32_t begin = -beyond, end = distances;
  if (window) {
    const float cells = 1.0f / r.step.rho, zero = float(middle);
    begin = truncateToInt(std::clamp(window[0].rho * cells + zero, float(-beyond), float(distances)));
    end = 1 + truncateToInt(std::clamp(cells * window[1].rho + zero, float(-beyond - 1), float(distances - 1)));
  }
  const auto isWanted = [&](int32_t angle) {
    const float theta = float(angle) * r.step.theta;
    return !window || (window[0].theta <= theta && theta <= window[1].theta);
  };

  const double scale = double(1.0f / r.step.rho) * 1024;
  float theta = 0;
  int32_t *before = votes, *here = before + pitch, *after = here + pitch;
  for (int32_t angle = 0; angle <= lastAngle + 1; ++angle, theta += r.step.theta) {
    std::fill_n(after - beyond, pitch, 0);
    if (angle <= lastAngle && isWanted(angle)) {
      const Direction direction{int64_t(std::cos(double(theta)) * scale), int64_t(std::sin(double(theta)) * scale)};
      points.vote(direction, !window, middle, after);
      std::fill(after - beyond, after + begin, 0);
      std::fill(after + end, after + distances + beyond, 0);
    }
    if (angle > 0 && isWanted(angle - 1)) findPeaks(before, here, after, distances, angle - 1, lines);
    std::swap(before, here);
    std::swap(here, after);
  }

  *r.lineCount = lines.write(grid, r.step, r.lines);
  return lines.lostSome() ? kelWarnOutputFull : kelOk;
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

KelResult keliHoughLineGetSize_8u_C1R(KelSize roiSize, KelPointPolar delta, int maxLineCount, int* pBufSize) {
  if (!pBufSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  if (!isPositive(delta)) return kelErrBadArg;
  return reportWrappedSize(bufferSize(roiSize, {roiSize, delta}, maxLineCount), pBufSize);
}

KelResult keliHoughLine_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, KelPointPolar delta, int threshold,
                                  KelPointPolar* pLine, int maxLineCount, int* pLineCount, uint8_t* pBuffer) {
  if (!pSrc || !pLine || !pLineCount || !pBuffer) return kelErrNullPtr;
  const Request request{{pSrc, srcStep}, roiSize, delta, threshold, pLine, maxLineCount, pLineCount, pBuffer};
  if (const KelResult failed = check(request)) return failed;
  return findLines(request, nullptr);
}

KelResult keliHoughLine_Region_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, KelPointPolar* pLine,
                                         KelPointPolar dstRoi[2], int maxLineCount, int* pLineCount,
                                         KelPointPolar delta, int threshold, uint8_t* pBuffer) {
  if (!pSrc || !pLine || !pLineCount || !pBuffer || !dstRoi) return kelErrNullPtr;
  const Request request{{pSrc, srcStep}, roiSize, delta, threshold, pLine, maxLineCount, pLineCount, pBuffer};
  if (const KelResult failed = check(request)) return failed;
  if (!(dstRoi[1].theta >= dstRoi[0].theta) || !(dstRoi[1].rho >= dstRoi[0].rho)) {
    *pLineCount = 0;
    return kelErrEmptyRange;
  }
  for (int i = 0; i < 2; ++i) {
    float& theta = dstRoi[i].theta;
    theta = double(theta) < 3.14159 ? std::max(0.0f, theta) : 3.14159f;
  }
  return findLines(request, dstRoi);
}
