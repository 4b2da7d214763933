// The three channels of a colour gradient become one: the largest, the mean, or the root of the mean square.
#include <algorithm>

#include "core/channels.h"
#include "core/check.h"
#include "core/convert_scaled.h"
#include "core/square_root.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

// --- What becomes of a vector of each channel ---

struct Largest {
  static void reduce(Bytes a, Bytes b, Bytes c, uint8_t* out) { store(out, maximum(maximum(a, b), c)); }
  static void reduce(Words a, Words b, Words c, uint16_t* out) { store(out, maximum(maximum(a, b), c)); }
  static void reduce(Floats a, Floats b, Floats c, float* out) {
    store(out, maximum(maximum(absolute(a), absolute(b)), absolute(c)));
  }
};

struct Mean {
  static void reduce(Bytes a, Bytes b, Bytes c, uint8_t* out) {
    // A third, rounded to nearest.
    const auto third = [](Shorts sum) { return highProducts(sum + 1, spread(int16_t(21846))); };
    store(out, saturateToBytes(third(lowShorts(a) + lowShorts(b) + lowShorts(c)),
                               third(highShorts(a) + highShorts(b) + highShorts(c))));
  }
  // Part of the promised results: this third comes out up to 4 too low.
  static void reduce(Words a, Words b, Words c, uint16_t* out) {
    const auto third = [](Ints sum) { return (sum * 5461 + 8192) >> 14; };
    store(out,
          saturateToWords(third(lowInts(a) + lowInts(b) + lowInts(c)), third(highInts(a) + highInts(b) + highInts(c))));
  }
  // The sum, for floats.
  static void reduce(Floats a, Floats b, Floats c, float* out) {
    store(out, (absolute(a) + absolute(b)) + absolute(c));
  }
};

constexpr float kThird = 0.33333334f;

// Where a sum of squares fits 32 bits.
Floats meanSquares(Shorts ab, Shorts c) { return toFloats(dotPairs(ab, ab) + dotPairs(c, c)) * kThird; }

struct RootMeanSquare {
  static void reduce(Bytes a, Bytes b, Bytes c, uint8_t* out) {
    const auto roots = [](Shorts ab, Shorts c) {
      const Floats root = squareRoot(meanSquares(ab, c));
      return truncateToInts((Floats)_mm_round_ps((__m128)root, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC));
    };
    const auto eight = [=](Shorts a, Shorts b, Shorts c) {
      return saturateToShorts(roots(zipLow(a, b), zipLow(c, Shorts{})), roots(zipHigh(a, b), zipHigh(c, Shorts{})));
    };
    store(out, saturateToBytes(eight(lowShorts(a), lowShorts(b), lowShorts(c)),
                               eight(highShorts(a), highShorts(b), highShorts(c))));
  }
};

// Of words and floats the last bits of a root show, and they depend on its place: roots are taken of whole rows.
struct MeanSquare {
  static void reduce(Words a, Words b, Words c, float* out) {
    const Words low = spread(uint16_t(26754));  // three of its squares are less than 2^31
    if (signBits(maximum(maximum(a, b), maximum(c, low)) != low)) return reduceLarge(a, b, c, out);
    store(out, meanSquares(zipLow((Shorts)a, (Shorts)b), zipLow((Shorts)c, Shorts{})));
    store(out + 4, meanSquares(zipHigh((Shorts)a, (Shorts)b), zipHigh((Shorts)c, Shorts{})));
  }
  // These sums take 34 bits: a double holds them.
  static void reduceLarge(Words a, Words b, Words c, float* out) {
    const auto two = [](Doubles a, Doubles b, Doubles c) { return a * a + b * b + c * c; };
    const auto four = [=](Ints a, Ints b, Ints c) {
      return toFloats(two(lowDoubles(a), lowDoubles(b), lowDoubles(c)),
                      two(highDoubles(a), highDoubles(b), highDoubles(c))) *
             kThird;
    };
    store(out, four(lowInts(a), lowInts(b), lowInts(c)));
    store(out + 4, four(highInts(a), highInts(b), highInts(c)));
  }
  static void reduce(Floats a, Floats b, Floats c, float* out) { store(out, (a * a + b * b + c * c) * kThird); }
};

