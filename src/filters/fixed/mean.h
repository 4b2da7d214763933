// The mean of 3x3 or 5x5 floats, for the families that build on it.
#pragma once

#include "core/rows.h"

namespace kel::filters {

KelResult filterMean(Rows<const float> src, Rows<float> dst, KelSize size, KelMaskCode mask, KelBorderKind border,
                     float value, void* buffer);
KelResult reportMeanBufferSize(KelSize size, KelMaskCode mask, int* pBufferSize);

}  // namespace kel::filters
