// Enlarges an image by any rate: along the rows first, then down the columns. Every new pixel is the mean of
// the old ones around it, by their weights. Beyond its edges the image is mirrored.
#pragma once

#include <algorithm>
#include <array>
#include <cfloat>

#include "core/border/extend.h"
#include "core/buffer_size.h"
#include "core/numbers.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "pyramids/layer_state.h"
#include "pyramids/up/spread.h"

namespace kel {

// --- Arithmetic: the shares of old pixels and rows in new ones, and the means that their sums give ---
//
// Vectors hold neighbouring values: the channels of a pixel, or several pixels with the same weights. Old pixels
// that fall on a new one have whole taps for weights.

template <class T> struct FloatShares {
  using Sums = Floats;
  using RowMeans = Floats;
  static constexpr float kOne = 1;

  static Floats ofPixels(const T* pixels, float weight, bool) {
    if constexpr (std::is_same_v<T, float>)
      return load<Floats>(pixels) * weight;
    else
      return toFloats(lowInts(load8Bytes<Words>(pixels))) * weight;
  }
  static Floats rowMeans(Floats sums, float scale) { return sums * scale; }

  static Floats ofRow(Floats row, float weight, bool) { return row * weight; }
  static void storeMeans(Floats sums, float scale, float* out) { store(out, sums * scale); }
  static void storeMeans(Floats sums, float scale, uint16_t* out) {  // rounded toward zero
    const Ints whole = truncateToInts(minimum(sums * scale, spread(65535.0f)));
    store8Bytes(out, saturateToWords(whole, whole));
  }
};

// Whole taps are multiplied exactly. Rows keep 7 fraction bits.
struct ByteShares {
  using Sums = Ints;
  using RowMeans = Ints;
  static constexpr float kOne = 32768;

  static Ints ofPixels(const uint8_t* pixels, float weight, bool isWhole) {
    const Ints values = lowInts(load4Bytes<Bytes>(pixels));
    if (isWhole) return values * int32_t(weight);
    // In single precision a share just below a half could be rounded up.
    const Floats shares = toFloats(values) * weight;
    return truncateToInts(lowDoubles(shares) + 0.5, highDoubles(shares) + 0.5);
  }
  static Ints rowMeans(Ints sums, float scale) { return truncateToInts(toFloats(sums) * scale + 128) >> 8; }

  static Ints ofRow(Ints row, float weight, bool isWhole) {
    return isWhole ? row * int32_t(weight) : truncateToInts(toFloats(row) * weight);
  }
  static void storeMeans(Ints sums, float scale, uint8_t* out) { storeMeans(toFloats(sums), scale, out); }
  static void storeMeans(Floats sums, float scale, uint8_t* out) {
    const Floats means = sums * scale + 0x1p21f;
    const Ints whole = truncateToInts(minimum(means, spread(0x1p30f))) >> 22;  // 256 at most
    store4Bytes(out, saturateToBytes(saturateToShorts(whole, whole), Shorts()));
  }
};

// The same for kernels with negative taps. Their means can lie far outside of those of the pixels, and the sums
// outside of 32 bits; doubles hold them exactly.
struct OvershootingByteShares {
  struct Sums {
    Doubles low, high;
    Sums operator+(Sums other) const { return {low + other.low, high + other.high}; }
  };
  using RowMeans = Ints;
  static constexpr float kOne = ByteShares::kOne;

  static Sums ofPixels(const uint8_t* pixels, float weight, bool isWhole) {
    return weigh(lowInts(load4Bytes<Bytes>(pixels)), weight, isWhole, 0.5);
  }
  static Ints rowMeans(Sums sums, float scale) {
    return truncateToInts(minimum(toFloats(sums.low, sums.high) * scale + 128, spread(0x1p30f))) >> 8;
  }
  static Sums ofRow(Ints row, float weight, bool isWhole) { return weigh(row, weight, isWhole, 0); }
  static void storeMeans(Sums sums, float scale, uint8_t* out) {
    ByteShares::storeMeans(toFloats(sums.low, sums.high), scale, out);
  }

