// Scratches in a natural-looking picture, five pixels wide.
#include <cmath>
#include <vector>

#include "scene.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

static constexpr int kRadius = 3;

static const Frame<uint8_t> picture, mask, buffer(1920 * 4, 1080);
static const Frame<float> distances;
static Frame<uint8_t> filled;
static std::vector<KelPoint> missing;  // the nearest to known pixels first

// Draws the picture and the scratches and puts the missing pixels in order. It must run before the
// groups below, whose states are prepared from the mask and the distances.
static const bool pictureScratched = [] {
  for (int y = 0; y < mask.height; ++y) {
    for (int x = 0; x < mask.width; ++x) {
      picture.row(y)[x] = uint8_t(brightness(x, y));
      // Both scratches are 5 pixels wide along a row, as 2 * x passes through 10 values in 5
      // steps. The 4000 keeps the left side of % from going negative.
      mask.row(y)[x] = (x + 3 * y) % 640 < 5 || (2 * x - y + 4000) % 1200 < 10;
      if (mask.row(y)[x]) missing.push_back({x, y});
    }
  }
  // Gives the distances by which the sort below orders the pixels, so it has to come first. The
  // stable sort keeps equal ones in row order.
  keliFastMarching_8u32f_C1R(mask.data(), mask.step, distances.data(), distances.step, mask.size(), 0, buffer.data());
  std::stable_sort(missing.begin(), missing.end(),
                   [](KelPoint a, KelPoint b) { return distances.row(a.y)[a.x] < distances.row(b.y)[b.x]; });
  return true;
}();

// Fills the picture with a state that is prepared once.
static auto library(KelInpaintMethod method) {
  // Both sizes are asked for first, then the state is built in memory with work as scratch. The
  // returned lambda holds only pointers, so both blocks must stay allocated as long as it can be
  // called.
  int stateSize, bufferSize;
  keliInpaintGetSize(mask.data(), mask.step, mask.size(), kRadius, method, 1, &stateSize, &bufferSize);
  auto* const memory = static_cast<uint8_t*>(std::malloc(size_t(stateSize)));
  auto* const work = static_cast<uint8_t*>(std::malloc(size_t(bufferSize)));
  KelInpaintState* state;
  keliInpaintInit_8u_C1R(&state, distances.data(), distances.step, mask.data(), mask.step, mask.size(), kRadius, method,
                         memory, work);
  return
      [=] { keliInpaint_8u_C1R(picture.data(), picture.step, filled.data(), filled.step, filled.size(), state, work); };
}

// Along the isophotes, with gradients taken when they are needed. Leaves out what is near the frame's edge.
static void plainInpainting() {
  // Indexed like the image, by y * step + x, which requires that mask and filled have the same
  // step.
  static std::vector<uint8_t> pending(size_t(mask.step) * size_t(mask.height));
  // Each run starts again from the scratched picture and the full mask, because filling changes
  // both copies.
  copy(picture, filled);
  std::copy_n(mask.data(), pending.size(), pending.begin());
  const int64_t step = mask.step;
  uint8_t* const image = filled.data();
  // The sum of the absolute differences to both neighbours, leaving out pending ones: 3 and 5 give
  // 8. If one side is missing the other counts twice, 3 gives 6, and with neither known the slope
  // is 0.
  const auto slope = [&](int64_t i, int64_t next) {
    const int before = pending[size_t(i - next)] ? -1 : std::abs(image[i] - image[i - next]);
    const int after = pending[size_t(i + next)] ? -1 : std::abs(image[i + next] - image[i]);
    return before < 0 ? 2 * std::max(after, 0) : after < 0 ? 2 * before : before + after;
  };
  for (const KelPoint p : missing) {
    // One pixel more than the radius, because slope looks at the neighbours of the outermost
    // pixels.
    if (p.x <= kRadius || p.x + kRadius + 1 >= mask.width || p.y <= kRadius || p.y + kRadius + 1 >= mask.height)
      continue;
    // The tiny weight keeps the division below from being 0 / 0 where no known pixel is in reach.
    float sum = 0, weight = 1e-30f;
    for (int dy = -kRadius; dy <= kRadius; ++dy) {
      for (int dx = -kRadius; dx <= kRadius; ++dx) {
        const int64_t i = (p.y + dy) * step + p.x + dx;
        const float square = float(dx * dx + dy * dy);
        // The pixel itself is still pending and is left out here, so square is at least 1 below.
        if (square > kRadius * kRadius || pending[size_t(i)]) continue;
        // Largest where the offset is at right angles to the gradient, that is, along the
        // isophote. With right 0 and down 8 the offset (2, 0) gives a sine of 16 / 16 = 1, and (0,
        // 2) gives 0, replaced by 1e-6.
        const int right = slope(i, 1), down = slope(i, step), across = std::abs(dx * down - dy * right);
        const float sine = across ? float(across) / std::sqrt(square * float(right * right + down * down)) : 1e-6f;
        const float w = sine / (square * square + 1);
        weight += w, sum += w * image[i];
      }
    }
    image[p.y * step + p.x] = uint8_t(sum / weight + 0.5f);
    // From now on the filled pixel counts as known and helps those further in, which is why the
    // order of missing matters.
    pending[size_t(p.y * step + p.x)] = 0;
  }
}

static const Group groups[] = {
    Group("inpaint from the front 8u")
        .add("kelcv", library(kelInpaintFront))
        .add("copy", [] { copy(picture, filled); }),
    Group("inpaint along isophotes 8u")
        .add("kelcv", library(kelInpaintIsophote))
        .add("plain loop", plainInpainting)
        .add("copy", [] { copy(picture, filled); }),
};
