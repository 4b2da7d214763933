/*
 * Tests copying an image into a larger one with a replicated, mirrored or constant border.
 * checkBorderCopies() builds the expected image pixel by pixel with test::borderedPixel and
 * compares it with the copy and, for replicate and mirror, with the in-place extension. It runs
 * for three pixel types, three channel counts and both size types. Further tests fix the order of
 * argument checks and cover a destination whose rows lie far apart.
 */
#include "primitives/copy_border.h"

#include "support/border.h"

namespace kel {
namespace {

using test::Image;

struct Widths {
  int left, top, right, bottom;
};
// Several borders are much wider than the smallest regions, such as 37 columns beside a region of
// 1, so a mirror has to reflect back and forth many times.
constexpr Widths kWidths[] = {{0, 0, 0, 0}, {0, 0, 1, 2},   {1, 1, 1, 1},   {2, 0, 3, 5},
                              {0, 4, 7, 0}, {16, 9, 17, 2}, {37, 21, 5, 40}};

template <class T, int Channels, class Size> void checkBorderCopies() {
  using Copy = BorderCopy<T, Channels, Size>;
  const T value[4] = {T(11), T(22), T(33), T(44)};
  for (const KelSize size : {KelSize{1, 1}, {2, 5}, {3, 2}, {7, 1}, {19, 4}, {50, 3}}) {
    Image<T> source(size.width, size.height, Channels, {.gap = 3});
    source.randomize(7);
    for (const Widths& border : kWidths) {
      const int left = border.left, top = border.top, right = border.right, bottom = border.bottom;
      const int width = left + size.width + right, height = top + size.height + bottom;
      const Size inner{size.width, size.height}, outer{width, height};
      const KelRect whole{0, 0, size.width, size.height};
      // Coordinates are passed relative to the region, so they are negative to its left and above
      // it, and past its size to the right and below.
      const auto expect = [&](int kind) {
        auto image = std::make_unique<Image<T>>(width, height, Channels);
        image->fill(
            [&](int x, int y, int c) { return test::borderedPixel(source, whole, kind, value, x - left, y - top, c); });
        return image;
      };
      const auto trace = testing::Message() << size.width << " x " << size.height << " at " << left << ", " << top
                                            << " in " << width << " x " << height;
      SCOPED_TRACE(trace);

      for (const int kind : {kelBorderReplicate, kelBorderMirror, kelBorderConst}) {
        const auto expected = expect(kind);
        Image<T> out(width, height, Channels, {.gap = 1});
        if (kind == kelBorderConst) {
          // The value may lie where the copy goes.
          std::memcpy(out.at(), value, sizeof(T) * Channels);
          // One channel takes the value itself, more take a pointer. Here that points at the first
          // output pixel, so reading it again after writing there would give a wrong border.
          typename Copy::Value pixel;
          if constexpr (Channels == 1)
            pixel = value[0];
          else
            pixel = out.at();
          ASSERT_EQ(Copy::constant(source.at(), source.step, inner, out.at(), out.step, outer, top, left, pixel),
                    kelOk);
          ASSERT_TRUE(test::same(*expected, out));
          continue;
        }
        const auto copy = kind == kelBorderMirror ? Copy::mirror : Copy::replicate;
        ASSERT_EQ(copy(source.at(), source.step, inner, out.at(), out.step, outer, top, left), kelOk);
        ASSERT_TRUE(test::same(*expected, out)) << "kind " << kind;

        // In place: only the region's own pixels are there beforehand.
        Image<T> inPlace(width, height, Channels, {.gap = 2});
        // Places the region where it will sit in the larger image; the extension has to fill in
        // all the rest.
        for (int y = 0; y < size.height; ++y) {
          std::memcpy(inPlace.at(left, top + y), source.at(0, y), sizeof(T) * size_t(Channels * size.width));
        }
        // The in-place functions get the region's first pixel, not the image's, and write to the
        // left of it and above it.
        T* const region = inPlace.at(left, top);
        const auto extend = kind == kelBorderMirror ? Copy::mirrorInPlace : Copy::replicateInPlace;
        ASSERT_EQ(extend(region, inPlace.step, inner, outer, top, left), kelOk);
        ASSERT_TRUE(test::same(*expected, inPlace)) << "in place, kind " << kind;
      }
    }
  }
}

template <class T, class Size> void checkEveryChannelCount() {
  checkBorderCopies<T, 1, Size>();
  checkBorderCopies<T, 3, Size>();
  checkBorderCopies<T, 4, Size>();
}

TEST(CopyBorder, EveryTypeKindAndWidth) {
  checkEveryChannelCount<uint8_t, KelSize>();
  checkEveryChannelCount<uint8_t, KelSizeL>();
  checkEveryChannelCount<uint16_t, KelSize>();
  checkEveryChannelCount<uint16_t, KelSizeL>();
  checkEveryChannelCount<float, KelSize>();
  checkEveryChannelCount<float, KelSizeL>();
}

TEST(CopyBorder, ChecksInOrder) {
  uint8_t a[12] = {}, b[64] = {};
  const KelSize two{2, 2}, four{4, 4};
  const uint8_t* none = nullptr;
  // Each call has several faults or a single one, and the code returned shows the order: pointers,
  // then steps, then sizes.
  EXPECT_EQ(CopyReplicateBorder_8u_C1R(none, 0, two, b, 0, four, 1, 1), kelErrNullPtr);
  EXPECT_EQ(CopyReplicateBorder_8u_C1R(a, 0, {0, 0}, b, 4, four, 1, 1), kelErrStep);
  EXPECT_EQ(CopyReplicateBorder_8u_C1R(a, 2, {0, 2}, b, 4, four, 1, 1), kelErrSize);
  // The offsets are top, then left. Left 3 plus width 2 makes 5, more than the outer width of 4.
  EXPECT_EQ(CopyMirrorBorder_8u_C1R(a, 2, two, b, 4, four, 1, 3), kelErrSize);
  EXPECT_EQ(CopyMirrorBorder_8u_C1R(a, 2, two, b, 4, four, 1, -1), kelErrSize);
  // Adding the height to this top would overflow an int, yet it must still be refused as a size.
  EXPECT_EQ(CopyMirrorBorder_8u_C1R(a, 2, two, b, 4, four, INT32_MAX, 0), kelErrSize);
  // The region may touch the far corner: 2 + 2 is exactly 4, leaving no border on the right or
  // below.
  EXPECT_EQ(CopyMirrorBorder_8u_C1R(a, 2, two, b, 4, four, 2, 2), kelOk);
  // Equal pointers mean in place, before anything else is looked at.
  EXPECT_EQ(CopyMirrorBorder_8u_C1R(nullptr, 2, two, nullptr, 4, four, 1, 1), kelErrNullPtr);
  EXPECT_EQ(CopyMirrorBorder_8u_C1R(b, 0, two, b, 0, four, 1, 1), kelErrStep);
  // The value comes last.
  EXPECT_EQ(CopyConstBorder_8u_C3R(a, 6, {0, 2}, b, 12, four, 1, 1, nullptr), kelErrSize);
  // With everything else valid, the missing value is reported at last.
  EXPECT_EQ(CopyConstBorder_8u_C3R(a, 6, two, b, 12, four, 1, 1, nullptr), kelErrNullPtr);
}

TEST(CopyBorder, DestinationBeyondTwoGigabytes) {
  constexpr int rows = 5;
  const test::FarRows<uint8_t> out(rows);
  const uint8_t source[] = {1, 2, 3, 4};
  // The mirror does not repeat the edge row, so five output rows take source rows 0, 1, 0, 1, 0.
  // Even rows therefore hold 1, 2 and odd rows 3, 4.
  EXPECT_EQ(CopyMirrorBorder_8u_C1R(source, 2, {2, 2}, out.row(0), out.step, {2, rows}, 0, 0), kelOk);
  for (int y = 0; y < rows; ++y) {
    EXPECT_EQ(out.row(y)[0], y % 2 ? 3 : 1);
    EXPECT_EQ(out.row(y)[1], y % 2 ? 4 : 2);
  }
}

}  // namespace
}  // namespace kel
