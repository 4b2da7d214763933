/*
 * Times means, deviations, extrema and norms on 8-bit, 16-bit and float images, with plain loops
 * for comparison and a bare read of the bytes as the limit. call and callMasked turn a library
 * function, its frames and its trailing arguments into a lambda; forms and norms use them to
 * register the same variants for each pixel type. The lambdas hold references to the static frames
 * and write to the shared result variables below, so each run overwrites the results of the one
 * before.
 */
#include <algorithm>

#include "core/simd.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

// As many bytes in three channels as in one.
static Frame<uint8_t> gray8u, colour8u{640, 1080, 3}, mask;
static Frame<uint16_t> gray16u, colour16u{640, 1080, 3};
static Frame<float> gray32f, colour32f{640, 1080, 3};

// Also receives the results of the norms, from the library and from plainNorm alike.
static double average, deviation;
static float low, high;
static KelPoint lowest, highest;

// Binds a function to an image. The trailing arguments are copied, which for results such as
// &average copies just the pointer, while the image is held by reference and must outlive the
// lambda.
template <class Function, class T, class... More> auto call(Function f, const Frame<T>& image, More... more) {
  return [=, &image] { f(image.data(), image.step, image.size(), more...); };
}
// Like call, with the mask's pointer and step placed after the image's. The size comes from the
// image, so the mask must be at least as large; the 640 pixel wide colour frames use only its left
// part.
template <class Function, class T, class... More> auto callMasked(Function f, const Frame<T>& image, More... more) {
  return [=, &image] { f(image.data(), image.step, mask.data(), mask.step, image.size(), more...); };
}

// The limit: a sum over all bytes.
template <class T> auto read(const Frame<T>& image) {
  return [&image] {
    Longs sum{};
    const auto *bytes = reinterpret_cast<const char*>(image.data()), *end = bytes + image.bytes();
#pragma GCC unroll 4
    // Advances 16 bytes at a time and stops only on an exact match with end, so the number of
    // bytes must be a multiple of 16.
    for (; bytes != end; bytes += 16) sum += sumBytes(load<Bytes>(bytes));
    // Nobody uses the sum, so without this the compiler could drop the whole loop.
    benchmark::DoNotOptimize(sum);
  };
}

// Visits one element per pixel together with its mask value. It suits single-channel frames only:
// with three channels, x would step through channels and stop after a third of the row. The plain
// loops are given the gray frames for this reason.
template <class T, class Use> void forEachPixel(const Frame<T>& image, Use use) {
  for (int y = 0; y < image.height; ++y)
    for (int x = 0; x < image.width; ++x) use(image.row(y)[x], mask.row(y)[x]);
}

// --- Means under a mask ---

template <class T> auto plainMean(const Frame<T>& image) {
  return [&image] {
    double sum = 0;
    int count = 0;
    forEachPixel(image, [&](T v, uint8_t selected) {
      if (selected) sum += v, ++count;
    });
    // Divides by the selected pixels, not by all of them, so the mask must select at least one;
    // otherwise 0 / 0 gives NaN.
    average = sum / count;
  };
}
static Group mean8u = Group("mean 8u")
                          .add("C1M", callMasked(keliMean_8u_C1MR, gray8u, &average))
                          .add("C3CM", callMasked(keliMean_8u_C3CMR, colour8u, 2, &average))
                          .add("plain loop", plainMean(gray8u))
                          .add("read", read(gray8u));
static Group mean16u = Group("mean 16u")
                           .add("C1M", callMasked(keliMean_16u_C1MR, gray16u, &average))
                           .add("C3CM", callMasked(keliMean_16u_C3CMR, colour16u, 2, &average))
                           .add("plain loop", plainMean(gray16u))
                           .add("read", read(gray16u));
static Group mean32f = Group("mean 32f")
                           .add("C1M", callMasked(keliMean_32f_C1MR, gray32f, &average))
                           .add("C3CM", callMasked(keliMean_32f_C3CMR, colour32f, 2, &average))
                           .add("plain loop", plainMean(gray32f))
                           .add("read", read(gray32f));

// --- Means with deviations, and extrema ---

template <class T> auto plainDeviation(const Frame<T>& image) {
  return [&image] {
    double sum = 0, squares = 0;
    // One pass over all pixels is enough, and the mask is ignored. Values 2 and 4 give a sum of 6
    // and squares of 20, hence a mean of 3 and 20 / 2 - 3 * 3 = 1 below. The squares are taken in
    // double because 65535 * 65535 overflows an int.
    forEachPixel(image, [&](T v, uint8_t) { sum += v, squares += double(v) * double(v); });
    average = sum / (image.width * image.height);
    deviation = squares / (image.width * image.height) - average * average;
  };
}
template <class T> auto plainExtrema(const Frame<T>& image) {
  return [&image] {
    // Starting from a real pixel avoids a special start value for each type, but the image must
    // not be empty.
    T least = image.row(0)[0], most = least;
    forEachPixel(image, [&](T v, uint8_t) { least = std::min(least, v), most = std::max(most, v); });
    // Only the two values are kept, whereas the library calls are also handed lowest and highest.
    low = float(least), high = float(most);
  };
}

