// The standard deviation of the pixels in a window around every pixel, read off integral images.
//
// With the sum s and the sum of squares q of n pixels it is sqrt(q/n - (s/n)^2). Each member has its own
// mixture of precisions, which decides how much of a small deviation survives the subtraction.
#include <algorithm>
#include <cmath>

#include "core/blocks.h"
#include "core/check.h"
#include "core/convert_scaled.h"
#include "core/simd.h"
#include "kelcv/analysis.h"

namespace kel::analysis {
namespace {

// Where the four corners of a window lie, relative to its pixel, and how many pixels it holds. The sum of
// the window is first - second - third + fourth.
struct Window {
  struct Corner {
    int64_t x, y;
  } first, second, third, fourth;
  int64_t columns;  // how many a table must have for an image one pixel wide, less 1
  double pixels;

  static Window straight(KelRect r) {
    const int64_t x = r.x, y = r.y, w = r.width, h = r.height;
    return {{x, y}, {x + w, y}, {x, y + h}, {x + w, y + h}, x + w, double(w) * double(h)};
  }
  // At 45 degrees: w runs down to the right, h down to the left.
  static Window tilted(KelRect r) {
    const int64_t x = r.x, y = r.y, w = r.width, h = r.height;
    return {{x - y, x + y},    {x - y - h, x + y + h},   {x - y + w, x + y + w}, {x - y + w - h, x + y + w + h},
            x + y + w + h - 1, 2 * double(w) * double(h)};
  }
};

// One row of the table at each corner, and the sum of a window in the precision of `Sum`. 32-bit integers
// wrap; they do so again in the subtraction, which makes the difference right.
template <class T> struct Corners {
  using Element = std::conditional_t<std::is_same_v<T, int32_t>, const uint32_t, const T>;
  const Anywhere<Element>*first, *second, *third, *fourth;

  Corners(Rows<const T> table, const Window& window, int64_t y)
      : first(row(table, window.first, y)),
        second(row(table, window.second, y)),
        third(row(table, window.third, y)),
        fourth(row(table, window.fourth, y)) {}
  static const Anywhere<Element>* row(Rows<const T> table, Window::Corner corner, int64_t y) {
    return reinterpret_cast<const Anywhere<Element>*>(table[y + corner.y] + corner.x);
  }

  template <class Sum = std::remove_const_t<Element>> auto sum(int x) const {
    const Sum s = (Sum(first[x]) - Sum(second[x])) - (Sum(third[x]) - Sum(fourth[x]));
    if constexpr (std::is_same_v<T, int32_t>) {
      return int32_t(s);
    } else {
      return s;
    }
  }

  // Of as many windows as a vector has lanes.
  template <class V> V sums(int x) const {
    return (load<V>(first + x) - load<V>(second + x)) - (load<V>(third + x) - load<V>(fourth + x));
  }
};

template <class T> T notNegative(T variance) { return variance < 0 ? 0 : variance; }

// --- One function for each member: from the corners to the variance at pixel x ---

float variance(const Corners<float>& sums, const Corners<double>& squares, double n, int x) {
  const double scale = 1 / n, mean = sums.sum(x) * scale;
  const float variance = float(squares.sum(x) * scale - mean * mean);
  return variance > 0 ? variance : 0;  // 0 for NaN too
}

float variance(const Corners<int32_t>& sums, const Corners<double>& squares, double n, int x) {
  const float mean = float(sums.sum(x)) / float(n);
  return notNegative(float(squares.sum(x)) / float(n) - mean * mean);
}
// The same for pixel x and the three after it. Divisions take most of the time, and compilers divide no more than two
// floats at once where doubles are around.
struct Four {
  int x;
};
Floats variance(const Corners<int32_t>& sums, const Corners<double>& squares, double n, Four pixels) {
  const int x = pixels.x;
  const Floats count = spread(float(n)), mean = toFloats((Ints)sums.sums<UInts>(x)) / count;
  const Floats square = toFloats(squares.sums<Doubles>(x), squares.sums<Doubles>(x + 2)) / count;
  const Floats variance = square - mean * mean;
  return select(variance < 0, Floats{}, variance);
}

float variance(const Corners<int32_t>& sums, const Corners<int32_t>& squares, double n, int x) {
  const float scale = 1 / float(n), mean = float(sums.sum(x)) * scale;
  return notNegative(float(squares.sum(x)) * scale - mean * mean);
}

float tiltedVariance(const Corners<float>& sums, const Corners<double>& squares, double n, int x) {
  const double scale = 1 / n, mean = sums.sum<double>(x) * scale;
  return float(notNegative(squares.sum(x) * scale - mean * mean));
}

float tiltedVariance(const Corners<int32_t>& sums, const Corners<double>& squares, double n, int x) {
  const double mean = float(sums.sum(x)) * (1 / float(n));
  return float(notNegative(squares.sum(x) * (1 / n) - mean * mean));
}

float tiltedVariance(const Corners<int32_t>& sums, const Corners<int32_t>& squares, double n, int x) {
  const float scale = 1 / float(n);
  const double mean = float(sums.sum(x)) * scale;
  const float square = float(squares.sum(x)) * scale;
  return float(notNegative(double(square) - mean * mean));
}

// --- The walk ---

// `root` writes a row of deviations, from a function that gives the variance at pixel x.
template <class Sum, class Square, class Out, class Variance, class Root>
KelResult windowDeviations(Rows<const Sum> sums, Rows<const Square> squares, Rows<Out> dst, KelSize size, KelRect rect,
                           const Window& window, Variance variance, Root root) {
  const int64_t columns = window.columns + size.width;
  if (const KelResult failed = checkImages(size, Sized{sums, columns}, Sized{dst, size.width}, Sized{squares, columns}))
    return failed;
  if (rect.x < 0 || rect.y < 0 || rect.width < 1 || rect.height < 1) return kelErrSize;

  for (int y = 0; y < size.height; ++y) {
    const Corners<Sum> s(sums, window, y);
    const Corners<Square> q(squares, window, y);
    root([&](auto x) { return variance(s, q, window.pixels, x); }, dst[y], size.width);
  }
  return kelOk;
}

constexpr auto straight = [](const auto& sums, const auto& squares, double n, auto x) {
  return variance(sums, squares, n, x);
};
constexpr auto tilted = [](const auto& sums, const auto& squares, double n, int x) {
  return tiltedVariance(sums, squares, n, x);
};
constexpr auto root = [](auto variance, auto* out, int n) {
  for (int x = 0; x < n; ++x) out[x] = std::sqrt(variance(x));
};
constexpr auto rootsOfFour = [](auto variance, auto* out, int n) {
  int x = 0;
  for (; x < (n & -4); x += 4) store(out + x, squareRoot(variance(Four{x})));
  for (; x < n; ++x) out[x] = std::sqrt(variance(x));
};

// Scaled and rounded: the root in double precision, or what single precision makes of it.
template <class Precision> auto scaledRoot(int scaleFactor) {
  const float scale = ScaleFactorPow2_32f(std::max(scaleFactor, -127));  // finite, so that 0 stays 0
  const auto rounded = [=](Doubles low, Doubles high) {
    const auto saturated = [=](Doubles v) { return minimum(v * double(scale) + 0.5, spread(2147483647.0)); };
    return truncateToInts(saturated(low), saturated(high));
  };
  return [=](auto variance, auto* out, int n) {
    // Variances first, as bits in the destination: their roots go four at a time.
    auto* variances = reinterpret_cast<Anywhere<float>*>(out);
    for (int x = 0; x < n; ++x) variances[x] = variance(x);
    forBlocks<4>(variances, out, n, [=](const auto* in, auto* four) {
      const Floats variance = load<Floats>(in), root = squareRoot(variance);
      if constexpr (std::is_same_v<Precision, float>) {
        store(four, rounded(lowDoubles(root), highDoubles(root)));
      } else {
        // Single precision finds the same integer, unless the sum is so close to one that its last bits decide.
        const Floats sum = root * scale + 0.5f;
        const Ints integers = truncateToInts(sum);
        const Floats fraction = sum - toFloats(integers), margin = sum * 0x1p-21f;
        const Ints safe = (fraction > margin) & (fraction < 1.0f - margin);
        if (signBits(safe) == 0xFFFF) {
          store(four, integers);
        } else {
          store(four, rounded(squareRoot(lowDoubles(variance)), squareRoot(highDoubles(variance))));
        }
      }
    });
  };
}

}  // namespace
}  // namespace kel::analysis

