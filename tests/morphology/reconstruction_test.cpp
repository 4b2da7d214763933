/*
 * Checks reconstruction, which spreads the marker's values from pixel to pixel as far as the mask
 * allows and writes the result over the marker. `check` sends random images and mazes through a
 * library function and through `plainReconstruction`, which repeats whole passes until nothing
 * changes. Since the marker is overwritten, the expected image has to be copied from it before the
 * call. Separate tests give floats with NaN, zeros of both signs and subnormal numbers, and pin
 * buffer sizes and the order of refusals.
 */
#include <pmmintrin.h>

#include <algorithm>

#include "kelcv/reconstruction.h"
#include "support/image.h"

namespace kel::morphology {
namespace {

using test::Image;

template <class T> using Reconstruct = KelResult(const T*, int, T*, int, KelSize, uint8_t*, KelNormKind);

int bufferSize(KelSize size, KelDataKind type) {
  int bytes = -1;
  // EXPECT, because ASSERT can't be used in a function that returns a value. If the call fails
  // without writing, -1 is returned.
  EXPECT_EQ(keliMorphReconstructGetBufferSize(size, type, 1, &bytes), kelOk);
  return bytes;
}

// Every pixel takes the best value around it that the mask allows, again and again. Erosion is the same with
// the values turned round.
template <class T> void plainReconstruction(const Image<T>& mask, Image<T>& marker, bool erode, bool diagonals) {
  const auto better = [=](T a, T b) { return erode ? std::min(a, b) : std::max(a, b); };
  const auto limited = [=](T a, T limit) { return erode ? std::max(a, limit) : std::min(a, limit); };
  marker.fill([&](int x, int y, int) { return limited(marker.get(x, y), mask.get(x, y)); });
  // Pixels are updated in place, so a value can cross the image in one pass. In a dilation the
  // marker 5 0 0 under the mask 9 3 9 becomes 5 3 3: the 3 holds back what comes after it. The
  // second pass changes nothing and ends the loop. A NaN that stays would keep it running, as it
  // differs from itself.
  for (bool changed = true; changed;) {
    changed = false;
    for (int y = 0; y < marker.height; ++y) {
      for (int x = 0; x < marker.width; ++x) {
        T value = marker.get(x, y);
        for (int v = std::max(y - 1, 0); v <= std::min(y + 1, marker.height - 1); ++v) {
          for (int u = std::max(x - 1, 0); u <= std::min(x + 1, marker.width - 1); ++u) {
            // Without diagonals only the pixel itself and its neighbours in the same row or column
            // count.
            if (diagonals || u == x || v == y) value = better(value, marker.get(u, v));
          }
        }
        value = limited(value, mask.get(x, y));
        changed |= value != marker.get(x, y);
        marker.set(x, y, value);
      }
    }
  }
}

// Walls with few gaps, so that the way to a pixel winds up and down and back and forth.
bool isWall(int x, int y) { return y % 3 == 1 ? x % 17 != y * 5 % 17 : y % 3 == 2 && x % 23 == 11; }

template <class T> void check(Reconstruct<T>* run, bool erode, KelDataKind type) {
  // Widths just below, at and just above multiples of 16 are among these, and single rows and
  // columns.
  constexpr int sizes[][2] = {{1, 1},  {1, 9},  {2, 7},  {3, 6},   {4, 4},   {9, 1},   {15, 9},
                              {16, 5}, {17, 9}, {31, 8}, {33, 20}, {64, 31}, {101, 40}};
  for (const auto& [width, height] : sizes) {
    for (const int levels : {3, 250}) {
      for (const bool maze : {false, true}) {
        for (const KelNormKind norm : {kelNormInf, kelNormL1}) {
          const bool shifted = width % 2;
          // Mask and marker have different gaps, so taking one's step for the other's shows.
          Image<T> mask(width, height, 1, {.gap = shifted ? 3 * int(sizeof(T)) : 0, .shift = shifted});
          Image<T> marker(width, height, 1, {.gap = int(sizeof(T)), .shift = shifted});
          Image<T> expected(width, height);
          mask.randomize(uint32_t(width + levels), 1, levels + 1);
          marker.randomize(uint32_t(height + levels), 1, levels + 1);
          if (maze) {
            // Only the corner of the marker starts high, and has to find its way through the gaps.
            // For dilation the ways are 198 to 200 and the walls 1; for erosion the ways are 1 and
            // the walls 200. There the remainder by `high` is 0, which keeps unsigned values from
            // falling below 1.
            const int high = erode ? 1 : 200, low = erode ? 200 : 1;
            mask.fill([&](int x, int y, int) { return isWall(x, y) ? low : high - (x + y) % 3 % (high); });
            marker.fill([&](int x, int y, int) { return x + y == 0 ? high : low; });
          }
          expected.copyFrom(marker);
          plainReconstruction(mask, expected, erode, norm == kelNormInf);
          test::Buffer buffer(bufferSize(mask.size(), type), width % 64);
          ASSERT_EQ(run(mask.at(), mask.step, marker.at(), marker.step, mask.size(), buffer.data(), norm), kelOk);
          ASSERT_TRUE(test::same(expected, marker))
              << width << " x " << height << ", type " << type << (erode ? ", erosion" : ", dilation") << ", norm "
              << norm << ", levels " << levels << (maze ? ", maze" : "");
        }
      }
    }
  }
}

TEST(Reconstruction, EqualsTheDefinition) {
  check<uint8_t>(keliMorphReconstructDilate_8u_C1IR, false, kelType8u);
  check<uint16_t>(keliMorphReconstructDilate_16u_C1IR, false, kelType16u);
  check<float>(keliMorphReconstructDilate_32f_C1IR, false, kelType32f);
  check<double>(keliMorphReconstructDilate_64f_C1IR, false, kelType64f);
  check<uint8_t>(keliMorphReconstructErode_8u_C1IR, true, kelType8u);
  check<uint16_t>(keliMorphReconstructErode_16u_C1IR, true, kelType16u);
  check<float>(keliMorphReconstructErode_32f_C1IR, true, kelType32f);
  check<double>(keliMorphReconstructErode_64f_C1IR, true, kelType64f);
}

// In one row only the order of the pixels counts. A NaN in the marker takes its neighbour's value, one in the
// mask lets everything through, and one that comes first in the row spreads. Of two zeros the later one stays.
TEST(Reconstruction, FloatsThatAreNotNumbersOrAreNegativeZeros) {
  struct Row {
    float mask[6], marker[6], dilated[6];
  };
  // In the second row 5 is cut to 3, passes the NaN of the mask and goes on until the 1 in the
  // mask; the last pixel then sees only that 1, which still beats its 0.
  const Row rows[] = {
      {{9, 9, 9, 9, 9, 9}, {1, NAN, 2, 1, NAN, 1}, {2, 2, 2, 2, 2, 2}},
      {{3, NAN, 3, 3, 1, 3}, {5, 1, 1, 1, 1, 0}, {3, 3, 3, 3, 1, 1}},
      {{9, 9, 9, 9, 9, 9}, {NAN, 1, 2, 3, 4, 5}, {NAN, NAN, NAN, NAN, NAN, NAN}},
      {{9, 9, 9, 9, 9, 9}, {-0.0f, 0, 0, -1, 0, 0}, {-0.0f, -0.0f, -0.0f, -0.0f, -0.0f, -0.0f}},
  };
  for (const Row& row : rows) {
    Image<float> mask(6, 1), marker(6, 1), expected(6, 1);
    mask.fill([&](int x, int, int) { return row.mask[x]; });
    marker.fill([&](int x, int, int) { return row.marker[x]; });
    expected.fill([&](int x, int, int) { return row.dilated[x]; });
    test::Buffer buffer(bufferSize({6, 1}, kelType32f));
    EXPECT_EQ(keliMorphReconstructDilate_32f_C1IR(mask.at(), 24, marker.at(), 24, {6, 1}, buffer.data(), kelNormInf),
              kelOk);
    EXPECT_TRUE(test::same(expected, marker));
  }
}

// A NaN differs from itself, and zeros differ in their bits: whoever waits until nothing differs waits forever.
TEST(Reconstruction, EndsOnImagesWithNaNAndZerosOfAllKinds) {
  // One kind of trouble for each seed % 3: NaN, subnormal numbers, and zeros of both signs.
  constexpr float values[3][5] = {{NAN, -0.0f, 0, 1, 2}, {-1e-40f, 0, 1e-40f, 1, 2}, {-0.0f, 0, -1, 1, 2}};
  for (uint32_t seed = 0; seed < 300; ++seed) {
    Image<float> mask(7, 6), marker(7, 6);
    std::mt19937 random(seed);
    for (Image<float>* image : {&mask, &marker}) {
      image->fill([&](int, int, int) { return values[seed % 3][random() % 5]; });
    }
    test::Buffer buffer(bufferSize({7, 6}, kelType32f));
    for (const auto run : {keliMorphReconstructDilate_32f_C1IR, keliMorphReconstructErode_32f_C1IR}) {
      // In this mode the subnormal inputs compare equal to 0 though their bits differ. It belongs
      // to the thread, so it is switched off before the ASSERT, which may leave the test.
      _MM_SET_DENORMALS_ZERO_MODE(_MM_DENORMALS_ZERO_ON);
      const KelResult result = run(mask.at(), 28, marker.at(), 28, {7, 6}, buffer.data(), int(seed / 2 % 2));
      _MM_SET_DENORMALS_ZERO_MODE(_MM_DENORMALS_ZERO_OFF);
      ASSERT_EQ(result, kelOk);
    }
  }
}

TEST(Reconstruction, BufferSizes) {
  EXPECT_EQ(bufferSize({100, 50}, kelType8u), 611);
  EXPECT_EQ(bufferSize({100, 50}, kelType16u), 1222);
  EXPECT_EQ(bufferSize({100, 50}, kelType32f), 1814);
  EXPECT_EQ(bufferSize({100, 50}, kelType64f), 3418);
  int bytes = -1;
  EXPECT_EQ(keliMorphReconstructGetBufferSize({100, 50}, kelType8u, 1, nullptr), kelErrNullPtr);
  // The type is wrong here too, and the next call also has a wrong number of channels: size comes
  // before type, and type before channels.
  EXPECT_EQ(keliMorphReconstructGetBufferSize({100, 0}, kelType16s, 1, &bytes), kelErrSize);
  EXPECT_EQ(keliMorphReconstructGetBufferSize({100, 50}, kelType16s, 3, &bytes), kelErrDataType);
  EXPECT_EQ(keliMorphReconstructGetBufferSize({100, 50}, kelType8u, 3, &bytes), kelErrChannels);
  EXPECT_EQ(keliMorphReconstructGetBufferSize({1 << 27, 1}, kelType64f, 1, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(bytes, -1);
}

TEST(Reconstruction, ChecksInOrder) {
  uint16_t words[64] = {};
  uint8_t buffer[1000];
  const auto run = keliMorphReconstructDilate_16u_C1IR;
  // Five pixels take 10 bytes. Each of the first four calls has a fault of the next kind as well,
  // so the results show the order: null, size, step, multiple, norm.
  EXPECT_EQ(run(words, 10, words, 10, {0, 2}, nullptr, kelNormInf), kelErrNullPtr);
  EXPECT_EQ(run(words, 1, words, 10, {5, 0}, buffer, kelNormInf), kelErrSize);
  EXPECT_EQ(run(words, 11, words, 9, {5, 2}, buffer, kelNormInf), kelErrStep);
  EXPECT_EQ(run(words, 11, words, 10, {5, 2}, buffer, 2), kelErrStepMultiple);
  EXPECT_EQ(run(words, 10, words, 10, {5, 2}, buffer, kelNormL2), kelErrBadArg);
  EXPECT_EQ(run(words, 10, words, 10, {5, 2}, buffer, -1), kelErrBadArg);
}

}  // namespace
}  // namespace kel::morphology
