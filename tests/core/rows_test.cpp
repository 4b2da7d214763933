/*
 * Compares overlap(), in both argument orders, with a byte by byte search, while a byte region of
 * four sizes slides over a canvas that holds a fixed region of words.
 */
#include "core/rows.h"

#include <gtest/gtest.h>

#include <vector>

namespace kel {
namespace {

TEST(Rows, OverlapMeansAnyByteInCommon) {
  // A region of 3 x 2 pixels of two bytes, and one of bytes in every place around it.
  constexpr int step = 10;
  std::vector<uint8_t> canvas(9 * step);
  const Rows<uint16_t> a(reinterpret_cast<uint16_t*>(&canvas[4 * step + 2]), step);
  for (const KelSizeL size : {KelSizeL{1, 1}, {4, 3}, {5, 1}, {10, 2}}) {
    for (int place = 0; place + (size.height - 1) * step + size.width <= int(canvas.size()); ++place) {
      const Rows<const uint8_t> b(&canvas[size_t(place)], step);
      bool shared = false;
      for (int y = 0; y < 2; ++y) {
        for (int i = 0; i < 6; ++i) {
          // Distance of this byte from the start of b. Divided by the step it gives the row in b,
          // and the remainder is the column: 12 bytes behind is row 1, column 2.
          const int64_t behind = (4 + y) * step + 2 + i - place;
          shared |= behind >= 0 && behind / step < size.height && behind % step < size.width;
        }
      }
      EXPECT_EQ(overlap(a, {3, 2}, b, size), shared) << size.width << " x " << size.height << " at " << place;
      EXPECT_EQ(overlap(b, size, a, {3, 2}), shared) << size.width << " x " << size.height << " at " << place;
    }
  }
}

}  // namespace
}  // namespace kel
