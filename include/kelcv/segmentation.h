/* Segmentation: regions grown from markers and from seeds, their labels and their borders.

   Where a norm chooses the neighbours of a pixel, kelNormL1 means the four beside it and kelNormInf the
   diagonal ones as well. */
#ifndef KELCV_SEGMENTATION_H
#define KELCV_SEGMENTATION_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Watershed ---

   Markers, the pixels that are not 0, grow over those that are 0 as if water rose from them in the source's
   landscape. Choose a method, and a border if one is to be drawn between segments; its value is the largest of the
   marker's type. kelSegmentQueue floods level by level (8u sources; kelNormInf or kelNormL1) and parts things that
   touch where they are narrowest; kelSegmentDistance also shares flat ground by distance (kelNormInf, kelNormL1,
   kelNormL2 or kelNormFineL2). */

typedef int32_t KelSegmentFlags;
enum {
  kelSegmentQueue = 1,
  kelSegmentDistance = 2,
  kelSegmentBorder4 = 64, /* borders between pixels that lie side by side */
  kelSegmentBorder8 = 128 /* and between those that touch at a corner */
};

enum { kelNormFineL2 = 3 }; /* a KelNormKind for kelSegmentDistance alone: closer to the Euclidean distance */

KELCV_API KelResult keliSegmentWatershedGetBufferSize_32f16u_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliSegmentWatershedGetBufferSize_8u16u_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliSegmentWatershedGetBufferSize_8u_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliSegmentWatershed_32f16u_C1IR(const float* pSrc, int srcStep, uint16_t* pMarker, int markerStep,
                                                     KelSize roiSize, KelNormKind norm, KelSegmentFlags flags,
                                                     uint8_t* pBuffer);
KELCV_API KelResult keliSegmentWatershed_8u16u_C1IR(const uint8_t* pSrc, int srcStep, uint16_t* pMarker, int markerStep,
                                                    KelSize roiSize, KelNormKind norm, KelSegmentFlags flags,
                                                    uint8_t* pBuffer);
KELCV_API KelResult keliSegmentWatershed_8u_C1IR(const uint8_t* pSrc, int srcStep, uint8_t* pMarker, int markerStep,
                                                 KelSize roiSize, KelNormKind norm, KelSegmentFlags flags,
                                                 uint8_t* pBuffer);

/* --- Gradient segmentation ---

   Markers from 1 to 253 grow first where neighbouring source pixels differ least. 255 is a barrier, and so are the
   outermost rows and columns: they are 255 afterwards if anything has grown. Of the flags only those for borders count:
   with one of them, pixels between different segments become 254. */

KELCV_API KelResult keliSegmentGradientGetBufferSize_8u_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliSegmentGradientGetBufferSize_8u_C3R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliSegmentGradient_8u_C1IR(const uint8_t* pSrc, int srcStep, uint8_t* pMarker, int markerStep,
                                                KelSize roiSize, KelNormKind norm, KelSegmentFlags flags,
                                                uint8_t* pBuffer);
KELCV_API KelResult keliSegmentGradient_8u_C3IR(const uint8_t* pSrc, int srcStep, uint8_t* pMarker, int markerStep,
                                                KelSize roiSize, KelNormKind norm, KelSegmentFlags flags,
                                                uint8_t* pBuffer);

/* --- Borders between segments ---

   Of two neighbours with different labels the later one, in reading order, becomes val, unless the earlier one is val
   already. */

KELCV_API KelResult keliBoundSegments_8u_C1IR(uint8_t* pMarker, int markerStep, KelSize roiSize, uint8_t val,
                                              KelNormKind norm);
KELCV_API KelResult keliBoundSegments_16u_C1IR(uint16_t* pMarker, int markerStep, KelSize roiSize, uint16_t val,
                                               KelNormKind norm);

/* --- Flood fills ---

   Paint the connected region around a seed, and report it. 4Con and 8Con say how many neighbours a pixel has. */

typedef struct KelFillRegion {
  double area;     /* in pixels */
  double value[3]; /* the new value; 0 where the image has no such channel */
  KelRect rect;    /* the smallest rectangle around the region */
} KelFillRegion;

