// Samples from between pixels: the mean of a pixel and its right, lower and lower right neighbour, by how close
// the sample lies to each.
//
// A sampler is made for one place between four pixels, `x` of the way to the right and `y` of the way down. It reads
// as many pixels of a row as a vector holds samples, each with its right neighbour, and makes samples between two
// such rows. Floats are promised to the bit: they are added in the order written here.
#pragma once

#include <algorithm>
#include <numeric>

#include "core/floats.h"
#include "core/numbers.h"

namespace kel::sampling {

template <class Src, class Dst> class FloatSampler {
 public:
  static constexpr int lanes = 4;
  using Pixels = const Anywhere<const Src>*;
  template <class V = Floats> struct Row { V left, right; };

  FloatSampler(float x, float y)
      : x_(x),
        y_(y),
        topLeft_((1 - y) * (1 - x)),
        topRight_((1 - y) * x),
        bottomLeft_(y * (1 - x)),
        bottomRight_(y * x) {}

  static Row<> read(Pixels p) { return {fourFloats(p), fourFloats(p + 1)}; }
  static Row<float> readOne(Pixels p) { return {float(p[0]), float(p[1])}; }

  template <class V> V between(const Row<V>& above, const Row<V>& below) const { return upper(above) + lower(below); }
  template <class V> V upper(const Row<V>& row) const { return topLeft_ * row.left + topRight_ * row.right; }
  template <class V> V lower(const Row<V>& row) const { return bottomLeft_ * row.left + bottomRight_ * row.right; }

  // What turns a row's share in the samples above it into that in those below.
  float upperByLower() const { return (1 - y_) / y_; }

  // Samples beyond the image: from its left or right edge, its upper or lower edge, and a corner. Part of the promised
  // bits: integers are rounded at the sides, but cut off above and below.
  Dst down(float upper, float lower) const { return rounded((1 - y_) * upper + y_ * lower); }
  Dst across(float left, float right) const { return cutOff((1 - x_) * left + x_ * right); }
  Dst alone(Src pixel) const { return Dst(pixel); }

  // Integers saturate, since a fraction may be a little less than 0, and a sample of black and white pixels then too.
  static void write(Anywhere<Dst>* out, Floats samples) {
    if constexpr (std::is_same_v<Dst, float>) {
      store(out, samples);
    } else if constexpr (std::is_same_v<Dst, uint16_t>) {
      store8Bytes(out, saturateToWords(roundToInts(samples), Ints{}));
    } else {
      store8Bytes(out, saturateToShorts(roundToInts(samples), Ints{}));
    }
  }
  static void write(Anywhere<Dst>* out, float sample) { *out = rounded(sample); }

 private:
  static Dst cutOff(float sample) {
    if constexpr (std::is_same_v<Dst, float>)
      return sample;
    else
      return saturate<Dst>(truncateToInt(sample));
  }
  static Dst rounded(float sample) {
    if constexpr (std::is_same_v<Dst, float>)
      return sample;
    else
      return saturate<Dst>(roundToInt(sample));
  }

  float x_, y_, topLeft_, topRight_, bottomLeft_, bottomRight_;
};

// Bytes are sampled in integers, with weights that add up to 2^14. The result is scaled by 2^-scaleFactor.
template <class Dst> class ByteSampler {
 public:
  static constexpr int lanes = 8;
  struct Row {
    Shorts first, second;  // four pixels each, with their right neighbours by turns
  };
  struct Pair {
    int left, right;
  };

  ByteSampler(float x, float y, int scaleFactor = 0) : x_(share(x)), y_(share(y)) {
    // Any larger factor leaves nothing of a byte, and a smaller one has long left 16 bits.
    shift_ = 14 + std::clamp(scaleFactor, -13, 17);
    half_ = 1 << (shift_ - 1);

    // Part of the promised bits: each weight is cut off and one larger, and the first of the largest makes up for it.
    const int left = kWhole - x_, top = kWhole - y_;
    int weights[] = {top * left, y_ * left, top * x_, y_ * x_};
    for (int& weight : weights) weight = (weight >> 14) + 1;
    *std::max_element(weights, weights + 4) -= std::accumulate(weights, weights + 4, -kWhole);
    top_ = spreadPair(int16_t(weights[0]), int16_t(weights[2]));
    bottom_ = spreadPair(int16_t(weights[1]), int16_t(weights[3]));
  }

  static Row read(const uint8_t* p) {
    const Bytes pairs = zipLow(load8Bytes<Bytes>(p), load8Bytes<Bytes>(p + 1));
    return {lowShorts(pairs), highShorts(pairs)};
  }
  static Pair readOne(const uint8_t* p) { return {p[0], p[1]}; }

  Words between(const Row& above, const Row& below) const {
    const Ints first = dotPairs(above.first, top_) + dotPairs(below.first, bottom_);
    const Ints second = dotPairs(above.second, top_) + dotPairs(below.second, bottom_);
    return saturateToWords((first + half_) >> shift_, (second + half_) >> shift_);
  }
  Dst between(const Pair& above, const Pair& below) const {
    return rounded(above.left * top_[0] + above.right * top_[1] + below.left * bottom_[0] + below.right * bottom_[1]);
  }

  Dst down(int upper, int lower) const { return rounded(upper * (kWhole - y_) + lower * y_); }
  Dst across(int left, int right) const { return rounded(left * (kWhole - x_) + right * x_); }
  Dst alone(int pixel) const { return rounded(pixel * kWhole); }

  static void write(Anywhere<Dst>* out, Words samples) {
    if constexpr (sizeof(Dst) == 1) {
      store8Bytes(out, saturateToBytes((Shorts)samples, (Shorts)samples));
    } else {
      store(out, samples);
    }
  }
  static void write(Anywhere<Dst>* out, Dst sample) { *out = sample; }

 private:
  static constexpr int kWhole = 1 << 14;

  // A fraction may be a little less than 0.
  static int share(float fraction) { return std::max(truncateToInt(fraction * float(kWhole) + 0.5f), 0); }
  Dst rounded(int sum) const { return saturate<Dst>((sum + half_) >> shift_); }

  int x_, y_, shift_, half_;
  Shorts top_, bottom_;  // weights of pixels and their right neighbours by turns
};

// n samples between two rows, which are read one pixel further than that.
template <class Sampler, class Src, class Dst>
void sampleRow(const Sampler sampler, Src* top, Src* bottom, Dst* out, int64_t n) {
  const auto at = [=](int64_t i) { return sampler.between(sampler.read(top + i), sampler.read(bottom + i)); };
  constexpr int lanes = Sampler::lanes;
  if (n < lanes) {
    for (int64_t i = 0; i < n; ++i) {
      sampler.write(out + i, sampler.between(sampler.readOne(top + i), sampler.readOne(bottom + i)));
    }
    return;
  }
  // The last vector overlaps the one before it, and comes first in case that `out` is one of the rows.
  const auto last = at(n - lanes);
  for (int64_t i = 0; i < n - lanes; i += lanes) sampler.write(out + i, at(i));
  sampler.write(out + n - lanes, last);
}

// Two rows of samples between three rows of pixels. The second takes its upper pixels' share from what the first made
// of them, times `ratio`.
template <class Sampler, class Src>
void sampleTwoRows(const Sampler sampler, float ratio, Src* top, Src* middle, Src* bottom, Anywhere<float>* first,
                   Anywhere<float>* second, int64_t n) {
  const auto sample = [=](int64_t i, auto read) {
    const auto shared = sampler.lower(read(middle + i)), last = sampler.lower(read(bottom + i));
    sampler.write(first + i, sampler.upper(read(top + i)) + shared);
    sampler.write(second + i, ratio * shared + last);
  };
  int64_t i = 0;
  for (; i + 4 <= n; i += 4) sample(i, [](Src* p) { return Sampler::read(p); });
  for (; i < n; ++i) sample(i, [](Src* p) { return Sampler::readOne(p); });
}

// Row after row, or by twos, which decides the last bit of floats.
template <class Sampler, class Src, class Dst>
[[gnu::flatten]] void sampleRows(const Sampler sampler, Rows<Src> src, Rows<Dst> dst, int64_t width, int64_t height,
                                 bool byTwos) {
  int64_t y = 0;
  if constexpr (std::is_same_v<Dst, float>) {
    if (byTwos) {
      for (const float ratio = sampler.upperByLower(); y + 2 <= height; y += 2)
        sampleTwoRows(sampler, ratio, src[y], src[y + 1], src[y + 2], dst[y], dst[y + 1], width);
    }
  }
  for (; y < height; ++y) sampleRow(sampler, src[y], src[y + 1], dst[y], width);
}

// The same one by one, in strips that go down: so every pixel is read only once. Source and destination must not
// overlap.
template <class Sampler, class Src, class Dst>
void sampleWindow(const Sampler sampler, Rows<Src> src, Rows<Dst> dst, int64_t width, int64_t height) {
  constexpr int lanes = Sampler::lanes, cached = 32;  // so many rows stay in the nearest cache
  if (width < lanes) {
    for (int64_t y = 0; y < height; ++y) sampleRow(sampler, src[y], src[y + 1], dst[y], width);
    return;
  }
  for (int64_t top = 0; top < height; top += cached) {
    const int64_t bottom = std::min(top + cached, height);
    for (int64_t x = 0; x < width; x += lanes) {
      const int64_t left = std::min(x, width - lanes);
      auto above = sampler.read(src[top] + left);
      for (int64_t y = top; y < bottom; ++y) {
        const auto below = sampler.read(src[y + 1] + left);
        sampler.write(dst[y] + left, sampler.between(above, below));
        above = below;
      }
    }
  }
}

}  // namespace kel::sampling
