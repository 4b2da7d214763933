#include "morphology/mask.h"

#include <algorithm>

#include "core/scratch.h"
#include "core/simd.h"

namespace kel {

void MorphologyBorderSpecInit(const uint8_t* members, KelSizeL maskSize, void* spec, bool turned) {
  const int64_t width = maskSize.width | 1, height = maskSize.height | 1;
  uint8_t* const grid = static_cast<uint8_t*>(spec) + sizeof(MorphMask);
  MorphMask mask{grid, {width, height}, width, height, 0, 0, true};

  int64_t count = 0;
  std::fill_n(grid, width * height, 0);
  for (int64_t j = 0; j < maskSize.height; ++j) {
    for (int64_t i = 0; i < maskSize.width; ++i) {
      if (!members[j * maskSize.width + i]) continue;
      // The mask fills the lower right corner of the grid, which matters only to even sides.
      int64_t x = i + width - maskSize.width, y = j + height - maskSize.height;
      if (turned) x = width - 1 - x, y = height - 1 - y;
      grid[y * width + x] = 255;
      mask.left = std::min(mask.left, x);
      mask.top = std::min(mask.top, y);
      mask.right = std::max(mask.right, x + 1);
      mask.bottom = std::max(mask.bottom, y + 1);
      ++count;
    }
  }
  if (count == 0) mask.left = mask.top = 0;
  mask.isSolid = count == (mask.right - mask.left) * (mask.bottom - mask.top);
  store(spec, mask);
}

MorphSizes MorphologyBorderGetSizeByType(KelSizeL roiSize, KelSizeL maskSize, KelDataKind type, int channels) {
  using Wide = __int128;  // areas of the largest images and masks don't fit into 64 bits
  const auto reported = [](Wide bytes) { return int64_t(std::min<Wide>(bytes, INT64_MAX)); };
  const auto rounded = [](Wide bytes) { return (bytes + 31) / 32 * 32; };

  const Wide width = roiSize.width, height = roiSize.height;
  const Wide maskWidth = maskSize.width | 1, maskHeight = maskSize.height | 1;
  const int elementSize = type == kelType32f ? 4 : type == kelType16u || type == kelType16s ? 2 : 1;
  const int pixelSize = elementSize * channels;

  // Room for one row of results for each row of the mask, and for the largest part of the image whose border has to
  // be made before it is filtered: callers keep buffers of these sizes, and the engine does with them.
  const Wide ring = rounded(width * pixelSize) * maskHeight + rounded(maskWidth * pixelSize) + 16 * elementSize;
  const Wide allPixels = (width + maskWidth - 1) * (height + maskHeight - 1);
  const Wide edgePixels = std::max(3 * (maskHeight / 2) * (width + maskWidth - 1),  //
                                   3 * (maskWidth / 2) * (height + maskHeight - 1));
  const Wide made = maskWidth >= width || maskHeight >= height ? allPixels : edgePixels;
  return {reported((5 * maskWidth + 4) * maskHeight + 136), reported(ring + rounded(made * pixelSize) + 64)};
}

}  // namespace kel
