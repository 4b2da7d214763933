// Makes the exports of dilation, erosion and what is built of them, which no search for their whole names finds:
// keliMorphOpenBorder_8u_C1R comes from EXPORT_FOR_PIXELS(MorphOpen, ...) in open_close.cpp.
//
// The exports of one operation differ only in the type of the image, and in how the value of a border is passed: itself
// for one channel, a pointer for several, and with 64-bit sizes always a pointer.
#pragma once

#include "kelcv/morphology.h"

// Defines keliNAMEBorder_8u_C1R, keliNAME_8u_C1R_L and so on, for all types of pixels: calls
// FUNCTION<element type, channels, ...>(source, destination, size, border, pointer to the value, spec, buffer), and
// makes these functions for other files too.
#define EXPORT_FOR_PIXELS(NAME, SPEC, FUNCTION, ...)                                                                \
  EXPORT_FOR_TYPE(uint8_t, 1, 8u_C1R, uint8_t, &borderValue, NAME, SPEC, FUNCTION __VA_OPT__(, ) __VA_ARGS__)       \
  EXPORT_FOR_TYPE(uint8_t, 3, 8u_C3R, const uint8_t*, borderValue, NAME, SPEC, FUNCTION __VA_OPT__(, ) __VA_ARGS__) \
  EXPORT_FOR_TYPE(uint8_t, 4, 8u_C4R, const uint8_t*, borderValue, NAME, SPEC, FUNCTION __VA_OPT__(, ) __VA_ARGS__) \
  EXPORT_FOR_TYPE(uint16_t, 1, 16u_C1R, uint16_t, &borderValue, NAME, SPEC, FUNCTION __VA_OPT__(, ) __VA_ARGS__)    \
  EXPORT_FOR_TYPE(int16_t, 1, 16s_C1R, int16_t, &borderValue, NAME, SPEC, FUNCTION __VA_OPT__(, ) __VA_ARGS__)      \
  EXPORT_FOR_TYPE(float, 1, 32f_C1R, float, &borderValue, NAME, SPEC, FUNCTION __VA_OPT__(, ) __VA_ARGS__)          \
  EXPORT_FOR_TYPE(float, 3, 32f_C3R, const float*, borderValue, NAME, SPEC, FUNCTION __VA_OPT__(, ) __VA_ARGS__)    \
  EXPORT_FOR_TYPE(float, 4, 32f_C4R, const float*, borderValue, NAME, SPEC, FUNCTION __VA_OPT__(, ) __VA_ARGS__)

#define EXPORT_FOR_TYPE(TYPE, CHANNELS, FORM, VALUE, POINTER, NAME, SPEC, FUNCTION, ...)                              \
  KelResult keli##NAME##Border_##FORM(const TYPE* pSrc, int srcStep, TYPE* pDst, int dstStep, KelSize roiSize,        \
                                      KelBorderKind borderType, VALUE borderValue, const SPEC* pSpec,                 \
                                      uint8_t* pBuffer) {                                                             \
    return FUNCTION<TYPE, CHANNELS __VA_OPT__(, ) __VA_ARGS__>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, \
                                                               POINTER, pSpec, pBuffer);                              \
  }                                                                                                                   \
  KelResult keli##NAME##_##FORM##_L(const TYPE* pSrc, int64_t srcStep, TYPE* pDst, int64_t dstStep, KelSizeL roiSize, \
                                    KelBorderKind borderType, const TYPE* pBorderValue, const SPEC##L* pSpec,         \
                                    uint8_t* pBuffer) {                                                               \
    return FUNCTION<TYPE, CHANNELS __VA_OPT__(, ) __VA_ARGS__>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, \
                                                               pBorderValue, pSpec, pBuffer);                         \
  }

// The same for images of bits, with both types of records: FUNCTION<...>(source, destination, size, border, pointer to
// the value, spec, buffer).
#define EXPORT_FOR_BITS(NAME, SPEC, SPEC_L, FUNCTION, ...)                                                            \
  KelResult keli##NAME##Border_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst, int dstStep, \
                                      int dstBitOffset, KelSize roiSize, KelBorderKind borderType,                    \
                                      uint8_t borderValue, const SPEC* pSpec, uint8_t* pBuffer) {                     \
    return FUNCTION<__VA_ARGS__>({{pSrc, srcStep}, srcBitOffset}, {{pDst, dstStep}, dstBitOffset}, roiSize,           \
                                 borderType, &borderValue, pSpec, pBuffer);                                           \
  }                                                                                                                   \
  KelResult keli##NAME##_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst,              \
                                  int64_t dstStep, int dstBitOffset, KelSizeL roiSize, KelBorderKind borderType,      \
                                  const uint8_t* pBorderValue, const SPEC_L* pSpec, uint8_t* pBuffer) {               \
    return FUNCTION<__VA_ARGS__>({{pSrc, srcStep}, srcBitOffset}, {{pDst, dstStep}, dstBitOffset}, roiSize,           \
                                 borderType, pBorderValue, pSpec, pBuffer);                                           \
  }

// Defines keliNAMEGetSize_8u_C1R, keliNAMEInit_8u_C1R and so on, which call getSize and initialise of their file.
#define EXPORT_RECORDS(NAME, SPEC)                  \
  EXPORT_RECORD(NAME, SPEC, 8u_C1R, kelType8u, 1)   \
  EXPORT_RECORD(NAME, SPEC, 8u_C3R, kelType8u, 3)   \
  EXPORT_RECORD(NAME, SPEC, 8u_C4R, kelType8u, 4)   \
  EXPORT_RECORD(NAME, SPEC, 16u_C1R, kelType16u, 1) \
  EXPORT_RECORD(NAME, SPEC, 16s_C1R, kelType16s, 1) \
  EXPORT_RECORD(NAME, SPEC, 32f_C1R, kelType32f, 1) \
  EXPORT_RECORD(NAME, SPEC, 32f_C3R, kelType32f, 3) \
  EXPORT_RECORD(NAME, SPEC, 32f_C4R, kelType32f, 4)

#define EXPORT_RECORD(NAME, SPEC, FORM, TYPE, CHANNELS)                                                       \
  KelResult keli##NAME##GetSize_##FORM(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize) { \
    return getSize(roiSize, maskSize, TYPE, CHANNELS, pSpecSize, pBufferSize);                                \
  }                                                                                                           \
  KelResult keli##NAME##Init_##FORM(KelSize roiSize, const uint8_t* pMask, KelSize maskSize, SPEC* pSpec,     \
                                    uint8_t* pBuffer) {                                                       \
    return initialise(roiSize, pMask, maskSize, pSpec, pBuffer);                                              \
  }