// Registers the four library variants and the read for one pixel type. The result pointers in out
// go last in each call, so one helper serves the deviations with two results and the extrema with
// four. The caller adds the plain loop beforehand, because that depends on the statistic.
template <class T, class C1, class C3C, class C1M, class C3CM, class... Out>
Group forms(Group group, const Frame<T>& gray, const Frame<T>& colour, C1 c1, C3C c3c, C1M c1m, C3CM c3cm, Out... out) {
  return group.add("C1", call(c1, gray, out...))
      .add("C3C", call(c3c, colour, 2, out...))
      .add("C1M", callMasked(c1m, gray, out...))
      .add("C3CM", callMasked(c3cm, colour, 2, out...))
      .add("read", read(gray));
}
static Group deviation8u =
    forms(Group("deviation 8u").add("plain loop", plainDeviation(gray8u)), gray8u, colour8u, keliMean_StdDev_8u_C1R,
          keliMean_StdDev_8u_C3CR, keliMean_StdDev_8u_C1MR, keliMean_StdDev_8u_C3CMR, &average, &deviation);
static Group deviation16u = forms(Group("deviation 16u").add("plain loop", plainDeviation(gray16u)), gray16u, colour16u,
                                  keliMean_StdDev_16u_C1R, keliMean_StdDev_16u_C3CR, keliMean_StdDev_16u_C1MR,
                                  keliMean_StdDev_16u_C3CMR, &average, &deviation);
static Group deviation32f = forms(Group("deviation 32f").add("plain loop", plainDeviation(gray32f)), gray32f, colour32f,
                                  keliMean_StdDev_32f_C1R, keliMean_StdDev_32f_C3CR, keliMean_StdDev_32f_C1MR,
                                  keliMean_StdDev_32f_C3CMR, &average, &deviation);
static Group extrema8u =
    forms(Group("extrema 8u").add("plain loop", plainExtrema(gray8u)), gray8u, colour8u, keliMinMaxIndx_8u_C1R,
          keliMinMaxIndx_8u_C3CR, keliMinMaxIndx_8u_C1MR, keliMinMaxIndx_8u_C3CMR, &low, &high, &lowest, &highest);
static Group extrema16u =
    forms(Group("extrema 16u").add("plain loop", plainExtrema(gray16u)), gray16u, colour16u, keliMinMaxIndx_16u_C1R,
          keliMinMaxIndx_16u_C3CR, keliMinMaxIndx_16u_C1MR, keliMinMaxIndx_16u_C3CMR, &low, &high, &lowest, &highest);
static Group extrema32f =
    forms(Group("extrema 32f").add("plain loop", plainExtrema(gray32f)), gray32f, colour32f, keliMinMaxIndx_32f_C1R,
          keliMinMaxIndx_32f_C3CR, keliMinMaxIndx_32f_C1MR, keliMinMaxIndx_32f_C3CMR, &low, &high, &lowest, &highest);

// --- Norms under a mask: of an image, of a difference, and relative ones ---

static Frame<uint8_t> other8u, otherColour8u{640, 1080, 3};
static Frame<uint16_t> other16u, otherColour16u{640, 1080, 3};
static Frame<float> other32f, otherColour32f{640, 1080, 3};

// The overload for two images. Where a second frame follows the first, both overloads match, and
// this one wins as the more specialised; the other would copy that frame into the lambda. Both the
// second image and the mask must cover the size of the first.
template <class Function, class T, class... More>
auto callMasked(Function f, const Frame<T>& a, const Frame<T>& b, More... more) {
  return [=, &a, &b] { f(a.data(), a.step, b.data(), b.step, mask.data(), mask.step, a.size(), more...); };
}
// Folds the selected pixels into one total; add decides how, so the three norms share a loop. The
// total starts at 0, which suits addLargest as long as no pixel is negative.
template <class T, class Add> auto plainNorm(const Frame<T>& image, Add add) {
  return [=, &image] {
    double total = 0;
    forEachPixel(image, [&](T v, uint8_t selected) {
      if (selected) add(total, double(v));
    });
    average = total;
  };
}
// For the pixels 3 and 4, addLargest arrives at 4, addValue at 7 and addSquare at 25.
static void addLargest(double& total, double v) { total = std::max(total, v); }
static void addValue(double& total, double v) { total += v; }
static void addSquare(double& total, double v) { total += v * v; }

