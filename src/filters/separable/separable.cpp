// Separable filters with kernels of the caller's own.
//
// Every row is filtered once, into a ring of as many rows as the column kernel has taps. There it waits as floats,
// or as the sums themselves if the kernels are so small that everything is exact.
#include <bit>
#include <numeric>

#include "core/check.h"
#include "core/floating_point_state.h"
#include "core/scratch.h"
#include "filters/separable/float_passes.h"
#include "filters/separable/integer_passes.h"
#include "filters/separable/separable_spec.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

// --- Rows of the border value ---
//
// They are not filtered like others: the sum of the taps is formed first, in an order of its own.

template <int Channels, class Tap> float sumOfTaps(const float* kernel, int64_t taps) {
  // Float additions are not associative, so the grouping decides the last bits of the sum. Each
  // branch below fixes one grouping, chosen by the number of channels and the type of the taps;
  // regrouping any of them can change the pixels of a border row.
  const auto tap = [=](int64_t k) { return kernel[k]; };
  if constexpr (Channels == 3 && std::is_same_v<Tap, float>) return addTrees(tap, 0.0f, 0, taps);
  // Eight taps are added from left to right into a block, and then the block joins the sum. Adding
  // the same taps to the sum one by one could round differently.
  if constexpr (Channels == 4 && std::is_same_v<Tap, float>) {
    return addInBlocks<8>(tap, 0.0f, 0, taps, [&](float sum, int64_t k) {
      float block = tap(k);
      for (int i = 1; i < 8; ++i) block += tap(k + i);
      return sum + block;
    });
  }
  // One channel takes 12 taps in each step, other counts take 8. With 14 taps and one channel, the
  // vectors take taps 0 to 11, and the last loop adds taps 12 and 13.
  constexpr int vectors = Channels == 1 ? 3 : 2;
  Floats sums[vectors]{};
  int64_t k = 0;
  for (; k + 4 * vectors <= taps; k += 4 * vectors) {
    // Tap k + i goes to lane i % 4 of vector i / 4, so a lane gathers taps that lie a whole step
    // apart.
    for (int i = 0; i < 4 * vectors; ++i) sums[i / 4][i % 4] += tap(k + i);
  }
  // Whole vectors are joined first, then lane 0 with 2 and lane 1 with 3, and last the two halves.
  // This order is part of the result, like the steps above.
  Floats four = sums[0] + sums[1];
  if constexpr (vectors == 3) four = four + sums[2];
  float sum = (four[0] + four[2]) + (four[1] + four[3]);
  // If the kernel is shorter than one step, the sum is still zero here and this loop adds all taps
  // from left to right.
  for (; k < taps; ++k) sum += tap(k);
  return sum;
}

// --- Engine ---

