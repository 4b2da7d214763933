/*
 * Checks connected marker labelling against a slow flood fill. A shared template draws random
 * marker images, numbers their regions in raster order of the first pixel found, then runs the
 * library function with a work buffer of the size it reported and compares both the images and the
 * region count. The in-place functions read their markers from the label image, so an adapter
 * copies them there first. A second test passes mostly bad arguments and pins the error codes.
 */
#include "kelcv/segmentation.h"
#include "segmentation/regions/region.h"
#include "support/image.h"

namespace kel::segmentation {
namespace {

using test::Buffer;
using test::Image;

template <class T> void compare(KelResult (*getSize)(KelSize, int*), int most, auto run) {
  std::mt19937 random(1);
  for (int i = 0; i < (test::kSanitized ? 50 : 500); ++i) {
    Image<uint8_t> markers(1 + int(random() % 40), 1 + int(random() % 12));
    const uint32_t density = 1 + random() % 9;
    markers.fill([&](int, int, int) { return random() % 10 < density ? 1 + random() % 255 : 0; });
    const KelNormKind norm = i % 2 ? kelNormInf : kelNormL1;
    // Every third run has a range of only one to four labels, so that the numbering has to start
    // again from minLabel.
    const int minLabel = 1 + int(random() % 3), maxLabel = i % 3 ? most : minLabel + int(random() % 4);

    Image<T> expected(markers.width, markers.height);
    expected.fill([](int, int, int) { return 0; });
    std::vector<bool> taken(size_t(markers.width * markers.height));
    int regions = 0;
    for (int y = 0; y < markers.height; ++y) {
      for (int x = 0; x < markers.width; ++x) {
        if (!markers.get(x, y) || taken[size_t(y * markers.width + x)]) continue;
        // Labels wrap around but the count does not: with labels 2 to 3, five regions get 2, 3, 2,
        // 3, 2 and the count still ends at 5.
        const int label = minLabel + regions++ % (maxLabel - minLabel + 1);
        for (const KelPoint p : test::plainRegion(markers.size(), {x, y}, norm == kelNormInf, taken,
                                                  [&](int px, int py, int, int) { return markers.get(px, py) != 0; }))
          expected.set(p.x, p.y, T(label));
      }
    }

    // No image has -1 regions, so a number that is left unwritten fails the comparison below.
    int bytes = 0, number = -1;
    ASSERT_EQ(getSize(markers.size(), &bytes), kelOk);
    Buffer buffer(bytes, i % 9 - 1);
    Image<T> labels(markers.width, markers.height, 1, {.gap = int(sizeof(T)), .shift = i % 5});
    ASSERT_EQ(run(markers, labels, minLabel, maxLabel, norm, &number, buffer.data()), kelOk);
    ASSERT_TRUE(test::same(expected, labels));
    ASSERT_EQ(number, regions);
  }
}

TEST(Labels, NumberConnectedMarkers) {
  const auto inPlace = [](auto label) {
    return [label](const auto& markers, auto& labels, auto... arguments) {
      labels.fill([&](int x, int y, int) { return markers.get(x, y); });
      return label(labels.at(), labels.step, labels.size(), arguments...);
    };
  };
  // The highest label passed is one below the largest value of the label type; 255 for bytes is
  // among the refused arguments below.
  compare<uint8_t>(keliLabelMarkersGetBufferSize_8u_C1R, 254, inPlace(keliLabelMarkers_8u_C1IR));
  compare<uint16_t>(keliLabelMarkersGetBufferSize_16u_C1R, 65534, inPlace(keliLabelMarkers_16u_C1IR));
  compare<int>(keliLabelMarkersGetBufferSize_8u32s_C1R, INT32_MAX - 1,
               [](const Image<uint8_t>& markers, Image<int>& labels, auto... arguments) {
                 return keliLabelMarkers_8u32s_C1R(markers.at(), markers.step, labels.at(), labels.step, labels.size(),
                                                   arguments...);
               });
}

TEST(Labels, RefuseWhatTheyCannotDo) {
  uint8_t markers[4] = {1, 0, 0, 1}, buffer[100];
  int number = 0, labels[4];
  const auto run = [&](int step, KelSize size, int least, int most, KelNormKind norm) {
    return keliLabelMarkers_8u32s_C1R(markers, 2, labels, step, size, least, most, norm, &number, buffer);
  };
  // Some cases break several rules and so fix the order of the checks: the first has norm 9 as
  // well, yet the size is reported. Two ints need a step of 8, so 7 is too short, while 10 is long
  // enough but no multiple of 4.
  struct Case {
    int step;
    KelSize size;
    int least, most, norm;
    KelResult result;
  } const cases[] = {
      {0, {0, 2}, 0, 0, 9, kelErrSize},           {7, {2, 2}, 0, 0, 9, kelErrStep},
      {8, {3, 2}, 0, 0, 9, kelErrStep},           {10, {2, 2}, 0, 0, 9, kelErrStepMultiple},
      {8, {2, 2}, 0, 5, 0, kelErrBadArg},         {8, {2, 2}, 3, 2, 0, kelErrBadArg},
      {8, {2, 2}, 1, INT32_MAX, 0, kelErrBadArg}, {8, {2, 2}, 1, 5, 2, kelErrBadArg},
      {8, {2, 2}, 1, 5, -1, kelErrBadArg},        {8, {2, 2}, 5, 5, 1, kelOk},
  };
  for (const Case& c : cases) EXPECT_EQ(run(c.step, c.size, c.least, c.most, c.norm), c.result) << &c - cases;
  EXPECT_EQ(keliLabelMarkers_8u_C1IR(markers, 2, {0, 0}, 1, 2, 0, nullptr, buffer), kelErrNullPtr);
  EXPECT_EQ(keliLabelMarkers_8u_C1IR(markers, 1, {2, 2}, 1, 2, 0, &number, buffer), kelErrStep);
  EXPECT_EQ(keliLabelMarkers_8u_C1IR(markers, 2, {2, 2}, 1, 255, 0, &number, buffer), kelErrBadArg);
}

}  // namespace
}  // namespace kel::segmentation
