/*
 * Checks grayscale dilation and erosion, where a mask adds a number of its own at each place,
 * against a slow definition. `sweep` makes images and masks and hands them to `check`, which asks
 * for the record's size, builds the record, runs both operations from it and compares them with
 * `plainMorph`. Operations take the mask from the record alone, so size, init and operation must
 * follow in this order. The later tests call the functions directly, with unusual records and with
 * arguments to refuse.
 */
#include <algorithm>
#include <bit>
#include <limits>
#include <vector>

#include "kelcv.h"
#include "support/image.h"

namespace kel::morphology {
namespace {

using test::Image;

constexpr float kInfinity = std::numeric_limits<float>::infinity(), kNaN = std::numeric_limits<float>::quiet_NaN();
constexpr float kLargest = std::numeric_limits<float>::max();

// Holds width * height values, row by row. `anchor` is the member that lies over the pixel being
// computed, so it has to be inside the mask.
template <class Value> struct Mask {
  KelSize size;
  KelPoint anchor;
  std::vector<Value> values;
};

struct Bytes {
  using Pixel = uint8_t;
  using Value = int32_t;
  static constexpr auto getSize = keliMorphGrayGetSize_8u_C1R;
  static constexpr auto init = keliMorphGrayInit_8u_C1R;
  static constexpr auto dilate = keliGrayDilateBorder_8u_C1R, erode = keliGrayErodeBorder_8u_C1R;
};
struct Floats {
  using Pixel = float;
  using Value = float;
  static constexpr auto getSize = keliMorphGrayGetSize_32f_C1R;
  static constexpr auto init = keliMorphGrayInit_32f_C1R;
  static constexpr auto dilate = keliGrayDilateBorder_32f_C1R, erode = keliGrayErodeBorder_32f_C1R;
};

// Takes the greatest or the least of pixel plus value. Erosion adds the values too, it doesn't
// subtract them, and it looks at the same places as dilation: the mask isn't turned round.
template <class Type>
typename Type::Pixel plainMorph(bool dilates, const Image<typename Type::Pixel>& image,
                                const Mask<typename Type::Value>& mask, int x, int y) {
  using Limits = std::numeric_limits<typename Type::Pixel>;
  // Where no sum beats this start it is the result: 0 or 255 for bytes, the largest finite number
  // of either sign for floats.
  double best = dilates ? Limits::lowest() : Limits::max();
  for (int v = 0; v < mask.size.height; ++v) {
    for (int u = 0; u < mask.size.width; ++u) {
      const int column = std::clamp(x + u - mask.anchor.x, 0, image.width - 1);
      const int row = std::clamp(y + v - mask.anchor.y, 0, image.height - 1);
      double sum = double(image.get(column, row)) + double(mask.values[size_t(v * mask.size.width + u)]);
      // Bytes saturate before they are compared: 200 + 400 counts as 255, and 10 - 300 as 0.
      if constexpr (sizeof(typename Type::Pixel) == 1) sum = std::clamp(sum, 0., 255.);
      // A sum that is NaN loses either comparison, so its place is left out.
      if (dilates ? sum > best : sum < best) best = sum;
    }
  }
  return typename Type::Pixel(best);
}

template <class Type> void check(const Image<typename Type::Pixel>& image, const Mask<typename Type::Value>& mask) {
  const auto trace = testing::Message() << image.width << " x " << image.height << ", mask " << mask.size.width << " x "
                                        << mask.size.height << ", first value " << mask.values[0];
  SCOPED_TRACE(trace);
  int size = 0;
  ASSERT_EQ(Type::getSize(image.size(), mask.values.data(), mask.size, &size), kelOk);
  const test::Buffer memory(size);  // at whatever address its end gives it
  auto* const spec = memory.as<KelMorphGraySpec>();
  ASSERT_EQ(Type::init(spec, image.size(), mask.values.data(), mask.size, mask.anchor), kelOk);
  for (const bool dilates : {true, false}) {
    Image<typename Type::Pixel> expected(image.width, image.height), out(image.width, image.height, 1, {4});
    expected.fill([&](int x, int y, int) { return plainMorph<Type>(dilates, image, mask, x, y); });
    ASSERT_EQ((dilates ? Type::dilate : Type::erode)(image.at(), image.step, out.at(), out.step, image.size(),
                                                     kelBorderReplicate, spec),
              kelOk);
    ASSERT_TRUE(test::same(expected, out)) << (dilates ? "dilation" : "erosion");
  }
}

// The values go from -range to just below range: with 20, from -20 to 2047 / 1024 * 20 - 20 =
// 19.98, which is cut to 19 for bytes.
template <class Type> void sweep(double range) {
  uint32_t run = 0;
  for (const KelSize size : {KelSize{1, 1}, {2, 2}, {3, 9}, {17, 4}, {70, 3}, {200, 2}}) {
    for (const KelSize maskSize : {KelSize{1, 1}, {3, 3}, {5, 2}, {1, 7}, {20, 1}}) {
      Image<typename Type::Pixel> image(size.width, size.height);
      image.randomize(++run, 0, 255);
      // The remainders keep the anchor inside the mask and move it about: run 3 has the 5 x 2 mask
      // and the anchor {3, 1}.
      Mask<typename Type::Value> mask{maskSize, {int(run) % maskSize.width, int(run) % maskSize.height}, {}};
      std::mt19937 random(run);
      for (int i = 0; i < maskSize.width * maskSize.height; ++i) {
        mask.values.push_back(typename Type::Value(int(random() % 2048) / 1024. * range - range));
      }
      check<Type>(image, mask);
      // A failed ASSERT leaves only `check`, so the sweep has to stop by itself.
      if (testing::Test::HasFatalFailure()) return;
    }
  }
}

TEST(Gray, MatchesTheDefinition) {
  sweep<Bytes>(20);
  sweep<Bytes>(400);
  sweep<Floats>(1024);  // whole numbers, whose sums are exact
}

TEST(Gray, ValuesThatNeverWinLeavePlacesOut) {
  Image<uint8_t> bytes(40, 3);
  bytes.randomize(1);
  Image<float> floats(40, 3);
  floats.randomize(1);
  floats.set(7, 1, kNaN);
  floats.set(20, 1, kInfinity);
  floats.set(30, 1, -kInfinity);
  constexpr int lowest = std::numeric_limits<int>::min(), highest = std::numeric_limits<int>::max();
  // Sums reach the ends of int here: highest - 255 still has room for any byte, highest for none
  // but 0. With -300 every byte ends at 0, which can't beat the start of a dilation.
  for (const int value : {lowest, lowest + 255, -300, 300, highest - 255, highest}) {
    check<Bytes>(bytes, {{3, 1}, {1, 0}, {value, 0, value}});
    check<Bytes>(bytes, {{1, 1}, {0, 0}, {value}});
  }
  // An infinite pixel plus the opposite infinity is NaN and left out. The mask of a single NaN
  // leaves out everything, so -kLargest is expected of dilation and kLargest of erosion.
  for (const float value : {-kInfinity, -kLargest, kLargest, kInfinity, kNaN}) {
    check<Floats>(floats, {{3, 1}, {1, 0}, {value, 0, value}});
    check<Floats>(floats, {{1, 1}, {0, 0}, {value}});
  }
}

TEST(Gray, BuildsARecordFromValuesInside) {
  const test::Buffer memory(32 + 9 * 4);
  auto* const spec = memory.as<KelMorphGraySpec>();
  const int values[9] = {1, 2, 3, 4, 5, 6, 7, 8, 9};
  // The values lie in the first 36 bytes of the very record that init writes, so it must read each
  // before overwriting it. All nine places fall on the one pixel, hence 100 + 9 and 100 + 1 below.
  std::memcpy(memory.data(), values, sizeof values);
  ASSERT_EQ(keliMorphGrayInit_8u_C1R(spec, {1, 1}, memory.as<int>(), {3, 3}, {1, 1}), kelOk);
  uint8_t pixel = 100, dilated = 0, eroded = 0;
  ASSERT_EQ(keliGrayDilateBorder_8u_C1R(&pixel, 1, &dilated, 1, {1, 1}, kelBorderReplicate, spec), kelOk);
  ASSERT_EQ(keliGrayErodeBorder_8u_C1R(&pixel, 1, &eroded, 1, {1, 1}, kelBorderReplicate, spec), kelOk);
  EXPECT_EQ(dilated, 109);
  EXPECT_EQ(eroded, 101);
}

// A record keeps the bits that it was given, whatever they mean to an operation.
TEST(Gray, TakesRecordsOfTheOtherType) {
  const test::Buffer memory(32 + 4);
  auto* const spec = memory.as<KelMorphGraySpec>();
  const auto three = std::bit_cast<int>(3.0f);
  ASSERT_EQ(keliMorphGrayInit_8u_C1R(spec, {1, 1}, &three, {1, 1}, {0, 0}), kelOk);
  float number = 4, sum = 0;
  ASSERT_EQ(keliGrayDilateBorder_32f_C1R(&number, 4, &sum, 4, {1, 1}, kelBorderReplicate, spec), kelOk);
  EXPECT_EQ(sum, 7);

  // As a float these bits are a subnormal number, which a conversion on the way into the record
  // would lose.
  const auto five = std::bit_cast<float>(5);
  ASSERT_EQ(keliMorphGrayInit_32f_C1R(spec, {1, 1}, &five, {1, 1}, {0, 0}), kelOk);
  uint8_t pixel = 4, brighter = 0;
  ASSERT_EQ(keliGrayErodeBorder_8u_C1R(&pixel, 1, &brighter, 1, {1, 1}, kelBorderReplicate, spec), kelOk);
  EXPECT_EQ(brighter, 9);
}

TEST(Gray, RefusesWhatItCannotDo) {
  const float values[9] = {};
  int size = 7;
  EXPECT_EQ(keliMorphGrayGetSize_32f_C1R({4, 4}, nullptr, {3, 3}, &size), kelErrNullPtr);
  EXPECT_EQ(keliMorphGrayGetSize_32f_C1R({4, 4}, values, {3, 3}, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliMorphGrayGetSize_32f_C1R({4, 0}, values, {3, 3}, &size), kelErrSize);
  // 2^30 values of 4 bytes are 2^32 bytes, more than an int holds.
  EXPECT_EQ(keliMorphGrayGetSize_32f_C1R({4, 4}, values, {32768, 32768}, &size), kelErrSizeTooLarge);
  EXPECT_EQ(size, 7);
  ASSERT_EQ(keliMorphGrayGetSize_32f_C1R({4, 4}, values, {3, 3}, &size), kelOk);
  EXPECT_EQ(size, 68);

  const test::Buffer memory(size);
  auto* const spec = memory.as<KelMorphGraySpec>();
  EXPECT_EQ(keliMorphGrayInit_32f_C1R(spec, {4, 4}, nullptr, {3, 3}, {1, 1}), kelErrNullPtr);
  EXPECT_EQ(keliMorphGrayInit_32f_C1R(spec, {4, 4}, values, {3, 0}, {1, 1}), kelErrSize);
  for (const KelPoint anchor : {KelPoint{-1, 0}, {3, 0}, {0, -1}, {0, 3}}) {
    EXPECT_EQ(keliMorphGrayInit_32f_C1R(spec, {4, 4}, values, {3, 3}, anchor), kelErrAnchor);
  }
  ASSERT_EQ(keliMorphGrayInit_32f_C1R(spec, {4, 4}, values, {3, 3}, {1, 1}), kelOk);

  const Image<float> image(5, 5), out(5, 5);
  const auto run = [&](int srcStep, int dstStep, KelSize region, int border, const KelMorphGraySpec* with) {
    return keliGrayDilateBorder_32f_C1R(image.at(), srcStep, out.at(), dstStep, region, border, with);
  };
  // Several calls carry a second fault that is reported later, which pins the order: null, empty
  // region, steps, border, in place, and last a region beyond the 4 x 4 of the record.
  EXPECT_EQ(run(20, 20, {0, 4}, 1, nullptr), kelErrNullPtr);
  EXPECT_EQ(run(20, 20, {0, 4}, 1, spec), kelErrSize);
  EXPECT_EQ(run(20, 15, {4, 4}, 0, spec), kelErrStep);
  EXPECT_EQ(run(20, 20, {1 << 30, 4}, 1, spec), kelErrStep);
  EXPECT_EQ(run(18, 20, {4, 4}, 0, spec), kelErrStepMultiple);
  for (const int border : {0, 3, 6, 17, 240}) EXPECT_EQ(run(20, 20, {5, 4}, border, spec), kelErrBadArg);
  EXPECT_EQ(keliGrayErodeBorder_32f_C1R(out.at(), 20, out.at(), 20, {5, 4}, 1, spec), kelErrInPlace);
  EXPECT_EQ(run(20, 20, {5, 4}, 1, spec), kelErrSize);
  EXPECT_EQ(run(20, 20, {4, 5}, 1, spec), kelErrSize);
}

}  // namespace
}  // namespace kel::morphology
