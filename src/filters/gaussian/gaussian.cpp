// Gaussian filters: along every row, and then down the columns of the filtered rows, which wait in a ring as floats.
//
// Results are promised to the bit, so that sums have orders of additions of their own. Values at the same distance
// from the centre always come together.
#include <cmath>
#include <type_traits>

#include "core/border.h"
#include "core/buffer_size.h"
#include "core/scratch.h"
#include "filters/gaussian/gaussian_spec.h"
#include "filters/ordered_sums.h"
#include "filters/row_parts.h"
#include "filters/row_ring.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

// Integers are rounded, or cut off.
template <class Dst, bool CutOff = false, bool AnySums = true> struct GaussianSums {
  using Tap = float;
  using Target = Dst;

  // One tap goes into all lanes, so that a vector of neighbouring values is weighed by a single
  // multiplication.
  Floats weight(float tap) const { return spread(tap); }
  // Floats are stored as they are, which is also how filtered rows reach the ring: nothing is
  // rounded between the two passes. For integers, a sum of 2.7 becomes 3, or 2 with CutOff.
  // AnySums goes on to storeWhole and is false only where the weights rule out sums near 32 bits.
  template <int N> void write(const Group<Floats, N>& sums, Dst* out) const {
    if constexpr (std::is_same_v<Dst, float>)
      store(out, sums);
    else
      storeWhole<AnySums>(sums, out, [](Floats sum) { return CutOff ? truncateToInts(sum) : roundToInts(sum); });
  }
};

// --- Orders of addition, of pairs from the outermost one inwards, and the centre ---

constexpr Symmetric inwards{[](const auto& p) { return inOrder(p) + p.centre(); }};
// This order and the next are for five taps, with p(0) the outer pair and p(1) the inner one. They
// are not interchangeable: with a centre of 1e8, an inner pair of 1 and an outer pair of -1e8,
// this one gives 0, because 1e8 + 1 is 1e8 in a float, and the next one gives 1.
constexpr Symmetric outwards{[](const auto& p) { return (p.centre() + p(1)) + p(0); }};
constexpr Symmetric innerPairLast{[](const auto& p) { return (p.centre() + p(0)) + p(1); }};

// The inner pairs are summed from zero first, then come the outermost pair and the centre. Nine
// taps make four pairs: ((((0 + p(1)) + p(2)) + p(3)) + p(0)) + centre. Here p.taps counts pairs,
// not the taps of the whole kernel.
constexpr Symmetric outermostLate{[](const auto& p) {
  auto s = zero(p);
  for (int64_t k = 1; k < p.taps; ++k) s = s + p(k);
  return (s + p(0)) + p.centre();
}};
constexpr Symmetric outermostLateInFours{[](const auto& p) {
  // Within a block, the first and third pairs meet, and so do the second and fourth, before they
  // join the sum. Eleven taps have the pairs 0 to 4, of which 1 to 4 are one block: (p(1) + p(3))
  // + (p(2) + p(4)).
  const auto s = addInBlocks<4>(p, zero(p), 1, p.taps,
                                [&](auto sum, int64_t k) { return sum + ((p(k) + p(k + 2)) + (p(k + 1) + p(k + 3))); });
  return (s + p(0)) + p.centre();
}};

// The outermost pair, then eight at a time, and then those that are left, one by one.
template <class AddEight> constexpr auto inEights(AddEight addEight) {
  // `flatten` asks the compiler to inline every call in the body, so that addEight and the pairs
  // cost no calls inside the loop.
  const auto order = [=](const auto& p) __attribute__((flatten)) {
    auto s = p(0);
    int64_t k = 1;
    // A block needs eight pairs beside the outermost one. With 21 taps there are ten pairs: p(0)
    // starts the sum, 1 to 8 are one block, p(9) follows alone, and the centre comes last.
    for (; k + 8 <= p.taps; k += 8) s = addEight(p, s, k);
    for (; k < p.taps; ++k) s = s + p(k);
    return s + p.centre();
  };
  return Symmetric{order};
}
// The running sum takes the first three pairs of the block, then the next three as one sum, then
// the last two as one sum.
constexpr auto inwardsInEights = inEights([](const auto& p, const auto& s, int64_t k) {
  return (((s + p(k)) + (p(k + 1) + p(k + 2))) + ((p(k + 3) + p(k + 4)) + p(k + 5))) + (p(k + 6) + p(k + 7));
});
constexpr auto inTrees = inEights([](const auto& p, const auto& s, int64_t k) { return addTrees(p, s, k, k + 8); });
// Differs from inwardsInEights in the last two pairs only: p(k + 7) joins the half with the
// running sum, and p(k + 6) the other half, before the halves meet.
constexpr auto inHalves = inEights([](const auto& p, const auto& s, int64_t k) {
  return (((s + p(k)) + (p(k + 1) + p(k + 2))) + p(k + 7)) + (((p(k + 3) + p(k + 4)) + p(k + 5)) + p(k + 6));
});

