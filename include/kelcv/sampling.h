/* Pixels from between pixels: shifted copies, windows around points, lenses straightened, lines read.

   Pixel (i, j) lies at x = i, y = j; what lies between is the mean of the four pixels around it, by how close it
   lies to each. */
#ifndef KELCV_SAMPLING_H
#define KELCV_SAMPLING_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Copies with a shift of less than a pixel ---

   Destination pixel (x, y) is what lies at (x + dx, y + dy) in the source, where only the fractions of dx and dy
   count, upwards from the next lower whole number. One more column and row of the source are read than the region
   has. The result of _Sfs is multiplied by 2^-scaleFactor, for factors from -8 to 17. */

KELCV_API KelResult keliCopySubpix_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                          float dx, float dy);
KELCV_API KelResult keliCopySubpix_8u16u_C1R_Sfs(const uint8_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                 KelSize roiSize, float dx, float dy, int scaleFactor);
KELCV_API KelResult keliCopySubpix_8u32f_C1R(const uint8_t* pSrc, int srcStep, float* pDst, int dstStep,
                                             KelSize roiSize, float dx, float dy);
KELCV_API KelResult keliCopySubpix_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                           KelSize roiSize, float dx, float dy);
KELCV_API KelResult keliCopySubpix_16u32f_C1R(const uint16_t* pSrc, int srcStep, float* pDst, int dstStep,
                                              KelSize roiSize, float dx, float dy);
KELCV_API KelResult keliCopySubpix_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                           float dx, float dy);

/* --- Windows around a point ---

   Cuts a window of dstRoiSize out of the source, centred on a point that may lie anywhere. Beyond the source its
   edge pixels are repeated. pMin and pMax receive the first and the last window pixel (x and y) that needed none of
   that; if there is none, pMin exceeds pMax. */

KELCV_API KelResult keliCopySubpixIntersect_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, uint8_t* pDst,
                                                   int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                                   KelPoint* pMax);
KELCV_API KelResult keliCopySubpixIntersect_8u16u_C1R_Sfs(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize,
                                                          uint16_t* pDst, int dstStep, KelSize dstRoiSize,
                                                          KelPoint32f point, KelPoint* pMin, KelPoint* pMax,
                                                          int scaleFactor);
KELCV_API KelResult keliCopySubpixIntersect_8u32f_C1R(const uint8_t* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                                      int dstStep, KelSize dstRoiSize, KelPoint32f point,
                                                      KelPoint* pMin, KelPoint* pMax);
KELCV_API KelResult keliCopySubpixIntersect_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize,
                                                    uint16_t* pDst, int dstStep, KelSize dstRoiSize, KelPoint32f point,
                                                    KelPoint* pMin, KelPoint* pMax);
KELCV_API KelResult keliCopySubpixIntersect_16u32f_C1R(const uint16_t* pSrc, int srcStep, KelSize srcRoiSize,
                                                       float* pDst, int dstStep, KelSize dstRoiSize, KelPoint32f point,
                                                       KelPoint* pMin, KelPoint* pMax);
KELCV_API KelResult keliCopySubpixIntersect_32f_C1R(const float* pSrc, int srcStep, KelSize srcRoiSize, float* pDst,
                                                    int dstStep, KelSize dstRoiSize, KelPoint32f point, KelPoint* pMin,
                                                    KelPoint* pMax);

/* --- Lens distortion ---

   A lens with focal lengths fx and fy and its centre at (cx, cy), all in pixels, moves a point that lies at (x, y)
   focal lengths from the centre, r away, to (x, y) * (1 + k1*r^2 + k2*r^4). */

/* Writes the size of a work buffer for the functions below. They do without it as well. */
KELCV_API KelResult keliUndistortGetSize(KelSize roiSize, int* pBufsize);

/* Straightens an image into another one. Pixels whose place in the source lies outside it, or on its last row or
   column, stay as they are. pBuffer may be null; with it, the last bits of the result can differ. */
KELCV_API KelResult keliUndistortRadial_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, float fx, float fy, float cx, float cy, float k1,
                                               float k2, uint8_t* pBuffer);
KELCV_API KelResult keliUndistortRadial_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, float fx, float fy, float cx, float cy, float k1,
                                               float k2, uint8_t* pBuffer);
KELCV_API KelResult keliUndistortRadial_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                KelSize roiSize, float fx, float fy, float cx, float cy, float k1,
                                                float k2, uint8_t* pBuffer);
KELCV_API KelResult keliUndistortRadial_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                KelSize roiSize, float fx, float fy, float cx, float cy, float k1,
                                                float k2, uint8_t* pBuffer);
KELCV_API KelResult keliUndistortRadial_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, float fx, float fy, float cx, float cy, float k1,
                                                float k2, uint8_t* pBuffer);
KELCV_API KelResult keliUndistortRadial_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, float fx, float fy, float cx, float cy, float k1,
                                                float k2, uint8_t* pBuffer);

/* Writes where each pixel of the straight image lies in the distorted one, for a lens that is not quite parallel to
   the image: p1 and p2 add (2*p1*x*y + p2*(r^2 + 2*x^2), p1*(r^2 + 2*y^2) + 2*p2*x*y). pBuffer may be null. */
KELCV_API KelResult keliCreateMapCameraUndistort_32f_C1R(float* pxMap, int xMapStep, float* pyMap, int yMapStep,
                                                         KelSize roiSize, float fx, float fy, float cx, float cy,
                                                         float k1, float k2, float p1, float p2, uint8_t* pBuffer);

/* --- Lines ---

   Writes the pixels on the straight line from pt1 to pt2, both included: one more than the larger of their
   distances in x and in y. */

KELCV_API KelResult keliSampleLine_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pDst,
                                          KelPoint pt1, KelPoint pt2);
KELCV_API KelResult keliSampleLine_8u_C3R(const uint8_t* pSrc, int srcStep, KelSize roiSize, uint8_t* pDst,
                                          KelPoint pt1, KelPoint pt2);
KELCV_API KelResult keliSampleLine_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pDst,
                                           KelPoint pt1, KelPoint pt2);
KELCV_API KelResult keliSampleLine_16u_C3R(const uint16_t* pSrc, int srcStep, KelSize roiSize, uint16_t* pDst,
                                           KelPoint pt1, KelPoint pt2);
KELCV_API KelResult keliSampleLine_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, float* pDst, KelPoint pt1,
                                           KelPoint pt2);
KELCV_API KelResult keliSampleLine_32f_C3R(const float* pSrc, int srcStep, KelSize roiSize, float* pDst, KelPoint pt1,
                                           KelPoint pt2);

#ifdef __cplusplus
}
#endif

#endif
