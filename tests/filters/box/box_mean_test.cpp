/*
 * Compares the float box filter with plain code that adds the same pixels in the same order,
 * because the results have to agree to the last bit. rowSums gives the sums along one row,
 * plainMeans adds them down the columns and scales them, and check runs the filter out of place
 * and in place against the outcome. Surrounded supplies images that end where the filter has to
 * stop reading. Where borders cut the region into areas, the expected image is put together from
 * one plainMeans call for each area. The last tests fix the order of the argument checks and the
 * buffer sizes.
 */
#include "filters/box/box_mean.h"

#include <vector>

#include "support/border.h"

namespace kel::filters {
namespace {

using test::Buffer;
using test::Image;
using test::same;

// An image that ends where the filter may no longer read: the region and around it what lies in memory.
struct Surrounded {
  KelSize size;
  KelBorderKind border;
  int left, above;  // the region's first pixel
  // Has to stay behind left and above: members are initialised in the order of their declaration,
  // and the image's size is computed from those two.
  Image<float> image;

  // A window reaches (m - 1) / 2 pixels to the left and m / 2 to the right, so one of width 4
  // takes 1 and 2. Sides without their flag get no extra pixels.
  Surrounded(KelSize size, KelSize mask, KelBorderKind border, test::Layout layout = {})
      : size(size),
        border(border),
        left(border & kelBorderInMemLeft ? (mask.width - 1) / 2 : 0),
        above(border & kelBorderInMemTop ? (mask.height - 1) / 2 : 0),
        image(left + size.width + (border & kelBorderInMemRight ? mask.width / 2 : 0),
              above + size.height + (border & kelBorderInMemBottom ? mask.height / 2 : 0), 1, layout) {}

