/*
 * Compares the Hough line search, over the whole image or within a window of distances and angles,
 * with a plain version that keeps the complete table of votes. compare runs plainLines and
 * findLines on the same input and wants the same result code and exactly the same lines in the
 * same order. plainLines therefore repeats the arithmetic down to its rounding, and changing a
 * type or the order of operations there changes what is expected. The last tests cover refused
 * arguments, buffer sizes and the clamping of a window's angles.
 */
#include <algorithm>
#include <vector>

#include "kelcv/features.h"
#include "support/image.h"

namespace kel::features {
namespace {

using test::Buffer;
using test::Image;

struct Window {
  KelPointPolar from, to;
};

struct Found {
  KelResult result;
  std::vector<KelPointPolar> lines;
};

// All votes in one table, and the lines sorted out of it. Without a window the places are found with floats.
Found plainLines(const Image<uint8_t>& image, KelPointPolar step, int threshold, int most, const Window* window) {
  // A step of 1.5 gives 3 angles: 0, 1.5 and 3. An 8 x 8 image with a distance step of 1 gives 33
  // distances, and index 16, the middle, stands for distance 0.
  const int angles = int(3.14159 / double(step.theta)) + 1;
  const int distances = int(float(2 * (image.width + image.height) + 1) / step.rho), middle = (distances - 1) / 2;
  int first = -1, last = distances - 1;
  if (window) {
    const float cells = 1 / step.rho;
    // Far bounds are cut to the table: from -1000 in that example becomes -984 and then -1.
    first = std::max(first, int(window->from.rho * cells + float(middle)));
    last = std::min(last, int(window->to.rho * cells + float(middle)));
  }
  // A frame of no votes all around; distance -1 has some.
  std::vector<std::vector<int>> votes(size_t(angles + 2), std::vector<int>(size_t(distances + 2)));
  const auto wanted = [&](int k) {
    // Multiplied out, while the voting loop below adds up its angle step by step. The two can
    // differ in the last bits: the sum decides where votes fall, the product which angles are
    // wanted and reported.
    const float theta = float(k) * step.theta;
    return !window || (window->from.theta <= theta && theta <= window->to.theta);
  };
  float theta = 0;
  for (int k = 0; k < angles; ++k, theta += step.theta) {
    const double scale = double(1 / step.rho) * 1024;
    // In 1024ths of a cell, cut to whole numbers.
    const int cosine = int(std::cos(double(theta)) * scale), sine = int(std::sin(double(theta)) * scale);
    for (int y = 0; y < image.height && wanted(k); ++y) {
      for (int x = 0; x < image.width; ++x) {
        if (image.get(x, y) == 0) continue;
        const int64_t n = window ? int64_t(x) * cosine + int64_t(y) * sine
                                 : std::lrint(float(x) * float(cosine) + float(y) * float(sine));
        // Adding 512 rounds to the nearest cell. The floor matters for negative places: n = -600
        // gives -88 / 1024 and has to end in cell -1, where a plain integer division would give 0.
        const int r = int(std::floor(double(n + 512) / 1024)) + middle;
        // Index -1 falls into the frame. It is never reported itself, but its votes can keep
        // distance 0 from being a peak.
        if (first <= r && r <= last) ++votes[size_t(k + 1)][size_t(r + 1)];
      }
    }
  }

  struct Peak {
    int votes;
    KelPointPolar line;
  };
  std::vector<Peak> peaks;
  for (int k = 0; k < angles; ++k) {
    for (int r = 0; r < distances && wanted(k); ++r) {
      const auto at = [&](int dk, int dr) { return votes[size_t(k + 1 + dk)][size_t(r + 1 + dr)]; };
      const int v = at(0, 0);
      // Strict towards the earlier neighbours and not towards the later ones, so that of two equal
      // cells side by side the first alone is a peak.
      if (v > threshold && v > at(0, -1) && v >= at(0, 1) && v > at(-1, 0) && v >= at(1, 0)) {
        peaks.push_back({v, {float(r - middle) * step.rho, float(k) * step.theta}});
      }
    }
  }
  // Lines with equally many votes stay in the order of the scan, by angle and then by distance; an
  // unstable sort would mix them up.
  std::stable_sort(peaks.begin(), peaks.end(), [](const Peak& a, const Peak& b) { return a.votes > b.votes; });
  Found found{int(peaks.size()) > most ? kelWarnOutputFull : kelOk, {}};
  for (const Peak& peak : peaks) {
    if (int(found.lines.size()) < most) found.lines.push_back(peak.line);
  }
  return found;
}

Found findLines(const Image<uint8_t>& image, KelPointPolar step, int threshold, int most, const Window* window) {
  int size = 0, count = -1;
  EXPECT_EQ(keliHoughLineGetSize_8u_C1R(image.size(), step, most, &size), kelOk);
  const Buffer buffer(size, image.width % 64);
  const Buffer lines(most * int(sizeof(KelPointPolar)));
  KelResult result;
  if (window) {
    // A copy, because the call writes clamped angles back into its window.
    KelPointPolar region[] = {window->from, window->to};
    result = keliHoughLine_Region_8u32f_C1R(image.at(), image.step, image.size(), lines.as<KelPointPolar>(), region,
                                            most, &count, step, threshold, buffer.data());
  } else {
    result = keliHoughLine_8u32f_C1R(image.at(), image.step, image.size(), step, threshold, lines.as<KelPointPolar>(),
                                     most, &count, buffer.data());
  }
  const auto* const first = lines.as<KelPointPolar>();
  // The clamp keeps a count that was never set, still -1, or one that is too large from reaching
  // outside the list.
  return {result, {first, first + std::clamp(count, 0, most)}};
}

void compare(const Image<uint8_t>& image, KelPointPolar step, int threshold, int most, const Window* window) {
  const Found expected = plainLines(image, step, threshold, most, window);
  const Found found = findLines(image, step, threshold, most, window);
  const auto trace = testing::Message() << image.width << " x " << image.height << ", step " << step.rho << ", "
                                        << step.theta << ", threshold " << threshold << ", up to " << most
                                        << (window ? " in a window" : "");
  SCOPED_TRACE(trace);
  ASSERT_EQ(expected.result, found.result);
  ASSERT_EQ(expected.lines.size(), found.lines.size());
  for (size_t i = 0; i < found.lines.size(); ++i) {
    ASSERT_EQ(expected.lines[i].rho, found.lines[i].rho) << "line " << i;
    ASSERT_EQ(expected.lines[i].theta, found.lines[i].theta) << "line " << i;
  }
}

TEST(HoughLines, MatchTheFullTable) {
  std::mt19937 random(1);
  // A value listed twice comes up twice as often, as the threshold of 1 does below.
  const auto oneOf = [&](auto... values) {
    const std::common_type_t<decltype(values)...> list[] = {values...};
    return list[random() % sizeof...(values)];
  };
  for (int run = 0; run < (test::kSanitized ? 300 : 1500); ++run) {
    const int width = 1 + int(random() % 40), height = 1 + int(random() % 12);
    Image<uint8_t> image(width, height, 1, {.gap = run % 3});
    const uint32_t density = oneOf(2, 5, 20);
    image.fill([&](int, int, int) { return random() % density == 0 ? 1 + random() % 255 : 0; });

    // Places before the first distance and behind the last one are hit with the largest steps.
    const float rho = oneOf(0.3f, 1.0f, 1.7f, float(std::max(width, height)) - 0.5f, float(width + height));
    // With the largest step, width + height, the table has 2 distances and its middle is index 0,
    // so negative distances fall before its start.
    const KelPointPolar step{rho, oneOf(0.06f, 0.3f, 1.5f, 3.14f)};
    const int threshold = oneOf(1, 1, 2, 4), most = oneOf(1, 3, 10, 1000);
    compare(image, step, threshold, most, nullptr);
    if (HasFatalFailure()) return;

    const auto between = [&](double a, double b) { return float(a + (b - a) * double(random()) / 4294967295.0); };
    const float theta = between(0, 3);
    // The distances range from at most 1 to at least 1 and the angles never descend, so the window
    // is not empty in itself.
    Window window{{between(-2 * (width + height), 1), theta}, {between(1, width + height), theta + between(0, 2)}};
    if (run % 8 == 0) window = {{-1000, 0}, {1000, 3.1415901f}};
    // A window of one angle. Both bounds are inclusive and the product is the one that plainLines
    // forms, so the comparison holds exactly.
    if (run % 8 == 1) window.from.theta = window.to.theta = float(random() % 3) * step.theta;
    compare(image, step, threshold, most, &window);
    if (HasFatalFailure()) return;
  }
}

// With so small a step floats are not exact, and only a window is searched without them.
TEST(HoughLines, ManySmallCells) {
  Image<uint8_t> image(120, 120);
  image.randomize(1, 0, 1);
  const Window all{{-1000, 0}, {1000, 3.1415901f}};
  // With this step x * cosine reaches 119 * 1,024,000, well above the 2^24 up to which floats hold
  // each whole number.
  compare(image, {0.001f, 0.1f}, 1, 100000, nullptr);
  compare(image, {0.001f, 0.1f}, 1, 100000, &all);

  // Columns up to 39,999 do not fit signed 16 bits. At angle 0 each marked column collects 3
  // votes, one per row.
  Image<uint8_t> wide(40000, 3);
  wide.fill([](int x, int, int) { return x % 1000 == 0; });
  compare(wide, {4, 0.5f}, 1, 1000, nullptr);
  Image<uint8_t> dense(30000, 3);  // coordinates fit 16 bits, but floats are not exact
  dense.randomize(3, 0, 1);
  compare(dense, {0.04f, 3.14f}, 1, 100000, nullptr);

  Image<uint8_t> small(8, 8);  // distances in 1024ths of a cell exceed 32 bits
  small.randomize(2, 0, 1);
  compare(small, {5e-6f, 0.5f}, 1, 100, nullptr);
  compare(small, {5e-6f, 0.5f}, 1, 100, &all);
}

TEST(HoughLines, FindsADrawnLineFirst) {
  Image<uint8_t> image(300, 200);
  image.fill([](int x, int y, int) { return std::lround(x * std::cos(0.7) + y * std::sin(0.7)) == 150; });
  // The result code is not looked at, as more than 5 peaks would make it a warning; the strongest
  // line comes first either way.
  const Found found = findLines(image, {1, 0.01f}, 50, 5, nullptr);
  ASSERT_FALSE(found.lines.empty());
  EXPECT_NEAR(found.lines[0].rho, 150, 1);
  EXPECT_NEAR(found.lines[0].theta, 0.7, 0.01);
}

TEST(HoughLines, ChecksAndSizes) {
  const uint8_t pixels[64] = {};
  uint8_t buffer[4096];
  KelPointPolar lines[4];
  constexpr float degree = float(M_PI / 180);
  // The defaults are valid, and a row that breaks two things shows which check comes first. The
  // distance step may be as large as width + height, here 16, but no larger.
  struct Call {
    KelResult expected;
    int step = 8;
    KelSize size{8, 8};
    int most = 4;
    KelPointPolar delta{1, degree};
    int threshold = 1;
  };
  const Call calls[] = {
      {.expected = kelErrStep, .step = 0, .size = {0, 8}},
      {.expected = kelErrSize, .size = {0, 8}, .delta = {0, 1}},
      {.expected = kelErrSize, .most = 0, .delta = {0, 1}},
      {.expected = kelErrBadArg, .delta = {0, 1}},
      {.expected = kelErrBadArg, .delta = {std::nextafter(16.0f, 17.0f), 1}},
      {.expected = kelErrBadArg, .delta = {1, 0}},
      {.expected = kelErrBadArg, .delta = {1, 3.14159f}},  // as a float this is more
      {.expected = kelErrBadArg, .delta = {NAN, 1}},
      {.expected = kelErrBadArg, .delta = {1, NAN}},
      {.expected = kelErrBadArg, .threshold = 0},
      {.expected = kelErrSizeTooLarge, .size = {30000, 30000}},
      {.expected = kelErrSizeTooLarge, .delta = {1e-30f, 1}},
      {.expected = kelErrSizeTooLarge, .delta = {1, 1e-30f}},
      {.expected = kelOk, .delta = {16, std::nextafter(3.14159f, 0.0f)}},
  };
  for (const auto& c : calls) {
    int count = 7;
    EXPECT_EQ(keliHoughLine_8u32f_C1R(pixels, c.step, c.size, c.delta, c.threshold, lines, c.most, &count, buffer),
              c.expected)
        << "call " << &c - calls;
    // A refused call leaves the count alone; the valid one sets it to 0, as the image is empty.
    EXPECT_EQ(count, c.expected ? 7 : 0);
    KelPointPolar all[] = {{-100, 0}, {100, 4}};
    EXPECT_EQ(keliHoughLine_Region_8u32f_C1R(pixels, c.step, c.size, lines, all, c.most, &count, c.delta, c.threshold,
                                             buffer),
              c.expected)
        << "call " << &c - calls << " in a window";
  }

  int size = 0;
  EXPECT_EQ(keliHoughLineGetSize_8u_C1R({100, 100}, {1, degree}, 10, &size), kelOk);
  EXPECT_EQ(size, 16 * 405 + 100 * 464 + 160 + 8 * 179 + 232);
  // A capacity of 0 is accepted when asking for the size, though the search itself refuses it.
  EXPECT_EQ(keliHoughLineGetSize_8u_C1R({30000, 30000}, {1, degree}, 0, &size), kelWarnSizeOverflow);
  // The sum is 3,603,841,744, too much for an int but not for 32 bits, so both sides are compared
  // without a sign.
  EXPECT_EQ(uint32_t(size), uint32_t(16 * int64_t(120005) + 30000 * int64_t(120064) + 8 * 179 + 232));
  EXPECT_EQ(keliHoughLineGetSize_8u_C1R({8, 8}, {1e-30f, 1}, 0, &size), kelWarnSizeOverflow);
  EXPECT_EQ(keliHoughLineGetSize_8u_C1R({8, 8}, {1, NAN}, 0, &size), kelErrBadArg);
  EXPECT_EQ(keliHoughLineGetSize_8u_C1R({0, 8}, {0, 1}, 0, &size), kelErrSize);
  EXPECT_EQ(keliHoughLineGetSize_8u_C1R({0, 8}, {0, 1}, 0, nullptr), kelErrNullPtr);
}

TEST(HoughLines, PutsTheWindowsAnglesInOrder) {
  const uint8_t pixels[64] = {};
  uint8_t buffer[4096];
  KelPointPolar lines[4];
  const auto find = [&](KelPointPolar* window, int* count) {
    return keliHoughLine_Region_8u32f_C1R(pixels, 8, {8, 8}, lines, window, 4, count, {1, 1}, 1, buffer);
  };
  int count = 7;
  KelPointPolar window[] = {{-1, -1}, {1, 4}};
  EXPECT_EQ(find(window, &count), kelOk);
  // The angles are clamped to 0 and 3.14159 in the caller's window, while its distances stay as
  // they were.
  EXPECT_EQ(window[0].theta, 0);
  EXPECT_EQ(window[1].theta, 3.14159f);
  EXPECT_EQ(window[0].rho, -1);
  // In turn the distances descend, the angles descend, and one upper bound or the other is no
  // number. Unlike other refusals this one sets the count to 0, and it leaves the window
  // unclamped.
  for (KelPointPolar last : {KelPointPolar{-2, 4}, {1, -2}, {NAN, 4}, {1, NAN}}) {
    KelPointPolar empty[] = {{-1, -1}, last};
    count = 7;
    EXPECT_EQ(find(empty, &count), kelErrEmptyRange);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(empty[0].theta, -1);
  }
}

}  // namespace
}  // namespace kel::features
