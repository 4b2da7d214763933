/*
 * Checks the image threshold kernels against a plain definition of their result. The template
 * check makes random images of many widths, works out the wanted elements with expected, and runs
 * a kernel twice, once into another image and once in place. The helpers checkClamp, checkReplace,
 * checkBoth and checkFixed fit the argument lists of the kernels to the one callback that check
 * calls. Inside check the wanted image is computed first and adjusted between the two runs, so the
 * order of the steps matters.
 */
#include "primitives/image_thresholds.h"

#include <algorithm>

#include "support/image.h"

namespace kel {
namespace {

using test::Image;

constexpr float kNaN = NAN;

// What becomes of x, from the definition: an element equal to its threshold stays, a NaN counts as below, and clamps
// bring it to the level.
enum Rule { kClamp, kReplace, kBoth };
// With the constants of channel 0 in check (level 100, value 7, low 40, valueBelow 1), kBoth turns
// 101 into 7, keeps 100 and 40, and turns 39 into 1. A NaN fails x == x and ends as valueBelow.
template <class T> T expected(Rule rule, T x, bool above, T level, T value, T low, T valueBelow) {
  if (rule == kBoth) return x > level ? value : x == x && x >= low ? x : valueBelow;
  if (rule == kClamp) return x == x ? above ? std::min(x, level) : std::max(x, level) : level;
  // The below side needs this: the next line replaces whatever is not greater than the level,
  // which would include an element equal to it.
  if (x == level) return x;
  return (above ? !(x > level) : x > level) ? x : value;
}

// Runs one kernel over odd widths, alignments, apart and in place; the constants differ for each channel.
template <Pixels P, class T, class Run> void check(Rule rule, bool above, Run run) {
  // AC4 has four channels in memory but only three take part, so its enumerator cannot serve as
  // the channel count as the others do.
  constexpr int channels = P == AC4 ? 4 : P, used = P == AC4 ? 3 : P;
  // In no channel does low exceed level. In channel 1 both are 50, so only 50 itself survives
  // kBoth there.
  const T level[] = {100, 50, 1, 120}, value[] = {7, 8, 9, 10}, low[] = {40, 50, 0, 100}, below[] = {1, 2, 3, 4};
  // Widths rise by one up to 8 and faster after that: 10, 12, 14, 16, 19 and so on to 38.
  for (int width = 1; width < 40; width += 1 + width / 8) {
    Image<T> src(width, 3, channels, {.gap = width % 3}), apart(width, 3, channels, {.shift = width % 7}),
        inPlace(width, 3, channels), result(width, 3, channels);
    src.randomize(uint32_t(width), std::is_signed_v<T> ? -128 : 0, 127);
    // Random data may miss equality, so one element is put exactly on its level. The special
    // floats go to rows 2 and 0 and cannot overwrite it.
    src.set(width / 2, 1, level[0]);
    if constexpr (std::is_floating_point_v<T>) src.set(width / 3, 2, kNaN), src.set(0, 0, -0.0f);
    // For AC4 the 99 must still stand in the fourth channel afterwards; result expects the same
    // number there.
    apart.fill([](int, int, int) { return 99; });
    inPlace.copyFrom(src);
    result.fill([&](int x, int y, int c) {
      return c < used ? expected(rule, src.get(x, y, c), above, level[c], value[c], low[c], below[c]) : T(99);
    });
    run(Rows<const T>(src.at(), src.step), Rows<T>(apart.at(), apart.step), src.size(), level, value, low, below);
    ASSERT_TRUE(test::same(result, apart)) << "width " << width;
    run(Rows<const T>(inPlace.at(), inPlace.step), Rows<T>(inPlace.at(), inPlace.step), src.size(), level, value, low,
        below);
    // In place, the fourth channel must keep what the source had, not 99. If all channels are
    // used, the loop ends at once and result serves as it is.
    for (int y = 0; used < channels && y < 3; ++y)
      for (int x = 0; x < width; ++x) result.set(x, y, 3, src.get(x, y, 3));
    ASSERT_TRUE(test::same(result, inPlace)) << "width " << width << ", in place";
  }
}

// Integers of one channel take their constants by value.
template <Pixels P, class T> Constant<T, P> pass(const T* constants) {
  // The choice has to be made at compile time, because a pointer and an element cannot both
  // convert to the return type.
  if constexpr (std::is_pointer_v<Constant<T, P>>)
    return constants;
  else
    return *constants;
}

template <Pixels P, class T, class Kernel> void checkClamp(Kernel& kernel) {
  for (const bool above : {false, true}) {
    // The trailing auto... swallows the constants that these kernels do not take, so check can
    // pass the same arguments to every callback.
    check<P, T>(kClamp, above, [&](auto src, auto dst, KelSize size, const T* level, auto...) {
      kernel(src, dst, size, pass<P>(level), above);
    });
  }
}
template <Pixels P, class T, class Kernel> void checkReplace(Kernel& kernel) {
  for (const bool above : {false, true}) {
    check<P, T>(kReplace, above, [&](auto src, auto dst, KelSize size, const T* level, const T* value, auto...) {
      kernel(src, dst, size, pass<P>(level), pass<P>(value), above);
    });
  }
}
template <Pixels P, class T, class Kernel> void checkBoth(Kernel& kernel) {
  // The flag is a mere filler, since expected settles kBoth before it looks at above.
  check<P, T>(kBoth, true,
              [&](auto src, auto dst, KelSize size, const T* level, const T* value, const T* low, const T* below) {
                kernel(src, dst, size, pass<P>(level), pass<P>(value), pass<P>(low), pass<P>(below));
              });
}
// The side is built into these kernels, so above only steers the expected result and must match
// the kernel given. With C4 the fourth channel is thresholded too, with level 120 and value 10.
template <class T, class Kernel> void checkFixed(bool above, Kernel& kernel) {
  check<C4, T>(kReplace, above, [&](auto src, auto dst, KelSize size, const T* level, const T* value, auto...) {
    kernel(src, dst, size, level, value);
  });
}

TEST(ImageThresholds, Clamp) {
  checkClamp<C1, uint8_t>(ThresholdKernel_8u_C1R);
  checkClamp<C3, uint8_t>(ThresholdKernel_8u_C3R);
  checkClamp<AC4, uint8_t>(ThresholdKernel_8u_AC4R);
  checkClamp<C1, uint16_t>(ThresholdKernel_16u_C1R);
  checkClamp<C3, uint16_t>(ThresholdKernel_16u_C3R);
  checkClamp<AC4, uint16_t>(ThresholdKernel_16u_AC4R);
  checkClamp<C1, int16_t>(ThresholdKernel_16s_C1R);
  checkClamp<C3, int16_t>(ThresholdKernel_16s_C3R);
  checkClamp<AC4, int16_t>(ThresholdKernel_16s_AC4R);
  checkClamp<C1, float>(ThresholdKernel_32f_C1R);
  checkClamp<C3, float>(ThresholdKernel_32f_C3R);
  checkClamp<AC4, float>(ThresholdKernel_32f_AC4R);

  // Read as above, a flag of 2 would lower the 9 to 5; read as below, it keeps the 9 and raises
  // the 1 to 5. Three levels suffice for AC4, and the step of 8 is one pixel of four 16-bit
  // channels in bytes.
  const uint16_t level[3] = {5, 5, 5};
  uint16_t pixel[4] = {9, 1, 5, 0};
  ThresholdKernel_16u_AC4R({pixel, 8}, {pixel, 8}, {1, 1}, level, 2);  // even: below
  EXPECT_EQ(pixel[0], 9);
  EXPECT_EQ(pixel[1], 5);
}

TEST(ImageThresholds, ReplaceOneSide) {
  checkReplace<C1, uint8_t>(ThresholdValueKernel_8u_C1R);
  checkReplace<C3, uint8_t>(ThresholdValueKernel_8u_C3R);
  checkReplace<AC4, uint8_t>(ThresholdValueKernel_8u_AC4R);
  checkReplace<C1, uint16_t>(ThresholdValueKernel_16u_C1R);
  checkReplace<C3, uint16_t>(ThresholdValueKernel_16u_C3R);
  checkReplace<AC4, uint16_t>(ThresholdValueKernel_16u_AC4R);
  checkReplace<C1, int16_t>(ThresholdValueKernel_16s_C1R);
  checkReplace<C3, int16_t>(ThresholdValueKernel_16s_C3R);
  checkReplace<AC4, int16_t>(ThresholdValueKernel_16s_AC4R);
  checkReplace<C1, float>(ThresholdValueKernel_32f_C1R);
  checkReplace<C3, float>(ThresholdValueKernel_32f_C3R);
  checkReplace<AC4, float>(ThresholdValueKernel_32f_AC4R);
  checkFixed<uint8_t>(true, ThresholdAboveValueKernel_8u_C4R);
  checkFixed<uint16_t>(true, ThresholdAboveValueKernel_16u_C4R);
  checkFixed<int16_t>(true, ThresholdAboveValueKernel_16s_C4R);
  checkFixed<float>(true, ThresholdAboveValueKernel_32f_C4R);
  checkFixed<uint8_t>(false, ThresholdBelowValueKernel_8u_C4R);
  checkFixed<uint16_t>(false, ThresholdBelowValueKernel_16u_C4R);
  checkFixed<int16_t>(false, ThresholdBelowValueKernel_16s_C4R);
  checkFixed<float>(false, ThresholdBelowValueKernel_32f_C4R);
}

TEST(ImageThresholds, ReplaceBothSides) {
  checkBoth<C1, uint8_t>(ThresholdAboveBelowKernel_8u_C1R);
  checkBoth<C3, uint8_t>(ThresholdAboveBelowKernel_8u_C3R);
  checkBoth<AC4, uint8_t>(ThresholdAboveBelowKernel_8u_AC4R);
  checkBoth<C1, uint16_t>(ThresholdAboveBelowKernel_16u_C1R);
  checkBoth<C3, uint16_t>(ThresholdAboveBelowKernel_16u_C3R);
  checkBoth<AC4, uint16_t>(ThresholdAboveBelowKernel_16u_AC4R);
  checkBoth<C1, int16_t>(ThresholdAboveBelowKernel_16s_C1R);
  checkBoth<C3, int16_t>(ThresholdAboveBelowKernel_16s_C3R);
  checkBoth<AC4, int16_t>(ThresholdAboveBelowKernel_16s_AC4R);
  checkBoth<C1, float>(ThresholdAboveBelowKernel_32f_C1R);
  checkBoth<C3, float>(ThresholdAboveBelowKernel_32f_C3R);
  checkBoth<AC4, float>(ThresholdAboveBelowKernel_32f_AC4R);
}

}  // namespace
}  // namespace kel
