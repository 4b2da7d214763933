/*
 * Checks a background model that keeps several weighted colour components per pixel and marks what
 * does not fit them. Subject runs the library on a state of its own; Twin repeats the same steps
 * in scalar code, and sameState compares their planes to the bit after a frame. Both must
 * therefore see the same frames, rates and parameters in the same order, as a difference would
 * stay in the state. The other tests use Subject alone, with scenes whose outcome is known, worked
 * examples of rendering and shadows, and the sizes and faults.
 */
#include <algorithm>
#include <vector>

#include "kelcv/analysis.h"
#include "support/image.h"

namespace kel::analysis {
namespace {

using test::Buffer;
using test::Image;

// Distances are compared with a multiple of the variance. At the first variance of 30 a colour
// matches below 12 * 30 = 360 and counts as background below 16 * 30 = 480. A grey that is off by
// 12 gives 3 * 144 = 432: background, and yet it starts a component of its own.
constexpr KelFGMMModel kModel = {.historyFrames = 50,
                                 .gaussInUse = 3,
                                 .varianceInit = 30,
                                 .varianceMin = 10,
                                 .varianceMax = 60,
                                 .backgroundDistance = 16,
                                 .backgroundWeight = 0.8f,
                                 .matchDistance = 12,
                                 .decayPrior = 0.05f,
                                 .shadowLabel = 127,
                                 .shadowOn = 1,
                                 .shadowBrightnessMin = 0.4f};

// Calls the library with a state of exactly the reported size, which begins `misalignment` bytes past a multiple of 64.
class Subject {
 public:
  Subject(KelSize size, int maxGauss, const KelFGMMModel& model, int misalignment = 0)
      : state_(stateSize(size, maxGauss), misalignment) {
    EXPECT_EQ(keliFGMMInit_8u_C3R(size, maxGauss, &model, record()), kelOk);
  }
  static int stateSize(KelSize size, int maxGauss) {
    int bytes = 0;
    EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R(size, maxGauss, &bytes), kelOk);
    return bytes;
  }
  KelFGMMState* record() const { return state_.as<KelFGMMState>(); }
  // Where the model proper begins: with the number of frames.
  uint8_t* start() const { return state_.data() + (-reinterpret_cast<uintptr_t>(state_.data()) & 31); }

  KelResult update(const Image<uint8_t>& frame, Image<uint8_t>& mask, double learnRate,
                   const KelFGMMModel* model = nullptr) const {
    return keliFGMMForeground_8u_C3R(frame.at(), frame.step, mask.at(), mask.step, frame.size(), record(), model,
                                     learnRate);
  }
  KelResult render(Image<uint8_t>& out) const {
    return keliFGMMBackground_8u_C3R(out.at(), out.step, out.size(), record());
  }

 private:
  Buffer state_;
};

// The model step by step, with loops over pixels where the library has vectors. Groups of four and single
// pixels share one text here, so that what sets them apart stands out: `single`.
class Twin {
 public:
  Twin(KelSize size, int maxGauss, const KelFGMMModel& model)
      : width_(size.width),
        pixels_(size.width * size.height),
        model_(model),
        counts(size_t(pixels_)),
        weights(size_t(maxGauss * pixels_)),
        means(size_t(maxGauss * pixels_)),
        ranks(size_t(maxGauss * pixels_)) {
    // At first rank r uses plane r of the means. Later a change of order exchanges these numbers
    // and leaves the means in place.
    for (int i = 0; i < maxGauss * pixels_; ++i) ranks[size_t(i)] = i / pixels_;
    model_.gaussInUse = maxGauss;
  }

  void update(const Image<uint8_t>& frame, Image<uint8_t>& mask, double learnRate, const KelFGMMModel* model) {
    if (model) model_ = *model;
    ++frames_;
    // With a history of 50 the rate goes 1/2, 1/4, 1/6 and rests at 1/50 from frame 25 on. The
    // first frame takes this rate whatever is asked for.
    if (learnRate < 0 || frames_ == 1) learnRate = 1.0 / std::min(2 * frames_, int(model_.historyFrames));
    learn_ = float(learnRate);
    keep_ = 1 - learn_;
    // Derived from the double and not from learn_, while keep_ comes from the rounded float;
    // another order could change the last bits. At a rate of 0.02 and a prior of 0.05 it is
    // -0.001, to be added to a weight.
    decay_ = float(-learnRate * model_.decayPrior);
    for (int y = 0; y < frame.height; ++y) {
      for (int x = 0; x < frame.width;) {
        // A row of 10 goes as 4, 4, 1, 1. Which way a pixel goes matters, since the two round and
        // count differently.
        const int count = x + 4 <= frame.width ? 4 : 1;
        updatePixels(frame, mask, x, y, count);
        x += count;
      }
    }
  }

