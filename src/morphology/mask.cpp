/*
 * Turns the members of a mask, given as bytes, into the records that the engines read, and
 * computes how large those records and the work buffers must be. Callers ask for the sizes first,
 * provide the memory and then have the record built there with the same mask size. Records for
 * 64-bit sizes hold one mask for pixels and one for bits, found through pointers at their front.
 * These pointers are absolute, so such a record can't be used from a copy once the first one is
 * gone. The formulas for sizes and the code that lays out the records have to be changed together.
 */
#include "morphology/mask.h"

#include <algorithm>

#include "core/buffer_size.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "morphology/bit_mask.h"
#include "morphology/exports.h"

namespace kel::morphology {

// Both sides of the grid are made odd: 4 columns become 5, and 5 stay 5. The additional row or
// column is empty and comes first, or last if `turned` is set; the members keep their order either
// way.
void MorphologyBorderSpecInit(const uint8_t* members, KelSizeL maskSize, KelMorphSpec* spec, bool turned) {
  const int64_t width = maskSize.width | 1, height = maskSize.height | 1;
  const int64_t firstColumn = turned ? 0 : width - maskSize.width, firstRow = turned ? 0 : height - maskSize.height;
  uint8_t* const grid = reinterpret_cast<uint8_t*>(spec) + sizeof(MorphMask);
  // The bounds start inside out, with left and top at the far end and right and bottom at 0, so
  // that the first member sets all four.
  MorphMask mask{grid, {width, height}, 0, width, height, 0, 0, true, {}};

  int64_t count = 0;
  // The grid is cleared before the members are read, so these must not lie in the record.
  std::fill_n(grid, width * height, 0);
  for (int64_t j = 0; j < maskSize.height; ++j) {
    for (int64_t i = 0; i < maskSize.width; ++i) {
      if (!members[j * maskSize.width + i]) continue;
      const int64_t x = firstColumn + i, y = firstRow + j;
      grid[y * width + x] = 255;
      mask.left = std::min(mask.left, x);
      mask.top = std::min(mask.top, y);
      mask.right = std::max(mask.right, x + 1);
      mask.bottom = std::max(mask.bottom, y + 1);
      ++count;
    }
  }
  // A mask without members gets empty bounds at the origin. It counts as solid, since 0 members
  // fill an area of 0, and no columns are planned for it.
  if (count == 0) mask.left = mask.top = 0;
  const KelSizeL used = mask.used();
  // Solid means that the members fill their bounds, not the grid. A cross of 5 members in 3 by 3
  // is not solid.
  mask.isSolid = count == used.width * used.height;
  if (!mask.isSolid) {
    // The plan lies behind the grid, at the next address that suits its 32-bit numbers.
    auto* const memory = Scratch(grid + width * height).take<int32_t>(0, alignof(int32_t));
    mask.columns = planColumns(grid + mask.top * width + mask.left, width, used.width, used.height, memory);
  }

  // From the last member to the first, each learns how far it is to the next one.
  int64_t next = 0;  // none yet
  // A 3 by 3 cross has members at 1, 3, 4, 5 and 7, which become 2, 1, 1, 2 and 0; the 0 ends the
  // chain. Index 0 can mean "none yet" because it is visited last.
  for (int64_t i = width * height - 1; i >= 0; --i) {
    if (!grid[i]) continue;
    const int64_t distance = next ? next - i : 0;
    grid[i] = uint8_t(std::min<int64_t>(distance, MorphMask::kFar));
    // Distances too long for a byte are stored in full in the 8 bytes that follow. Those lie in
    // the gap before the next member, so kFar must be at least 9, or that member's own distance
    // would be overwritten.
    if (distance >= MorphMask::kFar) store(grid + i + 1, distance);
    next = i;
  }
  mask.firstMember = next;
  store(spec, mask);
}

namespace {

// Callers keep records of these sizes and at least 136 bytes more: the grid takes a fifth, and the plan of the columns,
// wherever it begins, at most the rest.
static_assert(sizeof(MorphMask) + alignof(int32_t) <= 136);
// Five bytes for each cell of the odd grid and four more for each row: 57 for a mask of 3 by 3.
// The header is not included; it has to fit into what callers add.
ByteCount recordSize(KelSizeL mask) { return (ByteCount(5) * (mask.width | 1) + 4) * (mask.height | 1); }

// What sizes of work buffers are made of: room for one row of results for each row of the mask, and for the pixels
// around the largest part of the image that looks beyond its edges. Callers keep such buffers, and the engines do with
// them.
ByteCount borderedWorkSize(KelSizeL image, KelSizeL mask, int pixelSize) {
  const ByteCount width = image.width + mask.width - 1, height = image.height + mask.height - 1;  // with the border
  // An image of 100 by 50 with a mask of 5 by 5 is 104 by 54 with its border. The upper or lower
  // part takes 6 rows of 104, the left or right one 6 columns of 54, so 624 pixels are enough.
  const ByteCount edgePixels =
      std::max((mask.height - 1 + mask.height / 2) * width, (mask.width - 1 + mask.width / 2) * height);
  // A mask as wide or as high as the image leaves no part that stays inside the edges, so the
  // whole bordered image must fit.
  const bool isWhole = mask.width >= image.width || mask.height >= image.height;
  return roundUp(ByteCount(image.width) * pixelSize, 32) * mask.height +
         roundUp(ByteCount(mask.width) * pixelSize, 32) +
         roundUp((isWhole ? width * height : edgePixels) * pixelSize, 32);
}

}  // namespace

MorphSizes MorphologyBorderGetSizeByType(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels) {
  const int size = elementSize(type);
  const KelSizeL grid{maskSize.width | 1, maskSize.height | 1};
  // The buffer is computed for the odd grid, as that is what the engine works with. The last terms
  // add 80 bytes for 8-bit pixels and 128 for floats.
  return {recordSize(maskSize) + 136, borderedWorkSize(roiSize, grid, size * channels) + 16 * size + 64};
}

KelResult MorphBorderedBufferSize(KelSize roiSize, KelSize maskSize, KelDataKind dataType, int channels,
                                  uint32_t* pSize) {
  if (!pSize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  if (isEmpty(maskSize)) return kelErrMaskSize;
  if (!isChannelCount(channels)) return kelErrChannels;
  if (!isPixelType(dataType)) return kelErrDataType;
  // Here the mask counts with the size given, without being made odd.
  const ByteCount size = borderedWorkSize(widen(roiSize), widen(maskSize), elementSize(dataType) * channels);
  return reportSize(size + (dataType == kelType32f ? 96 : 32), pSize);
}

// --- 64-bit sizes: a record for pixels, one for bits, and before them where they are ---

void MorphSpecInit_L(const uint8_t* members, KelSizeL maskSize, KelMorphSpecL* spec, bool turned) {
  uint8_t* const mask = reinterpret_cast<uint8_t*>(spec) + sizeof(KelMorphSpecL);
  // The bit record begins 160 bytes after the computed end of the pixel record, which leaves room
  // for that one's header and alignment. MorphSpecSize_L adds up the same parts.
  uint8_t* const bits = mask + int64_t(recordSize(maskSize)) + 160;
  const KelMorphSpecL parts{reinterpret_cast<KelMorphSpec*>(mask), reinterpret_cast<KelMorphBitSpec*>(bits)};
  MorphologyBorderSpecInit(members, maskSize, parts.mask, turned);
  MorphBitSpecInit(members, maskSize, middle(maskSize, turned), parts.bits);
  store(spec, parts);
}

KelResult MorphSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSize) {
  ByteCount bits;
  if (const KelResult failed = MorphBitBufferSize_L(roiSize, maskSize, &bits)) return failed;
  return reportSize(recordSize(maskSize) + 160 + bits + ByteCount(sizeof(KelMorphSpecL)), pSize);
}

KelResult MorphBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels, int64_t* pSize) {
  ByteCount bits;
  if (const KelResult failed = MorphBitBufferSize_L(roiSize, maskSize, &bits)) return failed;
  // A call works on either pixels or bits, so the larger of the two needs is enough.
  return reportSize(std::max(bits, MorphologyBorderGetSizeByType(roiSize, maskSize, type, channels).buffer), pSize);
}

