// Straightens what a lens has bent.
#include "core/buffer_size.h"
#include "core/check.h"
#include "core/floating_point_state.h"
#include "core/floats.h"
#include "kelcv/sampling.h"
#include "sampling/lens.h"

namespace kel::sampling {
namespace {

// Pixels and their right neighbours as floats.
struct Pairs {
  // The same lane of both belongs together: one pixel for single channels, one channel of a pixel
  // for three.
  Floats left, right;
};

// Those at four places.
Pairs pairsAt(const uint8_t* const (&p)[4]) {
  Ints both;
  // Reads two neighbouring bytes at once. The left one is the low byte: 5 and 10 arrive as 0x0A05
  // and are parted by the mask and the shift.
  for (int i = 0; i < 4; ++i) both[i] = load<uint16_t>(p[i]);
  return {toFloats(both & 255), toFloats(both >> 8)};
}
Pairs pairsAt(const Anywhere<const uint16_t>* const (&p)[4]) {
  // Unsigned, so that the shift by 16 brings in zeros. With signed lanes a right neighbour above
  // 32767 would come out negative.
  UInts both;
  for (int i = 0; i < 4; ++i) both[i] = load<uint32_t>(p[i]);
  return {toFloats((Ints)(both & 0xFFFF)), toFloats((Ints)(both >> 16))};
}
Pairs pairsAt(const Anywhere<const float>* const (&p)[4]) {
  // Each place gives two floats, left before right, so the even lanes of the two vectors are the
  // left pixels and the odd lanes the right ones.
  const Floats first{p[0][0], p[0][1], p[1][0], p[1][1]}, second{p[2][0], p[2][1], p[3][0], p[3][1]};
  return {arrange<0, 2, 4, 6>(first, second), arrange<1, 3, 5, 7>(first, second)};
}

// The three channels at one place; the fourth lane is anything.
template <class P> Pairs channelsAt(P* p) {
  // The right pixel starts at p + 3, but four elements from there would reach p[6], past the two
  // pixels. Reading from p + 2 ends at p[5], and the lanes are then moved down by one.
  const Floats right = fourFloats(p + 2);
  return {fourFloats(p), joined<1>(right, right)};
}

// Shares of the four pixels around a sample, which add up to 1 but for rounding.
struct Weights {
  Floats topLeft, topRight, bottomLeft, bottomRight;
};

// In the order that each type is promised.
template <class T> Floats sample(const Pairs& top, const Pairs& bottom, const Weights& w) {
  // Float sums depend on their order. Floats are added row by row and integers column by column,
  // so merging the two branches would change the last bits.
  const Floats topLeft = top.left * w.topLeft, topRight = top.right * w.topRight;
  const Floats bottomLeft = bottom.left * w.bottomLeft, bottomRight = bottom.right * w.bottomRight;
  if constexpr (std::is_same_v<T, float>) {
    return (topLeft + topRight) + (bottomLeft + bottomRight);
  } else {
    return ((topLeft + bottomLeft) + (topRight + bottomRight)) + 0.5f;
  }
}

// Integers are cut off, which rounds them after the half that was added. They are in range.
template <class T> Lanes<T> narrowed(Floats samples) {
  if constexpr (std::is_same_v<T, float>) {
    return samples;
  } else {
    // Only the first four lanes count from here on; the zeros merely fill the other half. Bytes
    // take a second narrowing below.
    const Words words = saturateToWords(truncateToInts(samples), Ints{});
    if constexpr (sizeof(T) == 2)
      return words;
    else
      return saturateToBytes((Shorts)words, Shorts{});
  }
}

// Goes through the straight image, asks the lens where each pixel lies in the source, and mixes
// the four pixels around that place. Pixels whose place has no such four keep what dst held
// before.
template <class T, int Channels, Grouping G>
void straighten(Rows<const T> src, Rows<T> dst, KelSize size, const RadialLens& lens) {
  const Ints lane{0, 1, 2, 3};
  // Places must lie strictly before the last column and row, since the pixels to the right and
  // below are read too. A source that is one pixel wide or high therefore yields nothing.
  const Floats lastColumn = spread(float(size.width - 1)), lastRow = spread(float(size.height - 1));
  for (int64_t v = 0; v < size.height; ++v) {
    const RadialRow<G> row(lens, float(v));
    for (int64_t u = 0; u < size.width; u += 4) {
      Floats x, y;
      row.place(toFloats(int32_t(u) + lane), x, y);
      // The last test drops lanes beyond the row's end: with a width of 6, u = 4 keeps lanes 0 and
      // 1. A coordinate that is not a number fails its comparisons and counts as not seen.
      const Ints seen = (x >= 0) & (y >= 0) & (x < lastColumn) & (y < lastRow) & (lane < int32_t(size.width - u));
      if (signBits(seen) == 0) continue;

      // What is not seen is read at the first pixel, and not written.
      const Ints column = truncateToInts(x) & seen, line = truncateToInts(y) & seen;
      // Seen coordinates are not negative, so cutting off rounds them down and a and b lie from 0
      // to below 1. In other lanes they mean nothing.
      const Floats a = x - toFloats(column), b = y - toFloats(line);
      // With a = 0.25 and b = 0.5 the weights are 0.375, 0.125, 0.375 and 0.125.
      const Weights weights{(1 - b) * (1 - a), a * (1 - b), (1 - a) * b, b * a};
      const Anywhere<const T>*top[4], *bottom[4];
      for (int i = 0; i < 4; ++i) {
        top[i] = src[line[i]] + int64_t(column[i]) * Channels;
        bottom[i] = src[line[i] + 1] + int64_t(column[i]) * Channels;
      }
      auto* const out = dst[v] + u * Channels;
      if constexpr (Channels == 1) {
        const Floats samples = sample<T>(pairsAt(top), pairsAt(bottom), weights);
        const Lanes<T> four = narrowed<T>(samples);
        // One bit for each of the 16 bytes: all set means that all four pixels are seen and may be
        // stored at once. Otherwise such a store would overwrite pixels that must stay, or run
        // past the row.
        if (signBits(seen) == 0xFFFF) {
          std::memcpy(out, &four, 4 * sizeof(T));
        } else {
          for (int i = 0; i < 4; ++i) {
            if (seen[i]) out[i] = four[i];
          }
        }
      } else {
        for (int i = 0; i < 4; ++i) {
          if (!seen[i]) continue;
          // Here the lanes hold channels instead of pixels, so the one weight of pixel i goes into
          // all lanes.
          const Weights own{spread(weights.topLeft[i]), spread(weights.topRight[i]), spread(weights.bottomLeft[i]),
                            spread(weights.bottomRight[i])};
          const Lanes<T> channels = narrowed<T>(sample<T>(channelsAt(top[i]), channelsAt(bottom[i]), own));
          // Three elements only: the fourth lane would spill into the next pixel.
          std::memcpy(out + 3 * i, &channels, 3 * sizeof(T));
        }
      }
    }
  }
}

template <int Channels, class T>
KelResult undistort(Rows<const T> src, Rows<T> dst, KelSize size, float fx, float fy, float cx, float cy, float k1,
                    float k2, const uint8_t* buffer) {
  // Multiplied in 64 bits, since three times a large width does not fit into an int.
  if (const KelResult failed = checkImages(int64_t(size.width) * Channels, size.height, src, dst)) return failed;
  if (fx == 0 || fy == 0) return kelErrBadArg;
  RadialLens lens(fx, fy, cx, cy, k1, k2);
  constexpr Grouping buffered = std::is_same_v<T, float> ? Grouping::squareFirst : Grouping::squareFirstAcross;

  // Part of the promised bits: the lens is rounded as the caller rounds, and everything from here on toward zero.
  tieToFloatingPointState(lens);
  // The size becomes floats in straighten, which has to happen under the new rounding as well.
  tieToFloatingPointState(size);
  // The second function answers with the caller's state alone, so nothing set or raised in between
  // is kept.
  const FloatingPointScope scope([](uint32_t caller) { return caller | kRoundingField; },
                                 [](uint32_t caller, uint32_t) { return caller; });
  // Only whether there is a buffer matters; it is neither read nor written. It picks how the lens
  // formula is grouped, so the last bits may differ with and without it.
  if (buffer)
    straighten<T, Channels, buffered>(src, dst, size, lens);
  else
    straighten<T, Channels, Grouping::factorFirst>(src, dst, size, lens);
  return kelOk;
}

}  // namespace
}  // namespace kel::sampling

