// Packed images between unreadable pages, and their pixels one at a time.
#pragma once

#include "support/image.h"

namespace kel::test {

// As many bytes as hold its pixels, the first of which lies `offset` bits after the lowest one.
class BitImage {
 public:
  const int width, height, offset, step;

  BitImage(int width, int height, int offset = 0, int gap = 0)
      : width(width),
        height(height),
        offset(offset),
        step((width + 7) / 8 + gap),
        bytes_(size_t(step * (height - 1) + (offset + width + 7) / 8), 0xA5) {}

  uint8_t* data() const { return bytes_.data(); }
  bool get(int x, int y) const { return data()[step * y + (offset + x) / 8] >> (offset + x) % 8 & 1; }
  void set(int x, int y, bool value) {
    uint8_t& byte = data()[step * y + (offset + x) / 8];
    const int bit = 1 << (offset + x) % 8;
    byte = uint8_t(value ? byte | bit : byte & ~bit);
  }
  template <class F> BitImage& fill(F f) {
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) set(x, y, f(x, y));
    return *this;
  }

  // Byte for byte, with the bits around the pixels.
  testing::AssertionResult same(const BitImage& expected) const {
    for (size_t i = 0; i < bytes_.size(); ++i) {
      if (data()[i] == expected.data()[i]) continue;
      return testing::AssertionFailure() << "byte " << int(i) % step << " of row " << int(i) / step << " is "
                                         << int(data()[i]) << ", should be " << int(expected.data()[i]);
    }
    return testing::AssertionSuccess();
  }

 private:
  GuardedBytes bytes_;
};

}  // namespace kel::test
