#include "morphology/open_close.h"

#include "morphology/exports.h"

EXPORT_FOR_PIXELS(MorphOpen, KelMorphAdvSpec, kel::openOrClose, kel::Op::Erode)
EXPORT_FOR_PIXELS(MorphClose, KelMorphAdvSpec, kel::openOrClose, kel::Op::Dilate)
EXPORT_FOR_BITS(MorphOpen, KelMorphAdvSpec, kel::openOrCloseBits, kel::Op::Erode)
EXPORT_FOR_BITS(MorphClose, KelMorphAdvSpec, kel::openOrCloseBits, kel::Op::Dilate)