 private:
  // sameState compares its bytes, so these must be four floats in this order.
  struct Mean {
    float channel[3], variance;
  };
  const int width_, pixels_;
  KelFGMMModel model_;
  int frames_ = 0;
  float learn_ = 0, keep_ = 0, decay_ = 0;

  float& weight(int rank, int pixel) { return weights[size_t(rank * pixels_ + pixel)]; }
  int32_t& plane(int rank, int pixel) { return ranks[size_t(rank * pixels_ + pixel)]; }
  Mean& mean(int rank, int pixel) { return means[size_t(plane(rank, pixel) * pixels_ + pixel)]; }
  void swapUp(int rank, int pixel) {
    std::swap(weight(rank, pixel), weight(rank - 1, pixel));
    std::swap(plane(rank, pixel), plane(rank - 1, pixel));
  }
  // Channels 1 and 0 are added first and 2 last; another order could round differently.
  static float dot(const float* a, const float* b) { return a[2] * b[2] + (a[1] * b[1] + a[0] * b[0]); }

  // One pixel on its way through a frame. `remaining` counts the ranks still to visit, `live`
  // those not pruned, and `total` adds up their new weights. `count` is not lowered by pruning.
  struct Lane {
    int pixel, count, remaining, live;
    float colour[3], total = 0;
    bool matched = false, background = false;
    bool matchesNow;
    float weightNow;
  };

  void updatePixels(const Image<uint8_t>& frame, Image<uint8_t>& mask, int x, int y, int size) {
    const bool single = size == 1;
    const int inUse = model_.gaussInUse;
    Lane lanes[4];
    for (int i = 0; i < size; ++i) {
      Lane& l = lanes[i];
      l.pixel = y * width_ + x + i;
      l.count = l.remaining = l.live = counts[size_t(l.pixel)];
      for (int c = 0; c < 3; ++c) l.colour[c] = frame.get(x + i, y, c);
    }
    const auto any = [&](auto condition) { return std::any_of(lanes, lanes + size, condition); };

    // A group goes on until its longest pixel is done, but not beyond the components in use. A
    // single pixel visits what it has, even where gaussInUse has since been lowered.
    for (int rank = 0; (single || rank < inUse) && any([](const Lane& l) { return l.remaining > 0; }); ++rank) {
      for (int i = 0; i < size; ++i) visit(lanes[i], rank);
      bool moving = true;
      for (int r = rank; r > 0 && moving; --r) {
        moving = false;
        for (int i = 0; i < size; ++i) {
          // The component that has just gained weight climbs past lighter and equally heavy ones,
          // which keeps the ranks in order for the tests against backgroundWeight.
          if (!lanes[i].matchesNow || weight(r - 1, lanes[i].pixel) > lanes[i].weightNow) continue;
          swapUp(r, lanes[i].pixel);
          moving = true;
        }
      }
    }

    const bool creates = any([](const Lane& l) { return !l.matched; });
    for (int i = 0; i < size; ++i) {
      Lane& l = lanes[i];
      const float total = l.total == 0 ? 1 : l.total;
      if (single) {
        // A single pixel multiplies by the reciprocal and stops at its live components; a group
        // divides, caps at 1 and takes in the ranks in use. w * (1 / total) and w / total can
        // differ in the last bit.
        for (int r = 0; r < l.live; ++r) weight(r, l.pixel) *= 1 / total;
      } else {
        for (int r = 0; r < inUse; ++r) weight(r, l.pixel) = std::min(weight(r, l.pixel) / total, 1.0f);
      }
      if (!l.matched) create(l, single);
      // As soon as one pixel of the group creates, the counts of its neighbours are cut to the
      // components in use as well; otherwise a longer count survives.
      if (creates) l.count = std::min(l.count, inUse);
      counts[size_t(l.pixel)] = uint8_t(l.count);
      // isShadow runs after create, so a colour that matched nothing finds its own new component
      // among the candidates.
      mask.set(x + i, y, l.background ? 0 : model_.shadowOn && isShadow(l, single) ? model_.shadowLabel : 255);
    }
  }

