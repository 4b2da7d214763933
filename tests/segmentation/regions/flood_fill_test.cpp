/*
 * Compares flood fills that work in place with a plain fill that decides pixel by pixel, for 4 and
 * 8 neighbours and three rules: equal to the seed, close to the neighbour a pixel is reached from,
 * or in a range around the seed. FillTest holds the shared path: compare builds random images and
 * checks pixels, area, rectangle and colour, while its other methods supply the library call and
 * the rule in question. The remaining tests take fixed images for what random ones rarely hit,
 * such as NaN, bounds beyond black and white, colours stored in the image itself, and buffers of
 * exactly the size asked for.
 */
#include <bit>
#include <cstring>

#include "kelcv/segmentation.h"
#include "segmentation/regions/region.h"
#include "support/image.h"
#include "support/traps.h"

namespace kel::segmentation {
namespace {

using test::Buffer;
using test::Image;

// Only fills of equal pixels have a size of their own; gradients and ranges share the other
// function.
int bufferSize(KelSize size, bool equal) {
  int bytes = 0;
  EXPECT_EQ(equal ? keliFloodFillGetSize(size, &bytes) : keliFloodFillGetSize_Grad(size, &bytes), kelOk);
  return bytes;
}

enum class Kind { equal, gradient, range };

template <class T, int Channels> class FillTest {
  // They differ below and above and from channel to channel, so that bounds or channels mixed up
  // change the region. A 0 allows no step at all on that side.
  static constexpr T least[] = {1, 0, 2}, most[] = {2, 2, 0};

 public:
  // Fills a random image and compares everything with a fill pixel by pixel. `call(image, seed, newValue, region,
  // buffer)` calls the library, `joins(pixel, from, seed, c)` decides for channel c.
  template <class Call, class Joins> static void compare(bool eight, Kind kind, Call call, Joins joins) {
    // A fixed seed, so a failing run comes back with the same images.
    std::mt19937 random(1);
    for (int run = 0; run < (test::kSanitized ? 20 : 100); ++run) {
      // One row or at least eight, and as many columns: the rectangle around a range may be smaller than the region in
      // tiny images.
      const bool isPlain = run % 3 == 0;  // long runs beside long rows without any
      // Every fifth run has a single row, the case in which equal and range fills are called with
      // a buffer of no bytes.
      const int width = 8 + int(random() % (isPlain ? 200 : 40)), height = run % 5 ? 8 + int(random() % 8) : 1;
      const int step = 1 + int(random() % 3);
      // The gap is a whole number of pixel values, because a step that is no multiple of their
      // size would be refused.
      Image<T> image(width, height, Channels, {.gap = int(random() % 3 * sizeof(T)), .shift = run % 3});
      image.fill([&](int x, int y, int) {
        // From the fourth pixel on, every third row lies three steps higher. Elsewhere about one
        // pixel in 200 is a step off and breaks a run.
        if (isPlain) return 100 + (y % 3 == 1 && x > 2 ? 3 : random() % 200 ? 0 : 1) * step;
        // 3/4 + 1/4 * 1/4 = 13 of 16 pixels get the middle value on average, which makes regions
        // large but ragged. The step of 1 to 3 decides which of the other values the tolerances
        // reach.
        return 100 + int(random() % 4 ? 1 : random() % 4) * step;
      });
      Image<T> before(width, height, Channels), expected(width, height, Channels);
      before.copyFrom(image);
      expected.copyFrom(image);
      const KelPoint seed{int(random() % uint32_t(width)), int(random() % uint32_t(height))};
      const T newValue[3] = {T(run % 2 ? 101 : 200), 100,
                             T(run % 3 ? 102 : 7)};  // now and then in the midst of the others

      // The rule gets the pixel, the one it is reached from and the seed, all read from the copy
      // that is never painted. A pixel joins only if all of its channels do.
      const auto region = test::plainRegion(image.size(), seed, eight, [&](int x, int y, int fromX, int fromY) {
        for (int c = 0; c < Channels; ++c)
          if (!joins(before.get(x, y, c), before.get(fromX, fromY, c), before.get(seed.x, seed.y, c), c)) return false;
        return true;
      });
      // Start values that any pixel replaces: the least from above, the greatest from below.
      int left = width, top = height, right = 0, bottom = 0;
      for (const KelPoint p : region) {
        left = std::min(left, p.x), right = std::max(right, p.x);
        top = std::min(top, p.y), bottom = std::max(bottom, p.y);
        for (int c = 0; c < Channels; ++c) expected.set(p.x, p.y, c, newValue[c]);
      }

      // Zeroed, so that an area of 0 afterwards means that the call wrote nothing here.
      KelFillRegion filled{};
      const bool needsBuffer = height > 1 || kind == Kind::gradient;  // callers pass any address where it doesn't
      Buffer buffer(needsBuffer ? bufferSize(image.size(), kind == Kind::equal) : 0, run % 9 - 1);
      ASSERT_EQ(call(image, seed, newValue, &filled, buffer.data()), kelOk);
      const auto trace = testing::Message() << width << " x " << height << ", seed " << seed.x << ", " << seed.y;
      SCOPED_TRACE(trace);
      // This must only happen if every channel of the seed already had the new value. The reverse
      // is not asked for, as some fills go ahead and report their region even then.
      if (filled.area == 0) {  // nothing is done where the seed has the new value
        for (int c = 0; c < Channels; ++c) ASSERT_EQ(before.get(seed.x, seed.y, c), newValue[c]);
        ASSERT_TRUE(test::same(before, image));
        continue;
      }
      ASSERT_TRUE(test::same(expected, image));
      EXPECT_EQ(filled.area, double(region.size()));
      EXPECT_EQ(filled.rect.x, left);
      EXPECT_EQ(filled.rect.y, top);
      EXPECT_EQ(filled.rect.width, right - left + 1);
      EXPECT_EQ(filled.rect.height, bottom - top + 1);
      // Channels that the image doesn't have are reported as 0.
      for (int c = 0; c < 3; ++c) EXPECT_EQ(filled.value[c], c < Channels ? double(newValue[c]) : 0);
    }
  }

  template <class Fill> static void equal(bool eight, Fill fill) {
    compare(
        eight, Kind::equal,
        [&](Image<T>& image, KelPoint seed, const T* value, KelFillRegion* region, uint8_t* buffer) {
          // With one channel the library takes the colour as a value, with three as a pointer.
          // Only the call that fits the function may be compiled, hence if constexpr.
          if constexpr (Channels == 1) {
            return fill(image.at(), image.step, image.size(), seed, *value, region, buffer);
          } else {
            return fill(image.at(), image.step, image.size(), seed, value, region, buffer);
          }
        },
        [](T pixel, T, T seed, int) { return pixel == seed; });
  }
  template <class Fill, class Joins> static void tolerant(bool eight, Kind kind, Fill fill, Joins joins) {
    compare(
        eight, kind,
        [&](Image<T>& image, KelPoint seed, const T* value, KelFillRegion* region, uint8_t* buffer) {
          if constexpr (Channels == 1) {
            return fill(image.at(), image.step, image.size(), seed, *value, *least, *most, region, buffer);
          } else {
            return fill(image.at(), image.step, image.size(), seed, value, least, most, region, buffer);
          }
        },
        joins);
  }
  template <class Fill> static void gradient(bool eight, Fill fill) {
    // The rule depends on the direction: with 1 below and 2 above, 102 is reached from 100, but
    // not 100 from 102. The twin must therefore know where it comes from. Bytes and 16-bit values
    // are promoted to int, so 0 - 1 doesn't wrap.
    tolerant(eight, Kind::gradient, fill,
             [](T pixel, T from, T, int c) { return from - least[c] <= pixel && pixel <= from + most[c]; });
  }
  template <class Fill> static void range(bool eight, Fill fill) {
    // Measured from the seed's old value, however long the way. With tolerances of 1 and 2 around
    // 100, only 99 to 102 join, while a gradient could climb on from 102 to 104.
    tolerant(eight, Kind::range, fill,
             [](T pixel, T, T seed, int c) { return seed - least[c] <= pixel && pixel <= seed + most[c]; });
  }
};

TEST(FloodFill, FillsWhatEqualsTheSeed) {
  FillTest<uint8_t, 1>::equal(false, keliFloodFill_4Con_8u_C1IR);
  FillTest<uint8_t, 1>::equal(true, keliFloodFill_8Con_8u_C1IR);
  FillTest<uint8_t, 3>::equal(false, keliFloodFill_4Con_8u_C3IR);
  FillTest<uint8_t, 3>::equal(true, keliFloodFill_8Con_8u_C3IR);
  FillTest<uint16_t, 1>::equal(false, keliFloodFill_4Con_16u_C1IR);
  FillTest<uint16_t, 1>::equal(true, keliFloodFill_8Con_16u_C1IR);
  FillTest<uint16_t, 3>::equal(false, keliFloodFill_4Con_16u_C3IR);
  FillTest<uint16_t, 3>::equal(true, keliFloodFill_8Con_16u_C3IR);
  FillTest<int, 1>::equal(false, keliFloodFill_4Con_32s_C1IR);
  FillTest<int, 1>::equal(true, keliFloodFill_8Con_32s_C1IR);
  FillTest<float, 1>::equal(false, keliFloodFill_4Con_32f_C1IR);
  FillTest<float, 1>::equal(true, keliFloodFill_8Con_32f_C1IR);
  FillTest<float, 3>::equal(false, keliFloodFill_4Con_32f_C3IR);
  FillTest<float, 3>::equal(true, keliFloodFill_8Con_32f_C3IR);
}

TEST(FloodFill, FollowsGradients) {
  FillTest<uint8_t, 1>::gradient(false, keliFloodFill_Grad4Con_8u_C1IR);
  FillTest<uint8_t, 1>::gradient(true, keliFloodFill_Grad8Con_8u_C1IR);
  FillTest<uint8_t, 3>::gradient(false, keliFloodFill_Grad4Con_8u_C3IR);
  FillTest<uint8_t, 3>::gradient(true, keliFloodFill_Grad8Con_8u_C3IR);
  FillTest<uint16_t, 1>::gradient(false, keliFloodFill_Grad4Con_16u_C1IR);
  FillTest<uint16_t, 1>::gradient(true, keliFloodFill_Grad8Con_16u_C1IR);
  FillTest<uint16_t, 3>::gradient(false, keliFloodFill_Grad4Con_16u_C3IR);
  FillTest<uint16_t, 3>::gradient(true, keliFloodFill_Grad8Con_16u_C3IR);
  FillTest<float, 1>::gradient(false, keliFloodFill_Grad4Con_32f_C1IR);
  FillTest<float, 1>::gradient(true, keliFloodFill_Grad8Con_32f_C1IR);
  FillTest<float, 3>::gradient(false, keliFloodFill_Grad4Con_32f_C3IR);
  FillTest<float, 3>::gradient(true, keliFloodFill_Grad8Con_32f_C3IR);
}

TEST(FloodFill, FillsARangeAroundTheSeed) {
  FillTest<uint8_t, 1>::range(false, keliFloodFill_Range4Con_8u_C1IR);
  FillTest<uint8_t, 1>::range(true, keliFloodFill_Range8Con_8u_C1IR);
  FillTest<uint8_t, 3>::range(false, keliFloodFill_Range4Con_8u_C3IR);
  FillTest<uint8_t, 3>::range(true, keliFloodFill_Range8Con_8u_C3IR);
  FillTest<uint16_t, 1>::range(false, keliFloodFill_Range4Con_16u_C1IR);
  FillTest<uint16_t, 1>::range(true, keliFloodFill_Range8Con_16u_C1IR);
  FillTest<uint16_t, 3>::range(false, keliFloodFill_Range4Con_16u_C3IR);
  FillTest<uint16_t, 3>::range(true, keliFloodFill_Range8Con_16u_C3IR);
  FillTest<float, 1>::range(false, keliFloodFill_Range4Con_32f_C1IR);
  FillTest<float, 1>::range(true, keliFloodFill_Range8Con_32f_C1IR);
  FillTest<float, 3>::range(false, keliFloodFill_Range4Con_32f_C3IR);
  FillTest<float, 3>::range(true, keliFloodFill_Range8Con_32f_C3IR);
}

// Callers know most of these areas and rectangles, odd as some are.
TEST(FloodFill, RangesWhereManyRunsWait) {
  // The strings list the pixels row by row as characters, which is why the new value is '7' and
  // not 7. Area and rectangle are written down rather than worked out from the pixels, so they pin
  // what callers get back.
  struct Case {
    int width, height;
    KelPoint seed;
    const char* before;
    const char* after;
    double area;
    KelRect rect;
  } const cases[] = {
      {2, 2, {0, 0}, "1111", "7711", 2, {0, 0, 2, 1}},
      {3, 3, {1, 1}, "111111111", "777777777", 9, {0, 1, 3, 1}},
      {4, 4, {0, 0}, "1111111111111111", "7777777777777777", 16, {0, 0, 4, 4}},
      {8, 3, {0, 1}, "101010101111111110101010", "707070707777777770707070", 16, {0, 1, 8, 2}},
      {1, 3, {0, 1}, "111", "777", 3, {0, 0, 1, 3}},
      {2, 4, {0, 1}, "10101010", "70707070", 4, {0, 0, 1, 4}},
      {8, 4, {0, 0}, "11111111101010101111111110101010", "77777777707070707777777770707070", 24, {0, 0, 8, 4}},
  };
  for (const Case& c : cases) {
    Image<uint8_t> image(c.width, c.height), expected(c.width, c.height);
    image.fill([&](int x, int y, int) { return c.before[y * c.width + x]; });
    expected.fill([&](int x, int y, int) { return c.after[y * c.width + x]; });
    Buffer buffer(bufferSize(image.size(), false));
    KelFillRegion region;
    // With both tolerances at 0 the range holds nothing but the seed's own value.
    ASSERT_EQ(keliFloodFill_Range4Con_8u_C1IR(image.at(), image.step, image.size(), c.seed, '7', 0, 0, &region,
                                              buffer.data()),
              kelOk);
    EXPECT_TRUE(test::same(expected, image));
    EXPECT_EQ(region.area, c.area);
    EXPECT_EQ(std::memcmp(&region.rect, &c.rect, sizeof(KelRect)), 0) << c.width << " x " << c.height;
  }
}

// Every pattern there is, from its first pixel and from its last.
TEST(FloodFill, RangesAreFilledWhole) {
  // At most 12 pixels, so that all patterns can be tried: 255, 511, 1023 and 4095 of them.
  for (const KelSize size : {KelSize{2, 4}, {3, 3}, {5, 2}, {3, 4}}) {
    // Starts at 1, as an empty pattern has no pixel to start from.
    for (uint32_t pattern = 1; pattern < 1u << (size.width * size.height); ++pattern) {
      const auto isInside = [&](int x, int y, int, int) { return pattern >> (y * size.width + x) & 1; };
      // The lowest and the highest bit set. In a width of 2, pattern 0110 has bits 1 and 2, which
      // gives the seeds (1, 0) and (0, 1). For a single pixel both are the same.
      for (const int place : {std::countr_zero(pattern), 31 - std::countl_zero(pattern)}) {
        const KelPoint seed{place % size.width, place / size.width};
        uint8_t image[12], buffer[300];
        // Written anew for each seed, since the fill before has left sevens. In sizes below 12
        // pixels the bits beyond the pattern are 0.
        for (int i = 0; i < 12; ++i) image[i] = pattern >> i & 1;
        KelFillRegion filled;
        keliFloodFill_Range4Con_8u_C1IR(image, size.width, size, seed, 7, 0, 0, &filled, buffer);
        ASSERT_EQ(filled.area, double(test::plainRegion(size, seed, false, isInside).size()))
            << size.width << " x " << size.height << ", pattern " << pattern;
      }
    }
  }
}

// Bounds that lie beyond black and white.
TEST(FloodFill, RangeAtTheEndsOfBytes) {
  Image<uint8_t> image(9, 8);
  for (const bool white : {false, true}) {
    // The seed in column 1 is 5 or 250, so its range runs from -5 to 15 or from 240 to 260. If a
    // bound wrapped around in a byte instead of stopping at the end, the range would come out
    // wrong.
    image.fill([&](int x, int, int) { return white ? 255 - 5 * x : 5 * x; });
    Buffer buffer(bufferSize(image.size(), false));
    KelFillRegion region;
    keliFloodFill_Range4Con_8u_C1IR(image.at(), image.step, image.size(), {1, 0}, 100, 10, 10, &region, buffer.data());
    // Four columns lie in the range, 0 to 15 or 255 to 240, in each of 8 rows.
    EXPECT_EQ(region.area, 32);
  }
}

// The middle row reaches every second pixel of both others at once.
TEST(FloodFill, NeverOutgrowsTheBuffer) {
  // Odd and even widths, since the outer rows end with a pixel of the region only if the width is
  // odd.
  for (int width = 1; width < 70; ++width) {
    Image<uint8_t> image(width, 3);
    image.fill([](int x, int y, int) { return y == 1 || x % 2 == 0; });
    Buffer buffer(bufferSize(image.size(), true), 1);
    KelFillRegion region;
    keliFloodFill_4Con_8u_C1IR(image.at(), image.step, image.size(), {0, 1}, 7, &region, buffer.data());
    // The whole middle row and every second pixel of the two others, rounded up: 5 + 3 * 2 = 11
    // for a width of 5. The division has to come before the multiplication.
    EXPECT_EQ(region.area, width + (width + 1) / 2 * 2);
  }
}

TEST(FloodFill, ComparesFloatsAsNumbers) {
  const float nan = std::nanf("");
  struct Case {
    // Quarters and halves are exact in binary, so a pixel right on a bound counts as inside
    // without any tolerance for rounding.
    float row[4], newValue, least, most;  // seed 0; a negative tolerance is a range that has moved away
    int equal, range, gradient;           // how many pixels are filled
  } const cases[] = {
      {{0.0f, -0.0f, 0.0f, nan}, 1, 0, 0, 3, 3, 3}, {{nan, nan, 1, 1}, 2, 9, 9, 1, 1, 1},
      {{5, 5, 5.5f, 6}, 9, -1, 0.5f, 2, 1, 0},      {{1, 1.25f, 1.5f, 1.75f}, 9, 0.25f, 0.25f, 1, 2, 4},
      {{1, 1.25f, 1.5f, 1}, 9, 0, 0.25f, 1, 2, 3},
  };
  uint8_t buffer[300];
  for (const Case& c : cases) {
    float row[8];
    const auto filled = [&](auto fill, auto... tolerances) {
      // The row is restored before each fill, as the one before has painted it. NaN behind the
      // four values ends the region there, and the row is still 8 pixels long.
      std::fill(std::copy_n(c.row, 4, row), row + 8, nan);
      KelFillRegion region{};
      fill(row, 32, KelSize{8, 1}, KelPoint{0, 0}, c.newValue, tolerances..., &region, buffer);
      return region.area;
    };
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(filled(keliFloodFill_4Con_32f_C1IR), c.equal);
    EXPECT_EQ(filled(keliFloodFill_Range4Con_32f_C1IR, c.least, c.most), c.range);
    EXPECT_EQ(filled(keliFloodFill_Grad4Con_32f_C1IR, c.least, c.most), c.gradient);
  }
}

TEST(FloodFill, WhatLiesBeyondTheRegionStopsNobody) {
  Image<float> image(64, 2);
  // Two columns of 100 part the region from the NaN pixels behind. With tolerances of 1 they join
  // neither rule, so no pixel of the region touches a NaN, not even diagonally.
  const auto reset = [&] { image.fill([](int x, int, int) { return x < 11 ? 0.0f : x < 13 ? 100.0f : NAN; }); };
  Buffer buffer(bufferSize(image.size(), false));
  KelFillRegion region;
  const test::Traps traps;
  for (auto* const fill : {keliFloodFill_Grad8Con_32f_C1IR, keliFloodFill_Range8Con_32f_C1IR}) {
    // The first fill has turned the region into sevens, so the second needs a fresh image.
    reset();
    ASSERT_EQ(fill(image.at(), image.step, image.size(), {0, 0}, 7, 1, 1, &region, buffer.data()), kelOk);
    // 11 columns in each of 2 rows.
    EXPECT_EQ(region.area, 22);
  }
}

TEST(FloodFill, ReturnsIfTheSeedHasTheNewValue) {
  uint8_t image[4] = {5, 5, 5, 5}, buffer[200];
  for (const auto fill : {keliFloodFill_Range8Con_8u_C1IR, keliFloodFill_Range4Con_8u_C1IR}) {
    // An area of -1 can't be the result of a fill, so it tells a region that was left alone from
    // one that was written.
    KelFillRegion region{.area = -1, .value = {}, .rect = {}};
    EXPECT_EQ(fill(image, 2, {2, 2}, {0, 0}, 5, 1, 1, &region, buffer), kelOk);
    // The fill with 4 neighbours goes ahead and counts all four pixels, even though painting 5
    // over 5 changes nothing. Callers can see this difference, so it is kept.
    EXPECT_EQ(region.area, fill == keliFloodFill_Range8Con_8u_C1IR ? -1 : 4);  // only one does nothing
  }
  KelFillRegion region{.area = -1, .value = {}, .rect = {}};
  EXPECT_EQ(keliFloodFill_4Con_8u_C1IR(image, 2, {2, 2}, {0, 0}, 5, &region, buffer), kelOk);
  EXPECT_EQ(region.area, -1);
}

TEST(FloodFill, ColoursMayLieInTheImage) {
  uint8_t image[27], buffer[600];
  const auto fill = [&](auto function, auto... tolerances) {
    // Each pixel is (1, 2, 3). The new colour is read from byte 13, the second channel of the seed
    // (1, 1), and is therefore (2, 3, 1).
    for (int i = 0; i < 27; ++i) image[i] = uint8_t(i % 3 + 1);
    KelFillRegion region;
    EXPECT_EQ(function(image, 9, KelSize{3, 3}, KelPoint{1, 1}, image + 13, tolerances..., &region, buffer), kelOk);
    EXPECT_EQ(region.area, 9);
    EXPECT_EQ(region.value[0], 2);
    // Painting the seed turns byte 13 from 2 into 3. A fill that read the colour again after that
    // would paint something else, so it has to take a copy first.
    for (int i = 0; i < 27; ++i) EXPECT_EQ(image[i], (i + 1) % 3 + 1) << i;
  };
  fill(keliFloodFill_4Con_8u_C3IR);
  // The tolerances are the seed's own channels 1, 2 and 3 and get painted over as well.
  fill(keliFloodFill_Grad4Con_8u_C3IR, image + 12, image + 12);
  const uint8_t none[3] = {};
  fill(keliFloodFill_Range4Con_8u_C3IR, none, none);              // found by what is not painted yet
  // The tolerances are 3, 1 and 2, and the new colour differs from the old one by 1, 1 and 2.
  // Painted pixels thus still lie in the range and can't be told from unpainted ones by their
  // value.
  fill(keliFloodFill_Range4Con_8u_C3IR, image + 14, image + 14);  // and by a map
}

TEST(FloodFill, RefusesWhatItCannotDo) {
  float image[12] = {}, colour[3] = {}, bad[3] = {0, 0, -1};
  uint8_t buffer[500];
  KelFillRegion region;
  const auto fill = [&](float* value, float* least, int step, KelSize size, KelPoint seed) {
    return keliFloodFill_Grad4Con_32f_C3IR(image, step, size, seed, value, least, colour, &region, buffer);
  };
  // The calls below go from the first check to the last: each one also has errors that are checked
  // later, so the order of the checks is pinned along with the codes.
  EXPECT_EQ(fill(nullptr, colour, 0, {0, 0}, {9, 9}), kelErrNullPtr);
  EXPECT_EQ(fill(colour, nullptr, 0, {0, 0}, {9, 9}), kelErrNullPtr);
  EXPECT_EQ(fill(colour, colour, 0, {0, 2}, {9, 9}), kelErrSize);
  EXPECT_EQ(fill(colour, colour, 23, {2, 2}, {9, 9}), kelErrStep);
  // 2^28 pixels of 12 bytes make 3 * 2^30, which turns negative in 32 bits. A step of 24 would
  // then seem long enough.
  EXPECT_EQ(fill(colour, colour, 24, {1 << 28, 2}, {9, 9}), kelErrStep);  // a row of 3 GiB
  // Long enough for two pixels of 12 bytes, but no multiple of a float.
  EXPECT_EQ(fill(colour, colour, 26, {2, 2}, {9, 9}), kelErrStepMultiple);
  EXPECT_EQ(fill(colour, colour, 24, {2, 2}, {2, 0}), kelErrOutOfRange);
  EXPECT_EQ(fill(colour, colour, 24, {2, 2}, {0, -1}), kelErrOutOfRange);
  EXPECT_EQ(fill(colour, colour, 24, {2, 2}, {0, 2}), kelErrOutOfRange);
  // Only the third channel is negative, so all of them have to be looked at.
  EXPECT_EQ(fill(colour, bad, 24, {2, 2}, {0, 0}), kelErrOutOfRange);
  EXPECT_EQ(fill(colour, colour, 24, {2, 2}, {0, 0}), kelOk);

  const auto equal = keliFloodFill_4Con_32f_C3IR;
  const auto range = keliFloodFill_Range4Con_32f_C3IR;
  EXPECT_EQ(equal(image, 24, {2, 2}, {-1, 0}, colour, &region, buffer), kelErrOutOfRange);
  EXPECT_EQ(range(image, 24, {2, 2}, {-1, 0}, colour, colour, colour, &region, buffer), kelErrOutOfRange);
  EXPECT_EQ(range(image, 24, {2, 2}, {0, 0}, colour, colour, nullptr, &region, buffer), kelErrNullPtr);
}

TEST(FloodFill, TellsItsBufferSize) {
  int bytes = 5;
  EXPECT_EQ(keliFloodFillGetSize({0, 0}, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFloodFillGetSize({0, 1}, &bytes), kelErrSize);
  // 2^30 pixels, at 6 bytes each as in the sizes below, are beyond even 32 bits without a sign.
  EXPECT_EQ(keliFloodFillGetSize({1 << 16, 1 << 14}, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(keliFloodFillGetSize_Grad({INT32_MAX, INT32_MAX}, &bytes), kelErrSizeTooLarge);
  // Still the 5 from above: a refused call doesn't write.
  EXPECT_EQ(bytes, 5);
  // 6 bytes for each of 6 pixels and 32 more.
  EXPECT_EQ(bufferSize({3, 2}, true), 68);
  EXPECT_EQ(bufferSize({3, 2}, false), 180);
  // 6 * 4e8 + 32 is more than INT32_MAX but fits into 32 bits without a sign. The int comes back
  // negative, and callers have to read it as unsigned.
  EXPECT_EQ(uint32_t(bufferSize({20000, 20000}, true)), 2400000032u);
}

}  // namespace
}  // namespace kel::segmentation
