// Integral images: tables of sums over everything above and to the left, straight or at 45 degrees.
#include <cmath>

#include "core/check.h"
#include "core/memory.h"
#include "core/simd.h"
#include "kelcv/analysis.h"

namespace kel::analysis {
namespace {

// A table and the value that every element of it starts from. 32-bit integers wrap, so they are unsigned.
template <class T> struct Table {
  Rows<T> rows;
  T offset;
};
Table<float> table(float* first, int step, float offset) { return {{first, step}, offset}; }
Table<double> table(double* first, int step, double offset) { return {{first, step}, offset}; }
Table<uint32_t> table(int32_t* first, int step, int32_t offset) {
  return {{reinterpret_cast<uint32_t*>(first), step}, uint32_t(offset)};
}

// --- Straight tables ---

// Lane i of the result is the sum of lanes 0 to i.
template <class V> V runningSums(V v) {
  if constexpr (sizeof(v[0]) == 2) v += (V)_mm_slli_si128((__m128i)v, 2);
  v += (V)_mm_slli_si128((__m128i)v, 4);
  return v + (V)_mm_slli_si128((__m128i)v, 8);
}

// out[x] = above[x] + the sum of the row up to pixel x; with Power 2 the sum of squares.
template <int Power, class T>
void integrateRow(const uint8_t* row, const Anywhere<T>* above, Anywhere<T>* out, int width) {
  Lanes<T> before = {};  // the sum of the pixels so far, in every lane
  const auto put = [&](int x, Lanes<T> sums) { store(out + x, (before + sums) + load<Lanes<T>>(above + x)); };
  int x = 0;
  for (; x + 8 <= width; x += 8) {
    const Words pixels = (Words)lowShorts(load8Bytes<Bytes>(row + x));
    Ints low, high;
    if constexpr (Power == 1) {
      const Words sums = runningSums(pixels);
      low = lowInts(sums), high = highInts(sums);
    } else {
      const Words squares = pixels * pixels;
      low = runningSums(lowInts(squares));
      high = runningSums(highInts(squares)) + spreadLast(low);
    }
    if constexpr (std::is_same_v<T, double>) {
      const Doubles last = highDoubles(high);
      put(x, lowDoubles(low)), put(x + 2, highDoubles(low)), put(x + 4, lowDoubles(high)), put(x + 6, last);
      before += spreadLast(last);
    } else if constexpr (std::is_same_v<T, float>) {
      const Floats last = toFloats(high);
      put(x, toFloats(low)), put(x + 4, last);
      before += spreadLast(last);
    } else {
      put(x, (UInts)low), put(x + 4, (UInts)high);
      before += spreadLast((UInts)high);
    }
  }
  for (T sum = before[0]; x < width; ++x) {
    sum += T(Power == 1 ? row[x] : row[x] * row[x]);
    out[x] = sum + above[x];
  }
}

void integrateRow(const Anywhere<const float>* row, const Anywhere<float>* above, Anywhere<float>* out, int64_t width) {
  Floats before = {};
  int64_t x = 0;
  const auto addFour = [&](int64_t at) {
    const Floats sums = runningSums(load<Floats>(row + at));
    store(out + at, (before + sums) + load<Floats>(above + at));
    before += spreadLast(sums);
  };
  for (; x + 8 <= width; x += 8) addFour(x), addFour(x + 4);
  if (x + 4 <= width) addFour(x), x += 4;
  for (float sum = before[0]; x < width; ++x) {
    sum += row[x];
    out[x] = sum + above[x];
  }
}

// Row 0 and column 0 hold the offset; everything else lies one further down and to the right.
template <class T, class IntegrateRow> void integrateRows(Table<T> table, KelSize size, IntegrateRow integrateRow) {
  fillPixels<sizeof(T)>(&table.offset, table.rows.first(), int64_t(size.width) + 1);
  for (int y = 0; y < size.height; ++y) {
    auto* out = table.rows[y + 1];
    out[0] = table.offset;
    integrateRow(y, table.rows[y] + 1, out + 1);
  }
}

struct Straight {
  static constexpr int margin = 1;  // rows and columns more than the image

