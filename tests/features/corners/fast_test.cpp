/*
 * Checks the search for corners on circles of six radii against a slow model that goes by the
 * definition, pixel by pixel. A Spec holds the arguments and the library's record made from them;
 * check runs the search on a region and compares the outputs with cornerAt and isBin, which both
 * read the pixels named by circle. One random test mixes radii, arcs and options, and the others
 * use small images for neighbours, directions, limits, thresholds, damaged records, lists of
 * corners and refused arguments.
 */
#include <algorithm>
#include <optional>
#include <vector>

#include "kelcv/features.h"
#include "support/image.h"
#include "support/traps.h"

namespace kel::features {
namespace {

using test::Buffer;
using test::Image;

// The circles, from the lowest pixel on towards the left.
std::vector<KelPoint> circle(int radius) {
  std::vector<KelPoint> quarter;
  switch (radius) {
    case 1:
      quarter = {{0, 1}, {-1, 1}};
      break;
    case 2:
      quarter = {{0, 2}, {-1, 2}, {-2, 1}};
      break;
    case 3:
      quarter = {{0, 3}, {-1, 3}, {-2, 2}, {-3, 1}};
      break;
    case 5:
      quarter = {{0, 5}, {-1, 5}, {-2, 5}, {-3, 4}, {-4, 3}, {-5, 2}, {-5, 1}};
      break;
    case 7:
      quarter = {{0, 7}, {-1, 7}, {-2, 7}, {-3, 6}, {-4, 6}, {-5, 5}, {-6, 4}, {-6, 3}, {-7, 2}, {-7, 1}};
      break;
    case 9:
      quarter = {{0, 9},  {-1, 9}, {-2, 9}, {-3, 9}, {-4, 8}, {-5, 8}, {-6, 7},
                 {-7, 6}, {-8, 5}, {-8, 4}, {-9, 3}, {-9, 2}, {-9, 1}};
      break;
  }
  std::vector<KelPoint> all = quarter;
  for (int turn = 1; turn < 4; ++turn) {
    // Assigning to p turns the quarter in place, so each round goes on from the last one. For
    // radius 3, (0, 3) becomes (-3, 0), then (0, -3), then (3, 0), and the four points listed make
    // a circle of 16.
    for (auto& p : quarter) all.push_back(p = {-p.y, p.x});
  }
  return all;
}

struct Spec {
  KelSize size;
  int radius, arc, options;
  float threshold;
  int bins = 0;
  int misalignment = 0;
  // Must stay behind the members above, since recordSize reads size, radius, arc, options and bins
  // while the object is still being initialized.
  Buffer record{recordSize(), misalignment};

