/*
 * Compares copies that are shifted by a fraction of a pixel with twins that mix the four
 * neighbours of each pixel. Float weights are used for all but byte sources with integer results;
 * there the twin has to repeat even the order of the arithmetic, because float results must agree
 * to the bit. Bytes are mixed with integer weights that add up to 2^14. The same shifts run
 * through both, and a last test pins the order in which bad arguments are reported.
 */
#include <algorithm>

#include "kelcv.h"
#include "support/image.h"

namespace kel::sampling {
namespace {

using test::Image;

// The fractions of a shift, which count upwards from the next lower whole number.
struct Shift {
  float dx, dy, x, y;
};
// The twins read from (x, y) whatever the shift, so only its fraction counts: 5.5 acts like 0.5.
// At 1e10 a float has no fraction left. -1e-9 lies so close below 0 that its fraction rounds to 1,
// which puts the whole weight on the right neighbour.
constexpr Shift kShifts[] = {{0.25f, 0.75f, 0.25f, 0.75f},
                             {-0.75f, 1e10f, 0.25f, 0},
                             {5.5f, -3.5f, 0.5f, 0.5f},
                             {0, 0, 0, 0},
                             {-1e-9f, 0.999f, 1, 0.999f}};

struct FloatWeights {
  float top[2], bottom[2], ratio;
  // The ratio turns a lower weight into an upper one: y * (1 - y) / y = 1 - y. With y = 0 it is
  // infinite, so it may only be used where y has been raised above 0.
  FloatWeights(float x, float y)
      : top{(1 - y) * (1 - x), (1 - y) * x}, bottom{y * (1 - x), y * x}, ratio((1 - y) / y) {}
};

// In pairs of rows, the second one is made from the lower share of the first.
template <class Src> float floatSample(const Image<Src>& src, const FloatWeights& w, int x, int y, bool second) {
  const auto row = [&](const float* weight, int j) {
    return weight[0] * float(src.get(x, j)) + weight[1] * float(src.get(x + 1, j));
  };
  // Both ways give the same sum on paper, but the detour over the ratio rounds differently, and
  // the results are compared to the bit.
  return (second ? w.ratio * row(w.bottom, y) : row(w.top, y)) + row(w.bottom, y + 1);
}

template <class Src, class Dst> using Copy = KelResult (*)(const Src*, int, Dst*, int, KelSize, float, float);

// Is a region sampled in pairs of rows?
using InPairs = bool (*)(int width, int height);

template <class Src, class Dst>
void checkFloats(Copy<Src, Dst> copy, float leastX, float leastY, InPairs inPairs, const char* name) {
  // The sizes lie on both sides of the limits that the InPairs functions name: heights of 3 and 4,
  // widths of 64 and 65, and of 128 and 129.
  for (const KelSize size : {KelSize{1, 1}, {2, 3}, {5, 4}, {17, 3}, {64, 64}, {65, 2}, {64, 65}, {128, 5}, {129, 3}}) {
    // One more column and row, since the last pixel also reads its right and lower neighbours.
    Image<Src> src(size.width + 1, size.height + 1, 1, {.shift = size.width % 3});
    src.randomize(uint32_t(size.width), 0, 65535 >> (sizeof(Src) == 1 ? 8 : 0));
    for (const Shift& shift : kShifts) {
      // A fraction below the least one is raised to it, which also keeps the ratio finite: about
      // 1e9 for y = 1e-9. Where the least is 0, as for 16u, no rows are paired and the ratio is
      // not used.
      const FloatWeights weights(std::max(shift.x, leastX), std::max(shift.y, leastY));
      const bool pairs = inPairs(size.width, size.height);
      Image<Dst> out(size.width, size.height, 1, {.gap = 8}), expected(size.width, size.height);
      expected.fill([&](int x, int y, int) {
        const float sample = floatSample(src, weights, x, y, pairs && y % 2 == 1);
        return std::is_same_v<Dst, float> ? sample : std::nearbyint(sample);
      });
      ASSERT_EQ(copy(src.at(), src.step, out.at(), out.step, size, shift.dx, shift.dy), kelOk);
      ASSERT_TRUE(test::same(expected, out)) << name << ", shift " << shift.dx << ", " << shift.dy;
    }
  }
}

TEST(SubpixelCopy, FloatsMatchTheirTwinToTheBit) {
  checkFloats(
      keliCopySubpix_8u32f_C1R, 1e-6f, 1e-9f, [](int w, int h) { return w > 128 || h >= 4; }, "8u32f");
  checkFloats(
      keliCopySubpix_16u32f_C1R, 1e-6f, 1e-9f, [](int w, int h) { return w <= 128 && h >= 4; }, "16u32f");
  // 64 x 64 is still sampled in pairs, 65 x 2 and 64 x 65 are not.
  checkFloats(
      keliCopySubpix_32f_C1R, 1e-6f, 1e-6f, [](int w, int h) { return w <= 64 && h <= 64; }, "32f");
  checkFloats(
      keliCopySubpix_16u_C1R, 0, 0, [](int, int) { return false; }, "16u");
}

// Weights of 2^14 in all. Each is cut off, and one more; the largest makes up for it.
struct ByteWeights {
  int w00, w01, w10, w11;
  // For x = y = 0 the weights start as 16385, 1, 1 and 1, which is 4 too many, so the largest
  // drops to 16381. Of equal weights the first one compared gives way: at x = y = 0.5 all are 4097
  // and w00 becomes 4093.
  ByteWeights(float x, float y) {
    const int64_t ax = int64_t(x * 16384 + 0.5f), ay = int64_t(y * 16384 + 0.5f);
    w00 = int(((16384 - ay) * (16384 - ax) + 16384) >> 14);
    w01 = int(((16384 - ay) * ax + 16384) >> 14);
    w10 = int(((16384 - ax) * ay + 16384) >> 14);
    w11 = int((ay * ax + 16384) >> 14);
    int* largest = &w00;
    for (int* w : {&w10, &w01, &w11}) largest = *w > *largest ? w : largest;
    *largest -= w00 + w01 + w10 + w11 - 16384;
  }
};

TEST(SubpixelCopy, BytesMatchTheirTwin) {
  for (const KelSize size : {KelSize{1, 1}, {7, 3}, {8, 2}, {9, 1}, {31, 3}, {100, 4}}) {
    Image<uint8_t> src(size.width + 1, size.height + 1);
    src.randomize(uint32_t(size.width));
    for (const Shift& shift : kShifts) {
      const ByteWeights w(shift.x, shift.y);
      const auto sample = [&](int x, int y, int scaleFactor) {
        const int sum = w.w00 * src.get(x, y) + w.w01 * src.get(x + 1, y) + w.w10 * src.get(x, y + 1) +
                        w.w11 * src.get(x + 1, y + 1);
        return (sum + (1 << (13 + scaleFactor))) >> (14 + scaleFactor);
      };
      Image<uint8_t> bytes(size.width, size.height, 1, {.gap = 2}), expectedBytes(size.width, size.height);
      expectedBytes.fill([&](int x, int y, int) { return sample(x, y, 0); });
      ASSERT_EQ(keliCopySubpix_8u_C1R(src.at(), src.step, bytes.at(), bytes.step, size, shift.dx, shift.dy), kelOk);
      ASSERT_TRUE(test::same(expectedBytes, bytes)) << "shift " << shift.dx << ", " << shift.dy;

      // -8 multiplies by 256, and 255 * 256 = 65280 still fits into 16 bits. With 17 the sum is
      // shifted by 31 bits, which leaves 0 for any pixel; the rounding term 2^30 and the sum
      // together stay within int.
      for (const int scaleFactor : {-8, -7, 0, 3, 17}) {
        Image<uint16_t> words(size.width, size.height, 1, {.gap = 2, .shift = 1}), expected(size.width, size.height);
        expected.fill([&](int x, int y, int) { return sample(x, y, scaleFactor); });
        ASSERT_EQ(keliCopySubpix_8u16u_C1R_Sfs(src.at(), src.step, words.at(), words.step, size, shift.dx, shift.dy,
                                               scaleFactor),
                  kelOk);
        ASSERT_TRUE(test::same(expected, words)) << "scale factor " << scaleFactor;
      }
    }
  }
}

TEST(SubpixelCopy, ChecksItsArguments) {
  uint16_t image[16] = {};
  const auto copy = [&](const uint16_t* src, int srcStep, int dstStep, KelSize size) {
    return keliCopySubpix_16u_C1R(src, srcStep, image + 8, dstStep, size, 0, 0);
  };
  EXPECT_EQ(copy(nullptr, 0, 0, {0, 0}), kelErrNullPtr);
  EXPECT_EQ(copy(image, 0, 0, {2, 0}), kelErrSize);
  // The source step is odd as well, but a step that is too short comes first.
  EXPECT_EQ(copy(image, 5, 3, {2, 1}), kelErrStep);
  EXPECT_EQ(copy(image, 5, 4, {2, 1}), kelErrStepMultiple);
}

}  // namespace
}  // namespace kel::sampling
