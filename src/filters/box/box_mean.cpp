#include "filters/box/box_mean.h"

#include <algorithm>

#include "core/buffer_size.h"
#include "core/element_types.h"
#include "core/extend.h"
#include "core/memory.h"
#include "core/scratch.h"
#include "filters/box/box_row_sums.h"
#include "filters/pipeline/pipeline_sizes.h"

namespace kel::filters {
namespace {

// The pixels that one output is the mean of, and how many of them lie on each side of it.
struct Window {
  int64_t width, height;
  int64_t left = (width - 1) / 2, right = width / 2, above = (height - 1) / 2, below = height / 2;
};

// --- One area of an image, all of whose windows lie in memory ---
//
// Every column keeps the sum of its window. The row sum that enters below is added and, once the mean is
// written, the one that leaves above taken away: a pixel costs the same whatever the window.
//
// Until they leave, row sums wait in the rows of the destination, each in the row whose means will then
// replace it; the window sums lie in the last row. In place all rows are still needed as a source, and a
// ring of rows in the work buffer takes their part.
struct Piece {
  Rows<const float> windows;  // from the first pixel of the first window on
  Rows<float> out;
  int64_t width, height;
  Window window;
  Rows<float> sums;
  int64_t waiting;  // as many rows of sums wait at once; behind them lie the window sums

  bool inPlace() const { return sums.first() != out.first(); }
  Anywhere<float>* windowSums() const { return sums[waiting]; }
  // Those of the last rows never leave a window: they may go where the window sums overwrite them.
  Anywhere<float>* rowSums(int64_t r) const {
    return r >= height - 1 ? windowSums() : sums[r < waiting ? r : r % waiting];
  }
  float scale() const { return 1.0f / (float(window.height) * float(window.width)); }
};

// Adds Count rows from row r on; if Complete, each completes a row of windows. Inlined into the loops
// that call it, this would take a good tenth longer for wide windows.
template <int Count, bool Complete, class Rule>
[[gnu::noinline]] void sweep(const Rule& rule, const Piece& piece, int64_t r) {
  Pixels rows[Count];
  Anywhere<float>*entering[Count], *leaving[Count], *out[Count];
  for (int i = 0; i < Count; ++i) {
    const int64_t y = r + i - (piece.window.height - 1);
    rows[i] = piece.windows[r + i];
    entering[i] = piece.rowSums(r + i);
    leaving[i] = Complete ? piece.rowSums(y) : nullptr;
    out[i] = Complete ? piece.out[y] : nullptr;
  }
  auto* const windowSums = piece.windowSums();
  const float scale = piece.scale();

  sumAlong(rule, rows, piece.width, false, [&]<class V>(int64_t x, const V(&sums)[Count]) {
    V sum = load<V>(windowSums + x);
    for (int i = 0; i < Count; ++i) {
      sum = sum + sums[i];
      if constexpr (Complete) {
        const V left = load<V>(leaving[i] + x);
        store(out[i] + x, sum * scale);
        sum = sum - left;
      }
      store(entering[i] + x, sums[i]);
    }
    store(windowSums + x, sum);
  });
}

template <bool Complete, class Rule> void addRows(const Rule& rule, const Piece& piece, int64_t r, int64_t end) {
  // In place the second row written may be the first one read.
  if (!piece.inPlace()) {
    for (; r + 2 <= end; r += 2) sweep<2, Complete>(rule, piece, r);
  }
  for (; r < end; ++r) sweep<1, Complete>(rule, piece, r);
}

// For windows one pixel wide: rows that need not wait are added by eights, in an order of their own.
// Returns the first row that is left.
int64_t addEights(const Piece& piece, int64_t r, int64_t end) {
  auto* const sums = piece.windowSums();
  for (; r + 8 <= end; r += 8) {
    for (int64_t x = 0; x < piece.width; ++x) {
      const auto row = [&](int i) -> float { return piece.windows[r + i][x]; };
      if (x < (piece.width & ~3)) {
        sums[x] = ((((sums[x] + row(0)) + row(3)) + row(5)) + row(7)) + (((row(1) + row(2)) + row(4)) + row(6));
      } else {
        for (int i = 0; i < 8; ++i) sums[x] = sums[x] + row(i);
      }
    }
  }
  return r;
}

template <class Rule, class LastRowRule = Rule> void filter(const Piece& piece) {
  const Rule rule{piece.window.width};
  const int64_t complete = piece.window.height - 1;  // the first row that completes windows
  const int64_t last = complete + piece.height - 1;

  const float nothing = -0.0f;  // 0 would turn a first -0 into 0
  fillPixels<4>(&nothing, piece.windowSums(), piece.width);
  int64_t r = 0;
  if constexpr (std::is_same_v<Rule, Small>) {
    if (piece.window.width == 1) {
      const int64_t waiting = std::min(std::max<int64_t>(piece.height - 1, 1), complete);
      addRows<false>(rule, piece, 0, waiting);
      r = addEights(piece, waiting, complete);
    }
  }
  addRows<false>(rule, piece, r, complete);
  addRows<true>(rule, piece, complete, last);

  const Pixels rows[] = {piece.windows[last]};
  const auto* windowSums = piece.windowSums();
  auto* out = piece.out[piece.height - 1];
  sumAlong(LastRowRule{piece.window.width}, rows, piece.width, true, [&]<class V>(int64_t x, const V(&sums)[1]) {
    store(out + x, (load<V>(windowSums + x) + sums[0]) * piece.scale());
  });
}

void filterByWidth(const Piece& piece) {
  const int64_t width = piece.window.width;
  if (piece.width < 5 || piece.height < 2 || width < 2) return filter<Small>(piece);
  if (width == 3) return filter<Three>(piece);
  if (width == 5) return filter<Five>(piece);
  if (width == 7) return filter<Seven>(piece);
  if (width % 4 == 0) return filter<Running<0>>(piece);
  if (width % 4 == 1) return filter<Running<1>, RunningLastRow>(piece);
  if (width % 4 == 2) return filter<Running<2>>(piece);
  return filter<Running<3>>(piece);
}

// `scratch`, what is left of the work buffer, is null unless the area is filtered in place.
void filterArea(Rows<const float> windows, Rows<float> out, int64_t width, int64_t height, const Window& window,
                Scratch* scratch) {
  if (window.height > 1) {
    const int64_t rows = scratch ? std::min(height, window.height) : height;
    const Rows<float> sums = scratch ? Rows<float>(scratch->take<float>(rows * width, 1), width * 4) : out;
    return filterByWidth({windows, out, width, height, window, sums, rows - 1});
  }
  // Rows have nothing in common: each is a piece of its own.
  const int64_t windowsWidth = width + window.width - 1;
  float* const copy = scratch ? scratch->take<float>(windowsWidth, 1) : nullptr;
  for (int64_t y = 0; y < height; ++y) {
    if (copy) CopyRowKernel_8u(windows[y], copy, windowsWidth * 4);
    const Rows<float> row = out.from(y, 0);
    filter<Small>({copy ? Rows<const float>(copy, 0) : windows.from(y, 0), row, width, 1, window, row, 0});
  }
}

// --- Borders ---

struct Area {
  int64_t x, y, width, height;
  bool inMemory;                // all pixels of its windows
  const float* copy = nullptr;  // of these pixels, packed
};

class Areas {
 public:
  void add(const Area& area) {
    if (area.width > 0 && area.height > 0) list_[count_++] = area;
  }
  Area* begin() { return list_; }
  Area* end() { return list_ + count_; }

