// The exported dilations and erosions of bytes, 16-bit pixels and floats, in both size interfaces.
#include "core/check.h"
#include "core/simd.h"
#include "kelcv/morphology.h"
#include "morphology/flat.h"

namespace kel {
namespace {

// Three operations refuse to write over their source even where the mask would leave it as it is.
template <class T, Op op>
inline constexpr bool kNeverInPlace = std::is_same_v<T, int16_t> || (std::is_same_v<T, uint16_t> && op == Op::Erode);

template <class T, Op op> bool refusesInPlace(Rows<const T> source, Rows<T> destination, const MorphMask& mask) {
  return source.first() == destination.first() && (kNeverInPlace<T, op> || !mask.copies());
}

template <class T, int Channels, Op op>
KelResult filter(Rows<const T> source, Rows<T> destination, KelSize size, KelBorderKind border, const T* value,
                 const KelMorphSpec* spec, uint8_t* buffer) {
  if (!source || !destination || !spec || !buffer) return kelErrNullPtr;
  if ((border & 15) == kelBorderConst && !value) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (const KelResult failed = checkSteps(int64_t(size.width) * Channels, source, destination)) return failed;
  if (!isMorphologyBorder(border)) return kelErrBorder;
  const auto mask = load<MorphMask>(spec);
  if (refusesInPlace<T, op>(source, destination, mask)) return kelErrInPlace;

  // The other operations pass over the second set of side flags.
  if (std::is_same_v<T, uint8_t> && Channels == 1 && op == Op::Dilate) border = foldSideFlags(border);
  MorphologyBorderEngine<T, Channels, op>(source, destination, {size.width, size.height}, border, value, mask, buffer);
  return kelOk;
}

KelResult getSize(KelSize roiSize, KelSize maskSize, KelDataKind type, int channels, int* pSpecSize, int* pBufferSize) {
  if (!pSpecSize || !pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  const MorphSizes sizes =
      MorphologyBorderGetSizeByType({roiSize.width, roiSize.height}, {maskSize.width, maskSize.height}, type, channels);
  if (sizes.spec > INT32_MAX || sizes.buffer > INT32_MAX) return kelErrSizeTooLarge;
  *pSpecSize = int(sizes.spec);
  *pBufferSize = int(sizes.buffer);
  return kelOk;
}

KelResult init(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, KelMorphSpec* pSpec, const uint8_t* pBuffer) {
  if (!pMask || !pSpec || !pBuffer) return kelErrNullPtr;
  if (isEmpty(roiSize) || isEmpty(maskSize)) return kelErrSize;
  MorphologyBorderSpecInit(pMask, {maskSize.width, maskSize.height}, pSpec);
  return kelOk;
}

}  // namespace
}  // namespace kel

// TYPE is the element type, KIND its code, and FORM the end of the names; constants of borders come by value for one
// channel, else as a pointer to one for each.
#define ONE_CHANNEL(TYPE, KIND, FORM)                  \
  OPERATION(Dilate, TYPE, 1, FORM, TYPE, &borderValue) \
  OPERATION(Erode, TYPE, 1, FORM, TYPE, &borderValue)  \
  RECORD(KIND, 1, FORM)
#define CHANNELS(TYPE, KIND, COUNT, FORM)                        \
  OPERATION(Dilate, TYPE, COUNT, FORM, const TYPE*, borderValue) \
  OPERATION(Erode, TYPE, COUNT, FORM, const TYPE*, borderValue)  \
  RECORD(KIND, COUNT, FORM)

#define OPERATION(OP, TYPE, COUNT, FORM, VALUE, POINTER)                                                         \
  KelResult keli##OP##Border_##FORM(const TYPE* pSrc, int srcStep, TYPE* pDst, int dstStep, KelSize roiSize,     \
                                    KelBorderKind borderType, VALUE borderValue, const KelMorphSpec* pSpec,      \
                                    uint8_t* pBuffer) {                                                          \
    return kel::filter<TYPE, COUNT, kel::Op::OP>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, POINTER, \
                                                 pSpec, pBuffer);                                                \
  }
#define RECORD(KIND, COUNT, FORM)                                                                                     \
  KelResult keliMorphologyBorderGetSize_##FORM(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize) { \
    return kel::getSize(roiSize, maskSize, KIND, COUNT, pSpecSize, pBufferSize);                                      \
  }                                                                                                                   \
  KelResult keliMorphologyBorderInit_##FORM(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,                  \
                                            KelMorphSpec* pSpec, uint8_t* pBuffer) {                                  \
    return kel::init(roiSize, pMask, maskSize, pSpec, pBuffer);                                                       \
  }

ONE_CHANNEL(uint8_t, kelType8u, 8u_C1R)
CHANNELS(uint8_t, kelType8u, 3, 8u_C3R)
CHANNELS(uint8_t, kelType8u, 4, 8u_C4R)
ONE_CHANNEL(uint16_t, kelType16u, 16u_C1R)
ONE_CHANNEL(int16_t, kelType16s, 16s_C1R)
ONE_CHANNEL(float, kelType32f, 32f_C1R)
CHANNELS(float, kelType32f, 3, 32f_C3R)
CHANNELS(float, kelType32f, 4, 32f_C4R)
