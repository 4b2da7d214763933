/*
 * Checks generated Sobel kernels against the coefficients of (z - 1)^order * (z + 1)^(size - 1 -
 * order), multiplied out in 64-bit integers, and checks which sizes and orders are refused.
 */
#include <vector>

#include "kelcv.h"
#include "support/image.h"

namespace kel::filters {
namespace {

TEST(SobelKernels, ProductsOfSumsAndDifferences) {
  for (int size = 1; size < 30; size += 2) {
    for (int order = 0; order < size; ++order) {
      std::vector<int64_t> expected{1};
      for (int i = 1; i < size; ++i) {  // times z + 1 or z - 1
        expected.push_back(0);
        // Downwards, so that expected[j - 1] is still the old coefficient. Size 3, order 1 goes
        // from {1} to {-1, 1} to {-1, 0, 1}.
        for (size_t j = expected.size(); j-- > 0;) {
          const int64_t lower = j > 0 ? expected[j - 1] : 0;
          expected[j] = i <= order ? lower - expected[j] : lower + expected[j];
        }
      }
      for (const int sign : {-1, 0, 1}) {
        std::vector<int16_t> shorts(size_t(size), 99);
        std::vector<float> floats(size_t(size), 99);
        ASSERT_EQ(keliGenSobelKernel_16s(shorts.data(), size, order, sign), kelOk);
        ASSERT_EQ(keliGenSobelKernel_32f(floats.data(), size, order, sign), kelOk);
        for (size_t j = 0; j < size_t(size); ++j) {
          const int64_t tap = sign < 0 ? -expected[j] : expected[j];
          // 16-bit taps wrap around: the middle one of size 19, order 0 is 48620 and is stored as
          // -16916.
          ASSERT_EQ(shorts[j], int16_t(tap)) << size << ", order " << order;
          // Exact for as long as 24 bits hold what it is made of.
          ASSERT_TRUE(size > 23 || floats[j] == float(tap)) << size << ", order " << order;
        }
      }
    }
  }
  float taps[3];
  keliGenSobelKernel_32f(taps, 3, 1, -1);
  // The middle tap is zero and has to be negated as well, which == cannot tell.
  EXPECT_TRUE(std::signbit(taps[1]));
}

TEST(SobelKernels, Checks) {
  int16_t tap = 7;
  EXPECT_EQ(keliGenSobelKernel_16s(nullptr, 2, 0, 1), kelErrNullPtr);
  // Sizes have to be odd and positive, orders from 0 to size - 1.
  for (const auto& [size, order] : {std::pair{0, 0}, {-1, 0}, {2, 0}, {1, 1}, {3, -1}, {3, 3}}) {
    EXPECT_EQ(keliGenSobelKernel_16s(&tap, size, order, 1), kelErrSize);
  }
  EXPECT_EQ(tap, 7);
}

}  // namespace
}  // namespace kel::filters
