// Frames gathered in an image of floats: their sum, the sum of their squares or products, or their
// running average; everywhere or where a mask is set.
#include "core/check.h"
#include "core/floats.h"
#include "kelcv/analysis.h"

namespace kel::analysis {
namespace {

// What becomes of an old value, for one pixel as for four. Every operation rounds, in the order written.
constexpr auto addValue = [](auto old, auto s) { return old + s; };
// The square is formed in float. That of an 8-bit value is exact, at most 65025; 65535 * 65535 =
// 4294836225 has more bits than a float holds and is rounded before it is added.
constexpr auto addSquare = [](auto old, auto s) { return old + s * s; };
// Takes two sources, which updateRow hands over in the order in which the caller listed them.
constexpr auto addProduct = [](auto old, auto a, auto b) { return old + a * b; };
// Returns an update that carries its own copy of alpha. An old value of 10 and a new one of 20
// give (20 - 10) * 0.25 + 10 = 12.5 for an alpha of 0.25. An alpha of 0 keeps finite values as
// they were.
auto approach(float alpha) {
  return [alpha](auto old, auto s) { return (s - old) * alpha + old; };
}

// Applies the update to one row, in groups of four and then pixel by pixel. The number of sources
// is open, so that sums and products share this body. The old values have a pointer of their own
// because they need not come from the destination: weightedSum takes them from its second image.
// The mask is read only if Masked is set and may be null otherwise.
template <bool Masked, class Update, class... Source>
void updateRow(Update update, const Anywhere<const float>* old, const uint8_t* mask, Anywhere<float>* out,
               int64_t width, const Source*... sources) {
  const auto updateFour = [=](int64_t x) {
    Floats before = load<Floats>(old + x);
    // Computed for all four pixels, selected or not; the mask decides afterwards which results are
    // kept.
    Floats after = update(before, fourFloats(sources + x)...);
    if (Masked) {
      // A pixel that is not selected keeps its bits, whatever the sources hold there. A compiler that sees the sum may
      // add zero instead, which makes zeros of subnormal numbers in threads that treat them as such; and one that sees
      // where the old value comes from may read it twice.
      asm("" : "+x"(before), "+x"(after));
      // Each mask byte is widened to a lane, and a lane that is 0 takes the old value. Any other
      // byte selects: for 0, 7, 255, 0 the two middle pixels are updated.
      after = select(lowInts(load4Bytes<Bytes>(mask + x)) == 0, before, after);
    }
    // All four are written, those not selected with the bits that were just read.
    store(out + x, after);
  };
  int64_t x = 0;
#pragma GCC unroll 4  // keeps its speed wherever it lies
  // The mask -4 rounds the width down to a multiple of four: of 10 pixels, 8 are done here and 2
  // are left for the loop below.
  for (; x < (width & -4); x += 4) updateFour(x);
  for (; x < width; ++x) {
    // The casts make the generic update work on floats, as it does for the groups. Without them,
    // 16-bit sources would be multiplied as int, where 65535 * 65535 overflows. Here a pixel that
    // is not selected is not written at all.
    if (!Masked || mask[x]) out[x] = update(float(old[x]), float(sources[x])...);
  }
}

// Checks everything before the first row, so that an error leaves the sum untouched. The order of
// the checks decides which code is returned when several things are wrong: pointers, then the
// size, then the steps.
template <bool Masked, class Update, class... T>
KelResult accumulate(Update update, Rows<const uint8_t> mask, Rows<float> sum, KelSize size, Rows<const T>... sources) {
  // A null mask is an error only in the masked form; the other one passes null on purpose.
  if (!(sources && ...) || (Masked && !mask) || !sum) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (((sizeof(T) == 2) && ...)) {  // these are done with before the other images' turn
    if (const KelResult failed = checkSteps(size.width, sources...)) return failed;
  }
  // For 16-bit sources a bad step of theirs has been reported by now, whereas for other types the
  // mask's comes first. Keep this order if callers depend on the code.
  if (Masked && mask.isShorterThan(size.width)) return kelErrStep;
  // Looks at 16-bit sources a second time, which changes nothing since they have passed; the sum's
  // step is new here.
  if (const KelResult failed = checkSteps(size.width, sources..., sum)) return failed;

  for (int64_t y = 0; y < size.height; ++y) {
    // The sum is both the old values and the destination. Without a mask, mask[y] is only a
    // pointer that updateRow does not read.
    updateRow<Masked>(update, sum[y], mask[y], sum[y], size.width, sources[y]...);
  }
  return kelOk;
}

// The form without a mask. The explicit false can only stand for the bool parameter, so the call
// reaches the function above and not this one again.
template <class Update, class... T>
KelResult accumulate(Update update, Rows<float> sum, KelSize size, Rows<const T>... sources) {
  return accumulate<false>(update, {nullptr, 0}, sum, size, sources...);
}
template <class Update, class... T>
KelResult accumulate(Update update, Rows<const uint8_t> mask, Rows<float> sum, KelSize size, Rows<const T>... sources) {
  return accumulate<true>(update, mask, sum, size, sources...);
}

// The first image's share is alpha.
KelResult weightedSum(Rows<const float> a, Rows<const float> b, Rows<float> out, KelSize size, float alpha) {
  if (const KelResult failed = checkImages(size.width, size.height, a, b, out)) return failed;
  for (int64_t y = 0; y < size.height; ++y) {
    // The second image plays the old value and the first the new one, so the result is (a - b) *
    // alpha + b: 10 and 20 with an alpha of 0.25 give 17.5.
    updateRow<false>(approach(alpha), b[y], nullptr, out[y], size.width, a[y]);
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel;
using namespace kel::analysis;

KelResult keliAdd_8u32f_C1IR(const uint8_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep, KelSize roiSize) {
  // The braces take their types from the parameters, but the source is spelled out as Rows because
  // T is deduced from it. Sums of whole numbers are exact up to 2^24, which is enough for 65793
  // frames of 255 on a sum that started at 0.
  return accumulate(addValue, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAdd_8u32f_C1IMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, float* pSrcDst,
                              int srcDstStep, KelSize roiSize) {
  return accumulate(addValue, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAdd_16u32f_C1IR(const uint16_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep, KelSize roiSize) {
  // With 16-bit pixels, 2^24 is reached much sooner: 256 frames of 65535 still fit.
  return accumulate(addValue, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAdd_16u32f_C1IMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, float* pSrcDst,
                               int srcDstStep, KelSize roiSize) {
  return accumulate(addValue, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAdd_32f_C1IMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, float* pSrcDst,
                            int srcDstStep, KelSize roiSize) {
  return accumulate(addValue, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddSquare_8u32f_C1IR(const uint8_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep, KelSize roiSize) {
  // Squares fill the float faster than plain values: 258 frames of 255 stay below 2^24, and later
  // sums may be rounded.
  return accumulate(addSquare, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddSquare_8u32f_C1IMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                    float* pSrcDst, int srcDstStep, KelSize roiSize) {
  return accumulate(addSquare, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddSquare_16u32f_C1IR(const uint16_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                    KelSize roiSize) {
  return accumulate(addSquare, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddSquare_16u32f_C1IMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                     float* pSrcDst, int srcDstStep, KelSize roiSize) {
  return accumulate(addSquare, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddSquare_32f_C1IR(const float* pSrc, int srcStep, float* pSrcDst, int srcDstStep, KelSize roiSize) {
  return accumulate(addSquare, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddSquare_32f_C1IMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, float* pSrcDst,
                                  int srcDstStep, KelSize roiSize) {
  return accumulate(addSquare, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddProduct_8u32f_C1IR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                    float* pSrcDst, int srcDstStep, KelSize roiSize) {
  // Each source comes with its own step, so the two images may be laid out differently in memory.
  return accumulate(addProduct, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc1, src1Step), Rows(pSrc2, src2Step));
}
KelResult keliAddProduct_8u32f_C1IMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                     const uint8_t* pMask, int maskStep, float* pSrcDst, int srcDstStep,
                                     KelSize roiSize) {
  return accumulate(addProduct, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc1, src1Step),
                    Rows(pSrc2, src2Step));
}
KelResult keliAddProduct_16u32f_C1IR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                     float* pSrcDst, int srcDstStep, KelSize roiSize) {
  return accumulate(addProduct, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc1, src1Step), Rows(pSrc2, src2Step));
}
KelResult keliAddProduct_16u32f_C1IMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                      const uint8_t* pMask, int maskStep, float* pSrcDst, int srcDstStep,
                                      KelSize roiSize) {
  return accumulate(addProduct, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc1, src1Step),
                    Rows(pSrc2, src2Step));
}
KelResult keliAddProduct_32f_C1IR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step, float* pSrcDst,
                                  int srcDstStep, KelSize roiSize) {
  return accumulate(addProduct, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc1, src1Step), Rows(pSrc2, src2Step));
}
KelResult keliAddProduct_32f_C1IMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, float* pSrcDst, int srcDstStep,
                                   KelSize roiSize) {
  return accumulate(addProduct, {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc1, src1Step),
                    Rows(pSrc2, src2Step));
}
KelResult keliAddWeighted_8u32f_C1IR(const uint8_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep, KelSize roiSize,
                                     float alpha) {
  // The destination must hold a starting average, as it is read from the first call on. From 100,
  // two frames of 200 with an alpha of 0.1 lead to 110 and then 119; the share of a frame shrinks
  // by the factor 1 - alpha with each later one.
  return accumulate(approach(alpha), {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddWeighted_8u32f_C1IMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                      float* pSrcDst, int srcDstStep, KelSize roiSize, float alpha) {
  // Where the mask is 0 the average stands still, so older frames lose no share there.
  return accumulate(approach(alpha), {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddWeighted_16u32f_C1IR(const uint16_t* pSrc, int srcStep, float* pSrcDst, int srcDstStep,
                                      KelSize roiSize, float alpha) {
  return accumulate(approach(alpha), {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddWeighted_16u32f_C1IMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                       float* pSrcDst, int srcDstStep, KelSize roiSize, float alpha) {
  return accumulate(approach(alpha), {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddWeighted_32f_C1IR(const float* pSrc, int srcStep, float* pSrcDst, int srcDstStep, KelSize roiSize,
                                   float alpha) {
  return accumulate(approach(alpha), {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddWeighted_32f_C1IMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, float* pSrcDst,
                                    int srcDstStep, KelSize roiSize, float alpha) {
  return accumulate(approach(alpha), {pMask, maskStep}, {pSrcDst, srcDstStep}, roiSize, Rows(pSrc, srcStep));
}
KelResult keliAddWeighted_32f_C1R(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step, float* pDst,
                                  int dstStep, KelSize roiSize, float alpha) {
  // The only function here with a destination apart from its inputs. Exchanging the images changes
  // the result unless alpha is 0.5, since alpha belongs to the first.
  return weightedSum({pSrc1, src1Step}, {pSrc2, src2Step}, {pDst, dstStep}, roiSize, alpha);
}
