/*
 * Finds how large a work buffer the gradient means need, before the border is known. It follows
 * the cut that forGradientBlocks makes, adds up the memory for each shape of block and reports the
 * largest sum, as blocks use the buffer one after another. A change to the cut or to the planes of
 * GradientBlock has to be matched here.
 */
#include "features/corners/gradient_blocks.h"

#include "filters/derivatives/derivatives.h"

namespace kel::features {

// Callers allocate by this number, so it is fixed, whatever is used.
KelResult reportGradientBufferSize(KelSize size, KelMaskCode mask, int window, KelDataKind type, int channels,
                                   int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (mask != kelMask3x3 && mask != kelMask5x5) return kelErrMaskSize;
  if (type != kelType8u && type != kelType32f) return kelErrDataType;
  if (channels != 1) return kelErrChannels;
  if (window < 1) return kelErrSize;

  // The largest of all blocks that any border can make.
  int64_t most = 0;
  // The first failure stays: later calls of count return at once.
  KelResult failed = kelOk;
  const auto count = [&](int64_t width, int64_t height, bool strip) {
    if (failed || width == 0 || height == 0) return;
    const int64_t w = width + window - 1, h = height + window - 1, pixel = type == kelType8u ? 1 : 4;
    // Dividing avoids a product that could overflow. With h = 1000, w may be at most 134217.
    if (w > INT32_MAX / 16 / h) {  // every pixel takes 16 bytes at least
      failed = kelErrSizeTooLarge;
      return;
    }
    int32_t derivatives = 0, means = 0;
    failed = filters::GradientVectorGetBufferSize({int(w), int(h)}, mask, type, 1, &derivatives);
    if (failed) return;
    failed = filters::FilterBoxBorderGetBufferSize({int(width), int(height)}, {window, window}, kelType32f, 1, &means);
    // Rows are padded to 32 bytes: for bytes and w = 10, a plane's row takes 64 and a derivative's
    // 32.
    const int64_t plane = roundUp(4 * w, 32) * h, derivativePlane = roundUp(pixel == 1 ? 2 * w : 4 * w, 32) * h;
    const int64_t framed = strip && (width == 1 || height == 1) ? (width + 2) * (height + 2) * pixel : 0;
    const int64_t rest = std::max({int64_t(derivatives), framed, means + (strip ? plane : 0)});
    most = std::max(most, rest + 3 * plane + 2 * derivativePlane + 64);
  };

  const GradientReach reach(window, mask);
  if (reach.covers(size)) {
    count(size.width, size.height, true);
  } else {
    const KelSize tile = gradientTile(size, window, type);
    // The second size is what remains at the end, and count skips it if it is 0.
    for (const int height : {tile.height, size.height % tile.height}) {
      for (const int width : {tile.width, size.width % tile.width}) count(width, height, false);
    }
    // Side strips are counted at full height, which they have when top and bottom are in memory.
    for (const int side : {reach.before, reach.after}) {
      count(size.width, side, true);
      count(side, size.height, true);
    }
  }
  return failed ? failed : reportSize(most, pBufferSize);
}

}  // namespace kel::features
