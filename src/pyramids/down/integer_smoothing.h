// How images of bytes and 16-bit pixels are smoothed, and what comes of it: values with three fraction bits.
#pragma once

#include <array>
#include <cstdlib>

#include "core/numbers.h"
#include "core/simd.h"
#include "pyramids/down/smoothed_rows.h"

namespace kel::pyramids {

// Taps of 1 are 8192 for bytes and 4096 for 16-bit pixels. Sums along a row keep 5 or 2 of these bits.
template <class T> inline constexpr int kTapBits = sizeof(T) == 1 ? 13 : 12;
template <class T> inline constexpr int kRowShift = sizeof(T) == 1 ? 8 : 10;
template <class T> inline constexpr int kColumnShift = 2 * kTapBits<T> - kRowShift<T> - 3;

// The values of smoothed rows saturate to the signed type twice as wide as the pixels.
template <class T> using Smoothed = std::conditional_t<sizeof(T) == 1, int16_t, int32_t>;

// Two vectors side by side, for which a long kernel's taps and lines are looked up only once.
template <class V> struct Two {
  V a, b;
  friend Two operator+(Two x, Two y) { return {x.a + y.a, x.b + y.b}; }
  friend Two operator*(Two x, auto weight) { return {x.a * weight, x.b * weight}; }
  friend Two operator>>(Two x, int bits) { return {x.a >> bits, x.b >> bits}; }
};

// Half is how far the kernel reaches, or 0 if that is more than 2 and stands in `half`. t are its taps.
template <class T, int Channels, int Half> struct IntegerSmoothing {
  using Value = T;
  using Sum = int32_t;
  static constexpr int channels = Channels;
  static constexpr RowLayout layout = RowLayout::everySecond;

  const int32_t* t;
  int half;
  KeptValues kept;
  bool isMild = rowsFit(t, half);  // sums of rows fit into 32 bits, as all do unless a kernel sharpens a lot

  void along(const T* const* pixels, const void*, bool, int32_t* out) const {
    const int64_t count = kept.count();
    if (!isMild) {
      // Two such sums must fit together.
      for (int64_t i = 0; i < count; ++i)
        out[i] = int32_t(std::clamp<int64_t>(exactSum(pixels, i) >> kRowShift<T>, INT32_MIN / 2, INT32_MAX / 2));
      return;
    }
    withNear(pixels, [=, half = Half ? Half : half](auto lines, auto t) {
      const auto sum = [&]<class V>(V, int64_t i) {
        V sum = pixelsAt<V>(lines[0] + i) * t[0];
        for (int d = 1; d <= half; ++d) sum = sum + (pixelsAt<V>(lines[-d] + i) + pixelsAt<V>(lines[d] + i)) * t[d];
        return sum;
      };
      int64_t i = 0;
      if constexpr (Half == 0) {
        for (const int64_t whole = count & ~7; i < whole; i += 8) put(sum(Two<Ints>(), i) >> kRowShift<T>, out + i);
      }
      for (const int64_t whole = count & ~3; i < whole; i += 4) store(out + i, sum(Ints(), i) >> kRowShift<T>);
      for (; i < count; ++i) out[i] = sum(int32_t(), i) >> kRowShift<T>;
    });
  }

  // Sums are formed in floats, and halves rounded to even. Only in the last values of a row, which fill no group
  // of eight, are they rounded up, and sums of long kernels exact.
  void down(const int32_t* const* rows, int32_t* out) const {
    const int64_t count = kept.count(), inGroups = kept.before(kept.width * Channels / 8 * 8);
    withNear(rows, [=, this, half = Half ? Half : half](auto lines, auto t) {
      const auto pair = [&]<class V>(V, int64_t i, int d) {
        return valuesAt<V>(lines[-d] + i) + valuesAt<V>(lines[d] + i);
      };
      const auto sum = [&]<class V>(V, int64_t i) {
        const auto centre = toFloat(valuesAt<V>(lines[0] + i)) * float(t[0]);
        const auto weighted = [&](int d) { return toFloat(pair(V(), i, d)) * float(t[d]); };
        if constexpr (Half == 2) return centre + (weighted(1) + weighted(2));
        auto sum = centre + weighted(1);
        for (int d = 2; d <= half; ++d) sum = sum + weighted(d);
        return sum;
      };
      int64_t i = 0;
      if constexpr (Half == 0) {
        for (const int64_t whole = inGroups & ~7; i < whole; i += 8) put(rounded(sum(Two<Ints>(), i)), out + i);
      }
      for (const int64_t whole = inGroups & ~3; i < whole; i += 4) store(out + i, rounded(sum(Ints(), i)));
      for (; i < inGroups; ++i) out[i] = rounded((Floats){sum(int32_t(), i)})[0];
      for (; i < count; ++i) {
        const int64_t total = Half ? int64_t(sum(int32_t(), i)) : exactSum(rows, i);
        out[i] = saturate<Smoothed<T>>((total + (1 << (kColumnShift<T> - 1))) >> kColumnShift<T>);
      }
    });
  }

 private:
  static Floats toFloat(Ints v) { return toFloats(v); }
  static float toFloat(int32_t v) { return float(v); }
  static Two<Floats> toFloat(Two<Ints> v) { return {toFloats(v.a), toFloats(v.b)}; }

  template <class V> static V valuesAt(const int32_t* p) {
    if constexpr (std::is_same_v<V, Two<Ints>>)
      return {load<Ints>(p), load<Ints>(p + 4)};
    else
      return load<V>(p);
  }
  static void put(Two<Ints> v, int32_t* out) {
    store(out, v.a);
    store(out + 4, v.b);
  }

  template <class V> static V pixelsAt(const T* p) {
    if constexpr (std::is_same_v<V, int32_t>)
      return *p;
    else if constexpr (std::is_same_v<V, Two<Ints>>)
      return {pixelsAt<Ints>(p), pixelsAt<Ints>(p + 4)};
    else if constexpr (sizeof(T) == 1)
      return lowInts(load4Bytes<Bytes>(p));
    else
      return lowInts(load8Bytes<Words>(p));
  }

  static bool rowsFit(const int32_t* t, int half) {
    int64_t sum = std::abs(t[0]);
    for (int d = 1; d <= half; ++d) sum += 2 * std::abs(int64_t(t[d]));
    return sum * std::numeric_limits<T>::max() <= INT32_MAX;
  }

  template <class Line> int64_t exactSum(const Line* const* lines, int64_t i) const {
    int64_t sum = int64_t(t[0]) * lines[0][i];
    for (int d = 1; d <= (Half ? Half : half); ++d) sum += int64_t(t[d]) * (int64_t(lines[-d][i]) + lines[d][i]);
    return sum;
  }

  static Ints rounded(Floats sum) {
    const Floats v = sum * spread(1.0f / (1 << kColumnShift<T>));
    if constexpr (sizeof(T) == 1) return roundToInts(minimum(maximum(v, spread(-32768.0f)), spread(32767.0f)));
    return roundToInts(v) ^ (Ints)(v >= 0x1p31f);  // too large values give INT32_MIN: turn that over
  }
  static Two<Ints> rounded(Two<Floats> sum) { return {rounded(sum.a), rounded(sum.b)}; }

  // f(lines, taps). Few of them are copied to where no write to `out` can change them.
  template <class Line, class F> void withNear(const Line* const* lines, F f) const {
    if constexpr (Half == 0) {
      f(lines, t);
    } else {
      std::array<int32_t, Half + 1> taps;
      std::copy_n(t, Half + 1, taps.begin());
      f(NearLines<const Line, Half>(lines), taps);
    }
  }
};

}  // namespace kel::pyramids
