/*
 * Checks keliHarrisCorner and keliLineSuppression against slow reference results computed in
 * doubles. A Scene holds an image with just the margins that may be read; derive gives the
 * derivatives at a pixel, sums adds their products over each pixel's window, and checkHarris and
 * checkLineSuppression turn these matrices into the expected output. checkCut instead repeats the
 * work in floats, block by block, because there the last bits count. The helpers stop with ASSERT,
 * which leaves only the helper itself, so the big loop has to ask HasFatalFailure.
 */
#include <algorithm>
#include <vector>

#include "filters/box/box_mean.h"
#include "kelcv/features.h"
#include "support/border.h"
#include "support/traps.h"

namespace kel::features {
namespace {

using test::Buffer;
using test::Image;

// The kernel is an outer product: for dx the weight at column i and row j is slope[i] * mean[j],
// and for dy the two swap places. A 3x3 filter fills three of the five entries, and no more than 2
// * radius + 1 are read.
struct Filter {
  KelDiffFilterType type;
  KelMaskCode mask;
  int radius;
  int slope[5], mean[5];
};
// Tests below pick entries by index, [0] for the 3x3 Sobel and [1] for Scharr, so new filters
// belong at the end.
constexpr Filter kFilters[] = {
    {kelDiffFilterSobel, kelMask3x3, 1, {-1, 0, 1}, {1, 2, 1}},
    {kelDiffFilterScharr, kelMask3x3, 1, {-1, 0, 1}, {3, 10, 3}},
    {kelDiffFilterCentral, kelMask3x3, 1, {-1, 0, 1}, {0, 1, 0}},
    {kelDiffFilterSobel, kelMask5x5, 2, {-1, -2, 0, 2, 1}, {1, 4, 6, 4, 1}},
};

// A region, and around it all that may be read: the image ends there.
template <class T> struct Scene {
  // Members are initialised in the order of their declaration, and the defaults below use those
  // above them: left needs filter, border and before, and image needs left and above. Reordering
  // them would size the image from unset values.
  Filter filter;
  int window;
  KelBorderKind border;
  T value;
  KelSize size;
  // An even window has its extra pixel behind the centre: 4 gives 1 before and 2 after, while 5
  // gives 2 and 2.
  int before = (window - 1) / 2, after = window / 2;
  int left = side(kelBorderInMemLeft, before), above = side(kelBorderInMemTop, before);
  Image<T> image{left + size.width + side(kelBorderInMemRight, after),
                 above + size.height + side(kelBorderInMemBottom, after),
                 1,
                 {.atStart = window % 2 == 0}};

  // The window's outermost pixel needs a derivative too, so its reach and the filter's add up.
  // With a window of 4 and the 5x5 filter a flagged left side gets 1 + 2 = 3 columns; a side
  // without its flag gets none, and the border rule has to supply the pixels.
  int side(int flag, int margin) const { return border & flag ? margin + filter.radius : 0; }
  const T* region() const { return image.at(left, above); }
  uint32_t bufferSize() const {
    int32_t bytes = 0;
    const KelDataKind type = sizeof(T) == 1 ? kelType8u : kelType32f;
    EXPECT_EQ(keliHarrisCornerGetBufferSize(size, filter.mask, window, type, 1, &bytes), kelOk);
    return uint32_t(bytes);
  }

  // The derivatives at a pixel, counted from the region's first.
  void derive(int x, int y, double& dx, double& dy) const {
    // The position may lie outside the region, since sums starts at -before on sides that are in
    // memory.
    dx = dy = 0;
    const int taps = 2 * filter.radius + 1;
    for (int j = 0; j < taps; ++j) {
      for (int i = 0; i < taps; ++i) {
        // With the 3x3 Sobel, i = 2 and j = 1 give wx = 1 * 2 = 2 and wy = 0 * 1 = 0.
        const int wx = filter.slope[i] * filter.mean[j], wy = filter.slope[j] * filter.mean[i];
        if (wx == 0 && wy == 0) continue;
        const double pixel = test::borderedPixel(image, {left, above, size.width, size.height}, border, &value,
                                                 x + i - filter.radius, y + j - filter.radius);
        dx += wx * pixel, dy += wy * pixel;
      }
    }
  }
};

// The symmetric matrix with a and c on its diagonal and b twice beside it, either for one pixel or
// summed over a window.
struct Matrix {
  double a = 0, b = 0, c = 0;
};

// The sums of the products over the window of every pixel. Products go on beyond the region's edges.
template <class T> std::vector<Matrix> sums(const Scene<T>& s) {
  // On a side in memory the products cover the window's margin as well, but not the filter's
  // radius, which derive adds when it reads. For a window of 4 and a region 5 wide, with both
  // sides flagged, a row has 1 + 5 + 2 = 8 products.
  const int left = s.border & kelBorderInMemLeft ? s.before : 0, above = s.border & kelBorderInMemTop ? s.before : 0;
  const int width = left + s.size.width + (s.border & kelBorderInMemRight ? s.after : 0);
  const int height = above + s.size.height + (s.border & kelBorderInMemBottom ? s.after : 0);
  std::vector<Matrix> products;
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      double dx, dy;
      s.derive(x - left, y - above, dx, dy);
      products.push_back({dx * dx, dx * dy, dy * dy});
    }
  }
  std::vector<Matrix> sums;
  for (int y = 0; y < s.size.height; ++y) {
    for (int x = 0; x < s.size.width; ++x) {
      Matrix& m = sums.emplace_back();
      for (int v = y - s.before; v <= y + s.after; ++v) {
        for (int u = x - s.before; u <= x + s.after; ++u) {
          // The border rule is applied a second time here, now to products instead of pixels. The
          // flags are masked off because flagged sides are already part of the table: there the
          // smallest u + left is 0.
          const int i = test::plainBorderIndex(u + left, width, s.border & 15, false, false);
          const int j = test::plainBorderIndex(v + above, height, s.border & 15, false, false);
          // A place without a pixel adds nothing, as if its derivatives were 0; the constant
          // border value enters through derive alone.
          if (i == test::kNoPixel || j == test::kNoPixel) continue;
          const Matrix& p = products[size_t(j * width + i)];
          m.a += p.a, m.b += p.b, m.c += p.c;
        }
      }
    }
  }
  return sums;
}

