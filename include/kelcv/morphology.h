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
   says, for the region or a larger one; initialisers want one too, but leave it alone. Pixels beyond the region repeat
   its edge (kelBorderReplicate), mirror it (kelBorderMirror), are borderValue (kelBorderConst), never win
   (kelBorderDefault), or are read from memory, as far as the mask reaches. A mask without members copies the image;
   every other one needs a destination apart from the source. */

/* A mask ready for use. It points into itself: don't move it. */
typedef struct KelMorphSpec KelMorphSpec;

/* Call this before anything is allocated. KelMorphSpec is an incomplete type, so sizeof can't give
   its size, and the caller learns it only here. Both results come back through pointers, because
   the return value is the KelResult. */
KELCV_API KelResult keliMorphologyBorderGetSize_8u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                       int* pBufferSize);
/* The record is free of the image's type but the buffer isn't: a buffer measured with the
   one-channel query must not be used for an image of three channels. */
KELCV_API KelResult keliMorphologyBorderGetSize_8u_C3R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                       int* pBufferSize);
/* For an image cut into tiles, ask once with the largest tile. With tiles of 512 by 512 and a last
   one of 200 by 512, the sizes for 512 by 512 serve both. */
KELCV_API KelResult keliMorphologyBorderGetSize_8u_C4R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                       int* pBufferSize);
/* maskSize is the whole rectangle of the mask, places that are 0 included, because the members are
   not known before the initialiser sees them. */
KELCV_API KelResult keliMorphologyBorderGetSize_16u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
/* Signed and unsigned 16-bit images have queries of their own. Use the one that matches the call
   that follows, even though their pixels have the same size. */
KELCV_API KelResult keliMorphologyBorderGetSize_16s_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
/* A program that shares one buffer between several image types must ask for each of them and
   allocate the largest answer. */
KELCV_API KelResult keliMorphologyBorderGetSize_32f_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
/* Both sizes are int here. Regions or masks whose sizes need 64 bits belong to the functions
   ending in _L, which report their sizes as int64_t. */
KELCV_API KelResult keliMorphologyBorderGetSize_32f_C3R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
/* The query takes neither a border kind nor the choice between dilation and erosion, so one answer
   covers both operations with each border. */
KELCV_API KelResult keliMorphologyBorderGetSize_32f_C4R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                        int* pBufferSize);
/* Reads the mask as maskSize.width times maskSize.height bytes. There is no step parameter, so a
   mask cut out of a wider array must be packed first. A 3 by 3 cross is the nine bytes 0 1 0, 1 1
   1, 0 1 0. */
KELCV_API KelResult keliMorphologyBorderInit_8u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                    KelMorphSpec* pSpec, uint8_t* pBuffer);
/* For an even side the reach is lopsided. A mask 4 wide has its middle on the second column, so it
   looks 1 pixel to the left and 2 to the right; one that is 5 wide looks 2 to each side. */
KELCV_API KelResult keliMorphologyBorderInit_8u_C3R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                    KelMorphSpec* pSpec, uint8_t* pBuffer);
/* Mask bytes are not weights: 1 and 255 both just make a place a member. Masks whose values count
   are those of KelMorphGraySpec. */
KELCV_API KelResult keliMorphologyBorderInit_8u_C4R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                    KelMorphSpec* pSpec, uint8_t* pBuffer);
/* The record isn't bound to an operation. The same one can go to a dilation and then to an
   erosion, which is how to get both from one mask. */
KELCV_API KelResult keliMorphologyBorderInit_16u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);
/* A record copied with memcpy, or moved by realloc, still points to its old place. To have it
   elsewhere, run the initialiser again on the new memory. */
KELCV_API KelResult keliMorphologyBorderInit_16s_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);
/* The mask need not be symmetric, and it isn't turned. With the one-row mask 1 0 0 each pixel
   takes the value of its left neighbour, in a dilation as well as in an erosion. */
KELCV_API KelResult keliMorphologyBorderInit_32f_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);
/* A mask whose only member is its middle also gives back the image, but it does have a member, so
   the destination must still lie apart from the source. */
KELCV_API KelResult keliMorphologyBorderInit_32f_C3R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);
/* No function here releases a record or a buffer. Both are the caller's memory, and the record
   must stay where it is until the last call that uses it. */
KELCV_API KelResult keliMorphologyBorderInit_32f_C4R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                     KelMorphSpec* pSpec, uint8_t* pBuffer);

/* With a one-row mask of three members and kelBorderReplicate, the row 1 4 2 9 3 becomes 4 4 9 9
   9. The first pixel sees 1 1 4, where the left 1 is the repeated edge, and the last sees 9 3 3. */
KELCV_API KelResult keliDilateBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* The border's value comes through a pointer here, since a single uint8_t can't hold a value for
   each of three channels. The pixels of a row lie behind one pointer, so 100 of them take 300
   bytes, and the step can't be smaller. */
KELCV_API KelResult keliDilateBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* Needs the buffer size that the four-channel query gave. The record may come from the initialiser
   of another type, but the compiler can't tell whether the buffer fits, as it is only a uint8_t
   pointer. */
KELCV_API KelResult keliDilateBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* As 0 is the lowest uint16_t, a constant border of 0 can't beat a pixel in a dilation. So it
   gives the same as kelBorderDefault wherever a member of the mask lies on the region. */
KELCV_API KelResult keliDilateBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                             KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                             const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* Here a constant border of 0 isn't neutral as it is for unsigned pixels: next to an edge where
   all pixels are negative, 0 wins. The value that can't beat any pixel is -32768. */
KELCV_API KelResult keliDilateBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                             KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                             const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* For sides read from memory, the pixels around the region must be valid memory as far as the mask
   reaches. A mask 5 by 5 needs 2 columns or rows beyond each such side, so pSrc must then point
   inside a larger image. */
KELCV_API KelResult keliDilateBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelBorderKind borderType, float borderValue, const KelMorphSpec* pSpec,
                                             uint8_t* pBuffer);
/* pSpec is const and pBuffer is not: the buffer is scratch space for the call. Calls that run at
   the same time can share a record but need a buffer each. */
