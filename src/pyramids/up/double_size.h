// Doubles an image: along the rows first, then down the columns.
#pragma once

#include <array>

#include "core/buffer_size.h"
#include "core/extend.h"
#include "core/floats.h"
#include "pyramids/up/doubling_taps.h"

namespace kel::pyramids {

// As many pixels as there are lanes for their sums.
inline void loadPixels(const uint8_t* p, Shorts& out) { out = lowShorts(load8Bytes<Bytes>(p)); }
inline void loadPixels(const uint8_t* p, Ints& out) { out = lowInts(load4Bytes<Bytes>(p)); }
template <class T> void loadPixels(const T* p, Floats& out) { out = fourFloats(anywhere(p)); }

inline void storePixels(Several<int16_t> means, uint8_t* out) { store(out, saturateToBytes(means.v[0], means.v[1])); }
inline void storePixels(Several<int32_t> means, uint8_t* out) {
  for (int j = 0; j < means.vectors; ++j)
    store4Bytes(out + j * means.lanes, saturateToBytes(saturateToShorts(means.v[j], Ints()), Shorts()));
}
inline void storePixels(Several<float> means, uint16_t* out) {  // rounded toward zero
  for (int j = 0; j < means.vectors; ++j) {
    const Ints whole = truncateToInts(minimum(means.v[j], spread(65535.0f)));
    store8Bytes(out + j * means.lanes, saturateToWords(whole, whole));
  }
}
inline void storePixels(Several<float> means, float* out) {
  for (int j = 0; j < means.vectors; ++j) store(out + j * means.lanes, means.v[j]);
}

// Makes a row twice as long as `length` values. `onOld` and `between` make every second pixel each, from neighbours
// that begin at firstOnOld and firstBetween. Three channels need `halves`, as much memory as `out`.
template <int Channels, class T, class OnOld, class Between, class Sum>
void doublePixels(const T* firstOnOld, const OnOld onOld, const T* firstBetween, const Between between, int64_t length,
                  Sum* halves, Sum* out) {
  using Values = Several<Sum>;
  constexpr int lanes = Values::lanes;
  Sum* const odd = halves + roundUp(length, Values::values);
  for (int64_t i = 0; i < length; i += Values::values) {
    const auto neighbours = [=](const T* first) {
      return [=](int k) {
        Values values;
        for (int j = 0; j < Values::vectors; ++j) loadPixels(first + i + k * Channels + j * lanes, values.v[j]);
        return values;
      };
    };
    const Values a = onOld.ofPixels(neighbours(firstOnOld)), b = between.ofPixels(neighbours(firstBetween));
    for (int j = 0; j < Values::vectors; ++j) {
      const int64_t at = i + j * lanes;
      if constexpr (Channels == 1) {
        store(out + 2 * at, zipLow(a.v[j], b.v[j]));
        store(out + 2 * at + lanes, zipHigh(a.v[j], b.v[j]));
      } else {
        store(halves + at, a.v[j]);
        store(odd + at, b.v[j]);
      }
    }
  }
  if constexpr (Channels == 3) {
    for (int64_t i = 0; i < length; i += 3) {  // three channels are moved as if they were four
      std::memcpy(out + 2 * i, halves + i, 4 * sizeof(Sum));
      std::memcpy(out + 2 * i + 3, odd + i, 4 * sizeof(Sum));
    }
  }
}

// Makes a row of the result from neighbouring ones.
template <class T, class Taps, class Lines>
void combineRows(const Lines rows, const Taps taps, int64_t length, T* out) {
  using Sum = typename Taps::Sum;
  using Values = Several<Sum>;
  const auto fill = [=](int64_t i, T* out) {
    const auto neighbour = [=](int k) {
      return Values::each([row = rows[k] + i](int j) { return load<Lanes<Sum>>(row + j * Values::lanes); });
    };
    storePixels(taps.ofRows(neighbour), out);
  };
  int64_t i = 0;
  for (; i + Values::values <= length; i += Values::values) fill(i, out + i);
  if (i < length) {
    T last[Values::values];
    fill(i, last);
    std::memcpy(out + i, last, size_t(length - i) * sizeof(T));
  }
}

// `half` is how far the kernel reaches. Behind the last pixel comes itself if it repeats, or the one before it.
template <int Channels, class T, class OnOld, class Between>
void doubleSize(Rows<const T> source, KelSizeL from, Rows<T> target, KelSizeL to, int half, const OnOld& onOld,
                const Between& between, bool repeatsLast, Scratch memory) {
  using Sum = typename OnOld::Sum;
  constexpr int together = Several<Sum>::values;
  const int64_t before = half / 2, after = (half + 1) / 2;  // how many neighbours of a pixel count
  const int64_t ringRows = before + after + 1;

  // The result can be longer than twice the source, where floats don't tell sides apart: then that goes on behind
  // its edge.
  const int64_t width = (to.width + 1) / 2, length = width * Channels;
  const int64_t rowSize = 2 * roundUp(length + (Channels == 1 ? 0 : 1), together);
  Sum* const ring = memory.takeZeros<Sum>(ringRows * rowSize);
  Sum* const halves = memory.take<Sum>(Channels == 1 ? 0 : rowSize);
  T* const pixels = memory.takeZeros<T>((before + after + 1) * Channels + length + together) + before * Channels;
  const Sum** const rows = memory.take<const Sum*>(ringRows + 1);

  const auto inRing = [=](int64_t y) { return ring + (y + before) % ringRows * rowSize; };
  const auto doubleRow = [&](int64_t y) {
    const bool isRepeated = repeatsLast && y == from.height;
    const int64_t inside = isRepeated ? y - 1 : borderIndex(y, from.height, kelBorderMirror, false, false);
    extendRow<Channels * sizeof(T)>(source[inside], from.width, Border(kelBorderMirror), nullptr, -before,
                                    before + width + after, pixels - before * Channels);
    if (repeatsLast) std::copy_n(pixels + (from.width - 1) * Channels, Channels, pixels + from.width * Channels);
    doublePixels<Channels>(pixels - before * Channels, onOld, pixels + (1 - after) * Channels, between, length, halves,
                           inRing(y));
  };
  const auto fillRow = [&]<class Taps>(int64_t y, int64_t first, const Taps& taps) {
    for (int k = 0; k <= taps.count; ++k) rows[k] = inRing(first + k);
    T* const out = target.from(y, 0).first();
    if constexpr (Taps::areFew)  // then they are copied to where no write to `out` can change them
      combineRows(std::array{rows[0], rows[1], rows[2]}, taps, to.width * Channels, out);
    else
      combineRows(rows, taps, to.width * Channels, out);
  };

  int64_t next = -before;
  for (int64_t y = 0; 2 * y < to.height; ++y) {
    for (; next <= y + after; ++next) doubleRow(next);
    fillRow(2 * y, y - before, onOld);
    if (2 * y + 1 < to.height) fillRow(2 * y + 1, y + 1 - after, between);
  }
}

}  // namespace kel::pyramids
