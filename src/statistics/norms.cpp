// Infinity, L1 and L2 norms of the pixels that a mask selects: of an image, of the difference of two, and of this
// difference relative to the second image.
#include <bit>
#include <cmath>
#include <limits>

#include "kelcv/statistics.h"
#include "statistics/check.h"
#include "statistics/float_norms.h"
#include "statistics/reduce.h"

namespace kel::statistics {
namespace {

// Computes norms in two stages: a measure is accumulated over the selected pixels (a maximum, a
// sum or a sum of squares), and a root is taken at the very end where the norm is L2. The entry
// points at the bottom fix norm, pixel type and channel count as template arguments and call norm,
// normDiff or normRel. These check their arguments, let measureAll choose the routine that adds,
// and write the result through pNorm. Relative norms need two measures, that of the difference and
// that of the second image; the other two kinds read just the first.
template <KelNormKind Norm, class T> double pick(const Totals<T>& totals) {
  // For L2 this is the sum of squares, not yet its root: pixels 3 and 4 give 4 for the infinity
  // norm, 7 for L1 and 25 for L2.
  return Norm == kelNormInf ? totals.maximum : double(Norm == kelNormL1 ? totals.sum : totals.squares);
}

// Chooses at compile time who does the adding, and the order of the tests matters. Floats, the one
// pixel type of four bytes used here, leave first for every norm; 16-bit pixels leave next, but
// for L2 alone; what remains is whole numbers for reduceExact. The result holds the measure of the
// image or difference first and that of the second image after it.
template <NormOf Of, KelNormKind Norm, int Channels, class T> Measures<double> measureAll(const NormInput<T>& in) {
  if constexpr (sizeof(T) == 4) {
    // Of goes along as a template argument, so one call serves an image, a difference and a
    // relative norm alike.
    return measure<Of, Norm, Channels>(in);
  } else if constexpr (sizeof(T) == 2 && Norm == kelNormL2) {
    // A 16-bit square can reach 65535 * 65535 = 4294836225, against 65025 for 8 bits. Infinity and
    // L1 norms of 16-bit pixels do not come here but go on to reduceExact.
    return measureL2<Of, Channels>(in);
  } else if constexpr (Of == NormOf::image) {
    // The 0 merely fills the place of the second measure. norm, which asks for NormOf::image,
    // reads first and nothing else.
    return {pick<Norm>(reduceExact<T, Channels, true>(in.first, in.mask, in.size, in.channel)), 0};
  } else {
    // Difference and relative norms share this call, which yields totals for both a - b and b.
    // normDiff has no use for the second set.
    const auto totals = reduceExact<T, Channels, true>(in.first, in.second, in.mask, in.size, in.channel);
    return {pick<Norm>(totals.difference), pick<Norm>(totals.second)};
  }
}

// Turns a measure into the norm: 25 becomes 5 for L2 and stays 25 for the others. Call it once, on
// the finished measure; roots of partial sums could not be added up.
template <KelNormKind Norm> double rooted(double measure) { return Norm == kelNormL2 ? std::sqrt(measure) : measure; }

// With every call in them inlined ("flattened"), the compiler sees which measures the functions below do not look at,
// and drops these with all their work.

template <KelNormKind Norm, class T, int Channels>
[[gnu::flatten]] KelResult norm(Rows<const T> image, Rows<const uint8_t> mask, KelSize size, int channel,
                                double* pNorm) {
  // Tested ahead of everything else, so a null pNorm decides the result code even when other
  // arguments are wrong too.
  if (!pNorm) return kelErrNullPtr;
  // A nonzero result goes straight back to the caller, and *pNorm keeps the value it had. With a
  // single image the mask step is checked under MaskStep::afterImages, named here, while the
  // functions for two images leave that argument to its default. Further down the image is passed
  // twice because NormInput has places for two; for NormOf::image the second is just a filler.
  if (const KelResult failed = checkStatistic<T, Channels, true>({image}, mask, size, channel, MaskStep::afterImages)) {
    return failed;
  }
  *pNorm = rooted<Norm>(measureAll<NormOf::image, Norm, Channels, T>({image, image, mask, size, channel}).first);
  return kelOk;
}

// Norm of a - b. Swapping the images does not change its meaning, as the sign of a difference
// drops out: a = 10, 20 and b = 13, 16 differ by 3 and 4 in size, which gives 4 for infinity, 7
// for L1 and the root of 25, so 5, for L2.
template <KelNormKind Norm, class T, int Channels>
[[gnu::flatten]] KelResult normDiff(Rows<const T> a, Rows<const T> b, Rows<const uint8_t> mask, KelSize size,
                                    int channel, double* pNorm) {
  // Same order as in norm: the output pointer first, then images, mask, size and channel in one
  // check, and no pixel is read before both have passed.
  if (!pNorm) return kelErrNullPtr;
  if (const KelResult failed = checkStatistic<T, Channels, true>({a, b}, mask, size, channel)) return failed;
  *pNorm = rooted<Norm>(measureAll<NormOf::difference, Norm, Channels, T>({a, b, mask, size, channel}).first);
  return kelOk;
}

// Norm of a - b divided by the norm of b. Here the order of the images matters, since b alone
// supplies the divisor. With a = 10, 20 and b = 13, 16 the infinity norm is 4 / 16 = 0.25; with
// the two swapped it would be 4 / 20 = 0.2.
template <KelNormKind Norm, class T, int Channels>
[[gnu::flatten]] KelResult normRel(Rows<const T> a, Rows<const T> b, Rows<const uint8_t> mask, KelSize size,
                                   int channel, double* pNorm) {
  if (!pNorm) return kelErrNullPtr;
  // A failure here leaves *pNorm alone, unlike the division by zero further down, which writes a
  // value and then warns.
  if (const KelResult failed = checkStatistic<T, Channels, true>({a, b}, mask, size, channel)) return failed;
  // Both measures come from one call with the same mask, size and channel, so they cover the same
  // pixels. The names bind by position: difference is first, the divisor second.
  const auto [difference, second] = measureAll<NormOf::relative, Norm, Channels, T>({a, b, mask, size, channel});
  // The measures are divided before the root is taken, so L2 needs one root instead of two: 25 /
  // 100 = 0.25 gives 0.5, the same as 5 / 10. A NaN in second also compares unequal to 0, enters
  // this branch and comes out as a NaN with kelOk.
  if (second != 0) {
    *pNorm = rooted<Norm>(difference / second);
    return kelOk;
  }
  // From here on the divisor is 0, and the result is chosen by comparison rather than by dividing.
  // rooted is not needed, because the root of infinity is infinity.
  constexpr double infinity = std::numeric_limits<double>::infinity();
  // The NaN is that of the processor's own 0 / 0. A difference that is itself a NaN gives -infinity.
  *pNorm = difference == 0 ? std::bit_cast<double>(0xFFF8000000000000) : difference > 0 ? infinity : -infinity;
  // *pNorm has been set by now, so a caller that gets this code can still read a NaN or an
  // infinity from it.
  return kelWarnDivByZero;
}

}  // namespace
}  // namespace kel::statistics

