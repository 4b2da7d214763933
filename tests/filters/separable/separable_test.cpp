/*
 * Compares the separable filters with a plain twin that repeats their roundings, so that results
 * can be required to agree to the last bit. `check` draws a kernel, a border and an image, lets
 * `plainFilter` compute the expected output through `rowSum`, `columnSum` and `sumOfTaps`, then
 * prepares a spec and calls the library, a second time in place where source and destination types
 * agree. Shapes and kernels come from one seeded generator, so adding or moving a draw changes the
 * runs after it. The remaining tests cover large and infinite sums, argument checks, the
 * floating-point state and distant rows.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "core/floating_point_state.h"
#include "kelcv/filters.h"
#include "support/border.h"

namespace kel::filters {
namespace {

using test::Image;

// Float and 16-bit unsigned pixels go with float taps, 8-bit and 16-bit signed ones with integer
// taps. This has to match the initialiser that `makeSpec` picks.
template <class Src>
using TapOf = std::conditional_t<std::is_same_v<Src, float> || std::is_same_v<Src, uint16_t>, float, int16_t>;

// The divisor stays 1 for float taps, which have none in the library's interface either.
template <class Src> struct Kernels {
  std::vector<TapOf<Src>> row, column;
  int divisor = 1;
};

// --- The filter's twin: one value at a time, every addition in its place ---

using Terms = std::vector<float>;

// The sum of terms `from` to `to` - 1, added to s: whole groups first, then what is left, from the last one back.
template <class Group> float inGroups(const Terms& t, float s, int from, int to, int size, Group group) {
  // With 11 terms and groups of 8, terms 0 to 7 make one group, then 10, 9 and 8 are added singly.
  // Float addition is not associative, so this order is part of the expected result.
  int k = from;
  for (; k + size <= to; k += size) s = group(s, &t[size_t(k)]);
  for (int i = to - 1; i >= k; --i) s += t[size_t(i)];
  return s;
}
// A group is summed on its own, pairing terms four apart, and only then added to the running sum.
// Moving a parenthesis can change the last bit.
float inEights(const Terms& t, float s, int from, int to) {
  return inGroups(t, s, from, to, 8, [](float sum, const float* u) {
    return sum + (((u[0] + u[4]) + (u[2] + u[6])) + ((u[1] + u[5]) + (u[3] + u[7])));
  });
}
float inOrder(const Terms& t) {
  float s = 0;
  for (const float u : t) s += u;
  return s;
}

// Output x of a row of `width` pixels.
float rowSum(const Terms& t, int channels, bool floats, int64_t width, int64_t x) {
  // The anchor is the lower middle tap: 4 taps have one before it and two beyond it.
  const int taps = int(t.size()), anchor = (taps - 1) / 2, beyond = taps - 1 - anchor;
  if (channels == 4) return inOrder(t);
  if (taps == 3) return (t[0] + t[1]) + t[2];
  if (taps == 5) {
    if (!floats || channels == 3) return ((t[0] + t[1]) + (t[2] + t[3])) + t[4];
    // The outer two pixels on each side, the blocks of four between them and the pixels left after
    // the last block each have an order of their own. In a row of 11, pixels 0, 1, 9 and 10 are
    // outer, 2 to 5 form a block and 6 to 8 are left. Rows narrower than 4 have only outer pixels,
    // so width - 4 is not negative below.
    if (x < 2 || x >= width - 2) return ((t[0] + t[2]) + (t[1] + t[3])) + t[4];
    if (x - 2 < (width - 4) / 4 * 4) return ((t[0] + t[1]) + (t[2] + t[3])) + t[4];
    return ((t[0] + t[1]) + t[4]) + (t[2] + t[3]);
  }
  if (channels == 3) {
    return inGroups(t, 0, 0, taps, 4, [](float s, const float* u) { return ((s + u[0]) + (u[1] + u[2])) + u[3]; });
  }
  // The left edge and the middle are each worked in blocks of eight, whose pixels add their terms
  // in order; the rest add in eights. With 9 taps and 30 pixels, `left` is 4 and too short for a
  // block, `middle` is 22, and so pixels 4 to 19 are in blocks. With 17 taps and 40 pixels, 0 to
  // 31 are.
  const int64_t left = std::min<int64_t>(anchor, width), middle = std::max<int64_t>(width - taps + 1, 0);
  const bool inBlock = x < left ? x < left / 8 * 8 : x < width - beyond && x - left < middle / 8 * 8;
  return inBlock ? inOrder(t) : inEights(t, 0, 0, taps);
}

// Output row y, whose uppermost row is the one at place y % taps of a ring.
float columnSum(const Terms& t, bool floats, int64_t y) {
  const int taps = int(t.size()), top = int(y % taps);
  // Here `floats` speaks of the destination, while in `rowSum` it speaks of the source.
  if (taps == 5 && floats && top == 1) return ((t[0] + t[2]) + (t[1] + t[3])) + t[4];
  if ((taps == 3 || taps == 5) && top != 0) return inOrder(t);
  // The sum is split where the ring wraps. For 9 taps and y = 12, `top` is 3: terms 5 down to 0
  // are added first, then 8 down to 6. With `top` 0 the second part is empty, and three terms add
  // as 2, 1, 0.
  return inEights(t, inEights(t, 0, 0, taps - top), taps - top, taps);
}

// What stands for all pixels of a row of the border value.
template <class Tap> float sumOfTaps(const std::vector<Tap>& kernel, int channels) {
  const Terms t(kernel.begin(), kernel.end());
  const int taps = int(t.size());
  if (std::is_same_v<Tap, float> && channels == 3) return inEights(t, 0, 0, taps);
  if (std::is_same_v<Tap, float> && channels == 4) {
    return inGroups(t, 0, 0, taps, 8, [](float s, const float* u) {
      return s + (((((((u[0] + u[1]) + u[2]) + u[3]) + u[4]) + u[5]) + u[6]) + u[7]);
    });
  }
  // Taps are dealt out to lanes, and the lanes are folded to four and then to one. With one
  // channel and 26 taps, 24 go to the 12 lanes, two in each, and the last two are added in order
  // at the end.
  const int lanes = channels == 1 ? 12 : 8, whole = taps / lanes * lanes;
  float sums[12] = {};
  for (int k = 0; k < whole; ++k) sums[k % lanes] += t[size_t(k)];
  float four[4];
  for (int i = 0; i < 4; ++i) four[i] = channels == 1 ? (sums[i] + sums[4 + i]) + sums[8 + i] : sums[i] + sums[4 + i];
  float sum = (four[0] + four[2]) + (four[1] + four[3]);
  for (int k = whole; k < taps; ++k) sum += t[size_t(k)];
  return sum;
}

// Filters all rows first, including those the column kernel reaches above and below the region,
// then the columns. `region` is the part of `image` to filter. Bits 16, 32, 64 and 128 of `border`
// say that the pixels above, below, left and right of it are real and are to be read.
template <class Src, class Dst>
void plainFilter(const Image<Src>& image, KelRect region, int border, const Src* value, const Kernels<Src>& kernels,
                 Image<Dst>& out) {
  constexpr bool floatTaps = std::is_same_v<TapOf<Src>, float>;
  const int channels = image.channels, kw = int(kernels.row.size()), kh = int(kernels.column.size());
  const int above = (kh - 1) / 2, left = (kw - 1) / 2, width = region.width, height = region.height;
  const float reciprocal = 1 / float(kernels.divisor);
  // The largest absolute row sum per unit of pixel value, which decides below whether order can
  // matter.
  int64_t magnitude = 0;
  for (const auto tap : kernels.row) magnitude += int64_t(std::abs(double(tap)));

  const auto filtered = [&](int x, int y, int c) -> float {
    const bool inMemory = y < 0 ? border & 16 : y >= height && border & 32;
    // A row on a side that lies in memory is read where it is. Any other index is mapped into the
    // region, or to kNoPixel where the border value stands in for the whole row.
    if (!inMemory) y = test::plainBorderIndex(y, height, border & 15, false, false);
    if (y == test::kNoPixel) {
      const float product = sumOfTaps(kernels.row, channels) * float(value[c]);
      if (floatTaps) return product;
      // One channel divides, which rounds once; more channels multiply by a reciprocal that was
      // itself rounded. The two can differ in the last bit.
      return channels == 1 ? product / float(kernels.divisor) : product * reciprocal;
    }
    Terms terms;
    int64_t exact = 0;
    for (int k = 0; k < kw; ++k) {
      const int column = test::plainBorderIndex(x - left + k, width, border & 15, border & 64, border & 128);
      const Src pixel = column == test::kNoPixel ? value[c] : image.get(region.x + column, region.y + y, c);
      terms.push_back(float(kernels.row[size_t(k)]) * float(pixel));
      exact += int64_t(kernels.row[size_t(k)]) * int64_t(pixel);
    }
    // 255 * 65793 = 16777215 = 2^24 - 1, and floats hold all integers up to there, so the order of
    // additions cannot show. Rows of 3 or 5 taps may go beyond that, but their sum is made in
    // integers and rounded once.
    if (std::is_same_v<Src, uint8_t> && (kw == 3 || kw == 5 || magnitude <= 65793)) return float(exact) * reciprocal;
    const float sum = rowSum(terms, channels, std::is_same_v<Src, float>, width, x);
    return floatTaps ? sum : sum * reciprocal;
  };
  std::vector<float> rows(size_t(width * channels * (height + kh)));
  // Row y is stored `above` rows further down, since y starts at -above.
  const auto at = [&](int x, int y, int c) -> float& { return rows[size_t(((y + above) * width + x) * channels + c)]; };
  // This makes height + kh - 1 rows. For a height of 3 and 4 taps, y runs from -1 to 4.
  for (int y = -above; y < height - above + kh - 1; ++y)
    for (int x = 0; x < width; ++x)
      for (int c = 0; c < channels; ++c) at(x, y, c) = filtered(x, y, c);

  out.fill([&](int x, int y, int c) -> Dst {
    Terms terms;
    for (int k = 0; k < kh; ++k) terms.push_back(float(kernels.column[size_t(k)]) * at(x, y - above + k, c));
    float sum = columnSum(terms, std::is_same_v<Dst, float>, y);
    // The second scaling: rows were already multiplied by the reciprocal, so a result is divided
    // by the square of the divisor in all.
    if (!floatTaps) sum *= reciprocal;
    if constexpr (std::is_same_v<Dst, float>) return sum;
    // Clamping comes first because converting a float outside the range of Dst is undefined. The
    // conversion then drops the fraction, so 2.9 becomes 2 and -2.9 becomes -2.
    return Dst(std::clamp(sum, float(std::numeric_limits<Dst>::min()), float(std::numeric_limits<Dst>::max())));
  });
}

// --- The library's filters ---

KelResult makeSpec(const Kernels<uint16_t>& k, KelSize size, KelSeparableSpec* spec) {
  // An overload of its own, because the template below would hand the float taps of 16-bit
  // unsigned pixels to the integer initialiser. Both name one channel and a fixed pixel type, yet
  // `check` uses the specs for other channel counts and types too.
  return keliFilterSeparableInit_32f(k.row.data(), k.column.data(), size, kelType32f, 1, spec);
}
template <class Src> KelResult makeSpec(const Kernels<Src>& k, KelSize size, KelSeparableSpec* spec) {
  if constexpr (std::is_same_v<Src, float>)
    return keliFilterSeparableInit_32f(k.row.data(), k.column.data(), size, kelType32f, 1, spec);
  else
    return keliFilterSeparableInit_16s(k.row.data(), k.column.data(), size, k.divisor, 0, kelType8u, 1, spec);
}

// Kernels whose sums are small, whose sums just fit floats, or whose sums do not. Those of floats leave most results in
// the range of 16 bits.
template <class Src> Kernels<Src> randomKernels(KelSize size, int magnitude, std::mt19937& random) {
  Kernels<Src> kernels;
  const double lowest = random() % 2 ? -0.4 : 0, largest = std::array{7, 500, 32767}[size_t(magnitude)];
  const auto fill = [&](auto& taps, int count) {
    for (int k = 0; k < count; ++k) {
      const double x = std::uniform_real_distribution<double>(lowest, 1)(random);
      // With `lowest` 0 the mean of x is 0.5, so float taps add up to about 1 and keep the
      // brightness.
      taps.push_back(TapOf<Src>(std::is_same_v<TapOf<Src>, float> ? 2 * x / count : x * largest));
    }
  };
  fill(kernels.row, size.width);
  fill(kernels.column, size.height);
  if (std::is_same_v<TapOf<Src>, float>) return kernels;
  // The divisor acts twice, so it is set near the geometric mean of the two tap sums. With taps up
  // to 500 and `lowest` -0.4, the mean tap is 0.3 * 500 = 150, the tap sums are about 150 * width
  // and 150 * height, and the gain is about 1.
  const double sum = (magnitude == 0 ? 2 : magnitude == 1 ? 150 : 10000) * std::sqrt(size.width * size.height);
  kernels.divisor = magnitude > 0 ? int(sum)
                                  : 1 << (random() % 2   ? int(std::log2(sum))
                                          : random() % 2 ? 0
                                                         : int(random() % 31));
  if (random() % 4 == 0) kernels.divisor = -kernels.divisor;
  return kernels;
}

// `Value` is a single border value or a pointer to one per channel. `check` deduces it from the
// function it is given.
template <class Src, class Dst, class Value>
using Filter = KelResult (*)(const Src*, int, Dst*, int, KelSize, KelBorderKind, Value, const KelSeparableSpec*,
                             uint8_t*);
template <class Src, class Dst, class Value>
using FilterL = KelResult (*)(const Src*, int64_t, Dst*, int64_t, KelSizeL, KelBorderKind, Value,
                              const KelSeparableSpec*, uint8_t*);

template <class Src, class Dst, class Value>
void check(int channels, Filter<Src, Dst, Value> filter, FilterL<Src, Dst, Value> filterL) {
  constexpr bool floatTaps = std::is_same_v<TapOf<Src>, float>;
  constexpr int taps[] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 13, 16, 17, 26};
  std::mt19937 random(uint32_t(channels) + sizeof(Src) + 8 * sizeof(Dst));
  const auto anyOf = [&](const auto& list) { return list[random() % std::size(list)]; };

  for (int run = 0; run < (test::kSanitized ? 50 : 300); ++run) {
    // Long rows are worked on in pieces, and those of long kernels in larger ones. At this width they also lie further
    // apart, if there is room.
    const KelSize kernelSize{run % 60 == 47 ? (channels == 1 ? 521 : 181) : anyOf(taps), anyOf(taps)};
    // Three runs in four are at most 12 pixels wide, so that kernels often reach past both ends of
    // a row.
    const int width = run % 60 == 7 || run % 60 == 47 ? 1280 : 1 + int(random() % (run % 4 ? 12 : 70));
    const int height = 1 + int(random() % (run % 3 ? 6 : 20));
    const int kind = anyOf(std::vector<int>{0, kelBorderReplicate, kelBorderMirror, kelBorderConst});
    // Kind 0 means that all four sides lie in memory; the other kinds get a random choice of
    // sides.
    const int border = kind ? kind | int(random() % 16) << 4 : +kelBorderInMem;
    const auto trace = testing::Message() << "run " << run << ": " << width << " x " << height << ", kernel "
                                          << kernelSize.width << " x " << kernelSize.height << ", border " << border;
    SCOPED_TRACE(trace);

    // Memory beyond the region as far as the filter may look, and no further.
    const int left = (kernelSize.width - 1) / 2, right = kernelSize.width / 2;
    const int above = (kernelSize.height - 1) / 2, below = kernelSize.height / 2;
    // In a mirrored row of one pixel, place +k on the right is read at -k, which is real memory if
    // the left side is. A kernel of 4 taps reaches 2 to the right but only 1 to the left, so the
    // left side then needs 2 pixels.
    const bool reflectsRight = width == 1 && kind == kelBorderMirror && !(border & 128);
    const KelRect region{border & 64 ? (reflectsRight ? right : left) : 0, border & 16 ? above : 0, width, height};
    Image<Src> image(region.x + width + (border & 128 ? right : 0), region.y + height + (border & 32 ? below : 0),
                     channels, {.shift = int(random() % 2), .atStart = random() % 2 == 0});
    image.randomize(uint32_t(run));
    const auto kernels = randomKernels<Src>(kernelSize, int(random() % 3), random);
    const Src* const src = image.at(region.x, region.y);
    // The border value is a copy of the region's first pixel, so that the in-place run below can
    // point at the pixel itself and expect the same output.
    Src values[4];
    std::memcpy(values, src, sizeof(Src) * size_t(channels));
    Image<Dst> expected(width, height, channels), out(width, height, channels, {.gap = 4, .shift = int(random() % 8)});
    plainFilter(image, region, border, values, kernels, expected);

    const KelDataKind kernelType = floatTaps ? kelType32f : kelType16s;
    int specSize, bufferSize;
    ASSERT_EQ(keliFilterSeparableGetSpecSize(kernelSize, kernelType, channels, &specSize), kelOk);
    // Asked for 8-bit pixels whatever Src is: the size must serve the other pixel types too.
    ASSERT_EQ(keliFilterSeparableGetBufferSize(out.size(), kernelSize, kelType8u, kernelType, channels, &bufferSize),
              kelOk);
    test::Buffer spec(specSize, run % 64), buffer(bufferSize, run % 2 ? run % 64 : -1);
    ASSERT_EQ(makeSpec(kernels, kernelSize, spec.as<KelSeparableSpec>()), kelOk);

    Value value;
    if constexpr (std::is_pointer_v<Value>)
      value = values;
    else
      value = values[0];
    // Odd runs take the 32-bit function and even ones the `_L` function.
    const KelResult status = run % 2 ? filter(src, image.step, out.at(), out.step, out.size(), border, value,
                                              spec.as<KelSeparableSpec>(), buffer.data())
                                     : filterL(src, image.step, out.at(), out.step, {width, height}, border, value,
                                               spec.as<KelSeparableSpec>(), buffer.data());
    ASSERT_EQ(status, kelOk);
    ASSERT_TRUE(test::same(expected, out));

    if constexpr (std::is_same_v<Src, Dst>) {
      // Now the border value lies in the destination.
      if constexpr (std::is_pointer_v<Value>) value = src;
      // The first output overwrites the pixel that `value` points at, so the filter has to take
      // the border value before it writes.
      ASSERT_EQ(filter(src, image.step, image.at(region.x, region.y), image.step, out.size(), border, value,
                       spec.as<KelSeparableSpec>(), buffer.data()),
                kelOk);
      out.fill([&](int x, int y, int c) { return image.get(region.x + x, region.y + y, c); });
      ASSERT_TRUE(test::same(expected, out)) << "in place";
    }
  }
}

TEST(Separable, MatchesItsTwinToTheBit) {
  check(1, keliFilterSeparable_8u_C1R, keliFilterSeparable_8u_C1R_L);
  check(3, keliFilterSeparable_8u_C3R, keliFilterSeparable_8u_C3R_L);
  check(4, keliFilterSeparable_8u_C4R, keliFilterSeparable_8u_C4R_L);
  // The 8u16s filters are the only ones here whose types differ, so they have no in-place run.
  check(1, keliFilterSeparable_8u16s_C1R, keliFilterSeparable_8u16s_C1R_L);
  check(3, keliFilterSeparable_8u16s_C3R, keliFilterSeparable_8u16s_C3R_L);
  check(4, keliFilterSeparable_8u16s_C4R, keliFilterSeparable_8u16s_C4R_L);
  check(1, keliFilterSeparable_16s_C1R, keliFilterSeparable_16s_C1R_L);
  check(3, keliFilterSeparable_16s_C3R, keliFilterSeparable_16s_C3R_L);
  check(4, keliFilterSeparable_16s_C4R, keliFilterSeparable_16s_C4R_L);
  check(1, keliFilterSeparable_16u_C1R, keliFilterSeparable_16u_C1R_L);
  check(3, keliFilterSeparable_16u_C3R, keliFilterSeparable_16u_C3R_L);
  check(4, keliFilterSeparable_16u_C4R, keliFilterSeparable_16u_C4R_L);
  check(1, keliFilterSeparable_32f_C1R, keliFilterSeparable_32f_C1R_L);
  check(3, keliFilterSeparable_32f_C3R, keliFilterSeparable_32f_C3R_L);
  check(4, keliFilterSeparable_32f_C4R, keliFilterSeparable_32f_C4R_L);
}

// White pixels, and taps just beyond what sums of 16 and 32 bits hold.
TEST(Separable, LeavesLargeSumsToWiderTypes) {
  struct Case {
    std::vector<int16_t> row, column;
    int divisor, expected;
  };
  // First case: 128 * 255 = 32640. Second: a row sums to 127 * 255 = 32385, and three column taps
  // of 32767 would bring that to 3183477885, past 2^31, where two would not. Dividing by 1024
  // twice leaves 3036.001.
  for (const Case& c : {Case{{128}, {1}, 1, 32640}, {{31, 65, 31}, {32767, 32767, 32767}, 1024, 3036}}) {
    Image<uint8_t> image(16, 3, 1);
    image.fill([](int, int, int) { return 255; });
    Image<int16_t> out(16, 3, 1);
    const KelSize size{int(c.row.size()), int(c.column.size())};
    uint8_t memory[200], buffer[2000];
    auto* const spec = reinterpret_cast<KelSeparableSpec*>(memory);
    ASSERT_EQ(keliFilterSeparableInit_16s(c.row.data(), c.column.data(), size, c.divisor, 0, kelType8u, 1, spec),
              kelOk);
    ASSERT_EQ(keliFilterSeparable_8u16s_C1R(image.at(), image.step, out.at(), out.step, {16, 3}, kelBorderReplicate, 0,
                                            spec, buffer),
              kelOk);
    for (int x = 0; x < 16; ++x) EXPECT_EQ(out.get(x, 1), c.expected);
  }
}

TEST(Separable, SaturatesInfiniteSums) {
  const float one = 1;
  const uint16_t pixels[2] = {0, 1};
  uint8_t memory[200], buffer[2000];
  auto* const spec = reinterpret_cast<KelSeparableSpec*>(memory);
  for (const float tap : {INFINITY, -INFINITY}) {
    uint16_t out[2];
    ASSERT_EQ(keliFilterSeparableInit_32f(&tap, &one, {1, 1}, kelType16u, 1, spec), kelOk);
    ASSERT_EQ(keliFilterSeparable_16u_C1R(pixels, 4, out, 4, {2, 1}, kelBorderReplicate, 0, spec, buffer), kelOk);
    // Zero times infinity is not a number, and the filter has to turn that into 0.
    EXPECT_EQ(out[0], 0) << "not a number";
    EXPECT_EQ(out[1], tap > 0 ? 65535 : 0);
  }
}

// One fault at a time, and two where it shows which is found first.
TEST(Separable, ChecksItsArguments) {
  const int16_t taps[] = {1, 2, 1}, value[3] = {};
  const float floatTaps[] = {1, 2, 1};
  uint8_t spec[200], floatSpec[200], buffer[2000];
  auto* const integers = reinterpret_cast<KelSeparableSpec*>(spec);
  auto* const floats = reinterpret_cast<KelSeparableSpec*>(floatSpec);
  ASSERT_EQ(keliFilterSeparableInit_16s(taps, taps, {3, 3}, 4, 0, kelType16s, 3, integers), kelOk);
  ASSERT_EQ(keliFilterSeparableInit_32f(floatTaps, floatTaps, {3, 3}, kelType32f, 3, floats), kelOk);
  int16_t image[30] = {}, out[30];

  // Sizes and steps are 64 bits wide, so that one set of arguments serves both functions.
  struct Call {
    const int16_t* src;
    int64_t srcStep;
    int16_t* dst;
    int64_t dstStep;
    KelSizeL size{5, 2};
    int border = kelBorderMirror;
    const int16_t* value;
    KelSeparableSpec* spec;
    uint8_t* buffer;
  };
  const Call good{
      .src = image, .srcStep = 30, .dst = out, .dstStep = 30, .value = value, .spec = integers, .buffer = buffer};
  // Spoils a copy of the good call and expects the same result from both functions. Sizes that do
  // not fit an int go to the `_L` function alone.
  const auto check = [&](KelResult expected, auto spoil) {
    Call c = good;
    spoil(c);
    EXPECT_EQ(
        keliFilterSeparable_16s_C3R_L(c.src, c.srcStep, c.dst, c.dstStep, c.size, c.border, c.value, c.spec, c.buffer),
        expected);
    if (c.size.width > INT32_MAX) return;
    EXPECT_EQ(keliFilterSeparable_16s_C3R(c.src, int(c.srcStep), c.dst, int(c.dstStep),
                                          {int(c.size.width), int(c.size.height)}, c.border, c.value, c.spec, c.buffer),
              expected);
  };
  check(kelOk, [](Call&) {});
  check(kelErrNullPtr, [](Call& c) { c.src = nullptr; });
  check(kelErrNullPtr, [](Call& c) { c.dst = nullptr; });
  check(kelErrNullPtr, [](Call& c) { c.spec = nullptr; });
  check(kelErrNullPtr, [](Call& c) { c.buffer = nullptr, c.size.width = 0; });
  check(kelErrSize, [](Call& c) { c.size.width = 0, c.value = nullptr; });
  check(kelErrSize, [](Call& c) { c.size.height = -1; });
  // The border value is required even though a mirrored border does not use it, and its absence is
  // found before the bad step.
  check(kelErrNullPtr, [](Call& c) { c.value = nullptr, c.srcStep = 29; });
  check(kelErrStep, [](Call& c) { c.srcStep = 29; });
  check(kelErrStep, [](Call& c) { c.dstStep = -30, c.srcStep = 31; });
  // 31 bytes are enough for a row of 30 but no multiple of a 2-byte pixel. This is found before
  // the taps of the wrong type.
  check(kelErrStepMultiple, [&](Call& c) { c.dstStep = 31, c.spec = floats; });
  // A spec with float taps has no 16-bit kernels, and the filter reports that as a null pointer,
  // ahead of the bad border.
  check(kelErrNullPtr, [&](Call& c) { c.spec = floats, c.border = 0; });
  // A row of so many pixels has more bytes than 64 bits can count.
  check(kelErrStep, [](Call& c) { c.size.width = INT64_MAX / 6 + 6; });

  for (int border = -1; border <= 512; ++border) {
    const int kind = border & 15;
    const bool accepted = border == 240 || (border > 0 && border < 256 && (kind == 1 || kind == 3 || kind == 6));
    if (accepted && border > 15) continue;  // there are no pixels around this image
    check(accepted ? kelOk : kelErrBorder, [=](Call& c) { c.border = border; });
  }
}

// The caller's rounding, flags and exceptions survive, but for the flags that honest work raises.
TEST(Separable, LeavesTheFloatingPointState) {
  const float third = 1.0f / 3, one = 1;
  uint8_t memory[200], buffer[2000];
  auto* const spec = reinterpret_cast<KelSeparableSpec*>(memory);
  ASSERT_EQ(keliFilterSeparableInit_32f(&third, &one, {1, 1}, kelType32f, 1, spec), kelOk);
  const uint32_t before = floatingPointState();
  const auto stateAfter = [&](uint32_t state, float pixel) {
    float out;
    setFloatingPointState(state);
    keliFilterSeparable_32f_C1R(&pixel, 4, &out, 4, {1, 1}, kelBorderReplicate, 0, spec, buffer);
    // The state is read and put back before anything is compared, so that the test framework does
    // not run with unusual rounding or traps.
    const uint32_t after = floatingPointState();
    setFloatingPointState(before);
    return after;
  };
  const uint32_t usual = 0x1F80, inexact = 0x20, downward = 0x2000;
  EXPECT_EQ(stateAfter(usual | downward, third), usual | downward | inexact);
  // 1e-40 is below the smallest normal float, about 1.2e-38. It must leave no flag behind, and in
  // the next call it must not set off the caller's trap.
  EXPECT_EQ(stateAfter(usual, 1e-40f), usual);
  EXPECT_EQ(stateAfter(usual & ~kSubnormalMask, 1e-40f), usual & ~kSubnormalMask);

  // A sum far below all 32-bit integers saturates. Callers with a trap for invalid operations must not fall into it.
  const int16_t lowest = INT16_MIN;
  ASSERT_EQ(keliFilterSeparableInit_16s(&lowest, &lowest, {1, 1}, 1, 0, kelType16s, 1, spec), kelOk);
  for (const uint32_t state : {usual, usual & ~kInvalidMask}) {
    int16_t out = 0;
    setFloatingPointState(state);
    // The row gives (-2^15)^2 = 2^30 and the column makes that -2^45. Powers of two are exact
    // here, so not even the inexact flag may appear.
    keliFilterSeparable_16s_C1R(&lowest, 2, &out, 2, {1, 1}, kelBorderReplicate, 0, spec, buffer);
    const uint32_t after = floatingPointState();
    setFloatingPointState(before);
    EXPECT_EQ(after, state);
    EXPECT_EQ(out, INT16_MIN);
  }
}

TEST(Separable, FiltersRowsFarApart) {
  const test::FarRows<uint8_t> image(4);
  for (int y = 0; y < 4; ++y) *image.row(y) = uint8_t(10 * y);
  const int16_t taps[] = {0, 0, 1};
  uint8_t spec[200], buffer[2000];
  // `taps + 2` is a row kernel of a single 1. The column {0, 0, 1} is not flipped: its last tap
  // weighs the row below, so 0, 10, 20, 30 become 10, 20, 30 and, by replication, 30.
  ASSERT_EQ(keliFilterSeparableInit_16s(taps + 2, taps, {1, 3}, 1, 0, kelType8u, 1,
                                        reinterpret_cast<KelSeparableSpec*>(spec)),
            kelOk);
  ASSERT_EQ(keliFilterSeparable_8u_C1R(image.row(0), image.step, image.row(0), image.step, {1, 4}, kelBorderReplicate,
                                       0, reinterpret_cast<KelSeparableSpec*>(spec), buffer),
            kelOk);
  for (int y = 0; y < 4; ++y) EXPECT_EQ(*image.row(y), std::min(10 * y + 10, 30));
}

}  // namespace
}  // namespace kel::filters
