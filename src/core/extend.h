// Rows and images continued beyond their edges.
//
// Filters read pixels that do not exist. Instead of testing for edges in their loops, they have the
// few pixels around the edge written into scratch memory, with the border made, and run there.
#pragma once

#include <algorithm>

#include "core/border.h"
#include "core/memory.h"
#include "core/simd.h"

namespace kel {

// The pixel of a constant border. For others it may be anything, and is not looked at.
template <int Channels, class T> OwnPixel<T, Channels> ownBorderValue(KelBorderKind word, const T* value) {
  return kindOf(word) == kelBorderConst ? value : nullptr;
}

// out[i] = from[-i]: a reflection.
template <int PixelSize> void copyReversed(const Pixel<PixelSize>* from, Pixel<PixelSize>* out, int64_t count) {
  constexpr int inVector = 16 / PixelSize;
  if constexpr (inVector > 1 && 16 % PixelSize == 0) {
    Bytes order;
    for (int i = 0; i < 16; ++i) order[i] = uint8_t((inVector - 1 - i / PixelSize) * PixelSize + i % PixelSize);
    for (; count >= inVector; count -= inVector, from -= inVector, out += inVector) {
      store(out, shuffle(load<Bytes>(from - (inVector - 1)), order));
    }
  }
  for (; count > 0; --count) *out++ = *from--;
}

// Pixels first .. first + count - 1 of an endlessly continued row, of which `row` holds 0 .. width - 1
// and, where the border word says so, what lies beyond. `value` is the pixel of a constant border.
// If the row's own pixels are already where they belong in `out`, they stay untouched.
template <int PixelSize>
void extendRow(const void* row, int64_t width, Border border, const void* value, int64_t first, int64_t count,
               void* out) {
  const auto* in = static_cast<const Pixel<PixelSize>*>(row);
  auto* o = static_cast<Pixel<PixelSize>*>(out) - first;  // so that o[x] is pixel x
  const int64_t end = first + count;

  // From `left` to `right` the row is in memory; on both sides of that it is made.
  const int64_t left = border.left ? first : std::clamp<int64_t>(0, first, end);
  const int64_t right = border.right ? end : std::clamp<int64_t>(width, left, end);
  if (right > left && o + left != in + left) CopyRowKernel_8u(in + left, o + left, (right - left) * PixelSize);

  const auto index = [&](int64_t x) { return borderIndex(x, width, border.kind, border.left, border.right); };
  switch (border.kind) {
    case kelBorderReplicate:
      if (left > first) fillPixels<PixelSize>(in, o + first, left - first);
      if (end > right) fillPixels<PixelSize>(in + width - 1, o + right, end - right);
      break;
    case kelBorderConst:
      if (left > first) fillPixels<PixelSize>(value, o + first, left - first);
      if (end > right) fillPixels<PixelSize>(value, o + right, end - right);
      break;
    default: {
      // Nearly always the row is wider than its border, and one plain reflection is enough.
      const bool plain = border.kind == kelBorderMirror && first > -width && end < 2 * width;
      if (plain) {
        copyReversed(in - first, o + first, left - first);
        copyReversed(in + 2 * (width - 1) - right, o + right, end - right);
      } else {
        for (int64_t x = first; x < left; ++x) o[x] = in[index(x)];
        for (int64_t x = right; x < end; ++x) o[x] = in[index(x)];
      }
    }
  }
}

// An image region whose surroundings are made by a border rule.
struct BorderedImage {
  Rows<const uint8_t> rows;
  int64_t width, height;
  Border border;
  const void* value;  // pixel of a constant border
};

// The rectangle of the endlessly continued image that begins at (left, top), relative to the region.
template <int PixelSize>
void extendImage(const BorderedImage& image, int64_t left, int64_t top, KelSizeL size, Rows<uint8_t> out) {
  const Border& border = image.border;
  for (int64_t y = 0; y < size.height; ++y) {
    const int64_t from = borderIndex(top + y, image.height, border.kind, border.top, border.bottom);
    if (from == kBorderValue) {
      fillPixels<PixelSize>(image.value, out[y], size.width);
    } else {
      extendRow<PixelSize>(image.rows[from], image.width, border, image.value, left, size.width, out[y]);
    }
  }
}

}  // namespace kel
