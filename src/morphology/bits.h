// Dilation and erosion of images with one bit for each pixel, and the masks they are done with.
#pragma once

#include "core/rows.h"
#include "kelcv/morphology.h"
#include "morphology/morphology.h"

namespace kel {

// A place in packed pixels, eight to a byte, the first in the lowest bit.
template <class Byte> struct BitPointer {
  Byte* byte;
  int bit;  // 0 to 7

  BitPointer(Byte* start, int64_t offset) : byte(start + (offset >> 3)), bit(int(offset & 7)) {}
  operator BitPointer<const Byte>() const requires(!std::is_const_v<Byte>) { return {byte, bit}; }
  BitPointer operator+(int64_t pixels) const { return {byte, bit + pixels}; }
};

// A region of packed pixels; row y begins `offset` bits after the lowest one of rows[y].
template <class Byte> struct BitRows {
  Rows<Byte> rows;
  int64_t offset;

  BitPointer<Byte> operator[](int64_t y) const { return {rows[y], offset}; }
};

// What the operations read of a built record, whichever form it has.
struct BitMask {
  const uint8_t* members;  // bytes: 0 for pixels that don't count
  KelSizeL size;
  KelPoint anchor;
  bool copies;  // no members: the image stays as it is

  template <class Spec> explicit BitMask(const Spec* spec);
};

// Builds a record (KelMorphBitSpec or KelMorphBitSpecL) at any address, with the mask behind it.
template <class Spec>
void MorphBitSpecInit(int64_t roiWidth, const uint8_t* mask, KelSizeL maskSize, KelPoint anchor, Spec* spec);

// The memory for a record of KelMorphBitSpecL and for the work of one operation. It is a part of every size that the
// 64-bit interface reports, whatever the image type.
KelResult MorphBitBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSize);

// Dilates or erodes, with a border word that the exports accept and a work buffer as large as they ask for.
// Writes no bit outside the region.
template <Op op>
void morphBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size, KelBorderKind border,
               bool value, const BitMask& mask, uint8_t* buffer);

}  // namespace kel
