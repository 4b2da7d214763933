// The background model at work: a noisy scene of 1920 x 1080 with things moving through it.
#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "support.h"

using namespace kel;
using namespace kel::bench;

// Both models read these. The two distances are multiples of a component's variance: at the
// initial 50 a squared colour distance below 12 * 50 = 600 matches, and one below 16 * 50 = 800 is
// still background.
static const KelFGMMModel parameters = {.historyFrames = 200,
                                        .gaussInUse = 5,
                                        .varianceInit = 50,
                                        .varianceMin = 10,
                                        .varianceMax = 200,
                                        .backgroundDistance = 16,
                                        .backgroundWeight = 0.9f,
                                        .matchDistance = 12,
                                        .decayPrior = 0.05f,
                                        .shadowLabel = 127,
                                        .shadowOn = 1,
                                        .shadowBrightnessMin = 0.5f};
static constexpr int width = 1920, height = 1080;

// Rectangles that cover a twentieth of the picture move through it.
static std::vector<std::unique_ptr<Frame<uint8_t>>> film() {
  std::vector<std::unique_ptr<Frame<uint8_t>>> frames;
  // A fixed seed, so that the film is the same whenever the program runs with the same standard
  // library.
  std::mt19937 random(1);
  std::normal_distribution<float> noise(0, 3);
  // Drawn once and then looked up, which spares a normal draw for each of the film's samples.
  std::vector<float> noises(1 << 16);
  for (float& n : noises) n = noise(random);
  for (int t = 0; t < 40; ++t) {
    frames.push_back(std::make_unique<Frame<uint8_t>>(width, height, 3));
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        // Covers 100 of 480 columns and 60 of 250 rows, 0.208 * 0.24 = 0.05 of the picture. The
        // rectangles move 12 pixels to the left per frame, so after 40 frames they have gone 480
        // and the film can repeat without a jump.
        const bool object = (x + 12 * t) % 480 < 100 && y % 250 < 60;
        uint32_t r = random();
        for (int c = 0; c < 3; ++c) {
          const float value = object ? float(200 - 40 * c) : float(60 + 30 * c + (x + y) / 40);
          // One random number serves three channels: shifts by 0, 5 and 10 bits pick different
          // 16-bit indices into the table. The clamp comes before the cast because a float outside
          // the range of uint8_t has no defined conversion.
          frames.back()->row(y)[3 * x + c] = uint8_t(std::clamp(value + noises[(r >> (5 * c)) & 65535], 0.0f, 255.0f));
        }
      }
    }
  }
  return frames;
}
// Must stand above library and plain, whose constructors already show these frames during static
// initialisation.
static const auto frames = film();

static Frame<uint8_t> mask;

class Library {
 public:
  Library() {
    int bytes = 0;
    keliFGMMGetBufferSize_8u_C3R(mask.size(), parameters.gaussInUse, &bytes);
    // aligned_alloc wants a size that is a multiple of the alignment, hence the rounding up: 5000
    // bytes become 8192.
    state_ = static_cast<KelFGMMState*>(std::aligned_alloc(4096, size_t(bytes + 4095) / 4096 * 4096));
    keliFGMMInit_8u_C3R(mask.size(), parameters.gaussInUse, &parameters, state_);
    // Shows the film twice before anything is measured, so that the timed calls meet a model that
    // has already learned the scene.
    for (int i = 0; i < 80; ++i) next();
  }
  void next() {
    // The count rises first, so the film starts at frame 1 and frame 0 comes with the 40th call.
    const auto& frame = *frames[size_t(++count_) % frames.size()];
    keliFGMMForeground_8u_C3R(frame.data(), frame.step, mask.data(), mask.step, mask.size(), state_, nullptr, -1);
  }

 private:
  KelFGMMState* state_;
  int count_ = 0;
};

