/* Smoothing, derivative and general separable filters. */
#ifndef KELCV_FILTERS_H
#define KELCV_FILTERS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
