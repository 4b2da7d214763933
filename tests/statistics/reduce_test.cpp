/*
 * Holds reduceExact to plain sums: it fills two images with repeatable random pixels, adds up
 * their totals one pixel at a time and expects exactly the same numbers back. The form for one
 * image is checked beside the form for two, for each channel, with and without a mask. Height and
 * layout change with the width, so rows come at odd distances and end in tails of many lengths.
 */
#include "statistics/reduce.h"

#include <algorithm>
#include <array>

#include "support/image.h"

namespace kel::statistics {
namespace {

using test::Image;

using Numbers = std::array<int64_t, 4>;  // count, sum, squares, maximum
template <class T> Numbers numbers(const Totals<T>& t) { return {t.count, t.sum, int64_t(t.squares), t.maximum}; }

template <class T, int Channels, bool Masked> void checkReductions(int width, int height) {
  const test::Layout layout{.gap = width % 3, .shift = width % 5};
  Image<T> a(width, height, Channels, layout), b(width, height, Channels, layout);
  Image<uint8_t> mask(width, height, 1, layout);
  a.randomize(1), b.randomize(2);
  // Zero leaves a pixel out; the others carry a single bit that wanders, so nobody may test one
  // fixed bit or expect 255. At (1, 0), 7 % 5 = 2 selects the pixel, with 1 << 1 = 2.
  mask.fill([](int x, int y, int) { return (x * 7 + y * 3) % 5 < 2 ? 0 : 1 << (x + y) % 8; });
  // Limits, where lanes overflow first.
  for (int x = 0; x < width; x += 2) a.set(x, 0, Channels - 1, T(-1)), b.set(x, 0, Channels - 1, 0);

  for (int channel = 1; channel <= Channels; ++channel) {
    Numbers values{}, differences{}, seconds{};
    // The maximum can start at 0, since pixels are unsigned and differences absolute.
    const auto add = [](Numbers& n, int64_t v) { n = {n[0] + 1, n[1] + v, n[2] + v * v, std::max(n[3], v)}; };
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        if (Masked && mask.get(x, y) == 0) continue;
        const int64_t u = a.get(x, y, channel - 1), v = b.get(x, y, channel - 1);
        add(values, u), add(differences, std::abs(u - v)), add(seconds, v);
      }
    }
    const Rows<const T> first(a.at(), a.step), second(b.at(), b.step);
    const Rows<const uint8_t> selection(Masked ? mask.at() : nullptr, Masked ? mask.step : 0);
    // The call counts channels from 1, the images from 0.
    const auto both = reduceExact<T, Channels, Masked>(first, second, selection, a.size(), channel);
    ASSERT_EQ(numbers(reduceExact<T, Channels, Masked>(first, selection, a.size(), channel)), values) << width;
    ASSERT_EQ(numbers(both.difference), differences) << width;
    ASSERT_EQ(numbers(both.second), seconds) << width;
  }
}

template <class T, int Channels, bool Masked> void checkWidths() {
  for (int width = 1; width <= 40; ++width) checkReductions<T, Channels, Masked>(width, 1 + width % 4);
  // Far beyond what short lanes can hold, and a last run shorter than a vector.
  checkReductions<T, Channels, Masked>(98 * 2040 + 5, 1);
}

TEST(Reduce, EveryTotalOfEveryForm) {
  checkWidths<uint8_t, 1, false>();
  checkWidths<uint8_t, 1, true>();
  checkWidths<uint8_t, 3, false>();
  checkWidths<uint8_t, 3, true>();
  checkWidths<uint16_t, 1, false>();
  checkWidths<uint16_t, 1, true>();
  checkWidths<uint16_t, 3, false>();
  checkWidths<uint16_t, 3, true>();
}

}  // namespace
}  // namespace kel::statistics
