/*
 * Tests the fast marching transform, which gives pixels the time at which a front from the zero
 * region arrives, and with a positive radius also negative times inside that region. PlainSweeps
 * is the reference: it visits every pixel in alternating sweeps until one of them changes nothing,
 * and results are compared with it without a tolerance. march calls the transform with a buffer of
 * the size asked for. Small patterns with times worked out by hand follow, then the argument
 * checks.
 */
#include <algorithm>
#include <array>
#include <cfloat>

#include "kelcv/distance.h"
#include "support/image.h"
#include "support/traps.h"

namespace kel::distance {
namespace {

using test::Image;

int bufferSize(KelSize size) {
  int bytes = -1;
  EXPECT_EQ(keliFastMarchingGetBufferSize_8u32f_C1R(size, &bytes), kelOk);
  return bytes;
}

void march(const Image<uint8_t>& source, Image<float>& out, float radius) {
  test::Buffer buffer(bufferSize(out.size()), out.width % 32);
  ASSERT_EQ(keliFastMarching_8u32f_C1R(source.at(), source.step, out.at(), out.step, out.size(), radius, buffer.data()),
            kelOk);
}

// Every pixel, in every row, in every sweep. `direction` is 1 for an upwind time and -1 for one in the zero region.
class PlainSweeps {
 public:
  // The small addition to the radius lets a time that should equal the radius pass in spite of
  // rounding.
  PlainSweeps(const Image<uint8_t>& source, Image<float>& out, float radius)
      : source_(source), out_(out), signed_(radius > 0), depth_(radius + 1e-5f) {
    for (int y = 0; y < out.height; ++y) {
      // Nonzero pixels start as not reached, except the corner, which gets 999999. If there is no
      // zero pixel the front starts there, and (5, 0) ends at 999999 + 5 = 1000004.
      for (int x = 0; x < out.width; ++x) out.set(x, y, source.get(x, y) ? x + y ? FLT_MAX : 999999.0f : 0);
      // Filling doubles as the first sweep down. A visit reads just this row and the one above,
      // and both are set by now.
      visitRow(y, -1);
    }
    // Marking the edge of the zero region isn't reported as a change, so with a positive radius a
    // sweep down has to follow even if this one reports nothing.
    bool changed = sweepUp() || signed_;
    while (changed) changed = sweepDown() && sweepUp();
  }

 private:
  bool sweepUp() {
    bool changed = false;
    for (int y = out_.height - 2; y >= 0; --y) changed |= visitRow(y, 1);
    return changed;
  }
  bool sweepDown() {
    bool changed = false;
    for (int y = 1; y < out_.height; ++y) changed |= visitRow(y, -1);
    return changed;
  }
  bool visitRow(int y, int before) {
    bool changed = false;
    for (int x = 0; x < out_.width; ++x) changed |= visit(x, y, -1, before);
    for (int x = out_.width - 2; x >= 0; --x) changed |= visit(x, y, 1, before);
    return changed;
  }

  static float time(float p, float q, float direction) {
    const float d = p - q, nearer = direction > 0 ? std::min(p, q) : std::max(p, q);
    // Solves (t - p)^2 + (t - q)^2 = 1 for the later or, inside the zero region, the earlier t. If
    // the neighbours differ by 1 or more, the nearer one alone decides, which also keeps the
    // root's argument above 0.
    return std::abs(d) >= 1 ? nearer + direction : ((p + q) + direction * std::sqrt(2 - d * d)) * 0.5f;
  }
  bool visit(int x, int y, int side, int before) {
    const bool hasRow = y + before >= 0 && y + before < out_.height, hasSide = x + side >= 0 && x + side < out_.width;
    if (!hasRow && !hasSide) return false;
    float p = hasRow ? out_.get(x, y + before) : 0, q = hasSide ? out_.get(x + side, y) : 0;
    const float old = out_.get(x, y);
    if (source_.get(x, y)) {
      // Negative times inside the zero region count as 0 here, so the first pixel outside gets
      // exactly 1.
      p = std::max(p, 0.0f), q = std::max(q, 0.0f);
      const float t = !hasRow ? q + 1 : !hasSide ? p + 1 : time(p, q, 1);
      if (t < old) out_.set(x, y, t);
      return t < old;
    }
    if (!signed_) return false;
    // A zero pixel beside a positive time lies on the edge. It gets the same value at each visit,
    // so reporting a change would keep the sweeps going forever.
    if (p > 0 || q > 0) return out_.set(x, y, -1e-10f), false;
    if (p == 0 && q == 0) return false;
    const float t = p == 0 ? q - 1 : q == 0 ? p - 1 : time(p, q, -1);
    // Times stop at the depth and are replaced only by ones closer to 0. With radius 2, the pixels
    // behind the edge get -1 and -2; the next would be -3, below -2.00001, and stays 0.
    if (t < -depth_ || (old != 0 && t <= old)) return false;
    out_.set(x, y, t);
    return true;
  }

