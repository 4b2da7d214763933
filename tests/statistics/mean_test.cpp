// Means and deviations. Their last digits are promised, so everything is compared to the bit.
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstring>

#include "statistics/form.h"

namespace kel::statistics {
namespace {

using test::Form;
using test::Image;

// --- Whole numbers, whose sums are exact in any order ---

struct Sums {
  int64_t count = 0, sum = 0, squares = 0;
};

// Calls check(image, mask, channel, sums) for images of several sizes.
template <class F, class Check> void forWholeNumbers(uint32_t highest, Check check) {
  using T = typename Form<F>::Type;
  constexpr int channels = Form<F>::channels;
  std::mt19937 random(1);
  for (const KelSize size : {KelSize{1, 1}, {5, 4}, {16, 3}, {67, 9}, {131, 40}}) {
    Image<T> image(size.width, size.height, channels, {.gap = int(sizeof(T)), .shift = 3});
    Image<uint8_t> mask(size.width, size.height, 1, {.gap = 2});
    image.fill([&](int, int, int) { return random() % (highest + 1); });
    test::selectSome(mask);
    for (int channel = 1; channel <= channels; ++channel) {
      Sums s;
      for (int y = 0; y < size.height; ++y) {
        for (int x = 0; x < size.width; ++x) {
          if (Form<F>::masked && mask.get(x, y) == 0) continue;
          const auto v = int64_t(image.get(x, y, channel - 1));
          s = {s.count + 1, s.sum + v, s.squares + v * v};
        }
      }
      SCOPED_TRACE(testing::Message() << size.width << " x " << size.height << ", channel " << channel);
      check(image, mask, channel, s);
    }
  }
}

template <class F> void checkMean(F f, uint32_t highest) {
  forWholeNumbers<F>(highest, [&](const auto& image, const auto& mask, int channel, Sums s) {
    double mean = -1;
    EXPECT_EQ(Form<F>::call(f, image, mask, channel, &mean), kelOk);
    EXPECT_EQ(mean, s.count == 0 ? 0 : double(s.sum) / double(s.count));
  });
}
TEST(Mean, OfWholeNumbers) {
  checkMean(keliMean_8u_C1MR, 255);
  checkMean(keliMean_8u_C3CMR, 255);
  checkMean(keliMean_16u_C1MR, 65535);
  checkMean(keliMean_16u_C3CMR, 65535);
  checkMean(keliMean_32f_C3CMR, 65535);
}

// A reciprocal and a product, where a mean alone takes a quotient.
double meanOf(double count, double sum) { return count == 0 ? 0 : 1 / count * sum; }
double deviationOf(double count, double sum, double squares) {
  const double mean = meanOf(count, sum);
  return count == 0 ? 0 : std::sqrt(std::fabs(1 / count * squares - mean * mean));
}

template <class F> void checkDeviation(F f, uint32_t highest) {
  forWholeNumbers<F>(highest, [&](const auto& image, const auto& mask, int channel, Sums s) {
    double mean = -1, deviation = -1, alone = -1;
    EXPECT_EQ(Form<F>::call(f, image, mask, channel, &mean, &deviation), kelOk);
    EXPECT_EQ(mean, meanOf(double(s.count), double(s.sum)));
    EXPECT_EQ(deviation, deviationOf(double(s.count), double(s.sum), double(s.squares)));
    EXPECT_EQ(Form<F>::call(f, image, mask, channel, nullptr, &alone), kelOk);
    EXPECT_EQ(alone, deviation);
    EXPECT_EQ(Form<F>::call(f, image, mask, channel, &alone, nullptr), kelOk);
    EXPECT_EQ(alone, mean);
  });
}
TEST(MeanDeviation, OfWholeNumbers) {
  checkDeviation(keliMean_StdDev_8u_C1R, 255);
  checkDeviation(keliMean_StdDev_8u_C3CR, 255);
  checkDeviation(keliMean_StdDev_8u_C1MR, 255);
  checkDeviation(keliMean_StdDev_8u_C3CMR, 255);
  checkDeviation(keliMean_StdDev_16u_C1R, 65535);
  checkDeviation(keliMean_StdDev_16u_C3CR, 65535);
  checkDeviation(keliMean_StdDev_16u_C1MR, 65535);
  checkDeviation(keliMean_StdDev_16u_C3CMR, 65535);
}

// The squares of v - 32768 are added row by row in double precision. From 2^53 on that rounds, and
// dark images show it.
TEST(MeanDeviation, Of16BitsInALargeRegion) {
  Image<uint16_t> image(2999, 2900);
  image.fill([](int x, int y, int) { return (x ^ y) & 3; });
  int64_t sum = 0, squares = 0;
  double centred = 0;
  for (int y = 0; y < image.height; ++y) {
    int64_t row = 0;
    for (int x = 0; x < image.width; ++x) {
      const int64_t v = image.get(x, y);
      sum += v, squares += v * v, row += (v - 32768) * (v - 32768);
    }
    centred += double(row);
  }
  const int64_t count = int64_t(image.width) * image.height;
  const double rounded = double(sum * 65536 - (count << 30)) + centred;
  ASSERT_NE(rounded, double(squares));
  double mean, deviation;
  EXPECT_EQ(keliMean_StdDev_16u_C1R(image.at(), image.step, image.size(), &mean, &deviation), kelOk);
  EXPECT_EQ(deviation, deviationOf(double(count), double(sum), rounded));
}

// Whatever the region, one pixel doesn't deviate from itself.
TEST(MeanDeviation, OfOnePixelSelectedInALargeRegion) {
  Image<uint16_t> image(4096, 2049);
  Image<uint8_t> mask(4096, 2049);
  image.fill([](int, int, int) { return 7; });
  mask.fill([](int x, int y, int) { return x == 5 && y == 9; });
  double mean, deviation;
  EXPECT_EQ(keliMean_StdDev_16u_C1MR(image.at(), image.step, mask.at(), mask.step, image.size(), &mean, &deviation),
            kelOk);
  EXPECT_EQ(mean, 7);
  EXPECT_EQ(deviation, 0);
}

// The squares of so many white pixels exceed int64_t. The pixels all lie in the same megabyte.
TEST(MeanDeviation, OfAVeryLargeWhiteImage) {
  constexpr size_t tile = 1 << 20, tiles = 4098;
  constexpr KelSize size{1 << 20, 2049};
  constexpr int step = 2 * size.width;
  const int file = memfd_create("white", 0);
  ASSERT_EQ(ftruncate(file, tile), 0);
  void* const map = mmap(nullptr, tile * tiles, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  ASSERT_NE(map, MAP_FAILED);
  for (size_t i = 0; i < tiles; ++i) {
    ASSERT_NE(mmap(static_cast<char*>(map) + i * tile, tile, PROT_READ | PROT_WRITE,
                   MAP_SHARED | MAP_FIXED | MAP_POPULATE, file, 0),
              MAP_FAILED);
  }
  std::memset(map, 255, tile);
  const auto* image = static_cast<const uint16_t*>(map);
  const auto* mask = static_cast<const uint8_t*>(map);

  double mean, deviation;
  EXPECT_EQ(keliMean_StdDev_16u_C1R(image, step, size, &mean, &deviation), kelOk);
  EXPECT_EQ(mean, 65535);
  EXPECT_EQ(deviation, 0);
  EXPECT_EQ(keliMean_StdDev_16u_C1MR(image, step, mask, size.width, size, &mean, &deviation), kelOk);
  EXPECT_EQ(mean, 65535);
  EXPECT_EQ(deviation, 0);
  munmap(map, tile * tiles);
  close(file);
}

// --- Floats: the same additions, one by one ---

struct Walk {
  int rows, pixels;        // so many rows side by side, so many pixels of each in a block
  bool onlyAtEnd = false;  // otherwise the lanes are emptied after these rows
  int head = 0;            // so many pixels at the start of a row are blocks of their own
  int sets = 1;            // of lanes
};
struct FloatSums {
  double sum = 0, squares = 0;
};
template <class Value> FloatSums addInLanes(KelSize size, Walk walk, Value value) {
  FloatSums total;
  float sums[2][4] = {}, squares[2][4] = {};
  const auto empty = [](float(&lanes)[2][4]) {
    const auto lane = [&](int i) { return lanes[0][i] + lanes[1][i]; };
    const float sum = (lane(0) + lane(2)) + (lane(1) + lane(3));
    std::memset(lanes, 0, sizeof(lanes));
    return double(sum);
  };
  for (int y = 0; y < size.height; y += walk.rows) {
    const int rows = std::min(walk.rows, size.height - y), pixels = rows < walk.rows ? 4 : walk.pixels;
    for (int x = 0, taken; x < size.width; x += taken) {
      taken = x < walk.head || x + pixels > size.width ? 1 : pixels;
      float block[2][2][4] = {};
      for (int r = 0; r < rows; ++r) {
        for (int i = 0; i < taken; ++i) {
          const float v = value(x + i, y + r);
          const int set = walk.sets == 1 ? 0 : rows == 2 ? r : i / 4;
          block[0][set][i % 4] += v;
          block[1][set][i % 4] += v * v;
        }
      }
      for (int i = 0; i < 8; ++i)
        sums[i / 4][i % 4] += block[0][i / 4][i % 4], squares[i / 4][i % 4] += block[1][i / 4][i % 4];
    }
    if (!walk.onlyAtEnd || y + walk.rows >= size.height) total.sum += empty(sums), total.squares += empty(squares);
  }
  return total;
}

// Which walk a region gets depends on its size and on where it lies.
template <int Channels, bool Masked> Walk walkOf(const Image<float>& image, int channel) {
  const auto address = reinterpret_cast<uintptr_t>(image.at());
  const int pixels = image.width * image.height;
  if (Masked) return {1, 8};
  if (Channels == 3) {
    if (pixels <= 4999) return {2, 4, true};
    if (address % 16 == 0 && image.step % 16 == 0) return {2, 8, false, channel == 2};
    return {2, 4};
  }
  if (pixels <= 5000 || image.width <= 3) return {2, 8, true};
  if (pixels <= 99999 && address % 4 == 0 && image.step % 16 == 0) return {1, 4, false, int(16 - address % 16) / 4 % 4};
  return {2, 8};
}

constexpr KelSize kFloatSizes[] = {{1, 1},    {3, 2},     {9, 5},     {100, 50},  {5001, 1},  {3, 1701},
                                   {4, 1253}, {333, 300}, {400, 250}, {334, 301}, {3, 100000}};

template <class F, class Check> void forFloats(double low, double high, Check check) {
  constexpr int channels = Form<F>::channels;
  for (const KelSize size : kFloatSizes) {
    if (test::kSanitized && size.width * size.height > 10000) continue;
    const int row = size.width * channels * 4, padding = -row & 15;
    for (const test::Layout layout :
         {test::Layout{padding, padding}, {padding, padding + 4}, {padding + 4, 0}, {padding, 2}}) {
      Image<float> image(size.width, size.height, channels, layout);
      Image<uint8_t> mask(size.width, size.height);
      image.randomize(2, low, high);
      test::selectSome(mask);
      if (Form<F>::masked) image.set(0, 0, channels - 1, NAN);
      for (int channel = 1; channel <= channels; ++channel) {
        const auto value = [&](float centre) {
          return [&, centre](int x, int y) {
            return Form<F>::masked && mask.get(x, y) == 0 ? 0 : image.get(x, y, channel - 1) - centre;
          };
        };
        int count = 0;
        for (int y = 0; y < size.height; ++y)
          for (int x = 0; x < size.width; ++x) count += !Form<F>::masked || mask.get(x, y);
        SCOPED_TRACE(testing::Message() << size.width << " x " << size.height << ", channel " << channel << ", "
                                        << layout.gap << " bytes between rows, " << layout.shift << " behind them");
        check(image, mask, channel, double(count), value);
      }
    }
  }
}

template <class F> void checkFloatDeviation(F f) {
  constexpr int channels = Form<F>::channels;
  constexpr bool masked = Form<F>::masked;
  // In the first range the deviation is large beside the mean, in the second it is small: then it is
  // taken again, from the differences to the mean.
  for (const double low : {-1.0, 100.0}) {
    forFloats<F>(low, low + 10, [&](const auto& image, const auto& mask, int channel, double count, auto value) {
      const FloatSums s = addInLanes(image.size(), walkOf<channels, masked>(image, channel), value(0));
      const double mean = meanOf(count, s.sum);
      double deviation = deviationOf(count, s.sum, s.squares);
      if (0.05 * mean * mean > deviation * deviation) {
        const Walk again = channels == 3 && !masked ? Walk{2, 4, true, 0, 2} : Walk{1, 8, true, 0, 2};
        deviation = std::sqrt(addInLanes(image.size(), again, value(float(mean))).squares / count);
      }
      double actualMean = -1, actualDeviation = -1;
      ASSERT_EQ(Form<F>::call(f, image, mask, channel, &actualMean, &actualDeviation), kelOk);
      ASSERT_EQ(actualMean, mean);
      ASSERT_EQ(actualDeviation, deviation);
    });
  }
}
TEST(MeanDeviation, OfFloats) {
  checkFloatDeviation(keliMean_StdDev_32f_C1R);
  checkFloatDeviation(keliMean_StdDev_32f_C3CR);
  checkFloatDeviation(keliMean_StdDev_32f_C1MR);
  checkFloatDeviation(keliMean_StdDev_32f_C3CMR);
}

// Up to a 4K frame, the squares are added in the same lanes from the first pixel to the last.
TEST(MeanDeviation, OfFloatsInALargeFrame) {
  Image<float> frame(3840, 2160);
  frame.fill([](int x, int y, int) { return 100 + 10 * ((x ^ y) & 1); });
  const auto fromMean = [&](int x, int y) { return frame.get(x, y) - 105; };
  const double squares = addInLanes(frame.size(), {1, 8, true, 0, 2}, fromMean).squares;
  double mean, deviation;
  EXPECT_EQ(keliMean_StdDev_32f_C1R(frame.at(), frame.step, frame.size(), &mean, &deviation), kelOk);
  EXPECT_EQ(mean, 105);
  EXPECT_EQ(deviation, std::sqrt(squares / (3840 * 2160)));
}

// An image passed as one row or column: lanes of single precision would lose some of every value.
template <class F> void checkLongSides(F f) {
  constexpr int many = 1 << 20;
  for (const KelSize size : {KelSize{many, 1}, {1, many}, {3, many}}) {
    Image<float> image(size.width, size.height, Form<F>::channels);
    Image<uint8_t> mask(size.width, size.height);
    image.fill([](int, int, int) { return 200.3f; });
    mask.fill([](int, int, int) { return 1; });
    double mean, deviation;
    EXPECT_EQ(Form<F>::call(f, image, mask, 1, &mean, &deviation), kelOk);
    EXPECT_NEAR(mean, 200.3, 0.005) << size.width << " x " << size.height;
    EXPECT_NEAR(deviation, 0, 0.005) << size.width << " x " << size.height;
  }
}
TEST(MeanDeviation, OfLongSides) {
  checkLongSides(keliMean_StdDev_32f_C1R);
  checkLongSides(keliMean_StdDev_32f_C3CR);
  checkLongSides(keliMean_StdDev_32f_C1MR);
  checkLongSides(keliMean_StdDev_32f_C3CMR);
}

// More pixels than single precision can count: on top of each other and beside each other.
TEST(MeanDeviation, OfManyFloats) {
  double mean, deviation;
  Image<float> high(3, 6'000'000);
  high.fill([](int x, int y, int) { return 2 + (x + y) % 2; });
  EXPECT_EQ(keliMean_StdDev_32f_C1R(high.at(), high.step, high.size(), &mean, &deviation), kelOk);
  EXPECT_EQ(mean, 2.5);
  EXPECT_EQ(deviation, 0.5);

  // Single precision loses the ones that are added to the first four pixels, but not all of them.
  constexpr int many = 1 << 23, bright = 1 << 24;
  Image<float> wide(many, 1);
  wide.fill([](int x, int, int) { return x < 4 ? bright : 1; });
  EXPECT_EQ(keliMean_StdDev_32f_C1R(wide.at(), wide.step, wide.size(), &mean, nullptr), kelOk);
  EXPECT_NEAR(mean * many, 4.0 * bright + many, many / 2 + 4);
}

// Lanes run on over the ends of rows and are emptied after 240 blocks; the rest of a row stands alone.
TEST(Mean, OfFloats) {
  using F = decltype(&keliMean_32f_C1MR);
  forFloats<F>(-1, 10, [](const auto& image, const auto& mask, int, double count, auto value) {
    double total[2] = {};
    float lanes[4] = {};
    int blocks = 0;
    const auto empty = [&] {
      for (int i = 0; i < 4; ++i) total[i % 2] += double(std::exchange(lanes[i], 0.0f));
      blocks = 0;
    };
    for (int y = 0; y < image.height; ++y) {
      int x = 0;
      for (; x + 8 <= image.width; x += 8) {
        for (int i = 0; i < 4; ++i) lanes[i] += value(0)(x + i, y) + value(0)(x + i + 4, y);
        if (++blocks == 240) empty();
      }
      float rest = 0;
      for (; x < image.width; ++x) rest += value(0)(x, y);
      total[0] += double(rest);
    }
    empty();
    double mean = -1;
    ASSERT_EQ(Form<F>::call(keliMean_32f_C1MR, image, mask, 1, &mean), kelOk);
    ASSERT_EQ(mean, count == 0 ? 0 : (total[0] + total[1]) / count);
  });
}

}  // namespace
}  // namespace kel::statistics
