/*
 * Compares searches for the minimum and maximum and their places with a plain scan in reading
 * order. One set of functions takes a channel counted from 1, in some forms a mask, and lets
 * outputs be null; it is run with all 16 choices of outputs on images of many widths. The other
 * set searches three channels at once and is checked by the same scan, one channel at a time.
 * Fixed inputs cover NaNs, rows far apart and searches in plain ranges.
 */
#include <array>
#include <cmath>
#include <limits>

#include "statistics/extrema_searches.h"
#include "statistics/form.h"
#include "support/traps.h"

namespace kel::statistics {
namespace {

using test::Form;
using test::Image;

// The defaults matter: when a mask selects nothing, the outputs asked for must hold 0 and (0, 0).
struct Extremum {
  float value = 0;
  KelPoint place = {0, 0};
};

// What a scan in reading order finds, both extremes and whether there is a pixel at all.
template <class F, class T>
std::pair<std::array<Extremum, 2>, bool> scan(const Image<T>& image, const Image<uint8_t>& mask, int channel) {
  std::array<Extremum, 2> found;
  bool any = false;
  for (int y = 0; y < image.height; ++y) {
    for (int x = 0; x < image.width; ++x) {
      // Forms without a mask do not read it, so a caller may then pass one of any size.
      if (Form<F>::masked && mask.get(x, y) == 0) continue;
      const auto v = float(image.get(x, y, channel - 1));
      // The first pixel sets both extremes, and strict comparisons keep the earliest of equal
      // values. A NaN in first place would stay for good, as comparisons with it fail.
      if (!any || v < found[0].value) found[0] = {v, {x, y}};
      if (!any || v > found[1].value) found[1] = {v, {x, y}};
      any = true;
    }
  }
  return {found, any};
}

// Asks for every combination of outputs.
template <class F, class T> void compare(F f, const Image<T>& image, const Image<uint8_t>& mask, int channel) {
  const auto [expected, any] = scan<F>(image, mask, channel);
  // Bits 1 and 2 ask for the low and high value, 4 and 8 for their places. With wanted = 6 the
  // high value and the low place are filled, while the other two must keep -1 and -2.
  for (int wanted = 0; wanted < 16; ++wanted) {
    float values[2] = {-1, -1};
    KelPoint places[2] = {{-2, -2}, {-2, -2}};
    KelResult result;
    {
      const test::Traps traps;
      result =
          Form<F>::call(f, image, mask, channel, wanted & 1 ? &values[0] : nullptr, wanted & 2 ? &values[1] : nullptr,
                        wanted & 4 ? &places[0] : nullptr, wanted & 8 ? &places[1] : nullptr);
    }
    SCOPED_TRACE(testing::Message() << image.width << " x " << image.height << ", channel " << channel << ", outputs "
                                    << wanted);
    // Only masked forms warn, on an empty selection or when no output is asked for; the others
    // return kelOk even for wanted = 0.
    ASSERT_EQ(result, Form<F>::masked && (!any || wanted == 0) ? kelWarnNothingComputed : kelOk);
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(values[i], wanted & 1 << i ? expected[i].value : -1);
      ASSERT_EQ(places[i].x, wanted & 4 << i ? expected[i].place.x : -2);
      ASSERT_EQ(places[i].y, wanted & 4 << i ? expected[i].place.y : -2);
    }
  }
}

template <class F> void checkExtrema(F f) {
  using T = typename Form<F>::Type;
  using Limits = std::numeric_limits<T>;
  constexpr int channels = Form<F>::channels;
  for (int width = 1; width <= 70; width += test::kSanitized ? 7 : 1) {
    const int height = 1 + width % 6;
    // The gap is a multiple of the element's size, as steps that split elements are refused.
    Image<T> image(width, height, channels, {.gap = int(sizeof(T)) * (width % 3), .shift = width % 5});
    Image<uint8_t> mask(width, height);
    const auto check = [&] {
      for (int channel = 1; channel <= channels; ++channel) compare(f, image, mask, channel);
    };
    test::selectSome(mask);
    image.randomize(uint32_t(width));
    check();
    image.fill([&](int x, int y, int c) { return (x * 3 + y * 5 + c) % 4; });  // many ties
    check();
    for (const bool highest : {false, true}) {
      const T limit = Limits::has_infinity ? T(highest ? INFINITY : -INFINITY)
                      : highest            ? Limits::max()
                                           : Limits::min();
      // With all pixels at the limit, a search that starts from that limit and takes only better
      // values would find no place, yet the first pixel examined is expected.
      image.fill([&](int, int, int) { return limit; });
      check();
    }
    // Leaves the masked forms nothing to examine, and after that just the very last pixel, which
    // is then both extremes.
    mask.fill([](int, int, int) { return 0; });
    check();
    mask.set(width - 1, height - 1, 1);
    check();
  }
}

TEST(Extrema, EveryFormAndEveryCombinationOfOutputs) {
  checkExtrema(keliMinMaxIndx_8u_C1R);
  checkExtrema(keliMinMaxIndx_8u_C3CR);
  checkExtrema(keliMinMaxIndx_8u_C1MR);
  checkExtrema(keliMinMaxIndx_8u_C3CMR);
  checkExtrema(keliMinMaxIndx_16u_C1R);
  checkExtrema(keliMinMaxIndx_16u_C3CR);
  checkExtrema(keliMinMaxIndx_16u_C1MR);
  checkExtrema(keliMinMaxIndx_16u_C3CMR);
  checkExtrema(keliMinMaxIndx_32f_C1R);
  checkExtrema(keliMinMaxIndx_32f_C3CR);
  checkExtrema(keliMinMaxIndx_32f_C1MR);
  checkExtrema(keliMinMaxIndx_32f_C3CMR);
}

TEST(Extrema, NotANumber) {
  float image[] = {NAN, 2, NAN, NAN, NAN, 1, NAN, NAN, NAN};
  float low, high;
  KelPoint lowest, highest;
  EXPECT_EQ(keliMinMaxIndx_32f_C1R(image, 36, {9, 1}, &low, &high, &lowest, &highest), kelOk);
  EXPECT_EQ(low, 1);
  EXPECT_EQ(high, 2);
  EXPECT_EQ(lowest.x, 5);
  EXPECT_EQ(highest.x, 1);

  // Nothing but NaNs: nowhere.
  EXPECT_EQ(keliMinMaxIndx_32f_C1R(image + 6, 12, {3, 1}, &low, &high, &lowest, &highest), kelOk);
  // Here x = -1 tells that there is no place; y is 0 as for a real one in this row.
  EXPECT_EQ(lowest.x, -1);
  EXPECT_EQ(lowest.y, 0);
  EXPECT_EQ(highest.x, -1);
  EXPECT_EQ(highest.y, 0);
  // Only who asks for the values too learns this.
  EXPECT_EQ(keliMinMaxIndx_32f_C1R(image + 6, 12, {3, 1}, nullptr, nullptr, &lowest, &highest), kelOk);
  EXPECT_EQ(lowest.x, 0);
  EXPECT_EQ(highest.x, 0);
}

TEST(Extrema, RowsBeyondTwoGigabytes) {
  constexpr int rows = 5;
  const test::FarRows<uint8_t> image(rows);
  // In the last row, four steps from the first, so a wrong offset would miss it.
  image.row(4)[2] = 9;
  KelPoint highest;
  float high;
  EXPECT_EQ(keliMinMaxIndx_8u_C1R(image.row(0), image.step, {3, rows}, nullptr, &high, nullptr, &highest), kelOk);
  EXPECT_EQ(high, 9);
  EXPECT_EQ(highest.x, 2);
  EXPECT_EQ(highest.y, 4);
}

// Index 0 is the minimum and 1 the maximum, as in the array from scan, so one i addresses both.
template <class T> struct ChannelSearches {
  KelResult (*minMax)(const T*, int, KelSize, T*, T*);
  KelResult (*value[2])(const T*, int, KelSize, T*);
  KelResult (*valueAndPlace[2])(const T*, int, KelSize, T*, uint32_t*, uint32_t*);
};
// A macro, since the type is part of the function names. The order must follow the members of
// ChannelSearches.
#define SEARCHES(type)                                                                                             \
  {                                                                                                                \
    MinMax_##type##_C3CR, {Min_##type##_C3CR, Max_##type##_C3CR}, { MinIndx_##type##_C3CR, MaxIndx_##type##_C3CR } \
  }

template <class T> void checkChannels(const ChannelSearches<T>& find) {
  for (int width = 1; width < 40; ++width) {
    Image<T> image(width, 3, 3, {.gap = int(sizeof(T)), .shift = width % 3});
    image.randomize(uint32_t(width), 1, 200);
    // Channels count from 0 here, so this is the middle one; for unsigned types its minimum can
    // get no lower.
    image.set(width / 2, 1, 1, 0);  // no search may end while other channels can still find better values
    T both[2][3], value[3], valueAtPlace[3];
    uint32_t x[3], y[3];
    ASSERT_EQ(find.minMax(image.at(), image.step, image.size(), both[0], both[1]), kelOk);
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(find.value[i](image.at(), image.step, image.size(), value), kelOk);
      ASSERT_EQ(find.valueAndPlace[i](image.at(), image.step, image.size(), valueAtPlace, x, y), kelOk);
      for (int c = 0; c < 3; ++c) {
        // The function type just selects a form of three channels without a mask, whatever T is,
        // so the 1 x 1 mask goes unread. scan counts channels from 1, hence c + 1.
        const Extremum found = scan<decltype(&keliMinMaxIndx_8u_C3CR)>(image, Image<uint8_t>(1, 1), c + 1).first[i];
        ASSERT_EQ(both[i][c], found.value) << width;
        ASSERT_EQ(value[c], found.value) << width;
        ASSERT_EQ(valueAtPlace[c], found.value) << width;
        ASSERT_EQ(int(x[c]), found.place.x) << width;
        ASSERT_EQ(int(y[c]), found.place.y) << width;
      }
    }
  }
  const T pixel[3] = {};
  T value[3];
  uint32_t x[3];
  // Unlike the searches with a chosen channel, these refuse a null output.
  EXPECT_EQ(find.minMax(pixel, 3 * sizeof(T), {1, 1}, value, nullptr), kelErrNullPtr);
  EXPECT_EQ(find.valueAndPlace[0](pixel, 3 * sizeof(T), {1, 1}, value, x, nullptr), kelErrNullPtr);
  EXPECT_EQ(find.value[1](pixel, 3 * sizeof(T), {1, 0}, value), kelErrSize);
}

