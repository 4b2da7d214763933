/*
 * Checks the functions that prepare a Gaussian filter: the sizes they report, the kernels they
 * store and the arguments they refuse. Names ending in _L belong to the interface that counts in
 * 64 bits and fills a KelGaussianSpec; the other interface counts in 32 bits and puts a
 * KelGaussianLegacySpec in front, with taps of its own. A caller asks for the sizes, allocates
 * them and then initialises. The tests follow that order by hand: they take memory of the promised
 * size, shift it through the possible alignments and compare the stored header and weights with
 * plainKernel or with literal numbers.
 */
#include "filters/gaussian/gaussian_spec.h"

#include <cmath>
#include <vector>

#include "kelcv/filters.h"
#include "support/image.h"

namespace kel::filters {
namespace {

TEST(GaussianSpec, ReportsItsSizes) {
  int specSize = 0, bufferSize = 0;
  int64_t specSizeL = 0, bufferSizeL = 0;
  // 140 is 2 * 5 + 130. Half a kernel of 5 taps is 3 floats or 12 bytes, which leaves 128 bytes
  // for the header and the gap before the aligned weights.
  ASSERT_EQ(keliFilterGaussianGetSpecSize(5, kelType8u, 1, &specSize, &bufferSize), kelOk);
  EXPECT_EQ(specSize, 140);
  EXPECT_EQ(bufferSize, 64);
  ASSERT_EQ(keliFilterGaussianGetBufferSize_L({100, 1}, 5, kelType32f, kelBorderInMem, 1, &bufferSizeL), kelOk);
  EXPECT_EQ(bufferSizeL, 2812);

  // In the 32-bit interface the spec takes 10 * taps + 166 bytes for integers and 18 * taps + 162
  // for floats: 236 and 288 with 7 taps. Channels change the buffer but not the spec.
  const struct {
    KelDataKind type;
    int channels, specSize, bufferSize;
  } sizes[] = {
      {kelType8u, 1, 236, 5796},  {kelType8u, 3, 236, 15804},  {kelType16u, 1, 236, 4648}, {kelType16u, 3, 236, 23272},
      {kelType16s, 1, 236, 5848}, {kelType16s, 3, 236, 15616}, {kelType32f, 1, 288, 9032}, {kelType32f, 3, 288, 25480},
  };
  for (const auto& s : sizes) {
    ASSERT_EQ(keliFilterGaussianGetBufferSize({101, 4}, 7, s.type, s.channels, &specSize, &bufferSize), kelOk);
    EXPECT_EQ(specSize, s.specSize);
    EXPECT_EQ(bufferSize, s.bufferSize) << "type " << s.type << ", channels " << s.channels;
  }
  // Here the filters need more than the stages of the pipelines.
  ASSERT_EQ(keliFilterGaussianGetBufferSize({1000, 1}, 3, kelType16u, 1, &specSize, &bufferSize), kelOk);
  EXPECT_EQ(bufferSize, 16228);

  // What fails reports nothing, and what does not fit nothing smaller.
  specSize = bufferSize = 7, specSizeL = bufferSizeL = 7;
  EXPECT_EQ(keliFilterGaussianGetSpecSize(4, kelType8u, 1, &specSize, &bufferSize), kelErrBadArg);
  // INT32_MAX is odd, so it passes as a number of taps, and it is the doubled size that no longer
  // fits an int.
  EXPECT_EQ(keliFilterGaussianGetSpecSize(INT32_MAX, kelType8u, 1, &specSize, &bufferSize), kelErrSizeTooLarge);
  EXPECT_EQ(keliFilterGaussianGetBufferSize({INT32_MAX, 1}, 3, kelType8u, 1, &specSize, &bufferSize),
            kelErrSizeTooLarge);
  EXPECT_EQ(keliFilterGaussianGetBufferSize({1, 1}, INT32_MAX / 2, kelType32f, 1, &specSize, &bufferSize),
            kelErrSizeTooLarge);
  EXPECT_EQ(keliFilterGaussianGetBufferSize_L({INT64_MAX / 4, 1}, 3, kelType8u, kelBorderInMem, 1, &bufferSizeL),
            kelErrSizeTooLarge);
  EXPECT_EQ(specSize, 7);
  EXPECT_EQ(bufferSize, 7);
  EXPECT_EQ(bufferSizeL, 7);
  // The same number of taps succeeds here, because the size is counted in 64 bits.
  ASSERT_EQ(keliFilterGaussianGetSpecSize_L(INT32_MAX, kelType8u, 1, &specSizeL, &bufferSizeL), kelOk);
  EXPECT_EQ(specSizeL, 2ll * INT32_MAX + 130);
}

// exp(-d*d / (2*sigma*sigma)) for distances d from the outermost tap to the centre, divided by the sum of all taps.
// Every bit is promised: the outermost weights are added first, and in large kernels, where half a square is not always
// exact, most distances are scaled before they are squared.
std::vector<float> plainKernel(int taps, float sigma) {
  const int radius = taps / 2;
  const float scale = 1 / (sigma * sigma);
  // Holds radius + 1 weights, the outermost first and the centre last. For 3 taps and sigma 1 they
  // are exp(-0.5) = 0.6065 and 1; the sum 2 * 0.6065 + 1 = 2.2131 turns them into 0.2741 and
  // 0.4519.
  std::vector<float> kernel;
  float sum = 0;
  for (int d = radius; d > 0; --d) {
    const float x = float(d);
    // With 129 taps the radius is 64 and nothing is scaled first. With 131 it is 65, and 65 % 8 =
    // 1, so only d = 1 is squared first; with 203 it is 101, and the distances 1 to 5 are.
    const bool scaledFirst = radius > 64 && d > radius % 8;
    kernel.push_back(std::exp(scaledFirst ? -(x * scale) * (x / 2) : -(x * x / 2) * scale));
    sum += 2 * kernel.back();
  }
  kernel.push_back(1);
  const float reciprocal = 1 / (sum + 1);
  for (float& weight : kernel) weight *= reciprocal;
  return kernel;
}

TEST(GaussianSpec, HoldsItsKernelAtAnyAddress) {
  uint8_t unused;
  // Initialises a spec in the given memory, checks its header and returns the first weight. The
  // header is copied out because the spec may lie at an odd address.
  const auto kernel = [&](const test::Buffer& memory, int taps, float sigma) -> const float* {
    auto* const spec = memory.as<KelGaussianSpec>();
    EXPECT_EQ(keliFilterGaussianInit_L({1, 1}, taps, sigma, kelBorderInMem, kelType16u, 1, spec, &unused), kelOk);
    KelGaussianSpec header;
    std::memcpy(&header, spec, sizeof header);
    EXPECT_EQ(header.kernelSize, taps);
    EXPECT_EQ(header.alignment, 64);
    EXPECT_EQ(header.dataType, +kelType16u);
    EXPECT_EQ(header.zero, 0);
    auto* const weights = memory.data() + sizeof header;
    // The weights start at the first multiple of 64 at or behind the header. The negated address
    // modulo 64 is the gap: 48 if the address ends at 16, 0 if it is aligned already.
    return reinterpret_cast<const float*>(weights + (-reinterpret_cast<uintptr_t>(weights) & 63));
  };
  for (int shift = 0; shift < 64; ++shift) {
    for (const int taps : {3, 5, 129, 131, 203}) {
      const test::Buffer memory(2 * taps + 130, shift);
      const float sigma = float(taps) / float(4 + shift % 5);
      const float* const weights = kernel(memory, taps, sigma);
      const auto expected = plainKernel(taps, sigma);
      for (size_t k = 0; k < expected.size(); ++k) ASSERT_EQ(weights[k], expected[k]) << taps << " " << k;
    }
  }
  const test::Buffer memory(136);
  // exp(-50) is too small to change a float sum of 1, so the centre keeps the whole weight.
  EXPECT_EQ(kernel(memory, 3, 0.1f)[1], 1);
  // 1 / infinity makes the scale 0, so each tap weighs exp(0) = 1 before the division by 3.
  EXPECT_EQ(kernel(memory, 3, INFINITY)[0], 1.0f / 3);
  EXPECT_TRUE(std::isnan(kernel(memory, 3, NAN)[0]));
}

// These taps are rounded one by one and not corrected to a common sum: 1123 + 1851 + 1123 is 4097,
// although 12 fraction bits make 4096 stand for 1. A weight of 1 with 15 bits is 32768, which a
// signed tap can't hold, hence 32767 for kelType16s.
TEST(GaussianSpec, KeepsAllTapsForCallersOfThe32BitInterface) {
  uint8_t unused;
  const struct {
    KelDataKind type;
    int taps;
    float sigma;
    std::vector<int> expected;
  } kernels[] = {
      {kelType8u, 3, 1, {1123, 1851, 1123}},
      {kelType8u, 5, 1, {223, 1000, 1649, 1000, 223}},
      {kelType16s, 3, 0.1f, {0, 32767, 0}},
      {kelType16u, 3, 0.1f, {0, 32768, 0}},
  };
  for (int shift = 0; shift < 16; ++shift) {
    for (const auto& k : kernels) {
      const test::Buffer spec(10 * k.taps + 166, shift);
      ASSERT_EQ(keliFilterGaussianInit({1, 1}, k.taps, k.sigma, 0x51, k.type, 3, spec.data(), &unused), kelOk);
      KelGaussianLegacySpec header;
      std::memcpy(&header, spec.data(), sizeof header);
      EXPECT_EQ(header.kernelSize, k.taps);
      EXPECT_EQ(header.headerSize, 20);
      EXPECT_EQ(header.dataType, k.type);
      EXPECT_EQ(header.borderType, 0x51);
      EXPECT_EQ(header.fractionBits, k.type == kelType8u ? 12 : 15);
      // The taps start at the next multiple of 16 behind the 20 bytes of the header: at offset 32
      // for shift 0, and at offset 20 for shift 12.
      const uint8_t* const taps = spec.data() + 20 + (-(20 + shift) & 15);
      for (int i = 0; i < k.taps; ++i) {
        uint16_t tap;
        std::memcpy(&tap, taps + 2 * i, 2);
        EXPECT_EQ(tap, k.expected[size_t(i)]);
      }
    }

    // Floats stand four times each. At some addresses the last ones give way to the record behind them.
    const test::Buffer spec(18 * 3 + 162, shift);
    ASSERT_EQ(keliFilterGaussianInit({1, 1}, 3, 1, kelBorderInMem, kelType32f, 1, spec.data(), &unused), kelOk);
    const uint8_t* const taps = spec.data() + 20 + (-(20 + shift) & 15);
    // Twelve floats are 48 bytes, and the record behind them starts at offset 16 * 3 + 32 = 80.
    // With shift 13 the taps start at 35 and would end at 83, so the last float is overwritten;
    // the first eleven end at 79 at the latest.
    for (int i = 0; i < 11; ++i) {
      float tap;
      std::memcpy(&tap, taps + 4 * i, 4);
      EXPECT_NEAR(tap, i / 4 == 1 ? 0.4518628f : 0.2740686f, 1e-7f);
    }
    int kernelSize;
    std::memcpy(&kernelSize, spec.data() + 16 * 3 + 32, 4);
    EXPECT_EQ(kernelSize, 3);
  }
}

// What both interfaces refuse, in the order in which they find it; and what only one of them does.
TEST(GaussianSpec, ChecksItsArguments) {
  // Both buffers must start out with equal contents, since comparing them shows later that no
  // refused call has written to the spec.
  const test::Buffer spec(18 * 5 + 162, 0), untouched(18 * 5 + 162, 0);
  uint8_t buffer[64];
  // The defaults form a valid call, so each case names only what it spoils.
  struct Call {
    KelSize size{4, 4};
    int taps = 5;
    float sigma = 1;
    int border = kelBorderMirror;
    int type = kelType8u, channels = 1;
    bool spec = true, buffer = true;
  };
  const auto check = [&](const Call& c, KelResult expected, KelResult expectedL) {
    uint8_t* const pSpec = c.spec ? spec.data() : nullptr;
    uint8_t* const pBuffer = c.buffer ? buffer : nullptr;
    EXPECT_EQ(keliFilterGaussianInit(c.size, c.taps, c.sigma, c.border, c.type, c.channels, pSpec, pBuffer), expected);
    EXPECT_EQ(keliFilterGaussianInit_L({c.size.width, c.size.height}, c.taps, c.sigma, c.border, c.type, c.channels,
                                       reinterpret_cast<KelGaussianSpec*>(pSpec), pBuffer),
              expectedL);
  };
  const auto refuse = [&](const Call& c, KelResult expected) { check(c, expected, expected); };
  // Cases with two faults fix the order of the checks: pointers, size, taps, data type, channels,
  // sigma and at last the border.
  refuse({.size = {0, 4}, .spec = false}, kelErrNullPtr);
  refuse({.buffer = false}, kelErrNullPtr);
  refuse({.size = {4, 0}, .taps = 4}, kelErrSize);
  refuse({.taps = 4, .type = kelType32s}, kelErrBadArg);
  refuse({.taps = 1}, kelErrBadArg);
  refuse({.taps = -5}, kelErrBadArg);
  refuse({.type = kelType32s, .channels = 4}, kelErrDataType);
  refuse({.sigma = 0, .channels = 4}, kelErrNumChannels);
  refuse({.sigma = 0, .border = 2}, kelErrBadArg);
  refuse({.border = 18}, kelErrBorder);
  refuse({.border = 256 + kelBorderMirror}, kelErrBorder);
  ASSERT_EQ(std::memcmp(spec.data(), untouched.data(), 18 * 5 + 162), 0) << "a refused kernel was stored";
  // These calls may store a kernel, so they have to come after the comparison above.
  check({.sigma = NAN}, kelErrBadArg, kelOk);
  check({.border = 247}, kelErrBorder, kelOk);
  check({.border = 241}, kelOk, kelOk);

  // The sizes are preset to 7, which shows whether a refused query has written anything.
  const auto query = [&](KelSize size, int taps, int type, int channels, KelResult expected) {
    int specSize = 7, bufferSize = 7;
    int64_t bufferSizeL = 7;
    EXPECT_EQ(keliFilterGaussianGetBufferSize(size, taps, type, channels, &specSize, &bufferSize), expected);
    EXPECT_EQ(keliFilterGaussianGetBufferSize_L({size.width, size.height}, taps, type, 1, channels, &bufferSizeL),
              expected);
    EXPECT_TRUE(specSize == 7 && bufferSize == 7 && bufferSizeL == 7) << "a size was written with an error";
  };
  query({0, 1}, 4, kelType8u, 1, kelErrSize);
  query({1, 1}, 4, kelType32s, 1, kelErrBadArg);
  query({1, 1}, -5, kelType8u, 1, kelErrBadArg);
  query({1, 1}, 5, kelType32s, 2, kelErrDataType);
  query({1, 1}, 5, kelType8u, 2, kelErrNumChannels);
  int size;
  int64_t sizeL;
  EXPECT_EQ(keliFilterGaussianGetBufferSize({0, 1}, 5, kelType8u, 1, &size, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFilterGaussianGetBufferSize_L({0, 1}, 5, kelType8u, 1, 1, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliFilterGaussianGetBufferSize_L({1, 1}, 5, kelType8u, 18, 1, &sizeL), kelErrBorder);
  EXPECT_EQ(keliFilterGaussianGetSpecSize(4, kelType8u, 1, nullptr, &size), kelErrNullPtr);
  // One variable can serve as both outputs, as nothing is written when the taps are refused.
  EXPECT_EQ(keliFilterGaussianGetSpecSize_L(4, kelType32s, 1, &sizeL, &sizeL), kelErrBadArg);
}

}  // namespace
}  // namespace kel::filters