  template <int Power, class T> static void integrate(Rows<const uint8_t> src, Table<T> table, KelSize size) {
    integrateRows(table, size, [=](int y, const Anywhere<T>* above, Anywhere<T>* out) {
      integrateRow<Power, T>(src[y], above, out, size.width);
    });
  }
};

// --- Tilted tables ---

// An element is the sum of a triangle that opens upwards from its pair of pixels. It is made of the two
// triangles to its upper left and right, which overlap in the one above both:
//
//      . t .
//      l . r
//      . x .      x = l + r - t + pair
//
struct Tilted {
  static constexpr int margin = 2;

  template <int Power, class T> static void integrate(Rows<const uint8_t> src, Table<T> table, KelSize size) {
    if constexpr (std::is_same_v<T, float>) {
      // Floats are summed in double and rounded once. Integers do the same and are twice as fast where all
      // elements are whole numbers that fit: up to 2^29, which leaves room to add two of them and for what
      // the rounding of earlier elements adds up to.
      const double largest = 255.0 * size.width * size.height + std::abs(table.offset);
      if (largest < 1 << 29 && table.offset == float(int32_t(table.offset))) {
        return sum<Power, int32_t>(src, table, size);
      }
      return sum<Power, double>(src, table, size);
    } else {
      sum<Power, T>(src, table, size);
    }
  }

 private:
  template <int Power, class Sum, class T> static void sum(Rows<const uint8_t> src, Table<T> table, KelSize size) {
    for (int r = 0; r < 2; ++r) fillPixels<sizeof(T)>(&table.offset, table.rows[r], int64_t(size.width) + 2);
    for (int y = 0; y < size.height; ++y) {
      sumRow<Power, Sum, T>(src[y], table.rows[y], table.rows[y + 1], table.rows[y + 2], size.width);
    }
  }

  // Not inlined, since the next row reads what this one writes: see core/simd.h.
  template <int Power, class Sum, class T>
  [[gnu::noinline]] static void sumRow(const uint8_t* row, const Anywhere<T>* top, const Anywhere<T>* above,
                                       Anywhere<T>* out, int64_t width) {
    const auto value = [](int pixel) { return Power == 1 ? pixel : pixel * pixel; };
    const auto element = [=](int64_t c, int pair) {
      return T(Sum(above[c - 1]) + Sum(above[c + 1]) - Sum(top[c]) + Sum(pair));
    };
    out[0] = above[1];
    int64_t c = 1;
    if constexpr (std::is_same_v<T, uint32_t>) {  // the plain loop below takes a third longer with some compilers
      const auto putFour = [=](int64_t at, Ints pairs) {
        const UInts sides = load<UInts>(above + at - 1) + load<UInts>(above + at + 1);
        store(out + at, sides - load<UInts>(top + at) + (UInts)pairs);
      };
      const auto putEight = [=](int64_t at, Shorts left, Shorts right) {
        if constexpr (Power == 1) {
          putFour(at, lowInts(left + right)), putFour(at + 4, highInts(left + right));
        } else {
          const Shorts low = zipLow(left, right), high = zipHigh(left, right);
          putFour(at, dotPairs(low, low)), putFour(at + 4, dotPairs(high, high));
        }
      };
      for (; c + 16 <= width; c += 16) {
        const Bytes left = load<Bytes>(row + c - 1), right = load<Bytes>(row + c);
        putEight(c, lowShorts(left), lowShorts(right)), putEight(c + 8, highShorts(left), highShorts(right));
      }
    }
    for (; c < width; ++c) out[c] = element(c, value(row[c - 1]) + value(row[c]));
    out[width] = element(width, value(row[width - 1]));
    out[width + 1] = above[width];
  }
};

// --- Checks ---

template <class Src, class... Tables>
KelResult check(KelSize size, int margin, Rows<const Src> src, const Tables&... tables) {
  return checkImages(size, Sized{src, size.width}, Sized{tables.rows, int64_t(size.width) + margin}...);
}

template <class Kind, class Sum> KelResult integral(Rows<const uint8_t> src, Table<Sum> sums, KelSize size) {
  if (const KelResult failed = check(size, Kind::margin, src, sums)) return failed;
  Kind::template integrate<1>(src, sums, size);
  return kelOk;
}

template <class Kind, class Sum, class Square>
KelResult integral(Rows<const uint8_t> src, Table<Sum> sums, Table<Square> squares, KelSize size) {
  if (const KelResult failed = check(size, Kind::margin, src, sums, squares)) return failed;
  Kind::template integrate<1>(src, sums, size);
  Kind::template integrate<2>(src, squares, size);
  return kelOk;
}

KelResult integral(Rows<const float> src, Table<float> sums, KelSize size) {
  if (const KelResult failed = check(size, Straight::margin, src, sums)) return failed;
  integrateRows(sums, size, [=](int y, const Anywhere<float>* above, Anywhere<float>* out) {
    integrateRow(src[y], above, out, size.width);
  });
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel::analysis;

KelResult keliIntegral_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize) {
  return integral({pSrc, srcStep}, table(pDst, dstStep, 0), roiSize);
}
KelResult keliIntegral_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                 float val) {
  return integral<Straight>({pSrc, srcStep}, table(pDst, dstStep, val), roiSize);
}
KelResult keliIntegral_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pDst, int dstStep, KelSize roiSize,
                                 int val) {
  return integral<Straight>({pSrc, srcStep}, table(pDst, dstStep, val), roiSize);
}

