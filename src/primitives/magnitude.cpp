#include "primitives/magnitude.h"

#include <algorithm>

#include "core/blocks.h"
#include "core/convert_scaled.h"
#include "core/rows.h"
#include "core/simd.h"
#include "core/square_root.h"

namespace kel {

// --- Integers ---

KelResult Magnitude_16s_Sfs(const int16_t* x, const int16_t* y, int16_t* dst, int32_t n, int32_t scaleFactor) {
  if (!x || !y || !dst) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  constexpr int most = 256;
  Complex<int16_t> pairs[most];
  for (int64_t done = 0; done < n; done += most) {
    const int count = int(std::min<int64_t>(n - done, most));
    for (int i = 0; i < count; ++i) pairs[i] = {anywhere(x)[done + i], anywhere(y)[done + i]};
    MagnitudeKernel_16sc16s_Sfs(pairs, dst + done, count, scaleFactor);
  }
  return kelOk;
}

// Double precision makes this exact: the root of a 32-bit sum is a tie or much farther from one than a
// double errs. The rounding is named in the instruction, so that the caller's mode does not matter.
void MagnitudeKernel_16sc16s_Sfs(const Complex<int16_t>* src, int16_t* dst, int32_t n, int32_t scaleFactor) {
  // At -15 every length but 0 is beyond the range, at 17 every length rounds to 0.
  const double factor = ScaleFactorPow2_32f(std::clamp(scaleFactor, -15, 17));
  const auto twoLengths = [=](Doubles squares) {
    // The largest sum, 2^31, has wrapped to its negative.
    const __m128d sum = _mm_andnot_pd(_mm_set1_pd(-0.0), (__m128d)squares);
    const __m128d length = _mm_min_pd(_mm_mul_pd(_mm_sqrt_pd(sum), _mm_set1_pd(factor)), _mm_set1_pd(32767));
    return _mm_cvttpd_epi32(_mm_round_pd(length, _MM_FROUND_TO_NEAREST_INT | _MM_FROUND_NO_EXC));
  };
  const auto fourLengths = [=](Shorts pairs) {
    const Ints squares = dotPairs(pairs, pairs);
    return (Ints)_mm_unpacklo_epi64(twoLengths(lowDoubles(squares)), twoLengths(highDoubles(squares)));
  };
  forBlocks<8>(src, dst, n, [=](const Complex<int16_t>* in, int16_t* out) {
    store(out, saturateToShorts(fourLengths(load<Shorts>(in)), fourLengths(load<Shorts>(in + 4))));
  });
}

// --- Floats ---

KelResult Magnitude_32f(const float* x, const float* y, float* dst, int32_t n) {
  if (!x || !y || !dst) return kelErrNullPtr;
  if (n < 1) return kelErrSize;

  const auto *a = anywhere(x), *b = anywhere(y);
  auto* sums = anywhere(dst);
  // Pieces that stay in the first-level cache between sum and root. The first one ends at or just behind
  // a 16-byte boundary: the pieces decide how exactly each element is rooted.
  int64_t piece = ((-reinterpret_cast<uintptr_t>(dst) & 15) + 3) / 4;
  for (int64_t done = 0; done < n; done += piece, piece = 1024) {
    piece = std::min(piece, n - done);
    for (int64_t i = done; i < done + piece; ++i) sums[i] = a[i] * a[i] + b[i] * b[i];
    SqrtKernel_32f(dst + done, dst + done, piece);
  }
  return kelOk;
}

void MagnitudeKernel_16sc32f(const Complex<int16_t>* src, float* dst, int32_t n) {
  forBlocks<4>(src, dst, n, [](const Complex<int16_t>* in, float* out) {
    Floats squares;
    for (int i = 0; i < 4; ++i) squares[i] = float(squaredLength(in[i]));
    const Ints zero = squares == 0.0f;
    store(out, select(zero, Floats{}, refinedRoot(select(zero, spread(1.0f), squares))));
  });
}

void MagnitudeKernel_32fc32f(const Complex<float>* src, float* dst, int32_t n) {
  const auto* in = anywhere(src);
  auto* out = anywhere(dst);
  const auto roots = [&](int64_t first, int count, float least) {
    float squares[8];
    std::fill_n(squares, 8, 1.0f);
    bool exact = false;
    for (int i = 0; i < count; ++i) {
      squares[i] = squaredLength(Complex<float>(in[first + i]));
      exact |= !(squares[i] >= least);
    }
    for (int i = 0; i < 8; i += 4) {
      const Floats x = load<Floats>(squares + i);
      store(squares + i, exact ? squareRoot(x) : refinedRoot(x));
    }
    std::memcpy(out + first, squares, size_t(count) * sizeof(float));
  };
  int64_t i = 0;
  for (; i < n && reinterpret_cast<uintptr_t>(out + i) % 16 != 0; ++i) roots(i, 1, 0x1p-126f);
  for (; i < n; i += 8) roots(i, int(std::min<int64_t>(8, n - i)), 0x1.000002p-126f);
}

}  // namespace kel
