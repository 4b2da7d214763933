// The codes by which callers name an element type.
#pragma once

#include <cstdint>

#include "kelcv/types.h"

namespace kel {

template <class T> inline constexpr KelDataKind kTypeOf = KelDataKind(-1);
template <> inline constexpr KelDataKind kTypeOf<uint8_t> = kelType8u;
template <> inline constexpr KelDataKind kTypeOf<uint16_t> = kelType16u;
template <> inline constexpr KelDataKind kTypeOf<int16_t> = kelType16s;
template <> inline constexpr KelDataKind kTypeOf<float> = kelType32f;

// The types of images that most operations take.
inline bool isPixelType(KelDataKind type) {
  return type == kelType8u || type == kelType16u || type == kelType16s || type == kelType32f;
}
// In bytes; bits count as the bytes that hold them.
inline int elementSize(KelDataKind type) {
  return type == kelType32f ? 4 : type == kelType16u || type == kelType16s ? 2 : 1;
}

inline bool isChannelCount(int channels) { return channels == 1 || channels == 3 || channels == 4; }

}  // namespace kel