// --- Rows ---

// A vector at a time, or one pixel, where results overwrite what is still to be read: then every pixel is made of what
// is there at its turn.
template <class Norm, class T, class Out> void reduceRow(const T* src, Out* dst, int64_t n, bool inVectors) {
  constexpr int lanes = laneCount<T>;
  const SplitChannels<T> split;
  const auto reduce = [&](const T* from, Out* to) {
    const auto [a, b, c] = split(anywhere(from));
    Norm::reduce(a, b, c, to);
  };
  if (inVectors) {
    for (; n >= lanes; n -= lanes, src += 3 * lanes, dst += lanes) reduce(src, dst);
  }
  while (n > 0) {
    const int64_t count = inVectors ? n : 1;
    T in[3 * lanes] = {};
    Out out[lanes];
    std::memcpy(in, src, size_t(3 * count) * sizeof(T));
    reduce(in, out);
    std::memcpy(dst, out, size_t(count) * sizeof(Out));
    n -= count, src += 3 * count, dst += count;
  }
}

// Integers are taken in blocks of 256 pixels, which are read before the first result is written.
void rootMeanSquares(const uint8_t* src, uint8_t* dst, int width, bool) {
  uint8_t block[256];
  for (; width > 0; width -= 256, src += 3 * 256, dst += 256) {
    const int n = std::min(256, width);
    reduceRow<RootMeanSquare>(src, block, n, true);
    std::memcpy(dst, block, size_t(n));
  }
}
void rootMeanSquares(const uint16_t* src, uint16_t* dst, int width, bool) {
  alignas(64) float block[256];  // as long as that, since the place of a root counts
  for (; width > 0; width -= 256, src += 3 * 256, dst += 256) {
    const int n = std::min(256, width);
    reduceRow<MeanSquare>(src, block, n, true);
    Sqrt_32f_I(block, n);
    Convert_32f16u_Sfs(block, dst, n, kelRoundNear, 0);
  }
}
void rootMeanSquares(const float* src, float* dst, int width, bool inVectors) {
  reduceRow<MeanSquare>(src, dst, width, inVectors);
  Sqrt_32f_I(dst, width);
}

template <class T> KelResult toGray(Rows<const T> src, Rows<T> dst, KelSize size, KelNormKind norm) {
  const KelSizeL colours{3 * int64_t(size.width), size.height}, grays{size.width, size.height};
  if (const KelResult failed = checkImages(size, Sized{src, colours.width}, Sized{dst, grays.width})) return failed;
  if (norm != kelNormInf && norm != kelNormL1 && norm != kelNormL2) return kelErrBadArg;

  const bool apart = !overlap(src, colours, dst, grays);
  const bool inVectors = apart || (dst.step() == src.step() && dst.first() <= src.first());  // in place
  for (int64_t y = 0; y < size.height; ++y) {
    const T* const from = src.from(y, 0).first();
    T* const to = dst.from(y, 0).first();
    if (norm == kelNormInf)
      reduceRow<Largest>(from, to, size.width, inVectors);
    else if (norm == kelNormL1)
      reduceRow<Mean>(from, to, size.width, inVectors);
    else
      rootMeanSquares(from, to, size.width, inVectors);
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::filters

using namespace kel::filters;

KelResult keliGradientColorToGray_8u_C3C1R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep,
                                           KelSize roiSize, KelNormKind norm) {
  return toGray<uint8_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, norm);
}
KelResult keliGradientColorToGray_16u_C3C1R(const uint16_t* pSrc, int srcStep, uint16_t* pDst, int dstStep,
                                            KelSize roiSize, KelNormKind norm) {
  return toGray<uint16_t>({pSrc, srcStep}, {pDst, dstStep}, roiSize, norm);
}
KelResult keliGradientColorToGray_32f_C3C1R(const float* pSrc, int srcStep, float* pDst, int dstStep, KelSize roiSize,
                                            KelNormKind norm) {
  return toGray<float>({pSrc, srcStep}, {pDst, dstStep}, roiSize, norm);
}