// `isEnd`: the windows of this part reach beyond the row, where its pixels are made.
template <class Src, int Channels, int Taps>
void fillPart(Run<GaussianSums<float>, Channels, Taps, Src>& run, bool isEnd) {
  // Chooses the order of additions along a row from the type, the channels and the taps. Every
  // branch is part of the promised bits, so merging two that look alike changes results. Taps is 0
  // where the count is known only at run time, and run.taps has it then.
  constexpr bool floats = std::is_same_v<Src, float>;
  if constexpr (Taps == 3) {
    run.fillRest(inwards);
  } else if constexpr (Taps == 5 && Channels == 1 && floats) {
    run.template fillRestInBlocks<4>(outwards, innerPairLast);
  } else if constexpr (Taps == 5) {
    // Only integers with one channel get here with isEnd making a difference: the pixels at the
    // ends of a row add their pairs in another order than those in the middle.
    if (isEnd && Channels == 1)
      run.fillRest(inwards);
    else
      run.fillRest(outwards);
  } else if constexpr (Taps == 7) {
    run.fillRest(sevenInTwos);
  } else if constexpr (Channels == 1) {
    // Nine taps or more from here on, as the shorter kernels have been dealt with above.
    run.template fillRestInBlocks<8>(outermostLate, outermostLateInFours);
  } else if (run.taps < 19) {
    // Seventeen taps have eight pairs, one too few for a block of eight behind p(0); nineteen have
    // nine.
    run.fillRest(inwards);  // there are no eight pairs beside the outermost one
  } else if constexpr (std::is_same_v<Src, uint16_t>) {
    // Three channels of 16-bit unsigned values use inHalves where the other types use inTrees.
    run.template fillRestInBlocks<4>(inwardsInEights, inHalves);
  } else {
    run.template fillRestInBlocks<4>(inwardsInEights, inTrees);
  }
}

// --- Engine ---

