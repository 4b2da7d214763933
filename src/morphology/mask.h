// Masks for images of bytes and larger elements, and the memory that work with them takes.
#pragma once

#include "core/buffer_size.h"
#include "core/element_types.h"
#include "core/rows.h"
#include "morphology/column_plan.h"
#include "morphology/morphology.h"

namespace kel::morphology {

// What a KelMorphSpec begins with. Its grid has odd sides, and the middle lies on the pixel that is computed: a side
// that was even has one more row or column, without members. Callers keep it at any address, so it is read with load().
struct MorphMask {
  const uint8_t* grid;  // rows without gaps, 0 where there is no member
  KelSizeL size;
  int64_t left, top, right, bottom;  // the smallest rectangle that holds all members: columns left to right - 1
  bool isSolid;                      // all pixels of that rectangle are members
  ColumnPlan columns;                // of that rectangle, if it is not solid

  KelSizeL reach() const { return {size.width / 2, size.height / 2}; }
  // How far the members lie from the middle to the left and above, and on the opposite sides; negative if they all lie
  // on the other side.
  KelSizeL before() const { return {size.width / 2 - left, size.height / 2 - top}; }
  KelSizeL after() const { return {right - 1 - size.width / 2, bottom - 1 - size.height / 2}; }
  bool isRectangle() const { return isSolid && right - left == size.width && bottom - top == size.height; }
  bool copies() const { return left == right || (size.width == 1 && size.height == 1); }
};

// Builds a record. The row and the column that make sides odd are the first ones, or the last ones if the mask was
// turned by 180 degrees, so that its middle stays the same pixel.
void MorphologyBorderSpecInit(const uint8_t* members, KelSizeL maskSize, KelMorphSpec* spec, bool turned = false);

// The sizes of a record and of the engine's work buffer.
struct MorphSizes {
  ByteCount spec, buffer;
};
MorphSizes MorphologyBorderGetSizeByType(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels);

// What sizes of work buffers are made of: room for one row of results for each row of the mask, and for the pixels
// around the largest part of the image that looks beyond its edges. Callers keep such buffers, and the engines do with
// them.
ByteCount borderedWorkSize(KelSizeL image, KelSizeL mask, int pixelSize);
KelResult MorphBorderedBufferSize(KelSize roiSize, KelSize maskSize, KelDataKind dataType, int channels,
                                  uint32_t* pSize);

// The same for the 64-bit interface, whose records also hold the mask for images of bits.
void MorphSpecInit_L(const uint8_t* members, KelSizeL maskSize, KelMorphSpecL* spec, bool turned = false);
KelResult MorphSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSize);

inline bool isMorphologyType(KelDataKind type) { return type == kelType1u || isPixelType(type); }

}  // namespace kel::morphology
