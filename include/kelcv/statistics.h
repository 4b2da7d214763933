/* Mean, deviation, extrema and norms of images.

   C1 forms measure images of one channel, C3C forms the channel `coi` (1, 2 or 3) of images of three. With
   an M they take only the pixels whose mask byte is not 0. */
#ifndef KELCV_STATISTICS_H
#define KELCV_STATISTICS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Mean ---

   0 if the mask selects no pixel. */

KELCV_API KelResult keliMean_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                     KelSize roiSize, double* pMean);
/* C linkage allows no overloads, so pixel type, channel form and mask are spelled out in the name,
   and each combination is a function of its own. Image and mask each have their own step, so the
   two need not be laid out alike. */
KELCV_API KelResult keliMean_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                      KelSize roiSize, double* pMean);
/* Float pixels may be negative and then cancel out: -3 and 3 have the mean 0, though their L1 norm
   is 6. */
KELCV_API KelResult keliMean_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                      KelSize roiSize, double* pMean);
/* The mask selects pixels, not channels, and coi counts from 1: with coi 2, a selected pixel (10,
   20, 30) adds 20 to the sum. */
KELCV_API KelResult keliMean_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                      KelSize roiSize, int coi, double* pMean);
/* One call measures one channel. For the means of all three, call it with coi 1, 2 and 3 and the
   same mask. */
KELCV_API KelResult keliMean_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                       KelSize roiSize, int coi, double* pMean);
/* A mean of 0 does not prove that the mask selected something: black pixels, or values that cancel
   out, give 0 as well. */
KELCV_API KelResult keliMean_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                       KelSize roiSize, int coi, double* pMean);

/* --- Mean and standard deviation ---

   The deviation is that of the whole population: it divides by n, not by n - 1. Both are 0 if the mask
   selects no pixel. Either output may be null. */

KELCV_API KelResult keliMean_StdDev_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, double* pMean,
                                           double* pStdDev);
/* Pixels 2 and 4 give the mean 3 and the deviation 1; dividing by n - 1 would give about 1.41.
   With one pixel the deviation is 0, where n - 1 would lead to 0 / 0. */
KELCV_API KelResult keliMean_StdDev_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, double* pMean,
                                            double* pStdDev);
/* The keliMean calls take a mask. For the mean of a whole region, call this form with a null
   pStdDev instead of building a mask. */
KELCV_API KelResult keliMean_StdDev_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, double* pMean,
                                            double* pStdDev);
/* Both outputs are double pointers, so the compiler accepts them in the wrong order. The mean
   comes first. */
KELCV_API KelResult keliMean_StdDev_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                            double* pStdDev);
/* The deviation of 16-bit pixels is at most 32767.5, reached when half of them are 0 and half
   65535. For 8-bit ones the limit is 127.5. */
KELCV_API KelResult keliMean_StdDev_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                             double* pStdDev);
KELCV_API KelResult keliMean_StdDev_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                             double* pStdDev);
/* Mask bytes are a yes or no, not weights: pixels 1, 7 and 100 under mask bytes 255, 1 and 0 give
   the mean 4 and the deviation 3. */
KELCV_API KelResult keliMean_StdDev_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            KelSize roiSize, double* pMean, double* pStdDev);
KELCV_API KelResult keliMean_StdDev_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, double* pMean, double* pStdDev);
/* A deviation of 0 also comes from a region of one constant value, but then the mean is that
   value. */
KELCV_API KelResult keliMean_StdDev_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, double* pMean, double* pStdDev);
/* In the 8-bit forms image and mask have the same pointer type, so swapping them compiles. The
   16-bit and float forms would reject it. */
KELCV_API KelResult keliMean_StdDev_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, int coi, double* pMean, double* pStdDev);
KELCV_API KelResult keliMean_StdDev_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                              KelSize roiSize, int coi, double* pMean, double* pStdDev);
/* To get the deviation of a sample, multiply by the root of n / (n - 1), where n is the number of
   selected pixels, not the area of the region. It needs n of at least 2. */
KELCV_API KelResult keliMean_StdDev_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                              KelSize roiSize, int coi, double* pMean, double* pStdDev);

/* --- Smallest and largest value ---

   With the place where each stands first: the topmost row that holds it, and there the leftmost pixel.
   Any output may be null. If the mask selects no pixel, all are 0 and the result is kelWarnNothingComputed. */

KELCV_API KelResult keliMinMaxIndx_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, float* pMinVal,
                                          float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
/* The values come back as float, which holds whole numbers exactly up to 16777216, so no 16-bit
   value is rounded. */
KELCV_API KelResult keliMinMaxIndx_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, float* pMinVal,
                                           float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
/* Values are compared with their sign, unlike in the Inf norm: of -5 and 2 the smallest is -5, and
   the largest is 2. */
KELCV_API KelResult keliMinMaxIndx_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, float* pMinVal,
                                           float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
/* With the rows 5 9 and 9 5, the smallest value is placed at column 0 of row 0 and the largest at
   column 1 of row 0. The equal values in row 1 come later and do not move them. */
