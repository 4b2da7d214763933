// Floods by distance against the same sweeps written down pixel by pixel.
#include <algorithm>
#include <cmath>
#include <vector>

#include "kelcv/segmentation.h"
#include "support/image.h"

namespace kel::segmentation {
namespace {

using test::Buffer;
using test::Image;

// The way from a pixel to the neighbour whose label it takes; {0, 0} means that it keeps its own.
struct Offset {
  int dx, dy;
};

// Which neighbours a pixel looks at, the ones that win ties first. `ahead` is the side from which the sweep comes along
// the row, `side` the row it comes from.
std::vector<Offset> neighbours(int ahead, int side, bool corners, bool first, bool last) {
  // The first pixel of a row has nothing ahead of it and looks only straight at the side row, even
  // when corners count.
  if (first) return {{0, side}};
  if (!corners) return {{ahead, 0}, {0, side}};
  if (last) return {{ahead, 0}, {ahead, side}, {0, side}};
  return {{ahead, 0}, {ahead, side}, {0, side}, {-ahead, side}};
}

// Floods bytes with a single number per pixel, the level in the high bits and the distance below
// it, so that one comparison orders by level first. The constructor does the whole flood and
// changes the labels in place; later only isHarder is needed, to choose between two pixels at a
// border.
template <class Label> class TwinOfBytes {
 public:
  // An image one pixel wide takes the weights of kelNormL1 whatever norm was asked for. Unmarked
  // pixels start at 1 << 40, above the highest level, 255 << 23.
  TwinOfBytes(const Image<uint8_t>& source, Image<Label>& labels, KelNormKind norm)
      : source_(source),
        labels_(labels),
        width_(source.width),
        height_(source.height),
        norm_(width_ == 1 ? +kelNormL1 : norm),
        costs_(size_t(width_ * height_), int64_t(1) << 40),
        from_(costs_.size(), Offset{0, 0}),
        pending_(costs_.size(), 0),
        pendingRows_(size_t(height_), 1) {
    for (int y = 0; y < height_; ++y)
      for (int x = 0; x < width_; ++x)
        if (labels.get(x, y)) cost(x, y) = level(x, y);
    // An unmarked first pixel gets a cost that is above every level but below the starting cost of
    // the others. Label 0 can therefore spread from it, and a flood from a marker still replaces
    // it, as 0x7FC00000 exceeds 255 << 23 by 4194304 units of distance.
    if (!labels.get(0, 0)) cost(0, 0) = 0x7FC00000;

    for (int x = 1; x < width_; ++x) visit(x, 0, {{-1, 0}}, false);
    for (int x = width_ - 2; x >= 0; --x) visit(x, 0, {{1, 0}}, false);
    for (int y = 1; y < height_; ++y) sweep(y, -1, false, false);
    // This is the first sweep that marks pending pixels; the repeated sweeps below depend on those
    // marks.
    for (int y = height_ - 2; y >= 0; --y) sweep(y, 1, false, true);
    for (bool changed = true; changed && height_ > 1;) {
      for (int y = 1; y < height_; ++y) sweep(y, -1, true, true);
      // Only the upward half decides whether another round follows. Row 0 is visited in that half
      // alone.
      changed = false;
      for (int y = height_ - 2; y >= 0; --y) changed |= sweep(y, 1, true, true);
    }
  }
  int64_t& cost(int x, int y) { return costs_[size_t(y * width_ + x)]; }
  bool isHarder(int ax, int ay, int bx, int by) { return cost(ax, ay) > cost(bx, by); }

 private:
  // One level outweighs 8388608 units of distance, far more than these images can add up.
  int64_t level(int x, int y) const { return int64_t(source_.get(x, y)) << 23; }

  bool sweep(int y, int side, bool onlyPending, bool mark) {
    if (onlyPending && !pendingRows_[size_t(y)]) return false;
    bool changed = false;
    for (int x = 0; x < width_; ++x) {
      if (onlyPending && !pending_[size_t(y * width_ + x)]) continue;
      auto list = neighbours(-1, side, norm_ == 0 || norm_ == 2, x == 0, x == width_ - 1);
      // Only a strictly lower cost wins in visit, so the order of the list settles ties. Repeated
      // upward sweeps try the right diagonal before the left one, unlike the first upward sweep.
      if (onlyPending && side == 1 && list.size() == 4) std::swap(list[1], list[3]);
      changed |= visit(x, y, list, mark);
    }
    // The way back adds only what comes from the right, except for norm 3, which needs a neighbour
    // in each direction for its combined distance.
    for (int x = width_ - 2; x >= 0; --x) {
      if (onlyPending && !pending_[size_t(y * width_ + x)]) continue;
      changed |= visit(x, y, norm_ == 3 ? std::vector<Offset>{{1, 0}, {0, side}} : std::vector<Offset>{{1, 0}}, mark);
    }
    // A change here can matter to the rows on both sides, so they are flagged; this row is done
    // until one of them changes.
    if (mark) {
      pendingRows_[size_t(y)] = 0;
      if (y > 0) pendingRows_[size_t(y - 1)] |= changed;
      if (y + 1 < height_) pendingRows_[size_t(y + 1)] |= changed;
    }
    return changed;
  }

  // Finds the cheapest way in from the listed neighbours, takes it if it beats the present cost,
  // and then copies the label along the remembered offset. Returns whether cost or label changed.
  bool visit(int x, int y, const std::vector<Offset>& list, bool mark) {
    // Indexed by norm. With norm 2 a diagonal step costs 15, less than the 22 of two straight
    // ones. Norms 1 and 3 are not given diagonals.
    constexpr int beside[] = {1, 1, 11, 64}, corner[] = {1, 1, 15, 0};
    int64_t best = INT64_MAX;
    Offset from{};
    for (const Offset o : list) {
      const int64_t reached = cost(x + o.dx, y + o.dy) + (o.dx && o.dy ? corner : beside)[norm_];
      if (reached < best) best = reached, from = o;
    }
    // Two neighbours less than 64 apart act as a slanting front. With equal costs the square root
    // gives 90.5, half of it rounds to 45, and the pixel costs 45 more than either instead of 64.
    // At a difference of 64 the correction would be 0, so the two rules meet.
    if (norm_ == 3 && list.size() == 2) {
      const double d = std::abs(double(cost(x + list[0].dx, y) - cost(x, y + list[1].dy)));
      if (d < 64) best += std::lround((d + std::sqrt(8192 - d * d)) / 2) - 64;
    }
    // Climbing to a higher level drops the distance covered so far, while going down keeps the
    // cost. A marker starts at exactly its level, so nothing is cheaper and it keeps its label.
    best = std::max(best, level(x, y));

    const size_t i = size_t(y * width_ + x);
    bool changed = cost(x, y) > best;
    if (changed) cost(x, y) = best, from_[i] = from;
    // The label is read again even if the cost stays, because the neighbour may have been taken
    // over by another segment since.
    const Label label = labels_.get(x + from_[i].dx, y + from_[i].dy);
    changed |= label != labels_.get(x, y);
    labels_.set(x, y, label);
    if (!mark) return changed;
    pending_[i] = 0;
    for (int dy = -1; dy <= 1; ++dy) {
      for (int dx = -1; dx <= 1; ++dx) {
        const bool near = (dx || dy) && (!(dx && dy) || norm_ == 0 || norm_ == 2);
        const bool inside = x + dx >= 0 && x + dx < width_ && y + dy >= 0 && y + dy < height_;
        // Only neighbours that this norm looks at are marked, since the others cannot be affected.
        if (changed && near && inside) pending_[size_t((y + dy) * width_ + x + dx)] = 1;
      }
    }
    return changed;
  }

  const Image<uint8_t>& source_;
  Image<Label>& labels_;
  // Members are initialised in this order: costs_ needs the width and height, and from_ needs the
  // size of costs_.
  const int width_, height_, norm_;
  std::vector<int64_t> costs_;
  std::vector<Offset> from_;
  std::vector<uint8_t> pending_, pendingRows_;
};

// Does the same for floats, with level and distance kept apart as a pair. Label 0 means not
// reached yet, and such neighbours are passed over instead of spreading. Whole rows are pending
// here, not single pixels.
class TwinOfFloats {
 public:
  TwinOfFloats(const Image<float>& source, Image<uint16_t>& labels, KelNormKind norm)
      : source_(source),
        labels_(labels),
        width_(source.width),
        height_(source.height),
        norm_(width_ == 1 ? +kelNormL1 : norm),
        pixels_(size_t(width_ * height_)),
        pendingRows_(size_t(height_ + 2)) {
    for (int y = 0; y < height_; ++y)
      for (int x = 0; x < width_; ++x) at(x, y) = {source.get(x, y), 0, {0, 0}, labels.get(x, y) != 0};

    firstRow(true);
    for (int y = 1; y < height_; ++y) sweep(y, -1, true);
    for (int y = height_ - 2; y >= 0; --y) sweep(y, 1, false);
    // Sweeps down and up by turns until one direction changes nothing. A single row has no side
    // row to sweep from and leaves after one round.
    for (;;) {
      bool changed = pending(0);
      if (changed) firstRow(false);
      for (int y = 1; y < height_; ++y)
        if (pending(y)) changed |= sweep(y, -1, false);
      if (!changed || height_ == 1) return;
      changed = false;
      for (int y = height_ - 2; y >= 0; --y)
        if (pending(y)) changed |= sweep(y, 1, false);
      if (!changed) return;
    }
  }
  bool isHarder(int ax, int ay, int bx, int by) {
    const Pixel a = at(ax, ay), b = at(bx, by);
    return a.level > b.level || (a.level == b.level && a.count > b.count);
  }

