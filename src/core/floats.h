// Pixels of all types as vectors of floats.
#pragma once

#include "core/rows.h"
#include "core/simd.h"

namespace kel {

inline Floats fourFloats(const uint8_t* p) { return toFloats(lowInts(load4Bytes<Bytes>(p))); }
inline Floats fourFloats(const Anywhere<const uint16_t>* p) { return toFloats(lowInts(load8Bytes<Words>(p))); }
inline Floats fourFloats(const Anywhere<const int16_t>* p) { return toFloats(lowInts(load8Bytes<Shorts>(p))); }
inline Floats fourFloats(const Anywhere<const float>* p) { return load<Floats>(p); }

}  // namespace kel
