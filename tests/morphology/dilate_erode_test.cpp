/*
 * Holds the library's dilations and erosions against plainMorph, a plain reference, for bytes,
 * 16-bit integers and floats. The sweep counts its runs, and checkType turns that count into a
 * type with its number of channels; check then builds an image with just the surroundings that the
 * border flags promise, and runs both operations with 32-bit and with 64-bit sizes. A record has
 * to be initialised with the mask before any run, and then serves several runs. Later tests call
 * the library directly where the sweep does not look: second side flags, NaNs, and pieces of an
 * image against the whole.
 */
#include "kelcv.h"
#include "morphology/flat_reference.h"
#include "support/traps.h"

namespace kel::morphology {
namespace {

using test::Buffer;
using test::Image;
using test::Mask;

// What the library has for one type of image.
template <class T, class Value> struct Exports {
  int channels;
  KelDataKind type;
  KelResult (*getSize)(KelSize, KelSize, int*, int*);
  KelResult (*init)(KelSize, const uint8_t*, KelSize, KelMorphSpec*, uint8_t*);
  using Run = KelResult (*)(const T*, int, T*, int, KelSize, KelBorderKind, Value, const KelMorphSpec*, uint8_t*);
  using RunLarge = KelResult (*)(const T*, int64_t, T*, int64_t, KelSizeL, KelBorderKind, const T*,
                                 const KelMorphSpecL*, uint8_t*);
  // Value is a number for one channel and a pointer for three or four, while the 64-bit forms take
  // a pointer in either case. Both operations share their signatures, so check can choose between
  // them with a bool.
  Run dilate, erode;
  RunLarge dilateLarge, erodeLarge;
};

template <class T, class Value>
void check(const Exports<T, Value>& exports, const Mask& mask, KelSize size, KelBorderKind border, uint32_t seed) {
  const auto trace = testing::Message() << "type " << exports.type << ", channels " << exports.channels << ", "
                                        << size.width << " x " << size.height << ", border " << border << ", mask "
                                        << mask.size.width << " x " << mask.size.height
                                        << (mask.isFull() ? ", full" : "");
  SCOPED_TRACE(trace);
  // Sides in memory hold what the mask reaches and no more. One exception: mirrored in a single column, the first pixel
  // on the right is the first on the left.
  const auto [reachX, reachY] = mask.reach();
  const bool isMirrored = (border & 15) == kelBorderMirror;
  // A mask 4 wide reaches (4 - 1) / 2 = 1 column to the left. In the mirrored single column the
  // left side must hold reachX columns instead, because the right side is read from there; with
  // 128 set the right side has its own memory and the usual width is enough.
  const int left = isMirrored && size.width == 1 && !(border & 128) ? reachX : (mask.size.width - 1) / 2;
  const int top = isMirrored && size.height == 1 && !(border & 32) ? reachY : (mask.size.height - 1) / 2;
  const KelRect place{border & 64 ? left : 0, border & 16 ? top : 0, size.width, size.height};
  // Only sides whose flag is set get any memory, so the image ends where the border rule has to
  // take over.
  Image<T> image(place.x + size.width + (border & 128 ? reachX : 0), place.y + size.height + (border & 32 ? reachY : 0),
                 exports.channels, {.atStart = seed % 5 < 2});
  fillForMorphology(image, seed, isFreeInOrder(mask));
  const T* const source = image.at(place.x, place.y);
  const T value[] = {T(3), T(40), T(5), T(60)};
  int specSize, bufferSize;
  ASSERT_EQ(exports.getSize(size, mask.size, &specSize, &bufferSize), kelOk);
  const Buffer record(specSize), buffer(bufferSize, seed % 2 ? int(seed % 64) : -1);
  auto* const spec = record.as<KelMorphSpec>();
  ASSERT_EQ(exports.init(size, mask.bytes.data(), mask.size, spec, buffer.data()), kelOk);

  const KelSizeL large{size.width, size.height}, largeMask{mask.size.width, mask.size.height};
  // Whichever functions prepare it, a record serves both operations.
  const bool isForDilation = seed / 8 % 2;
  const auto getSpecSize = isForDilation ? keliDilateGetSpecSize_L : keliErodeGetSpecSize_L;
  const auto getBufferSize = isForDilation ? keliDilateGetBufferSize_L : keliErodeGetBufferSize_L;
  int64_t largeSpecSize, largeBufferSize;
  ASSERT_EQ(getSpecSize(large, largeMask, &largeSpecSize), kelOk);
  ASSERT_EQ(getBufferSize(large, largeMask, exports.type, exports.channels, &largeBufferSize), kelOk);
  const Buffer largeRecord(largeSpecSize), largeBuffer(largeBufferSize);
  auto* const largeSpec = largeRecord.as<KelMorphSpecL>();
  ASSERT_EQ((isForDilation ? keliDilateInit_L : keliErodeInit_L)(large, mask.bytes.data(), largeMask, largeSpec),
            kelOk);

  // Both operations share the image, the records and the buffers, so the erosion starts with
  // whatever the dilation has left in the buffers.
  for (const bool dilates : {true, false}) {
    Image<T> expected(size.width, size.height, exports.channels),
        out(size.width, size.height, exports.channels, {.gap = int(seed % 3 * sizeof(T))});
    // One answer for both interfaces. The reference reads the border value from the array, not
    // from the output.
    plainMorph(dilates, image, {place, border, value}, mask, expected);

    // The border value may lie where the results go.
    std::memcpy(out.at(), value, size_t(exports.channels) * sizeof(T));
    // A pointer makes the function read its border value from the very pixel it will write first;
    // a number is copied at the call.
    Value borderValue;
    if constexpr (std::is_pointer_v<Value>)
      borderValue = out.at();
    else
      borderValue = value[0];
    ASSERT_EQ((dilates ? exports.dilate : exports.erode)(source, image.step, out.at(), out.step, size, border,
                                                         borderValue, spec, buffer.data()),
              kelOk);
    ASSERT_TRUE(same(expected, out)) << (dilates ? "dilation" : "erosion");

    // Wipes the results of the first interface, so that a function which writes nothing cannot
    // pass with them. The border value has to be laid down after this, or it would be 77 too.
    out.fill([](int, int, int) { return 77; });
    std::memcpy(out.at(), value, size_t(exports.channels) * sizeof(T));
    const auto morph = dilates ? exports.dilateLarge : exports.erodeLarge;
    ASSERT_EQ(morph(source, image.step, out.at(), out.step, large, border, out.at(), largeSpec, largeBuffer.data()),
              kelOk);
    ASSERT_TRUE(same(expected, out)) << (dilates ? "large dilation" : "large erosion");
  }
}

// Lists the members of Exports from getSize to erodeLarge in their order. Dilation comes before
// erosion in both pairs; as their types are the same, the compiler would not notice them swapped.
#define EXPORTS(FORM)                                                                           \
  keliMorphologyBorderGetSize_##FORM, keliMorphologyBorderInit_##FORM, keliDilateBorder_##FORM, \
      keliErodeBorder_##FORM, keliDilate_##FORM##_L, keliErode_##FORM##_L

// Each type with each number of channels has a number.
void checkType(uint32_t type, const Mask& mask, KelSize size, int border, uint32_t seed) {
  // The sweep passes its run number both as type and as seed: run 19 gives 19 % 8 = 3, one channel
  // of uint16_t.
  switch (type % 8) {
    case 0:
      check<uint8_t, uint8_t>({1, kelType8u, EXPORTS(8u_C1R)}, mask, size, border, seed);
      break;
    case 1:
      check<uint8_t, const uint8_t*>({3, kelType8u, EXPORTS(8u_C3R)}, mask, size, border, seed);
      break;
    case 2:
      check<uint8_t, const uint8_t*>({4, kelType8u, EXPORTS(8u_C4R)}, mask, size, border, seed);
      break;
    case 3:
      check<uint16_t, uint16_t>({1, kelType16u, EXPORTS(16u_C1R)}, mask, size, border, seed);
      break;
    case 4:
      check<int16_t, int16_t>({1, kelType16s, EXPORTS(16s_C1R)}, mask, size, border, seed);
      break;
    case 5:
      check<float, float>({1, kelType32f, EXPORTS(32f_C1R)}, mask, size, border, seed);
      break;
    case 6:
      check<float, const float*>({3, kelType32f, EXPORTS(32f_C3R)}, mask, size, border, seed);
      break;
    case 7:
      check<float, const float*>({4, kelType32f, EXPORTS(32f_C4R)}, mask, size, border, seed);
      break;
  }
}

TEST(DilateErode, MatchTheDefinition) {
  const Mask masks[] = {{1, 1, 'F'},  {1, 1, 'E'},  {3, 3, 'E'}, {3, 3, 'F'},  {2, 2, 'F'},   {5, 1, 'F'},
                        {1, 5, 'F'},  {3, 3, 'C'},  {4, 2, 'S'}, {7, 7, 'D'},  {15, 15, 'F'}, {8, 16, 'F'},
                        {13, 9, 'F'}, {11, 4, 'S'}, {9, 9, 'S'}, {21, 3, 'F'}, {3, 21, 'F'},  {70, 5, 'S'},
                        {4, 3, 'Z'},  {11, 3, 'Z'}, {9, 1, 'F'}, {30, 1, 'F'}, {2, 2, 'S'}};
  const int widths[] = {1, 2, 3, 5, 8, 16, 17, 40, 51}, heights[] = {1, 2, 3, 5, 8, 37};
  const int kinds[] = {0, kelBorderReplicate, kelBorderMirror, kelBorderDefault, kelBorderConst};
  // Counts skipped runs too, so a run keeps its number, and with it its type, border and contents,
  // in sanitized builds.
  uint32_t run = 0;
  for (const Mask& mask : masks) {
    for (const int width : widths) {
      for (const int height : heights) {
        for (const int kind : kinds) {
          // Every size, border and type, but not each with each.
          ++run;
          // The sides change only once in eight runs, after the types have gone round, and the
          // factor 5, being odd, leads through all 16 patterns. Run 9 gives 9 / 8 * 5 % 16 = 5,
          // times 16 is 80: top and left lie in memory. Kind 0 has no rule for missing pixels, so
          // there all four sides do.
          const int border = kind ? kind | int(run / 8 * 5 % 16) * 16 : 240;
          const KelSize size{width, height};
          // Neither 3 nor 19 shares a factor with the 8 types or the 5 kinds, so skipping leaves
          // none of them out. Of 6210 runs 2070 remain, or 326 in sanitized builds.
          if (run % (test::kSanitized ? 19 : 3)) continue;
          checkType(run, mask, size, border, run);
          // A failed ASSERT in check returns from check alone; without this the loops would go on.
          if (HasFatalFailure()) return;
        }
      }
    }
  }
}

TEST(DilateErode, TakeBoxesOfEveryWidth) {  // narrow ones are compiled one by one
  for (int width = 2; width <= 17; ++width) {
    for (uint32_t type = 0; type < 8; ++type) {
      // With 61 columns even the widest box, 17, has places where it lies wholly inside the image,
      // besides those at the edges.
      checkType(type, {width, 2, 'F'}, {61, 3}, kelBorderReplicate, type);
      if (HasFatalFailure()) return;
    }
  }
}

// Mirrored on the right, a single column shows what lies in memory on its left; where both sides lie there, neither is
// mirrored.
TEST(DilateErode, MirrorBeyondTheOppositeSide) {
  const int border = kelBorderMirror | kelBorderInMemTop | kelBorderInMemLeft;
  for (const uint32_t seed : {1, 2, 3}) {
    // A single pixel with neither right nor bottom in memory: check then lays reachX columns on
    // the left and reachY rows on top, from which the mirrored sides are read.
    check<uint8_t, uint8_t>({1, kelType8u, EXPORTS(8u_C1R)}, {2, 2, 'F'}, {1, 1}, border, seed);
  }
  const int rows = kelBorderMirror | kelBorderInMemTop | kelBorderInMemBottom;
  const int columns = kelBorderMirror | kelBorderInMemLeft | kelBorderInMemRight;
  for (const uint32_t seed : {1, 2}) {
    // One row with both top and bottom in memory, so check leaves the usual (4 - 1) / 2 = 1 row
    // above it. The next line does the same with one column.
    check<float, float>({1, kelType32f, EXPORTS(32f_C1R)}, {1, 4, 'F'}, {1024, 1}, rows, seed);
    check<uint16_t, uint16_t>({1, kelType16u, EXPORTS(16u_C1R)}, {4, 1, 'F'}, {1, 10}, columns, seed);
  }
}

// Bits 8 to 11 of the border word say again which sides lie in memory.
TEST(DilateErode, ReadTheSecondSideFlags) {
  // The image is the last two pixels and the 9 lies just above it. With the top in memory, the
  // first result is the maximum of 9, 1 and 1; were the flag ignored, the 1 at the edge would be
  // repeated and the result would be 1.
  const uint8_t column[] = {9, 1, 1}, members[] = {1, 1, 1};
  uint8_t out[2];
  const Buffer record(1000), buffer(1000);
  auto* const spec = record.as<KelMorphSpec>();
  ASSERT_EQ(keliMorphologyBorderInit_8u_C1R({1, 2}, members, {1, 3}, spec, buffer.data()), kelOk);
  ASSERT_EQ(keliDilateBorder_8u_C1R(column + 1, 1, out, 1, {1, 2}, kelBorderReplicate | kelBorderInMemTop << 4, 0, spec,
                                    buffer.data()),
            kelOk);
  EXPECT_EQ(out[0], 9);
  EXPECT_EQ(out[1], 1);
}

TEST(DilateErode, TakeLargeMasks) {
  // With 71 and 150 rows these masks reach far beyond an image of 5 rows, so a single reflection
  // does not cover them.
  for (const Mask& mask : {Mask(67, 71, 'D'), Mask(5, 150, 'D')}) {
    check<uint8_t, const uint8_t*>({3, kelType8u, EXPORTS(8u_C3R)}, mask, {40, 5}, kelBorderMirror, 1);
    check<uint16_t, uint16_t>({1, kelType16u, EXPORTS(16u_C1R)}, mask, {5, 40}, kelBorderInMem, 2);
  }
  // More rows than are taken to the cache.
  check<float, float>({1, kelType32f, EXPORTS(32f_C1R)}, {3, 301, 'F'}, {5, 290}, kelBorderReplicate, 3);
  // Few members, further and further apart.
  Mask few(301, 5, 'E');
  // Sets the members 0, 253, 507, 762 and 1018, counted row by row through 301 columns. The
  // distances between them are 253 to 256, on both sides of the largest number a byte can hold.
  for (int place = 0, distance = 253; distance < 258; place += distance++) few.bytes[size_t(place)] = 1;
  check<uint8_t, uint8_t>({1, kelType8u, EXPORTS(8u_C1R)}, few, {310, 4}, kelBorderMirror, 4);
  // More columns than 16 bits can number.
  Mask mask(70001, 1, 'F');
  // The full mask has to come first, since the member is removed for good. 35000 is the middle one
  // of 70001, so the second mask is no longer a box.
  for (const int missing : {-1, 35000}) {
    if (missing >= 0) mask.bytes[size_t(missing)] = 0;
    check<uint8_t, uint8_t>({1, kelType8u, EXPORTS(8u_C1R)}, mask, {5, 2}, kelBorderReplicate, 1);
  }
}

// A piece of an image, with its surroundings in memory, becomes what it becomes as part of the whole.
TEST(DilateErode, PiecesFitTogetherAroundNaNs) {
  std::mt19937 random(1);
  for (const char shape : {'S', 'D', 'Z'}) {
    const Mask mask(5, 5, shape);
    const Buffer record(2000), buffer(20000);
    auto* const spec = record.as<KelMorphSpec>();
    // Made for the whole image of 30 x 16, the record serves the pieces of 30 x 8 as well.
    ASSERT_EQ(keliMorphologyBorderInit_32f_C1R({30, 16}, mask.bytes.data(), mask.size, spec, buffer.data()), kelOk);
    Image<float> image(30, 16), whole(30, 16), pieces(30, 16);
    // NaNs occur in the upper half alone, about one pixel in nine. The lower piece therefore meets
    // them only in rows 6 and 7, which it sees as surroundings in memory.
    image.fill([&](int, int y, int) { return y < 8 && random() % 9 == 0 ? NAN : float(random() % 1000); });
    ASSERT_EQ(keliDilateBorder_32f_C1R(image.at(), image.step, whole.at(), whole.step, {30, 16}, kelBorderReplicate, 0,
                                       spec, buffer.data()),
              kelOk);
    // The upper piece finds its bottom side in memory and the lower one its top side; at the outer
    // edges both repeat pixels as the whole does.
    for (const int y : {0, 8})
      ASSERT_EQ(keliDilateBorder_32f_C1R(image.at(0, y), image.step, pieces.at(0, y), pieces.step, {30, 8},
                                         kelBorderReplicate | (y ? kelBorderInMemTop : kelBorderInMemBottom), 0, spec,
                                         buffer.data()),
                kelOk);
    EXPECT_TRUE(test::same(whole, pieces)) << shape;
  }
}

// Rows with a NaN are compared in their order, so that none may be missed.
TEST(DilateErode, FindEachNaN) {
  const Mask mask(9, 1, 'F');
  const Buffer record(1000), buffer(10000);
  auto* const spec = record.as<KelMorphSpec>();
  ASSERT_EQ(keliMorphologyBorderInit_32f_C1R({13, 1}, mask.bytes.data(), mask.size, spec, buffer.data()), kelOk);
  // 12 is a multiple of four and 13 leaves one over, so a NaN is also tried in a last pixel that
  // fills no group of four.
  for (const int width : {12, 13}) {
    for (int place = 0; place < width; ++place) {
      Image<float> image(width, 1), out(width, 1), expected(width, 1);
      // The numbers fall from left to right, so without a NaN the first pixel under the mask would
      // be the maximum. The NaN then visits each place in turn.
      image.fill([=](int x, int, int) { return x == place ? NAN : float(-x); });
      ASSERT_EQ(keliDilateBorder_32f_C1R(image.at(), image.step, out.at(), out.step, image.size(), kelBorderReplicate,
                                         0, spec, buffer.data()),
                kelOk);
      test::plainMorph<float>(true, image, {{0, 0, width, 1}, kelBorderReplicate, nullptr}, mask, expected);
      EXPECT_TRUE(test::same(out, expected)) << place << " of " << width;
    }
  }
}

TEST(DilateErode, ComputeWithPixelsAlone) {
  // The mask has 9 rows and the image only 8, so every result also draws on repeated rows.
  const Mask mask(10, 9, 'F');
  Image<float> image(58, 8), out(58, 8);
  image.randomize(1);
  const Buffer record(1000), buffer(10000);
  auto* const spec = record.as<KelMorphSpec>();
  ASSERT_EQ(keliMorphologyBorderInit_32f_C1R({58, 8}, mask.bytes.data(), mask.size, spec, buffer.data()), kelOk);
  // Made after the image and the record, so that it is in force for the dilation but not for what
  // prepares it.
  const test::Traps traps;
  EXPECT_EQ(keliDilateBorder_32f_C1R(image.at(), image.step, out.at(), out.step, {58, 8}, kelBorderReplicate, 0, spec,
                                     buffer.data()),
            kelOk);
}

// What the 3 x 3 square finds beside a NaN is free, but it must be there.
TEST(DilateErode, FindNothingThatIsNotThere) {
  const Mask mask(3, 3, 'F');
  const Buffer record(1000), buffer(10000);
  auto* const spec = record.as<KelMorphSpec>();
  ASSERT_EQ(keliMorphologyBorderInit_32f_C1R({20, 4}, mask.bytes.data(), mask.size, spec, buffer.data()), kelOk);
  for (const int width : {1, 4, 13, 20}) {
    Image<float> image(width, 4), out(width, 4);
    // NaNs fill the first column and the last two, so near the right edge a mask can cover nothing
    // else. At column 19 of 20 it sees columns 18 and 19 and the repeated 19. With a width of 4
    // only column 1 holds a 5.
    image.fill([=](int x, int, int) { return x == 0 || x > width - 3 ? NAN : 5; });
    for (const auto run : {keliDilateBorder_32f_C1R, keliErodeBorder_32f_C1R}) {
      ASSERT_EQ(
          run(image.at(), image.step, out.at(), out.step, image.size(), kelBorderReplicate, 0, spec, buffer.data()),
          kelOk);
      // A maximum that starts from minus infinity and skips NaNs would leave that infinity where
      // the mask covers nothing else, and a minimum likewise plus infinity. Row 2 has image rows
      // on both sides.
      for (int x = 0; x < width; ++x) EXPECT_FALSE(std::isinf(out.get(x, 2))) << x << " of " << width;
    }
  }
}

}  // namespace
}  // namespace kel::morphology