  void visit(Lane& l, int rank) {
    float w = weight(rank, l.pixel) * keep_ + decay_;
    l.matchesNow = false;
    if (l.remaining > 0 && !l.matched) {
      Mean& m = mean(rank, l.pixel);
      const float d[] = {m.channel[0] - l.colour[0], m.channel[1] - l.colour[1], m.channel[2] - l.colour[2]};
      const float distance = dot(d, d);
      // `total` holds the weights of the earlier ranks alone at this point: a component belongs to
      // the background if those have not yet reached backgroundWeight. Being background does not
      // need a match.
      if (l.total < model_.backgroundWeight && distance < model_.backgroundDistance * m.variance) l.background = true;
      if (distance < model_.matchDistance * m.variance) {
        l.matched = l.matchesNow = true;
        w += learn_;
        // The more weight a component has, the less one frame moves it: at a rate of 0.25 and a
        // new weight of 0.5 the mean goes half of the way to the colour.
        const float share = w == 0 ? learn_ : learn_ / w;
        for (int c = 0; c < 3; ++c) m.channel[c] -= d[c] * share;
        m.variance = std::clamp((distance - m.variance) * share + m.variance, model_.varianceMin, model_.varianceMax);
      }
    }
    // With a decay_ of -0.001 a weight under 0.001 is dropped. Without decay only negative weights
    // are.
    const bool pruned = w < -decay_;
    // A component that matches keeps its weight even so, but it does not count in the total.
    weight(rank, l.pixel) = pruned && !l.matchesNow ? 0 : w;
    l.weightNow = w;
    if (!pruned) l.total += w;
    // Pruning shortens the visit by one rank more. With three components and the first one pruned,
    // 3 - 2 = 1 leaves the second to be visited and not the third.
    l.remaining -= pruned ? 2 : 1;
    l.live -= pruned;
  }

  void create(Lane& l, bool single) {
    // The next free rank, or the last one in use, whose component is then replaced.
    const int slot = std::min(l.count, model_.gaussInUse - 1);
    l.count = std::min(l.count + 1, model_.gaussInUse);
    const float fresh = l.count == 1 ? 1 : learn_;
    for (int r = 0; r < (single ? slot : model_.gaussInUse); ++r) {
      if (r != slot) weight(r, l.pixel) *= keep_;
    }
    weight(slot, l.pixel) = fresh;
    mean(slot, l.pixel) = {{l.colour[0], l.colour[1], l.colour[2]}, model_.varianceInit};
    for (int r = l.count - 1; r > 0; --r) {
      // Written as a negation so that a weight that is no number lets the new component pass too.
      if (!(weight(r - 1, l.pixel) > fresh)) swapUp(r, l.pixel);
    }
  }

  bool isShadow(const Lane& l, bool single) {
    float sum = 0;
    for (int r = 0; r < l.count && (single || r < model_.gaussInUse); ++r) {
      const Mean& m = mean(r, l.pixel);
      // The colour is projected onto the mean. For a mean of grey 100 and a colour of grey 50
      // these are 30000 and 15000, so `a` is 0.5: the same hue at half the brightness.
      const float brightness = dot(m.channel, m.channel), common = dot(m.channel, l.colour);
      // Nothing can be divided by the brightness of black, and it ends the search even if later
      // components would fit.
      if (brightness == 0) return false;
      if (common <= brightness && common >= model_.shadowBrightnessMin * brightness) {
        const float a = common / brightness;
        const float e[] = {m.channel[0] * a - l.colour[0], m.channel[1] * a - l.colour[1],
                           m.channel[2] * a - l.colour[2]};
        const float limit = model_.backgroundDistance * m.variance;
        // The allowed distance shrinks with the square of the brightness. The two groupings of the
        // product can round to different sides of the border, which TellsShadows makes use of.
        if (dot(e, e) < (single ? (a * a) * limit : (limit * a) * a)) return true;
      }
      sum += weight(r, l.pixel);
      if (sum > model_.backgroundWeight) return false;
    }
    return false;
  }

