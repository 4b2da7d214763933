// Norms that are summed up in floating point: those of float images, and L2 norms of 16-bit ones.
//
// Such a sum depends on the order of its additions, and callers compare and store norms. So the order written here
// is fixed to the last bit, and with it what becomes of a NaN: speed may only come from elsewhere.
#pragma once

#include <type_traits>

#include "statistics/pixel_vectors.h"

namespace kel::statistics {

enum class NormOf { image, difference, relative };

template <class T> struct NormInput {
  Rows<const T> first, second;  // the second image counts for differences only
  Rows<const uint8_t> mask;
  KelSize size;
  int channel;  // from 1
};

// The largest value, the sum or the sum of squares: of the image or the difference, and of the second image. Only
// relative norms look at the latter.
template <class T> struct Measures { T first, second; };

// Zero in the lanes where the mask is 0, v elsewhere. The processor's "sign" operation would also negate lanes with a
// negative mask, but a widened mask byte never is.
inline Ints clearIgnored(Ints v, Ints mask) { return (Ints)_mm_sign_epi32((__m128i)v, (__m128i)mask); }
inline Words clearIgnored(Words v, Shorts mask) { return (Words)_mm_sign_epi16((__m128i)v, (__m128i)mask); }

// The upper two lanes added to the lower two, which go on in double precision.
inline Doubles foldLanes(Floats v) { return lowDoubles(v + (Floats)_mm_movehl_ps((__m128)v, (__m128)v)); }

// --- Float images ---

// A row of the image or the difference, and of the second image.
template <NormOf Of, int Channels> class NormRow {
 public:
  NormRow(const NormInput<float>& in, int64_t y)
      : gather_(in.channel), first_(in.first[y]), second_(in.second[y]), mask_(in.mask[y]) {}

  Measures<Floats> four(int64_t x) const {
    return read([&](const auto* row) { return gather_(row, x); });
  }
  Ints maskOfFour(int64_t x) const { return lowInts(load4Bytes<Bytes>(mask_ + x)); }

  Measures<Floats> one(int64_t x) const {  // in every lane
    return read([&](const auto* row) { return spread(gather_.one(row, x)); });
  }
  bool selects(int64_t x) const { return mask_[x] != 0; }

 private:
  template <class Read> Measures<Floats> read(Read pixels) const {
    const Floats v = pixels(first_);
    if constexpr (Of == NormOf::image) return {v, v};
    const Floats second = pixels(second_);
    return {v - second, second};
  }

  const Gather<float, Channels> gather_;
  const Anywhere<const float>*first_, *second_;
  const uint8_t* mask_;
};

// What a value counts.
template <KelNormKind Norm> Floats weigh(Floats v, Ints mask) {
  if constexpr (Norm != kelNormL2) return (Floats)((Ints)v & clearIgnored(spread(INT32_MAX), mask));
  const auto selected = (Floats)clearIgnored((Ints)v, mask);
  return selected * selected;
}

// How it joins those before it. An infinity norm forgets a NaN at the next value.
template <KelNormKind Norm> Floats join(Floats lanes, Floats v) {
  return Norm == kelNormInf ? maximum(lanes, v) : lanes + v;
}

// Joins a row to four lanes:
//
//   pixel   0 1 2 3   4 5 6 7   8 9
//   lane    0 1 2 3   0 1 2 3   0 0
//
// The last pixels, which fill no block of four, or of eight where there are three channels, all go to one lane.
template <NormOf Of, KelNormKind Norm, int Channels>
Measures<Floats> joinRow(const NormInput<float>& in, int64_t y, Measures<Floats> lanes) {
  // The L1 norm of a difference in one channel of three has blocks of four, and another lane for the last pixels.
  constexpr bool special = Of == NormOf::difference && Norm == kelNormL1 && Channels == 3;
  constexpr int block = Channels == 1 || special ? 4 : 8;
  const Ints lastLane = Ints{0, 1, 2, 3} == (special ? in.channel - 1 : 0);

  const NormRow<Of, Channels> row(in, y);
  const int64_t width = in.size.width;
  const auto joined = [](Measures<Floats> to, Measures<Floats> v, Ints mask) {
    to.first = join<Norm>(to.first, weigh<Norm>(v.first, mask));
    if (Of == NormOf::relative) to.second = join<Norm>(to.second, weigh<Norm>(v.second, mask));
    return to;
  };

  int64_t x = 0;
  Measures<Floats> others{};
  if constexpr (Of == NormOf::image && Channels == 1) {
    // Every second four pixels have lanes of their own, which join the others at the end of the row in L2 norms, and
    // before the last pixels in others.
#pragma GCC unroll 2  // keeps its speed wherever it lies
    for (; x < (width & -8); x += 8) {
      lanes = joined(lanes, row.four(x), row.maskOfFour(x));
      others = joined(others, row.four(x + 4), row.maskOfFour(x + 4));
    }
    if (Norm != kelNormL2) lanes.first = join<Norm>(lanes.first, others.first);
  }
  for (; x < (width & -block); x += 4) lanes = joined(lanes, row.four(x), row.maskOfFour(x));
  for (; x < width; ++x) {
    if (!row.selects(x)) continue;
    const auto [first, second] = joined(lanes, row.one(x), spread(1));
    lanes = {select(lastLane, first, lanes.first), select(lastLane, second, lanes.second)};
  }
  if (Norm == kelNormL2) lanes.first += others.first;
  return lanes;
}

// Rows are summed up in single precision, the region in double precision, and the result is a float again.
template <NormOf Of, KelNormKind Norm, int Channels> Measures<double> sumUp(const NormInput<float>& in) {
  Doubles first{}, second{};
  forEachPart(in.size, [&](int64_t x, int64_t y, KelSize size) {
    const NormInput<float> part{in.first.from(y, x * Channels), in.second.from(y, x * Channels), in.mask.from(y, x),
                                size, in.channel};
    for (int64_t row = 0; row < size.height; ++row) {
      const auto lanes = joinRow<Of, Norm, Channels>(part, row, Measures<Floats>{});
      first += foldLanes(lanes.first);
      second += foldLanes(lanes.second);
    }
  });
  return {float(first[0] + first[1]), float(second[0] + second[1])};
}

inline float larger(float a, float b) { return a > b ? a : b; }  // as maximum() does it, for NaN too

template <NormOf Of, int Channels> Measures<double> findLargest(const NormInput<float>& in) {
  Measures<Floats> lanes{};
  for (int64_t y = 0; y < in.size.height; ++y) lanes = joinRow<Of, kelNormInf, Channels>(in, y, lanes);
  const auto largest = [](Floats v) {
    return Channels == 1 ? larger(larger(v[1], v[3]), larger(v[0], v[2]))
                         : larger(larger(larger(v[0], v[1]), v[2]), v[3]);
  };
  return {largest(lanes.first), largest(lanes.second)};
}

// The same for one channel of three, unless the norm is relative. Only a NaN or a -0 notices the other order.
template <NormOf Of> Measures<double> findLargestOfThree(const NormInput<float>& in) {
  Floats lanes{}, rest{};
  for (int64_t y = 0; y < in.size.height; ++y) {
    const NormRow<Of, 3> row(in, y);
    int64_t x = 0;
    for (; x + 8 <= in.size.width; x += 8) {
      const Floats a = weigh<kelNormInf>(row.four(x).first, row.maskOfFour(x));
      const Floats b = weigh<kelNormInf>(row.four(x + 4).first, row.maskOfFour(x + 4));
      const Ints third{0, 0, -1, 0};
      lanes = maximum(maximum(lanes, select(third, b, a)), select(third, a, b));
    }
    for (; x < in.size.width; ++x) {
      const Floats v = row.one(x).first;
      if (row.selects(x)) rest = maximum(rest, maximum(-v, v));
    }
  }
  return {larger(larger(larger(lanes[0], lanes[2]), larger(lanes[3], lanes[1])), rest[0]), 0};
}

template <NormOf Of, KelNormKind Norm, int Channels> Measures<double> measure(const NormInput<float>& in) {
  if constexpr (Norm != kelNormInf) return sumUp<Of, Norm, Channels>(in);
  if constexpr (Of != NormOf::relative && Channels == 3) return findLargestOfThree<Of>(in);
  return findLargest<Of, Channels>(in);
}

// --- L2 norms of 16-bit images ---
//
// Squares are floats: exact for values up to 4096, rounded beyond. Those of a block of pixels are added as floats too,
// in an order that depends on its size. These sums go on in double precision, in four lanes or folded into two.

template <NormOf Of, int Channels> class SquareSum {
 public:
  // The squares of 4 * N pixels. `aligned` tells that the image's row and the mask's start at multiples of 16.
  template <int N> void add(const Floats (&s)[N], bool aligned) {
    if constexpr (N == 1) widen(s[0]);
    if constexpr (N == 2) widen(s[0] + s[1]);
    if constexpr (N == 8) widen(sixteen(s + 4) + sixteen(s));
    if constexpr (N == 4) {
      if (Of == NormOf::image && aligned)
        high_ += foldLanes(sixteen(s));
      else
        widen(sixteen(s));
    }
  }

  // The square of a single pixel, to one of the first three lanes.
  void addOne(double square, int lane) {
    low_ += Doubles{lane == 0 ? square : 0, lane == 1 ? square : 0};
    high_ += Doubles{lane == 2 ? square : 0, 0};
  }

  double total() const { return (low_[0] + high_[0]) + (low_[1] + high_[1]); }

 private:
  static Floats sixteen(const Floats* s) {
    if (Of == NormOf::image) return (s[0] + s[2]) + (s[1] + s[3]);
    if (Of == NormOf::difference) return ((s[0] + s[1]) + s[2]) + s[3];
    return (s[0] + s[1]) + (s[2] + s[3]);
  }
  void widen(Floats sum) {
    if (Of == NormOf::relative || (Of == NormOf::difference && Channels == 3)) {
      low_ += foldLanes(sum);
    } else {
      low_ += lowDoubles(sum);
      high_ += highDoubles(sum);
    }
  }

  Doubles low_{}, high_{};
};

template <NormOf Of, int Channels> Measures<double> measureL2(const NormInput<uint16_t>& in) {
  const Gather<uint16_t, Channels> gather(in.channel);
  SquareSum<Of, Channels> first, second;
  const int64_t width = in.size.width;

  for (int64_t y = 0; y < in.size.height; ++y) {
    const auto *a = in.first[y], *b = in.second[y];
    const uint8_t* const mask = in.mask[y];
    const bool aligned = ((reinterpret_cast<uintptr_t>(a) | reinterpret_cast<uintptr_t>(mask)) & 15) == 0;
    int64_t x = 0;

    // Takes blocks of 4 * N pixels as long as there are any.
    const auto takeBlocks = [&]<int N>(std::integral_constant<int, N>) {
      const auto square = [](Floats v) { return v * v; };
      for (; x + 4 * N <= width; x += 4 * N) {
        Floats squares[N], secondSquares[N];
        for (int i = 0; i < N; i += 2) {
          const int64_t at = x + 4 * i;
          const auto read = [&](const auto* row) { return N == 1 ? load8Bytes<Words>(row + at) : gather(row, at); };
          const Shorts selected = lowShorts(N == 1 ? load4Bytes<Bytes>(mask + at) : load8Bytes<Bytes>(mask + at));
          Words v = read(a), w{};
          if (Of != NormOf::image) {
            w = read(b);
            v = maximum(v, w) - minimum(v, w);
          }
          v = clearIgnored(v, selected);
          w = clearIgnored(w, selected);
          squares[i] = square(lowFloats(v));
          secondSquares[i] = square(lowFloats(w));
          if (N > 1) {
            squares[i + 1] = square(highFloats(v));
            secondSquares[i + 1] = square(highFloats(w));
          }
        }
        first.add(squares, aligned);
        if (Of == NormOf::relative) second.add(secondSquares, aligned);
      }
    };
    if constexpr (Channels == 1 && Of == NormOf::image) takeBlocks(std::integral_constant<int, 8>());
    if constexpr (Channels == 1) takeBlocks(std::integral_constant<int, 4>());
    if constexpr (Channels == 3 || Of != NormOf::relative) takeBlocks(std::integral_constant<int, 2>());
    if constexpr (Channels == 1) takeBlocks(std::integral_constant<int, 1>());

    // The last pixels come one by one; their lane is part of the promised bits. Squares of differences in one channel
    // of three are exact here.
    using Square = std::conditional_t<Channels == 3 && Of != NormOf::image, double, float>;
    const int lane =
        Channels == 1 ? (Of == NormOf::image ? 2 : 0) : (Of == NormOf::image ? in.channel - 1 : (in.channel - 1) % 2);
    for (; x < width; ++x) {
      if (mask[x] == 0) continue;
      const Square w = Of == NormOf::image ? 0 : gather.one(b, x), d = gather.one(a, x) - w;
      first.addOne(d * d, lane);
      second.addOne(w * w, lane);
    }
  }
  return {first.total(), second.total()};
}

}  // namespace kel::statistics