using namespace kel;
using namespace kel::sampling;

KelResult keliUndistortGetSize(KelSize roiSize, int* pBufsize) {
  if (!pBufsize) return kelErrNullPtr;
  if (isEmpty(roiSize)) return kelErrSize;
  // Only the width counts: 5 is rounded up to 8, which makes 8 * 24 + 32 = 224 bytes.
  return reportSize(roundUp(roiSize.width, 4) * 24 + 32, pBufsize);
}
// A null pBuffer is no error here or in the variants below; it selects the other grouping.
KelResult keliUndistortRadial_8u_C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                     float fx, float fy, float cx, float cy, float k1, float k2, uint8_t* pBuffer) {
  return undistort<1>(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, fx, fy, cx, cy, k1, k2, pBuffer);
}
// The size counts pixels, not elements: undistort multiplies the width by the channels for its
// checks.
KelResult keliUndistortRadial_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                     float fx, float fy, float cx, float cy, float k1, float k2, uint8_t* pBuffer) {
  return undistort<3>(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, fx, fy, cx, cy, k1, k2, pBuffer);
}
KelResult keliUndistortRadial_16u_C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                      float fx, float fy, float cx, float cy, float k1, float k2, uint8_t* pBuffer) {
  return undistort<1>(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, fx, fy, cx, cy, k1, k2, pBuffer);
}
KelResult keliUndistortRadial_16u_C3R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep, KelSize roiSize,
                                      float fx, float fy, float cx, float cy, float k1, float k2, uint8_t* pBuffer) {
  return undistort<3>(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, fx, fy, cx, cy, k1, k2, pBuffer);
}
// Float samples are stored as they come, without the added half or any narrowing.
KelResult keliUndistortRadial_32f_C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                      float fx, float fy, float cx, float cy, float k1, float k2, uint8_t* pBuffer) {
  return undistort<1>(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, fx, fy, cx, cy, k1, k2, pBuffer);
}
KelResult keliUndistortRadial_32f_C3R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                      float fx, float fy, float cx, float cy, float k1, float k2, uint8_t* pBuffer) {
  return undistort<3>(Rows(pSrc, srcStep), Rows(pDst, dstStep), roiSize, fx, fy, cx, cy, k1, k2, pBuffer);
}
