// Enlarges an image by any rate: along the rows first, then down the columns. Every new pixel is the mean of
// the old ones around it, by their weights. Beyond its edges the image is mirrored.
#pragma once

#include <algorithm>

#include "core/buffer_size.h"
#include "core/extend.h"
#include "core/floats.h"
#include "core/numbers.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "pyramids/layer_state.h"
#include "pyramids/up/spread.h"

namespace kel::pyramids {

// --- Arithmetic: the shares of old pixels and rows in new ones, and the means that their sums give ---
//
// Old pixels that fall on a new one have whole taps for weights.

template <class T> struct FloatShares {
  using Sums = Floats;
  using RowMeans = Floats;
  static constexpr float kOne = 1;

  static Floats ofPixels(Floats pixels, Floats weights, bool) { return pixels * weights; }
  static Floats rowMeans(Floats sums, Floats scales) { return sums * scales; }

  static Floats ofRow(Floats row, float weight, bool) { return row * weight; }
  static auto means(Floats sums, float scale) {
    if constexpr (std::is_same_v<T, float>)
      return sums * scale;
    else
      return truncateToInts(minimum(sums * scale, spread(65535.0f)));  // rounded toward zero
  }
};

// Whole taps are multiplied exactly. Rows keep 7 fraction bits.
struct ByteShares {
  using Sums = Ints;
  using RowMeans = Ints;
  static constexpr float kOne = 32768;

  // Rounded. To add a half itself would round up what lies just below one.
  static Ints ofPixels(Floats pixels, Floats weights, bool) {
    return truncateToInts(pixels * weights + 0x0.FFFFFFp-1f);
  }
  static Ints rowMeans(Ints sums, Floats scales) { return truncateToInts(toFloats(sums) * scales + 128) >> 8; }