 public:
  // The planes in the order in which a state holds them.
  std::vector<uint8_t> counts;
  std::vector<float> weights;
  std::vector<Mean> means;
  std::vector<int32_t> ranks;
};

// A model must go on as it began, so its state is compared to the bit.
testing::AssertionResult sameState(const Twin& twin, const Subject& subject, int maxGauss) {
  const auto roundUp = [](size_t n) { return (n + 31) / 32 * 32; };
  const uint8_t* at = subject.start() + 128;
  const auto same = [&at](const auto& plane) {
    const size_t bytes = plane.size() * sizeof(plane[0]);
    const bool equal = std::memcmp(at, plane.data(), bytes) == 0;
    at += bytes;
    return equal;
  };
  if (!same(twin.counts)) return testing::AssertionFailure() << "counts differ";
  // The counts are padded to 32 bytes, and three further stretches lie before the weights. For 30
  // pixels and 5 components the weights begin at 128 + 32 + 3 * 64 = 352. Means and ranks follow
  // them without gaps.
  at = subject.start() + 128 + roundUp(twin.counts.size()) + 3 * roundUp(size_t(maxGauss) * 8);
  if (!same(twin.weights)) return testing::AssertionFailure() << "weights differ";
  if (!same(twin.means)) return testing::AssertionFailure() << "means differ";
  if (!same(twin.ranks)) return testing::AssertionFailure() << "ranks differ";
  return testing::AssertionSuccess();
}

// Flickering pixels, so that components are matched at every rank, pruned, replaced and reordered.
TEST(BackgroundModel, FollowsItsStepsToTheBit) {
  // The first and fifth colours are close to each other, the second is about two thirds of the
  // first, as a shadow is, and the fourth is nearly black once noise is added.
  const uint8_t palette[6][3] = {{90, 100, 110}, {60, 66, 74}, {200, 40, 40}, {0, 0, 0}, {95, 104, 110}, {30, 220, 90}};
  const double rates[] = {-1, 0.02, 0.3, 0, 1, -1};
  for (const float decayPrior : {0.05f, 0.0f, 0.6f, 1.0f}) {
    for (const int maxGauss : {1, 3, 5}) {
      for (int width = 1; width <= 10; width += test::kSanitized ? 4 : 1) {
        const KelSize size{width, 3};
        std::mt19937 random{uint32_t(width)};
        KelFGMMModel model = kModel;
        model.gaussInUse = maxGauss;
        model.decayPrior = decayPrior;
        const Subject subject(size, maxGauss, model, width);
        Twin twin(size, maxGauss, model);
        Image<uint8_t> frame(width, 3, 3, {.gap = width % 3}), mask(width, 3, 1, {.gap = 1}), expected(width, 3);
        for (int t = 0; t < 60; ++t) {
          for (int y = 0; y < 3; ++y) {
            for (int x = 0; x < width; ++x) {
              const auto& colour = palette[std::min(random() % 6, random() % 6)];
              for (int c = 0; c < 3; ++c) frame.set(x, y, c, uint8_t(colour[c] + random() % 6));
            }
          }
          // Now and then other parameters.
          const bool changes = t % 15 == 14;
          // Drawn for each frame but handed over only when `changes` is set, to both sides alike.
          model.gaussInUse = 1 + int(random() % unsigned(maxGauss));
          model.backgroundWeight = t % 30 == 14 ? 0.5f : 0.9f;
          model.shadowOn = t % 45 != 14;
          const double rate = rates[random() % 6];
          ASSERT_EQ(subject.update(frame, mask, rate, changes ? &model : nullptr), kelOk);
          twin.update(frame, expected, rate, changes ? &model : nullptr);
          const auto trace = testing::Message() << "width " << width << ", " << maxGauss << " components, decay "
                                                << decayPrior << ", frame " << t;
          ASSERT_TRUE(test::same(expected, mask)) << trace;
          ASSERT_TRUE(sameState(twin, subject, maxGauss)) << trace;
        }
      }
    }
  }
}

// Without decay the weights of colours that are gone fade below the normal floats and stay there.
TEST(BackgroundModel, WeightsFadeToTheBit) {
  constexpr KelSize size{9, 1};
  KelFGMMModel model = kModel;
  model.decayPrior = 0;
  for (const double rate : {0.3, 0.07}) {
    const Subject subject(size, 4, model);
    Twin twin(size, 4, model);
    Image<uint8_t> frame(9, 1, 3), mask(9, 1), expected(9, 1);
    for (int t = 0; t < 2000; ++t) {
      // Up to four colours at first, and one that comes back late.
      const int stage = t < 12 ? t : t == 1900 ? 2 : 0;
      // x % 4 decides how many colours a pixel sees: at 0 one, at 3 four, 60 apart. t % 2 adds a
      // little flicker.
      frame.fill([&](int x, int, int c) { return 60 * (stage % (1 + x % 4)) + 10 * c + t % 2; });
      const double rateNow = t == 1899 ? 1.5 : rate;  // above 1 weights turn negative
      ASSERT_EQ(subject.update(frame, mask, rateNow), kelOk);
      twin.update(frame, expected, rateNow, nullptr);
      ASSERT_TRUE(test::same(expected, mask)) << "frame " << t;
      ASSERT_TRUE(sameState(twin, subject, 4)) << "frame " << t;
    }
  }
}

// A noisy scene becomes background; then something enters it and casts a shadow.
TEST(BackgroundModel, MarksWhatEntersAScene) {
  constexpr int width = 61, height = 20;
  const KelRect object{11, 4, 20, 9}, shadow{31, 6, 14, 7};
  const auto contains = [](KelRect r, int x, int y) {
    return x >= r.x && x < r.x + r.width && y >= r.y && y < r.y + r.height;
  };
  std::mt19937 random(1);
  const Subject subject({width, height}, 3, kModel);
  Image<uint8_t> frame(width, height, 3), mask(width, height), expected(width, height);
  for (int t = 0; t < 45; ++t) {
    const bool entered = t >= 40;
    frame.fill([&](int x, int y, int c) {
      const int ground = 80 + 20 * c + x;
      // Two thirds of the brightness lies above shadowBrightnessMin, 0.4, so this counts as shadow
      // and not as foreground.
      const int seen = entered && contains(object, x, y)   ? 230 - 90 * c
                       : entered && contains(shadow, x, y) ? ground * 2 / 3
                                                           : ground;
      return seen + int(random() % 7);
    });
    expected.fill([&](int x, int y, int) {
      return !entered ? 0 : contains(object, x, y) ? 255 : contains(shadow, x, y) ? 127 : 0;
    });
    ASSERT_EQ(subject.update(frame, mask, -1), kelOk);
    // The first frames meet pixels without a settled model and are not judged.
    if (t < 5) continue;
    ASSERT_TRUE(test::same(expected, mask)) << "frame " << t;
  }
  // The picture without what has entered.
  Image<uint8_t> background(width, height, 3), ground(width, height, 3);
  ASSERT_EQ(subject.render(background), kelOk);
  // The noise of 0 to 6 has a mean of 3, hence 83. Five frames at a rate of 1/50 take the scene to
  // about 0.98^5 = 0.9 of its weight, still above backgroundWeight, so what has entered does not
  // show.
  ground.fill([](int x, int, int c) { return 83 + 20 * c + x; });
  EXPECT_TRUE(test::same(ground, background, 2));
}

// One frame learned faster than the rest leaves colours behind that no later frame looks at. Their weights must not
// grow into a background of their own, however long the film.
TEST(BackgroundModel, StaysAlertForHours) {
  KelFGMMModel model = kModel;
  model.historyFrames = 500;
  model.gaussInUse = 5;
  model.varianceMax = 100;
  model.backgroundWeight = 0.9f;
  const Subject subject({4, 1}, 5, model);
  Image<uint8_t> frame(4, 1, 3), mask(4, 1), expected(4, 1);
  const auto show = [&](int colour, int times, double learnRate) {
    frame.fill([&](int, int, int) { return colour; });
    for (int t = 0; t < times; ++t) subject.update(frame, mask, learnRate);
  };
  show(100, 600, -1);
  for (const int colour : {20, 60, 140, 180}) show(colour, 1, -1);
  // At this rate the four light components, near 0.002, fall below the bound of 0.1 * 0.05 =
  // 0.005. In Twin's terms 5 - 1 - 2 - 2 = 0: ranks 3 and 4 are not visited any more, while
  // dividing by a total under 1 raises them.
  show(100, 1, 0.1);
  show(100, 1'000'000, -1);
  show(220, 3, -1);
  EXPECT_TRUE(test::same(expected.fill([](int, int, int) { return 255; }), mask));
}

// What these calls did to a model must not stay with it: once the colour is steady, it is background.
TEST(BackgroundModel, RecoversFromEveryRate) {
  struct Case {
    const char* what;
    uint32_t historyFrames;
    int gaussInUse;
    float decayPrior;
    double learnRate;
    uint32_t frameCount;  // before
  };
  const Case cases[] = {
      {"everything forgotten at once, no decay", 50, 3, 0, 1, 5},
      {"everything forgotten at once", 50, 3, 0.05f, 1, 5},
      {"strong decay", 50, 3, 0.5f, 0.3, 5},
      {"as much decay as learning", 50, 3, 1, 0.3, 5},
      {"nothing learned", 50, 3, 0.05f, 0, 5},
      {"no number", 50, 3, 0.05f, NAN, 5},
      {"no history", 0, 3, 0.05f, -1, 5},
      {"no components", 50, 0, 0.05f, 0.1, 5},
      {"more frames than 31 bits count", 50, 3, 0.05f, -1, (1u << 31) - 2},
      {"more frames than 32 bits count", 50, 3, 0.05f, -1, UINT32_MAX - 1},
  };
  for (const Case& c : cases) {
    constexpr KelSize size{5, 1};  // a group and a single pixel
    const Subject subject(size, 3, kModel);
    Image<uint8_t> frame(5, 1, 3), mask(5, 1), background(5, 1, 3), expected(5, 1, 3);
    const auto show = [&](int colour, double learnRate, const KelFGMMModel* model) {
      frame.fill([&](int x, int, int) { return colour + x; });
      ASSERT_EQ(subject.update(frame, mask, learnRate, model), kelOk) << c.what;
    };
    KelFGMMModel model = kModel;
    model.historyFrames = c.historyFrames;
    model.gaussInUse = c.gaussInUse;
    model.decayPrior = c.decayPrior;
    for (const int colour : {50, 50, 200, 120, 50}) show(colour, -1, nullptr);
    // The number of frames lies at the very start of the model, so it can be set without running
    // through billions of them.
    std::memcpy(subject.start(), &c.frameCount, 4);
    for (const int colour : {50, 200, 200, 120, 120, 200, 50, 50}) show(colour, c.learnRate, &model);
    // After 60 frames at 0.1 old weights are down to 0.9^60, about 0.002, so what remains is the
    // steady colour.
    for (int t = 0; t < 60; ++t) show(120, 0.1, &kModel);
    EXPECT_TRUE(test::same(Image<uint8_t>(5, 1).fill([](int, int, int) { return 0; }), mask)) << c.what;
    ASSERT_EQ(subject.render(background), kelOk);
    expected.fill([](int x, int, int) { return 120 + x; });
    EXPECT_TRUE(test::same(expected, background)) << c.what;
  }
}

// After 100 and then `second`, learned at the given rate: one component between the two, if they match, or a
// heavy and a light one.
TEST(BackgroundModel, RendersTheHeaviestComponents) {
  struct Case {
    int second;
    double learnRate;
    float backgroundWeight;
    int expected;
  };
  // 101 and 103 are near enough to match, and at 0.5 the mean moves half way. 200 gets a component
  // of 0.25 beside 0.75. Rendering stops once the weights exceed backgroundWeight: 0.75 does for
  // 0.7, but for 0.75 both are averaged, 75 + 50 = 125.
  for (const Case& c : {Case{101, 0.5, 0.8f, 100},  // 100.5 and 101.5: ties go to the even number
                        {103, 0.5, 0.8f, 102},
                        {200, 0.25, 0.7f, 100},  // 100 weighs 0.75: enough, or not quite
                        {200, 0.25, 0.75f, 125},
                        {200, 0.25, -1, 100}}) {
    KelFGMMModel model = kModel;
    model.backgroundWeight = c.backgroundWeight;
    model.decayPrior = 0;
    const Subject subject({5, 1}, 3, model);
    Image<uint8_t> frame(5, 1, 3), mask(5, 1), background(5, 1, 3), expected(5, 1, 3);
    ASSERT_EQ(subject.render(background), kelOk);
    ASSERT_TRUE(test::same(expected.fill([](int, int, int) { return 0; }), background)) << "nothing seen yet";
    subject.update(frame.fill([](int, int, int) { return 100; }), mask, -1);
    subject.update(frame.fill([&](int, int, int) { return c.second; }), mask, c.learnRate);
    ASSERT_EQ(subject.render(background), kelOk);
    EXPECT_TRUE(test::same(expected.fill([&](int, int, int) { return c.expected; }), background))
        << c.second << ", " << c.backgroundWeight;
  }
}

// What decides between a shadow and foreground, each decision by itself. The four pixels of a group and the single
// one after them round differently, and some cases lie between the two.
TEST(BackgroundModel, TellsShadows) {
  KelFGMMModel base = kModel;
  // No distance is below a bound of 0, so each frame adds a component, and what was learned before
  // keeps its colour.
  base.matchDistance = 0;
  base.decayPrior = 0;
  base.shadowLabel = 60;
  base.shadowOn = 2;
  base.shadowBrightnessMin = 0.5f;
  const auto with = [&](auto change) {
    KelFGMMModel model = base;
    change(model);
    return model;
  };
  struct Frame {
    int colour[3];
    double learnRate;
    int gaussInUse = 3;
    float decayPrior = 0;
  };
  const auto grey = [](int value, double learnRate = -1, int gaussInUse = 3, float decayPrior = 0) {
    return Frame{{value, value, value}, learnRate, gaussInUse, decayPrior};
  };
  struct Case {
    KelFGMMModel model;
    std::vector<Frame> frames;
    int group, single;
  };
  // The weights add up to about 1, so at 2 the search does not end early and reaches the last
  // component.
  const auto heavy = with([](auto& m) {
    m.backgroundWeight = 2;
    m.backgroundDistance = 1;
    m.matchDistance = 12;
    m.shadowBrightnessMin = 0.4f;
  });
  const auto near = [&](float variance) {
    return with([=](auto& m) { m.backgroundDistance = 1, m.varianceInit = variance; });
  };
  // In the first case 15000 is just 0.5 * 30000, and the lower bound is included. In the second
  // the heaviest component is black, which ends the search before grey 100. In the tenth, grey 104
  // matches 100 but can only be a shade of 200; with one component in use the group does not look
  // there, and the single pixel does.
  const Case cases[] = {
      {base, {grey(100), grey(50, 0.1)}, 60, 60},
      {base, {grey(0), grey(100, 0.4), grey(60, 0.01)}, 255, 255},
      {with([](auto& m) { m.backgroundDistance = 0; }), {grey(100)}, 255, 255},
      {near(30), {grey(100), {{70, 60, 60}, 0.1}}, 255, 255},
      {with([](auto& m) { m.backgroundWeight = 0.75f; }), {grey(100), {{200, 10, 10}, 0.25}}, 60, 60},
      {with([](auto& m) { m.backgroundWeight = 2, m.shadowBrightnessMin = 2; }), {grey(100)}, 255, 255},
      {near(33), {{{191, 178, 141}, -1}, {{110, 107, 82}, 0.1}}, 255, 60},
      {near(45), {{{154, 133, 105}, -1}, {{91, 83, 61}, 0.1}}, 60, 255},
      {near(24.9308796f), {{{132, 132, 130}, -1}, {{82, 79, 82}, 0.1}}, 60, 255},
      {heavy, {grey(100), grey(200, 0.1), grey(104, 0.1, 1)}, 255, 60},
      {heavy, {grey(100), grey(200, 0.1), grey(104, 0.1, 3, 3)}, 60, 60},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    const Case& c = cases[i];
    const Subject subject({5, 1}, 3, c.model);
    Image<uint8_t> frame(5, 1, 3), mask(5, 1), expected(5, 1);
    for (const Frame& f : c.frames) {
      KelFGMMModel model = c.model;
      model.gaussInUse = f.gaussInUse;
      model.decayPrior = f.decayPrior;
      frame.fill([&](int, int, int channel) { return f.colour[channel]; });
      ASSERT_EQ(subject.update(frame, mask, f.learnRate, &model), kelOk);
    }
    expected.fill([&](int x, int, int) { return x < 4 ? c.group : c.single; });
    EXPECT_TRUE(test::same(expected, mask)) << "case " << i;
  }
}

TEST(BackgroundModel, SizesAndChecks) {
  int bytes = -1;
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({1, 1}, 1, &bytes), kelOk);
  EXPECT_EQ(bytes, 640);
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({320, 240}, 5, &bytes), kelOk);
  EXPECT_EQ(bytes, 9293408);

  const Subject subject({4, 3}, 2, kModel);
  KelFGMMState* const state = subject.record();
  // Sizes that no 32-bit number holds, and some whose product would come out small again.
  for (const auto& [size, maxGauss, expected] : {std::tuple<KelSize, int, KelResult>{{0, 3}, 0, kelErrSize},
                                                 {{4, 3}, 0, kelErrBadArg},
                                                 {{3840, 2160}, 11, kelErrSizeTooLarge},
                                                 {{1 << 16, 1 << 16}, 1, kelErrSizeTooLarge},
                                                 {{1 << 30, 1 << 30}, 1 << 30, kelErrSizeTooLarge}}) {
    // A refused call must leave the output at -1. Weight, mean and rank take 4 + 16 + 4 = 24 bytes
    // per component and pixel, so 11 components of 3840 * 2160 pixels come to 2189721600, above
    // INT32_MAX.
    bytes = -1;
    EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R(size, maxGauss, &bytes), expected);
    EXPECT_EQ(bytes, -1);
    // The state passed is the one still in use below, so a refusal must leave it as it is.
    EXPECT_EQ(keliFGMMInit_8u_C3R(size, maxGauss, &kModel, state), expected);
  }
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({0, 1}, 1, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFGMMInit_8u_C3R({0, 1}, 1, nullptr, state), kelErrNullPtr);

  uint8_t frame[3 * 16] = {}, out[3 * 16];
  KelFGMMModel tooMany = kModel, negative = kModel;
  tooMany.gaussInUse = 3;
  negative.gaussInUse = -1;
  EXPECT_EQ(keliFGMMForeground_8u_C3R(frame, 0, nullptr, 0, {0, 0}, state, nullptr, -1), kelErrNullPtr);
  // A step of 0 is refused before the empty size is.
  EXPECT_EQ(keliFGMMForeground_8u_C3R(frame, 12, out, 0, {0, 0}, state, nullptr, -1), kelErrStep);
  EXPECT_EQ(keliFGMMForeground_8u_C3R(frame, 12, out, 4, {0, 3}, state, nullptr, -1), kelErrSize);
  EXPECT_EQ(keliFGMMForeground_8u_C3R(frame, 12, out, 4, {4, 3}, state, &tooMany, -1), kelErrBadArg);
  EXPECT_EQ(keliFGMMForeground_8u_C3R(frame, 12, out, 4, {4, 3}, state, &negative, -1), kelErrBadArg);
  EXPECT_EQ(keliFGMMBackground_8u_C3R(nullptr, 0, {0, 0}, state), kelErrNullPtr);
  EXPECT_EQ(keliFGMMBackground_8u_C3R(out, 0, {0, 0}, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFGMMBackground_8u_C3R(out, 0, {0, 0}, state), kelErrStep);

  // A region with more pixels than the model has does not fit; any other does.
  EXPECT_EQ(keliFGMMForeground_8u_C3R(frame, 12, out, 4, {4, 4}, state, nullptr, -1), kelErrSize);
  // 13 pixels in one row are one more than the 12 of the model. The shape does not matter, as the
  // 12 by 1 below shows.
  EXPECT_EQ(keliFGMMForeground_8u_C3R(frame, 39, out, 13, {13, 1}, state, nullptr, -1), kelErrSize);
  EXPECT_EQ(keliFGMMBackground_8u_C3R(out, 12, {4, 4}, state), kelErrSize);
  uint32_t frames;
  std::memcpy(&frames, subject.start(), 4);
  EXPECT_EQ(frames, 0u) << "a refused frame counts";
  EXPECT_EQ(keliFGMMForeground_8u_C3R(frame, 36, out, 12, {12, 1}, state, nullptr, -1), kelOk);
  EXPECT_EQ(keliFGMMBackground_8u_C3R(out, 9, {3, 3}, state), kelOk);
}

}  // namespace
}  // namespace kel::analysis
