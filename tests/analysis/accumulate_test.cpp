/*
 * Compares the library's accumulating functions, which add an image, its square, a product of two
 * images or a weighted share to a sum of floats, with one-line references. sweep makes the images,
 * works out the expectation from the old sum, and then lets the call change that sum in place. The
 * check functions fit the different signatures to it with lambdas that take a Frames, with and
 * without a mask. Two further tests look at unselected pixels under another floating-point mode
 * and at the order of the checks.
 */
#include "core/floating_point_state.h"
#include "kelcv/analysis.h"
#include "support/image.h"

namespace kel::analysis {
namespace {

using test::Image;

constexpr float kAlpha = 0.3f;

// Refers to the images of one pass of sweep, so that functions with different parameters can be
// run through one kind of lambda. A lambda takes from it what its function needs.
template <class T> struct Frames {
  const Image<T>&a, &b;
  const Image<uint8_t>& mask;
  const Image<float>& sum;
};

// Every width and some alignments. Where the mask is 0, the sources hold what must not spread.
template <class T, class Run, class Reference> void sweep(bool masked, Run run, Reference reference) {
  for (int width = 1; width < 20; ++width) {
    const test::Layout layout{.gap = width % 4 * int(sizeof(T)), .shift = width % 3};
    Image<T> a(width, 3, 1, layout), b(width, 3, 1, {.gap = 5 * int(sizeof(T)), .shift = 1});
    Image<uint8_t> mask(width, 3);
    Image<float> sum(width, 3, 1, {.gap = 4, .shift = width % 5});
    a.randomize(1), b.randomize(2), sum.randomize(3);
    // One pixel in three is selected, and by a single bit that moves with x, from 1 to 128. A
    // function that looks at part of the mask's bits would miss some of them.
    mask.fill([](int x, int y, int) { return (x + y) % 3 ? 0 : 1 << x % 8; });
    if constexpr (std::is_same_v<T, float>) {
      for (int x = 0; x < width && masked; ++x) {
        // Times a mask of 0 these would still give NaN, so a sum that blends by multiplying is
        // found out.
        if (!mask.get(x, 0)) a.set(x, 0, x % 2 ? NAN : INFINITY);
      }
    }
    // -0 + 0 is +0, so adding nothing is not the same as leaving a pixel alone.
    sum.set(width - 1, 1, -0.0f);
    Image<float> expected(width, 3);
    // Worked out before the call, which overwrites the sum.
    expected.fill([&](int x, int y, int) {
      const float old = sum.get(x, y);
      return masked && !mask.get(x, y) ? old : reference(old, float(a.get(x, y)), float(b.get(x, y)));
    });
    ASSERT_EQ(run({a, b, mask, sum}), kelOk);
    ASSERT_TRUE(test::same(expected, sum)) << "width " << width << (masked ? ", masked" : "");
  }
}

template <class T> using OneSource = KelResult(const T*, int, float*, int, KelSize);
template <class T> using OneSourceMasked = KelResult(const T*, int, const uint8_t*, int, float*, int, KelSize);
template <class T, class Reference>
void checkOne(OneSource<T>* everywhere, OneSourceMasked<T>* masked, Reference reference) {
  const auto run = [=](const Frames<T>& f) {
    return everywhere(f.a.at(), f.a.step, f.sum.at(), f.sum.step, f.sum.size());
  };
  // A null function skips the pass without a mask; Sum passes one for floats.
  if (everywhere) sweep<T>(false, run, reference);
  const auto runMasked = [=](const Frames<T>& f) {
    return masked(f.a.at(), f.a.step, f.mask.at(), f.mask.step, f.sum.at(), f.sum.step, f.sum.size());
  };
  sweep<T>(true, runMasked, reference);
}

TEST(Accumulate, Sum) {
  const auto sum = [](float old, float a, float) { return old + a; };
  checkOne<uint8_t>(keliAdd_8u32f_C1IR, keliAdd_8u32f_C1IMR, sum);
  checkOne<uint16_t>(keliAdd_16u32f_C1IR, keliAdd_16u32f_C1IMR, sum);
  checkOne<float>(nullptr, keliAdd_32f_C1IMR, sum);
}

TEST(Accumulate, Square) {
  // The square is rounded to float before it is added. 65535 * 65535 needs 32 bits and a float has
  // 24, so the order of the roundings matters to the result.
  const auto square = [](float old, float a, float) { return old + a * a; };
  checkOne<uint8_t>(keliAddSquare_8u32f_C1IR, keliAddSquare_8u32f_C1IMR, square);
  checkOne<uint16_t>(keliAddSquare_16u32f_C1IR, keliAddSquare_16u32f_C1IMR, square);
  checkOne<float>(keliAddSquare_32f_C1IR, keliAddSquare_32f_C1IMR, square);
}

template <class T> using TwoSources = KelResult(const T*, int, const T*, int, float*, int, KelSize);
template <class T>
using TwoSourcesMasked = KelResult(const T*, int, const T*, int, const uint8_t*, int, float*, int, KelSize);
template <class T> void checkProduct(TwoSources<T>* everywhere, TwoSourcesMasked<T>* masked) {
  const auto product = [](float old, float a, float b) { return old + a * b; };
  const auto run = [=](const Frames<T>& f) {
    return everywhere(f.a.at(), f.a.step, f.b.at(), f.b.step, f.sum.at(), f.sum.step, f.sum.size());
  };
  sweep<T>(false, run, product);
  const auto runMasked = [=](const Frames<T>& f) {
    return masked(f.a.at(), f.a.step, f.b.at(), f.b.step, f.mask.at(), f.mask.step, f.sum.at(), f.sum.step,
                  f.sum.size());
  };
  sweep<T>(true, runMasked, product);
}

TEST(Accumulate, Product) {
  checkProduct<uint8_t>(keliAddProduct_8u32f_C1IR, keliAddProduct_8u32f_C1IMR);
  checkProduct<uint16_t>(keliAddProduct_16u32f_C1IR, keliAddProduct_16u32f_C1IMR);
  checkProduct<float>(keliAddProduct_32f_C1IR, keliAddProduct_32f_C1IMR);
}

// The way it is written matters, since old * 0.7 + a * 0.3 can round differently. From 10 towards
// 20 it gives 13.
float average(float old, float a, float) { return (a - old) * kAlpha + old; }
template <class T> using Weighted = KelResult(const T*, int, float*, int, KelSize, float);
template <class T> using WeightedMasked = KelResult(const T*, int, const uint8_t*, int, float*, int, KelSize, float);
template <class T> void checkAverage(Weighted<T>* everywhere, WeightedMasked<T>* masked) {
  const auto run = [=](const Frames<T>& f) {
    return everywhere(f.a.at(), f.a.step, f.sum.at(), f.sum.step, f.sum.size(), kAlpha);
  };
  sweep<T>(false, run, average);
  const auto runMasked = [=](const Frames<T>& f) {
    return masked(f.a.at(), f.a.step, f.mask.at(), f.mask.step, f.sum.at(), f.sum.step, f.sum.size(), kAlpha);
  };
  sweep<T>(true, runMasked, average);
}

TEST(Accumulate, RunningAverage) {
  checkAverage<uint8_t>(keliAddWeighted_8u32f_C1IR, keliAddWeighted_8u32f_C1IMR);
  checkAverage<uint16_t>(keliAddWeighted_16u32f_C1IR, keliAddWeighted_16u32f_C1IMR);
  checkAverage<float>(keliAddWeighted_32f_C1IR, keliAddWeighted_32f_C1IMR);
  // The second image takes the accumulator's part; the result may replace either.
  sweep<float>(
      false,
      [](const Frames<float>& f) {
        return keliAddWeighted_32f_C1R(f.a.at(), f.a.step, f.sum.at(), f.sum.step, f.sum.at(), f.sum.step, f.sum.size(),
                                       kAlpha);
      },
      average);
  // Now the sum is the first source and `a` stands in for the accumulator, so the reference gets
  // its arguments the other way round.
  sweep<float>(
      false,
      [](const Frames<float>& f) {
        return keliAddWeighted_32f_C1R(f.sum.at(), f.sum.step, f.a.at(), f.a.step, f.sum.at(), f.sum.step, f.sum.size(),
                                       kAlpha);
      },
      [](float old, float a, float) { return average(a, old, 0); });
}

// Even where the thread treats subnormal numbers as zeros.
TEST(Accumulate, KeepsTheBitsOfPixelsThatAreNotSelected) {
  const float source[8] = {1, 2, 3, 4, 5, 6, 7, 8};
  const uint8_t mask[8] = {0, 1, 0, 1, 0, 1, 0, 1};
  float sum[8];
  // Far below 1.2e-38, the smallest normal float. Added to a source it vanishes, so selected
  // pixels come out as exactly the source.
  std::fill(std::begin(sum), std::end(sum), 1e-40f);
  const uint32_t before = floatingPointState();
  setFloatingPointState(before | kSubnormalsAreZero);
  keliAdd_32f_C1IMR(source, 32, mask, 8, sum, 32, {8, 1});
  // Restored before the comparison: in the other mode 1e-40 would itself count as 0, and a lost
  // pixel would pass.
  setFloatingPointState(before);
  for (int i = 0; i < 8; ++i) EXPECT_EQ(sum[i], mask[i] ? source[i] : 1e-40f) << i;
}

// Which fault is reported when there are several depends on the type of the sources.
TEST(Accumulate, ChecksInOrder) {
  alignas(4) uint8_t memory[64] = {};
  float sum[16] = {};
  struct Steps {
    int source, mask, sum;
    KelResult of8u, of16u, of32f;
  };
  // Four pixels need 4, 8 or 16 bytes of source, 4 of mask and 16 of sum. With 17, 3, 16 the
  // 16-bit function complains of the odd source step before it looks at the short mask; the other
  // two report short steps in all three images first and multiples afterwards.
  for (const Steps& s : {Steps{16, 4, 16, kelOk, kelOk, kelOk},
                         {17, 5, 16, kelOk, kelErrStepMultiple, kelErrStepMultiple},
                         {3, 4, 16, kelErrStep, kelErrStep, kelErrStep},
                         {17, 3, 16, kelErrStep, kelErrStepMultiple, kelErrStep},
                         {16, 3, 18, kelErrStep, kelErrStep, kelErrStep},
                         {17, 4, 12, kelErrStep, kelErrStepMultiple, kelErrStep},
                         {16, 4, 18, kelErrStepMultiple, kelErrStepMultiple, kelErrStepMultiple}}) {
    const auto trace = testing::Message() << "steps " << s.source << ", " << s.mask << ", " << s.sum;
    const auto* words = reinterpret_cast<const uint16_t*>(memory);
    const auto* floats = reinterpret_cast<const float*>(memory);
    EXPECT_EQ(keliAdd_8u32f_C1IMR(memory, s.source, memory, s.mask, sum, s.sum, {4, 1}), s.of8u) << trace;
    EXPECT_EQ(keliAdd_16u32f_C1IMR(words, s.source, memory, s.mask, sum, s.sum, {4, 1}), s.of16u) << trace;
    EXPECT_EQ(keliAdd_32f_C1IMR(floats, s.source, memory, s.mask, sum, s.sum, {4, 1}), s.of32f) << trace;
  }
  EXPECT_EQ(keliAdd_8u32f_C1IMR(memory, 4, nullptr, 4, sum, 16, {0, 1}), kelErrNullPtr);
  // A step of 0 is too short as well, but the empty size comes first.
  EXPECT_EQ(keliAdd_8u32f_C1IMR(memory, 0, memory, 4, sum, 16, {4, 0}), kelErrSize);
  EXPECT_EQ(keliAddWeighted_32f_C1R(sum, 17, sum, 16, sum, 12, {4, 1}, 1), kelErrStep);
  EXPECT_EQ(keliAddWeighted_32f_C1R(sum, 17, sum, 16, sum, 16, {4, 1}, 1), kelErrStepMultiple);
}

}  // namespace
}  // namespace kel::analysis