 private:
  struct Pixel {
    float level;
    int count;
    Offset from;
    bool marker;
  };
  Pixel& at(int x, int y) { return pixels_[size_t(y * width_ + x)]; }
  // Rows -1 and height_ exist as well, so that a sweep can flag both its neighbours without a
  // check at the edges.
  uint8_t& pending(int y) { return pendingRows_[size_t(y + 1)]; }

  void firstRow(bool first) {
    bool changed = false;
    for (int x = 1; x < width_; ++x) changed |= visit(x, 0, {{-1, 0}}, first);
    for (int x = width_ - 2; x >= 0; --x) changed |= visit(x, 0, {{1, 0}}, false);
    pending(0) = changed;
    pending(1) |= changed;
  }

  bool sweep(int y, int side, bool first) {
    const bool corners = norm_ == 0 || norm_ == 2;
    bool changed = false;
    for (const int ahead : {side, -side}) {  // comes from the left when it goes to the right
      // For width 5 and ahead -1, x runs from 0 to 4 and stops at 5; for ahead 1 it runs from 4 to
      // 0 and stops at -1.
      const int start = ahead < 0 ? 0 : width_ - 1, last = width_ - 1 - start;
      for (int x = start; x != last - ahead; x -= ahead)
        changed |= visit(x, y, neighbours(ahead, side, corners, x == start, x == last), first && ahead == side);
    }
    pending(y - 1) |= changed;
    // The row stays pending after a change of its own, unlike in the byte version, and is cleared
    // only by a sweep that finds nothing to do.
    pending(y) = changed;
    pending(y + 1) |= changed;
    return changed;
  }

