// Exact Euclidean distances: first the way up or down the column, then, along each row, the nearest of all
// those columns.
//
// Over the row, column q offers pixel x the squared distance f(q) + (x - q)^2: a parabola with its lowest
// point at q. The answer is the lower envelope of these parabolas, and a stack builds it from left to right.
// Where all zero pixels are near, it is faster to try the columns around each pixel, nearest first.
#include <algorithm>
#include <cfloat>

#include "core/buffer_size.h"
#include "core/check.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "core/square_root.h"
#include "kelcv/distance.h"

namespace kel::distance {
namespace {

class EuclideanDistances {
 public:
  EuclideanDistances(Rows<const uint8_t> src, Rows<float> dst, KelSize size, uint8_t* buffer)
      : src_(src), dst_(dst), width_(size.width), height_(size.height) {
    Scratch scratch(buffer);
    squares_ = scratch.take<float>(width_);
    halfReciprocals_ = scratch.take<float>(width_);
    columns_ = scratch.take<int32_t>(width_);
    lowest_ = scratch.take<float>(width_);
    if (isWide())
      wideParabolas_ = scratch.take<Parabola<double>>(width_ + 1);
    else
      parabolas_ = scratch.take<Parabola<float>>(width_ + 1);
    nearColumns_ = scratch.take<uint16_t>(3 * width_ + 2 * kGroup) + width_ + kGroup;
    for (int64_t d = 0; d < width_; ++d) squares_[d] = float(d * d);
    for (int64_t d = 1; d < width_; ++d) halfReciprocals_[d] = float(0.5 / double(d));
    std::fill(nearColumns_ - width_ - kGroup, nearColumns_, kFar);
    std::fill(nearColumns_ + width_, nearColumns_ + 2 * width_ + kGroup, kFar);
  }

  void run() {
    countUpwards();
    std::fill_n(columns_, width_, height_ - 1);
    float farthest = FLT_MAX;  // squared, in the row above; the next row has at most one pixel more to go
    for (int64_t y = 0; y < height_; ++y) {
      auto* const row = dst_[y];
      measureColumns(row);
      farthest = canSearch() && farthest <= kNear * kNear ? search(row)
                 : isWide()                               ? envelope(row, wideParabolas_)
                                                          : envelope(row, parabolas_);
      float* const squares = reinterpret_cast<float*>(row);
      SqrtKernel_32f(squares, squares, width_);
    }
  }

 private:
  template <class Real> struct Parabola {
    Real from;  // where it begins to be the lowest of all
    Real atZero;
    float lowest;  // at x
    int32_t x;
  };

  // Do squares of columns lose too many digits in single precision?
  bool isWide() const { return width_ > 1 << 14; }

  // --- Along the columns ---

  // Writes into the destination how far the next zero pixel below is, as integers.
  void countUpwards() const {
    const Rows<int32_t> counts(reinterpret_cast<int32_t*>(dst_.first()), dst_.step());
    for (int64_t y = height_ - 1; y >= 0; --y) {
      const uint8_t* const src = src_[y];
      auto* const count = counts[y];
      if (y == height_ - 1) {
        for (int64_t x = 0; x < width_; ++x) count[x] = src[x] ? int32_t(height_) : 0;
      } else {
        const auto* const below = counts[y + 1];
        for (int64_t x = 0; x < width_; ++x) count[x] = src[x] ? below[x] + 1 : 0;
      }
    }
  }

  // From those of the row above and the counts in this row. The height, or more, means no zero pixel.
  void measureColumns(const Anywhere<float>* row) const {
    const auto* const upwards = reinterpret_cast<const Anywhere<int32_t>*>(row);
    int32_t* const columns = columns_;
    for (int64_t x = 0; x < width_; ++x) columns[x] = std::min(columns[x] + 1, int32_t(upwards[x]));
  }

  // --- Along a row: writes squared distances and returns the largest ---