// It knows the type of the destination only where it writes: rows are filtered in the same way for all.
template <class Src, int Channels> struct SeparableFilter {
  using Tap = std::conditional_t<std::is_same_v<Src, float> || std::is_same_v<Src, uint16_t>, float, int16_t>;

  Rows<const Src> src;
  // Kept as bytes, so that the engine is compiled once for a source type and not again for each
  // destination. walk() casts a row back just before it is written.
  Rows<uint8_t> dst;
  bool bytesToShorts;  // else the destination has the type of the source
  KelSizeL size;
  Border border;
  // Points to one value per channel. It is read while rows are filtered, so what it points to must
  // live until run() returns.
  const Src* borderValue;
  // These may lie at any address, even an odd one, so they are read through anywhere() or copied
  // into the scratch first.
  const Tap *rowKernel, *columnKernel;
  int64_t kernelWidth, kernelHeight;
  // Applied once in each pass, so a pixel is divided by its square in all. It must not be zero,
  // which the initialisation of the spec ensures.
  int32_t divisor;

  // Not inlined, so that all arithmetic stays between the two looks at the floating-point state.
  [[gnu::noinline]] void run(uint8_t* buffer) const {
    Scratch scratch(buffer);
    bool exactRows = false;
    // Floats hold all integers up to 2^24.
    if constexpr (std::is_same_v<Src, uint8_t>) {
      // The largest pixel is 255, so 255 * rowSum bounds the magnitude of a filtered row and of
      // every partial sum on the way.
      const int64_t rowSum = sumOfMagnitudes(rowKernel, kernelWidth);
      // With a row sum of at most 127, no sum exceeds 255 * 127 = 32385, which fits a ring of
      // 16-bit integers, and each tap fits a signed byte. If runInIntegers() declines, it has
      // written nothing, and the floats below start afresh.
      if (rowSum <= INT8_MAX && runInIntegers(scratch, 255 * rowSum)) return;
      // The sum of 3 or 5 products is rounded once in any case.
      exactRows = 255 * rowSum <= 1 << 24 || kernelWidth == 3 || kernelWidth == 5;
    } else if constexpr (std::is_same_v<Src, int16_t>) {
      // The largest magnitude of a source value is 32768, and 32768 * 512 is just 2^24, the limit
      // named above.
      exactRows = sumOfMagnitudes(rowKernel, kernelWidth) <= 512;
    }
    // Sources of type float and uint16_t have float taps and come here with exactRows still false.
    runInFloats(scratch, exactRows);
  }

  // The scratch is passed by value, so taking from it here does not move the caller's. The order
  // of the takes decides where each piece lies in the buffer.
  void runInFloats(Scratch scratch, bool exactRows) const {
    RowRing<float> ring = takeRing<float>(scratch);
    const auto parts = takeParts(scratch);
    // Needed even if the rows are filtered exactly, because fillBorder sums the taps in this form.
    const float* const row = takeFloats(scratch, rowKernel, kernelWidth);
    const float* const column = takeFloats(scratch, columnKernel, kernelHeight);
    // Usually a rounded number: 1 / 3 has no exact float. Multiplying by it can therefore differ
    // in the last bit from dividing, and the two must not be exchanged freely.
    const float reciprocal = 1 / float(divisor);
    // All pixels of such a row are equal, so each channel's filtered value is its border value
    // times the sum of the taps. One pixel is computed and then repeated over the row.
    const auto fillBorder = [&](float* out) {
      const float sum = sumOfTaps<Channels, Tap>(row, kernelWidth);
      float pixel[Channels];
      for (int c = 0; c < Channels; ++c) {
        pixel[c] = sum * float(borderValue[c]);
        // A single channel is divided and several are multiplied by the reciprocal, so the last
        // bit may depend on the number of channels.
        pixel[c] = Channels == 1 ? pixel[c] / float(divisor) : pixel[c] * reciprocal;
      }
      fillPixels<sizeof pixel>(pixel, out, size.width);
    };
    // The type of `out` selects the destination type. withTaps() hands over the number of taps as
    // a constant that can be a template argument; the ring is captured by reference, so each call
    // sees the rows it holds at that time.
    const auto combine = [&](auto* out) {
      withTaps(kernelHeight, [&](auto taps) { combineRows<taps>(ring, column, reciprocal, out); });
    };
    // The exact filter wants integer taps, so this branch is not even compiled for kernels of
    // floats.
    if constexpr (std::is_same_v<Tap, int16_t>) {
      if (exactRows) {
        // Pairs of shorts are used here, not signed bytes as in runInIntegers(), because a tap may
        // now be larger than 127.
        const Shorts* const pairs = takePairs<Shorts>(scratch, rowKernel, kernelWidth);
        const auto filter = [&](const Src* from, float* out) {
          withTaps(kernelWidth, [&](auto taps) { filterRowExactly<taps>(parts, pairs, reciprocal, from, out); });
        };
        // The ring holds floats on this path too: only the sums within a row are integers, and
        // they are multiplied by the reciprocal as they are stored.
        return walk(ring, fillBorder, filter, combine);
      }
    }
    // Has room for twice the taps but one, for each channel: 5 taps and 3 channels make 24 floats,
    // and a single tap makes none.
    float* const large = scratch.take<float>(2 * (kernelWidth - 1) * Channels);
    const auto filter = [&](const Src* from, float* out) { filterRow(parts, row, reciprocal, large, from, out); };
    walk(ring, fillBorder, filter, combine);
  }

  // If all sums are small, and dividing them is a shift, floats would be exact as well. `highest` is what a row can
  // become at most.
  bool runInIntegers(Scratch scratch, int64_t highest) const {
    // The bounds multiply: a row sum of at most `highest`, weighted by the column's taps, cannot
    // exceed highest * columnSum. In 64 bits this cannot overflow, as `highest` is at most 32385
    // and the column has fewer than 2^31 taps of 16 bits.
    const int64_t columnSum = sumOfMagnitudes(columnKernel, kernelHeight);
    // All refusals happen here, before anything is taken from the scratch or written to the
    // destination. That is what lets run() fall back to floats.
    if (!isPowerOfTwo(divisor) || highest * columnSum >= 1 << 24) return false;
    highest *= columnSum;
    // Both passes divide by the divisor, but here the two divisions are made at once, hence twice
    // the exponent: a divisor of 4 gives a shift of 4, or division by 16. The cap keeps 1 << shift
    // within an int, and changes no result, as every sum is below 2^24 and its quotient is zero at
    // 24 already.
    const int shift = std::min(2 * std::countr_zero(uint32_t(divisor)), 24);
    // The source has unsigned bytes, so without negative taps no sum can be negative.
    const bool positive = !hasNegativeTap(rowKernel, kernelWidth) && !hasNegativeTap(columnKernel, kernelHeight);
    // Words hold sums up to 65535, but the quotients are then read as signed, so they must stay
    // within 32767. Two kernels of 16 ones give 255 * 256 = 65280: with a divisor of 1 that needs
    // Ints, with a divisor of 2 the shift is 2 and 16320 fits. A shift of 16 or more is not
    // defined for a 16-bit lane.
    const bool fitsWords = positive && highest <= UINT16_MAX && highest >> shift <= INT16_MAX && shift < 16;

    RowRing<int16_t> ring = takeRing<int16_t>(scratch);
    const auto parts = takeParts(scratch);
    const SignedBytes* const pairs = takePairs<SignedBytes>(scratch, rowKernel, kernelWidth);
    // With taps 1 2 3, this holds 1 2 3 1 2 3. If the top row is in place 1 of the ring,
    // combineRowsExactly() starts reading at index 3 - 1 = 2 and finds 3 1 2, so that the top row
    // meets the first tap without moving any row.
    auto* const column = scratch.take<int16_t>(2 * kernelHeight);
    for (int i = 0; i < 2; ++i) std::copy_n(anywhere(columnKernel), kernelHeight, column + i * kernelHeight);
    const auto fillBorder = [&](int16_t* out) {
      // Integers give the same sum in any order, so no special grouping is needed as it is in
      // sumOfTaps().
      const int sum = std::accumulate(anywhere(rowKernel), anywhere(rowKernel) + kernelWidth, 0);
      int16_t pixel[Channels];
      // Fits 16 bits because run() admits row sums up to 127 only. The value stays undivided like
      // those of all other rows in this ring.
      for (int c = 0; c < Channels; ++c) pixel[c] = int16_t(sum * borderValue[c]);
      fillPixels<sizeof pixel>(pixel, out, size.width);
    };
    // The reciprocal of 1 is a placeholder: filterRowExactly() doesn't use it when it stores
    // 16-bit sums. Dividing here would lose the fractions that the single shift at the end still
    // needs.
    const auto filter = [&](const Src* row, int16_t* out) {
      withTaps(kernelWidth, [&](auto taps) { filterRowExactly<taps>(parts, pairs, 1, row, out); });
    };
    // The choice between Words and Ints is the same for all rows. Words add 16 bits a lane
    // directly; Ints multiply rows in pairs into 32 bits, which also allows negative sums.
    const auto combine = [&](auto* out) {
      withTaps(kernelHeight, [&](auto taps) {
        if (fitsWords)
          combineRowsExactly<Words, taps>(ring, column, shift, out);
        else
          combineRowsExactly<Ints, taps>(ring, column, shift, out);
      });
    };
    walk(ring, fillBorder, filter, combine);
    return true;
  }

  // Copies the taps into the scratch, which also gives them a place where floats can be read
  // directly. Taps of 16 bits convert without rounding. The scratch is taken by reference, so that
  // the next take lies behind this one.
  static const float* takeFloats(Scratch& scratch, const Tap* kernel, int64_t taps) {
    auto* const floats = scratch.take<float>(taps);
    std::copy_n(anywhere(kernel), taps, floats);
    return floats;
  }
  template <class Value> RowRing<Value> takeRing(Scratch& scratch) const {
    // The buffer has room for floats, and for as many pixels as a row has with its surroundings.
    const int64_t room = (size.width + kernelWidth - 1) * Channels * int64_t(sizeof(float) / sizeof(Value));
    // Rows lie `room` values apart, but only size.width * Channels of them are filled and
    // combined.
    return {scratch.take<Value>(kernelHeight * room, 64), size.width * Channels, kernelHeight, room};
  }
  RowParts<Src, Channels> takeParts(Scratch& scratch) const {
    // The middle tap, or the first of the two middle ones: 5 taps give 2, and 4 taps give 1.
    const int64_t anchor = (kernelWidth - 1) / 2;
    // The 32 extra bytes are for filterRowExactly(), which copies windows of fewer than 16 values
    // here together with their (taps - 1) * Channels neighbours. At most 15 values are added so,
    // which is 30 bytes if they are shorts.
    Src* const ends = scratch.take<Src>(2 * (kernelWidth - 1) * Channels + 32 / int64_t(sizeof(Src)));
    return {size.width, border, borderValue, kernelWidth, anchor, ends};
  }

  // Ties the passes together for both kinds of ring: the ring asks `source` which row of the image
  // stands at a position, has it filtered into one of its places, and has its rows combined into
  // row y of the destination.
  template <class Value, class FillBorder, class FilterRow, class Combine>
  void walk(RowRing<Value>& ring, FillBorder fillBorder, FilterRow filter, Combine combine) const {
    // A reflection stays inside the image even if the rows beyond its other edge are in memory.
    const auto source = [&](int64_t row) {
      // Rows above or below the image are read from memory when the border says that they are
      // there. The index is then returned as it is, and may be negative or beyond the height.
      if (row < 0 ? border.top : row >= size.height && border.bottom) return row;
      return borderIndex(row, size.height, border.kind, false, false);
    };
    ring.walk(
        size.height, source,
        [&](int64_t row, Value* out) {
          // This index stands for no row at all, so it must be caught before src.from() would make
          // an address of it.
          if (row == kBorderValue)
            fillBorder(out);
          else
            filter(src.from(row, 0).first(), out);
        },
        [&](int64_t y) {
          // Decided at run time, as the engine's type doesn't know the destination. Both calls are
          // compiled for every source type, so `combine` must accept either pointer.
          if (std::is_same_v<Src, uint8_t> && bytesToShorts)
            combine(reinterpret_cast<int16_t*>(dst[y]));
          else
            combine(reinterpret_cast<Src*>(dst[y]));
        });
  }
};

