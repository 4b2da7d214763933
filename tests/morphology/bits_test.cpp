/*
 * Checks dilation and erosion of packed one-bit images against their definition, evaluated a pixel
 * at a time on an unpacked copy. `check` builds an image and a mask, prepares the library's record
 * and buffer, and compares both operations byte for byte with what `plainMorph` expects. Two tests
 * feed it shapes, one broad and one for wide rows with small full masks. The others pin the sizes
 * callers allocate by and the order in which bad arguments are found.
 */
#include <algorithm>
#include <vector>

#include "kelcv.h"
#include "morphology/bit_image.h"
#include "morphology/bit_mask.h"
#include "support/border.h"

namespace kel::morphology {
namespace {

using test::BitImage;
using test::Image;

// `border` holds a kind together with the bits for sides that lie in memory. The offsets count
// bits and may exceed 7, so pixels need not start in the first byte.
struct Case {
  KelSize size, mask;
  KelBorderKind border;
  int sourceOffset, destinationOffset;
};

// Of four pixels of the mask, about `density` are members.
std::vector<uint8_t> makeMask(KelSize size, int density, uint32_t seed) {
  std::mt19937 random(seed);
  std::vector<uint8_t> mask(size_t(size.width * size.height));
  // Members get any value from 1 to 255, since every nonzero byte counts. Density 4 makes all of
  // them members, while a low density can leave a small mask empty.
  for (auto& member : mask) member = int(random() % 4) < density ? uint8_t(1 + random() % 255) : 0;
  return mask;
}

// By definition: is there a set pixel under a member of the mask, are all of them set?
bool plainMorph(bool dilates, const Image<uint8_t>& image, KelRect region, KelBorderKind border, uint8_t value,
                const std::vector<uint8_t>& mask, KelSize maskSize, int x, int y) {
  const int ax = (maskSize.width - 1) / 2, ay = (maskSize.height - 1) / 2;
  // The default border must not decide anything, so it becomes a constant one of clear pixels for
  // dilation and set pixels for erosion. Adding the difference of the kinds keeps the side bits.
  if ((border & 15) == kelBorderDefault) {
    border += kelBorderConst - kelBorderDefault;
    value = !dilates;
  }
  for (int v = 0; v < maskSize.height; ++v) {
    for (int u = 0; u < maskSize.width; ++u) {
      if (!mask[size_t(v * maskSize.width + u)]) continue;
      const bool seen = borderedPixel(image, region, border, &value, x + u - ax, y + v - ay) != 0;
      // One set pixel settles a dilation and one clear pixel an erosion, so the search ends there.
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
  // `image` has extra pixels only on sides that lie in memory, so the region starts further in
  // there.
  const KelRect region{c.border & 64 ? ax : 0, c.border & 16 ? ay : 0, width, height};
  std::mt19937 random(seed);
  Image<uint8_t> image(region.x + width + (c.border & 128 ? c.mask.width - 1 - ax : 0),
                       region.y + height + (c.border & 32 ? c.mask.height - 1 - ay : 0));
  const uint32_t rarity = 2 + random() % 20, common = random() % 2;
  // One pixel in `rarity` differs from the rest, and `common` says whether the rest are set. With
  // one background only, dilation or erosion would often give a plain image that proves little.
  image.fill([&](int, int, int) { return (random() % rarity == 0) != (common != 0); });
  BitImage source(image.width, image.height, c.sourceOffset);
  source.fill([&](int x, int y) { return image.get(x, y) != 0; });
  // The left margin is skipped through the bit offset and not by moving the pointer, as it need
  // not be a whole number of bytes. The neighbours on the left are then at lower bits.
  const int offset = c.sourceOffset + region.x;
  const uint8_t* const first = source.data() + source.step * region.y;
  // 2 has to count as a set border pixel just as 1 would.
  const uint8_t value = random() % 2 ? 2 : 0;

  const std::vector<uint8_t> mask = makeMask(c.mask, density, seed);
  const bool empty = std::all_of(mask.begin(), mask.end(), [](uint8_t member) { return member == 0; });
  int specSize = 0, bufferSize = 0;
  ASSERT_EQ(keliMorphologyBorderGetSize_1u_C1R(c.size, c.mask, &specSize, &bufferSize), kelOk);
  const test::Buffer record(specSize), buffer(bufferSize);
  auto* const spec = record.as<KelMorphBitSpec>();
  const KelSize largest{4000, 4000};  // records serve smaller regions too
  ASSERT_EQ(keliMorphologyBorderInit_1u_C1R(largest, mask.data(), c.mask, spec, buffer.data()), kelOk);
  const KelMorphSpecL wideSpec{nullptr, spec};

  for (const bool dilates : {true, false}) {
    BitImage expected(width, height, c.destinationOffset), out(width, height, c.destinationOffset);
    expected.fill([&](int x, int y) {
      // A mask without members leaves the image as it is. `plainMorph` would instead give all
      // clear for dilation and all set for erosion.
      return empty ? image.get(region.x + x, region.y + y) != 0
                   : plainMorph(dilates, image, region, c.border, value, mask, c.mask, x, y);
    });
    // Odd seeds take the 32-bit functions, with the border value itself, and even ones the `_L`
    // functions, with a pointer to it.
    if (seed % 2) {
      const auto run = dilates ? keliDilateBorder_1u_C1R : keliErodeBorder_1u_C1R;
      ASSERT_EQ(run(first, source.step, offset, out.data(), out.step, out.offset, c.size, c.border, value, spec,
                    buffer.data()),
                kelOk);
    } else {
      const auto run = dilates ? keliDilate_1u_C1R_L : keliErode_1u_C1R_L;
      ASSERT_EQ(run(first, source.step, offset, out.data(), out.step, out.offset, {width, height}, c.border, &value,
                    &wideSpec, buffer.data()),
                kelOk);
    }
    // `expected` and `out` are created alike, so they match only if the library leaves the bits
    // around the pixels as they were.
    ASSERT_TRUE(out.same(expected)) << (dilates ? "dilation" : "erosion");
  }
}

TEST(Bits, MatchTheDefinition) {
  const KelSize masks[] = {{1, 1},  {3, 3},  {2, 2},  {5, 1},   {1, 4},  {9, 2},
                           {17, 5}, {70, 3}, {3, 20}, {130, 2}, {230, 1}};
  // Widths lie at and around whole bytes and 64-bit words, and the widest mask, 230, exceeds all
  // of them.
  const int widths[] = {1, 2, 7, 8, 9, 31, 64, 65, 130, 200}, heights[] = {1, 2, 3, 7, 40};
  const int kinds[] = {kelBorderReplicate, kelBorderDefault, kelBorderConst, 0};
  std::mt19937 random(1);
  uint32_t run = 0;
  for (const KelSize mask : masks) {
    for (const int width : widths) {
      for (const int height : heights) {
        for (const int kind : kinds) {
          // Sanitized builds take every seventh case. As 7 is odd, the seeds still alternate
          // between the two sets of functions.
          if (++run % (test::kSanitized ? 7 : 1)) continue;
          const int sides = kind == 0 ? 240 : int(random() % 16) * 16, density = int(random() % 4) + 1;
          check({{width, height}, mask, kind | sides, int(random() % 19), int(random() % 17)}, density, run);
          // An ASSERT in `check` only leaves `check`, so the loops have to be stopped here.
          if (HasFatalFailure()) return;
        }
      }
    }
  }
}

// Masks of up to 3 x 3 members have a way of their own through wide rows whose pixels lie at the same bits.
TEST(Bits, MatchTheDefinitionInWideRows) {
  std::mt19937 random(1);
  uint32_t run = 0;
  // Goes through all widths from 128 to 264, then in steps of 17 to 400.
  for (int width = 128; width <= 400; width += width < 264 ? 1 : 17) {
    for (const int kind : {+kelBorderReplicate, +kelBorderDefault, +kelBorderConst}) {
      const KelSize mask{int(random() % 3) + 1, int(random() % 3) + 1};
      const int offset = int(random() % 8), sides = int(random() % 16) * 16;
      // Offsets 8 apart put source and destination pixels at the same bits of different bytes.
      // Density 4 fills the mask.
      check({{width, 4}, mask, kind | sides, offset, offset + 8}, 4, ++run);
      if (HasFatalFailure()) return;
    }
  }
}

TEST(Bits, SizesAreWhatCallersKeep) {
  const struct {
    KelSize region, mask;
    int spec, buffer;
  } cases[] = {{{64, 64}, {3, 3}, 192, 1648},
               {{8, 8}, {1, 1}, 192, 288},
               {{16, 16}, {4, 4}, 192, 1256},
               {{640, 480}, {7, 7}, 336, 36304},
               {{1920, 1080}, {1, 1200}, 3744, 18470416}};
  for (const auto& c : cases) {
    int spec = 0, buffer = 0;
    EXPECT_EQ(keliMorphologyBorderGetSize_1u_C1R(c.region, c.mask, &spec, &buffer), kelOk);
    EXPECT_EQ(spec, c.spec);
    EXPECT_EQ(buffer, c.buffer);
  }
  int spec = 7, buffer = 7;
  // Even a single bit for each pixel of 30000 rows of 2^20 would take 3932160000 bytes, more than
  // an int can report.
  for (const KelSize mask : {KelSize{1, 30000}, {40000, 40000}, {INT32_MAX, INT32_MAX}}) {
    EXPECT_EQ(keliMorphologyBorderGetSize_1u_C1R({1 << 20, 1}, mask, &spec, &buffer), kelErrSizeTooLarge);
  }
  EXPECT_EQ(keliMorphologyBorderGetSize_1u_C1R({8, 8}, {3, 0}, &spec, &buffer), kelErrSize);
  EXPECT_EQ(keliMorphologyBorderGetSize_1u_C1R({8, 8}, {3, 0}, &spec, nullptr), kelErrNullPtr);
  // None of the refused queries may have touched the results.
  EXPECT_EQ(spec, 7);
  EXPECT_EQ(buffer, 7);

  ByteCount size = 7;
  // Cut to 32 bits this mask width would be 3 and pass, so it has to be checked at its full width.
  EXPECT_EQ(MorphBitBufferSize_L({8, 8}, {(int64_t(1) << 32) + 3, 3}, &size), kelErrSize);
  EXPECT_EQ(int(size), 7);
  EXPECT_EQ(MorphBitBufferSize_L({64, 64}, {3, 3}, &size), kelOk);
  EXPECT_EQ(int(size), 1648);
}

TEST(Bits, SizesOfRowsOfAnyType) {
  // `rows` comes after the mask's height. Signed and unsigned 16-bit rows need the same size.
  const struct {
    int width, maskHeight, rows;
    KelDataKind type;
    int channels;
    uint32_t size;
  } cases[] = {{64, 3, 3, kelType8u, 1, 1120},
               {10, 2, 4, kelType16u, 3, 948},
               {10, 2, 4, kelType16s, 3, 948},
               {7, 3, 1, kelType32f, 4, 736},
               {10, 1, 1, kelType64f, 1, 164}};
  for (const auto& c : cases)
    EXPECT_EQ(MorphBitRowBufferSize(c.width, {5, c.maskHeight}, c.rows, c.type, c.channels), c.size);
}

TEST(Bits, RefuseWhatTheyCannotDo) {
  BitImage source(20, 3), out(20, 3);
  const uint8_t member = 1, value = 1;
  const test::Buffer record(192), buffer(400);
  auto* const spec = record.as<KelMorphBitSpec>();
  EXPECT_EQ(keliMorphologyBorderInit_1u_C1R({20, 3}, &member, {1, 1}, spec, nullptr), kelErrNullPtr);
  EXPECT_EQ(keliMorphologyBorderInit_1u_C1R({20, 3}, &member, {1, 0}, spec, buffer.data()), kelErrSize);
  ASSERT_EQ(keliMorphologyBorderInit_1u_C1R({20, 3}, &member, {1, 1}, spec, buffer.data()), kelOk);
  const KelMorphSpecL wideSpec{nullptr, spec};

  // The defaults make an accepted call: 20 pixels fit the 3 bytes of a step. Each case below
  // changes only what it names.
  struct Arguments {
    int sourceOffset = 0, offset = 0;
    KelSizeL size{20, 3};
    int sourceStep = 3, step = 3, border = kelBorderConst;
    bool inPlace = false, hasSpec = true;
  };
  const struct {
    KelResult expected;
    Arguments arguments;
  } cases[] = {{kelOk, {}},
               {kelErrNullPtr, {.sourceOffset = -1, .hasSpec = false}},
               {kelErrSize, {.sourceOffset = -1, .step = 2}},
               {kelErrSize, {.offset = -1, .step = 2}},
               {kelErrSize, {.size = {0, 3}, .step = 0}},
               {kelErrSize, {.size = {20, 0}, .step = 0}},
               {kelErrStep, {.sourceStep = 2, .border = 3}},
               {kelErrStep, {.step = 2, .border = 3}},
               {kelErrStep, {.size = {INT32_MAX, 3}}},
               {kelErrBorder, {.border = kelBorderMirror, .inPlace = true}},
               {kelErrBorder, {.border = kelBorderMirror | kelBorderInMemTop}},
               {kelErrBorder, {.border = 0xF2}},
               {kelErrBorder, {.border = 4096 + 1}},
               {kelErrBorder, {.border = -10}},
               {kelOk, {.border = 0x106}},
               {kelErrInPlace, {.offset = 3, .inPlace = true}}};
  for (const auto& c : cases) {
    const Arguments& a = c.arguments;
    uint8_t* const to = a.inPlace ? source.data() : out.data();
    const KelSize size{int(a.size.width), int(a.size.height)};
    for (const auto run : {keliDilateBorder_1u_C1R, keliErodeBorder_1u_C1R}) {
      EXPECT_EQ(run(source.data(), a.sourceStep, a.sourceOffset, to, a.step, a.offset, size, a.border, value,
                    a.hasSpec ? spec : nullptr, buffer.data()),
                c.expected)
          << "case " << &c - cases;
    }
    for (const auto run : {keliDilate_1u_C1R_L, keliErode_1u_C1R_L}) {
      EXPECT_EQ(run(source.data(), a.sourceStep, a.sourceOffset, to, a.step, a.offset, a.size, a.border, &value,
                    a.hasSpec ? &wideSpec : nullptr, buffer.data()),
                c.expected)
          << "case " << &c - cases;
    }
  }

  // Without a border value, which only one kind of border needs.
  const auto run = [&](auto morph, uint8_t* to, KelSizeL size, int border) {
    return morph(source.data(), 3, 0, to, 3, 0, size, border, nullptr, &wideSpec, buffer.data());
  };
  for (const auto morph : {keliDilate_1u_C1R_L, keliErode_1u_C1R_L}) {
    EXPECT_EQ(run(morph, out.data(), {20, 3}, kelBorderConst), kelErrNullPtr);
    EXPECT_EQ(run(morph, out.data(), {20, 3}, kelBorderDefault), kelOk);
    // A width of 2^31 is refused before the step, far too small for it, and the mirrored border
    // are looked at.
    EXPECT_EQ(run(morph, out.data(), {int64_t(1) << 31, 3}, kelBorderMirror), kelErrSizeTooLarge);
  }
  // With both faults present the two operations answer differently: dilation reports the shared
  // image first, erosion the missing border value.
  EXPECT_EQ(run(keliDilate_1u_C1R_L, source.data(), {20, 3}, kelBorderConst), kelErrInPlace);
  EXPECT_EQ(run(keliErode_1u_C1R_L, source.data(), {20, 3}, kelBorderConst), kelErrNullPtr);
}

}  // namespace
}  // namespace kel::morphology
