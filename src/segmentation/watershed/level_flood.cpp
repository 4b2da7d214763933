// Watershed by level: what is reached first is flooded first.
#include <algorithm>

#include "core/memory.h"
#include "core/scratch.h"
#include "segmentation/watershed/level_queues.h"
#include "segmentation/watershed/watershed.h"

namespace kel::segmentation {
namespace {

// The landscape and the markers, side by side in the buffer with a frame that nothing floods and no label comes from.
template <class Label> struct Land {
  KelSize size;
  int32_t pitch;
  uint8_t* heights;
  Label* labels;
  int32_t* next;

  Land(Rows<const uint8_t> source, Rows<Label> markers, KelSize size, void* buffer)
      : size(size), pitch(size.width + 2) {
    const int64_t places = int64_t(pitch) * (size.height + 2);
    Scratch scratch(buffer);
    next = scratch.take<int32_t>(places, 4);
    labels = scratch.take<Label>(places, alignof(Label));
    heights = scratch.take<uint8_t>(places, 1);
    copyRows(source, Rows(heights + pitch + 1, pitch), size.width, size.height);
    std::fill_n(labels, places, kBorder<Label>);
    copyRows(markers, inside(), size.width, size.height);
  }
  Rows<Label> inside() const { return {labels + pitch + 1, pitch * int64_t(sizeof(Label))}; }  // without the frame
};

// Is there a neighbour like that?
template <class Test> bool any(int neighbours, const Neighbours& around, Test test) {
  for (int i = 0; i < neighbours; ++i) {
    if (test(around[i])) return true;
  }
  return false;
}

template <class Label> bool isLabel(Label label) { return label != 0 && label != kBorder<Label>; }

// Queues the shores of the markers. Where markers with different labels touch, by one of `touching` neighbours, the
// first one becomes border; it floods on all the same.
template <class Label> void queueShores(const Land<Label>& land, int neighbours, int touching, LevelQueues& queues) {
  const Neighbours around(land.pitch);
  for (int32_t y = 1; y <= land.size.height; ++y) {
    for (int32_t place = y * land.pitch + 1; place <= y * land.pitch + land.size.width; ++place) {
      Label* const label = land.labels + place;
      if (*label == 0) continue;
      if (any(neighbours, around, [&](int32_t way) { return label[way] == 0; }))
        queues.append(land.heights[place], place);
      if (*label != kBorder<Label> &&
          any(touching, around, [&](int32_t way) { return isLabel(label[way]) && label[way] != *label; }))
        *label = kBorder<Label>;
    }
  }
}

// The one label among the neighbours; border if there are several or none.
template <int Judges, class Label> Label onlyLabel(const Label* place, const Neighbours& around) {
  Label only = 0;
  for (int i = 0; i < Judges; ++i) {
    const Label label = place[around[i]];
    if (!isLabel(label) || label == only) continue;
    if (only != 0) return kBorder<Label>;
    only = label;
  }
  return only != 0 ? only : kBorder<Label>;
}

// Water flows to so many neighbours. They take the label of where it comes from, or, with judges, the only label
// among so many neighbours of their own.
template <int Flows, int Judges, class Label> void flood(const Land<Label>& land, LevelQueues& queues) {
  const Neighbours around(land.pitch);
  int level = 0;
  while (const int32_t place = queues.take(level)) {
    for (int i = 0; i < Flows; ++i) {
      const int32_t next = place + around[i];
      Label* const label = land.labels + next;
      if (*label != 0) continue;
      *label = Judges == 0 ? land.labels[place] : onlyLabel<Judges>(label, around);
      queues.append(std::max<int>(land.heights[next], level), next);
    }
  }
}

}  // namespace

int64_t floodByLevelBytes(KelSize size, int labelBytes) {
  const int64_t width = size.width, height = size.height;
  return 16 * width * height + (width + 2) * (height + 2) * labelBytes + 48;
}

template <class Label>
void floodByLevel(Rows<const uint8_t> source, Rows<Label> markers, KelSize size, KelNormKind norm,
                  KelSegmentFlags flags, void* buffer) {
  const Land<Label> land(source, markers, size, buffer);
  LevelQueues queues(land.next);
  const bool corners = norm == kelNormInf;
  // With both flags, only markers are parted at their corners too: callers know these borders.
  queueShores(land, corners ? 8 : 4, flags & kelSegmentBorder8 ? 8 : flags & kelSegmentBorder4 ? 4 : 0, queues);
  if (flags & kelSegmentBorder4) {
    corners ? flood<8, 4>(land, queues) : flood<4, 4>(land, queues);
  } else if (flags & kelSegmentBorder8) {
    corners ? flood<8, 8>(land, queues) : flood<4, 8>(land, queues);
  } else {
    corners ? flood<8, 0>(land, queues) : flood<4, 0>(land, queues);
  }
  copyRows(land.inside(), markers, size.width, size.height);
}

template void floodByLevel<uint8_t>(Rows<const uint8_t>, Rows<uint8_t>, KelSize, KelNormKind, KelSegmentFlags, void*);
template void floodByLevel<uint16_t>(Rows<const uint8_t>, Rows<uint16_t>, KelSize, KelNormKind, KelSegmentFlags, void*);

}  // namespace kel::segmentation