template <class T, int Channels> struct GaussianFilter {
  Rows<const T> src;
  Rows<T> dst;
  KelSizeL size;
  Border border;
  // One value for each channel, read only for rows that consist of the border value and by the
  // parts of a row.
  const T* borderValue;
  const float* kernel;  // from the outermost tap to the centre
  // Odd and at least 3, which filterGaussian checks. The kernel has taps / 2 + 1 weights, as each
  // one but the centre serves two taps.
  int64_t taps;

  // Three, five and seven taps are compiled with their count as a constant. All others share one
  // version, in which a count of 0 stands for reading `taps`.
  void run(uint8_t* buffer) const {
    if (taps == 3)
      run<3>(buffer);
    else if (taps == 5)
      run<5>(buffer);
    else if (taps == 7)
      run<7>(buffer);
    else
      run<0>(buffer);
  }

 private:
  template <int Taps> void run(uint8_t* buffer) const {
    // All rows begin at a cache line.
    const int64_t length = roundUp(size.width * Channels, 16);
    // The buffer has room for one row more, of which the ends of a row take a part.
    const int64_t spare = std::max<int64_t>(length - 3 * (taps / 2) * Channels, 0);
    // Sharing the spare room evenly never claims more than that one extra row. For a width of 100
    // and five taps, length is 112, spare 112 - 6 = 106 and room 112 + 21 = 133, so the ring takes
    // 665 floats of the 672 in six rows. For narrow images spare would be negative, and the limit
    // of 0 keeps room from falling below length.
    const int64_t room = length + spare / taps;
    Scratch scratch(buffer);
    RowRing<float> ring(scratch.take<float>(taps * room, 64), length, taps, room);
    // The ends of rows are put together in what the ring has left of the buffer. No size is
    // claimed for that, so this has to stay the last piece taken from scratch.
    const RowParts<T, Channels> parts{size.width, border, borderValue, taps, taps / 2, scratch.take<T>(0)};
    // With its own weights, no sum comes near 32 bits. But callers may have changed them.
    float weights = 0;
    // The centre is counted twice, which only makes the bound a little larger: the weights 0.25
    // and 0.5 of three taps give 1.5, not 1.
    for (int64_t k = 0; k <= taps / 2; ++k) weights += 2 * std::abs(kernel[k]);
    // Each of the two passes enlarges a value by at most `weights`, so with 100 the largest sum is
    // 100 * 100 * 65535, about 655 million, well below the 2147 million that 32 bits hold. The
    // comparison is negated so that a NaN among the weights counts as any sums too.
    const bool anySums = !std::is_same_v<T, float> && !(weights <= 100);
    // The first function turns a row of the window into a source row or kBorderValue, the second
    // filters that row into the ring, and the third writes output row y from the rows in the ring.
    ring.walk(
        size.height, [&](int64_t row) { return borderIndex(row, size.height, border.kind, border.top, border.bottom); },
        [&](int64_t row, float* out) {
          // kBorderValue is a mark and not a row number, so it must never reach src.from.
          if (row == kBorderValue)
            fillBorder(out);
          else
            filterRow<Taps>(parts, src.from(row, 0).first(), out);
        },
        [&](int64_t y) {
          T* const out = dst.from(y, 0).first();
          if (anySums)
            combineRows<Taps, true>(ring, out);
          else
            combineRows<Taps, false>(ring, out);
        });
  }

  // Rows of the border value are not filtered.
  void fillBorder(float* out) const {
    // Filtering such a row would multiply the value by the sum of the weights. This leaves the
    // value itself, whatever the weights add up to.
    float pixel[Channels];
    std::copy_n(borderValue, Channels, pixel);
    fillPixels<sizeof pixel>(pixel, out, size.width);
  }

  template <int Taps> void filterRow(const RowParts<T, Channels>& parts, const T* row, float* out) const {
    // A row that is shorter than its ends together is a single part.
    const int64_t width = size.width, radius = taps / 2;
    // With five taps the radius is 2, so a row of three pixels is short: its left and right ends
    // would overlap.
    const bool isShort = width < 2 * radius;
    // Pixels from first to last have their whole window in memory. With a width of 10 and a radius
    // of 2 these are 2 to 7; where the border says that the pixels on the left exist in memory,
    // they begin at 0. A short row has first and last at its width, so that no middle is left.
    const int64_t first = isShort ? width : border.left ? 0 : radius;
    const int64_t last = isShort || border.right ? width : width - radius;
    parts.forEach(row, out, first, last, [&](RowPart part, const T* window, float* to, int64_t pixels) {
      Run<GaussianSums<float>, Channels, Taps, T> run({}, kernel, taps, window, to, pixels);
      // A short row is not a middle part, but it still adds in the order of one.
      fillPart(run, part != RowPart::middle && !isShort);
    });
  }

  template <int Taps, bool AnySums> void combineRows(const RowRing<float>& ring, T* out) const {
    // Signed 16-bit values with five taps are cut off instead of rounded, and only here, when the
    // final sums are written. Rows of the same filter stay floats.
    const GaussianSums<T, std::is_same_v<T, int16_t> && Taps == 5, AnySums> sums;
    // Counts values, not pixels: down a column, each channel meets only its own kind, so three
    // channels are just a row three times as long.
    const int64_t n = size.width * Channels;
    if constexpr (Taps == 0) {
      // The count of rows is known only at run time, so each row is looked up in the ring by its
      // place in the window.
      fillAllSums<0, 16>(
          sums, kernel, taps, [ring](int64_t k) { return ring[k]; }, inwards, out, n);
    } else {
      const float* rows[Taps];
      // ring[k] means the k-th row of the current window, so the pointers hold for this output row
      // only and are fetched again for the next.
      for (int k = 0; k < Taps; ++k) rows[k] = ring[k];
      const auto row = [rows](int64_t k) { return rows[k]; };
      // Seven taps keep the order they have along rows. The others all go inwards here, even five
      // taps, which mostly go outwards along rows.
      if constexpr (Taps == 7)
        fillAllSums<7, 16>(sums, kernel, taps, row, sevenInTwos, out, n);
      else
        fillAllSums<Taps, 16>(sums, kernel, taps, row, inwards, out, n);
    }
  }
};

