// Dilation and erosion of images with one bit for each pixel.
#pragma once

#include "morphology/bit_mask.h"
#include "morphology/bit_rows.h"

namespace kel::morphology {

// Dilates or erodes, with a border word that the exports accept and a work buffer as large as they ask for.
// Writes no bit outside the region.
template <Op op>
void morphBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size, KelBorderKind border,
               bool value, const BitMask& mask, uint8_t* buffer);

}  // namespace kel::morphology
