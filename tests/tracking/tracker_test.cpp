/*
 * Checks the pyramidal optical flow functions in two ways: against a plain double precision twin,
 * and against scenes whose movement is known. A Pyramid renders a scene at several scales, Result
 * runs the library on two of them with a state of exactly the reported size, and Twin follows the
 * same points from the coarsest level to the finest. Other tests cover swinging steps, large sums,
 * lost points, tight states, the order of argument checks and the state sizes.
 */
#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "kelcv.h"
#include "support/image.h"
#include "support/traps.h"

namespace kel::tracking {
namespace {

using test::Image;

// What a camera sees of a scene, smaller by the rate from level to level.
template <class T> struct Pyramid {
  // Images cannot be copied or moved, so the vector holds pointers. That also keeps the pixel
  // addresses in `images` valid while the vector grows.
  std::vector<std::unique_ptr<Image<T>>> levels;
  std::vector<uint8_t*> images;
  std::vector<KelSize> sizes;
  std::vector<double> rates;
  std::vector<int32_t> steps;
  // Points into the vectors above. Changing their elements later is seen by the library, which
  // some tests use, but growing them or copying the whole Pyramid would leave it with addresses of
  // something else.
  KelPyramid record;

  Pyramid(KelSize size, int maxLevel, auto scene, float rate = 2) {
    float scale = 1;
    for (int k = 0; k <= maxLevel; ++k, scale *= rate) {
      // Sizes are cut to whole pixels: 97 x 75 at rate 2 gives 48 x 37, 24 x 18 and 12 x 9. The
      // shift grows with the level, so the levels differ in alignment too.
      levels.push_back(std::make_unique<Image<T>>(int(float(size.width) / scale), int(float(size.height) / scale), 1,
                                                  test::Layout{.gap = 8, .shift = k}));
      // Each level samples the scene itself instead of shrinking the level below, so no filter
      // blurs the expected movement. For integer pixels the conversion cuts off the fraction.
      levels[k]->fill([&](int x, int y, int) { return scene(float(x) * scale, float(y) * scale); });
      images.push_back(reinterpret_cast<uint8_t*>(levels[k]->at()));
      sizes.push_back(levels[k]->size());
      rates.push_back(1 / scale);
      steps.push_back(levels[k]->step);
    }
    record = {images.data(), sizes.data(), rates.data(), steps.data(), nullptr, maxLevel};
  }
};

// Hills and valleys, and the same after the camera has moved by (2.6, -1.7).
constexpr float kMovedX = 2.6f, kMovedY = -1.7f;
// The waves add up to at most 45 + 40 + 30 = 115 around 120, so values stay within 5 to 235 and
// fit into a byte without wrapping.
float hills(float x, float y) {
  return 120 + 45 * std::sin(x * 0.19f + 0.03f * y) * std::cos(y * 0.17f) + 40 * std::sin(0.11f * x - 0.13f * y + 1) +
         30 * std::sin(0.37f * y + 0.29f * x);
}
// What lies at p in the first image lies at p - (2.6, -1.7) in this one, so points are expected to
// move by (-2.6, 1.7).
float movedHills(float x, float y) { return hills(x + kMovedX, y + kMovedY); }

// The tracker once more, one pixel at a time.
struct Tracked {
  float x, y;
  // 0 if the point was followed down to level 0, else one more than the level where it was lost.
  int status;
  float error;