KELCV_API KelResult keliMinMaxIndx_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                           float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                            float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
/* The extrema of different channels may stand at different pixels, so a place found for one coi
   says nothing about another. */
KELCV_API KelResult keliMinMaxIndx_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, int coi, float* pMinVal,
                                            float* pMaxVal, KelPoint* pMinIndex, KelPoint* pMaxIndex);
/* Check the result before using the places: with an empty mask the zeros look just like a black
   pixel found at column 0 of row 0. */
KELCV_API KelResult keliMinMaxIndx_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                           KelSize roiSize, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                           KelPoint* pMaxIndex);
/* Pixels 4, 9 and 2 in one row under mask bytes 1, 0 and 1 give the largest value 4 at column 0
   and the smallest 2 at column 2. The 9 is not seen. */
KELCV_API KelResult keliMinMaxIndx_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            KelSize roiSize, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                            KelPoint* pMaxIndex);
/* The two values share one type and so do the two places, so a swapped pair compiles. In both
   pairs the smallest comes first. */
KELCV_API KelResult keliMinMaxIndx_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            KelSize roiSize, float* pMinVal, float* pMaxVal, KelPoint* pMinIndex,
                                            KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                            KelSize roiSize, int coi, float* pMinVal, float* pMaxVal,
                                            KelPoint* pMinIndex, KelPoint* pMaxIndex);
/* A pixel left out by the mask cannot claim the place either: for 7 7 under mask bytes 0 and 1,
   both places are column 1. */
KELCV_API KelResult keliMinMaxIndx_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, int coi, float* pMinVal, float* pMaxVal,
                                             KelPoint* pMinIndex, KelPoint* pMaxIndex);
KELCV_API KelResult keliMinMaxIndx_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                             KelSize roiSize, int coi, float* pMinVal, float* pMaxVal,
                                             KelPoint* pMinIndex, KelPoint* pMaxIndex);

/* --- Norms ---

   Inf is the largest absolute value, L1 the sum of all, L2 the root of the sum of their squares. They are 0 if the
   mask selects no pixel. Those of float images, and L2 norms of 16-bit ones, are partly summed in single precision. */

KELCV_API KelResult keliNorm_Inf_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                         KelSize roiSize, double* pNorm);
/* Unsigned pixels are their own absolute values, so this equals the largest value that
   keliMinMaxIndx_8u_C3CMR finds with the same mask and coi. That call also tells where it stands. */
KELCV_API KelResult keliNorm_Inf_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                          KelSize roiSize, int coi, double* pNorm);
/* The norms take a mask. For the Inf norm of a whole unsigned image, the largest value from
   keliMinMaxIndx_16u_C1R serves without one. */
KELCV_API KelResult keliNorm_Inf_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                          KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNorm_Inf_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                           KelSize roiSize, int coi, double* pNorm);
/* The sign is dropped before comparing: -3 and 1 have the Inf norm 3, although their largest value
   is 1. */
KELCV_API KelResult keliNorm_Inf_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                          KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNorm_Inf_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                           KelSize roiSize, int coi, double* pNorm);
/* For unsigned pixels this is the mean times the number of selected pixels: 1 and 7 give 8, with
   the mean 4. */
KELCV_API KelResult keliNorm_L1_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                        KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNorm_L1_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                         KelSize roiSize, int coi, double* pNorm);
/* The sum outgrows 32 bits quickly: 65538 pixels of 65535 are enough, little more than an image of
   256 by 256. Keep it in the double. */
KELCV_API KelResult keliNorm_L1_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                         KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNorm_L1_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                          KelSize roiSize, int coi, double* pNorm);
/* Do not expect the exact sum in double precision. A float cannot hold 16777217, so adding 1 to
   16777216 in single precision changes nothing, and small pixels may be lost beside a large
   partial sum. */
KELCV_API KelResult keliNorm_L1_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                         KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNorm_L1_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                          KelSize roiSize, int coi, double* pNorm);
/* Pixels 3 and 4 give the root of 9 + 16, which is 5. */
KELCV_API KelResult keliNorm_L2_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                        KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNorm_L2_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                         KelSize roiSize, int coi, double* pNorm);
/* The square of 65535 is 4294836225, which needs 32 bits, while a float keeps 24. That is why
   single precision can round here even though the pixels are whole numbers. */
KELCV_API KelResult keliNorm_L2_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                         KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNorm_L2_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                          KelSize roiSize, int coi, double* pNorm);
KELCV_API KelResult keliNorm_L2_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                         KelSize roiSize, double* pNorm);
/* To get the norm over all three channels, square the three L2 results, add them and take the
   root. L1 results are simply added, and of Inf results the largest is taken. */
KELCV_API KelResult keliNorm_L2_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                          KelSize roiSize, int coi, double* pNorm);

/* --- Norms of a difference: of pSrc1 - pSrc2 --- */

KELCV_API KelResult keliNormDiff_Inf_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
/* The difference is signed although the pixels are not: 10 - 200 counts as 190. Calculated in 8
   unsigned bits it would wrap to 66. */