template <class T> KelResult harris(const Scene<T>& s, const Image<float>& out, float k, float scale) {
  const Buffer buffer(s.bufferSize(), s.window);
  const auto call = [&](auto function) {
    return function(s.region(), s.image.step, out.at(), out.step, s.size, s.filter.type, s.filter.mask, s.window, k,
                    scale, s.border, s.value, buffer.data());
  };
  // The branch has to be chosen at compile time: the generic lambda passes a const T*, which would
  // not compile with the function for the other pixel type.
  if constexpr (sizeof(T) == 1)
    return call(keliHarrisCorner_8u32f_C1R);
  else
    return call(keliHarrisCorner_32f_C1R);
}

// The response is det - k * trace * trace. Its scale fits Scharr, whose largest derivative is 255
// * (3 + 10 + 3) = 4080: a matrix entry sums window * window products of two derivatives, so a * c
// grows with the fourth power of 4080 * window. The tolerance of 1e-6 is meant for results of that
// size.
template <class T> void checkHarris(const Scene<T>& s) {
  // About 1 for the strongest corners.
  const float k = 0.04f, scale = float(1 / std::pow(255 * 4 * 4 * s.window, 4));
  const std::vector<Matrix> matrices = sums(s);
  Image<float> expected(s.size.width, s.size.height), out(s.size.width, s.size.height, 1, {.gap = 4});
  expected.fill([&](int x, int y, int) {
    const Matrix m = matrices[size_t(y * s.size.width + x)];
    return (m.a * m.c - m.b * m.b - double(k) * (m.a + m.c) * (m.a + m.c)) * double(scale);
  });
  ASSERT_EQ(harris(s, out, k, scale), kelOk);
  ASSERT_TRUE(test::same(expected, out, 1e-6)) << sizeof(T);
}

