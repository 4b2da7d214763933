// Filling missing pixels one by one, from the outside in.
//
// The order of all sums, and single precision, are part of the promised bits.
#include <algorithm>
#include <cmath>

#include "core/check.h"
#include "core/memory.h"
#include "core/numbers.h"
#include "core/simd.h"
#include "distance/inpaint_state.h"

namespace kel::distance {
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
        kinds_(state.kinds),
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

  // Far from missing pixels they stay 0. They can matter there where the distances name a known pixel to be filled.
  void findGradients() const {
    const int64_t pixels = int64_t(width_) * height_;
    std::fill_n(gradients_, pixels * Channels, Gradient{});
    for (int y = 0; y < height_; ++y) {
      const uint8_t* const kinds = kinds_ + int64_t(y) * width_;
      for (int x = 0; x < width_; x += 16) {
        // Most pixels of a large image are far.
        if (x + 16 <= width_ && !signBits(load<Bytes>(kinds + x) == uint8_t(kNear))) continue;
        for (int near = x; near < std::min(x + 16, width_); ++near) {
          if (kinds[near] == kNear) updateGradient(near, y);
        }
      }
    }
  }

  void updateGradient(int x, int y) const {
    updateSlope<&Gradient::x>(x, y);
    updateSlope<&Gradient::y>(x, y);
  }

  void updateGradientsBeside(int x, int y) const {
    if (x > 0) updateSlope<&Gradient::x>(x - 1, y);
    if (x < width_ - 1) updateSlope<&Gradient::x>(x + 1, y);
    if (y > 0) updateSlope<&Gradient::y>(x, y - 1);
    if (y < height_ - 1) updateSlope<&Gradient::y>(x, y + 1);
  }

  // From the neighbours that are known.
  template <int16_t Gradient::*Axis> void updateSlope(int x, int y) const {
    constexpr bool isAcross = Axis == &Gradient::x;
    const int64_t i = int64_t(y) * width_ + x;
    if (pending_[i]) return;
    const int place = isAcross ? x : y, last = (isAcross ? width_ : height_) - 1;
    const int64_t next = isAcross ? 1 : width_, step = isAcross ? Channels : image_.step();
    const bool before = place > 0 && !pending_[i - next], after = place < last && !pending_[i + next];
    for (int c = 0; c < Channels; ++c) {
      const uint8_t* const here = pixel(x, y) + c;
      gradients_[i * Channels + c].*Axis = before && after ? Slope::across(here[-step], *here, here[step])
                                           : before        ? Slope::between(here[-step], *here)
                                           : after         ? Slope::between(*here, here[step])
                                                           : int16_t(0);
    }
  }

  // Calls visit(neighbour, its place in the planes, its pixel) for every known pixel within the radius. Near the
  // edges of the image the radius counts as a whole number.
  template <class Visit> void forKnownNeighbours(const Place& place, Visit visit) const {
    const uint8_t* const pending = pending_ + place.index;
    const uint8_t* const here = pixel(place.x, place.y);
    const int64_t step = image_.step();
    const auto isInReach = [=, this](const Neighbour& n) {
      const int x = place.x + n.dx, y = place.y + n.dy;
      return n.dx * n.dx + n.dy * n.dy <= reach_ * reach_ && x >= 0 && x < width_ && y >= 0 && y < height_;
    };
    const auto visitIf = [&](auto counts) {
      for (const Neighbour *n = neighbours_, *end = neighboursEnd_; n < end; ++n) {
        if (counts(*n) && !pending[n->offset])
          visit(*n, place.index + n->offset, here + n->dy * step + n->dx * Channels);
      }
    };
    if (place.isInside) {
      visitIf([](const Neighbour&) { return true; });
    } else {
      visitIf(isInReach);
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

  // The direction in which the distance grows, in units of 1/4096. No front passes a known pixel.
  Gradient frontDirection(const Place& place) const {
    if (kinds_[place.index] != kMissing) return {};
    const float* const here = distances_ + place.index;
    const auto slope = [](bool hasBefore, bool hasAfter, const float* p, int64_t next) {
      const float difference = (hasAfter ? p[next] : p[0]) - (hasBefore ? p[-next] : p[0]);
      return int16_t(truncateToInt(difference * (hasBefore && hasAfter ? 2048.0f : 4096.0f)));
    };
    return {slope(place.x > 0, place.x < width_ - 1, here, 1), slope(place.y > 0, place.y < height_ - 1, here, width_)};
  }

  // Neighbours count by how far they lie ahead of the front or behind it, how close their distance from the known
  // pixels is, and how near they are. Their gradients, followed to the pixel, correct the mean.
  void fillFromFront(const Place& place) const {
    const Gradient front = frontDirection(place);
    const float distance = distances_[place.index];
    float sum[Channels]{}, weight = kNoWeight;
    Floats along[Channels]{};  // on the axes x and y
    forKnownNeighbours(place, [&](const Neighbour& n, int64_t index, const uint8_t* neighbour) {
      const int ahead = -n.dx * front.x + -n.dy * front.y;
      const float direction = ahead == 0 ? 2.5e-25f : float(ahead);
      const float level = std::abs(distances_[index] - distance);
      const float w = std::abs(1.0f / 4096 / (level + 1) * n.weight * direction);
      weight += w;
      const Floats way = toFloats(load8Bytes<Ints>(&n));  // dx and dy
      for (int c = 0; c < Channels; ++c) {
        const Floats gradient = toFloats(lowInts(load4Bytes<Shorts>(gradients_ + index * Channels + c)));
        sum[c] += neighbour[c] * w;
        along[c] += gradient * way * w;  // the first product is exact
      }
    });
    for (int c = 0; c < Channels; ++c) {
      Mean mean{sum[c], weight};
      if (weight < 1e-4f) fallBack(place, c, mean), along[c] = Floats{};
      const double x = along[c][0], y = along[c][1];
      const float length = float(std::sqrt(x * x + y * y));
      const double value = 0.5 + double(mean.sum / mean.weight) + double(along[c][0] + along[c][1]) / (length + 1e-20);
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
      const float square = float(n.dx * n.dx + n.dy * n.dy);
      const float sine =
          across == 0 ? 1e-6f : float(std::abs(across)) / std::sqrt(place.isInside ? steepness : square * steepness);
      const float w = sine * (place.isInside ? n.weight : 1 / (square * square + 1));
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
  const uint8_t* kinds_;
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

  copyRows(src, dst, int64_t(size.width) * Channels, size.height);
  if (state->missingCount == 0) return kelOk;
  const int64_t pixels = int64_t(state->box.width) * state->box.height;
  std::transform(state->kinds, state->kinds + pixels, state->pending, [](uint8_t kind) { return kind == kMissing; });
  if (state->method == kelInpaintFront) {
    Inpainting<Channels, FrontSlope>(*state, dst).run();
  } else {
    Inpainting<Channels, IsophoteSlope>(*state, dst).run();
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::distance

using namespace kel::distance;

KelResult keliInpaint_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                             KelInpaintState* pState, uint8_t* pBuffer) {
  return inpaint<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, pState, pBuffer);
}
KelResult keliInpaint_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                             KelInpaintState* pState, uint8_t* pBuffer) {
  return inpaint<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, pState, pBuffer);
}
