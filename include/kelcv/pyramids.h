/* Image pyramids: the same image at ever smaller sizes. */
#ifndef KELCV_PYRAMIDS_H
#define KELCV_PYRAMIDS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The levels of a pyramid, from the full image (0) to levelCount. */
typedef struct KelPyramid {
  uint8_t** images; /* the first pixel of each level, of whatever type: for you to fill in */
  KelSize* sizes;
  double* rates;  /* scale of each level: 1, 1 / rate, 1 / rate^2 ... */
  int32_t* steps; /* row step of each level in bytes: for you to fill in */
  void* state;    /* free for your use */
  int32_t levelCount;
} KelPyramid;

typedef struct KelPyramidL {
  uint8_t** images;
  KelSizeL* sizes;
  double* rates;
  int64_t* steps;
  void* state;
  int32_t levelCount;
} KelPyramidL;

/* --- Sizes of levels ---

   Every level is smaller than the one before it by the rate, which is above 1 and at most 10. */

/* The next coarser level of an image: half its size, rounded up, at rate 2. */
KELCV_API KelResult keliGetPyramidDownROI(KelSize srcRoi, KelSize* pDstRoi, float rate);
KELCV_API KelResult keliGetPyramidDownROI_L(KelSizeL srcRoi, KelSizeL* pDstRoi, float rate);
/* The smallest and the largest image whose next coarser level has this size. */
KELCV_API KelResult keliGetPyramidUpROI(KelSize srcRoi, KelSize* pDstRoiMin, KelSize* pDstRoiMax, float rate);
KELCV_API KelResult keliGetPyramidUpROI_L(KelSizeL srcRoi, KelSizeL* pDstRoiMin, KelSizeL* pDstRoiMax, float rate);

/* --- The record of all levels ---

   Down to maxLevel, or to a single pixel if that comes first. The record lives in pPyrBuffer, which must not
   be moved; the work buffer is free again after the call. Both may start anywhere. */

KELCV_API KelResult keliPyramidGetSize(int32_t* pPyrSize, int32_t* pWorkSize, int maxLevel, KelSize roiSize,
                                       float rate);
KELCV_API KelResult keliPyramidGetSize_L(int64_t* pPyrSize, int64_t* pWorkSize, int maxLevel, KelSizeL roiSize,
                                         float rate);
KELCV_API KelResult keliPyramidInit(KelPyramid** ppPyr, int maxLevel, KelSize roiSize, float rate, uint8_t* pPyrBuffer,
                                    uint8_t* pWorkBuffer);
KELCV_API KelResult keliPyramidInit_L(KelPyramidL** ppPyr, int maxLevel, KelSizeL roiSize, float rate,
                                      uint8_t* pPyrBuffer, uint8_t* pWorkBuffer);

#ifdef __cplusplus
}
#endif

#endif