KelResult keliSqrIntegral_8u32f64f_C1R(const uint8_t* pSrc, int srcStep, float* pSum, int sumStep, double* pSqr,
                                       int sqrStep, KelSize roiSize, float val, double valSqr) {
  return integral<Straight>({pSrc, srcStep}, table(pSum, sumStep, val), table(pSqr, sqrStep, valSqr), roiSize);
}
KelResult keliSqrIntegral_8u32s64f_C1R(const uint8_t* pSrc, int srcStep, int32_t* pSum, int sumStep, double* pSqr,
                                       int sqrStep, KelSize roiSize, int val, double valSqr) {
  return integral<Straight>({pSrc, srcStep}, table(pSum, sumStep, val), table(pSqr, sqrStep, valSqr), roiSize);
}
KelResult keliSqrIntegral_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pSum, int sumStep, int32_t* pSqr,
                                    int sqrStep, KelSize roiSize, int val, int valSqr) {
  return integral<Straight>({pSrc, srcStep}, table(pSum, sumStep, val), table(pSqr, sqrStep, valSqr), roiSize);
}

KelResult keliTiltedIntegral_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                       float val) {
  return integral<Tilted>({pSrc, srcStep}, table(pDst, dstStep, val), roiSize);
}
KelResult keliTiltedIntegral_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pDst, int dstStep, KelSize roiSize,
                                       int val) {
  return integral<Tilted>({pSrc, srcStep}, table(pDst, dstStep, val), roiSize);
}

KelResult keliTiltedSqrIntegral_8u32f64f_C1R(const uint8_t* pSrc, int srcStep, float* pTilt, int tiltStep, double* pSqr,
                                             int sqrStep, KelSize roiSize, float val, double valSqr) {
  return integral<Tilted>({pSrc, srcStep}, table(pTilt, tiltStep, val), table(pSqr, sqrStep, valSqr), roiSize);
}
KelResult keliTiltedSqrIntegral_8u32s64f_C1R(const uint8_t* pSrc, int srcStep, int32_t* pTilt, int tiltStep,
                                             double* pSqr, int sqrStep, KelSize roiSize, int val, double valSqr) {
  return integral<Tilted>({pSrc, srcStep}, table(pTilt, tiltStep, val), table(pSqr, sqrStep, valSqr), roiSize);
}
KelResult keliTiltedSqrIntegral_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pTilt, int tiltStep, int32_t* pSqr,
                                          int sqrStep, KelSize roiSize, int val, int valSqr) {
  return integral<Tilted>({pSrc, srcStep}, table(pTilt, tiltStep, val), table(pSqr, sqrStep, valSqr), roiSize);
}
