/*
 * Times how a thousand points are tracked through image pyramids, by the library and by a plain
 * Lucas-Kanade loop, for 8-bit, 16-bit and float pixels. Constructing the global `trackers` calls
 * `add` once for each pixel type, before main runs. Each call builds two pyramids of one formula,
 * the second shifted, and registers both contenders. They read the same pyramids and starting
 * points and write to the same `to`, so they must not run at the same time.
 */
#include <cmath>
#include <vector>

#include "support.h"

using namespace kel::bench;

// A thousand points of a scene that moved by a few pixels, at four levels; no window leaves the image.
constexpr int kWindow = 21, kLevels = 4, kSteps = 10;
constexpr float kShortest = 0.03f;

// `record` points into the vectors beside it, so they must not grow once it is filled, and a copy
// would still point into the original.
template <class T> struct Pyramid {
  std::vector<Frame<T>*> levels;
  std::vector<uint8_t*> images;
  std::vector<KelSize> sizes;
  std::vector<double> rates;
  std::vector<int32_t> steps;
  KelPyramid record;

  // Each level samples the formula at full-size coordinates instead of shrinking the level below.
  // A shift of 4.6 is thus 4.6 / 8 = 0.575 pixels at level 3.
  Pyramid(float dx, float dy) {
    for (int k = 0; k < kLevels; ++k) {
      levels.push_back(new Frame<T>(1920 >> k, 1080 >> k));
      const float scale = float(1 << k);
      for (int v = 0; v < levels[k]->height; ++v) {
        for (int u = 0; u < levels[k]->width; ++u) {
          const float x = float(u) * scale + dx, y = float(v) * scale + dy;
          // The waves add up to at most 50 + 40 + 30 = 120 either way, so values stay within 0 to
          // 240 and fit 8 bits.
          levels[k]->row(v)[u] = T(120 + 50 * std::sin(x * 0.19f + 0.03f * y) * std::cos(y * 0.17f) +
                                   40 * std::sin(0.11f * x - 0.13f * y) + 30 * std::sin(0.037f * y + 0.029f * x));
        }
      }
      images.push_back(reinterpret_cast<uint8_t*>(levels[k]->data()));
      sizes.push_back(levels[k]->size());
      rates.push_back(1 / scale);
      steps.push_back(levels[k]->step);
    }
    record = {images.data(), sizes.data(), rates.data(), steps.data(), nullptr, kLevels - 1};
  }
};

// A grid of 40 x 25 points, from (140.3, 140.8) to about (1766.6, 916).
static std::vector<KelPoint32f> points() {
  std::vector<KelPoint32f> points;
  for (int i = 0; i < 1000; ++i) points.push_back({140.3f + float(i % 40) * 41.7f, 140.8f + float(i / 40) * 32.3f});
  return points;
}

