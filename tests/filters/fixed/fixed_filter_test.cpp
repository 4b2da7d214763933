/*
 * Compares filterFixed, put together from several row and column steps, with the same filters
 * written out one value at a time. A Twin fixes the order of additions at each pixel, because
 * float results depend on it and all but one case are compared without tolerance. plainFilter
 * applies a twin in two passes: it filters the rows, with those that the border adds above and
 * below, and then combines the stored rows into results. check() tries sizes and borders, into
 * another image and in place; checkRows tests the row steps alone with two more kinds of border.
 */
#include "filters/fixed/fixed_filter.h"

#include <vector>

#include "support/border.h"

namespace kel::filters {
namespace {

using test::Image;

// A pixel's place in a region, the region's border word, and whether the destination row begins at a
// multiple of 16 bytes.
struct Place {
  int x, y, width, height, border;
  bool aligned;
};

// The filters written down one value at a time: `row` makes a value of a pixel and its neighbours in a row,
// `column` a result of such values, the uppermost first.
struct Twin {
  int reach;
  // What the row function makes of a row of ones. Times the border value it stands for a whole row
  // outside a constant border: 16 for the weights 1, 4, 6, 4, 1, and 0 for a difference.
  float sum;
  float (*row)(const float* pixel, Place at);
  float (*column)(const float* rows, Place at);
  float (*row2)(const float* pixel) = nullptr;  // a second plane; its values stand behind the first ones
};

void plainFilter(const Twin& twin, const Image<float>& source, KelRect region, int border, float value,
                 Image<float>& out) {
  const int reach = twin.reach, taps = 2 * reach + 1, width = region.width, height = region.height;
  // Two planes, each with reach more rows above and below. at() adds reach to y, so that y =
  // -reach is the first row stored. Without row2 the second plane stays zero and goes unused.
  std::vector<float> filtered(size_t(2 * width * (height + 2 * reach)));
  const auto at = [&](int plane, int x, int y) -> float& {
    return filtered[size_t((plane * (height + 2 * reach) + y + reach) * width + x)];
  };
  for (int y = -reach; y < height + reach; ++y) {
    const int row = test::plainBorderIndex(y, height, border & 15, border & 16, border & 32);
    std::vector<float> pixels(size_t(width + 2 * reach));
    for (int x = -reach; x < width + reach && row != test::kNoPixel; ++x) {
      const int column = test::plainBorderIndex(x, width, border & 15, border & 64, border & 128);
      pixels[size_t(x + reach)] = column == test::kNoPixel ? value : source.get(region.x + column, region.y + row);
    }
    for (int x = 0; x < width; ++x) {
      const float* const pixel = pixels.data() + x + reach;
      at(0, x, y) = row == test::kNoPixel ? twin.sum * value : twin.row(pixel, {x, y, width, height, border, false});
      // For a row without pixels row2 sees zeros and gives 0. That is right for the second
      // difference of kLaplace5, and kLaplace3 takes from this plane only the centre row, which
      // lies in the region.
      if (twin.row2) at(1, x, y) = twin.row2(pixel);
    }
  }
  for (int y = 0; y < height; ++y) {
    // Read from the image given as out, so the expected image needs the same layout as the
    // filter's own output.
    const bool aligned = reinterpret_cast<uintptr_t>(out.at(0, y)) % 16 == 0;
    for (int x = 0; x < width; ++x) {
      // Room for five taps in each of two planes; the second plane begins at rows[taps].
      float rows[10];
      for (int i = 0; i < taps; ++i) {
        rows[i] = at(0, x, y + i - reach);
        rows[taps + i] = at(1, x, y + i - reach);
      }
      out.set(x, y, twin.column(rows, {x, y, width, height, border, aligned}));
    }
  }
}

const Twin kMean3{1, 3, [](const float* p, Place) { return (p[-1] + p[1]) + p[0]; },
                  [](const float* r, Place) { return ((r[0] + r[1]) + r[2]) * 0.11111111f; }};

const Twin kMean5{2, 5,
                  [](const float* p, Place at) {
                    // In some cases the pixels before a right end are added in another order.
                    const int kind = at.border & 15, toEnd = at.width - at.x;
                    if (at.border & 128 && kind == kelBorderMirror && toEnd == 2)
                      return ((p[-2] + p[0]) + p[2]) + (p[-1] + p[1]);
                    // Only the last pixel of a row is concerned: with a mirrored edge if the right
                    // side is made up, with kinds 0 and 6 if it lies in memory.
                    const bool swapped =
                        kind == kelBorderMirrorEdge ? !(at.border & 128) : at.border & 128 && (kind == 0 || kind == 6);
                    if (swapped && toEnd == 1) return ((p[-2] + p[1]) + p[0]) + (p[-1] + p[2]);
                    return ((p[-2] + p[2]) + p[0]) + (p[-1] + p[1]);
                  },
                  [](const float* r, Place at) {
                    // Batches of 16 rows up to the last two, which are a batch of their own.
                    const bool last = at.y >= at.height - 2;
                    // Height 37 has the batches 0 to 15, 16 to 31, 32 to 34, and at last 35 and
                    // 36. Height 1 is a single batch of one row.
                    const int start = last ? std::max(at.height - 2, 0) : at.y / 16 * 16;
                    const int rows = last ? std::min(2, at.height) : std::min(16, at.height - 2 - start);
                    const int i = at.y - start;
                    // Odd rows of a batch have one order and even rows another, except for an even
                    // row that ends its batch. Row 34 of 37 is such a row: i is 2 and rows is 3.
                    if (i % 2 == 1) return (((r[0] + r[1]) + (r[2] + r[3])) + r[4]) * 0.04f;
                    if (i == rows - 1) return (((r[1] + r[2]) + r[0]) + (r[3] + r[4])) * 0.04f;
                    return (r[0] + ((r[1] + r[2]) + (r[3] + r[4]))) * 0.04f;
                  }};

const Twin kCross3{1, 0, [](const float* p, Place) { return p[-1] - p[1]; },
                   [](const float* r, Place) { return r[2] - r[0]; }};

const Twin kCross5{2, 0,
                   [](const float* p, Place) {
                     const float d = p[-1] - p[1];
                     return (p[-2] - p[2]) + (d + d);
                   },
                   [](const float* r, Place) { return ((r[3] - r[1]) + (r[3] - r[1])) + (r[4] - r[0]); }};

// With three taps the second plane starts at r[3], so r[4] is 8 * p[0] of the centre row. The
// result is twice the four corners minus eight times the centre.
const Twin kLaplace3{1, 2, [](const float* p, Place) { return p[-1] + p[1]; },
                     [](const float* r, Place) { return ((r[0] + r[2]) + (r[0] + r[2])) - r[4]; },
                     [](const float* p) { return 8 * p[0]; }};

// The second difference down the smoothed rows plus the smoothing down the rows' second
// differences. Each part gives the centre pixel a weight of -12, together -24.
const Twin kLaplace5{2, 16, [](const float* p, Place) { return ((p[-2] + p[2]) + 6 * p[0]) + 4 * (p[-1] + p[1]); },
                     [](const float* r, Place at) {
                       const float across = (r[0] + r[4]) - (r[2] + r[2]);
                       const float* d = r + 5;
                       // The order differs in rows whose destination is not aligned and in the
                       // pixels behind the last full four: with width 14 those at x = 12 and 13.
                       if (!at.aligned || at.x >= at.width / 4 * 4)
                         return across + ((6 * d[2] + (d[0] + d[4])) + 4 * (d[1] + d[3]));
                       return across + ((d[0] + d[4]) + (4 * (d[1] + d[3]) + 6 * d[2]));
                     },
                     [](const float* p) { return (p[-2] + p[2]) - (p[0] + p[0]); }};

// The work buffer that every caller provides at least.
int64_t bufferSize(int width, int taps, int planes) { return roundUp(width, 16) * 4 * planes * (2 * taps + 15) + 304; }

template <class Column, class... Row> void check(const Twin& twin, const char* name) {
  constexpr int heights[] = {1, 2, 3, 4, 5, 6, 7, 8, 11, 18, 19, 20, 37}, widths[] = {1, 2, 3, 4, 5, 9, 14, 37};
  const float value = 0.7f;
  int run = 0;
  for (const int height : heights) {
    for (const int width : widths) {
      for (int sides = 0; sides < 256; sides += 16) {
        // The plus signs turn the enumerators into int, so that the whole list has one type.
        for (const int kind : {0, +kelBorderReplicate, +kelBorderMirror, +kelBorderConst}) {
          // Kind 0 makes no pixels, so it needs all four sides in memory. Cases left out for that
          // reason do not advance run.
          if ((kind == 0 && sides != 240) || ++run % (test::kSanitized ? 31 : 3)) continue;  // every third does
          const int border = kind | sides;
          const auto trace = testing::Message() << name << " " << width << " x " << height << ", border " << border;
          SCOPED_TRACE(trace);

          // Two more pixels on every side that lies in memory, and no others.
          const int left = sides & 64 ? 2 : 0, top = sides & 16 ? 2 : 0;
          const KelRect region{left, top, width, height};
          Image<float> image(left + width + (sides & 128 ? 2 : 0), top + height + (sides & 32 ? 2 : 0));
          image.randomize(uint32_t(width * height), -1, 1);
          // At the same place in their pages; the rows of some lie alike.
          const test::Layout layout{.gap = run % 2 * (-width & 3) * 4, .shift = run % 5 * 4};
          Image<float> expected(width, height, 1, layout), out(width, height, 1, layout);
          expected.randomize(5, -1, 1);
          out.randomize(5, -1, 1);
          plainFilter(twin, image, region, border, value, expected);

          test::Buffer buffer(bufferSize(width, 2 * twin.reach + 1, sizeof...(Row)));
          const Rows<const float> src(image.at(left, top), image.step);
          filterFixed<float, Column, Row...>(src, Rows<float>(out.at(), out.step), {width, height}, Border(border),
                                             value, buffer.data());
          ASSERT_TRUE(test::same(expected, out));

          // The first run wrote to out alone, so the source is still whole and expected holds for
          // this run too.
          filterFixed<float, Column, Row...>(src, Rows<float>(image.at(left, top), image.step), {width, height},
                                             Border(border), value, buffer.data());
          for (int y = 0; y < height; ++y) std::memcpy(out.at(0, y), image.at(left, top + y), size_t(width) * 4);
          // The image may lie otherwise than the result did, which one of these filters sees.
          ASSERT_TRUE(test::same(expected, out, std::is_same_v<Column, ColumnLaplace5> ? 1e-5 : 0)) << "in place";
        }
      }
    }
  }
}

TEST(FixedFilter, MatchesItsTwinToTheBit) {
  check<ColumnMean3, RowSum3>(kMean3, "mean 3x3");
  check<ColumnMean5, RowSum5>(kMean5, "mean 5x5");
  check<ColumnDiff3, RowDiff3>(kCross3, "cross derivative 3x3");
  check<ColumnDiff5, RowDiff5>(kCross5, "cross derivative 5x5");
  check<ColumnLaplace3, RowLaplace3, RowLaplace3Centre>(kLaplace3, "Laplacian 3x3");
  check<ColumnLaplace5, RowBinomial5, RowSecondDiff5>(kLaplace5, "Laplacian 5x5");
}

// No filter takes these borders, but its rows know them.
template <class Row> void checkRows(const Twin& twin) {
  for (const int kind : {kelBorderWrap, kelBorderMirrorEdge}) {
    for (const int sides : {0, 64, 128, 192}) {
      for (int width = 1; width < 20; ++width) {
        const int reach = twin.reach, left = sides & 64 ? reach : 0;
        Image<float> row(left + width + (sides & 128 ? reach : 0), 1), out(width, 1), expected(width, 1);
        row.randomize(uint32_t(width), -1, 1);
        expected.fill([&](int x, int, int) {
          float pixels[5];
          for (int i = -reach; i <= reach; ++i) {
            // On a side in memory this may be negative or beyond the width, hence the margin and
            // the offset left. Both kinds have to name a pixel each time, since kNoPixel is not
            // looked for here.
            const int from = test::plainBorderIndex(x + i, width, kind, sides & 64, sides & 128);
            pixels[i + reach] = row.get(left + from, 0);
          }
          // None of the row functions reads the alignment, so false will do.
          return twin.row(pixels + reach, {x, 0, width, 1, kind | sides, false});
        });
        filterRow<Row>(anywhere<const float>(row.at(left)), width, Border(kind | sides), 0.0f, out.at());
        ASSERT_TRUE(test::same(expected, out)) << "border " << (kind | sides) << ", width " << width;
      }
    }
  }
}

TEST(FixedFilter, RowsThatWrapOrMirrorTheirEdge) {
  checkRows<RowSum3>(kMean3);
  checkRows<RowSum5>(kMean5);
  checkRows<RowDiff5>(kCross5);
}

}  // namespace
}  // namespace kel::filters