using namespace kel::statistics;

// The entry points hold no logic of their own: each pairs a pointer with its step and names the
// template arguments. Norm, pixel type and channel count there must agree with the function's
// name, as a wrong norm would still compile. Forms for one channel pass 1 as the channel.
KelResult keliNorm_Inf_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                               double* pNorm) {
  return norm<kelNormInf, uint8_t, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
// Forms for three channels pass coi on as it came; whether it is acceptable is left to
// checkStatistic, which receives it together with the channel count.
KelResult keliNorm_Inf_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                int coi, double* pNorm) {
  return norm<kelNormInf, uint8_t, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Takes the same way through reduceExact as 8 bits; the result can be at most 65535.
KelResult keliNorm_Inf_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                double* pNorm) {
  return norm<kelNormInf, uint16_t, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNorm_Inf_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                 int coi, double* pNorm) {
  return norm<kelNormInf, uint16_t, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Floats take the first branch of measureAll, so this ends in measure and not in reduceExact.
KelResult keliNorm_Inf_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                double* pNorm) {
  return norm<kelNormInf, float, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNorm_Inf_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                 int coi, double* pNorm) {
  return norm<kelNormInf, float, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Sums are not divided by the number of pixels: four selected pixels of 255 give 1020.
KelResult keliNorm_L1_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                              double* pNorm) {
  return norm<kelNormL1, uint8_t, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNorm_L1_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                               int coi, double* pNorm) {
  return norm<kelNormL1, uint8_t, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Still the path of reduceExact, because measureAll turns 16-bit pixels aside for L2 and no other
// norm.
KelResult keliNorm_L1_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                               double* pNorm) {
  return norm<kelNormL1, uint16_t, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNorm_L1_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                int coi, double* pNorm) {
  return norm<kelNormL1, uint16_t, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Negative pixels count by their size, as the L1 norm demands: -1.5 and 2 give 3.5.
KelResult keliNorm_L1_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                               double* pNorm) {
  return norm<kelNormL1, float, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNorm_L1_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                int coi, double* pNorm) {
  return norm<kelNormL1, float, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// reduceExact supplies the sum of squares and norm takes the root: 6 and 8 give 36 + 64 = 100, so
// 10.
KelResult keliNorm_L2_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                              double* pNorm) {
  return norm<kelNormL2, uint8_t, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNorm_L2_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                               int coi, double* pNorm) {
  return norm<kelNormL2, uint8_t, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Goes to measureL2, unlike the 8-bit form above and the 16-bit forms for infinity and L1.
KelResult keliNorm_L2_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                               double* pNorm) {
  return norm<kelNormL2, uint16_t, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNorm_L2_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                int coi, double* pNorm) {
  return norm<kelNormL2, uint16_t, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// The test for four-byte pixels comes before the one for L2, so floats use measure here as well.
KelResult keliNorm_L2_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                               double* pNorm) {
  return norm<kelNormL2, float, 1>({pSrc, srcStep}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNorm_L2_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                int coi, double* pNorm) {
  return norm<kelNormL2, float, 3>({pSrc, srcStep}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Each image brings its own step, so the two may be laid out with different row lengths; one mask
// and one size serve both.
KelResult keliNormDiff_Inf_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormInf, uint8_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
// The one coi applies to both images; a channel cannot be compared with a different one.
KelResult keliNormDiff_Inf_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormInf, uint8_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// The largest single difference decides: 1000 against 1200 and 500 against 450 give 200.
KelResult keliNormDiff_Inf_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormInf, uint16_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormDiff_Inf_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                     const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormInf, uint16_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi,
                                           pNorm);
}
// measure gets NormOf::difference here and does the subtraction itself; no image of differences is
// made beforehand in this file.
KelResult keliNormDiff_Inf_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormInf, float, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormDiff_Inf_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                     const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormInf, float, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Differences of opposite sign do not cancel: 3 and -4 give 7.
KelResult keliNormDiff_L1_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormL1, uint8_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormDiff_L1_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormL1, uint8_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Comes from reduceExact like the 8-bit form; a single pixel can add up to 65535.
KelResult keliNormDiff_L1_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormL1, uint16_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormDiff_L1_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormL1, uint16_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Same wiring as for whole numbers, with measure doing the adding.
KelResult keliNormDiff_L1_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormL1, float, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormDiff_L1_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormL1, float, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Differences of 6 and 8 give a sum of squares of 100 and a result of 10.
KelResult keliNormDiff_L2_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormL2, uint8_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormDiff_L2_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormL2, uint8_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// measureL2 with NormOf::difference; a change to the branch for 16-bit L2 in measureAll reaches
// this form, its sibling for three channels and the image and relative forms.
KelResult keliNormDiff_L2_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormL2, uint16_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormDiff_L2_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormL2, uint16_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// normDiff roots the measure here just as it does for whole numbers, so measure has to return the
// sum of squares, not its root.
KelResult keliNormDiff_L2_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normDiff<kelNormL2, float, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormDiff_L2_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normDiff<kelNormL2, float, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// pSrc2 is the divisor. The two maxima may lie at different pixels: with 100, 10 against 100, 50
// the difference peaks at the second pixel and the divisor at the first, giving 40 / 100 = 0.4.
KelResult keliNormRel_Inf_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormInf, uint8_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
// coi selects the channel of the divisor as well as that of the difference.
KelResult keliNormRel_Inf_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormInf, uint8_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Both maxima are whole numbers turned into doubles before they are divided, so the quotient keeps
// its fraction.
KelResult keliNormRel_Inf_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormInf, uint16_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormRel_Inf_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormInf, uint16_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// With floats either measure may be a NaN, which is why normRel has to settle that case and whole
// numbers do not raise it.
KelResult keliNormRel_Inf_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormInf, float, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormRel_Inf_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                    const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormInf, float, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Sum over sum, not a mean of ratios: 10, 30 against 12, 28 give (2 + 2) / (12 + 28) = 0.1.
KelResult keliNormRel_L1_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                 const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormL1, uint8_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormRel_L1_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormL1, uint8_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// If the second image is 0 at each selected pixel and the first is not, the result is infinity
// with kelWarnDivByZero.
KelResult keliNormRel_L1_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormL1, uint16_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormRel_L1_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormL1, uint16_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// The divisor adds sizes, so -2 and 2 in the second image make 4 and not 0.
KelResult keliNormRel_L1_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormL1, float, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormRel_L1_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormL1, float, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// With 9, 12 against 6, 8 the measures are 9 + 16 = 25 and 36 + 64 = 100, and the root of 0.25 is
// 0.5.
KelResult keliNormRel_L2_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                 const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormL2, uint8_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormRel_L2_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormL2, uint8_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Both sums of squares come from measureL2, asked for with NormOf::relative.
KelResult keliNormRel_L2_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormL2, uint16_t, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormRel_L2_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormL2, uint16_t, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
// Two selected regions that are both 0 throughout give a NaN and the warning, not a norm of 0.
KelResult keliNormRel_L2_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                  const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm) {
  return normRel<kelNormL2, float, 1>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, 1, pNorm);
}
KelResult keliNormRel_L2_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                   const uint8_t* pMask, int maskStep, KelSize roiSize, int coi, double* pNorm) {
  return normRel<kelNormL2, float, 3>({pSrc1, src1Step}, {pSrc2, src2Step}, {pMask, maskStep}, roiSize, coi, pNorm);
}
