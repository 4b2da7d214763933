// What the windows of a box filter add up along a row of pixels.
//
// Single precision rounds after every addition, so the order of the additions decides the last bits, and
// each class of window widths has its own. Four neighbouring columns are summed at once, as the lanes of
// a vector; the one to three columns behind the last four follow singly. V is Floats or float.
//
// A rule gives the sums of the first four columns, of the next four and, at the end, of a single one.
// What it carries along from there to the same lane four columns on is its own affair. No pixel beyond
// the window is read.
#pragma once

#include "core/rows.h"
#include "core/simd.h"

namespace kel::filters {

using Pixels = Anywhere<const float>*;  // a row, from the first pixel of the window on

template <class V> V pair(Pixels s) { return load<V>(s) + load<V>(s + 1); }
template <class V> V triple(Pixels s) { return pair<V>(s) + load<V>(s + 2); }
template <class V> V quad(Pixels s) { return pair<V>(s) + pair<V>(s + 2); }

// Where a single column stands; some rules add it up differently there.
struct End {
  bool odd;      // it is the last one of an odd width
  bool third;    // and follows two other single ones
  bool lastRow;  // it is in the last row of pixels
};

struct Three {
  int64_t width;

  Floats first(Pixels s, Floats& none) const { return next(s, none); }
  Floats next(Pixels s, Floats&) const { return triple<Floats>(s); }
  float single(Pixels s, float, End end) const { return end.lastRow ? s[0] + pair<float>(s + 1) : triple<float>(s); }
};

struct Five {
  int64_t width;

  Floats first(Pixels s, Floats& none) const { return next(s, none); }
  Floats next(Pixels s, Floats&) const { return triple<Floats>(s + 2) + pair<Floats>(s); }
  float single(Pixels s, float, End end) const {
    return end.odd ? quad<float>(s) + s[4] : triple<float>(s + 2) + pair<float>(s);
  }
};

// The last three pixels of a window are the first three of the one four columns on: that sum is carried.
struct Seven {
  int64_t width;

  Floats first(Pixels s, Floats& three) const {
    three = triple<Floats>(s + 4);
    return quad<Floats>(s) + three;
  }
  Floats next(Pixels s, Floats& three) const {
    const Floats four = three + load<Floats>(s + 3);
    three = triple<Floats>(s + 4);
    return four + three;
  }
  float single(Pixels s, float three, End end) const {
    const float last = end.odd && end.lastRow ? s[4] + pair<float>(s + 5) : triple<float>(s + 4);
    return (three + s[3]) + last;
  }
};

// Any other width: a body of 4k pixels and a tail of up to three. The whole sum is carried; four columns
// on, its first four pixels leave and as many enter as make it the new body.
template <int Tail> struct Running {
  int64_t width;

  Floats first(Pixels s, Floats& sum) const {
    Floats body = spread(Tail == 3 ? -0.0f : 0.0f);  // only -0 leaves a first -0 what it is
    for (int64_t i = 0; i < width - Tail; i += 4) body = body + quad<Floats>(s + i);
    return sum = withTail(body, s + width - Tail);
  }
  Floats next(Pixels s, Floats& sum) const { return sum = withTail(nextBody(sum, s), s + width - Tail); }

  float single(Pixels s, float sum, End end) const {
    const float body = nextBody(sum, s);
    if constexpr (Tail == 0) {
      return body;
    } else {
      const Pixels t = s + width - Tail;
      const float tail = Tail == 1 ? t[0] : Tail == 2 ? pair<float>(t) : triple<float>(t);
      const float rounded = end.third ? (body + tail) - tail : body;
      if (Tail == 3 && end.odd && end.lastRow) return withTail(rounded, t);
      return rounded + tail;
    }
  }

 private:
  template <class V> static V withTail(V body, Pixels tail) {
    if constexpr (Tail == 0) return body;
    if constexpr (Tail == 1) return body + load<V>(tail);
    if constexpr (Tail == 2) return body + pair<V>(tail);
    if constexpr (Tail == 3) return (body + load<V>(tail + 2)) + pair<V>(tail);
  }
  template <class V> V nextBody(V sum, Pixels s) const {
    const Pixels left = s - 4, tail = s + width - Tail;
    if constexpr (Tail == 0) return (sum - quad<V>(left)) + quad<V>(tail - 4);
    if constexpr (Tail == 1) return (sum - quad<V>(left)) + (load<V>(tail - 3) + pair<V>(tail - 2));
    if constexpr (Tail == 2) return (sum + pair<V>(tail - 2)) - quad<V>(left);
    if constexpr (Tail == 3) return (sum + load<V>(tail - 1)) - quad<V>(left);
  }
};

// The last row of pixels for widths of 4k + 1: the last four pixels enter together.
struct RunningLastRow {
  int64_t width;

