/*
 * Measures one-row filters on 16-bit pixels for six kernel lengths, beside a scalar loop and a
 * bare copy. Constructing the static rows object sets up the groups, and their closures read its
 * taps, row pointers and work buffer when they run. The frames stand before it because its
 * constructor already uses them.
 */
#include <vector>

#include "support.h"

using namespace kel;
using namespace kel::bench;

static Frame<int16_t> source, target;

// Inside the row, tap by tap, so that the compiler can do several values at once.
static void plainRow(const int16_t* row, const int16_t* taps, int n, int16_t* out) {
  const int count = source.width - n + 1;
  for (int x = 0; x < count; ++x) out[x] = int16_t(taps[0] * row[x]);
  for (int k = 1; k < n; ++k) {
    for (int x = 0; x < count; ++x) out[x] = int16_t(out[x] + taps[k] * row[x + k]);
  }
  // 1024 / 2^14 is 1/16, matching the 16 passed to the library: three taps of 2 over pixels of
  // 1000 sum to 6000 and give 375.
  for (int x = 0; x < count; ++x) out[x] = int16_t(std::min(out[x] * 1024 >> 14, 32767));
}

static struct LowPrecisionRows {
  std::vector<int16_t*> out;
  std::vector<int16_t> taps = std::vector<int16_t>(31, 2);
  uint8_t buffer[24 * 31 + 96];

  LowPrecisionRows() {
    for (int y = 0; y < target.height; ++y) out.push_back(target.row(y));
    for (const int n : {1, 3, 5, 7, 15, 31}) {
      Group("Low_16s rows, " + std::to_string(n) + " taps")
          .add("kelcv",
               [=, this] {
                 keliFilterRowBorderPipeline_Low_16s_C1R(source.data(), source.step, out.data(), source.size(),
                                                         taps.data(), n, n / 2, kelBorderReplicate, 0, 16, buffer);
               })
          .add("plain loop",
               [=, this] {
                 // Result x covers pixels x to x + n - 1, so it is stored n / 2 further right, at
                 // the middle of its window.
                 for (int y = 0; y < source.height; ++y)
                   plainRow(source.row(y), taps.data(), n, out[size_t(y)] + n / 2);
               })
          .add("copy", [] { copy(source, target); });
    }
  }
} rows;
