// Filling missing pixels one by one, from the outside in.
//
// The order of all sums, and single precision, are part of the promised bits.
#include <algorithm>
#include <cmath>

#include "core/check.h"
#include "core/memory.h"
#include "core/numbers.h"
#include "core/square_root.h"
#include "distance/inpaint_state.h"

namespace kel {
namespace {

// The change at a pixel on one axis: between its two neighbours, or against one of them.
struct FrontSlope {
  static int16_t across(int before, int, int after) { return int16_t(2 * (after - before)); }
  static int16_t between(int first, int second) { return int16_t(second - first); }
};
struct IsophoteSlope {
  static int16_t across(int before, int here, int after) {
    return int16_t(std::abs(here - before) + std::abs(after - here));
  }
  static int16_t between(int first, int second) { return int16_t(2 * std::abs(second - first)); }
};

template <int Channels, class Slope> class Inpainting {
 public:
  Inpainting(const KelInpaintState& state, Rows<uint8_t> image)
      : image_(image.from(state.box.y, int64_t(state.box.x) * Channels)),
        width_(state.box.width),
        height_(state.box.height),
        reach_(state.reach),
        neighbours_(state.neighbours),
        neighboursEnd_(state.neighbours + state.neighbourCount),
        order_(state.order),
        orderEnd_(state.order + state.missingCount),
        distances_(state.distances),
        pending_(state.pending),
        gradients_(state.gradients) {}

  void run() {
    findGradients();
    for (const uint64_t* next = order_; next < orderEnd_; ++next) {
      const uint32_t place = uint32_t(*next);
      const int x = int(place % uint32_t(width_)), y = int(place / uint32_t(width_));
      fill({x, y, place, isInside(x, y)});
      pending_[place] = 0;
      updateGradient(x, y);
      updateGradientsBeside(x, y);
    }
  }

 private:
  struct Place {
    int x, y;
    int64_t index;  // in the planes
    bool isInside;  // with all that the radius spans
  };
  struct Mean {
    float sum, weight;
  };
  static constexpr float kNoWeight = 1e-30f;

  uint8_t* pixel(int x, int y) const { return image_[y] + int64_t(x) * Channels; }
  bool isInside(int x, int y) const {
    return x >= reach_ && x + reach_ < width_ && y >= reach_ && y + reach_ < height_;
  }

  // First as if nothing was missing, then again where something is.
  void findGradients() const {
    const int64_t length = int64_t(width_) * Channels;
    for (int y = 0; y < height_; ++y) {
      if (y == 0 || y == height_ - 1) {
        for (int x = 0; x < width_; ++x) updateGradient(x, y);
        continue;
      }
      const uint8_t *const above = image_[y - 1], *const row = image_[y], *const below = image_[y + 1];
      Gradient* const gradients = gradients_ + y * length;
      for (int64_t i = Channels; i < length - Channels; ++i) {
        gradients[i] = {Slope::across(row[i - Channels], row[i], row[i + Channels]),
                        Slope::across(above[i], row[i], below[i])};
      }
      updateGradient(0, y);
      updateGradient(width_ - 1, y);
    }
    const uint8_t* pending = pending_;
    for (int y = 0; y < height_; ++y) {
      for (int x = 0; x < width_; ++x) {
        if (*pending++) updateGradientsBeside(x, y);
      }
    }
  }

  void updateGradientsBeside(int x, int y) const {
    if (x > 0) updateGradient(x - 1, y);
    if (x < width_ - 1) updateGradient(x + 1, y);
    if (y > 0) updateGradient(x, y - 1);
    if (y < height_ - 1) updateGradient(x, y + 1);
  }

  // From the neighbours that are known.
  void updateGradient(int x, int y) const {
    const int64_t i = int64_t(y) * width_ + x;
    if (pending_[i]) return;
    const bool left = x > 0 && !pending_[i - 1], right = x < width_ - 1 && !pending_[i + 1];
    const bool above = y > 0 && !pending_[i - width_], below = y < height_ - 1 && !pending_[i + width_];
    for (int c = 0; c < Channels; ++c) {
      const uint8_t* const here = pixel(x, y) + c;
      const auto slope = [=](bool knowsBefore, bool knowsAfter, int64_t step) -> int16_t {
        if (knowsBefore && knowsAfter) return Slope::across(here[-step], *here, here[step]);
        return knowsBefore ? Slope::between(here[-step], *here) : knowsAfter ? Slope::between(*here, here[step]) : 0;
      };
      gradients_[i * Channels + c] = {slope(left, right, Channels), slope(above, below, image_.step())};
    }
  }

  // Calls visit(neighbour, its place in the planes, its pixel) for every known pixel within the radius. Near the
  // edges of the image the radius counts as a whole number.
  template <class Visit> void forKnownNeighbours(const Place& place, Visit visit) const {
    for (const Neighbour* n = neighbours_; n < neighboursEnd_; ++n) {
      const int x = place.x + n->dx, y = place.y + n->dy;
      if (!place.isInside &&
          (n->dx * n->dx + n->dy * n->dy > reach_ * reach_ || x < 0 || x >= width_ || y < 0 || y >= height_)) {
        continue;
      }
      const int64_t index = place.index + n->offset;
      if (!pending_[index]) visit(*n, index, pixel(x, y));
    }
  }

  // The way out where no neighbour has any weight: the mean of those that touch the pixel.
  void fallBack(const Place& place, int channel, Mean& mean) const {
    const int64_t i = place.index;
    const uint8_t* const here = pixel(place.x, place.y) + channel;
    int sum = 0, count = 0;
    const auto add = [&](bool exists, int64_t index, int64_t away) {
      if (!exists || pending_[index]) return;
      sum += here[away], ++count;
      if (!place.isInside) mean.sum += here[away], mean.weight += 1;
    };
    add(place.y > 0, i - width_, -image_.step());
    add(place.x > 0, i - 1, -Channels);
    add(place.x < width_ - 1, i + 1, Channels);
    add(place.y < height_ - 1, i + width_, image_.step());
    if (place.isInside) mean.sum = float(255 * sum), mean.weight += float(255 * count);
  }

  void fill(const Place& place) const {
    if constexpr (std::is_same_v<Slope, FrontSlope>) {
      fillFromFront(place);
    } else {
      for (int c = 0; c < Channels; ++c) fillAlongIsophotes(place, c);
    }
  }

  // The direction in which the distance grows, in units of 1/4096.
  Gradient frontDirection(const Place& place) const {
    const float* const here = distances_ + place.index;
    const auto slope = [](bool hasBefore, bool hasAfter, const float* p, int64_t step) {
      const float difference = (hasAfter ? p[step] : p[0]) - (hasBefore ? p[-step] : p[0]);
      return int16_t(truncateToInt(difference * (hasBefore && hasAfter ? 2048.0f : 4096.0f)));
    };
    return {slope(place.x > 0, place.x < width_ - 1, here, 1), slope(place.y > 0, place.y < height_ - 1, here, width_)};
  }

  // Neighbours count by how far they lie ahead of the front or behind it, how close their distance from the known
  // pixels is, and how near they are. Their gradients, followed to the pixel, correct the mean.
  void fillFromFront(const Place& place) const {
    const Gradient front = frontDirection(place);
    const float distance = distances_[place.index];
    float sum[Channels]{}, alongX[Channels]{}, alongY[Channels]{};
    float weight = kNoWeight;
    forKnownNeighbours(place, [&](const Neighbour& n, int64_t index, const uint8_t* neighbour) {
      const int ahead = -n.dx * front.x + -n.dy * front.y;
      const float direction = ahead == 0 ? 2.5e-25f : float(ahead);
      const float level = std::abs(distances_[index] - distance);
      const float w = std::abs(1.0f / 4096 / (level + 1) * n.weight * direction);
      weight += w;
      for (int c = 0; c < Channels; ++c) {
        const Gradient gradient = gradients_[index * Channels + c];
        sum[c] += neighbour[c] * w;
        alongX[c] += float(n.dx * gradient.x) * w;
        alongY[c] += float(n.dy * gradient.y) * w;
      }
    });
    for (int c = 0; c < Channels; ++c) {
      Mean mean{sum[c], weight};
      if (weight < 1e-4f) fallBack(place, c, mean), alongX[c] = alongY[c] = 0;
      const double x = alongX[c], y = alongY[c];
      const float length = float(std::sqrt(x * x + y * y));
      const double value = 0.5 + double(mean.sum / mean.weight) + double(alongX[c] + alongY[c]) / (length + 1e-20);
      pixel(place.x, place.y)[c] = saturate<uint8_t>(truncateToInt(value));
    }
  }

  // Neighbours count by how well the way to them follows the edges they lie on, and how near they are.
  void fillAlongIsophotes(const Place& place, int c) const {
    Mean mean{0, kNoWeight};
    forKnownNeighbours(place, [&](const Neighbour& n, int64_t index, const uint8_t* neighbour) {
      const Gradient gradient = gradients_[index * Channels + c];
      const int across = -n.dy * gradient.x - -n.dx * gradient.y;
      const float steepness = float(gradient.x * gradient.x + gradient.y * gradient.y);
      float w;
      if (place.isInside) {
        w = (across == 0 ? 1e-6f : float(std::abs(across)) / ScalarSqrt_32f(steepness)) * n.weight;
      } else {
        const float square = float(n.dx * n.dx + n.dy * n.dy);
        w = 1 / (square * square + 1) *
            (across == 0 ? 1e-6f : float(std::abs(across)) / ScalarSqrt_32f(square * steepness));
      }
      mean.weight += w;
      mean.sum += neighbour[c] * w;
    });
    if (mean.weight < 1e-4f) fallBack(place, c, mean);
    pixel(place.x, place.y)[c] = saturate<uint8_t>(truncateToInt(mean.sum / mean.weight + 0.5f));
  }

  Rows<uint8_t> image_;  // the box in it
  int width_, height_, reach_;
  const Neighbour *neighbours_, *neighboursEnd_;
  const uint64_t *order_, *orderEnd_;
  const float* distances_;
  uint8_t* pending_;
  Gradient* gradients_;
};

template <int Channels>
KelResult inpaint(Rows<const uint8_t> src, Rows<uint8_t> dst, KelSize size, const KelInpaintState* state,
                  const uint8_t* buffer) {
  if (!src || !dst || !state) return kelErrNullPtr;
  if (isEmpty(size) || size.width != state->image.width || size.height != state->image.height) return kelErrSize;
  if (const KelResult failed = checkSteps(int64_t(size.width) * Channels, src, dst)) return failed;
  if (state->missingCount != 0 && !buffer) return kelErrNullPtr;
  if (state->channels != Channels) return kelErrNumChannels;

  for (int y = 0; y < size.height; ++y) CopyRowKernel_8u(src[y], dst[y], int64_t(size.width) * Channels);
  if (state->missingCount == 0) return kelOk;
  CopyKernel_8u(state->mask, state->pending, int64_t(state->box.width) * state->box.height);
  if (state->method == kelInpaintFront) {
    Inpainting<Channels, FrontSlope>(*state, dst).run();
  } else {
    Inpainting<Channels, IsophoteSlope>(*state, dst).run();
  }
  return kelOk;
}

}  // namespace
}  // namespace kel

KelResult keliInpaint_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                             KelInpaintState* pState, uint8_t* pBuffer) {
  return kel::inpaint<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, pState, pBuffer);
}
KelResult keliInpaint_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                             KelInpaintState* pState, uint8_t* pBuffer) {
  return kel::inpaint<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, pState, pBuffer);
}
