// The vector operations that the compiler does not find by itself, under names that read like
// arithmetic. Sums, differences, products, shifts and comparisons of whole vectors need no name:
// the compiler's operators + - * >> < and ?: work on these types, lane by lane.
//
// Loops over vectors are as fast with GCC as with Clang, which takes a mark here and there. Look at the machine code,
// and add one only where it helps:
//
//   [[gnu::always_inline]]   what a hot loop calls with vectors, lambdas too: an array or a struct of them lies in
//                            registers only if all that touches it is inlined.
//   [[gnu::flatten]]         the function around such a loop: inlines whatever it calls. With Clang that is no more
//                            than its own calls, so what these call in turn needs a mark itself.
//   [[gnu::noinline]]        the rare way out of a hot loop, which would take registers from it. Also a plain loop over
//                            one row, if the next row reads what it writes: inlined into the loop over all rows,
//                            compilers find that rows overlap, and go element by element.
//   #pragma GCC unroll 2     a short loop over vectors. Spares copies between registers, and keeps the loop's speed
//                            wherever it lies in memory: in an unlucky place it could take twice as long. Never a
//                            plain loop over single elements, which Clang then doesn't turn into vectors.
//
// Whole vectors come first, `for (; x + 4 <= width; x += 4)`, and then the rest. Clang 14 unrolls such a loop by itself
// only if it ends at `x < (width & -4)`.
#pragma once

#include <nmmintrin.h>

#include <cstdint>
#include <cstring>
#include <type_traits>

