// How large the levels of a pyramid are.
//
// The finer sizes that reduce to the same coarser size form a range, and these ranges follow one another
// without gaps. So one rule, the end of the range, gives both directions.
#pragma once

#include "core/rows.h"

namespace kel::pyramids {

inline bool isPyramidRate(float rate) { return rate > 1 && rate <= 10; }  // nor is NaN one

KelSizeL coarserSize(KelSizeL size, float rate);
KelSizeL smallestFinerSize(KelSizeL size, float rate);
KelSizeL largestFinerSize(KelSizeL size, float rate);

// Levels below the full image, down to the single pixel or to maxLevel.
int countLevels(KelSizeL size, float rate, int maxLevel);

inline bool isSame(KelSizeL a, KelSizeL b) { return a.width == b.width && a.height == b.height; }

}  // namespace kel::pyramids
