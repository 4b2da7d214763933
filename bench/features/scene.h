// A scene with something of everything that edges are made of: smooth shading, large and small things with sharp
// and soft outlines, fine texture and a little noise.
#pragma once

#include <cmath>
#include <random>
#include <vector>

#include "support.h"

namespace kel::bench {

inline void paintScene(const Frame<uint8_t>& frame) {
  // The seed is fixed, so repeated runs of a program measure the same picture. Each draw moves the
  // generator on: adding, dropping or reordering one changes everything painted after it.
  std::mt19937 random(3);
  // Maps 32 random bits to a number from 0 up to, but not including, n.
  const auto upTo = [&](double n) { return double(random()) / 4294967296.0 * n; };
  // Shapes are blended as floats and rounded to bytes just once at the end, so that many layers
  // don't pile up rounding errors.
  std::vector<float> light(size_t(frame.width) * size_t(frame.height));
  const auto at = [&](int x, int y) -> float& { return light[size_t(y) * size_t(frame.width) + size_t(x)]; };
  for (int y = 0; y < frame.height; ++y) {
    for (int x = 0; x < frame.width; ++x) at(x, y) = float(110 + 40 * std::sin(x / 400.0) * std::cos(y / 300.0));
  }
  // Turned rectangles and ellipses, few of them large.
  for (int i = 0; i < 1500; ++i) {
    // The sixth power keeps most sizes small: a draw of 0.5 gives 5 + 250 / 64, about 8.9, and 0.9
    // gives about 138.
    const double size = 5 + 250 * std::pow(upTo(1), 6), ratio = 0.2 + upTo(0.8), turn = upTo(M_PI),
                 soft = 0.5 + upTo(4);
    const double x0 = upTo(frame.width), y0 = upTo(frame.height), grey = upTo(255), cover = 0.3 + upTo(0.7);
    // Every fifth shape is textured, and the strength is drawn for those alone.
    const double texture = i % 5 ? 0 : upTo(25), c = std::cos(turn), s = std::sin(turn);
    // The corner of a turned square lies 1.41 times its size from the centre, hence the factor
    // 1.5.
    const int reach = int(1.5 * size + soft + 2);
    for (int y = std::max(0, int(y0) - reach); y < std::min(frame.height, int(y0) + reach); ++y) {
      for (int x = std::max(0, int(x0) - reach); x < std::min(frame.width, int(x0) + reach); ++x) {
        // Turns the pixel into the shape's own axes and stretches the short one, so that both
        // reach `size` at the outline.
        const double u = (x - x0) * c + (y - y0) * s, v = ((y - y0) * c - (x - x0) * s) / ratio;
        const double outside = (i % 2 ? std::sqrt(u * u + v * v) : std::max(std::abs(u), std::abs(v))) - size;
        // Negative `outside` means inside. With ratio 1 and soft 2, the share of `cover` is 1 at
        // one pixel inside, 0.5 on the outline and 0 at one pixel outside.
        const double part = cover * std::clamp(0.5 - outside * ratio / soft, 0.0, 1.0);
        if (part == 0) continue;
        const double wave = texture == 0 ? 0 : texture * std::sin(u / 3) * std::sin(v * ratio / 2);
        // Moves the light towards the shape's grey by that share: 100 under a grey of 200 at 0.5
        // becomes 150.
        at(x, y) += float(part * (grey + wave - at(x, y)));
      }
    }
  }
  std::normal_distribution<float> noise(0, 1.5f);
  for (int y = 0; y < frame.height; ++y) {
    for (int x = 0; x < frame.width; ++x) {
      frame.row(y)[x] = uint8_t(std::clamp(at(x, y) + noise(random), 0.0f, 255.0f));
    }
  }
}

}  // namespace kel::bench
