/* Mean, deviation, extrema and norms of images. */
#ifndef KELCV_STATISTICS_H
#define KELCV_STATISTICS_H

#include "kelcv/types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
