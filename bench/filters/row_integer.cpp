/*
 * Times row filters with 16-bit taps and 16-bit results, on one and three channels, for the frame
 * at once and row by row, beside a scalar loop and a copy. Each static object at the end pairs a
 * pixel type and channel count with a library function; its constructor builds a group per kernel
 * length, and the closures keep pointing into that object.
 */
#include <cmath>
#include <vector>

#include "support.h"

using namespace kel;
using namespace kel::bench;

// Inside a row, tap by tap, so that the compiler can do several values at once. Pixel by pixel takes longer.
template <int Channels, class T>
static void plainRow(const T* row, int width, const std::vector<int16_t>& taps, int divisor, int16_t* out) {
  // Room for 1920 pixels of three channels. Calls of one instantiation share it, so they must not
  // overlap in time.
  static int sums[1920 * 3];
  const int n = int(taps.size()), count = (width - n + 1) * Channels;
  for (int x = 0; x < count; ++x) sums[x] = taps[0] * row[x];
  for (int k = 1; k < n; ++k) {
    // Steps of Channels stay within one channel: with three channels, element 4 and k = 2 meet
    // element 10.
    for (int x = 0; x < count; ++x) sums[x] += taps[size_t(k)] * row[x + k * Channels];
  }
  const float reciprocal = 1 / float(divisor);
  for (int x = 0; x < count; ++x) {
    // Clamping comes before the conversion, which is undefined for floats outside int16_t. In the
    // default rounding mode ties go to the even number, so a sum of 40 over 16 is 2.5 and gives 2.
    out[x] = int16_t(std::nearbyint(std::clamp(float(sums[x]) * reciprocal, -32768.0f, 32767.0f)));
  }
}

template <class T, int Channels> struct IntegerRows {
  Frame<T> source{1920, 1080, Channels};
  Frame<int16_t> target{1920, 1080, Channels};
  std::vector<int16_t*> out;
  uint8_t buffer[60 * 31 + 144];

  // With large taps, sums of 16-bit pixels are those of floats.
  template <class Filter> IntegerRows(const std::string& type, Filter filter, int16_t tap = 2) {
    for (int y = 0; y < target.height; ++y) out.push_back(target.row(y));
    for (const int n : {1, 2, 3, 5, 7, 15, 31}) {
      // This vector ends with the round of the loop, so the closures carry copies of it.
      const auto taps = std::vector<int16_t>(size_t(n), tap);
      const int divisor = 16;  // of colours, small sums are exact then
      const auto run = [=, this](int y, int height) {
        // The one-channel functions take the border value as a number, the others as a pointer, so
        // the return type has to depend on Channels.
        const auto value = [&] {
          if constexpr (Channels == 1)
            return T(0);
          else
            return source.data();
        };
        // The first source row and the first entry of the output list must move together; a height
        // of 1 then filters row y alone.
        filter(source.row(y), source.step, &out[size_t(y)], {source.width, height}, taps.data(), n, n / 2,
               kelBorderReplicate, value(), divisor, buffer);
      };
      Group(type + " rows, " + std::to_string(n) + " taps")
          .add("kelcv", [=, this] { run(0, source.height); })
          .add("kelcv row by row",
               [=, this] {
                 for (int y = 0; y < source.height; ++y) run(y, 1);
               })
          .add("plain loop",
               [=, this] {
                 for (int y = 0; y < source.height; ++y) {
                   plainRow<Channels>(source.row(y), source.width, taps, divisor, out[size_t(y)]);
                 }
               })
          .add("copy", [=, this] { copy(source, target); });
    }
  }
};

static IntegerRows<uint8_t, 1> bytes("8u16s C1", keliFilterRowBorderPipeline_8u16s_C1R);
static IntegerRows<uint8_t, 3> bytePixels("8u16s C3", keliFilterRowBorderPipeline_8u16s_C3R);
static IntegerRows<int16_t, 1> shorts("16s C1", keliFilterRowBorderPipeline_16s_C1R);
static IntegerRows<int16_t, 1> largeTaps("16s C1, large taps,", keliFilterRowBorderPipeline_16s_C1R, 32767);
static IntegerRows<int16_t, 3> shortPixels("16s C3", keliFilterRowBorderPipeline_16s_C3R);
static IntegerRows<int16_t, 3> largeTapPixels("16s C3, large taps,", keliFilterRowBorderPipeline_16s_C3R, 32767);
