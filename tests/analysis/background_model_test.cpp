#include <array>
#include <cmath>
#include <vector>

#include "kelcv.h"
#include "support/image.h"

namespace kel {
namespace {

using test::Image;

// --- The model as it is defined, one pixel after the other ---

struct Component {
  std::array<float, 3> mean{};
  float variance = 0;
};

struct Pixel {
  int count = 0;
  std::vector<float> weight;  // by rank
  std::vector<int> plane;     // by rank: where the component is
  std::vector<Component> component;

  explicit Pixel(int most) : weight(size_t(most)), plane(size_t(most)), component(size_t(most)) {
    for (int r = 0; r < most; ++r) plane[size_t(r)] = r;
  }
  Component& at(int rank) { return component[size_t(plane[size_t(rank)])]; }
  void swap(int rank) {
    std::swap(weight[size_t(rank)], weight[size_t(rank - 1)]);
    std::swap(plane[size_t(rank)], plane[size_t(rank - 1)]);
  }
};

struct Twin {
  int width, height, frames = 0;
  KelFGMMModel model;
  std::vector<Pixel> pixels;

  Twin(KelSize size, int most, const KelFGMMModel& model)
      : width(size.width), height(size.height), model(model), pixels(size_t(width * height), Pixel(most)) {}

  // What happens to a pixel between two visits of its group.
  struct Visit {
    float x[3];
    int remaining = 0, live = 0;
    float total = 0;
    bool matched = false, background = false, created = false;
  };

  void update(const Image<uint8_t>& frame, Image<uint8_t>& mask, double rate) {
    ++frames;
    if (!(rate >= 0) || frames == 1) rate = 1.0 / std::min<double>(2.0 * frames, std::max(1u, model.historyFrames));
    const float learn = float(rate), keep = 1 - learn, decay = float(-rate * model.decayPrior), prune = -decay;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width;) {
        const int n = x + 4 <= width ? 4 : 1;
        Visit visits[4];
        for (int i = 0; i < n; ++i) {
          for (int c = 0; c < 3; ++c) visits[i].x[c] = frame.get(x + i, y, c);
          visits[i].remaining = visits[i].live = at(x + i, y).count;
        }
        uint8_t labels[4];
        updateGroup(&at(x, y), visits, n, learn, keep, decay, prune, labels);
        for (int i = 0; i < n; ++i) mask.set(x + i, y, labels[i]);
        x += n;
      }
    }
  }
  Pixel& at(int x, int y) { return pixels[size_t(y * width + x)]; }

  static float square(const float* d) { return d[2] * d[2] + (d[0] * d[0] + d[1] * d[1]); }

