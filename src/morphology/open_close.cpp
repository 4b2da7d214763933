/*
 * Exports opening and closing for pixels and for bits; they differ only in which operation the
 * first step does.
 */
#include "morphology/open_close.h"

#include "morphology/exports.h"

using namespace kel::morphology;

EXPORT_FOR_PIXELS(MorphOpen, KelMorphAdvSpec, openOrClose, Op::Erode)
EXPORT_FOR_PIXELS(MorphClose, KelMorphAdvSpec, openOrClose, Op::Dilate)
EXPORT_FOR_BITS(MorphOpen, KelMorphAdvSpec, KelMorphAdvSpecL, openOrCloseBits, Op::Erode)
EXPORT_FOR_BITS(MorphClose, KelMorphAdvSpec, KelMorphAdvSpecL, openOrCloseBits, Op::Dilate)
