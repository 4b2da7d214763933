/*
 * Walks a RowRing over images of many heights and checks what it shows. Instead of pixels, the
 * first callback names the source row for a position, the second fills the ring's slot with that
 * number, and the third compares every tap's slot with the expected row. A count of windows ties
 * the callbacks together: it tells which rows are too old to be filtered again.
 */
#include "filters/row_ring.h"

#include <algorithm>
#include <vector>

#include "support/border.h"

namespace kel::filters {
namespace {

// Filtered rows hold their own number here. Every window must show the right ones, and no row may be filtered
// twice or after it could have been overwritten.
void check(int height, int taps, int border, bool mirrorIntoMemory) {
  SCOPED_TRACE(testing::Message() << height << " rows, " << taps << " taps, border " << border);
  const bool top = border & 16, bottom = border & 32;
  const int above = (taps - 1) / 2;
  const auto expected = [&](int row) {
    // Rows beyond a side whose bit is set exist in memory, so they stand for themselves.
    if ((row < 0 && top) || (row >= height && bottom)) return row;
    return test::plainBorderIndex(row, height, border & 15, top && mirrorIntoMemory, bottom && mirrorIntoMemory);
  };

  constexpr int length = 3;
  std::vector<int> memory(size_t(length * taps), -1), filtered(size_t(height + 2 * taps));
  int done = 0;
  RowRing<int> ring(memory.data(), length, taps);
  ring.walk(
      height,
      [&](int64_t row) {
        const int from = expected(int(row));
        return from == test::kNoPixel ? kBorderValue : from;
      },
      [&](int64_t row, int* out) {
        std::fill_n(out, length, row == kBorderValue ? test::kNoPixel : int(row));
        if (row == kBorderValue) return;
        // While window y is prepared, done equals y. With 5 rows and 5 taps, the last window spans
        // 2 to 6, so rows 5 and 6, if mapped back into the image, must already be in the ring.
        EXPECT_GE(row, row < 0 ? -above : done);
        // The offset keeps indices of rows above the image from being negative.
        EXPECT_EQ(filtered[size_t(row + taps)]++, 0) << "row " << row;
      },
      [&](int64_t y) {
        ASSERT_EQ(y, done++);
        for (int tap = 0; tap < taps; ++tap) {
          const int row = expected(int(y) - above + tap);
          ASSERT_EQ(std::vector<int>(ring[tap], ring[tap] + length), std::vector<int>(length, row)) << y << " " << tap;
        }
      });
  EXPECT_EQ(done, height);
}

TEST(RowRing, ShowsEveryWindowAndFiltersEveryRowOnce) {
  // Heights below the tap count are included, where a window reaches past both ends.
  for (int height = 1; height <= 12; ++height) {
    for (int taps = 1; taps <= 11; ++taps) {
      for (const int kind : {+kelBorderReplicate, +kelBorderMirror, +kelBorderConst}) {
        for (const int sides : {0, 16, 32, 48}) {
          check(height, taps, kind | sides, false);
          if (taps % 2 == 1) check(height, taps, kind | sides, true);
        }
      }
    }
  }
}

}  // namespace
}  // namespace kel::filters
