// Floods in the order of levels, against the same floods with a queue for each level and no work image.
#include <algorithm>
#include <cstdlib>
#include <deque>

#include "kelcv/segmentation.h"
#include "support/image.h"

namespace kel::segmentation {
namespace {

using test::Buffer;
using test::Image;

// The four axis neighbours come first, so a loop bound of 4 or 8 chooses the connectivity. The
// order also settles ties in plainGradient.
constexpr int kAround[8][2] = {{-1, 0}, {1, 0}, {0, -1}, {0, 1}, {-1, -1}, {1, -1}, {-1, 1}, {1, 1}};

// Labels, and the border value outside of the image.
template <class Label> int read(const Image<Label>& labels, int x, int y) {
  const bool inside = x >= 0 && x < labels.width && y >= 0 && y < labels.height;
  // Widened to int, this equals border in plainWatershed, so outside pixels neither take a flood
  // nor count as a foreign label.
  return inside ? labels.get(x, y) : Label(-1);
}

// One first-in, first-out queue for each 8-bit value. take() searches upward from the given level
// and leaves it at the level of the point it returns, so a caller that queues something lower must
// lower the level itself. When nothing is left, the level ends at 256.
struct Queues {
  std::deque<KelPoint> levels[256];

  bool take(int& level, KelPoint& p) {
    while (level < 256 && levels[level].empty()) ++level;
    if (level == 256) return false;
    p = levels[level].front();
    levels[level].pop_front();
    return true;
  }
};

// Floods labels in place. A pixel gets its label when it is queued, which makes it nonzero and
// keeps it from being queued twice. Without borders it copies the pixel that reached it; with
// borders it judges by the labels around it, whichever pixel came first.
template <class Label>
void plainWatershed(const Image<uint8_t>& source, Image<Label>& labels, bool eight, int borders) {
  constexpr int border = Label(-1);
  const int flows = eight ? 8 : 4;
  Queues queues;
  for (int y = 0; y < labels.height; ++y) {
    for (int x = 0; x < labels.width; ++x) {
      const int label = labels.get(x, y);
      if (label == 0) continue;
      bool shore = false, touches = false;
      for (int i = 0; i < 8; ++i) {
        const int other = read(labels, x + kAround[i][0], y + kAround[i][1]);
        shore |= i < flows && other == 0;
        touches |= i < (borders & 0x80 ? 8 : 4) && other != 0 && other != border && other != label;
      }
      if (shore) queues.levels[source.get(x, y)].push_back({x, y});
      // Written during the scan, so later pixels see a border here: of the touching pair 1 2, the
      // 1 becomes border and the 2 stays. If the pixel was queued above, it still passes the flood
      // on.
      if (touches && borders && label != border) labels.set(x, y, Label(border));
    }
  }
  KelPoint p;
  for (int level = 0; queues.take(level, p);) {
    for (int i = 0; i < flows; ++i) {
      const int x = p.x + kAround[i][0], y = p.y + kAround[i][1];
      if (read(labels, x, y) != 0) continue;
      // Ground below the present level joins the present queue: at level 80 a pixel of 16 goes
      // into queue 80. The level therefore never has to go back.
      queues.levels[std::max<int>(level, source.get(x, y))].push_back({x, y});
      std::vector<int> found;
      for (int j = 0; j < (borders & 0x40 ? 4 : 8); ++j) {
        const int other = read(labels, x + kAround[j][0], y + kAround[j][1]);
        if (other != 0 && other != border) found.push_back(other);
      }
      // Found labels 1, 1, 3 give a count of 2 out of 3 and so a border. Finding no label at all
      // gives a border too.
      const bool one = !found.empty() && std::count(found.begin(), found.end(), found[0]) == int(found.size());
      labels.set(x, y, borders == 0 ? labels.get(p.x, p.y) : Label(one ? found[0] : border));
    }
  }
}

template <class Label> void compareWatersheds(auto getSize, auto run) {
  std::mt19937 random(1);
  for (int i = 0; i < (test::kSanitized ? 100 : 1500); ++i) {
    Image<uint8_t> source(1 + int(random() % 14), 1 + int(random() % 14), 1, {.gap = i % 3});
    Image<Label> expected(source.width, source.height), labels(source.width, source.height, 1, {.gap = 2, .shift = 1});
    const uint32_t levels = 1 + random() % 30, rarity = 2 + random() % 20;
    source.fill([&](int, int, int) { return random() % levels * 8; });
    expected.fill([&](int, int, int) { return random() % rarity ? 0 : random() % 9 ? 1 + random() % 4 : Label(-1); });
    labels.copyFrom(expected);

    const KelNormKind norm = i % 2 ? kelNormInf : kelNormL1;
    // Gives 0, 0x40, 0x80 and 0xC0; together with the norm, all eight pairs come up in 8 rounds.
    const int borders = i / 2 % 4 * 0x40;
    plainWatershed(source, expected, norm == kelNormInf, borders);
    int bytes = 0;
    ASSERT_EQ(getSize(source.size(), &bytes), kelOk);
    Buffer buffer(bytes, i % 5 - 1);
    ASSERT_EQ(run(source.at(), source.step, labels.at(), labels.step, source.size(), norm, kelSegmentQueue | borders,
                  buffer.data()),
              kelOk);
    ASSERT_TRUE(test::same(expected, labels)) << "norm " << norm << ", borders " << borders;
  }
}

TEST(LevelFlood, FloodsLowPlacesFirst) {
  compareWatersheds<uint8_t>(keliSegmentWatershedGetBufferSize_8u_C1R, keliSegmentWatershed_8u_C1IR);
  compareWatersheds<uint16_t>(keliSegmentWatershedGetBufferSize_8u16u_C1R, keliSegmentWatershed_8u16u_C1IR);
}

// Grows labels by the difference between neighbouring pixels. In grown, 0 is free, 1 to 253 are
// labels, 254 is a border, and 255 marks the frame and pixels waiting in a queue; other % 255 thus
// picks labels and borders. Unlike in plainWatershed, a pixel gets its label when it leaves the
// queue, from what its neighbours are by then.
void plainGradient(const Image<uint8_t>& source, Image<uint8_t>& labels, bool eight, int borders) {
  Image<uint8_t> grown(labels.width, labels.height);
  grown.fill([&](int x, int y, int) {
    // The frame is neither free nor a label, so growth stops there and the neighbours of inner
    // pixels can be read without a check of bounds.
    const bool frame = x == 0 || y == 0 || x == labels.width - 1 || y == labels.height - 1;
    return frame ? 255 : labels.get(x, y);
  });
  const int neighbours = eight ? 8 : 4;
  const auto difference = [&](KelPoint a, KelPoint b) {
    int most = 0;
    for (int c = 0; c < source.channels; ++c)
      most = std::max(most, std::abs(source.get(a.x, a.y, c) - source.get(b.x, b.y, c)));
    return most;
  };
  Queues queues;
  bool grew = false;
  for (int y = 1; y < labels.height - 1; ++y) {
    for (int x = 1; x < labels.width - 1; ++x) {
      int least = 256;
      for (int i = 0; i < neighbours; ++i) {
        const KelPoint n{x + kAround[i][0], y + kAround[i][1]};
        if (grown.get(n.x, n.y) % 255) least = std::min(least, difference({x, y}, n));
      }
      if (grown.get(x, y) != 0 || least == 256) continue;
      queues.levels[least].push_back({x, y});
      grown.set(x, y, 255);
      grew = true;
    }
  }
  KelPoint p;
  for (int level = 0; queues.take(level, p);) {
    int best = 256, label = 0;
    for (int i = 0; i < neighbours; ++i) {
      const KelPoint n{p.x + kAround[i][0], p.y + kAround[i][1]};
      const int other = grown.get(n.x, n.y), d = difference(p, n);
      // Of equally near neighbours the last label in the order of kAround wins: 1 on the left and
      // 2 on the right, both 8 away, give 2. A border wins only if it is nearer than all labels.
      if (other % 255 && (d < best || (d == best && other != 254))) best = d, label = other;
    }
    for (int i = 0; i < (borders & 0x80 ? 8 : borders ? 4 : 0); ++i) {
      const int other = grown.get(p.x + kAround[i][0], p.y + kAround[i][1]);
      if (other % 255 && other != 254 && other != label) label = 254;
    }
    grown.set(p.x, p.y, uint8_t(label));
    for (int i = 0; i < neighbours; ++i) {
      const KelPoint n{p.x + kAround[i][0], p.y + kAround[i][1]};
      if (grown.get(n.x, n.y) != 0) continue;
      queues.levels[difference(p, n)].push_back(n);
      // The step to n may be smaller than the one that led to p: from level 16 a difference of 8
      // sends the search back to 8. Without this, take() would pass over n.
      level = std::min(level, difference(p, n));
      grown.set(n.x, n.y, 255);
    }
  }
  // If nothing could grow, the labels stay as they were, without a frame of 255.
  if (grew) labels.copyFrom(grown);
}

TEST(LevelFlood, GrowsWhereGradientsAreSmall) {
  std::mt19937 random(1);
  for (int i = 0; i < (test::kSanitized ? 100 : 3000); ++i) {
    const int channels = i % 3 ? 1 : 3;
    Image<uint8_t> source(1 + int(random() % 14), 1 + int(random() % 14), channels, {.gap = i % 4});
    Image<uint8_t> expected(source.width, source.height), labels(source.width, source.height, 1, {.gap = 1});
    const uint32_t levels = 1 + random() % 30, rarity = 2 + random() % 20;
    source.fill([&](int, int, int) { return random() % levels * 8; });
    expected.fill([&](int, int, int) {
      return random() % rarity ? 0 : random() % 5 ? random() % 4 : 253 + random() % 3;
    });
    labels.copyFrom(expected);

    const KelNormKind norm = i % 2 ? kelNormInf : kelNormL1;
    const int borders = i / 2 % 4 * 0x40;
    plainGradient(source, expected, norm == kelNormInf, borders);
    int bytes = 0;
    ASSERT_EQ(keliSegmentGradientGetBufferSize_8u_C1R(source.size(), &bytes), kelOk);
    Buffer buffer(bytes, i % 9 - 1);
    const auto run = channels == 1 ? keliSegmentGradient_8u_C1IR : keliSegmentGradient_8u_C3IR;
    // The reference is not told of the low bits 3, so they must not alter the result.
    ASSERT_EQ(run(source.at(), source.step, labels.at(), labels.step, labels.size(), norm, borders | 3, buffer.data()),
              kelOk);
    ASSERT_TRUE(test::same(expected, labels)) << "norm " << norm << ", borders " << borders;
  }
}

TEST(LevelFlood, RefusesGradientsItCannotFollow) {
  uint8_t source[18] = {}, labels[6] = {}, buffer[300];
  // The results fix the order of the checks: size, steps, norm. In the last case a row has 3 *
  // 2^30 bytes, which as a 32-bit int would be negative and pass for short.
  struct Case {
    int sourceStep, labelStep;
    KelSize size;
    KelNormKind norm;
    KelResult result;
  } const cases[] = {{0, 0, {2, 0}, 2, kelErrSize},      {5, 2, {2, 3}, 2, kelErrStep},
                     {6, 1, {2, 3}, 2, kelErrStep},      {6, 2, {2, 3}, 2, kelErrBadArg},
                     {6, 2, {2, 3}, -1, kelErrBadArg},   {6, 2, {2, 3}, 1, kelOk},
                     {6, 2, {1 << 30, 3}, 1, kelErrStep}};
  for (const Case& c : cases) {
    EXPECT_EQ(keliSegmentGradient_8u_C3IR(source, c.sourceStep, labels, c.labelStep, c.size, c.norm, 0, buffer),
              c.result)
        << &c - cases;
  }
  EXPECT_EQ(keliSegmentGradient_8u_C3IR(source, 0, labels, 0, {0, 0}, 0, 0, nullptr), kelErrNullPtr);
  int bytes = 5;
  // At 17 bytes a pixel, as in the sum below, this would take 6.8 billion bytes, more than an int
  // holds.
  EXPECT_EQ(keliSegmentGradientGetBufferSize_8u_C3R({20000, 20000}, &bytes), kelErrSizeTooLarge);
  EXPECT_EQ(keliSegmentGradientGetBufferSize_8u_C3R({3, 2}, &bytes), kelOk);
  EXPECT_EQ(bytes, 17 * 6 + 115);
}

}  // namespace
}  // namespace kel::segmentation