KELCV_API KelResult keliNormDiff_Inf_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                              double* pNorm);
/* Swapping the two images leaves the norm of the difference as it is, since only absolute values
   or squares enter it. This does not hold for the relative norms. */
KELCV_API KelResult keliNormDiff_Inf_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormDiff_Inf_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                               const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                               double* pNorm);
/* This suits a comparison with a tolerance: the norm is at most t when no selected pixel differs
   by more than t. An empty mask also gives 0, so it looks like a perfect match. */
KELCV_API KelResult keliNormDiff_Inf_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormDiff_Inf_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                               const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                               double* pNorm);
/* This is not the difference of two norms: 10 0 against 0 10 gives 20, although each image has the
   L1 norm 10. */
KELCV_API KelResult keliNormDiff_L1_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormDiff_L1_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                             double* pNorm);
/* Divided by the number of selected pixels, this gives the mean absolute difference. */
KELCV_API KelResult keliNormDiff_L1_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormDiff_L1_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                              double* pNorm);
KELCV_API KelResult keliNormDiff_L1_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormDiff_L1_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                              double* pNorm);
/* The square of this, divided by the number of selected pixels, is the mean squared error:
   differences 3 and 4 give the norm 5 and the error 12.5. */
KELCV_API KelResult keliNormDiff_L2_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
/* Both images and the mask share one pointer type here, so the compiler cannot tell when they are
   passed in the wrong order. */
KELCV_API KelResult keliNormDiff_L2_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                             double* pNorm);
KELCV_API KelResult keliNormDiff_L2_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
/* One coi and one mask serve both images, so the channel compared must have the same number in
   each. */
KELCV_API KelResult keliNormDiff_L2_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                              double* pNorm);
KELCV_API KelResult keliNormDiff_L2_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormDiff_L2_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                              double* pNorm);

/* --- Relative norms: that of pSrc1 - pSrc2, divided by that of pSrc2 ---

   If the latter is 0, the result is infinite or not a number, and the call returns kelWarnDivByZero. */

KELCV_API KelResult keliNormRel_Inf_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
/* The ratio may exceed 1: a pixel of 30 against one of 10 gives 20 / 10 = 2. */
KELCV_API KelResult keliNormRel_Inf_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                             double* pNorm);
/* The order of the images matters, as pSrc2 is the reference: 30 against 10 gives 2, but 10
   against 30 gives about 0.67. */
KELCV_API KelResult keliNormRel_Inf_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
/* The two maxima may come from different pixels, so this is not the largest relative error of a
   pixel. For 0 100 against 10 100 it is 10 / 100 = 0.1, though the first pixel is off by its whole
   value. */
KELCV_API KelResult keliNormRel_Inf_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                              double* pNorm);
/* Where the selected pixels of pSrc2 are all 0, a nonzero pixel in pSrc1 makes the result
   infinite. If those of pSrc1 are 0 too, it is 0 / 0, not a number. */
KELCV_API KelResult keliNormRel_Inf_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormRel_Inf_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                              const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                              double* pNorm);
/* An empty mask makes both norms 0, so it ends in the division by zero as well, and not in a plain
   0 as with keliNormDiff_L1_8u_C1MR. */
KELCV_API KelResult keliNormRel_L1_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                           const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormRel_L1_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                            double* pNorm);
/* Pixels 3 and 5 against 1 and 1 give (2 + 4) / 2 = 3. The number of pixels cancels out, so
   regions of different size can be compared. */
KELCV_API KelResult keliNormRel_L1_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormRel_L1_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                             double* pNorm);
KELCV_API KelResult keliNormRel_L1_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormRel_L1_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                             double* pNorm);
/* Pixels 6 and 8 against 3 and 4 differ by 3 and 4, so the result is 5 / 5 = 1. */
KELCV_API KelResult keliNormRel_L2_8u_C1MR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                           const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormRel_L2_8u_C3CMR(const uint8_t* pSrc1, int src1Step, const uint8_t* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                            double* pNorm);
KELCV_API KelResult keliNormRel_L2_16u_C1MR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
KELCV_API KelResult keliNormRel_L2_16u_C3CMR(const uint16_t* pSrc1, int src1Step, const uint16_t* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                             double* pNorm);
/* Look at the returned result before comparing the norm with a limit: a comparison such as greater
   than is false for a value that is not a number, so it would pass as small. */
KELCV_API KelResult keliNormRel_L2_32f_C1MR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                            const uint8_t* pMask, int maskStep, KelSize roiSize, double* pNorm);
/* Relative norms of single channels cannot be combined into one for the image. Combine the
   channels of keliNormDiff_L2_32f_C3CMR and those of keliNorm_L2_32f_C3CMR for pSrc2 first, then
   divide. */
KELCV_API KelResult keliNormRel_L2_32f_C3CMR(const float* pSrc1, int src1Step, const float* pSrc2, int src2Step,
                                             const uint8_t* pMask, int maskStep, KelSize roiSize, int coi,
                                             double* pNorm);

#ifdef __cplusplus
}
#endif

#endif
