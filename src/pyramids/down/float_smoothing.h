// How float images are smoothed. The order of every sum is promised, since it decides the last bit, and it
// depends on the number of channels and taps and on the place in the row.
#pragma once

#include <algorithm>

#include "core/simd.h"
#include "pyramids/down/smoothed_rows.h"

namespace kel::pyramids {

// A value and its neighbours at growing distances on both sides, for a vector of values or a single one.
// lines[d] holds the neighbours at distance d, side by side or, if Spacing is 2, with others in between.
template <class V, int Spacing, class Lines> struct FloatNeighbours {
  const Lines& lines;
  int64_t i;

  V at(int64_t d) const {
    if constexpr (Spacing == 1 || std::is_same_v<V, float>) {
      return load<V>(lines[d] + Spacing * i);
    } else {
      // Odd neighbours stand between even ones: the same loads serve both.
      const float* const pairs = lines[d] - (d & 1) + 2 * i;
      const V a = load<V>(pairs), b = load<V>(pairs + 4);
      return d & 1 ? arrange<1, 3, 5, 7>(a, b) : arrange<0, 2, 4, 6>(a, b);
    }
  }
  V operator()() const { return at(0); }
  V operator()(int64_t d) const { return at(-d) + at(d); }
};

// The lines of a row whose columns all stand side by side.
struct RowOfFloats {
  const float* row;
  const float* operator[](int64_t d) const { return row + d; }
};

// out[i] = sum(neighbours of i). The last vector of every second value would read one too many.
template <int Spacing, class Lines, class Sum>
void sumFloats(Lines lines, int64_t from, int64_t to, float* out, Sum sum) {
  int64_t i = from;
#pragma GCC unroll 2  // keeps its speed wherever it lies
  for (const int64_t last = to - 3 - (Spacing - 1); i < last; i += 4)
    store(out + i, sum(FloatNeighbours<Floats, Spacing, Lines>{lines, i}));
  for (; i < to; ++i) store(out + i, sum(FloatNeighbours<float, Spacing, Lines>{lines, i}));
}

// Half is how far the kernel reaches, or 0 if that is more than 2 and stands in `half`. t are its taps.
template <int Channels, int Half, int Spacing> struct FloatSmoothing {
  using Value = float;
  using Sum = float;
  static constexpr int channels = Channels;
  static constexpr RowLayout layout = Channels == 3 ? RowLayout::everySecond
                                      : Half == 0   ? RowLayout::continued
                                                    : RowLayout::asTheyAre;

  const float* t;
  int half;
  KeptValues kept;

  void along(const float* const* pixels, Anywhere<const float>* row, bool isBelow, float* out) const {
    const auto near = [&] {
      if constexpr (Channels == 1)
        return RowOfFloats{Half == 0 ? pixels[0] : reinterpret_cast<const float*>(row)};
      else if constexpr (Half == 0)
        return pixels;
      else
        return NearLines<const float, Half>(pixels);
    }();
    // From one value of the full row to another; later sums replace earlier ones.
    const auto fill = [&](int64_t from, int64_t to, auto sum) {
      sumFloats<Channels == 1 ? Spacing : 1>(near, kept.before(from), kept.before(to), out, sum);
    };
    if constexpr (Channels == 1)
      Half == 1 ? along3(fill, row, out) : Half == 2 ? along5(fill, row, out) : alongOne(fill);
    else
      Half == 1 ? along3(fill) : Half == 2 ? along5(fill, isBelow) : alongThree(fill);
  }

  void down(const float* const* rows, float* out) const {
    const float *const t = this->t, t0 = t[0], t1 = t[1];
    if constexpr (Half == 0) {
      sumFloats<1>(rows, 0, kept.count(), out, [=, half = half](auto x) {
        auto sum = (t1 * x(1) + (t[2] * x(2) + t[3] * x(3))) + t0 * x();
        for (int d = 4; d <= half; ++d) sum = sum + t[d] * x(d);
        return sum;
      });
    } else {
      sumFloats<1>(NearLines<const float, Half>(rows), 0, kept.count(), out, [=, last = t[Half]](auto x) {
        if constexpr (Half == 1)
          return last * x(1) + t0 * x();
        else
          return last * x(2) + (t1 * x(1) + t0 * x());
      });
    }
  }

 private:
  // --- Three taps ---

  void along3(auto fill, Anywhere<const float>* x, float* out) const {
    const int64_t last = kept.width - 1;
    const float t0 = t[0], t1 = t[1];
    fill(1, last, [=](auto x) { return t1 * x(1) + t0 * x(); });
    // Twice a pixel can be infinite where twice a tap is not.
    out[0] = last < 8 ? (t1 + t1) * x[1] + t0 * x[0] : t1 * (x[1] + x[1]) + t0 * x[0];
    if (last % kept.spacing == 0) out[last / kept.spacing] = t1 * (x[last - 1] + x[last - 1]) + t0 * x[last];
  }

  void along3(auto fill) const {
    const int64_t width = kept.width, end = 3 * width;
    const float t0 = t[0], t1 = t[1];
    const auto plain = [=](auto x) { return t1 * x(1) + t0 * x(); };
    const int64_t blocksEnd = width < 9 ? 4 : 4 + (end - 10) / 12 * 12;
    fill(0, 4, plain);
    fill(4, blocksEnd, [=](auto x) { return (t0 * x() + t1 * x.at(-1)) + t1 * x.at(1); });
    fill(blocksEnd, end, plain);
    if (width < 9) fill(0, 3, [=](auto x) { return (t1 + t1) * x.at(1) + t0 * x(); });
    fill(end - 2, end, [=](auto x) { return (t1 + t1) * x.at(-1) + t0 * x(); });
  }

  // --- Five taps ---

  void along5(auto fill, Anywhere<const float>* x, float* out) const {
    const int64_t w = kept.width;
    const float t0 = t[0], t1 = t[1], t2 = t[2];
    fill(2, w - 2, [=](auto x) { return t2 * x(2) + (t1 * x(1) + t0 * x()); });
    // At the ends four products are added, one of them with weight 0: where that pixel is infinite or not a
    // number, so is the sum.
    const auto set = [&](int64_t column, float a, float b, float c, float d) {
      if (column % kept.spacing == 0) out[column / kept.spacing] = (a + c) + (b + d);
    };
    set(0, t0 * x[0], t1 * (2 * x[1]), t2 * (2 * x[2]), 0 * x[3]);
    set(1, 0 * x[0], t0 * x[1], t1 * (x[0] + x[2]), t2 * (x[1] + x[3]));
    set(w - 2, t2 * (x[w - 4] + x[w - 2]), t1 * (x[w - 3] + x[w - 1]), t0 * x[w - 2], 0 * x[w - 1]);
    set(w - 1, 0 * x[w - 4], t2 * (2 * x[w - 3]), t1 * (2 * x[w - 2]), t0 * x[w - 1]);
  }

  void along5(auto fill, bool isBelow) const {
    const int64_t width = kept.width, end = 3 * width;
    const float t0 = t[0], t1 = t[1], t2 = t[2];
    const auto pairsFirst = [=](auto x) { return t0 * x() + (t1 * x(1) + t2 * x(2)); };
    const auto inwardsOut = [=](auto x) { return (t0 * x() + t1 * x(1)) + t2 * x(2); };
    // A pixel at an end has each neighbour twice.
    const auto firstPixel = [=](auto x) {
      const auto sum = t1 * x.at(1) + t2 * x.at(2);
      return (sum + sum) + t0 * x();
    };
    const auto lastPixel = [=](auto x) {
      const auto sum = t1 * x.at(-1) + t2 * x.at(-2);
      return (sum + sum) + t0 * x();
    };
    fill(0, end, pairsFirst);
    if (width == 6)
      fill(0, 3, firstPixel);
    else
      fill(3, 6, inwardsOut);
    fill(width == 6 ? 6 : end - 8, end - (isBelow ? 5 : 4), inwardsOut);
    fill(end - 3, end, lastPixel);
  }

  // --- Seven taps and more ---

  void alongOne(auto fill) const {
    const float* const t = this->t;
    const int half = this->half;
    const int64_t width = kept.width, wide = std::max(4, half);
    const int64_t blocks = width >= 2 * half + wide ? (width - 2 * half - wide) / 4 + 1 : 0;
    const auto atEnds = [=](auto x) {
      auto sum = t[0] * x();
      int d = 1;
      for (; d + 3 <= half; d += 4) {
        sum = sum + ((t[d] * x(d) + t[d + 2] * x(d + 2)) + (t[d + 1] * x(d + 1) + t[d + 3] * x(d + 3)));
      }
      for (int e = half; e >= d; --e) sum = sum + t[e] * x(e);
      return sum;
    };
    const auto addOuter = [=](auto sum, auto x) {
      for (int d = half; d > 3; --d) sum = sum + t[d] * x(d);
      return sum;
    };
    fill(0, half, atEnds);
    fill(half, half + 4 * blocks,
         [=](auto x) { return addOuter(((t[0] * x() + t[1] * x(1)) + t[3] * x(3)) + t[2] * x(2), x); });
    fill(half + 4 * blocks, width - half,
         [=](auto x) { return addOuter((t[1] * x(1) + t[3] * x(3)) + (t[0] * x() + t[2] * x(2)), x); });
    fill(width - half, width, atEnds);
  }

  void alongThree(auto fill) const {
    const float* const t = this->t;
    const int half = this->half;
    const int64_t end = 3 * kept.width, first = 3 * half, last = end - first;
    const int64_t blocksEnd = kept.width > 3 * half ? last - 2 : first;
    const auto atEnds = [=](auto x) {
      auto sum = t[0] * x();
      for (int d = 1; d <= half; ++d) sum = sum + t[d] * x(d);
      return sum;
    };
    fill(0, first, atEnds);
    fill(first, blocksEnd, [=](auto x) {
      auto sum = t[0] * x() + (t[1] * x(1) + t[2] * x(2));
      for (int d = half; d > 2; --d) sum = sum + t[d] * x(d);
      return sum;
    });
    fill(blocksEnd, last, [=](auto x) {
      auto sum = t[0] * x();
      int d = 1;
      for (; d + 3 <= half; d += 4) {
        sum = t[d + 3] * x(d + 3) + ((t[d + 2] * x(d + 2) + t[d + 1] * x(d + 1)) + (sum + t[d] * x(d)));
      }
      for (int e = half; e >= d; --e) sum = sum + t[e] * x(e);
      return sum;
    });
    fill(last, end, atEnds);
  }
};

}  // namespace kel::pyramids