KELCV_API KelResult keliDilateBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelBorderKind borderType, const float* pBorderValue,
                                             const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* A row of 100 pixels takes 1600 bytes here, 4 channels of 4 bytes, so the step must be at least
   that. Steps are counted in bytes, not in floats. */
KELCV_API KelResult keliDilateBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                             KelBorderKind borderType, const float* pBorderValue,
                                             const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* The mirror image of the dilation, with the same mask as it lies. With a one-row mask of three
   members and kelBorderReplicate, the row 1 4 2 9 3 becomes 1 1 2 2 3. */
KELCV_API KelResult keliErodeBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                           const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* The neutral border differs from that of a dilation. In an erosion, 0 beats each pixel that isn't
   0 and leaves a dark rim, while 255 never beats one. */
KELCV_API KelResult keliErodeBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                           const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* pBorderValue is read as a value for each channel, so a border that should leave an erosion of
   8-bit pixels alone needs 255 in all four, not just in the first. */
KELCV_API KelResult keliErodeBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                           const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* To erode what a dilation produced, give its result as the source. Neither function may write
   over its source, so a chain of them needs a second image; opening and closing lift that limit. */
KELCV_API KelResult keliErodeBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* The constant border that can't win in an erosion of signed pixels is 32767. With -32768 each
   pixel whose mask has a member beyond the region becomes -32768. */
KELCV_API KelResult keliErodeBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                            KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* roiSize may be smaller than the one the buffer was measured for, but not larger. The call has no
   parameter for the buffer's length, so it can't be told how much room there is. */
KELCV_API KelResult keliErodeBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelBorderKind borderType, float borderValue, const KelMorphSpec* pSpec,
                                            uint8_t* pBuffer);
/* The result depends only on pixels under the mask, so an image can be eroded in tiles if the
   sides between tiles are read from memory. Each tile must then read the source, never the output
   of its neighbour. */
KELCV_API KelResult keliErodeBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelBorderKind borderType, const float* pBorderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);
/* The inner sides of a tile and the outer sides of the image can be treated differently in one
   call, as the border word carries both the kind and the sides that lie in memory. */
KELCV_API KelResult keliErodeBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelBorderKind borderType, const float* pBorderValue,
                                            const KelMorphSpec* pSpec, uint8_t* pBuffer);

/* --- The same for sizes of 64 bits ---

   One record serves images of any type, those of bits too. pBorderValue may be null where the border needs no value.
   The three functions for dilation and those for erosion do the same. Steps of 2 GiB or more are refused. */

/* A mask ready for use. It points into itself: don't move it. */
typedef struct KelMorphSpecL KelMorphSpecL;

/* Type and channels are parameters here instead of parts of the name, so the compiler can't check
   them. Pass those of the image that the buffer will serve, or the size will be that of another
   type. */
KELCV_API KelResult keliDilateGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType,
                                              int numChannels, int64_t* pBufferSize);
/* Takes neither type nor channels, unlike the query for the buffer, because the record holds for
   images of each type. One record can therefore go with several buffers. */
KELCV_API KelResult keliDilateGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSpecSize);
/* Interchangeable with the query for dilation. A program that does both on the same image needs
   only one of the two calls and one buffer. */
KELCV_API KelResult keliErodeGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                             int64_t* pBufferSize);
/* The size is an int64_t. Where size_t has 32 bits, check that it fits before it goes to malloc,
   which would otherwise get a smaller number. */
KELCV_API KelResult keliErodeGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSpecSize);
/* Unlike the initialisers with int sizes it takes no work buffer, so the record can be built
   before the type of the image, and with it the buffer's size, is known. */
KELCV_API KelResult keliDilateInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelMorphSpecL* pSpec);
/* The record it builds is no different from that of keliDilateInit_L, so it may be used in a
   dilation too. The operation is chosen by the function that gets the record. */
KELCV_API KelResult keliErodeInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelMorphSpecL* pSpec);

/* The border's value comes through a pointer even for one channel, unlike in
   keliDilateBorder_8u_C1R. Don't pass a plain 0 to mean a black border: in C and C++ that is a
   null pointer, which is only for borders that need no value. */
KELCV_API KelResult keliDilate_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                        const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* For kelBorderConst, pBorderValue must point to three bytes, one for each channel. Kinds that
   take their pixels from the image don't need it. */
KELCV_API KelResult keliDilate_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                        const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* Takes a KelMorphSpecL, which is a type apart from KelMorphSpec. A record built with
   keliMorphologyBorderInit_8u_C4R can't be used here, even for the same mask. */
KELCV_API KelResult keliDilate_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                        const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* The parameter for the step has 64 bits, but only the sizes of the region make use of them: a
   step must stay below 2147483648 bytes. */
KELCV_API KelResult keliDilate_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                         KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                         const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* With borders of kelBorderDefault there is no need to know the lowest value of the type, -32768
   here; the pixels beyond the region drop out by themselves. */
KELCV_API KelResult keliDilate_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                         KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                         const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* For float images kelBorderDefault is the plain way to keep the outside from having a say, as a
   constant would have to lie below each pixel of the image. */
KELCV_API KelResult keliDilate_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                         KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                         const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* Rows are 12 bytes for each pixel, so the limit on the step is met by about 178 million pixels in
   a row, well before the width needs more than 32 bits. */
KELCV_API KelResult keliDilate_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                         KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                         const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* The buffer must have been measured with the float type and four channels. The record carries
   nothing that depends on them. */
KELCV_API KelResult keliDilate_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                         KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                         const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* The same record and, for the same image type and region, the same buffer as for
   keliDilate_8u_C1R_L can be used here, one call after the other. */
KELCV_API KelResult keliErode_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                       const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* A constant border of 0 in one channel and 255 in the others darkens only that channel along the
   edges, since 255 can't win in an erosion of bytes. */
KELCV_API KelResult keliErode_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                       const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* If the fourth channel holds opacity it is eroded like the others: the function has no parameter
   to leave a channel out. */
KELCV_API KelResult keliErode_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                       const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* The constant that can't win in an erosion is 65535 here, not 255 as for bytes. Code carried over
   from 8-bit images has to change it. */
