// The rows of an image, smoothed by a symmetric kernel: along the rows first, then down the columns.
//
// Source rows go through the first pass when they come within reach of the kernel, into a ring of as many
// rows as the kernel has taps. Beyond its edges the image is mirrored. A part of one can have the rows above or below
// it read from memory, though no level needs that. Where only every second column is wanted, the others are never
// computed.
#pragma once

#include <algorithm>

#include "core/border.h"
#include "core/buffer_size.h"
#include "core/memory.h"
#include "core/rows.h"
#include "core/scratch.h"

namespace kel::pyramids {

// The values of a row that are computed: those of all its pixels, or of every second one (spacing 2).
struct KeptValues {
  int64_t width;  // of the full row, in pixels
  int channels, spacing;

  // How many there are before this value of the full row.
  int64_t before(int64_t value) const {
    if (spacing == 1) return value;
    const int64_t pixel = value / channels;
    return pixel / 2 * channels + (pixel % 2 == 0 ? value % channels : channels);
  }
  int64_t count() const { return before(width * channels); }
};

// A few lines around one, copied to where no write to a row can change them: loops keep them in registers.
template <class T, int Half> class NearLines {
 public:
  explicit NearLines(T* const* lines) { std::copy_n(lines - Half, 2 * Half + 1, lines_); }
  T* operator[](int64_t d) const { return lines_[d + Half]; }

 private:
  T* lines_[2 * Half + 1];
};

enum class RowLayout {
  asTheyAre,   // in the image: the sums see to its ends themselves
  continued,   // with mirrored pixels at both ends
  everySecond  // also without those between kept pixels: even columns first, then odd ones
};

// Sums has the arithmetic of both passes:
//   along(pixels, row, isBelow, sums): sums of a row. pixels[d] is where the pixels d columns away from each
//     kept one begin, d from -half to half; `row` is the same row as it lies in the image.
//   down(rows, out): rows[d] are the sums d rows away.
//   layout: how the pixels of a row lie when it sums them.
template <class Sums> class SmoothedRows {
  using Value = typename Sums::Value;
  using Sum = typename Sums::Sum;
  using Pixel = kel::Pixel<Sums::channels * sizeof(Value)>;

 public:
  SmoothedRows(const Sums& sums, Rows<const Value> source, KelSizeL size, int kernelSize, Scratch& memory,
               Border border = Border(kelBorderMirror))
      : sums_(sums),
        border_(border),
        source_(source),
        size_(size),
        taps_(kernelSize),
        next_(-half_),
        ringPitch_(roundUp(size.width * Sums::channels, 4)),
        ring_(memory.take<Sum>(taps_ * ringPitch_)),
        pixels_(memory.take<const Value*>(taps_) + half_),
        rows_(memory.take<const Sum*>(taps_) + half_) {}

  // Makes row y, which must not lie above the one before it. `spare` is memory for spareValues() values of
  // the source; it may be that of `out`.
  template <class Out> void make(int64_t y, void* spare, Out* out) {
    for (next_ = std::max(next_, y - half_); next_ <= y + half_; ++next_) {
      const auto* row = source_[borderIndex(next_, size_.height, kelBorderMirror, border_.top, border_.bottom)];
      if (Sums::layout != RowLayout::asTheyAre) layOut(row, static_cast<Pixel*>(spare));
      sums_.along(pixels_, row, next_ >= size_.height && !border_.bottom, inRing(next_));
    }
    for (int64_t d = -half_; d <= half_; ++d) rows_[d] = inRing(y + d);
    sums_.down(rows_, out);
  }

  static int64_t spareValues(int64_t width, int kernelSize) {
    return (width + 1 + 2 * int64_t(kernelSize)) * Sums::channels;
  }

 private:
  static int64_t mirrored(int64_t i, int64_t n) { return borderIndex(i, n, kelBorderMirror, false, false); }
  Sum* inRing(int64_t y) const { return ring_ + (y + half_) % taps_ * ringPitch_; }

  void layOut(const void* row, Pixel* out) {
    const auto* in = static_cast<const Pixel*>(row);
    const int64_t width = size_.width, spacing = Sums::layout == RowLayout::everySecond ? sums_.kept.spacing : 1;
    Pixel* const pieces[] = {out + half_, out + half_ + (width + 1) / 2 + 2 * half_};
    if (spacing == 1)
      CopyRowKernel_8u(in, pieces[0], width * int64_t(sizeof(Pixel)));
    else
      splitPixels(in, width, pieces[0], pieces[1]);
    for (int64_t s = 0; s < spacing; ++s) {
      Pixel* const piece = pieces[s];  // piece[i] is column i * spacing + s
      const int64_t inside = (width - s + spacing - 1) / spacing;
      for (int64_t i = 1; i <= half_; ++i) {
        piece[-i] = in[mirrored(-i * spacing + s, width)];
        piece[inside + i - 1] = in[mirrored((inside + i - 1) * spacing + s, width)];
      }
    }
    for (int64_t d = -half_; d <= half_; ++d) {
      const int64_t s = d & (spacing - 1);
      pixels_[d] = reinterpret_cast<const Value*>(pieces[s] + (d - s) / spacing);
    }
  }

  static void splitPixels(const Pixel* in, int64_t width, Pixel* even, Pixel* odd) {
    int64_t i = 0;
    if constexpr (Sums::channels == 1) {
      const auto* values = reinterpret_cast<Anywhere<const Value>*>(in);
      auto *evenValues = reinterpret_cast<Value*>(even), *oddValues = reinterpret_cast<Value*>(odd);
      for (; i < width / 2; ++i) {
        evenValues[i] = values[2 * i];
        oddValues[i] = values[2 * i + 1];
      }
    } else {
      // Three channels are moved as if they were four.
      constexpr size_t moved = 4 * sizeof(Value);
      for (; i < (width - 1) / 2; ++i) {
        std::memcpy(even + i, in + 2 * i, moved);
        std::memcpy(odd + i, in + 2 * i + 1, moved);
      }
      if (width % 2 == 0) {
        even[i] = in[2 * i];
        odd[i] = in[2 * i + 1];
      }
    }
    if (width % 2 != 0) even[width / 2] = in[width - 1];
  }

  const Sums sums_;
  const Border border_;
  const Rows<const Value> source_;
  const KelSizeL size_;
  const int64_t taps_, half_ = taps_ / 2;
  int64_t next_;  // the next row to go into the ring
  const int64_t ringPitch_;
  Sum* const ring_;
  const Value** const pixels_;
  const Sum** const rows_;
};

}  // namespace kel::pyramids