// Slopes once for each point and level; then one pass over the window for each step.
template <class T> static KelPoint32f plainFollow(const Pyramid<T>& first, const Pyramid<T>& second, KelPoint32f from) {
  constexpr int n = kWindow, m = n + 2;
  float pixels[m * m], gx[n * n], gy[n * n];
  // Bilinear: the whole patch shares one fraction, so four weights do for all of it. It reads one
  // row and column beyond `count`, and int() rounds down only while x and y are not negative.
  const auto sample = [](const Frame<T>& image, float x, float y, int count, float* out) {
    const int u = int(x), v = int(y);
    const float a = x - float(u), b = y - float(v);
    const float w00 = (1 - a) * (1 - b), w01 = a * (1 - b), w10 = (1 - a) * b, w11 = a * b;
    for (int j = 0; j < count; ++j) {
      const T *top = image.row(v + j) + u, *bottom = image.row(v + j + 1) + u;
      for (int i = 0; i < count; ++i) {
        out[j * count + i] = w00 * top[i] + w01 * top[i + 1] + w10 * bottom[i] + w11 * bottom[i + 1];
      }
    }
  };
  float x = from.x, y = from.y;
  for (int k = kLevels - 1; k >= 0; --k) {
    const float scale = 1.0f / float(1 << k);
    x *= scale, y *= scale;
    // The patch is one pixel wider on each side than the window, for the slopes; hence the + 1 on
    // both indices where `d` is taken.
    sample(*first.levels[k], from.x * scale - m / 2, from.y * scale - m / 2, m, pixels);
    float xx = 0, xy = 0, yy = 0;
    for (int j = 0; j < n; ++j) {
      for (int i = 0; i < n; ++i) {
        const float *top = pixels + j * m + i, *middle = top + m, *bottom = middle + m;
        // A ramp of 1 per pixel gives (3 * (2 + 2) + 10 * 2) / 32 = 1.
        const float dx = (3 * (top[2] - top[0] + bottom[2] - bottom[0]) + 10 * (middle[2] - middle[0])) / 32;
        const float dy = (3 * (bottom[0] - top[0] + bottom[2] - top[2]) + 10 * (bottom[1] - top[1])) / 32;
        gx[j * n + i] = dx, gy[j * n + i] = dy;
        xx += dx * dx, xy += dx * dy, yy += dy * dy;
      }
    }
    const float determinant = xx * yy - xy * xy;
    for (int step = 0; step < kSteps; ++step) {
      float window[n * n], bx = 0, by = 0;
      sample(*second.levels[k], x - n / 2, y - n / 2, n, window);
      for (int j = 0; j < n; ++j) {
        for (int i = 0; i < n; ++i) {
          const float d = pixels[(j + 1) * m + i + 1] - window[j * n + i];
          bx += gx[j * n + i] * d, by += gy[j * n + i] * d;
        }
      }
      const float dx = (yy * bx - xy * by) / determinant, dy = (xx * by - xy * bx) / determinant;
      x += dx, y += dy;
      // Tested after the move, so the last short step still counts.
      if (dx * dx + dy * dy < kShortest * kShortest) break;
    }
    x /= scale, y /= scale;
  }
  return {x, y};
}

template <class T, class Init, class Track>
static void add(const char* name, KelDataKind type, Init init, Track track) {
  // Static, because the benchmarks run after this function has returned.
  static const Pyramid<T> first(0, 0), second(4.6f, -3.7f);
  static std::vector<KelPoint32f> from = points(), to = from;
  static std::vector<int8_t> status(from.size());
  static std::vector<float> error(from.size());
  int32_t bytes;
  keliOpticalFlowPyrLKGetSize(kWindow, {1920, 1080}, type, 0, &bytes);
  static std::vector<uint8_t> memory(bytes);
  static KelOptFlowPyrLKState* state;
  init(&state, {1920, 1080}, kWindow, 0, memory.data());
  Group(std::string("1000 points ") + name)
      .add("kelcv",
           [=] {
             // Undoes the previous run, so that each starts from the unmoved points, as
             // plainFollow does.
             to = from;
             track(&first.record, &second.record, from.data(), to.data(), status.data(), error.data(), 1000, kWindow,
                   kLevels - 1, kSteps, kShortest, state);
           })
      .add("plain loop", [] {
        for (size_t i = 0; i < from.size(); ++i) to[i] = plainFollow(first, second, from[i]);
      });
}

static struct Trackers {
  Trackers() {
    // The type, the kind and both functions must agree: images are passed as bytes, so the
    // compiler can't notice a mismatch.
    add<uint8_t>("8u", kelType8u, keliOpticalFlowPyrLKInit_8u_C1R, keliOpticalFlowPyrLK_8u_C1R);
    add<uint16_t>("16u", kelType16u, keliOpticalFlowPyrLKInit_16u_C1R, keliOpticalFlowPyrLK_16u_C1R);
    add<float>("32f", kelType32f, keliOpticalFlowPyrLKInit_32f_C1R, keliOpticalFlowPyrLK_32f_C1R);
  }
} trackers;
