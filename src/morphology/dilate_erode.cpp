#include "morphology/dilate_erode.h"

#include "morphology/exports.h"

EXPORT_FOR_PIXELS(Dilate, KelMorphSpec, kel::dilateOrErode, kel::Op::Dilate)
EXPORT_FOR_PIXELS(Erode, KelMorphSpec, kel::dilateOrErode, kel::Op::Erode)