  int recordSize() const {
    int32_t bytes = 0;
    EXPECT_EQ(keliFastNGetSize(size, radius, arc, bins, options, kelType8u, 1, &bytes), kelOk);
    return bytes;
  }
  const KelFastNSpec* get() const {
    EXPECT_EQ(keliFastNInit(size, radius, arc, bins, options, threshold, kelType8u, 1, record.as<KelFastNSpec>()),
              kelOk);
    return record.as<KelFastNSpec>();
  }
};

struct Corner {
  int type = 0, score = 0;
};

Corner cornerAt(const Image<uint8_t>& image, const Spec& spec, int x, int y) {
  if (std::min({x, y, image.width - 1 - x, image.height - 1 - y}) < spec.radius) return {};
  const auto points = circle(spec.radius);
  int brighter = 0, darker = 0;
  // Each start gives one arc, whose weakest difference counts, and the best arc gives the score.
  // If nine pixels in a row are 130 or 150 around a centre of 100, that arc counts 30 for
  // brighter.
  for (size_t first = 0; first < points.size(); ++first) {
    int leastBrighter = 255, leastDarker = 255;
    for (int i = 0; i < spec.arc; ++i) {
      const KelPoint p = points[(first + size_t(i)) % points.size()];
      const int difference = image.get(x + p.x, y + p.y) - image.get(x, y);
      leastBrighter = std::min(leastBrighter, difference), leastDarker = std::min(leastDarker, -difference);
    }
    brighter = std::max(brighter, leastBrighter), darker = std::max(darker, leastDarker);
  }
  // Differences are whole numbers, so the fraction can go: more than 254.9 and more than 254 both
  // mean 255. Arcs here are longer than half a circle, so a brighter and a darker one would
  // overlap, and a pixel cannot have both.
  const int threshold = int(spec.threshold);
  return brighter > threshold ? Corner{0x40, brighter} : darker > threshold ? Corner{0x80, darker} : Corner{};
}

// May the bin be told from this one? Near a boundary both neighbours are right, and where a circle is nearly even, all.
bool isBin(const Image<uint8_t>& image, const Spec& spec, int x, int y, int bin) {
  const auto points = circle(spec.radius);
  double left = 0, down = 0;
  for (size_t i = 0; i < points.size(); ++i) {
    const double angle = 2 * M_PI * double(i) / double(points.size());
    const int pixel = image.get(x + points[i].x, y + points[i].y);
    left += std::sin(angle) * pixel, down += std::cos(angle) * pixel;
  }
  if (std::hypot(left, down) < 0.01) return true;
  // Angle 0 points left and a quarter turn points down. With 4 bins, equal parts left and down
  // make an eighth of a turn, so exact is 0.5, the middle of bin 0. What remains after subtracting
  // the bin and 0.5 is the distance from its middle, and turns removes whole circles, as atan2
  // also gives negative angles.
  const double exact = std::atan2(down, left) / (2 * M_PI) * spec.bins;
  const double from = exact - bin - 0.5, turns = std::round(from / spec.bins);
  return std::abs(from - turns * spec.bins) < 0.5 + 1e-3 * spec.bins;
}

void check(const Image<uint8_t>& image, const Spec& spec, KelRect region) {
  // The part of region inside the image, which callers make sure is not empty. A region at x = -4
  // that is 10 wide becomes left = 0 and width = 6; the outputs are only that large and start at
  // its first pixel.
  const int left = std::max(region.x, 0), top = std::max(region.y, 0);
  const int width = std::min(region.x + region.width, image.width) - left;
  const int height = std::min(region.y + region.height, image.height) - top;
  Image<uint8_t> corners(width, height, 1, {.gap = 3}), scores(width, height);
  const int untouched = scores.get(0, 0);
  const bool scored = spec.options & kelFastNScore;

  int32_t bytes = 0, count = -1;
  // Asked for the clipped size, though the search is then given the full region.
  ASSERT_EQ(keliFastNGetBufferSize(spec.get(), {width, height}, &bytes), kelOk);
  const Buffer buffer(bytes);
  const bool whole = width == region.width && height == region.height;
  ASSERT_EQ(
      keliFastN_8u_C1R(image.at(), image.step, corners.at(), corners.step, scored ? scores.at() : nullptr, scores.step,
                       &count, {region.x, region.y}, {region.width, region.height}, spec.get(), buffer.data()),
      whole ? kelOk : kelWarnRoiOutside);

  int expectedCount = 0;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      Corner expected = cornerAt(image, spec, left + x, top + y);
      // A corner goes if one of its neighbours scores higher, while equal ones all stay.
      // Neighbours are looked up in the image, not in the region, and cornerAt gives score 0 near
      // the edges before it reads a pixel.
      for (int v = -1; v <= 1 && expected.type && (spec.options & kelFastNNms); ++v) {
        for (int u = -1; u <= 1; ++u) {
          if (cornerAt(image, spec, left + x + u, top + y + v).score > expected.score) expected = {};
        }
      }
      expectedCount += expected.type != 0;
      int corner = corners.get(x, y);
      if (expected.type && (spec.options & kelFastNOrientation)) {
        ASSERT_TRUE(isBin(image, spec, left + x, top + y, corner & 63)) << corner << " at " << x << ", " << y;
        corner &= ~63;
      }
      ASSERT_EQ(corner, expected.type) << x << ", " << y;
      ASSERT_EQ(scores.get(x, y), scored ? expected.score : untouched) << x << ", " << y;
    }
  }
  ASSERT_EQ(count, expectedCount);
}

