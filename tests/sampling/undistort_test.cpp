/*
 * Compares the radial undistortion of images, and the maps that hold positions alone, with twins
 * written out pixel by pixel. seen works out where an output pixel is taken from, plainUndistort
 * samples there, and check runs it beside the library with and without a work buffer. The twin for
 * images runs with truncation switched on, while the library is called in the usual mode and has
 * to leave that mode as it was. Maps are checked against seen if there is no tilt, otherwise
 * against the formula in double.
 */
#include <cfenv>
#include <cmath>

#include "core/floating_point_state.h"
#include "kelcv.h"
#include "support/image.h"

namespace kel::sampling {
namespace {

using test::Image;

struct Lens {
  float fx, fy, cx, cy, k1, k2;
  // Members are initialized in the order of their declaration, so fx and fy are set before they
  // are squared here. The reciprocals are made together with the lens, before the rounding mode is
  // switched for the twin.
  float rx = 1 / (fx * fx), ry = 1 / (fy * fy);
};

// Where a pixel is seen. With a work buffer products are grouped differently, and for floats once more.
struct Place {
  float x, y;
};
// A pixel moves away from the centre by m = k1 * (x + y) + k2 * (x + y)^2 times its distance,
// split here into a share of the column, one of the row and the mixed term. With fx = 10, k1 =
// 0.1, k2 = 0 and the centre at (0, 0), pixel (10, 0) has x = 1 and m = 0.1 and is seen at 11. The
// brackets decide the last bit and must stay as they are.
Place seen(const Lens& lens, float u, float v, bool buffer, bool floats) {
  const float dx = u - lens.cx, dy = v - lens.cy;
  const float x = buffer ? (dx * dx) * lens.rx : (lens.rx * dx) * dx;
  const float y = buffer && floats ? (dy * dy) * lens.ry : (lens.ry * dy) * dy;
  const float column = (lens.k2 * x + lens.k1) * x, row = (lens.k2 * y + lens.k1) * y, both = 2 * lens.k2 * y * x;
  const float m = buffer && floats ? both + (column + row) : column + (both + row);
  return {dx * m + u, dy * m + v};
}

template <class T> void plainUndistort(const Image<T>& src, Image<T>& out, const Lens& lens, bool buffer) {
  constexpr bool floats = std::is_same_v<T, float>;
  for (int v = 0; v < src.height; ++v) {
    for (int u = 0; u < src.width; ++u) {
      const Place at = seen(lens, float(u), float(v), buffer, floats);
      // Written as a negation so that NaN, which fails each comparison, is skipped too. The upper
      // bounds leave room for x + 1 and y + 1, so a lens that bends nothing leaves the last column
      // and row alone. The check must come before the conversion to int, which is undefined for
      // positions far outside.
      if (!(at.x >= 0 && at.y >= 0 && at.x < float(src.width - 1) && at.y < float(src.height - 1))) continue;
      const int x = int(at.x), y = int(at.y);
      const float a = at.x - float(x), b = at.y - float(y);
      for (int c = 0; c < src.channels; ++c) {
        const float p00 = float(src.get(x, y, c)) * ((1 - b) * (1 - a)),
                    p01 = float(src.get(x + 1, y, c)) * (a * (1 - b));
        const float p10 = float(src.get(x, y + 1, c)) * ((1 - a) * b), p11 = float(src.get(x + 1, y + 1, c)) * (b * a);
        // Floats are added row by row and integers column by column, as the last bit depends on
        // it. For integers 0.5 is added before the cut: 99.6 becomes 100.1 and then 100.
        out.set(u, v, c, floats ? T((p00 + p01) + (p10 + p11)) : T(((p00 + p10) + (p01 + p11)) + 0.5f));
      }
    }
  }
}

template <class T, class Undistort> void check(Undistort undistort, int channels) {
  constexpr double white = std::is_same_v<T, uint16_t> ? 65535 : 255;
  for (const KelSize size : {KelSize{1, 5}, {2, 2}, {3, 7}, {8, 6}, {37, 29}, {50, 31}}) {
    const float w = float(size.width), h = float(size.height);
    // In turn: a common lens; a negative fx, which counts only squared; no bending at all; NaN,
    // with which no pixel is seen; and coefficients that throw even a direct neighbour of the
    // centre 1e20 pixels or more away.
    for (Lens lens : {Lens{w, w, w / 2, h / 2, 0.3f, -0.2f}, Lens{-w, h, w / 3, h, -0.4f, 0.3f}, Lens{1, 1, 0, 0, 0, 0},
                      Lens{NAN, 1, 0, 0, 1, 1}, Lens{0.01f, 1, 9, 3, 1e20f, 1e20f}}) {
      for (const bool buffer : {false, true}) {
        // What the lens never saw stays as it was.
        Image<T> src(size.width, size.height, channels, {.shift = size.width % 4}),
            expected(size.width, size.height, channels);
        Image<T> out(size.width, size.height, channels, {.gap = 4, .shift = size.height % 4});
        // The output and the expected image start from the same seed and so with the same pixels.
        // What neither of them writes is therefore equal.
        src.randomize(1, 0, white), expected.randomize(2, 0, white), out.randomize(2, 0, white);
        int bytes;
        ASSERT_EQ(keliUndistortGetSize(size, &bytes), kelOk);
        test::Buffer work(bytes, 1);

        tieToFloatingPointState(lens);
        const int rounding = std::fegetround();
        std::fesetround(FE_TOWARDZERO);
        plainUndistort(src, expected, lens, buffer);
        // The library has to be called in the mode that was found, or it would not show whether it
        // switches to truncation itself.
        std::fesetround(rounding);
        ASSERT_EQ(undistort(src.at(), src.step, out.at(), out.step, size, lens.fx, lens.fy, lens.cx, lens.cy, lens.k1,
                            lens.k2, buffer ? work.data() : nullptr),
                  kelOk);
        ASSERT_EQ(std::fegetround(), rounding);
        ASSERT_TRUE(test::same(expected, out)) << lens.k1 << ", " << lens.k2 << (buffer ? " with a buffer" : "");
      }
    }
  }
}

TEST(Undistort, MatchesItsTwinToTheBit) {
  check<uint8_t>(keliUndistortRadial_8u_C1R, 1);
  check<uint8_t>(keliUndistortRadial_8u_C3R, 3);
  check<uint16_t>(keliUndistortRadial_16u_C1R, 1);
  check<uint16_t>(keliUndistortRadial_16u_C3R, 3);
  check<float>(keliUndistortRadial_32f_C1R, 1);
  check<float>(keliUndistortRadial_32f_C3R, 3);
}

TEST(Undistort, ChecksItsArguments) {
  int bytes = 7;
  EXPECT_EQ(keliUndistortGetSize({5, 1}, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliUndistortGetSize({5, 0}, &bytes), kelErrSize);
  // At 24 bytes for each pixel of the width, the factor in the size expected below, this would be
  // 2.16e9 bytes, more than an int can hold.
  EXPECT_EQ(keliUndistortGetSize({90000000, 1}, &bytes), kelErrSizeTooLarge);
  // Refused calls leave the result alone.
  EXPECT_EQ(bytes, 7);
  EXPECT_EQ(keliUndistortGetSize({5, 1}, &bytes), kelOk);
  EXPECT_EQ(bytes, 8 * 24 + 32);

  uint16_t image[8] = {};
  const auto undistort = [&](int srcStep, int dstStep, KelSize size, float fx, float fy) {
    return keliUndistortRadial_16u_C1R(image, srcStep, image + 4, dstStep, size, fx, fy, 0, 0, 0, 0, nullptr);
  };
  EXPECT_EQ(keliUndistortRadial_16u_C1R(image, 0, nullptr, 0, {}, 0, 0, 0, 0, 0, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(undistort(0, 0, {0, 2}, 1, 1), kelErrSize);
  EXPECT_EQ(undistort(4, 3, {2, 2}, 1, 1), kelErrStep);
  EXPECT_EQ(undistort(5, 4, {2, 2}, 0, 1), kelErrStepMultiple);
  // Negative zero counts as zero, though its bits differ.
  EXPECT_EQ(undistort(4, 4, {2, 2}, -0.0f, 1), kelErrBadArg);
  EXPECT_EQ(undistort(4, 4, {2, 2}, 1, 0), kelErrBadArg);
}

// --- Maps: the position of every pixel, seen or not ---

TEST(UndistortMap, HoldsWhereEachPixelIsSeen) {
  const float fx = 30, fy = -25, cx = 11.5f, cy = 8, k1 = -0.3f, k2 = 0.1f;
  const Lens lens{fx, fy, cx, cy, k1, k2};
  // The first tilt is none at all, since -0.0f compares equal to 0.
  for (const KelPoint32f tilt : {KelPoint32f{0, -0.0f}, {0.01f, 0}, {0, 0.01f}, {0.02f, -0.03f}}) {
    for (const int width : {1, 7, 24}) {
      Image<float> x(width, 17, 1, {.gap = 4, .shift = 1}), y(width, 17), expectedX(width, 17), expectedY(width, 17);
      ASSERT_EQ(keliCreateMapCameraUndistort_32f_C1R(x.at(), x.step, y.at(), y.step, x.size(), fx, fy, cx, cy, k1, k2,
                                                     tilt.x, tilt.y, nullptr),
                kelOk);
      const bool straight = tilt.x == 0 && tilt.y == 0;
      for (int v = 0; v < 17; ++v) {
        for (int u = 0; u < width; ++u) {
          const double p1 = tilt.x, p2 = tilt.y, dx = (u - cx) / fx, dy = (v - cy) / fy, r2 = dx * dx + dy * dy;
          const double bend = 1 + k1 * r2 + k2 * r2 * r2;
          const double toX = dx * bend + 2 * p1 * dx * dy + p2 * (r2 + 2 * dx * dx);
          const double toY = dy * bend + p1 * (r2 + 2 * dy * dy) + 2 * p2 * dx * dy;
          // The twin with a buffer and floats is the one that maps follow to the bit. It runs in
          // the usual rounding mode here, not with truncation.
          const Place exact = seen(lens, float(u), float(v), true, true);
          // fx * dx * bend + cx is the same position as seen gives, because bend is 1 + m. With a
          // tilt the twin works in double, so only closeness can be asked for.
          expectedX.set(u, v, straight ? exact.x : float(fx * toX + cx));
          expectedY.set(u, v, straight ? exact.y : float(fy * toY + cy));
        }
      }
      ASSERT_TRUE(test::same(expectedX, x, straight ? 0 : 1e-5)) << tilt.x << ", " << tilt.y;
      ASSERT_TRUE(test::same(expectedY, y, straight ? 0 : 1e-5)) << tilt.x << ", " << tilt.y;
    }
  }
}

TEST(UndistortMap, ChecksItsArguments) {
  float map[4];
  const auto make = [&](float* yMap, int yStep, KelSize size, float fy) {
    return keliCreateMapCameraUndistort_32f_C1R(map, 8, yMap, yStep, size, 1, fy, 0, 0, 0, 0, 0, 0, nullptr);
  };
  EXPECT_EQ(make(nullptr, 8, {0, 1}, 1), kelErrNullPtr);
  EXPECT_EQ(make(map + 2, 8, {0, 1}, 1), kelErrSize);
  EXPECT_EQ(make(map + 2, 7, {2, 1}, 1), kelErrStep);
  // fy is 0 too, but the steps are checked first.
  EXPECT_EQ(make(map + 2, 9, {2, 1}, 0), kelErrStepMultiple);
  EXPECT_EQ(make(map + 2, 8, {2, 1}, 0), kelErrBadArg);
}

}  // namespace
}  // namespace kel::sampling
