/*
 * Measures how the library reduces three colour channels to one by their largest, mean or root
 * mean square, for three pixel types. Each static `ToGray` holds the frames for its type and
 * builds a group for each norm in its constructor. The cases keep a pointer to the object, so it
 * must neither move nor go away.
 */
#include <cmath>

#include "support.h"

using namespace kel::bench;

template <class T> struct ToGray {
  Frame<T> colour{1920, 1080, 3}, gray;

  ToGray(const std::string& type, KelResult (*reduce)(const T*, int, T*, int, KelSize, KelNormKind)) {
    for (const KelNormKind norm : {kelNormInf, kelNormL1, kelNormL2}) {
      Group group("colour gradient " + type +
                  (norm == kelNormInf  ? " largest"
                   : norm == kelNormL1 ? " mean"
                                       : " root"));
      // The function pointer and the norm are copied into the closure, as both end with the
      // constructor or the loop.
      group.add("kelcv", [=, this] { reduce(colour.data(), colour.step, gray.data(), gray.step, gray.size(), norm); });
      // The plain loop computes the root alone, so it has no place beside the other two norms.
      if (norm == kelNormL2) group.add("plain loop", [this] { plainRoots(); });
      // Gray as a fourth column in the canvas that holds the colours, and elsewhere.
      group.add("kelcv out of a canvas",
                [=, this] { reduce(canvas.data(), canvas.step, gray.data(), gray.step, gray.size(), norm); });
      group.add("kelcv within a canvas", [=, this] {
        // Rows of the canvas are 4 * 1920 values long. The colours take the first 5760 and the
        // result the last 1920, so source and result share rows and step but no pixel.
        reduce(canvas.data(), canvas.step, canvas.row(0) + 3 * 1920, canvas.step, gray.size(), norm);
      });
      group.add("copy", [this] { copy(colour, colour2); });
    }
  }
  void plainRoots() const {
    const int width = gray.width;
    for (int y = 0; y < gray.height; ++y) {
      const T* const in = colour.row(y);
      // Promises that the result doesn't overlap the source, so that the compiler may work on
      // several pixels at once.
      T* __restrict const out = gray.row(y);
      for (int x = 0; x < width; ++x) {
        const float a = in[3 * x], b = in[3 * x + 1], c = in[3 * x + 2];
        // Dividing by 3 keeps the root within the range of the channels. For 10, 20, 30 it is
        // sqrt(1400 / 3), about 21.6, which is stored as 22 for integers and unrounded for floats.
        const float root = std::sqrt((a * a + b * b + c * c) / 3);
        out[x] = std::is_integral_v<T> ? T(std::lrint(root)) : T(root);
      }
    }
  }
  Frame<T> colour2{1920, 1080, 3}, canvas{4 * 1920, 1080};
};

static const ToGray<uint8_t> bytes("8u", keliGradientColorToGray_8u_C3C1R);
static const ToGray<uint16_t> words("16u", keliGradientColorToGray_16u_C3C1R);
static const ToGray<float> floats("32f", keliGradientColorToGray_32f_C3C1R);