 private:
  Area list_[5];
  int count_ = 0;
};

// Cuts a region into an inner area, whose windows lie in it, and strips around that. Sums start anew in
// each, so that the cut decides the last bits. Where areas overlap, the later one stays.
Areas cut(KelSize region, const Window& window, Border border, bool inPlace) {
  Areas areas;
  const int64_t width = region.width, height = region.height;
  const bool allInMemory = border.top && border.bottom && border.left && border.right;
  if (allInMemory || width <= window.width || height <= window.height) {
    areas.add({0, 0, width, height, allInMemory});
    return areas;
  }
  // For windows of two pixels a reflected strip is one line wider than it need be. In place that line is in
  // the inner area too. Both only matter for the last bits.
  const bool mirror = border.kind == kelBorderMirror;
  const int64_t right = mirror && window.width == 2 && !border.right ? 2 : window.right;
  const int64_t below = mirror && window.height == 2 && !border.bottom ? 2 : window.below;
  const int64_t innerWidth = width - window.width + 1, innerHeight = height - window.height + 1;
  if (inPlace)
    areas.add({window.left, window.above, innerWidth, innerHeight, true});
  else
    areas.add({window.left, window.above, width - window.left - right, height - window.above - below, true});

  // The strips above and below have the corners, unless they are read from memory.
  if (border.top)
    areas.add({window.left, 0, innerWidth, window.above, true});
  else
    areas.add({0, 0, width, window.above, false});
  if (border.bottom)
    areas.add({window.left, height - below, innerWidth, below, true});
  else
    areas.add({0, height - below, width, below, false});
  const int64_t top = border.top ? 0 : window.above, bottom = border.bottom ? height : height - below;
  areas.add({0, top, window.left, bottom - top, border.left});
  areas.add({width - right, top, right, bottom - top, border.right});
  return areas;
}

void filterRegion(Rows<const float> source, Rows<float> out, KelSize size, const Window& window, Border border,
                  const float* value, uint8_t* buffer) {
  bool inPlace = source.first() == out.first();
  Areas areas = cut(size, window, border, inPlace);
  Area* const inner = areas.begin();
  inPlace = inPlace && inner->inMemory;
  if (inPlace) source = out;

  // What lies in memory around the region belongs to the image: borders are made around that.
  const int64_t left = border.left ? window.left : 0, above = border.top ? window.above : 0;
  const Rows<const float> corner = source.from(-above, -left);
  const BorderedImage image{{reinterpret_cast<const uint8_t*>(corner.first()), corner.step()},
                            left + size.width + (border.right ? window.right : 0),
                            above + size.height + (border.bottom ? window.below : 0),
                            Border(border.kind),
                            value};

  Scratch scratch(buffer);
  for (Area& area : areas) {
    // In place the means of the inner area overwrite what the others need.
    if (area.inMemory && (!inPlace || &area == inner)) continue;
    const KelSizeL copied{area.width + window.width - 1, area.height + window.height - 1};
    float* const copy = scratch.take<float>(copied.width * copied.height, 1);
    extendImage<4>(image, area.x - window.left + left, area.y - window.above + above, copied,
                   {reinterpret_cast<uint8_t*>(copy), copied.width * 4});
    area.copy = copy;
  }
  for (const Area& area : areas) {
    const Rows<const float> windows = area.copy ? Rows<const float>(area.copy, (area.width + window.width - 1) * 4)
                                                : source.from(area.y - window.above, area.x - window.left);
    filterArea(windows, out.from(area.y, area.x), area.width, area.height, window,
               inPlace && &area == inner ? &scratch : nullptr);
  }
}

}  // namespace

KelResult FilterBoxBorder_32f_C1R(const float* pSrc, int32_t srcStep, float* pDst, int32_t dstStep, KelSize roiSize,
                                  KelSize maskSize, KelBorderKind borderType, const float* pBorderValue,
                                  uint8_t* pBuffer) {
  if (!pSrc || !pDst || !pBuffer) return kelErrNullPtr;
  if (srcStep < 1 || dstStep < 1) return kelErrStep;
  if (isEmpty(roiSize)) return kelErrSize;
  if (isEmpty(maskSize)) return kelErrMaskSize;
  if (!isFilterBorder(borderType)) return kelErrBorder;
  const Border border(borderType);
  if (border.kind == kelBorderConst && !pBorderValue) return kelErrNullPtr;
  const float value = border.kind == kelBorderConst ? *pBorderValue : 0;

  if (maskSize.width == 1 && maskSize.height == 1) {
    if (pSrc != pDst) copyRows<float>({pSrc, srcStep}, {pDst, dstStep}, roiSize.width, roiSize.height);
    return kelOk;
  }
  filterRegion({pSrc, srcStep}, {pDst, dstStep}, roiSize, {maskSize.width, maskSize.height}, border, &value, pBuffer);
  return kelOk;
}

KelResult FilterBoxBorderGetBufferSize(KelSize roiSize, KelSize maskSize, KelDataKind dataType, int32_t numChannels,
                                       int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  if (isEmpty(maskSize)) return kelErrMaskSize;
  if (!isPixelType(dataType)) return kelErrDataType;
  if (!isChannelCount(numChannels)) return kelErrChannels;

  // Callers allocate by these numbers, so they are fixed, whatever the filter uses, and for pixels it does
  // not take too. With large windows they outgrow 64 bits.
  const int64_t width = roiSize.width, height = roiSize.height;
  const Window window{maskSize.width, maskSize.height};
  const ByteCount windowsWidth = width + window.width - 1, windowsHeight = height + window.height - 1;
  const int64_t pixelSize = numChannels * elementSize(dataType);
  const bool is16Bit = elementSize(dataType) == 2;

  ByteCount strips = 2 * ((window.width + window.right - 1) * windowsHeight +  //
                          (window.height + window.below - 1) * windowsWidth);
  if (window.width == 2) strips += windowsHeight;
  if (window.height == 2) strips += windowsWidth;

  const int64_t rowWidth = width + window.width + 3;
  int64_t row = 4 * rowWidth;
  if (numChannels > 1)
    row = 16 * rowWidth;
  else if (is16Bit && window.width == 5 && window.height == 5)
    row = roundUp(16 * width, 128) + 64;
  else if (is16Bit && window.width == 3 && window.height == 3)
    row = roundUp(8 * width, 64) + 64;
  else if (is16Bit)
    row = 8 * rowWidth + 128;

  ByteCount ring;
  const bool isLarge = width >= 2 * window.width && height >= 2 * window.height;
  if (isLarge && dataType == kelType32f && numChannels == 1) {
    ring = ByteCount(window.height) * roundUp(width, 4) * 4 + 64;
  } else {
    ring = ByteCount(window.above + 1) * roundUp(width * pixelSize, 32) + 64;
    if (!isLarge) ring = std::max(ring, windowsWidth * windowsHeight * pixelSize);
    ring += 8 * (window.above + 1);
  }
  return reportSize(4 * numChannels * strips + row + ring, pBufferSize);
}

}  // namespace kel::filters