 private:
  static Sums weigh(Ints values, float weight, bool isWhole, double added) {
    if (isWhole) return {lowDoubles(values) * double(weight), highDoubles(values) * double(weight)};
    const Floats shares = toFloats(values) * weight;
    return {truncated(lowDoubles(shares) + added), truncated(highDoubles(shares) + added)};
  }
};

// --- The image ---

template <class T, int Channels, bool Wide, class Shares> class Enlargement {
  using Sums = typename Shares::Sums;
  using RowMeans = typename Shares::RowMeans;
  using RowMean = std::remove_reference_t<decltype(RowMeans()[0])>;
  using Place = Spread<Tap<T>, Wide>;
  static constexpr bool kMarksWhole = sizeof(T) == 1;  // others weigh whole taps like all weights

 public:
  Enlargement(Rows<const T> source, KelSizeL from, Rows<T> target, KelSizeL to, float rate, int kernelSize,
              const Tap<T>* taps, Scratch memory)
      : source_(source),
        target_(target),
        from_(from),
        to_(to),
        rate_(rate),
        taps_(taps),
        kernelSize_(kernelSize),
        ring_(memory.take<RowMean>(kernelSize * ringStep_)),
        columns_(memory.take<Column>(to.width)),
        weights_(memory.take<float>(to.width * kernelSize)),
        pixels_(memory.take<T>((from.width + 2 * half_) * Channels + 4) + half_ * Channels),
        isWhole_(memory.take<bool>(kMarksWhole ? from.width + 2 * half_ : 0) + half_),
        rows_(memory.take<RowShare>(kernelSize)) {}

  void run() {
    std::fill_n(ring_, kernelSize_ * ringStep_, RowMean(0));  // vectors read a little more than rows hold
    weighColumns();
    int64_t first = -half_, next = first;  // the first old row that reaches the new one; the next for the ring
    for (int64_t y = 0; y < to_.height; ++y) {
      while (place(first).last() < y) ++first;
      int count = 0;
      float sum = 0;
      for (int64_t row = first; place(row).first() <= y; ++row) {
        if (row >= next) {
          enlargeRow(row);
          next = row + 1;
        }
        const Place at = place(row);
        sum = at.addWeight(sum, y);
        rows_[count++] = {inRing(row), at.weight(y), at.isExact()};
      }
      combineRows(count, scaleOf(sum), target_.from(y, 0).first());
    }
  }

 private:
  struct Column {
    int32_t first, count;  // old pixels that reach it
    float scale;
  };
  struct RowShare {
    const RowMean* means;
    float weight;
    bool isWhole;
  };

  Place place(int64_t pixel) const { return Place(pixel, rate_, taps_, half_); }
  RowMean* inRing(int64_t row) const { return ring_ + (row + half_) % kernelSize_ * ringStep_; }
  // Where no weight is, nothing is to be divided.
  static float scaleOf(float sum) { return std::abs(sum) > FLT_MIN ? Shares::kOne / sum : sum; }

  void weighColumns() {
    std::fill_n(columns_, to_.width, Column{});
    for (int64_t x = -half_; x < from_.width + half_; ++x) {
      const Place at = place(x);
      if (kMarksWhole) isWhole_[x] = at.isExact();
      for (int64_t i = std::max<int64_t>(at.first(), 0); i <= std::min(at.last(), to_.width - 1); ++i) {
        Column& column = columns_[i];
        if (column.count == 0) column.first = int32_t(x);
        weights_[i * kernelSize_ + column.count++] = at.weight(i);
        column.scale = at.addWeight(column.scale, i);
      }
    }
    for (int64_t i = 0; i < to_.width; ++i) columns_[i].scale = scaleOf(columns_[i].scale);
  }

  // A vector holds the channels of one pixel or, where these have the same weights, four pixels of one channel.
  static constexpr int kPixelsInVector = Channels == 1 ? 4 : 1;

  // New column i, or others with the same weights that stand `ahead` old pixels further on, vector by vector.
  template <int Vectors> std::array<RowMeans, Vectors> columnMeans(int64_t i, int64_t ahead) const {
    const Column column = columns_[i];
    const float* const weights = weights_ + i * kernelSize_;
    const T* const pixels = pixels_ + (column.first + ahead) * Channels;
    std::array<Sums, Vectors> sums{};
    for (int k = 0; k < column.count; ++k) {
      const float weight = weights[k];
      const bool isWhole = kMarksWhole && isWhole_[column.first + k];
      for (int j = 0; j < Vectors; ++j)
        sums[j] = sums[j] + Shares::ofPixels(pixels + (k + j * kPixelsInVector) * Channels, weight, isWhole);
    }
    std::array<RowMeans, Vectors> means;
    for (int j = 0; j < Vectors; ++j) means[j] = Shares::rowMeans(sums[j], column.scale);
    return means;
  }

  void enlargeRow(int64_t y) {
    extendRow<Channels * sizeof(T)>(source_[borderIndex(y, from_.height, kelBorderMirror, false, false)], from_.width,
                                    Border(kelBorderMirror), nullptr, -half_, from_.width + 2 * half_,
                                    pixels_ - half_ * Channels);
    RowMean* const out = inRing(y);
    if (rate_ == 2 && to_.width > 1) {
      int64_t x = 0;
      for (; x + 4 * kPixelsInVector <= from_.width; x += 4 * kPixelsInVector) doublePixels<4>(x, out);
      for (; x < from_.width; x += kPixelsInVector) doublePixels<1>(x, out);
    } else {
      for (int64_t i = 0; i < to_.width; ++i) store(out + i * Channels, columnMeans<1>(i, 0)[0]);
    }
  }
  // At rate 2 every second column has the same weights.
  template <int Vectors> void doublePixels(int64_t x, RowMean* row) const {
    const auto even = columnMeans<Vectors>(0, x), odd = columnMeans<Vectors>(1, x);
    for (int j = 0; j < Vectors; ++j) {
      RowMean* const out = row + 2 * (x + j * kPixelsInVector) * Channels;
      store(out, Channels == 1 ? zipLow(even[j], odd[j]) : even[j]);
      store(out + (Channels == 1 ? 4 : 3), Channels == 1 ? zipHigh(even[j], odd[j]) : odd[j]);
    }
  }

  void combineRows(int count, float scale, T* out) const {
    const int64_t length = to_.width * Channels;
    int64_t i = 0;
    for (; i + 16 <= length; i += 16) combine<4>(count, scale, i, out + i);
    for (; i + 4 <= length; i += 4) combine<1>(count, scale, i, out + i);
    if (i < length) {
      T last[4];
      combine<1>(count, scale, i, last);
      std::memcpy(out + i, last, size_t(length - i) * sizeof(T));
    }
  }
  // Several vectors take turns, so that none waits for its last sum.
  template <int Vectors> void combine(int count, float scale, int64_t i, T* out) const {
    Sums sums[Vectors] = {};
    for (int k = 0; k < count; ++k) {
      const RowShare row = rows_[k];
      for (int j = 0; j < Vectors; ++j)
        sums[j] = sums[j] + Shares::ofRow(load<RowMeans>(row.means + i + 4 * j), row.weight, row.isWhole);
    }
    for (int j = 0; j < Vectors; ++j) Shares::storeMeans(sums[j], scale, out + 4 * j);
  }

  const Rows<const T> source_;
  const Rows<T> target_;
  const KelSizeL from_, to_;
  const float rate_;
  const Tap<T>* const taps_;
  const int kernelSize_, half_ = kernelSize_ / 2;
  const int64_t ringStep_ = roundUp(to_.width * Channels, 4) + 8;  // vectors at the end reach beyond it
  RowMean* const ring_;
  Column* const columns_;
  float* const weights_;
  T* const pixels_;      // a row of the source, continued by half_ pixels at both ends
  bool* const isWhole_;  // does this pixel fall on a new one?
  RowShare* const rows_;
};

}  // namespace kel
