/*
 * Sets the library's FAST corner detector beside a loop that judges each pixel by itself, for
 * several radii and arc lengths. `compare` prepares everything that depends on radius and arc
 * while a group is built: a spec for each library case and a `Plain` with its table of offsets.
 * The cases then do nothing but detect. They write to the same corner and score images, so they
 * have to run one after another.
 */
#include <algorithm>
#include <vector>

#include "features/corners/fast_spec.h"
#include "features/scene.h"

using namespace kel::bench;

static Frame<uint8_t> source, corners, scores;
static uint8_t* const buffer = static_cast<uint8_t*>(std::malloc(1 << 20));
static constexpr int threshold = 20;

// The test as anyone would write it: each pixel by itself, and away from it as soon as it can be no corner.
class Plain {
 public:
  Plain(int radius, int arc) : radius_(radius), arc_(arc) {
    const kel::features::FastCircle circle(radius);
    // Turns each point of the circle into a distance in memory from its centre. With a step of
    // 2048, x = 1 and y = -3 become -6143. The table therefore holds just for images with the step
    // of `source`.
    for (int i = 0; i < circle.length; ++i) at_.push_back(circle.pixel[i].y * source.step + circle.pixel[i].x);
  }

  void run() const {
    const int w = source.width, h = source.height;
    // The loops below leave a margin of `radius_` pixels alone, yet suppression reads one pixel
    // into it. Clearing makes those neighbours count as no corner.
    for (int y = 0; y < h; ++y) std::memset(corners.row(y), 0, size_t(w)), std::memset(scores.row(y), 0, size_t(w));
    for (int y = radius_; y < h - radius_; ++y) {
      for (int x = radius_; x < w - radius_; ++x) scores.row(y)[x] = uint8_t(score(source.row(y) + x));
    }
    // Suppression needs the finished scores to the right and below, so it can't be merged into the
    // loop above.
    for (int y = radius_; y < h - radius_; ++y) {
      for (int x = radius_; x < w - radius_; ++x) {
        const uint8_t* const p = scores.row(y) + x;
        const int s = scores.step;
        if (*p == 0) continue;
        // A tie doesn't suppress: two neighbours that both score 30 are both marked. The mark is
        // the comparison's result, so 1 or 0.
        corners.row(y)[x] = std::max({p[-s - 1], p[-s], p[-s + 1], p[-1], p[1], p[s - 1], p[s], p[s + 1]}) <= *p;
      }
    }
  }

 private:
  int score(const uint8_t* p) const {
    const int n = int(at_.size()), high = *p + threshold, low = *p - threshold;
    // Looks at four pixels a quarter of the circle apart. An arc of at least half the circle
    // touches one of each opposite pair: of 16 pixels, any 9 in a row include number 0 or 8, and 4
    // or 12. Most pixels of a smooth area thus need no walk around the circle.
    const int a = p[at_[0]], b = p[at_[n / 2]], c = p[at_[n / 4]], d = p[at_[n * 3 / 4]];
    const bool bright = (a > high || b > high) && (c > high || d > high);
    const bool dark = (a < low || b < low) && (c < low || d < low);
    if (!bright && !dark) return 0;
    // The score is the largest, over all arcs, of the smallest difference within the arc. Arcs
    // whose weakest pixels differ by 25 and 30 give 30. No corner gives 0, and a corner gives 21
    // to 255, which fits a byte.
    int best = 0;
    for (int first = 0; first < n; ++first) {
      int least = 255;
      // Leaves an arc once it can no longer beat the best one or pass the threshold.
      for (int i = 0; i < arc_ && least > std::max(best, threshold); ++i) {
        // Wraps around the end of the circle: with 16 pixels, first = 14 and i = 3 give 17 - 16 =
        // 1.
        const int pixel = p[at_[first + i < n ? first + i : first + i - n]];
        least = std::min(least, bright ? pixel - *p : *p - pixel);
      }
      if (least > threshold) best = std::max(best, least);
    }
    return best;
  }

  int radius_, arc_;
  std::vector<int> at_;
};

static Group compare(int radius, int arc) {
  int32_t size = 0;
  keliFastNGetSize(source.size(), radius, arc, 32, kelFastNCorners, kelType8u, 1, &size);
  // The outer lambda runs while the group is built and initialises the spec; the inner one is the
  // case. It holds a plain pointer, so the spec has to live as long as the case does.
  const auto find = [=](int options) {
    KelFastNSpec* const spec = static_cast<KelFastNSpec*>(std::malloc(size_t(size)));
    keliFastNInit(source.size(), radius, arc, 32, options, threshold, kelType8u, 1, spec);
    return [=] {
      int32_t count = 0;
      keliFastN_8u_C1R(source.data(), source.step, corners.data(), corners.step, scores.data(), scores.step, &count,
                       {0, 0}, source.size(), spec, buffer);
    };
  };
  const Plain plain(radius, arc);
  Group group("FAST, radius " + std::to_string(radius) + ", N = " + std::to_string(arc));
  group.add("scores, suppression", find(kelFastNCorners | kelFastNScore | kelFastNNms)).add("plain loop", [=] {
    plain.run();
  });
  // Of the pairs below, just radius 3 with N = 9 gets these extra cases.
  if (arc == 9) group.add("corners only", find(kelFastNCorners));
  if (arc == 9)
    group.add("with orientation", find(kelFastNCorners | kelFastNScore | kelFastNNms | kelFastNOrientation));
  return group;
}

static Group usual = (paintScene(source), compare(3, 9));
static Group others[] = {compare(1, 5),  compare(2, 7),  compare(3, 10), compare(3, 12),
                         compare(5, 15), compare(7, 21), compare(9, 27), compare(9, 40)};