// --- Checks ---

template <int Channels, class T>
KelResult filterGaussian(Rows<const T> src, Rows<T> dst, KelSizeL size, KelBorderKind border, const T* borderValue,
                         const KelGaussianSpec* pSpec, uint8_t* buffer) {
  // The order of these checks is visible to callers: if several arguments are bad, the first
  // failing check decides the error.
  if (!src || !dst || !buffer || !pSpec) return kelErrNullPtr;
  // A row of 100 pixels with three channels of 16 bits needs steps of at least 600 bytes.
  const ByteCount rowBytes = ByteCount(size.width) * Channels * int(sizeof(T));  // the size itself comes next
  if (src.step() < rowBytes || dst.step() < rowBytes) return kelErrStep;
  if (isEmpty(size)) return kelErrSize;
  if (src.splitsElements() || dst.splitsElements()) return kelErrStepMultiple;
  border = withoutUnusedKind(border);
  if (!isFilterBorder(border)) return kelErrBorder;
  // For the other kinds of border a null value is allowed. This has to come before the value is
  // used below.
  if (!borderValue && kindOf(border) == kelBorderConst) return kelErrNullPtr;
  const int taps = load<KelGaussianSpec>(pSpec).kernelSize;
  // The engine takes taps / 2 as the radius on both sides of one centre, which holds for odd
  // counts only.
  if (taps < 3 || taps % 2 == 0) return kelErrBadArg;
  // The filter keeps no more than a pointer, so `value` must live until run returns.
  const auto value = ownBorderValue<Channels>(border, borderValue);
  GaussianFilter<T, Channels>{src, dst, size, Border(border), value, gaussianKernel(pSpec), taps}.run(buffer);
  return kelOk;
}

// The 32-bit interface.
template <int Channels, class T>
KelResult filterGaussian(Rows<const T> src, Rows<T> dst, KelSize size, KelBorderKind border, const T* borderValue,
                         const uint8_t* pSpec, uint8_t* buffer) {
  if (!src || !dst || !pSpec || !buffer) return kelErrNullPtr;
  // Only steps that are not positive fail here. One that is positive but too short for a row is
  // found later, by the function above, so a bad kernel size or data type is reported before it.
  if (src.step() < 1 || dst.step() < 1) return kelErrStep;
  if (isEmpty(size)) return kelErrSize;
  const auto header = load<KelGaussianLegacySpec>(pSpec);
  // Has to pass before the kernel size is used to work out where the inner spec lies.
  if (header.kernelSize < 3 || header.kernelSize % 2 == 0) return kelErrBadArg;
  // Where the kernel lies depends on the type. Those of all integers lie at the same place.
  if ((header.dataType == kelType32f) != std::is_same_v<T, float>) return kelErrDataType;
  const uint8_t* const spec = pSpec + gaussianSpecOffset(header.kernelSize, header.dataType);
  // KelSizeL and the typed spec select the function above, which repeats its own checks on the
  // inner spec.
  return filterGaussian<Channels>(src, dst, KelSizeL{size.width, size.height}, border, borderValue,
                                  reinterpret_cast<const KelGaussianSpec*>(spec), buffer);
}

template <int Channels, class T>
KelResult filterWithItsBorder(Rows<const T> src, Rows<T> dst, KelSize size, const T* borderValue, const uint8_t* pSpec,
                              uint8_t* buffer) {
  // Must come before the header is read for the border. All other arguments are left to the checks
  // of filterGaussian.
  if (!pSpec) return kelErrNullPtr;
  // The kind of border comes from the spec and not from the call, so the caller passes only the
  // value.
  const KelBorderKind border = load<KelGaussianLegacySpec>(pSpec).borderType;
  return filterGaussian<Channels>(src, dst, size, border, borderValue, pSpec, buffer);
}

}  // namespace
}  // namespace kel::filters

using namespace kel::filters;

