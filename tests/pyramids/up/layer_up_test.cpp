/*
 * Enlarges images and compares them with a plain model that computes each new pixel from weights.
 * The model repeats the order of the float operations, as its results must match to the last bit.
 * Each enlargement queries the size of a state, makes the state in a buffer of that size and runs,
 * then runs twice more with source and target in the same memory. Doubling with 1 4 6 4 1 has its
 * own formula and its own test, and known rows pin down both the model and the functions.
 */
#include <vector>

#include "kelcv.h"
#include "pyramids/layer_functions.h"
#include "pyramids/up/spread.h"

namespace kel::pyramids {
namespace {

using test::Image;
using test::kSanitized;
using test::mirrored;

// The functions for one kind of image.
template <class T, int Channels, class StateRecord = KelPyramidUpState, bool Wide = false>
struct Member : test::LayerFunctions<T, Channels, StateRecord, Wide> {
  using Functions = test::LayerFunctions<T, Channels, StateRecord, Wide>;
  using typename Functions::Size, typename Functions::State, typename Functions::Step, typename Functions::TapValue;
  // The number of bytes has the type of a step: int, or int64_t with wide sizes.
  KelResult (*getSize)(Size, float, int, Step*);
  KelResult (*init)(State**, Size, float, const TapValue*, int, int, uint8_t*);

