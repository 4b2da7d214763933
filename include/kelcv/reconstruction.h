/* Morphological reconstruction: one image grows or shrinks as far as another lets it. */
#ifndef KELCV_RECONSTRUCTION_H
#define KELCV_RECONSTRUCTION_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Dilate: the values of the marker spread from pixel to neighbour, but never above the mask. Erode: its low
   values spread, but never below the mask. The marker becomes the result. Neighbours are the nearest 8 pixels
   (kelNormInf) or 4 (kelNormL1). The work buffer has the size that the query reports for the region, the type
   (kelType8u, 16u, 32f or 64f) and 1 channel. */
KELCV_API KelResult keliMorphReconstructGetBufferSize(KelSize roiSize, KelDataKind dataType, int numChannels,
                                                      int* pBufferSize);

KELCV_API KelResult keliMorphReconstructDilate_8u_C1IR(const uint8_t* pMask, int maskStep, uint8_t* pMarker,
                                                       int markerStep, KelSize roiSize, uint8_t* pBuffer,
                                                       KelNormKind norm);
KELCV_API KelResult keliMorphReconstructDilate_16u_C1IR(const uint16_t* pMask, int maskStep, uint16_t* pMarker,
                                                        int markerStep, KelSize roiSize, uint8_t* pBuffer,
                                                        KelNormKind norm);
KELCV_API KelResult keliMorphReconstructDilate_32f_C1IR(const float* pMask, int maskStep, float* pMarker,
                                                        int markerStep, KelSize roiSize, uint8_t* pBuffer,
                                                        KelNormKind norm);
KELCV_API KelResult keliMorphReconstructDilate_64f_C1IR(const double* pMask, int maskStep, double* pMarker,
                                                        int markerStep, KelSize roiSize, uint8_t* pBuffer,
                                                        KelNormKind norm);

KELCV_API KelResult keliMorphReconstructErode_8u_C1IR(const uint8_t* pMask, int maskStep, uint8_t* pMarker,
                                                      int markerStep, KelSize roiSize, uint8_t* pBuffer,
                                                      KelNormKind norm);
KELCV_API KelResult keliMorphReconstructErode_16u_C1IR(const uint16_t* pMask, int maskStep, uint16_t* pMarker,
                                                       int markerStep, KelSize roiSize, uint8_t* pBuffer,
                                                       KelNormKind norm);
KELCV_API KelResult keliMorphReconstructErode_32f_C1IR(const float* pMask, int maskStep, float* pMarker, int markerStep,
                                                       KelSize roiSize, uint8_t* pBuffer, KelNormKind norm);
KELCV_API KelResult keliMorphReconstructErode_64f_C1IR(const double* pMask, int maskStep, double* pMarker,
                                                       int markerStep, KelSize roiSize, uint8_t* pBuffer,
                                                       KelNormKind norm);

#ifdef __cplusplus
}
#endif

#endif