// diff and rel share the type Pair, and their three-channel forms share PairC3C. Swapped arguments
// would therefore still compile and only put the times under the wrong names, so the order in the
// calls below matters.
template <class T, class Norm, class NormC3C, class Pair, class PairC3C, class Add>
Group norms(Group group, const Frame<T>& gray, const Frame<T>& colour, const Frame<T>& other,
            const Frame<T>& otherColour, Norm c1, NormC3C c3c, Pair diff, PairC3C diffC3C, Pair rel, PairC3C relC3C,
            Add add) {
  // The plain loop covers only the norm of a single image. The difference and relative forms read
  // two images, so "read both" is their limit, where "read" is that of the first two variants.
  return group.add("C1M", callMasked(c1, gray, &average))
      .add("C3CM", callMasked(c3c, colour, 2, &average))
      .add("plain loop", plainNorm(gray, add))
      .add("read", read(gray))
      .add("difference C1M", callMasked(diff, gray, other, &average))
      .add("difference C3CM", callMasked(diffC3C, colour, otherColour, 2, &average))
      .add("relative C1M", callMasked(rel, gray, other, &average))
      .add("relative C3CM", callMasked(relC3C, colour, otherColour, 2, &average))
      .add("read both", [read1 = read(gray), read2 = read(other)] { read1(), read2(); });
}
static Group normInf8u = norms(Group("norm Inf 8u"), gray8u, colour8u, other8u, otherColour8u, keliNorm_Inf_8u_C1MR,
                               keliNorm_Inf_8u_C3CMR, keliNormDiff_Inf_8u_C1MR, keliNormDiff_Inf_8u_C3CMR,
                               keliNormRel_Inf_8u_C1MR, keliNormRel_Inf_8u_C3CMR, addLargest);
static Group normL18u =
    norms(Group("norm L1 8u"), gray8u, colour8u, other8u, otherColour8u, keliNorm_L1_8u_C1MR, keliNorm_L1_8u_C3CMR,
          keliNormDiff_L1_8u_C1MR, keliNormDiff_L1_8u_C3CMR, keliNormRel_L1_8u_C1MR, keliNormRel_L1_8u_C3CMR, addValue);
static Group normL28u = norms(Group("norm L2 8u"), gray8u, colour8u, other8u, otherColour8u, keliNorm_L2_8u_C1MR,
                              keliNorm_L2_8u_C3CMR, keliNormDiff_L2_8u_C1MR, keliNormDiff_L2_8u_C3CMR,
                              keliNormRel_L2_8u_C1MR, keliNormRel_L2_8u_C3CMR, addSquare);
static Group normInf16u =
    norms(Group("norm Inf 16u"), gray16u, colour16u, other16u, otherColour16u, keliNorm_Inf_16u_C1MR,
          keliNorm_Inf_16u_C3CMR, keliNormDiff_Inf_16u_C1MR, keliNormDiff_Inf_16u_C3CMR, keliNormRel_Inf_16u_C1MR,
          keliNormRel_Inf_16u_C3CMR, addLargest);
static Group normL116u = norms(Group("norm L1 16u"), gray16u, colour16u, other16u, otherColour16u, keliNorm_L1_16u_C1MR,
                               keliNorm_L1_16u_C3CMR, keliNormDiff_L1_16u_C1MR, keliNormDiff_L1_16u_C3CMR,
                               keliNormRel_L1_16u_C1MR, keliNormRel_L1_16u_C3CMR, addValue);
static Group normL216u = norms(Group("norm L2 16u"), gray16u, colour16u, other16u, otherColour16u, keliNorm_L2_16u_C1MR,
                               keliNorm_L2_16u_C3CMR, keliNormDiff_L2_16u_C1MR, keliNormDiff_L2_16u_C3CMR,
                               keliNormRel_L2_16u_C1MR, keliNormRel_L2_16u_C3CMR, addSquare);
static Group normInf32f =
    norms(Group("norm Inf 32f"), gray32f, colour32f, other32f, otherColour32f, keliNorm_Inf_32f_C1MR,
          keliNorm_Inf_32f_C3CMR, keliNormDiff_Inf_32f_C1MR, keliNormDiff_Inf_32f_C3CMR, keliNormRel_Inf_32f_C1MR,
          keliNormRel_Inf_32f_C3CMR, addLargest);
static Group normL132f = norms(Group("norm L1 32f"), gray32f, colour32f, other32f, otherColour32f, keliNorm_L1_32f_C1MR,
                               keliNorm_L1_32f_C3CMR, keliNormDiff_L1_32f_C1MR, keliNormDiff_L1_32f_C3CMR,
                               keliNormRel_L1_32f_C1MR, keliNormRel_L1_32f_C3CMR, addValue);
static Group normL232f = norms(Group("norm L2 32f"), gray32f, colour32f, other32f, otherColour32f, keliNorm_L2_32f_C1MR,
                               keliNorm_L2_32f_C3CMR, keliNormDiff_L2_32f_C1MR, keliNormDiff_L2_32f_C3CMR,
                               keliNormRel_L2_32f_C1MR, keliNormRel_L2_32f_C3CMR, addSquare);