  // Enlarges with a state of exactly the size that the query tells.
  void enlarge(const Image<T>& source, const Image<T>& target, float rate, const std::vector<TapValue>& kernel,
               int misalignment = 0) const {
    // States are made for the size of the target, the larger of the two.
    const Size to{target.width, target.height};
    const int taps = int(kernel.size());
    Step bytes = 0;
    ASSERT_EQ(getSize(to, rate, taps, &bytes), kelOk);
    const test::Buffer buffer(bytes, misalignment);
    State* state = nullptr;
    ASSERT_EQ(init(&state, to, rate, kernel.data(), taps, 2, buffer.data()), kelOk);
    ASSERT_EQ(this->run(source, target, state, test::isMild(kernel)), kelOk);

    // Over the source itself the result is the same.
    Image<T> both(target.width, target.height, Channels);
    // The source moves into the upper left corner of an image as large as the target and is
    // enlarged over itself. A pixel that is overwritten before its last use would show in the
    // result.
    for (int y = 0; y < source.height; ++y)
      std::memcpy(both.at(0, y), source.at(0, y), size_t(source.width * Channels) * sizeof(T));
    ASSERT_EQ(this->function(both.at(), both.step, {source.width, source.height}, both.at(), both.step, to, state),
              kelOk);
    ASSERT_TRUE(test::same(target, both)) << "in place";
    // Now the source sits in the lower right corner, so source and target end at the same pixel
    // instead of beginning at the same one. This catches the opposite order of reading and
    // writing.
    const int left = target.width - source.width, top = target.height - source.height;
    for (int y = 0; y < source.height; ++y)
      std::memcpy(both.at(left, top + y), source.at(0, y), size_t(source.width * Channels) * sizeof(T));
    ASSERT_EQ(
        this->function(both.at(left, top), both.step, {source.width, source.height}, both.at(), both.step, to, state),
        kelOk);
    ASSERT_TRUE(test::same(target, both)) << "from its corner";
  }
};
constexpr Member<uint8_t, 1> k8u{
    {keliPyramidLayerUp_8u_C1R}, keliPyramidLayerUpGetSize_8u_C1R, keliPyramidLayerUpInit_8u_C1R};
constexpr Member<uint8_t, 3> k8u3{
    {keliPyramidLayerUp_8u_C3R}, keliPyramidLayerUpGetSize_8u_C3R, keliPyramidLayerUpInit_8u_C3R};
constexpr Member<uint16_t, 1> k16u{
    {keliPyramidLayerUp_16u_C1R}, keliPyramidLayerUpGetSize_16u_C1R, keliPyramidLayerUpInit_16u_C1R};
constexpr Member<uint16_t, 3> k16u3{
    {keliPyramidLayerUp_16u_C3R}, keliPyramidLayerUpGetSize_16u_C3R, keliPyramidLayerUpInit_16u_C3R};
constexpr Member<float, 1> k32f{
    {keliPyramidLayerUp_32f_C1R}, keliPyramidLayerUpGetSize_32f_C1R, keliPyramidLayerUpInit_32f_C1R};
constexpr Member<float, 3> k32f3{
    {keliPyramidLayerUp_32f_C3R}, keliPyramidLayerUpGetSize_32f_C3R, keliPyramidLayerUpInit_32f_C3R};
constexpr Member<float, 1, KelPyramidUpStateL, true> k32fL{
    {keliPyramidLayerUp_32f_C1R_L}, keliPyramidLayerUpGetSize_32f_C1R_L, keliPyramidLayerUpInit_32f_C1R_L};

// --- The twin: each old pixel hands its shares to the new ones around it, an axis at a time ---

// The kernel as it is applied: floats with the sum 1, or integers of which 8192 are 1.
template <class T, class KernelTap> std::vector<float> prepared(const std::vector<KernelTap>& kernel) {
  // Summed as floats even for integer taps.
  float sum = 0;
  for (const KernelTap tap : kernel) sum += float(tap);
  std::vector<float> taps;
  // For 3 5 3 the integers are 2234, 3723 and 2234: 16384 * 3 / 11 rounds to 4468 and is halved,
  // 16384 * 5 / 11 rounds to 7447 and is halved downwards. Their sum is 8191, not 8192, which is
  // made up for later by dividing by the sum of the weights. Float taps are multiplied by the
  // reciprocal, as a division could give another last bit.
  for (const KernelTap tap : kernel) {
    if constexpr (std::is_same_v<T, float>)
      taps.push_back(tap * (sum == 0 ? 1 : 1 / sum));
    else
      taps.push_back(sum == 0 ? float(tap) : float(std::floor(std::floor(16384 * double(tap) / sum + 0.5) / 2)));
  }
  return taps;
}

template <class M> struct Twin {
  using T = typename M::Value;
  static constexpr bool isBytes = sizeof(T) == 1, isFloat = std::is_same_v<T, float>;
  std::vector<float> taps;
  float rate;
  // Computed from `taps`, which is declared, and so initialized, before it.
  int half = int(taps.size() / 2);

  // The weight of an old pixel for a new place. If it falls on a place, the weight is a whole tap.
  struct Weight {
    // Wide functions have two parts here, because adding them to a sum one after the other rounds
    // differently from adding them at once.
    float value, rest = 0;  // its sum, added in this order
    bool isWhole, isNone = false;
  };
  Weight weigh(int x, int place) const {
    const float at = float(x) * rate;
    // Mirrored pixels have negative positions, so this needs floor: -1.5 lies behind -2 with the
    // fraction 0.5, where a cast would give -1. `m` is the tap that falls on the place if the
    // kernel is centred on `before`.
    const int before = int(std::floor(at)), m = place - before + half;
    const float fraction = at - float(before);
    // Between two places a pixel reaches one place fewer than it has taps, as each weight mixes
    // two neighbouring taps.
    if (m < (fraction == 0 ? 0 : 1) || m > 2 * half) return {0, 0, false, true};
    if (fraction == 0) return {taps[m], 0, true};
    if (M::isWide) return {taps[m], (taps[m - 1] - taps[m]) * fraction, false};
    // At rate 1.5 pixel 1 stands at 1.5. With the taps 0.25, 0.5, 0.25 it gives place 1 the weight
    // 0.5 * 0.5 + 0.25 * 0.5 = 0.375, and place 2 the same.
    return {taps[m] * (1 - fraction) + taps[m - 1] * fraction, 0, false};
  }
  // What a sum of shares is multiplied by.
  float scale(int place) const {
    float sum = 0;
    // Rates are above 1, so pixels outside this range land too far away to reach the place.
    // Mirrored pixels count like others, and the size of the image doesn't matter.
    for (int x = -half; x <= place + half; ++x) sum = (sum + weigh(x, place).value) + weigh(x, place).rest;
    // Some places are reached by no pixel if the rate is large and the kernel short; they become 0
    // instead of a division by 0.
    return sum == 0 ? 0 : (isBytes ? 32768 : 1) / sum;
  }
  // The mean of a line of old values around a new place, before it is rounded.
  float mean(int place, int size, bool isRow, auto value) const {
    float sum = 0;
    int32_t exactSum = 0;
    // The line goes on by half a kernel at both ends, where `value` supplies the mirrored pixels.
    for (int x = -half; x < size + half; ++x) {
      const Weight w = weigh(x, place);
      if (w.isNone) continue;
      const float v = value(x), weight = w.value + w.rest;
      if (!isBytes)
        sum += v * weight;
      else if (w.isWhole)
        exactSum += int32_t(v) * int32_t(weight);
      else
        exactSum += int32_t(double(v * weight) + (isRow ? 0.5 : 0));
    }
    return (isBytes ? float(exactSum) : sum) * scale(place);
  }

  void fill(const Image<T>& source, Image<T>& result) const {
    // The rows are enlarged first, along with the mirrored ones above and below, so the second
    // pass finds all rows it needs and mirrors nothing itself.
    Image<float> rows(result.width, source.height + 2 * half, M::channels);
    rows.fill([&](int place, int y, int c) {
      const float value = mean(place, source.width, true, [&](int x) {
        return float(source.get(mirrored(x, source.width), mirrored(y - half, source.height), c));
      });
      // Rows of bytes keep 7 bits behind the point: a row of 10 has the mean 10 * 32768, and with
      // 128 added and 8 bits dropped that is 1280 = 10 * 128.
      return isBytes ? float(int32_t(value + 128) >> 8) : value;
    });
    result.fill([&](int x, int place, int c) {
      const float value = mean(place, source.height, false, [&](int y) { return rows.get(x, y + half, c); });
      // The columns multiply by 32768 again, so 10 arrives as 1280 * 32768 = 10 * 2^22, and
      // 2097152 is the half of 2^22 that rounds it. The limit 2^30 keeps the conversion within an
      // int32_t and becomes 256, which is then cut to 255.
      if constexpr (isBytes) return T(std::min(int32_t(std::clamp(value + 2097152, 0.0f, 0x1p30f)) >> 22, 255));
      // Words are cut off rather than rounded, after being brought into their range.
      return isFloat ? T(value) : T(std::clamp(value, 0.0f, 65535.0f));
    });
  }
};

template <class M> void expectEnlarged(const M& member, double low, double high) {
  using T = typename M::Value;
  using Kernel = std::vector<typename M::TapValue>;
  // The fifth kernel sums to 0 and is used without scaling. The last reaches 7 pixels to each
  // side, far beyond the smallest images, so mirroring has to work over several lengths.
  for (const Kernel& kernel : {Kernel{1, 2, 1},
                               {3, 5, 3},
                               {1, 4, 6, 4, 1},
                               {-1, 4, -1},
                               {-1, -2, 6, -2, -1},
                               {-1, 3, 9, 3, -1},
                               {1, 3, 5, 7, 5, 3, 1},
                               {1, 1, 2, 3, 5, 7, 8, 9, 8, 7, 5, 3, 2, 1, 1}}) {
    for (const KelSize size : {KelSize{1, 1}, {1, 5}, {2, 2}, {3, 1}, {4, 3}, {7, 4}, {9, 2}, {16, 6}, {33, 3}}) {
      Image<T> source(size.width, size.height, M::channels, {.gap = 3 * int(sizeof(T)), .shift = 1});
      source.randomize(uint32_t(size.width), low, high);
      if (std::is_same_v<T, float> && size.width > 7) source.set(3, 0, 0, T(INFINITY));  // counts where it reaches
      for (const float rate : {2.0f, 1.01f, 1.5f, 3.3f, 10.0f}) {
        // These have a way of their own.
        if (rate == 2 && kernel.size() == 5 && kernel[0] == 1 && M::channels == 1 && sizeof(T) != 2) continue;
        KelSize least, most;
        keliGetPyramidUpROI(size, &least, &most, rate);
        // Both ends of the range of sizes that one source may become.
        for (const KelSize to : {least, most}) {
          if (kSanitized && to.width * to.height > 600) continue;
          Image<T> expected(to.width, to.height, M::channels);
          Image<T> result(to.width, to.height, M::channels, {.gap = 5 * int(sizeof(T)), .shift = 1});
          Twin<M>{prepared<T>(kernel), rate}.fill(source, expected);
          // The rate, cut to an integer, also shifts the state's buffer, by 1, 2, 3 or 10 bytes.
          member.enlarge(source, result, rate, kernel, int(rate));
          ASSERT_TRUE(test::same(expected, result))
              << size.width << " x " << size.height << ", " << kernel.size() << " taps, rate " << rate;
        }
      }
    }
  }
}

TEST(LayerUp, Bytes) { expectEnlarged(k8u, 0, 255); }
TEST(LayerUp, ColouredBytes) { expectEnlarged(k8u3, 0, 255); }
TEST(LayerUp, Words) { expectEnlarged(k16u, 0, 65535); }
TEST(LayerUp, ColouredWords) { expectEnlarged(k16u3, 0, 65535); }
TEST(LayerUp, Floats) { expectEnlarged(k32f, -1000, 1000); }
TEST(LayerUp, ColouredFloats) { expectEnlarged(k32f3, -1000, 1000); }
TEST(LayerUp, FloatsWithWideSizes) { expectEnlarged(k32fL, -1000, 1000); }

// Floats hold no halves that far out, nor every pixel.
TEST(LayerUp, FarPixelsStandWhereTheyBelong) {
  // The middle tap comes first, then the one beside it; the other side is the same.
  const float taps[] = {0.5f, 0.25f};
  // 18200001 is no float, as floats are 2 apart there. Its true place is 27300001.5, so it reaches
  // one place on each side with 0.5 * 0.5 + 0.25 * 0.5 = 0.375. 18200002 lands on 27300003 exactly
  // and reaches three places.
  const PixelSpread<float, true> odd(18200001, 1.5f, taps, 1), even(18200002, 1.5f, taps, 1);
  EXPECT_EQ(odd.first(), 27300001);
  EXPECT_EQ(odd.last(), 27300002);
  EXPECT_EQ(odd.weight(27300001), 0.375f);
  EXPECT_EQ(even.first(), 27300002);
  EXPECT_EQ(even.last(), 27300004);
}

TEST(LayerUp, KnownRows) {
  struct Case {
    float rate;
    std::vector<int16_t> kernel;
    std::vector<int> row, bytes, words;
  };
  // In the first case place 1 gets 0 with the weight 0.25 and 30 with 0.375: 11.25 / 0.625 = 18.
  // The two kernels of five taps have the same proportions but end differently for bytes: 1 4 6 4
  // 1 repeats the last pixel and gives 30, while 2 8 12 8 2 mirrors and gives (30 + 20) / 2 = 25.
  for (const Case& c : {
           Case{1.5f, {1, 2, 1}, {0, 30, 60, 90}, {0, 18, 42, 60, 78, 78}, {0, 18, 42, 60, 78, 78}},
           {2, {1, 2, 1}, {10, 11}, {10, 11, 11, 11}, {10, 10, 11, 10}},  // 16-bit pixels are rounded down
           {2, {1, 4, 6, 4, 1}, {10, 20, 30}, {13, 15, 20, 25, 29, 30}, {12, 15, 20, 25, 27, 25}},
           {2, {2, 8, 12, 8, 2}, {10, 20, 30}, {13, 15, 20, 25, 28, 25}, {12, 15, 20, 25, 27, 25}},
           {4,
            {1, 2, 1},
            {10, 20, 30},
            {10, 10, 0, 20, 20, 20, 0, 30, 30, 30, 0, 20},
            {10, 10, 0, 20, 20, 20, 0, 30, 30, 30, 0, 20}},
       }) {
    const int from = int(c.row.size()), to = int(c.bytes.size());
    Image<uint8_t> bytes(from, 1), largeBytes(to, 1), expectedBytes(to, 1);
    Image<uint16_t> words(from, 1), largeWords(to, 1), expectedWords(to, 1);
    bytes.fill([&](int x, int, int) { return c.row[x]; });
    words.fill([&](int x, int, int) { return c.row[x]; });
    k8u.enlarge(bytes, largeBytes, c.rate, c.kernel);
    k16u.enlarge(words, largeWords, c.rate, c.kernel);
    EXPECT_TRUE(test::same(expectedBytes.fill([&](int x, int, int) { return c.bytes[x]; }), largeBytes));
    EXPECT_TRUE(test::same(expectedWords.fill([&](int x, int, int) { return c.words[x]; }), largeWords));
  }
}

// Twice the size with 1 4 6 4 1: means by 1 6 1 and 4 4. Behind the last pixel bytes repeat it; so do floats,
// if the image is a single line.
template <class M> void expectDoubled(const M& member, double high) {
  using T = typename M::Value;
  // Each width up to 20 and then a few longer ones, so that rows of many lengths meet every
  // remainder of small blocks.
  for (int width = 1; width < 40; width += width < 20 ? 1 : 7) {
    for (const int height : {1, 2, 3, 6}) {
      Image<T> source(width, height, 1, {.gap = 4, .shift = 1});
      source.randomize(uint32_t(width), 0, high);
      const bool repeats = sizeof(T) == 1 || width == 1 || height == 1;
      // Just the index behind the end may repeat; the one before the start is mirrored in any
      // case.
      const auto old = [&](int i, int n) { return i == n && repeats ? n - 1 : mirrored(i, n); };
      // An image of n pixels may become 2n or 2n - 1 long, so the last new pixel may stand on an
      // old one or behind it.
      for (const int less : {0, 1}) {
        Image<T> expected(2 * width - less, 2 * height - less),
            result(2 * width - less, 2 * height - less, 1, {.gap = 8});
        expected.fill([&](int x, int y, int) {
          double sum = 0;
          for (int v = -1; v <= 1; ++v) {
            for (int u = -1; u <= 1; ++u) {
              // Even places stand on an old pixel and weigh it and its neighbours 1 6 1; odd ones
              // lie between two and weigh them 0 4 4. Place 3 takes half of pixel 1 and half of
              // pixel 2. Either way an axis sums to 8, both to 64.
              const auto weight = [](int place, int d) { return place % 2 == 0 ? d == 0 ? 6 : 1 : d < 0 ? 0 : 4; };
              sum += weight(x, u) * weight(y, v) * source.get(old(x / 2 + u, width), old(y / 2 + v, height));
            }
          }
          return sizeof(T) == 1 ? std::floor((sum + 32) / 64) : sum / 64;
        });
        member.enlarge(source, result, 2, {1, 4, 6, 4, 1});
        // Bytes must match exactly; the floats are computed in another order than here and may
        // differ slightly.
        ASSERT_TRUE(test::same(expected, result, sizeof(T) == 1 ? 0 : 0.001)) << width << " x " << height;
      }
    }
  }
}

TEST(LayerUp, DoubledBytes) { expectDoubled(k8u, 255); }
TEST(LayerUp, DoubledFloats) { expectDoubled(k32f, 1000); }
TEST(LayerUp, DoubledFloatsWithWideSizes) { expectDoubled(k32fL, 1000); }

TEST(LayerUp, LinesOfLargeFloats) {
  for (const KelSize size : {KelSize{3, 1}, {1, 3}, {1, 1}}) {
    Image<float> source(size.width, size.height), result(2 * size.width, 2 * size.height);
    Image<float> expected(result.width, result.height);
    // The weights of one axis sum to 8, and 8 * 2^124 = 2^127 is still a float. With both axes it
    // would be 64 * 2^124 = 2^130, which is infinite, so a line must not gather both factors
    // before it is scaled.
    const auto large = [](int, int, int) { return 0x1p124f; };
    k32f.enlarge(source.fill(large), result, 2, {1, 4, 6, 4, 1});
    EXPECT_TRUE(test::same(expected.fill(large), result));
  }
}

// Sums with a strong kernel are far larger than the white that comes of them.
TEST(LayerUp, WhiteStaysWhite) {
  Image<uint8_t> source(4, 4), result(8, 8), expected(8, 8);
  const auto white = [](int, int, int) { return 255; };
  // The taps sum to 1 and become -32768 and 73728 in units of 8192. White is 255 * 128 = 32640
  // after the rows in the model's scale, and 32640 * 73728 is about 2.4 billion, more than an
  // int32_t holds.
  k8u.enlarge(source.fill(white), result, 2, {-4, 9, -4});
  EXPECT_TRUE(test::same(expected.fill(white), result));
}

}  // namespace
}  // namespace kel::pyramids
