/*
 * Measures Sobel derivatives: both in one pass for bytes and floats, then one at a time for
 * floats. A `Both` object owns the source and the two results, and its cases refer to it by
 * pointer. The group for single derivatives borrows the frames of `floats`, which is why it comes
 * after that object. The plain loops serve both parts.
 */
#include "filters/derivatives/derivatives.h"

#include "primitives/gradient_vectors.h"
#include "support.h"

using namespace kel::filters;
using namespace kel::bench;

static uint8_t buffer[1 << 17];

// What anyone would write, without a thought of the edges.
template <class T, class D> void plainDx(const Frame<T>& source, const Frame<D>& out) {
  // Written as y + 1 < height, the test simply runs no loop for images of fewer than three rows.
  // The outermost pixels of the result stay as they were.
  for (int y = 1; y + 1 < source.height; ++y) {
    const T *a = source.row(y - 1), *b = source.row(y), *c = source.row(y + 1);
    D* const to = out.row(y);
    for (int x = 1; x + 1 < source.width; ++x) {
      // Left minus right, so brightness that rises to the right gives a negative value: a step
      // from 0 to 10 gives -40. Bytes are summed as int and reach at most 4 * 255 = 1020 in
      // magnitude, which 16 bits hold.
      to[x] = D((a[x - 1] + 2 * b[x - 1] + c[x - 1]) - (a[x + 1] + 2 * b[x + 1] + c[x + 1]));
    }
  }
}
template <class T, class D> void plainDy(const Frame<T>& source, const Frame<D>& out) {
  for (int y = 1; y + 1 < source.height; ++y) {
    const T *a = source.row(y - 1), *c = source.row(y + 1);
    D* const to = out.row(y);
    for (int x = 1; x + 1 < source.width; ++x) {
      // Below minus above, so brightness that rises downwards gives a positive value, unlike the
      // sign of dx.
      to[x] = D((c[x - 1] + 2 * c[x] + c[x + 1]) - (a[x - 1] + 2 * a[x] + a[x + 1]));
    }
  }
}

// --- Both derivatives in one pass ---

template <class T> struct Both {
  Frame<T> source;
  Frame<DerivativeOf<T>> dx, dy;
  explicit Both(const std::string& types) {
    const auto run = [this](int mask) {
      kel::gradientBorder<kelDiffFilterSobel, T>(source.data(), source.step, dx.data(), dx.step, dy.data(), dy.step,
                                                 nullptr, 0, nullptr, 0, source.size(), mask, 0, kelBorderReplicate, 0,
                                                 buffer);
    };
    // Two copies, because the filter writes two images.
    const auto copies = [this] {
      copy(source, dx);
      copy(source, dy);
    };
    Group("dx and dy 3x3 " + types)
        .add("kelcv", [=] { run(kelMask3x3); })
        .add("plain loops",
             [this] {
               plainDx(source, dx);
               plainDy(source, dy);
             })
        .add("copy", copies);
    Group("dx and dy 5x5 " + types).add("kelcv", [=] { run(kelMask5x5); }).add("copy", copies);
  }
};
static Both<uint8_t> bytes("8u to 16s");
static Both<float> floats("32f");

// --- One derivative ---

template <class Filter> auto derive(Filter& filter, int mask) {
  // The reference is to a library function, not to a local, so it stays valid after `derive`
  // returns. The mask is copied.
  return [&filter, mask] {
    filter(floats.source.data(), floats.source.step, floats.dx.data(), floats.dx.step, floats.source.size(), mask,
           kelBorderReplicate, 0, buffer);
  };
}
static Group one = Group("one derivative 32f")
                       .add("dx 3x3", derive(FilterSobelDxBorder_32f_C1R, kelMask3x3))
                       .add("dy 3x3", derive(FilterSobelDyBorder_32f_C1R, kelMask3x3))
                       .add("dx 5x5", derive(FilterSobelDxBorder_32f_C1R, kelMask5x5))
                       .add("dy 5x5", derive(FilterSobelDyBorder_32f_C1R, kelMask5x5))
                       .add("plain loop, dx 3x3", [] { plainDx(floats.source, floats.dx); })
                       .add("copy", [] { copy(floats.source, floats.dx); });
