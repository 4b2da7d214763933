// In how many directions an image changes around each pixel.
//
// The products of a pixel's derivatives, averaged over a window, form the matrix
//
//   a b     a = mean of dx*dx
//   b c     b = mean of dx*dy, c = mean of dy*dy
//
// Its eigenvalues are the squared slopes along and across the strongest gradient: two large ones make a corner, one
// makes a line.
#pragma once

#include <initializer_list>

#include "core/border/extend.h"
#include "core/buffer_size.h"
#include "core/scratch.h"
#include "filters/box/box_mean.h"
#include "filters/derivatives/derivative_rows.h"
#include "filters/row_ring.h"

namespace kel {

template <class T> struct GradientRequest {
  Rows<const T> source;
  KelSize size;
  KelDiffFilterType filter;
  KelMaskCode mask;
  int window;
  KelBorderKind border;
  T borderValue;
  uint8_t* buffer;
};

// All checks but that of the border word. `others` are the other images.
template <class T, class... Other>
KelResult checkGradientRequest(const GradientRequest<T>& r, bool acceptsBorder, Rows<Other>... others) {
  if (!r.source || !(others && ...) || !r.buffer) return kelErrNullPtr;
  if (isEmpty(r.size)) return kelErrSize;
  if (r.source.splitsElements() || (others.splitsElements() || ...)) return kelErrStepMultiple;
  const bool sobel = r.filter == kelDiffFilterSobel;
  if (!sobel && r.filter != kelDiffFilterScharr && r.filter != kelDiffFilterCentral) return kelErrFilterType;
  if (r.mask != kelMask3x3 && (r.mask != kelMask5x5 || !sobel)) return kelErrMaskSize;
  if (!acceptsBorder) return kelErrBorder;
  if (r.window < 1) return kelErrSize;
  return r.source.step() < 1 || ((others.step() < 0) || ...) ? kelErrStep : kelOk;
}

struct CentralDifference {
  static constexpr int radius = 1;
  template <class V> static V mean(const V* c) { return c[0]; }
  template <class V> static V slope(const V* c, int direction) { return c[direction] - c[-direction]; }
};

// The pixels of which a mean is made: of an even window, the larger half lies to the right and below.
struct GradientWindow {
  int64_t size, before = (size - 1) / 2, after = size / 2;
};

// --- One block ---

template <class T> class GradientBlock {
 public:
  GradientBlock(const GradientRequest<T>& request, const KelRect& area, KelBorderKind border)
      : request_(request),
        area_(area),
        window_{request.window},
        border_(border),
        left_(border & kelBorderInMemLeft ? window_.before : 0),
        above_(border & kelBorderInMemTop ? window_.before : 0),
        size_{int32_t(left_ + area.width + (border & kelBorderInMemRight ? window_.after : 0)),
              int32_t(above_ + area.height + (border & kelBorderInMemBottom ? window_.after : 0))},
        pitch_(roundUp(size_.width, 8)) {
    Scratch scratch(request.buffer);
    planes_ = scratch.take<float>(4 * pitch_ * size_.height, 32);
    rest_ = scratch.take<uint8_t>(0);
  }

  void measure() const {
    derive(false);
    for (const Plane plane : {a, b, c}) average(plane);
  }

  // Sums that run through a block keep traces of what has left their window. Here the means are 0 where there is no
  // gradient at all. Counts are exact, and tell where that is.
  void measureWithoutTraces() const {
    derive(true);
    for (const Plane plane : {a, b, c, gradients}) average(plane);
    for (int64_t y = 0; y < area_.height; ++y) {
      const float* const any = means(gradients, y);
      for (const Plane plane : {a, b, c}) {
        float* const row = means(plane, y);
        for (int64_t x = 0; x < area_.width; ++x) row[x] = any[x] == 0 ? 0 : row[x];
      }
    }
  }

  enum Plane { a, b, c, gradients };  // `gradients` is 1 where there is one, before it is averaged
  float* means(Plane plane, int64_t y) const { return row(plane, above_ + y) + left_; }

 private:
  float* row(Plane plane, int64_t y) const { return planes_ + (plane * size_.height + y) * pitch_; }

  void derive(bool count) const {
    if (request_.filter == kelDiffFilterCentral)
      deriveBy<CentralDifference>(count);
    else if (request_.filter == kelDiffFilterScharr)
      deriveBy<Scharr3>(count);
    else if (request_.mask == kelMask3x3)
      deriveBy<Sobel3>(count);
    else
      deriveBy<Sobel5>(count);
  }

  template <class Filter> void deriveBy(bool count) const {
    using D = DerivativeOf<T>;
    D *const dx = reinterpret_cast<D*>(rest_), *const dy = dx + size_.width;
    RowPieces<T, Filter::radius> piece(request_.source.from(area_.y - above_, area_.x - left_), size_, border_,
                                       request_.borderValue, dy + size_.width);
    while (piece.next()) {
      derivatives<Filter, 1, true>(piece, Rows<D>(dx, 0), Rows<D>(dy, 0));
      float *const toA = row(a, piece.y), *const toB = row(b, piece.y), *const toC = row(c, piece.y);
      const int64_t end = piece.x + piece.width;
      for (int64_t x = piece.x; x < end; ++x) {
        const float u = dx[x], v = dy[x];
        toA[x] = u * u, toB[x] = u * v, toC[x] = v * v;
      }
      if (!count) continue;
      float* const toGradients = row(gradients, piece.y);
      for (int64_t x = piece.x; x < end; ++x) toGradients[x] = dx[x] != 0 || dy[x] != 0;
    }
  }

  // Replaces the values of the block's own pixels by the means of their windows. Beyond the region's edges it is the
  // values that go on, not the image; around a constant border they are 0.
  void average(Plane plane) const {
    const KelSize size{area_.width, area_.height}, window{request_.window, request_.window};
    const int32_t step = int32_t(pitch_ * 4);
    const float zero = 0;
    float* const own = means(plane, 0);
    Rows<const float> from(own, step);
    if ((border_ & kelBorderInMem) != kelBorderInMem) {
      const KelSizeL extended{size.width + window_.size - 1, size.height + window_.size - 1};
      const Rows<uint8_t> copy(rest_, extended.width * 4);
      const Rows<const uint8_t> values(reinterpret_cast<const uint8_t*>(row(plane, 0)), step);
      extendImage<4>({values, size_.width, size_.height, Border(border_ & 15), &zero}, left_ - window_.before,
                     above_ - window_.before, extended, copy);
      from = Rows(reinterpret_cast<const float*>(rest_), copy.step()).from(window_.before, window_.before);
    }
    FilterBoxBorder_32f_C1R(from.first(), int32_t(from.step()), own, step, size, window, kelBorderInMem, &zero, rest_);
  }

  const GradientRequest<T>& request_;
  const KelRect area_;
  const GradientWindow window_;
  const KelBorderKind border_;
  const int64_t left_, above_;  // as many pixels before the block's own belong to its windows
  const KelSize size_;          // with them and those that follow
  const int64_t pitch_;
  float* planes_;
  uint8_t* rest_;
};

// --- The cut into blocks: part of the promised bits, since sums run through a block from pixel to pixel ---

// How far the pixels lie that a result depends on.
struct GradientReach {
  int before, after;

