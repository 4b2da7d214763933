#include <cmath>

#include "kelcv.h"
#include "support/image.h"

namespace kel {
namespace {

using test::Image;

constexpr int kWidths[] = {1, 3, 4, 5, 8, 17, 66};

template <class T> void randomize(Image<T>& image, uint32_t seed) {
  image.randomize(seed);
  if constexpr (sizeof(T) == 4) {
    if (image.width > 3) image.set(2, 0, NAN), image.set(3, 1, -0.0f);
  }
}

// Runs an accumulator on random images and compares every pixel with `update`, to the bit.
template <class T, class Plain, class Masked, class Update> void check(Plain plain, Masked masked, Update update) {
  for (const int width : kWidths) {
    Image<T> a(width, 3, 1, {.gap = int(sizeof(T))}), b(width, 3);
    Image<uint8_t> mask(width, 3, 1, {.gap = 1});
    Image<float> before(width, 3), sum(width, 3, 1, {.gap = 4}), expected(width, 3);
    randomize(a, 1), randomize(b, 2), randomize(before, 3);
    mask.fill([](int x, int y, int) { return (x + y) % 3 ? 0 : 1 + x; });

    sum.copyFrom(before);
    expected.fill([&](int x, int y, int) { return update(before.get(x, y), float(a.get(x, y)), float(b.get(x, y))); });
    if (plain(a, b, sum)) {
      EXPECT_TRUE(test::same(expected, sum)) << "width " << width;
    }
    sum.copyFrom(before);
    expected.fill([&](int x, int y, int) { return mask.get(x, y) ? expected.get(x, y) : before.get(x, y); });
    ASSERT_EQ(masked(a, b, mask, sum), kelOk);
    EXPECT_TRUE(test::same(expected, sum)) << "masked, width " << width;
  }
}

// The exports of one kind, with one source or with two; there is none that adds floats everywhere.
template <class T, class Update> void checkOne(auto plain, auto masked, Update update) {
  check<T>(
      [=](auto& a, auto&, auto& sum) {
        if constexpr (!std::is_null_pointer_v<decltype(plain)>) {
          EXPECT_EQ(plain(a.at(), a.step, sum.at(), sum.step, a.size()), kelOk);
          return true;
        }
        return false;
      },
      [=](auto& a, auto&, auto& mask, auto& sum) {
        return masked(a.at(), a.step, mask.at(), mask.step, sum.at(), sum.step, a.size());
      },
      update);
}
template <class T, class Update> void checkTwo(auto plain, auto masked, Update update) {
  check<T>(
      [=](auto& a, auto& b, auto& sum) {
        EXPECT_EQ(plain(a.at(), a.step, b.at(), b.step, sum.at(), sum.step, a.size()), kelOk);
        return true;
      },
      [=](auto& a, auto& b, auto& mask, auto& sum) {
        return masked(a.at(), a.step, b.at(), b.step, mask.at(), mask.step, sum.at(), sum.step, a.size());
      },
      update);
}
template <class T, class Update> void checkWeighted(auto plain, auto masked, float alpha, Update update) {
  checkOne<T>([=](auto... arguments) { return plain(arguments..., alpha); },
              [=](auto... arguments) { return masked(arguments..., alpha); }, update);
}

TEST(Accumulate, Sums) {
  const auto add = [](float old, float a, float) { return old + a; };
  checkOne<uint8_t>(keliAdd_8u32f_C1IR, keliAdd_8u32f_C1IMR, add);
  checkOne<uint16_t>(keliAdd_16u32f_C1IR, keliAdd_16u32f_C1IMR, add);
  checkOne<float>(nullptr, keliAdd_32f_C1IMR, add);
}
TEST(Accumulate, Squares) {
  const auto add = [](float old, float a, float) { return old + a * a; };
  checkOne<uint8_t>(keliAddSquare_8u32f_C1IR, keliAddSquare_8u32f_C1IMR, add);
  checkOne<uint16_t>(keliAddSquare_16u32f_C1IR, keliAddSquare_16u32f_C1IMR, add);
  checkOne<float>(keliAddSquare_32f_C1IR, keliAddSquare_32f_C1IMR, add);
}
TEST(Accumulate, Products) {
  const auto add = [](float old, float a, float b) { return old + a * b; };
  checkTwo<uint8_t>(keliAddProduct_8u32f_C1IR, keliAddProduct_8u32f_C1IMR, add);
  checkTwo<uint16_t>(keliAddProduct_16u32f_C1IR, keliAddProduct_16u32f_C1IMR, add);
  checkTwo<float>(keliAddProduct_32f_C1IR, keliAddProduct_32f_C1IMR, add);
}
TEST(Accumulate, RunningAverages) {
  constexpr float alpha = 0.3f;
  const auto approach = [](float old, float a, float) { return (a - old) * alpha + old; };
  checkWeighted<uint8_t>(keliAddWeighted_8u32f_C1IR, keliAddWeighted_8u32f_C1IMR, alpha, approach);
  checkWeighted<uint16_t>(keliAddWeighted_16u32f_C1IR, keliAddWeighted_16u32f_C1IMR, alpha, approach);
  checkWeighted<float>(keliAddWeighted_32f_C1IR, keliAddWeighted_32f_C1IMR, alpha, approach);

  Image<float> a(9, 2), b(9, 2), out(9, 2), expected(9, 2);
  randomize(a, 1), randomize(b, 2);
  expected.fill([&](int x, int y, int) { return approach(b.get(x, y), a.get(x, y), 0); });
  EXPECT_EQ(keliAddWeighted_32f_C1R(a.at(), a.step, b.at(), b.step, out.at(), out.step, a.size(), alpha), kelOk);
  EXPECT_TRUE(test::same(expected, out));
}

// Which of several faults is reported.
TEST(Accumulate, ChecksInOrder) {
  uint8_t bytes[64] = {};
  uint16_t words[64] = {};
  float sum[64] = {};
  const KelSize size{4, 2};
  EXPECT_EQ(keliAdd_8u32f_C1IMR(bytes, 4, nullptr, 4, sum, 16, {0, 0}), kelErrNullPtr);
  EXPECT_EQ(keliAdd_8u32f_C1IMR(bytes, 3, bytes, 4, sum, 18, {0, 2}), kelErrSize);
  EXPECT_EQ(keliAdd_8u32f_C1IMR(bytes, 4, bytes, 3, sum, 18, size), kelErrStep);
  EXPECT_EQ(keliAdd_8u32f_C1IMR(bytes, 4, bytes, 4, sum, 18, size), kelErrStepMultiple);
  // 16-bit sources are done with before the mask's and the sum's turn.
  EXPECT_EQ(keliAdd_16u32f_C1IMR(words, 9, bytes, 3, sum, 16, size), kelErrStepMultiple);
  EXPECT_EQ(keliAdd_16u32f_C1IMR(words, 8, bytes, 3, sum, 18, size), kelErrStep);
}

}  // namespace
}  // namespace kel