// --- Checks ---

// Not inlined, so that both interfaces share it.
template <int Channels, class Src, class Dst = Src>
[[gnu::noinline]] KelResult filterSeparable(Rows<const Src> src, Rows<Dst> dst, KelSizeL size, KelBorderKind border,
                                            const Src* borderValue, const KelSeparableSpec* pSpec, uint8_t* buffer) {
  using Filter = SeparableFilter<Src, Channels>;
  // The order of the checks is visible to callers: if several arguments are wrong, the first check
  // that fails decides the result.
  if (!src || !dst || !buffer || !pSpec) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (!borderValue) return kelErrNullPtr;
  // Keeps size.width * Channels, and the bytes that a row of the destination takes, from
  // overflowing in the checks that follow. It relies on isEmpty() having been asked before.
  if (size.width > INT64_MAX / int64_t(Channels * sizeof(Dst))) return kelErrStep;  // no step is that long
  if (const KelResult failed = checkSteps(size.width * Channels, src, dst)) return failed;
  // The spec may lie at any address, so it is copied out rather than read through the pointer.
  const auto spec = load<KelSeparableSpec>(pSpec);
  const typename Filter::Tap *row, *column;
  if constexpr (std::is_same_v<typename Filter::Tap, float>)
    row = spec.rowKernel32f, column = spec.columnKernel32f;
  else
    row = spec.rowKernel16s, column = spec.columnKernel16s;
  // The initialisation sets one pair of pointers, and the other stays null. A spec made from float
  // kernels therefore ends here when the source has bytes or shorts, and one made from integer
  // kernels when it has floats or uint16_t.
  if (!row || !column) return kelErrNullPtr;
  if (!isFilterBorder(border)) return kelErrBorder;

  // Callers who want to be told of subnormal numbers don't mean those in here. Nor do they mean sums of integers that
  // saturate, though the processor calls it invalid to convert them.
  constexpr uint32_t subnormal = kSubnormalMask | kSubnormalOperand;
  // With float taps this is zero, so an invalid operation there is masked by nobody and reported
  // as usual.
  constexpr uint32_t invalid = std::is_same_v<typename Filter::Tap, int16_t> ? kInvalidMask | kInvalidOperation : 0;
  // Setting the mask bits keeps the processor from trapping while the filter runs. The second
  // function decides which state the caller gets back.
  const FloatingPointScope scope([](uint32_t caller) { return caller | ((subnormal | invalid) & kExceptionMasks); },
                                 [](uint32_t caller, uint32_t now) {
                                   const uint32_t changed = now ^ caller;
                                   // If any subnormal bit differs, the whole state of the caller
                                   // returns, so other flags raised in the meantime are dropped as
                                   // well.
                                   if (changed & subnormal) return caller;
                                   // Otherwise only the invalid bits are put back: if a filter
                                   // raised both invalid and inexact, the caller sees just inexact
                                   // as new. If neither group changed, the state stays as the
                                   // filter left it.
                                   return changed & invalid ? caller ^ (changed & ~invalid) : now;
                                 });
  const Rows<uint8_t> bytes(reinterpret_cast<uint8_t*>(dst.first()), dst.step());
  // The filter keeps a pointer obtained from `value`, which therefore has to outlive the call of
  // run().
  const auto value = ownBorderValue<Channels>(border, borderValue);
  Filter{.src = src,
         .dst = bytes,
         .bytesToShorts = !std::is_same_v<Src, Dst>,
         .size = size,
         .border = Border(border),
         .borderValue = value,
         .rowKernel = row,
         .columnKernel = column,
         .kernelWidth = spec.kernelWidth,
         .kernelHeight = spec.kernelHeight,
         .divisor = spec.divisor}
      .run(buffer);
  return kelOk;
}

}  // namespace
}  // namespace kel::filters