KELCV_API KelResult keliErode_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                        const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* A negative border value wins over each pixel from 0 upwards, so for images that hold only such
   pixels use 32767 or kelBorderDefault to leave the edge alone. */
KELCV_API KelResult keliErode_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                        const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* A mask without members is the one case in which source and destination may be the same. Code
   that takes masks from outside must not rely on it. */
KELCV_API KelResult keliErode_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                        const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* pSrc is the region's first pixel, also when sides lie in memory. The pixels above and to the
   left are then reached at lower addresses than pSrc. */
KELCV_API KelResult keliErode_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                        const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* Steps count bytes although the pointers are to float: rows of 100 pixels without gaps have a
   step of 1600, not 400. */
KELCV_API KelResult keliErode_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                        const KelMorphSpecL* pSpec, uint8_t* pBuffer);

/* --- Images of one bit for each pixel ---

   Eight pixels to a byte, the first in the lowest bit. The first pixel of a row lies `bitOffset` bits after the
   lowest bit of the row's first byte, and other bits of the bytes that it ends in keep their values. Pixels
   beyond the region repeat the edge (kelBorderReplicate), are borderValue (kelBorderConst; any value but 0 is a
   1), change nothing (kelBorderDefault), or are read from memory. A mask without members copies the image. */

/* A mask ready for use. It points into itself: don't move it. */
typedef struct KelMorphBitSpec KelMorphBitSpec;

/* The sizes of the record and of the work buffer, for regions of up to this size. */
KELCV_API KelResult keliMorphologyBorderGetSize_1u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize,
                                                       int* pBufferSize);
/* The mask isn't packed like the image: it stays one byte for each place, so a 3 by 3 mask is nine
   bytes here too. The record has a type of its own, which keeps it from being mixed up with that
   of the other images. */
KELCV_API KelResult keliMorphologyBorderInit_1u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                                    KelMorphBitSpec* pSpec, uint8_t* pBuffer);

/* On bits the largest value is a logical or of the members' pixels. Pixel x of a row is bit
   (srcBitOffset + x) % 8 of byte (srcBitOffset + x) / 8: with an offset of 3, pixel 10 is bit 5 of
   the second byte. The offsets of source and destination may differ. */
KELCV_API KelResult keliDilateBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                            int dstStep, int dstBitOffset, KelSize roiSize, KelBorderKind borderType,
                                            uint8_t borderValue, const KelMorphBitSpec* pSpec, uint8_t* pBuffer);
/* On bits the smallest value is a logical and. With dstBitOffset 3 and a width of 10, the result
   fills bits 3 to 7 of the first byte and 0 to 4 of the second; bits 0 to 2 and 5 to 7 around it
   stay as they were. */
KELCV_API KelResult keliErodeBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                           int dstStep, int dstBitOffset, KelSize roiSize, KelBorderKind borderType,
                                           uint8_t borderValue, const KelMorphBitSpec* pSpec, uint8_t* pBuffer);
/* Takes the record that the 64-bit functions for bytes and floats use, not a KelMorphBitSpec. If
   the left side lies in memory, the mask can reach before pSrc: with offset 1 and a mask 5 wide,
   the pixels two to the left include bit 7 of the byte before it. */
KELCV_API KelResult keliDilate_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                        int64_t dstStep, int dstBitOffset, KelSizeL roiSize, KelBorderKind borderType,
                                        const uint8_t* pBorderValue, const KelMorphSpecL* pSpec, uint8_t* pBuffer);
/* pBorderValue points to a whole byte, not to a packed bit: 0 is a 0 and anything else, such as 2
   or 255, is a 1. In an erosion a 1 changes nothing and a 0 clears pixels along the edge. */
KELCV_API KelResult keliErode_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                       int64_t dstStep, int dstBitOffset, KelSizeL roiSize, KelBorderKind borderType,
                                       const uint8_t* pBorderValue, const KelMorphSpecL* pSpec, uint8_t* pBuffer);

/* --- Opening, closing, top-hat, black-hat and gradient ---

   Opening is an erosion followed by a dilation: it removes what is bright and smaller than the mask. Closing is the
   reverse and fills what is dark. Their second step uses the mask turned by 180 degrees, so that things stay where they
   are. The top-hat is what an opening removes, the black-hat what a closing fills, and the gradient the difference of
   dilation and erosion. Negative differences become 0, except those of signed 16-bit images.

   Records and buffers come from the functions for the image's type. Borders are those of dilation and erosion, but
   gradients refuse kelBorderDefault. Sides in memory are for the first step; the second one makes them, with
   kelBorderDefault if the border word has no kind: let tiles overlap by half the mask on each side. Only opening and
   closing may write over their source. */

/* A mask and the same mask turned, ready for use. It points into itself: don't move it. */
typedef struct KelMorphAdvSpec KelMorphAdvSpec;

/* What the second step uses, and whether 64-bit top-hats and black-hats keep negative results of 16-bit signed and
   float images. */
typedef int32_t KelMorphMode;
/* The modes are bits of one number: bit 0 picks the mask of the second step, bit 2 is about
   negative results. So kelMorphModeSameMask + kelMorphModeSkipClamp is 5 and means both. The type
   is an int32_t rather than the enum, so that such sums are ordinary values of it. */
enum {
  kelMorphModeReflected = 0, /* the mask turned by 180 degrees, as after the initialiser */
  /* With a mask that isn't symmetric this shifts the image. For the one-row mask 1 0 0 both steps
     fetch the left neighbour, so an opening gives each pixel the value two to its left, while the
     turned mask would bring it back. For a symmetric mask with odd sides both modes give the same. */
  kelMorphModeSameMask = 1,  /* the mask as it is */
  /* A negative top-hat can arise when the second step uses the same mask. With 1 0 0 the row 10 8
     5 opens to 10 under the 5, and 5 - 10 = -5 is kept with this bit and becomes 0 without it.
     Unsigned pixels have no room for it either way. */
  kelMorphModeSkipClamp = 4  /* negative results stay; can be added to both */
};

/* Don't reuse the sizes of keliMorphologyBorderGetSize_8u_C1R: this record holds two masks, and
   the buffer has to serve two steps with a result in between. */
