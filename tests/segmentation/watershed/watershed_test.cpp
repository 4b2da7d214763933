/*
 * Checks marker floods in ways that do not depend on how flat ground is shared out. A slow
 * reference works out the lowest level at which each label can reach a pixel, and the random test
 * accepts whichever label attains the minimum. Further tests use inputs with a known outcome, such
 * as a very long row, infinite heights or zeros of both signs, and the last ones fix the order of
 * argument checks and the exact buffer sizes. A flood overwrites the markers it is given, so they
 * are set anew before the next one.
 */
#include <algorithm>
#include <bit>
#include <cfloat>
#include <cmath>
#include <vector>

#include "kelcv/segmentation.h"
#include "support/image.h"

namespace kel::segmentation {
namespace {

using test::Buffer;
using test::Image;

enum Export { bytes, words, floats };  // 8u, 8u16u and 32f16u

int bufferSize(Export which, KelSize size) {
  // In the order of Export, whose values are the indices here and in the table of expected sizes.
  constexpr decltype(&keliSegmentWatershedGetBufferSize_8u_C1R) queries[] = {
      keliSegmentWatershedGetBufferSize_8u_C1R, keliSegmentWatershedGetBufferSize_8u16u_C1R,
      keliSegmentWatershedGetBufferSize_32f16u_C1R};
  int answer = 0;
  EXPECT_EQ(queries[which](size, &answer), kelOk);
  return answer;
}

// The lowest level on which water from a label reaches each pixel, over no pixel of another marker.
std::vector<int> levelsOf(int label, const Image<uint8_t>& source, const Image<uint16_t>& markers, KelNormKind norm,
                          bool cornersIntoFirstColumn) {
  const int width = source.width, height = source.height;
  // 256 lies above all 8-bit heights and means not reached. Pixels of other markers keep it, which
  // makes them barriers.
  std::vector<int> levels(size_t(width * height), 256);
  // Sweeps until a whole pass lowers nothing; levels can only fall, so this ends.
  for (bool changed = true; changed;) {
    changed = false;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        if (markers.get(x, y) != 0 && markers.get(x, y) != label) continue;
        int lowest = markers.get(x, y) == label ? 0 : 256;
        for (int dy = -1; dy <= 1; ++dy) {
          for (int dx = -1; dx <= 1; ++dx) {
            if (x + dx < 0 || x + dx >= width || y + dy < 0 || y + dy >= height) continue;
            // Odd norms have no diagonal steps. Without cornersIntoFirstColumn a pixel at x == 0
            // takes nothing from its diagonal neighbours, though they may still take from it.
            if (dx && dy && (norm % 2 == 1 || (x == 0 && !cornersIntoFirstColumn))) continue;
            lowest = std::min(lowest, levels[size_t((y + dy) * width + x + dx)]);
          }
        }
        // A way is as high as its highest pixel: from a marker of height 3 over 9 to 2, the levels
        // are 3, 9, 9.
        if (lowest < 256) lowest = std::max<int>(lowest, source.get(x, y));
        int& level = levels[size_t(y * width + x)];
        changed |= lowest < level;
        level = std::min(level, lowest);
      }
    }
  }
  return levels;
}