// A feature is cleared where trace * trace > threshold * det. With the threshold of 6, a = 5, b =
// 0, c = 1 gives 36 > 30 and is cleared, while a = 3, b = 0, c = 1 gives 16 against 18 and stays.
// Without any gradient both sides are 0 and the feature stays.
void checkLineSuppression(const Scene<uint8_t>& s) {
  constexpr float threshold = 6;
  const std::vector<Matrix> matrices = sums(s);
  Image<uint8_t> features(s.size.width, s.size.height), expected(s.size.width, s.size.height),
      out(s.size.width, s.size.height);
  // Features start at 1, so that a kept one cannot be mistaken for the 0 of a cleared one.
  features.randomize(1, 1, 255);
  const Buffer buffer(s.bufferSize());
  ASSERT_EQ(
      keliLineSuppression_8u_C1R(s.region(), s.image.step, features.at(), features.step, out.at(), out.step, s.size,
                                 s.filter.type, s.filter.mask, s.window, threshold, s.border, s.value, buffer.data()),
      kelOk);
  // This has to follow the call, because near the limit the expected pixel is copied from the
  // output.
  expected.fill([&](int x, int y, int) {
    const Matrix m = matrices[size_t(y * s.size.width + x)];
    const double square = (m.a + m.c) * (m.a + m.c), limit = double(threshold) * (m.a * m.c - m.b * m.b);
    if (std::abs(square - limit) < 1e-5 * square) return out.get(x, y);  // rounding decides
    return square > limit ? uint8_t(0) : features.get(x, y);
  });
  ASSERT_TRUE(test::same(expected, out));
}

TEST(Harris, EverySizeBorderAndFilter) {
  int run = 0;
  for (int height : {1, 2, 3, 4, 5, 7, 8, 12, 17}) {
    for (int width : {1, 2, 3, 4, 5, 6, 7, 8, 9, 13, 21, 35}) {
      for (const Filter& filter : kFilters) {
        for (int window = 1; window < 9; ++window) {
          for (int border = 0; border < 256; ++border) {
            // The low four bits name the kind of border and the high four the sides in memory, so
            // each of the three kinds meets all sixteen sets of sides.
            const int kind = border & 15;
            if (kind != 1 && kind != 3 && kind != 6 && border != kelBorderInMem) continue;
            // There are more than 165,000 combinations, so a sample must do. 61 and 307 are primes
            // that share no factor with the lengths of the loops, which lets the sample wander
            // through windows, filters and borders instead of hitting the same ones again.
            if (++run % (test::kSanitized ? 307 : 61)) continue;
            SCOPED_TRACE(testing::Message() << width << " x " << height << ", filter " << filter.type << " "
                                            << filter.mask << ", window " << window << ", border " << border);
            Scene<uint8_t> bytes{filter, window, border, 99, {width, height}};
            bytes.image.randomize(uint32_t(run));
            checkHarris(bytes);
            // Line suppression refuses the mirror border, as RefusesWhatItCannotDo shows.
            if (kind != kelBorderMirror) checkLineSuppression(bytes);
            Scene<float> floats{filter, window, border, 99.5f, {width, height}};
            floats.image.randomize(uint32_t(run), 0, 255);
            checkHarris(floats);
            if (HasFatalFailure()) return;
          }
        }
      }
    }
  }
}

