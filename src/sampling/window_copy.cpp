#include "sampling/window_copy.h"

#include "core/check.h"
#include "kelcv/sampling.h"
#include "sampling/bilinear.h"

namespace kel::sampling {
namespace {

// Checks the arguments, tells what of the window lies in the image, and has copy(place) fill it.
template <class Src, class Dst, class Copy>
KelResult placeWindow(Rows<const Src> src, KelSize size, Rows<Dst> dst, KelSize window, KelPoint32f centre,
                      KelPoint* first, KelPoint* last, Copy copy) {
  if (!src || !dst || !first || !last) return kelErrNullPtr;
  if (isEmpty(size) || isEmpty(window)) return kelErrSize;
  if (const KelResult failed = checkSteps(Sized{src, size.width}, Sized{dst, window.width})) return failed;

  const WindowPlace place(centre, window, size);
  const auto& [x, y] = place;
  *first = {int32_t(x.begin), int32_t(y.begin)};
  *last = {int32_t(x.end) - 1, int32_t(y.end) - 1};
  copy(place);
  return kelOk;
}

template <class Src, class Dst, class... Scale>
KelResult cutWindow(Rows<const Src> src, KelSize size, Rows<Dst> dst, KelSize window, KelPoint32f centre,
                    KelPoint* first, KelPoint* last, Scale... scale) {
  constexpr bool inIntegers = std::is_same_v<Src, uint8_t> && !std::is_same_v<Dst, float>;
  using Sampler = std::conditional_t<inIntegers, ByteSampler<Dst>, FloatSampler<Src, Dst>>;
  return placeWindow(src, size, dst, window, centre, first, last, [&](const WindowPlace& place) {
    copyWindow(Sampler(place.x.fraction, place.y.fraction, scale...), src, size, dst, window, place);
  });
}

// makeSampler(x, y) is for samples so far behind the pixels. Small insides can be sampled by twos.
template <class Src, class Dst, class MakeSampler>
KelResult cutInside(Rows<const Src> src, KelSize size, Rows<Dst> dst, KelSize window, KelPoint32f centre,
                    KelPoint* first, KelPoint* last, bool smallByTwos, MakeSampler makeSampler) {
  return placeWindow(src, size, dst, window, centre, first, last, [&](const WindowPlace& place) {
    const auto& [x, y] = place;
    if (x.isEmpty() || y.isEmpty()) return;
    const int64_t width = x.end - x.begin, height = y.end - y.begin;
    sampleRows(makeSampler(x.fraction, y.fraction), src.from(y.start + y.begin, x.start + x.begin),
               dst.from(y.begin, x.begin), width, height, smallByTwos && width <= 64 && height <= 64);
  });
}

}  // namespace

// Part of the promised bits: floats are never sampled quite on a row.
KelResult CopySubpixInside_32f_C1R(const float* src, int32_t srcStep, KelSize size, float* dst, int32_t dstStep,
                                   KelSize window, KelPoint32f centre, KelPoint* first, KelPoint* last) {
  return cutInside<float, float>({src, srcStep}, size, {dst, dstStep}, window, centre, first, last, true,
                                 [](float x, float y) { return FloatSampler<float, float>(x, std::max(y, 1e-6f)); });
}
KelResult CopySubpixInside_16u32f_C1R(const uint16_t* src, int32_t srcStep, KelSize size, float* dst, int32_t dstStep,
                                      KelSize window, KelPoint32f centre, KelPoint* first, KelPoint* last) {
  return cutInside<uint16_t, float>(
      {src, srcStep}, size, {dst, dstStep}, window, centre, first, last, false,
      [](float x, float y) { return FloatSampler<uint16_t, float>(x, std::max(y, 1e-9f)); });
}
KelResult CopySubpixInside_8u16u_C1R_Sfs(const uint8_t* src, int32_t srcStep, KelSize size, uint16_t* dst,
                                         int32_t dstStep, KelSize window, KelPoint32f centre, KelPoint* first,
                                         KelPoint* last, int32_t scaleFactor) {
  return cutInside<uint8_t, uint16_t>({src, srcStep}, size, {dst, dstStep}, window, centre, first, last, false,
                                      [=](float x, float y) { return ByteSampler<uint16_t>(x, y, scaleFactor); });
}

}  // namespace kel::sampling

KelResult keliCopySubpixIntersect_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst,
                                         int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                         KelPoint* pMax) {
  return kel::sampling::cutWindow<uint8_t, uint8_t>({pSrc, srcStep}, srcRoiSize, {pDst, dstStep}, dstRoiSize, point,
                                                    pMin, pMax);
}
KelResult keliCopySubpixIntersect_8u16u_C1R_Sfs(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                                int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                                KelPoint* pMax, int scaleFactor) {
  return kel::sampling::cutWindow<uint8_t, uint16_t>({pSrc, srcStep}, srcRoiSize, {pDst, dstStep}, dstRoiSize, point,
                                                     pMin, pMax, scaleFactor);
}
KelResult keliCopySubpixIntersect_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                            int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                            KelPoint* pMax) {
  return kel::sampling::cutWindow<uint8_t, float>({pSrc, srcStep}, srcRoiSize, {pDst, dstStep}, dstRoiSize, point, pMin,
                                                  pMax);
}
KelResult keliCopySubpixIntersect_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                          int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                          KelPoint* pMax) {
  return kel::sampling::cutWindow<uint16_t, uint16_t>({pSrc, srcStep}, srcRoiSize, {pDst, dstStep}, dstRoiSize, point,
                                                      pMin, pMax);
}
KelResult keliCopySubpixIntersect_16u32f_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                             int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                             KelPoint* pMax) {
  return kel::sampling::cutWindow<uint16_t, float>({pSrc, srcStep}, srcRoiSize, {pDst, dstStep}, dstRoiSize, point,
                                                   pMin, pMax);
}
KelResult keliCopySubpixIntersect_32f_C1R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst, int dstStep,
                                          KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin, KelPoint* pMax) {
  return kel::sampling::cutWindow<float, float>({pSrc, srcStep}, srcRoiSize, {pDst, dstStep}, dstRoiSize, point, pMin,
                                                pMax);
}
