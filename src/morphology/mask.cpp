#include "morphology/mask.h"

#include <algorithm>

#include "core/scratch.h"
#include "core/simd.h"
#include "morphology/bit_mask.h"
#include "morphology/exports.h"

namespace kel {

void MorphologyBorderSpecInit(const uint8_t* members, KelSizeL maskSize, KelMorphSpec* spec, bool turned) {
  const int64_t width = maskSize.width | 1, height = maskSize.height | 1;
  const int64_t firstColumn = turned ? 0 : width - maskSize.width, firstRow = turned ? 0 : height - maskSize.height;
  uint8_t* const grid = reinterpret_cast<uint8_t*>(spec) + sizeof(MorphMask);
  MorphMask mask{grid, {width, height}, width, height, 0, 0, true, {}};

  int64_t count = 0;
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
  if (count == 0) mask.left = mask.top = 0;
  const int64_t usedWidth = mask.right - mask.left, usedHeight = mask.bottom - mask.top;
  mask.isSolid = count == usedWidth * usedHeight;
  if (!mask.isSolid) {
    auto* const memory = Scratch(grid + width * height).take<int32_t>(0, alignof(int32_t));
    mask.columns = planColumns(grid + mask.top * width + mask.left, width, usedWidth, usedHeight, memory);
  }
  store(spec, mask);
}

// Callers keep records of these sizes and at least 136 bytes more: the grid takes a fifth, and the plan of the columns,
// wherever it begins, at most the rest.
static_assert(sizeof(MorphMask) + alignof(int32_t) <= 136);
static Wide recordSize(KelSizeL mask) { return (Wide(5) * (mask.width | 1) + 4) * (mask.height | 1); }

MorphSizes MorphologyBorderGetSizeByType(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels) {
  const auto rounded = [](Wide bytes) { return (bytes + 31) / 32 * 32; };
  const Wide width = roiSize.width, height = roiSize.height;
  const Wide maskWidth = maskSize.width | 1, maskHeight = maskSize.height | 1;
  const int pixelSize = elementSize(type) * channels;

  // Room for one row of results for each row of the mask, and for the pixels around the largest part of the image that
  // looks beyond its edges. Callers keep buffers of this size, and the engine does with them.
  const Wide rows = rounded(width * pixelSize) * maskHeight + rounded(maskWidth * pixelSize) + 16 * elementSize(type);
  const Wide allPixels = (width + maskWidth - 1) * (height + maskHeight - 1);
  const Wide edgePixels = std::max(3 * (maskHeight / 2) * (width + maskWidth - 1),  //
                                   3 * (maskWidth / 2) * (height + maskHeight - 1));
  const Wide pixels = maskWidth >= width || maskHeight >= height ? allPixels : edgePixels;
  return {recordSize(maskSize) + 136, rows + rounded(pixels * pixelSize) + 64};
}

// --- 64-bit sizes: a record for pixels, one for bits, and before them where they are ---

void MorphSpecInit_L(const uint8_t* members, KelSizeL maskSize, KelMorphSpecL* spec, bool turned) {
  uint8_t* const mask = reinterpret_cast<uint8_t*>(spec) + sizeof(KelMorphSpecL);
  uint8_t* const bits = mask + int64_t(recordSize(maskSize)) + 160;
  const KelMorphSpecL parts{reinterpret_cast<KelMorphSpec*>(mask), reinterpret_cast<KelMorphBitSpec*>(bits)};
  MorphologyBorderSpecInit(members, maskSize, parts.mask, turned);
  MorphBitSpecInit(members, maskSize, middle(maskSize, turned), parts.bits);
  store(spec, parts);
}

KelResult MorphSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSize) {
  Wide bits;
  if (const KelResult failed = MorphBitBufferSize_L(roiSize, maskSize, &bits)) return failed;
  return reportSize(recordSize(maskSize) + 160 + bits + Wide(sizeof(KelMorphSpecL)), pSize);
}

// --- Checks ---

namespace {

KelResult getSize(KelSize roiSize, KelSize maskSize, KelDataKind type, int channels, int* pSpecSize, int* pBufferSize) {
  if (!pSpecSize || !pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  const MorphSizes sizes = MorphologyBorderGetSizeByType(widen(roiSize), widen(maskSize), type, channels);
  return reportSizes(sizes.spec, sizes.buffer, pSpecSize, pBufferSize);
}

KelResult init(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, KelMorphSpec* pSpec, const uint8_t* pBuffer) {
  if (!pMask || !pSpec || !pBuffer) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  MorphologyBorderSpecInit(pMask, widen(maskSize), pSpec);
  return kelOk;
}

bool isTooLarge(KelSizeL size) { return size.width > INT32_MAX || size.height > INT32_MAX; }

}  // namespace
}  // namespace kel

// --- Exports ---

KelResult keliErodeGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                   int64_t* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (kel::isTooLarge(roiSize)) return kelErrSizeTooLarge;
  if (kel::isEmpty(roiSize) || kel::isEmpty(maskSize)) return kelErrSize;
  if (!kel::isMorphologyType(dataType)) return kelErrDataType;
  if (!kel::isChannelCount(numChannels)) return kelErrNumChannels;
  kel::Wide bits;
  if (const KelResult failed = kel::MorphBitBufferSize_L(roiSize, maskSize, &bits)) return failed;
  const auto sizes = kel::MorphologyBorderGetSizeByType(roiSize, maskSize, dataType, numChannels);
  return kel::reportSize(std::max(sizes.buffer, bits), pBufferSize);
}
KelResult keliDilateGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                    int64_t* pBufferSize) {
  return keliErodeGetBufferSize_L(roiSize, maskSize, dataType, numChannels, pBufferSize);
}

KelResult keliErodeGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSpecSize) {
  if (!pSpecSize) return kelErrNullPtr;
  if (kel::isTooLarge(roiSize)) return kelErrSizeTooLarge;
  if (kel::isEmpty(roiSize) || kel::isEmpty(maskSize)) return kelErrSize;
  return kel::MorphSpecSize_L(roiSize, maskSize, pSpecSize);
}
KelResult keliDilateGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSpecSize) {
  return keliErodeGetSpecSize_L(roiSize, maskSize, pSpecSize);
}

KelResult keliErodeInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelMorphSpecL* pSpec) {
  if (!pMask || !pSpec) return kelErrNullPtr;
  if (kel::isEmpty(roiSize) || kel::isEmpty(maskSize)) return kelErrSize;
  if (kel::isTooLarge(roiSize)) return kelErrSizeTooLarge;
  if (kel::isTooLarge(maskSize)) return kelErrSize;
  kel::MorphSpecInit_L(pMask, maskSize, pSpec);
  return kelOk;
}
KelResult keliDilateInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelMorphSpecL* pSpec) {
  return keliErodeInit_L(roiSize, pMask, maskSize, pSpec);
}

EXPORT_RECORDS(MorphologyBorder, KelMorphSpec)
