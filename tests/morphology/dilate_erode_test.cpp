#include "kelcv.h"
#include "morphology/flat_reference.h"

namespace kel {
namespace {

using test::Buffer;
using test::Image;
using test::Mask;

// What the exports for one image type have in common.
template <class T, class Value> struct Exports {
  int channels;
  KelResult (*getSize)(KelSize, KelSize, int*, int*);
  KelResult (*init)(KelSize, const uint8_t*, KelSize, KelMorphSpec*, uint8_t*);
  using Run = KelResult (*)(const T*, int, T*, int, KelSize, KelBorderKind, Value, const KelMorphSpec*, uint8_t*);
  Run dilate, erode;
};

template <class T> void fillWithTraps(Image<T>& image, uint32_t seed, bool ordered) {
  if constexpr (std::is_floating_point_v<T>) {
    // Many equal values, zeros of both signs, infinities and NaN.
    const float values[] = {0.0f, -0.0f, 1, -1, INFINITY, -INFINITY, NAN, 2};
    std::mt19937 random(seed);
    image.fill([&](int, int, int) { return ordered ? values[random() % 8] : float(1 + random() % 1000); });
  } else {
    image.randomize(seed);
  }
}

template <class T, class Value> void check(const Exports<T, Value>& exports, const char* name) {
  const Mask masks[] = {{1, 1, 'F'},  {1, 1, 'E'},  {3, 3, 'E'}, {3, 3, 'F'},  {2, 2, 'F'},   {5, 1, 'F'},
                        {1, 5, 'F'},  {3, 3, 'C'},  {4, 2, 'S'}, {7, 7, 'D'},  {15, 15, 'F'}, {8, 16, 'F'},
                        {13, 9, 'F'}, {11, 4, 'S'}, {9, 9, 'S'}, {21, 3, 'F'}, {3, 21, 'F'},  {70, 5, 'S'}};
  const int widths[] = {1, 2, 3, 5, 8, 16, 17, 40}, heights[] = {1, 2, 3, 5, 8, 37};
  const int kinds[] = {0, kelBorderReplicate, kelBorderMirror, kelBorderDefault, kelBorderConst};
  const T value[] = {T(3), T(40), T(5), T(60)};
  uint32_t run = 0;
  for (const Mask& mask : masks) {
    for (const int width : widths) {
      for (const int height : heights) {
        for (const int kind : kinds) {
          if (++run % (test::kSanitized ? 37 : 1)) continue;
          const int sides = kind == 0 ? 240 : int(run * 7 % 16) * 16;
          const auto trace = testing::Message()
                             << name << " " << width << " x " << height << ", border " << (kind | sides) << ", mask "
                             << mask.size.width << " x " << mask.size.height << " with " << mask.bytes.size()
                             << (mask.isFull() ? ", full" : "");
          SCOPED_TRACE(trace);

          const auto [reachX, reachY] = mask.reach();
          const KelRect place{sides & 64 ? reachX : 0, sides & 16 ? reachY : 0, width, height};
          Image<T> image(place.x + width + (sides & 128 ? reachX : 0), place.y + height + (sides & 32 ? reachY : 0),
                         exports.channels);
          const bool isSquare3 = mask.isFull() && mask.size.width == 3 && mask.size.height == 3;
          fillWithTraps(image, run, !isSquare3);

          int specSize, bufferSize;
          ASSERT_EQ(kelOk, exports.getSize({width, height}, mask.size, &specSize, &bufferSize));
          const Buffer record(specSize), buffer(bufferSize, int(run % 2 ? run % 64 : -1));
          auto* const spec = record.as<KelMorphSpec>();
          ASSERT_EQ(kelOk, exports.init({width, height}, mask.bytes.data(), mask.size, spec, buffer.data()));
          for (const bool dilates : {true, false}) {
            Image<T> expected(width, height, exports.channels),
                out(width, height, exports.channels, {.gap = int(run % 3 * sizeof(T))});
            plainMorph(dilates, image, {place, kind | sides, value}, mask, expected);
            const auto morph = dilates ? exports.dilate : exports.erode;
            Value borderValue;
            if constexpr (std::is_pointer_v<Value>)
              borderValue = value;
            else
              borderValue = value[0];
            ASSERT_EQ(kelOk, morph(image.at(place.x, place.y), image.step, out.at(), out.step, {width, height},
                                   kind | sides, borderValue, spec, buffer.data()));
            ASSERT_TRUE(same(expected, out)) << (dilates ? "dilation" : "erosion");
          }
        }
      }
    }
  }
}

#define EXPORTS(FORM) \
  keliMorphologyBorderGetSize_##FORM, keliMorphologyBorderInit_##FORM, keliDilateBorder_##FORM, keliErodeBorder_##FORM

TEST(DilateErode, MatchTheDefinition) {
  check<uint8_t, uint8_t>({1, EXPORTS(8u_C1R)}, "8u C1");
  check<uint8_t, const uint8_t*>({3, EXPORTS(8u_C3R)}, "8u C3");
  check<uint8_t, const uint8_t*>({4, EXPORTS(8u_C4R)}, "8u C4");
  check<uint16_t, uint16_t>({1, EXPORTS(16u_C1R)}, "16u C1");
  check<int16_t, int16_t>({1, EXPORTS(16s_C1R)}, "16s C1");
  check<float, float>({1, EXPORTS(32f_C1R)}, "32f C1");
  check<float, const float*>({3, EXPORTS(32f_C3R)}, "32f C3");
  check<float, const float*>({4, EXPORTS(32f_C4R)}, "32f C4");
}

}  // namespace
}  // namespace kel