KELCV_API KelResult keliMorphAdvGetSize_8u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* Unlike the record of a plain dilation, this one belongs to an image type. Its size must come
   from the query whose suffix matches the initialiser and the calls that follow. */
KELCV_API KelResult keliMorphAdvGetSize_8u_C3R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* One pair of sizes serves all five operations on this image type, since neither the query nor the
   initialiser is told which of them will run. */
KELCV_API KelResult keliMorphAdvGetSize_8u_C4R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* If several types are processed in turn, each needs a record of its own, but one buffer as large
   as the largest of the answers can be shared. */
KELCV_API KelResult keliMorphAdvGetSize_16u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* For the work buffer ask with the largest region that will be processed, counting the overlap of
   tiles, as the overlapping pixels are part of the region. */
KELCV_API KelResult keliMorphAdvGetSize_16s_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* pBuffer is a uint8_t pointer in each call, so the size counts bytes also for float images and
   needs no factor of sizeof(float). */
KELCV_API KelResult keliMorphAdvGetSize_32f_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* The order is: this query, then keliMorphAdvInit_32f_C3R, then keliMorphSetMode if the default
   mode won't do, and then the operations. */
KELCV_API KelResult keliMorphAdvGetSize_32f_C3R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* maskSize must be the size that the initialiser will get, since the record has to hold the mask
   both as it is and turned. */
KELCV_API KelResult keliMorphAdvGetSize_32f_C4R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* Bit images have no record type of their own here: they share KelMorphAdvSpec with the others,
   while their plain dilation takes a KelMorphBitSpec. */
KELCV_API KelResult keliMorphAdvGetSize_1u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize);
/* Pass the mask as it is meant for the first step and don't turn it beforehand. The initialiser
   prepares the turned one itself and sets kelMorphModeReflected. */
KELCV_API KelResult keliMorphAdvInit_8u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                            KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Turning by 180 degrees reverses the order of all the bytes, which is both a left-right and an
   upside-down flip. The 2 by 2 mask 1 1, 1 0 becomes 0 1, 1 1. */
KELCV_API KelResult keliMorphAdvInit_8u_C3R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                            KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* All image types share the record type KelMorphAdvSpec, so the compiler accepts a record from
   another initialiser without complaint. Keeping record and calls to one suffix is up to the
   caller. */
KELCV_API KelResult keliMorphAdvInit_8u_C4R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                            KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Running the initialiser again on a record puts the mode back to kelMorphModeReflected, so a call
   of keliMorphSetMode has to be repeated after it. */
KELCV_API KelResult keliMorphAdvInit_16u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                             KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* For signed 16-bit images, top-hats from this record may be negative without any mode being set;
   kelMorphModeSkipClamp matters only to the 64-bit functions. */
KELCV_API KelResult keliMorphAdvInit_16s_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                             KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The record holds pointers to its own inside, twice over, so it can't be written to a file and
   loaded later. Store the mask and build the record anew. */
KELCV_API KelResult keliMorphAdvInit_32f_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                             KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* A box of ones looks the same when turned, at least with odd sides, so for it the mode makes no
   difference. It matters for hooks, corners and lines with an end at the middle. */
KELCV_API KelResult keliMorphAdvInit_32f_C3R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                             KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The record is written only here and by keliMorphSetMode; the operations take it as const. Finish
   both before other threads begin to use it. */
KELCV_API KelResult keliMorphAdvInit_32f_C4R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                             KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The mask has one byte for each place, as for the other images, although the pixels are bits. The
   record then goes only to operations ending in _1u_C1R. */
KELCV_API KelResult keliMorphAdvInit_1u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                            KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Call it after the initialiser, since it changes a finished record in place. The mode holds for
   later calls with the record until it is set again. */
KELCV_API KelResult keliMorphSetMode(KelMorphMode mode, KelMorphAdvSpec* pSpec);

/* With a one-row mask of three members and kelBorderReplicate, the row 0 9 0 5 5 5 0 erodes to 0 0
   0 0 5 0 0 and dilates to 0 0 0 5 5 5 0. The single 9 is narrower than the mask and goes; the
   three 5s just fit and come back whole. */
KELCV_API KelResult keliMorphOpenBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                               const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* pDst may be pSrc. This works although plain dilation and erosion forbid it, because the result
   of the first step goes through the work buffer, which is why the buffer's size must come from
   keliMorphAdvGetSize_8u_C3R. */
KELCV_API KelResult keliMorphOpenBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The border kind applies to both steps, but the second one works on the result of the first, so
   kelBorderReplicate repeats eroded pixels there and not those of the source. */
KELCV_API KelResult keliMorphOpenBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* A constant border takes part in both steps. With 0, the erosion darkens the rim and the dilation
   can brighten it again only from pixels further in that kept their value. */
KELCV_API KelResult keliMorphOpenBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* When sides lie in memory, only the erosion sees the true neighbours; the dilation would need
   eroded pixels beyond the region, which don't exist. So pixels near such a side can differ from
   those of a whole image. */
KELCV_API KelResult keliMorphOpenBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* For tiles, let each region stretch into its neighbour and keep only its inner part. With a mask
   5 by 5 the outer 2 pixels on a side shared with another tile are the ones to drop. */
KELCV_API KelResult keliMorphOpenBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, float borderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* When tiles are opened in place, a tile changes the pixels that its neighbour would read. Use a
   separate destination as soon as tiles overlap or read sides from memory. */
KELCV_API KelResult keliMorphOpenBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* With the turned mask, opening twice gives the same as opening once inside the image, as the
   first pass has already removed all that the mask doesn't fit into. */
KELCV_API KelResult keliMorphOpenBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* On bits, an opening keeps a 1 only if the mask fits somewhere among the 1s so that it covers
   that pixel. Offsets work as in keliErodeBorder_1u_C1R, each for its own image. */
KELCV_API KelResult keliMorphOpenBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                               int dstStep, int dstBitOffset, KelSize roiSize, KelBorderKind borderType,
                                               uint8_t borderValue, const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);

/* With a one-row mask of three members and kelBorderReplicate, the row 9 2 9 9 dilates to 9 9 9 9,
   and the erosion leaves that as it is: the pit of one pixel is filled. */
