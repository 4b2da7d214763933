// The arithmetic of dilation and erosion: extrema of rows, taken element by element.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/rows.h"
#include "core/simd.h"
#include "morphology/morphology.h"

namespace kel {

// Of two floats that are equal or of which one is NaN, the second.
template <Op op, class V> V extremum(V a, V b) {
  if constexpr (std::is_arithmetic_v<V>)
    return (op == Op::Dilate ? a > b : a < b) ? a : b;
  else
    return op == Op::Dilate ? maximum(a, b) : minimum(a, b);
}

// The value that never wins; for floats the largest or smallest finite one.
template <class T, Op op>
inline constexpr T kNeutral = op == Op::Dilate ? std::numeric_limits<T>::lowest() : std::numeric_limits<T>::max();

// The value that loses against all others, infinite ones too.
template <class T, Op op>
inline constexpr T kLoser = std::is_integral_v<T> ? kNeutral<T, op> : T(op == Op::Dilate ? -INFINITY : INFINITY);

// out[x] = the extremum of what the added rows hold at x, taken in their order: floats can tell. With `startNeutral`
// even infinite floats lose against the neutral value.
//
// Instead of a short last vector there is one that overlaps the one before, since an extremum does not change when a
// value is taken twice. Rows may lie in `out` or behind it: they are read there before they are overwritten.
template <class T, Op op> class ExtremumOfRows {
 public:
  ExtremumOfRows(Anywhere<T>* out, int64_t length, bool startNeutral = false)
      : out_(out), length_(length), startNeutral_(startNeutral) {}

  ExtremumOfRows& add(const Anywhere<T>* row) {
    if (count_ == kMost) {
      write();
      rows_[0] = out_;
      count_ = 1;
      startNeutral_ = false;
    }
    rows_[count_++] = row;
    return *this;
  }

  void write() const {
    if (count_ > 5 || (startNeutral_ && std::is_floating_point_v<T>)) return run<0>();
    if (count_ == 1) return run<1>();
    if (count_ == 2) return run<2>();
    if (count_ == 3) return run<3>();
    if (count_ == 4) return run<4>();
    return run<5>();
  }

 private:
  static constexpr int kMost = 64;

  template <int Count> [[gnu::noinline]] void run() const {  // Count 0: any number of rows
    constexpr int lanes = laneCount<T>;
    const int count = Count ? Count : count_;
    const Anywhere<T>* rows[kMost];
    std::copy_n(rows_, count, rows);
    Anywhere<T>* const out = out_;
    const int64_t length = length_;
    const T start = startNeutral_ ? kNeutral<T, op> : kLoser<T, op>;

    const auto take = [&]<class V, int blocks>(V(&v)[blocks], int64_t x) {
      constexpr int size = sizeof(V) / sizeof(T);
      for (int k = 0; k < blocks; ++k) v[k] = load<V>(rows[0] + x + k * size);
      if constexpr (Count == 0) {
        for (int k = 0; k < blocks; ++k) v[k] = extremum<op>(V(V{} + start), v[k]);
      }
      for (int i = 1; i < count; ++i) {
        for (int k = 0; k < blocks; ++k) v[k] = extremum<op>(v[k], load<V>(rows[i] + x + k * size));
      }
    };

    int64_t x = 0;
    if (length < lanes) {
      for (T v[1]; x < length; ++x) {
        take(v, x);
        store(out + x, v[0]);
      }
      return;
    }
    Lanes<T> last[1], v[4];
    take(last, length - lanes);
    for (; x + 4 * lanes <= length; x += 4 * lanes) {
      take(v, x);
      for (int k = 0; k < 4; ++k) store(out + x + k * lanes, v[k]);
    }
    for (Lanes<T> one[1]; x + lanes <= length; x += lanes) {
      take(one, x);
      store(out + x, one[0]);
    }
    store(out + length - lanes, last[0]);
  }

  const Anywhere<T>* rows_[kMost];
  int count_ = 0;
  Anywhere<T>* out_;
  int64_t length_;
  bool startNeutral_;
};

// Calls take(v, x) for all elements x of a row, where v is an array of as many vectors as are done at once, or of one
// value in short rows. The last vector may overlap the one before.
template <class T, class Take> void forStrips(int64_t length, Take take) {
  constexpr int lanes = laneCount<T>;
  int64_t x = 0;
  for (Lanes<T> v[4]; x + 4 * lanes <= length; x += 4 * lanes) take(v, x);
  for (Lanes<T> v[1]; x < length && length >= lanes; x += lanes) take(v, std::min(x, length - lanes));
  for (T v[1]; x < length; ++x) take(v, x);
}

// Extrema of `count` neighbouring windows of `height` rows each, height >= count: out[j * stride + x] is that of what
// rows[j] to rows[j + height - 1] hold at x. Each of these windows begins above row number `count` and ends below it,
// and both parts grow row by row: three comparisons for each result, however high the windows are.
template <class T, Op op>
void writeWindowsDown(const Anywhere<T>* const* rows, int64_t height, int64_t count, Anywhere<T>* out, int64_t stride,
                      int64_t length) {
  const auto take = [=]<class V, int blocks>(V(&v)[blocks], int64_t x) {
    constexpr int size = sizeof(V) / sizeof(T);
    const auto add = [&](const Anywhere<T>* row) {
      for (int k = 0; k < blocks; ++k) v[k] = extremum<op>(v[k], load<V>(row + x + k * size));
    };
    for (int k = 0; k < blocks; ++k) v[k] = load<V>(rows[height - 1] + x + k * size);
    for (int64_t j = height - 2; j >= count; --j) add(rows[j]);
    for (int64_t j = count - 1; j >= 0; --j) {
      if (j < height - 1) add(rows[j]);
      for (int k = 0; k < blocks; ++k) store(out + j * stride + x + k * size, v[k]);
    }
    for (int64_t j = 1; j < count; ++j) {
      Anywhere<T>* const result = out + j * stride + x;
      if (j == 1) {
        for (int k = 0; k < blocks; ++k) v[k] = load<V>(rows[height] + x + k * size);
      } else {
        add(rows[height + j - 1]);
      }
      for (int k = 0; k < blocks; ++k) {
        store(result + k * size, extremum<op>(load<V>(result + k * size), v[k]));
      }
    }
  };
  forStrips<T>(length, take);
}

// Makes of each element the extremum of 2^Times of them, Distance elements apart. Goes from right to left, so that what
// comes next is still in registers, and in whole vectors: there must be room for another one behind the row.
template <class T, Op op, int Distance, int Times> void doubleWindows(Anywhere<T>* row, int64_t length) {
  using V = Lanes<T>;
  constexpr int lanes = laneCount<T>;
  V next[Times] = {};
#pragma GCC unroll 2  // spares copies between registers
  for (int64_t x = (length - 1) / lanes * lanes; x >= 0; x -= lanes) {
    V v = load<V>(row + x);
    const auto widen = [&]<int step>(std::integral_constant<int, step>) {
      const V wider = extremum<op>(v, joined<(Distance << step)>(v, next[step]));
      next[step] = v;
      v = wider;
    };
    widen(std::integral_constant<int, 0>());
    if constexpr (Times > 1) widen(std::integral_constant<int, 1>());
    if constexpr (Times > 2) widen(std::integral_constant<int, 2>());
    if constexpr (Times > 3) widen(std::integral_constant<int, 3>());
    store(row + x, v);
  }
}

// Does so as often as vectors allow and windows of this width need; says how many elements they cover then.
template <class T, Op op, int Distance> int widenWindows(Anywhere<T>* row, int64_t length, int64_t width) {
  const auto widen = [&]<int times>(std::integral_constant<int, times>) {
    if constexpr (Distance << (times - 1) <= laneCount<T>) {
      if (width < 1 << times) return false;
      doubleWindows<T, op, Distance, times>(row, length);
      return true;
    }
    return false;
  };
  if (widen(std::integral_constant<int, 4>())) return 16;
  if (widen(std::integral_constant<int, 3>())) return 8;
  return widen(std::integral_constant<int, 2>()) ? 4 : 1;
}

}  // namespace kel
