#include "sampling/window_copy.h"

#include "core/check.h"
#include "kelcv/sampling.h"
#include "sampling/bilinear.h"

namespace kel::sampling {
namespace {

template <class Src, class Dst, class... Scale>
KelResult cutWindow(Rows<const Src> src, KelSize size, Rows<Dst> dst, KelSize window, KelPoint32f centre,
                    KelPoint* first, KelPoint* last, Scale... scale) {
  constexpr bool inIntegers = std::is_same_v<Src, uint8_t> && !std::is_same_v<Dst, float>;
  using Sampler = std::conditional_t<inIntegers, ByteSampler<Dst>, FloatSampler<Src, Dst>>;
  if (!src || !dst || !first || !last) return kelErrNullPtr;
  if (isEmpty(size) || isEmpty(window)) return kelErrSize;
  if (const KelResult failed = checkSteps(Sized{src, size.width}, Sized{dst, window.width})) return failed;

  const WindowPlace place(centre, window, size);
  const auto& [x, y] = place;
  *first = {int32_t(x.begin), int32_t(y.begin)};
  *last = {int32_t(x.end) - 1, int32_t(y.end) - 1};
  copyWindow(Sampler(x.fraction, y.fraction, scale...), src, size, dst, window, place);
  return kelOk;
}

}  // namespace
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
