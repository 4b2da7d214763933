#include "morphology/open_close.h"

#include "morphology/exports.h"

EXPORT_FOR_PIXELS(MorphOpen, KelMorphAdvSpec, kel::morphology::openOrClose, kel::morphology::Op::Erode)
EXPORT_FOR_PIXELS(MorphClose, KelMorphAdvSpec, kel::morphology::openOrClose, kel::morphology::Op::Dilate)
EXPORT_FOR_BITS(MorphOpen, KelMorphAdvSpec, kel::morphology::openOrCloseBits, kel::morphology::Op::Erode)
EXPORT_FOR_BITS(MorphClose, KelMorphAdvSpec, kel::morphology::openOrCloseBits, kel::morphology::Op::Dilate)
