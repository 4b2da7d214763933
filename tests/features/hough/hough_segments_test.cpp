/*
 * Runs the library's probabilistic Hough search for line segments and compares it with a slow
 * search written out in one function. Both return a result code and the segments in the order of
 * their discovery. Each line found takes pixels and votes away from the later ones, so the two
 * agree only if their random numbers, float roundings and order of steps do. The library is called
 * in a fixed order: ask for the sizes, initialise the spec, then search. Further tests cover
 * single lines, buffer sizes and the order of the argument checks.
 */
#include <algorithm>
#include <vector>

#include "kelcv/features.h"
#include "support/image.h"

namespace kel::features {
namespace {

using test::Buffer;
using test::Image;

struct Request {
  KelPointPolar step;
  int threshold, length, gap, most;
};

struct Found {
  KelResult result;
  std::vector<KelLineSegment> segments;
};

// The whole search in one function, step by step.
Found plainSegments(const Image<uint8_t>& image, const Request& r) {
  // As 3.14159 is a little less than pi, a step of one degree gives 179.9998 and so 180 angles; pi
  // in full would give 181 with the float step. A step above 3.14159 leaves one angle.
  const int width = image.width, height = image.height, angles = int(3.14159 / double(r.step.theta)) + 1;
  // Distances may be negative, so zero lies at middle: 100 x 100 pixels with a step of 1 have 401
  // places and middle 200. A step above 2 * (width + height) + 1 leaves no place, and then no
  // pixel can vote.
  const int distances = int(float(2 * (width + height) + 1) / r.step.rho), middle = (distances - 1) / 2;
  std::vector<float> c, s;
  float theta = 0;
  // The angle is summed up in float; k * theta would round differently and could move a vote to
  // the next place.
  for (int k = 0; k < angles; ++k, theta += r.step.theta) {
    c.push_back(float(std::cos(double(theta)) * double(1 / r.step.rho)));
    s.push_back(float(std::sin(double(theta)) * double(1 / r.step.rho)));
  }
  std::vector<int> votes(size_t(angles) * size_t(distances));
  const auto vote = [&](int k, int x, int y) -> int* {
    const int place = middle + int(float(x) * c[size_t(k)] + float(y) * s[size_t(k)]);
    return place < 0 || place >= distances ? nullptr : &votes[size_t(k * distances + place)];
  };

  Image<uint8_t> mask(width, height);
  std::vector<KelPoint> points;
  mask.fill([&](int x, int y, int) {
    if (image.get(x, y)) points.push_back({x, y});
    return image.get(x, y) != 0;
  });

  Found found{kelOk, {}};
  uint64_t state = ~uint64_t(0);
  while (!points.empty()) {
    // Multiply with carry: the upper half of the state is the carry for the lower one. The fixed
    // start makes each search repeatable.
    state = (state % 4294967296) * 4164903690 + state / 4294967296;
    const size_t i = uint32_t(state) % points.size();
    const KelPoint p = points[i];
    points[i] = points.back();
    points.pop_back();
    // A pixel taken by an earlier line is skipped only after it has used up a random number.
    if (!mask.get(p.x, p.y)) continue;

    int best = r.threshold - 1, angle = -1;
    for (int k = 0; k < angles; ++k) {
      // The old count is compared, so the new one must exceed best: with threshold 3, the first
      // angle to go from 2 to 3 wins, and a later one that also reaches 3 does not.
      if (int* const v = vote(k, p.x, p.y); v && (*v)++ >= best) best = *v, angle = k;
    }
    if (angle < 0) continue;

    const float cosine = c[size_t(angle)], sine = s[size_t(angle)];
    const bool flat = std::abs(sine) > std::abs(cosine);
    // The line runs at right angles to (cosine, sine). One coordinate moves by whole pixels, the
    // other by this slope in 1/65536 of a pixel; the factor 1 / rho cancels out.
    const int64_t slope = int64_t(flat ? cosine * 65536 / std::abs(sine) : sine * -65536 / std::abs(cosine));
    // The pixel n steps along the line; forward is the way with rising angle.
    const auto at = [&](int64_t n) {
      const int64_t main = n * ((flat ? sine < 0 : cosine > 0) ? 1 : -1);
      // 32768 is half a pixel, so that the shift rounds to the nearest one and n = 0 gives p.
      if (flat) return KelPoint{int(p.x + main), int((p.y * int64_t(65536) + 32768 + n * slope) >> 16)};
      return KelPoint{int((p.x * int64_t(65536) + 32768 + n * slope) >> 16), int(p.y + main)};
    };
    int ends[2] = {};
    for (const int way : {1, -1}) {
      int gap = 0;
      for (int n = 0;; n += way) {
        const KelPoint q = at(n);
        if (q.x < 0 || q.x >= width || q.y < 0 || q.y >= height) break;
        // With a gap of 2, two misses in a row are bridged and the third ends the walk. The end
        // stays at the last pixel that was set.
        if (mask.get(q.x, q.y))
          ends[way < 0] = n, gap = 0;
        else if (gap++ == r.gap)
          break;
      }
    }
    const KelPoint a = at(ends[0]), b = at(ends[1]);
    const bool isLong = std::abs(a.x - b.x) >= r.length || std::abs(a.y - b.y) >= r.length;
    // A short line loses its pixels too, but their votes stay. For a long one the votes must go
    // before the mask is cleared, which tells pixels from gaps. Pixels not drawn yet are also
    // subtracted, so counts can fall below zero.
    for (int n = ends[1]; n <= ends[0]; ++n) {
      const KelPoint q = at(n);
      for (int k = 0; k < angles && isLong && mask.get(q.x, q.y); ++k) {
        if (int* const v = vote(k, q.x, q.y)) --*v;
      }
      mask.set(q.x, q.y, 0);
    }
    if (!isLong) continue;
    // Tested before the segment is added: exactly r.most segments are still kelOk, one more gives
    // the warning.
    if (int(found.segments.size()) == r.most) return {kelWarnOutputFull, found.segments};
    found.segments.push_back({a.x, a.y, b.x, b.y});
  }
  return found;
}

Found findSegments(const Image<uint8_t>& image, const Request& r) {
  int specSize = 0, size = 0, count = -1;
  EXPECT_EQ(keliHoughProbLineGetSize_8u_C1R(image.size(), r.step, &specSize, &size), kelOk);
  const Buffer spec(specSize), buffer(size, image.width % 64), segments(r.most * int(sizeof(KelLineSegment)));
  EXPECT_EQ(keliHoughProbLineInit_8u32f_C1R(image.size(), r.step, 0, spec.as<KelHoughProbLineSpec>()), kelOk);
  auto* const first = segments.as<KelLineSegment>();
  const KelResult result =
      keliHoughProbLine_8u32f_C1R(image.at(), image.step, image.size(), r.threshold, r.length, r.gap, first, r.most,
                                  &count, buffer.data(), spec.as<const KelHoughProbLineSpec>());
  return {result, {first, first + std::clamp(count, 0, r.most)}};
}

TEST(HoughSegments, MatchThePlainSearch) {
  std::mt19937 random(1);
  const auto oneOf = [&](auto... values) {
    const std::common_type_t<decltype(values)...> list[] = {values...};
    return list[random() % sizeof...(values)];
  };
  size_t segments = 0;
  for (int run = 0; run < (test::kSanitized ? 300 : 3000); ++run) {
    const int width = 1 + int(random() % 40), height = 1 + int(random() % 30);
    Image<uint8_t> image(width, height, 1, {.gap = run % 3});
    // A few lines with gaps among single points.
    const double turn = random() % 100 / 31.4, apart = oneOf(5, 9);
    image.fill([&](int x, int y, int) {
      // The 1000 keeps the dividend positive; a negative one would give a negative remainder,
      // which is always below 1.
      const bool onLine = std::fmod(x * std::cos(turn) + y * std::sin(turn) + 1000, apart) < 1;
      return random() % 10 < (onLine ? 8 : 1) ? 1 + random() % 255 : 0;
    });
    // With the larger steps, some lines have no place on the grid, and in the end no line has.
    const float rho =
        oneOf(0.5f, 1.0f, 0.48f * float(width), float(std::max(width, height)) + 3, float(3 * (width + height)));
    // Calls within braces run from left to right, so that each compiler draws the same request.
    const Request request{
        {rho, oneOf(0.05f, 0.05f, 0.3f, 4.0f)}, oneOf(1, 3, 6), oneOf(0, 3, 8), oneOf(0, 1, 3), oneOf(0, 1, 4, 1000)};

    const auto trace = testing::Message() << "run " << run << ", " << width << " x " << height << ", step "
                                          << request.step.rho << ", " << request.step.theta;
    SCOPED_TRACE(trace);
    const Found expected = plainSegments(image, request), found = findSegments(image, request);
    ASSERT_EQ(expected.result, found.result);
    ASSERT_EQ(expected.segments.size(), found.segments.size());
    for (size_t i = 0; i < found.segments.size(); ++i) {
      const auto e = expected.segments[i], f = found.segments[i];
      ASSERT_TRUE(e.x1 == f.x1 && e.y1 == f.y1 && e.x2 == f.x2 && e.y2 == f.y2)
          << "segment " << i << " is (" << f.x1 << ", " << f.y1 << ") to (" << f.x2 << ", " << f.y2 << "), should be ("
          << e.x1 << ", " << e.y1 << ") to (" << e.x2 << ", " << e.y2 << ")";
    }
    segments += found.segments.size();
  }
  // Without this, runs that find nothing could make the comparison pass.
  EXPECT_GT(segments, 500u);
}

TEST(HoughSegments, FindsALineByItself) {
  Image<uint8_t> image(30, 50);
  image.fill([](int x, int y, int) { return x == 7 && y >= 5 && y < 45; });
  const Found found = findSegments(image, {{1, float(M_PI / 180)}, 20, 30, 2, 5});
  ASSERT_EQ(found.segments.size(), 1u);
  const auto [x1, y1, x2, y2] = found.segments[0];
  // Angles of 0 and 1 degree collect the same votes here and the first wins. Along it y rises with
  // n, so the end at 44 comes first.
  EXPECT_TRUE(x1 == 7 && y1 == 44 && x2 == 7 && y2 == 5) << x1 << " " << y1 << " " << x2 << " " << y2;
}

// In 1/65536 of a pixel, 39007 is 2556362752, more than a signed 32-bit number holds.
TEST(HoughSegments, FarToTheRight) {
  Image<uint8_t> image(40000, 50);
  image.fill([](int x, int y, int) { return x == 39007 && y >= 5 && y < 45; });
  const Found found = findSegments(image, {{1, float(M_PI / 2)}, 20, 30, 2, 5});
  ASSERT_EQ(found.segments.size(), 1u);
  EXPECT_EQ(found.segments[0].x1, 39007);
}

TEST(HoughSegments, ChecksAndSizes) {
  constexpr float degree = float(M_PI / 180);
  int specSize = 0, size = 0;
  EXPECT_EQ(keliHoughProbLineGetSize_8u_C1R({100, 100}, {1, degree}, &specSize, &size), kelOk);
  EXPECT_EQ(specSize, 1452);
  EXPECT_EQ(size, 90000 + 4 * 401 * 180);
  // 4.3 GB, of which the lower 32 bits are written.
  EXPECT_EQ(keliHoughProbLineGetSize_8u_C1R({1920, 1080}, {0.1f, degree / 100}, &specSize, &size), kelWarnSizeOverflow);
  // The sum is 4339382400; less 2^32 that leaves 44415104. As above, it is nine bytes for each
  // pixel and four for each place of the grid.
  EXPECT_EQ(uint32_t(size), uint32_t(9 * int64_t(1920) * 1080 + 4 * int64_t(60010) * 18000));
  EXPECT_EQ(keliHoughProbLineGetSize_8u_C1R({0, 1}, {1, 1}, &specSize, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliHoughProbLineGetSize_8u_C1R({0, 1}, {0, 1}, &specSize, &size), kelErrSize);
  EXPECT_EQ(keliHoughProbLineGetSize_8u_C1R({1, 1}, {0, 1}, &specSize, &size), kelErrBadArg);
  EXPECT_EQ(keliHoughProbLineGetSize_8u_C1R({1, 1}, {1, NAN}, &specSize, &size), kelErrBadArg);

  const Buffer memory(1452);
  auto* const spec = memory.as<KelHoughProbLineSpec>();
  EXPECT_EQ(keliHoughProbLineInit_8u32f_C1R({0, 1}, {0, 1}, 0, nullptr), kelErrSize);
  EXPECT_EQ(keliHoughProbLineInit_8u32f_C1R({1, 1}, {1, -1}, 0, nullptr), kelErrBadArg);
  EXPECT_EQ(keliHoughProbLineInit_8u32f_C1R({1, 1}, {1, 1}, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliHoughProbLineInit_8u32f_C1R({1, 1}, {1, 1e-30f}, 0, spec), kelErrSizeTooLarge);
  EXPECT_EQ(keliHoughProbLineInit_8u32f_C1R({1, 1}, {1, degree}, 0, spec), kelOk);

  // The calls below have to fail before any work is done, so one byte of buffer and 64 pixels are
  // enough even for the region of 20000 x 20000.
  const uint8_t pixels[64] = {};
  uint8_t buffer[1];
  KelLineSegment segment;
  int count = 7;
  const auto find = [&](const uint8_t* source, KelSize region, int threshold, int length, int gap) {
    return keliHoughProbLine_8u32f_C1R(source, 8, region, threshold, length, gap, &segment, 1, &count, buffer, spec);
  };
  EXPECT_EQ(find(nullptr, {0, 8}, 1, 0, 0), kelErrNullPtr);
  EXPECT_EQ(find(pixels, {0, 8}, 0, 0, 0), kelErrSize);
  EXPECT_EQ(find(pixels, {8, 8}, 0, 0, 0), kelErrBadArg);
  EXPECT_EQ(find(pixels, {8, 8}, 1, -1, 0), kelErrBadArg);
  EXPECT_EQ(find(pixels, {8, 8}, 1, 0, -1), kelErrBadArg);
  EXPECT_EQ(find(pixels, {20000, 20000}, 1, 0, 0), kelErrSizeTooLarge);
  EXPECT_EQ(count, 7);
}

}  // namespace
}  // namespace kel::features