// Sums run through a block and carry their last bits along, so the cut must be this one.
template <class T>
void checkCut(const Filter& filter, int window, KelSize size, std::vector<int> columns, std::vector<int> rows) {
  // A constant border of 0 without flags makes the image end with the region, and the products
  // beyond it are simply 0 in the planes below.
  Scene<T> s{filter, window, kelBorderConst, 0, size};
  std::mt19937 random(1);
  s.image.fill([&](int, int, int) { return random() % 256; });  // derivatives are exact then, of floats too
  // A window reaches before + after = window - 1 pixels beyond the region, so this leaves room for
  // the zeros on both sides.
  const int width = size.width + window, height = size.height + window;
  Image<float> planes[3] = {Image<float>(width, height), Image<float>(width, height), Image<float>(width, height)};
  for (auto& plane : planes) plane.fill([](int, int, int) { return 0; });
  for (int y = 0; y < size.height; ++y) {
    for (int x = 0; x < size.width; ++x) {
      double dx, dy;
      s.derive(x, y, dx, dy);
      const float u = float(dx), v = float(dy);
      // These are exact as well: the largest, 4080 * 4080 = 16,646,400, is below 2^24. Rounding
      // therefore starts with the sums, whose order the blocks decide.
      const float products[] = {u * u, u * v, v * v};
      for (int i = 0; i < 3; ++i) planes[i].set(x + s.before, y + s.before, products[i]);
    }
  }
  Image<float> expected(size.width, size.height), out(size.width, size.height);
  // Fills one rectangle of the expected image, with the ends exclusive. The box filter starts
  // afresh for each call, and kelBorderInMem lets it read the neighbouring products across the
  // cut.
  const auto block = [&](int x, int y, int endX, int endY) {
    const KelSize area{endX - x, endY - y};
    Image<float> means[3] = {Image<float>(area.width, area.height), Image<float>(area.width, area.height),
                             Image<float>(area.width, area.height)};
    const float zero = 0;
    uint8_t unused;
    for (int i = 0; i < 3; ++i) {
      ASSERT_EQ(
          filters::FilterBoxBorder_32f_C1R(planes[i].at(x + s.before, y + s.before), planes[i].step, means[i].at(),
                                           means[i].step, area, {window, window}, kelBorderInMem, &zero, &unused),
          kelOk);
    }
    for (int v = 0; v < area.height; ++v) {
      for (int u = 0; u < area.width; ++u) {
        const float a = means[0].get(u, v), b = means[1].get(u, v), c = means[2].get(u, v);
        const float trace = a + c, det = a * c;
        // The means are sums divided by window * window, and the response multiplies two of them,
        // hence the factor window^4. Keep the order of these float operations, since the results
        // are compared without a tolerance.
        expected.set(x + u, y + v, (det - (trace * trace * 0.04f + b * b)) * (float(std::pow(window, 4) * 1e-20f)));
      }
    }
  };
  // The outer columns and rows are strips of their own; those above and below have the corners.
  const int l = columns.front(), r = columns.back(), t = rows.front(), b = rows.back();
  // The strips are as wide as window and filter reach together. For a window of 14 and a radius of
  // 1 that is 6 + 1 = 7 at the left and 7 + 1 = 8 at the right, so a width of 250 has its last cut
  // at 242.
  block(0, 0, size.width, t);
  block(0, b, size.width, size.height);
  block(0, t, l, b);
  block(r, t, size.width, b);
  for (size_t j = 1; j < rows.size(); ++j) {
    for (size_t i = 1; i < columns.size(); ++i) block(columns[i - 1], rows[j - 1], columns[i], rows[j]);
  }
  ASSERT_EQ(harris(s, out, 0.04f, 1e-20f), kelOk);
  EXPECT_TRUE(test::same(expected, out));
}

TEST(Harris, CutIntoBlocks) {
  // The columns make blocks 3, 96, 96, 3 and 3 wide, the first and the last being the strips.
  checkCut<uint8_t>(kFilters[1], 5, {201, 190}, {3, 99, 195, 198}, {3, 87, 171, 187});
  checkCut<float>(kFilters[1], 5, {170, 90}, {3, 83, 163, 167}, {3, 83, 87});
  checkCut<float>(kFilters[1], 14, {250, 121}, {7, 119, 231, 242}, {7, 113});
  checkCut<uint8_t>(kFilters[0], 3, {110, 91}, {2, 98, 108}, {2, 89});  // where no cut matters
}

// The same pattern from end to end. Sums that ran along all of it would be off by 2 % in the end.
TEST(Harris, LongSides) {
  constexpr int side = 700'000, period = 7;
  std::mt19937 random(6);
  int pattern[period][period];
  for (auto& row : pattern)
    for (int& pixel : row) pixel = int(random() % 256);
  for (const KelSize size : {KelSize{side, 5}, KelSize{5, side}}) {
    Scene<uint8_t> s{kFilters[1], 6, kelBorderReplicate, 0, size};
    s.image.fill([&](int x, int y, int) { return pattern[y % period][x % period]; });
    Image<float> out(size.width, size.height);
    ASSERT_EQ(harris(s, out, 0.04f, 1e-15f), kelOk);
    // Walks along the long side, in the middle of the five rows or columns.
    const auto at = [&](int i) { return size.width == side ? out.get(i, 2) : out.get(2, i); };
    float most = 0;
    for (int i = 2 * period; i < side - 2 * period; ++i) {
      // Each pixel is compared with the one of the same phase near the start: i = 699,985 has
      // phase 6 and is held against 20. Two periods are left out at both ends, which is more than
      // the border can influence.
      most = std::max(most, std::abs(at(i) / at(2 * period + i % period) - 1));
    }
    EXPECT_LT(most, 3e-3) << size.width << " x " << size.height;
  }
}

