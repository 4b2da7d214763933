// The mean of the pixels that a mask selects.
#include "kelcv/statistics.h"
#include "statistics/float_sums.h"
#include "statistics/reduce.h"

namespace kel::statistics {
namespace {

// Averages one channel over the pixels that a mask selects. Each entry point packs its pointers,
// steps and size into a Region for mean, which checks it and calls the sumSelected that fits the
// pixel type: whole numbers go through reduceExact, floats through one of two kernels built on
// FloatRow. Each way hands back a Sum, a total in double precision with the count of selected
// pixels, and the division is left to mean.
struct Sum {
  double total;
  int64_t count;
};

// --- 8-bit and 16-bit pixels: exact ---

template <class T, int Channels> Sum sumSelected(const Region<T, Channels, true>& r) {
  const auto totals = reduceExact<T, Channels, true>(r.image, r.mask, r.size, r.channel);
  return {double(totals.sum), totals.count};
}

// --- Floats ---

// The lanes are emptied into double precision after 240 blocks of 8 pixels, wherever in a row that is. The last pixels
// of each row, fewer than 8, have a sum of their own.
Sum MeanKernel_32f_C1MR(const Region<float, 1, true>& r) {
  constexpr int64_t pixelsOfRun = 240 * 8;
  const Gather<float, 1> gather(r.channel);
  // Counting starts from the whole region, and each row takes off what its mask left out. left
  // runs on from row to row: at width 100 a row uses 96 of it, so a run of 1920 pixels ends after
  // 20 rows.
  int64_t count = r.pixels(), left = pixelsOfRun;
  Doubles total{};
  Floats run{};
  const auto endRun = [&] {
    total += lowDoubles(run);
    total += highDoubles(run);
    run = Floats{};
    left = pixelsOfRun;
  };
  for (int64_t y = 0; y < r.size.height; ++y) {
    FloatRow<1, true> row(r, gather, y, 0);
    int64_t x = 0;
    while (x + 8 <= r.size.width) {
      // left and the rounded width are both multiples of 8, so the loop below stops exactly at
      // end. A width of 21 gives 16 pixels here and 5 to the loop of singles.
      const int64_t end = x + std::min(left, (r.size.width - x) & -8);
      left -= end - x;
#pragma GCC unroll 2  // keeps its speed wherever it lies
      for (; x < end; x += 8) run += row.four(x) + row.four(x + 4);
      if (left == 0) endRun();
    }
    float rest = 0;
    for (; x < r.size.width; ++x) rest += row.one(x)[0];
    total[0] += rest;
    count -= row.ignored();
  }
  // Brings in the run still open after the last row; without it up to 1912 pixels would be
  // missing.
  endRun();
  return {total[0] + total[1], count};
}

// In double precision throughout.
class DoubleSums {
 public:
  template <int Count> void add(const Floats (&block)[Count]) {
    for (const Floats v : block) {
      low_ += lowDoubles(v);
      high_ += highDoubles(v);
    }
  }
  // addRows calls this after each row, but nothing waits here in single precision.
  void endRows() {}
  double total() const { return (low_[0] + low_[1]) + (high_[0] + high_[1]); }

 private:
  Doubles low_{}, high_{};
};

Sum MeanKernel_32f_C3CMR(const Region<float, 3, true>& r) {
  DoubleSums sums;
  const int64_t count = addRegion<1, 8>(r, sums);
  return {sums.total(), count};
}

// Overload resolution prefers these plain functions to the template above, so floats do not reach
// reduceExact.
Sum sumSelected(const Region<float, 1, true>& r) { return MeanKernel_32f_C1MR(r); }
Sum sumSelected(const Region<float, 3, true>& r) { return MeanKernel_32f_C3CMR(r); }

// --- The mean ---

template <class T, int Channels> KelResult mean(const Region<T, Channels, true>& region, double* pMean) {
  if (!pMean) return kelErrNullPtr;
  if (const KelResult failed = region.check(kMaskStepOfMeans<T>)) return failed;
  // A mask that selects nothing gives a mean of 0 and kelOk.
  const Sum sum = sumSelected(region);
  *pMean = sum.count == 0 ? 0 : sum.total / double(sum.count);
  return kelOk;
}

}  // namespace
}  // namespace kel::statistics

using namespace kel::statistics;

KelResult keliMean_8u_C1MR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                           double* pMean) {
  return mean<uint8_t, 1>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMean);
}
KelResult keliMean_16u_C1MR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                            double* pMean) {
  return mean<uint16_t, 1>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMean);
}
KelResult keliMean_32f_C1MR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                            double* pMean) {
  return mean<float, 1>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, 1}, pMean);
}
KelResult keliMean_8u_C3CMR(const uint8_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                            int coi, double* pMean) {
  return mean<uint8_t, 3>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMean);
}
KelResult keliMean_16u_C3CMR(const uint16_t* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                             int coi, double* pMean) {
  return mean<uint16_t, 3>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMean);
}
KelResult keliMean_32f_C3CMR(const float* pSrc, int srcStep, const uint8_t* pMask, int maskStep, KelSize roiSize,
                             int coi, double* pMean) {
  return mean<float, 3>({{pSrc, srcStep}, {pMask, maskStep}, roiSize, coi}, pMean);
}