  void updateGroup(Pixel* pixel, Visit* visit, int n, float learn, float keep, float decay, float prune,
                   uint8_t* labels) {
    const int inUse = std::max(1, model.gaussInUse);
    const bool group = n == 4;
    const auto anyActive = [&] {
      for (int i = 0; i < n; ++i)
        if (visit[i].remaining > 0) return true;
      return false;
    };
    for (int r = 0; (!group || r < inUse) && anyActive(); ++r) {
      float grown[4];
      bool matches[4] = {}, moving[4] = {};
      for (int i = 0; i < n; ++i) {
        Visit& v = visit[i];
        Component& c = pixel[i].at(r);
        float w = pixel[i].weight[size_t(r)] * keep + decay;
        float d[3];
        for (int k = 0; k < 3; ++k) d[k] = c.mean[size_t(k)] - v.x[k];
        const float distance = square(d);
        if (v.remaining > 0 && !v.matched) {
          if (v.total < model.backgroundWeight && distance < model.backgroundDistance * c.variance) v.background = true;
          if (distance < model.matchDistance * c.variance) {
            v.matched = matches[i] = moving[i] = true;
            w += learn;
            const float k = learn / (w == 0 ? 1 : w);
            for (size_t j = 0; j < 3; ++j) c.mean[j] = c.mean[j] - d[j] * k;
            c.variance = (distance - c.variance) * k + c.variance;
            if (c.variance < model.varianceMin) c.variance = model.varianceMin;
            if (c.variance > model.varianceMax) c.variance = model.varianceMax;
          }
        }
        grown[i] = w;
        const bool pruned = w < prune;
        pixel[i].weight[size_t(r)] = matches[i] ? w : pruned ? 0 : w;
        if (!pruned) v.total += w;
        v.remaining -= pruned ? 2 : 1;
        v.live -= pruned;
      }
      for (int q = r; q > 0; --q) {
        bool swapped = false;
        for (int i = 0; i < n; ++i) {
          if (!moving[i] || pixel[i].weight[size_t(q - 1)] > grown[i]) continue;
          pixel[i].swap(q);
          swapped = true;
        }
        if (!swapped) break;
      }
    }

    bool anyCreated = false;
    for (int i = 0; i < n; ++i) anyCreated |= !visit[i].matched;
    for (int i = 0; i < n; ++i) {
      Visit& v = visit[i];
      Pixel& p = pixel[i];
      if (group) {
        const float total = v.total == 0 ? 1 : v.total;
        for (int r = 0; r < inUse; ++r) p.weight[size_t(r)] /= total;
      } else {
        const float scale = 1 / (v.total == 0 ? 1 : v.total);
        for (int r = 0; r < v.live; ++r) p.weight[size_t(r)] *= scale;
      }
      int count = p.count;
      if (!v.matched) {
        const int slot = std::min(count, inUse - 1);
        count = std::min(count + 1, inUse);
        const float weight = count == 1 ? 1 : learn;
        for (int r = 0; r < (group ? inUse : slot); ++r)
          if (r != slot) p.weight[size_t(r)] *= keep;
        p.weight[size_t(slot)] = weight;
        p.at(slot) = {{v.x[0], v.x[1], v.x[2]}, model.varianceInit};
        for (int q = count - 1; q > 0; --q)
          if (!(p.weight[size_t(q - 1)] > weight)) p.swap(q);
      } else if (anyCreated && group) {
        count = std::min(count, inUse);
      }
      p.count = count;
      labels[i] = v.background ? 0 : label(p, v, group ? std::min(count, inUse) : count, group);
    }
  }

  uint8_t label(Pixel& p, const Visit& v, int ranks, bool group) {
    if (!model.shadowOn) return 255;
    float weights = 0;
    for (int j = 0; j < ranks; ++j) {
      const Component& c = p.at(j);
      const float* m = c.mean.data();
      const float b = m[2] * m[2] + (m[1] * m[1] + m[0] * m[0]);
      const float d = m[2] * v.x[2] + (m[1] * v.x[1] + m[0] * v.x[0]);
      if (b == 0) return 255;
      if (d <= b && d >= model.shadowBrightnessMin * b) {
        const float a = d / b;
        float e[3];
        for (int k = 0; k < 3; ++k) e[k] = m[k] * a - v.x[k];
        const float bound = group ? ((model.backgroundDistance * c.variance) * a) * a
                                  : (a * a) * (model.backgroundDistance * c.variance);
        if (square(e) < bound) return model.shadowLabel;
      }
      weights += p.weight[size_t(j)];
      if (weights > model.backgroundWeight) return 255;
    }
    return 255;
  }

  void render(Image<uint8_t>& out) {
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        Pixel& p = at(x, y);
        float sums[3] = {}, weights = 0;
        for (int r = 0; r < p.count; ++r) {
          const float w = p.weight[size_t(r)];
          for (size_t c = 0; c < 3; ++c) sums[c] = p.at(r).mean[c] * w + sums[c];
          weights = w + weights;
          if (weights > model.backgroundWeight) break;
        }
        for (int c = 0; c < 3; ++c) {
          const float q = p.count == 0 ? 0 : sums[c] / weights;
          out.set(x, y, c,
                  q != q || std::abs(q) > 2e9f ? uint8_t(0) : uint8_t(std::clamp(std::nearbyint(q), 0.0f, 255.0f)));
        }
      }
    }
  }
};