using namespace kel;
using namespace kel::filters;

// Src is deduced from the pointer to the border value alone, because the braced arguments take no
// part in deduction; Dst then defaults to Src. The single border value is a parameter, so its
// address is valid for the whole call and never null.
KelResult keliFilterSeparable_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, uint8_t borderValue, const KelSeparableSpec* pSpec,
                                     uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, &borderValue, pSpec, pBuffer);
}
// Takes 64-bit sizes and steps as they are, where the variant without the suffix widens them
// first. Both run the same instantiation.
KelResult keliFilterSeparable_8u_C1R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, uint8_t borderValue,
                                       const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, &borderValue, pSpec, pBuffer);
}
// With several channels the border values come by pointer, one for each channel. The pointer must
// not be null, whatever the kind of border.
KelResult keliFilterSeparable_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const uint8_t* pBorderValue,
                                     const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_8u_C3R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                       const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_8u_C4R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                     KelBorderKind borderType, const uint8_t* pBorderValue,
                                     const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_8u_C4R_L(const uint8_t* pSrc, int64_t srcStep, uint8_t* pDst, int64_t dstStep,
                                       KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                       const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
// Rows is named for the destination here, so that Dst is deduced as int16_t. Braces would leave it
// at the default, the type of the source.
KelResult keliFilterSeparable_8u16s_C1R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep, KelSize roiSize,
                                        KelBorderKind borderType, uint8_t borderValue, const KelSeparableSpec* pSpec,
                                        uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, Rows(pDst, dstStep), widen(roiSize), borderType, &borderValue, pSpec,
                            pBuffer);
}
KelResult keliFilterSeparable_8u16s_C1R_L(const uint8_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                          KelSizeL roiSize, KelBorderKind borderType, uint8_t borderValue,
                                          const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, borderType, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_8u16s_C3R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep, KelSize roiSize,
                                        KelBorderKind borderType, const uint8_t* pBorderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, Rows(pDst, dstStep), widen(roiSize), borderType, pBorderValue, pSpec,
                            pBuffer);
}
KelResult keliFilterSeparable_8u16s_C3R_L(const uint8_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                          KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                          const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_8u16s_C4R(const uint8_t* pSrc, int srcStep, int16_t* pDst, int dstStep, KelSize roiSize,
                                        KelBorderKind borderType, const uint8_t* pBorderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, Rows(pDst, dstStep), widen(roiSize), borderType, pBorderValue, pSpec,
                            pBuffer);
}
KelResult keliFilterSeparable_8u16s_C4R_L(const uint8_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                          KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                                          const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, Rows(pDst, dstStep), roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
// Needs a spec with integer kernels. The rows always wait as floats, since the path in pure
// integers is open to bytes only.
KelResult keliFilterSeparable_16s_C1R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, int16_t borderValue, const KelSeparableSpec* pSpec,
                                      uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16s_C1R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, int16_t borderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16s_C3R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, const int16_t* pBorderValue,
                                      const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16s_C3R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16s_C4R(const int16_t* pSrc, int srcStep, int16_t* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, const int16_t* pBorderValue,
                                      const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16s_C4R_L(const int16_t* pSrc, int64_t srcStep, int16_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const int16_t* pBorderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
// Needs a spec with float kernels, unlike the signed variant, and so never filters rows in exact
// integers.
KelResult keliFilterSeparable_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, uint16_t borderValue, const KelSeparableSpec* pSpec,
                                      uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16u_C1R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, uint16_t borderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, const uint16_t* pBorderValue,
                                      const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16u_C3R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16u_C4R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, const uint16_t* pBorderValue,
                                      const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_16u_C4R_L(const uint16_t* pSrc, int64_t srcStep, uint16_t* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const uint16_t* pBorderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
// The initialisation with float kernels sets the divisor to 1, so the reciprocal changes nothing
// here.
KelResult keliFilterSeparable_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, float borderValue, const KelSeparableSpec* pSpec,
                                      uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_32f_C1R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, float borderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<1>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, &borderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, const float* pBorderValue,
                                      const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_32f_C3R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<3>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_32f_C4R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                      KelBorderKind borderType, const float* pBorderValue,
                                      const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, {pDst, dstStep}, widen(roiSize), borderType, pBorderValue, pSpec, pBuffer);
}
KelResult keliFilterSeparable_32f_C4R_L(const float* pSrc, int64_t srcStep, float* pDst, int64_t dstStep,
                                        KelSizeL roiSize, KelBorderKind borderType, const float* pBorderValue,
                                        const KelSeparableSpec* pSpec, uint8_t* pBuffer) {
  return filterSeparable<4>({pSrc, srcStep}, {pDst, dstStep}, roiSize, borderType, pBorderValue, pSpec, pBuffer);
}