TEST(Fast, EveryCircleArcAndOption) {
  uint32_t run = 0;
  for (const int radius : {1, 2, 3, 5, 7, 9}) {
    const int length = int(circle(radius).size());
    for (int arc = length / 2 + 1; arc <= length; ++arc) {
      for (const int options : {4, 5, 0x24, 0x25, 0x26, 0x27}) {
        std::mt19937 random(++run);
        const auto upTo = [&](int n) { return int(random() % uint32_t(n + 1)); };
        const int width = 2 * radius + 1 + upTo(40), height = 2 * radius + 1 + upTo(6);
        Image<uint8_t> image(width, height, 1, {.atStart = run % 2 == 0});
        // Arcs that are just long enough or just too short, many with the same score.
        const int contrast = 1 + upTo(99);
        image.fill([&](int, int, int) { return 100 + upTo(2); });
        for (int i = width * height / (4 * length); i >= 0; --i) {
          const int x = radius + upTo(width - 2 * radius - 1), y = radius + upTo(height - 2 * radius - 1);
          const int first = upTo(length), sign = upTo(1) ? 1 : -1;
          // Draws arc - 1 to arc + 1 pixels. contrast is at most 100, so the values stay between 0
          // and 200 and do not wrap in a byte.
          for (int k = arc - 2 + upTo(2); k >= 0; --k) {
            const KelPoint p = circle(radius)[size_t((first + k) % length)];
            image.set(x + p.x, y + p.y, uint8_t(100 + sign * (contrast - upTo(1))));
          }
        }
        const KelRect region{upTo(width + 10) - 10, upTo(height + 3) - 3, 1 + upTo(width), 1 + upTo(height)};
        const Spec spec{{width, height}, radius, arc, options, float(upTo(3)) + 0.9f, 1 + upTo(63), int(run % 8)};
        SCOPED_TRACE(testing::Message() << "radius " << radius << ", arc " << arc << ", options " << options);
        check(image, spec, {0, 0, width, height});
        if (region.x + region.width > 0 && region.y + region.height > 0 && region.x < width && region.y < height) {
          check(image, spec, region);
        }
        if (HasFatalFailure()) return;
      }
    }
  }
}

TEST(Fast, StrongerNeighboursCountBeyondTheRegionToo) {
  Image<uint8_t> image(8, 7);
  // The pixel at x = 3 is a corner with score 200 - 50 = 150, but the one at x = 4 has 200. The
  // region ends after x = 3, and still the stronger neighbour removes the corner, so none is
  // found.
  image.fill([](int x, int y, int) { return y != 3 ? 200 : x == 3 ? 50 : x == 4 ? 0 : 200; });
  check(image, {{8, 7}, 3, 9, kelFastNCorners | kelFastNNms | kelFastNScore, 10}, {0, 0, 4, 7});
}

TEST(Fast, Directions) {
  struct Case {
    int middle, reach;  // of the bright arc
    int arc, bins, bin;
  };
  const Case cases[] = {
      {2, 5, 9, 4, 0},
      {14, 5, 9, 4, 1},
      {10, 5, 9, 4, 2},
      {6, 5, 9, 4, 3},  //
      {2, 5, 10, 4, 0},
      {14, 5, 10, 4, 1},
      {10, 5, 10, 4, 2},
      {6, 5, 10, 4, 3},
      {0, 6, 9, 4, 0},
      // The same all around: nine pixels have a rule for that, of ten it is what rounding leaves.
      {8, 8, 9, 64, 0},
      {8, 8, 10, 64, 20},
  };
  for (const auto& c : cases) {
    Image<uint8_t> image(7, 7), corners(7, 7);
    image.fill([](int, int, int) { return 100; });
    // Adding 16 keeps the index from going negative: a middle of 2 with reach 5 starts at -3,
    // which is point 13. Point 2 lies to the lower left, in the middle of bin 0 of 4, while point
    // 0 is straight down, on the boundary between bins 0 and 1.
    for (int i = c.middle - c.reach; i <= c.middle + c.reach; ++i) {
      const KelPoint p = circle(3)[size_t(i + 16) % 16];
      image.set(3 + p.x, 3 + p.y, 200);
    }
    const Spec spec{{7, 7}, 3, c.arc, kelFastNCorners | kelFastNOrientation, 10, c.bins};
    // Written out, not queried, so the search has to manage with 636 bytes and 6 for each column,
    // here 678.
    const Buffer buffer(636 + 6 * 7);
    int32_t count = 0;
    ASSERT_EQ(
        keliFastN_8u_C1R(image.at(), 7, corners.at(), 7, nullptr, 0, &count, {0, 0}, {7, 7}, spec.get(), buffer.data()),
        kelOk);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(corners.get(3, 3), 0x40 + c.bin) << "case " << &c - cases;
  }
}

