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

// Floats hold the squares of so many columns. With them, zero pixels further right would lie a pixel or more from the
// nearest one.
constexpr int kWidestForFloats = 4096;

// `Position`: the type of boundaries between parabolas; double in wide rows.
template <class Position> class EuclideanDistances {
 public:
  EuclideanDistances(Rows<const uint8_t> src, Rows<float> dst, KelSize size, uint8_t* buffer)
      : src_(src), dst_(dst), width_(size.width), height_(size.height) {
    Scratch scratch(buffer);
    halfReciprocals_ = scratch.take<float>(width_);
    columns_ = scratch.take<int32_t>(width_);
    lowest_ = scratch.take<float>(width_);
    atZero_ = scratch.take<float>(width_);
    parabolas_ = scratch.take<Parabola>(width_ + 1);
    nearColumns_ = scratch.take<uint16_t>(3 * width_ + 2 * kGroup) + width_ + kGroup;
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
      farthest = width_ >= kGroup && farthest <= kNear * kNear ? search(row) : envelope(row);
      float* const squares = dst_.from(y, 0).first();
      SqrtKernel_32f(squares, squares, width_);
    }
  }

 private:
  struct Parabola {
    Position from;  // where it begins to be the lowest of all
    int32_t x;
  };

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
        countRow(src, counts[y + 1], count, width_);
      }
    }
  }

  // Not inlined, since the next row reads what this one writes: see core/simd.h.
  [[gnu::noinline]] static void countRow(const uint8_t* src, const Anywhere<int32_t>* below, Anywhere<int32_t>* count,
                                         int64_t width) {
    // With `src[x] ? ... : 0` the compiler would branch at each pixel.
    for (int64_t x = 0; x < width; ++x) count[x] = -(src[x] != 0) & (below[x] + 1);
  }

  // From those of the row above and the counts in this row. The height, or more, means no zero pixel.
  void measureColumns(const Anywhere<float>* row) const {
    const auto* const upwards = reinterpret_cast<const Anywhere<int32_t>*>(row);
    int32_t* const columns = columns_;
    for (int64_t x = 0; x < width_; ++x) columns[x] = std::min(columns[x] + 1, int32_t(upwards[x]));
  }

  // --- Along a row: writes squared distances and returns the largest ---

  // Where the parabola of column x becomes lower than that of a column to its left.
  Position crossing(int32_t left, int32_t x) const {
    const float halfReciprocal = halfReciprocals_[x - left];
    // Single precision in this very order is part of the promised bits.
    if constexpr (std::is_same_v<Position, float>) return (atZero_[x] - atZero_[left]) * halfReciprocal;
    return (lowest_[x] - lowest_[left]) * halfReciprocal + 0.5 * (x + left);
  }

  float envelope(Anywhere<float>* out) const {
    const int32_t width = int32_t(width_), height = int32_t(height_);
    for (int32_t x = 0; x < width; ++x) {
      const float column = float(columns_[x]);
      lowest_[x] = columns_[x] < height ? column * column : FLT_MAX;
      atZero_[x] = lowest_[x] + float(x) * float(x);
    }
    Parabola* top = parabolas_;
    *top = {-FLT_MAX, 0};
    for (int32_t x = 1; x < width; ++x) {
      Position from = crossing(top->x, x);
      while (from <= top->from) --top, from = crossing(top->x, x);
      *++top = {from, x};
    }
    top[1].from = FLT_MAX;

    const Parabola* under = parabolas_;
    float farthest = 0;
    for (int32_t x = 0; x < width; ++x) {
      while (under[1].from < Position(x)) ++under;
      const float aside = float(x - under->x), square = lowest_[under->x] + aside * aside;
      farthest = std::max(farthest, square);
      out[x] = square;
    }
    return farthest;
  }

  // The same where all distances are below 256, so that their squares fit 16 bits.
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

  static constexpr int kNear = 88;          // pixels within which it pays to search; less than 254
  static constexpr int kGroup = 16;         // pixels that search together
  static constexpr uint16_t kFar = 0xFFFF;  // no zero pixel near
  // Parabolas that matter there are exact in floats too: searching and they find the same.
  static_assert((kWidestForFloats - 1) * (kWidestForFloats - 1) + (kNear + 1) * (kNear + 1) <= 1 << 24);

  Rows<const uint8_t> src_;
  Rows<float> dst_;
  int64_t width_, height_;
  float* halfReciprocals_;
  int32_t* columns_;  // distances in the columns
  float* lowest_;     // their squares: each the lowest point of a parabola
  float* atZero_;     // the same parabolas in the first column
  Parabola* parabolas_;
  uint16_t* nearColumns_;  // the squares of short ones, and a row's width of kFar on both sides
};

}  // namespace
}  // namespace kel::distance

using namespace kel;
using namespace kel::distance;

KelResult keliTrueDistanceTransformGetBufferSize_8u32f_C1R(KelSize roiSize, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  // More than it takes, but callers count on these very sizes.
  const int64_t longest = std::max(roiSize.width, roiSize.height);
  return reportSize(roundUp(longest, 4) * 52 + 12 * int64_t(roiSize.height) + 84, pBufferSize);
}

KelResult keliTrueDistanceTransform_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                              KelSize roiSize, uint8_t* pBuffer) {
  const Rows<const uint8_t> src(pSrc, srcStep);
  const Rows<float> dst(pDst, dstStep);
  if (!src || !dst || !pBuffer) return kelErrNullPtr;
  if (const KelResult failed = checkImages(roiSize.width, roiSize.height, src, dst)) return failed;
  if (roiSize.width <= kWidestForFloats) {
    EuclideanDistances<float>(src, dst, roiSize, pBuffer).run();
  } else {
    EuclideanDistances<double>(src, dst, roiSize, pBuffer).run();
  }
  return kelOk;
}
