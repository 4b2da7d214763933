#include "primitives/copy_border.h"

#include "core/extend.h"

namespace kel {
namespace {

// Is the source inside the destination where it is to be placed? Written without sums that overflow.
template <class Size, class Length> bool fits(Size src, Size dst, Length top, Length left) {
  return !isEmpty(src) && !isEmpty(dst) && top >= 0 && left >= 0 && left <= dst.width - src.width &&
         top <= dst.height - src.height;
}

template <int PixelSize, class T, class Size, class Length>
KelResult extend(KelBorderKind kind, const T* src, int64_t srcStep, Size srcSize, T* dst, int64_t dstStep, Size dstSize,
                 Length top, Length left, const void* value) {
  const BorderedImage image{
      {reinterpret_cast<const uint8_t*>(src), srcStep}, srcSize.width, srcSize.height, Border(kind), value};
  extendImage<PixelSize>(image, -int64_t(left), -int64_t(top), {dstSize.width, dstSize.height},
                         {reinterpret_cast<uint8_t*>(dst), dstStep});
  return kelOk;
}

template <int PixelSize, class T, class Size, class Length>
KelResult extendInPlace(KelBorderKind kind, T* region, int64_t step, Size srcSize, Size dstSize, Length top,
                        Length left) {
  if (!region) return kelErrNullPtr;
  if (step < 1) return kelErrStep;
  if (!fits(srcSize, dstSize, top, left)) return kelErrSize;
  // No pixel of the region is written, so every row may be made from it in any order.
  T* const corner = reinterpret_cast<T*>(reinterpret_cast<char*>(region) - top * step - int64_t(left) * PixelSize);
  return extend<PixelSize>(kind, region, step, srcSize, corner, step, dstSize, top, left, nullptr);
}

}  // namespace

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::replicate(const T* pSrc, Length srcStep, Size srcSize, T* pDst, Length dstStep,
                                                   Size dstSize, Length top, Length left) {
  if (pSrc == pDst) return replicateInPlace(pDst, dstStep, srcSize, dstSize, top, left);
  if (!pSrc || !pDst) return kelErrNullPtr;
  if (srcStep < 1 || dstStep < 1) return kelErrStep;
  if (!fits(srcSize, dstSize, top, left)) return kelErrSize;
  return extend<Channels * sizeof(T)>(kelBorderReplicate, pSrc, srcStep, srcSize, pDst, dstStep, dstSize, top, left,
                                      nullptr);
}

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::mirror(const T* pSrc, Length srcStep, Size srcSize, T* pDst, Length dstStep,
                                                Size dstSize, Length top, Length left) {
  if (pSrc == pDst) return mirrorInPlace(pDst, dstStep, srcSize, dstSize, top, left);
  if (!pSrc || !pDst) return kelErrNullPtr;
  if (srcStep < 1 || dstStep < 1) return kelErrStep;
  if (!fits(srcSize, dstSize, top, left)) return kelErrSize;
  return extend<Channels * sizeof(T)>(kelBorderMirror, pSrc, srcStep, srcSize, pDst, dstStep, dstSize, top, left,
                                      nullptr);
}

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::constant(const T* pSrc, Length srcStep, Size srcSize, T* pDst, Length dstStep,
                                                  Size dstSize, Length top, Length left, Value value) {
  if (!pSrc || !pDst) return kelErrNullPtr;
  if (srcStep < 1 || dstStep < 1) return kelErrStep;
  if (!fits(srcSize, dstSize, top, left)) return kelErrSize;
  const void* pixel;
  if constexpr (Channels == 1) {
    pixel = &value;
  } else {
    if (!value) return kelErrNullPtr;
    pixel = value;
  }
  return extend<Channels * sizeof(T)>(kelBorderConst, pSrc, srcStep, srcSize, pDst, dstStep, dstSize, top, left, pixel);
}

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::replicateInPlace(T* pSrcDst, Length step, Size srcSize, Size dstSize,
                                                          Length top, Length left) {
  return extendInPlace<Channels * sizeof(T)>(kelBorderReplicate, pSrcDst, step, srcSize, dstSize, top, left);
}

template <class T, int Channels, class Size>
KelResult BorderCopy<T, Channels, Size>::mirrorInPlace(T* pSrcDst, Length step, Size srcSize, Size dstSize, Length top,
                                                       Length left) {
  return extendInPlace<Channels * sizeof(T)>(kelBorderMirror, pSrcDst, step, srcSize, dstSize, top, left);
}

template struct BorderCopy<uint8_t, 1, KelSize>;
template struct BorderCopy<uint8_t, 3, KelSize>;
template struct BorderCopy<uint8_t, 4, KelSize>;
template struct BorderCopy<uint16_t, 1, KelSize>;
template struct BorderCopy<uint16_t, 3, KelSize>;
template struct BorderCopy<uint16_t, 4, KelSize>;
template struct BorderCopy<float, 1, KelSize>;
template struct BorderCopy<float, 3, KelSize>;
template struct BorderCopy<float, 4, KelSize>;

template struct BorderCopy<uint8_t, 1, KelSizeL>;
template struct BorderCopy<uint8_t, 3, KelSizeL>;
template struct BorderCopy<uint8_t, 4, KelSizeL>;
template struct BorderCopy<uint16_t, 1, KelSizeL>;
template struct BorderCopy<uint16_t, 3, KelSizeL>;
template struct BorderCopy<uint16_t, 4, KelSizeL>;
template struct BorderCopy<float, 1, KelSizeL>;
template struct BorderCopy<float, 3, KelSizeL>;
template struct BorderCopy<float, 4, KelSizeL>;

KelResult Copy_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep, KelSizeL size) {
  if (!pSrc || !pDst) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  copyRows<uint8_t>({pSrc, srcStep}, {pDst, dstStep}, size.width, size.height);
  return kelOk;
}

}  // namespace kel