  // Single precision in this very order is part of the promised bits: in rows of some thousand pixels a
  // boundary may fall on the wrong side of a pixel.
  template <class Real> float envelope(Anywhere<float>* out, Parabola<Real>* const parabolas) const {
    const int32_t height = int32_t(height_);
    for (int64_t x = 0; x < width_; ++x) {
      const float column = float(columns_[x]);
      lowest_[x] = columns_[x] < height ? column * column : FLT_MAX;
    }
    Parabola<Real>* top = parabolas;
    *top = {-FLT_MAX, lowest_[0], lowest_[0], 0};
    for (int32_t x = 1; x < width_; ++x) {
      const Real atZero = lowest_[x] + (std::is_same_v<Real, float> ? squares_[x] : Real(x) * x);
      const auto crossing = [&] {
        const int32_t apart = x - top->x;
        return (atZero - top->atZero) * (std::is_same_v<Real, float> ? halfReciprocals_[apart] : Real(0.5) / apart);
      };
      Real from = crossing();
      while (from <= top->from) --top, from = crossing();
      *++top = {from, atZero, lowest_[x], x};
    }
    top[1].from = FLT_MAX;

    const Parabola<Real>* under = parabolas;
    float farthest = 0;
    for (int32_t x = 0; x < width_; ++x) {
      while (under[1].from < Real(x)) ++under;
      const float square = under->lowest + squares_[std::abs(x - under->x)];
      farthest = std::max(farthest, square);
      out[x] = square;
    }
    return farthest;
  }

  // Does the search find what the envelope would? It does where floats hold every square, and the boundaries
  // between parabolas to less than the smallest step between them.
  bool canSearch() const {
    return width_ >= kGroup && width_ <= 2048 && width_ * width_ + height_ * height_ <= 1 << 24;
  }

  // For distances below 256, whose squares fit 16 bits.
  float search(Anywhere<float>* out) const {
    const uint16_t beyond = uint16_t(std::min<int64_t>(height_, 256));
    for (int64_t x = 0; x < width_; ++x) {
      const uint16_t column = uint16_t(std::min<int32_t>(columns_[x], beyond));
      nearColumns_[x] = column < beyond ? uint16_t(column * column) : kFar;
    }
    Words farthest{};
    const auto group = [&](int64_t x) {
      const uint16_t* const column = nearColumns_ + x;
      Words a = load<Words>(column), b = load<Words>(column + 8);
      Words square = spread(uint16_t(1)), odd = square;
      const uint16_t *left = column, *right = column;
      const auto tryNext = [&] {
        --left, ++right;
        a = minimum(a, addSaturated(minimum(load<Words>(left), load<Words>(right)), square));
        b = minimum(b, addSaturated(minimum(load<Words>(left + 8), load<Words>(right + 8)), square));
        odd += 2, square += odd;  // 1, 4, 9, 16, ...
      };
      // Until farther columns cannot offer less than their distance.
      Words most;
      do {
        tryNext(), tryNext();
        most = maximum(a, b);
      } while (signBits(minimum(most, square) == most) != 0xFFFF && right - column < width_);
      farthest = maximum(farthest, maximum(a, b));
      store(out + x, toFloats(lowInts(a))), store(out + x + 4, toFloats(highInts(a)));
      store(out + x + 8, toFloats(lowInts(b))), store(out + x + 12, toFloats(highInts(b)));
    };
    for (int64_t x = 0; x < width_ - kGroup; x += kGroup) group(x);
    group(width_ - kGroup);
    uint16_t most = 0;
    for (int i = 0; i < 8; ++i) most = std::max<uint16_t>(most, farthest[i]);
    return most;
  }

  static constexpr int kNear = 128;         // pixels within which it pays to search; less than 254
  static constexpr int kGroup = 16;         // pixels that search together
  static constexpr uint16_t kFar = 0xFFFF;  // no zero pixel near

  Rows<const uint8_t> src_;
  Rows<float> dst_;
  int64_t width_, height_;
  float *squares_, *halfReciprocals_;
  int32_t* columns_;  // distances in the columns
  float* lowest_;     // their squares
  Parabola<float>* parabolas_ = nullptr;
  Parabola<double>* wideParabolas_ = nullptr;
  uint16_t* nearColumns_;  // the squares of short ones, and a row's width of kFar on both sides
};

}  // namespace
}  // namespace kel::distance

KelResult keliTrueDistanceTransformGetBufferSize_8u32f_C1R(KelSize roiSize, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (kel::isEmpty(roiSize)) return kelErrSize;
  // More than it takes, but callers count on these very sizes.
  const int64_t longest = std::max(roiSize.width, roiSize.height);
  return kel::reportSize(kel::roundUp(longest, 4) * 52 + 12 * int64_t(roiSize.height) + 84, pBufferSize);
}

KelResult keliTrueDistanceTransform_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                              KelSize roiSize, uint8_t* pBuffer) {
  const kel::Rows<const uint8_t> src(pSrc, srcStep);
  const kel::Rows<float> dst(pDst, dstStep);
  if (!src || !dst || !pBuffer) return kelErrNullPtr;
  if (const KelResult failed = kel::checkImages(roiSize.width, roiSize.height, src, dst)) return failed;
  kel::distance::EuclideanDistances(src, dst, roiSize, pBuffer).run();
  return kelOk;
}
