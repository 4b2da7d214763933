/*
 * Smooths rows of a part of a random image and compares them with the same rows smoothed inside a
 * larger region. The part is given its flags for neighbours in memory, while the region simply
 * starts or ends elsewhere, so both must read the same pixels and give equal sums.
 */
#include "pyramids/down/smoothed_rows.h"

#include <vector>

#include "pyramids/down/byte_halving.h"
#include "pyramids/down/float_smoothing.h"
#include "pyramids/down/integer_smoothing.h"
#include "support/image.h"

namespace kel {
namespace {

constexpr int kWidth = 21;

// Rows first .. last - 1 of a region that begins at row `top` and ends before `bottom`.
template <class Out, class Sums, class T = typename Sums::Value>
std::vector<Out> smooth(const Sums& sums, int kernelSize, const test::Image<T>& image, int top, int bottom,
                        KelBorderKind border, int first, int last) {
  const test::Buffer buffer(10000);
  Scratch memory(buffer.data());
  const Rows<const T> source(image.at(0, top), image.step);
  SmoothedRows<Sums> rows(sums, source, {kWidth, bottom - top}, kernelSize, memory, Border(border));
  // Its size is asked of the rows, so it is taken after they are built, from the same scratch
  // memory.
  void* const spare = memory.take<T>(rows.spareValues(kWidth, kernelSize));
  const auto count = size_t(sums.kept.count());
  std::vector<Out> result(count * size_t(last - first));
  // Rows are numbered from the region's top, results from `first`: with top 0 and first 8, row 8
  // fills the start of the result.
  for (int y = first; y < last; ++y) rows.make(y - top, spare, &result[count * size_t(y - first)]);
  return result;
}

// A part of an image with its neighbours in memory is smoothed as in the whole image.
template <class Out, class Sums> void expectSameInParts(const Sums& sums, int kernelSize, uint32_t seed = 1) {
  using T = typename Sums::Value;
  test::Image<T> image(kWidth, 30, Sums::channels);
  image.randomize(seed, 0, 255);
  // The longest kernel has 7 taps and reaches 3 rows, so rows 8 to 19 need rows 5 to 22, and the
  // whole image mirrors none of them.
  constexpr int top = 8, bottom = 20;
  const auto part = [&](KelBorderKind border) {
    return smooth<Out>(sums, kernelSize, image, top, bottom, border, top, bottom);
  };
  const auto within = [&](int from, int to) {
    return smooth<Out>(sums, kernelSize, image, from, to, kelBorderMirror, top, bottom);
  };
  EXPECT_EQ(part(kelBorderMirror | kelBorderInMemTop | kelBorderInMemBottom), within(0, 30));
  EXPECT_EQ(part(kelBorderMirror | kelBorderInMemTop), within(0, bottom));
  EXPECT_EQ(part(kelBorderMirror | kelBorderInMemBottom), within(top, 30));
  // Without this the equalities would also hold for smoothing that ignores the flags.
  EXPECT_NE(part(kelBorderMirror), within(0, 30));
}

TEST(SmoothedRows, ReadRowsBeyondAPart) {
  const int32_t taps[] = {3072, 2048, 512, 64};
  const float floatTaps[] = {0.375f, 0.25f, 0.0625f, 0.01f};
  expectSameInParts<int32_t>(IntegerSmoothing<uint8_t, 1, 1>{taps, 1, {kWidth, 1, 1}}, 3);
  expectSameInParts<int32_t>(IntegerSmoothing<uint16_t, 3, 0>{taps, 3, {kWidth, 3, 1}}, 7);
  expectSameInParts<uint8_t>(ByteHalving<int16_t>{taps, {kWidth, 1, 2}}, 5);
  expectSameInParts<float>(FloatSmoothing<1, 2, 1>{floatTaps, 2, {kWidth, 1, 1}}, 5);
  for (uint32_t seed = 1; seed < 30; ++seed)  // here only mirrored rows have another last bit, now and then
    expectSameInParts<float>(FloatSmoothing<3, 2, 1>{floatTaps, 2, {kWidth, 3, 1}}, 5, seed);
}

}  // namespace
}  // namespace kel
