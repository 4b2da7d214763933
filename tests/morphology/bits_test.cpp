#include "morphology/bits.h"

#include <algorithm>
#include <vector>

#include "kelcv.h"
#include "morphology/bit_image.h"
#include "support/border.h"

namespace kel {
namespace {

using test::BitImage;
using test::Image;

struct Case {
  KelSize size, mask;
  KelBorderKind border;
  int sourceOffset, destinationOffset;
};

// Of four pixels of the mask, about `density` are members.
std::vector<uint8_t> makeMask(KelSize size, int density, uint32_t seed) {
  std::mt19937 random(seed);
  std::vector<uint8_t> mask(size_t(size.width * size.height));
  for (auto& member : mask) member = int(random() % 4) < density ? uint8_t(1 + random() % 255) : 0;
  return mask;
}

// By definition: is there a set pixel under a member of the mask, are all of them set?
bool plainMorph(bool dilates, const Image<uint8_t>& image, KelRect region, KelBorderKind border, uint8_t value,
                const std::vector<uint8_t>& mask, KelSize maskSize, int x, int y) {
  const int ax = (maskSize.width - 1) / 2, ay = (maskSize.height - 1) / 2;
  if ((border & 15) == kelBorderDefault) {
    border += kelBorderConst - kelBorderDefault;
    value = !dilates;
  }
  for (int v = 0; v < maskSize.height; ++v) {
    for (int u = 0; u < maskSize.width; ++u) {
      if (!mask[size_t(v * maskSize.width + u)]) continue;
      const bool seen = borderedPixel(image, region, border, &value, x + u - ax, y + v - ay) != 0;
      if (seen == dilates) return dilates;
    }
  }
  return !dilates;
}

void check(const Case& c, int density, uint32_t seed) {
  const auto [width, height] = c.size;
  const auto trace = testing::Message() << width << " x " << height << ", mask " << c.mask.width << " x "
                                        << c.mask.height << ", density " << density << ", border " << c.border
                                        << ", offsets " << c.sourceOffset << ", " << c.destinationOffset;
  SCOPED_TRACE(trace);

  // As many pixels around the region as the mask reaches, on the sides that lie in memory.
  const int ax = (c.mask.width - 1) / 2, ay = (c.mask.height - 1) / 2;
  const KelRect region{c.border & 64 ? ax : 0, c.border & 16 ? ay : 0, width, height};
  std::mt19937 random(seed);
  Image<uint8_t> image(region.x + width + (c.border & 128 ? c.mask.width - 1 - ax : 0),
                       region.y + height + (c.border & 32 ? c.mask.height - 1 - ay : 0));
  const uint32_t rarity = 2 + random() % 20, common = random() % 2;
  image.fill([&](int, int, int) { return (random() % rarity == 0) != (common != 0); });
  BitImage source(image.width, image.height, c.sourceOffset);
  source.fill([&](int x, int y) { return image.get(x, y) != 0; });
  const int offset = c.sourceOffset + region.x;
  const uint8_t* const first = source.data() + source.step * region.y;
  const uint8_t value = random() % 2 ? 2 : 0;

  const std::vector<uint8_t> mask = makeMask(c.mask, density, seed);
  const bool empty = std::all_of(mask.begin(), mask.end(), [](uint8_t member) { return member == 0; });
  int specSize = 0, bufferSize = 0;
  ASSERT_EQ(kelOk, keliMorphologyBorderGetSize_1u_C1R(c.size, c.mask, &specSize, &bufferSize));
  const test::Buffer record(specSize), buffer(bufferSize);
  auto* const spec = record.as<KelMorphBitSpec>();
  ASSERT_EQ(kelOk, keliMorphologyBorderInit_1u_C1R(c.size, mask.data(), c.mask, spec, buffer.data()));

  for (const bool dilates : {true, false}) {
    BitImage expected(width, height, c.destinationOffset), out(width, height, c.destinationOffset);
    expected.fill([&](int x, int y) {
      return empty ? image.get(region.x + x, region.y + y) != 0
                   : plainMorph(dilates, image, region, c.border, value, mask, c.mask, x, y);
    });
    const auto run = dilates ? keliDilateBorder_1u_C1R : keliErodeBorder_1u_C1R;
    ASSERT_EQ(kelOk, run(first, source.step, offset, out.data(), out.step, out.offset, c.size, c.border, value, spec,
                         buffer.data()));
    ASSERT_TRUE(out.same(expected)) << (dilates ? "dilation" : "erosion");
  }
}

TEST(Bits, MatchTheDefinition) {
  const KelSize masks[] = {{1, 1}, {3, 3}, {2, 2}, {5, 1}, {1, 4}, {9, 2}, {17, 5}, {70, 3}, {3, 20}, {130, 2}};
  const int widths[] = {1, 2, 7, 8, 9, 31, 64, 65, 130, 200}, heights[] = {1, 2, 3, 7, 40};
  const int kinds[] = {kelBorderReplicate, kelBorderDefault, kelBorderConst, 0};
  uint32_t run = 0;
  for (const KelSize mask : masks) {
    for (const int width : widths) {
      for (const int height : heights) {
        for (const int kind : kinds) {
          for (int density = 1; density <= 4; ++density) {
            if (++run % (test::kSanitized ? 17 : 1)) continue;
            const int sides = kind == 0 ? 240 : int(run * 7 % 16) * 16;
            check({{width, height}, mask, kind | sides, int(run * 5 % 19), int(run * 3 % 17)}, density, run);
            if (HasFatalFailure()) return;
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace kel
