/*
 * Turns a mask into the record that the filters for one-bit images read, and works out how much
 * memory callers must provide for that record and for the work buffer. The 64-bit and the 32-bit
 * size queries both go through reportedWorkSize(), so they start from the same figure for the same
 * width and mask. The image's height is checked but changes no size, as the work is done in blocks
 * of rows.
 */
#include "morphology/bit_mask.h"

#include <algorithm>

#include "core/element_types.h"
#include "core/simd.h"

namespace kel::morphology {

void MorphBitSpecInit(const uint8_t* members, KelSizeL maskSize, KelPoint anchor, KelMorphBitSpec* spec) {
  const int64_t count = maskSize.width * maskSize.height;
  uint8_t* const copy = reinterpret_cast<uint8_t*>(spec) + sizeof(BitMask);
  bool copies = true;
  for (int64_t i = 0; i < count; ++i) {
    // Every nonzero value becomes 255 because forEachRectangle() compares mask rows with memcmp:
    // members given as 1 and 7 must look alike for equal rows to be joined.
    copy[i] = members[i] ? 255 : 0;
    copies &= !members[i];
  }
  // The record points to the copy inside its own memory, so it must not be moved afterwards, while
  // the caller's mask is no longer needed.
  store(spec, BitMask{copy, maskSize, anchor, copies});
}

ByteCount bitSpecSize(KelSizeL mask) { return 144 + 3 * ByteCount(roundUp(mask.width * mask.height, 16)); }

// Callers keep buffers of these sizes, which are far more than the work takes. Small ones come from the number below,
// which is never less than 272.
ByteCount bitWorkSize(int64_t width, KelSizeL mask) {
  // For 640 pixels and a 3 x 3 mask, 4 * 643 is rounded up to 2576, and 2576 * 2 * 3 + 16 gives
  // 15472 bytes. morphBlocks() splits this in two halves, and each must hold more rows than the
  // mask has below its first, or its loop would not advance.
  return std::max<ByteCount>(ByteCount(roundUp(4 * (width + mask.width), 16)) * 2 * mask.height + 16, 272);
}

uint32_t MorphBitRowBufferSize(int64_t roiWidth, KelSizeL maskSize, int64_t rows, KelDataKind type, int channels) {
  const auto height = uint32_t(maskSize.height);
  const uint32_t row = uint32_t(roiWidth) * uint32_t(channels * elementSize(type)) + 32;
  return 8 * (5 * height + 1) + (uint32_t(rows) * height + 1) * row + 32;
}

namespace {

// The larger one of this and the above is reported. This one wraps for large masks, where the other one counts.
int32_t smallWorkSize(int64_t roiWidth, KelSizeL mask) {
  // Unsigned, since overflow then wraps in a defined way; in signed integers it would be
  // undefined.
  const auto width = uint32_t(roiWidth), w = uint32_t(mask.width), h = uint32_t(mask.height);
  const uint32_t bordered = roundUp((width + w - 1) * h, 32) + roundUp(width, 32) * h + roundUp(w, 32) + 32;
  const uint32_t rows = MorphBitRowBufferSize(roiWidth, mask, mask.height, kelType8u, 1);
  // Compared as signed numbers: a total of 2^31 or more counts as negative and loses to a positive
  // one.
  const uint32_t larger = int32_t(bordered) > int32_t(rows) ? bordered : rows;
  return int32_t(16 * h + 64 + roundUp(24 * h, 16) + roundUp(w * h, 16) + larger);
}

ByteCount reportedWorkSize(int64_t width, KelSizeL mask) {
  return std::max<ByteCount>(bitWorkSize(width, mask), smallWorkSize(width, mask));
}

}  // namespace

KelResult MorphBitBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, ByteCount* pSize) {
  // On failure *pSize keeps its old value.
  for (const int64_t side : {roiSize.width, roiSize.height, maskSize.width, maskSize.height}) {
    if (side < 1 || side > INT32_MAX) return kelErrSize;
  }
  *pSize = reportedWorkSize(roiSize.width, maskSize);
  return kelOk;
}

}  // namespace kel::morphology

using namespace kel;
using namespace kel::morphology;

KelResult keliMorphologyBorderGetSize_1u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize) {
  if (!pSpecSize || !pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  const KelSizeL mask = widen(maskSize);
  return reportSizes(bitSpecSize(mask), reportedWorkSize(roiSize.width, mask), pSpecSize, pBufferSize);
}

// The region and the buffer are only checked; the record depends on the mask alone.
KelResult keliMorphologyBorderInit_1u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                          KelMorphBitSpec* pSpec, uint8_t* pBuffer) {
  if (!pMask || !pSpec || !pBuffer) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  const KelSizeL mask = widen(maskSize);
  // The anchor is always the middle: column 1 for a width of 3, and also for a width of 4.
  MorphBitSpecInit(pMask, mask, middle(mask), pSpec);
  return kelOk;
}