// Whatever happens on flat ground, nothing is flooded from farther up than it must be.
TEST(Watershed, JoinsPixelsToTheMarkerOfTheLowestWay) {
  std::mt19937 random(1);
  for (int i = 0; i < (test::kSanitized ? 30 : 300); ++i) {
    Image<uint8_t> source(1 + int(random() % 12), 1 + int(random() % 12));
    Image<uint16_t> markers(source.width, source.height);
    const uint32_t count = 2 + random() % 60;
    source.fill([&](int, int, int) { return random() % count; });
    markers.fill([&](int, int, int) { return random() % 15 ? 0 : 1 + random() % 3; });
    // One marker must exist, or all levels would stay at 256 and no label could be right.
    markers.set(0, 0, 3);
    Image<float> heights(source.width, source.height);
    heights.fill([&](int x, int y, int) { return source.get(x, y); });

    for (const auto& [which, flags, norm] : {std::tuple(words, kelSegmentQueue, i % 2),
                                             {words, kelSegmentDistance, i % 4},
                                             {floats, kelSegmentDistance, i % 4}}) {
      Image<uint16_t> labels(source.width, source.height);
      labels.copyFrom(markers);
      Buffer buffer(bufferSize(which, source.size()));
      const KelResult result =
          which == words ? keliSegmentWatershed_8u16u_C1IR(source.at(), source.step, labels.at(), labels.step,
                                                           labels.size(), norm, flags, buffer.data())
                         : keliSegmentWatershed_32f16u_C1IR(heights.at(), heights.step, labels.at(), labels.step,
                                                            labels.size(), norm, flags, buffer.data());
      ASSERT_EQ(result, kelOk);
      // Of the three runs, just words by distance treats the first column differently.
      const bool cornersIntoFirstColumn = which == floats || flags == kelSegmentQueue;
      std::vector<int> levels[4];
      for (int l = 1; l <= 3; ++l) levels[l] = levelsOf(l, source, markers, norm, cornersIntoFirstColumn);
      for (int y = 0; y < source.height; ++y) {
        for (int x = 0; x < source.width; ++x) {
          const size_t p = size_t(y * source.width + x);
          const int label = labels.get(x, y), lowest = std::min({levels[1][p], levels[2][p], levels[3][p]});
          // Ties are open: if labels 1 and 3 reach p at level 9 and label 2 at 12, either 1 or 3
          // passes. The range is tested first because label is then used as an index.
          ASSERT_TRUE(label >= 1 && label <= 3 && levels[label][p] == lowest)
              << "export " << which << ", flags " << flags << ", norm " << norm << ": " << x << ", " << y;
        }
      }
    }
  }
}

// The way from a marker may be long...
TEST(Watershed, ReachesTheFarEndOfALongRow) {
  // More pixels than 16 bits can count, on flat ground, with the marker at the last pixel so that
  // the flood runs against the reading order.
  const KelSize size{70000, 1};
  std::vector<uint8_t> source(70000, 255), labels(70000);
  for (const KelNormKind norm : {0, 1, 2, 3}) {
    std::fill(labels.begin(), labels.end(), uint8_t(0));
    labels.back() = 5;
    Buffer buffer(bufferSize(bytes, size));
    keliSegmentWatershed_8u_C1IR(source.data(), 70000, labels.data(), 70000, size, norm, kelSegmentDistance,
                                 buffer.data());
    EXPECT_EQ(std::count(labels.begin(), labels.end(), 5), 70000) << "norm " << norm;
  }
}

// ...and lead over any height.
TEST(Watershed, CrossesInfiniteHeights) {
  // Shared by all calls and not cleared between them, so a flood cannot rely on what the buffer
  // holds at the start.
  std::vector<uint8_t> buffer(size_t(bufferSize(floats, {2, 4})));
  // The bits of INT32_MAX form a NaN.
  for (const float height : {FLT_MAX, INFINITY, std::bit_cast<float>(INT32_MAX), -0.0f}) {
    for (int i = 0; i < 8 * 4 * 256; ++i) {
      // i packs 8 markers, 4 norms and 256 walls, with one bit of the wall for each pixel. i =
      // 1000 gives marker 0, norm 1 and wall 31, which raises pixels 0 to 4.
      const int marker = i % 8, norm = i / 8 % 4, wall = i / 32;
      float source[8];
      uint16_t labels[8] = {};
      for (int p = 0; p < 8; ++p) source[p] = wall >> p & 1 ? height : 0;
      labels[marker] = 7;
      keliSegmentWatershed_32f16u_C1IR(source, 8, labels, 4, {2, 4}, norm, kelSegmentDistance, buffer.data());
      ASSERT_EQ(std::count(labels, labels + 8, 7), 8) << height << ", wall " << wall << ", norm " << norm;
    }
  }
}

// Ground of both zeros is flat: it is shared by distance.
TEST(Watershed, SeesNoStepBetweenZeros) {
  // The two zeros differ in their bits but are equal as numbers. Pixel 1 is one step from marker 1
  // and two from marker 2, so the row splits in the middle.
  const float source[4] = {-0.0f, 0, 0, 0};
  uint16_t labels[4] = {1, 0, 0, 2};
  uint8_t buffer[200];
  keliSegmentWatershed_32f16u_C1IR(source, 16, labels, 8, {4, 1}, 1, kelSegmentDistance, buffer);
  EXPECT_EQ(labels[1], 1);
  EXPECT_EQ(labels[2], 2);
}

