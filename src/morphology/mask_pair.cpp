#include "morphology/mask_pair.h"

#include <algorithm>

#include "core/scratch.h"
#include "core/simd.h"
#include "morphology/bit_mask.h"
#include "morphology/mask.h"

namespace kel {
namespace {

constexpr int64_t kHead = 64;  // of a record, before its masks

int64_t evenPart(int64_t side) { return side & ~int64_t(1); }
KelSizeL odd(KelSizeL size) { return {size.width | 1, size.height | 1}; }
KelSizeL enlarged(KelSizeL size, KelSizeL mask, int times) {
  return {size.width + times * evenPart(mask.width), size.height + times * evenPart(mask.height)};
}

// The record holds two masks of `specSize` bytes and the turned members. Calls build(members, spec, turned) for both.
template <class Build>
void initPair(const uint8_t* members, KelSizeL maskSize, int64_t specSize, void* pSpec, Build build) {
  char* const mask = static_cast<char*>(pSpec) + kHead;
  char* const second = mask + specSize;
  const int64_t count = maskSize.width * maskSize.height;
  auto* const turnedMembers = reinterpret_cast<uint8_t*>(second + specSize);
  build(members, mask, false);
  std::reverse_copy(members, members + count, turnedMembers);
  build(turnedMembers, second, true);
  store(pSpec, MaskPair{mask, second, second, 0});
}

KelResult report(Wide specSize, Wide bufferSize, int* pSpecSize, int* pBufferSize) {
  if (std::max(specSize, bufferSize) > INT32_MAX) return kelErrSizeTooLarge;
  *pSpecSize = int(specSize);
  *pBufferSize = int(bufferSize);
  return kelOk;
}

// An image between the two steps, with rows of a multiple of 32 bytes, and the work buffers of both.
Wide bufferSize(KelSizeL image, int pixelSize, int64_t workSize) {
  return (Wide(image.width) * pixelSize + 31) / 32 * 32 * image.height + 2 * Wide(workSize);
}
Wide pairSize(KelSizeL mask, Wide specSize) { return Wide(mask.width | 1) * (mask.height | 1) + 2 * specSize + kHead; }

KelResult getSize(KelSize roiSize, KelSize maskSize, KelDataKind type, int channels, int* pSpecSize, int* pBufferSize) {
  if (!pSpecSize || !pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  const KelSizeL roi = widen(roiSize), mask = widen(maskSize);
  MorphSizes sizes;
  if (type == kelType1u) {
    int spec, buffer;
    if (const KelResult failed = keliMorphologyBorderGetSize_1u_C1R(roiSize, maskSize, &spec, &buffer)) return failed;
    sizes = {spec, buffer};
  } else {
    sizes = MorphologyBorderGetSizeByType(roi, mask, type, channels);
  }
  return report(pairSize(mask, sizes.spec),
                bufferSize(enlarged(roi, mask, 1), elementSize(type) * channels, sizes.buffer), pSpecSize, pBufferSize);
}

KelResult init(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, KelDataKind type, KelMorphAdvSpec* pSpec,
               const uint8_t* pBuffer) {
  if (!pMask || !pSpec || !pBuffer) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  const KelSizeL mask = widen(maskSize);
  if (type == kelType1u) {
    const int64_t specSize = 144 + 3 * roundUp(mask.width * mask.height, 16);
    initPair(pMask, mask, specSize, pSpec, [&](const uint8_t* members, void* spec, bool turned) {
      MorphBitSpecInit(members, mask, middle(mask, turned), static_cast<KelMorphBitSpec*>(spec));
    });
  } else {
    const int64_t specSize = MorphologyBorderGetSizeByType({1, 1}, mask, type, 1).spec;
    initPair(pMask, mask, specSize, pSpec, [&](const uint8_t* members, void* spec, bool turned) {
      MorphologyBorderSpecInit(members, mask, static_cast<KelMorphSpec*>(spec), turned);
    });
  }
  return kelOk;
}

template <class Spec> KelResult setMode(uint32_t mode, Spec* pSpec) {
  if (!pSpec) return kelErrNullPtr;
  if (mode > 5 || (mode & 2)) return kelErrMode;
  auto pair = load<MaskPair>(pSpec);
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

}  // namespace
}  // namespace kel

// --- Exports ---

KelResult keliMorphSetMode(KelMorphMode mode, KelMorphAdvSpec* pSpec) { return kel::setMode(uint32_t(mode), pSpec); }
KelResult keliMorphSetMode_L(KelMorphMode mode, KelMorphAdvSpecL* pSpec) { return kel::setMode(uint32_t(mode), pSpec); }

KelResult keliMorphGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                   int64_t* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (const KelResult failed = kel::checkSizes(roiSize, maskSize, dataType, numChannels)) return failed;
  int64_t workSize;
  if (const KelResult failed = keliErodeGetBufferSize_L(roiSize, maskSize, dataType, numChannels, &workSize))
    return failed;
  // The first step may have to work on more than the region, though not on more than fits.
  for (const int times : {1, 2}) {
    int64_t more = 0;
    keliErodeGetBufferSize_L(kel::enlarged(roiSize, maskSize, times), maskSize, dataType, numChannels, &more);
    workSize = std::max(workSize, more);
  }
  const kel::Wide size =
      kel::bufferSize(kel::enlarged(roiSize, maskSize, 2), kel::elementSize(dataType) * numChannels, workSize);
  if (size > INT64_MAX) return kelErrSizeTooLarge;
  *pBufferSize = int64_t(size);
  return kelOk;
}

KelResult keliMorphGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                 int64_t* pSpecSize) {
  if (!pSpecSize) return kelErrNullPtr;
  if (const KelResult failed = kel::checkSizes(roiSize, maskSize, dataType, numChannels)) return failed;
  int64_t specSize;
  if (const KelResult failed =
          keliErodeGetSpecSize_L(kel::enlarged(roiSize, maskSize, 2), kel::odd(maskSize), &specSize)) {
    return failed;
  }
  const kel::Wide size = kel::pairSize(maskSize, specSize);
  if (size > INT64_MAX) return kelErrSizeTooLarge;
  *pSpecSize = int64_t(size);
  return kelOk;
}

