/*
 * Compares derivative filters, for floats and for bytes with 16-bit results, with a plain
 * calculation done pixel by pixel, and pins down their buffer sizes and the order of their
 * argument checks. check() makes a random image and a copy of it in an awkward layout, runs the
 * filter on the copy and computes what is expected from the untouched original. Float addition is
 * not associative, so orderAt() tells the reference in which order to add at each pixel. A running
 * seed picks border, layout and special values, and the trace names it when a run fails.
 */
#include "filters/derivatives/derivatives.h"

#include "derivative_reference.h"

namespace kel::filters {
namespace {

using namespace test;

// One case: the reference's kernel and direction beside the entry point that has to agree with
// them. The type of run comes from one instance of derivativeBorder, so every function in the
// tables needs that same signature.
template <class T> struct Filter {
  Kernel kernel;
  int direction;
  decltype(&derivativeBorder<Derivative::Sobel, 1, T>) run;
};
constexpr Filter<float> kFloatFilters[] = {
    {kSobel3, 1, FilterSobelDxBorder_32f_C1R},     {kSobel5, 1, FilterSobelDxBorder_32f_C1R},
    {kSobel3, -1, FilterSobelNegDxBorder_32f_C1R}, {kSobel5, -1, FilterSobelNegDxBorder_32f_C1R},
    {kSobel3, 0, FilterSobelDyBorder_32f_C1R},     {kSobel5, 0, FilterSobelDyBorder_32f_C1R},
    {kScharr3, 1, FilterScharrDxBorder_32f_C1R},   {kScharr3, 0, FilterScharrDyBorder_32f_C1R},
    {kPrewitt3, -1, DerivPrewittNegDx_32f_C1},     {kPrewitt3, 0, DerivPrewittDy_32f_C1},
    {kSecond3, 1, DerivSecondDx_32f_C1},           {kSecond5, 1, DerivSecondDx_32f_C1},
    {kSecond3, 0, DerivSecondDy_32f_C1},           {kSecond5, 0, DerivSecondDy_32f_C1},
    {kDiagonal, -1, DerivDiagUpLeft_32f_C1},       {kDiagonal, 1, DerivDiagUpRight_32f_C1}};
// Holds the same cases in the same order as kFloatFilters, because the main test uses one index
// for both tables. A case added to one needs its partner in the other.
constexpr Filter<uint8_t> kByteFilters[] = {
    {kSobel3, 1, FilterSobelDxBorder_8u16s_C1R},     {kSobel5, 1, FilterSobelDxBorder_8u16s_C1R},
    {kSobel3, -1, FilterSobelNegDxBorder_8u16s_C1R}, {kSobel5, -1, FilterSobelNegDxBorder_8u16s_C1R},
    {kSobel3, 0, FilterSobelDyBorder_8u16s_C1R},     {kSobel5, 0, FilterSobelDyBorder_8u16s_C1R},
    {kScharr3, 1, FilterScharrDxBorder_8u16s_C1R},   {kScharr3, 0, FilterScharrDyBorder_8u16s_C1R},
    {kPrewitt3, -1, DerivPrewittNegDx_8u16s_C1},     {kPrewitt3, 0, DerivPrewittDy_8u16s_C1},
    {kSecond3, 1, DerivSecondDx_8u16s_C1},           {kSecond5, 1, DerivSecondDx_8u16s_C1},
    {kSecond3, 0, DerivSecondDy_8u16s_C1},           {kSecond5, 0, DerivSecondDy_8u16s_C1},
    {kDiagonal, -1, DerivDiagUpLeft_8u16s_C1},       {kDiagonal, 1, DerivDiagUpRight_8u16s_C1}};

// The low four bits are the kind of border; 16, 32, 64 and 128 say that the pixels above, below,
// left and right of the region lie in memory. 240 has all four, so no pixel is made up.
constexpr int kBorders[] = {1,      3,      6,       240,     1 | 16,  3 | 16,  6 | 16,  1 | 32,
                            3 | 32, 6 | 32, 1 | 64,  3 | 64,  6 | 64,  1 | 128, 3 | 128, 6 | 128,
                            3 | 48, 6 | 80, 1 | 192, 3 | 192, 6 | 224, 1 | 112};

// In which order floats are added at one pixel: the frame, where the border rule makes pixels, and small
// regions have orders of their own.
Order orderAt(Kernel kernel, KelSize size, int border, int step, bool inPlace, int x, int y) {
  const int r = radiusOf(kernel);
  // A side in memory has no frame, so the inner part reaches up to it. With width 9, r = 2 and
  // only the left side in memory, left is 0 and right is 7.
  const int left = border & 64 ? 0 : r, right = size.width - (border & 128 ? 0 : r);
  // With any side made up, a region narrower or lower than two frames is all frame. For r = 2 that
  // is a width or height below 4.
  const bool small = (border & 240) != 240 && std::min(size.width, size.height) < 2 * r;
  if (small || y < (border & 16 ? 0 : r) || y >= size.height - (border & 32 ? 0 : r)) {
    // Groups of four count from the region's left edge: with width 7, x from 0 to 3 is grouped and
    // 4 to 6 is not.
    return x < size.width / 4 * 4 ? kFrameGrouped : kFrame;
  }
  if (x < left || x >= right) return kFrame;
  // Negative steps, those of images stored from bottom to top, end up here too. The groups of four
  // now count from the inner left edge.
  if (step < 16) return x - left < (right - left) / 4 * 4 ? kFrameGrouped : kFrame;
  return inPlace ? kRowsFirst : kColumnsFirst;
}

// Runs a filter into a separate image and, for floats, once more in place. A failed assertion
// leaves only this function, so the caller has to ask for fatal failures itself.
template <class T> void check(const Filter<T>& filter, KelSize size, int border, int seed) {
  using D = DerivativeOf<T>;
  const bool floats = sizeof(T) == 4;
  const T value = T(77);
  const int r = radiusOf(filter.kernel), mask = r == 2 ? kelMask5x5 : kelMask3x3;
  const auto trace = testing::Message() << size.width << " x " << size.height << ", border " << border << ", kernel "
                                        << filter.kernel << ", direction " << filter.direction << ", seed " << seed;
  SCOPED_TRACE(trace);

  Scene<T> upright(size, border, r);
  const auto [region, width, height] = std::tuple(upright.region, upright.image.width, upright.image.height);
  upright.image.randomize(uint32_t(seed));
  if (floats && seed % 7 == 0) {
    upright.image.set(width / 2, height / 2, T(INFINITY));
    // In a 1 x 1 image both values go to the same pixel, and the negative zero, set last, remains.
    upright.image.set(width / 3, height / 3, T(-0.0f));
  }

  // Steps of floats are multiples of 4, but addresses may lie anywhere, and some images are stored from
  // bottom to top.
  Image<T> image(width, height, 1,
                 {.gap = floats ? seed % 3 * 4 : seed % 3, .shift = seed % 4, .atStart = seed % 5 == 0});
  const bool upsideDown = seed % 11 == 0;
  // Turns a row as the filter sees it into the row in memory. It is its own inverse, so it serves
  // for filling and for reading back: of 7 rows upside down, row 0 is stored as row 6. The
  // initializer is there because lambdas could not capture structured bindings before C++20.
  const auto stored = [&, height = height](int y) { return upsideDown ? height - 1 - y : y; };
  image.fill([&](int x, int y, int) { return upright.image.get(x, stored(y)); });
  // The uppermost row as the filter sees it. If the image is upside down, the negative step below
  // makes each next row lie earlier in memory.
  T* const first = image.at(region.x, stored(region.y));
  const int step = upsideDown ? -image.step : image.step;

  // Reads upright, which the filter never gets, so the answer still holds after the run in place.
  // inPlace changes nothing but the order of additions.
  const auto expect = [&](bool inPlace) {
    auto expected = std::make_unique<Image<D>>(size.width, size.height);
    expected->fill([&](int x, int y, int) {
      using N = std::conditional_t<sizeof(T) == 1, int, T>;
      const Order order = orderAt(filter.kernel, size, border, step, inPlace, x, y);
      return derivative<N>(filter.kernel, filter.direction, order, upright, border, value, x, y);
    });
    return expected;
  };

  int32_t bytes = 0;
  ASSERT_EQ(FilterDerivBorderGetBufferSize(size, mask, floats ? kelType32f : kelType8u,
                                           floats ? kelType32f : kelType16s, 1, &bytes),
            kelOk);
  const Buffer buffer(bytes);
  Image<D> out(size.width, size.height, 1, {.gap = seed % 2 * int(sizeof(D)), .shift = seed % 17});
  ASSERT_EQ(filter.run(first, step, out.at(), out.step, size, mask, border, value, buffer.data()), kelOk);
  ASSERT_TRUE(same(*expect(false), out));

  // The 16-bit results of bytes would not fit into the pixels they come from, so only floats are
  // filtered in place. Without constexpr the call would have to compile for bytes as well, where
  // the types do not match.
  if constexpr (sizeof(T) == 4) {
    ASSERT_EQ(filter.run(first, step, first, step, size, mask, border, value, buffer.data()), kelOk);
    // out is used again to carry the region back, with the order of its rows undone.
    out.fill([&, region = region](int x, int y, int) { return image.get(region.x + x, stored(region.y + y)); });
    ASSERT_TRUE(same(*expect(true), out)) << "in place";
  }
}

TEST(Derivatives, EverySizeBorderAndKernel) {
  int seed = 0;
  for (const int width : {1, 2, 3, 4, 5, 6, 7, 8, 9, 12, 17, 26, 43}) {
    for (int height = 1; height <= 7; ++height) {
      for (size_t i = 0; i < std::size(kFloatFilters); ++i) {
        for (int n = 0; n < (kSanitized ? 1 : 3); ++n) {
          // Without sanitizers each size takes 48 seeds, 16 filters times 3. Divided by the 22
          // borders that leaves 4, so a filter meets other borders at the next size.
          const int border = kBorders[++seed % std::size(kBorders)];
          check(kFloatFilters[i], {width, height}, border, seed);
          check(kByteFilters[i], {width, height}, border, seed);
          if (HasFatalFailure()) return;
        }
      }
    }
  }
}

TEST(Derivatives, ImagesBeyondTwoGigabytes) {
  constexpr int rows = 5;
  const test::FarRows<uint8_t> source(rows);
  const test::FarRows<int16_t> out(rows);
  // One column of squares: 0, 1, 4, 9, 16. Across a replicated column the Sobel weights add up to
  // 4, so a result is four times the row below minus the row above. Row 2 gives 4 * (9 - 1) = 32;
  // the last row is repeated below itself and gives 4 * (16 - 9) = 28.
  for (int y = 0; y < rows; ++y) *source.row(y) = uint8_t(y * y);
  uint8_t buffer[96];
  EXPECT_EQ(FilterSobelDyBorder_8u16s_C1R(source.row(0), source.step, out.row(0), out.step, {1, rows}, kelMask3x3,
                                          kelBorderReplicate, 0, buffer),
            kelOk);
  const int expected[rows] = {4, 16, 32, 48, 28};
  for (int y = 0; y < rows; ++y) EXPECT_EQ(*out.row(y), expected[y]) << y;
}

TEST(Derivatives, ChecksInOrder) {
  float in[16] = {}, out[16] = {};
  uint8_t bytes[16] = {}, buffer[512];
  int16_t shorts[16];
  const KelSize none{0, 4}, four{4, 4};
  const auto sobel = FilterSobelDxBorder_32f_C1R;
  // Several calls carry a second fault that is checked later, so the answer shows which check
  // comes first: pointers, region, steps, mask, border.
  EXPECT_EQ(sobel(in, 16, nullptr, 16, none, 33, 1, 0, buffer), kelErrNullPtr);
  EXPECT_EQ(sobel(in, 16, out, 16, four, 33, 1, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(sobel(in, 6, out, 16, none, 33, 1, 0, buffer), kelErrSize);
  EXPECT_EQ(sobel(in, 6, out, 16, four, 34, 1, 0, buffer), kelErrStepMultiple);
  EXPECT_EQ(sobel(in, 16, out, 18, four, 34, 1, 0, buffer), kelErrStepMultiple);
  EXPECT_EQ(sobel(in, 16, out, 16, four, 34, 2, 0, buffer), kelErrMaskSize);
  EXPECT_EQ(sobel(in, 16, out, 16, four, 55, 2, 0, buffer), kelErrBorder);
  EXPECT_EQ(FilterScharrDyBorder_32f_C1R(in, 16, out, 16, four, 55, 1, 0, buffer), kelErrMaskSize);
  // A source step of 3 is shorter than a row of 4 bytes and yet accepted, as the next call shows.
  // The 7 is refused for not being a multiple of 2.
  EXPECT_EQ(FilterScharrDyBorder_8u16s_C1R(bytes, 3, shorts, 7, four, 33, 1, 0, buffer), kelErrStepMultiple);
  EXPECT_EQ(FilterScharrDyBorder_8u16s_C1R(bytes, 3, shorts, 8, four, 33, 1, 0, buffer), kelOk);
}

TEST(Derivatives, BufferSizes) {
  constexpr int f = kelType32f, s = kelType16s, b = kelType8u, untouched = -1;
  // A refused query must leave size at -1. Cases with two faults fix the order of checks: region,
  // mask, types, channels. 2147483648 does not fit in an int, so the difference is a wider
  // constant, which the braces accept because its value, 2147483616, does fit.
  const struct {
    KelSize region;
    int mask, srcType, dstType, channels, result, size;
  } cases[] = {
      {{100, 50}, 33, f, f, 1, kelOk, 3328},
      {{100, 50}, 55, f, f, 1, kelOk, 7008},
      {{100, 50}, 33, b, s, 1, kelOk, 352},
      {{100, 50}, 55, b, s, 1, kelOk, 768},
      {{100, 50}, 33, s, s, 1, kelOk, 2112},
      {{1, 1}, 33, f, f, 1, kelOk, 192},
      {{1, 1}, 55, b, s, 1, kelOk, 96},
      {{0, 1}, 34, b, s, 1, kelErrSize, untouched},
      {{1, 1}, 34, b, f, 1, kelErrMaskSize, untouched},
      {{1, 1}, 33, b, f, 2, kelErrDataType, untouched},
      {{1, 1}, 33, f, s, 1, kelErrDataType, untouched},
      {{1, 1}, 33, s, s, 3, kelErrChannels, untouched},
      // The largest that 32 bits can tell, and one more.
      {{715827859, 1}, 33, b, s, 1, kelOk, 2147483648 - 32},
      {{715827860, 1}, 33, b, s, 1, kelErrSizeTooLarge, untouched},
      {{1, INT32_MAX}, 55, f, f, 1, kelErrSizeTooLarge, untouched},
  };
  for (const auto& c : cases) {
    int32_t size = untouched;
    EXPECT_EQ(FilterDerivBorderGetBufferSize(c.region, c.mask, c.srcType, c.dstType, c.channels, &size), c.result);
    EXPECT_EQ(size, c.size) << c.region.width << " x " << c.region.height << ", mask " << c.mask;
  }
  // Here the null pointer is reported before the empty region. The two variants below name the
  // type or the mask first, although their pointer is null as well.
  EXPECT_EQ(FilterDerivBorderGetBufferSize({0, 0}, 33, f, f, 1, nullptr), kelErrNullPtr);
  EXPECT_EQ(FilterDerivBorderGetBufferSizeNo16s({1, 1}, 33, s, s, 1, nullptr), kelErrDataType);
  EXPECT_EQ(FilterScharrBorderGetBufferSize({1, 1}, 55, f, f, 1, nullptr), kelErrMaskSize);
  int32_t size = 0;
  EXPECT_EQ(FilterScharrBorderGetBufferSize({100, 50}, 33, f, f, 1, &size), kelOk);
  EXPECT_EQ(size, 3328);
}

TEST(Derivatives, BufferSizesOfGradientVectors) {
  constexpr int untouched = -1;
  // The two sizes written as sums are 928 and 68. The largest one that passes, 2147483645, is 2
  // below the limit of int32_t.
  const struct {
    KelSize region;
    int mask, type, channels, result, size;
  } cases[] = {
      {{100, 50}, 33, kelType8u, 1, kelOk, 706},
      {{1, 1}, 33, kelType8u, 1, kelOk, 13},
      {{7, 100}, 55, kelType8u, 1, kelOk, 1172},
      {{8, 8}, 55, kelType32f, 3, kelOk, 64 + 12 * 3 * 6 * 4},
      {{4, 4}, 33, kelType16u, 1, kelOk, 32 + 6 * 3 * 2},
      {{0, 1}, 34, kelType8u, 1, kelErrSize, untouched},
      {{1, 1}, 34, kelType32s, 1, kelErrMaskSize, untouched},
      {{1, 1}, 33, kelType32s, 2, kelErrDataType, untouched},
      {{1, 1}, 33, kelType16s, 2, kelErrChannels, untouched},
      // The largest that 32 bits can tell, and one more.
      {{306783377, 4}, 33, kelType8u, 1, kelOk, 2147483645},
      {{306783378, 4}, 33, kelType8u, 1, kelErrSizeTooLarge, untouched},
      {{4, INT32_MAX}, 55, kelType32f, 3, kelErrSizeTooLarge, untouched},
  };
  for (const auto& c : cases) {
    int32_t size = untouched;
    EXPECT_EQ(GradientVectorGetBufferSize(c.region, c.mask, c.type, c.channels, &size), c.result);
    EXPECT_EQ(size, c.size) << c.region.width << " x " << c.region.height << ", mask " << c.mask;
  }
  EXPECT_EQ(GradientVectorGetBufferSize({0, 0}, 33, kelType8u, 1, nullptr), kelErrNullPtr);
}

}  // namespace
}  // namespace kel::filters
