/*
 * Compares edge detection straight from pixels with a slow model, over filters, norms, borders and
 * sizes. findEdges runs the library on a region; plainEdges derives a gradient for each pixel of
 * the same region, turns it into a length and a step, and leaves the thinning and the growing of
 * edges to the shared reference. A Request carries the same parameters to both, so their outputs
 * must be equal. Further tests cover directions at a boundary, huge thresholds, overlapping or
 * reversed images, error precedence and buffer sizes.
 */
#include "features/canny/canny_reference.h"
#include "kelcv/features.h"
#include "support/border.h"
#include "support/traps.h"

namespace kel::features {
namespace {

using test::Buffer;
using test::EdgePoint;
using test::Image;

struct Request {
  KelDiffFilterType filter;
  KelMaskCode mask;
  KelGradientNorm norm;
  // The low four bits give the kind; 16, 32, 64 and 128 say that there are real pixels above,
  // below, to the left and to the right.
  KelBorderKind border;
  uint8_t value;
  float low, high;
};

// source points to the first pixel of the region, not of the image, and the region is as large as
// out.
KelResult findEdges(const uint8_t* source, int step, const Image<uint8_t>& out, const Request& r,
                    int misalignment = -1) {
  int size = 0;
  EXPECT_EQ(keliCannyBorderGetSize(out.size(), r.filter, r.mask, 0, &size), kelOk);
  const Buffer buffer(size, misalignment);
  return keliCannyBorder_8u_C1R(source, step, out.at(), out.step, out.size(), r.filter, r.mask, r.border, r.value,
                                r.low, r.high, r.norm, buffer.data());
}

// `region` is a part of the image.
void plainEdges(const Image<uint8_t>& image, KelRect region, const Request& r, Image<uint8_t>& out) {
  // Row 0 smooths and row 1 takes differences; zeros pad the 3-point filters so that one loop
  // serves all. Columns of 0 on the left and 10 on the right give the 3x3 Sobel filter a dx of (1
  // + 2 + 1) * 10 = 40.
  constexpr int scharr[2][5] = {{0, 3, 10, 3, 0}, {0, -1, 0, 1, 0}};
  constexpr int sobel3[2][5] = {{0, 1, 2, 1, 0}, {0, -1, 0, 1, 0}}, sobel5[2][5] = {{1, 4, 6, 4, 1}, {-1, -2, 0, 2, 1}};
  const auto& weights = r.filter == kelDiffFilterScharr ? scharr : r.mask == kelMask3x3 ? sobel3 : sobel5;
  test::plainEdges(out, [&](int x, int y) {
    int dx = 0, dy = 0;
    for (int j = 0; j < 5; ++j) {
      for (int i = 0; i < 5; ++i) {
        if (r.mask == kelMask3x3 && (i % 4 == 0 || j % 4 == 0)) continue;  // may not even be readable
        const int pixel = test::borderedPixel(image, region, r.border, &r.value, x + i - 2, y + j - 2);
        dx += weights[0][j] * weights[1][i] * pixel;
        dy += weights[0][i] * weights[1][j] * pixel;
      }
    }
    const float a = float(dx), b = float(dy);
    const float length = r.norm == kelGradientNormL1 ? std::abs(a) + std::abs(b) : std::sqrt(a * a + b * b);
    // Both comparisons are strict: a length equal to a threshold does not pass it.
    EdgePoint p{length > r.low ? length : 0, 0, 0, length > r.high};
    // Regions of up to three rows find the direction in another way, which can matter close to a
    // boundary between directions.
    if (region.height > 3) {
      test::setStep(p, a, b, 0.414213568f, 2.41421366f);
    } else {
      // By the angle, in eighths of a half turn.
      float angle = float(std::atan2(double(dy), double(dx)));
      // Opposite gradients share a step, so half a turn is enough: (-10, -10) becomes 45 degrees.
      if (angle < 0) angle += float(M_PI);
      const auto eighths = [](int n) { return float(n * M_PI / 8); };
      const bool down = angle > eighths(3) && angle < eighths(5), across = angle < eighths(1) || angle > eighths(7);
      p.x = down ? 0 : 1;
      // A gradient of (10, 10) steps to (1, 1), and (-10, 10), at 135 degrees, to (1, -1). The
      // boundaries at 67.5 and 112.5 degrees themselves count as diagonal.
      p.y = across ? 0 : down || angle <= eighths(3) ? 1 : -1;
    }
    return p;
  });
}

TEST(CannyBorder, EverySizeBorderAndFilter) {
  struct Filter {
    KelDiffFilterType type;
    KelMaskCode mask;
    float scale;
  };
  // scale follows the largest response: the positive weights add up to 4, 16 and 48, so thresholds
  // reach equally far for the three filters.
  constexpr Filter filters[] = {
      {kelDiffFilterSobel, kelMask3x3, 1}, {kelDiffFilterScharr, kelMask3x3, 4}, {kelDiffFilterSobel, kelMask5x5, 12}};
  int run = 0;
  for (int height : {1, 2, 3, 4, 5, 6, 9, 16}) {
    for (int width = 1; width < 23; ++width) {
      for (int border = 0; border < 256; ++border) {
        const int kind = border & 15;
        if (kind != kelBorderReplicate && kind != kelBorderConst && border != kelBorderInMem) continue;
        // Keeps one case in 7 or 41. The kept values of run are odd and even in turn, so both
        // contrasts below occur.
        if (++run % (test::kSanitized ? 41 : 7)) continue;
        for (const auto& [type, mask, scale] : filters) {
          for (const KelGradientNorm norm : {kelGradientNormL1, kelGradientNormL2}) {
            // Seeded anew, so both norms of a filter meet the same pixels and thresholds.
            std::mt19937 random{uint32_t(run)};
            const int reach = mask == kelMask3x3 ? 1 : 2;
            // The image extends past the region only on sides whose flag is set. With flag 64 and
            // a 5x5 mask the region starts at column 2.
            const int left = border & 64 ? reach : 0, top = border & 16 ? reach : 0;
            const KelRect region{left, top, width, height};
            Image<uint8_t> image(left + width + (border & 128 ? reach : 0), top + height + (border & 32 ? reach : 0));
            // From faint to harsh.
            const uint32_t contrast = run % 2 ? 255 : 9;
            image.fill([&](int, int, int) { return random() % (contrast + 1); });
            // Roots of integers: some gradients are exactly as long.
            const float low = scale * std::sqrt(float(random() % (contrast * contrast)));
            // Not below low, since such a pair would be refused.
            const float high = std::sqrt(low * low + float(random() % (contrast * contrast)));
            const Request request{type, mask, norm, border, uint8_t(random() % contrast), low, high};

            Image<uint8_t> expected(width, height), out(width, height);
            plainEdges(image, region, request, expected);
            ASSERT_EQ(findEdges(image.at(left, top), image.step, out, request, run % 64), kelOk);
            ASSERT_TRUE(test::same(expected, out)) << width << " x " << height << ", filter " << type << " " << mask
                                                   << ", norm " << norm << ", border " << border;
          }
        }
      }
    }
  }
}

void expectPlainEdges(const Image<uint8_t>& image, const Request& request) {
  // A 5x5 mask reads two pixels around the region, so the image must be larger than 4 x 4.
  const KelRect region{2, 2, image.width - 4, image.height - 4};
  Image<uint8_t> expected(region.width, region.height), out(region.width, region.height);
  plainEdges(image, region, request, expected);
  ASSERT_EQ(findEdges(image.at(2, 2), image.step, out, request), kelOk);
  ASSERT_TRUE(test::same(expected, out));
}

// Three of four pixels are edges here, more than in anything natural.
TEST(CannyBorder, DensestTexture) {
  constexpr uint8_t tile[4][4] = {{0, 0, 0, 0}, {68, 0, 226, 26}, {0, 0, 0, 0}, {0, 0, 106, 0}};
  Image<uint8_t> image(64, 64);
  image.fill([&](int x, int y, int) { return tile[y % 4][x % 4]; });
  for (const KelMaskCode mask : {kelMask3x3, kelMask5x5}) {
    // With both thresholds 0, any ridge with a gradient is an edge.
    expectPlainEdges(image, {kelDiffFilterSobel, mask, kelGradientNormL2, kelBorderInMem, 0, 0, 0});
  }
}

// A gradient of (1393, 3363) is steeper than 67.5 degrees by less than a float can tell.
TEST(CannyBorder, DirectionAtTheBoundary) {
  // The Scharr filter gives its centre dx = 3 * 48 + 10 * 103 + 3 * 73 = 1393 and dy = 3 * 158 +
  // 10 * 234 + 3 * 183 = 3363.
  constexpr uint8_t patch[3][3] = {{3, 0, 51}, {152, 50, 255}, {161, 234, 234}};
  // In plainEdges three rows go by the angle and four by the tangents.
  for (const int height : {3, 4}) {
    std::mt19937 random(1);
    for (int i = 0; i < 200; ++i) {
      Image<uint8_t> image(7, height + 4);
      image.fill([&](int, int, int) { return random() % 2 * 255; });  // so that some neighbours are longer
      for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 3; ++x) image.set(2 + x, 2 + y, patch[y][x]);
      expectPlainEdges(image, {kelDiffFilterScharr, kelMask3x3, kelGradientNormL1, kelBorderInMem, 0, 0, 0});
    }
  }
}

TEST(CannyBorder, ThresholdsBeyondAllGradients) {
  Image<uint8_t> image(16, 16), none(16, 16), out(16, 16);
  image.randomize(1);
  none.fill([](int, int, int) { return 0; });
  for (const KelDiffFilterType filter : {kelDiffFilterSobel, kelDiffFilterScharr}) {
    for (const KelGradientNorm norm : {kelGradientNormL1, kelGradientNormL2}) {
      // No length here exceeds 2 * 16 * 255 = 8160. Beyond that, 3e9 does not fit a signed 32-bit
      // integer, and the square of 3e38 is no finite float.
      for (const float high : {1e5f, 3e9f, 3e38f, INFINITY}) {
        const test::Traps traps;
        ASSERT_EQ(findEdges(image.at(), 16, out, {filter, kelMask3x3, norm, kelBorderReplicate, 0, 0, high}), kelOk);
        EXPECT_TRUE(test::same(none, out)) << "filter " << filter << ", norm " << norm << ", threshold " << high;
      }
    }
  }
}

TEST(CannyBorder, CanOverwriteItsSourceAndReadItUpwards) {
  Image<uint8_t> image(40, 30), upwards(40, 30), expected(40, 30);
  image.randomize(1);
  // The rows are reversed; read from the last one with a negative step, they make the first image
  // again.
  upwards.fill([&](int x, int y, int) { return image.get(x, 29 - y); });
  const Request request{kelDiffFilterSobel, kelMask5x5, kelGradientNormL2, kelBorderReplicate, 0, 500, 4000};
  ASSERT_EQ(findEdges(image.at(), image.step, expected, request), kelOk);
  Image<uint8_t> out(40, 30);
  ASSERT_EQ(findEdges(upwards.at(0, 29), -upwards.step, out, request), kelOk);
  EXPECT_TRUE(test::same(expected, out));
  // This must come last, as it destroys the source.
  ASSERT_EQ(findEdges(image.at(), image.step, image, request), kelOk);
  EXPECT_TRUE(test::same(expected, image));
}

TEST(CannyBorder, RefusesWhatItCannotDo) {
  uint8_t pixels[64] = {}, out[64] = {}, buffer[4096];
  struct Call {
    KelResult expected;
    // Null unless a call sets it, so the first three calls all have this fault.
    const uint8_t* source = nullptr;
    KelSize size{8, 8};
    int filter = kelDiffFilterSobel, mask = kelMask3x3, border = kelBorderReplicate;
    float low = 0, high = 0;
    int norm = kelGradientNormL1, step = 8;
  };
  // In the order of the checks, each with a fault that is found later.
  const Call calls[] = {
      {.expected = kelErrMaskSize, .filter = kelDiffFilterScharr, .mask = kelMask5x5},
      {.expected = kelErrMaskSize, .mask = 44},
      {.expected = kelErrNullPtr, .size = {0, 8}},
      {.expected = kelErrSize, .source = pixels, .size = {0, 8}, .filter = 7},
      {.expected = kelErrSize, .source = pixels, .size = {8, 0}},
      {.expected = kelErrBadArg, .source = pixels, .filter = 7, .mask = kelMask5x5, .border = 0},
      {.expected = kelErrBadArg, .source = pixels, .border = 0, .norm = 3},
      {.expected = kelErrBadArg, .source = pixels, .border = 0, .low = -0.5f},
      {.expected = kelErrBadArg, .source = pixels, .border = 0, .low = 2, .high = 1},
      {.expected = kelErrBorder, .source = pixels, .size = {30000, 30000}, .border = kelBorderMirror},
      {.expected = kelErrBorder, .source = pixels, .border = kelBorderMirror | kelBorderInMem},
      {.expected = kelErrBorder, .source = pixels, .border = 0x101},
      {.expected = kelErrSizeTooLarge, .source = pixels, .size = {30000, 30000}},
      {.expected = kelErrStep, .source = pixels, .size = {8, 3}, .step = 0},
      {.expected = kelErrStep, .source = pixels, .size = {4, 8}, .mask = kelMask5x5, .step = -8},
      {.expected = kelOk, .source = pixels, .size = {8, 4}, .step = 0},
      {.expected = kelOk, .source = pixels, .low = NAN, .high = NAN},
  };
  for (const auto& call : calls) {
    EXPECT_EQ(keliCannyBorder_8u_C1R(call.source, call.step, out, 8, call.size, call.filter, call.mask, call.border, 0,
                                     call.low, call.high, call.norm, buffer),
              call.expected)
        << "call " << &call - calls;
  }
}

TEST(CannyBorder, BufferSizes) {
  const auto size = [](int width, int height, KelMaskCode mask) {
    int bytes = 0;
    EXPECT_EQ(keliCannyBorderGetSize({width, height}, 0, mask, 0, &bytes), kelOk);
    return bytes;
  };
  EXPECT_EQ(size(1, 1, kelMask3x3), 256);
  EXPECT_EQ(size(1, 1, kelMask5x5), 352);
  EXPECT_EQ(size(4, 2, kelMask3x3), 320);
  EXPECT_EQ(size(100, 3, kelMask3x3), 4256);
  int unwritten = 7;
  // Three faults at first, then removed one by one, which shows the order of the checks: pointer,
  // size, mask.
  EXPECT_EQ(keliCannyBorderGetSize({0, 1}, 0, 44, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliCannyBorderGetSize({0, 1}, 0, 44, 0, &unwritten), kelErrSize);
  EXPECT_EQ(keliCannyBorderGetSize({1, 1}, 0, 44, 0, &unwritten), kelErrMaskSize);
  EXPECT_EQ(unwritten, 7);
}

}  // namespace
}  // namespace kel::features