TEST(Extrema, AllChannelsInOnePass) {
  checkChannels<uint8_t>(SEARCHES(8u));
  checkChannels<uint16_t>(SEARCHES(16u));
  checkChannels<float>(SEARCHES(32f));
}

TEST(Extrema, OfRanges) {
  const float values[] = {-3, 7, 2, 7, -9};
  float most = 0;
  uint32_t index = 9;
  EXPECT_EQ(MaxIndxVector_32f(values, 5, &most, &index), kelOk);
  EXPECT_EQ(most, 7);
  EXPECT_EQ(index, 1u);
  // A single negative value: a maximum that started from 0 would be wrong.
  EXPECT_EQ(MaxVector_32f(values + 4, 1, &most), kelOk);
  EXPECT_EQ(most, -9);
  EXPECT_EQ(MaxVector_32f(values, 0, &most), kelErrSize);
  EXPECT_EQ(MaxIndxVector_32f(values, 0, nullptr, &index), kelErrNullPtr);

  const float block[] = {1, -0.0f, NAN, 0, NAN};
  // The results fit a comparison of bits, not of numbers: NaN matches the NaN at 2, and 0 passes
  // over the -0.0f at 1 and is found at 3.
  EXPECT_EQ(BlockFindValueIndex_32f(block, &block[4]), 2u);
  EXPECT_EQ(BlockFindValueIndex_32f(block, &block[3]), 3u);
}

}  // namespace
}  // namespace kel::statistics