KelResult keliMorphInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelDataKind dataType,
                          int numChannels, KelMorphAdvSpecL* pSpec) {
  if (roiSize.width > INT32_MAX || roiSize.height > INT32_MAX) return kelErrSizeTooLarge;
  if (!pMask || !pSpec) return kelErrNullPtr;
  if (const KelResult failed = kel::checkSizes(roiSize, maskSize, dataType, numChannels)) return failed;
  // Whatever has a size can be built.
  int64_t specSize;
  if (const KelResult failed =
          keliErodeGetSpecSize_L(kel::enlarged(roiSize, maskSize, 2), kel::odd(maskSize), &specSize)) {
    return failed;
  }
  kel::initPair(pMask, maskSize, specSize, pSpec, [&](const uint8_t* members, void* spec, bool turned) {
    kel::MorphSpecInit_L(members, maskSize, static_cast<KelMorphSpecL*>(spec), turned);
  });
  return kelOk;
}

#define GET_SIZE_AND_INIT(FORM, TYPE, CHANNELS)                                                                      \
  KelResult keliMorphAdvGetSize_##FORM(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize) {        \
    return kel::getSize(roiSize, maskSize, TYPE, CHANNELS, pSpecSize, pBufferSize);                                  \
  }                                                                                                                  \
  KelResult keliMorphAdvInit_##FORM(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, KelMorphAdvSpec* pSpec, \
                                    uint8_t* pBuffer) {                                                              \
    return kel::init(roiSize, pMask, maskSize, TYPE, pSpec, pBuffer);                                                \
  }
GET_SIZE_AND_INIT(1u_C1R, kelType1u, 1)
GET_SIZE_AND_INIT(8u_C1R, kelType8u, 1)
GET_SIZE_AND_INIT(8u_C3R, kelType8u, 3)
GET_SIZE_AND_INIT(8u_C4R, kelType8u, 4)
GET_SIZE_AND_INIT(16u_C1R, kelType16u, 1)
GET_SIZE_AND_INIT(16s_C1R, kelType16s, 1)
GET_SIZE_AND_INIT(32f_C1R, kelType32f, 1)
GET_SIZE_AND_INIT(32f_C3R, kelType32f, 3)
GET_SIZE_AND_INIT(32f_C4R, kelType32f, 4)
