// Where the pixels of a row or column stand among those of a larger one, and which of these get a share.
#pragma once

#include <cfloat>
#include <cmath>
#include <cstdint>

namespace kel {

// By what a sum of shares is multiplied to become their mean. Where no weight is, nothing is to be divided.
inline float meanScale(float weights, float one) { return std::abs(weights) > FLT_MIN ? one / weights : weights; }

// The kernel is read as straight lines through its taps, of which taps[0] is the centre: so pixels that fall
// between two places have weights too. The 64-bit interface has formulas of its own, which can differ in the
// last bit.
template <class Tap, bool Wide> class Spread {
 public:
  Spread(int64_t pixel, float rate, const Tap* taps, int half) : taps_(taps), half_(half) {
    // The rounding of floats is part of the promised bits, but from 2^23 on it would take away all fractions. Before
    // that, at a power of 2, both products are the same, so no place comes too early or too late.
    const int64_t farPixel = (int64_t(1) << 22) >> ((rate > 2) + (rate > 4) + (rate > 8));
    const double place = pixel < farPixel ? float(pixel) * rate : double(pixel) * double(rate);
    const double whole = std::floor(place);
    before_ = int64_t(whole);
    fraction_ = float(place - whole);
  }

  bool isExact() const { return fraction_ == 0; }  // it falls on a place
  int64_t first() const { return before_ - half_ + !isExact(); }
  int64_t last() const { return before_ + half_; }

  Tap tap(int64_t place) const { return taps_[std::abs(place - before_)]; }  // the weight, if it is exact
  float weight(int64_t place) const {
    const float near = float(tap(place));
    if (isExact()) return near;
    const float far = float(tap(place - 1));
    return Wide ? near + (far - near) * fraction_ : near * (1 - fraction_) + far * fraction_;
  }
  float addWeight(float sum, int64_t place) const {
    if (!Wide || isExact()) return sum + weight(place);
    const float near = float(tap(place)), far = float(tap(place - 1));
    return (sum + near) + (far - near) * fraction_;
  }

 private:
  const Tap* taps_;
  int half_;
  int64_t before_;
  float fraction_;
};

}  // namespace kel
