#include "kelcv.h"
#include "morphology/flat_reference.h"

namespace kel {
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
  const auto [reachX, reachY] = mask.reach();
  const KelRect place{border & 64 ? reachX : 0, border & 16 ? reachY : 0, size.width, size.height};
  Image<T> image(place.x + size.width + (border & 128 ? reachX : 0), place.y + size.height + (border & 32 ? reachY : 0),
                 exports.channels);
  fillForMorphology(image, seed, isFreeInOrder(mask));
  const T* const source = image.at(place.x, place.y);
  const T value[] = {T(3), T(40), T(5), T(60)};
  Value borderValue;
  if constexpr (std::is_pointer_v<Value>)
    borderValue = value;
  else
    borderValue = value[0];

  int specSize, bufferSize;
  ASSERT_EQ(kelOk, exports.getSize(size, mask.size, &specSize, &bufferSize));
  const Buffer record(specSize), buffer(bufferSize, seed % 2 ? int(seed % 64) : -1);
  auto* const spec = record.as<KelMorphSpec>();
  ASSERT_EQ(kelOk, exports.init(size, mask.bytes.data(), mask.size, spec, buffer.data()));

  const KelSizeL large{size.width, size.height}, largeMask{mask.size.width, mask.size.height};
  int64_t largeSpecSize, largeBufferSize;
  ASSERT_EQ(kelOk, keliErodeGetSpecSize_L(large, largeMask, &largeSpecSize));
  ASSERT_EQ(kelOk, keliErodeGetBufferSize_L(large, largeMask, exports.type, exports.channels, &largeBufferSize));
  const Buffer largeRecord(largeSpecSize), largeBuffer(largeBufferSize);
  auto* const largeSpec = largeRecord.as<KelMorphSpecL>();
  ASSERT_EQ(kelOk, keliErodeInit_L(large, mask.bytes.data(), largeMask, largeSpec));

  for (const bool dilates : {true, false}) {
    Image<T> expected(size.width, size.height, exports.channels),
        out(size.width, size.height, exports.channels, {.gap = int(seed % 3 * sizeof(T))});
    plainMorph(dilates, image, {place, border, value}, mask, expected);
    ASSERT_EQ(kelOk, (dilates ? exports.dilate : exports.erode)(source, image.step, out.at(), out.step, size, border,
                                                                borderValue, spec, buffer.data()));
    ASSERT_TRUE(same(expected, out)) << (dilates ? "dilation" : "erosion");

    out.fill([](int, int, int) { return 77; });
    const auto morph = dilates ? exports.dilateLarge : exports.erodeLarge;
    ASSERT_EQ(kelOk,
              morph(source, image.step, out.at(), out.step, large, border, value, largeSpec, largeBuffer.data()));
    ASSERT_TRUE(same(expected, out)) << (dilates ? "large dilation" : "large erosion");
  }
}

#define EXPORTS(FORM)                                                                           \
  keliMorphologyBorderGetSize_##FORM, keliMorphologyBorderInit_##FORM, keliDilateBorder_##FORM, \
      keliErodeBorder_##FORM, keliDilate_##FORM##_L, keliErode_##FORM##_L

TEST(DilateErode, MatchTheDefinition) {
  const Mask masks[] = {{1, 1, 'F'},  {1, 1, 'E'},  {3, 3, 'E'}, {3, 3, 'F'},  {2, 2, 'F'},   {5, 1, 'F'},
                        {1, 5, 'F'},  {3, 3, 'C'},  {4, 2, 'S'}, {7, 7, 'D'},  {15, 15, 'F'}, {8, 16, 'F'},
                        {13, 9, 'F'}, {11, 4, 'S'}, {9, 9, 'S'}, {21, 3, 'F'}, {3, 21, 'F'},  {70, 5, 'S'}};
  const int widths[] = {1, 2, 3, 5, 8, 16, 17, 40, 51}, heights[] = {1, 2, 3, 5, 8, 37};
  const int kinds[] = {0, kelBorderReplicate, kelBorderMirror, kelBorderDefault, kelBorderConst};
  uint32_t run = 0;
  for (const Mask& mask : masks) {
    for (const int width : widths) {
      for (const int height : heights) {
        for (const int kind : kinds) {
          // Every size, border and type, but not each with each.
          ++run;
          const int border = kind ? kind | int(run / 8 * 5 % 16) * 16 : 240;
          const KelSize size{width, height};
          if (run % (test::kSanitized ? 19 : 3)) continue;
          switch (run % 8) {
            case 0:
              check<uint8_t, uint8_t>({1, kelType8u, EXPORTS(8u_C1R)}, mask, size, border, run);
              break;
            case 1:
              check<uint8_t, const uint8_t*>({3, kelType8u, EXPORTS(8u_C3R)}, mask, size, border, run);
              break;
            case 2:
              check<uint8_t, const uint8_t*>({4, kelType8u, EXPORTS(8u_C4R)}, mask, size, border, run);
              break;
            case 3:
              check<uint16_t, uint16_t>({1, kelType16u, EXPORTS(16u_C1R)}, mask, size, border, run);
              break;
            case 4:
              check<int16_t, int16_t>({1, kelType16s, EXPORTS(16s_C1R)}, mask, size, border, run);
              break;
            case 5:
              check<float, float>({1, kelType32f, EXPORTS(32f_C1R)}, mask, size, border, run);
              break;
            case 6:
              check<float, const float*>({3, kelType32f, EXPORTS(32f_C3R)}, mask, size, border, run);
              break;
            case 7:
              check<float, const float*>({4, kelType32f, EXPORTS(32f_C4R)}, mask, size, border, run);
              break;
          }
          if (HasFatalFailure()) return;
        }
      }
    }
  }
}

}  // namespace
}  // namespace kel
