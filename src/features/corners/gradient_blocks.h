// The means of the derivatives' products, block by block.
#pragma once

#include <algorithm>

#include "core/buffer_size.h"
#include "core/extend.h"
#include "core/scratch.h"
#include "features/corners/gradient_products.h"
#include "features/corners/gradient_request.h"
#include "filters/box/box_mean.h"
#include "filters/derivatives/derivative_rows.h"

namespace kel::features {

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
    const int64_t width = area_.width;  // copied, so that no write to a row can change it
    for (int64_t y = 0; y < area_.height; ++y) {
      const float* const any = means(gradients, y);
      for (const Plane plane : {a, b, c}) {
        // The bits, since a choice between numbers can become a branch for each pixel.
        auto* const bits = anywhere(reinterpret_cast<int32_t*>(means(plane, y)));
        for (int64_t x = 0; x < width; ++x) bits[x] = bits[x] & -(any[x] != 0);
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
      deriveBy<filters::Scharr3>(count);
    else if (request_.mask == kelMask3x3)
      deriveBy<filters::Sobel3>(count);
    else
      deriveBy<filters::Sobel5>(count);
  }

  template <class Filter> void deriveBy(bool count) const {
    using D = filters::DerivativeOf<T>;
    D *const dx = reinterpret_cast<D*>(rest_), *const dy = dx + size_.width;
    filters::RowPieces<T, Filter::radius> piece(request_.source.from(area_.y - above_, area_.x - left_), size_, border_,
                                                request_.borderValue, dy + size_.width);
    while (piece.next()) {
      filters::derivatives<Filter, 1, true>(piece, Rows<D>(dx, 0), Rows<D>(dy, 0));
      const int64_t first = piece.x, end = first + piece.width;
      const auto from = [&](Plane plane) { return row(plane, piece.y) + first; };
      multiplyDerivatives(dx + first, dy + first, piece.width, from(a), from(b), from(c));
      if (!count) continue;
      float* const toGradients = row(gradients, piece.y);
      // Not ||, which would be a branch for each pixel.
      for (int64_t x = first; x < end; ++x) toGradients[x] = (dx[x] != 0) | (dy[x] != 0);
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
      extendImage<4>({values, size_.width, size_.height, Border(kindOf(border_)), &zero}, left_ - window_.before,
                     above_ - window_.before, extended, copy);
      from = Rows(reinterpret_cast<const float*>(rest_), copy.step()).from(window_.before, window_.before);
    }
    filters::FilterBoxBorder_32f_C1R(from.first(), int32_t(from.step()), own, step, size, window, kelBorderInMem, &zero,
                                     rest_);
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

// What detectors that look at gradients need as a work buffer, whatever the border.
KelResult reportGradientBufferSize(KelSize size, KelMaskCode mask, int window, KelDataKind type, int channels,
                                   int* pBufferSize);

// Calls use(area, border) for strips along the edges beyond which nothing is in memory, and for the tiles between them.
template <class T, class Use> void forGradientBlocks(const GradientRequest<T>& r, Use use) {
  // Blocks of this size, from the area's first pixel on. Each is in memory for its neighbours.
  const auto cover = [&](const KelRect& area, KelBorderKind border, KelSize block) {
    for (int y = 0; y < area.height; y += block.height) {
      for (int x = 0; x < area.width; x += block.width) {
        const int width = std::min(block.width, area.width - x), height = std::min(block.height, area.height - y);
        const int above = y > 0 ? kelBorderInMemTop : 0, below = y + height < area.height ? kelBorderInMemBottom : 0;
        const int left = x > 0 ? kelBorderInMemLeft : 0, right = x + width < area.width ? kelBorderInMemRight : 0;
        use(KelRect{area.x + x, area.y + y, width, height}, border | above | below | left | right);
      }
    }
  };
  // Sums that run along millions of pixels drift away: strips that long are cut into parts of much the same length.
  const auto strip = [&](const KelRect& area, int edges) {
    const auto part = [](int side) { return side / (side / 65536 + 1) + 1; };
    cover(area, r.border | (kelBorderInMem & ~edges), {part(area.width), part(area.height)});
  };

  const KelSize size = r.size;
  const GradientReach reach(r.window, r.mask);
  if (reach.covers(size)) return strip({0, 0, size.width, size.height}, kelBorderInMem);

  const Border inMemory(r.border);
  const int top = inMemory.top ? 0 : reach.before, bottom = inMemory.bottom ? 0 : reach.after;
  const int left = inMemory.left ? 0 : reach.before, right = inMemory.right ? 0 : reach.after;
  const KelSize inner{size.width - left - right, size.height - top - bottom};
  const int sides = kelBorderInMemLeft | kelBorderInMemRight;
  strip({0, 0, size.width, top}, kelBorderInMemTop | sides);
  strip({0, top, left, inner.height}, kelBorderInMemLeft);
  strip({size.width - right, top, right, inner.height}, kelBorderInMemRight);
  strip({0, size.height - bottom, size.width, bottom}, kelBorderInMemBottom | sides);
  cover({left, top, inner.width, inner.height}, r.border | kelBorderInMem,
        gradientTile(inner, r.window, sizeof(T) == 1 ? kelType8u : kelType32f));
}

}  // namespace kel::features
