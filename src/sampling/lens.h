// Where a lens that bends straight lines shows the pixels of the straight image.
#pragma once

namespace kel::sampling {

// Positions are promised to the bit, and three groupings of their products are in use: factor * d * d, factor * (d * d)
// for columns only, and factor * (d * d) throughout, with the sums grouped differently too.
enum class Grouping { factorFirst, squareFirstAcross, squareFirst };

// A pixel d away from the centre is seen at d * (1 + k1*r^2 + k2*r^4), r being its distance in focal lengths.
struct RadialLens {
  float cx, cy, factorX, factorY, k1, k2;  // the factors are one over the squared focal lengths

  RadialLens(float fx, float fy, float cx, float cy, float k1, float k2)
      : cx(cx), cy(cy), factorX(1 / (fx * fx)), factorY(1 / (fy * fy)), k1(k1), k2(k2) {}
};

// One row of pixels, for single ones and for vectors of them. With r^2 = X + Y the polynomial falls apart into one
// of the column, one of the row, and a product: p(X) + 2*k2*X*Y + p(Y).
template <Grouping G> class RadialRow {
 public:
  RadialRow(const RadialLens& lens, float row) : lens_(lens), row_(row), dy_(row - lens.cy) {
    const float y = square(dy_, lens.factorY, G == Grouping::squareFirst);
    both_ = (lens.k2 + lens.k2) * y;
    own_ = polynomial(y);
  }

  template <class V> void place(V column, V& x, V& y) const {
    const V dx = column - lens_.cx;
    const V square = RadialRow::square(dx, lens_.factorX, G != Grouping::factorFirst);
    const V bend = G == Grouping::squareFirst ? both_ * square + (polynomial(square) + own_)
                                              : polynomial(square) + (both_ * square + own_);
    x = dx * bend + column;
    y = dy_ * bend + row_;
  }

 private:
  template <class V> static V square(V d, float factor, bool squareFirst) {
    return squareFirst ? (d * d) * factor : (factor * d) * d;
  }
  template <class V> V polynomial(V square) const { return (lens_.k2 * square + lens_.k1) * square; }

  RadialLens lens_;
  float row_, dy_, both_, own_;
};

}  // namespace kel::sampling