  static Ints ofRow(Ints row, float weight, bool isWhole) {
    return isWhole ? row * int32_t(weight) : truncateToInts(toFloats(row) * weight);
  }
  static Ints means(Ints sums, float scale) { return means(toFloats(sums), scale); }
  static Ints means(Floats sums, float scale) {
    return truncateToInts(minimum(sums * scale + 0x1p21f, spread(0x1p30f))) >> 22;  // 256 at most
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

  static Sums ofPixels(Floats pixels, Floats weights, bool areWhole) {
    if (areWhole) return {lowDoubles(pixels) * lowDoubles(weights), highDoubles(pixels) * highDoubles(weights)};
    return truncatedSums(pixels * weights, 0.5);
  }
  static Ints rowMeans(Sums sums, Floats scales) {
    return truncateToInts(minimum(toFloats(sums.low, sums.high) * scales + 128, spread(0x1p30f))) >> 8;
  }
  static Sums ofRow(Ints row, float weight, bool isWhole) {
    if (isWhole) return {lowDoubles(row) * double(weight), highDoubles(row) * double(weight)};
    return truncatedSums(toFloats(row) * weight, 0);
  }
  static Ints means(Sums sums, float scale) { return ByteShares::means(toFloats(sums.low, sums.high), scale); }

 private:
  static Sums truncatedSums(Floats shares, double added) {
    return {truncated(lowDoubles(shares) + added), truncated(highDoubles(shares) + added)};
  }
};

template <int Vectors> void storePixels(const Floats (&means)[Vectors], float* out) {
  for (int j = 0; j < Vectors; ++j) store(out + 4 * j, means[j]);
}
inline void storePixels(const Ints (&means)[1], uint16_t* out) {
  store8Bytes(out, saturateToWords(means[0], means[0]));
}
inline void storePixels(const Ints (&means)[4], uint16_t* out) {
  store(out, saturateToWords(means[0], means[1]));
  store(out + 8, saturateToWords(means[2], means[3]));
}
inline void storePixels(const Ints (&means)[1], uint8_t* out) {
  store4Bytes(out, saturateToBytes(saturateToShorts(means[0], means[0]), Shorts()));
}
inline void storePixels(const Ints (&means)[4], uint8_t* out) {
  store(out, saturateToBytes(saturateToShorts(means[0], means[1]), saturateToShorts(means[2], means[3])));
}

// --- The image ---

template <class T, int Channels, bool Wide, class Shares> class Enlargement {
  using Sums = typename Shares::Sums;
  using RowMeans = typename Shares::RowMeans;
  using RowMean = std::remove_reference_t<decltype(RowMeans()[0])>;
  using Place = PixelSpread<Tap<T>, Wide>;

  static constexpr bool kMarksWhole = std::is_same_v<Shares, OvershootingByteShares>;

  // New columns that are made together, in a vector for each channel. Elsewhere it holds the channels of one.
  static constexpr int kTogether = (Channels == 1 || sizeof(T) == 1) && !kMarksWhole ? 4 : 1;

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
        ring_(memory.takeZeros<RowMean>(kernelSize * ringPitch_)),
        columns_(memory.take<Columns>(roundUp(to.width, kTogether) / kTogether)),
        orders_(memory.take<Bytes>(kTogether == 1 ? 0 : roundUp(to.width, kTogether) / kTogether)),
        weights_(memory.take<float>(roundUp(to.width, kTogether) * kernelSize)),
        pixels_(memory.takeZeros<T>((from.width + 2 * half_) * Channels + 16 / int(sizeof(T))) + half_ * Channels),
        isWhole_(memory.take<bool>(kMarksWhole ? from.width + 2 * half_ : 0) + half_),
        rows_(memory.take<RowShare>(kernelSize)) {}

  void run() {
    weighColumns();
    int64_t first = -half_, next = first;  // the first old row that reaches the new one; the next for the ring
    for (int64_t y = 0; y < to_.height; ++y) {
      int count = 0;
      const float scale = weigh(y, from_.height, first, [&](int64_t row, const Place& at) {
        if (row >= next) {
          enlargeRow(row);
          next = row + 1;
        }
        rows_[count++] = {inRing(row), at.weight(y), at.isExact()};
      });
      combineRows(count, scale, target_.from(y, 0).first());
    }
  }

 private:
  struct Columns {
    int64_t first;  // the first old pixel that reaches the first of them
    int32_t count;  // how many reach one of them, at most
    float scales[kTogether];
  };
  struct RowShare {
    const RowMean* means;
    float weight;
    bool isWhole;
  };

  RowMean* inRing(int64_t row) const { return ring_ + (row + half_) % kernelSize_ * ringPitch_; }

  // Hands on all old pixels or rows that reach new one i, and returns what to multiply their sum by. `first` is the
  // first of them, or of those that reached an earlier one.
  template <class F> float weigh(int64_t i, int64_t size, int64_t& first, F handOn) const {
    const auto place = [this](int64_t old) { return Place(old, rate_, taps_, half_); };
    while (place(first).last() < i) ++first;
    float sum = 0;
    for (int64_t old = first; old < size + half_; ++old) {
      const Place at = place(old);
      if (at.first() > i) break;
      sum = at.addWeight(sum, i);
      handOn(old, at);
    }
    return meanScale(sum, Shares::kOne);
  }

  // Columns that fewer pixels reach than those beside them have no weight for the rest. For floats that is NaN: those
  // pixels can be infinite, and must not count at all.
  static constexpr float kNoWeight = std::is_same_v<T, float> ? NAN : 0;

  void weighColumns() {
    const int64_t width = roundUp(to_.width, kTogether);
    std::fill_n(weights_, width * kernelSize_, kNoWeight);
    int64_t first = -half_;
    for (int64_t i = 0; i < width; ++i) {
      const int64_t lane = i % kTogether;
      float* const weights = weights_ + (i - lane) * kernelSize_ + lane;
      int32_t count = 0;
      const float scale = weigh(i, from_.width, first, [&](int64_t x, const Place& at) {
        if (kMarksWhole) isWhole_[x] = at.isExact();
        weights[kTogether * count++] = at.weight(i);
      });
      Columns& columns = columns_[i / kTogether];
      if (lane == 0) columns = {first, 0, {}};
      columns.count = std::max(columns.count, count);
      columns.scales[lane] = scale;
      if (kTogether > 1) orderPixels(orders_[i / kTogether], lane, first - columns.first);
    }
  }

  // Each column finds the first channel of its first pixel, as 32 bits, so many places behind that of the first column.
  static void orderPixels(Bytes& order, int64_t lane, int64_t place) {
    for (size_t i = 0; i < 4; ++i)
      order[lane * 4 + i] = i < sizeof(T) ? uint8_t(place * Channels * sizeof(T) + i) : 128;
  }

  void enlargeRow(int64_t y) {
    extendRow<Channels * sizeof(T)>(source_[borderIndex(y, from_.height, kelBorderMirror, false, false)], from_.width,
                                    Border(kelBorderMirror), nullptr, -half_, from_.width + 2 * half_,
                                    pixels_ - half_ * Channels);
    RowMean* const out = inRing(y);
    // Copied, so that no write to a row can change them.
    const T* const row = pixels_;
    const Columns* group = columns_;
    const Bytes* groupOrder = orders_;
    const float* weights = weights_;
    const int64_t width = to_.width, pitch = kTogether * kernelSize_;
    for (int64_t i = 0; i < width; i += kTogether, weights += pitch) {
      const Columns& columns = *group++;
      const T* const pixels = row + columns.first * Channels;
      if constexpr (kTogether == 1) {
        Sums sums{};
        for (int k = 0; k < columns.count; ++k) {
          const bool isWhole = kMarksWhole && isWhole_[columns.first + k];
          sums = sums + Shares::ofPixels(fourFloats(anywhere(pixels + k * Channels)), spread(weights[k]), isWhole);
        }
        store(out + i * Channels, Shares::rowMeans(sums, spread(columns.scales[0])));
      } else {
        Sums sums[Channels] = {};
        const Bytes order = *groupOrder++;
#pragma GCC unroll 1  // there are few turns, and more code for them takes longer
        for (int k = 0; k < columns.count; ++k) {
          const Bytes near = load<Bytes>(pixels + k * Channels);
          const Floats weight = load<Floats>(weights + kTogether * k);
          for (int c = 0; c < Channels; ++c) {
            const Bytes ordered = shuffle(near, order + uint8_t(c));  // 128 and more still give 0
            if constexpr (std::is_same_v<T, float>)
              sums[c] = sums[c] + (Floats)((Ints)((Floats)ordered * weight) & (weight == weight));
            else
              sums[c] = sums[c] + Shares::ofPixels(toFloats((Ints)ordered), weight, false);
          }
        }
        const auto means = [&, scales = load<Floats>(columns.scales)](int c) {
          return Shares::rowMeans(sums[c], scales);
        };
        if constexpr (Channels == 1)
          store(out + i, means(0));
        else
          storeTogether(means(0), means(1), means(2), out + i * Channels);
      }
    }
  }

  // Four pixels from their channels.
  static void storeTogether(RowMeans a, RowMeans b, RowMeans c, RowMean* out) {
    const RowMeans first = zipLow(a, b), last = zipHigh(a, b);
    store(out, arrange<0, 1, 4, 2>(first, c));
    store(out + 4, arrange<0, 1, 4, 5>(arrange<3, 5, 3, 5>(first, c), last));
    store(out + 8, arrange<6, 2, 3, 7>(last, c));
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
    decltype(Shares::means(sums[0], scale)) means[Vectors];
    for (int j = 0; j < Vectors; ++j) means[j] = Shares::means(sums[j], scale);
    storePixels(means, out);
  }

  const Rows<const T> source_;
  const Rows<T> target_;
  const KelSizeL from_, to_;
  const float rate_;
  const Tap<T>* const taps_;
  const int kernelSize_, half_ = kernelSize_ / 2;
  const int64_t ringPitch_ = roundUp(roundUp(to_.width, kTogether) * Channels + 4 - kTogether, 4);  // with all writes
  RowMean* const ring_;
  Columns* const columns_;  // kTogether of them each
  Bytes* const orders_;     // for these: how to take their pixels out of a vector
  float* const weights_;
  T* const pixels_;      // a row of the source, continued by half_ pixels at both ends
  bool* const isWhole_;  // does this pixel fall on a new one?
  RowShare* const rows_;
};

}  // namespace kel::pyramids