  Floats first(Pixels s, Floats& sum) const {
    Floats body = spread(0.0f);
    for (int64_t i = 0; i < width - 5; i += 4) body = body + quad<Floats>(s + i);
    return sum = lastFour<Floats>(s) + (body + load<Floats>(s + width - 5));
  }
  Floats next(Pixels s, Floats& sum) const { return sum = lastFour<Floats>(s) + (sum - quad<Floats>(s - 4)); }
  float single(Pixels s, float sum, End) const { return lastFour<float>(s) + (sum - quad<float>(s - 4)); }

 private:
  template <class V> V lastFour(Pixels s) const {
    s += width - 4;
    return (load<V>(s) + load<V>(s + 3)) + pair<V>(s + 1);
  }
};

// Calls use(x, sums) for all columns x of `width`, four at a time and then singly, with the sums of
// Count rows side by side: a sum that runs along a row waits for itself, and rows fill each other's gaps.
template <int Count, class Rule, class Use>
void sumAlong(const Rule& rule, const Pixels (&rows)[Count], int64_t width, bool lastRow, Use use) {
  Floats sums[Count], carried[Count];
  for (int i = 0; i < Count; ++i) sums[i] = rule.first(rows[i], carried[i]);
  int64_t x = 0;
  for (;;) {
    use(x, sums);
    x += 4;
    if (x + 4 > width) break;
    for (int i = 0; i < Count; ++i) sums[i] = rule.next(rows[i] + x, carried[i]);
  }
  const int rest = width & 3;
  for (int lane = 0; lane < rest; ++lane) {
    const End end{.odd = lane != 1 && lane == rest - 1, .third = lane == 2, .lastRow = lastRow};
    float single[Count];
    for (int i = 0; i < Count; ++i) single[i] = rule.single(rows[i] + x + lane, carried[i][lane], end);
    use(x + lane, single);
  }
}

// For regions and windows too small for all this: a sum that runs from column to column.
struct Small {
  int64_t width;

  // All pixels of the first window but the last.
  float start(Pixels s) const {
    if (width == 1) return -0.0f;
    float sum = s[0];
    int64_t i = 1;
    for (; i + 8 < width; i += 8) {
      const Floats four = load<Floats>(s + i) + load<Floats>(s + i + 4);
      sum = sum + ((four[1] + four[3]) + (four[0] + four[2]));
    }
    for (int64_t k = width - 2; k >= i; --k) sum = sum + s[k];
    return sum;
  }
};

template <int Count, class Use>
void sumAlong(const Small& rule, const Pixels (&rows)[Count], int64_t width, bool, Use use) {
  float sums[Count], carried[Count];
  for (int i = 0; i < Count; ++i) carried[i] = rule.start(rows[i]);
  for (int64_t x = 0; x < width; ++x) {
    for (int i = 0; i < Count; ++i) {
      const Pixels s = rows[i] + x;
      sums[i] = carried[i] + s[rule.width - 1];
      if (rule.width > 1) carried[i] = sums[i] - s[0];
    }
    use(x, sums);
  }
}

}  // namespace kel::filters