KelFGMMModel ordinaryModel() {
  KelFGMMModel model{};
  model.historyFrames = 100;
  model.gaussInUse = 4;
  model.varianceInit = 15, model.varianceMin = 4, model.varianceMax = 75;
  model.matchDistance = 9, model.backgroundDistance = 16, model.backgroundWeight = 0.9f;
  model.decayPrior = 0.05f;
  return model;
}

struct Memory {
  test::Buffer buffer;
  KelFGMMState* state = buffer.as<KelFGMMState>();

  static int sizeOf(KelSize size, int most) {
    int bytes = 0;
    EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R(size, most, &bytes), kelOk);
    return bytes;
  }
  Memory(KelSize size, int most, const KelFGMMModel& model, int misalignment = 7)
      : buffer(sizeOf(size, most), misalignment) {
    EXPECT_EQ(keliFGMMInit_8u_C3R(size, most, &model, state), kelOk);
  }
};

// Colours that come and go, so that components are made, matched, reordered and pruned.
void draw(Image<uint8_t>& frame, std::mt19937& random) {
  frame.fill([&](int x, int y, int c) {
    const int kind = (x * 7 + y * 3 + int(random() % 5) / 3 + int(random() % 40) / 39 * 9) % 6;
    return std::clamp(40 * kind + 10 * c + int(random() % 9), 0, 255);
  });
}

TEST(BackgroundModel, FollowsTheDefinitionToTheBit) {
  struct Case {
    double rate;
    float decayPrior, backgroundWeight;
    int inUse;
    bool shadows;
  };
  const Case cases[] = {{-1, 0.05f, 0.9f, 4, false}, {0.1, 0.05f, 0.7f, 4, true}, {0.3, 0.5f, 0.9f, 3, true},
                        {1, 0, 0.9f, 4, false},      {1, 0.2f, 0.5f, 2, true},    {0.02, 0.9f, 0.8f, 1, false},
                        {0, 0.05f, 0.9f, 4, true},   {0.2, 1, 0.9f, 4, true}};
  for (const Case& c : cases) {
    KelFGMMModel model = ordinaryModel();
    model.decayPrior = c.decayPrior, model.backgroundWeight = c.backgroundWeight;
    model.shadowOn = c.shadows, model.shadowLabel = 127, model.shadowBrightnessMin = 0.5f;
    const KelSize size{43, 9};  // ten groups and three single pixels in a row
    const Memory memory(size, 4, model);
    model.gaussInUse = 4;
    Twin twin(size, 4, model);
    std::mt19937 random(1);
    Image<uint8_t> frame(43, 9, 3, {.gap = 3}), mask(43, 9, 1, {.gap = 1}), expected(43, 9);
    Image<uint8_t> picture(43, 9, 3, {.gap = 2}), expectedPicture(43, 9, 3);
    for (int t = 0; t < 150; ++t) {
      draw(frame, random);
      KelFGMMModel changed = model;
      changed.gaussInUse = c.inUse;
      if (t == 50) twin.model = changed;  // from then on with fewer components
      twin.update(frame, expected, c.rate);
      ASSERT_EQ(keliFGMMForeground_8u_C3R(frame.at(), frame.step, mask.at(), mask.step, size, memory.state,
                                          t == 50 ? &changed : nullptr, c.rate),
                kelOk);
      ASSERT_TRUE(test::same(expected, mask)) << "frame " << t << ", rate " << c.rate;
      twin.render(expectedPicture);
      ASSERT_EQ(keliFGMMBackground_8u_C3R(picture.at(), picture.step, size, memory.state), kelOk);
      ASSERT_TRUE(test::same(expectedPicture, picture)) << "frame " << t << ", rate " << c.rate;
    }
  }
}

