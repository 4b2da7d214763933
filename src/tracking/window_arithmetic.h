// The arithmetic of a point's window, a vector at a time.
//
// Windows of bytes hold their pixels times 128 in 16-bit integers, whose sums are exact. Others hold floats.
#pragma once

#include "sampling/bilinear.h"

namespace kel::tracking {

// Adds up products of floats.
class FloatSum {
 public:
  void add(Floats a, Floats b) { sum_ += lowDoubles(a) * lowDoubles(b) + highDoubles(a) * highDoubles(b); }
  void addRounded(Floats a, Floats b) { sum_ += lowDoubles(a * b) + highDoubles(a * b); }
  double total() const { return sum_[0] + sum_[1]; }

 private:
  Doubles sum_{};
};

// The same for 16-bit integers, and for up to 2^15 vectors. Halves of products are summed up apart from each other.
class ShortSum {
 public:
  void add(Shorts a, Shorts b) {
    const Ints products = dotPairs(a, b);
    low_ += products & 0xFFFF;
    high_ += products >> 16;
  }
  void addRounded(Shorts a, Shorts b) { add(a, b); }
  double total() const {
    const Doubles sum = (lowDoubles(high_) + highDoubles(high_)) * 65536.0 + (lowDoubles(low_) + highDoubles(low_));
    return sum[0] + sum[1];
  }

 private:
  Ints low_{}, high_{};
};

template <class T> struct WindowArithmetic {
  using Pixel = float;  // as it is sampled
  using Value = float;  // as it is calculated with
  using Sum = FloatSum;
  static constexpr float unit = 1;  // what a difference of one grey level is here

  // Part of the promised results: samples of the second image are never quite on a row, and those of slopes never quite
  // on a row or column. Points at whole numbers, as corners are, would otherwise move a little differently.
  static constexpr float leastDown = std::is_same_v<T, float> ? 1e-6f : 1e-9f, leastBetweenSlopes = 1e-6f;

  static sampling::FloatSampler<T, float> sampler(float x, float y) { return {x, y}; }

  // Scharr's mean, for slopes between pixels that lie two apart.
  static Floats mean(Floats a, Floats b, Floats c) { return ((a + c) * 3 + b * 10) * (1 / 32.0f); }
};

template <> struct WindowArithmetic<uint8_t> {
  using Pixel = uint16_t;
  using Value = int16_t;
  using Sum = ShortSum;
  static constexpr float unit = 128, leastDown = 0, leastBetweenSlopes = 0;

  static sampling::ByteSampler<uint16_t> sampler(float x, float y) { return {x, y, -7}; }

  static Shorts mean(Shorts a, Shorts b, Shorts c) {
    const Shorts outer = spreadPair(int16_t(3), int16_t(3)), inner = spreadPair(int16_t(10), int16_t(0));
    const auto rounded = [](Ints sum) { return roundToInts(toFloats(sum) * (1 / 32.0f)); };
    return saturateToShorts(rounded(dotPairs(zipLow(a, c), outer) + dotPairs(zipLow(b, b), inner)),
                            rounded(dotPairs(zipHigh(a, c), outer) + dotPairs(zipHigh(b, b), inner)));
  }
};

}  // namespace kel::tracking
