#include "morphology/open_close.h"

#include "morphology/exports.h"

using namespace kel::morphology;

EXPORT_FOR_PIXELS(MorphOpen, KelMorphAdvSpec, openOrClose, Op::Erode)
EXPORT_FOR_PIXELS(MorphClose, KelMorphAdvSpec, openOrClose, Op::Dilate)
EXPORT_FOR_BITS(MorphOpen, KelMorphAdvSpec, openOrCloseBits, Op::Erode)
EXPORT_FOR_BITS(MorphClose, KelMorphAdvSpec, openOrCloseBits, Op::Dilate)
