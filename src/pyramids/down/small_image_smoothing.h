// How images are smoothed that are not larger than the kernel: tap by tap, with an integer arithmetic that
// drops the fraction of every product.
#pragma once

#include <cstdlib>

#include "pyramids/down/integer_smoothing.h"

namespace kel::pyramids {

template <class T, int Channels> struct SmallImageSmoothing {
  static constexpr bool isFloat = std::is_same_v<T, float>;
  using Value = T;
  using Sum = std::conditional_t<isFloat, float, int32_t>;
  static constexpr int channels = Channels;
  static constexpr RowLayout layout = RowLayout::everySecond;

  const Sum* t;
  int half;
  KeptValues kept;

  void along(const T* const* pixels, const void*, bool, Sum* out) const {
    for (int64_t i = 0; i < kept.count(); ++i) {
      if constexpr (isFloat)
        out[i] = sum(pixels, i, 0);
      else
        out[i] = saturate<int32_t>(sum(pixels, i, kRowShift<T>));
    }
  }

  // One channel is rounded, three are cut off.
  void down(const Sum* const* rows, Sum* result) const {
    auto* const out = anywhere(result);
    for (int64_t i = 0; i < kept.count(); ++i) {
      if constexpr (isFloat)
        out[i] = sum(rows, i, 0);
      else
        out[i] = saturate<Smoothed<T>>((sum(rows, i, 0) + (Channels == 1 ? 1 << (kColumnShift<T> - 1) : 0)) >>
                                       kColumnShift<T>);
    }
  }

 private:
  template <class Line> auto sum(const Line* const* lines, int64_t i, int shift) const {
    std::conditional_t<isFloat, float, int64_t> sum = 0;
    for (int d = -half; d <= half; ++d) {
      const auto product = decltype(sum)(t[std::abs(d)]) * lines[d][i];
      if constexpr (isFloat)
        sum += product;
      else
        sum += product >> shift;
    }
    return sum;
  }
};

}  // namespace kel::pyramids
