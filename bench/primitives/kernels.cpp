/*
 * Calls the library's inner kernels directly, without going through its image functions:
 * thresholds on whole frames, then conversions and square roots on a range of 1920 values. Scalar
 * loops and copies give the scale. The entries share a few static frames, and the range kernels
 * use just the first row.
 */
#include <cmath>

#include "core/square_root.h"
#include "primitives/convert.h"
#include "primitives/half_floats.h"
#include "primitives/image_thresholds.h"
#include "primitives/roots.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

static Frame<uint8_t> bytes, bytesOut, colours{1920, 1080, 3}, coloursOut{1920, 1080, 3};
static Frame<uint16_t> words, wordsOut;
static Frame<float> floats, floatsOut;

// Pair a frame's pixels with its step in the form the threshold kernels take; the two differ in
// whether the pixels may be written.
template <class T> Rows<const T> from(const Frame<T>& frame) { return {frame.data(), frame.step}; }
template <class T> Rows<T> to(const Frame<T>& frame) { return {frame.data(), frame.step}; }
// One level and one value for each of the three channels.
static const uint8_t levels[3] = {100, 120, 140}, values[3] = {1, 2, 3};

static Group threshold =
    Group("threshold 8u")
        .add("C1", [] { ThresholdValueKernel_8u_C1R(from(bytes), to(bytesOut), bytes.size(), 100, 1, true); })
        .add("copy", [] { copy(bytes, bytesOut); })
        .add("C3",
             [] { ThresholdValueKernel_8u_C3R(from(colours), to(coloursOut), colours.size(), levels, values, true); })
        .add("copy C3", [] { copy(colours, coloursOut); });

// Ranges as long as a row of a frame.
static constexpr int n = 1920;
// Frames of 16-bit words also serve as storage for half floats, so those entries read or write bit
// patterns, not numbers.
static Group conversions =
    Group("a row of 1920")
        .add("32f16u", [] { ConvertVectorKernel_32f16u(floats.data(), wordsOut.data(), n); })
        .add("16f32f", [] { ConvertVectorKernel_16f32f(words.data(), floatsOut.data(), n); })
        .add("32f16f", [] { ConvertVectorKernel_32f16f(floats.data(), wordsOut.data(), n, kelRoundNear); })
        .add("root 16u", [] { SqrtKernel_16u_Sfs(words.data(), wordsOut.data(), n, 0); })
        .add("root 16u, plain loop", [] {
          // Rounds to the nearest whole root: 65535 has 255.998 and gives 256, which uint16_t
          // still holds.
          for (int i = 0; i < n; ++i) wordsOut.data()[i] = uint16_t(std::lrint(std::sqrt(double(words.data()[i]))));
        });

// The root is a template parameter, so a lambda can be inlined into the loop and the loop
// vectorised. std::sqrt is overloaded and needs such a lambda to be passed.
template <class Root> static void plainRoots(Root root) {
  for (int i = 0; i < n; ++i) floatsOut.data()[i] = root(floats.data()[i]);
}
static Group squareRoot = Group("square root of 1920 floats")
                              .add("kelcv", [] { SqrtKernel_32f(floats.data(), floatsOut.data(), n); })
                              .add("exact roots", [] { plainRoots(ScalarSqrt_32f); })
                              .add("exact roots, vectorised", [] { plainRoots([](float x) { return std::sqrt(x); }); });
