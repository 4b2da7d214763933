/*
 * Measures filters that work down the columns and take their source as a list of row pointers, for
 * 1 to 31 taps and several pixel types. A `Columns` object owns the frames, taps and scratch of
 * one type and lends them to its cases by pointer, so it has to stay where it is. The library
 * filter runs on the whole frame or one row at a time, and the plain loop builds each row from
 * float sums.
 */
#include <limits>
#include <vector>

#include "support.h"

using namespace kel;
using namespace kel::bench;

// One row, tap by tap, so that the compiler can do several values at once.
template <class S, class D> void plainRow(const S* const* rows, const S* taps, int n, float* sums, D* out) {
  constexpr int width = 1920;
  // The first tap assigns instead of adding, so the sums of the row before need no clearing. This
  // needs at least one tap.
  for (int x = 0; x < width; ++x) sums[x] = float(taps[0]) * float(rows[0][x]);
  for (int k = 1; k < n; ++k) {
    for (int x = 0; x < width; ++x) sums[x] += float(taps[k]) * float(rows[k][x]);
  }
  if constexpr (std::is_same_v<D, float>) {
    std::copy(sums, sums + width, out);
  } else {
    // For integers `min` is the lowest value; for floats it would be the smallest positive one,
    // but they take the branch above.
    constexpr float lowest = std::numeric_limits<D>::min(), highest = std::numeric_limits<D>::max();
    // The factor 0.1 matches the divisor of 10 in `divided`. Clamping comes before the cast: 31
    // taps of 2 on pixels of 100 give 6200 * 0.1 = 620, which a byte stores as 255.
    for (int x = 0; x < width; ++x) out[x] = D(std::clamp(sums[x] * 0.1f, lowest, highest));
  }
}

// Each filter on a whole frame at once, then row by row out of a ring of as many rows as it has taps.
template <class S, class D> struct Columns {
  // Output row y reads rows y to y + n - 1. With 31 taps, row 1079 reaches row 1109, the last of
  // the 1110.
  Frame<S> source{1920, 1080 + 30};
  Frame<D> target;
  Frame<float> sums{1920, 1};
  std::vector<const S*> rows;
  std::vector<S> taps = std::vector<S>(31, S(2));
  uint8_t buffer[1920 * 12 + 64];

  template <class Filter> Columns(const std::string& type, Filter filter) {
    for (int y = 0; y < source.height; ++y) rows.push_back(source.row(y));
    for (const int n : {1, 3, 5, 7, 15, 31}) {
      std::vector<const S*> ring;
      // Lists the n rows twice, so that any start from 0 to n - 1 has n pointers after it. For n =
      // 3 the list is 0 1 2 0 1 2, and y = 4 starts at 1 and reads 1 2 0.
      for (int i = 0; i < 2 * n; ++i) ring.push_back(rows[size_t(i % n)]);
      Group(type + " columns, " + std::to_string(n) + " taps")
          .add("kelcv",
               [=, this] { filter(rows.data(), target.data(), target.step, target.size(), taps.data(), n, buffer); })
          .add("kelcv, ring",
               [=, this] {
                 for (int y = 0; y < target.height; ++y) {
                   filter(ring.data() + y % n, target.row(y), target.step, {target.width, 1}, taps.data(), n, buffer);
                 }
               })
          .add("plain loop",
               [=, this] {
                 for (int y = 0; y < target.height; ++y)
                   plainRow(rows.data() + y, taps.data(), n, sums.row(0), target.row(y));
               })
          .add("copy", [=, this] { copy(source, target); });
    }
  }
};

// Fixes the divisor at 10, so that the integer filters can be called with the same arguments as
// the float one.
template <auto filter>
constexpr auto divided = [](auto rows, auto out, int step, KelSize size, auto taps, int n, uint8_t* buffer) {
  filter(rows, out, step, size, taps, n, 10, buffer);
};
static Columns<float, float> floats("32f", keliFilterColumnPipeline_32f_C1R);
static Columns<int16_t, uint8_t> toBytes("16s8u", divided<keliFilterColumnPipeline_16s8u_C1R>);
static Columns<uint16_t, uint16_t> words("16u", divided<keliFilterColumnPipeline_16u_C1R>);
static Columns<int16_t, int16_t> low("Low_16s", divided<keliFilterColumnPipeline_Low_16s_C1R>);
