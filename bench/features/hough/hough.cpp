/*
 * Measures the library's search for straight lines and for segments on the edges of the painted
 * scene. Beside the full line search stand a plain vote of every edge pixel for 180 angles, and a
 * loop that just increments counters at places worked out beforehand. The static objects depend on
 * their order: the edges are drawn first, then `counters` collects its places from them, and the
 * spec for segments is allocated before it is initialised.
 */
#include <cmath>
#include <vector>

#include "features/scene.h"

using namespace kel;
using namespace kel::bench;

// One pixel of distance and one degree of angle, which is why the plain loops count 180 angles.
static constexpr KelPointPolar step{1, float(M_PI / 180)};
static constexpr int most = 100, threshold = 150;

static Frame<uint8_t> edges;
static uint8_t* const buffer = static_cast<uint8_t*>(std::malloc(32 << 20));
static KelPointPolar lines[most];
static int32_t count;

static bool drawEdges() {
  // The scene is needed just long enough to find its edges and is freed on return. It can be const
  // because `paintScene` writes through a const frame.
  const Frame<uint8_t> scene;
  paintScene(scene);
  keliCannyBorder_8u_C1R(scene.data(), scene.step, edges.data(), edges.step, edges.size(), kelDiffFilterSobel,
                         kelMask3x3, kelBorderReplicate, 0, 40, 100, kelGradientNormL2, buffer);
  return true;
}

// What it takes to count all votes, if one knew where.
class Counters {
 public:
  Counters() {
    for (int k = 0; k < 180; ++k) {
      const double cosine = std::cos(k * M_PI / 180), sine = std::sin(k * M_PI / 180);
      for (int y = 0; y < edges.height; ++y) {
        for (int x = 0; x < edges.width; ++x) {
          if (!edges.row(y)[x]) continue;
          // The distance can be negative, so 3000 is added. In a frame of 1920 by 1080 its
          // magnitude stays below 2203, well within the 6001 counters. The angle isn't part of the
          // place: all 180 angles share one row of counters.
          places_.push_back(3000 + int(std::lrint(x * cosine + y * sine)));
        }
      }
    }
  }
  void run() {
    int* const votes = votes_.data();
    for (const int place : places_) ++votes[place];
  }

 private:
  std::vector<int> places_, votes_ = std::vector<int>(6001);
};

static void plain() {
  // The votes are allocated and cleared anew in every call, 180 * 6001 = 1080180 counters, so this
  // is part of what is measured.
  std::vector<int> votes(180 * 6001);
  float cosines[180], sines[180];
  for (int k = 0; k < 180; ++k)
    cosines[k] = std::cos(float(k) * step.theta), sines[k] = std::sin(float(k) * step.theta);
  for (int y = 0; y < edges.height; ++y) {
    for (int x = 0; x < edges.width; ++x) {
      if (!edges.row(y)[x]) continue;
      for (int k = 0; k < 180; ++k) {
        // Each angle has a row of 6001 counters with distance 0 in its middle. For k = 90, x = 10
        // and y = 20 the distance is 20 and the index 90 * 6001 + 3020 = 543110.
        ++votes[size_t(k * 6001 + 3000 + int(std::lrint(float(x) * cosines[k] + float(y) * sines[k])))];
      }
    }
  }
  // Nothing reads the votes, so without this the compiler could drop the loops.
  benchmark::DoNotOptimize(votes.data());
}

// The variable exists for its initialiser, which has to run before the constructor of `counters`
// reads the edges.
static const bool drawn = drawEdges();
static Counters counters;
static Group hough = Group("lines")
                         .add("kelcv",
                              [] {
                                keliHoughLine_8u32f_C1R(edges.data(), edges.step, edges.size(), step, threshold, lines,
                                                        most, &count, buffer);
                              })
                         .add("plain loops, votes only", plain)
                         .add("counters only", [] { counters.run(); });

// --- Segments ---

static KelHoughProbLineSpec* const spec = static_cast<KelHoughProbLineSpec*>(std::malloc(1 << 12));
static KelLineSegment found[1000];
// Fills the spec once, ahead of the cases that use it. The spec is made for the size of `edges`
// and the same step as the line search.
static const KelResult ready = keliHoughProbLineInit_8u32f_C1R(edges.size(), step, 0, spec);
static Group segments = Group("segments").add("kelcv", [] {
  keliHoughProbLine_8u32f_C1R(edges.data(), edges.step, edges.size(), 50, 50, 3, found, 1000, &count, buffer, spec);
});
