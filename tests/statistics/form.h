// The statistics come in four forms: of one channel or one of three, without a mask or with one. Form
// tells from a function's type which it is, and calls it.
#pragma once

#include "kelcv.h"
#include "support/image.h"

namespace kel::test {

template <class Function> struct Form;

template <class T, class... Out> struct Form<KelResult (*)(const T*, int, KelSize, Out...)> {
  using Type = T;
  static constexpr int channels = 1;
  static constexpr bool masked = false;
  static KelResult call(auto f, const Image<T>& image, const Image<uint8_t>&, int, Out... out) {
    return f(image.at(), image.step, image.size(), out...);
  }
};
template <class T, class... Out> struct Form<KelResult (*)(const T*, int, KelSize, int, Out...)> {
  using Type = T;
  static constexpr int channels = 3;
  static constexpr bool masked = false;
  static KelResult call(auto f, const Image<T>& image, const Image<uint8_t>&, int channel, Out... out) {
    return f(image.at(), image.step, image.size(), channel, out...);
  }
};
template <class T, class... Out> struct Form<KelResult (*)(const T*, int, const uint8_t*, int, KelSize, Out...)> {
  using Type = T;
  static constexpr int channels = 1;
  static constexpr bool masked = true;
  static KelResult call(auto f, const Image<T>& image, const Image<uint8_t>& mask, int, Out... out) {
    return f(image.at(), image.step, mask.at(), mask.step, image.size(), out...);
  }
};
template <class T, class... Out> struct Form<KelResult (*)(const T*, int, const uint8_t*, int, KelSize, int, Out...)> {
  using Type = T;
  static constexpr int channels = 3;
  static constexpr bool masked = true;
  static KelResult call(auto f, const Image<T>& image, const Image<uint8_t>& mask, int channel, Out... out) {
    return f(image.at(), image.step, mask.at(), mask.step, image.size(), channel, out...);
  }
};

// Selects about half of the pixels, with every kind of byte.
inline void selectSome(Image<uint8_t>& mask) {
  mask.fill([](int x, int y, int) { return (x * 5 + y * 3) % 7 < 3 ? 0 : 1 << (x + y) % 8; });
}

}  // namespace kel::test