KELCV_API KelResult keliMorphCloseBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Uses the same record and buffer as the opening; only the order of the two steps is swapped, so
   the dilation gets the mask as given and the erosion the turned one. */
KELCV_API KelResult keliMorphCloseBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The border value must suit both steps, and no constant is neutral for both: 0 can't win in the
   dilation but does in the erosion that follows. kelBorderDefault is neutral in each. */
KELCV_API KelResult keliMorphCloseBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* May write over its source like the opening. The black-hat of the same image has to be taken
   before that, since it needs the pixels as they were. */
KELCV_API KelResult keliMorphCloseBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* On signed pixels a constant border of 0 lies in the middle of the range, so it can win in the
   dilation over negative pixels and in the erosion over positive ones. */
KELCV_API KelResult keliMorphCloseBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* With the turned mask and no constant border, a closing never makes a pixel darker, and gaps that
   are narrower than the mask take the value of the lower of their surroundings. */
KELCV_API KelResult keliMorphCloseBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType, float borderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Channels are closed each by its own values, so a colour can come out that no pixel of the source
   had: red from one neighbour and green from another. */
KELCV_API KelResult keliMorphCloseBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* All of one call must agree on the type: record from keliMorphAdvInit_32f_C4R, buffer from
   keliMorphAdvGetSize_32f_C4R, and steps of at least 16 bytes for each pixel of width. */
KELCV_API KelResult keliMorphCloseBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* On bits, a closing fills holes and cracks of 0s that the mask doesn't fit into. With
   kelBorderConst and 0, the erosion can eat at shapes that touch the edge of the region. */
KELCV_API KelResult keliMorphCloseBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                                int dstStep, int dstBitOffset, KelSize roiSize,
                                                KelBorderKind borderType, uint8_t borderValue,
                                                const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);

/* The source minus its opening. The row 0 9 0 5 5 5 0 opens to 0 0 0 5 5 5 0 with a one-row mask
   of three, so 0 9 0 0 0 0 0 is left: just the small bright spot. */
KELCV_API KelResult keliMorphTophatBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The source is read again for the subtraction after the opening is done, so the destination must
   not be the same image, although keliMorphOpenBorder_8u_C3R allows it. */
KELCV_API KelResult keliMorphTophatBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The subtraction covers the fourth channel too. Where that one is constant opacity its opening
   equals it, so the result is 0 there and the image comes out transparent. */
KELCV_API KelResult keliMorphTophatBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* With the turned mask an opening never exceeds its source, so the clamp to 0 has work only with
   kelMorphModeSameMask and a lopsided mask, or with a constant border that is brighter than the
   image. */
KELCV_API KelResult keliMorphTophatBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                  KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                                  const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Keeps negative differences as they are, regardless of kelMorphModeSkipClamp. Its 64-bit
   counterpart makes them 0 unless that bit is set, so switching between the two can change
   results. */
KELCV_API KelResult keliMorphTophatBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                  KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                                  const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Negative differences become 0 although float could hold them, and the mode can't change that
   here. Use keliMorphTophat_32f_C1R_L with kelMorphModeSkipClamp where they are wanted. */
KELCV_API KelResult keliMorphTophatBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                  KelSize roiSize, KelBorderKind borderType, float borderValue,
                                                  const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The rim that a constant border darkens in the opening shows up as bright in the top-hat, since
   it is the difference that is returned. kelBorderReplicate or kelBorderDefault avoids such a
   frame. */
KELCV_API KelResult keliMorphTophatBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                  KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                  const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The mask sets the largest size that is kept: details it doesn't fit into stay in the result,
   larger ones vanish. Choose it a little larger than what is to be found. */
KELCV_API KelResult keliMorphTophatBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                  KelSize roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                  const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* On bits the difference is 1 only where the source is 1 and its opening 0. The other way round
   would be -1 and becomes 0. */
KELCV_API KelResult keliMorphTophatBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                                 int dstStep, int dstBitOffset, KelSize roiSize,
                                                 KelBorderKind borderType, uint8_t borderValue,
                                                 const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);

/* The closing minus the source, the reverse order of the top-hat, so that dark details come out
   bright. The row 9 2 9 9 closes to 9 9 9 9 with a one-row mask of three and gives 0 7 0 0. */
KELCV_API KelResult keliMorphBlackhatBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                   KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                                   const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* As with the top-hat the source is needed after the closing, for the subtraction, so it must not
   be overwritten by the destination. */
KELCV_API KelResult keliMorphBlackhatBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                   KelSize roiSize, KelBorderKind borderType,
                                                   const uint8_t* pBorderValue, const KelMorphAdvSpec* pSpec,
                                                   uint8_t* pBuffer);
/* A closing never lies below its source with the turned mask and a neutral border, so a result of
   0 means that the pixel wasn't changed by the closing. */
KELCV_API KelResult keliMorphBlackhatBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                   KelSize roiSize, KelBorderKind borderType,
                                                   const uint8_t* pBorderValue, const KelMorphAdvSpec* pSpec,
                                                   uint8_t* pBuffer);
/* A constant border of 0 pulls down the closing near the edge in its second step. It can fall
   below the source there, and such pixels become 0 instead of wrapping around to large numbers. */
KELCV_API KelResult keliMorphBlackhatBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                                    const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Negative results stay, as in the signed top-hat with int sizes. Don't treat the result as
   unsigned when the border is constant or the mode is kelMorphModeSameMask. */
KELCV_API KelResult keliMorphBlackhatBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                                    const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The result is a height in the units of the image: a pit of 0.2 in surroundings of 0.7 gives
   about 0.5, rounded as float subtraction does. */
KELCV_API KelResult keliMorphBlackhatBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType, float borderValue,
                                                    const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Takes the same record and buffer as the top-hat of this type, so both can be computed one after
   the other, into separate destinations. */
KELCV_API KelResult keliMorphBlackhatBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType,
                                                    const float* pBorderValue, const KelMorphAdvSpec* pSpec,
                                                    uint8_t* pBuffer);
/* The border word is handed to a closing, so what holds for tiles there holds here: pixels close
   to a side in memory are exact only as far in as the overlap allows for. */
