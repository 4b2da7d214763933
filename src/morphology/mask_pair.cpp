/*
 * Builds the records that two-step operations read their masks from, and computes the sizes of
 * those records and of the work buffers. A record starts with a MaskPair whose pointers lead to
 * two masks further on in the same memory, followed by a turned copy of the members. Callers ask
 * for the sizes, initialise a record and may then choose a mode, which changes only the pair at
 * the front. The functions for 32-bit sizes, for bits and for 64-bit sizes share this layout and
 * differ in the kind of mask they put in it.
 */
#include "morphology/mask_pair.h"

#include <algorithm>

#include "core/buffer_size.h"
#include "core/simd.h"
#include "morphology/bit_mask.h"
#include "morphology/exports.h"
#include "morphology/mask.h"

namespace kel::morphology {
namespace {

constexpr int64_t kHead = 64;  // of a record, before its masks

// One less than the side made odd: sides of 4 and 5 both give 4, which is a reach of 2 at either
// end.
int64_t evenPart(int64_t side) { return side & ~int64_t(1); }
KelSizeL odd(KelSizeL size) { return {size.width | 1, size.height | 1}; }
KelSizeL enlarged(KelSizeL size, KelSizeL mask, int times) {
  return {size.width + times * evenPart(mask.width), size.height + times * evenPart(mask.height)};
}

// The record holds two masks of `specSize` bytes and the turned members. Calls build(members, spec, turned) for both.
template <class Spec, class Build>
KelResult buildPair(const uint8_t* members, KelSizeL maskSize, int64_t specSize, void* pSpec, Build build) {
  // The order is head, mask, turned mask, turned members. The pointers stored in the pair are
  // absolute, so a record copied elsewhere still refers to the old memory.
  char* const mask = static_cast<char*>(pSpec) + kHead;
  char* const turned = mask + specSize;
  auto* const turnedMembers = reinterpret_cast<uint8_t*>(turned + specSize);
  // Reversing all bytes turns the mask by 180 degrees, since rows have no gaps: abc/def becomes
  // fed/cba.
  std::reverse_copy(members, members + maskSize.width * maskSize.height, turnedMembers);
  // Until a mode is set, the second step uses the turned mask and negative results are raised to
  // 0.
  const MaskPair<Spec> pair{reinterpret_cast<Spec*>(mask), reinterpret_cast<Spec*>(turned),
                            reinterpret_cast<Spec*>(turned), 0};
  build(members, reinterpret_cast<Spec*>(mask), false);
  build(turnedMembers, reinterpret_cast<Spec*>(turned), true);
  store(pSpec, pair);
  return kelOk;
}
// Must cover what buildPair lays out. Sides count as odd here, so a mask of 4 x 3 gets 15 bytes
// for its turned members, though 12 are written.
ByteCount pairSize(KelSizeL mask, ByteCount specSize) {
  return ByteCount(mask.width | 1) * (mask.height | 1) + 2 * specSize + kHead;
}

// An image between the two steps, with rows of a multiple of 32 bytes, and the work buffers of both.
ByteCount bufferSize(KelSizeL image, int pixelSize, ByteCount workSize) {
  // A row of 100 pixels of 3 bytes takes 320 bytes instead of 300, the same rounding as in
  // takeImage.
  return roundUp(ByteCount(image.width) * pixelSize, 32) * image.height + 2 * workSize;
}

KelResult getSize(KelSize roiSize, KelSize maskSize, KelDataKind type, int channels, int* pSpecSize, int* pBufferSize) {
  if (!pSpecSize || !pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  const KelSizeL roi = widen(roiSize), mask = widen(maskSize);
  MorphSizes sizes = MorphologyBorderGetSizeByType(roi, mask, type, channels);
  if (type == kelType1u) {
    sizes.spec = bitSpecSize(mask);
    if (const KelResult failed = MorphBitBufferSize_L(roi, mask, &sizes.buffer)) return failed;
  }
  ByteCount buffer = bufferSize(enlarged(roi, mask, 1), elementSize(type) * channels, sizes.buffer);
  // Images of bits need far less than that. Where it has no room, what they need is reported.
  if (type == kelType1u && buffer > INT32_MAX) {
    // Here the image between the steps is as large as the region, as separateSteps makes it, and 8
    // pixels share a byte: a width of 9 takes 2 bytes.
    buffer = bufferSize({(roi.width + 7) / 8, roi.height}, 1, bitWorkSize(roi.width, mask));
  }
  return reportSizes(pairSize(mask, sizes.spec), buffer, pSpecSize, pBufferSize);
}

// The buffer is only tested for null; building a record doesn't use it.
KelResult checkInit(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, const void* pSpec, const void* pBuffer) {
  if (!pMask || !pSpec || !pBuffer) return kelErrNullPtr;
  return isEmpty(roiSize) || isEmpty(maskSize) ? kelErrSize : kelOk;
}

KelResult initialise(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, KelMorphAdvSpec* pSpec,
                     const uint8_t* pBuffer) {
  if (const KelResult failed = checkInit(roiSize, pMask, maskSize, pSpec, pBuffer)) return failed;
  const KelSizeL size = widen(maskSize);
  // No type is passed in, so the size is that for bytes with one channel. It only sets the
  // distance between the masks, which later steps find through the pointers of the pair.
  const auto specSize = int64_t(MorphologyBorderGetSizeByType(widen(roiSize), size, kelType8u, 1).spec);
  return buildPair<KelMorphSpec>(pMask, size, specSize, pSpec, [&](auto* members, auto* spec, bool turned) {
    MorphologyBorderSpecInit(members, size, spec, turned);
  });
}

KelResult initialiseBits(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, KelMorphAdvSpec* pSpec,
                         const uint8_t* pBuffer) {
  if (const KelResult failed = checkInit(roiSize, pMask, maskSize, pSpec, pBuffer)) return failed;
  const KelSizeL size = widen(maskSize);
  // Bit masks are given their middle, so the turn goes into middle() and not into
  // MorphBitSpecInit.
  return buildPair<KelMorphBitSpec>(
      pMask, size, int64_t(bitSpecSize(size)), pSpec,
      [&](auto* members, auto* spec, bool turned) { MorphBitSpecInit(members, size, middle(size, turned), spec); });
}

// Both fields are derived afresh from the two masks, so modes don't add up and 0 brings back the
// defaults. It needs an initialised record, and initialising again resets the mode. Unknown bits
// leave the record as it was.
template <class Spec> KelResult setMode(uint32_t mode, Spec* pSpec) {
  if (!pSpec) return kelErrNullPtr;
  if (mode & ~uint32_t(kelMorphModeSameMask | kelMorphModeSkipClamp)) return kelErrMode;
  // The pair holds only pointers and a number, so its layout is the same for each kind of mask,
  // and void serves them all.
  auto pair = load<MaskPair<void>>(pSpec);
  pair.second = mode & kelMorphModeSameMask ? pair.mask : pair.turned;
  pair.keepsNegative = (mode & kelMorphModeSkipClamp) != 0;
  store(pSpec, pair);
  return kelOk;
}

// What the functions for 64-bit sizes check after their pointers.
KelResult checkSizes(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels) {
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  if (roiSize.width > INT32_MAX || roiSize.height > INT32_MAX) return kelErrSizeTooLarge;
  if (!isMorphologyType(type)) return kelErrDataType;
  return isChannelCount(channels) ? kelOk : kelErrNumChannels;
}

// Of each of the two records for 64-bit sizes.
KelResult getSpecSize(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSize) {
  // Size query and initialisation both come through here, so equal arguments give equal layouts. A
  // region 100 wide with a mask 5 wide is measured as 108, and that sum has to fit into 31 bits,
  // not just the region.
  const KelSizeL largest = enlarged(roiSize, maskSize, 2);
  if (largest.width > INT32_MAX || largest.height > INT32_MAX) return kelErrSizeTooLarge;
  return MorphSpecSize_L(largest, odd(maskSize), pSize);
}

}  // namespace
}  // namespace kel::morphology

using namespace kel;
using namespace kel::morphology;

// --- Exports ---

KelResult keliMorphSetMode(KelMorphMode mode, KelMorphAdvSpec* pSpec) { return setMode(uint32_t(mode), pSpec); }
KelResult keliMorphSetMode_L(KelMorphMode mode, KelMorphAdvSpecL* pSpec) { return setMode(uint32_t(mode), pSpec); }

KelResult keliMorphGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                   int64_t* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (const KelResult failed = checkSizes(roiSize, maskSize, dataType, numChannels)) return failed;
  int64_t workSize;
  if (const KelResult failed = MorphBufferSize_L(roiSize, maskSize, dataType, numChannels, &workSize)) {
    return failed;
  }
  // The first step may have to work on more than the region, though not on more than fits.
  for (const int times : {1, 2}) {
    int64_t more = 0;
    // The result is not checked, because an enlarged size that doesn't fit must not fail the
    // request. For a region of 100 and a mask of 5, widths of 100, 104 and 108 are tried and the
    // largest need is kept.
    MorphBufferSize_L(enlarged(roiSize, maskSize, times), maskSize, dataType, numChannels, &more);
    workSize = std::max(workSize, more);
  }
  const int pixelSize = elementSize(dataType) * numChannels;
  return reportSize(bufferSize(enlarged(roiSize, maskSize, 2), pixelSize, workSize), pBufferSize);
}

