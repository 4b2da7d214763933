// Where the pixels of a coarser level lie in the finer one.
#pragma once

#include <cmath>
#include <cstdint>

namespace kel::pyramids {

// The rounding of floats is part of the promised bits, but from 2^23 on it would take away all fractions. So from this
// pixel on places are doubles. It is a power of 2, where both agree: places never go back.
inline int64_t firstFarPixel(float rate) { return (int64_t(1) << 22) >> ((rate > 2) + (rate > 4) + (rate > 8)); }

struct FinerPlace {
  int64_t before;
  float fraction;  // how far behind that pixel it lies

  FinerPlace(int64_t pixel, float rate) {
    const double place = pixel < firstFarPixel(rate) ? float(pixel) * rate : double(pixel) * double(rate);
    const double whole = std::floor(place);
    before = int64_t(whole);
    fraction = float(place - whole);
  }
};

}  // namespace kel::pyramids
