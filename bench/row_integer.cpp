/*
 * Times the library's integer row filters with 1 to 31 equal taps: in one call for the image, in
 * one call per row, and beside a plain loop and a copy. Constructing a static IntegerRows object
 * registers all groups for one pixel type and channel count. The registered lambdas capture this,
 * so the object must stay alive and in place while they can run.
 */
#include <cmath>
#include <memory>
#include <vector>

#include "support.h"

using namespace kel;
using namespace kel::bench;

// Inside a row, tap by tap, so that the compiler can do several values at once.
template <int Channels, class T>
static void plainRow(const T* row, int width, const int16_t* taps, int n, int divisor, int16_t* out) {
  static int sums[1920 * 3];
  // Only positions where all taps lie inside the row: 1920 pixels and 31 taps leave 1890.
  const int count = (width - n + 1) * Channels;
  // The first tap assigns instead of adding, which discards the sums of the previous row.
  for (int x = 0; x < count; ++x) sums[x] = taps[0] * row[x];
  for (int k = 1; k < n; ++k) {
    for (int x = 0; x < count; ++x) sums[x] += taps[k] * row[x + k * Channels];
  }
  const float reciprocal = 1 / float(divisor);
  for (int x = 0; x < count; ++x) {
    // Clamping comes before the cast because converting an out-of-range float to int16_t is
    // undefined.
    out[x] = int16_t(std::nearbyint(std::clamp(float(sums[x]) * reciprocal, -32768.0f, 32767.0f)));
  }
}

template <class T, int Channels> struct IntegerRows {
  Frame<T> source{1920, 1080, Channels};
  Frame<int16_t> target{1920, 1080, Channels};
  std::vector<int16_t*> out;
  std::vector<uint8_t> buffer = std::vector<uint8_t>(60 * 31 + 144);

  template <class Run> IntegerRows(const std::string& type, Run run) {
    // With RING set in the environment, the output cycles through seven rows, so row 9 lands in
    // row 2 again.
    for (int y = 0; y < target.height; ++y) out.push_back(target.row(getenv("RING") ? y % 7 : y));
    for (const int n : {1, 2, 3, 5, 7, 9, 15, 31}) {
      for (const int tap : {2, 32767}) {
        if (tap > 2 && sizeof(T) == 1) continue;
      const auto taps = std::vector<int16_t>(size_t(n), int16_t(tap));
      // With taps of 2 this equals their sum, so the result is a mean. With taps of 32767 a flat
      // row of 3 gives about 49150, which plainRow clamps to 32767.
      const int divisor = 2 * n;
      const auto filter = [=, this](int y, int height) {
        const KelSize size{source.width, height};
        if constexpr (Channels == 1) {
          run(source.row(y), source.step, &out[size_t(y)], size, taps.data(), n, n / 2, 1, 0, divisor, buffer.data());
        } else {
          run(source.row(y), source.step, &out[size_t(y)], size, taps.data(), n, n / 2, 1, source.data(), divisor,
              buffer.data());
        }
      };
      Group(type + " rows, " + std::to_string(n) + (tap > 2 ? " large" : "") + " taps")
          .add("kelcv", [=, this] { filter(0, source.height); })
          .add("row by row",
               [=, this] {
                 for (int y = 0; y < source.height; ++y) filter(y, 1);
               })
          .add("plain loop",
               [=, this] {
                 for (int y = 0; y < source.height; ++y) {
                   plainRow<Channels>(source.row(y), source.width, taps.data(), n, divisor, out[size_t(y)]);
                 }
               })
          .add("copy", [=, this] { copy(source, target); });
      }
    }
  }
};

static IntegerRows<uint8_t, 1> bytes("8u16s C1", keliFilterRowBorderPipeline_8u16s_C1R);
static IntegerRows<uint8_t, 3> bytePixels("8u16s C3", keliFilterRowBorderPipeline_8u16s_C3R);
static IntegerRows<int16_t, 1> shorts("16s C1", keliFilterRowBorderPipeline_16s_C1R);
static IntegerRows<int16_t, 3> shortPixels("16s C3", keliFilterRowBorderPipeline_16s_C3R);
