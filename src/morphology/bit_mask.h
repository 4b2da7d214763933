// Masks for images with one bit for each pixel, and the memory that work with them takes.
#pragma once

#include "core/buffer_size.h"
#include "core/rows.h"
#include "core/simd.h"
#include "morphology/morphology.h"

namespace kel::morphology {

// What a KelMorphBitSpec begins with. Callers keep it at any address, so it is read with loadBitMask().
struct BitMask {
  const uint8_t* members;  // rows without gaps, 255 for a member and 0 for the others
  KelSizeL size;
  KelPoint anchor;  // the mask's pixel that lies over the result
  bool copies;      // no members: images stay as they are
};
inline BitMask loadBitMask(const KelMorphBitSpec* spec) { return load<BitMask>(spec); }
inline BitMask loadBitMask(const KelMorphSpecL* spec) { return loadBitMask(load<KelMorphSpecL>(spec).bits); }

// The pixel of a mask that lies over the result; where there are two, the left or upper one, or the other one in a mask
// that was turned by 180 degrees.
inline KelPoint middle(KelSizeL maskSize, bool turned = false) {
  return {int((maskSize.width - !turned) / 2), int((maskSize.height - !turned) / 2)};
}

// Builds a record, in memory of bitSpecSize(maskSize) bytes.
void MorphBitSpecInit(const uint8_t* members, KelSizeL maskSize, KelPoint anchor, KelMorphBitSpec* spec);
ByteCount bitSpecSize(KelSizeL maskSize);

// The memory for a record of the 64-bit interface and, in another place, for the work of an operation. It is a part of
// all sizes that this interface reports, whatever the image type.
KelResult MorphBitBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, ByteCount* pSize);

// As many bytes of a work buffer an operation may use.
ByteCount bitWorkSize(int64_t width, KelSizeL maskSize);

// Room for so many rows of an image of any type for each row of the mask, and for pointers to them. A part of the
// reported sizes for small masks; wraps beyond 32 bits.
uint32_t MorphBitRowBufferSize(int64_t roiWidth, KelSizeL maskSize, int64_t rows, KelDataKind type, int channels);

}  // namespace kel::morphology