// --- Checks ---

namespace {

KelResult getSize(KelSize roiSize, KelSize maskSize, KelDataKind type, int channels, int* pSpecSize, int* pBufferSize) {
  if (!pSpecSize || !pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  const MorphSizes sizes = MorphologyBorderGetSizeByType(widen(roiSize), widen(maskSize), type, channels);
  return reportSizes(sizes.spec, sizes.buffer, pSpecSize, pBufferSize);
}

KelResult initialise(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, KelMorphSpec* pSpec,
                     const uint8_t* pBuffer) {
  // The buffer is only tested for null; nothing is written to it.
  if (!pMask || !pSpec || !pBuffer) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  MorphologyBorderSpecInit(pMask, widen(maskSize), pSpec);
  return kelOk;
}

// INT32_MAX itself still passes.
bool isTooLarge(KelSizeL size) { return size.width > INT32_MAX || size.height > INT32_MAX; }

}  // namespace
}  // namespace kel::morphology

using namespace kel;
using namespace kel::morphology;

// --- Exports ---

KelResult keliErodeGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                   int64_t* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  // A size too large is reported before an empty one; keliErodeInit_L tests them the other way
  // round.
  if (isTooLarge(roiSize)) return kelErrSizeTooLarge;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  if (!isMorphologyType(dataType)) return kelErrDataType;
  if (!isChannelCount(numChannels)) return kelErrNumChannels;
  return MorphBufferSize_L(roiSize, maskSize, dataType, numChannels, pBufferSize);
}
KelResult keliDilateGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                    int64_t* pBufferSize) {
  // Sizes and records are the same for both operations, so dilation shares those of erosion.
  return keliErodeGetBufferSize_L(roiSize, maskSize, dataType, numChannels, pBufferSize);
}

KelResult keliErodeGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSpecSize) {
  if (!pSpecSize) return kelErrNullPtr;
  if (isTooLarge(roiSize)) return kelErrSizeTooLarge;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  return MorphSpecSize_L(roiSize, maskSize, pSpecSize);
}
KelResult keliDilateGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSpecSize) {
  return keliErodeGetSpecSize_L(roiSize, maskSize, pSpecSize);
}

KelResult keliErodeInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelMorphSpecL* pSpec) {
  if (!pMask || !pSpec) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  if (isTooLarge(roiSize)) return kelErrSizeTooLarge;
  // For a mask that is too large the error is kelErrSize, unlike that for the image.
  if (isTooLarge(maskSize)) return kelErrSize;
  MorphSpecInit_L(pMask, maskSize, pSpec);
  return kelOk;
}
KelResult keliDilateInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelMorphSpecL* pSpec) {
  return keliErodeInit_L(roiSize, pMask, maskSize, pSpec);
}

EXPORT_RECORDS(MorphologyBorder, KelMorphSpec)