  GradientReach(int window, KelMaskCode mask)
      : before((window - 1) / 2 + (mask == kelMask3x3 ? 1 : 2)), after(window / 2 + (mask == kelMask3x3 ? 1 : 2)) {}
  bool covers(KelSize size) const { return int64_t(before) + after >= std::min(size.width, size.height); }
};

// The planes of a tile take about 140 KB.
inline KelSize gradientTile(KelSize region, int64_t window, KelDataKind type) {
  const int64_t pixels = type == kelType8u ? 8827 : 7111, side = type == kelType8u ? 93 : 84, more = window - 1;
  const int64_t width = roundUp(std::max<int64_t>(side - more, 0), 16), height = pixels / (width + more) - more;
  return {int(std::min<int64_t>(std::max(width, 8 * window), region.width)),
          int(std::min<int64_t>(std::max(height, 8 * window), region.height))};
}

// Calls use(area, border) for strips along the edges beyond which nothing is in memory, and for the tiles between them.
template <class T, class Use> void forGradientBlocks(const GradientRequest<T>& r, Use use) {
  const KelSize size = r.size;
  const KelBorderKind border = r.border;
  const GradientReach reach(r.window, r.mask);
  if (reach.covers(size)) return use(KelRect{0, 0, size.width, size.height}, border);

  const Border inMemory(border);
  const int top = inMemory.top ? 0 : reach.before, bottom = inMemory.bottom ? 0 : reach.after;
  const int left = inMemory.left ? 0 : reach.before, right = inMemory.right ? 0 : reach.after;
  const KelSize inner{size.width - left - right, size.height - top - bottom};
  const auto strip = [&](int x, int y, int width, int height, int edge) {
    if (width > 0 && height > 0) use(KelRect{x, y, width, height}, border | (kelBorderInMem & ~edge));
  };
  const int sides = kelBorderInMemLeft | kelBorderInMemRight;
  strip(0, 0, size.width, top, kelBorderInMemTop | sides);
  strip(0, top, left, inner.height, kelBorderInMemLeft);
  strip(size.width - right, top, right, inner.height, kelBorderInMemRight);
  strip(0, size.height - bottom, size.width, bottom, kelBorderInMemBottom | sides);

  const KelSize tile = gradientTile(inner, r.window, sizeof(T) == 1 ? kelType8u : kelType32f);
  for (int y = 0; y < inner.height; y += tile.height) {
    for (int x = 0; x < inner.width; x += tile.width) {
      const int width = std::min(tile.width, inner.width - x), height = std::min(tile.height, inner.height - y);
      use(KelRect{left + x, top + y, width, height}, border | kelBorderInMem);
    }
  }
}

// --- Sobel 3x3 derivatives of bytes and a window of 3x3 pixels ---
//
// All sums are integers that a float holds. They may be made in any order: without blocks it takes half the time.

inline bool isExact(const GradientRequest<uint8_t>& r) {
  return r.filter == kelDiffFilterSobel && r.mask == kelMask3x3 && r.window == 3;
}
inline bool isExact(const GradientRequest<float>&) { return false; }

// The sums of the products in three rows of derivatives, each a row of dx and, `pitch` further, one of dy.
inline void sumThreeRows(const int16_t* first, const int16_t* second, const int16_t* third, int64_t pitch, int32_t* a,
                         int32_t* b, int32_t* c) {
  for (int64_t x = 0; x < pitch; x += 8) {
    const auto at = [=](const int16_t* row) { return load<Shorts>(row + x); };
    const Shorts x0 = at(first), x1 = at(second), x2 = at(third);
    const Shorts y0 = at(first + pitch), y1 = at(second + pitch), y2 = at(third + pitch);
    const auto sum = [=](int64_t x, auto zip) {
      const Shorts u = zip(x0, x1), v = zip(y0, y1), lastU = zip(x2, Shorts{}), lastV = zip(y2, Shorts{});
      store(a + x, dotPairs(u, u) + dotPairs(lastU, lastU));
      store(b + x, dotPairs(u, v) + dotPairs(lastU, lastV));
      store(c + x, dotPairs(v, v) + dotPairs(lastV, lastV));
    };
    sum(x, [](Shorts a, Shorts b) { return zipLow(a, b); });
    sum(x + 4, [](Shorts a, Shorts b) { return zipHigh(a, b); });
  }
}

template <class Use> void forExactMeans(const GradientRequest<uint8_t>& r, Use use) {
  const Border border(r.border);
  const int64_t height = r.size.height, width = int64_t(r.size.width) + 2, pitch = roundUp(width, 8);
  Scratch scratch(r.buffer);
  int16_t* const derived = scratch.take<int16_t>(6 * pitch);
  std::memset(derived, 0, size_t(12 * pitch));   // sums are made of whole vectors: what pads a row is added, too
  RowRing<int16_t> ring(derived, 2 * pitch, 3);  // a row of dx and one of dy
  int32_t* const a = scratch.take<int32_t>(3 * pitch);
  int32_t *const b = a + pitch, *const c = b + pitch;

  // From one pixel before the region to one behind it: read, or else made of the derivatives inside.
  const int64_t made = !border.left;
  const KelSize read{border.left + r.size.width + border.right, border.top + r.size.height + border.bottom};
  RowPieces<uint8_t, 1> piece(r.source.from(-border.top, -border.left), read, r.border, r.borderValue,
                              scratch.take<uint8_t>(0));
  piece.next();
  const auto derive = [&](int64_t row, int16_t* dx) {
    int16_t* const dy = dx + pitch;
    if (row == kBorderValue) {
      std::memset(dx, 0, size_t(4 * pitch));
      return;
    }
    const int64_t y = piece.y;
    do {
      derivatives<Sobel3, 1, true>(piece, Rows(dx + made, 0), Rows(dy + made, 0));
    } while (piece.next() && piece.y == y);
    const int16_t zero = 0;
    for (int16_t* const d : {dx, dy}) extendRow<2>(d + made, read.width, Border(border.kind), &zero, -made, width, d);
  };
  const auto source = [&](int64_t row) { return borderIndex(row, height, border.kind, border.top, border.bottom); };
  ring.walk(height, source, derive, [&](int64_t y) {
    sumThreeRows(ring[0], ring[1], ring[2], pitch, a, b, c);
    const auto mean = [](const int32_t* sums) {
      return [=](int64_t x) { return float(sums[x] + sums[x + 1] + sums[x + 2]) * (1 / 9.0f); };
    };
    use(0, y, r.size.width, mean(a), mean(b), mean(c));
  });
}

// --- All of a region ---

// Calls use(x, y, width, a, b, c) for pieces of rows that begin at (x, y): a(i) is the mean for pixel x + i. With
// `withoutTraces` all are 0 where there is no gradient in the window, else not quite.
template <class T, class Use> void forGradientMeans(const GradientRequest<T>& r, bool withoutTraces, Use use) {
  if constexpr (sizeof(T) == 1) {
    if (isExact(r)) return forExactMeans(r, use);
  }
  forGradientBlocks(r, [&](const KelRect& area, KelBorderKind border) {
    using Block = GradientBlock<T>;
    const Block block(r, area, border);
    withoutTraces ? block.measureWithoutTraces() : block.measure();
    for (int y = 0; y < area.height; ++y) {
      const auto mean = [&](typename Block::Plane plane) {
        return [row = static_cast<const float*>(block.means(plane, y))](int64_t i) { return row[i]; };
      };
      use(area.x, area.y + y, area.width, mean(Block::a), mean(Block::b), mean(Block::c));
    }
  });
}

}  // namespace kel