  // Returns whether the pixel changed. In a first pass an unchanged pixel counts as changed too,
  // unless it is a marker, which keeps its row pending.
  bool visit(int x, int y, const std::vector<Offset>& list, bool first) {
    // One less than the real weights, because 1 is added to the winner further down: 10 stands for
    // 11, and 255 for 256.
    constexpr int beside[] = {0, 0, 10, 255}, corner[] = {0, 0, 14, 0};
    Pixel& p = at(x, y);
    if (p.marker) return false;
    const float source = source_.get(x, y);

    Pixel best{};
    bool found = false, slanting = false;
    double slope = 0;
    for (const Offset o : list) {
      if (labels_.get(x + o.dx, y + o.dy) == 0) continue;
      Pixel n = at(x + o.dx, y + o.dy);
      n.count += (o.dx && o.dy ? corner : beside)[norm_];
      n.from = o;
      // Norm 3 combines two neighbours on the same level. If both have count 0, each arrives here
      // with 255, slope becomes 181 and the final count 182, where one neighbour alone would give
      // 256.
      if (norm_ == 3 && found && n.level == best.level && std::abs(n.count - best.count) <= 255) {
        const int d = n.count - best.count;
        slanting = true;
        slope = std::trunc(0.5 * (std::sqrt(131072.0 - d * d) + (n.count + best.count)) + 0.5) - 255;
      }
      if (!found || n.level < best.level || (n.level == best.level && n.count < best.count)) best = n;
      found = true;
    }
    if (slanting) best.count = int(slope);
    ++best.count;

    bool takes = found && labels_.get(x, y) == 0;
    // A labelled pixel changes over for a shorter way on the same level or for a lower level. If
    // it already stands at its own source level, the new way would only reset its count to 0, so
    // counts of 0 and 1 are left alone.
    if (found && !takes) {
      takes =
          p.level == best.level ? p.count > best.count : p.level > best.level && (p.level != source || p.count >= 2);
    }
    if (takes) {
      if (source > best.level) best.level = source, best.count = 0;
      p = {best.level, best.count, best.from, false};
      labels_.set(x, y, labels_.get(x + p.from.dx, y + p.from.dy));
      return true;
    }
    // No better way was found, but the neighbour this pixel came from may have changed its label.
    // The pixel then follows it and derives level and count from it again.
    const uint16_t label = labels_.get(x + p.from.dx, y + p.from.dy);
    if (label == labels_.get(x, y)) return first;
    const Pixel origin = at(x + p.from.dx, y + p.from.dy);
    labels_.set(x, y, label);
    p.count = p.level == origin.level ? origin.count + 1 : 0;
    if (p.level != origin.level) p.level = std::max(source, origin.level);
    return true;
  }

