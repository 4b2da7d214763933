// The mean and the standard deviation of a region, or of the pixels that a mask selects.
#include <cmath>

#include "kelcv/statistics.h"
#include "statistics/float_sums.h"
#include "statistics/reduce.h"

namespace kel::statistics {
namespace {

struct Moments {
  double count, sum, squares;
};

// --- 8-bit and 16-bit pixels: exact ---

template <class T, int Channels, bool Masked> Moments moments(const Region<T, Channels, Masked>& r) {
  const auto totals = reduceExact<T, Channels, Masked>(r.image, r.mask, r.size, r.channel);
  return {double(totals.count), double(totals.sum), double(totals.squares)};
}

// Without a mask, squares of 16-bit pixels are carried as those of v - 32768 and added row by row in double
// precision, which rounds them in regions of more than 2^23 pixels. With one, the rounding could be larger
// than all that few selected pixels add up to.
template <int Channels> Moments moments(const Region<uint16_t, Channels, false>& r) {
  int64_t sum = 0;
  double centred = 0;
  for (int64_t y = 0; y < r.size.height; ++y) {
    const KelSize row{r.size.width, 1};
    const auto totals = reduceExact<uint16_t, Channels, false>(r.image.from(y, 0), r.mask, row, r.channel);
    sum += totals.sum;
    centred += double(totals.squares - (totals.sum << 16) + (int64_t(r.size.width) << 30));
  }
  return {double(r.pixels()), double(sum), double((__int128(sum) << 16) - (__int128(r.pixels()) << 30)) + centred};
}

// --- Floats: in four lanes of single precision, emptied into double precision now and then ---

float sumOfFour(Floats v) { return (v[0] + v[2]) + (v[1] + v[3]); }

// First pass: values and their squares. The lanes are emptied after every row, or pair of rows, or only
// at the end.
template <bool OnlyAtEnd> class Sums {
 public:
  double sum = 0, squares = 0;

  template <int Count> void add(const Floats (&block)[Count]) {
    Floats values = block[0], products = block[0] * block[0];
    for (int i = 1; i < Count; ++i) values += block[i], products += block[i] * block[i];
    values_ += values;
    products_ += products;
  }
  void endRows() {
    if (!OnlyAtEnd) empty();
  }
  void empty() {
    sum += sumOfFour(values_);
    squares += sumOfFour(products_);
    values_ = products_ = Floats{};
  }

 private:
  Floats values_{}, products_{};
};

// Adds a part of a region to the total and says how many pixels it counts. Not inlined and with sums of its own, so
// that the lanes keep their registers.
template <int RowsAtOnce, int Pixels, class Part, bool OnlyAtEnd>
[[gnu::noinline]] int64_t addPart(const Part& part, int64_t head, Sums<OnlyAtEnd>& total) {
  Sums<OnlyAtEnd> sums = total;
  const int64_t count = addRegion<RowsAtOnce, Pixels>(part, sums, 0, head);
  sums.empty();
  total = sums;
  return count;
}

template <int Channels, bool Masked, int RowsAtOnce, int Pixels, bool OnlyAtEnd = false>
Moments addValues(const Region<float, Channels, Masked>& r, int64_t head) {
  Sums<OnlyAtEnd> total;
  int64_t count = 0;
  forEachPart(r.size, [&](int64_t x, int64_t y, KelSize size) {
    count += addPart<RowsAtOnce, Pixels>(r.part(x, y, size), head, total);
  });
  return {double(count), total.sum, total.squares};
}

// Channels, whether masked; rows side by side, pixels of each in a block, whether emptied only at the end.
constexpr auto MeanStdDevKernelSmall_32f_C1R = addValues<1, false, 2, 8, true>;
constexpr auto MeanStdDevKernelAligned_32f_C1R = addValues<1, false, 1, 4>;
constexpr auto MeanStdDevKernel_32f_C1R = addValues<1, false, 2, 8>;
constexpr auto MeanStdDevKernelSmall_32f_C3CR = addValues<3, false, 2, 4, true>;
constexpr auto MeanStdDevKernelAligned_32f_C3CR = addValues<3, false, 2, 8>;
constexpr auto MeanStdDevKernel_32f_C3CR = addValues<3, false, 2, 4>;
constexpr auto MeanStdDevKernel_32f_C1MR = addValues<1, true, 1, 8>;
constexpr auto MeanStdDevKernel_32f_C3CMR = addValues<3, true, 1, 8>;

// A region's size and its place in memory choose the kernel, and with it the last digits of the result.
Moments moments(const Region<float, 1, false>& r) {
  const auto address = reinterpret_cast<uintptr_t>(r.image.first());
  if (r.pixels() <= 5000 || r.size.width <= 3) return MeanStdDevKernelSmall_32f_C1R(r, 0);
  if (r.pixels() <= 99999 && address % 4 == 0 && r.image.step() % 16 == 0) {
    const int64_t untilBoundary = -(address / 4) & 3;  // of 16 bytes, in every row
    return MeanStdDevKernelAligned_32f_C1R(r, untilBoundary);
  }
  return MeanStdDevKernel_32f_C1R(r, 0);
}
Moments moments(const Region<float, 3, false>& r) {
  const auto address = reinterpret_cast<uintptr_t>(r.image.first());
  if (r.pixels() < 5000) return MeanStdDevKernelSmall_32f_C3CR(r, 0);
  if (address % 16 == 0 && r.image.step() % 16 == 0) return MeanStdDevKernelAligned_32f_C3CR(r, r.channel == 2);
  return MeanStdDevKernel_32f_C3CR(r, 0);
}
Moments moments(const Region<float, 1, true>& r) { return MeanStdDevKernel_32f_C1MR(r, 0); }
Moments moments(const Region<float, 3, true>& r) { return MeanStdDevKernel_32f_C3CMR(r, 0); }

// Second pass: squares of the deviations from the mean. Each of a block's two vectors has lanes of its
// own, and they are emptied only at the end.
struct Deviations {
  Floats squares[2] = {};

