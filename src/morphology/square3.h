// The 3 x 3 square, the mask that most images see.
#pragma once

#include "morphology/extremum.h"

namespace kel::morphology {

// Two neighbouring rows of results, from the four rows of the image that they look at. The extrema of the columns,
// three pixels high, never leave the registers: they are compared with those of the columns on both sides.
template <class T, int Channels, Op op> struct Square3 {
  using V = Lanes<T>;
  static constexpr int lanes = laneCount<T>, shortest = 3 * lanes;  // elements of a row

  const Anywhere<T>* rows[4];
  Anywhere<T>* out[2];

  // `constant` is the beginning of a row of the border value, if the border is constant.
  void write(int64_t length, const Border& border, const Anywhere<T>* constant) const {
    const Square3 squares = *this;  // in registers, where no write to a row can change them
    // Repeated and mirrored pixels add nothing to the columns that are there.
    const V edge = border.kind == kelBorderConst ? load<V>(constant) : V{} + kLoser<T, op>;
    const auto before = [&](V column) { return joined<Channels>(edge, border.left ? column : edge); };
    // On the right the last pixel is repeated indeed: taken last, any other value would replace a NaN.
    const auto after = [&](V column) {
      return joined<Channels>(column, border.kind == kelBorderConst ? edge : joined<lanes - Channels>(column, column));
    };

    Columns column = squares.columns(0), left = squares.columns(border.left ? -Channels : 0);
    Columns found;  // the extrema of each column and the one on its left
    found.upper = withLeft(before(left.upper), column.upper);
    found.lower = withLeft(before(left.lower), column.lower);
    int64_t x = 0;
#pragma GCC unroll 2  // spares copies between registers
    for (; x + 2 * lanes <= length; x += lanes) {
      const Columns right = squares.columns(x + lanes);
      store(squares.out[0] + x, extremum<op>(joined<Channels>(column.upper, right.upper), found.upper));
      store(squares.out[1] + x, extremum<op>(joined<Channels>(column.lower, right.lower), found.lower));
      found.upper = withLeft(column.upper, right.upper);
      found.lower = withLeft(column.lower, right.lower);
      column = right;
    }

    // Two vectors that overlap others reach the end.
    x = std::min(x, length - lanes - Channels);
    squares.writeWith(squares.columns(x + Channels), x);
    x = length - lanes;
    column = squares.columns(x);
    squares.writeWith(border.right ? squares.columns(x + Channels) : Columns{after(column.upper), after(column.lower)},
                      x);
  }

 private:
  struct Columns {  // for the upper and the lower row of results
    V upper, lower;
  };
  Columns columns(int64_t x) const {
    const V inner = extremum<op>(load<V>(rows[1] + x), load<V>(rows[2] + x));
    return {extremum<op>(load<V>(rows[0] + x), inner), extremum<op>(inner, load<V>(rows[3] + x))};
  }
  static V withLeft(V left, V columns) { return extremum<op>(joined<lanes - Channels>(left, columns), columns); }
  void writeWith(Columns right, int64_t x) const {
    const Columns left = columns(x - Channels), middle = columns(x);
    store(out[0] + x, extremum<op>(extremum<op>(left.upper, middle.upper), right.upper));
    store(out[1] + x, extremum<op>(extremum<op>(left.lower, middle.lower), right.lower));
  }
};

}  // namespace kel::morphology
