// Where each pixel of the straight image lies in what a camera saw, as two images of coordinates.
#include "core/check.h"
#include "kelcv/sampling.h"
#include "sampling/lens.h"

namespace kel::sampling {
namespace {

void mapRadial(Rows<float> xMap, Rows<float> yMap, KelSize size, const RadialLens& lens) {
  for (int64_t v = 0; v < size.height; ++v) {
    const RadialRow<Grouping::squareFirst> row(lens, float(v));
    auto *toX = xMap[v], *toY = yMap[v];
    for (int u = 0; u < size.width; ++u) {
      float x, y;
      row.place(float(u), x, y);
      toX[u] = x;
      toY[u] = y;
    }
  }
}

// With x and y in focal lengths from the centre and r^2 = x^2 + y^2, a lens that stands at an angle adds
// 2*p1*x*y + p2*(r^2 + 2*x^2) to x and p1*(r^2 + 2*y^2) + 2*p2*x*y to y. What both have in common is a factor of
// the distance: bend.
void mapTilted(Rows<float> xMap, Rows<float> yMap, KelSize size, float fx, float fy, float cx, float cy, float k1,
               float k2, float p1, float p2) {
  const float inverseX = 1 / fx, inverseY = 1 / fy, twoP2 = p2 + p2, aside = fx * p2, down = fy * p1;
  for (int64_t v = 0; v < size.height; ++v) {
    const float row = float(v), dy = row - cy, y = dy * inverseY, ySquare = y * y, yBend = (p1 + p1) * y;
    auto *toX = xMap[v], *toY = yMap[v];
    for (int u = 0; u < size.width; ++u) {
      const float column = float(u), dx = column - cx, x = dx * inverseX, square = x * x + ySquare;
      const float bend = ((k2 * square + k1) * square + twoP2 * x) + yBend;
      toX[u] = dx * bend + (column + aside * square);
      toY[u] = dy * bend + (row + down * square);
    }
  }
}

KelResult createMaps(Rows<float> xMap, Rows<float> yMap, KelSize size, float fx, float fy, float cx, float cy, float k1,
                     float k2, float p1, float p2) {
  if (const KelResult failed = checkImages(size.width, size.height, xMap, yMap)) return failed;
  if (fx == 0 || fy == 0) return kelErrBadArg;
  if (p1 == 0 && p2 == 0)
    mapRadial(xMap, yMap, size, RadialLens(fx, fy, cx, cy, k1, k2));
  else
    mapTilted(xMap, yMap, size, fx, fy, cx, cy, k1, k2, p1, p2);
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
