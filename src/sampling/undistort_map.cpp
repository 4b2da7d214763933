// Where each pixel of the straight image lies in what a camera saw, as two images of coordinates.
#include "core/check.h"
#include "core/simd.h"
#include "kelcv/sampling.h"
#include "sampling/lens.h"

namespace kel::sampling {
namespace {

// With x and y in focal lengths from the centre and r^2 = x^2 + y^2, a lens that stands at an angle adds
// 2*p1*x*y + p2*(r^2 + 2*x^2) to x and p1*(r^2 + 2*y^2) + 2*p2*x*y to y. What both have in common is a factor of
// the distance: bend.
struct TiltedLens {
  float fx, fy, cx, cy, k1, k2, p1, p2;
};
struct TiltedRow {
  TiltedLens lens;
  float row;

  template <class V> void place(V column, V& toX, V& toY) const {
    const auto [fx, fy, cx, cy, k1, k2, p1, p2] = lens;
    const float dy = row - cy, y = dy * (1 / fy);
    const V dx = column - cx, x = dx * (1 / fx), square = x * x + y * y;
    const V bend = ((k2 * square + k1) * square + (p2 + p2) * x) + (p1 + p1) * y;
    toX = dx * bend + (column + (fx * p2) * square);
    toY = dy * bend + (row + (fy * p1) * square);
  }
};

template <class Row, class Lens> void fillMaps(Rows<float> xMap, Rows<float> yMap, KelSize size, const Lens& lens) {
  for (int64_t v = 0; v < size.height; ++v) {
    const auto fill = [row = Row{lens, float(v)}, toX = xMap[v], toY = yMap[v]](int64_t u, auto column) {
      decltype(column) x, y;
      row.place(column, x, y);
      store(toX + u, x);
      store(toY + u, y);
    };
    int64_t u = 0;
    for (Ints four{0, 1, 2, 3}; u + 4 <= size.width; u += 4, four += 4) fill(u, toFloats(four));
    for (; u < size.width; ++u) fill(u, float(u));
  }
}

KelResult createMaps(Rows<float> xMap, Rows<float> yMap, KelSize size, float fx, float fy, float cx, float cy, float k1,
                     float k2, float p1, float p2) {
  if (const KelResult failed = checkImages(size.width, size.height, xMap, yMap)) return failed;
  if (fx == 0 || fy == 0) return kelErrBadArg;
  if (p1 == 0 && p2 == 0)
    fillMaps<RadialRow<Grouping::squareFirst>>(xMap, yMap, size, RadialLens(fx, fy, cx, cy, k1, k2));
  else
    fillMaps<TiltedRow>(xMap, yMap, size, TiltedLens{fx, fy, cx, cy, k1, k2, p1, p2});
  return kelOk;
}

}  // namespace
}  // namespace kel::sampling

using namespace kel::sampling;

KelResult keliCreateMapCameraUndistort_32f_C1R(float* pxMap, int xMapStep, float* pyMap, int yMapStep, KelSize roiSize,
                                               float fx, float fy, float cx, float cy, float k1, float k2, float p1,
                                               float p2, uint8_t*) {
  return createMaps({pxMap, xMapStep}, {pyMap, yMapStep}, roiSize, fx, fy, cx, cy, k1, k2, p1, p2);
}