  const Image<float>& source_;
  Image<uint16_t>& labels_;
  const int width_, height_, norm_;
  std::vector<Pixel> pixels_;
  std::vector<uint8_t> pendingRows_;
};

// Borders, one row after the other.
template <class Label, class Twin> void drawBorders(Image<Label>& labels, bool corners, Twin& twin) {
  constexpr Label border = Label(-1);
  // The harder pixel of the two becomes border, and the second one on a tie. True means that the
  // second was marked.
  const auto mark = [&](int ax, int ay, int bx, int by) {  // is it the later one?
    const bool earlier = twin.isHarder(ax, ay, bx, by);
    earlier ? labels.set(ax, ay, border) : labels.set(bx, by, border);
    return !earlier;
  };
  // May mark the pixel above instead of this one, so the previous row can still change; true only
  // if this one became border.
  const auto fromAbove = [&](int ax, int x, int y) {
    const bool inside = y > 0 && ax >= 0 && ax < labels.width;
    return inside && labels.get(ax, y - 1) != border && labels.get(ax, y - 1) != labels.get(x, y) &&
           mark(ax, y - 1, x, y);
  };
  for (int y = 0; y < labels.height; ++y) {
    for (int x = 0; x < labels.width; ++x) {
      if (fromAbove(x, x, y)) continue;
      // If the right neighbour became border it is finished, and the loop steps over it.
      if (x + 1 < labels.width && labels.get(x, y) != labels.get(x + 1, y) && mark(x, y, x + 1, y)) ++x;
    }
    // Diagonals wait until the whole row has its straight borders, since pixels that are border by
    // then take no part.
    for (int x = 0; corners && x < labels.width; ++x)
      if (labels.get(x, y) != border && !fromAbove(x - 1, x, y)) fromAbove(x + 1, x, y);
  }
}

// Ties each pair of pixel and label types to its library functions and to the twin that imitates
// them.
template <class T, class Label> struct Exports;
template <> struct Exports<uint8_t, uint8_t> {
  using Twin = TwinOfBytes<uint8_t>;
  static constexpr auto size = keliSegmentWatershedGetBufferSize_8u_C1R;
  static constexpr auto run = keliSegmentWatershed_8u_C1IR;
};
template <> struct Exports<uint8_t, uint16_t> {
  using Twin = TwinOfBytes<uint16_t>;
  static constexpr auto size = keliSegmentWatershedGetBufferSize_8u16u_C1R;
  static constexpr auto run = keliSegmentWatershed_8u16u_C1IR;
};
template <> struct Exports<float, uint16_t> {
  using Twin = TwinOfFloats;
  static constexpr auto size = keliSegmentWatershedGetBufferSize_32f16u_C1R;
  static constexpr auto run = keliSegmentWatershed_32f16u_C1IR;
};

// One pixel in `rarity` is a marker.
template <class T, class Label>
void compareToTwin(int width, int height, uint32_t levels, uint32_t rarity, uint32_t seed) {
  std::mt19937 random(seed);
  Image<T> source(width, height);
  Image<Label> start(width, height);
  source.fill([&](int, int, int) { return int(random() % levels) * 3 - (std::is_same_v<T, float> ? 5 : 0); });
  // Labels stop at 200, clear of the border value, which is 255 for bytes.
  start.fill([&](int, int, int) { return random() % rarity ? 0 : 1 + random() % 200; });

  int bytes = 0;
  ASSERT_EQ((Exports<T, Label>::size({width, height}, &bytes)), kelOk);
  for (KelNormKind norm = 0; norm <= 3; ++norm) {
    Image<Label> grown(width, height);
    grown.copyFrom(start);
    // The twin floods grown while it is being constructed. This happens once per norm, and each
    // border flag then draws on a fresh copy.
    typename Exports<T, Label>::Twin twin(source, grown, norm);
    for (const int borders : {0, 0x40, 0x80, 0xC0}) {
      Image<Label> expected(width, height), labels(width, height, 1, {.gap = 2});
      expected.copyFrom(grown);
      labels.copyFrom(start);
      // The two kinds differ for 0xC0: floats draw diagonal borders with it, bytes only with 0x80.
      const bool corners = sizeof(T) == 1 ? borders == 0x80 : borders >= 0x80;
      if (borders) drawBorders(expected, corners, twin);
      Buffer buffer(bytes, int(seed % 65) - 1);
      ASSERT_EQ((Exports<T, Label>::run(source.at(), source.step, labels.at(), labels.step, labels.size(), norm,
                                        kelSegmentDistance | borders, buffer.data())),
                kelOk);
      ASSERT_TRUE(test::same(expected, labels))
          << width << " x " << height << ", norm " << norm << ", flags " << borders << ", seed " << seed;
    }
  }
}

template <class T, class Label> void compareManyToTwin() {
  // The seed advances for skipped sizes too, so a size has the same seed in short and full runs.
  // It also sets the rarity, from 2 to 21.
  uint32_t seed = 0;
  for (const int height : {1, 2, 3, 4, 7, 12})
    for (const int width : {1, 2, 3, 4, 7, 12})
      for (const uint32_t levels : {1, 2, 5, 30})
        if (++seed % (test::kSanitized ? 9 : 1) == 0)
          compareToTwin<T, Label>(width, height, levels, 2 + seed % 20, seed);
  // Some ties are decided only in larger images.
  for (int i = 0; i < (test::kSanitized ? 1 : 8); ++i) compareToTwin<T, Label>(70, 50, 2 + i % 3, 100, ++seed);
}

TEST(DistanceFlood, SweepsBytesLikeItsTwin) {
  compareManyToTwin<uint8_t, uint8_t>();
  compareManyToTwin<uint8_t, uint16_t>();
}
TEST(DistanceFlood, SweepsFloatsLikeItsTwin) { compareManyToTwin<float, uint16_t>(); }

}  // namespace
}  // namespace kel::segmentation
