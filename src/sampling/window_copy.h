// Windows cut around a point that may lie between pixels, at the edge of an image or far from it.
#pragma once

#include <algorithm>

#include "core/memory.h"
#include "core/rows.h"
#include "sampling/bilinear.h"

namespace kel::sampling {

// Where a window lies along one axis of an image.
struct WindowSpan {
  int64_t start;       // the image's column under the first one of the window
  float fraction;      // how much further right the samples lie
  int64_t begin, end;  // the window's columns that lie between two columns of the image

  WindowSpan(float centre, int32_t window, int32_t image) {
    // Estimates can run away or not be numbers: such windows lie far to the left or to the right.
    constexpr float far = float(int64_t(1) << 40);
    float first = centre - float(window - 1) * 0.5f;
    first = first > -far ? std::min(first, far) : -far;

    // Adding the width makes cutting off the same as rounding down, wherever the window meets the image.
    start = int64_t(float(window) + first) - window;
    fraction = first - float(start);
    begin = std::clamp<int64_t>(-start, 0, window);
    end = std::clamp<int64_t>(int64_t(image) - 1 - start, 0, window);
  }

  bool isEmpty() const { return begin >= end; }
};

struct WindowPlace {
  WindowSpan x, y;
  WindowPlace(KelPoint32f centre, KelSize window, KelSize image)
      : x(centre.x, window.width, image.width), y(centre.y, window.height, image.height) {}
};

// Writes the whole window, with the image's edge pixels repeated beyond it.
template <class Sampler, class Src, class Dst>
void copyWindow(const Sampler& sampler, Rows<const Src> src, KelSize size, Rows<Dst> dst, KelSize window,
                const WindowPlace& place) {
  const WindowSpan &x = place.x, &y = place.y;
  const int64_t last = size.width - 1;
  if (!x.isEmpty() && !y.isEmpty()) {
    sampleWindow(sampler, src.from(y.start + y.begin, x.start + x.begin), dst.from(y.begin, x.begin), x.end - x.begin,
                 y.end - y.begin);
  }
  for (int64_t i = y.begin; i < y.end && x.end - x.begin < window.width; ++i) {
    const auto *top = src[y.start + i], *bottom = src[y.start + i + 1];
    auto* const out = dst[i];
    std::fill(out, out + x.begin, sampler.down(top[0], bottom[0]));
    std::fill(out + x.end, out + window.width, sampler.down(top[last], bottom[last]));
  }

  // Above and below the image all rows are the same.
  const auto repeat = [&](const auto* edge, int64_t begin, int64_t end) {
    if (begin >= end) return;
    auto* const out = dst[begin];
    std::fill(out, out + x.begin, sampler.alone(edge[0]));
    for (int64_t j = x.begin; j < x.end; ++j) out[j] = sampler.across(edge[x.start + j], edge[x.start + j + 1]);
    std::fill(out + x.end, out + window.width, sampler.alone(edge[last]));
    for (int64_t i = begin + 1; i < end; ++i) CopyRowKernel_8u(out, dst[i], window.width * int64_t(sizeof(Dst)));
  };
  repeat(src[0], 0, y.begin);
  repeat(src[size.height - 1], y.end, window.height);
}

// --- What of a window lies in the image, without the rest ---
//
// Arguments and checks are those of keliCopySubpixIntersect. Nothing calls these: the tracker, whose windows they are
// for, compares samples as it makes them.

KelResult CopySubpixInside_32f_C1R(const float* src, int32_t srcStep, KelSize size, float* dst, int32_t dstStep,
                                   KelSize window, KelPoint32f centre, KelPoint* first, KelPoint* last);
KelResult CopySubpixInside_16u32f_C1R(const uint16_t* src, int32_t srcStep, KelSize size, float* dst, int32_t dstStep,
                                      KelSize window, KelPoint32f centre, KelPoint* first, KelPoint* last);
KelResult CopySubpixInside_8u16u_C1R_Sfs(const uint8_t* src, int32_t srcStep, KelSize size, uint16_t* dst,
                                         int32_t dstStep, KelSize window, KelPoint32f centre, KelPoint* first,
                                         KelPoint* last, int32_t scaleFactor);

}  // namespace kel::sampling
