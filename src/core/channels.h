// Interleaved pixels taken apart: a vector of one channel's values at a time.
#pragma once

#include "core/rows.h"
#include "core/simd.h"

namespace kel {

// Three vectors of interleaved pixels hold one vector of each channel. For each channel, the shuffles
// that bring its bytes into their places and leave zeros elsewhere, so that the results can be joined.
template <class T> struct ChannelShuffles {
  uint8_t order[3][3][16];

  constexpr ChannelShuffles() : order() {
    constexpr int size = sizeof(T);
    for (int channel = 0; channel < 3; ++channel) {
      for (int vector = 0; vector < 3; ++vector) {
        for (int i = 0; i < 16; ++i) {
          const int from = (i / size * 3 + channel) * size + i % size - vector * 16;
          order[channel][vector][i] = from >= 0 && from < 16 ? uint8_t(from) : 128;
        }
      }
    }
  }
};
template <class T> inline constexpr ChannelShuffles<T> kChannelShuffles;

// The values of one channel of a row.
template <class T, int Channels> class Gather {
 public:
  explicit Gather(int channel) : channel_(channel - 1) {  // callers count from 1
    if constexpr (Channels == 3) {
      for (int i = 0; i < 3; ++i) order_[i] = load<Bytes>(kChannelShuffles<T>.order[channel_][i]);
    }
  }

  // Of pixel x and as many after it as a vector has lanes.
  Lanes<T> operator()(const Anywhere<const T>* row, int64_t x) const {
    const auto* p = row + x * Channels;
    if constexpr (Channels == 1) return load<Lanes<T>>(p);
    return (Lanes<T>)(shuffle(load<Bytes>(p), order_[0]) | shuffle(load<Bytes>(p + laneCount<T>), order_[1]) |
                      shuffle(load<Bytes>(p + 2 * laneCount<T>), order_[2]));
  }

  // Of pixel x alone.
  T one(const Anywhere<const T>* row, int64_t x) const { return row[x * Channels + channel_]; }

 private:
  int64_t channel_;
  Bytes order_[3];
};

// All three channels at pixel 0 and as many after it as a vector has lanes.
template <class T> class SplitChannels {
 public:
  struct Channels {
    Lanes<T> a, b, c;
  };
  Channels operator()(const Anywhere<const T>* row) const {
    if constexpr (std::is_same_v<T, float>) {
      // a0 b0 c0 a1, b1 c1 a2 b2, c2 a3 b3 c3
      const __m128 u = (__m128)load<Floats>(row), v = (__m128)load<Floats>(row + 4), w = (__m128)load<Floats>(row + 8);
      const __m128 a23 = _mm_shuffle_ps(v, w, 0b01000010), c01 = _mm_shuffle_ps(u, v, 0b01000010);
      const __m128 b01 = _mm_shuffle_ps(u, v, 0b00000101), b23 = _mm_shuffle_ps(v, w, 0b10101111);
      return {(Floats)_mm_shuffle_ps(u, a23, 0b11001100), (Floats)_mm_shuffle_ps(b01, b23, 0b10001000),
              (Floats)_mm_shuffle_ps(c01, w, 0b11001100)};
    } else {
      return {first_(row, 0), second_(row, 0), third_(row, 0)};
    }
  }

 private:
  Gather<T, 3> first_{1}, second_{2}, third_{3};
};

}  // namespace kel