// What pads the rows of the work buffer is no derivative, and its squares may not fit.
TEST(Harris, LeftoverBytesAreNotAdded) {
  const Scene<uint8_t> s{kFilters[0], 3, kelBorderReplicate, 0, {9, 4}};
  Image<float> out(9, 4);
  // Filled by hand so that the contents are known: read as 16-bit numbers they are -32640, while
  // this filter gives no more than 4 * 255 = 1020 either way.
  std::vector<uint8_t> buffer(s.bufferSize(), 0x80);
  EXPECT_EQ(keliHarrisCorner_8u32f_C1R(s.region(), s.image.step, out.at(), out.step, s.size, kelDiffFilterSobel,
                                       kelMask3x3, 3, 0.04f, 1, s.border, 0, buffer.data()),
            kelOk);
}

// Sums that have run through texture are not quite 0 behind it.
TEST(LineSuppression, KeepsFeaturesWhereThereIsNoGradient) {
  for (const Filter& filter : kFilters) {
    Scene<uint8_t> s{filter, 7, kelBorderReplicate, 0, {90, 90}};
    std::mt19937 random(1);
    s.image.fill([&](int, int y, int) { return y < 40 ? random() % 256 : 100; });
    Image<uint8_t> features(90, 90), out(90, 90);
    features.fill([](int, int, int) { return 9; });
    const Buffer buffer(s.bufferSize());
    ASSERT_EQ(keliLineSuppression_8u_C1R(s.region(), s.image.step, features.at(), 90, out.at(), 90, s.size, filter.type,
                                         filter.mask, s.window, 10, s.border, 0, buffer.data()),
              kelOk);
    // The first row whose window and filter see nothing but gray: with a radius of 1, row 44 reads
    // from row 40 on.
    for (int y = 40 + filter.radius + 3; y < 90; ++y) {
      for (int x = 0; x < 90; ++x) ASSERT_EQ(out.get(x, y), 9) << filter.type << " " << filter.mask << ", row " << y;
    }
  }
}

// An edge between two grays, which a finite threshold takes for the line that it is, and beside it texture, which none
// does. Callers with traps on may ask for such thresholds too.
TEST(LineSuppression, ThresholdsBeyondAllNumbers) {
  for (const int window : {3, 7}) {
    for (const float threshold : {3e38f, INFINITY}) {
      Scene<uint8_t> s{kFilters[0], window, kelBorderReplicate, 0, {48, 20}};
      std::mt19937 random(1);
      // The gray steps up at columns 10 and 20. Even the window of 7 reaches no further than
      // columns 6 to 14 from column 10, so it sees one edge alone.
      s.image.fill([&](int x, int, int) { return x < 24 ? 100 + x / 10 : random() % 256; });
      Image<uint8_t> features(48, 20), out(48, 20);
      features.fill([](int, int, int) { return 9; });
      const Buffer buffer(s.bufferSize());
      const test::Traps traps;
      ASSERT_EQ(
          keliLineSuppression_8u_C1R(s.region(), s.image.step, features.at(), 48, out.at(), 48, s.size,
                                     kelDiffFilterSobel, kelMask3x3, window, threshold, s.border, 0, buffer.data()),
          kelOk);
      for (int y = 0; y < 20; ++y) {
        // The determinant is 0 on the edge. Any finite threshold times 0 is 0, which the squared
        // trace exceeds; infinity times 0 is no number, the comparison fails and the feature
        // stays.
        ASSERT_EQ(out.get(10, y), std::isinf(threshold) ? 9 : 0) << "window " << window;
        ASSERT_EQ(out.get(36, y), 9) << "window " << window << ", threshold " << threshold;
      }
    }
  }
}