TEST(Fast, SizesAndStepsAtTheirLimits) {
  // Upside down, and a region that goes on far beyond the image.
  Image<uint8_t> image(30, 20), upwards(30, 20), expected(30, 20), out(30, 20);
  image.fill([](int x, int y, int) { return x % 9 == 4 && y % 8 == 5 ? 200 : 50; });
  upwards.fill([&](int x, int y, int) { return image.get(x, 19 - y); });
  const Spec spec{{30, 20}, 3, 9, kelFastNCorners, 10};
  const Buffer buffer(636 + 6 * 30);
  int32_t count = 0, again = 0;
  ASSERT_EQ(keliFastN_8u_C1R(image.at(), 30, expected.at(), 30, nullptr, 0, &count, {0, 0}, {30, 20}, spec.get(),
                             buffer.data()),
            kelOk);
  EXPECT_EQ(count, 6);
  // Starting at the last row with a negative step shows the same picture as image. The buffer is
  // for 30 columns although the region claims INT32_MAX, so only the part inside the image may
  // count towards it.
  ASSERT_EQ(keliFastN_8u_C1R(upwards.at(0, 19), -30, out.at(), 30, nullptr, 0, &again, {0, 0}, {INT32_MAX, INT32_MAX},
                             spec.get(), buffer.data()),
            kelWarnRoiOutside);
  EXPECT_EQ(again, count);
  EXPECT_TRUE(test::same(expected, out));

  // Nothing of the region lies in the image: nothing is written.
  for (const KelPoint offset : {KelPoint{30, 0}, KelPoint{0, 20}, KelPoint{-25, 0}, KelPoint{0, INT32_MIN}}) {
    EXPECT_EQ(
        keliFastN_8u_C1R(image.at(), 30, out.at(), 30, nullptr, 0, &again, offset, {25, 20}, spec.get(), buffer.data()),
        kelWarnRoiOutside);
  }
  EXPECT_EQ(again, count);
  EXPECT_TRUE(test::same(expected, out));

  const test::FarRows<uint8_t> rows(7);
  for (int y = 0; y < 7; ++y) std::memset(rows.row(y), y == 3 ? 0 : 9, 7);
  // The circle meets row 3 only at its two ends, so all sixteen pixels are 9 around a centre of 0,
  // and the full arc of 16 is found.
  rows.row(3)[0] = rows.row(3)[6] = 9;
  const Spec far{{7, 7}, 3, 16, kelFastNCorners, 1};
  ASSERT_EQ(keliFastN_8u_C1R(rows.row(0), rows.step, out.at(), 30, nullptr, 0, &count, {0, 0}, {7, 7}, far.get(),
                             buffer.data()),
            kelOk);
  EXPECT_EQ(count, 1);

  int32_t bytes = 7;
  // At 6 bytes for each column this would be more than 2400000000, above the largest int32_t.
  EXPECT_EQ(keliFastNGetBufferSize(spec.get(), {400000000, 1}, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(bytes, 7);
}

TEST(Fast, Thresholds) {
  Image<uint8_t> image(7, 7), out(7, 7);
  image.fill([](int x, int y, int) { return x == 3 && y == 3 ? 0 : 255; });
  const Buffer buffer(636 + 6 * 7);
  struct Case {
    float threshold;
    int corners;
  };
  // The circle is 255 above the centre everywhere, and the difference must be greater than the
  // threshold: 254.9 still finds the corner, 255 does not. NaN is accepted too, but finds none.
  for (const auto& c : {Case{0, 1}, {254.9f, 1}, {255, 0}, {1000, 0}, {3e9f, 0}, {INFINITY, 0}, {NAN, 0}}) {
    for (const int arc : {9, 10}) {
      const Spec spec{{7, 7}, 3, arc, kelFastNCorners, c.threshold};
      int32_t count = -1;
      std::optional<test::Traps> traps;
      if (!std::isnan(c.threshold)) traps.emplace();
      ASSERT_EQ(
          keliFastN_8u_C1R(image.at(), 7, out.at(), 7, nullptr, 0, &count, {0, 0}, {7, 7}, spec.get(), buffer.data()),
          kelOk);
      EXPECT_EQ(count, c.corners) << c.threshold;
    }
  }
}

TEST(Fast, SpecsMayBeMovedButNotDamaged) {
  Image<uint8_t> image(20, 20), out(20, 20);
  image.fill([](int x, int y, int) { return x == 9 && y == 9 ? 0 : 255; });
  const Spec spec{{20, 20}, 5, 15, kelFastNCorners, 10, 0, 3};
  const int size = spec.recordSize();
  const Buffer copy(size, 6), buffer(636 + 6 * 20);
  // The copy lies at another misalignment, 6 in place of 3, so the record must not depend on its
  // own address.
  std::memcpy(copy.data(), spec.get(), size_t(size));
  const auto find = [&] {
    int32_t count = -1;
    const KelResult result = keliFastN_8u_C1R(image.at(), 20, out.at(), 20, nullptr, 0, &count, {0, 0}, {20, 20},
                                              copy.as<KelFastNSpec>(), buffer.data());
    EXPECT_EQ(count, result == kelOk ? 1 : -1);
    return result;
  };
  EXPECT_EQ(find(), kelOk);
  const uint8_t first = *copy.data();
  // Only the first byte is changed. The last value is 2 where the intact byte is 1 and otherwise
  // 1, so it never matches the intact one.
  for (const int damaged : {0, 9, 255, first == 1 ? 2 : 1}) {
    *copy.data() = uint8_t(damaged);
    EXPECT_EQ(find(), kelErrContextMismatch) << damaged;
  }
}

TEST(Fast, ListOfCorners) {
  Image<uint8_t> map(37, 3, 1, {.gap = 5}), scores(37, 3);
  std::vector<KelPoint> points;
  map.fill([&](int x, int y, int) {
    const bool isCorner = (x * 7 + y) % 5 == 0;
    // The list is expected in the order in which fill visits the pixels. Odd columns get 0x80 as
    // type and even ones 0x40, each with 5 as bin in the low six bits.
    if (isCorner) points.push_back({x, y});
    return isCorner ? (x % 2 ? 0x85 : 0x45) : 0;
  });
  scores.randomize(1);
  for (const int options : {4, 5, 0x24, 0x27}) {
    const bool oriented = options & kelFastNOrientation, scored = options & kelFastNScore;
    const Spec spec{{100, 100}, 3, 9, options, 10, oriented ? 8 : 0};
    for (const int most : {0, 10, 100}) {
      const Buffer list(most * int64_t(sizeof(KelFastNCorner)));
      int32_t count = 0;
      const test::Traps traps;
      ASSERT_EQ(keliFastN2DToVec_8u(map.at(), map.step, scored ? scores.at() : nullptr, scores.step,
                                    list.as<KelFastNCorner>(), {37, 3}, most, &count, spec.get()),
                kelOk);
      // count tells how many corners the map has, here 22, even when most lets only the first 10
      // or none be stored.
      ASSERT_EQ(count, int(points.size()));
      for (int i = 0; i < std::min(most, count); ++i) {
        KelFastNCorner corner;
        std::memcpy(&corner, list.as<KelFastNCorner>() + i, sizeof corner);
        const KelPoint p = points[size_t(i)];
        EXPECT_EQ(corner.x, p.x);
        EXPECT_EQ(corner.y, p.y);
        EXPECT_EQ(corner.cornerType, p.x % 2);
        EXPECT_EQ(corner.orientation, oriented ? 5 : -1);
        // Bin 5 of 8 means 5 * 360 / 8 = 225 degrees, and -1 stands for what the options did not
        // ask for.
        EXPECT_EQ(corner.angle, oriented ? 225 : -1);
        EXPECT_EQ(corner.score, scored ? scores.get(p.x, p.y) : -1);
      }
    }
  }
}

TEST(Fast, RefusesWhatItCannotDo) {
  struct Call {
    KelResult expected;
    int radius = 3, arc = 9, options = 4, bins = 0;
    KelSize size{9, 9};
    float threshold = 10;
    KelDataKind type = kelType8u;
    int channels = 1;
  };
  // In the order of the checks, each with a fault that is found later.
  const Call calls[] = {
      {.expected = kelErrSize, .size = {0, 9}, .threshold = -1},
      {.expected = kelErrThreshold, .threshold = -1, .type = kelType16u},
      {.expected = kelErrDataType, .options = 6, .type = kelType16u, .channels = 3},
      {.expected = kelErrChannels, .options = 6, .channels = 3},
      {.expected = kelErrBadArg, .arc = 1, .options = 6},
      {.expected = kelErrBadArg, .options = 0x20},
      {.expected = kelErrBadArg, .options = 0x44},
      {.expected = kelErrOutOfRange, .radius = 4, .options = 5, .bins = 65},
      {.expected = kelErrOutOfRange, .radius = 4, .options = 5, .bins = 0},
      {.expected = kelErrBadArg, .radius = 4, .arc = 1},
      {.expected = kelErrBadArg, .radius = -1},
      {.expected = kelErrBadArg, .radius = 10},
      {.expected = kelErrOutOfRange, .arc = 8},
      {.expected = kelErrOutOfRange, .arc = 17},
      {.expected = kelOk, .arc = 16, .options = 0x27, .bins = 64},
  };
  for (const Call& c : calls) {
    const Buffer record(196);
    EXPECT_EQ(keliFastNInit(c.size, c.radius, c.arc, c.bins, c.options, c.threshold, c.type, c.channels,
                            record.as<KelFastNSpec>()),
              c.expected)
        << "call " << &c - calls;
    int32_t size = -1;
    const KelResult result = keliFastNGetSize(c.size, c.radius, c.arc, c.bins, c.options, c.type, c.channels, &size);
    // keliFastNGetSize takes no threshold, so the call with -1 and a good size gets as far as its
    // next fault, the data type.
    EXPECT_EQ(result, c.threshold < 0 && c.size.width > 0 ? kelErrDataType : c.expected);
    EXPECT_EQ(size, result == kelOk ? 196 : -1);
  }

  uint8_t pixels[81] = {};
  int32_t count = 7;
  // 0x24 asks for scores, so a null pointer for them is an error, yet an empty region is reported
  // before it. pixels can be source, output and buffer at once because these calls are refused
  // before any work.
  const Spec scored{{9, 9}, 3, 9, 0x24, 10};
  EXPECT_EQ(keliFastN_8u_C1R(pixels, 9, pixels, 9, nullptr, 9, &count, {0, 0}, {9, 9}, scored.get(), pixels),
            kelErrNullPtr);
  EXPECT_EQ(keliFastN_8u_C1R(pixels, 9, pixels, 9, nullptr, 9, &count, {0, 0}, {0, 9}, scored.get(), pixels),
            kelErrSize);
  KelFastNCorner corner;
  EXPECT_EQ(keliFastN2DToVec_8u(pixels, 9, nullptr, 9, &corner, {9, 9}, 1, &count, scored.get()), kelErrNullPtr);
  EXPECT_EQ(keliFastN2DToVec_8u(pixels, 9, pixels, 9, &corner, {9, 9}, -1, &count, scored.get()), kelErrSize);
  EXPECT_EQ(count, 7);
}

}  // namespace
}  // namespace kel::features
