// The record that describes all levels of a pyramid. Its arrays lie behind it in the caller's buffer.
#include <algorithm>
#include <cstring>

#include "core/buffer_size.h"
#include "core/scratch.h"
#include "kelcv/pyramids.h"
#include "pyramids/level_sizes.h"

namespace kel::pyramids {
namespace {

// Callers allocate by these numbers, so they are fixed, though nothing uses the work buffer.
template <class Size, class Bytes>
KelResult recordSize(Bytes* recordBytes, Bytes* workBytes, int maxLevel, Size size, float rate) {
  if (!recordBytes || !workBytes) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (maxLevel < 1 || !isPyramidRate(rate)) return kelErrBadArg;
  // With 640 x 480, rate 2 and maxLevel 3 the record takes 52 * 3 + 152 = 308 bytes. Counting ends
  // at the single pixel, so a larger maxLevel adds nothing from there on.
  return reportSizes(52 * ByteCount(countLevels(widen(size), rate, maxLevel)) + 152,
                     ByteCount(sizeof(Size)) * std::max(size.width, size.height), recordBytes, workBytes);
}

// The buffer must hold what recordSize reports for the same size, rate and maxLevel. It stays the
// caller's, and *result points into it; on an error neither is touched.
template <class Pyramid, class Size>
KelResult initialise(Pyramid** result, int maxLevel, Size size, float rate, uint8_t* buffer,
                     const uint8_t* workBuffer) {
  if (!result || !buffer || !workBuffer) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (!isPyramidRate(rate) || maxLevel < 1) return kelErrBadArg;

  Pyramid pyramid{};
  // Can be less than maxLevel: 5 x 3 at rate 2 gives 3 x 2, 2 x 1 and 1 x 1, so 3 levels.
  pyramid.levelCount = countLevels(widen(size), rate, maxLevel);
  const int64_t levels = int64_t(pyramid.levelCount) + 1;
  // Where the arrays lie is fixed, and so is the unused entry behind three of them.
  Scratch scratch(buffer + sizeof(Pyramid));
  pyramid.sizes = scratch.take<Size>(levels + 1, sizeof(Size));
  pyramid.images = scratch.take<uint8_t*>(levels + 1, 8);
  pyramid.rates = scratch.take<double>(levels + 1, 8);
  pyramid.steps = scratch.take<std::remove_pointer_t<decltype(pyramid.steps)>>(levels, 8);

  KelSizeL level = widen(size);
  double scale = 1;
  for (int64_t i = 0; i < levels; ++i) {
    // Levels never grow, so the sides fit the caller's type again.
    pyramid.sizes[i] = {decltype(size.width)(level.width), decltype(size.width)(level.height)};
    pyramid.images[i] = nullptr;
    // The nominal scale, 1, 0.5, 0.25 for rate 2, not the quotient of the rounded sizes: 5 to 3
    // pixels still counts as 0.5.
    pyramid.rates[i] = scale;
    pyramid.steps[i] = 0;
    level = coarserSize(level, rate);
    scale *= 1.0 / double(rate);
  }
  // The array pointers in the record are absolute: bytes copied elsewhere would still refer to
  // this buffer.
  std::memcpy(buffer, &pyramid, sizeof pyramid);  // at any address
  *result = reinterpret_cast<Pyramid*>(buffer);
  return kelOk;
}

}  // namespace
}  // namespace kel::pyramids

using namespace kel::pyramids;

KelResult keliPyramidGetSize(int* pPyrSize, int* pWorkSize, int maxLevel, KelSize roiSize, float rate) {
  return recordSize(pPyrSize, pWorkSize, maxLevel, roiSize, rate);
}
KelResult keliPyramidGetSize_L(int64_t* pPyrSize, int64_t* pWorkSize, int maxLevel, KelSizeL roiSize, float rate) {
  return recordSize(pPyrSize, pWorkSize, maxLevel, roiSize, rate);
}
KelResult keliPyramidInit(KelPyramid** ppPyr, int maxLevel, KelSize roiSize, float rate, uint8_t* pPyrBuffer,
                          uint8_t* pWorkBuffer) {
  return initialise(ppPyr, maxLevel, roiSize, rate, pPyrBuffer, pWorkBuffer);
}
// Here the sizes array has KelSizeL entries, so the record can't be read as a KelPyramid.
KelResult keliPyramidInit_L(KelPyramidL** ppPyr, int maxLevel, KelSizeL roiSize, float rate, uint8_t* pPyrBuffer,
                            uint8_t* pWorkBuffer) {
  return initialise(ppPyr, maxLevel, roiSize, rate, pPyrBuffer, pWorkBuffer);
}
