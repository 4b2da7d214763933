// Which pixels of a larger row or column get a share of an old one.
#pragma once

#include <cfloat>
#include <cmath>
#include <cstdint>

#include "pyramids/place.h"

namespace kel::pyramids {

// By what a sum of shares is multiplied to become their mean. Where no weight is, nothing is to be divided.
inline float meanScale(float weights, float one) { return std::abs(weights) > FLT_MIN ? one / weights : weights; }

// The kernel is read as straight lines through its taps, of which taps[0] is the centre: so pixels that fall
// between two places have weights too. The 64-bit interface has formulas of its own, which can differ in the
// last bit.
template <class Tap, bool Wide> class PixelSpread {
 public:
  PixelSpread(int64_t pixel, float rate, const Tap* taps, int half) : taps_(taps), half_(half), at_(pixel, rate) {}

  bool isExact() const { return at_.fraction == 0; }  // it falls on a place
  int64_t first() const { return at_.before - half_ + !isExact(); }
  int64_t last() const { return at_.before + half_; }

  Tap tap(int64_t place) const { return taps_[std::abs(place - at_.before)]; }  // the weight, if it is exact
  float weight(int64_t place) const {
    const float near = float(tap(place));
    if (isExact()) return near;
    const float far = float(tap(place - 1));
    return Wide ? near + (far - near) * at_.fraction : near * (1 - at_.fraction) + far * at_.fraction;
  }
  float addWeight(float sum, int64_t place) const {
    if (!Wide || isExact()) return sum + weight(place);
    const float near = float(tap(place)), far = float(tap(place - 1));
    return (sum + near) + (far - near) * at_.fraction;
  }

 private:
  const Tap* taps_;
  int half_;
  FinerPlace at_;
};

}  // namespace kel::pyramids
