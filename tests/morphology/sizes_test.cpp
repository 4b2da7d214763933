// Memory that callers prepare, and what functions refuse.
#include "kelcv.h"
#include "morphology/flat_reference.h"
#include "morphology/mask.h"

namespace kel::morphology {
namespace {

using test::Buffer;
using test::Image;
using test::Mask;

// The sizes are compared exactly, not as lower bounds: a change in how a record or a buffer is
// laid out fails here even if everything still fits.
TEST(Sizes, AreWhatCallersKeep) {
  const struct {
    // Type and channels are part of the function's name, so a pointer to it is enough to choose
    // them. The results are the bytes of the record and of the work buffer.
    KelResult (*getSize)(KelSize, KelSize, int*, int*);
    KelSize image, mask;
    int spec, buffer;
  } cases[] = {{keliMorphologyBorderGetSize_8u_C1R, {64, 48}, {3, 3}, 193, 528},
               {keliMorphologyBorderGetSize_8u_C1R, {64, 48}, {4, 4}, 281, 848},
               {keliMorphologyBorderGetSize_8u_C3R, {640, 480}, {4, 4}, 281, 21328},
               {keliMorphologyBorderGetSize_16u_C1R, {64, 48}, {1, 1}, 145, 256},
               {keliMorphologyBorderGetSize_32f_C3R, {10, 10}, {11, 3}, 313, 3552},
               {keliMorphAdvGetSize_8u_C1R, {64, 64}, {3, 3}, 459, 7392},
               {keliMorphAdvGetSize_8u_C1R, {64, 64}, {4, 4}, 651, 8224},
               {keliMorphAdvGetSize_32f_C3R, {64, 64}, {3, 3}, 459, 62592},
               {keliMorphAdvGetSize_1u_C1R, {64, 64}, {3, 3}, 457, 9632}};
  for (const auto& c : cases) {
    int spec = 0, buffer = 0;
    EXPECT_EQ(c.getSize(c.image, c.mask, &spec, &buffer), kelOk);
    EXPECT_EQ(spec, c.spec);
    EXPECT_EQ(buffer, c.buffer);
  }
  // The functions for large images take type and channels as arguments and give 64-bit sizes.
  int64_t size = 0;
  EXPECT_EQ(keliMorphGetSpecSize_L({64, 64}, {3, 3}, kelType16s, 4, &size), kelOk);
  EXPECT_EQ(size, 4027);
  EXPECT_EQ(keliMorphGetBufferSize_L({64, 64}, {3, 3}, kelType8u, 1, &size), kelOk);
  EXPECT_EQ(size, 10016);
  EXPECT_EQ(keliMorphGetBufferSize_L({64, 64}, {3, 3}, kelType32f, 1, &size), kelOk);
  EXPECT_EQ(size, 23360);
}

// With a high mask, twice the work buffer of an image of bits would have no room.
TEST(Sizes, AreNoMoreThanNeededWhereTheUsualOnesDontFit) {
  const KelSize size{1920, 3}, maskSize{1, 900};
  const std::vector<uint8_t> members(900, 1);
  int specSize, bufferSize;
  ASSERT_EQ(keliMorphAdvGetSize_1u_C1R(size, maskSize, &specSize, &bufferSize), kelOk);
  const Buffer record(specSize), buffer(bufferSize);
  auto* const spec = record.as<KelMorphAdvSpec>();
  ASSERT_EQ(keliMorphAdvInit_1u_C1R(size, members.data(), maskSize, spec, buffer.data()), kelOk);
  uint8_t image[3][240] = {}, column[3][240] = {};
  // One bit is set in the middle row. The mask is 900 high, so dilation carries it into all three
  // rows, and erosion keeps it there because the rows beyond the image repeat the edges. The
  // result is the column, written over the source.
  image[1][239] = column[0][239] = column[1][239] = column[2][239] = 128;
  ASSERT_EQ(
      keliMorphCloseBorder_1u_C1R(image[0], 240, 0, image[0], 240, 0, size, kelBorderReplicate, 0, spec, buffer.data()),
      kelOk);
  EXPECT_EQ(std::memcmp(image, column, sizeof image), 0);
}

// Refused calls must leave the 7 in `size`. Those with two faults show the order: the image's size
// comes before the mask's, the mask's before the channels, and the channels before the type.
TEST(Sizes, OfBuffersForImagesWithTheirBorders) {
  const struct {
    KelSize image, mask;
    KelDataKind type;
    int channels;
    KelResult result;
    uint32_t size;
  } cases[] = {{{10, 1}, {3, 3}, kelType8u, 1, kelOk, 224},        {{64, 48}, {4, 4}, kelType16u, 3, kelOk, 3616},
               {{10, 10}, {3, 3}, kelType32f, 1, kelOk, 480},      {{10, 0}, {3, 0}, kelType8u, 1, kelErrSize, 7},
               {{10, 1}, {3, 0}, kelType8u, 2, kelErrMaskSize, 7}, {{10, 1}, {3, 3}, kelType1u, 2, kelErrChannels, 7},
               {{10, 1}, {3, 3}, kelType1u, 1, kelErrDataType, 7}};
  for (const auto& c : cases) {
    uint32_t size = 7;
    EXPECT_EQ(MorphBorderedBufferSize(c.image, c.mask, c.type, c.channels, &size), c.result);
    EXPECT_EQ(size, c.size);
  }
}

TEST(Sizes, ThatDontFitAreRefused) {
  // Stay -1 to the end, as a refused call writes neither of them.
  int spec = -1, buffer = -1;
  EXPECT_EQ(keliMorphologyBorderGetSize_32f_C4R({1 << 20, 1 << 20}, {999, 999}, &spec, &buffer), kelErrSizeTooLarge);
  EXPECT_EQ(keliMorphologyBorderGetSize_8u_C1R({INT32_MAX, INT32_MAX}, {INT32_MAX, 1}, &spec, &buffer),
            kelErrSizeTooLarge);
  // 46400 * 46400 is 2152960000, just above the 2147483647 that an int holds.
  EXPECT_EQ(keliMorphAdvGetSize_8u_C1R({46400, 46400}, {3, 3}, &spec, &buffer), kelErrSizeTooLarge);
  // At eight pixels to a byte this is still 2450000000 bytes.
  EXPECT_EQ(keliMorphAdvGetSize_1u_C1R({140000, 140000}, {3, 3}, &spec, &buffer), kelErrSizeTooLarge);
  EXPECT_EQ(spec, -1);
  EXPECT_EQ(buffer, -1);

  int64_t size = -1;
  const int64_t huge = int64_t(1) << 32;
  // Cut to 32 bits, `huge` would be 0. The side that is too long is reported before the one that
  // is empty, while a mask with such a side gets kelErrSize.
  EXPECT_EQ(keliErodeGetBufferSize_L({huge, 0}, {3, 3}, kelType8u, 1, &size), kelErrSizeTooLarge);
  EXPECT_EQ(keliErodeGetBufferSize_L({9, 9}, {huge, 1}, kelType8u, 1, &size), kelErrSize);
  // huge + 3 would be cut to 3, a mask that is quite usual, so it has to be checked before it is
  // narrowed.
  EXPECT_EQ(keliErodeGetSpecSize_L({9, 9}, {1, huge + 3}, &size), kelErrSize);
  EXPECT_EQ(keliMorphGetBufferSize_L({9, 9}, {huge + 3, 1}, kelType8u, 1, &size), kelErrSize);
  EXPECT_EQ(keliMorphGetSpecSize_L({INT32_MAX - 2, 9}, {3, 3}, kelType8u, 1, &size), kelErrSizeTooLarge);
  EXPECT_EQ(keliErodeGetBufferSize_L({INT32_MAX, INT32_MAX}, {INT32_MAX, 3}, kelType32f, 4, &size), kelErrSizeTooLarge);
  EXPECT_EQ(keliErodeGetBufferSize_L({9, 9}, {INT32_MAX, INT32_MAX}, kelType1u, 1, &size), kelErrSizeTooLarge);
  EXPECT_EQ(size, -1);
  // The size is judged before the pointers, which are both null here.
  EXPECT_EQ(keliMorphInit_L({huge, 1}, nullptr, {3, 3}, kelType8u, 1, nullptr), kelErrSizeTooLarge);
}

// A buffer for a region also serves all smaller ones.
TEST(Sizes, AreEnoughForSmallerRegions) {
  const Mask masks[] = {{3, 3, 'F'}, {1, 2, 'F'}, {5, 5, 'S'}, {9, 3, 'F'}, {3, 9, 'F'}};
  for (const Mask& mask : masks) {
    // The long and the flat region hold equally many pixels but need different room for rows and
    // columns, so a size that rests on the area alone wouldn't do.
    for (const KelSize size : {KelSize{4, 64}, {64, 4}, {10, 10}}) {
      int specSize, bufferSize;
      ASSERT_EQ(keliMorphAdvGetSize_32f_C1R(size, mask.size, &specSize, &bufferSize), kelOk);
      const Buffer record(specSize), buffer(bufferSize);
      auto* const spec = record.as<KelMorphAdvSpec>();
      ASSERT_EQ(keliMorphAdvInit_32f_C1R(size, mask.bytes.data(), mask.size, spec, buffer.data()), kelOk);
      const Image<float> image(size.width, size.height), out(size.width, size.height);
      // Record and buffer are made once for the largest region and then serve every width and
      // height up to it. The steps stay those of the whole image. Only the results of the calls
      // are looked at, not the pixels.
      for (int width = 1; width <= size.width; ++width) {
        for (int height = 1; height <= size.height; ++height) {
          ASSERT_EQ(keliMorphOpenBorder_32f_C1R(image.at(), image.step, out.at(), out.step, {width, height},
                                                kelBorderReplicate, 0, spec, buffer.data()),
                    kelOk);
        }
      }
    }
  }
}

// A call in which everything is wrong at first, and the faults in the order in which they are reported.
struct Call {
  // A constant border without a value is a fault of its own. `destination` is the one pointer that
  // is never missing: `expectInOrder` sets it.
  const float *source = nullptr, *value = nullptr;
  float* destination;
  int64_t width = 0, sourceStep = 1, step = 1;
  int border = kelBorderConst;
};
// `reported` is what the call returns while the fault is there. `mend` removes it, and may put in
// one that is reported later.
struct Fault {
  KelResult reported;
  void (*mend)(Call&);
};
// Outside the tests, because the lambdas in `Fault` become plain function pointers and so can't
// capture anything. Six floats are two pixels of three channels.
float source[6], destination[6];

// Calls before each mending, so every fault has to be the first one reported at its turn, and
// expects success when all are mended. The faults build on one another: leaving one out or moving
// it changes what the next call sees.
template <class Run> void expectInOrder(std::initializer_list<Fault> faults, Run run) {
  Call call{.destination = destination};
  int number = 0;
  for (const Fault& fault : faults) {
    EXPECT_EQ(run(call), fault.reported) << "fault " << number;
    fault.mend(call);
    ++number;
  }
  EXPECT_EQ(run(call), kelOk);
}

TEST(Refusals, ComeInOrder) {
  const uint8_t members[] = {1, 1, 1};
  const Buffer record(2000), largeRecord(20000), pair(2000), largePair(40000), buffer(20000);
  auto* const spec = record.as<KelMorphSpec>();
  auto* const largeSpec = largeRecord.as<KelMorphSpecL>();
  auto* const largeMasks = largePair.as<KelMorphAdvSpecL>();
  // The records are made for two pixels in a row, the width to which the calls are finally mended.
  ASSERT_EQ(keliMorphologyBorderInit_32f_C3R({2, 1}, members, {3, 1}, spec, buffer.data()), kelOk);
  ASSERT_EQ(keliErodeInit_L({2, 1}, members, {3, 1}, largeSpec), kelOk);
  ASSERT_EQ(keliMorphInit_L({2, 1}, members, {3, 1}, kelType32f, 3, largeMasks), kelOk);

  const Fault noSource{kelErrNullPtr, [](Call& c) { c.source = destination; }};
  // Gives the value and at once puts in border 2, which `badBorder` finds later.
  const Fault noValue{kelErrNullPtr, [](Call& c) { c.value = source, c.border = 2; }};
  // The width goes from nothing to 2^31, one more than an int holds, for `large` to find.
  const Fault empty{kelErrSize, [](Call& c) { c.width = int64_t(1) << 31; }};
  const Fault large{kelErrSizeTooLarge, [](Call& c) { c.width = 2; }};
  // Two pixels of three floats need 24 bytes. 25 are enough, but no multiple of 4, which leads to
  // `splitSteps`.
  const Fault shortSteps{kelErrStep, [](Call& c) { c.step = c.sourceStep = 25; }};
  // 2^31 is a multiple of 4 and long enough, so it passes the checks of steps so far and is
  // refused only for being beyond int. `mendStep` ends that.
  const Fault splitSteps{kelErrStepMultiple, [](Call& c) { c.step = 24, c.sourceStep = INT32_MAX + int64_t(1); }};
  const Fault badBorder{kelErrBorder, [](Call& c) { c.border = kelBorderConst; }};
  const Fault inPlace{kelErrInPlace, [](Call& c) { c.source = source; }};
  const auto mendStep = [](Call& c) { c.sourceStep = 24; };

  expectInOrder({noSource,
                 noValue,
                 {kelErrSize, [](Call& c) { c.width = 2; }},
                 shortSteps,
                 {kelErrStepMultiple, [](Call& c) { c.step = c.sourceStep = 24; }},
                 badBorder,
                 inPlace},
                [&](const Call& c) {
                  // Width and steps are ints here, so the faults beyond int can't be put to this
                  // function, and the list mends width and steps in one go.
                  return keliDilateBorder_32f_C3R(c.source, int(c.sourceStep), c.destination, int(c.step),
                                                  {int(c.width), 1}, c.border, c.value, spec, buffer.data());
                });
  expectInOrder(
      {noSource, noValue, empty, large, shortSteps, splitSteps, badBorder, inPlace, {kelErrSizeTooLarge, mendStep}},
      [&](const Call& c) {
        return keliErode_32f_C3R_L(c.source, c.sourceStep, c.destination, c.step, {c.width, 1}, c.border, c.value,
                                   largeSpec, buffer.data());
      });
  // One channel: the value comes last.
  expectInOrder({noSource, empty, large, shortSteps, splitSteps, inPlace, {kelErrStep, mendStep}, noValue, badBorder},
                [&](const Call& c) {
                  return keliDilate_32f_C1R_L(c.source, c.sourceStep, c.destination, c.step, {c.width, 1}, c.border,
                                              c.value, largeSpec, buffer.data());
                });
  // Opening works in place, and its first step has a word on the source's step.
  expectInOrder({noSource, noValue, empty, large, shortSteps, splitSteps, badBorder, {kelErrSizeTooLarge, mendStep}},
                [&](const Call& c) {
                  // `inPlace` is missing from the list, so the source is still the destination
                  // when the last call succeeds.
                  return keliMorphOpen_32f_C3R_L(c.source, c.sourceStep, c.destination, c.step, {c.width, 1}, c.border,
                                                 c.value, largeMasks, buffer.data());
                });
  // Gradients of floats look at the border first, and leave the value to their dilation.
  expectInOrder({noSource,
                 {kelErrSize, [](Call& c) { c.border = 2; }},
                 {kelErrBorder, [](Call& c) { c.border = kelBorderConst, c.width = 2; }},
                 shortSteps,
                 splitSteps,
                 noValue,
                 badBorder,
                 inPlace,
                 {kelErrSizeTooLarge, mendStep}},
                [&](const Call& c) {
                  // The border is looked at twice: `noValue` puts 2 back after it had been mended,
                  // and `badBorder` finds it again once the steps and the value are right.
                  return keliMorphGradient_32f_C3R_L(c.source, c.sourceStep, c.destination, c.step, {c.width, 1},
                                                     c.border, c.value, largeMasks, buffer.data());
                });

  // Rows that are refused in the second step are refused before the first one writes.
  uint8_t bits = 0;
  // A single byte stands for images of 2^31 - 2 pixels, which works only as long as the call is
  // refused before it touches a pixel.
  EXPECT_EQ(keliMorphGradient_8u_C1R_L(&bits, INT32_MAX - 1, &bits + 1, INT32_MAX - 1, {INT32_MAX - 1, 1},
                                       kelBorderReplicate, nullptr, largeMasks, buffer.data()),
            kelErrStep);
  // With sides in memory, the first step works on more than the region, and here on more than any step accepts.
  EXPECT_EQ(keliMorphOpen_1u_C1R_L(&bits, 1 << 28, 0, &bits, 1 << 28, 0, {INT32_MAX - 1, 1}, kelBorderInMem, nullptr,
                                   largeMasks, buffer.data()),
            kelErrSizeTooLarge);
  // The rows have no room for what lies beside the region.
  EXPECT_EQ(
      keliMorphOpen_32f_C1R_L(source, 8, destination, 8, {2, 1}, kelBorderInMem, nullptr, largeMasks, buffer.data()),
      kelErrStep);
}

TEST(Refusals, OfBordersAndModes) {
  // A mask of one member copies pixels, so nothing beside the region is needed and the results
  // depend on the border's number alone.
  const uint8_t member = 1;
  const uint8_t pixels[3] = {5, 6, 7};
  uint8_t out[3] = {};
  const Buffer record(2000), largeRecord(20000), pair(2000), largePair(40000), buffer(20000);
  auto* const spec = record.as<KelMorphSpec>();
  auto* const masks = pair.as<KelMorphAdvSpec>();
  auto* const largeSpec = largeRecord.as<KelMorphSpecL>();
  auto* const largeMasks = largePair.as<KelMorphAdvSpecL>();
  ASSERT_EQ(keliMorphologyBorderInit_8u_C1R({3, 1}, &member, {1, 1}, spec, buffer.data()), kelOk);
  ASSERT_EQ(keliMorphAdvInit_8u_C1R({3, 1}, &member, {1, 1}, masks, buffer.data()), kelOk);
  ASSERT_EQ(keliErodeInit_L({3, 1}, &member, {1, 1}, largeSpec), kelOk);
  ASSERT_EQ(keliMorphInit_L({3, 1}, &member, {1, 1}, kelType8u, 1, largeMasks), kelOk);
  const struct {
    int border;
    // Whether each function accepts the border. The functions differ: 5 is refused only by the
    // gradient with int sizes, and 0xF2 is accepted only by the opening for large images.
    bool dilate, dilateLarge, open, openLarge, gradient, gradientLarge;
  } cases[] = {{0, 0, 0, 0, 0, 0, 0},     {2, 0, 0, 0, 0, 0, 0},     {3, 1, 1, 1, 1, 1, 1},
               {4, 0, 0, 0, 0, 0, 0},     {5, 1, 1, 1, 1, 0, 1},     {0x12, 0, 0, 0, 0, 0, 0},
               {0xF0, 1, 1, 1, 1, 1, 1},  {0xF1, 1, 1, 1, 1, 1, 1},  {0xF2, 0, 0, 0, 1, 0, 0},
               {0x101, 1, 1, 1, 1, 0, 1}, {0x105, 1, 1, 1, 1, 0, 1}, {0x1F0, 0, 1, 0, 1, 0, 1},
               {0xF00, 0, 1, 0, 0, 0, 0}, {0x1001, 0, 1, 0, 0, 0, 0}};
  for (const auto& c : cases) {
    // Ties the columns to results: what isn't accepted has to be refused as a border, not for some
    // other reason.
    const auto expect = [&](bool accepted, KelResult result) {
      EXPECT_EQ(result, accepted ? kelOk : kelErrBorder) << "border " << c.border;
    };
    expect(c.dilate, keliDilateBorder_8u_C1R(pixels, 3, out, 3, {3, 1}, c.border, 0, spec, buffer.data()));
    expect(c.dilateLarge, keliDilate_8u_C1R_L(pixels, 3, out, 3, {3, 1}, c.border, 0, largeSpec, buffer.data()));
    expect(c.open, keliMorphOpenBorder_8u_C1R(pixels, 3, out, 3, {3, 1}, c.border, 0, masks, buffer.data()));
    expect(c.openLarge, keliMorphOpen_8u_C1R_L(pixels, 3, out, 3, {3, 1}, c.border, 0, largeMasks, buffer.data()));
    expect(c.gradient, keliMorphGradientBorder_8u_C1R(pixels, 3, out, 3, {3, 1}, c.border, 0, masks, buffer.data()));
    expect(c.gradientLarge,
           keliMorphGradient_8u_C1R_L(pixels, 3, out, 3, {3, 1}, c.border, 0, largeMasks, buffer.data()));
  }
  // A mask that only copies does so in place.
  EXPECT_EQ(keliDilateBorder_8u_C1R(out, 3, out, 3, {3, 1}, kelBorderReplicate, 0, spec, buffer.data()), kelOk);
  for (const int mode : {-1, 2, 3, 6}) {
    EXPECT_EQ(keliMorphSetMode(mode, masks), kelErrMode);
    EXPECT_EQ(keliMorphSetMode_L(mode, largeMasks), kelErrMode);
  }
  EXPECT_EQ(keliMorphSetMode(7, nullptr), kelErrNullPtr);

  // What an opening or closing changes can't be told where it writes over the image.
  for (const auto run : {keliMorphTophatBorder_8u_C1R, keliMorphBlackhatBorder_8u_C1R}) {
    // With both faults the border is reported first. In place is refused even though this mask
    // only copies, unlike in the dilation above.
    EXPECT_EQ(run(out, 3, out, 3, {3, 1}, 2, 0, masks, buffer.data()), kelErrBorder);
    EXPECT_EQ(run(out, 3, out, 3, {3, 1}, 1, 0, masks, buffer.data()), kelErrInPlace);
  }
  for (const auto run : {keliMorphTophat_8u_C1R_L, keliMorphBlackhat_8u_C1R_L})
    EXPECT_EQ(run(out, 3, out, 3, {3, 1}, 1, nullptr, largeMasks, buffer.data()), kelErrInPlace);
  for (const auto run : {keliMorphTophatBorder_1u_C1R, keliMorphBlackhatBorder_1u_C1R})
    EXPECT_EQ(run(out, 3, 0, out, 3, 0, {3, 1}, 1, 0, masks, buffer.data()), kelErrInPlace);
  for (const auto run : {keliMorphTophat_1u_C1R_L, keliMorphBlackhat_1u_C1R_L})
    EXPECT_EQ(run(out, 3, 0, out, 3, 0, {3, 1}, 1, nullptr, largeMasks, buffer.data()), kelErrInPlace);

  // Bits have offsets to refuse, and no mirror.
  for (const auto run : {keliMorphOpenBorder_1u_C1R, keliMorphCloseBorder_1u_C1R, keliMorphGradientBorder_1u_C1R}) {
    // A negative bit offset, in the source or in the destination, is reported like an empty
    // region. Offsets stand right after the step they belong to.
    EXPECT_EQ(run(pixels, 3, -1, out, 3, 0, {3, 1}, 1, 0, masks, buffer.data()), kelErrSize);
    EXPECT_EQ(run(pixels, 3, 0, out + 1, 2, -1, {3, 1}, 1, 0, masks, buffer.data()), kelErrSize);
    EXPECT_EQ(run(pixels, 3, 0, out, 3, 0, {0, 1}, 1, 0, masks, buffer.data()), kelErrSize);
    EXPECT_EQ(run(pixels, 3, 0, out, 3, 0, {3, 1}, kelBorderMirror, 0, masks, buffer.data()), kelErrBorder);
  }
  for (const auto run : {keliMorphOpen_1u_C1R_L, keliMorphClose_1u_C1R_L, keliMorphGradient_1u_C1R_L}) {
    EXPECT_EQ(run(pixels, 3, -1, out, 3, 0, {3, 1}, 1, nullptr, largeMasks, buffer.data()), kelErrSize);
    EXPECT_EQ(run(pixels, 3, 0, out + 1, 2, -1, {3, 1}, 1, nullptr, largeMasks, buffer.data()), kelErrSize);
    EXPECT_EQ(run(pixels, 3, 0, out, 3, 0, {0, 1}, 1, nullptr, largeMasks, buffer.data()), kelErrSize);
    EXPECT_EQ(run(pixels, 3, 0, out, 3, 0, {3, 1}, kelBorderMirror, nullptr, largeMasks, buffer.data()), kelErrBorder);
  }
  // Closing bits in place is accepted in an earlier test; their gradient is not.
  EXPECT_EQ(keliMorphGradientBorder_1u_C1R(out, 3, 0, out, 3, 0, {3, 1}, 1, 0, masks, buffer.data()), kelErrInPlace);
  EXPECT_EQ(keliMorphGradient_1u_C1R_L(out, 3, 0, out, 3, 0, {3, 1}, 1, nullptr, largeMasks, buffer.data()),
            kelErrInPlace);

  // Rows of 2^32 bytes must not pass for short ones.
  EXPECT_EQ(keliErodeBorder_32f_C4R(source, 16, destination, 16, {1 << 28, 1}, 1, nullptr, spec, buffer.data()),
            kelErrStep);
}

}  // namespace
}  // namespace kel::morphology