/* For fills of equal pixels, and (Grad) for all others. From 2 GiB on, read the size as an unsigned number. */
KELCV_API KelResult keliFloodFillGetSize(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliFloodFillGetSize_Grad(KelSize roiSize, int* pBufferSize);

/* Pixels that equal the seed. If it already has the new value, nothing is painted and nothing reported. */
KELCV_API KelResult keliFloodFill_4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                               uint8_t newVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                               uint8_t newVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                               const uint8_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                               const uint8_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                uint16_t newVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                uint16_t newVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                const uint16_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                const uint16_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_4Con_32s_C1IR(int32_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                int newVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_8Con_32s_C1IR(int32_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                int newVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                float newVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                float newVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                const float* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                const float* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer);

/* Pixels that are at most minDelta below and maxDelta above the neighbour that they are reached from. */
KELCV_API KelResult keliFloodFill_Grad4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                   uint8_t newVal, uint8_t minDelta, uint8_t maxDelta,
                                                   KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                   uint8_t newVal, uint8_t minDelta, uint8_t maxDelta,
                                                   KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                   const uint8_t* pNewVal, const uint8_t* pMinDelta,
                                                   const uint8_t* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                   const uint8_t* pNewVal, const uint8_t* pMinDelta,
                                                   const uint8_t* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    uint16_t newVal, uint16_t minDelta, uint16_t maxDelta,
                                                    KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    uint16_t newVal, uint16_t minDelta, uint16_t maxDelta,
                                                    KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    const uint16_t* pNewVal, const uint16_t* pMinDelta,
                                                    const uint16_t* pMaxDelta, KelFillRegion* pRegion,
                                                    uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    const uint16_t* pNewVal, const uint16_t* pMinDelta,
                                                    const uint16_t* pMaxDelta, KelFillRegion* pRegion,
                                                    uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    float newVal, float minDelta, float maxDelta,
                                                    KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    float newVal, float minDelta, float maxDelta,
                                                    KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    const float* pNewVal, const float* pMinDelta,
                                                    const float* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Grad8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    const float* pNewVal, const float* pMinDelta,
                                                    const float* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer);

/* Pixels that are at most minDelta below and maxDelta above the seed. The rectangle holds the seed, but in tiny images
   and in those that are as full of holes as a sieve it may leave out other parts of the region. In an image of 4 to 7
   pixels only the seed's row is filled. keliFloodFill_Range8Con_8u_C1IR does nothing and reports nothing if the seed
   already has the new value. */
KELCV_API KelResult keliFloodFill_Range4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    uint8_t newVal, uint8_t minDelta, uint8_t maxDelta,
                                                    KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    uint8_t newVal, uint8_t minDelta, uint8_t maxDelta,
                                                    KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    const uint8_t* pNewVal, const uint8_t* pMinDelta,
                                                    const uint8_t* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                    const uint8_t* pNewVal, const uint8_t* pMinDelta,
                                                    const uint8_t* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                     uint16_t newVal, uint16_t minDelta, uint16_t maxDelta,
                                                     KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                     uint16_t newVal, uint16_t minDelta, uint16_t maxDelta,
                                                     KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                     const uint16_t* pNewVal, const uint16_t* pMinDelta,
                                                     const uint16_t* pMaxDelta, KelFillRegion* pRegion,
                                                     uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                     const uint16_t* pNewVal, const uint16_t* pMinDelta,
                                                     const uint16_t* pMaxDelta, KelFillRegion* pRegion,
                                                     uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                     float newVal, float minDelta, float maxDelta,
                                                     KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                     float newVal, float minDelta, float maxDelta,
                                                     KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                     const float* pNewVal, const float* pMinDelta,
                                                     const float* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer);
KELCV_API KelResult keliFloodFill_Range8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                                     const float* pNewVal, const float* pMinDelta,
                                                     const float* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer);

/* --- Labels of connected markers ---

   Every connected region of pixels that are not 0 gets a label of its own: minLabel, minLabel + 1, and after maxLabel
   minLabel again. Both lie between 1 and one below the largest value of the labels' type. pNumber receives the number
   of regions. */

KELCV_API KelResult keliLabelMarkersGetBufferSize_8u_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliLabelMarkersGetBufferSize_16u_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliLabelMarkersGetBufferSize_8u32s_C1R(KelSize roiSize, int* pBufferSize);
KELCV_API KelResult keliLabelMarkers_8u_C1IR(uint8_t* pMarker, int markerStep, KelSize roiSize, int minLabel,
                                             int maxLabel, KelNormKind norm, int* pNumber, uint8_t* pBuffer);
KELCV_API KelResult keliLabelMarkers_16u_C1IR(uint16_t* pMarker, int markerStep, KelSize roiSize, int minLabel,
                                              int maxLabel, KelNormKind norm, int* pNumber, uint8_t* pBuffer);
KELCV_API KelResult keliLabelMarkers_8u32s_C1R(const uint8_t* pSrc, int srcStep, int32_t* pDst, int dstStep,
                                               KelSize roiSize, int minLabel, int maxLabel, KelNormKind norm,
                                               int* pNumber, uint8_t* pBuffer);

/* --- Speckles ---

   Regions of at most maxSpeckleSize pixels become speckleVal. Neighbours belong together if they differ by at most
   maxPixDiff; pixels that are speckleVal already belong to no region. The norm must be kelNormL1. Steps shorter than a
   row are not refused. */

KELCV_API KelResult keliMarkSpecklesGetBufferSize(KelSize roiSize, KelDataKind dataType, int numChannels,
                                                  int* pBufferSize);
KELCV_API KelResult keliMarkSpeckles_8u_C1IR(uint8_t* pSrcDst, int srcDstStep, KelSize roiSize, uint8_t speckleVal,
                                             int maxSpeckleSize, uint8_t maxPixDiff, KelNormKind norm,
                                             uint8_t* pBuffer);
KELCV_API KelResult keliMarkSpeckles_16u_C1IR(uint16_t* pSrcDst, int srcDstStep, KelSize roiSize, uint16_t speckleVal,
                                              int maxSpeckleSize, uint16_t maxPixDiff, KelNormKind norm,
                                              uint8_t* pBuffer);
KELCV_API KelResult keliMarkSpeckles_16s_C1IR(int16_t* pSrcDst, int srcDstStep, KelSize roiSize, int16_t speckleVal,
                                              int maxSpeckleSize, int16_t maxPixDiff, KelNormKind norm,
                                              uint8_t* pBuffer);
KELCV_API KelResult keliMarkSpeckles_32f_C1IR(float* pSrcDst, int srcDstStep, KelSize roiSize, float speckleVal,
                                              int maxSpeckleSize, float maxPixDiff, KelNormKind norm, uint8_t* pBuffer);

#ifdef __cplusplus
}
#endif

#endif
