/*
 * Checks mean, Laplacian and cross derivative filters against their weights written out as
 * matrices. check() adds up weights times pixels in int, so that only the mean is ever rounded,
 * and expects the same values from the filter; where source and result have one type it filters in
 * place as well. Further tests cover results written beside their source, the rounding of every
 * possible sum, infinite border values, buffer sizes and the order of argument checks.
 */
#include <algorithm>

#include "kelcv.h"
#include "support/border.h"

namespace kel::filters {
namespace {

using test::Image;

// The kind of border is in the low four bits, the sides that lie in memory in the upper four: 16
// above, 32 below, 64 left, 128 right.
constexpr int kBorders[] = {1,      3,      6,       240,     1 | 16,  3 | 16,  6 | 16,  1 | 32,
                            3 | 32, 6 | 32, 1 | 64,  3 | 64,  6 | 64,  1 | 128, 3 | 128, 6 | 128,
                            3 | 48, 6 | 80, 1 | 192, 3 | 192, 6 | 224, 1 | 112};

template <int N> using Weights = int[N][N];
// The first row of weights belongs to the pixels above and the first column to those on the left;
// check() does not turn the masks around. For the cross derivatives turning by half would change
// nothing, but a mirrored mask would change the sign.
constexpr Weights<3> kMean3 = {{1, 1, 1}, {1, 1, 1}, {1, 1, 1}}, kLaplace3 = {{2, 0, 2}, {0, -8, 0}, {2, 0, 2}},
                     kCross3 = {{-1, 0, 1}, {0, 0, 0}, {1, 0, -1}};
constexpr Weights<5> kMean5 = {{1, 1, 1, 1, 1}, {1, 1, 1, 1, 1}, {1, 1, 1, 1, 1}, {1, 1, 1, 1, 1}, {1, 1, 1, 1, 1}},
                     kLaplace5 = {{2, 4, 4, 4, 2},
                                  {4, 0, -8, 0, 4},
                                  {4, -8, -24, -8, 4},
                                  {4, 0, -8, 0, 4},
                                  {2, 4, 4, 4, 2}},
                     kCross5 = {
                         {-1, -2, 0, 2, 1}, {-2, -4, 0, 4, 2}, {0, 0, 0, 0, 0}, {2, 4, 0, -4, -2}, {1, 2, 0, -2, -1}};

// Integer values are exact in all of these filters, floats too, so that every pixel can be told from the weights.
template <int N, class Src, class Dst, class Filter, class Query>
void check(const char* name, Filter filter, Query query, const Weights<N>& weights, bool isMean) {
  constexpr int reach = N / 2, mask = N == 3 ? kelMask3x3 : kelMask5x5;
  // Picks border, steps and addresses all at once. The borders repeat after 22 runs, the source's
  // gaps after 3 and its shifts after 7, so their combinations keep changing.
  int run = 0;
  for (const int height : {1, 2, 3, 4, 5, 6, 9, 13}) {
    // Widths 1 to 12 one by one, then 14 to 24 in twos, 27 to 36 in threes, 40 and 44: each
    // remainder of small group sizes is met without trying every width.
    for (int width = 1; width <= 45; width += 1 + width / 12) {
      const int border = kBorders[++run % std::size(kBorders)];
      const int left = border & 64 ? reach : 0, top = border & 16 ? reach : 0;
      const KelRect region{left, top, width, height};
      const KelSize size{width, height};
      // Both images end where the filter has to stop, the source at any address.
      Image<Src> image(left + width + (border & 128 ? reach : 0), top + height + (border & 32 ? reach : 0), 1,
                       {.gap = run % 3 * int(sizeof(Src)), .shift = run % 7});
      Image<Dst> out(width, height, 1, {.gap = run % 2 * int(sizeof(Dst)), .shift = run % 5 * 3}),
          expected(width, height);
      image.randomize(uint32_t(run), 0, 255);
      // Makes the random floats whole numbers up to 255. The positive weights of the 5x5 Laplacian
      // add up to 56 and the negative ones to -56, so results stay within 14280 on either side of
      // 0, which float holds exactly and int16_t has room for.
      if (std::is_same_v<Src, float>) image.fill([&](int x, int y, int) { return std::rint(image.get(x, y)); });
      const Src value = 200;
      // Has to be filled before the run in place overwrites the source.
      expected.fill([&](int x, int y, int) {
        int sum = 0;
        for (int v = 0; v < N; ++v)
          for (int u = 0; u < N; ++u)
            sum +=
                weights[v][u] * int(test::borderedPixel(image, region, border, &value, x + u - reach, y + v - reach));
        // Ninths and 25ths never end in exactly one half, so the way ties are rounded makes no
        // difference.
        return isMean ? std::rint(double(sum) / (N * N)) : sum;
      });
      int32_t bytes = 0;
      ASSERT_EQ(query(size, mask, &bytes), kelOk);
      const test::Buffer buffer(bytes, run % 64);
      const auto trace = testing::Message() << name << ", " << width << " x " << height << ", border " << border;
      ASSERT_EQ(filter(image.at(left, top), image.step, out.at(), out.step, size, mask, border, value, buffer.data()),
                kelOk);
      ASSERT_TRUE(test::same(expected, out)) << trace;
      // With constexpr the call in place is not compiled for bytes with 16-bit results, where a
      // pointer to the source could not stand for the destination.
      if constexpr (std::is_same_v<Src, Dst>) {
        filter(image.at(left, top), image.step, image.at(left, top), image.step, size, mask, border, value,
               buffer.data());
        out.fill([&](int x, int y, int) { return image.get(left + x, top + y); });
        ASSERT_TRUE(test::same(expected, out)) << trace << ", in place";
      }
    }
  }
}

// Each filter goes with its own query, from which check() takes the size of the work buffer. The
// last argument says whether the sum is divided by the number of weights and rounded.
TEST(Masks, EverySizeAndBorder) {
  check<3, uint8_t, uint8_t>("mean 3x3", keliFilterLowpassBorder_8u_C1R, keliFilterLowpassGetBufferSize_8u_C1R, kMean3,
                             true);
  check<5, uint8_t, uint8_t>("mean 5x5", keliFilterLowpassBorder_8u_C1R, keliFilterLowpassGetBufferSize_8u_C1R, kMean5,
                             true);
  check<3, uint8_t, int16_t>("Laplacian 3x3 8u", keliFilterLaplacianBorder_8u16s_C1R,
                             keliFilterLaplacianGetBufferSize_8u16s_C1R, kLaplace3, false);
  check<5, uint8_t, int16_t>("Laplacian 5x5 8u", keliFilterLaplacianBorder_8u16s_C1R,
                             keliFilterLaplacianGetBufferSize_8u16s_C1R, kLaplace5, false);
  check<3, float, float>("Laplacian 3x3 32f", keliFilterLaplacianBorder_32f_C1R,
                         keliFilterLaplacianGetBufferSize_32f_C1R, kLaplace3, false);
  check<5, float, float>("Laplacian 5x5 32f", keliFilterLaplacianBorder_32f_C1R,
                         keliFilterLaplacianGetBufferSize_32f_C1R, kLaplace5, false);
  check<3, uint8_t, int16_t>("cross 3x3 8u", keliFilterSobelCrossBorder_8u16s_C1R,
                             keliFilterSobelCrossGetBufferSize_8u16s_C1R, kCross3, false);
  check<5, uint8_t, int16_t>("cross 5x5 8u", keliFilterSobelCrossBorder_8u16s_C1R,
                             keliFilterSobelCrossGetBufferSize_8u16s_C1R, kCross5, false);
  check<3, float, float>("cross 3x3 32f", keliFilterSobelCrossBorder_32f_C1R, keliFilterSobelCrossGetBufferSize_32f_C1R,
                         kCross3, false);
  check<5, float, float>("cross 5x5 32f", keliFilterSobelCrossBorder_32f_C1R, keliFilterSobelCrossGetBufferSize_32f_C1R,
                         kCross5, false);
}

// The result goes where the source's border is read from, on the right of it.
TEST(Masks, ResultsBesideTheirSource) {
  constexpr KelSize size{40, 19};
  constexpr int border = kelBorderReplicate | kelBorderInMemRight;
  for (const KelMaskCode mask : {kelMask3x3, kelMask5x5}) {
    // The left half of canvas is the source, the right half receives the second result.
    Image<uint8_t> canvas(2 * size.width, size.height), out(size.width, size.height), beside(size.width, size.height);
    canvas.randomize(1);
    int32_t bytes = 0;
    ASSERT_EQ(keliFilterLowpassGetBufferSize_8u_C1R(size, mask, &bytes), kelOk);
    const test::Buffer buffer(bytes);
    // The order matters: the run into out needs the canvas as it was, and it gives the reference.
    // The second run writes to the columns from 40 on, while the mask still needs up to two of
    // these as the source's border, so they have to be read before they are overwritten.
    for (const Image<uint8_t>* to : {&out, &canvas}) {
      uint8_t* const first = to == &out ? out.at() : canvas.at(size.width);
      keliFilterLowpassBorder_8u_C1R(canvas.at(), canvas.step, first, to->step, size, mask, border, 0, buffer.data());
    }
    beside.fill([&](int x, int y, int) { return canvas.get(size.width + x, y); });
    EXPECT_TRUE(test::same(out, beside)) << mask;
  }
}

// Every sum that nine or 25 bytes can have.
TEST(Masks, MeansAreRoundedExactly) {
  for (const int taps : {3, 5}) {
    const int most = 255 * taps * taps;
    for (int sum = 0; sum <= most; ++sum) {
      Image<uint8_t> image(taps, taps);
      int left = sum;
      // Fills pixels with 255 until the sum is used up: 300 becomes 255, 45 and zeros. Nine pixels
      // can hold 2295 in this way, 25 can hold 6375.
      image.fill([&](int, int, int) {
        const int pixel = std::min(left, 255);
        left -= pixel;
        return pixel;
      });
      uint8_t out, buffer[4096];
      // The region is the centre pixel alone and the border lies in memory, so the window covers
      // the whole image. Over nine pixels a sum of 4 gives 0 and a sum of 5 gives 1.
      ASSERT_EQ(keliFilterLowpassBorder_8u_C1R(image.at(taps / 2, taps / 2), image.step, &out, 1, {1, 1},
                                               taps == 3 ? kelMask3x3 : kelMask5x5, kelBorderInMem, 0, buffer),
                kelOk);
      ASSERT_EQ(out, std::lrint(double(sum) / (taps * taps))) << sum;
    }
  }
}

// A constant border of floats is a product with the value, even where the weights add up to 0.
TEST(Masks, InfiniteBorders) {
  float pixels[9] = {}, out[9];
  uint8_t buffer[4096];
  ASSERT_EQ(
      keliFilterSobelCrossBorder_32f_C1R(pixels, 12, out, 12, {3, 3}, kelMask3x3, kelBorderConst, INFINITY, buffer),
      kelOk);
  // The window of out[1] has a row of infinities at the top, where the weights -1 and 1 make
  // infinity minus infinity, which is NaN; out[7] has such a row at the bottom. The window of
  // out[4] holds only the zeros of the image.
  EXPECT_TRUE(std::isnan(out[1]) && out[4] == 0 && std::isnan(out[7]));
}

TEST(Masks, BufferSizes) {
  const struct {
    KelResult (*query)(KelSize, KelMaskCode, int32_t*);
    int sizes[4];  // for 1 and 17 pixels, 3x3 and 5x5
    // For the last filter and 3x3, 17 pixels take 1344 bytes more than one pixel. 25565264 is a
    // multiple of 16, so a single pixel more begins another such portion and passes the 32 bits.
    int widest[2];
  } cases[] = {
      {keliFilterLaplacianGetBufferSize_8u16s_C1R, {2428, 3964, 2852, 4644}, {22369600, 19173936}},
      {keliFilterLowpassGetBufferSize_8u_C1R, {1476, 2340, 1724, 2716}, {39768192, 34636816}},
      {keliFilterSobelCrossGetBufferSize_8u16s_C1R, {1476, 2340, 1724, 2716}, {39768192, 34636816}},
      {keliFilterLaplacianGetBufferSize_32f_C1R, {3776, 6464, 4544, 7744}, {12782624, 10737408}},
      {keliFilterSobelCrossGetBufferSize_32f_C1R, {2152, 3496, 2616, 4216}, {25565264, 21474816}},
  };
  for (const auto& c : cases) {
    // Odd i stands for a width of 17, even i for 1; the first two sizes are for 3x3 and the others
    // for 5x5, so i / 2 finds the widest region of the same mask.
    for (int i = 0; i < 4; ++i) {
      const KelMaskCode mask = i < 2 ? kelMask3x3 : kelMask5x5;
      int32_t bytes = -1;
      EXPECT_EQ(c.query({i % 2 ? 17 : 1, 9}, mask, &bytes), kelOk);
      EXPECT_EQ(bytes, c.sizes[i]) << &c - cases << ", " << i;
      EXPECT_EQ(c.query({c.widest[i / 2], 1}, mask, &bytes), kelOk);
      // The query before succeeded and wrote a size, so the mark is set again to see that the
      // refused one writes nothing.
      bytes = -1;
      EXPECT_EQ(c.query({c.widest[i / 2] + 1, 1}, mask, &bytes), kelErrSizeTooLarge);
      EXPECT_EQ(bytes, -1);
    }
    // The region is empty and the mask is 0 as well, but the null pointer is reported first.
    EXPECT_EQ(c.query({0, 1}, 0, nullptr), kelErrNullPtr);
  }
}

TEST(Masks, ChecksInOrder) {
  uint8_t bytes[64] = {}, buffer[4096];
  int16_t shorts[64];
  const KelSize size{4, 4};
  const auto laplacian = keliFilterLaplacianBorder_8u16s_C1R;
  // Each of these calls mends the fault that the one before was refused for, so that the next
  // check answers: pointers, region, step length, step multiple, border, mask.
  EXPECT_EQ(laplacian(bytes, 0, shorts, 0, {0, 1}, 0, 0, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(laplacian(bytes, 0, shorts, 0, {0, 1}, 0, 0, 0, buffer), kelErrSize);
  // 7 bytes are too few for four 16-bit results and are odd besides; the length is checked first.
  EXPECT_EQ(laplacian(bytes, 5, shorts, 7, size, 0, 0, 0, buffer), kelErrStep);
  EXPECT_EQ(laplacian(bytes, 5, shorts, 9, size, 0, 0, 0, buffer), kelErrStepMultiple);
  // 257 has the valid kind 1 in its low bits, but the bit above the four sides makes it a wrong
  // border.
  EXPECT_EQ(laplacian(bytes, 5, shorts, 8, size, 0, 256 + 1, 0, buffer), kelErrBorder);
  EXPECT_EQ(laplacian(bytes, 5, shorts, 8, size, 34, 1, 0, buffer), kelErrMaskSize);
  EXPECT_EQ(laplacian(bytes, 5, shorts, 8, size, 33, 1, 0, buffer), kelOk);
  // Results of one byte allow a step of 5. Border and mask are both wrong here, and the border is
  // named.
  EXPECT_EQ(keliFilterLowpassBorder_8u_C1R(bytes, 4, buffer, 5, size, 34, 2, 0, buffer), kelErrBorder);
}

}  // namespace
}  // namespace kel::filters
