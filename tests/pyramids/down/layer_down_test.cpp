/*
 * Runs the functions that smooth an image and reduce it by a rate, and compares them with a slow
 * twin that repeats their arithmetic value by value. Member ties together the calls for one pixel
 * type: stateSize measures the buffer, prepare builds the state with it, and run or function uses
 * that state, so the buffer has to outlive it. On the twin's side fillSmoothed produces the values
 * that fillReduced samples, while fillHalved does both steps for one special case. The remaining
 * tests look at zero sums, saturation, very long rows, rows far apart and results that overlap
 * their source.
 */
#include <limits>
#include <vector>

#include "kelcv.h"
#include "pyramids/layer_functions.h"

namespace kel::pyramids {
namespace {

using test::Image;
using test::kSanitized;
using test::mirrored;

// The functions for one kind of image.
template <class T, int Channels, class StateRecord = KelPyramidDownState, bool Wide = false>
struct Member : test::LayerFunctions<T, Channels, StateRecord, Wide> {
  using Functions = test::LayerFunctions<T, Channels, StateRecord, Wide>;
  using typename Functions::Size, typename Functions::State, typename Functions::Step, typename Functions::TapValue;
  KelResult (*getSize)(Size, float, int, Step*, Step*);
  KelResult (*init)(State**, Size, float, const TapValue*, int, int, uint8_t*, uint8_t*);

