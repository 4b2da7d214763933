// Corners by the segment test: neighbouring pixels of a circle that are all brighter than its centre, or all darker.
//
// Sixteen neighbouring centres are tested at once. Their score, the smallest difference on the best arc, costs no
// more than the test itself: it is the difference between the centre and the darkest pixel of the brightest arc, or
// the brightest pixel of the darkest one.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/buffer_size.h"
#include "core/rows.h"
#include "core/simd.h"
#include "features/corners/fast_spec.h"
#include "features/nonzero.h"

namespace kel::features {
namespace {

// The pixels on a circle, and how many of them make an arc.
struct AnyShape {
  int length, arc;
};
struct NineOfSixteen {
  static constexpr int length = 16, arc = 9;
};

// The darkest pixel of every arc, and of these the brightest.
template <class Shape> Bytes brightestArc(Shape shape, const Bytes* pixel) {
  constexpr int most = FastCircle::kMostPixels / 2;
  const int half = shape.length / 2, common = shape.arc - 1;
  const auto at = [&](int i) { return pixel[i < shape.length ? i : i - shape.length]; };

  // Two neighbouring arcs have all but two pixels in common: those from pixel 1, 3, 5 ... on.
  Bytes darkest[most];
  for (int i = 0; i < half; ++i) darkest[i] = minimum(at(2 * i + 1), at(2 * i + 2));
  const auto widen = [&](int shift) {
    Bytes wider[most];
    for (int i = 0; i < half; ++i) {
      const int other = i + shift / 2;
      wider[i] = minimum(darkest[i], darkest[other < half ? other : other - half]);
    }
    for (int i = 0; i < half; ++i) darkest[i] = wider[i];
  };
  int covered = 2;
  for (; 2 * covered <= common; covered *= 2) widen(covered);
  if (common - covered > 1) widen((common - covered) & ~1);

  Bytes brightest{};
  for (int i = 0; i < half; ++i) {
    Bytes inner = darkest[i];
    if (common % 2 != 0) inner = minimum(inner, at(2 * i + common));
    brightest = maximum(brightest, minimum(inner, maximum(at(2 * i), at(2 * i + shape.arc))));
  }
  return brightest;
}

// Where a circle's pixels lie in an image.
struct Offsets {
  int64_t of[FastCircle::kMostPixels];
  Offsets(const FastCircle& circle, int64_t step) {
    for (int i = 0; i < circle.length; ++i) of[i] = circle.pixel[i].y * step + circle.pixel[i].x;
  }
};

// Writes the scores and types of 16 neighbouring centres, 0 where there is no corner.
template <class Shape>
[[gnu::flatten]] void testCentres(Shape shape, const Offsets& offsets, const uint8_t* centres, Bytes threshold,
                                  uint8_t* scores, uint8_t* types) {
  const auto pixel = [&](int i) { return load<Bytes>(centres + offsets.of[i]); };
  const Bytes centre = load<Bytes>(centres);
  const auto exceeds = [=](Bytes difference) { return (Bytes)(subtractSaturated(difference, threshold) != 0); };

  const auto write = [=](Bytes brighter, Bytes darker) {
    store(scores, (brighter & exceeds(brighter)) | (darker & exceeds(darker)));
    store(types, (exceeds(brighter) & uint8_t(kelFastNBrightGround)) | (exceeds(darker) & uint8_t(kelFastNDarkGround)));
  };

  // Every arc has a pixel of any two that lie opposite each other. Two such pairs rule out most centres, all pairs
  // most of the others.
  const int half = shape.length / 2;
  Bytes bright = spread(uint8_t(255)), dark{};
  const auto takePair = [&](int i) {
    const Bytes a = pixel(i), b = pixel(i + half);
    bright = minimum(bright, maximum(a, b)), dark = maximum(dark, minimum(a, b));
  };
  const auto mayBeBrighter = [&] { return signBits(exceeds(subtractSaturated(bright, centre))) != 0; };
  const auto mayBeDarker = [&] { return signBits(exceeds(subtractSaturated(centre, dark))) != 0; };
  takePair(0);
  takePair(half / 2);
  if (!mayBeBrighter() && !mayBeDarker()) return write(Bytes{}, Bytes{});
  for (int i = 1; i < half; ++i) takePair(i);

  Bytes pixels[FastCircle::kMostPixels], brighter{}, darker{};
  if (mayBeBrighter()) {
    for (int i = 0; i < shape.length; ++i) pixels[i] = pixel(i);
    brighter = subtractSaturated(brightestArc(shape, pixels), centre);
  }
  if (mayBeDarker()) {
    for (int i = 0; i < shape.length; ++i) pixels[i] = ~pixel(i);
    darker = subtractSaturated(brightestArc(shape, pixels), ~centre);
  }
  write(brighter, darker);
}

// Tests rows of an image.
template <class Shape> class Detector {
 public:
  Detector(Rows<const uint8_t> source, const FastSpec& spec, const FastCircle& circle, Shape shape)
      : source_(source),
        radius_(spec.radius),
        shape_(shape),
        offsets_(circle, source.step()),
        patchOffsets_(circle, kPatchStep),
        threshold_(spread(uint8_t(std::clamp(spec.threshold, 0, 255)))) {}

  const Offsets& offsets() const { return offsets_; }

  // n pixels from (x, y) on.
  void testRow(int64_t x, int64_t y, int64_t n, uint8_t* scores, uint8_t* types) const {
    const int64_t end = x + n;
    for (; x + 16 <= end; x += 16, scores += 16, types += 16) {
      testCentres(shape_, offsets_, source_[y] + x, threshold_, scores, types);
    }
    if (x == end) return;

    // The last few, with what is around them but no more: the image may end there.
    const size_t rest = size_t(end - x);
    uint8_t patch[(2 * kMostRadius + 1) * kPatchStep] = {}, lastScores[16], lastTypes[16];
    for (int64_t j = 0; j <= 2 * radius_; ++j) {
      std::memcpy(patch + j * kPatchStep, source_[y + j - radius_] + x - radius_, rest + size_t(2 * radius_));
    }
    testCentres(shape_, patchOffsets_, patch + radius_ * kPatchStep + radius_, threshold_, lastScores, lastTypes);
    std::memcpy(scores, lastScores, rest);
    std::memcpy(types, lastTypes, rest);
  }

 private:
  static constexpr int64_t kMostRadius = 9, kPatchStep = 16 + 2 * kMostRadius;

  const Rows<const uint8_t> source_;
  const int64_t radius_;
  const Shape shape_;
  const Offsets offsets_, patchOffsets_;
  const Bytes threshold_;
};

// The direction from a centre to the bright side of its circle, as one of `bins`: 0 is to the left, and they go on
// by way of below. Part of the promised bits, the two shapes sum in their own ways: where a circle is the same all
// around, one gives bin 0 and the other whatever its rounding leaves.
template <class Shape> class Directions;

template <> class Directions<AnyShape> {
 public:
  // Without bins there are no directions to tell, and no time to lose on them.
  Directions(AnyShape shape, int bins) : length_(bins ? shape.length : 0), factor_(float(bins) * 0.15915494f) {
    const float part = 6.2831855f / float(shape.length);
    for (int i = 0; i < length_; ++i) {
      const double angle = float(i) * part;
      sine_[i] = std::sin(angle), cosine_[i] = std::cos(angle);
    }
  }
  int operator()(const uint8_t* centre, const Offsets& offsets) const {
    float x = 0, y = 0;
    for (int i = 0; i < length_; ++i) {
      const double difference = centre[offsets.of[i]] - *centre;
      x += float(sine_[i] * difference), y += float(cosine_[i] * difference);
    }
    float angle = float(std::atan2(double(y), double(x)));
    if (angle < 0) angle = float(angle + 6.283185307179586);
    return int(angle * factor_);
  }

 private:
  int length_;
  float factor_;
  double sine_[FastCircle::kMostPixels], cosine_[FastCircle::kMostPixels];
};

template <> class Directions<NineOfSixteen> {
 public:
  Directions(NineOfSixteen, int bins) : factor_(float(bins * 0.15915494309189535)) {}
  int operator()(const uint8_t* centre, const Offsets& offsets) const {
    constexpr float w1 = 0.9238795f, w2 = 0.70710677f, w3 = 0.38268343f;  // cosines of 22.5, 45 and 67.5 degrees
    float d[8];                                                           // between opposite pixels
    for (int i = 0; i < 8; ++i) d[i] = float(centre[offsets.of[i]] - centre[offsets.of[i + 8]]);
    const float y = (w3 * (d[3] - d[5]) + w2 * (d[2] - d[6])) + (w1 * (d[1] - d[7]) + d[0]);
    const float x = (d[4] + w1 * (d[5] + d[3])) + (w2 * (d[6] + d[2]) + w3 * (d[7] + d[1]));
    float angle = std::atan2(y, x + 0.00001f);
    if (angle < 0) angle += 6.2831855f;
    return int(angle * factor_);
  }

 private:
  float factor_;
};

struct Request {
  Rows<const uint8_t> source;
  Rows<uint8_t> corners, scores;  // from the region's first pixel on
  uint8_t* buffer;
};

// A part of the image; right and bottom are the first column and row that no longer belong to it.
struct Area {
  int64_t left, top, right, bottom;
};

template <class Shape>
int32_t findCorners(const Request& r, const FastSpec& spec, const Area& region, const FastCircle& circle, Shape shape) {
  // Circles must lie in the image.
  const int64_t radius = spec.radius;
  const Area testable{radius, radius, spec.size.width - radius, spec.size.height - radius};
  const Area tested{std::max(region.left, testable.left), std::max(region.top, testable.top),
                    std::min(region.right, testable.right), std::min(region.bottom, testable.bottom)};
  if (tested.left >= tested.right || tested.top >= tested.bottom) return 0;

  // Three rows of scores and of types wait for their neighbours. They begin and end one pixel beyond the region.
  const bool suppress = spec.options & kelFastNNms;
  const int64_t width = tested.right - tested.left, pitch = width + 2;
  const int64_t left = std::max(tested.left - 1, testable.left), right = std::min(tested.right + 1, testable.right);
  const auto scores = [&](int64_t y) { return r.buffer + y % 3 * pitch + 1; };
  const auto types = [&](int64_t y) { return scores(y) + 3 * pitch; };
  std::memset(r.buffer, 0, size_t(6 * pitch));

  const Detector<Shape> detector(r.source, spec, circle, shape);
  const bool oriented = spec.options & kelFastNOrientation;
  const Directions<Shape> directions(shape, oriented ? spec.bins : 0);
  int32_t count = 0;
  int64_t next = tested.top - suppress;
  for (int64_t y = tested.top; y < tested.bottom; ++y) {
    for (; next <= y + suppress; ++next) {
      const int64_t x = left - tested.left;
      if (next >= testable.top && next < testable.bottom)
        detector.testRow(left, next, right - left, scores(next) + x, types(next) + x);
      else
        std::memset(scores(next) - 1, 0, size_t(pitch));
    }
    const uint8_t *const above = scores(y + 2), *const here = scores(y), *const below = scores(y + 1);
    const int64_t toX = tested.left - region.left, toY = y - region.top;
    forNonzero(types(y), width, [&](int64_t x) {
      const auto beats = [&](const uint8_t* row) { return std::max({row[x - 1], row[x], row[x + 1]}) > here[x]; };
      if (suppress && (beats(above) || beats(here) || beats(below))) return;
      uint8_t& corner = r.corners[toY][toX + x];
      corner = types(y)[x];
      if (oriented) corner |= directions(r.source[y] + tested.left + x, detector.offsets()) & kelFastNBin;
      if (spec.options & kelFastNScore) r.scores[toY][toX + x] = here[x];
      ++count;
    });
  }
  return count;
}

KelResult detect(const Request& r, KelPoint offset, KelSize size, const KelFastNSpec* record, int* pNumCorner) {
  if (!r.source || !r.corners || !record || !r.buffer || !pNumCorner) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  FastSpec spec;
  if (const KelResult failed = readFastSpec(record, spec)) return failed;
  if (isEmpty(spec.size)) return kelErrSize;
  if (const KelResult failed = checkFastOptions(spec.options, spec.bins)) return failed;
  if ((spec.options & kelFastNScore) && !r.scores) return kelErrNullPtr;
  if (const KelResult failed = checkFastCircle(spec.radius, spec.arc)) return failed;

  const Area wanted{offset.x, offset.y, int64_t(offset.x) + size.width, int64_t(offset.y) + size.height};
  const Area region{std::max<int64_t>(wanted.left, 0), std::max<int64_t>(wanted.top, 0),
                    std::min<int64_t>(wanted.right, spec.size.width),
                    std::min<int64_t>(wanted.bottom, spec.size.height)};
  if (region.left >= region.right || region.top >= region.bottom) return kelWarnRoiOutside;
  for (int64_t y = 0; y < region.bottom - region.top; ++y) {
    std::memset(r.corners[y], 0, size_t(region.right - region.left));
    if (spec.options & kelFastNScore) std::memset(r.scores[y], 0, size_t(region.right - region.left));
  }

  const FastCircle circle(spec.radius);
  *pNumCorner = spec.radius == 3 && spec.arc == 9
                    ? findCorners(r, spec, region, circle, NineOfSixteen())
                    : findCorners(r, spec, region, circle, AnyShape{circle.length, spec.arc});
  const bool whole = region.right - region.left == size.width && region.bottom - region.top == size.height;
  return whole ? kelOk : kelWarnRoiOutside;
}

}  // namespace
}  // namespace kel::features

using namespace kel;
using namespace kel::features;

KelResult keliFastN_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDstCorner, int dstCornerStep, uint8_t* pDstScore,
                           int dstScoreStep, int* pNumCorner, KelPoint roiOffset, KelSize roiSize,
                           const KelFastNSpec* pSpec, uint8_t* pBuffer) {
  return detect({{pSrc, srcStep}, {pDstCorner, dstCornerStep}, {pDstScore, dstScoreStep}, pBuffer}, roiOffset, roiSize,
                pSpec, pNumCorner);
}

// Callers allocate by this number, so it is fixed, whatever is used.
KelResult keliFastNGetBufferSize(const KelFastNSpec* pSpec, KelSize roiSize, int* pBufferSize) {
  if (!pSpec || !pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  return reportSize(6 * int64_t(roiSize.width) + 636, pBufferSize);
}