// The pixel type is deduced from pBorderValue, since the rows in braces say nothing about it. The
// size and the type of pSpec select the 64-bit checks.
KelResult keliFilterGaussian_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                      KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                      const KelGaussianSpec* pSpec, uint8_t* pBuffer) {
  return filterGaussian<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
// With three channels, pBorderValue points to three values, one for each channel.
KelResult keliFilterGaussian_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                      KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                      const KelGaussianSpec* pSpec, uint8_t* pBuffer) {
  return filterGaussian<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                       const KelGaussianSpec* pSpec, uint8_t* pBuffer) {
  return filterGaussian<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_16u_C3R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                       const KelGaussianSpec* pSpec, uint8_t* pBuffer) {
  return filterGaussian<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                       const KelGaussianSpec* pSpec, uint8_t* pBuffer) {
  return filterGaussian<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_16s_C3R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                       const KelGaussianSpec* pSpec, uint8_t* pBuffer) {
  return filterGaussian<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
// Floats skip the bound on the weights, as nothing is converted to integers.
KelResult keliFilterGaussian_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                       const KelGaussianSpec* pSpec, uint8_t* pBuffer) {
  return filterGaussian<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                       const KelGaussianSpec* pSpec, uint8_t* pBuffer) {
  return filterGaussian<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}

// Here pSpec is bytes with a header in front, which selects the 32-bit checks and leads to the
// inner spec.
KelResult keliFilterGaussian_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                    KelBorderKind borderType, const uint8_t* pBorderValue, const uint8_t* pSpec,
                                    uint8_t* pBuffer) {
  return filterGaussian<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                    KelBorderKind borderType, const uint8_t* pBorderValue, const uint8_t* pSpec,
                                    uint8_t* pBuffer) {
  return filterGaussian<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const uint16_t* pBorderValue, const uint8_t* pSpec,
                                     uint8_t* pBuffer) {
  return filterGaussian<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const uint16_t* pBorderValue, const uint8_t* pSpec,
                                     uint8_t* pBuffer) {
  return filterGaussian<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const int16_t* pBorderValue, const uint8_t* pSpec,
                                     uint8_t* pBuffer) {
  return filterGaussian<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const int16_t* pBorderValue, const uint8_t* pSpec,
                                     uint8_t* pBuffer) {
  return filterGaussian<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const float* pBorderValue, const uint8_t* pSpec,
                                     uint8_t* pBuffer) {
  return filterGaussian<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussian_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const float* pBorderValue, const uint8_t* pSpec,
                                     uint8_t* pBuffer) {
  return filterGaussian<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}

// The value is passed by copy, so its address is never null, and it lives until the call is over.
KelResult keliFilterGaussianBorder_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                          uint8_t borderValue, const uint8_t* pSpec, uint8_t* pBuffer) {
  return filterWithItsBorder<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, &borderValue, pSpec, pBuffer);
}
// Unlike the single value above, this pointer can be null, which is an error only if the spec asks
// for a constant border.
KelResult keliFilterGaussianBorder_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                          const uint8_t* pBorderValue, const uint8_t* pSpec, uint8_t* pBuffer) {
  return filterWithItsBorder<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussianBorder_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                           KelSize roiSize, uint16_t borderValue, const uint8_t* pSpec,
                                           uint8_t* pBuffer) {
  return filterWithItsBorder<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussianBorder_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                           KelSize roiSize, const uint16_t* pBorderValue, const uint8_t* pSpec,
                                           uint8_t* pBuffer) {
  return filterWithItsBorder<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussianBorder_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                           KelSize roiSize, int16_t borderValue, const uint8_t* pSpec,
                                           uint8_t* pBuffer) {
  return filterWithItsBorder<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussianBorder_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep,
                                           KelSize roiSize, const int16_t* pBorderValue, const uint8_t* pSpec,
                                           uint8_t* pBuffer) {
  return filterWithItsBorder<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussianBorder_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                           float borderValue, const uint8_t* pSpec, uint8_t* pBuffer) {
  return filterWithItsBorder<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterGaussianBorder_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                           const float* pBorderValue, const uint8_t* pSpec, uint8_t* pBuffer) {
  return filterWithItsBorder<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, pBorderValue, pSpec, pBuffer);
}
