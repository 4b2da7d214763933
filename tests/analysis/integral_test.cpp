/*
 * Checks running-sum tables, upright and tilted, and the window deviations computed from them,
 * mostly against plain loops over the pixels. The helpers rebuild an upright table element by
 * element, while tilted tables are judged by the box sums that four of their elements give. The
 * deviation tests first fill tables through the integral functions and then hand them on, so a
 * fault in a table shows up there as well. Other tests pin down float rounding, the wrapping of
 * 32-bit integers and which error wins when several arguments are bad.
 */
#include <algorithm>
#include <climits>
#include <cmath>

#include "kelcv.h"
#include "support/image.h"

namespace kel::analysis {
namespace {

using test::Image;

constexpr KelSize kSizes[] = {{1, 1}, {1, 4}, {2, 3}, {7, 2}, {8, 5}, {9, 3}, {16, 4}, {33, 6}, {70, 3}};

// The value of a table element before it is stored, from the sums above and to the left of it.
template <class T> T stored(int64_t sum, T offset) {
  // Unsigned addition keeps the low 32 bits, so a sum past INT32_MAX wraps without signed
  // overflow: 10 with an offset of INT32_MAX gives -2147483639.
  if constexpr (std::is_integral_v<T>) {
    return T(uint32_t(sum) + uint32_t(offset));
  } else {
    // The addition is done in double, so a float element is rounded just once, on the conversion
    // to T.
    return T(double(sum) + double(offset));
  }
}

// Rebuilds the whole table by summing afresh for each element, slow but free of any carried error.
// The table is one column and one row larger than the image: element (c, r) covers columns below c
// and rows below r, so row 0 and column 0 hold the offset alone.
template <class T> void expectStraight(const Image<uint8_t>& src, int power, T offset, const Image<T>& table) {
  Image<T> expected(src.width + 1, src.height + 1);
  expected.fill([&](int c, int r, int) {
    int64_t sum = 0;
    for (int y = 0; y < r; ++y)
      for (int x = 0; x < c; ++x) sum += power == 1 ? src.get(x, y) : src.get(x, y) * src.get(x, y);
    return stored(sum, offset);
  });
  ASSERT_TRUE(test::same(expected, table)) << "power " << power;
}

// The sum over the tilted rectangle that hangs w down to the right and h down to the left from (x, y).
template <class T> int64_t tiltedBox(const Image<T>& table, int x, int y, int w, int h) {
  // Point (x, y) lives at table element (x + 1, y + 1), so a left corner at x - h = -1 still falls
  // on column 0. Going through int64_t keeps the differences exact, but needs elements that are
  // whole numbers.
  const auto at = [&](int c, int r) { return int64_t(table.get(c + 1, r + 1)); };
  // Two corners are added and two subtracted, so an offset common to all elements cancels. That is
  // why expectTilted takes no offset.
  return at(x, y) - at(x - h, y + h) - at(x + w, y + w) + at(x + w - h, y + w + h);
}

// Tries every box whose four corners are inside the table, at every origin in the image. A 1 x 1
// image has no such box, so there only the status and the edge elements are tested.
template <class T> void expectTilted(const Image<uint8_t>& src, int power, const Image<T>& table) {
  for (int y = 0; y < src.height; ++y) {
    for (int x = 0; x < src.width; ++x) {
      // The right corner is read from column x + w + 1, which this limit keeps at or below the
      // image width, one short of the last table column.
      for (int w = 1; x + w <= src.width - 1; ++w) {
        // The left corner may reach table column 0 and the lowest corner the last row, height + 1.
        for (int h = 1; x - h >= -1 && y + w + h <= src.height; ++h) {
          int64_t sum = 0;
          for (int v = 0; v < src.height; ++v) {
            for (int u = 0; u < src.width; ++u) {
              // Rotated coordinates: down grows towards the lower right, across towards the lower
              // left. Their parities always agree, so half of the 2w by 2h combinations are pixels
              // and an unclipped box holds 2 * w * h of them. With w = h = 1 these are (x, y + 1)
              // and (x + 1, y + 1).
              const int down = (u - x) + (v - y), across = (v - y) - (u - x);
              if (down < 1 || down > 2 * w || across < 0 || across > 2 * h - 1) continue;
              sum += power == 1 ? src.get(u, v) : src.get(u, v) * src.get(u, v);
            }
          }
          ASSERT_EQ(tiltedBox(table, x, y, w, h), sum) << x << ", " << y << ": " << w << " x " << h;
        }
      }
    }
  }
}

// Runs each upright variant on the same pixels with different offsets. Where a call fills two
// tables, the offsets for sums and squares differ, so mixing them up would show.
TEST(Integral, SumsOfEverythingAboveAndLeft) {
  for (const KelSize size : kSizes) {
    Image<uint8_t> src(size.width, size.height, 1, {.gap = 3});
    src.randomize(uint32_t(size.width));
    const int w = size.width + 1, h = size.height + 1;
    Image<float> floats(w, h, 1, {.gap = 8}), sums(w, h);
    Image<int32_t> ints(w, h, 1, {.gap = 4}), intSums(w, h), intSquares(w, h, 1, {.gap = 8});
    Image<double> squares(w, h, 1, {.gap = 8}), squares2(w, h);
    ASSERT_EQ(keliIntegral_8u32f_C1R(src.at(), src.step, floats.at(), floats.step, size, 2.5f), kelOk);
    expectStraight(src, 1, 2.5f, floats);
    // With this offset any sum above 0 leaves the range of int32_t.
    ASSERT_EQ(keliIntegral_8u32s_C1R(src.at(), src.step, ints.at(), ints.step, size, INT32_MAX), kelOk);
    expectStraight(src, 1, INT32_MAX, ints);  // wraps
    ASSERT_EQ(keliSqrIntegral_8u32f64f_C1R(src.at(), src.step, sums.at(), sums.step, squares.at(), squares.step, size,
                                           -1, 0.25),
              kelOk);
    expectStraight(src, 1, -1.0f, sums);
    expectStraight(src, 2, 0.25, squares);
    ASSERT_EQ(keliSqrIntegral_8u32s64f_C1R(src.at(), src.step, intSums.at(), intSums.step, squares2.at(), squares2.step,
                                           size, 7, 8),
              kelOk);
    expectStraight(src, 1, 7, intSums);
    expectStraight(src, 2, 8.0, squares2);
    ASSERT_EQ(keliSqrIntegral_8u32s_C1R(src.at(), src.step, intSums.at(), intSums.step, intSquares.at(),
                                        intSquares.step, size, 0, INT32_MAX),
              kelOk);
    expectStraight(src, 1, 0, intSums);
    expectStraight(src, 2, INT32_MAX, intSquares);

    // The float variant gets the same pixel values and takes no offset. The largest sum here, 70 *
    // 3 * 255 = 53550, is far below 2^24, so every order of adding is exact and the plain
    // reference holds.
    Image<float> source(size.width, size.height, 1, {.gap = 4});
    source.fill([&](int x, int y, int) { return src.get(x, y); });
    ASSERT_EQ(keliIntegral_32f_C1R(source.at(), source.step, floats.at(), floats.step, size), kelOk);
    expectStraight(src, 1, 0.0f, floats);
  }
}

// One rounding for each element, also where a float cannot hold the sum.
TEST(Integral, LargeFloatSumsRoundOnce) {
  // Pixels from 200 up bring the total to at least 60 million, well past 2^24 = 16777216, where
  // floats can no longer hold every whole number.
  Image<uint8_t> src(1000, 300);
  src.randomize(1, 200, 255);
  Image<float> table(1001, 301);
  ASSERT_EQ(keliIntegral_8u32f_C1R(src.at(), src.step, table.at(), table.step, src.size(), 0), kelOk);
  for (int y = 0; y < 300; ++y) {
    int row = 0;
    for (int x = 0; x < 1000; ++x) {
      row += src.get(x, y);
      // The row sum is an exact integer, at most 255000, and is added to the stored element above
      // with one rounding. Rounding the row sum on the way, or adding pixel by pixel to the
      // element on the left, could give other bits.
      ASSERT_EQ(table.get(x + 1, y + 1), table.get(x + 1, y) + float(row));
    }
  }
  // Proves that the test really got into the range where rounding matters.
  EXPECT_GT(table.get(1000, 300), 1 << 24);
}

// What gets lost beside 2^24 depends on the order, which is part of the promised bits.
TEST(Integral, FloatsAreAddedByFours) {
  // Twelve columns and two rows. The first row holds a single 1, the second starts with 2^24 and
  // has ones at columns 4, 10 and 11.
  const float src[24] = {1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x1p24f, 0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 1};
  float table[3][13];
  ASSERT_EQ(keliIntegral_32f_C1R(src, 48, table[0], 52, {12, 2}), kelOk);
  // The exact sum is 2^24 + 2, but each 1 is added by itself to 2^24, lands halfway between two
  // floats and is rounded away to the even one.
  EXPECT_EQ(table[2][5], 0x1p24f);
  // The last two ones are in the same group of four and are joined to 2 first, so 2^24 + 2
  // survives. The 1 from the row above then makes 2^24 + 3, a tie that goes to 2^24 + 4. Added
  // singly, all of them would be lost.
  EXPECT_EQ(table[2][12], 0x1p24f + 4);
}

TEST(Integral, TiltedBoxesHoldTheirPixels) {
  for (const KelSize size : {KelSize{1, 1}, {2, 2}, {5, 6}, {11, 9}, {32, 5}}) {
    Image<uint8_t> src(size.width, size.height, 1, {.gap = 3});
    src.randomize(uint32_t(size.height));
    // Tilted tables have two more columns and rows than the image, one more than upright ones.
    const int w = size.width + 2, h = size.height + 2;
    Image<float> floats(w, h, 1, {.gap = 8}), sums(w, h);
    Image<int32_t> ints(w, h, 1, {.gap = 4}), intSums(w, h), intSquares(w, h, 1, {.gap = 8});
    Image<double> squares(w, h, 1, {.gap = 8}), squares2(w, h);
    // The offsets differ between calls and must be whole, since tiltedBox converts elements to
    // integers before they cancel.
    ASSERT_EQ(keliTiltedIntegral_8u32f_C1R(src.at(), src.step, floats.at(), floats.step, size, 3), kelOk);
    expectTilted(src, 1, floats);
    ASSERT_EQ(keliTiltedIntegral_8u32s_C1R(src.at(), src.step, ints.at(), ints.step, size, 5), kelOk);
    expectTilted(src, 1, ints);
    ASSERT_EQ(keliTiltedSqrIntegral_8u32f64f_C1R(src.at(), src.step, sums.at(), sums.step, squares.at(), squares.step,
                                                 size, 1, 2),
              kelOk);
    // The last element of row 1 has no pixel above it yet, so it holds just the offset.
    EXPECT_EQ(sums.get(w - 1, 1), 1);
    expectTilted(src, 1, sums);
    expectTilted(src, 2, squares);
    ASSERT_EQ(keliTiltedSqrIntegral_8u32s64f_C1R(src.at(), src.step, intSums.at(), intSums.step, squares2.at(),
                                                 squares2.step, size, 0, 0),
              kelOk);
    expectTilted(src, 1, intSums);
    expectTilted(src, 2, squares2);
    ASSERT_EQ(keliTiltedSqrIntegral_8u32s_C1R(src.at(), src.step, intSums.at(), intSums.step, intSquares.at(),
                                              intSquares.step, size, 0, 0),
              kelOk);
    expectTilted(src, 2, intSquares);

    // The elements at the edges follow from their neighbours.
    for (int r = 2; r < h; ++r) {
      // Column 0 and the last column are checked down their whole length. The last one is never
      // read by tiltedBox, so a wrong value there would pass the box checks.
      EXPECT_EQ(ints.get(0, r), ints.get(1, r - 1));
      EXPECT_EQ(ints.get(w - 1, r), ints.get(w - 2, r - 1));
    }
  }
}

// Floats next to each other, summed in double precision: also fractions, and sums beyond 32 bits.
TEST(Integral, TiltedFloatsRoundOnce) {
  // Size 7 with 0.5 tests fractions. At size 3400 the white image brings sums to about 2.2e9, more
  // than int32_t can hold.
  for (const auto& [size, offset] : {std::pair<int, float>{7, 0.5f}, {3400, 0}}) {
    Image<uint8_t> src(size, size);
    src.fill([](int, int, int) { return 255; });
    Image<float> table(size + 2, size + 2);
    ASSERT_EQ(keliTiltedIntegral_8u32f_C1R(src.at(), src.step, table.at(), table.step, src.size(), offset), kelOk);
    for (int r = 2; r < size + 2; ++r) {
      for (int c = 1; c <= size; ++c) {
        // The box rule with w = h = 1, solved for its lowest corner. It adds pixels (c - 1, r - 2)
        // and (c, r - 2), together 510. At c = size the second lies outside the image, which
        // leaves 255.
        const double neighbours = double(table.get(c - 1, r - 1)) + table.get(c + 1, r - 1) - table.get(c, r - 2);
        ASSERT_EQ(table.get(c, r), float(neighbours + (c < size ? 510 : 255))) << c << ", " << r;
      }
    }
  }
}

// Fixes the order of the checks: null pointers, then sizes, then steps that are too short, then
// steps that are no multiple of the element size. Callers see the first that applies.
TEST(Integral, ChecksStepsAfterSizes) {
  uint8_t src[8] = {};
  double table[40];
  int32_t* const ints = reinterpret_cast<int32_t*>(table);
  // The size is bad too, yet the null pointer is reported.
  EXPECT_EQ(keliIntegral_8u32s_C1R(nullptr, 4, ints, 20, {0, 2}, 0), kelErrNullPtr);
  EXPECT_EQ(keliIntegral_8u32s_C1R(src, 4, ints, 16, {0, 2}, 0), kelErrSize);
  // Four pixels need five table elements, or 20 bytes.
  EXPECT_EQ(keliIntegral_8u32s_C1R(src, 4, ints, 16, {4, 2}, 0), kelErrStep);
  // 22 bytes are enough for a row, but do not divide into 4-byte elements.
  EXPECT_EQ(keliIntegral_8u32s_C1R(src, 4, ints, 22, {4, 2}, 0), kelErrStepMultiple);
  // The same 20 bytes are too short here, as a tilted row has six elements.
  EXPECT_EQ(keliTiltedIntegral_8u32s_C1R(src, 4, ints, 20, {4, 2}, 0), kelErrStep);
  EXPECT_EQ(keliSqrIntegral_8u32s64f_C1R(src, 4, nullptr, 20, table, 40, {4, 2}, 0, 0), kelErrNullPtr);
  EXPECT_EQ(keliSqrIntegral_8u32s64f_C1R(src, 4, ints, 20, nullptr, 40, {4, 2}, 0, 0), kelErrNullPtr);
  EXPECT_EQ(keliSqrIntegral_8u32s64f_C1R(src, 4, ints, 16, table, 40, {4, 2}, 0, 0), kelErrStep);
  // Each table is measured by its own type: five doubles take 40 bytes.
  EXPECT_EQ(keliSqrIntegral_8u32s64f_C1R(src, 4, ints, 20, table, 32, {4, 2}, 0, 0), kelErrStep);
  // A row length that does not fit in 32 bits is no reason to accept a short step.
  EXPECT_EQ(keliIntegral_8u32s_C1R(src, INT32_MAX, ints, 64, {1 << 30, 1}, 0), kelErrStep);
}

// --- Deviations in windows ---

TEST(WindowDeviation, IsThatOfThePixelsInTheWindow) {
  const KelSize size{40, 30};
  Image<uint8_t> src(size.width, size.height);
  src.randomize(5);
  Image<float> sums(41, 31), tilts(42, 32);
  constexpr test::Layout apart{.gap = 8};
  Image<int32_t> intSums(41, 31), intSquares(41, 31, 1, apart), intTilts(42, 32), intTiltSquares(42, 32, 1, apart);
  Image<double> squares(41, 31), tiltSquares(42, 32);
  keliSqrIntegral_8u32f64f_C1R(src.at(), src.step, sums.at(), sums.step, squares.at(), squares.step, size, 0, 0);
  // A window sum is a difference of four corners, and modulo 2^32 the offset drops out even if
  // single elements wrapped.
  keliSqrIntegral_8u32s_C1R(src.at(), src.step, intSums.at(), intSums.step, intSquares.at(), intSquares.step, size, 9,
                            INT32_MAX);  // an offset that makes sums wrap is no matter
  keliTiltedSqrIntegral_8u32f64f_C1R(src.at(), src.step, tilts.at(), tilts.step, tiltSquares.at(), tiltSquares.step,
                                     size, 0, 0);
  keliTiltedSqrIntegral_8u32s_C1R(src.at(), src.step, intTilts.at(), intTilts.step, intTiltSquares.at(),
                                  intTiltSquares.step, size, 0, 0);

  // The reference deviation: the root of the mean square less the squared mean, over the pixels
  // that the predicate picks. It must pick at least one, or n stays 0.
  const auto deviation = [&](auto contains) {
    double n = 0, sum = 0, square = 0;
    for (int v = 0; v < size.height; ++v)
      for (int u = 0; u < size.width; ++u)
        if (contains(u, v)) n += 1, sum += src.get(u, v), square += src.get(u, v) * src.get(u, v);
    // Rounding can push the difference slightly below 0 for flat windows, and the root would then
    // be NaN.
    return std::sqrt(std::max(0.0, square / n - sum / n * (sum / n)));
  };

  for (const KelRect rect : {KelRect{0, 0, 1, 1}, {2, 1, 5, 7}, {0, 3, 18, 4}}) {
    // As many positions as keep the window inside the image: for {2, 1, 5, 7} this is 34 x 23, and
    // the last window ends at column 33 + 2 + 5 = 40.
    const KelSize out{size.width - rect.x - rect.width + 1, size.height - rect.y - rect.height + 1};
    Image<float> floats(out.width, out.height, 1, {.gap = 4}), mixed(out.width, out.height),
        expected(out.width, out.height);
    Image<int32_t> ints(out.width, out.height), rounded(out.width, out.height);
    expected.fill([&](int x, int y, int) {
      return deviation([&](int u, int v) {
        u -= x + rect.x, v -= y + rect.y;
        return u >= 0 && u < rect.width && v >= 0 && v < rect.height;
      });
    });
    // Matches the scale of -2 passed below, which multiplies by 2^2: a deviation of 1.3 becomes
    // 5.2 and is stored as 5. The comparison allows 1, as the float reference may fall on the
    // other side of a half.
    rounded.fill([&](int x, int y, int) { return int(expected.get(x, y) * 4 + 0.5f); });
    ASSERT_EQ(
        keliRectStdDev_32f_C1R(sums.at(), sums.step, squares.at(), squares.step, floats.at(), floats.step, out, rect),
        kelOk);
    EXPECT_TRUE(test::same(expected, floats, 1e-3));
    ASSERT_EQ(keliRectStdDev_32s32f_C1R(intSums.at(), intSums.step, squares.at(), squares.step, mixed.at(), mixed.step,
                                        out, rect),
              kelOk);
    EXPECT_TRUE(test::same(expected, mixed, 1e-3));
    ASSERT_EQ(keliRectStdDev_32s_C1RSfs(intSums.at(), intSums.step, intSquares.at(), intSquares.step, ints.at(),
                                        ints.step, out, rect, -2),
              kelOk);
    EXPECT_TRUE(test::same(rounded, ints, 1));
  }

  // Tilted windows, whose left corner must stay inside the table.
  for (const KelRect rect : {KelRect{4, 0, 1, 1}, {6, 1, 3, 5}}) {
    const KelSize out{20, 12};
    Image<float> floats(out.width, out.height), mixed(out.width, out.height), expected(out.width, out.height);
    Image<int32_t> ints(out.width, out.height), rounded(out.width, out.height);
    expected.fill([&](int x, int y, int) {
      return deviation([&](int u, int v) {
        // The rectangle's offset is tilted too: rect.x steps go down to the right and rect.y steps
        // down to the left. For {6, 1, 3, 5} the first window starts at (5, 7), and its left
        // corner is at column 0.
        u -= x + rect.x - rect.y, v -= y + rect.x + rect.y;
        return u + v >= 1 && u + v <= 2 * rect.width && v - u >= 0 && v - u <= 2 * rect.height - 1;
      });
    });
    // A scale of 1 halves the deviation.
    rounded.fill([&](int x, int y, int) { return int(expected.get(x, y) / 2 + 0.5f); });
    // The tables are passed from element (1, 1), which stands for the point (0, 0) as in
    // tiltedBox.
    ASSERT_EQ(keliTiltedRectStdDev_32f_C1R(tilts.at(1, 1), tilts.step, tiltSquares.at(1, 1), tiltSquares.step,
                                           floats.at(), floats.step, out, rect),
              kelOk);
    EXPECT_TRUE(test::same(expected, floats, 1e-3));
    ASSERT_EQ(keliTiltedRectStdDev_32s32f_C1R(intTilts.at(1, 1), intTilts.step, tiltSquares.at(1, 1), tiltSquares.step,
                                              mixed.at(), mixed.step, out, rect),
              kelOk);
    EXPECT_TRUE(test::same(expected, mixed, 1e-3));
    ASSERT_EQ(keliTiltedRectStdDev_32s_C1RSfs(intTilts.at(1, 1), intTilts.step, intTiltSquares.at(1, 1),
                                              intTiltSquares.step, ints.at(), ints.step, out, rect, 1),
              kelOk);
    EXPECT_TRUE(test::same(rounded, ints, 1));
  }
}

TEST(WindowDeviation, ChecksTheWindowLast) {
  float sums[64] = {}, out[4];
  double squares[64] = {};
  const auto run = [&](int sumStep, int sqrStep, int dstStep, KelRect rect) {
    return keliRectStdDev_32f_C1R(sums, sumStep, squares, sqrStep, out, dstStep, {2, 2}, rect);
  };
  // Two positions of a window 3 wide need 2 + 3 = 5 table columns, so 20 bytes of floats and 40 of
  // doubles, and two floats of output.
  EXPECT_EQ(run(20, 40, 8, {0, 0, 3, 3}), kelOk);
  EXPECT_EQ(run(16, 40, 8, {0, 0, 3, 3}), kelErrStep);
  EXPECT_EQ(run(20, 32, 8, {0, 0, 3, 3}), kelErrStep);
  EXPECT_EQ(run(20, 40, 4, {0, 0, 3, 3}), kelErrStep);
  EXPECT_EQ(run(22, 40, 8, {0, 0, 3, 3}), kelErrStepMultiple);
  EXPECT_EQ(run(20, 40, 8, {-1, 0, 3, 3}), kelErrSize);
  // Both the step and the window are bad, and the step is reported.
  EXPECT_EQ(run(4, 40, 8, {-1, 0, 3, 3}), kelErrStep);
  // Adding the output width to this window width overflows int, yet the steps must still be found
  // too short.
  EXPECT_EQ(run(20, 40, 8, {0, 0, INT32_MAX, 3}), kelErrStep);
  EXPECT_EQ(keliRectStdDev_32f_C1R(nullptr, 20, squares, 40, out, 8, {0, 0}, {}), kelErrNullPtr);
  EXPECT_EQ(keliRectStdDev_32f_C1R(sums, 20, nullptr, 40, out, 8, {0, 0}, {}), kelErrNullPtr);
  EXPECT_EQ(keliRectStdDev_32f_C1R(sums, 20, squares, 40, nullptr, 8, {0, 0}, {}), kelErrNullPtr);
}

// Deviations whose rounding hangs on the last bits: with squares that sum up to n * (n + 1) or one more, the root
// lies next to n + 1/2.
TEST(WindowDeviation, IntegersAreRoundedExactly) {
  // Squares reach 45999 * 46000 + 1 = 2115954001, which still fits in an int.
  constexpr int width = 92000;
  Image<int> sums(width + 1, 2), squares(width + 1, 2), out(width, 1);
  sums.fill([](int, int, int) { return 0; });
  // Pairs of neighbours share n = x / 2. For n = 3 they are 12 and 13, with roots 3.46 and 3.61
  // that round to 3 and 4.
  const auto square = [](int x) { return uint32_t(x / 2) * uint32_t(x / 2 + 1) + uint32_t(x % 2); };
  uint32_t total = 0;
  // Row 1 becomes the running sum of the squares, which depends on fill visiting its pixels from
  // left to right after row 0. The total wraps many times, but a 1 x 1 window takes differences
  // and gets each square back.
  squares.fill([&](int x, int y, int) {
    if (y == 1 && x > 0) total += square(x - 1);
    return int(total);
  });
  for (const int scale : {0, 1, 3, -1, -2, -25, -200}) {
    ASSERT_EQ(keliRectStdDev_32s_C1RSfs(sums.at(), sums.step, squares.at(), squares.step, out.at(), out.step,
                                        {width, 1}, {0, 0, 1, 1}, scale),
              kelOk);
    for (int x = 0; x < width; ++x) {
      // The variance is rounded to float before the root is taken in double, and the expected bits
      // include that step.
      const double deviation = std::sqrt(double(float(int(square(x)))));
      // Halves go up, and results stop at INT_MAX: at a scale of -25 this begins with a deviation
      // of 64. A deviation of 0 stays 0 even at -200.
      const double exact = std::min(std::ldexp(deviation, -scale) + 0.5, double(INT_MAX));
      ASSERT_EQ(out.get(x, 0), int(exact)) << square(x) << " scaled by " << scale;
    }
  }
}

}  // namespace
}  // namespace kel::analysis
