/* Points followed from one image to the next. */
#ifndef KELCV_TRACKING_H
#define KELCV_TRACKING_H

#include "kelcv/pyramids.h"
#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Work memory of the tracker, in a buffer of yours: at any address, but not to be moved or copied. It may serve
   any number of calls, one at a time. */
typedef struct KelOptFlowPyrLKState KelOptFlowPyrLKState;

/* Writes the size of a state for windows of winSize x winSize pixels and images of type 8u, 16u or 32f. Slopes of
   pyramid levels smaller than roiSize in both directions are computed once for all points, those of larger levels
   around each point: the size of the full image is a good choice. The hint means nothing. */
KELCV_API KelResult keliOpticalFlowPyrLKGetSize(int winSize, KelSize roiSize, KelDataKind dataType, int hint,
                                                int* pStateSize);

/* Makes a state in pStateBuf; it lies where the buffer does. */
KELCV_API KelResult keliOpticalFlowPyrLKInit_8u_C1R(KelOptFlowPyrLKState** ppState, KelSize roiSize, int winSize,
                                                    int hint, uint8_t* pStateBuf);
KELCV_API KelResult keliOpticalFlowPyrLKInit_16u_C1R(KelOptFlowPyrLKState** ppState, KelSize roiSize, int winSize,
                                                     int hint, uint8_t* pStateBuf);
KELCV_API KelResult keliOpticalFlowPyrLKInit_32f_C1R(KelOptFlowPyrLKState** ppState, KelSize roiSize, int winSize,
                                                     int hint, uint8_t* pStateBuf);

/* Follows points from the first pyramid's image to the second's, as Lucas and Kanade do: from level maxLevel down
   to 0, a window around each point is moved in at most maxSteps steps until it fits, or until a step is shorter
   than the threshold.

   pPrev holds the points and pNext a first guess of where they went; it receives where they were found. Both may be the
   same array. pStatus becomes 0 for these, and for a lost point the level where that happened plus 1. pError receives
   the root mean square of what is left between the windows, or 0. Both pyramids need the same sizes. maxLevel is 126 at
   most.

   A point is lost if its window is too plain to tell where it went, or lies outside the image. A point that something
   hides is not: it is found where the window fits best, and a large error tells. */
KELCV_API KelResult keliOpticalFlowPyrLK_8u_C1R(const KelPyramid* pPyr1, const KelPyramid* pPyr2,
                                                const KelPoint32f* pPrev, KelPoint32f* pNext, int8_t* pStatus,
                                                float* pError, int pointCount, int winSize, int maxLevel, int maxSteps,
                                                float threshold, KelOptFlowPyrLKState* pState);
KELCV_API KelResult keliOpticalFlowPyrLK_16u_C1R(const KelPyramid* pPyr1, const KelPyramid* pPyr2,
                                                 const KelPoint32f* pPrev, KelPoint32f* pNext, int8_t* pStatus,
                                                 float* pError, int pointCount, int winSize, int maxLevel, int maxSteps,
                                                 float threshold, KelOptFlowPyrLKState* pState);
KELCV_API KelResult keliOpticalFlowPyrLK_32f_C1R(const KelPyramid* pPyr1, const KelPyramid* pPyr2,
                                                 const KelPoint32f* pPrev, KelPoint32f* pNext, int8_t* pStatus,
                                                 float* pError, int pointCount, int winSize, int maxLevel, int maxSteps,
                                                 float threshold, KelOptFlowPyrLKState* pState);

#ifdef __cplusplus
}
#endif

#endif