using namespace kel::analysis;

KelResult keliRectStdDev_32f_C1R(const float* pSum, int sumStep, const double* pSqr, int sqrStep, float* pDst,
                                 int dstStep, KelSize roiSize, KelRect rect) {
  return windowDeviations<float, double, float>({pSum, sumStep}, {pSqr, sqrStep}, {pDst, dstStep}, roiSize, rect,
                                                Window::straight(rect), straight, root);
}
KelResult keliRectStdDev_32s32f_C1R(const int32_t* pSum, int sumStep, const double* pSqr, int sqrStep, float* pDst,
                                    int dstStep, KelSize roiSize, KelRect rect) {
  return windowDeviations<int32_t, double, float>({pSum, sumStep}, {pSqr, sqrStep}, {pDst, dstStep}, roiSize, rect,
                                                  Window::straight(rect), straight, rootsOfFour);
}
KelResult keliRectStdDev_32s_C1RSfs(const int32_t* pSum, int sumStep, const int32_t* pSqr, int sqrStep, int32_t* pDst,
                                    int dstStep, KelSize roiSize, KelRect rect, int scaleFactor) {
  return windowDeviations<int32_t, int32_t, int32_t>({pSum, sumStep}, {pSqr, sqrStep}, {pDst, dstStep}, roiSize, rect,
                                                     Window::straight(rect), straight, scaledRoot<double>(scaleFactor));
}

KelResult keliTiltedRectStdDev_32f_C1R(const float* pSum, int sumStep, const double* pSqr, int sqrStep, float* pDst,
                                       int dstStep, KelSize roiSize, KelRect rect) {
  return windowDeviations<float, double, float>({pSum, sumStep}, {pSqr, sqrStep}, {pDst, dstStep}, roiSize, rect,
                                                Window::tilted(rect), tilted, root);
}
KelResult keliTiltedRectStdDev_32s32f_C1R(const int32_t* pSum, int sumStep, const double* pSqr, int sqrStep,
                                          float* pDst, int dstStep, KelSize roiSize, KelRect rect) {
  return windowDeviations<int32_t, double, float>({pSum, sumStep}, {pSqr, sqrStep}, {pDst, dstStep}, roiSize, rect,
                                                  Window::tilted(rect), tilted, root);
}
KelResult keliTiltedRectStdDev_32s_C1RSfs(const int32_t* pSum, int sumStep, const int32_t* pSqr, int sqrStep,
                                          int32_t* pDst, int dstStep, KelSize roiSize, KelRect rect, int scaleFactor) {
  return windowDeviations<int32_t, int32_t, int32_t>({pSum, sumStep}, {pSqr, sqrStep}, {pDst, dstStep}, roiSize, rect,
                                                     Window::tilted(rect), tilted, scaledRoot<float>(scaleFactor));
}