KELCV_API KelResult keliMorphBlackhatBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType,
                                                    const float* pBorderValue, const KelMorphAdvSpec* pSpec,
                                                    uint8_t* pBuffer);
/* On bits the result is 1 where the closing put a 1 in place of a 0, so it shows just the filled
   holes. Only the destination's own bits are written, from dstBitOffset on. */
KELCV_API KelResult keliMorphBlackhatBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                                   int dstStep, int dstBitOffset, KelSize roiSize,
                                                   KelBorderKind borderType, uint8_t borderValue,
                                                   const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);

/* Dilation minus erosion, both of the source itself, not one of the other's result. With a one-row
   mask of three and kelBorderReplicate, 2 2 7 7 dilates to 2 7 7 7 and erodes to 2 2 2 7, which
   gives 0 5 5 0: an edge is marked on both of its sides. */
KELCV_API KelResult keliMorphGradientBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                   KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                                   const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Sides in memory are exact here without an overlap, as neither the dilation nor the erosion works
   on the other's result; the mask reaches only once beyond the region. */
KELCV_API KelResult keliMorphGradientBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                   KelSize roiSize, KelBorderKind borderType,
                                                   const uint8_t* pBorderValue, const KelMorphAdvSpec* pSpec,
                                                   uint8_t* pBuffer);
/* A border kind that opening and closing accept can fail here: check the KelResult when the kind
   comes from a shared setting, as kelBorderDefault is refused. */
KELCV_API KelResult keliMorphGradientBorder_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                   KelSize roiSize, KelBorderKind borderType,
                                                   const uint8_t* pBorderValue, const KelMorphAdvSpec* pSpec,
                                                   uint8_t* pBuffer);
/* With a constant border, its value competes in both operations. A border of 0 can't win the
   dilation but does win the erosion, so the gradient at the edge of a bright image is as large as
   the pixels themselves. */
KELCV_API KelResult keliMorphGradientBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType, uint16_t borderValue,
                                                    const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The destination has the type of the source, not a wider one. Two neighbours such as -100 and 50
   give 150, well within range. */
KELCV_API KelResult keliMorphGradientBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType, int16_t borderValue,
                                                    const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* Both results are taken around the same pixel, so a flat area gives exactly 0, however large its
   value is. */
KELCV_API KelResult keliMorphGradientBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType, float borderValue,
                                                    const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);
/* The destination must not be the source: both the dilation and the erosion read the source's
   pixels around each one that is computed. */
KELCV_API KelResult keliMorphGradientBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType,
                                                    const float* pBorderValue, const KelMorphAdvSpec* pSpec,
                                                    uint8_t* pBuffer);
/* The fourth channel gets a gradient as well, which is 0 wherever that channel is constant. Set it
   afterwards if it is to be used as opacity. */
KELCV_API KelResult keliMorphGradientBorder_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                    KelSize roiSize, KelBorderKind borderType,
                                                    const float* pBorderValue, const KelMorphAdvSpec* pSpec,
                                                    uint8_t* pBuffer);
/* On bits the gradient is 1 where the mask finds both a 1 and a 0, so it draws the outline of
   shapes. pBuffer must be measured with keliMorphAdvGetSize_1u_C1R. */
KELCV_API KelResult keliMorphGradientBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst,
                                                   int dstStep, int dstBitOffset, KelSize roiSize,
                                                   KelBorderKind borderType, uint8_t borderValue,
                                                   const KelMorphAdvSpec* pSpec, uint8_t* pBuffer);

/* --- The same for sizes of 64 bits ---

   One record serves images of any type. Where sides lie in memory, the result is that of the larger image: the mask
   looks there twice as far. Steps of 2 GiB or more are refused, but for images of bits. Gradients accept
   kelBorderDefault, erode with the turned mask, and keep negative results of signed 16-bit and float images. */

/* A mask and the same mask turned, ready for use. It points into itself: don't move it. */
typedef struct KelMorphAdvSpecL KelMorphAdvSpecL;

/* The type and channels are asked for here, unlike in keliDilateGetSpecSize_L. Give the same ones
   to the initialiser as to this query. */
KELCV_API KelResult keliMorphGetSpecSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                           int64_t* pSpecSize);
/* The type and channels matter most here: the buffer, unlike the record, can't be carried from one
   image type to another unless it is large enough for both. */
KELCV_API KelResult keliMorphGetBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, KelDataKind dataType, int numChannels,
                                             int64_t* pBufferSize);
/* Has no buffer parameter, in contrast to keliMorphAdvInit_8u_C1R and its siblings. A mode that
   was set before is lost, as the record starts with kelMorphModeReflected. */
KELCV_API KelResult keliMorphInit_L(KelSizeL roiSize, const uint8_t* pMask, KelSizeL maskSize, KelDataKind dataType,
                                    int numChannels, KelMorphAdvSpecL* pSpec);
/* The only one of the two setters for which kelMorphModeSkipClamp has an effect. To keep negative
   results but still turn the mask, pass kelMorphModeSkipClamp alone, whose bit 0 is clear. */
KELCV_API KelResult keliMorphSetMode_L(KelMorphMode mode, KelMorphAdvSpecL* pSpec);

/* For sides in memory more pixels must be readable than with the int sizes: a mask 5 wide looks 2
   pixels in the first step and 2 in the second, so 4 beyond the side. In return, tiles need no
   overlap. */
KELCV_API KelResult keliMorphOpen_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                           KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                           const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* pDst may be pSrc for a whole image. Tiles that read their sides from memory must not be opened
   in place, since the next one would find pixels that are already opened. */
KELCV_API KelResult keliMorphOpen_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                           KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                           const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* pBorderValue may be null for kinds that need no value; for kelBorderConst it must point to four
   bytes. */
KELCV_API KelResult keliMorphOpen_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                           KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                           const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* A record made for another image type will do here, as long as the buffer was measured for 16-bit
   pixels of one channel. */
KELCV_API KelResult keliMorphOpen_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                            KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* A constant border enters both steps. To leave the edge alone use kelBorderDefault, since no
   int16_t is neutral in an erosion and in a dilation. */
