// Opening, closing, top-hat, black-hat and gradient, made of plain dilations and erosions.
#include <limits>

#include "kelcv.h"
#include "morphology/bit_image.h"
#include "morphology/flat_reference.h"

namespace kel::morphology {
namespace {

using test::Buffer;
using test::Image;
using test::Mask;
using test::Region;

// The values index run and runLarge in Exports and the tables in checkBits, so the order here and
// in those lists must stay the same.
enum Operation { Open, Close, Tophat, Blackhat, Gradient };

// One run of the sweep. The mask is held by reference, so it has to outlive the case; the array in
// sweep does.
struct Case {
  Operation operation;
  KelSize size;
  const Mask& mask;
  // The low four bits hold the kind; above them 16, 32, 64 and 128 say that the top, bottom, left
  // and right side lie in memory. Kind 0 goes with 240, all four sides.
  KelBorderKind border;
  int mode;
  // The number of the run. The pixel type, the contents and the bit offsets are derived from it,
  // so a failing case can be repeated.
  uint32_t seed;
};

// Value is how the interface for 32-bit sizes takes the border value: a number for one channel, a
// pointer for three or four. The interface for 64-bit sizes takes a pointer in either case.
template <class T, class Value> struct Exports {
  int channels;
  KelDataKind type;
  KelResult (*getSize)(KelSize, KelSize, int*, int*);
  KelResult (*init)(KelSize, const uint8_t*, KelSize, KelMorphAdvSpec*, uint8_t*);
  KelResult (*run[5])(const T*, int, T*, int, KelSize, KelBorderKind, Value, const KelMorphAdvSpec*, uint8_t*);
  KelResult (*runLarge[5])(const T*, int64_t, T*, int64_t, KelSizeL, KelBorderKind, const T*, const KelMorphAdvSpecL*,
                           uint8_t*);
};

// Integers are subtracted as int and then clamped, so nothing wraps round: 3 - 5 gives 0 for
// uint8_t, and -30000 - 10000 gives -32768 for int16_t. Floats keep their sign.
template <class T> T difference(T a, T b) {
  if constexpr (std::is_same_v<T, float>)
    return a - b;
  else
    return T(std::clamp<int>(int(a) - int(b), std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
}

// `isLarge` tells the interface for 64-bit sizes, which differs where sides lie in memory, in the second mask of
// gradients, and in what becomes of negative results.
template <class T>
void plain(const Case& c, bool isLarge, const Image<T>& image, KelRect place, const T* value, Image<T>& out) {
  const auto [width, height] = c.size;
  // Set by the even modes, 0 and 4. It goes to the second step, or for gradients to the erosion,
  // and there with 64-bit sizes alone.
  const bool turned = !(c.mode & 1);
  if (c.operation == Gradient) {
    // Both halves of a gradient start from the same image, so the erosion needs an image of its
    // own until the two are subtracted.
    Image<T> eroded(width, height, image.channels);
    plainMorph(true, image, {place, c.border, value}, c.mask, out);
    plainMorph(false, image, {place, c.border, value}, c.mask, eroded, isLarge && turned);
    out.fill([&](int x, int y, int i) { return difference(out.get(x, y, i), eroded.get(x, y, i)); });
  } else {
    const bool dilatesFirst = c.operation == Close || c.operation == Blackhat;
    // What the first step makes, and the region in it.
    KelRect made = place, inside{0, 0, width, height};
    // With 32-bit sizes the second step gets no side flags, since the first one made only the
    // region itself; its edges follow the kind. Kind 0 names no rule for that, so the default
    // takes its place.
    KelBorderKind second = c.border & 15 ? c.border & 15 : +kelBorderDefault;
    if (isLarge) {
      // Where a side lies in memory, the first step also makes the strip that the second reaches
      // into. With 17 columns, a reach of 2 and both 64 and 128 set, made begins 2 further left
      // and is 21 wide, and inside begins at column 2. This is why check leaves twice the reach
      // around the region: the first step itself reads beyond the strip.
      const auto [x, y] = c.mask.reach();
      second |= c.border & 240;
      if (c.border & 64) inside.x = x, made.x -= x, made.width += x;
      if (c.border & 128) made.width += x;
      if (c.border & 16) inside.y = y, made.y -= y, made.height += y;
      if (c.border & 32) made.height += y;
    }
    Image<T> between(made.width, made.height, image.channels);
    plainMorph(dilatesFirst, image, {made, c.border, value}, c.mask, between);
    plainMorph(!dilatesFirst, between, {inside, second, value}, c.mask, out, turned);
    if (c.operation == Open || c.operation == Close) return;
    // The image includes the surroundings and out does not, hence the shift by place. Top-hat
    // takes the opening from the original, black-hat the original from the closing.
    out.fill([&](int x, int y, int i) {
      const T original = image.get(place.x + x, place.y + y, i), found = out.get(x, y, i);
      return c.operation == Tophat ? difference(original, found) : difference(found, original);
    });
  }
  // Opening and closing have returned by now. With 64-bit sizes, modes below 4 raise negative
  // top-hats and black-hats to 0; with 32-bit sizes, floats are raised whatever the mode,
  // gradients included.
  const bool raises = isLarge ? c.operation != Gradient && c.mode < 4 : std::is_same_v<T, float>;
  // Asking for > 0 turns a NaN into 0 as well, where std::max(found, T(0)) would keep it.
  if (raises) out.fill([&](int x, int y, int i) { return out.get(x, y, i) > 0 ? out.get(x, y, i) : T(0); });
}

// Runs one case through both interfaces on the same image. Each time the order is sizes, memory,
// record, mode and then the operation, whose result is held against that of plain.
template <class T, class Value> void check(const Exports<T, Value>& exports, const Case& c) {
  // Twice the mask's reach, for two steps.
  const auto [reachX, reachY] = c.mask.reach();
  const KelRect place{c.border & 64 ? 2 * reachX : 0, c.border & 16 ? 2 * reachY : 0, c.size.width, c.size.height};
  Image<T> image(place.x + c.size.width + (c.border & 128 ? 2 * reachX : 0),
                 place.y + c.size.height + (c.border & 32 ? 2 * reachY : 0), exports.channels);
  fillForMorphology(image, c.seed, isFreeInOrder(c.mask));
  const T* const source = image.at(place.x, place.y);
  // Enough for four channels; forms with a single channel use the 3 alone.
  const T value[] = {T(3), T(40), T(5), T(60)};
  Image<T> expected(c.size.width, c.size.height, exports.channels), out(c.size.width, c.size.height, exports.channels);

  int specSize, bufferSize;
  ASSERT_EQ(exports.getSize(c.size, c.mask.size, &specSize, &bufferSize), kelOk);
  const Buffer record(specSize), buffer(bufferSize, c.seed % 2 ? int(c.seed % 64) : -1);
  auto* const spec = record.as<KelMorphAdvSpec>();
  ASSERT_EQ(exports.init(c.size, c.mask.bytes.data(), c.mask.size, spec, buffer.data()), kelOk);
  for (const int mode : {5, c.mode}) ASSERT_EQ(keliMorphSetMode(mode, spec), kelOk);  // the last one counts
  std::memcpy(out.at(), value, size_t(exports.channels) * sizeof(T));  // the border value may lie where the results go
  // Forms that take a pointer find the border value in the first pixel of the output, so they have
  // to read it before they write there. A plain number is copied at the call.
  Value borderValue;
  if constexpr (std::is_pointer_v<Value>)
    borderValue = out.at();
  else
    borderValue = value[0];
  if (c.operation != Gradient || (c.border & 15) != kelBorderDefault) {  // which the smaller gradients refuse
    plain(c, false, image, place, value, expected);
    ASSERT_EQ(exports.run[c.operation](source, image.step, out.at(), out.step, c.size, c.border, borderValue, spec,
                                       buffer.data()),
              kelOk);
    ASSERT_TRUE(same(expected, out));
  }

  const KelSizeL large{c.size.width, c.size.height}, largeMask{c.mask.size.width, c.mask.size.height};
  int64_t largeSpecSize, largeBufferSize;
  ASSERT_EQ(keliMorphGetSpecSize_L(large, largeMask, exports.type, exports.channels, &largeSpecSize), kelOk);
  ASSERT_EQ(keliMorphGetBufferSize_L(large, largeMask, exports.type, exports.channels, &largeBufferSize), kelOk);
  const Buffer largeRecord(largeSpecSize), largeBuffer(largeBufferSize);
  auto* const largeSpec = largeRecord.as<KelMorphAdvSpecL>();
  ASSERT_EQ(keliMorphInit_L(large, c.mask.bytes.data(), largeMask, exports.type, exports.channels, largeSpec), kelOk);
  for (const int mode : {5, c.mode}) ASSERT_EQ(keliMorphSetMode_L(mode, largeSpec), kelOk);
  // Overwrites expected, as the answer for 32-bit sizes need not hold for the same case with
  // 64-bit ones.
  plain(c, true, image, place, value, expected);
  // The run above may have written over the border value, and this interface reads it by pointer
  // for one channel too.
  std::memcpy(out.at(), value, size_t(exports.channels) * sizeof(T));
  ASSERT_EQ(exports.runLarge[c.operation](source, image.step, out.at(), out.step, large, c.border, out.at(), largeSpec,
                                          largeBuffer.data()),
            kelOk);
  ASSERT_TRUE(same(expected, out)) << "64-bit sizes";
}

// Fills the last four members of Exports, from getSize to runLarge, for one suffix: 8u_C1R yields
// keliMorphOpenBorder_8u_C1R and keliMorphOpen_8u_C1R_L, among others.
#define EXPORTS(FORM)                                                                                              \
  keliMorphAdvGetSize_##FORM, keliMorphAdvInit_##FORM,                                                             \
      {keliMorphOpenBorder_##FORM, keliMorphCloseBorder_##FORM, keliMorphTophatBorder_##FORM,                      \
       keliMorphBlackhatBorder_##FORM, keliMorphGradientBorder_##FORM},                                            \
  {                                                                                                                \
    keliMorphOpen_##FORM##_L, keliMorphClose_##FORM##_L, keliMorphTophat_##FORM##_L, keliMorphBlackhat_##FORM##_L, \
        keliMorphGradient_##FORM##_L                                                                               \
  }

void checkPixels(const Case& c) {
  // The type changes every 16 runs and comes round after 128: run 40 gives 40 / 16 = 2, four
  // channels of bytes.
  switch (c.seed / 16 % 8) {
    case 0:
      return check<uint8_t, uint8_t>({1, kelType8u, EXPORTS(8u_C1R)}, c);
    case 1:
      return check<uint8_t, const uint8_t*>({3, kelType8u, EXPORTS(8u_C3R)}, c);
    case 2:
      return check<uint8_t, const uint8_t*>({4, kelType8u, EXPORTS(8u_C4R)}, c);
    case 3:
      return check<uint16_t, uint16_t>({1, kelType16u, EXPORTS(16u_C1R)}, c);
    case 4:
      return check<int16_t, int16_t>({1, kelType16s, EXPORTS(16s_C1R)}, c);
    case 5:
      return check<float, float>({1, kelType32f, EXPORTS(32f_C1R)}, c);
    case 6:
      return check<float, const float*>({3, kelType32f, EXPORTS(32f_C3R)}, c);
    case 7:
      return check<float, const float*>({4, kelType32f, EXPORTS(32f_C4R)}, c);
  }
}

// Counts through 9 x 6 x 4 x 5 x 5 = 5400 combinations and hands every third to the check, 1800 in
// all, or every 37th in sanitized builds.
template <class Check> void sweep(Check check) {
  const Mask masks[] = {{1, 1, 'F'}, {3, 3, 'E'}, {3, 3, 'F'}, {1, 2, 'F'}, {4, 4, 'F'},
                        {5, 3, 'S'}, {2, 7, 'S'}, {7, 7, 'D'}, {20, 3, 'S'}};
  const int widths[] = {1, 3, 4, 17, 50, 150}, heights[] = {1, 3, 4, 20};
  const int kinds[] = {0, kelBorderReplicate, kelBorderMirror, kelBorderDefault, kelBorderConst},
            modes[] = {0, 1, 4, 5};
  uint32_t run = 0;
  for (const Mask& mask : masks) {
    for (const int width : widths) {
      for (const int height : heights) {
        for (const int kind : kinds) {
          for (int operation = Open; operation <= Gradient; ++operation) {
            ++run;
            // Neither 3 nor 37 has a factor in common with 5, the length of the two inner loops,
            // so the runs that remain still bring each operation together with each kind.
            if (run % (test::kSanitized ? 37 : 3)) continue;
            // Run 6 is an opening with kelBorderReplicate: 6 * 7 % 16 = 10, times 16 is 160, so
            // the bottom and right sides lie in memory, and modes[6 / 3 % 4] is mode 4.
            const int border = kind ? kind | int(run * 7 % 16) * 16 : 240, mode = modes[run / 3 % 4];
            const auto trace = testing::Message() << "operation " << operation << ", run " << run << ", " << width
                                                  << " x " << height << ", border " << border << ", mask "
                                                  << mask.size.width << " x " << mask.size.height << ", mode " << mode;
            SCOPED_TRACE(trace);
            check({Operation(operation), {width, height}, mask, border, mode, run});
            // A failed ASSERT only leaves the function it stands in, so the loops have to ask
            // before they go on.
            if (testing::Test::HasFatalFailure()) return;
          }
        }
      }
    }
  }
}

// Images of bits become what the same images of bytes become.
void checkBits(const Case& c) {
  const auto [reachX, reachY] = c.mask.reach();
  // Folds the second side flags, bits 8 to 11, onto the first ones, so that either set makes room:
  // 1024 >> 4 is 64, the left side. What the shift brings into the low bits is not looked at.
  const int sides = c.border | c.border >> 4;
  const KelRect place{sides & 64 ? 2 * reachX : 0, sides & 16 ? 2 * reachY : 0, c.size.width, c.size.height};
  const int width = place.x + c.size.width + (sides & 128 ? 2 * reachX : 0);
  const int height = place.y + c.size.height + (sides & 32 ? 2 * reachY : 0);
  Image<uint8_t> bytes(width, height), out(c.size.width, c.size.height);
  std::mt19937 random(c.seed);
  const uint32_t rarity = 2 + c.seed % 15;
  bytes.fill([&](int, int, int) { return random() % rarity && c.seed % 2 ? 0 : 255; });
  // Rows may begin inside a byte, and those of the source even in the second byte, with offsets up
  // to 10.
  test::BitImage source(width, height, int(c.seed % 11)), found(c.size.width, c.size.height, int(c.seed % 9));
  source.fill([&](int x, int y) { return bytes.get(x, y) != 0; });
  // Takes the offset of found, so that equal pixels sit at equal bits in both.
  test::BitImage expected(c.size.width, c.size.height, found.offset);
  const uint8_t* const first = source.data() + source.step * place.y;
  // Rows are skipped by address but columns by bits, as a pixel has no address of its own. An
  // offset of 10 and 4 columns of surroundings make 14.
  const int offset = source.offset + place.x;
  const uint8_t value = c.seed % 3 ? 0 : 255;

  constexpr KelResult (*runBits[])(const uint8_t*, int, int, uint8_t*, int, int, KelSize, KelBorderKind, uint8_t,
                                   const KelMorphAdvSpec*, uint8_t*) = {
      keliMorphOpenBorder_1u_C1R, keliMorphCloseBorder_1u_C1R, keliMorphTophatBorder_1u_C1R,
      keliMorphBlackhatBorder_1u_C1R, keliMorphGradientBorder_1u_C1R};
  constexpr KelResult (*runLargeBits[])(const uint8_t*, int64_t, int, uint8_t*, int64_t, int, KelSizeL, KelBorderKind,
                                        const uint8_t*, const KelMorphAdvSpecL*, uint8_t*) = {
      keliMorphOpen_1u_C1R_L, keliMorphClose_1u_C1R_L, keliMorphTophat_1u_C1R_L, keliMorphBlackhat_1u_C1R_L,
      keliMorphGradient_1u_C1R_L};
  // Bytes are the reference here; MatchesItsSteps holds the same functions against single steps.
  const Exports<uint8_t, uint8_t> pixels{1, kelType8u, EXPORTS(8u_C1R)};

  // The second side flags start at 256 and are tried with 64-bit sizes alone.
  if (c.border < 256 && (c.operation != Gradient || (c.border & 15) != kelBorderDefault)) {
    // Record and buffer for bytes, then the same for bits; with 32-bit sizes each type gets a
    // record of its own.
    int sizes[4];
    ASSERT_EQ(keliMorphAdvGetSize_8u_C1R(c.size, c.mask.size, &sizes[0], &sizes[1]), kelOk);
    ASSERT_EQ(keliMorphAdvGetSize_1u_C1R(c.size, c.mask.size, &sizes[2], &sizes[3]), kelOk);
    const Buffer record(sizes[0]), buffer(sizes[1]), bitRecord(sizes[2]), bitBuffer(sizes[3]);
    auto *const spec = record.as<KelMorphAdvSpec>(), *const bitSpec = bitRecord.as<KelMorphAdvSpec>();
    const uint8_t* const members = c.mask.bytes.data();
    ASSERT_EQ(keliMorphAdvInit_8u_C1R(c.size, members, c.mask.size, spec, buffer.data()), kelOk);
    ASSERT_EQ(keliMorphAdvInit_1u_C1R(c.size, members, c.mask.size, bitSpec, bitBuffer.data()), kelOk);
    ASSERT_EQ(pixels.run[c.operation](bytes.at(place.x, place.y), bytes.step, out.at(), out.step, c.size, c.border,
                                      value, spec, buffer.data()),
              kelOk);
    ASSERT_EQ(runBits[c.operation](first, source.step, offset, found.data(), found.step, found.offset, c.size, c.border,
                                   value, bitSpec, bitBuffer.data()),
              kelOk);
    expected.fill([&](int x, int y) { return out.get(x, y) != 0; });
    ASSERT_TRUE(found.same(expected));
  }

  // One record is enough for both.
  const KelSizeL large{c.size.width, c.size.height}, mask{c.mask.size.width, c.mask.size.height};
  int64_t specSize, bufferSize, bitBufferSize;
  // The record is made for bits and then used for bytes too, while each type has a buffer of its
  // own size.
  ASSERT_EQ(keliMorphGetSpecSize_L(large, mask, kelType1u, 1, &specSize), kelOk);
  ASSERT_EQ(keliMorphGetBufferSize_L(large, mask, kelType8u, 1, &bufferSize), kelOk);
  ASSERT_EQ(keliMorphGetBufferSize_L(large, mask, kelType1u, 1, &bitBufferSize), kelOk);
  const Buffer record(specSize), buffer(bufferSize), bitBuffer(bitBufferSize);
  auto* const spec = record.as<KelMorphAdvSpecL>();
  ASSERT_EQ(keliMorphInit_L(large, c.mask.bytes.data(), mask, kelType1u, 1, spec), kelOk);
  ASSERT_EQ(keliMorphSetMode_L(c.mode, spec), kelOk);
  ASSERT_EQ(pixels.runLarge[c.operation](bytes.at(place.x, place.y), bytes.step, out.at(), out.step, large, c.border,
                                         &value, spec, buffer.data()),
            kelOk);
  *found.data() = *expected.data() = value;  // which may lie where the results go
  // The line above writes to expected as well, so that bits of the first byte ahead of the offset
  // start out the same in both images.
  ASSERT_EQ(runLargeBits[c.operation](first, source.step, offset, found.data(), found.step, found.offset, large,
                                      c.border, found.data(), spec, bitBuffer.data()),
            kelOk);
  expected.fill([&](int x, int y) { return out.get(x, y) != 0; });
  ASSERT_TRUE(found.same(expected)) << "64-bit sizes";
}

TEST(Compound, MatchesItsSteps) { sweep(checkPixels); }
TEST(Compound, TreatsBitsLikeBytes) {
  // Taken by value, because the border is changed for a second check.
  sweep([](Case c) {
    const int kind = c.border & 15;
    if (kind == kelBorderMirror) return;
    checkBits(c);
    // The second side flags mean something to some steps alone.
    c.border = kind | (c.border & 240) << 4;
    // A flag of 64 has become 1024 here. Kind 0 is left out, as after the shift its word would
    // hold neither a kind nor a first side flag.
    if (kind) checkBits(c);
  });
}

}  // namespace
}  // namespace kel::morphology