TEST(Harris, RefusesWhatItCannotDo) {
  float floats[64] = {}, out[64];
  uint8_t bytes[64] = {}, bytesOut[64], buffer[32768];
  // The defaults describe a call without a fault apart from working in place, so a row names just
  // what it breaks. A step of 31 is bad for floats but long enough for bytes, which is why the two
  // results can differ.
  struct Call {
    KelResult harris, lines;  // of floats, of bytes
    bool source = true;
    KelSize size{8, 8};
    int step = 32, filter = kelDiffFilterSobel, mask = kelMask3x3, border = kelBorderReplicate, window = 3;
  };
  // In the order of the checks, each with a fault that is found later.
  const Call calls[] = {
      {.harris = kelErrNullPtr, .lines = kelErrNullPtr, .source = false, .size = {0, 8}},
      {.harris = kelErrSize, .lines = kelErrSize, .size = {8, 0}, .step = 31},
      {.harris = kelErrStepMultiple, .lines = kelErrFilterType, .step = 31, .filter = 3},
      {.harris = kelErrFilterType, .lines = kelErrFilterType, .filter = 3, .mask = 44},
      {.harris = kelErrMaskSize, .lines = kelErrMaskSize, .mask = 44, .border = 0},
      {.harris = kelErrMaskSize, .lines = kelErrMaskSize, .filter = kelDiffFilterScharr, .mask = kelMask5x5},
      {.harris = kelErrMaskSize, .lines = kelErrMaskSize, .filter = kelDiffFilterCentral, .mask = kelMask5x5},
      {.harris = kelErrBorder, .lines = kelErrBorder, .border = kelBorderInMemTop, .window = 0},
      {.harris = kelErrBorder, .lines = kelErrBorder, .border = 0x101},
      {.harris = kelErrSize, .lines = kelErrBorder, .border = kelBorderMirror, .window = 0},
      {.harris = kelErrSize, .lines = kelErrSize, .step = -32, .window = 0},
      {.harris = kelErrStep, .lines = kelErrStep, .step = -32},
      {.harris = kelErrStep, .lines = kelErrStep, .step = 0},
      {kelErrInPlace, kelErrInPlace},
  };
  for (const Call& c : calls) {
    // Source and output are the same array here, and below the features and the output are, so the
    // last row gets through to the check for working in place.
    EXPECT_EQ(keliHarrisCorner_32f_C1R(c.source ? floats : nullptr, c.step, floats, 32, c.size, c.filter, c.mask,
                                       c.window, 0.04f, 1, c.border, 0, buffer),
              c.harris)
        << "call " << &c - calls;
    EXPECT_EQ(keliLineSuppression_8u_C1R(c.source ? bytes : nullptr, c.step, bytesOut, 8, bytesOut, 8, c.size, c.filter,
                                         c.mask, c.window, 1, c.border, 0, buffer),
              c.lines)
        << "call " << &c - calls;
  }
  // The output's step of 33 is reported before the source's short step and the unknown filter.
  EXPECT_EQ(keliHarrisCorner_8u32f_C1R(bytes, 7, out, 33, {8, 8}, 3, kelMask3x3, 3, 0.04f, 1, 1, 0, buffer),
            kelErrStepMultiple);
}

TEST(Harris, BufferSizes) {
  struct Case {
    KelSize size;
    int mask, window, type, bytes;
    KelResult result = kelOk;
    int channels = 1;
  };
  const Case cases[] = {
      {{1920, 1080}, kelMask3x3, 3, kelType8u, 251232},
      {{4, 100}, kelMask3x3, 3, kelType32f, 24744},
      {{1, 1}, kelMask5x5, 1, kelType8u, 380},
      // In the order of the checks.
      {{0, 1}, 44, 3, kelType8u, -1, kelErrSize},
      {{9, 9}, 44, 3, kelType16u, -1, kelErrMaskSize},
      {{9, 9}, kelMask3x3, 3, kelType16u, -1, kelErrDataType, 3},
      {{9, 9}, kelMask3x3, 0, kelType8u, -1, kelErrChannels, 3},
      {{9, 9}, kelMask3x3, 0, kelType8u, -1, kelErrSize},
      {{9, 9}, kelMask3x3, INT32_MIN, kelType8u, -1, kelErrSize},
      // 32-bit counts would wrap.
      {{4000, 4000}, kelMask3x3, 4000, kelType32f, -1, kelErrSizeTooLarge},
      {{9, 9}, kelMask3x3, INT32_MAX, kelType8u, -1, kelErrSizeTooLarge},
      {{INT32_MAX, INT32_MAX}, kelMask5x5, 3, kelType8u, -1, kelErrSizeTooLarge},
  };
  for (const Case& c : cases) {
    // Set to -1 before each call to show that a refused one leaves the size alone.
    int32_t bytes = -1;
    EXPECT_EQ(keliHarrisCornerGetBufferSize(c.size, c.mask, c.window, c.type, c.channels, &bytes), c.result);
    EXPECT_EQ(bytes, c.bytes) << "case " << &c - cases;
    bytes = -1;
    EXPECT_EQ(keliLineSuppressionGetBufferSize(c.size, c.mask, c.window, c.type, c.channels, &bytes), c.result);
    EXPECT_EQ(bytes, c.bytes) << "case " << &c - cases;
  }
  EXPECT_EQ(keliHarrisCornerGetBufferSize({0, 1}, 44, 3, kelType8u, 1, nullptr), kelErrNullPtr);
}

}  // namespace
}  // namespace kel::features
