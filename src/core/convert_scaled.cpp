#include "core/convert_scaled.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "core/blocks.h"
#include "core/floating_point_state.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel {
namespace {

// Four values to four 32-bit integers that saturate to the right value of the destination. Whatever
// lies outside the 32-bit range converts to INT32_MIN: right for a negative value, not for a large one.
template <class Dst> Ints toRange(Floats v, Rounding rounding) {
  const auto convert = [=](Floats x) {
    if (rounding == kelRoundNear) return roundToInts(x);
    const Ints whole = truncateToInts(x);
    // What is cut off is exact, unlike a sum with 0.5.
    return rounding == kelRoundZero ? whole : whole - (x - toFloats(whole) >= 0.5f);
  };
  if constexpr (std::is_same_v<Dst, int32_t>) {
    // The largest float below 2^31 is not the largest integer, so these cannot be clamped before.
    const Ints beyond = v >= 2147483648.0f;
    return (convert(v) ^ beyond) & (Ints)(v == v);
  } else if constexpr (std::is_same_v<Dst, uint16_t>) {
    return convert(maximum(v, Floats{}));  // 0 for NaN; storeFour knows what INT32_MIN stands for here
  } else {
    constexpr float top = std::numeric_limits<Dst>::max();
    const Ints number = v == v, whole = convert(minimum(v, spread(top)));
    return std::is_same_v<Dst, uint8_t> && rounding == kelRoundHalfAway ? whole : whole & number;
  }
}

void storeFour(Ints v, int8_t* dst) {
  const Shorts shorts = saturateToShorts(v, v);
  store4Bytes(dst, _mm_packs_epi16((__m128i)shorts, (__m128i)shorts));
}
void storeFour(Ints v, uint8_t* dst) {
  const Shorts shorts = saturateToShorts(v, v);
  store4Bytes(dst, saturateToBytes(shorts, shorts));
}
void storeFour(Ints v, int16_t* dst) { store8Bytes(dst, saturateToShorts(v, v)); }
void storeFour(Ints v, uint16_t* dst) {
  // No value is negative, so INT32_MIN is a large one: it wraps to the top, as it should.
  const Ints centred = (Ints)_mm_sub_epi32((__m128i)v, _mm_set1_epi32(32768));
  store8Bytes(dst, saturateToShorts(centred, centred) ^ int16_t(-32768));
}
void storeFour(Ints v, int32_t* dst) { store(dst, v); }

template <class Dst> void convertFour(const float* src, Dst* dst, float factor, Rounding rounding) {
  storeFour(toRange<Dst>(load<Floats>(src) * factor, rounding), dst);
}

void convertFour(const double* src, int32_t* dst, float factor, Rounding rounding) {
  for (int i = 0; i < 4; i += 2) {
    const Doubles v = load<Doubles>(src + i) * double(factor);
    const __m128d clamped = _mm_min_pd((__m128d)v, _mm_set1_pd(2147483647.0));
    const __m128i integers = rounding == kelRoundZero ? _mm_cvttpd_epi32(clamped) : _mm_cvtpd_epi32(clamped);
    const __m128i numbers = _mm_shuffle_epi32(_mm_castpd_si128(_mm_cmpord_pd((__m128d)v, (__m128d)v)), 0b1000);
    store8Bytes(dst + i, _mm_and_si128(integers, numbers));
  }
}

template <class Src, class Dst>
void convertWith(Rounding rounding, const Src* src, Dst* dst, int64_t n, int32_t scaleFactor) {
  // Before the state changes: a factor may be subnormal. Times 1 changes no value. Never times 0, for that
  // makes a NaN of an infinity.
  const float factor =
      scaleFactor == 0 ? 1.0f : std::max(ScaleFactorPow2_32f(scaleFactor), std::numeric_limits<float>::denorm_min());
  const FloatingPointScope scope(
      [=](uint32_t caller) {
        const bool isOther = rounding == kelRoundNear && (caller & kRoundingField) != 0;
        return isOther ? caller & ~(kRoundingField | kSubnormalsAreZero) : caller;
      },
      [](uint32_t caller, uint32_t now) {
        // What a NaN or a large value left behind is an expected part of a saturating conversion.
        const bool isTouched = (now ^ caller) & (kRoundingField | kInvalidOperation);
        return isTouched ? caller & ~kSubnormalsAreZero : now;
      });
  if (factor > std::numeric_limits<float>::max()) {
    // Infinitely much of nothing is nothing, not a NaN.
    forBlocks<4>(src, dst, n, [=](const Src* in, Dst* out) {
      Src scaled[4];
      for (int i = 0; i < 4; ++i) scaled[i] = in[i] == 0 ? 0 : in[i] * Src(factor);
      convertFour(scaled, out, 1, rounding);
    });
    return;
  }
  // A constant for the compiler, so that no block has to look at it.
  const auto convert = [=](auto rounding) {
    constexpr int length = 32 / int(sizeof(Src));
    forBlocks<length>(src, dst, n, [=](const Src* in, Dst* out) {
      for (int i = 0; i < length; i += 4) convertFour(in + i, out + i, factor, rounding);
    });
  };
  if (rounding == kelRoundZero)
    convert(std::integral_constant<Rounding, kelRoundZero>());
  else if (rounding == kelRoundNear)
    convert(std::integral_constant<Rounding, kelRoundNear>());
  else
    convert(std::integral_constant<Rounding, kelRoundHalfAway>());
}

template <class Src, class Dst>
void convertScaled(const Src* src, Dst* dst, int64_t n, int32_t rounding, int32_t scaleFactor) {
  convertWith(rounding == kelRoundZero ? kelRoundZero : kelRoundNear, src, dst, n, scaleFactor);
}

template <class Dst>
KelResult convertChecked(const float* src, Dst* dst, int32_t n, int32_t rounding, int32_t scaleFactor) {
  if (!src || !dst) return kelErrNullPtr;
  if (n < 1) return kelErrSize;
  const bool known = rounding == kelRoundZero || rounding == kelRoundNear;
  convertWith(known ? Rounding(rounding) : kelRoundHalfAway, src, dst, n, scaleFactor);
  return kelOk;
}

}  // namespace

