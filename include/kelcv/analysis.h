/* Accumulating, differencing and modelling frames; integral images; Haar classifiers. */
#ifndef KELCV_ANALYSIS_H
#define KELCV_ANALYSIS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