namespace kel {

using Bytes = uint8_t __attribute__((vector_size(16)));
using SignedBytes = int8_t __attribute__((vector_size(16)));
using Words = uint16_t __attribute__((vector_size(16)));  // unsigned 16-bit
using Shorts = int16_t __attribute__((vector_size(16)));  // signed 16-bit
using Ints = int32_t __attribute__((vector_size(16)));
using UInts = uint32_t __attribute__((vector_size(16)));  // for sums that may wrap
using Longs = int64_t __attribute__((vector_size(16)));
using Floats = float __attribute__((vector_size(16)));
using Doubles = double __attribute__((vector_size(16)));

// Lanes<T> is the vector of T; laneCount<T> says how many it holds.
template <class T> struct LanesOf;
template <> struct LanesOf<uint8_t> { using Type = Bytes; };
template <> struct LanesOf<uint16_t> { using Type = Words; };
template <> struct LanesOf<int16_t> { using Type = Shorts; };
template <> struct LanesOf<int32_t> { using Type = Ints; };
template <> struct LanesOf<uint32_t> { using Type = UInts; };
template <> struct LanesOf<float> { using Type = Floats; };
template <> struct LanesOf<double> { using Type = Doubles; };
template <class T> using Lanes = typename LanesOf<T>::Type;
template <class T> inline constexpr int laneCount = 16 / int(sizeof(T));

// --- Memory: any address will do ---

// V is a vector or, in filters that are written for vectors and single values alike, a number. GCC 14 would pass what
// memcpy reads through the stack, half by half.
template <class V> V load(const void* p) {
  struct __attribute__((packed, may_alias)) Packed {
    V value;
  };
  return static_cast<const Packed*>(p)->value;
}

// The first 8 or 4 bytes of a vector, the rest 0.
template <class V> V load8Bytes(const void* p) { return (V)_mm_loadl_epi64(static_cast<const __m128i*>(p)); }
template <class V> V load4Bytes(const void* p) {
  int32_t bits;
  std::memcpy(&bits, p, 4);
  return (V)_mm_cvtsi32_si128(bits);
}

template <class V> void store(void* p, V v) { std::memcpy(p, &v, sizeof v); }
template <class V> void store8Bytes(void* p, V v) { _mm_storel_epi64(static_cast<__m128i*>(p), (__m128i)v); }
template <class V> void store4Bytes(void* p, V v) {
  const int32_t bits = _mm_cvtsi128_si32((__m128i)v);
  std::memcpy(p, &bits, 4);
}

// --- Making vectors ---

// Every lane x.
inline Bytes spread(uint8_t x) { return (Bytes)_mm_set1_epi8(char(x)); }
inline Words spread(uint16_t x) { return (Words)_mm_set1_epi16(short(x)); }
inline Shorts spread(int16_t x) { return (Shorts)_mm_set1_epi16(x); }
inline Ints spread(int32_t x) { return (Ints)_mm_set1_epi32(x); }
inline Floats spread(float x) { return (Floats)_mm_set1_ps(x); }
inline Doubles spread(double x) { return (Doubles)_mm_set1_pd(x); }

// Every lane the last one of v.
template <class V> V spreadLast(V v) {
  if constexpr (sizeof(v[0]) >= 4) {
    constexpr int lanes = sizeof(v[0]) == 8 ? 0b11101110 : 0b11111111;
    return (V)_mm_shuffle_epi32((__m128i)v, lanes);
  } else {
    return (V)_mm_shuffle_epi8((__m128i)v, _mm_set1_epi16(sizeof(v[0]) == 1 ? 0x0F0F : 0x0F0E));
  }
}

// Every lane the first one of v.
inline Bytes spreadFirst(Bytes v) { return (Bytes)_mm_shuffle_epi8((__m128i)v, _mm_setzero_si128()); }
inline Words spreadFirst(Words v) { return (Words)_mm_shuffle_epi8((__m128i)v, _mm_set1_epi16(0x0100)); }
inline Floats spreadFirst(Floats v) { return (Floats)_mm_shuffle_epi32((__m128i)v, 0); }

// The pair (a, b) in every 32 bits: the weights for dotPairs.
inline Shorts spreadPair(int16_t a, int16_t b) {
  return (Shorts)_mm_set1_epi32(int32_t(uint32_t(uint16_t(a)) | uint32_t(uint16_t(b)) << 16));
}

// The same in every 16 bits.
inline SignedBytes spreadPair(int8_t a, int8_t b) {
  return (SignedBytes)_mm_set1_epi16(short(uint16_t(uint8_t(a)) | uint16_t(uint8_t(b)) << 8));
}

// --- Wider lanes: the low or the high half of a vector ---

inline Shorts lowShorts(Bytes v) { return (Shorts)_mm_cvtepu8_epi16((__m128i)v); }
inline Shorts highShorts(Bytes v) { return (Shorts)_mm_unpackhi_epi8((__m128i)v, _mm_setzero_si128()); }
inline Ints lowInts(Shorts v) { return (Ints)_mm_cvtepi16_epi32((__m128i)v); }
inline Ints highInts(Shorts v) { return (Ints)_mm_srai_epi32(_mm_unpackhi_epi16((__m128i)v, (__m128i)v), 16); }
inline Ints lowInts(Bytes v) { return (Ints)_mm_cvtepu8_epi32((__m128i)v); }  // the lowest quarter
inline Ints lowInts(Words v) { return (Ints)_mm_cvtepu16_epi32((__m128i)v); }
inline Ints highInts(Words v) { return (Ints)_mm_unpackhi_epi16((__m128i)v, _mm_setzero_si128()); }

inline Doubles lowDoubles(Floats v) { return (Doubles)_mm_cvtps_pd((__m128)v); }
inline Doubles highDoubles(Floats v) { return (Doubles)_mm_cvtps_pd(_mm_movehl_ps((__m128)v, (__m128)v)); }

// As many lanes as a vector has from the first `Skipped` on, out of those of a followed by those of b.
template <int Skipped, class V> V joined(V a, V b) {
  return (V)_mm_alignr_epi8((__m128i)b, (__m128i)a, Skipped * int(sizeof(a[0])));
}

// Lanes by their numbers: those of b follow those of a.
template <int... From, class V> V arrange(V a, V b) {
  constexpr int count = sizeof...(From);
  return V{(From < count ? a[From % count] : b[From % count])...};
}

// Lanes of a and b by turns: a0 b0 a1 b1 ... of the low or the high half.
inline Shorts zipLow(Shorts a, Shorts b) { return (Shorts)_mm_unpacklo_epi16((__m128i)a, (__m128i)b); }
inline Shorts zipHigh(Shorts a, Shorts b) { return (Shorts)_mm_unpackhi_epi16((__m128i)a, (__m128i)b); }
inline Ints zipLow(Ints a, Ints b) { return (Ints)_mm_unpacklo_epi32((__m128i)a, (__m128i)b); }
inline Ints zipHigh(Ints a, Ints b) { return (Ints)_mm_unpackhi_epi32((__m128i)a, (__m128i)b); }
inline Floats zipLow(Floats a, Floats b) { return (Floats)_mm_unpacklo_ps((__m128)a, (__m128)b); }
inline Floats zipHigh(Floats a, Floats b) { return (Floats)_mm_unpackhi_ps((__m128)a, (__m128)b); }
inline Bytes zipLow(Bytes a, Bytes b) { return (Bytes)_mm_unpacklo_epi8((__m128i)a, (__m128i)b); }
inline Bytes zipHigh(Bytes a, Bytes b) { return (Bytes)_mm_unpackhi_epi8((__m128i)a, (__m128i)b); }

// --- Bits ---

// Every lane moved by so many bits, 64 or more of which leave nothing. Down is to the lower ones.
inline Longs shiftUp(Longs v, int64_t bits) { return (Longs)_mm_sll_epi64((__m128i)v, _mm_cvtsi64_si128(bits)); }
inline Longs shiftDown(Longs v, int64_t bits) { return (Longs)_mm_srl_epi64((__m128i)v, _mm_cvtsi64_si128(bits)); }

// --- Sums, products and roots ---

// a0*b0 + a1*b1, a2*b2 + a3*b3, ...: exact, but for four factors of -32768.
inline Ints dotPairs(Shorts a, Shorts b) { return (Ints)_mm_madd_epi16((__m128i)a, (__m128i)b); }
// The same for bytes; a sum that does not fit into 16 bits saturates.
inline Shorts dotPairs(Bytes a, SignedBytes b) { return (Shorts)_mm_maddubs_epi16((__m128i)a, (__m128i)b); }

// The upper 16 bits of each product.
inline Shorts highProducts(Shorts a, Shorts b) { return (Shorts)_mm_mulhi_epi16((__m128i)a, (__m128i)b); }

// a * b / 32768, rounded to nearest.
inline Shorts fractions(Shorts a, Shorts b) { return (Shorts)_mm_mulhrs_epi16((__m128i)a, (__m128i)b); }

// The largest value where a sum does not fit.
inline Bytes addSaturated(Bytes a, Bytes b) { return (Bytes)_mm_adds_epu8((__m128i)a, (__m128i)b); }
inline Words addSaturated(Words a, Words b) { return (Words)_mm_adds_epu16((__m128i)a, (__m128i)b); }
// The end of the range where a difference does not fit: 0 for unsigned lanes.
inline Bytes subtractSaturated(Bytes a, Bytes b) { return (Bytes)_mm_subs_epu8((__m128i)a, (__m128i)b); }
inline Words subtractSaturated(Words a, Words b) { return (Words)_mm_subs_epu16((__m128i)a, (__m128i)b); }
inline Shorts subtractSaturated(Shorts a, Shorts b) { return (Shorts)_mm_subs_epi16((__m128i)a, (__m128i)b); }

// The sums of the lower and of the upper eight bytes.
inline Longs sumBytes(Bytes v) { return (Longs)_mm_sad_epu8((__m128i)v, _mm_setzero_si128()); }

// Correctly rounded.
inline Floats squareRoot(Floats v) { return (Floats)_mm_sqrt_ps((__m128)v); }
inline Doubles squareRoot(Doubles v) { return (Doubles)_mm_sqrt_pd((__m128d)v); }

// --- Between floats and integers ---

inline Floats toFloats(Ints v) { return (Floats)_mm_cvtepi32_ps((__m128i)v); }
// The 16 bits become the last ones of 2^23, which is then subtracted. A conversion would do, but Clang squares integers
// before it converts them, which takes twice as long.
inline Floats lowFloats(Words v) { return (Floats)_mm_unpacklo_epi16((__m128i)v, _mm_set1_epi16(0x4B00)) - 0x1p23f; }
inline Floats highFloats(Words v) { return (Floats)_mm_unpackhi_epi16((__m128i)v, _mm_set1_epi16(0x4B00)) - 0x1p23f; }
inline Doubles lowDoubles(Ints v) { return (Doubles)_mm_cvtepi32_pd((__m128i)v); }
inline Doubles highDoubles(Ints v) { return (Doubles)_mm_cvtepi32_pd(_mm_unpackhi_epi64((__m128i)v, (__m128i)v)); }
// In the rounding mode in force, which is to nearest, ties to even, unless a caller changed it.
// Out of range and NaN give INT32_MIN: clamp first where that matters.
inline Ints roundToInts(Floats v) { return (Ints)_mm_cvtps_epi32((__m128)v); }
inline Ints truncateToInts(Floats v) { return (Ints)_mm_cvttps_epi32((__m128)v); }
// First those of a, then those of b.
inline Ints roundToInts(Doubles a, Doubles b) {
  return (Ints)_mm_unpacklo_epi64(_mm_cvtpd_epi32((__m128d)a), _mm_cvtpd_epi32((__m128d)b));
}
inline Ints truncateToInts(Doubles a, Doubles b) {
  return (Ints)_mm_unpacklo_epi64(_mm_cvttpd_epi32((__m128d)a), _mm_cvttpd_epi32((__m128d)b));
}
inline Floats toFloats(Doubles a, Doubles b) {
  return (Floats)_mm_movelh_ps(_mm_cvtpd_ps((__m128d)a), _mm_cvtpd_ps((__m128d)b));
}
inline Doubles truncated(Doubles v) {
  return (Doubles)_mm_round_pd((__m128d)v, _MM_FROUND_TO_ZERO | _MM_FROUND_NO_EXC);
}

// --- Narrower lanes, saturated: first those of a, then those of b ---

inline Shorts saturateToShorts(Ints a, Ints b) { return (Shorts)_mm_packs_epi32((__m128i)a, (__m128i)b); }
inline Words saturateToWords(Ints a, Ints b) { return (Words)_mm_packus_epi32((__m128i)a, (__m128i)b); }
inline Bytes saturateToBytes(Shorts a, Shorts b) { return (Bytes)_mm_packus_epi16((__m128i)a, (__m128i)b); }

// --- Choosing ---

// As the processor does it: of two floats that are equal or of which one is NaN, the second.
inline Floats minimum(Floats a, Floats b) { return (Floats)_mm_min_ps((__m128)a, (__m128)b); }
inline Floats maximum(Floats a, Floats b) { return (Floats)_mm_max_ps((__m128)a, (__m128)b); }
inline Doubles minimum(Doubles a, Doubles b) { return (Doubles)_mm_min_pd((__m128d)a, (__m128d)b); }
inline Doubles maximum(Doubles a, Doubles b) { return (Doubles)_mm_max_pd((__m128d)a, (__m128d)b); }
inline Ints minimum(Ints a, Ints b) { return (Ints)_mm_min_epi32((__m128i)a, (__m128i)b); }
inline Ints maximum(Ints a, Ints b) { return (Ints)_mm_max_epi32((__m128i)a, (__m128i)b); }
inline Bytes minimum(Bytes a, Bytes b) { return (Bytes)_mm_min_epu8((__m128i)a, (__m128i)b); }
inline Bytes maximum(Bytes a, Bytes b) { return (Bytes)_mm_max_epu8((__m128i)a, (__m128i)b); }
inline Words minimum(Words a, Words b) { return (Words)_mm_min_epu16((__m128i)a, (__m128i)b); }
inline Words maximum(Words a, Words b) { return (Words)_mm_max_epu16((__m128i)a, (__m128i)b); }
inline Shorts minimum(Shorts a, Shorts b) { return (Shorts)_mm_min_epi16((__m128i)a, (__m128i)b); }
inline Shorts maximum(Shorts a, Shorts b) { return (Shorts)_mm_max_epi16((__m128i)a, (__m128i)b); }
template <class T> T minimum(T a, T b) requires std::is_arithmetic_v<T> { return a < b ? a : b; }
template <class T> T maximum(T a, T b) requires std::is_arithmetic_v<T> { return a > b ? a : b; }

// Without the sign, that of a zero or a NaN too. The lowest integer has no other and stays.
inline Floats absolute(Floats v) { return (Floats)((Ints)v & 0x7FFFFFFF); }
inline Ints absolute(Ints v) { return (Ints)_mm_abs_epi32((__m128i)v); }
inline Shorts absolute(Shorts v) { return (Shorts)_mm_abs_epi16((__m128i)v); }
inline float absolute(float x) { return absolute(Floats{x})[0]; }
inline int32_t absolute(int32_t x) { return absolute(Ints{x})[0]; }

// Bits of a where the mask is set (comparisons give such masks), of b elsewhere.
template <class M, class V> V select(M mask, V a, V b) {
  return (V)_mm_blendv_epi8((__m128i)b, (__m128i)a, (__m128i)mask);
}

// Byte i of the result is byte order[i] of v, or 0 where order[i] is 128 or more.
inline Bytes shuffle(Bytes v, Bytes order) { return (Bytes)_mm_shuffle_epi8((__m128i)v, (__m128i)order); }

// One bit for each byte, its highest: 0 means that no lane of a comparison holds.
template <class M> int signBits(M mask) { return _mm_movemask_epi8((__m128i)mask); }

}  // namespace kel
