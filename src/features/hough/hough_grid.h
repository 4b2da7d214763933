// The plane of all lines, cut into cells: x * cos(theta) + y * sin(theta) = rho.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "core/rows.h"

namespace kel::features {

// The sizes are fixed: callers allocate by them. They are formed as floating-point numbers and can be far larger
// than any grid in memory.
struct HoughGrid {
  double lastAngle;  // angles are numbered from 0 to this, and cover half a turn
  double distances;  // from 0 to this, exclusively

  HoughGrid(KelSize size, KelPointPolar step)
      : lastAngle(std::trunc(3.14159 / double(step.theta))),
        distances(std::trunc(float(2 * (int64_t(size.width) + size.height) + 1) / step.rho)) {}

  // The number of the distance 0: lines lie on both sides of the first pixel.
  int32_t middle() const { return (int32_t(distances) - 1) / 2; }
};

// A NaN is no step either.
inline bool isPositive(KelPointPolar step) { return step.rho > 0 && step.theta > 0; }

// Writes as much of a size as fits into 32 bits.
inline KelResult reportWrappedSize(double bytes, int* pSize) {
  *pSize = int32_t(int64_t(std::clamp(bytes, -0x1p62, 0x1p62)));
  return bytes > INT32_MAX ? kelWarnSizeOverflow : kelOk;
}

}  // namespace kel::features
