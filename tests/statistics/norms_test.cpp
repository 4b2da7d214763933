// Norms. What is exact is compared with a plain sum; the rest with the same additions, one by one in the order that
// the results are promised for.
#include <algorithm>
#include <bit>
#include <cmath>

#include "statistics/form.h"

namespace kel::statistics {
namespace {

using test::Image;

// Both images and the mask share one size, and the same channel is looked at in both images. The
// mask has a single channel whatever the images have.
template <class T> struct Images {
  Image<T> a, b;
  Image<uint8_t> mask;
  int channel;  // from 0

  // The second image and the mask ask for wider gaps than the first, so a function that walks one
  // of them with another's step reads the wrong pixels. Two whole elements for b keep its step a
  // multiple of the element size if a's is.
  Images(int width, int height, int channels, int channel, test::Layout layout)
      : a(width, height, channels, layout),
        b(width, height, channels, {layout.gap + 2 * int(sizeof(T)), layout.shift, layout.atStart}),
        mask(width, height, 1, {layout.gap + 3, layout.shift, layout.atStart}),
        channel(channel) {}
};

// What a norm is taken of. A relative norm is that of the difference, divided by that of the second image.
enum class Of { image, difference, second };

// Small integers are promoted to int before they are subtracted, so 3 - 5 gives -2 and then 2. A
// float difference is rounded to single precision and keeps its sign, which measure32f needs for
// zeros.
template <class T> double valueAt(const Images<T>& in, Of of, int x, int y) {
  const T a = in.a.get(x, y, in.channel), b = in.b.get(x, y, in.channel);
  if (of == Of::second) return b;
  return of == Of::image ? a : std::is_same_v<T, float> ? float(a - b) : std::abs(a - b);
}

// --- Exact: 8-bit pixels, and 16-bit ones but for L2 ---

double plainMeasure(KelNormKind norm, const auto& in, Of of) {
  // No sum here comes near 2^53, so the order of the additions doesn't matter. For L2 the squares
  // are returned without a root, because a relative norm divides first; Norms::check takes the
  // root.
  double largest = 0, sum = 0, squares = 0;
  for (int y = 0; y < in.a.height; ++y) {
    for (int x = 0; x < in.a.width; ++x) {
      if (in.mask.get(x, y) == 0) continue;
      const double v = valueAt(in, of, x, y);
      largest = std::max(largest, v);
      sum += v;
      squares += v * v;
    }
  }
  return norm == kelNormInf ? largest : norm == kelNormL1 ? sum : squares;
}

// --- Sums of 16-bit squares ---

// Slot i of eight pixels of one channel out of three holds pixel 3 * (i - channel) mod 8.
double squares16u(const Images<uint16_t>& in, Of of, bool relative) {
  // The square of a 16-bit value can need 32 bits and is rounded to a float's 24, so the order of
  // the float additions shows in the result. The sums in d are of whole numbers far below 2^53 and
  // stay exact for the images of checkAll.
  const int width = in.a.width, c = in.channel;
  const bool gray = in.a.channels == 1, image = of == Of::image;
  double d[4] = {};
  for (int y = 0; y < in.a.height; ++y) {
    // The low four bits of the combined addresses are zero only if both rows start at a multiple
    // of 16. Steps may break that from one row to the next, so it is asked anew for each.
    const bool aligned = (uintptr_t(in.a.at(0, y)) | uintptr_t(in.mask.at(0, y))) % 16 == 0;
    int x = 0;
    const auto value = [&](int i) { return in.mask.get(x + i, y) ? valueAt(in, of, x + i, y) : 0.0; };
    const auto s = [&](int i) {
      // Pixel p of channel c is element 3 * p + c, and its slot is that modulo 8. In channel 1,
      // slot 0 holds pixel (3 * -1 + 24) % 8 = 5, which is element 16. Adding 24 keeps the operand
      // from being negative.
      const auto v = float(value(gray ? i : (3 * (i - c) + 24) % 8));
      return v * v;
    };
    const auto add = [&](auto sum) {  // of slots j, j + 4, ...
      for (int j = 0; j < 4; ++j) d[j] += sum(j);
    };
    // Two of the four sums are joined in single precision before they reach a double, which rounds
    // once more than add does.
    const auto addPairs = [&](auto sum, int first) {
      d[first] += sum(0) + sum(2);
      d[first + 1] += sum(1) + sum(3);
    };
    const auto eight = [&](int j) { return s(j) + s(j + 4); };
    if (gray && image) {
      const auto sixteen = [&](int j) { return (s(j) + s(8 + j)) + (s(4 + j) + s(12 + j)); };
      const auto all = [&](int j) {
        return ((s(16 + j) + s(24 + j)) + (s(20 + j) + s(28 + j))) + ((s(4 + j) + s(12 + j)) + (s(j) + s(8 + j)));
      };
      for (; width - x >= 32; x += 32) add(all);
      // One block each of 16, 8 and 4 is enough after the blocks of 32: a row of 31 splits into 16
      // + 8 + 4 and three single pixels. Only the block of 16 depends on the alignment.
      if (width - x >= 16) aligned ? addPairs(sixteen, 2) : add(sixteen), x += 16;
      if (width - x >= 8) add(eight), x += 8;
      if (width - x >= 4) add(s), x += 4;
      for (; x < width; ++x) d[2] += s(0);
    } else if (gray && !relative) {
      for (; width - x >= 16; x += 16) add([&](int j) { return ((s(j) + s(4 + j)) + s(8 + j)) + s(12 + j); });
      if (width - x >= 8) add(eight), x += 8;
      if (width - x >= 4) add(s), x += 4;
      for (; x < width; ++x) d[0] += s(0);
    } else if (gray) {
      // Both parts of a relative norm come here. There is no block of 8: a rest of 11 pixels is
      // taken as 4 + 4 and three single ones.
      for (; width - x >= 16; x += 16) addPairs([&](int j) { return (s(j) + s(4 + j)) + (s(8 + j) + s(12 + j)); }, 0);
      for (; width - x >= 4; x += 4) addPairs(s, 0);
      for (; x < width; ++x) d[0] += s(0);
    } else {
      for (; width - x >= 8; x += 8) image ? add(eight) : addPairs(eight, 0);
      // The rest of an image is squared in single precision and rounded, that of a difference or
      // second image in double precision, where the square is exact.
      for (; x < width; ++x) d[0] += image ? float(value(0)) * float(value(0)) : value(0) * value(0);
    }
  }
  return (d[0] + d[2]) + (d[1] + d[3]);
}

// --- Floats ---

float keep(float m, float v) { return m > v ? m : v; }

// Follows the lanes step by step. The branches differ in the size of the blocks, the lane a pixel
// goes to and the moment when lanes are joined; each of these can change the last bit of a sum, or
// decide whether a NaN survives in a maximum.
double measure32f(KelNormKind norm, const Images<float>& in, Of of, bool relative) {
  const int width = in.a.width, c = in.channel;
  const bool gray = in.a.channels == 1;
  float a[4] = {}, single = 0;
  double d[2] = {};
  // In a maximum the order counts too. keep returns its second argument unless the first is
  // greater, so a NaN replaces the lane, the next value replaces the NaN, and of two equal zeros
  // the later one's sign stays.
  const auto join = [&](float& lane, float v) { lane = norm == kelNormInf ? keep(lane, v) : lane + v; };

  for (int y = 0; y < in.a.height; ++y) {
    int x = 0;
    float b[4] = {};
    // Within a block a masked pixel isn't skipped but joins as zero. For a maximum that matters: a
    // lane that holds NaN becomes 0.
    const auto take = [&](float& lane, int i) {
      const auto v = float(valueAt(in, of, x + i, y));
      join(lane, in.mask.get(x + i, y) == 0 ? 0.0f : norm == kelNormL2 ? v * v : std::fabs(v));
    };
    const auto mergeB = [&] {
      for (int j = 0; j < 4; ++j) join(a[j], b[j]);
    };
    // Here masked pixels are left out altogether, so a NaN in the first lane outlives them.
    const auto takeSingles = [&] {
      for (; x < width; ++x)
        if (in.mask.get(x, y) != 0) take(a[0], 0);
    };

    // Sums start afresh in each row, and d carries them on in double precision. The lanes of a
    // maximum live through the whole image.
    if (norm != kelNormInf) std::fill_n(a, 4, 0.0f);
    if (gray && of == Of::image) {
      for (; width - x >= 8; x += 8)
        for (int j = 0; j < 4; ++j) take(a[j], j), take(b[j], 4 + j);
      // The second set of lanes joins before the rest of the row, but for L2 after it. It starts
      // each row at zero, so for a maximum this wipes a NaN from the first set even if the row has
      // no block of 8.
      if (norm != kelNormL2) mergeB();
      if (width - x >= 4) {
        for (int j = 0; j < 4; ++j) take(a[j], j);
        x += 4;
      }
      takeSingles();
      if (norm == kelNormL2) mergeB();
    } else if (gray) {
      for (; width - x >= 4; x += 4)
        for (int j = 0; j < 4; ++j) take(a[j], j);
      takeSingles();
    } else if (norm == kelNormL1 && of == Of::difference && !relative) {
      // The lane is the element's position modulo 4. In channel 1, pixels 0 to 3 are elements 1,
      // 4, 7 and 10 and go to lanes 1, 0, 3 and 2.
      for (; width - x >= 4; x += 4)
        for (int j = 0; j < 4; ++j) take(a[(3 * j + c) % 4], j);
      takeSingles();
    } else if (norm == kelNormInf && !relative) {
      for (; width - x >= 8; x += 8) {
        // Entry i is 3 * i modulo 8. Lane 2 therefore sees pixel 6 before pixel 2, and a NaN in
        // pixel 6 is lost while one in pixel 2 stays.
        const int order[] = {0, 3, 6, 1, 4, 7, 2, 5};
        for (int i = 0; i < 8; ++i) take(a[i % 4], order[i]);
      }
      for (; x < width; ++x) {
        // Unlike std::fabs, keep(-v, v) leaves a negative zero negative, and the comparison of
        // bits in check would tell them apart.
        const auto v = float(valueAt(in, of, x, y));
        if (in.mask.get(x, y) != 0) single = keep(single, keep(-v, v));
      }
    } else {
      for (; width - x >= 8; x += 8)
        for (int i = 0; i < 8; ++i) take(a[i % 4], i);
      takeSingles();
    }
    d[0] += a[0] + a[2];
    d[1] += a[1] + a[3];
  }
  if (norm != kelNormInf) return float(d[0] + d[1]);
  // The nesting decides which NaN gets through, as only a second argument can pass one on: here
  // the one in a[2], for relative norms the one in a[3], otherwise the one in single.
  if (gray) return keep(keep(a[1], a[3]), keep(a[0], a[2]));
  if (relative) return keep(keep(keep(a[0], a[1]), a[2]), a[3]);
  return keep(keep(keep(a[0], a[2]), keep(a[1], a[3])), single);
}

template <class T> double expectedMeasure(KelNormKind norm, const Images<T>& in, Of of, bool relative) {
  if constexpr (std::is_same_v<T, float>) return measure32f(norm, in, of, relative);
  if constexpr (std::is_same_v<T, uint16_t>)
    if (norm == kelNormL2) return squares16u(in, of, relative);
  return plainMeasure(norm, in, of);
}

// --- Calling them all ---

template <class T> using Norm = KelResult (*)(const T*, int, const uint8_t*, int, KelSize, double*);
template <class T> using NormC3C = KelResult (*)(const T*, int, const uint8_t*, int, KelSize, int, double*);
template <class T> using Pair = KelResult (*)(const T*, int, const T*, int, const uint8_t*, int, KelSize, double*);
template <class T>
using PairC3C = KelResult (*)(const T*, int, const T*, int, const uint8_t*, int, KelSize, int, double*);

// The six functions of one norm and pixel type, for one channel and for one out of three. measure
// calls those that suit the image, and check compares them with the expected values.
template <class T> struct Norms {
  KelNormKind kind;
  Norm<T> norm;
  NormC3C<T> normC3C;
  Pair<T> diff;
  PairC3C<T> diffC3C;
  Pair<T> rel;
  PairC3C<T> relC3C;

  struct Results {
    double image = -1, difference = -1, relative = -1;
    KelResult ofRelative = kelOk;
  };
  Results measure(const Images<T>& in) const {
    const auto &a = in.a, &b = in.b;
    const auto& mask = in.mask;
    const bool gray = a.channels == 1;
    const int coi = in.channel + 1;
    Results r;
    const auto one = [&](auto f, auto... rest) { return f(a.at(), a.step, mask.at(), mask.step, a.size(), rest...); };
    const auto two = [&](auto f, auto... rest) {
      return f(a.at(), a.step, b.at(), b.step, mask.at(), mask.step, a.size(), rest...);
    };
    EXPECT_EQ(gray ? one(norm, &r.image) : one(normC3C, coi, &r.image), kelOk);
    EXPECT_EQ(gray ? two(diff, &r.difference) : two(diffC3C, coi, &r.difference), kelOk);
    // The status is kept rather than checked, because a warning is right when the second image's
    // norm is zero.
    r.ofRelative = gray ? two(rel, &r.relative) : two(relC3C, coi, &r.relative);
    return r;
  }

  void check(const Images<T>& in) const {
    const Results actual = measure(in);
    const auto rooted = [&](double v) { return kind == kelNormL2 ? std::sqrt(v) : v; };
    // Comparing bits tells 0 from -0. Any NaN matches any other here, whatever its sign.
    const auto expect = [](double expected, double actual, const char* of) {
      if (std::isnan(expected) && std::isnan(actual)) return;
      EXPECT_EQ(std::bit_cast<uint64_t>(actual), std::bit_cast<uint64_t>(expected))
          << of << ": " << actual << ", should be " << expected;
    };
    expect(rooted(expectedMeasure(kind, in, Of::image, false)), actual.image, "image");
    expect(rooted(expectedMeasure(kind, in, Of::difference, false)), actual.difference, "difference");

    // The difference is measured again, since a relative norm may add in another order than the
    // plain difference does.
    const double difference = expectedMeasure(kind, in, Of::difference, true),
                 second = expectedMeasure(kind, in, Of::second, true);
    EXPECT_EQ(actual.ofRelative, second == 0 ? kelWarnDivByZero : kelOk);
    // The root is taken of the quotient, not of its parts. With a zero divisor, the last case is
    // left for a difference that is NaN, as it fails both comparisons.
    expect(second != 0       ? rooted(difference / second)
           : difference == 0 ? NAN
           : difference > 0  ? INFINITY
                             : -INFINITY,
           actual.relative, "relative");
  }
};

// The order must be that of the fields of Norms. The functions for differences and relative norms
// have the same types, so the compiler wouldn't notice if they were swapped.
#define NORMS(kind, type)                                                                                              \
  {                                                                                                                    \
    kelNorm##kind, keliNorm_##kind##_##type##_C1MR, keliNorm_##kind##_##type##_C3CMR,                                  \
        keliNormDiff_##kind##_##type##_C1MR, keliNormDiff_##kind##_##type##_C3CMR, keliNormRel_##kind##_##type##_C1MR, \
        keliNormRel_##kind##_##type##_C3CMR                                                                            \
  }
const Norms<uint8_t> kNorms8u[] = {NORMS(Inf, 8u), NORMS(L1, 8u), NORMS(L2, 8u)};
const Norms<uint16_t> kNorms16u[] = {NORMS(Inf, 16u), NORMS(L1, 16u), NORMS(L2, 16u)};
// OfLongSides picks L1 and L2 by their index.
const Norms<float> kNorms32f[] = {NORMS(Inf, 32f), NORMS(L1, 32f), NORMS(L2, 32f)};

// Every way in which a row splits into blocks, with rows that start at multiples of 16 and with others.
template <class T, class Fill> void checkAll(const Norms<T> (&norms)[3], Fill fill) {
  std::mt19937 random(1);
  for (int width = 1; width <= 75; width += test::kSanitized ? 5 : 1) {
    for (const test::Layout layout : {test::Layout{.atStart = true}, {.gap = int(sizeof(T)), .shift = 1}}) {
      // Channels 0 to 2 are those of an image of three; 3 stands for an image with a single
      // channel.
      for (int channel = 0; channel < 4; ++channel) {
        Images<T> in(width, 3, channel == 3 ? 1 : 3, channel % 3, layout);
        in.a.fill([&](int, int, int) { return fill(random); });
        in.b.fill([&](int, int, int) { return fill(random); });
        // About a quarter of the pixels is masked out. The others get a single bit in any place,
        // so a mask tested for one certain bit or for 255 fails.
        in.mask.fill([&](int, int, int) { return random() % 4 == 0 ? 0 : 1 << random() % 8; });
        for (const auto& norm : norms) {
          SCOPED_TRACE(testing::Message() << "norm " << norm.kind << ", width " << width << ", "
                                          << (channel == 3 ? "one channel" : "channel ") << channel + 1);
          norm.check(in);
        }
        if (testing::Test::HasFailure()) return;
      }
    }
  }
}
TEST(Norms, OfBytes) {
  checkAll(kNorms8u, [](auto& random) { return random(); });
}
TEST(Norms, OfWords) {
  checkAll(kNorms16u, [](auto& random) { return random(); });
}
TEST(Norms, OfFloats) {
  // Values of both signs, up to 2^31 in size and scaled down by up to 2^39, make additions round,
  // so that a changed order shows.
  checkAll(kNorms32f, [](auto& random) { return std::ldexp(float(random()) - 0x1p31f, -int(random() % 40)); });
}
// Zeros of both signs, infinities and NaN, which come and go.
TEST(Norms, OfSpecialFloats) {
  checkAll(kNorms32f, [](auto& random) {
    const float special[] = {0.0f, -0.0f, 0.0f, -0.0f, 1.5f, -2.0f, INFINITY, NAN};
    // Half of the draws take only zeros, so three quarters of the pixels are zeros and one in
    // sixteen is NaN.
    return special[random() % (random() % 2 ? 8 : 4)];
  });
}

// An image passed as one row or column: lanes of single precision would lose some of every value.
TEST(Norms, OfLongSides) {
  constexpr int many = 1 << 20;
  for (const KelSize size : {KelSize{many, 1}, {1, many}}) {
    for (const int channels : {1, 3}) {
      Images<float> in(size.width, size.height, channels, channels / 2, {});
      in.a.fill([](int, int, int) { return 200.3f; });
      in.b.fill([](int, int, int) { return 100.1f; });
      in.mask.fill([](int, int, int) { return 1; });
      for (const auto& norm : {kNorms32f[1], kNorms32f[2]}) {
        const auto actual = norm.measure(in);
        // An L1 norm grows with the number of pixels, an L2 norm with its root. In the relative
        // norm the number cancels out.
        const double count = norm.kind == kelNormL1 ? many : std::sqrt(many);
        EXPECT_NEAR(actual.image / count, 200.3, 0.005) << channels << " channels, width " << size.width;
        EXPECT_NEAR(actual.difference / count, 100.2, 0.005) << channels << " channels, width " << size.width;
        EXPECT_NEAR(actual.relative, 100.2 / 100.1, 5e-5) << channels << " channels, width " << size.width;
      }
    }
  }
}

TEST(Norms, RelativeToNothing) {
  const uint8_t none = 0, mask = 1, five = 5;
  const float zero = -0.0f, nan = NAN;
  double norm = 0;
  EXPECT_EQ(keliNormRel_L2_8u_C1MR(&five, 1, &five, 1, &none, 1, {1, 1}, &norm), kelWarnDivByZero);
  // This test alone fixes the bits of the NaN, with its sign set.
  EXPECT_EQ(std::bit_cast<uint64_t>(norm), 0xFFF8000000000000);
  EXPECT_EQ(keliNormRel_Inf_8u_C1MR(&five, 1, &none, 1, &mask, 1, {1, 1}, &norm), kelWarnDivByZero);
  EXPECT_EQ(norm, INFINITY);
  EXPECT_EQ(keliNormRel_L1_32f_C1MR(&nan, 4, &zero, 4, &mask, 1, {1, 1}, &norm), kelWarnDivByZero);
  EXPECT_EQ(norm, -INFINITY);
}

TEST(Norms, FirstFaultDecides) {
  alignas(4) const uint8_t bytes[64] = {}, mask[8] = {};
  const auto* words = reinterpret_cast<const uint16_t*>(bytes);
  const auto* floats = reinterpret_cast<const float*>(bytes);
  const KelSize two{2, 2};
  double norm = -1;
  EXPECT_EQ(keliNorm_L1_8u_C3CMR(bytes, 0, mask, 0, {0, 0}, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliNormDiff_L1_8u_C3CMR(bytes, 0, nullptr, 0, mask, 0, {0, 0}, 0, &norm), kelErrNullPtr);
  EXPECT_EQ(keliNormRel_L1_8u_C3CMR(bytes, 6, bytes, 5, mask, 2, two, 0, &norm), kelErrStep);
  EXPECT_EQ(keliNormRel_L1_8u_C3CMR(bytes, 6, bytes, 6, mask, 2, two, 0, &norm), kelErrChannelOfInterest);
  // A mask's step comes after the image's whole elements, but before those of two images.
  EXPECT_EQ(keliNorm_L1_16u_C1MR(words, 5, mask, 1, two, &norm), kelErrStepMultiple);
  EXPECT_EQ(keliNorm_L1_32f_C1MR(floats, 10, mask, 1, two, &norm), kelErrStepMultiple);
  EXPECT_EQ(keliNormDiff_L1_16u_C1MR(words, 5, words, 4, mask, 1, two, &norm), kelErrStep);
  EXPECT_EQ(keliNormRel_L1_32f_C1MR(floats, 10, floats, 8, mask, 1, two, &norm), kelErrStep);
  EXPECT_EQ(keliNormDiff_L1_16u_C1MR(words, 4, words, 5, mask, 2, two, &norm), kelErrStepMultiple);
  // Rows of 2^32 bytes and more must not pass for short ones.
  EXPECT_EQ(keliNorm_L1_32f_C3CMR(floats, 16, mask, 16, {357913942, 1}, 1, &norm), kelErrStep);
  // The row above takes 357913942 * 3 * 4 = 2^32 + 8 bytes, which would wrap to 8 and seem to fit
  // a step of 16. None of the failed calls may have written a result.
  EXPECT_EQ(norm, -1);
}

TEST(Norms, LargeImages) {
  constexpr int rows = 5, width = 17'000'000;
  const test::FarRows<uint8_t> image(rows);
  uint8_t* const bytes = image.row(0);
  auto* const words = reinterpret_cast<uint16_t*>(bytes);
  auto* const floats = reinterpret_cast<float*>(bytes);
  double norm = 0;

  // The same bytes serve as pixels and as mask. Read as words they are 257, and 64 bytes make 32
  // words or 16 floats.
  for (int y = 0; y < rows; ++y) std::memset(image.row(y), 1, 64);
  EXPECT_EQ(keliNorm_L1_8u_C1MR(bytes, image.step, bytes, image.step, {64, rows}, &norm), kelOk);
  EXPECT_EQ(norm, 64 * rows);
  EXPECT_EQ(keliNorm_L2_16u_C1MR(words, image.step, bytes, image.step, {32, rows}, &norm), kelOk);
  EXPECT_EQ(norm, std::sqrt(32.0 * rows * 257 * 257));
  std::fill_n(reinterpret_cast<float*>(image.row(4)), 16, 3.0f);
  EXPECT_EQ(keliNorm_Inf_32f_C1MR(floats, image.step, bytes, image.step, {16, rows}, &norm), kelOk);
  EXPECT_EQ(norm, 3);

  // A row whose sum exceeds 32 bits.
  std::memset(bytes, 255, width);
  // The sum is 255 * 17,000,000 = 4,335,000,000, just above 2^32 = 4,294,967,296.
  EXPECT_EQ(keliNorm_L1_8u_C1MR(bytes, width, bytes, width, {width, 1}, &norm), kelOk);
  EXPECT_EQ(norm, 255.0 * width);

  // A row of ones behind pixels so bright that single precision loses every one that is added to them. It may lose some
  // million that way, but not all.
  constexpr int many = 1 << 23, bright = 1 << 24;
  std::fill_n(floats, many, 1.0f);
  std::fill_n(floats, 8, float(bright));
  std::memset(image.row(1), 1, many);
  EXPECT_EQ(keliNorm_L1_32f_C1MR(floats, 4 * many, image.row(1), many, {many, 1}, &norm), kelOk);
  // At 2^24 a float can't hold one more, so lanes that are never emptied would lose nearly all of
  // the ones. The tolerance allows for half of them, and for the eight bright pixels that many
  // counts too.
  EXPECT_NEAR(norm, 8.0 * bright + many, many / 2 + 8);
}

}  // namespace
}  // namespace kel::statistics
