// What all of morphology shares.
#pragma once

#include "core/border.h"

namespace kel {

enum class Op { Dilate, Erode };

}  // namespace kel
