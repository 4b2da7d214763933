// The arithmetic of dilation and erosion: extrema of rows, taken element by element.
#pragma once

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "core/rows.h"
#include "core/simd.h"
#include "morphology/morphology.h"

namespace kel::morphology {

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

  [[gnu::noinline]] void write() const {
    const auto& r = rows_;
    if (count_ > 5 || (startNeutral_ && std::is_floating_point_v<T>)) return writeMany();
    if (count_ == 1) return writeFew(out_, length_, r[0]);
    if (count_ == 2) return writeFew(out_, length_, r[0], r[1]);
    if (count_ == 3) return writeFew(out_, length_, r[0], r[1], r[2]);
    if (count_ == 4) return writeFew(out_, length_, r[0], r[1], r[2], r[3]);
    return writeFew(out_, length_, r[0], r[1], r[2], r[3], r[4]);
  }

 private:
  static constexpr int kMost = 64;

  // A few rows are handed over one by one. Copied from the array in pairs, their addresses would wait for what add()
  // has just written there, which takes longer than a short row.
  template <class... Rest>
  [[gnu::noinline]] static void writeFew(Anywhere<T>* out, int64_t length, const Anywhere<T>* first, Rest... rest) {
    const auto take = [=]<class V, int blocks>(V(&v)[blocks], int64_t x) __attribute__((always_inline)) {
      for (int k = 0; k < blocks; ++k, x += sizeof(V) / sizeof(T)) {
        v[k] = load<V>(first + x);
        ((v[k] = extremum<op>(v[k], load<V>(rest + x))), ...);
      }
    };
    writeStrips(out, length, take);
  }

  [[gnu::noinline]] void writeMany() const {
    const T start = startNeutral_ ? kNeutral<T, op> : kLoser<T, op>;
    const auto take = [&]<class V, int blocks>(V(&v)[blocks], int64_t x) __attribute__((always_inline)) {
      constexpr int size = sizeof(V) / sizeof(T);
      std::fill_n(v, blocks, V(V{} + start));
      for (int i = 0; i < count_; ++i) {
        for (int k = 0; k < blocks; ++k) v[k] = extremum<op>(v[k], load<V>(rows_[i] + x + k * size));
      }
    };
    writeStrips(out_, length_, take);
  }

