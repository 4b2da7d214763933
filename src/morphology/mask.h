// Masks of dilations and erosions, as the caller's records keep them.
#pragma once

#include "core/rows.h"
#include "morphology/morphology.h"

namespace kel {

// A mask ready for use. Its grid has odd sides, and its middle lies on the pixel that is computed: a side that was
// even has one more row or column, without members. Callers keep these records at any address, so they are read with
// load() and written with store().
struct MorphMask {
  const uint8_t* grid;  // rows without gaps, 0 where there is no member
  KelSizeL size;
  int64_t left, top, right, bottom;  // the smallest rectangle that holds all members: columns left to right - 1
  bool isSolid;                      // all pixels of that rectangle are members

  KelSizeL reach() const { return {size.width / 2, size.height / 2}; }
  bool isRectangle() const { return isSolid && right - left == size.width && bottom - top == size.height; }
  bool copies() const { return left == right || (size.width == 1 && size.height == 1); }
};

// Builds a record from rows of bytes, or from the same mask turned by 180 degrees about the pixel that it lies on.
void MorphologyBorderSpecInit(const uint8_t* members, KelSizeL maskSize, void* spec, bool turned = false);

// The sizes, in bytes, of a record and of the work buffer that the engine needs with it; INT64_MAX where they are
// larger.
struct MorphSizes {
  int64_t spec, buffer;
};
MorphSizes MorphologyBorderGetSizeByType(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels);

}  // namespace kel
