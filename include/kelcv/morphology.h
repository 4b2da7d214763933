/* Mathematical morphology: what an image becomes when every pixel takes the largest (dilation) or smallest
   (erosion) value that a mask finds around it.

   A mask is an array of bytes, row by row without gaps: those that are not 0 are its members. It lies on the
   image with the pixel in its middle; where a side is even, in the left or upper one of the two middles. */
#ifndef KELCV_MORPHOLOGY_H
#define KELCV_MORPHOLOGY_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* --- Dilation and erosion ---

   First ask for the sizes of the record and of the work buffer, then build the record from a mask; after that it
   serves any number of calls, for images of any type. The buffer must be as large as the query for the image's type
   says, for a region at least as large. Pixels beyond the region repeat the edge (kelBorderReplicate), mirror
   the region (kelBorderMirror), are borderValue (kelBorderConst), never win (kelBorderDefault), or are read from
   memory, as far as the mask reaches. A mask without members copies the image, every other one needs a destination
   apart from the source. */

/* A mask ready for use. It points into itself: don't move it. */
typedef struct KelMorphSpec KelMorphSpec;

KELCV_API KelResult keliMorphologyBorderGetSize_8u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                       int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderGetSize_8u_C3R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                       int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderGetSize_8u_C4R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                       int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderGetSize_16u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderGetSize_16s_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderGetSize_32f_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderGetSize_32f_C3R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderGetSize_32f_C4R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderInit_8u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                    KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliMorphologyBorderInit_8u_C3R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                    KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliMorphologyBorderInit_8u_C4R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                    KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliMorphologyBorderInit_16u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliMorphologyBorderInit_16s_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliMorphologyBorderInit_32f_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliMorphologyBorderInit_32f_C3R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliMorphologyBorderInit_32f_C4R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);

KELCV_API KelResult keliDilateBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliDilateBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliDilateBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliDilateBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                             KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                             const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliDilateBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                             KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                             const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliDilateBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelBorderKind borderType, float borderValue, const KelMorphSpec* pSpec,
                                             uint8_t* pBuffer);
KELCV_API KelResult keliDilateBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelBorderKind borderType, const float* pBorderValue,
                                             const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliDilateBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelBorderKind borderType, const float* pBorderValue,
                                             const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                           const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                           const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                           const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelBorderKind borderType, float borderValue, const KelMorphSpec* pSpec,
                                            uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelBorderKind borderType, const float* pBorderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelBorderKind borderType, const float* pBorderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);

/* --- Images of one bit for each pixel ---

   Eight pixels to a byte, the first in the lowest bit. The first pixel of a row lies `bitOffset` bits after the
   lowest bit of the row's first byte, and other bits of the bytes that it ends in keep their values. Pixels
   beyond the region repeat the edge (kelBorderReplicate), are borderValue (kelBorderConst; any value but 0 is a
   1), change nothing (kelBorderDefault), or are read from memory. A mask without members copies the image. */

/* A mask ready for use, built by an initialiser. It points into itself: don't move it. The mask and the two
   planes follow the record. */
typedef struct KelMorphBitSpec {
  uint8_t* maskCopy;        /* the caller's bytes */
  uint8_t* complementPlane; /* 0 for a member, 255 for the others */
  uint8_t* memberPlane;     /* 255 for a member, 0 for the others */
  int64_t reserved1;
  uint8_t* reserved2;
  KelSize maskSize;
  KelPoint anchor;                   /* the mask's pixel that lies over the result */
  int32_t rightExtent, bottomExtent; /* columns right of the anchor, rows below it */
  int32_t rowPitch;
  int32_t reserved3, reserved4, reserved5;
  int32_t roiWidth;
  int32_t reserved6;
  int32_t mode; /* 0, or 3 if the mask has no members */
} KelMorphBitSpec;

typedef struct KelMorphBitSpecL {
  uint8_t* maskCopy;
  uint8_t* complementPlane;
  uint8_t* memberPlane;
  int64_t reserved1;
  uint8_t* reserved2;
  KelSizeL maskSize;
  KelPoint anchor;
  int32_t rightExtent, bottomExtent;
  int64_t rowPitch, reserved3;
  int32_t reserved4, reserved5;
  int64_t roiWidth, reserved6;
  int32_t mode;
} KelMorphBitSpecL;

/* A mask for all image types, for sizes of 64 bits. */
typedef struct KelMorphSpecL {
  struct KelMorphMaskL* mask;
  KelMorphBitSpecL* bits;
} KelMorphSpecL;

/* The sizes of the record and of the work buffer, for regions of up to this size. */
KELCV_API KelResult keliMorphologyBorderGetSize_1u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                       int* pBufferSize);
KELCV_API KelResult keliMorphologyBorderInit_1u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                    KelMorphBitSpec* pSpec, uint8_t* pBuffer);

KELCV_API KelResult keliDilateBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                            int dstStep, int dstBitOffset, KelSize roiSize, KelBorderKind borderType,
                                            uint8_t borderValue, const KelMorphBitSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErodeBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                           int dstStep, int dstBitOffset, KelSize roiSize, KelBorderKind borderType,
                                           uint8_t borderValue, const KelMorphBitSpec* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliDilate_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                        int64_t dstStep, int dstBitOffset, KelSizeL roiSize, KelBorderKind borderType,
                                        const uint8_t* pBorderValue, const KelMorphSpecL* pSpec, uint8_t* pBuffer);
KELCV_API KelResult keliErode_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                       int64_t dstStep, int dstBitOffset, KelSizeL roiSize, KelBorderKind borderType,
                                       const uint8_t* pBorderValue, const KelMorphSpecL* pSpec, uint8_t* pBuffer);

#ifdef __cplusplus
}
#endif

#endif
