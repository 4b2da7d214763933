/*
 * Turns the dilateOrErode templates into exported functions, for both widths of sizes.
 */
#include "morphology/dilate_erode.h"

#include "morphology/exports.h"

using namespace kel::morphology;

EXPORT_FOR_PIXELS(Dilate, KelMorphSpec, dilateOrErode, Op::Dilate)
EXPORT_FOR_PIXELS(Erode, KelMorphSpec, dilateOrErode, Op::Erode)