KELCV_API KelResult keliMorphOpen_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                            KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* The sides marked as lying in memory are treated like the inside of the image in both steps, so
   cutting an image into tiles doesn't show in the result. */
KELCV_API KelResult keliMorphOpen_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                            KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Code that moves here from keliMorphOpenBorder_32f_C3R with sides in memory must widen the margin
   around its images, since the mask reaches twice as far. */
KELCV_API KelResult keliMorphOpen_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                            KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Call keliMorphGetBufferSize_L with the float type and four channels for pBuffer. A wrong pair of
   arguments there isn't noticed by the compiler. */
KELCV_API KelResult keliMorphOpen_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                            KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Steps of 2 GiB or more are accepted for bits. The margin for sides in memory is counted in
   pixels, so 4 pixels to the left are at most one byte before pSrc. */
KELCV_API KelResult keliMorphOpen_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                           int64_t dstStep, int dstBitOffset, KelSizeL roiSize,
                                           KelBorderKind borderType, const uint8_t* pBorderValue,
                                           const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);

/* Shares record, buffer and margin with the opening and differs only in the order of the steps, so
   both can be called in turn with the same arguments. */
KELCV_API KelResult keliMorphClose_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                            KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* If the source is still needed, for a black-hat say, don't close it in place:
   keliMorphBlackhat_8u_C3R_L does its own closing and wants the pixels as they were. */
KELCV_API KelResult keliMorphClose_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                            KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* With kelMorphModeSameMask and a mask that isn't symmetric, the closed image is displaced against
   its source. Leave the mode alone when the two are compared. */
KELCV_API KelResult keliMorphClose_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                            KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* With kelBorderConst the pointer is to a uint16_t. A pointer to a byte, cast to fit, would read
   one byte too many. */
KELCV_API KelResult keliMorphClose_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                             KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* kelMorphModeSkipClamp changes nothing here, since a closing subtracts nothing; only the mask bit
   of the mode counts. */
KELCV_API KelResult keliMorphClose_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                             KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* The region passed here should not be larger than the one given to keliMorphGetBufferSize_L, also
   when the pixels beyond it are read from memory; the margin isn't part of roiSize. */
KELCV_API KelResult keliMorphClose_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                             KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* A step of 0 pixels between rows isn't assumed: rows may have padding, as long as the step in
   bytes covers 12 bytes for each pixel. */
KELCV_API KelResult keliMorphClose_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                             KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* When the same mask is used for many images, build the record once. It is const here, so a call
   doesn't use it up. */
KELCV_API KelResult keliMorphClose_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                             KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* pBorderValue is a pointer here but a plain value in keliMorphCloseBorder_1u_C1R. One byte is
   enough, and what counts is only whether it is 0. */
KELCV_API KelResult keliMorphClose_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                            int64_t dstStep, int dstBitOffset, KelSizeL roiSize,
                                            KelBorderKind borderType, const uint8_t* pBorderValue,
                                            const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);

/* Unsigned pixels can't hold a negative difference, so kelMorphModeSkipClamp has no effect on this
   type. */
KELCV_API KelResult keliMorphTophat_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                             KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* The destination must lie apart from the source, as the source is subtracted from after its
   opening has been made. */
KELCV_API KelResult keliMorphTophat_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                             KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* To add the top-hat to its source for more contrast, bear in mind that the fourth channel is also
   a difference and would be added too. */
KELCV_API KelResult keliMorphTophat_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                             KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* With sides in memory both the opening and the subtraction see the larger image, so top-hats of
   tiles fit together without a seam. */
KELCV_API KelResult keliMorphTophat_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                              KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                              const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Negative differences become 0 here unless kelMorphModeSkipClamp is set. This is the opposite of
   keliMorphTophatBorder_16s_C1R, which keeps them without being asked. */
KELCV_API KelResult keliMorphTophat_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                              KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                              const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* By default it clamps like the function with int sizes. With kelMorphModeSkipClamp the plain
   difference is returned, so source minus result is again the opening, up to rounding. */
KELCV_API KelResult keliMorphTophat_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                              KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                              const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* The mode lies in the record, not in the call. To have both clamped and unclamped results at the
   same time, build two records. */
KELCV_API KelResult keliMorphTophat_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                              KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                              const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Set the mode with keliMorphSetMode_L before the call; keliMorphSetMode takes the record of the
   functions with int sizes and doesn't fit. */
KELCV_API KelResult keliMorphTophat_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                              KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                              const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* The result of bits is the source and not its opening. The bits around the region in the first
   and last byte of each row stay, so results can be put side by side in one image. */
KELCV_API KelResult keliMorphTophat_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                             int64_t dstStep, int dstBitOffset, KelSizeL roiSize,
                                             KelBorderKind borderType, const uint8_t* pBorderValue,
                                             const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);

/* The closing minus the source, clamped at 0 for this type. A flat image gives 0 everywhere,
   except where a constant border reaches in. */
KELCV_API KelResult keliMorphBlackhat_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                               KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* With kelBorderConst, pBorderValue points to three bytes. As the closing erodes last, small ones
   lower its rim, and the black-hat there falls to 0. */
KELCV_API KelResult keliMorphBlackhat_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                               KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Use the same record for this and for the top-hat; the mask is turned for the second step in
   both, whichever operation that step is. */
KELCV_API KelResult keliMorphBlackhat_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                               KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Unsigned like the bytes: where the closing lies below the source, 0 is stored and not the
   difference modulo 65536. */
KELCV_API KelResult keliMorphBlackhat_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType,
                                                const uint16_t* pBorderValue, const KelMorphAdvSpecL* pSpec,
                                                uint8_t* pBuffer);
/* Clamps by default, while keliMorphBlackhatBorder_16s_C1R keeps negative results. Set
   kelMorphModeSkipClamp to get the same here. */
KELCV_API KelResult keliMorphBlackhat_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                                const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* With kelMorphModeSkipClamp, a negative value tells that the closing fell below the source, which
   needs a lopsided mask used twice or a border that wins. */
KELCV_API KelResult keliMorphBlackhat_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* For tiles, each side in memory needs a margin of twice the mask's reach in pixels, so for this
   type a reach of 2 means 4 pixels or 48 bytes to the left. */
