// How statistics read pixels: a vector of one channel's values at a time, and which of its lanes the
// mask selects. Nothing beyond the pixels asked for is read.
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

// All bits of a lane where the mask byte of pixel x, x + 1, ... is zero, none where it is not.
template <class T> Bytes ignoredLanes(const uint8_t* mask, int64_t x) {
  if constexpr (sizeof(T) == 1) return (Bytes)(load<Bytes>(mask + x) == 0);
  if constexpr (sizeof(T) == 2) return (Bytes)(lowShorts(load8Bytes<Bytes>(mask + x)) == 0);
  if constexpr (sizeof(T) == 4) return (Bytes)(lowInts(load4Bytes<Bytes>(mask + x)) == 0);
}

template <class V> int64_t sumOfLanes(V v) {
  int64_t sum = 0;
  for (size_t i = 0; i < sizeof(V) / sizeof(v[0]); ++i) sum += int64_t(v[i]);
  return sum;
}

// Calls use(ignored, values...) for one vector after another of pixels begin to end of one or more rows.
// What fills the last one up is ignored.
template <class T, int Channels, bool Masked, class Use, class... Row>
[[gnu::always_inline]] inline void forEachVector(const Gather<T, Channels>& gather, const uint8_t* mask, int64_t begin,
                                                 int64_t end, Use use, const Row*... rows) {
  constexpr int lanes = laneCount<T>;
  int64_t x = begin;
  const auto useAt = [&](int64_t at) { use(Masked ? ignoredLanes<T>(mask, at) : Bytes{}, gather(rows, at)...); };
  // In pairs: the compiler then shares the cost of the loop, and `use` can take turns between two totals.
  for (; x + 2 * lanes <= end; x += 2 * lanes) useAt(x), useAt(x + lanes);
  if (x + lanes <= end) useAt(x), x += lanes;
  if (x == end) return;

  uint8_t rest[lanes] = {};
  for (int64_t i = x; i < end; ++i) rest[i - x] = Masked ? mask[i] : 1;
  const auto gatherRest = [&](const auto* row) {
    T values[lanes] = {};
    for (int64_t i = x; i < end; ++i) values[i - x] = gather.one(row, i);
    return load<Lanes<T>>(values);
  };
  use(ignoredLanes<T>(rest, 0), gatherRest(rows)...);
}

}  // namespace kel
