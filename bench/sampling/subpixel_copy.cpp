/*
 * Times copies shifted by a fraction of a pixel, for five pairs of pixel types, against a bilinear
 * loop and a plain copy.
 */
#include "support.h"

using namespace kel::bench;

template <class Src, class Dst> static void plainCopy(const Frame<Src>& from, const Frame<Dst>& to, float x, float y) {
  // The weights add up to 1: a shift of 0.3 and 0.6 gives 0.28, 0.12, 0.42 and 0.18.
  const float a = (1 - y) * (1 - x), b = (1 - y) * x, c = y * (1 - x), d = y * x;
  // The cast to an integer truncates, so adding a half rounds to nearest.
  const float half = std::is_same_v<Dst, float> ? 0 : 0.5f;
  for (int v = 0; v < to.height; ++v) {
    const Src *top = from.row(v), *bottom = from.row(v + 1);
    Dst* out = to.row(v);
    for (int u = 0; u < to.width; ++u) {
      out[u] = Dst(a * float(top[u]) + b * float(top[u + 1]) + c * float(bottom[u]) + d * float(bottom[u + 1]) + half);
    }
  }
}

template <class Src, class Dst, class Copy> static void add(const char* name, Copy copySubpixel) {
  // One more column and row than 1920 x 1080, because plainCopy reads u + 1 and v + 1.
  static const Frame<Src> from(1921, 1081);
  static const Frame<Dst> to;
  Group(std::string("sub-pixel copy ") + name)
      .add("kelcv", [=] { copySubpixel(from.data(), from.step, to.data(), to.step, to.size(), 0.3f, 0.6f); })
      .add("plain loop", [] { plainCopy(from, to, 0.3f, 0.6f); })
      .add("copy", [] { copy(from, to); });
}

static struct Copies {
  Copies() {
    add<uint8_t, uint8_t>("8u", keliCopySubpix_8u_C1R);
    add<uint16_t, uint16_t>("16u", keliCopySubpix_16u_C1R);
    add<uint8_t, float>("8u32f", keliCopySubpix_8u32f_C1R);
    add<uint16_t, float>("16u32f", keliCopySubpix_16u32f_C1R);
    add<float, float>("32f", keliCopySubpix_32f_C1R);
  }
} copies;