  template <int Count> void add(const Floats (&block)[Count]) {
    for (int i = 0; i < Count; ++i) squares[i] += block[i] * block[i];
  }
  void endRows() {}
};
template <int Channels, bool Masked>
double StdDevAroundMeanKernel_32f(const Region<float, Channels, Masked>& r, float mean) {
  constexpr int rowsAtOnce = Channels == 3 && !Masked ? 2 : 1;
  double total = 0;
  forEachPart(r.size, [&](int64_t x, int64_t y, KelSize size) {
    Deviations deviations;
    addRegion<rowsAtOnce, 8 / rowsAtOnce>(r.part(x, y, size), deviations, mean);
    total += sumOfFour(deviations.squares[0] + deviations.squares[1]);
  });
  return total;
}

// --- Both results ---

template <class T, int Channels, bool Masked>
KelResult meanDeviation(const Region<T, Channels, Masked>& region, double* pMean, double* pStdDev) {
  if (const KelResult failed = region.check(kMaskStepOfMeans<T>)) return failed;
  const Moments m = moments(region);
  double mean = 0, deviation = 0;
  if (m.count > 0) {
    const double share = 1.0 / m.count;
    mean = m.sum * share;
    deviation = std::sqrt(std::fabs(share * m.squares - mean * mean));
    if constexpr (std::is_same_v<T, float>) {
      // Two large squares in single precision leave few digits to their difference.
      if (pStdDev && 0.05 * mean * mean > deviation * deviation) {
        deviation = std::sqrt(StdDevAroundMeanKernel_32f(region, float(mean)) / m.count);
      }
    }
  }
  if (pMean) *pMean = mean;
  if (pStdDev) *pStdDev = deviation;
  return kelOk;
}

}  // namespace
}  // namespace kel::statistics

using namespace kel::statistics;

KelResult keliMean_StdDev_8u_C1R(const uint8_t* pSrc, int srcStep, KelSize roiSize, double* pMean, double* pStdDev) {
  return meanDeviation<uint8_t, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMean, pStdDev);
}
KelResult keliMean_StdDev_16u_C1R(const uint16_t* pSrc, int srcStep, KelSize roiSize, double* pMean, double* pStdDev) {
  return meanDeviation<uint16_t, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMean, pStdDev);
}
KelResult keliMean_StdDev_32f_C1R(const float* pSrc, int srcStep, KelSize roiSize, double* pMean, double* pStdDev) {
  return meanDeviation<float, 1, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, 1}, pMean, pStdDev);
}
KelResult keliMean_StdDev_8u_C3CR(const uint8_t* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                  double* pStdDev) {
  return meanDeviation<uint8_t, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMean, pStdDev);
}
KelResult keliMean_StdDev_16u_C3CR(const uint16_t* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                   double* pStdDev) {
  return meanDeviation<uint16_t, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMean, pStdDev);
}
KelResult keliMean_StdDev_32f_C3CR(const float* pSrc, int srcStep, KelSize roiSize, int coi, double* pMean,
                                   double* pStdDev) {
  return meanDeviation<float, 3, false>({{pSrc, srcStep}, {nullptr, 0}, roiSize, coi}, pMean, pStdDev);
}
KelResult keliMean_StdDev_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                  double* pMean, double* pStdDev) {
  return meanDeviation<uint8_t, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMean, pStdDev);
}
KelResult keliMean_StdDev_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                   KelSize roiSize, double* pMean, double* pStdDev) {
  return meanDeviation<uint16_t, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMean, pStdDev);
}
KelResult keliMean_StdDev_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                   double* pMean, double* pStdDev) {
  return meanDeviation<float, 1, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMean, pStdDev);
}
KelResult keliMean_StdDev_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                   KelSize roiSize, int coi, double* pMean, double* pStdDev) {
  return meanDeviation<uint8_t, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMean, pStdDev);
}
KelResult keliMean_StdDev_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep,
                                    KelSize roiSize, int coi, double* pMean, double* pStdDev) {
  return meanDeviation<uint16_t, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMean, pStdDev);
}
KelResult keliMean_StdDev_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                                    int coi, double* pMean, double* pStdDev) {
  return meanDeviation<float, 3, true>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMean, pStdDev);
}