  friend std::ostream& operator<<(std::ostream& out, const Tracked& t) {
    return out << t.x << ", " << t.y << ", status " << t.status << ", error " << t.error;
  }
};
bool alike(const Tracked& a, const Tracked& b) {
  const auto close = [](float u, float v) { return std::abs(u - v) < 0.02f; };
  // For lost points the status alone counts; where they were given up is not compared.
  return a.status == b.status && (a.status || (close(a.x, b.x) && close(a.y, b.y) && close(a.error, b.error)));
}

template <class T> struct Twin {
  static constexpr bool bytes = sizeof(T) == 1;
  const Pyramid<T>&first, &second;
  int size, maxSteps;
  double threshold;
  KelSize region;

  static double pixel(const Image<T>& image, int x, int y) {
    // Coordinates outside take the nearest edge pixel, so slopes next to the border can be formed.
    return double(image.get(std::clamp(x, 0, image.width - 1), std::clamp(y, 0, image.height - 1)));
  }
  static double mean(double x, double y, auto at) {
    const int u = int(std::floor(x)), v = int(std::floor(y));
    const double a = x - u, b = y - v;
    const double sample =
        (1 - b) * ((1 - a) * at(u, v) + a * at(u + 1, v)) + b * ((1 - a) * at(u, v + 1) + a * at(u + 1, v + 1));
    // Samples of byte images are rounded to 128ths, as the comparison with the library needs.
    // Three tenths of the way from 10 to 11, 10.3 * 128 = 1318.4 becomes 1318, which is 10.296875.
    return bytes ? std::nearbyint(sample * 128) / 128 : sample;
  }
  static double sample(const Image<T>& image, double x, double y) {
    return mean(x, y, [&](int u, int v) { return pixel(image, u, v); });
  }
  static KelPoint32f scharr(auto at) {
    // The weights add up to 16 and the differences span two pixels, so dividing by 32 gives the
    // slope per pixel: a ramp rising by 1 yields (3 * 2 + 10 * 2 + 3 * 2) / 32 = 1.
    const auto smooth = [](double a, double b, double c) { return (3 * a + 10 * b + 3 * c) / 32; };
    return {float(smooth(at(1, -1) - at(-1, -1), at(1, 0) - at(-1, 0), at(1, 1) - at(-1, 1))),
            float(smooth(at(-1, 1) - at(-1, -1), at(0, 1) - at(0, -1), at(1, 1) - at(1, -1)))};
  }

  // Whether a sample there has its four neighbours.
  static bool inside(const Image<T>& image, double x, double y) {
    // With a width of 97, x = 95.9 is inside and 96 is not, though pixel 96 exists, because its
    // right neighbour does not. NaN fails the comparisons and counts as outside.
    return x >= 0 && y >= 0 && std::floor(x) < image.width - 1 && std::floor(y) < image.height - 1;
  }

  // Improves x and y on level k by repeated least squares steps, each solving for the shift that
  // best explains the differences between the two windows. Returns false if the point is lost; x
  // and y then keep the steps made so far.
  bool refine(int k, KelPoint32f from, double& x, double& y, double& error) const {
    const Image<T>&a = *first.levels[k], &b = *second.levels[k];
    // Both sides must be strictly smaller than the region: for a level of 97 x 75, a region of 98
    // x 76 will do, but neither 97 x 75 nor 98 x 1.
    const bool whole = a.width < region.width && a.height < region.height;
    const double half = (size - 1) / 2.0;
    // Longer than a plausible step, so that the test for swinging does not fire on the first one.
    double lastX = a.width + a.height, lastY = lastX;
    for (int step = 0; step < maxSteps; ++step) {
      double xx = 0, xy = 0, yy = 0, bx = 0, by = 0;
      int count = 0, right = -1, bottom = -1;
      std::vector<std::tuple<int, int, double>> differences;
      for (int j = 0; j < size; ++j) {
        for (int i = 0; i < size; ++i) {
          const double u = from.x - half + i, v = from.y - half + j, p = x - half + i, q = y - half + j;
          // Pixels of the window that either image lacks are left out of the sums, so a point near
          // the edge, or even beyond it, can be followed by the rest of its window.
          if (!inside(a, u, v) || !inside(b, p, q)) continue;
          KelPoint32f slope;
          // Either slopes are found at whole pixels and then interpolated, or pixels are
          // interpolated first and slopes taken from them. Both are linear and would agree but for
          // rounding, which for bytes happens at different places.
          if (whole) {
            const auto at = [&](int s, int t) { return scharr([&](int c, int r) { return pixel(a, s + c, t + r); }); };
            slope = {float(mean(u, v, [&](int s, int t) { return at(s, t).x; })),
                     float(mean(u, v, [&](int s, int t) { return at(s, t).y; }))};
          } else {
            slope = scharr([&](int c, int r) { return sample(a, u + c, v + r); });
          }
          const double d = sample(a, u, v) - sample(b, p, q);
          xx += slope.x * slope.x, xy += slope.x * slope.y, yy += slope.y * slope.y;
          bx += slope.x * d, by += slope.y * d;
          differences.emplace_back(i, j, d);
          right = std::max(right, i), bottom = std::max(bottom, j);
          ++count;
        }
      }
      const double det = xx * yy - xy * xy;
      // Without any common pixel, or with slopes in no more than one direction, the equations have
      // no unique solution. A flat window gives 0 here.
      if (count == 0 || det < 1e-16) return false;
      // Cramer's rule for xx * dx + xy * dy = bx and xy * dx + yy * dy = by.
      const double dx = (yy * bx - xy * by) / det, dy = (xx * by - xy * bx) / det;
      x += dx, y += dy;

      double squares = 0;
      int n = 0;
      // The last column and the last row that were seen do not count towards the error: a full
      // window of 5 uses 4 x 4 differences. If just one row or column was seen, n is 0 and so is
      // the error. The differences are those from before this step.
      for (const auto& [i, j, d] : differences) {
        if (i < right && j < bottom) squares += d * d, ++n;
      }
      error = n ? std::sqrt(squares / n) : 0;
      // Compares squares to spare the root. As the comparison is strict, a threshold of 0 never
      // ends the loop here.
      if (dx * dx + dy * dy < threshold * threshold) return true;
      // This step undoes the last one, so going on would swing between two places. Taking back
      // half of it ends in the middle: after +0.4 and -0.4, the point stays 0.2 from either end.
      if (std::abs(lastX + dx) < 3.45e-4 && std::abs(lastY + dy) < 3.45e-4) {
        x -= dx / 2, y -= dy / 2;
        return true;
      }
      lastX = dx, lastY = dy;
    }
    // Running out of steps is no loss; the next level goes on from here.
    return true;
  }

  // Starts at the guess `to` on the coarsest level. The position is kept in pixels of level 0 and
  // scaled down just for refine, so each level begins where the coarser one ended. The error
  // returned is that of level 0.
  Tracked follow(KelPoint32f from, KelPoint32f to, int maxLevel) const {
    double x = to.x, y = to.y, error = 0;
    for (int k = maxLevel; k >= 0; --k) {
      // Powers of two, so the twin fits pyramids of rate 2 and no others.
      const double scale = 1 << k;
      x /= scale, y /= scale;
      const bool found = refine(k, {float(from.x / scale), float(from.y / scale)}, x, y, error);
      x *= scale, y *= scale;
      if (!found) return {float(x), float(y), k + 1, 0};
    }
    return {float(x), float(y), 0, float(error)};
  }
};

// Picks the library functions and the data kind for a pixel type, so that the templates below can
// be written once.
template <class T> struct Functions;
template <> struct Functions<uint8_t> {
  static constexpr KelDataKind type = kelType8u;
  static constexpr auto& init = keliOpticalFlowPyrLKInit_8u_C1R;
  static constexpr auto& track = keliOpticalFlowPyrLK_8u_C1R;
};
template <> struct Functions<uint16_t> {
  static constexpr KelDataKind type = kelType16u;
  static constexpr auto& init = keliOpticalFlowPyrLKInit_16u_C1R;
  static constexpr auto& track = keliOpticalFlowPyrLK_16u_C1R;
};
template <> struct Functions<float> {
  static constexpr KelDataKind type = kelType32f;
  static constexpr auto& init = keliOpticalFlowPyrLKInit_32f_C1R;
  static constexpr auto& track = keliOpticalFlowPyrLK_32f_C1R;
};

// A state in memory of exactly the size that was asked for.
template <class T> struct State {
  test::Buffer memory;
  KelOptFlowPyrLKState* state;
  // Static, because the size is needed to construct `memory`, before the object is complete.
  static int size(int window, KelSize region) {
    int bytes;
    EXPECT_EQ(keliOpticalFlowPyrLKGetSize(window, region, Functions<T>::type, 0, &bytes), kelOk);
    return bytes;
  }
  // The window also picks the misalignment: 8, 9 and 21 put the memory 1, 2 and 0 bytes past a
  // multiple of 64.
  State(int window, KelSize region) : memory(size(window, region), window % 7) {
    EXPECT_EQ(Functions<T>::init(&state, region, window, 0, memory.data()), kelOk);
  }
};

template <class T> struct Result {
  std::vector<KelPoint32f> to;
  std::vector<int8_t> status;
  std::vector<float> error;

  // Runs the tracker once, with the points themselves as first guesses. Status 99 and error -1 are
  // no results of a successful call, so an entry left unwritten shows.
  Result(const Pyramid<T>& first, const Pyramid<T>& second, const std::vector<KelPoint32f>& points, int window,
         int maxLevel, int maxSteps, float threshold, KelSize region, bool inPlace = false)
      : to(points), status(points.size(), 99), error(points.size(), -1) {
    const State<T> state(window, region);
    // In place, the points are read from the same array that receives the results, so the library
    // must not need a point again after writing it.
    const KelPoint32f* const from = inPlace ? to.data() : points.data();
    // Comes after the state, so that Init runs without traps and the tracking with them.
    const test::Traps traps;
    EXPECT_EQ(Functions<T>::track(&first.record, &second.record, from, to.data(), status.data(), error.data(),
                                  int(points.size()), window, maxLevel, maxSteps, threshold, state.state),
              kelOk);
  }
};

template <class T> void checkTracker(const char* name) {
  const KelSize size{97, 75};
  const Pyramid<T> first(size, 3, hills), second(size, 3, movedHills);
  std::vector<KelPoint32f> points;  // also close to the edges, and beyond them
  // 7 rows of 11 points, or 4 rows in the slow build. The fractions in the steps give the points
  // varied positions between pixels.
  for (float y = -14; y < 90; y += test::kSanitized ? 33 : 17.3f)
    for (float x = -14; x < 112; x += 11.9f) points.push_back({x, y});

  for (const int window : {8, 9, 21}) {
    for (const int maxLevel : {0, 3}) {
      // Slopes around each point, of all but the largest level, and of all levels.
      for (const KelSize region : {KelSize{1, 1}, {98, 1}, size, {98, 76}}) {
        const Result<T> result(first, second, points, window, maxLevel, 12, 0.003f, region);
        const Twin<T> twin{first, second, window, 12, 0.003f, region};
        int different = 0;
        std::ostringstream last;
        for (size_t i = 0; i < points.size(); ++i) {
          const Tracked expected = twin.follow(points[i], points[i], maxLevel);
          const Tracked actual{result.to[i].x, result.to[i].y, result.status[i], result.error[i]};
          if (!alike(expected, actual))
            ++different,
                last << points[i].x << ", " << points[i].y << ": " << actual << ", should be " << expected << "\n";
        }
        // Where little of a window is seen, the last bit can decide where it goes.
        ASSERT_LE(different, 4) << name << ", window " << window << ", level " << maxLevel << ", region "
                                << region.width << "\n"
                                << last.str();
      }
    }
  }
}

TEST(Tracker, MatchesItsTwin) {
  checkTracker<uint8_t>("8u");
  checkTracker<uint16_t>("16u");
  checkTracker<float>("32f");
}

TEST(Tracker, FindsTheWayOfTheCamera) {
  for (const float rate : {2.0f, 1.5f}) {
    // The twin cannot judge a rate of 1.5, so the known movement does. The levels are then 97 x
    // 75, 64 x 50 and 43 x 33, and the library has to take the scales from the record.
    const Pyramid<uint8_t> first({97, 75}, 2, hills, rate), second({97, 75}, 2, movedHills, rate);
    for (const KelSize region : {KelSize{1, 1}, {97, 75}}) {
      for (const bool inPlace : {false, true}) {
        const Result<uint8_t> result(first, second, {{48, 37}, {30.5f, 40.2f}}, 21, 2, 20, 0.01f, region, inPlace);
        for (const KelPoint32f& p : {KelPoint32f{result.to[0].x - 48, result.to[0].y - 37},
                                     {result.to[1].x - 30.5f, result.to[1].y - 40.2f}}) {
          EXPECT_NEAR(p.x, -kMovedX, 0.03) << "rate " << rate << (inPlace ? ", in place" : "");
          EXPECT_NEAR(p.y, -kMovedY, 0.03) << "rate " << rate << (inPlace ? ", in place" : "");
        }
      }
    }
  }
}

// On a regular pattern a step too far can lead to another one back, again and again: the truth lies in the middle.
TEST(Tracker, StopsWhereItSwings) {
  // Squares of 2 x 2 pixels that repeat every 4, so a wrong match is never far away.
  const auto board = [](float x, float y) { return (int(x) / 2 + int(y) / 2) % 2 * 100; };
  const Pyramid<float> first({28, 28}, 0, board), aside({28, 28}, 0, [&](float x, float y) { return board(x + 1, y); }),
      down({28, 28}, 0, [&](float x, float y) { return board(x, y + 1); });
  for (const auto* second : {&aside, &down}) {
    const Result<float> result(first, *second, {{14, 14}}, 6, 0, 20, 0.001f, {28, 28});
    EXPECT_EQ(result.status[0], 0);
    // A shift of one pixel alone would put the point at 13. The 13.2 expected here is where
    // halving the step back leaves it.
    EXPECT_NEAR(second == &aside ? result.to[0].x : result.to[0].y, 13.2, 0.05);
  }
}

// Black and white next to each other: sums of their products do not fit into 32 bits.
TEST(Tracker, FollowsTheStrongestEdges) {
  const auto board = [](float x, float y) { return (int(x) / 2 + int(y) / 2) % 2 * 255; };
  // Linear interpolation a quarter of a pixel to the right, so the pattern around 32 is found at
  // 31.75.
  const auto moved = [&](float x, float y) { return 0.75f * float(board(x, y)) + 0.25f * float(board(x + 1, y)); };
  const Pyramid<uint8_t> first({64, 64}, 0, board), second({64, 64}, 0, moved);
  const Result<uint8_t> result(first, second, {{32, 32}}, 31, 0, 20, 0.001f, {64, 64});
  EXPECT_EQ(result.status[0], 0);
  EXPECT_NEAR(result.to[0].x, 31.75, 0.05);
  EXPECT_NEAR(result.to[0].y, 32, 0.05);
}

// Floats of the second image are read a millionth of a row lower than a point at whole numbers lies. Where rows are a
// million apart, that is an error between equal images.
TEST(Tracker, ReadsFloatsNeverQuiteOnARow) {
  // Neighbouring rows differ by x * 1e5, so a millionth of a row makes a difference of x / 10.
  const Pyramid<float> steep({32, 32}, 0, [](float x, float y) { return x * (y - 16) * 1e5f; });
  const Result<float> result(steep, steep, {{16, 16}}, 5, 0, 5, 0.01f, {32, 32});
  EXPECT_EQ(result.status[0], 0);
  // The window covers columns 14 to 18 and the error leaves out the last, so it is the root mean
  // square of 1.4, 1.5, 1.6 and 1.7, about 1.55.
  EXPECT_NEAR(result.error[0], 1.55, 0.1);  // x / 10, from 14 to 17
}

TEST(Tracker, LosesWhatIsNotThere) {
  const KelSize size{64, 64};
  const Pyramid<float> clear(size, 2, hills), flat(size, 2, [](float, float) { return 7; }),
      blind(size, 2, [](float, float) { return NAN; });
  const auto faintHills = [](int x, int y, int = 0) { return hills(float(x), float(y)) * 1e-7f; };
  const Pyramid<float> faint(size, 0, faintHills), faintBetween(size, 2, hills);
  // Level 2 keeps its hills and finds the point, then level 1 has too little contrast, hence the
  // expected status 1 + 1 = 2.
  faintBetween.levels[1]->fill(faintHills);
  struct {
    const Pyramid<float>& scene;
    KelPoint32f guess;
    // Expected is the level of the loss plus one: 3 when the coarsest of levels 0 to 2 already
    // fails. Guesses that are NaN or too large for an int must end there as well.
    int maxLevel, maxSteps, status;
  } cases[] = {
      {flat, {32, 32}, 2, 5, 3},   // nothing to hold on to
      {faint, {32, 32}, 0, 5, 1},  // too little
      {faintBetween, {32, 32}, 2, 5, 2}, {clear, {NAN, 32}, 2, 5, 3},
      {clear, {1e30f, 32}, 2, 5, 3},     {clear, {-3e9f, -INFINITY}, 2, 5, 3},
      {blind, {32, 32}, 0, 5, 1},  // the first step leads nowhere
      {blind, {32, 32}, 0, 1, 1},  // also if it is the last one
  };
  for (const auto& c : cases) {
    const KelPoint32f from{32, 32};
    KelPoint32f to = c.guess;
    int8_t status = 99;
    float error = -1;
    const State<float> state(9, size);
    ASSERT_EQ(keliOpticalFlowPyrLK_32f_C1R(&c.scene.record, &c.scene.record, &from, &to, &status, &error, 1, 9,
                                           c.maxLevel, c.maxSteps, 0.01f, state.state),
              kelOk);
    EXPECT_EQ(status, c.status) << c.guess.x << ", " << c.maxSteps << " steps";
    // A lost point gets an error of 0, not the -1 from before the call.
    EXPECT_EQ(error, 0);
  }
}

// The tightest states: the whole first level has its slopes found, and the windows are small or larger than that.
template <class T> void fillStates() {
  for (const KelSize size : {KelSize{1, 1}, {2, 3}, {9, 7}, {40, 3}, {5, 31}}) {
    const Pyramid<T> first(size, 0, hills), second(size, 0, movedHills);
    for (const int window : {1, 2, 3, 4, 7, 8, 20}) {
      // The positions are not compared. What counts is that the call succeeds, raises no trap and
      // leaves the bytes around its buffers alone. The last point lies outside each of these
      // images, and a window of 20 is larger than several of them.
      Result<T>(first, second, {{0, 0}, {4.3f, 2.6f}, {39, 30}}, window, 0, 5, 0.01f,
                {size.width + 1, size.height + 1});
    }
  }
}

TEST(Tracker, StaysWithinItsState) {
  fillStates<uint8_t>();
  fillStates<uint16_t>();
  fillStates<float>();
}

TEST(Tracker, ChecksItsArguments) {
  const Pyramid<uint16_t> good({20, 16}, 1, hills);
  const State<uint16_t> state(5, {20, 16});
  const State<float> other(5, {20, 16});
  const KelPoint32f from{9, 9};
  KelPoint32f to{3, 3};
  int8_t status = 99;
  float error;
  const auto track = [&](int count, int window, int maxLevel, int maxSteps, float threshold,
                         KelOptFlowPyrLKState* memory) {
    return keliOpticalFlowPyrLK_16u_C1R(&good.record, &good.record, &from, &to, &status, &error, count, window,
                                        maxLevel, maxSteps, threshold, memory);
  };
  // Several calls here are wrong in more than one way, to fix which error wins: a missing state
  // even without points to track, then a count of 0 or a window other than the state's, and then
  // the level.
  EXPECT_EQ(track(0, 5, 1, 1, 0, nullptr), kelErrNullPtr);
  EXPECT_EQ(track(0, 5, -1, 1, 0, state.state), kelErrSize);
  EXPECT_EQ(track(1, 6, -1, 1, 0, state.state), kelErrSize);
  EXPECT_EQ(track(1, 5, -1, 1, 0, state.state), kelErrBadArg);
  EXPECT_EQ(track(1, 5, 1, 0, 0, state.state), kelErrBadArg);
  EXPECT_EQ(track(1, 5, 1, 1, -1, state.state), kelErrBadArg);
  // This state was made for floats of the same window and region, so the data kind is its one
  // fault.
  EXPECT_EQ(track(1, 5, 1, 1, 0, other.state), kelErrDataType);

  // Pyramids that lack what the call needs.
  const auto trackBetween = [&](const KelPyramid& first, const KelPyramid& second, int maxLevel) {
    return keliOpticalFlowPyrLK_16u_C1R(&first, &second, &from, &to, &status, &error, 1, 5, maxLevel, 1, 0,
                                        state.state);
  };
  EXPECT_EQ(trackBetween(good.record, good.record, 2), kelErrBadArg);
  EXPECT_EQ(trackBetween({}, good.record, 0), kelErrNullPtr);
  EXPECT_EQ(trackBetween(good.record, {}, 0), kelErrNullPtr);
  Pyramid<uint16_t> bad({20, 16}, 1, hills);
  bad.images[1] = nullptr;
  EXPECT_EQ(trackBetween(good.record, bad.record, 1), kelErrNullPtr);
  // The missing image belongs to level 1, which a call for level 0 has no need of.
  EXPECT_EQ(trackBetween(good.record, bad.record, 0), kelOk);
  // The record points at this vector, so the call below sees the change.
  bad.steps[0] = 0;
  EXPECT_EQ(trackBetween(good.record, bad.record, 0), kelErrStep);
  const Pyramid<uint16_t> small({20, 15}, 0, hills);
  EXPECT_EQ(trackBetween(good.record, small.record, 0), kelErrSize);

  // A status counts to 127, one more than the level where a point was lost.
  std::vector images(128, good.images[0]);
  std::vector sizes(128, good.sizes[0]);
  std::vector rates(128, 1.0);
  std::vector steps(128, good.steps[0]);
  // All 128 levels share one image at rate 1, so nothing is lacking at level 127. It is refused
  // because a loss there would be status 128, too much for an int8_t, while 126 leads to 127 at
  // most.
  const KelPyramid tall{images.data(), sizes.data(), rates.data(), steps.data(), nullptr, 127};
  EXPECT_EQ(trackBetween(tall, tall, 126), kelOk);
  EXPECT_EQ(trackBetween(tall, tall, 127), kelErrBadArg);
}

TEST(Tracker, StatesHaveFixedSizes) {
  const struct {
    int window;
    KelSize region;
    KelDataKind type;
    // In the failing cases 7 is the value from before the call, since an error must leave the
    // output untouched.
    int result, bytes;
  } cases[] = {
      {1, {1, 1}, kelType8u, kelOk, 1034},
      {1, {1, 1}, kelType32f, kelOk, 48 * 16 + 8 * 36 + 4 * (96 + 2 * 32 + 96 + 32) + 116},
      {1, {1, 1}, kelType16u, kelOk, 48 * 16 + 12 * 36 + 4 * (96 + 2 * 32 + 96 + 32) + 116},
      {0, {1, 1}, kelType16s, kelErrSize, 7},
      {1, {1, 0}, kelType16s, kelErrSize, 7},
      {1, {1, 1}, kelType16s, kelErrDataType, 7},
      {1, {30000, 30000}, kelType8u, kelErrSizeTooLarge, 7},
      {INT32_MAX, {INT32_MAX, INT32_MAX}, kelType32f, kelErrSizeTooLarge, 7},
  };
  // The failing cases also fix the order: a bad window or region is reported before an unsupported
  // data kind. The largest sizes must be refused, not wrap around to a small number of bytes.
  for (const auto& c : cases) {
    int bytes = 7;
    EXPECT_EQ(keliOpticalFlowPyrLKGetSize(c.window, c.region, c.type, 0, &bytes), c.result) << c.bytes;
    EXPECT_EQ(bytes, c.bytes);
  }
  EXPECT_EQ(keliOpticalFlowPyrLKGetSize(1, {1, 1}, kelType8u, 0, nullptr), kelErrNullPtr);
  // Both pointers are null in these two calls, yet the window of 0 is reported first.
  EXPECT_EQ(keliOpticalFlowPyrLKInit_8u_C1R(nullptr, {1, 1}, 0, 0, nullptr), kelErrSize);
  EXPECT_EQ(keliOpticalFlowPyrLKInit_8u_C1R(nullptr, {1, 1}, 1, 0, nullptr), kelErrNullPtr);
}

}  // namespace
}  // namespace kel::tracking