  // take(v, x) puts the extrema from x on into an array: of as many vectors as are done at once, or of one value in
  // short rows.
  template <class Take>
  [[gnu::always_inline]] static inline void writeStrips(Anywhere<T>* out, int64_t length, Take take) {
    constexpr int lanes = laneCount<T>;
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
template <class T, class Take> [[gnu::always_inline]] inline void forStrips(int64_t length, Take take) {
  constexpr int lanes = laneCount<T>;
  int64_t x = 0;
  for (Lanes<T> v[4]; x + 4 * lanes <= length; x += 4 * lanes) take(v, x);
  for (Lanes<T> v[1]; x < length && length >= lanes; x += lanes) take(v, std::min(x, length - lanes));
  for (T v[1]; x < length; ++x) take(v, x);
}

// Extrema of `count` neighbouring windows of `height` rows each, height >= count: out[j * pitch + x] is that of what
// rows[j] to rows[j + height - 1] hold at x. Each window ends in a block of `height` rows and begins in the one before,
// or the other way round: both parts grow row by row. That makes three comparisons for each result, however high the
// windows are. Of equal floats, the last one of the upper part is taken, then the last one of the lower part; or, with
// `lastWins`, the last one of all.
template <class T, Op op, bool lastWins = false>
void writeWindowsDown(const Anywhere<T>* const* rows, int64_t height, int64_t count, Anywhere<T>* out, int64_t pitch,
                      int64_t length) {
  // Upper parts wait for the lower ones in a block of their own, unless there are too many: rows of `out` may lie so
  // far apart that they share a place in the cache.
  constexpr int strip = 4 * laneCount<T>, most = 256;
  T block[most * strip];
  const bool fits = count <= most;
  Anywhere<T>* const upperParts = fits ? anywhere(block) : out;
  const int64_t upperPitch = fits ? strip : pitch;

  const auto take = [=]<class V, int blocks>(V(&v)[blocks], int64_t x) __attribute__((always_inline)) {
    constexpr int size = sizeof(V) / sizeof(T);
    Anywhere<T>* const upper = upperParts + (fits ? 0 : x);

    std::fill_n(v, blocks, V(V{} + kLoser<T, op>));
    for (int64_t j = height - 1; j >= count; --j) {
      const auto* const row = rows[j] + x;
      for (int k = 0; k < blocks; ++k) v[k] = extremum<op>(load<V>(row + k * size), v[k]);
    }
    for (int64_t j = count - 1; j >= 0; --j) {
      const auto* const row = rows[j] + x;
      for (int k = 0; k < blocks; ++k) {
        v[k] = extremum<op>(load<V>(row + k * size), v[k]);
        store(upper + j * upperPitch + k * size, v[k]);
      }
    }
    for (int k = 0; k < blocks; ++k) store(out + x + k * size, v[k]);
    std::fill_n(v, blocks, V(V{} + kLoser<T, op>));
    for (int64_t j = 1; j < count; ++j) {
      const auto* const row = rows[height + j - 1] + x;
      for (int k = 0; k < blocks; ++k) {
        const V above = load<V>(upper + j * upperPitch + k * size);
        v[k] = extremum<op>(v[k], load<V>(row + k * size));
        store(out + j * pitch + x + k * size, lastWins ? extremum<op>(above, v[k]) : extremum<op>(v[k], above));
      }
    }
  };
  forStrips<T>(length, take);
}

// Extrema of windows of Width elements, Distance apart, where vectors can be shifted so far: out[x] is that of row[x],
// row[x + Distance] and so on. Goes from right to left, so that what comes next is still in registers; `out` may be the
// row itself, which must have room for a vector behind its end.
template <class T, Op op, int Distance, int Width> struct Windows {
  static constexpr int lanes = laneCount<T>;
  static constexpr int doublings = std::bit_width(unsigned(Width)) - 1, rest = Width - (1 << doublings);
  static constexpr bool fit = Width <= 16 && std::max(1 << doublings >> 1, rest) * Distance <= lanes;

  static void write(const Anywhere<T>* row, int64_t rowLength, Anywhere<T>* out, int64_t length) {
    using V = Lanes<T>;
    V next[doublings + 1] = {};
#pragma GCC unroll 2  // spares copies between registers
    for (int64_t x = (rowLength - 1) / lanes * lanes; x >= 0; x -= lanes) {
      V v = load<V>(row + x);
      const auto widen = [&]<int step, int shift>(std::integer_sequence<int, step, shift>) {
        const V wider = extremum<op>(v, joined<shift * Distance>(v, next[step]));
        next[step] = v;
        v = wider;
      };
      if constexpr (doublings > 0) widen(std::integer_sequence<int, 0, 1>());
      if constexpr (doublings > 1) widen(std::integer_sequence<int, 1, 2>());
      if constexpr (doublings > 2) widen(std::integer_sequence<int, 2, 4>());
      if constexpr (doublings > 3) widen(std::integer_sequence<int, 3, 8>());
      if constexpr (rest > 0) widen(std::integer_sequence<int, doublings, rest>());
      if (x + lanes <= length) {
        store(out + x, v);
      } else if (x < length) {
        const V last = v;  // v itself, with its address taken, would lie in memory all the time
        std::memcpy(out + x, &last, size_t(length - x) * sizeof(T));
      }
    }
  }
};

// The same for a width that is known only now; false if it is too large.
template <class T, Op op, int Distance, int Width = 1>
bool writeNarrowWindows(const Anywhere<T>* row, int64_t rowLength, int64_t width, Anywhere<T>* out, int64_t length) {
  if constexpr (Windows<T, op, Distance, Width>::fit) {
    if (width > Width) return writeNarrowWindows<T, op, Distance, Width + 1>(row, rowLength, width, out, length);
    Windows<T, op, Distance, Width>::write(row, rowLength, out, length);
    return true;
  }
  return false;
}

// The same for any width, with row[x] and its neighbours `width` pixels wide. Overwrites the row.
template <class T, Op op, int Channels>
void writeWindows(Anywhere<T>* row, int64_t width, Anywhere<T>* out, int64_t length) {
  int64_t rowLength = length + (width - 1) * Channels;
  if (writeNarrowWindows<T, op, Channels>(row, rowLength, width, out, length)) return;
  // Wider ones are made of narrower ones that overlap.
  constexpr int first = Windows<T, op, Channels, 16>::fit ? 16 : Windows<T, op, Channels, 8>::fit ? 8 : 2;
  Windows<T, op, Channels, first>::write(row, rowLength, row, rowLength);
  rowLength -= (first - 1) * Channels;
  int64_t covered = first;
  for (; width > 5 * covered; covered *= 5) {
    rowLength -= 4 * covered * Channels;
    ExtremumOfRows<T, op> wider(row, rowLength);
    for (int i = 0; i < 5; ++i) wider.add(row + i * covered * Channels);
    wider.write();
  }
  ExtremumOfRows<T, op> window(out, length);
  for (int64_t i = 0; i < width - covered; i += covered) window.add(row + i * Channels);
  window.add(row + (width - covered) * Channels).write();
}

}  // namespace kel::morphology