KelResult keliMorphGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                 int64_t* pSpecSize) {
  if (!pSpecSize) return kelErrNullPtr;
  if (const KelResult failed = checkSizes(roiSize, maskSize, dataType, numChannels)) return failed;
  int64_t specSize;
  if (const KelResult failed = getSpecSize(roiSize, maskSize, &specSize)) return failed;
  return reportSize(pairSize(maskSize, specSize), pSpecSize);
}

KelResult keliMorphInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelDataKind dataType,
                          int numChannels, KelMorphAdvSpecL* pSpec) {
  // This comes before the null checks, so a region that is too large is reported even if pointers
  // are missing.
  if (roiSize.width > INT32_MAX || roiSize.height > INT32_MAX) return kelErrSizeTooLarge;
  if (!pMask || !pSpec) return kelErrNullPtr;
  if (const KelResult failed = checkSizes(roiSize, maskSize, dataType, numChannels)) return failed;
  // Whatever has a size can be built.
  int64_t specSize;
  if (const KelResult failed = getSpecSize(roiSize, maskSize, &specSize)) return failed;
  // Type and channels were only checked: the masks built here don't depend on them.
  return buildPair<KelMorphSpecL>(pMask, maskSize, specSize, pSpec, [&](auto* members, auto* spec, bool turned) {
    MorphSpecInit_L(members, maskSize, spec, turned);
  });
}

EXPORT_RECORDS(MorphAdv, KelMorphAdvSpec)

KelResult keliMorphAdvGetSize_1u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize) {
  return getSize(roiSize, maskSize, kelType1u, 1, pSpecSize, pBufferSize);
}
// The record has the same type as one for pixels but holds KelMorphBitSpec masks, so the compiler
// can't tell if it is handed to a function that loads KelMorphSpec ones.
KelResult keliMorphAdvInit_1u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, KelMorphAdvSpec* pSpec,
                                  uint8_t* pBuffer) {
  return initialiseBits(roiSize, pMask, maskSize, pSpec, pBuffer);
}
