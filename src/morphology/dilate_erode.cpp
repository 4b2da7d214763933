#include "morphology/dilate_erode.h"

#include "morphology/exports.h"

EXPORT_FOR_PIXELS(Dilate, KelMorphSpec, kel::morphology::dilateOrErode, kel::morphology::Op::Dilate)
EXPORT_FOR_PIXELS(Erode, KelMorphSpec, kel::morphology::dilateOrErode, kel::morphology::Op::Erode)