TEST(Watershed, FindsRowsThatLieFarApart) {
  test::FarRows<uint8_t> source(4), labels(4);
  uint8_t buffer[2000];
  for (const KelSegmentFlags flags : {+kelSegmentQueue, +kelSegmentDistance}) {
    for (int y = 0; y < 4; ++y) {
      source.row(y)[0] = 1;
      // Set again for each method, as the first flood has filled the column. From the last row the
      // label has to climb three rows.
      labels.row(y)[0] = y == 3 ? 9 : 0;
    }
    ASSERT_EQ(
        keliSegmentWatershed_8u_C1IR(source.row(0), source.step, labels.row(0), labels.step, {1, 4}, 1, flags, buffer),
        kelOk);
    for (int y = 0; y < 4; ++y) EXPECT_EQ(labels.row(y)[0], 9) << flags;
  }
}

TEST(Watershed, RefusesWhatItCannotDo) {
  float heights[6] = {};
  uint8_t source[12] = {}, buffer[2000];
  uint16_t labels[6] = {};
  // Where a case has several faults, the results show the order of checks: size, steps too short,
  // steps that split elements, then flags and norm. For floats, flags 1 and 3 give kelErrMode
  // whatever the norm, even -1.
  struct Case {
    int sourceStep, labelStep;
    KelSize size;
    KelNormKind norm, flags;
    KelResult ofWords, ofFloats;  // with a source of bytes, of floats
  } const cases[] = {
      {0, 0, {0, 2}, 9, 0, kelErrSize, kelErrSize},
      {7, 4, {2, 2}, 9, 0, kelErrBadArg, kelErrStep},
      {8, 3, {2, 2}, 9, 0, kelErrStep, kelErrStep},
      {8, 5, {2, 2}, 9, 1, kelErrStepMultiple, kelErrStepMultiple},
      {10, 4, {2, 2}, 9, 1, kelErrBadArg, kelErrStepMultiple},
      {8, 4, {2, 2}, 0, 3, kelOk, kelErrMode},
      {8, 4, {2, 2}, 2, 3, kelErrBadArg, kelErrMode},
      {8, 4, {2, 2}, -1, 1, kelErrBadArg, kelErrMode},
      {8, 4, {2, 2}, 0, 0xC0, kelErrBadArg, kelErrBadArg},
      {8, 4, {2, 2}, 4, 2, kelErrBadArg, kelErrBadArg},
      {8, 4, {2, 2}, -1, 2, kelErrBadArg, kelErrBadArg},
      {8, 4, {2, 2}, 3, 0x106, kelOk, kelOk},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    EXPECT_EQ(
        keliSegmentWatershed_8u16u_C1IR(source, c.sourceStep, labels, c.labelStep, c.size, c.norm, c.flags, buffer),
        c.ofWords);
    EXPECT_EQ(
        keliSegmentWatershed_32f16u_C1IR(heights, c.sourceStep, labels, c.labelStep, c.size, c.norm, c.flags, buffer),
        c.ofFloats);
  }
  EXPECT_EQ(keliSegmentWatershed_8u16u_C1IR(source, 0, labels, 0, {0, 0}, 0, 0, nullptr), kelErrNullPtr);
}

TEST(Watershed, TellsItsBufferSize) {
  struct Case {
    KelSize size;
    int expected[3];
  } const cases[] = {{{1, 1}, {323, 323, 103}},
                     {{1, 100}, {19430, 19430, 3766}},
                     {{33, 31}, {17571, 18726, 10141}},
                     {{100, 100}, {170452, 180856, 90166}}};
  for (const Case& c : cases)
    for (const Export which : {bytes, words, floats}) EXPECT_EQ(bufferSize(which, c.size), c.expected[which]);
  int size = 5;
  EXPECT_EQ(keliSegmentWatershedGetBufferSize_8u_C1R({0, 0}, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliSegmentWatershedGetBufferSize_8u_C1R({0, 1}, &size), kelErrSize);
  EXPECT_EQ(keliSegmentWatershedGetBufferSize_8u_C1R({20000, 10000}, &size), kelErrSizeTooLarge);
  // The pixel count, nearly 2^62, still fits 64 bits, but at about 9 bytes a pixel, as for 100 x
  // 100, the size does not.
  EXPECT_EQ(keliSegmentWatershedGetBufferSize_32f16u_C1R({INT32_MAX, INT32_MAX}, &size), kelErrSizeTooLarge);
  // Failed queries leave the output alone.
  EXPECT_EQ(size, 5);
}

}  // namespace
}  // namespace kel::segmentation
