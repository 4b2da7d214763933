/*
 * Tests the vector conversion kernels against a definition worked out in double, which holds every
 * source value used here exactly. check() runs one kernel over many lengths with values at and
 * beyond the target's limits. Its threeOfFour form is for the AC4 kernels, which must leave each
 * fourth element alone. A last test shows that rounding follows the caller's mode.
 */
#include "primitives/convert.h"

#include <xmmintrin.h>

#include <vector>

#include "support/image.h"

namespace kel {
namespace {

// Every length up to a few blocks, at odd addresses, against the definition in double precision.
template <class Src, class Dst> void check(void (*convert)(const Src*, Dst*, int64_t), bool threeOfFour = false) {
  // These fit every source type; the branches below add limits, ties and NaN. 16777217 is 2^24 +
  // 1, which a float cannot hold, so converting it must round.
  std::vector<Src> values{0, 1, 2, 5, 127, 126, 100, 3};
  if constexpr (sizeof(Src) == 4 && std::is_integral_v<Src>)
    values.insert(values.end(), {-1, 128, 255, 256, -128, -129, 16777217, INT32_MIN, INT32_MAX});
  else if constexpr (std::is_same_v<Src, float>)
    values.insert(values.end(), {2.5f, 3.5f, -3, 70000, 65534.5f, 65535.6f, NAN, INFINITY, -INFINITY});
  else
    values.insert(values.end(), {std::numeric_limits<Src>::min(), std::numeric_limits<Src>::max()});
  const size_t cases = values.size();
  for (size_t i = 0; values.size() < 180; ++i) values.push_back(Src(values[i % cases]));

  // Lengths for AC4 kernels stay multiples of 4: 4, 16, 28 and so on. Others go 1 to 9 one by one,
  // then in growing steps.
  for (int n = threeOfFour ? 4 : 1; n <= 180; n += threeOfFour ? 12 : 1 + n / 9) {
    test::Image<Dst> out(n, 1, 1, {.shift = n % 7}), expected(n, 1);
    out.fill([](int, int, int) { return 99; });
    // Takes the last n values, so the starting address moves with the length.
    const Src* from = values.data() + values.size() - size_t(n);
    convert(from, out.at(), n);
    expected.fill([&](int x, int, int) {
      const double value = double(from[x]);
      if (threeOfFour && x % 4 == 3) return Dst(99);
      if constexpr (std::is_integral_v<Dst>) {
        const double low = std::numeric_limits<Dst>::min(), high = std::numeric_limits<Dst>::max();
        // NaN gives the highest value. Others are rounded, ties to even, then clamped: for
        // uint16_t, 2.5 gives 2, 3.5 gives 4, -3 gives 0 and 70000 gives 65535.
        return Dst(value != value ? high : std::clamp(std::nearbyint(value), low, high));
      } else {
        return Dst(value);
      }
    });
    ASSERT_TRUE(test::same(expected, out)) << n;
  }
}

TEST(Convert, SaturatesAndRounds) {
  check(ConvertVectorKernel_32s8s);
  check(ConvertVectorKernel_32s8u);
  check(ConvertVectorKernel_8s32s);
  check(ConvertVectorKernel_8u32s);
  check(ConvertVectorKernel_32f16u);
  check(ConvertVectorKernel_8s32f);
  check(ConvertVectorKernel_8u32f);
  check(ConvertVectorKernel_16s32f);
  check(ConvertVectorKernel_16u32f);
  check(ConvertVectorKernel_32s64f);
  check(ConvertVectorKernel_32s32f);
}

TEST(Convert, LeavesTheFourthChannel) {
  check(ConvertVectorKernel_32s8s_AC4, true);
  check(ConvertVectorKernel_32s8u_AC4, true);
  check(ConvertVectorKernel_8s32s_AC4, true);
  check(ConvertVectorKernel_8u32s_AC4, true);
  check(ConvertVectorKernel_32f16u_AC4, true);
}

TEST(Convert, RoundsAsTheCallerDoes) {
  const unsigned before = _mm_getcsr();
  // Toward zero sets both rounding bits, so or-ing works whatever the mode was.
  _mm_setcsr(before | _MM_ROUND_TOWARD_ZERO);
  const float value = 2.7f;
  uint16_t rounded;
  ConvertVectorKernel_32f16u(&value, &rounded, 1);
  _mm_setcsr(before);
  // Rounding to nearest would give 3.
  EXPECT_EQ(rounded, 2);
}

}  // namespace
}  // namespace kel
