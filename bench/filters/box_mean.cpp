/*
 * Compares the library's box mean with a plain sum over each window, for windows of 3, 4, 5 and 15
 * pixels a side, on a small tile and a whole frame. One static object builds all the groups in its
 * constructor. The frames are held by shared pointers that the cases copy, so they outlive the
 * constructor.
 */
#include "filters/box/box_mean.h"

#include <memory>

#include "support.h"

using namespace kel::filters;
using namespace kel::bench;

// Every pixel of every window; `from` begins at the corner of the first one.
static void plainMeans(const Frame<float>& from, const Frame<float>& to, KelSize window) {
  // `from` has to be larger than `to` by the window less one in both directions, as nothing here
  // checks for its edges.
  const float scale = 1.0f / float(window.width * window.height);
  for (int y = 0; y < to.height; ++y) {
    for (int x = 0; x < to.width; ++x) {
      float sum = 0;
      for (int j = 0; j < window.height; ++j) {
        for (int i = 0; i < window.width; ++i) sum += from.row(y + j)[x + i];
      }
      to.row(y)[x] = sum * scale;
    }
  }
}

// On tiles as the corner detectors cut them, and on a whole frame.
static struct Means {
  Means() {
    for (const KelSize size : {KelSize{96, 70}, {1920, 1080}}) {
      const auto to = std::make_shared<Frame<float>>(size.width, size.height);
      for (const int n : {3, 4, 5, 15}) {
        // Room for the windows of the last pixels: means of 96x70 with n = 4 need a source of
        // 99x73.
        const auto from = std::make_shared<Frame<float>>(size.width + n - 1, size.height + n - 1);
        const std::string window = std::to_string(n) + "x" + std::to_string(n);
        Group("mean " + window + " of " + std::to_string(size.width) + "x" + std::to_string(size.height))
            .add("kelcv",
                 [=] {
                   uint8_t unused;
                   // Points at the pixel under the first window's anchor, so that the window
                   // begins at the frame's corner as in the plain loop: row and column 1 for n =
                   // 4, 2 for n = 5. The border mode has the filter read the real pixels around
                   // the area.
                   FilterBoxBorder_32f_C1R(from->row((n - 1) / 2) + (n - 1) / 2, from->step, to->data(), to->step, size,
                                           {n, n}, kelBorderInMem, nullptr, &unused);
                 })
            .add("plain loop",
                 [=] {
                   plainMeans(*from, *to, {n, n});
                 })
            .add("copy", [=] { copy(*from, *to); });
      }
    }
  }
} means;
