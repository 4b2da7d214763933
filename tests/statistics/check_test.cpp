// Which of several faults in its arguments a call reports.
#include "kelcv.h"
#include "support/image.h"

namespace kel::statistics {
namespace {

TEST(Check, FirstFaultDecides) {
  alignas(4) uint8_t bytes[64] = {}, mask[8] = {};
  const auto* words = reinterpret_cast<const uint16_t*>(bytes);
  const auto* floats = reinterpret_cast<const float*>(bytes);
  const KelSize two{2, 2}, none{2, 0};
  double mean = -1;
  float low = -1;

  // Pointers, size, steps, channel.
  EXPECT_EQ(keliMean_8u_C3CMR(nullptr, 0, mask, 0, none, 0, &mean), kelErrNullPtr);
  EXPECT_EQ(keliMean_8u_C3CMR(bytes, 0, nullptr, 0, none, 0, &mean), kelErrNullPtr);
  EXPECT_EQ(keliMean_8u_C3CMR(bytes, 0, mask, 0, none, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliMean_8u_C3CMR(bytes, 0, mask, 0, none, 0, &mean), kelErrSize);
  EXPECT_EQ(keliMean_8u_C3CMR(bytes, 5, mask, 2, two, 0, &mean), kelErrStep);
  EXPECT_EQ(keliMean_8u_C3CMR(bytes, 7, mask, 1, two, 0, &mean), kelErrStep);
  for (const int channel : {-1, 0, 4}) {
    EXPECT_EQ(keliMean_8u_C3CMR(bytes, 7, mask, 2, two, channel, &mean), kelErrChannelOfInterest);
  }
  EXPECT_EQ(keliMean_StdDev_8u_C1R(bytes, -2, two, &mean, nullptr), kelErrStep);

  // A step that splits elements, and a mask's step too short: 16-bit means alone look at the former first.
  EXPECT_EQ(keliMean_16u_C1MR(words, 5, mask, 1, two, &mean), kelErrStepMultiple);
  EXPECT_EQ(keliMean_StdDev_16u_C3CMR(words, 13, mask, 1, two, 1, &mean, nullptr), kelErrStepMultiple);
  EXPECT_EQ(keliMean_16u_C1MR(words, 6, mask, 1, two, &mean), kelErrStep);
  EXPECT_EQ(keliMean_32f_C1MR(floats, 10, mask, 1, two, &mean), kelErrStep);
  EXPECT_EQ(keliMean_StdDev_32f_C1MR(floats, 10, mask, 2, two, &mean, nullptr), kelErrStepMultiple);
  EXPECT_EQ(keliMinMaxIndx_16u_C1MR(words, 5, mask, 1, two, &low, nullptr, nullptr, nullptr), kelErrStep);
  EXPECT_EQ(keliMinMaxIndx_16u_C1MR(words, 5, mask, 2, two, &low, nullptr, nullptr, nullptr), kelErrStepMultiple);

  // Rows of 2^32 bytes and more must not pass for short ones.
  EXPECT_EQ(keliMean_StdDev_32f_C1R(floats, 16, {1 << 30, 1}, &mean, nullptr), kelErrStep);
  EXPECT_EQ(keliMinMaxIndx_8u_C3CR(bytes, 16, {1431655766, 1}, 1, &low, nullptr, nullptr, nullptr), kelErrStep);

  EXPECT_EQ(mean, -1);
  EXPECT_EQ(low, -1);
}

}  // namespace
}  // namespace kel::statistics
