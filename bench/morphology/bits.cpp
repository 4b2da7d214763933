/*
 * Times erosion of images with one bit per pixel, by squares of 3 and 15 pixels and by a 7x7 disk.
 * The smallest mask is also set against a source that starts inside a byte, the same erosion on
 * bytes, a bit by bit loop and a copy. Masks are prepared before the groups that use them, and the
 * entries share one source and one target.
 */
#include <memory>
#include <vector>

#include "support.h"

using namespace kel::bench;

// Packed frames of the usual size, with some pixels to spare.
static Frame<uint8_t> source(1920 / 8 + 8), target(1920 / 8 + 8);
static constexpr KelSize size{1920, 1080};

// The leftmost pixel of a byte is its lowest bit, so x = 10 is bit 2 of byte 1. The shift binds
// looser than % and tighter than &.
static bool bit(const Frame<uint8_t>& frame, int x, int y) { return frame.row(y)[x / 8] >> x % 8 & 1; }

// What anyone would write for the pixels that have all their neighbours.
static void plainErosion() {
  for (int y = 1; y < size.height - 1; ++y) {
    for (int x = 1; x < size.width - 1; ++x) {
      bool all = true;
      for (int v = -1; v <= 1; ++v)
        for (int u = -1; u <= 1; ++u) all &= bit(source, x + u, y + v);
      const int mask = 1 << x % 8;
      uint8_t& out = target.row(y)[x / 8];
      // Eight pixels share this byte, so one bit is set or cleared and the other seven are kept.
      out = uint8_t(all ? out | mask : out & ~mask);
    }
  }
}

class Mask {
 public:
  // The library gets the members as a bare pointer, so the vector must hold width * height
  // entries. Sizes are asked for first, then both blocks are allocated, then the record is filled
  // in.
  Mask(KelSize maskSize, std::vector<uint8_t> members) {
    int specSize, bufferSize;
    keliMorphologyBorderGetSize_1u_C1R(size, maskSize, &specSize, &bufferSize);
    spec_ = std::make_unique<uint8_t[]>(size_t(specSize));
    buffer_ = std::make_unique<uint8_t[]>(size_t(bufferSize));
    keliMorphologyBorderInit_1u_C1R(size, members.data(), maskSize, spec(), buffer_.get());
  }
  explicit Mask(int side) : Mask({side, side}, std::vector<uint8_t>(size_t(side * side), 1)) {}

  // The offset is in pixels. With 3, a row ends at pixel 1922 in byte 240, which the 248 bytes of
  // a row still cover.
  void erode(int sourceOffset = 0) const {
    keliErodeBorder_1u_C1R(source.data(), source.step, sourceOffset, target.data(), target.step, 0, size,
                           kelBorderReplicate, 0, spec(), buffer_.get());
  }

 private:
  KelMorphBitSpec* spec() const { return reinterpret_cast<KelMorphBitSpec*>(spec_.get()); }
  std::unique_ptr<uint8_t[]> spec_, buffer_;
};

static const Mask square3(3), square15(15),
    disk7({7, 7}, {0, 0, 0, 1, 0, 0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 1, 1, 1, 1, 1, 0, 1, 1, 1, 1,
                   1, 1, 1, 0, 1, 1, 1, 1, 1, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0, 1, 0, 0, 0});

// The same image in bytes.
static void erodeBytes() {
  static const Frame<uint8_t> bytes, eroded;
  static std::vector<uint8_t> spec(193), buffer(1 << 17);
  auto* const mask = reinterpret_cast<KelMorphSpec*>(spec.data());
  // Being static, this prepares the mask in the first call, and later calls go straight to the
  // filter. If it fails, nothing is eroded.
  static const KelResult ready =
      keliMorphologyBorderInit_8u_C1R(size, std::vector<uint8_t>(9, 1).data(), {3, 3}, mask, buffer.data());
  if (ready == kelOk) {
    keliErodeBorder_8u_C1R(bytes.data(), bytes.step, eroded.data(), eroded.step, size, kelBorderReplicate, 0, mask,
                           buffer.data());
  }
}

static Group small = Group("erode 3x3 1u")
                         .add("kelcv", [] { square3.erode(); })
                         .add("kelcv, shifted by 3 pixels", [] { square3.erode(3); })
                         .add("in bytes", erodeBytes)
                         .add("plain loop", plainErosion)
                         .add("copy", [] { copy(source, target); });
static Group large = Group("erode 15x15 1u").add("kelcv", [] { square15.erode(); });
static Group disk = Group("erode disk 7x7 1u").add("kelcv", [] { disk7.erode(); });
