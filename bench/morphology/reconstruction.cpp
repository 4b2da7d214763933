// Peaks cut off a natural-looking scene: it is the mask, and the marker is the same, 40 lower.
#include <cmath>

#include "scene.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

// With sharp edges and a little noise.
static double detailedBrightness(int x, int y) {
  // Every third band is 35 brighter, and the sine bends the bands from row to row. A band is about
  // 1 / 0.013 = 77 pixels wide: in row 0 the first ends at x = 76 and the next starts at 231.
  const double edges = int(x * 0.013 + 3 * std::sin(y * 0.01)) % 3 == 0 ? 35 : 0;
  // Unsigned products wrap around, and the top four bits give 0 to 15, so the noise is -8 to 7 and
  // the same in every run.
  const double noise = ((x * 7919u ^ y * 104729u) * 2654435761u >> 28) - 8.0;
  return std::clamp(brightness(x, y) + edges + noise, 0.0, 255.0);
}

template <class T> struct Scene {
  Frame<T> mask, start, marker;
  Frame<uint8_t> buffer{1920 * 64};
  Scene() {
    for (int y = 0; y < mask.height; ++y) {
      for (int x = 0; x < mask.width; ++x) {
        const double value = detailedBrightness(x, y);
        mask.row(y)[x] = T(value);
        // Lowered from the same value and never below 0, so the marker does not exceed the mask:
        // 100.7 gives 100 and 60 in integers.
        start.row(y)[x] = T(std::max(value - 40, 0.0));
      }
    }
  }
};

// Down and up until nothing changes, pixel by pixel.
template <class T> static void plainReconstruction(const Frame<T>& mask, Frame<T>& marker) {
  const int width = mask.width, height = mask.height;
  // Repeats until a round of both passes leaves each pixel as it was. That point is reached
  // because values just rise from the start image and the mask caps them.
  for (bool changed = true; changed;) {
    changed = false;
    // Looks at the neighbours that the current pass has already visited: one beside the pixel and
    // three in the row before. Values are written in place, so a peak can travel across the image
    // in one pass.
    const auto visit = [&](int x, int y, int side, int before) {
      T* const row = marker.row(y);
      T value = row[x];
      // As unsigned, -1 becomes a huge number, so one comparison covers both ends of the row.
      if (unsigned(x + side) < unsigned(width)) value = std::max(value, row[x + side]);
      if (unsigned(before) < unsigned(height)) {
        const T* const other = marker.row(before);
        value = std::max(value, other[x]);
        if (x > 0) value = std::max(value, other[x - 1]);
        if (x < width - 1) value = std::max(value, other[x + 1]);
      }
      // The mask limits the spread: under a mask of 100, a neighbour of 90 raises a pixel of 60 to
      // 90, a neighbour of 120 raises it to 100.
      value = std::min(value, mask.row(y)[x]);
      changed |= value != row[x];
      row[x] = value;
    };
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) visit(x, y, -1, y - 1);
    for (int y = height - 1; y >= 0; --y)
      for (int x = width - 1; x >= 0; --x) visit(x, y, 1, y + 1);
  }
}

template <class T, class Library> static Group compare(const std::string& name, Library library) {
  // One scene for each pixel type, built in the first call; being static, it needs no capture.
  static Scene<T> scene;
  return Group(name)
      .add("kelcv",
           [library] {
             // The call works in place, so the marker is restored before each run. This is part of
             // the measured time, and the copy entry shows how much it takes.
             copy(scene.start, scene.marker);
             library(scene.mask.data(), scene.mask.step, scene.marker.data(), scene.marker.step, scene.mask.size(),
                     scene.buffer.data(), kelNormInf);
           })
      .add("plain loop",
           [] {
             copy(scene.start, scene.marker);
             plainReconstruction(scene.mask, scene.marker);
           })
      .add("copy", [] { copy(scene.start, scene.marker); });
}

static const Group groups[] = {
    compare<uint8_t>("reconstruction 8u", keliMorphReconstructDilate_8u_C1IR),
    compare<uint16_t>("reconstruction 16u", keliMorphReconstructDilate_16u_C1IR),
    compare<float>("reconstruction 32f", keliMorphReconstructDilate_32f_C1IR),
};
