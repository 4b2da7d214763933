// Two hundred markers in a smooth landscape and in noise.
#include <cmath>
#include <queue>
#include <random>
#include <vector>

#include "support.h"

using namespace kel;
using namespace kel::bench;

static uint8_t smoothHeight(int x, int y) {
  const double waves = std::sin(x * 0.021) + std::sin(y * 0.017) + std::sin((x + 2 * y) * 0.007);
  // The three sines together stay within -3 and 3, so the height stays between 7 and 247 and the
  // cast cannot wrap.
  return uint8_t(127 + 40 * waves);
}
struct Landscape {
  Frame<uint8_t> bytes;
  Frame<float> floats;

  explicit Landscape(bool smooth) {
    std::mt19937 random(1);
    for (int y = 0; y < bytes.height; ++y) {
      for (int x = 0; x < bytes.width; ++x) {
        bytes.row(y)[x] = smooth ? smoothHeight(x, y) : uint8_t(random());
        // The same heights as in bytes, so the 8-bit and float floods see the same landscape.
        floats.row(y)[x] = bytes.row(y)[x];
      }
    }
  }
};
static const Landscape smooth(true), noise(false);

// start keeps the seeds unchanged, labels is the copy that a flood fills in.
template <class Label> struct Markers {
  Frame<Label> start, labels;

  Markers() {
    std::mt19937 random(2);
    std::memset(start.data(), 0, start.bytes());
    // Numbers up to 200 fit in either label type. Two seeds may hit the same pixel, in which case
    // the later one stays.
    for (int i = 1; i <= 200; ++i) start.row(int(random() % 1080))[random() % 1920] = Label(i);
  }
  // Must precede every flood: the labels are filled in place, and a second flood would find hardly
  // anything left to do.
  void restore() { copy(start, labels); }
};
static Markers<uint8_t> bytes;
static Markers<uint16_t> words;
static std::vector<uint8_t> buffer(64 << 20);

// Keeps a reference to the landscape, so it must outlive the returned lambda; smooth and noise are
// static.
static auto flood(const Landscape& land, KelNormKind norm, KelSegmentFlags flags) {
  return [&land, norm, flags] {
    bytes.restore();
    keliSegmentWatershed_8u_C1IR(land.bytes.data(), land.bytes.step, bytes.labels.data(), bytes.labels.step,
                                 bytes.labels.size(), norm, flags, buffer.data());
  };
}
static auto floodFloats(const Landscape& land, KelNormKind norm) {
  return [&land, norm] {
    words.restore();
    keliSegmentWatershed_32f16u_C1IR(land.floats.data(), land.floats.step, words.labels.data(), words.labels.step,
                                     words.labels.size(), norm, kelSegmentDistance, buffer.data());
  };
}

// The same flood as anyone would write it.
static auto floodFromHeap(const Landscape& land) {
  return [&land] {
    struct Entry {
      int level, turn, x, y;
      bool operator<(const Entry& other) const {
        // std::priority_queue puts the largest entry on top, so the comparison is reversed: the
        // lowest level comes first and, among equals, the earliest turn. Without turn, pixels on a
        // plateau would come out in no particular order.
        return level != other.level ? level > other.level : turn > other.turn;
      }
    };
    bytes.restore();
    std::priority_queue<Entry> heap;
    int turn = 0;
    const Frame<uint8_t>&heights = land.bytes, &labels = bytes.labels;
    for (int y = 0; y < labels.height; ++y)
      for (int x = 0; x < labels.width; ++x)
        if (labels.row(y)[x]) heap.push({heights.row(y)[x], turn++, x, y});
    // Takes the lowest waiting pixel and passes its label on to its unlabelled neighbours, until
    // all reachable pixels are labelled.
    while (!heap.empty()) {
      const Entry e = heap.top();
      heap.pop();
      for (const auto& [dx, dy] : {std::pair(-1, 0), {1, 0}, {0, -1}, {0, 1}}) {
        const int x = e.x + dx, y = e.y + dy;
        if (x < 0 || x >= labels.width || y < 0 || y >= labels.height || labels.row(y)[x]) continue;
        // Labelling before pushing means that the test above rejects the pixel from now on, so it
        // enters the heap only once.
        labels.row(y)[x] = labels.row(e.y)[e.x];
        // The level never falls along a path. From level 90, a neighbour of height 70 is queued at
        // 90 and one of height 120 at 120.
        heap.push({std::max<int>(e.level, heights.row(y)[x]), turn++, x, y});
      }
    }
  };
}

static Group queue = Group("watershed by level")
                         .add("smooth", flood(smooth, kelNormL1, kelSegmentQueue))
                         .add("smooth, 8 neighbours", flood(smooth, kelNormInf, kelSegmentQueue))
                         .add("smooth, borders", flood(smooth, kelNormL1, kelSegmentQueue | kelSegmentBorder4))
                         .add("noise", flood(noise, kelNormL1, kelSegmentQueue))
                         .add("smooth, binary heap", floodFromHeap(smooth))
                         .add("noise, binary heap", floodFromHeap(noise))
                         .add("copy", [] { copy(smooth.bytes, bytes.labels); });
static auto grow(KelSegmentFlags flags) {
  return [flags] {
    bytes.restore();
    keliSegmentGradient_8u_C1IR(smooth.bytes.data(), smooth.bytes.step, bytes.labels.data(), bytes.labels.step,
                                bytes.labels.size(), kelNormL1, flags, buffer.data());
  };
}
static Group gradient = Group("gradient segmentation").add("smooth", grow(0)).add("borders", grow(kelSegmentBorder4));

// Segments of 120 x 108 pixels.
static auto bound(KelNormKind norm) {
  return [norm] {
    // Built on the first run and shared by both norms, as the static belongs to the lambda's code
    // and not to its captures.
    static const Markers<uint8_t>& tiles = *[] {
      // The random seeds set by the constructor are all overwritten: 16 columns by 10 rows of
      // tiles get the labels 1 to 160, so 255 is free for the borders.
      auto* m = new Markers<uint8_t>;
      for (int y = 0; y < 1080; ++y)
        for (int x = 0; x < 1920; ++x) m->start.row(y)[x] = uint8_t(1 + x / 120 + y / 108 * 16);
      return m;
    }();
    // The borders are drawn into the labels themselves, so every run needs unbroken tiles again.
    copy(tiles.start, bytes.labels);
    keliBoundSegments_8u_C1IR(bytes.labels.data(), bytes.labels.step, bytes.labels.size(), 255, norm);
  };
}
static Group boundaries = Group("borders between segments").add("L1", bound(kelNormL1)).add("Inf", bound(kelNormInf));

static Group distance = Group("watershed by distance")
                            .add("smooth Inf", flood(smooth, kelNormInf, kelSegmentDistance))
                            .add("smooth L1", flood(smooth, kelNormL1, kelSegmentDistance))
                            .add("smooth L2", flood(smooth, kelNormL2, kelSegmentDistance))
                            .add("smooth fine", flood(smooth, 3, kelSegmentDistance))
                            .add("noise Inf", flood(noise, kelNormInf, kelSegmentDistance))
                            .add("noise L1", flood(noise, kelNormL1, kelSegmentDistance));
static Group floatDistance = Group("watershed by distance 32f")
                                 .add("smooth Inf", floodFloats(smooth, kelNormInf))
                                 .add("smooth L1", floodFloats(smooth, kelNormL1))
                                 .add("smooth fine", floodFloats(smooth, 3))
                                 .add("noise L1", floodFloats(noise, kelNormL1));