// The model as anyone would write it: the components of a pixel side by side, sorted by weight.
class Plain {
 public:
  Plain() : pixels_(size_t(width) * height) {
    for (int i = 0; i < 80; ++i) next();
  }
  void next() {
    const auto& frame = *frames[size_t(++count_) % frames.size()];
    // The rate falls as frames are seen, until the history is full: 0.5 for the first, 0.05 for
    // the tenth, and 1 / 200 = 0.005 from the 100th on.
    const float rate = 1 / std::min(2.0f * float(count_), float(parameters.historyFrames));
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        mask.row(y)[x] = update(pixels_[size_t(y) * width + size_t(x)], frame.row(y) + 3 * x, rate);
      }
    }
  }

 private:
  struct Component {
    float weight, variance, mean[3];
  };
  // Only the first count components are in use. The array must hold at least parameters.gaussInUse
  // of them, the limit up to which update lets count grow.
  struct Pixel {
    int count = 0;
    Component components[5];
  };

  // Adapts the components to the new colour and returns the label: 0 for background, shadowLabel
  // for shadow, 255 for foreground. The rate must be above 0 and at most 1.
  static uint8_t update(Pixel& pixel, const uint8_t* colour, float rate) {
    const KelFGMMModel& p = parameters;
    bool matched = false, background = false;
    float total = 0;
    for (int i = 0; i < pixel.count; ++i) {
      Component* c = &pixel.components[i];
      // Each component loses weight, and only the matched one gets rate back below. With a rate of
      // 0.005 a weight of 0.5 falls to 0.49725 and, if matched, rises to 0.50225.
      c->weight = c->weight * (1 - rate) - rate * p.decayPrior;
      if (!matched) {
        float d[3], distance = 0;
        for (int k = 0; k < 3; ++k) {
          d[k] = c->mean[k] - colour[k];
          distance += d[k] * d[k];
        }
        // Until a match, total is the weight of the components before this one, so only the
        // heaviest, up to 0.9 together, can be background. This test is wider than the match: at a
        // variance of 50 a squared distance of 700 is background but does not match.
        if (total < p.backgroundWeight && distance < p.backgroundDistance * c->variance) background = true;
        if (distance < p.matchDistance * c->variance) {
          matched = true;
          c->weight += rate;
          // A light component learns faster: at a rate of 0.005 a weight of 0.5 moves the mean by
          // a hundredth of the difference. As d is mean minus colour, subtracting it moves the
          // mean towards the colour.
          const float share = rate / c->weight;
          for (int k = 0; k < 3; ++k) c->mean[k] -= share * d[k];
          c->variance = std::clamp(c->variance + share * (distance - c->variance), p.varianceMin, p.varianceMax);
          // The gain in weight may break the descending order, which the background test depends
          // on, so the component climbs past lighter ones.
          for (; c > pixel.components && c[-1].weight < c->weight; --c) std::swap(c[-1], c[0]);
        }
      }
      if (pixel.components[i].weight < rate * p.decayPrior) {
        pixel.components[i].weight = 0;
        --pixel.count;
      }
      total += pixel.components[i].weight;
    }
    for (int i = 0; i < pixel.count; ++i) pixel.components[i].weight /= total;
    if (!matched) {
      // With no match a new component is added, or the last one replaced if there are already
      // gaussInUse. The very first gets weight 1, later ones start with rate.
      if (pixel.count < p.gaussInUse) ++pixel.count;
      Component* c = &pixel.components[pixel.count - 1];
      *c = {pixel.count == 1 ? 1 : rate, p.varianceInit, {float(colour[0]), float(colour[1]), float(colour[2])}};
      for (; c > pixel.components && c[-1].weight < c->weight; --c) std::swap(c[-1], c[0]);
    }
    return background ? 0 : isShadow(pixel, colour) ? p.shadowLabel : 255;
  }

  // Asks whether the colour is a darker version of a component's mean. For a mean of (100, 100,
  // 100) the colour (60, 60, 60) has ratio 0.6 and distance 0, a shadow; (40, 40, 40) has 0.4,
  // below the minimum of 0.5.
  static bool isShadow(const Pixel& pixel, const uint8_t* colour) {
    float weights = 0;
    for (int i = 0; i < pixel.count && weights <= parameters.backgroundWeight; ++i) {
      const Component& c = pixel.components[i];
      float brightness = 0, common = 0, distance = 0;
      for (int k = 0; k < 3; ++k) {
        brightness += c.mean[k] * c.mean[k];
        common += c.mean[k] * colour[k];
      }
      // For a black mean this is 0 / 0, a NaN. The comparisons below then fail and the component
      // casts no shadow.
      const float ratio = common / brightness;
      for (int k = 0; k < 3; ++k) distance += (ratio * c.mean[k] - colour[k]) * (ratio * c.mean[k] - colour[k]);
      if (ratio <= 1 && ratio >= parameters.shadowBrightnessMin &&
          distance < parameters.backgroundDistance * c.variance * ratio * ratio) {
        return true;
      }
      weights += c.weight;
    }
    return false;
  }

  std::vector<Pixel> pixels_;
  int count_ = 0;
};

static Library library;
static Plain plain;
static const Group update =
    Group("background model, 5 components").add("kelcv", [] { library.next(); }).add("plain loop", [] {
      plain.next();
    });

// A still picture, long after others were learned. Without decay these keep weights of next to nothing.
static const Group faded = [] {
  const KelSize size{480, 270};
  Group group("still scene, 5 components");
  for (const float decayPrior : {0.05f, 0.0f}) {
    KelFGMMModel model = parameters;
    model.decayPrior = decayPrior;
    int bytes = 0;
    keliFGMMGetBufferSize_8u_C3R(size, model.gaussInUse, &bytes);
    auto* const state = static_cast<KelFGMMState*>(std::aligned_alloc(4096, size_t(bytes + 4095) / 4096 * 4096));
    keliFGMMInit_8u_C3R(size, model.gaussInUse, &model, state);
    // Captures the state's pointer by value, so the measured calls go on with the model that the
    // loop below has trained. Only the top left 480 x 270 pixels of the large frames are used,
    // with their full step.
    const auto show = [=](const Frame<uint8_t>& frame) {
      keliFGMMForeground_8u_C3R(frame.data(), frame.step, mask.data(), mask.step, size, state, nullptr, 0.3);
    };
    // Forty different frames, then frame 0 for 360 times. By the formula in Plain::update a decay
    // prior pushes unmatched weights under the limit at which they are dropped; without it they
    // only shrink by a factor and stay above the limit of 0.
    for (int t = 0; t < 400; ++t) show(*frames[t < 40 ? size_t(t) : 0]);
    group.add(decayPrior > 0 ? "other colours decay" : "no decay", [=] { show(*frames[0]); });
  }
  return group;
}();