KELCV_API KelResult keliMorphBlackhat_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Needs no extra image from the caller for the closing: what lies between the steps is kept in
   pBuffer, which must therefore not overlap source or destination. */
KELCV_API KelResult keliMorphBlackhat_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* The result of bits is the closing and not the source. Source and destination each have their
   offset, so the result may start at another bit than the image. */
KELCV_API KelResult keliMorphBlackhat_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                               int64_t dstStep, int dstBitOffset, KelSizeL roiSize,
                                               KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);

/* The erosion uses the turned mask, so the two results can come from different pixels. With the
   one-row mask 1 0 0, the dilation takes the left neighbour and the erosion the right one; 10 20
   30 gives 10 - 30 in the middle, which becomes 0 for unsigned pixels. */
KELCV_API KelResult keliMorphGradient_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                               KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* For a mask that looks the same when turned, this equals keliMorphGradientBorder_8u_C3R. For
   others the two differ, as that one doesn't turn the mask. */
KELCV_API KelResult keliMorphGradient_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                               KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* kelBorderDefault is allowed here though the functions with int sizes refuse it, so a shared
   choice of border kinds must follow the stricter ones. */
KELCV_API KelResult keliMorphGradient_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                               KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Negative differences become 0. They arise only with a mask that changes when turned; otherwise
   both operations see the same pixels and the largest is never below the smallest. */
KELCV_API KelResult keliMorphGradient_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType,
                                                const uint16_t* pBorderValue, const KelMorphAdvSpecL* pSpec,
                                                uint8_t* pBuffer);
/* Keeps negative results without kelMorphModeSkipClamp, unlike the signed top-hat with 64-bit
   sizes. The row 10 20 30 with the mask 1 0 0 gives -20 in the middle. */
KELCV_API KelResult keliMorphGradient_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                                const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* Negative results stay here, while keliMorphGradientBorder_32f_C1R makes them 0. Take the
   absolute value if only the strength of an edge matters. */
KELCV_API KelResult keliMorphGradient_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* The sign of a result follows the direction of the slope only for lopsided masks; with symmetric
   ones each channel is 0 or more. */
KELCV_API KelResult keliMorphGradient_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* The clamping bit of the mode is about top-hats and black-hats; don't count on it to change the
   sign of what is stored here. */
KELCV_API KelResult keliMorphGradient_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                                KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                                const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);
/* On bits a negative difference becomes 0. With the mask 1 0 0, a pixel is therefore set only if
   its left neighbour is 1 and its right one 0, so just one of a shape's two ends is marked. */
KELCV_API KelResult keliMorphGradient_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,
                                               int64_t dstStep, int dstBitOffset, KelSizeL roiSize,
                                               KelBorderKind borderType, const uint8_t* pBorderValue,
                                               const KelMorphAdvSpecL* pSpec, uint8_t* pBuffer);

/* --- Masks of values ---

   The largest (dilation) or smallest (erosion) sum of a mask's value and the pixel under it, over the whole mask, whose
   anchor lies on the pixel that is computed. Erosion adds too. To leave a place out, give it a value that never wins.
   Pixels beyond the region repeat its edge; borderType must be kelBorderReplicate. No work buffer is needed, but a
   destination apart from the source. */

/* A mask ready for use, for regions of up to the given size. It points into itself: don't move it. */
typedef struct KelMorphGraySpec KelMorphGraySpec;

/* Takes the mask itself, not only its size, so ask again when its values change. The values are
   int32_t although the pixels are bytes, which leaves room for negative ones and for some outside
   0 to 255. */
KELCV_API KelResult keliMorphGrayGetSize_8u_C1R(KelSize roiSize, const int32_t* pMask, KelSize maskSize,
                                                int* pSpecSize);
/* There is no size for a buffer, as these functions work without one. A mask of floats goes with
   float images only. */
KELCV_API KelResult keliMorphGrayGetSize_32f_C1R(KelSize roiSize, const float* pMask, KelSize maskSize, int* pSpecSize);
/* pSpec comes first here and not last as in the other initialisers. The anchor must be given even
   if it is the middle, which isn't assumed. A value of 0 is a full member here, the reverse of the
   byte masks: all zeros make a plain dilation over the whole rectangle. */
KELCV_API KelResult keliMorphGrayInit_8u_C1R(KelMorphGraySpec* pSpec, KelSize roiSize, const int32_t* pMask,
                                             KelSize maskSize, KelPoint anchor);
/* Shares its record type with the 8-bit initialiser, so the compiler won't notice if a record of
   float values is passed to a function for bytes. */
KELCV_API KelResult keliMorphGrayInit_32f_C1R(KelMorphGraySpec* pSpec, KelSize roiSize, const float* pMask,
                                              KelSize maskSize, KelPoint anchor);

/* With pixels 10 20 30 under the values 0 5 -100 and the anchor on the 5, the sums are 10, 25 and
   -70, so the result is 25. Beside a member of value 0, -256 leaves a place out: even 255 - 256 is
   below 0. */
KELCV_API KelResult keliGrayDilateBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType,
                                                const KelMorphGraySpec* pSpec);
/* What never wins depends on the image, as float has no natural floor such as 0. For pixels from 0
   to 1 and another member of value 0, -2 is enough, since 1 - 2 is below 0. */
KELCV_API KelResult keliGrayDilateBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                 KelSize roiSize, KelBorderKind borderType,
                                                 const KelMorphGraySpec* pSpec);
/* A place is left out with a large value here, not a small one: beside a member of value 0, 256
   will do, as 0 + 256 is above 255. A mask with places left out for dilation thus needs a second
   record for erosion. */
KELCV_API KelResult keliGrayErodeBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                               KelSize roiSize, KelBorderKind borderType,
                                               const KelMorphGraySpec* pSpec);
/* As the values are added and not subtracted, an erosion that should undo a dilation with a mask
   needs the mask's values negated, and its places turned by 180 degrees about the anchor. */
KELCV_API KelResult keliGrayErodeBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep,
                                                KelSize roiSize, KelBorderKind borderType,
                                                const KelMorphGraySpec* pSpec);

#ifdef __cplusplus
}
#endif

#endif