float ScaleFactorPow2_32f(int32_t scaleFactor) {
  // Beyond 150 steps the product has long been 0 or infinite.
  const float step = scaleFactor > 0 ? 0.5f : 2.0f;
  float factor = 1;
  for (int64_t i = std::min<int64_t>(std::abs(int64_t(scaleFactor)), 150); i > 0; --i) factor *= step;
  return factor;
}

void ConvertScaledKernel_32f8u(const float* src, uint8_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor) {
  convertScaled(src, dst, n, rounding, scaleFactor);
}
void ConvertScaledKernel_32f8s(const float* src, int8_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor) {
  convertScaled(src, dst, n, rounding, scaleFactor);
}
void ConvertScaledKernel_32f16s(const float* src, int16_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor) {
  convertScaled(src, dst, n, rounding, scaleFactor);
}
void ConvertScaledKernel_32f16u(const float* src, uint16_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor) {
  convertScaled(src, dst, n, rounding, scaleFactor);
}
void ConvertScaledKernel_32f32s(const float* src, int32_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor) {
  convertScaled(src, dst, n, rounding, scaleFactor);
}
void ConvertScaledKernel_64f32s(const double* src, int32_t* dst, int64_t n, int32_t rounding, int32_t scaleFactor) {
  convertScaled(src, dst, n, rounding, scaleFactor);
}

KelResult Convert_32f8u_Sfs(const float* src, uint8_t* dst, int32_t n, int32_t rounding, int32_t scaleFactor) {
  return convertChecked(src, dst, n, rounding, scaleFactor);
}
KelResult Convert_32f16u_Sfs(const float* src, uint16_t* dst, int32_t n, int32_t rounding, int32_t scaleFactor) {
  return convertChecked(src, dst, n, rounding, scaleFactor);
}

}  // namespace kel
