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

#ifdef __cplusplus
}
#endif

#endif
