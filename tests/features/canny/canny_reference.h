// Canny's rule, one pixel at a time.
#pragma once

#include <algorithm>
#include <vector>

#include "support/image.h"

namespace kel::test {

struct EdgePoint {
  double length;  // 0 if it is too short for an edge
  int x, y;       // the step to the next pixel along the gradient, to the right or straight down
  bool steep;     // long enough to begin an edge
};

// The step for boundaries at the given tangents, compared as floats.
template <class Real> void setStep(EdgePoint& point, double dx, double dy, Real flat, Real steep) {
  const float x = std::abs(float(dx)), y = std::abs(float(dy));
  if (y > float(Real(x) * steep)) {
    point.x = 0, point.y = 1;
  } else if (y < float(Real(x) * flat)) {
    point.x = 1, point.y = 0;
  } else {
    point.x = 1, point.y = std::signbit(dx) == std::signbit(dy) ? 1 : -1;
  }
}

// point(x, y) tells about each pixel.
template <class Point> void plainEdges(Image<uint8_t>& edges, Point point) {
  const int width = edges.width, height = edges.height;
  std::vector<EdgePoint> points;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) points.push_back(point(x, y));
  const auto at = [&](int x, int y) {
    const bool inside = x >= 0 && x < width && y >= 0 && y < height;
    return inside ? points[size_t(y * width + x)] : EdgePoint{};
  };

  Image<uint8_t> ridges(width, height);
  ridges.fill([&](int x, int y, int) {
    const auto p = at(x, y);
    double before = at(x - p.x, y - p.y).length, after = at(x + p.x, y + p.y).length;
    const bool straight = p.x == 0 || p.y == 0;
    return p.length > before && (straight ? p.length >= after : p.length > after);
  });
  edges.fill([&](int x, int y, int) { return ridges.get(x, y) && at(x, y).steep ? 255 : 0; });
  for (bool grown = true; grown;) {
    grown = false;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        if (!ridges.get(x, y) || edges.get(x, y)) continue;
        for (int v = std::max(y - 1, 0); v <= std::min(y + 1, height - 1); ++v)
          for (int u = std::max(x - 1, 0); u <= std::min(x + 1, width - 1); ++u)
            if (edges.get(u, v)) grown = true, edges.set(x, y, 255);
      }
    }
  }
}

}  // namespace kel::test
