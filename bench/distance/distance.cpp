// Distances to the dark contours of a natural-looking scene.
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "scene.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

static const Frame<uint8_t> contours;
static const bool contoursDrawn = [] {
  for (int y = 0; y < contours.height; ++y) {
    for (int x = 0; x < contours.width; ++x) {
      const double here = brightness(x, y);
      // Two values lie on different sides of a contour if a multiple of 40 separates them: 79 and
      // 81 fall into bands 1 and 2. Only the right and lower neighbours are compared, which keeps
      // the lines thin.
      const auto crosses = [&](double other) { return int(here / 40) != int(other / 40); };
      contours.row(y)[x] = crosses(brightness(x + 1, y)) || crosses(brightness(x, y + 1)) ? 0 : 255;
    }
  }
  return true;
}();

// Down and up, pixel by pixel; the frame's edge is left out.
template <class D, class Sum> static void plain3x3(Frame<D>& out, Sum a, Sum b) {
  // Sum must be wider than D for integers: 255 + 3 is 258 in int and is then capped to 255, where
  // uint8_t would wrap to 2.
  const Sum farthest = std::numeric_limits<D>::max();
  for (int y = 1; y < out.height - 1; ++y) {
    const uint8_t* const source = contours.row(y);
    const D* const up = out.row(y - 1);
    D* const row = out.row(y);
    for (int x = 1; x < out.width - 1; ++x) {
      const Sum straight = std::min<Sum>(row[x - 1], up[x]) + a, diagonal = std::min<Sum>(up[x - 1], up[x + 1]) + b;
      // The first pass knows only paths from above and from the left. A pixel that no contour
      // reaches that way gets the cap, and the second pass may lower it.
      row[x] = source[x] ? D(std::min({straight, diagonal, farthest})) : D(0);
    }
  }
  for (int y = out.height - 2; y > 0; --y) {
    const D* const down = out.row(y + 1);
    D* const row = out.row(y);
    for (int x = out.width - 2; x > 0; --x) {
      const Sum straight = std::min<Sum>(row[x + 1], down[x]) + a;
      const Sum diagonal = std::min<Sum>(down[x - 1], down[x + 1]) + b;
      // Needs neither the cap nor the contours again: row[x] takes part in the minimum, so the
      // result never rises, and a 0 stays 0 because the weights are positive.
      row[x] = D(std::min<Sum>({row[x], straight, diagonal}));
    }
  }
}

template <class D, class Sum> static void plain5x5(Frame<D>& out, Sum a, Sum b, Sum c) {
  const Sum farthest = std::numeric_limits<D>::max();
  // The cheapest way through the two rows on one side: straight, diagonal or by a knight's move.
  // With weights 5, 7 and 11 the knight's move beats a straight and a diagonal step, 12, and comes
  // close to 5 * sqrt(5) = 11.18.
  const auto through = [=](const D* near, const D* far, int x) {
    const Sum knight = std::min<Sum>({near[x - 2], near[x + 2], far[x - 1], far[x + 1]});
    return std::min<Sum>({near[x] + a, std::min(near[x - 1], near[x + 1]) + b, knight + c});
  };
  // Starts at 2 and ends 2 early because the knight's moves reach two rows and two columns away.
  // The margin is read but never written, so what stands there enters the result.
  for (int y = 2; y < out.height - 2; ++y) {
    D* const row = out.row(y);
    for (int x = 2; x < out.width - 2; ++x) {
      const Sum distance = std::min<Sum>({row[x - 1] + a, through(out.row(y - 1), out.row(y - 2), x), farthest});
      row[x] = contours.row(y)[x] ? D(distance) : D(0);
    }
  }
  // The mirror image of the first pass: from the last row up and from right to left, so that the
  // neighbours it reads are already final or improved.
  for (int y = out.height - 3; y > 1; --y) {
    D* const row = out.row(y);
    for (int x = out.width - 3; x > 1; --x) {
      row[x] = D(std::min<Sum>({row[x], row[x + 1] + a, through(out.row(y + 1), out.row(y + 2), x)}));
    }
  }
}

template <class D, class Weight, class Plain>
static Group compare(const std::string& name,
                     KelResult (*library)(const uint8_t*, int, D*, int, KelSize, const Weight*),
                     std::array<Weight, 3> weights, Plain plain) {
  // Each plain lambda is a type of its own, so each group has its own output frame. The lambdas
  // below copy the weights and functions, as they run after this call has returned.
  static Frame<D> out;
  return Group(name)
      .add("kelcv", [=] { library(contours.data(), contours.step, out.data(), out.step, out.size(), weights.data()); })
      .add("plain loop", [=] { plain(out); })
      .add("copy", [] { copy(contours, out); });
}

// The weights are written twice, for the library and for the plain loop, and must agree for the
// times to be comparable. A 3x3 transform gives two, and the third element of the array becomes 0.
static const Group groups[] = {
    compare<uint8_t, int>("chamfer 3x3 8u", keliDistanceTransform_3x3_8u_C1R, {2, 3},
                          [](auto& out) { plain3x3(out, 2, 3); }),
    compare<uint16_t, int>("chamfer 3x3 16u", keliDistanceTransform_3x3_8u16u_C1R, {2, 3},
                           [](auto& out) { plain3x3(out, 2, 3); }),
    compare<float, float>("chamfer 3x3 32f", keliDistanceTransform_3x3_8u32f_C1R, {0.955f, 1.3693f},
                          [](auto& out) { plain3x3(out, 0.955f, 1.3693f); }),
    compare<uint8_t, int>("chamfer 5x5 8u", keliDistanceTransform_5x5_8u_C1R, {5, 7, 11},
                          [](auto& out) { plain5x5(out, 5, 7, 11); }),
    compare<uint16_t, int>("chamfer 5x5 16u", keliDistanceTransform_5x5_8u16u_C1R, {5, 7, 11},
                           [](auto& out) { plain5x5(out, 5, 7, 11); }),
    compare<float, float>("chamfer 5x5 32f", keliDistanceTransform_5x5_8u32f_C1R, {1, 1.4f, 2.1969f},
                          [](auto& out) { plain5x5(out, 1.0f, 1.4f, 2.1969f); }),
};