  State* prepare(KelSize size, float rate, const std::vector<TapValue>& kernel, const test::Buffer& buffer) const {
    State* state = nullptr;
    uint8_t unused;
    // Any status from kelOk upwards is accepted. The braces convert the size to the function's own
    // Size type, which differs for the wide variant.
    EXPECT_GE(
        init(&state, {size.width, size.height}, rate, kernel.data(), int(kernel.size()), 2, buffer.data(), &unused),
        kelOk);
    return state;
  }
  Step stateSize(KelSize size, float rate, int kernelSize) const {
    Step bytes = 0, workBytes = 0;
    EXPECT_EQ(getSize({size.width, size.height}, rate, kernelSize, &bytes, &workBytes), kelOk);
    return bytes;
  }
};
constexpr Member<uint8_t, 1> k8u{
    {keliPyramidLayerDown_8u_C1R}, keliPyramidLayerDownGetSize_8u_C1R, keliPyramidLayerDownInit_8u_C1R};
constexpr Member<uint8_t, 3> k8u3{
    {keliPyramidLayerDown_8u_C3R}, keliPyramidLayerDownGetSize_8u_C3R, keliPyramidLayerDownInit_8u_C3R};
constexpr Member<uint16_t, 1> k16u{
    {keliPyramidLayerDown_16u_C1R}, keliPyramidLayerDownGetSize_16u_C1R, keliPyramidLayerDownInit_16u_C1R};
constexpr Member<uint16_t, 3> k16u3{
    {keliPyramidLayerDown_16u_C3R}, keliPyramidLayerDownGetSize_16u_C3R, keliPyramidLayerDownInit_16u_C3R};
constexpr Member<float, 1> k32f{
    {keliPyramidLayerDown_32f_C1R}, keliPyramidLayerDownGetSize_32f_C1R, keliPyramidLayerDownInit_32f_C1R};
constexpr Member<float, 3> k32f3{
    {keliPyramidLayerDown_32f_C3R}, keliPyramidLayerDownGetSize_32f_C3R, keliPyramidLayerDownInit_32f_C3R};
constexpr Member<float, 1, KelPyramidDownStateL, true> k32fL{
    {keliPyramidLayerDown_32f_C1R_L}, keliPyramidLayerDownGetSize_32f_C1R_L, keliPyramidLayerDownInit_32f_C1R_L};

// --- The twin: the whole image smoothed value by value, then reduced ---

// One value of a float row: x(d) is the pixel d columns away. The order of the sums follows the place.
template <int Channels, class Pixels>
float floatRowSum(const std::vector<float>& t, int width, int value, bool below, Pixels x) {
  // t[0] is the centre tap and t[half] the outermost. Float addition is not associative, so the
  // parentheses below are part of the expected result: for kernels smaller than the image the
  // comparison allows no tolerance. With half = 2 and width = 10, atEnd holds for columns 0, 1, 8
  // and 9.
  const int half = int(t.size()) - 1, column = value / Channels, fromEnd = width - 1 - column, end = 3 * width;
  const bool atEnd = column < half || fromEnd < half;
  const auto p = [&](int d) { return x(-d) + x(d); };
  const auto add = [&](float sum, int from, int to) {  // distances from .. to, up or down
    // The direction follows from the arguments, so a range meant to be empty is not empty: from 3
    // to 4 runs upwards. Callers have to rule that case out themselves.
    for (int d = from; from <= to ? d <= to : d >= to; d += from <= to ? 1 : -1) sum += t[d] * p(d);
    return sum;
  };
  // Adds what the groups of four left over, from the outside inwards: for half = 7 the distances
  // 7, 6 and 5. Without the test, half = 4 would go from 4 up to 5 and read past the taps.
  const auto rest = [&](float sum) { return half % 4 ? add(sum, half, half / 4 * 4 + 1) : sum; };
  if (half == 1) {
    // Borders mirror around the edge pixel without repeating it, so at column 0 x(-1) equals x(1)
    // and the tap can be doubled instead.
    if (Channels == 1)
      return width <= 8 && column == 0 ? (t[1] + t[1]) * x(1) + t[0] * x(0) : t[1] * p(1) + t[0] * x(0);
    if (column == 0 && width <= 8) return (t[1] + t[1]) * x(1) + t[0] * x(0);
    // Only the second and third channels of the last pixel double the tap; its first channel,
    // value end - 3, falls through to the last line.
    if (value >= end - 2) return (t[1] + t[1]) * x(-1) + t[0] * x(0);
    // From value 4 on, whole blocks of twelve values add the left neighbour before the right one.
    // With width = 9, end is 27 and the block covers values 4 to 15.
    if (width >= 9 && value >= 4 && value <= 12 * ((end - 10) / 12) + 3)
      return (t[0] * x(0) + t[1] * x(-1)) + t[1] * x(1);
    return t[1] * p(1) + t[0] * x(0);
  }
  if (half == 2 && Channels == 1) {
    // The products with 0 matter: 0 times infinity is NaN. Column 0 reads column 3 this way,
    // beyond the reach of its taps, and an infinite pixel there must spoil the sum.
    if (column == 0) return (t[0] * x(0) + t[2] * (2 * x(2))) + (t[1] * (2 * x(1)) + 0 * x(3));
    if (column == 1) return (0 * x(-1) + t[1] * p(1)) + (t[0] * x(0) + t[2] * (x(0) + x(2)));
    if (fromEnd == 1) return (t[2] * (x(-2) + x(0)) + t[0] * x(0)) + (t[1] * p(1) + 0 * x(1));
    if (fromEnd == 0) return (0 * x(-3) + t[1] * (2 * x(-1))) + (t[2] * (2 * x(-2)) + t[0] * x(0));
    return t[2] * p(2) + (t[1] * p(1) + t[0] * x(0));
  }
  if (half == 2) {
    const float right = t[1] * x(1) + t[2] * x(2), left = t[1] * x(-1) + t[2] * x(-2);
    if (column == 0 && width == 6) return (right + right) + t[0] * x(0);
    if (fromEnd == 0) return (left + left) + t[0] * x(0);
    // In the mirrored rows below the image the special order stops one value earlier. With width =
    // 10 the values 22 to 25 take it, but only 22 to 24 when below is set.
    const int last = below ? end - 6 : end - 5;
    const bool outwards = width == 6 ? value >= 6 && value <= last : column == 1 || (value >= end - 8 && value <= last);
    return outwards ? (t[0] * x(0) + t[1] * p(1)) + t[2] * p(2) : t[0] * x(0) + (t[1] * p(1) + t[2] * p(2));
  }
  if (Channels == 1) {
    if (atEnd) {
      float sum = t[0] * x(0);
      // Within a group of four the odd distances are added to each other and the even ones
      // likewise, then both to the sum.
      for (int d = 1; d + 3 <= half; d += 4)
        sum += (t[d] * p(d) + t[d + 2] * p(d + 2)) + (t[d + 1] * p(d + 1) + t[d + 3] * p(d + 3));
      return rest(sum);
    }
    // Counts the blocks of four columns that follow the left border. With half = 3 and width = 17
    // there are two, so columns 3 to 10 take the first order and 11 to 13 the second.
    const int m = std::max(4, half), blocks = width >= 2 * half + m ? (width - 2 * half - m) / 4 + 1 : 0;
    const float sum = column < half + 4 * blocks ? ((t[0] * x(0) + t[1] * p(1)) + t[3] * p(3)) + t[2] * p(2)
                                                 : (t[1] * p(1) + t[3] * p(3)) + (t[0] * x(0) + t[2] * p(2));
    // For half = 3 nothing is left to add, and add(sum, 3, 4) would run upwards to a tap that does
    // not exist.
    return half > 3 ? add(sum, half, 4) : sum;
  }
  if (atEnd) return add(t[0] * x(0), 1, half);
  // The bound takes in just the first channel of the last pixel before the border. With half = 3
  // and width = 20 that is value 48; 49 and 50 go through the loop below.
  if (width >= 3 * half + 1 && value <= 3 * (width - half - 1))
    return add(t[0] * x(0) + (t[1] * p(1) + t[2] * p(2)), half, 3);
  float sum = t[0] * x(0);
  for (int d = 1; d + 3 <= half; d += 4)
    sum = t[d + 3] * p(d + 3) + ((t[d + 2] * p(d + 2) + t[d + 1] * p(d + 1)) + (sum + t[d] * p(d)));
  return rest(sum);
}

float floatColumnSum(const std::vector<float>& t, auto x) {
  // Down a column the order depends on the number of taps alone. From seven taps on, the three
  // inner pairs and the centre come first and the others follow outwards one by one.
  const auto p = [&](int d) { return x(-d) + x(d); };
  if (t.size() == 2) return t[1] * p(1) + t[0] * x(0);
  if (t.size() == 3) return t[2] * p(2) + (t[1] * p(1) + t[0] * x(0));
  float sum = (t[1] * p(1) + (t[2] * p(2) + t[3] * p(3))) + t[0] * x(0);
  for (size_t d = 4; d < t.size(); ++d) sum += t[d] * p(int(d));
  return sum;
}

// Taps from the centre outwards, as the arithmetic takes them.
template <class T> std::vector<float> preparedTaps(const std::vector<float>& kernel) {
  // Reversing and skipping half the kernel leaves the centre and the taps before it: {1, 4, 6, 4,
  // 1} gives 6, 4, 1. The other side is taken to be the same.
  std::vector<float> taps(kernel.rbegin() + kernel.size() / 2, kernel.rend());
  float sum = 0;  // of small integers: exact
  for (const float tap : kernel) sum += tap;
  // Multiplying by the rounded reciprocal can differ in the last bit from dividing, for example
  // with a sum of 11.
  for (float& tap : taps) tap *= 1 / sum;
  return taps;
}
template <class T> std::vector<int64_t> preparedTaps(const std::vector<int16_t>& kernel) {
  std::vector<int64_t> taps(kernel.rbegin() + kernel.size() / 2, kernel.rend());
  int64_t sum = 0;
  for (const int tap : kernel) sum += tap;
  // The taps are scaled to a sum of about 8192 for bytes and 4096 for words: {1, 2, 1} becomes
  // 4096 and 2048 for bytes. The sum must not be 0.
  for (int64_t& tap : taps) tap = (tap * 16384 / sum) >> sizeof(T);
  return taps;
}

// Integer images keep three fraction bits here, so a smoothed value is eight times the pixel.
template <class M> using Smoothed = Image<std::conditional_t<std::is_same_v<typename M::Value, float>, float, int32_t>>;

template <class M, class T = typename M::Value>
void fillSmoothed(const Image<T>& source, const std::vector<typename M::TapValue>& kernel, Smoothed<M>& result) {
  constexpr int channels = M::channels;
  constexpr bool isFloat = std::is_same_v<T, float>;
  using Value = std::conditional_t<isFloat, float, int32_t>;
  const auto t = preparedTaps<T>(kernel);
  const int half = int(t.size()) - 1, width = source.width, height = source.height, taps = int(kernel.size());
  const int values = width * channels;
  // A kernel as long as the image is wide or high goes through a simpler arithmetic with its own
  // order of sums and its own rounding.
  const bool small = taps >= width || taps >= height;
  // A byte of 200 in an even area, smoothed with {1, 2, 1}, gives 200 * 8192 >> 8 = 6400 after the
  // rows and 6400 * 8192 >> 15 = 1600 after the columns, which is 8 * 200.
  constexpr int rowShift = sizeof(T) == 1 ? 8 : 10, columnShift = sizeof(T) == 1 ? 15 : 11;
  constexpr int64_t limit = sizeof(T) == 1 ? INT16_MAX : INT32_MAX;

  // The extra half rows above and below hold mirrored source rows, so the column pass can reach
  // half rows either way without a border case.
  Smoothed<M> rows(width, height + 2 * half, channels);
  rows.fill([&](int x, int y, int c) -> Value {
    const auto pixel = [&](int d) { return source.get(mirrored(x + d, width), mirrored(y - half, height), c); };
    if constexpr (isFloat) {
      if (!small) return floatRowSum<channels>(t, width, x * channels + c, y - half >= height, pixel);
      float sum = 0;
      for (int d = -half; d <= half; ++d) sum += t[std::abs(d)] * pixel(d);
      return sum;
    } else {
      int64_t sum = 0;
      // For small images each product is shifted before it is added, otherwise the whole sum once.
      // Shifting rounds down, so the two can differ.
      for (int d = -half; d <= half; ++d) sum += t[std::abs(d)] * pixel(d) >> (small ? rowShift : 0);
      return Value(small ? sum : sum >> rowShift);
    }
  });
  result.fill([&](int x, int y, int c) -> Value {
    const auto row = [&](int d) { return rows.get(x, y + half + d, c); };
    if constexpr (isFloat) {
      if (!small) return floatColumnSum(t, row);
      float sum = 0;
      for (int d = -half; d <= half; ++d) sum += t[std::abs(d)] * row(d);
      return sum;
    } else {
      int64_t exact = 0;
      for (int d = -half; d <= half; ++d) exact += t[std::abs(d)] * row(d);
      // The integer kernels sum in float here, which is inexact above 2^24, so the twin keeps both
      // this sum and the exact one.
      const auto p = [&](int d) { return float(row(-d) + row(d)) * float(t[d]); };
      float sum = float(row(0)) * float(t[0]);
      if (half == 2) {
        sum += p(1) + p(2);
      } else {
        for (int d = 1; d <= half; ++d) sum += p(d);
      }
      // Small images use the exact sum, rounded for one channel and cut off for three. In larger
      // ones the leading values in whole groups of eight are rounded to nearest with halves to
      // even, and the rest by adding a half before the shift. With width = 37 and one channel,
      // values 0 to 31 go the first way and 32 to 36 the second.
      int64_t value;
      if (small)
        value = (exact + (channels == 1 ? 1 << (columnShift - 1) : 0)) >> columnShift;
      else if (x * channels + c < values / 8 * 8)
        value = std::lrint(double(sum) / (1 << columnShift));
      else
        value = ((half <= 2 ? int64_t(sum) : exact) + (1 << (columnShift - 1))) >> columnShift;
      return Value(std::clamp<int64_t>(value, -limit - 1, limit));
    }
  });
}

template <class M, class Value>
void fillReduced(const Image<Value>& smoothed, float rate, Image<typename M::Value>& result) {
  using T = typename M::Value;
  // Drops the three fraction bits, halves upwards: 1604 is 200.5 and becomes 201. Clamping waits
  // until here, so interpolation still sees values beyond black and white.
  const auto toPixel = [](Value v) {
    if constexpr (std::is_same_v<T, float>)
      return v;
    else
      return T(std::clamp<int64_t>((int64_t(v) + 4) >> 3, 0, std::numeric_limits<T>::max()));
  };
  // Both float forms mean the same but round differently, so each kind must keep its own. Integers
  // are interpolated with their fraction bits still in place.
  const auto between = [](Value a, Value b, float f) -> Value {
    if constexpr (M::isWide)
      return a + (b - a) * f;
    else if constexpr (std::is_same_v<T, float>)
      return (1 - f) * a + f * b;
    else
      return Value(float(a) * (1 - f) + float(b) * f + 0.5f);
  };
  const int width = smoothed.width, height = smoothed.height;
  result.fill([&](int x, int y, int c) {
    // Rates this close to 2 pick every second pixel without interpolation. The limit is the last
    // even column or row, 4 for a width of 5.
    if (rate > 1.9999f && rate < 2.0001f)
      return toPixel(smoothed.get(std::min(2 * x, (width - 1) / 2 * 2), std::min(2 * y, (height - 1) / 2 * 2), c));
    const float left = float(x) * rate, top = float(y) * rate;
    const int u = int(left), v = int(top);
    const auto inRow = [&](int row) {
      const Value a = smoothed.get(u, row, c);
      // The last column has no right neighbour, and the last row none below, so the value is taken
      // as it is.
      return u + 1 < width ? between(a, smoothed.get(u + 1, row, c), left - float(u)) : a;
    };
    return toPixel(v + 1 < height ? between(inRow(v), inRow(v + 1), top - float(v)) : inRow(v));
  });
}

// Bytes at rate 2 with five taps have an arithmetic of their own.
void fillHalved(const Image<uint8_t>& source, const std::vector<int16_t>& kernel, Image<uint8_t>& result) {
  const auto t = preparedTaps<uint8_t>(kernel);
  const int width = source.width;
  result.fill([&](int x, int y, int) {
    x = std::min(x, (width - 1) / 2);
    y = std::min(y, (source.height - 1) / 2);
    int64_t product[3] = {}, sum = 0;
    for (int v = -2; v <= 2; ++v) {
      int64_t row = 0;
      for (int u = -2; u <= 2; ++u)
        row += t[std::abs(u)] * source.get(mirrored(2 * x + u, width), mirrored(2 * y + v, source.height));
      // Rows at the same distance above and below share a product, because the cut in the next
      // step applies to each of the three products and not to each row.
      product[std::abs(v)] += t[std::abs(v)] * (row >> 8);
    }
    // Leading columns in whole groups of eight lose the low 16 bits of each product. With width =
    // 37 these are result columns 0 to 15.
    for (const int64_t p : product) sum += x < width / 2 / 8 * 8 ? p >> 16 << 16 : p;
    // The sum has 18 fraction bits. Adding three quarters means that a fraction of a quarter or
    // more already rounds up.
    return std::clamp<int64_t>((sum + (3 << 16)) >> 18, 0, 255);
  });
}

template <class M> void expectSmoothAndReduce(const M& member, double low, double high) {
  using T = typename M::Value;
  using Kernel = std::vector<typename M::TapValue>;
  std::vector<KelSize> sizes{{1, 1}, {1, 4}, {2, 3}, {3, 1}, {4, 2}, {5, 5}, {37, 19}, {70, 21}, {131, 9}, {31, 301}};
  for (int width = 1; width <= 20; width += kSanitized ? 3 : width < 12 ? 1 : 2) {
    // A height of 17 exceeds the longest kernel, fifteen taps, so with enough width the arithmetic
    // for large images is reached by every kernel.
    for (const int height : {6 + width % 4, 17}) sizes.push_back({width, height});
  }
  for (const Kernel& kernel : {Kernel{1, 2, 1},
                               {3, 5, 3},
                               {1, 4, 6, 4, 1},
                               {-1, 3, 9, 3, -1},
                               {-1, -1, 7, -1, -1},
                               {-1, -1, 5, -1, -1},
                               {1, 6, 15, 20, 15, 6, 1},
                               {0, 0, 0, -1, 6, -1, 0, 0, 0},
                               {1, 2, 3, 4, 5, 9, 5, 4, 3, 2, 1},
                               {1, 1, 2, 3, 5, 7, 8, 9, 8, 7, 5, 3, 2, 1, 1}}) {
    const int taps = int(kernel.size());
    for (const KelSize size : sizes) {
      Image<T> source(size.width, size.height, M::channels, {.gap = 3 * int(sizeof(T)), .shift = 1});
      source.randomize(uint32_t(size.width + taps), low, high);
      const bool isHuge = std::is_same_v<T, float> && size.height == 17 && size.width > 3;
      if (isHuge) {  // what becomes infinite depends on the order of sums
        // At column 0 the mirrored neighbours are both 3e38: adding them first overflows, while
        // doubling a tap of 1/4 gives a finite 1.5e38. The infinities at column 3 and its mirror
        // image reach the products with 0 in floatRowSum.
        for (const int x : {1, size.width - 2}) source.set(x, 12, 0, T(3e38));
        for (const int x : {3, size.width - 4}) source.set(x, 4, 0, T(INFINITY));
      }
      Smoothed<M> values(size.width, size.height, M::channels);
      fillSmoothed<M>(source, kernel, values);
      // The first two rates take every second pixel, the other two interpolate.
      for (const float rate : {2.0f, 1.9999999f, 1.01f, 3.3f}) {
        KelSize reduced;
        keliGetPyramidDownROI(size, &reduced, rate);
        Image<T> expected(reduced.width, reduced.height, M::channels);
        Image<T> result(reduced.width, reduced.height, M::channels, {.gap = 5 * int(sizeof(T)), .shift = 1});
        const bool isLarge = taps < size.width && taps < size.height;
        // Only single-channel bytes have the separate halving, and only if the kernel is smaller
        // than the image.
        if constexpr (std::is_same_v<M, Member<uint8_t, 1>>) {
          if (isLarge && taps == 5 && rate > 1.9f && rate < 2.1f)
            fillHalved(source, kernel, expected);
          else
            fillReduced<M>(values, rate, expected);
        } else {
          fillReduced<M>(values, rate, expected);
        }
        const test::Buffer buffer(member.stateSize(size, rate, taps), int(rate));
        auto* const state = member.prepare(size, rate, kernel, buffer);
        ASSERT_EQ(member.run(source, result, state, !isHuge && test::isMild(kernel)), kelOk);
        // Everything has to match exactly except floats in small images, which may be off by
        // 0.001.
        ASSERT_TRUE(test::same(expected, result, std::is_same_v<T, float> && !isLarge ? 0.001 : 0))
            << size.width << " x " << size.height << ", " << taps << " taps, rate " << rate;

        // Over the beginning, the end or the last corner of the source the result is the same.
        if (size.height != 17) continue;
        for (const int top : {0, size.height - 1}) {
          // With top = height - 1 the result starts on the last source row, and the extra rows
          // give it room. The state is used again without being prepared anew.
          Image<T> both(size.width, top + size.height, M::channels);
          both.fill([&](int x, int y, int c) { return source.get(x, y % size.height, c); });
          ASSERT_EQ(member.function(both.at(), both.step, {size.width, size.height}, both.at(0, top), both.step,
                                    {reduced.width, reduced.height}, state),
                    kelOk);
          result.fill([&](int x, int y, int c) { return both.get(x, top + y, c); });
          ASSERT_TRUE(test::same(expected, result, std::is_same_v<T, float> && !isLarge ? 0.001 : 0)) << "over it";
          const int left = size.width - reduced.width, down = size.height - reduced.height;
          // The previous call wrote into the image, so the source has to be restored first. The
          // offsets place the last pixel of the result on the last pixel of the source.
          both.fill([&](int x, int y, int c) { return source.get(x, y % size.height, c); });
          ASSERT_EQ(member.function(both.at(), both.step, {size.width, size.height}, both.at(left, down), both.step,
                                    {reduced.width, reduced.height}, state),
                    kelOk);
          result.fill([&](int x, int y, int c) { return both.get(left + x, down + y, c); });
          ASSERT_TRUE(test::same(expected, result, std::is_same_v<T, float> && !isLarge ? 0.001 : 0))
              << "in its corner";
        }
      }
    }
  }
}

TEST(LayerDown, Bytes) { expectSmoothAndReduce(k8u, 0, 255); }
TEST(LayerDown, ColouredBytes) { expectSmoothAndReduce(k8u3, 0, 255); }
TEST(LayerDown, Words) { expectSmoothAndReduce(k16u, 0, 65535); }
TEST(LayerDown, ColouredWords) { expectSmoothAndReduce(k16u3, 0, 65535); }
TEST(LayerDown, Floats) { expectSmoothAndReduce(k32f, -1000, 1000); }
TEST(LayerDown, ColouredFloats) { expectSmoothAndReduce(k32f3, -1000, 1000); }
TEST(LayerDown, FloatsWithWideSizes) { expectSmoothAndReduce(k32fL, -1000, 1000); }

TEST(LayerDown, KernelsWithoutASumLeaveNothing) {
  Image<uint8_t> source(9, 9), result(5, 5);
  source.randomize(1);
  const test::Buffer buffer(k8u.stateSize({9, 9}, 2, 5));
  // These taps add up to 0, so they cannot be scaled to a sum of one. The run must still succeed
  // and give black.
  ASSERT_EQ(k8u.run(source, result, k8u.prepare({9, 9}, 2, {1, -4, 6, -4, 1}, buffer)), kelOk);
  for (int i = 0; i < 25; ++i) EXPECT_EQ(result.get(i % 5, i / 5), 0);
}

// A white pixel among black ones becomes far brighter than white, and stays that; the one above it far darker than
// black.
TEST(LayerDown, SharpenedWhiteStaysWhite) {
  const auto expectWhite = [](const auto& member, int white) {
    using M = std::decay_t<decltype(member)>;
    Image<typename M::Value> first(9, 9, M::channels), below(9, 9, M::channels);
    first.fill([=](int x, int y, int) { return x == 0 && y == 0 ? white : 0; });
    below.fill([=](int x, int y, int) { return x == 0 && y == 1 ? white : 0; });
    for (const int strength : {4, 40, 4000}) {
      for (const int half : {1, 2, 3}) {
        // The taps add up to 1, so even areas keep their value. Strength 4 with three taps is {-4,
        // 9, -4}: a white corner gives 81 times white, and white one row below gives -8 * 9 = -72
        // times white, as mirroring counts that row twice.
        std::vector<int16_t> kernel(2 * half + 1, int16_t(-strength));
        kernel[half] = int16_t(2 * half * strength + 1);
        for (const float rate : {2.0f, 1.5f}) {
          KelSize size;
          keliGetPyramidDownROI({9, 9}, &size, rate);
          const Image<typename M::Value> result(size.width, size.height, M::channels);
          const test::Buffer buffer(member.stateSize({9, 9}, rate, int(kernel.size())));
          auto* const state = member.prepare({9, 9}, rate, kernel, buffer);
          for (const auto* source : {&first, &below}) {
            ASSERT_EQ(member.run(*source, result, state), kelOk);
            for (int c = 0; c < M::channels; ++c) {
              EXPECT_EQ(result.get(0, 0, c), source == &first ? white : 0)
                  << strength << ", " << kernel.size() << " taps, rate " << rate;
            }
          }
        }
      }
    }
  };
  expectWhite(k8u, 255);
  expectWhite(k8u3, 255);
  expectWhite(k16u, 65535);
  expectWhite(k16u3, 65535);
}

// A rate just above 2 makes a long row a little shorter than half.
TEST(LayerDown, StaysInsideOfShorterResults) {
  const KelSize size{200001, 8};
  const auto expectShorter = [&](const auto& member,
                                 std::vector<typename std::decay_t<decltype(member)>::TapValue> kernel) {
    using T = typename std::decay_t<decltype(member)>::Value;
    Image<T> source(size.width, size.height);
    source.randomize(1, 0, 255);
    const test::Buffer buffer(member.stateSize(size, 2, int(kernel.size())));
    Image<T> half(100001, 4), shorter(100000, 4), expected(100000, 4);
    // One buffer serves both states, so the first run has to finish before the second prepare.
    // Both rates count as 2, hence the shorter result must equal the longer one without its last
    // column.
    ASSERT_EQ(member.run(source, half, member.prepare(size, 2, kernel, buffer)), kelOk);
    ASSERT_EQ(member.run(source, shorter, member.prepare(size, 2.00001f, kernel, buffer)), kelOk);
    EXPECT_TRUE(test::same(expected.fill([&](int x, int y, int) { return half.get(x, y); }), shorter));
  };
  expectShorter(k8u, {1, 2, 1});
  expectShorter(k8u, {1, 4, 6, 4, 1});
  expectShorter(k32f, {1, 4, 6, 4, 1});
}

// Floats hold no fractions that far out. The slope at the end of the row comes out a quarter steeper.
TEST(LayerDown, FarPixelsComeFromWhereTheyBelong) {
  const KelSize size{9000000, 1};
  KelSize reduced;
  keliGetPyramidDownROI(size, &reduced, 1.25f);
  Image<uint8_t> source(size.width, 1), result(reduced.width, 1), expected(reduced.width, 1);
  // The ramp is 0 up to column 8999940 and then climbs by 4 a column to 236, which still fits a
  // byte. Result column x lies at 1.25 * x, hence 5 * x, limited to the last source pixel.
  const int slope = 4 * (size.width - 60);
  source.fill([=](int x, int, int) { return std::max(0, 4 * x - slope); });
  expected.fill([=](int x, int, int) { return std::max(0, std::min(5 * x, 4 * (size.width - 1)) - slope); });
  const test::Buffer buffer(k8u.stateSize(size, 1.25f, 3));
  // The kernel {0, 1, 0} changes nothing, which leaves the interpolation alone to be tested.
  ASSERT_EQ(k8u.run(source, result, k8u.prepare(size, 1.25f, {0, 1, 0}, buffer)), kelOk);
  EXPECT_TRUE(test::same(expected, result));
}

TEST(LayerDown, RowsMayLieFarApart) {
  const test::FarRows<uint8_t> source(6), target(3);
  Image<uint8_t> compact(6, 6), expected(3, 3), result(3, 3);
  compact.randomize(1);
  for (int y = 0; y < 6; ++y)
    for (int x = 0; x < 6; ++x) source.row(y)[x] = compact.get(x, y);
  for (const std::vector<int16_t>& kernel : {std::vector<int16_t>{1, 2, 1}, {1, 4, 6, 4, 1}}) {
    const test::Buffer buffer(k8u.stateSize({6, 6}, 2, int(kernel.size())));
    auto* const state = k8u.prepare({6, 6}, 2, kernel, buffer);
    // The expected image comes from the same function on closely packed rows, so only the handling
    // of the steps is tested here.
    ASSERT_EQ(k8u.run(compact, expected, state), kelOk);
    ASSERT_EQ(k8u.function(source.row(0), source.step, {6, 6}, target.row(0), target.step, {3, 3}, state), kelOk);
    EXPECT_TRUE(test::same(expected, result.fill([&](int x, int y, int) { return target.row(y)[x]; })));
  }
}

}  // namespace
}  // namespace kel::pyramids
