#include "primitives/magnitude.h"

#include <algorithm>

#include "core/convert_scaled.h"
#include "core/rows.h"
#include "core/simd.h"
#include "core/square_root.h"

namespace kel {
namespace {

// Double precision makes this exact: the root of a 32-bit sum is a tie or much farther from one than a
// double errs. The rounding is named in the instruction, so that the caller's mode does not matter.
Shorts scaledLengths(Shorts x, Shorts y, double factor) {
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
  return saturateToShorts(fourLengths(zipLow(x, y)), fourLengths(zipHigh(x, y)));
}

}  // namespace

KelResult Magnitude_16s_Sfs(const int16_t* x, const int16_t* y, int16_t* dst, int32_t len, int32_t scaleFactor) {
  if (!x || !y || !dst) return kelErrNullPtr;
  if (len < 1) return kelErrSize;

  // At -15 every length but 0 is beyond the range, at 17 every length rounds to 0.
  const double factor = ScaleFactorPow2_32f(std::clamp(scaleFactor, -15, 17));
  int64_t n = len;
  for (; n >= 8; n -= 8, x += 8, y += 8, dst += 8) {
    store(dst, scaledLengths(load<Shorts>(x), load<Shorts>(y), factor));
  }
  if (n > 0) {
    Shorts lastX{}, lastY{};
    std::memcpy(&lastX, x, size_t(n) * sizeof(int16_t));
    std::memcpy(&lastY, y, size_t(n) * sizeof(int16_t));
    const Shorts last = scaledLengths(lastX, lastY, factor);
    std::memcpy(dst, &last, size_t(n) * sizeof(int16_t));
  }
  return kelOk;
}

KelResult Magnitude_32f(const float* x, const float* y, float* dst, int32_t len) {
  if (!x || !y || !dst) return kelErrNullPtr;
  if (len < 1) return kelErrSize;

  const auto *a = anywhere(x), *b = anywhere(y);
  auto* sums = anywhere(dst);
  // Pieces that stay in the first-level cache between sum and root. The first one ends at or just behind
  // a 16-byte boundary: the pieces decide how exactly each element is rooted.
  int64_t piece = ((-reinterpret_cast<uintptr_t>(dst) & 15) + 3) / 4;
  for (int64_t done = 0; done < len; done += piece, piece = 1024) {
    piece = std::min(piece, len - done);
    for (int64_t i = done; i < done + piece; ++i) sums[i] = a[i] * a[i] + b[i] * b[i];
    SqrtKernel_32f(dst + done, dst + done, piece);
  }
  return kelOk;
}

}  // namespace kel