  const Image<uint8_t>& source_;
  Image<float>& out_;
  bool signed_;
  float depth_;
};

TEST(FastMarching, EqualsPlainSweeps) {
  uint32_t seed = 0;
  for (const auto& [width, height] : {std::pair{1, 1}, {1, 9}, {9, 1}, {2, 2}, {5, 8}, {17, 6}, {40, 33}, {90, 70}}) {
    for (const float radius : {0.0f, 1.0f, 1.7071f, 2.5f, 9.0f}) {
      for (const uint32_t rarity : {2, 20, 1000}) {
        for (const bool open : {false, true}) {
          Image<uint8_t> source(width, height, 1, {.gap = int(seed % 3)});
          Image<float> out(width, height, 1, {.gap = int(seed % 2) * 4, .shift = int(seed % 4)}),
              expected(width, height);
          std::mt19937 random(++seed);
          // Closed images are zero except for about one pixel in `rarity`; open ones are the
          // reverse.
          source.fill([&](int, int, int) { return (random() % rarity == 0) != open; });
          PlainSweeps(source, expected, radius);
          {
            const test::Traps traps;
            march(source, out, radius);
          }
          ASSERT_TRUE(test::same(expected, out))
              << width << " x " << height << ", radius " << radius << ", one pixel in " << rarity;
        }
      }
    }
  }
}

TEST(FastMarching, TimesThatAreKnown) {
  Image<uint8_t> source(7, 7);
  Image<float> out(7, 7);
  source.fill([](int x, int y, int) { return x != 3 || y != 3; });
  // Negative zero is accepted as radius 0, whereas -0.5 is refused below.
  march(source, out, -0.0f);
  EXPECT_EQ(out.get(3, 2), 1);
  // Both neighbours have time 1, so the time is (2 + sqrt(2)) / 2, about 1.7071.
  EXPECT_FLOAT_EQ(out.get(4, 4), 1 + std::sqrt(0.5f));

  // No zero pixel: the front leaves the corner, late.
  source.fill([](int, int, int) { return 255; });
  march(source, out, 0);
  EXPECT_EQ(out.get(0, 0), 999999);
  EXPECT_EQ(out.get(5, 0), 1000004);

  // An edge between columns 3 and 4, and no more than 2 pixels behind it. NaN knows no depth.
  source.fill([](int x, int, int) { return x > 3; });
  for (const auto& [radius, expected] : {std::pair{2.0f, std::array{0.0f, -2.0f, -1.0f, -1e-10f, 1.0f, 2.0f, 3.0f}},
                                         {NAN, std::array{0.0f, 0.0f, 0.0f, -1e-10f, 1.0f, 2.0f, 3.0f}}}) {
    march(source, out, radius);
    for (int x = 0; x < 7; ++x) EXPECT_EQ(out.get(x, 4), expected[size_t(x)]) << "column " << x;
  }
}

TEST(FastMarching, SizesAndChecks) {
  EXPECT_EQ(bufferSize({10, 10}), 521);
  int bytes = -1;
  EXPECT_EQ(keliFastMarchingGetBufferSize_8u32f_C1R({0, 1}, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFastMarchingGetBufferSize_8u32f_C1R({0, 1}, &bytes), kelErrSize);
  EXPECT_EQ(keliFastMarchingGetBufferSize_8u32f_C1R({1 << 16, 1 << 16}, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(bytes, -1);

  const uint8_t source[64] = {};
  float out[64];
  uint8_t buffer[2000];
  const auto run = keliFastMarching_8u32f_C1R;
  EXPECT_EQ(run(source, 5, out, 20, {0, 2}, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(run(source, 4, out, 20, {5, 0}, 0, buffer), kelErrSize);
  EXPECT_EQ(run(source, 4, out, 22, {5, 2}, 0, buffer), kelErrStep);
  // The radius is wrong as well, but the step is checked first.
  EXPECT_EQ(run(source, 5, out, 22, {5, 2}, -1, buffer), kelErrStepMultiple);
  EXPECT_EQ(run(source, 5, out, 20, {5, 2}, -0.5f, buffer), kelErrBadArg);
}

}  // namespace
}  // namespace kel::distance
