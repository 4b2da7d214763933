/* kelCV: image processing and computer vision on memory that you own.

   An image is a pointer to the first pixel of a region, the step from one row to the next in bytes, and the region's
   size in pixels. Channels are interleaved, and no function needs aligned memory. Results need memory apart from what
   is read, unless a note says that they may overwrite it.

   Nothing is allocated: where an operation needs a work buffer, or a record that an initialiser fills, a query tells
   its size. Headers list them in the order of the calls: query, initialiser, operation. Calls on distinct memory may
   run on any threads at once.

   Names say what goes in and out: keliAdd_8u32f_C1IMR adds 8-bit pixels to a float image with one channel, in place,
   where a mask allows it.

     8u 16s 32f  unsigned integers, signed ones and floats of so many bits; 8u32f: from one to the other
     C1 C3 C4    images with so many channels; C3C1: three in the source, one in the result
     C3C         one channel out of three, that of the argument coi: 1, 2 or 3
     I           in place: the image that is read is overwritten
     M           only where a mask is not 0
     R           on a region of an image
     Sfs         results are multiplied by 2^-scaleFactor, then rounded and saturated
     _L          sizes and steps of 64 bits, for images of 2 GiB and more */
#ifndef KELCV_H
#define KELCV_H

#include "kelcv/types.h"

#include "kelcv/analysis.h"
#include "kelcv/distance.h"
#include "kelcv/features.h"
#include "kelcv/filters.h"
#include "kelcv/morphology.h"
#include "kelcv/pyramids.h"
#include "kelcv/reconstruction.h"
#include "kelcv/sampling.h"
#include "kelcv/segmentation.h"
#include "kelcv/statistics.h"
#include "kelcv/tracking.h"

#endif
