// Exact totals over the selected pixels of 8-bit and 16-bit images, for means, deviations and norms.
//
// The reductions are always inlined: the compiler then drops the totals that a caller does not look
// at, and with them their share of the work.
#pragma once

#include <algorithm>

#include "statistics/pixel_vectors.h"

namespace kel::statistics {

template <class T> struct Totals {
  int64_t count, sum;
  __int128 squares;  // int64_t holds those of little more than 2^31 white pixels of 16 bits
  T maximum;         // 0 if no pixel is selected
};

// A sum of vectors in two parts, which take turns: no vector waits for the one before.
template <class V> class SumByTurns {
 public:
  void operator+=(V v) {
    const V sum = next_ + v;
    next_ = other_;
    other_ = sum;
  }
  // The total, which then begins again.
  V take() {
    const V total = next_ + other_;
    next_ = other_ = V{};
    return total;
  }

 private:
  V next_{}, other_{};
};

// Takes vectors of values and sums them up.
template <class T> class Collector {
 public:
  // After so many vectors at most, endRun must empty the short lanes.
  static constexpr int64_t kRun = 255;

  void add(Bytes ignored, Lanes<T> v) {
    v &= ~(Lanes<T>)ignored;
    lanes_ += laneCount<T>;
    ignored_ -= ignored;
    const Lanes<T> larger = maximum(maximum_, v);
    maximum_ = otherMaximum_;
    otherMaximum_ = larger;
    if constexpr (sizeof(T) == 1) {
      sum_ += sumBytes(v);
      const Shorts even = (Shorts)v & 255, odd = (Shorts)((Words)v >> 8);
      runSquares_ += dotPairs(even, even) + dotPairs(odd, odd);
    } else {
      // The processor multiplies signed values, so these are totals of c = v - 32768.
      const Shorts c = (Shorts)(v ^ 0x8000);
      runSum_ += dotPairs(c, spread(int16_t(1)));
      const auto squares = (UnsignedLongs)dotPairs(c, c);
      squares_ += (Longs)((squares & UINT32_MAX) + (squares >> 32));
    }
  }

  void endRun() {
    ignoredBytes_ += sumBytes(ignored_);
    sum_ += Longs{sumOfLanes(runSum_.take())};
    squares_ += Longs{sumOfLanes(runSquares_.take())};
    ignored_ = Bytes{};
  }

  Totals<T> totals() {
    const int64_t count = lanes_ - sumOfLanes(ignoredBytes_) / int64_t(sizeof(T));
    int64_t sum = sumOfLanes(sum_.take());
    const Longs twoSquares = squares_.take();
    __int128 squares = __int128(twoSquares[0]) + twoSquares[1];
    if constexpr (sizeof(T) == 2) {
      sum += lanes_ << 15;
      squares += (__int128(sum) << 16) - (__int128(lanes_) << 30);  // v*v = c*c + 65536*v - 32768*32768
    }
    T largest = 0;
    for (int i = 0; i < laneCount<T>; ++i) largest = std::max<T>({largest, maximum_[i], otherMaximum_[i]});
    return {count, sum, squares, largest};
  }

 private:
  using UnsignedLongs = uint64_t __attribute__((vector_size(16)));
  int64_t lanes_ = 0;
  Bytes ignored_{};  // 1 for each byte of an ignored lane
  Longs ignoredBytes_{};
  SumByTurns<Ints> runSum_, runSquares_;
  SumByTurns<Longs> sum_, squares_;
  Lanes<T> maximum_{}, otherMaximum_{};
};

// Calls add(ignored, values...) for every vector of a region, and endRun() in time.
template <class T, int Channels, bool Masked, class Add, class EndRun, class... Image>
[[gnu::always_inline]] inline void forEachVector(Rows<const uint8_t> mask, KelSize size, int channel, Add add,
                                                 EndRun endRun, Image... images) {
  constexpr int64_t run = Collector<T>::kRun * laneCount<T>;
  const Gather<T, Channels> gather(channel);
  for (int64_t y = 0; y < size.height; ++y) {
    for (int64_t x = 0; x < size.width; x += run) {
      forEachVector<T, Channels, Masked>(gather, mask[y], x, std::min<int64_t>(x + run, size.width), add, images[y]...);
      endRun();
    }
  }
}

// The totals of an image. Channels count from 1; without a mask, any `mask` will do.
template <class T, int Channels, bool Masked>
[[gnu::always_inline]] inline Totals<T> reduceExact(Rows<const T> image, Rows<const uint8_t> mask, KelSize size,
                                                    int channel) {
  Collector<T> values;
  forEachVector<T, Channels, Masked>(
      mask, size, channel, [&](Bytes ignored, Lanes<T> v) { values.add(ignored, v); }, [&] { values.endRun(); }, image);
  return values.totals();
}

// The totals of |a - b| and, beside them, those of b.
template <class T> struct DifferenceTotals { Totals<T> difference, second; };
template <class T, int Channels, bool Masked>
[[gnu::always_inline]] inline DifferenceTotals<T> reduceExact(Rows<const T> a, Rows<const T> b,
                                                              Rows<const uint8_t> mask, KelSize size, int channel) {
  Collector<T> differences, seconds;
  forEachVector<T, Channels, Masked>(
      mask, size, channel,
      [&](Bytes ignored, Lanes<T> u, Lanes<T> v) {
        differences.add(ignored, subtractSaturated(u, v) | subtractSaturated(v, u));  // |u - v|
        seconds.add(ignored, v);
      },
      [&] { differences.endRun(), seconds.endRun(); }, a, b);
  return {differences.totals(), seconds.totals()};
}

}  // namespace kel::statistics