// A noisy scene becomes background; what is put into it is marked, also where its shadow falls.
TEST(BackgroundModel, MarksWhatIsNew) {
  KelFGMMModel model = ordinaryModel();
  model.shadowOn = 1, model.shadowLabel = 100, model.shadowBrightnessMin = 0.4f;
  const KelSize size{30, 20};
  const Memory memory(size, 4, model);
  Image<uint8_t> frame(30, 20, 3), mask(30, 20);
  std::mt19937 random(3);
  const auto wall = [&](int x, int, int c) { return 100 + 3 * x - 20 * c + int(random() % 7); };
  const auto show = [&] {
    return keliFGMMForeground_8u_C3R(frame.at(), frame.step, mask.at(), mask.step, size, memory.state, nullptr, -1);
  };
  for (int t = 0; t < 60; ++t) {
    frame.fill(wall);
    ASSERT_EQ(show(), kelOk);
  }
  int marked = 0;
  for (int i = 0; i < 600; ++i) marked += mask.get(i % 30, i / 30) != 0;
  EXPECT_LT(marked, 6);

  frame.fill([&](int x, int y, int c) {
    const int pixel = wall(x, y, c);
    return y < 5 ? 30 + 80 * c : y < 10 ? pixel * 7 / 10 : pixel;
  });
  ASSERT_EQ(show(), kelOk);
  int objects = 0, shadows = 0;
  for (int i = 0; i < 150; ++i)
    objects += mask.get(i % 30, i / 30) == 255, shadows += mask.get(i % 30, 5 + i / 30) == 100;
  EXPECT_GT(objects, 145);
  EXPECT_GT(shadows, 145);
}

// Divisions by zero must not damage the model: it would never recover.
TEST(BackgroundModel, SurvivesUnusualParameters) {
  const KelSize size{5, 1};
  Image<uint8_t> frame(5, 1, 3), mask(5, 1), picture(5, 1, 3);
  for (const unsigned history : {0u, 1u, 100u}) {
    for (const int inUse : {0, 1, 3}) {
      KelFGMMModel model = ordinaryModel();
      model.historyFrames = history, model.gaussInUse = inUse, model.decayPrior = 0;
      const Memory memory(size, 3, model);
      for (int t = 0; t < 20; ++t) {
        frame.fill([&](int, int, int) { return t < 10 ? 50 + t % 3 * 60 : 80; });
        ASSERT_EQ(keliFGMMForeground_8u_C3R(frame.at(), frame.step, mask.at(), mask.step, size, memory.state, &model,
                                            t % 2 ? 1 : -1),
                  kelOk);
      }
      ASSERT_EQ(keliFGMMBackground_8u_C3R(picture.at(), picture.step, size, memory.state), kelOk);
      EXPECT_TRUE(test::same(frame, picture)) << "history " << history << ", in use " << inUse;
    }
  }
}

TEST(BackgroundModel, SizesAndArguments) {
  int bytes = 0;
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({1, 1}, 1, &bytes), kelOk);
  EXPECT_EQ(bytes, 640);
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({320, 240}, 5, &bytes), kelOk);
  EXPECT_EQ(bytes, 9293408);
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({0, 1}, 0, &bytes), kelErrSize);
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({1, 1}, 0, &bytes), kelErrBadArg);
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({3840, 2160}, 11, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(keliFGMMGetBufferSize_8u_C3R({INT32_MAX, INT32_MAX}, INT32_MAX, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(bytes, 9293408);

  KelFGMMModel model = ordinaryModel();
  const Memory memory({4, 3}, 4, model);
  EXPECT_EQ(keliFGMMInit_8u_C3R({3840, 2160}, 11, &model, memory.state), kelErrSizeTooLarge);
  uint8_t frame[60] = {}, mask[20];
  const auto update = [&](int step, KelSize size, const KelFGMMModel* m) {
    return keliFGMMForeground_8u_C3R(frame, step, mask, step, size, memory.state, m, -1);
  };
  EXPECT_EQ(update(0, {0, 0}, nullptr), kelErrStep);
  EXPECT_EQ(update(12, {0, 3}, nullptr), kelErrSize);
  EXPECT_EQ(update(12, {4, 4}, nullptr), kelErrSize);  // more pixels than there is room for
  EXPECT_EQ(update(4, {4, 2}, nullptr), kelOk);
  model.gaussInUse = 5;
  EXPECT_EQ(update(4, {4, 3}, &model), kelErrBadArg);
  model.gaussInUse = -1;
  EXPECT_EQ(update(4, {4, 3}, &model), kelErrBadArg);
}

}  // namespace
}  // namespace kel
