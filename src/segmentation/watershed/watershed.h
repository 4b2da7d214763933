// The ways in which markers grow over a landscape; watershed.cpp chooses one. The buffers are as large as its size
// queries say.
#pragma once

#include "core/rows.h"
#include "kelcv/segmentation.h"

namespace kel::segmentation {

// The border between segments, and for floods by level what no label may be.
template <class Label> inline constexpr Label kBorder = Label(-1);

// The lowest level is flooded first, and on each level the pixels in the order in which water reaches them.
template <class Label>
void floodByLevel(Rows<const uint8_t> source, Rows<Label> markers, KelSize size, KelNormKind norm,
                  KelSegmentFlags flags, void* buffer);
int64_t floodByLevelBytes(KelSize size, int labelBytes);

// Every pixel joins the marker from which it is reached on the lowest way, and on flat ground on the shortest.
template <class Label>
void floodByDistance(Rows<const uint8_t> source, Rows<Label> markers, KelSize size, KelNormKind norm,
                     KelSegmentFlags flags, void* buffer);
void floodByDistance(Rows<const float> source, Rows<uint16_t> markers, KelSize size, KelNormKind norm,
                     KelSegmentFlags flags, void* buffer);

}  // namespace kel::segmentation
