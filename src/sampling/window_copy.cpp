/*
 * Cuts a window around a point between pixels out of an image, either whole or only as far as it
 * lies inside. Both ways go through placeWindow, which checks the arguments, works out the place,
 * reports the inside part and then calls back to have the pixels written. The callback builds a
 * sampler from the fractions of that place; the types of source and destination decide whether it
 * works in integers or floats. The public functions fill the whole window, while the
 * CopySubpixInside functions leave the rest of it as it was.
 */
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
  // Every check comes before the first write, so a failed call leaves first, last and the window
  // alone.
  if (!src || !dst || !first || !last) return kelErrNullPtr;
  if (isEmpty(size) || isEmpty(window)) return kelErrSize;
  // Image and window differ in size, so each step is checked against its own width.
  if (const KelResult failed = checkSteps(Sized{src, size.width}, Sized{dst, window.width})) return failed;

  // A window 5 wide around 0 in an image 100 wide starts at column -2, so its columns 2 to 4 lie
  // inside: first is 2 and last is 4.
  const WindowPlace place(centre, window, size);
  // Both points count in the window's pixels, not the image's, and last is inclusive. If nothing
  // lies inside along an axis, last is one less than first there, and the call still succeeds.
  const auto& [x, y] = place;
  *first = {int32_t(x.begin), int32_t(y.begin)};
  *last = {int32_t(x.end) - 1, int32_t(y.end) - 1};
  copy(place);
  return kelOk;
}

// Bytes are sampled in integers, unless floats are to come of them.
template <class Src, class Dst>
using SamplerOf = std::conditional_t<std::is_same_v<Src, uint8_t> && !std::is_same_v<Dst, float>, ByteSampler<Dst>,
                                     FloatSampler<Src, Dst>>;

// Scale is empty except for scaled 16-bit results, where it passes one scale factor on to the
// sampler.
template <class Src, class Dst, class... Scale>
KelResult cutWindow(Rows<const Src> src, KelSize size, Rows<Dst> dst, KelSize window, KelPoint32f centre,
                    KelPoint* first, KelPoint* last, Scale... scale) {
  // Capturing by reference is fine because placeWindow calls the function before it returns.
  return placeWindow(src, size, dst, window, centre, first, last, [&](const WindowPlace& place) {
    const SamplerOf<Src, Dst> sampler(place.x.fraction, place.y.fraction, scale...);
    copyWindow(sampler, src, size, dst, window, place);
  });
}

// Part of the promised bits: floats are never sampled quite on a row, and some small insides by twos.
struct InsideRules {
  // Limit for the vertical fraction only; the horizontal one is used as it is.
  float leastDown;
  bool smallByTwos;
};

// Pixels of the window outside the image are not written, so callers need first and last to know
// which ones are valid.
template <class Src, class Dst, class... Scale>
KelResult cutInside(Rows<const Src> src, KelSize size, Rows<Dst> dst, KelSize window, KelPoint32f centre,
                    KelPoint* first, KelPoint* last, InsideRules rules, Scale... scale) {
  return placeWindow(src, size, dst, window, centre, first, last, [&](const WindowPlace& place) {
    const auto& [x, y] = place;
    // First and last are set by now, so a window wholly outside is reported and nothing is
    // written.
    if (x.isEmpty() || y.isEmpty()) return;
    const SamplerOf<Src, Dst> sampler(x.fraction, std::max(y.fraction, rules.leastDown), scale...);
    // In the example above, begin 2 and end 5 give a width of 3.
    const int64_t width = x.end - x.begin, height = y.end - y.begin;
    // Start + begin is never left of the image, and start + end is at most its last column, so
    // each sample has a right neighbour; rows work the same. The limits of 64 apply to the inside
    // part: a larger window that is mostly outside can still go by twos.
    sampleRows(sampler, src.from(y.start + y.begin, x.start + x.begin), dst.from(y.begin, x.begin), width, height,
               rules.smallByTwos && width <= 64 && height <= 64);
  });
}

}  // namespace

KelResult CopySubpixInside_32f_C1R(const float* src, int32_t srcStep, KelSize size, float* dst, int32_t dstStep,
                                   KelSize window, KelPoint32f centre, KelPoint* first, KelPoint* last) {
  return cutInside(Rows(src, srcStep), size, Rows(dst, dstStep), window, centre, first, last, {1e-6f, true});
}
// Has a smaller vertical limit than the version for float sources, and never asks for twos.
KelResult CopySubpixInside_16u32f_C1R(const uint16_t* src, int32_t srcStep, KelSize size, float* dst, int32_t dstStep,
                                      KelSize window, KelPoint32f centre, KelPoint* first, KelPoint* last) {
  return cutInside(Rows(src, srcStep), size, Rows(dst, dstStep), window, centre, first, last, {1e-9f, false});
}
// Samples in integers, so the limit of 0 leaves the fraction as it is.
KelResult CopySubpixInside_8u16u_C1R_Sfs(const uint8_t* src, int32_t srcStep, KelSize size, uint16_t* dst,
                                         int32_t dstStep, KelSize window, KelPoint32f centre, KelPoint* first,
                                         KelPoint* last, int32_t scaleFactor) {
  return cutInside(Rows(src, srcStep), size, Rows(dst, dstStep), window, centre, first, last, {0, false}, scaleFactor);
}

}  // namespace kel::sampling

using namespace kel;
using namespace kel::sampling;

// The point is the middle of the window: one 4 wide around 10.5 covers columns 9 to 12 with a
// fraction of 0.
KelResult keliCopySubpixIntersect_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst,
                                         int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                         KelPoint* pMax) {
  return cutWindow(Rows(pSrc, srcStep), srcRoiSize, Rows(pDst, dstStep), dstRoiSize, point, pMin, pMax);
}
KelResult keliCopySubpixIntersect_8u16u_C1R_Sfs(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                                int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                                KelPoint* pMax, int scaleFactor) {
  return cutWindow(Rows(pSrc, srcStep), srcRoiSize, Rows(pDst, dstStep), dstRoiSize, point, pMin, pMax, scaleFactor);
}
// Float results make this use the float sampler although the source holds bytes.
KelResult keliCopySubpixIntersect_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                            int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                            KelPoint* pMax) {
  return cutWindow(Rows(pSrc, srcStep), srcRoiSize, Rows(pDst, dstStep), dstRoiSize, point, pMin, pMax);
}
KelResult keliCopySubpixIntersect_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, uint16_t* pDst,
                                          int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                          KelPoint* pMax) {
  return cutWindow(Rows(pSrc, srcStep), srcRoiSize, Rows(pDst, dstStep), dstRoiSize, point, pMin, pMax);
}
KelResult keliCopySubpixIntersect_16u32f_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                             int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                             KelPoint* pMax) {
  return cutWindow(Rows(pSrc, srcStep), srcRoiSize, Rows(pDst, dstStep), dstRoiSize, point, pMin, pMax);
}
KelResult keliCopySubpixIntersect_32f_C1R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst, int dstStep,
                                          KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin, KelPoint* pMax) {
  return cutWindow(Rows(pSrc, srcStep), srcRoiSize, Rows(pDst, dstStep), dstRoiSize, point, pMin, pMax);
}
