// Masks for images of bytes and larger elements, and the memory that work with them takes.
#pragma once

#include "core/buffer_size.h"
#include "core/element_types.h"
#include "core/rows.h"
#include "core/simd.h"
#include "morphology/column_plan.h"
#include "morphology/morphology.h"

namespace kel::morphology {

// What a KelMorphSpec begins with. Its grid has odd sides, and the middle lies on the pixel that is computed: a side
// that was even has one more row or column, without members. Callers keep it at any address, so it is read with load().
struct MorphMask {
  const uint8_t* grid;  // rows without gaps, in which each member leads to the next
  KelSizeL size;
  int64_t firstMember;               // counted through all rows of the grid
  int64_t left, top, right, bottom;  // the smallest rectangle that holds all members: columns left to right - 1
  bool isSolid;                      // all pixels of that rectangle are members
  ColumnPlan columns;                // of that rectangle, if it is not solid

  KelSizeL reach() const { return {size.width / 2, size.height / 2}; }
  KelSizeL used() const { return {right - left, bottom - top}; }  // the size of that rectangle
  // How far the members lie from the middle to the left and above, and on the opposite sides; negative if they all lie
  // on the other side.
  KelSizeL before() const { return {size.width / 2 - left, size.height / 2 - top}; }
  KelSizeL after() const { return {right - 1 - size.width / 2, bottom - 1 - size.height / 2}; }
  bool isRectangle() const { return isSolid && right - left == size.width && bottom - top == size.height; }
  bool copies() const { return left == right || (size.width == 1 && size.height == 1); }

  // Calls f(x, y) for each member, row by row, with its place seen from the middle. Each says how far it is to the next
  // one, or 0 if it is the last. Where that is too far for a byte, it says kFar, and the distance lies behind it.
  static constexpr uint8_t kFar = 255;
  template <class F> void forEachMember(F f) const {
    const uint8_t* member = grid + firstMember;
    int64_t x = firstMember % size.width, y = firstMember / size.width;
    for (int64_t distance;; member += distance) {
      f(x - size.width / 2, y - size.height / 2);
      distance = *member == kFar ? load<int64_t>(member + 1) : *member;
      if (distance == 0) return;
      x += distance;
      if (x >= size.width) {
        y += x / size.width;
        x %= size.width;
      }
    }
  }
};

// Builds a record. The row and the column that make sides odd are the first ones, or the last ones if the mask was
// turned by 180 degrees, so that its middle stays the same pixel.
void MorphologyBorderSpecInit(const uint8_t* members, KelSizeL maskSize, KelMorphSpec* spec, bool turned = false);

// The sizes of a record and of the engine's work buffer.
struct MorphSizes {
  ByteCount spec, buffer;
};
MorphSizes MorphologyBorderGetSizeByType(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels);

// The same for the 64-bit interface, whose records and work buffers serve images of bits too.
void MorphSpecInit_L(const uint8_t* members, KelSizeL maskSize, KelMorphSpecL* spec, bool turned = false);
KelResult MorphSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSize);
KelResult MorphBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels, int64_t* pSize);

// What operations on a copy of the image with its borders would need. None works like that: only tests call this.
KelResult MorphBorderedBufferSize(KelSize roiSize, KelSize maskSize, KelDataKind dataType, int channels,
                                  uint32_t* pSize);

inline bool isMorphologyType(KelDataKind type) { return type == kelType1u || isPixelType(type); }

}  // namespace kel::morphology