// Beside it the plain form of the same: a division for each crossing, and no tables.
static void plainEuclidean(Frame<float>& out) {
  // One column's share in the squared distance along a row: height is the squared distance within
  // column x, and from is the place where this parabola begins to be the lowest.
  struct Parabola {
    int x;
    float height, from;
  };
  // Holds a parabola for each column and one end mark, so the frame may be at most 4999 pixels
  // wide.
  static std::vector<Parabola> parabolas(5000);
  static std::vector<float> column(5000);
  const int width = out.width, height = out.height;
  for (int x = 0; x < width; ++x) column[size_t(x)] = 1e9f;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      // Going down, column holds the distance to the nearest contour above, or 1e9 if there is
      // none yet. The frame keeps it for the way up.
      out.row(y)[x] = column[size_t(x)] = contours.row(y)[x] ? column[size_t(x)] + 1 : 0;
    }
  }
  for (int y = height - 1; y >= 0; --y) {
    float* const row = out.row(y);
    // Going up, the distance from below is compared with the one stored from above, which must be
    // read before this row is overwritten with the result.
    for (int x = 0; x < width; ++x) column[size_t(x)] = std::min(row[x], column[size_t(x)] + 1);
    Parabola* top = parabolas.data();
    *top = {0, column[0] * column[0], -1e30f};
    for (int x = 1; x < width; ++x) {
      const float lowest = column[size_t(x)] * column[size_t(x)];
      const auto crossing = [&] {
        // The x at which the new parabola meets the top one. Two of height 0 at 0 and 4 meet at 16
        // / 8 = 2. If that is not to the right of where the top one begins, the top one is nowhere
        // the lowest and is dropped; the first, from -1e30, is never dropped.
        return (lowest + float(x * x) - (top->height + float(top->x * top->x))) / float(2 * (x - top->x));
      };
      while (crossing() <= top->from) --top;
      const float from = crossing();
      *++top = {x, lowest, from};
    }
    // An end mark that no x reaches, so the walk below stops at the last parabola.
    top[1].from = 1e30f;
    const Parabola* p = parabolas.data();
    for (int x = 0; x < width; ++x) {
      while (p[1].from < float(x)) ++p;
      // The starts ascend, so p only moves forward. Height 16 at a distance of 3 columns gives
      // sqrt(16 + 9) = 5.
      row[x] = std::sqrt(p->height + float((x - p->x) * (x - p->x)));
    }
  }
}

static Frame<float> distances;
static const Frame<uint8_t> buffer(1920 * 4, 1080);

static const Group euclidean =
    Group("euclidean 32f")
        .add("kelcv",
             [] {
               keliTrueDistanceTransform_8u32f_C1R(contours.data(), contours.step, distances.data(), distances.step,
                                                   distances.size(), buffer.data());
             })
        .add("plain loop", [] { plainEuclidean(distances); })
        .add("copy", [] { copy(contours, distances); });

// Every pixel in every sweep.
static void plainMarching(Frame<float>& out) {
  const int width = out.width, height = out.height;
  // Lowers a pixel's arrival time from a vertical neighbour p and a horizontal one q, and tells
  // whether it fell. Contour pixels keep their 0.
  const auto lower = [&](int x, int y, float p, float q) {
    if (contours.row(y)[x] == 0) return false;
    const float d = p - q;
    // Solves (t - p)^2 + (t - q)^2 = 1 for the later time: p = q = 3 gives 3.707. If the two
    // differ by 1 or more, only the earlier one counts, and the root never sees a negative number.
    const float time = std::abs(d) >= 1 ? std::min(p, q) + 1 : (p + q + std::sqrt(2 - d * d)) * 0.5f;
    if (time >= out.row(y)[x]) return false;
    out.row(y)[x] = time;
    return true;
  };
  // Sweeps a row both ways against the row before it. The first column has no left neighbour, and
  // 1e9 makes its time depend on before alone. With |= lower runs for each pixel, which a
  // short-circuiting || would prevent.
  const auto visit = [&](int y, const float* before) {
    const float* const row = out.row(y);
    bool changed = lower(0, y, before[0], 1e9f);
    for (int x = 1; x < width; ++x) changed |= lower(x, y, before[x], row[x - 1]);
    for (int x = width - 2; x >= 0; --x) changed |= lower(x, y, before[x], row[x + 1]);
    return changed;
  };
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x) out.row(y)[x] = contours.row(y)[x] ? 1e6f : 0;
  // Times only fall, and a round that lowers none ends the loop. Without any contour that is the
  // first round, as 1e6 + 1 is no improvement on 1e6.
  for (bool changed = true; changed;) {
    changed = false;
    for (int y = 1; y < height; ++y) changed |= visit(y, out.row(y - 1));
    for (int y = height - 2; y >= 0; --y) changed |= visit(y, out.row(y + 1));
  }
}

static const Group marching = Group("fast marching 32f")
                                  .add("kelcv",
                                       [] {
                                         keliFastMarching_8u32f_C1R(contours.data(), contours.step, distances.data(),
                                                                    distances.step, distances.size(), 0, buffer.data());
                                       })
                                  .add("plain loop", [] { plainMarching(distances); })
                                  .add("copy", [] { copy(contours, distances); });
