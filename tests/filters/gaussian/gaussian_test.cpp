/*
 * Compares the library's Gaussian filters bit by bit with a slow twin written out here, then
 * checks their argument errors, rounding and saturation, and rows that lie far apart. The twin,
 * plainFilter, filters rows and then columns; rowSum and columnSum add the products in the order
 * the library is expected to use, because float addition gives other last bits in another order.
 * The template check draws random images, kernels and borders, prepares a spec through one of the
 * interfaces and runs the filter into a separate image and then in place. Sizes come first, then
 * memory, then init, then the filter.
 */
#include <cfenv>
#include <cmath>
#include <vector>

#include "filters/gaussian/gaussian_spec.h"
#include "kelcv/filters.h"
#include "support/border.h"

namespace kel::filters {
namespace {

using test::Image;

// --- The filter's twin: one value at a time, every addition in its place ---

// The products of pairs from the outermost to the innermost, and last that of the centre.
using Terms = std::vector<float>;

// Value i of a piece of n values, which lie in the middle of a row or at a made end of it.
template <class T> float rowSum(const Terms& t, int channels, int64_t i, int64_t n, bool atEnd) {
  // The terms number r + 1: t[0] belongs to the outermost pair, t[r - 1] to the innermost and t[r]
  // to the centre.
  const size_t r = t.size() - 1;
  const float centre = t[r];
  if (r == 1) return centre + t[0];
  if (r == 2) {
    // The last n % 4 floats of a piece are added in another order: of 10 values, those with index
    // 8 and 9.
    if (std::is_same_v<T, float> && channels == 1 && i >= n / 4 * 4) return (centre + t[0]) + t[1];
    if (!std::is_same_v<T, float> && channels == 1 && atEnd) return centre + (t[1] + t[0]);
    return (centre + t[1]) + t[0];
  }
  if (r == 3) return (centre + t[2]) + (t[1] + t[0]);

  if (channels == 1) {
    // Starting at +0 loses the sign of a sum of negative zeros, while the sum for three channels
    // starts at t[0] and keeps it. An image of -0.0 tells the two apart.
    float s = 0;
    size_t k = 1;
    if (i < n / 8 * 8) {
      for (; k < r; ++k) s += t[k];
    } else {
      // The values left over from the groups of eight add their terms in fours and the rest from
      // the inside out. With 17 taps r is 8: t[1] to t[4] form one group, then t[7], t[6] and t[5]
      // follow. As k is at least 1, the unsigned j can't wrap below zero.
      for (; k + 4 <= r; k += 4) s += (t[k] + t[k + 2]) + (t[k + 1] + t[k + 3]);
      for (size_t j = r - 1; j >= k; --j) s += t[j];
    }
    return (s + t[0]) + centre;
  }
  float s = t[0];
  size_t k = 1;
  // Blocks of eight terms begin at r = 9, that is 19 taps; with 17 there is none. With 21 taps
  // t[1] to t[8] form a block and t[9] is added singly.
  for (; k + 8 <= r; k += 8) {
    const float* const u = &t[k] - 1;  // u[1] to u[8]
    if (i < n / 4 * 4)
      s = (((s + u[1]) + (u[2] + u[3])) + ((u[4] + u[5]) + u[6])) + (u[7] + u[8]);
    else if (std::is_same_v<T, uint16_t>)
      s = (((s + u[1]) + (u[2] + u[3])) + u[8]) + (((u[4] + u[5]) + u[6]) + u[7]);
    else
      s = s + (((u[2] + u[6]) + (u[4] + u[8])) + ((u[1] + u[5]) + (u[3] + u[7])));
  }
  for (; k < r; ++k) s += t[k];
  return s + centre;
}

// Only 7 taps are added in pairs here; other kernels go from the outermost pair to the centre.
// Unlike in rowSum, the position in the row plays no part.
float columnSum(const Terms& t) {
  if (t.size() == 4) return (t[3] + t[2]) + (t[1] + t[0]);
  float s = t[0];
  for (size_t k = 1; k < t.size(); ++k) s += t[k];
  return s;
}

// Computes the expected image in two passes. The low four bits of border give its kind; 16, 32, 64
// and 128 say that the pixels above, below, left and right are in memory and must be read instead
// of made.
template <class T>
void plainFilter(const Image<T>& image, KelRect region, int border, const T* value, const float* kernel, int taps,
                 Image<T>& out) {
  const int r = taps / 2, width = region.width, channels = image.channels;
  const auto filtered = [&](int x, int y, int c) -> float {
    y = test::plainBorderIndex(y, region.height, border & 15, border & 16, border & 32);
    // A row that consists wholly of the border value isn't filtered, since weights that don't add
    // up to exactly 1 would change it.
    if (y == test::kNoPixel) return float(value[c]);
    const auto pixel = [&](int column) {
      column = test::plainBorderIndex(column, width, border & 15, border & 64, border & 128);
      return float(column == test::kNoPixel ? value[c] : image.get(region.x + column, region.y + y, c));
    };
    Terms terms;
    // The two pixels are added before they are multiplied; two separate products could differ in
    // the last bit.
    for (int d = r; d > 0; --d) terms.push_back((pixel(x - d) + pixel(x + d)) * kernel[r - d]);
    terms.push_back(pixel(x) * kernel[r]);

    // Ends that are made are pieces of their own, unless the row is too short for two.
    const bool isShort = width < 2 * r;
    // With 5 taps and a width of 10, and no pixels in memory at the sides, the pieces are columns
    // 0 to 1, 2 to 7 and 8 to 9. An end in memory joins the middle, and a row narrower than 2 * r
    // is a single piece that doesn't count as an end.
    const int first = isShort || border & 64 ? 0 : r, last = isShort || border & 128 ? width : width - r;
    const int from = x < first ? 0 : x < last ? first : last, to = x < first ? first : x < last ? last : width;
    const bool atEnd = x < first || x >= last;
    // Positions are counted in values rather than pixels and from the start of the piece, because
    // rowSum decides by them which values are left over.
    return rowSum<T>(terms, channels, (x - from) * channels + c, (to - from) * channels, atEnd);
  };
  // Holds r rows above the region and r below it as well, so that the second pass never leaves the
  // vector.
  std::vector<float> rows;
  for (int y = -r; y < region.height + r; ++y)
    for (int x = 0; x < width; ++x)
      for (int c = 0; c < channels; ++c) rows.push_back(filtered(x, y, c));

  out.fill([&](int x, int y, int c) -> T {
    // The stored rows begin at -r, so row(0) is r rows above y and row(r) is y itself.
    const auto row = [&](int i) { return rows[size_t(((y + i) * width + x) * channels + c)]; };
    Terms terms;
    for (int k = 0; k < r; ++k) terms.push_back((row(k) + row(taps - 1 - k)) * kernel[k]);
    terms.push_back(row(r) * kernel[r]);
    const float sum = columnSum(terms);
    if constexpr (std::is_same_v<T, float>) return sum;
    // Signed 16-bit values with 5 taps drop their fraction, so 2.7 becomes 2; the others follow
    // the current rounding mode.
    const float whole = std::is_same_v<T, int16_t> && taps == 5 ? std::trunc(sum) : std::nearbyint(sum);
    // Clamping comes before the conversion, because converting a float beyond the range of an
    // integer type is undefined.
    return T(std::clamp(whole, float(std::numeric_limits<T>::min()), float(std::numeric_limits<T>::max())));
  });
}

// --- The library's filters ---

template <class T>
using FilterL = KelResult (*)(const T*, int64_t, T*, int64_t, KelSizeL, KelBorderKind, const T*, const KelGaussianSpec*,
                              uint8_t*);
template <class T>
using Filter = KelResult (*)(const T*, int, T*, int, KelSize, KelBorderKind, const T*, const uint8_t*, uint8_t*);
// There is no border parameter here: the kind comes from the one given to keliFilterGaussianInit.
// Value is T itself for one channel and a pointer for three.
template <class T, class Value>
using BorderFilter = KelResult (*)(const T*, int, T*, int, KelSize, Value, const uint8_t*, uint8_t*);

template <class T, class Value>
void check(KelDataKind type, int channels, FilterL<T> filterL, Filter<T> filter, BorderFilter<T, Value> borderFilter) {
  constexpr int kernelSizes[] = {3, 3, 5, 5, 7, 7, 9, 11, 13, 17, 19, 21, 35, 37};
  // The seed depends on type and channels alone, so a failing run can be repeated.
  std::mt19937 random(uint32_t(type + channels));
  const auto anyOf = [&](const auto& list) { return list[random() % std::size(list)]; };

  // 60 is the smallest count that still reaches runs 58 and 59 with their special sizes.
  for (int run = 0; run < (test::kSanitized ? 60 : 300); ++run) {
    const int taps = run % 60 == 59 ? (channels == 1 ? 521 : 181) : anyOf(kernelSizes), radius = taps / 2;
    // Long rows are worked on in pieces. At these two widths they lie further apart, if there is room.
    const int width = run % 60 == 58 ? 1280 : run % 60 == 59 ? 128 : 1 + int(random() % (run % 4 ? 12 : 90));
    const int height = 1 + int(random() % (run % 3 ? 6 : 20));
    int border = anyOf(std::vector<int>{kelBorderReplicate, kelBorderMirror, kelBorderConst}) |
                 (run % 5 ? int(random() % 16) << 4 : 0);
    if (run % 25 == 24) border = kelBorderInMem | kelBorderWrap;  // a kind that would be refused if it were needed
    SCOPED_TRACE(testing::Message() << "run " << run << ": " << width << " x " << height << ", " << taps
                                    << " taps, border " << border);

    // Memory beyond the region as far as the filter may look, and no further.
    const KelRect region{border & 64 ? radius : 0, border & 16 ? radius : 0, width, height};
    Image<T> image(region.x + width + (border & 128 ? radius : 0), region.y + height + (border & 32 ? radius : 0),
                   channels, {.shift = int(random() % 2), .atStart = random() % 2 == 0});
    const bool cancelling = std::is_integral_v<T> && run % 2 == 0;
    if (cancelling) {
      const double low = sizeof(T) == 1 ? 200 : 20000;
      image.randomize(uint32_t(run), low, low + 6);
    } else if (run % 10 == 3) {
      image.fill([](int, int, int) { return -0.0f; });  // only some orders of addition keep the sign
    } else {
      image.randomize(uint32_t(run));
    }
    Image<T> expected(width, height, channels), out(width, height, channels, {.gap = 4, .shift = int(random() % 8)});
    const T* const src = image.at(region.x, region.y);
    // A copy of the first pixel serves as border value, so it stays intact when the source is
    // overwritten in place.
    T values[3];
    std::memcpy(values, src, sizeof(T) * size_t(channels));
    const T* value = values;
    const float sigma = std::uniform_real_distribution<float>(0.3f, float(taps) / 3)(random);

    // The three functions take turns.
    int64_t specSizeL, initSizeL, bufferSizeL;
    int specSize, bufferSize;
    const KelSizeL sizeL{width, height};
    ASSERT_EQ(keliFilterGaussianGetSpecSize_L(taps, type, channels, &specSizeL, &initSizeL), kelOk);
    ASSERT_EQ(keliFilterGaussianGetBufferSize_L(sizeL, taps, type, border, channels, &bufferSizeL), kelOk);
    ASSERT_EQ(keliFilterGaussianGetBufferSize(out.size(), taps, type, channels, &specSize, &bufferSize), kelOk);
    // Every third run uses the 64-bit interface; the others share the 32-bit spec and differ in
    // the filter they call. Spec and buffer get just the size reported by the interface in use.
    const bool wide = run % 3 == 0;
    const test::Buffer spec(wide ? specSizeL : specSize, run % 64);
    const test::Buffer buffer(wide ? bufferSizeL : bufferSize, run % 2 ? run % 64 : -1);
    const KelGaussianSpec* inner;
    if (wide) {
      inner = spec.as<KelGaussianSpec>();
      ASSERT_EQ(keliFilterGaussianInit_L(sizeL, taps, sigma, border, type, channels, spec.as<KelGaussianSpec>(),
                                         buffer.data()),
                kelOk);
    } else {
      // The 32-bit spec contains a KelGaussianSpec too. Its weights are the ones the filters work
      // with, so changing them below takes effect in both interfaces.
      inner = reinterpret_cast<const KelGaussianSpec*>(spec.data() + gaussianSpecOffset(taps, type));
      // The 32-bit init refuses an unknown kind even if all four sides are in memory, so it gets
      // the bare flags.
      const int kept = border >= 240 ? 240 : border;
      ASSERT_EQ(keliFilterGaussianInit(out.size(), taps, sigma, kept, type, channels, spec.data(), buffer.data()),
                kelOk);
    }
    // Weights may be replaced only after init, which writes them, and before the twin reads them.
    float* const kernel = gaussianKernel(inner);
    if (cancelling) {
      // Weights that nearly cancel, so that last bits count among integers too.
      kernel[radius] = 0.5f;
      for (int k = 0; k < radius; ++k) {
        kernel[k] = std::uniform_real_distribution<float>(-30, 30)(random);
        // The weights of one pass add up to about 0.5, so a flat 200 ends near 50 after both
        // passes, while single products reach 400 * 30 = 12000. Lost last bits then show up in the
        // small result.
        kernel[radius] -= 2 * kernel[k];
      }
    }
    // The twin must run before the filter works in place, which destroys its source.
    plainFilter(image, region, border, values, kernel, taps, expected);

    const auto filterInto = [&](T* to, int step) {
      if (wide) return filterL(src, image.step, to, step, sizeL, border, value, inner, buffer.data());
      if (run % 3 == 1) return filter(src, image.step, to, step, out.size(), border, value, spec.data(), buffer.data());
      if constexpr (std::is_pointer_v<Value>)
        return borderFilter(src, image.step, to, step, out.size(), value, spec.data(), buffer.data());
      else
        return borderFilter(src, image.step, to, step, out.size(), values[0], spec.data(), buffer.data());
    };
    ASSERT_EQ(filterInto(out.at(), out.step), kelOk);
    ASSERT_TRUE(test::same(expected, out));
    // The filter now has to read the border value before it stores its first pixel.
    value = src;  // which lies in the destination now
    ASSERT_EQ(filterInto(image.at(region.x, region.y), image.step), kelOk);
    out.fill([&](int x, int y, int c) { return image.get(region.x + x, region.y + y, c); });
    ASSERT_TRUE(test::same(expected, out)) << "in place";
  }
}

TEST(Gaussian, MatchesItsTwinToTheBit) {
  check(kelType8u, 1, keliFilterGaussian_8u_C1R_L, keliFilterGaussian_8u_C1R, keliFilterGaussianBorder_8u_C1R);
  check(kelType8u, 3, keliFilterGaussian_8u_C3R_L, keliFilterGaussian_8u_C3R, keliFilterGaussianBorder_8u_C3R);
  check(kelType16u, 1, keliFilterGaussian_16u_C1R_L, keliFilterGaussian_16u_C1R, keliFilterGaussianBorder_16u_C1R);
  check(kelType16u, 3, keliFilterGaussian_16u_C3R_L, keliFilterGaussian_16u_C3R, keliFilterGaussianBorder_16u_C3R);
  check(kelType16s, 1, keliFilterGaussian_16s_C1R_L, keliFilterGaussian_16s_C1R, keliFilterGaussianBorder_16s_C1R);
  check(kelType16s, 3, keliFilterGaussian_16s_C3R_L, keliFilterGaussian_16s_C3R, keliFilterGaussianBorder_16s_C3R);
  check(kelType32f, 1, keliFilterGaussian_32f_C1R_L, keliFilterGaussian_32f_C1R, keliFilterGaussianBorder_32f_C1R);
  check(kelType32f, 3, keliFilterGaussian_32f_C3R_L, keliFilterGaussian_32f_C3R, keliFilterGaussianBorder_32f_C3R);
}

// One fault at a time, and two where it shows which is found first.
TEST(Gaussian, ChecksItsArguments) {
  // 300 bytes are enough for both specs with 3 taps: 10 * 3 + 166 = 196 for integers and 18 * 3 +
  // 162 = 216 for floats.
  uint8_t spec32[300], floatSpec32[300], buffer[6000];
  ASSERT_EQ(keliFilterGaussianInit({5, 2}, 3, 1, kelBorderConst, kelType16s, 3, spec32, buffer), kelOk);
  ASSERT_EQ(keliFilterGaussianInit({5, 2}, 3, 1, kelBorderConst, kelType32f, 3, floatSpec32, buffer), kelOk);
  auto* const spec = reinterpret_cast<KelGaussianSpec*>(spec32 + gaussianSpecOffset(3, kelType16s));
  KelGaussianSpec evenSpec{};
  KelGaussianLegacySpec evenSpec32{};
  evenSpec.kernelSize = evenSpec32.kernelSize = 4;
  // Two rows of 5 pixels with 3 channels: 15 values or 30 bytes each, so a step of 30 leaves no
  // gap, 29 is too short and 31 is no multiple of 2.
  int16_t image[30] = {}, out[30];
  const int16_t value[3] = {};

  struct Call {
    const int16_t* src;
    int64_t srcStep = 30;
    int16_t* dst;
    int64_t dstStep = 30;
    KelSizeL size{5, 2};
    int border = kelBorderMirror;
    const int16_t* value = nullptr;
    const KelGaussianSpec* spec;
    const void* spec32;
    uint8_t* buffer;
  };
  const Call good{.src = image, .dst = out, .spec = spec, .spec32 = spec32, .buffer = buffer};
  // Spoils a copy of the good call and expects the same result from both interfaces. A width
  // beyond 32 bits goes to the 64-bit one alone.
  const auto check = [&](KelResult expected, auto spoil) {
    Call c = good;
    spoil(c);
    EXPECT_EQ(
        keliFilterGaussian_16s_C3R_L(c.src, c.srcStep, c.dst, c.dstStep, c.size, c.border, c.value, c.spec, c.buffer),
        expected);
    if (c.size.width > INT32_MAX) return;
    EXPECT_EQ(keliFilterGaussian_16s_C3R(c.src, int(c.srcStep), c.dst, int(c.dstStep),
                                         {int(c.size.width), int(c.size.height)}, c.border, c.value,
                                         static_cast<const uint8_t*>(c.spec32), c.buffer),
              expected);
  };
  check(kelOk, [](Call&) {});
  check(kelErrNullPtr, [](Call& c) { c.src = nullptr; });
  check(kelErrNullPtr, [](Call& c) { c.dst = nullptr; });
  check(kelErrNullPtr, [](Call& c) { c.spec = nullptr, c.spec32 = nullptr; });
  // The pairs of faults show the order: pointers, steps too short, size, steps that are no
  // multiple of the value size, then the border.
  check(kelErrNullPtr, [](Call& c) { c.buffer = nullptr, c.srcStep = 0; });
  check(kelErrStep, [](Call& c) { c.srcStep = 29; });
  check(kelErrStep, [](Call& c) { c.dstStep = -30, c.size.height = 0; });
  check(kelErrSize, [](Call& c) { c.size.width = 0, c.srcStep = 31; });
  check(kelErrSize, [](Call& c) { c.size.height = -1; });
  check(kelErrStepMultiple, [](Call& c) { c.dstStep = 31, c.border = 2; });
  // One side in memory isn't enough; the other three still need the missing border value.
  check(kelErrNullPtr, [](Call& c) { c.border = kelBorderConst | kelBorderInMemTop; });
  check(kelErrBadArg, [&](Call& c) { c.spec = &evenSpec, c.spec32 = &evenSpec32; });
  // A row of so many pixels has more bytes than 64 bits can count.
  check(kelErrStep, [](Call& c) { c.size.width = INT64_MAX / 6 + 6; });

  // The kernel of floats lies elsewhere.
  EXPECT_EQ(keliFilterGaussian_16s_C3R(image, 30, out, 30, {5, 2}, kelBorderMirror, nullptr, floatSpec32, buffer),
            kelErrDataType);
  EXPECT_EQ(keliFilterGaussianBorder_16s_C3R(image, 0, out, 30, {5, 2}, value, nullptr, buffer), kelErrNullPtr);
  // The spec was initialised with kelBorderConst, so this function needs a value although its
  // caller names no border.
  EXPECT_EQ(keliFilterGaussianBorder_16s_C3R(image, 30, out, 30, {5, 2}, nullptr, spec32, buffer), kelErrNullPtr);

  for (int border = -1; border <= 512; ++border) {
    const int kind = border & 15;
    // From 240 to 255 all sides are in memory and any kind passes. Below that the kind must be 1,
    // 3 or 6, and from 256 on everything is refused.
    const bool accepted = border >= 240 ? border < 256 : border > 0 && (kind == 1 || kind == 3 || kind == 6);
    if (accepted && border > 15) continue;  // there are no pixels around this image
    check(accepted ? kelOk : kelErrBorder, [=](Call& c) { c.border = border, c.value = value; });
  }
}

// Integers follow the caller's rounding, and what is beyond their range is cut off, however far.
TEST(Gaussian, RoundsAndSaturates) {
  alignas(64) uint8_t memory[200], buffer[2000];
  auto* const spec = reinterpret_cast<KelGaussianSpec*>(memory);
  // Filters a single pixel. With sigma 0.1 the outer weights are next to nothing, so the result is
  // the pixel times the centre weight twice, once for rows and once for columns: 10 * 0.5 * 0.5 =
  // 2.5.
  const auto filtered = [&](auto filter, auto pixel, float weight, int taps = 3) {
    EXPECT_EQ(keliFilterGaussianInit_L({1, 1}, taps, 0.1f, kelBorderReplicate, kelType16s, 1, spec, buffer), kelOk);
    // Each call initialises the spec anew, so the weight has to be set after that.
    gaussianKernel(spec)[taps / 2] = weight;
    decltype(pixel) out;
    EXPECT_EQ(filter(&pixel, 4, &out, 4, {1, 1}, kelBorderReplicate, nullptr, spec, buffer), kelOk);
    return int(out);
  };
  EXPECT_EQ(filtered(keliFilterGaussian_16s_C1R_L, int16_t(10), 0.5f), 2) << "2.5 is nearest to an even number";
  EXPECT_EQ(filtered(keliFilterGaussian_16s_C1R_L, int16_t(-14), 0.5f), -4);
  std::fesetround(FE_DOWNWARD);
  EXPECT_EQ(filtered(keliFilterGaussian_16s_C1R_L, int16_t(-10), 0.5f), -3);
  // The rounding mode belongs to the thread and would otherwise last into the following checks.
  std::fesetround(FE_TONEAREST);
  // 1e6 applied twice gives 1e12, which is beyond even a 32-bit integer, so the limit must hold
  // before or during the conversion.
  EXPECT_EQ(filtered(keliFilterGaussian_16s_C1R_L, int16_t(1), 1e6f), INT16_MAX);
  EXPECT_EQ(filtered(keliFilterGaussian_16s_C1R_L, int16_t(1), 1e6f, 5), INT16_MAX);
  EXPECT_EQ(filtered(keliFilterGaussian_16s_C1R_L, int16_t(-1), 1e6f), INT16_MIN);
  EXPECT_EQ(filtered(keliFilterGaussian_16u_C1R_L, uint16_t(1), 1e6f), UINT16_MAX);
  EXPECT_EQ(filtered(keliFilterGaussian_8u_C1R_L, uint8_t(1), 1e6f), UINT8_MAX);
}

TEST(Gaussian, FiltersRowsFarApart) {
  const test::FarRows<uint8_t> image(4);
  for (int y = 0; y < 4; ++y) *image.row(y) = uint8_t(60 * y);
  uint8_t spec[300], buffer[2000];
  // A sigma of 100 makes the three weights nearly equal, so each row becomes the mean of itself
  // and its neighbours.
  ASSERT_EQ(keliFilterGaussianInit({1, 4}, 3, 100, kelBorderReplicate, kelType8u, 1, spec, buffer), kelOk);
  // Source and destination are the same, so row 1 still needs the old row 0: with the new value 20
  // it would become 67 instead of 60.
  ASSERT_EQ(
      keliFilterGaussianBorder_8u_C1R(image.row(0), image.step, image.row(0), image.step, {1, 4}, 0, spec, buffer),
      kelOk);
  // The rows hold 0, 60, 120 and 180. Inner rows keep their value; the edges repeat themselves,
  // giving (0 + 0 + 60) / 3 = 20 and (120 + 180 + 180) / 3 = 160.
  for (int y = 0; y < 4; ++y) EXPECT_EQ(*image.row(y), std::clamp(60 * y, 20, 160));
}

}  // namespace
}  // namespace kel::filters