  // Any pixel of the plane, counted from the region's first; the border begins where the image ends.
  float get(int x, int y, float value) const {
    // The whole image counts as the region here, so pixels beyond the region that lie in memory
    // are read as they are. The flags for the sides are then masked out, and only the kind of
    // border is left.
    const KelRect whole{0, 0, image.width, image.height};
    return test::borderedPixel(image, whole, border & 15, &value, left + x, above + y);
  }
};

// Filters out of place, in place or first the one and then the other; what surrounds the region must stay.
void check(Surrounded& source, KelSize mask, float value, const Image<float>& expected, bool outOfPlace = true,
           bool inPlace = true) {
  int32_t bytes = 0;
  ASSERT_EQ(FilterBoxBorderGetBufferSize(source.size, mask, kelType32f, 1, &bytes), kelOk);
  const Buffer buffer(bytes, mask.width % 8);
  float* const region = source.image.at(source.left, source.above);
  const int step = source.image.step;
  // Out of place has to come first, since the call in place overwrites the source. After that the
  // caller needs a new one.
  if (outOfPlace) {
    // With all pixels in memory no buffer is needed: then it is one that can't be touched.
    uint8_t* const used = (source.border & 240) == 240 ? reinterpret_cast<uint8_t*>(1) : buffer.data();
    Image<float> out(source.size.width, source.size.height, 1, {.gap = 8});
    ASSERT_EQ(FilterBoxBorder_32f_C1R(region, step, out.at(), out.step, source.size, mask, source.border, &value, used),
              kelOk);
    ASSERT_TRUE(same(expected, out));
  }
  if (inPlace) {
    Image<float> whole(source.image.width, source.image.height);
    // Built before the call, while the source still holds the surrounding pixels that must not
    // change.
    whole.fill([&](int x, int y, int) {
      const int i = x - source.left, j = y - source.above;
      const bool inside = i >= 0 && i < source.size.width && j >= 0 && j < source.size.height;
      return inside ? expected.get(i, j) : source.image.get(x, y);
    });
    // In place the real buffer is passed even with all pixels in memory, because finished rows
    // replace pixels that later windows still need.
    ASSERT_EQ(
        FilterBoxBorder_32f_C1R(region, step, region, step, source.size, mask, source.border, &value, buffer.data()),
        kelOk);
    ASSERT_TRUE(same(whole, source.image)) << "in place";
  }
}

// --- The order of the additions, column by column ---

// The sums of all windows m pixels wide along a row.
std::vector<float> rowSums(const std::vector<float>& row, int m, bool lastRow, bool small) {
  // width is the number of windows, fours the columns in whole groups of four, and k the part of m
  // in whole fours: a row of 17 pixels with m = 7 has 11 windows, fours = 8 and k = 4.
  const int width = int(row.size()) - m + 1, fours = width / 4 * 4, k = m / 4 * 4;
  std::vector<float> h(width);
  const float* s = row.data();
  const auto p = [&](int i) { return s[i] + s[i + 1]; };
  const auto q = [&](int i) { return (s[i] + s[i + 1]) + (s[i + 2] + s[i + 3]); };
  const auto quads = [&](float sum, int i, int end) {
    for (; i < end; i += 4) sum += q(i);
    return sum;
  };

  if (small && m == 1) return row;
  if (small) {
    // The sum starts with the first m - 1 pixels: the first one, then groups of eight, then the
    // rest from right to left. For m = 12 these are s[0], s[1] to s[8], s[10] and s[9]. Each
    // window then adds its last pixel and drops its first.
    float sum = s[0];
    int i = 1;
    for (; i + 7 <= m - 2; i += 8) {
      sum += ((s[i + 1] + s[i + 5]) + (s[i + 3] + s[i + 7])) + ((s[i] + s[i + 4]) + (s[i + 2] + s[i + 6]));
    }
    for (int j = m - 2; j >= i; --j) sum += s[j];
    for (int x = 0; x < width; ++x) {
      h[x] = sum + s[x + m - 1];
      sum = h[x] - s[x];
    }
    return h;
  }

  // s moves along with x, so that s[0] is the window's first pixel and the lambdas, which capture
  // s by reference, follow it.
  for (int x = 0; x < width; ++x, ++s) {
    // third can only be true if width % 4 is 3, as for column 6 of 7, and then odd is true as
    // well.
    const bool odd = x == width - 1 && width % 2 == 1, third = x == fours + 2;
    if (m == 3) {
      h[x] = lastRow && x >= fours ? (s[1] + s[2]) + s[0] : (s[0] + s[1]) + s[2];
    } else if (m == 5) {
      h[x] = odd ? q(0) + s[4] : ((s[2] + s[3]) + s[4]) + p(0);
    } else if (m == 7) {
      const float four = x < 4 ? q(0) : (p(0) + s[2]) + s[3];
      h[x] = four + (odd && lastRow ? s[4] + p(5) : p(4) + s[6]);
    } else if (m % 4 == 0) {
      // From column 4 on, a window continues the one four columns before it: without that one's
      // first four pixels and with four new ones. That makes four separate running sums, each with
      // its own rounding errors.
      h[x] = x < 4 ? quads(0, 0, k) : (h[x - 4] - q(-4)) + q(k - 4);
    } else if (m % 4 == 1 && lastRow) {
      const float last = (s[k - 3] + s[k]) + (s[k - 2] + s[k - 1]);
      h[x] = last + (x < 4 ? quads(0, 0, k - 4) + s[k - 4] : h[x - 4] - q(-4));
    } else if (m % 4 == 1) {
      float sum = x < 4 ? quads(0, 0, k) : (h[x - 4] - q(-4)) + (s[k - 3] + (s[k - 2] + s[k - 1]));
      // On paper this changes nothing, but both steps round, and the expected bits depend on it.
      // It must not be simplified.
      if (third) sum = (sum + s[k]) - s[k];
      h[x] = sum + s[k];
    } else if (m % 4 == 2) {
      // sum covers the first k pixels. For m = 6, h[x - 4] ends at s[1]; s[2] and s[3] are added,
      // the four pixels before the window go, and s[4] and s[5] follow below.
      float sum = x < 4 ? quads(0, 0, k) : (h[x - 4] + p(k - 2)) - q(-4);
      if (third) sum = (sum + p(k)) - p(k);
      h[x] = sum + p(k);
    } else {
      const float triple = p(k) + s[k + 2];
      float sum = x < 4 ? quads(q(0), 4, k) : (s[k - 1] + h[x - 4]) - q(-4);
      if (third) sum = (sum + triple) - triple;
      h[x] = x < fours || (odd && lastRow) ? (sum + s[k + 2]) + p(k) : sum + triple;
    }
  }
  return h;
}

// The means of windows that lie in `source`, which is as much larger than `out` as they are.
void plainMeans(const Image<float>& source, KelSize mask, Image<float>& out) {
  const int width = out.width, height = out.height, complete = mask.height - 1;
  // Small regions and windows take the simple running sum in all rows. The choice depends on the
  // size of out, so each area of a cut region makes its own.
  const bool small = width < 5 || height < 2 || mask.width < 2 || mask.height < 2;
  const float scale = 1.0f / (float(mask.height) * float(mask.width));
  std::vector<std::vector<float>> h;
  for (int r = 0; r < source.height; ++r) {
    std::vector<float> row(source.width);
    std::memcpy(row.data(), source.at(0, r), sizeof(float) * row.size());
    h.push_back(rowSums(row, mask.width, r == source.height - 1, small));
  }
  for (int x = 0; x < width; ++x) {
    float a = h[0][x];
    for (int r = 1; r < complete;) {
      // Windows one pixel wide add eight rows at a time, but only from row height - 1 on and in
      // whole groups of four columns. With 3 rows and a window 13 high, row 1 is added alone, rows
      // 2 to 9 together, then rows 10 and 11 alone.
      if (mask.width == 1 && x < width / 4 * 4 && r >= height - 1 && r + 8 <= complete) {
        const auto row = [&](int i) { return h[r + i][x]; };
        a = ((((a + row(0)) + row(3)) + row(5)) + row(7)) + (((row(1) + row(2)) + row(4)) + row(6));
        r += 8;
      } else {
        a += h[r++][x];
      }
    }
    for (int y = 0; y < height; ++y) {
      // a holds the rows of the window except its last. With a height of 1 there are none, and a
      // is not used.
      const float sum = complete == 0 ? h[y][x] : a + h[y + complete][x];
      out.set(x, y, sum * scale);
      a = sum - h[y][x];
    }
  }
}

TEST(BoxMean, AddsInTheOrderOfItsWidth) {
  const KelSize heights[] = {{2, 2}, {5, 3}, {9, 4}, {2, 9}, {4, 4}, {1, 3}, {3, 1}, {3, 13}, {1, 22}};
  int n = 0;
  for (int m = 1; m <= 21; ++m) {
    for (int width = 1; width <= 23; ++width) {
      for (const auto& [height, maskHeight] : heights) {
        const KelSize mask{m, maskHeight};
        SCOPED_TRACE(testing::Message() << "window " << m << " x " << maskHeight << " of " << width << " x " << height);
        Surrounded source({width, height}, mask, kelBorderInMem, {.gap = width % 3 * 4, .shift = n % 4});
        source.image.randomize(uint32_t(++n));
        // Shows where a sum starts: from 0, negative zeros add up to +0, but from the first pixel
        // they stay -0.
        if (n % 8 == 0) source.image.fill([](int, int, int) { return -0.0f; });
        // When the infinity is subtracted again it becomes NaN, which stays in that running sum to
        // its end.
        if (n % 8 == 1) source.image.set(source.image.width / 2, source.image.height / 2, INFINITY);
        Image<float> expected(width, height);
        plainMeans(source.image, mask, expected);
        check(source, mask, 0, expected);
        // A failed ASSERT leaves only check itself, so the loops have to be ended here.
        if (HasFatalFailure()) return;
      }
    }
  }
}

// --- Borders ---

// Sums of small integers are exact in any order, so that the means are those of the definition.
TEST(BoxMean, MeansWithEveryBorder) {
  const float value = 50;
  std::vector<KelBorderKind> borders{kelBorderInMem};
  for (const int kind : {kelBorderReplicate, kelBorderMirror, kelBorderConst}) {
    for (int sides = 0; sides < 256; sides += 16) borders.push_back(kind | sides);
  }
  const KelSize masks[] = {{1, 1}, {1, 5}, {4, 1}, {2, 2}, {3, 3}, {5, 2}, {2, 4}, {6, 7}, {9, 4}, {3, 10}};
  const KelSize sizes[] = {{1, 1}, {9, 1}, {3, 8}, {12, 11}, {19, 21}};
  int n = 0;
  for (const KelBorderKind border : borders) {
    for (const KelSize mask : masks) {
      for (const KelSize size : sizes) {
        SCOPED_TRACE(testing::Message() << "border " << border << ", window " << mask.width << " x " << mask.height
                                        << " of " << size.width << " x " << size.height);
        Surrounded source(size, mask, border, {.gap = 4, .atStart = ++n % 2 == 0});
        // Pixels are at most 100 and the largest window has 42 of them, so sums stay below 4201,
        // far within the whole numbers that a float holds exactly.
        source.image.fill([&](int x, int y, int) { return (x * 79 + y * 104 + n) % 101; });
        const float scale = 1.0f / (float(mask.height) * float(mask.width));
        Image<float> expected(size.width, size.height);
        expected.fill([&](int x, int y, int) {
          float sum = 0;
          for (int j = 0; j < mask.height; ++j) {
            for (int i = 0; i < mask.width; ++i) {
              sum += source.get(x + i - (mask.width - 1) / 2, y + j - (mask.height - 1) / 2, value);
            }
          }
          return sum * scale;
        });
        check(source, mask, value, expected);
        if (HasFatalFailure()) return;
      }
    }
  }
}

// The running sums begin anew in every area that a region is cut into, which shows in the last bits.
TEST(BoxMean, CutsAtTheBorders) {
  const struct {
    KelBorderKind border;
    KelSize mask;
    // The two ways may be cut differently. With border 3 and a window of 9 x 2, the middle area
    // has 9 rows out of place but 10 in place, which moves the special order of its last row.
    bool outOfPlace, inPlace;
    // A window of 5 x 4 reaches 2 pixels left and right, 1 up and 2 down, which leaves {2, 1, 9,
    // 8} of 13 x 11 as the inner area.
    std::vector<KelRect> areas;
  } cases[] = {
      {1, {5, 4}, true, true, {{2, 1, 9, 8}, {0, 0, 13, 1}, {0, 9, 13, 2}, {0, 1, 2, 8}, {11, 1, 2, 8}}},
      {6 | 16 | 64, {5, 4}, true, true, {{2, 1, 9, 8}, {2, 0, 9, 1}, {0, 9, 13, 2}, {0, 0, 2, 9}, {11, 0, 2, 9}}},
      {3 | 32, {4, 5}, true, true, {{1, 2, 10, 7}, {0, 0, 13, 2}, {1, 9, 10, 2}, {0, 2, 1, 9}, {11, 2, 2, 9}}},
      {3 | 16, {2, 3}, true, true, {{0, 1, 11, 9}, {0, 0, 12, 1}, {0, 10, 13, 1}, {11, 0, 2, 10}}},
      {3, {9, 2}, true, false, {{4, 0, 5, 9}, {0, 9, 13, 2}, {0, 0, 4, 9}, {9, 0, 4, 9}}},
      {3, {9, 2}, false, true, {{4, 0, 5, 10}, {0, 9, 13, 2}, {0, 0, 4, 9}, {9, 0, 4, 9}}},
      {3 | 32, {9, 2}, true, true, {{4, 0, 5, 10}, {4, 10, 5, 1}, {0, 0, 4, 11}, {9, 0, 4, 11}}},
      {1, {13, 4}, true, true, {{0, 0, 13, 11}}},
      {3 | 240, {5, 4}, true, true, {{0, 0, 13, 11}}},
  };
  const float value = 3.14f;
  for (const auto& [border, mask, outOfPlace, inPlace, areas] : cases) {
    for (uint32_t seed = 0; seed < 10; ++seed) {
      SCOPED_TRACE(testing::Message() << "border " << border << ", window " << mask.width << " x " << mask.height);
      Surrounded source({13, 11}, mask, border);
      source.image.randomize(seed);
      Image<float> expected(13, 11);
      // The order counts where areas overlap, since the later one overwrites the earlier. With
      // border 3 | 16, pixel (11, 0) is in the second area and in the fourth, which wins.
      for (const KelRect& area : areas) {
        Image<float> windows(area.width + mask.width - 1, area.height + mask.height - 1);
        windows.fill([&, mask = mask](int x, int y, int) {
          return source.get(area.x + x - (mask.width - 1) / 2, area.y + y - (mask.height - 1) / 2, value);
        });
        Image<float> means(area.width, area.height);
        plainMeans(windows, mask, means);
        for (int y = 0; y < area.height; ++y) {
          for (int x = 0; x < area.width; ++x) expected.set(area.x + x, area.y + y, means.get(x, y));
        }
      }
      check(source, mask, value, expected, outOfPlace, inPlace);
      if (HasFatalFailure()) return;
    }
  }
}

// Rows may overlap, even so far that the last window ends the image.
TEST(BoxMean, ReadsNothingBehindAWindow) {
  for (int m = 2; m <= 12; ++m) {
    const int width = 11, height = 5;
    // With a step of 4 bytes, each row starts one float after the row above. The last window's
    // last pixel is x + y = width + m - 2 + height, the final float of the image.
    Image<float> overlapping(width + m - 1 + height, 1), source(width + m - 1, height + 1);
    overlapping.randomize(uint32_t(m));
    source.fill([&](int x, int y, int) { return overlapping.get(x + y, 0); });
    Image<float> expected(width, height), out(width, height);
    plainMeans(source, {m, 2}, expected);
    ASSERT_EQ(FilterBoxBorder_32f_C1R(overlapping.at((m - 1) / 2), 4, out.at(), out.step, out.size(), {m, 2},
                                      kelBorderInMem, nullptr, reinterpret_cast<uint8_t*>(1)),
              kelOk);
    ASSERT_TRUE(same(expected, out)) << "window " << m << " x 2";
  }
}

TEST(BoxMean, ChecksInOrder) {
  float image[64] = {}, out[64] = {};
  uint8_t buffer[2000];
  const auto filter = [&](const float* from, int step, KelSize size, KelSize mask, int border, const float* value) {
    return FilterBoxBorder_32f_C1R(from, step, out, 32, size, mask, border, value, buffer);
  };
  const KelSize eight{8, 8}, three{3, 3}, none{0, 1};
  // Each call still has the mistakes of the calls after it, so its result shows which check comes
  // first.
  EXPECT_EQ(filter(nullptr, 0, none, none, 2, nullptr), kelErrNullPtr);
  EXPECT_EQ(filter(image, 0, none, none, 2, nullptr), kelErrStep);
  EXPECT_EQ(filter(image, 32, none, none, 2, nullptr), kelErrSize);
  EXPECT_EQ(filter(image, 32, eight, none, 2, nullptr), kelErrMaskSize);
  EXPECT_EQ(filter(image, 32, eight, three, 2, nullptr), kelErrBorder);
  // 246 is border 6 with all four sides in memory. It is refused without a value even though no
  // pixel would need one.
  EXPECT_EQ(filter(image, 32, eight, three, 246, nullptr), kelErrNullPtr);
  EXPECT_EQ(filter(image, 32, eight, three, 1, nullptr), kelOk);
  EXPECT_EQ(FilterBoxBorder_32f_C1R(image, 32, out, 32, eight, three, 1, nullptr, nullptr), kelErrNullPtr);

  int32_t size = 7;
  EXPECT_EQ(FilterBoxBorderGetBufferSize(none, none, 0, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(FilterBoxBorderGetBufferSize(none, none, 0, 0, &size), kelErrSize);
  EXPECT_EQ(FilterBoxBorderGetBufferSize(eight, none, 0, 0, &size), kelErrMaskSize);
  EXPECT_EQ(FilterBoxBorderGetBufferSize(eight, three, kelType32s, 0, &size), kelErrDataType);
  EXPECT_EQ(FilterBoxBorderGetBufferSize(eight, three, kelType32f, 2, &size), kelErrChannels);
  EXPECT_EQ(size, 7);
}

TEST(BoxMean, BufferSizes) {
  constexpr int tooLarge = -1;
  // The size does not simply grow with the region: 9 x 10 takes 2116 bytes, but 10 x 10 only 1720.
  const struct {
    KelSize region, mask;
    KelDataKind type;
    int channels, bytes;
  } cases[] = {
      {{1, 1}, {1, 1}, kelType32f, 1, 124},
      {{64, 48}, {5, 5}, kelType32f, 1, 7392},
      {{9, 10}, {5, 5}, kelType32f, 1, 2116},
      {{10, 10}, {5, 5}, kelType32f, 1, 1720},
      {{30, 20}, {2, 2}, kelType32f, 1, 1500},
      {{23000, 23000}, {3, 3}, kelType32f, 1, 1472184},
      {{100, 7}, {3, 9}, kelType8u, 1, 12146},
      {{100, 70}, {3, 3}, kelType16u, 1, 5600},
      {{100, 70}, {5, 5}, kelType16s, 1, 11032},
      {{101, 70}, {7, 4}, kelType16s, 1, 11080},
      {{50, 40}, {6, 3}, kelType32f, 3, 14264},
      {{33, 5}, {4, 8}, kelType8u, 4, 16992},
      {{1, 2147483619}, {1, 1}, kelType8u, 1, INT32_MAX},
      {{1, 2147483620}, {1, 1}, kelType8u, 1, tooLarge},
      {{640, 480}, {1518499944, 1518499944}, kelType32f, 1, tooLarge},  // 870591580 if 64 bits wrap
  };
  for (const auto& [region, mask, type, channels, bytes] : cases) {
    // Starts as tooLarge, so that it must still be -1 after a call that fails.
    int32_t size = tooLarge;
    EXPECT_EQ(FilterBoxBorderGetBufferSize(region, mask, type, channels, &size),
              bytes == tooLarge ? kelErrSizeTooLarge : kelOk);
    EXPECT_EQ(size, bytes) << region.width << " x " << region.height << ", window " << mask.width << " x "
                           << mask.height;
  }
}

}  // namespace
}  // namespace kel::filters
