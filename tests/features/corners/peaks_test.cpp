/*
 * Compares keliFindPeaks3x3 with a direct search of each pixel's neighbourhood. check draws an
 * image, lists the peaks row by row and runs find twice, once with room to spare and once with a
 * list that may be too short. find takes the capacity from the size of the vector it is given and
 * puts the peaks found in their place, so the vector has to be sized before each call.
 */
#include <algorithm>
#include <vector>

#include "kelcv/features.h"
#include "support/image.h"

namespace kel::features {
namespace {

using test::Buffer;
using test::Image;

template <class T>
KelResult find(const Image<T>& image, T threshold, std::vector<KelPoint>& peaks, KelNormKind norm, int margin) {
  int32_t bytes = 0, count = 0;
  // The float variant's size serves the integer search as well.
  EXPECT_EQ(keliFindPeaks3x3GetBufferSize_32f_C1R(image.width, &bytes), kelOk);
  const Buffer buffer(bytes, image.width % 64);
  const Buffer list(int64_t(peaks.size() * sizeof(KelPoint)));
  KelResult result;
  // Just the branch for T is compiled, since each function takes its own pixel and threshold type.
  if constexpr (std::is_same_v<T, float>)
    result = keliFindPeaks3x3_32f_C1R(image.at(), image.step, image.size(), threshold, list.as<KelPoint>(),
                                      int(peaks.size()), &count, norm, margin, buffer.data());
  else
    result = keliFindPeaks3x3_32s_C1R(image.at(), image.step, image.size(), threshold, list.as<KelPoint>(),
                                      int(peaks.size()), &count, norm, margin, buffer.data());
  peaks.assign(list.as<KelPoint>(), list.as<KelPoint>() + count);
  return result;
}

template <class T> void check(int width, int height, KelNormKind norm, int margin, uint32_t seed) {
  Image<T> image(width, height, 1, {.gap = 4, .atStart = seed % 2 == 0});
  image.randomize(seed, -3, 3);  // many equal neighbours
  // The threshold runs from -1 to 2. At -1 even a pixel of 0 passes, and it then counts as a
  // minimum that no neighbour may be below.
  const T threshold = T(seed % 4) - T(1);
  std::vector<KelPoint> expected;
  for (int y = margin; y < height - margin; ++y) {
    for (int x = margin; x < width - margin; ++x) {
      const T pixel = image.get(x, y);
      bool isPeak = std::abs(pixel) > threshold;
      for (int v = -1; v <= 1; ++v) {
        for (int u = -1; u <= 1; ++u) {
          // The L1 norm looks at the four direct neighbours and leaves out the diagonal ones.
          if (norm == kelNormL1 && u * v != 0) continue;
          const T other = image.get(x + u, y + v);
          // A positive pixel has to be a maximum and any other a minimum. Equal neighbours do no
          // harm, so on a plateau each pixel can be a peak.
          if (pixel > 0 ? other > pixel : other < pixel) isPeak = false;
        }
      }
      if (isPeak) expected.push_back({x, y});
    }
  }
  // A list that is too short still gives kelOk and holds the first peaks: of 10 expected ones, a
  // capacity of 6 keeps the first 6. The + 1 avoids a capacity of 0, which is refused.
  for (const size_t most : {expected.size() + 1, expected.size() / 2 + 1}) {
    std::vector<KelPoint> peaks(most);
    ASSERT_EQ(find(image, threshold, peaks, norm, margin), kelOk);
    ASSERT_EQ(peaks.size(), std::min(most, expected.size()));
    for (size_t i = 0; i < peaks.size(); ++i) {
      ASSERT_TRUE(peaks[i].x == expected[i].x && peaks[i].y == expected[i].y) << "peak " << i;
    }
  }
}

TEST(Peaks, EverySizeNormAndMargin) {
  uint32_t run = 0;
  for (int height = 2; height < 9; ++height) {
    for (int width = 2; width < 24; ++width) {
      // With a margin of half the width, say 2 of 4, no pixel is left to search; that is valid and
      // finds nothing.
      for (int margin = 1; margin <= std::min({width / 2, height / 2, 3}); ++margin) {
        for (const KelNormKind norm : {kelNormInf, kelNormL1}) {
          SCOPED_TRACE(testing::Message() << width << " x " << height << ", margin " << margin << ", norm " << norm);
          check<float>(width, height, norm, margin, ++run);
          check<int32_t>(width, height, norm, margin, run);
          if (HasFatalFailure()) return;
        }
      }
    }
  }
}

TEST(Peaks, ExtremeValues) {
  // The centre of a 3x3 image is the one candidate, as the margin of 1 excludes the rest.
  const auto isPeak = [](auto pixel, auto around, auto threshold) {
    Image<decltype(pixel)> image(3, 3);
    image.fill([&](int x, int y, int) { return x == 1 && y == 1 ? pixel : around; });
    std::vector<KelPoint> peaks(2);
    EXPECT_EQ(find(image, threshold, peaks, kelNormInf, 1), kelOk);
    return !peaks.empty();
  };
  EXPECT_FALSE(isPeak(INT32_MIN, 0, 0));  // its magnitude is no 32-bit number
  EXPECT_FALSE(isPeak(INT32_MIN, 0, INT32_MIN));
  // The magnitude is INT32_MAX here, just above the threshold.
  EXPECT_TRUE(isPeak(INT32_MIN + 1, 0, INT32_MAX - 1));
  EXPECT_FALSE(isPeak(INFINITY, 0.0f, 0.0f));
  // The difference of 1e-38 is below the smallest normal float, about 1.18e-38; the 2e-38 of the
  // next case is above it.
  EXPECT_TRUE(isPeak(1e-38f, 2e-38f, 0.0f));  // as good as equal
  EXPECT_FALSE(isPeak(1e-38f, 3e-38f, 0.0f));
}

TEST(Peaks, RefusesWhatItCannotDo) {
  int32_t pixels[64] = {}, count = 7;
  KelPoint peaks[4];
  uint8_t buffer[1024];
  // The source is null unless a row sets it. Unlike in the Harris functions, a step shorter than
  // the row is reported before one that is no multiple of 4: 31 gives kelErrStep, and it takes 35
  // to get kelErrStepMultiple.
  struct Call {
    KelResult expected;
    const int32_t* source = nullptr;
    KelSize size{8, 8};
    int step = 32, most = 4, norm = 0, margin = 1;
  };
  // In the order of the checks, each with a fault that is found later.
  const Call calls[] = {
      {.expected = kelErrNullPtr, .size = {8, 0}},
      {.expected = kelErrSize, .source = pixels, .size = {8, 0}, .step = 0},
      {.expected = kelErrSize, .source = pixels, .step = 0, .most = 0},
      {.expected = kelErrSize, .source = pixels, .step = 0, .margin = 0},
      {.expected = kelErrSize, .source = pixels, .size = {5, 8}, .step = 0, .margin = 3},
      {.expected = kelErrStep, .source = pixels, .step = 31, .norm = 2},
      {.expected = kelErrStep, .source = pixels, .step = -32},
      {.expected = kelErrStepMultiple, .source = pixels, .step = 35, .norm = 2},
      {.expected = kelErrBadArg, .source = pixels, .norm = 2},
  };
  for (const Call& c : calls) {
    EXPECT_EQ(keliFindPeaks3x3_32s_C1R(c.source, c.step, c.size, 0, peaks, c.most, &count, c.norm, c.margin, buffer),
              c.expected)
        << "call " << &c - calls;
  }
  // None of the refused calls has touched the count.
  EXPECT_EQ(count, 7);

  int32_t bytes = 7;
  EXPECT_EQ(keliFindPeaks3x3GetBufferSize_32s_C1R(0, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFindPeaks3x3GetBufferSize_32s_C1R(0, &bytes), kelErrSize);
  EXPECT_EQ(keliFindPeaks3x3GetBufferSize_32s_C1R(1 << 26, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(bytes, 7);
  EXPECT_EQ(keliFindPeaks3x3GetBufferSize_32s_C1R(1, &bytes), kelOk);
  EXPECT_EQ(bytes, 160);
}

}  // namespace
}  // namespace kel::features
