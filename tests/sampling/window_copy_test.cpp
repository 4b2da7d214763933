/*
 * Cuts windows out of random images around a point between pixels, and compares the pixels and the
 * reported span of columns and rows with a twin. check places the window and finds out which
 * neighbours of a pixel lie in the image; FloatTwin or ByteTwin then mixes these with the
 * arithmetic of its type. The later tests cover what the twins leave open: equality to the bit
 * with shifted copies, points without a usable position, black beside white, and refused
 * arguments.
 */
#include "sampling/window_copy.h"

#include <cmath>

#include "kelcv.h"
#include "support/image.h"

namespace kel::sampling {
namespace {

using test::Image;

// What a window pixel is made of, by how many of the four pixels around it lie in the image: two rows or columns
// of it can be the same edge.
template <class Dst> struct FloatTwin {
  float x, y;
  static Dst nearest(float v) { return std::is_same_v<Dst, float> ? Dst(v) : Dst(std::nearbyint(v)); }
  Dst inside(float p00, float p01, float p10, float p11) const {
    return nearest(((1 - y) * (1 - x) * p00 + (1 - y) * x * p01) + (y * (1 - x) * p10 + y * x * p11));
  }
  Dst down(float upper, float lower) const { return nearest((1 - y) * upper + y * lower); }
  // Between 10 and 11 at x = 0.75 this gives 10 for integers, while down, which rounds, gives 11
  // for the same share.
  Dst across(float left, float right) const { return Dst((1 - x) * left + x * right); }  // integers are cut off
  Dst alone(float p) const { return Dst(p); }
};

template <class Dst, int ScaleFactor = 0> struct ByteTwin {
  int x, y;
  // The fractions are cut off, where ByteWeights in subpixel_copy_test.cpp rounds them: 0.99999 *
  // 16384 = 16383.8 becomes 16383 here and would be 16384 there.
  ByteTwin(float x, float y) : x(int(x * 16384)), y(int(y * 16384)) {}
  static Dst scaled(int sum) { return Dst((sum + (1 << (13 + ScaleFactor))) >> (14 + ScaleFactor)); }
  Dst inside(int p00, int p01, int p10, int p11) const {
    const int left = 16384 - x, top = 16384 - y;
    // Each weight is cut off and raised by one, and the largest pays for the surplus. With x = y =
    // 8192 all four are 4097, and the first drops to 4093. max_element takes the first of equals,
    // so the order of the list matters: the lower left comes before the upper right.
    int w[] = {(top * left >> 14) + 1, (y * left >> 14) + 1, (top * x >> 14) + 1, (y * x >> 14) + 1};
    *std::max_element(w, w + 4) -= w[0] + w[1] + w[2] + w[3] - 16384;
    return scaled(w[0] * p00 + w[1] * p10 + w[2] * p01 + w[3] * p11);
  }
  Dst down(int upper, int lower) const { return scaled(upper * (16384 - y) + lower * y); }
  Dst across(int left, int right) const { return scaled(left * (16384 - x) + right * x); }
  // Still goes through the scaling: with a factor of -7 a pixel of 255 becomes 255 * 128 = 32640.
  Dst alone(int p) const { return scaled(p * 16384); }
};

// With whole, pixels beyond the image repeat its edge. With insideAlone only those with four
// neighbours are written, and the others keep what they held.
enum class Cut { whole, insideAlone };

template <class Twin, class Src, class Dst, class Function>
void check(Function cut, KelSize size, KelSize window, KelPoint32f centre, Cut what = Cut::whole) {
  Image<Src> src(size.width, size.height);
  src.randomize(uint32_t(size.width), 0, std::is_same_v<Src, uint16_t> ? 65535 : 255);
  Image<Dst> out(window.width, window.height, 1, {.gap = 4, .shift = 1}), expected(window.width, window.height);
  out.fill([](int, int, int) { return 7; });

  // The centre is the middle of the window's pixels: 4 pixels around x = 3 start at 1.5, which is
  // pixel 1 and a fraction of 0.5.
  const float left = centre.x - float(window.width - 1) / 2, top = centre.y - float(window.height - 1) / 2;
  // Rounded down rather than towards 0, so that -0.5 is pixel -1 with a fraction of 0.5 and the
  // fraction is not negative.
  const int startX = int(std::floor(left)), startY = int(std::floor(top));
  const Twin twin(Twin{left - float(startX), top - float(startY)});
  // Collected as a side effect while the expected image is filled, so that has to happen before
  // the spans are compared. The start values lose against any real column or row.
  KelPoint first{window.width, window.height}, last{-1, -1};  // of what has four neighbours
  bool anyColumn = false, anyRow = false;
  expected.fill([&](int j, int i, int) {
    const int x = startX + j, y = startY + i;
    const bool across = x >= 0 && x + 1 < size.width, down = y >= 0 && y + 1 < size.height;
    if (across) first.x = std::min(first.x, j), last.x = std::max(last.x, j), anyColumn = true;
    if (down) first.y = std::min(first.y, i), last.y = std::max(last.y, i), anyRow = true;
    // The 7 is what the output was filled with, so a pixel written outside the span shows up.
    if (what == Cut::insideAlone && !(across && down)) return Dst(7);
    const int x0 = std::clamp(x, 0, size.width - 1), y0 = std::clamp(y, 0, size.height - 1);
    if (across && down) {
      return twin.inside(src.get(x, y), src.get(x + 1, y), src.get(x, y + 1), src.get(x + 1, y + 1));
    }
    // The column lies outside or is the last one, so left and right neighbour would be the same
    // edge pixel and only the vertical share is left.
    if (down) return twin.down(src.get(x0, y), src.get(x0, y + 1));
    if (across) return twin.across(src.get(x, y0), src.get(x + 1, y0));
    return twin.alone(src.get(x0, y0));
  });

  KelPoint min, max;
  ASSERT_EQ(cut(src.at(), src.step, size, out.at(), out.step, window, centre, &min, &max), kelOk);
  // The twin adds up four plain products, while the insides of float windows are made row by row
  // in another order, so their last bits differ. A later test compares them to the bit with copies
  // that are made the same way.
  ASSERT_TRUE(test::same(expected, out, std::is_same_v<Dst, float> && what == Cut::insideAlone ? 0.01 : 0));
  if (anyColumn) {
    ASSERT_EQ(min.x, first.x);
    ASSERT_EQ(max.x, last.x);
  } else {
    // If no column has both neighbours, only the form of an empty span is fixed, not where it
    // lies.
    ASSERT_EQ(min.x, max.x + 1);
  }
  if (anyRow) {
    ASSERT_EQ(min.y, first.y);
    ASSERT_EQ(max.y, last.y);
  } else {
    ASSERT_EQ(min.y, max.y + 1);
  }
}

// Binds the scale factor, so that functions with this extra argument can be called by check like
// the others.
template <auto& function, int ScaleFactor>
KelResult cutScaled(const uint8_t* src, int srcStep, KelSize size, uint16_t* dst, int dstStep, KelSize window,
                    KelPoint32f centre, KelPoint* min, KelPoint* max) {
  return function(src, srcStep, size, dst, dstStep, window, centre, min, max, ScaleFactor);
}

void checkAll(KelSize size, KelSize window, KelPoint32f at) {
  const auto trace = testing::Message() << window.width << " x " << window.height << " at " << at.x << ", " << at.y
                                        << " in " << size.width << " x " << size.height;
  SCOPED_TRACE(trace);
  check<FloatTwin<float>, float, float>(keliCopySubpixIntersect_32f_C1R, size, window, at);
  check<FloatTwin<float>, uint8_t, float>(keliCopySubpixIntersect_8u32f_C1R, size, window, at);
  check<FloatTwin<float>, uint16_t, float>(keliCopySubpixIntersect_16u32f_C1R, size, window, at);
  check<FloatTwin<uint16_t>, uint16_t, uint16_t>(keliCopySubpixIntersect_16u_C1R, size, window, at);
  check<ByteTwin<uint8_t>, uint8_t, uint8_t>(keliCopySubpixIntersect_8u_C1R, size, window, at);
  check<ByteTwin<uint16_t, -7>, uint8_t, uint16_t>(cutScaled<keliCopySubpixIntersect_8u16u_C1R_Sfs, -7>, size, window,
                                                   at);
  check<FloatTwin<float>, float, float>(CopySubpixInside_32f_C1R, size, window, at, Cut::insideAlone);
  check<FloatTwin<float>, uint16_t, float>(CopySubpixInside_16u32f_C1R, size, window, at, Cut::insideAlone);
  check<ByteTwin<uint16_t, -7>, uint8_t, uint16_t>(cutScaled<CopySubpixInside_8u16u_C1R_Sfs, -7>, size, window, at,
                                                   Cut::insideAlone);
}

TEST(WindowCopy, MatchesItsTwinEverywhere) {
  const KelSize sizes[] = {{1, 1}, {1, 6}, {7, 1}, {6, 5}, {14, 9}}, windows[] = {{1, 1}, {4, 3}, {11, 5}};
  // Together with the eighths added below, the steps lead through different fractions. The ranges
  // are wide enough for the largest window to start and end wholly outside the image.
  const float step = test::kSanitized ? 5 : 2;
  for (const KelSize size : sizes) {
    for (const KelSize window : windows) {
      for (float y = -9; y < float(size.height) + 9; y += step + 1.375f) {
        for (float x = -15; x < float(size.width) + 15; x += step + 0.125f) {
          checkAll(size, window, {x, y});
          // A failed ASSERT only leaves check, not the loops here, which would go on to report
          // thousands of windows.
          if (testing::Test::HasFatalFailure()) return;
        }
      }
    }
  }
  checkAll({9, 70}, {5, 66}, {4.3f, 34.6f});  // higher than the strips that are read at once
}

// To the bit: the same rows by twos, and never quite on one.
TEST(WindowCopy, InsidesAreSampledAsShiftedImagesAre) {
  const auto compare = [](auto cut, auto shift, auto src, KelSize window) {
    src.randomize(1, 0, 60000);
    // The row fraction is 0 but gets raised to a tiny share. At 1e-6 a pixel of 60000 in the next
    // row adds 0.06, which would partly be lost in rounding beside a large value.
    for (int x = 0; x < src.width; ++x) src.set(x, 2, 0);  // the first row of the window: nothing hides the next one
    Image<float> out(window.width, window.height), expected(window.width, window.height);
    // Chosen so that the window starts at (3.25, 2) for any size, which is the source pointer and
    // shift handed to the plain copy below.
    const KelPoint32f centre{3.25f + float(window.width - 1) / 2, 2 + float(window.height - 1) / 2};
    KelPoint min, max;
    ASSERT_EQ(cut(src.at(), src.step, src.size(), out.at(), out.step, window, centre, &min, &max), kelOk);
    ASSERT_EQ(shift(src.at(3, 2), src.step, expected.at(), expected.step, window, 0.25f, 0), kelOk);
    EXPECT_TRUE(test::same(expected, out)) << window.width << " x " << window.height;
  };
  for (const KelSize window : {KelSize{5, 4}, {64, 3}, {65, 4}})
    compare(CopySubpixInside_32f_C1R, keliCopySubpix_32f_C1R, Image<float>(80, 8), window);
  // Three rows only: at this height subpixel_copy_test.cpp expects the plain 16-bit copy to sample
  // each row by itself.
  compare(CopySubpixInside_16u32f_C1R, keliCopySubpix_16u32f_C1R, Image<uint16_t>(80, 8), {64, 3});
}

// A tracked point can end up anywhere. Its window then shows an edge of the image.
TEST(WindowCopy, PointsWithoutAPlaceAreHarmless) {
  Image<uint8_t> src(5, 4);
  src.fill([](int x, int y, int) { return 10 * y + x; });
  // 3e9 is already beyond the range of int, so the position can't simply be converted.
  for (const float x : {NAN, INFINITY, -INFINITY, 1e30f, -1e30f, 3e9f, -3e9f}) {
    Image<uint8_t> out(3, 3);
    KelPoint min, max;
    ASSERT_EQ(keliCopySubpixIntersect_8u_C1R(src.at(), src.step, src.size(), out.at(), out.step, out.size(), {x, 1},
                                             &min, &max),
              kelOk);
    EXPECT_EQ(min.x, max.x + 1);
    // The last digit of a pixel is its column: 4 is the right edge and 0 the left one. NaN is not
    // above 0 and has to end up on the left.
    EXPECT_EQ(out.get(1, 1) % 10, x > 0 ? 4 : 0) << x;
  }
}

// Just left of a whole number, the fraction can come out below 0 where the width is added to it.
TEST(WindowCopy, WhiteNextToBlackNeverWraps) {
  Image<uint16_t> src(2100, 2);
  src.fill([](int x, int, int) { return x % 2 ? 65535 : 0; });
  Image<uint16_t> out(23, 1);
  KelPoint min, max;
  // The window starts at 2040.99988 - 11 = 2029.99988, so its first pixel is almost entirely pixel
  // 2030, a black one.
  ASSERT_EQ(keliCopySubpixIntersect_16u_C1R(src.at(), src.step, src.size(), out.at(), out.step, out.size(),
                                            {std::nextafter(2041.0f, 0.0f), 0}, &min, &max),
            kelOk);
  // The other neighbour has a share of 2^-13, and 65535 / 8192 is about 8, within the 10 allowed.
  // A black pixel that wraps would be near 65535.
  for (int x = 0; x < 23; ++x) EXPECT_NEAR(out.get(x, 0), x % 2 ? 65535 : 0, 10);
}

TEST(WindowCopy, ChecksItsArguments) {
  float image[8] = {};
  KelPoint min{7, 7}, max{7, 7};
  const auto cut = [&](int srcStep, int dstStep, KelSize window, KelPoint* pMax) {
    return keliCopySubpixIntersect_32f_C1R(image, srcStep, {2, 1}, image + 4, dstStep, window, {}, &min, pMax);
  };
  EXPECT_EQ(cut(0, 0, {0, 1}, nullptr), kelErrNullPtr);
  EXPECT_EQ(cut(0, 0, {0, 1}, &max), kelErrSize);
  EXPECT_EQ(cut(7, 4, {1, 1}, &max), kelErrStep);
  // The source step is no multiple of 4 either, but the short step of the output is reported
  // before that.
  EXPECT_EQ(cut(9, 3, {1, 1}, &max), kelErrStep);
  EXPECT_EQ(cut(8, 5, {1, 1}, &max), kelErrStepMultiple);
  // None of the refused calls has touched the span.
  EXPECT_EQ(min.x, 7);
}

}  // namespace
}  // namespace kel::sampling
