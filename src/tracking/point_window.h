// One point at one level of the pyramids.
//
// Of a window around a point in the first image, the slopes gx and gy tell how its pixels would change if it
// moved. At the place where it is thought to be in the second image, the differences d remain. The step that
// explains them best solves
//
//   | sum gx*gx  sum gx*gy |   | dx |   | sum gx*d |
//   | sum gx*gy  sum gy*gy | * | dy | = | sum gy*d |
//
// and is repeated from there.
#pragma once

#include <cfloat>
#include <cmath>

#include "core/buffer_size.h"
#include "core/scratch.h"
#include "sampling/window_copy.h"
#include "tracking/window_arithmetic.h"

namespace kel::tracking {

template <class T> struct Level {
  Rows<const T> first, second;
  KelSize size;
  Rows<const typename WindowArithmetic<T>::Value> slopeX{nullptr, 0}, slopeY{nullptr, 0};  // of the first, if known
};

struct Limits {
  int maxSteps;
  double squaredThreshold;  // of a step's length: a shorter one is the last
};

enum class Outcome {
  found,
  indistinct,  // the slopes do not tell where the window is
  outside      // the windows have nothing in common
};

template <class T> class PointWindow {
 public:
  using Arithmetic = WindowArithmetic<T>;
  using Pixel = typename Arithmetic::Pixel;
  using Value = typename Arithmetic::Value;
  using Sum = typename Arithmetic::Sum;
  using Vector = Lanes<Value>;
  static constexpr int lanes = laneCount<Value>;

  PointWindow(Scratch& memory, int32_t size)
      : size_(size),
        pitch_(roundUp(size + 2 + lanes, lanes)),
        pixels_(memory.takeZeros<Value>((size + 2) * pitch_)),
        slopeX_(memory.take<Value>(size * pitch_)),
        slopeY_(memory.take<Value>(size * pitch_)),
        cells_(memory.take<Cell>(size * roundUp(size, lanes) / lanes)),
        narrow_(memory.take<T>((size + 1) * 2 * lanes), 2 * lanes * int64_t(sizeof(T))) {}

  // Moves `to` from where the point is thought to be to where it is. Writes the error if asked to.
  Outcome refine(const Level<T>& level, KelPoint32f from, KelPoint32f& to, const Limits& limits, float* error) {
    const Region inFirst = lookAt(level, from);
    Region inBoth{};
    Slopes slopes{};
    double lastX = double(level.size.width) + level.size.height, lastY = lastX;
    for (int step = 0; step < limits.maxSteps; ++step) {
      const sampling::WindowPlace place(to, {size_, size_}, level.size);
      const Region before = inBoth;
      inBoth = common(inFirst, place);
      if (inBoth.isEmpty()) return Outcome::outside;
      if (inBoth != before) slopes = arrange(inBoth);
      const double determinant = slopes.xx * slopes.yy - slopes.xy * slopes.xy;
      if (determinant < DBL_EPSILON) return Outcome::indistinct;
      const Differences d = compare(level.second, place, inBoth);
      const double scale = 1 / determinant;
      const double dx = (slopes.yy * d.x - slopes.xy * d.y) * scale, dy = (slopes.xx * d.y - slopes.xy * d.x) * scale;
      to = {float(to.x + dx), float(to.y + dy)};
      if (limits.squaredThreshold > dx * dx + dy * dy) break;

      // There and back again: the truth lies in the middle.
      constexpr double same = 0.00034526698f;  // the root of FLT_EPSILON
      if (std::abs(lastX + dx) < same && std::abs(lastY + dy) < same) {
        to = {float(to.x - 0.5 * dx), float(to.y - 0.5 * dy)};
        break;
      }
      lastX = dx;
      lastY = dy;
    }
    if (!error) return Outcome::found;

    // Nobody will look at this estimate again. It may have run away with the last step, or not be a number.
    if (common(inFirst, {to, {size_, size_}, level.size}).isEmpty()) return Outcome::outside;
    *error = rootMeanSquare(inBoth);
    return Outcome::found;
  }

 private:
  // Columns and rows of the window, without the last ones.
  struct Region {
    int64_t left, top, right, bottom;
    bool isEmpty() const { return left >= right || top >= bottom; }
    bool operator==(const Region&) const = default;
  };
  static Region common(const Region& a, const sampling::WindowPlace& b) {
    return {std::max(a.left, b.x.begin), std::max(a.top, b.y.begin), std::min(a.right, b.x.end),
            std::min(a.bottom, b.y.end)};
  }

  // Neighbouring pixels as the steps read them, strip by strip, each from top to bottom. What does not count is 0.
  struct Cell {
    Vector pixels, slopeX, slopeY, differences;
  };

  // Sums of products: of slopes with each other, and of differences with slopes.
  struct Slopes {
    double xx, xy, yy;
  };
  struct Differences {
    double x, y;
  };

  // Cuts the window out of the first image and finds its slopes. Returns what of it lies in the image.
  Region lookAt(const Level<T>& level, KelPoint32f centre) {
    const KelSize window{size_ + 2, size_ + 2};  // slopes need a pixel more on all sides
    const sampling::WindowPlace place(centre, window, level.size);
    const auto& [x, y] = place;
    const int64_t left = std::max<int64_t>(x.begin, 1) - 1, width = std::min<int64_t>(x.end, size_ + 1) - 1 - left;
    const int64_t top = std::max<int64_t>(y.begin, 1) - 1, height = std::min<int64_t>(y.end, size_ + 1) - 1 - top;
    const Region region{left, top, left + width, top + height};
    if (region.isEmpty()) return region;

    const Rows<Pixel> pixels(reinterpret_cast<Pixel*>(pixels_), pitch_ * int64_t(sizeof(Pixel)));
    sampling::copyWindow(Arithmetic::sampler(x.fraction, y.fraction), level.first, level.size, pixels, window, place);
    const int64_t first = top * pitch_ + left;
    if (level.slopeX) {
      const int64_t row = y.start + 1 + top, column = x.start + 1 + left, step = pitch_ * int64_t(sizeof(Value));
      const sampling::FloatSampler<Value, Value> sampler(std::max(x.fraction, Arithmetic::leastBetweenSlopes),
                                                         std::max(y.fraction, Arithmetic::leastBetweenSlopes));
      sampling::sampleWindow(sampler, level.slopeX.from(row, column), Rows<Value>(slopeX_ + first, step), width,
                             height);
      sampling::sampleWindow(sampler, level.slopeY.from(row, column), Rows<Value>(slopeY_ + first, step), width,
                             height);
    } else {
      for (int64_t i = 0; i < height; ++i) findSlopes(first + i * pitch_, width);
    }
    return region;
  }

  // Of n pixels next to each other, from the pixels around them. Whole vectors, whose ends nobody looks at.
  void findSlopes(int64_t first, int64_t n) {
    for (int64_t i = first; i < first + n; i += lanes) {
      const auto pixels = [&](int x, int y) { return load<Vector>(pixels_ + i + y * pitch_ + x); };
      const auto across = [&](int y) { return pixels(2, y) - pixels(0, y); };
      const auto down = [&](int x) { return pixels(x, 2) - pixels(x, 0); };
      store(slopeX_ + i, Arithmetic::mean(across(0), across(1), across(2)));
      store(slopeY_ + i, Arithmetic::mean(down(0), down(1), down(2)));
    }
  }

  // Calls f(cells, left, counted) for strips that cover the region, `left` being the first column. The last strip
  // overlaps the one before it, if there is one; `counted` selects the columns that are new.
  template <class F> void forStrips(const Region& region, F f) {
    Vector index;
    for (int i = 0; i < lanes; ++i) index[i] = Value(i);
    Cell* cells = cells_;
    for (int64_t x = region.left; x < region.right; x += lanes, cells += region.bottom - region.top) {
      const int64_t left = std::max(region.left, std::min(x, region.right - lanes));
      f(cells, left, (index >= Value(x - left)) & (index < Value(std::min<int64_t>(region.right - left, lanes))));
    }
  }

  Slopes arrange(const Region& region) {
    Slopes sums{};
    forStrips(region, [&](Cell* cell, int64_t left, auto counted) {
      const auto read = [&](const Value* p) { return (Vector)(load<decltype(counted)>(p) & counted); };
      Sum xx, xy, yy;
      for (int64_t i = region.top; i < region.bottom; ++i, ++cell) {
        const int64_t at = i * pitch_ + left;
        const Vector x = read(slopeX_ + at), y = read(slopeY_ + at);
        *cell = {read(pixels_ + at + pitch_ + 1), x, y, Vector{}};
        xx.addRounded(x, x);
        xy.addRounded(x, y);
        yy.addRounded(y, y);
      }
      sums.xx += xx.total();
      sums.xy += xy.total();
      sums.yy += yy.total();
    });
    return sums;
  }

  // Subtracts the second image from the window.
  Differences compare(Rows<const T> image, const sampling::WindowPlace& place, const Region& region) {
    const auto& [x, y] = place;
    Rows<const T> source = image.from(y.start + region.top, x.start + region.left);
    const int64_t width = region.right - region.left, height = region.bottom - region.top;
    if (width < lanes) {
      // A vector would read beyond the image: there is room in a copy.
      for (int64_t i = 0; i <= height; ++i) {
        std::fill_n(std::copy_n(source[i], width + 1, narrow_[i]), lanes - width, T(0));
      }
      source = narrow_;
    }
    const auto sampler = Arithmetic::sampler(x.fraction, std::max(y.fraction, Arithmetic::leastDown));
    Differences sums{};
    forStrips(region, [&](Cell* cell, int64_t left, auto) {
      const auto strip = source.from(0, left - region.left);
      Sum sumX, sumY;
      auto above = sampler.read(strip[0]);
      for (int64_t i = 0; i < height; ++i, ++cell) {
        const auto below = sampler.read(strip[i + 1]);
        cell->differences = cell->pixels - (Vector)sampler.between(above, below);
        sumX.add(cell->slopeX, cell->differences);
        sumY.add(cell->slopeY, cell->differences);
        above = below;
      }
      sums.x += sumX.total();
      sums.y += sumY.total();
    });
    return sums;
  }

  // Of the differences, without the last row and column.
  float rootMeanSquare(const Region& region) {
    const int64_t width = region.right - region.left - 1, height = region.bottom - region.top - 1;
    if (width < 1 || height < 1) return 0;
    double squares = 0;
    forStrips(region, [&](Cell* cell, int64_t left, auto counted) {
      if (left + lanes >= region.right) counted[region.right - 1 - left] = 0;
      Sum sum;
      for (int64_t i = 0; i < height; ++i, ++cell) {
        const Vector d = (Vector)((decltype(counted))cell->differences & counted);
        sum.add(d, d);
      }
      squares += sum.total();
    });
    return float(std::sqrt(squares / double(width * height)) / Arithmetic::unit);
  }

  int32_t size_;
  int64_t pitch_;  // of a row in memory: whole vectors, with room for one that begins anywhere
  Value *pixels_, *slopeX_, *slopeY_;
  Cell* cells_;
  Rows<T> narrow_;
};

}  // namespace kel::tracking
