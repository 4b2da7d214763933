// Rows of packed pixels: eight to a byte, the first in the lowest bit, beginning at any bit.
#pragma once

#include <algorithm>

#include "core/rows.h"
#include "core/simd.h"

namespace kel::morphology {

// The place of one pixel.
template <class Byte> struct BitPointer {
  Byte* byte;
  int bit;  // 0 to 7

  BitPointer(Byte* start, int64_t offset) : byte(start + (offset >> 3)), bit(int(offset & 7)) {}
  operator BitPointer<const Byte>() const requires(!std::is_const_v<Byte>) { return {byte, bit}; }

  BitPointer operator+(int64_t pixels) const { return {byte, bit + pixels}; }
  bool operator*() const { return *byte >> bit & 1; }
};

// A region. Its rows begin `offset` pixels after the lowest bit of rows[y].
template <class Byte> struct BitRows {
  Rows<Byte> rows;
  int64_t offset;

  operator BitRows<const Byte>() const requires(!std::is_const_v<Byte>) { return {rows, offset}; }
  BitPointer<Byte> operator[](int64_t y) const { return {rows[y], offset}; }
};

// Makes merge(old, new) of `count` pixels in `to` and as many in `from`, with operators that work on each bit alone.
// Reads no byte without such pixels, and changes no bit beside them.
template <class Merge>
void mergeBits(BitPointer<const uint8_t> from, BitPointer<uint8_t> to, int64_t count, Merge merge) {
  const auto mergeInByte = [&](int pixels) {
    int bits = from.byte[0] >> from.bit;
    if (from.bit + pixels > 8) bits |= from.byte[1] << (8 - from.bit);
    const int mask = ((1 << pixels) - 1) << to.bit;
    *to.byte = uint8_t((*to.byte & ~mask) | (merge(int(*to.byte), bits << to.bit) & mask));
    from = from + pixels;
    to = to + pixels;
    count -= pixels;
  };
  if (to.bit > 0) mergeInByte(int(std::min<int64_t>(8 - to.bit, count)));

  const int64_t words = count / 64;
  const int shift = from.bit;
  const uint8_t* const in = from.byte;
  uint8_t* const out = to.byte;
  if (shift == 0) {
    for (int64_t i = 0; i < words * 8; i += 8) store(out + i, merge(load<uint64_t>(out + i), load<uint64_t>(in + i)));
  } else {
    for (int64_t i = 0; i < words * 8; i += 8) {
      const uint64_t bits = load<uint64_t>(in + i) >> shift | load<uint64_t>(in + i + 1) << (8 - shift);
      store(out + i, merge(load<uint64_t>(out + i), bits));
    }
  }
  from = from + words * 64;
  to = to + words * 64;
  count -= words * 64;
  while (count > 0) mergeInByte(int(std::min<int64_t>(8, count)));
}

inline void copyBits(BitPointer<const uint8_t> from, BitPointer<uint8_t> to, int64_t count) {
  mergeBits(from, to, count, [](auto, auto bits) { return bits; });
}

}  // namespace kel::morphology
