// Dilation and erosion by a flat mask: the largest or smallest of the pixels that its members cover.
#pragma once

#include "morphology/mask.h"

namespace kel::morphology {

// For any image, border word and mask that the exports accept; the work buffer is as large as
// MorphologyBorderGetSizeByType says. T is uint8_t, uint16_t, int16_t or float; `value` is a pixel, needed only for
// constant borders. Writes nothing but the region, which must not lie in the source unless the mask only copies.
template <class T, int Channels, Op op>
void MorphologyBorderEngine(Rows<const T> source, Rows<T> destination, KelSizeL size, KelBorderKind border,
                            const T* value, const MorphMask& mask, void* buffer);

}  // namespace kel::morphology
