// Distances by steps where the shortest way may be a detour: two knight's steps instead of a straight one,
// say, or a bend through the next rows. Also for floats in regions too small to hold the whole mask.
//
// Sweeps over the image shorten the distance of each pixel by ways through the twelve pixels before it, in
// the 5x5 around it. Steps that are made of several cheaper ones get their price. What remains are ways that
// bend at the lowest rows, and those are swept until nothing changes.
#pragma once

#include <array>

#include "distance/chamfer_rows.h"

namespace kel::distance {

// T is wide enough for any sum of a few steps.
template <class T> struct ChamferSteps { T straight, diagonal, knight; };

template <class D> class ChamferSweeps {
 public:
  // `detours`: whether a way of several steps can be cheaper than a single one.
  template <class T>
  ChamferSweeps(Rows<const uint8_t> src, Rows<D> dst, KelSize size, ChamferSteps<T> steps, bool detours)
      : src_(src), dst_(dst), size_(size), detours_(detours) {
    const int right = size.width - 1, bottom = size.height - 1;
    corners_ = {bytes(dst[0]), bytes(dst[0] + right), bytes(dst[bottom]), bytes(dst[bottom] + right)};
    const auto [a, b, c] = steps;
    plain_ = {limited(a), limited(a + a), limited(b), limited(b + b), limited(c), limited(b)};
    const T straight = std::min(a, 3 * c), diagonal = std::min(b, c + c);
    composed_ = {limited(straight), limited(std::min({straight + straight, diagonal + diagonal, c + c})),
                 limited(diagonal), limited(std::min(diagonal + diagonal, straight + c)),
                 limited(c),        limited(b)};
  }
  ChamferSweeps(const ChamferSweeps&) = delete;

  void run() {
    for (int64_t y = 0; y < size_.height; ++y) {
      for (int64_t x = 0; x < size_.width; ++x) dst_[y][x] = src_[y][x] ? kFarthest<D> : D(0);
    }
    const View image{bytes(dst_.first()), sizeof(D), dst_.step(), size_.width, size_.height};
    if (size_.width < 4 || size_.height < 4) {
      const View view = detours_ && size_.width >= 4 ? image.transposed() : image;
      while (backAndForth(view, plain_) && detours_) {
      }
      return;
    }
    sweep(image, composed_);
    const View lowestRows = image.reversed().cut(4).transposed().reversed();
    while (backAndForth(lowestRows, composed_)) {
    }
    sweep(image.reversed(), composed_, 4);
  }

 private:
  struct Steps {
    D one, two, diagonal, twoDiagonal, knight, diagonalAtCorner;
  };

  // Pixels in the order of a sweep, whichever way that runs.
  struct View {
    char* first;
    int64_t right, down;
    int64_t width, height;

    char* at(int64_t x, int64_t y) const { return first + x * right + y * down; }
    View reversed() const { return {at(width - 1, height - 1), -right, -down, width, height}; }
    View transposed() const { return {first, down, right, height, width}; }
    View cut(int64_t rows) const { return {first, right, down, width, rows}; }
  };

  static char* bytes(void* p) { return static_cast<char*>(p); }
  template <class T> static D limited(T step) {
    if constexpr (std::is_integral_v<D>) return D(std::min<T>(step, kFarthest<D>));
    return D(step);
  }

  bool backAndForth(const View& view, const Steps& steps) const {
    const bool shortened = sweep(view, steps);
    return sweep(view.reversed(), steps) || shortened;
  }

  bool isCorner(const char* pixel) const {
    return std::find(corners_.begin(), corners_.end(), pixel) != corners_.end();
  }

  // Did any distance become shorter?
  bool sweep(const View& view, const Steps& steps, int64_t firstRow = 0) const {
    const auto value = [](char* pixel) -> Anywhere<D>& { return *reinterpret_cast<Anywhere<D>*>(pixel); };
    bool shortened = false;
    for (int64_t y = firstRow; y < view.height; ++y) {
      for (int64_t x = 0; x < view.width; ++x) {
        char* const pixel = view.at(x, y);
        const D before = value(pixel);
        D distance = before;
        const auto via = [&](int dx, int dy, D step) {
          if (x + dx < 0 || x + dx >= view.width || y + dy < 0) return;
          distance = nearer(distance, further(D(value(view.at(x + dx, y + dy))), step));
        };
        // The detour by two knight's steps leaves the image in its corners.
        const auto diagonally = [&](int dx) {
          const bool atCorner = isCorner(pixel) || isCorner(view.at(x + dx, y - 1));
          via(dx, -1, atCorner ? steps.diagonalAtCorner : steps.diagonal);
        };
        via(-1, 0, steps.one), via(0, -1, steps.one);
        via(-2, 0, steps.two), via(0, -2, steps.two);
        diagonally(-1), diagonally(1);
        via(-2, -2, steps.twoDiagonal), via(2, -2, steps.twoDiagonal);
        via(-2, -1, steps.knight), via(2, -1, steps.knight);
        via(-1, -2, steps.knight), via(1, -2, steps.knight);
        if (distance < before) value(pixel) = distance, shortened = true;
      }
    }
    return shortened;
  }

  Rows<const uint8_t> src_;
  Rows<D> dst_;
  KelSize size_;
  bool detours_;
  Steps plain_, composed_;
  std::array<const char*, 4> corners_;
};

}  // namespace kel::distance
