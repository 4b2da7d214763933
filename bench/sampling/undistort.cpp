/*
 * Times the removal of radial lens distortion, first on images and then as the computation of
 * coordinate maps. position computes where a target pixel comes from; plainUndistort samples the
 * source there, while the map loop stores the coordinates. The constructor of lenses registers all
 * groups during static initialisation.
 */
#include "support.h"

using namespace kel::bench;

constexpr float fx = 1500, fy = 1480, cx = 955, cy = 545, k1 = -0.25f, k2 = 0.08f;

// Offsets from the centre are scaled by the focal lengths, bent and scaled back. For u = 1705, v =
// 545: dx = 0.5, r2 = 0.25, bend = 1 - 0.0625 + 0.005 = 0.9425 and x = 1661.875.
static void position(int u, int v, float& x, float& y) {
  const float dx = (float(u) - cx) / fx, dy = (float(v) - cy) / fy, r2 = dx * dx + dy * dy;
  const float bend = 1 + k1 * r2 + k2 * r2 * r2;
  x = dx * bend * fx + cx;
  y = dy * bend * fy + cy;
}

template <class T> static void plainUndistort(const Frame<T>& from, const Frame<T>& to) {
  const int channels = from.channels;
  const float half = std::is_same_v<T, float> ? 0 : 0.5f;
  for (int v = 0; v < to.height; ++v) {
    for (int u = 0; u < to.width; ++u) {
      float x, y;
      position(u, v, x, y);
      // The bilinear sample also reads column + 1 and row + 1, hence the strict upper limits.
      // Pixels that map outside keep their old target value. Written as a negation, the test
      // rejects NaN too.
      if (!(x >= 0 && y >= 0 && x < float(to.width - 1) && y < float(to.height - 1))) continue;
      const int column = int(x), row = int(y);
      const float a = x - float(column), b = y - float(row);
      const T *top = from.row(row) + column * channels, *bottom = from.row(row + 1) + column * channels;
      for (int c = 0; c < channels; ++c) {
        const float upper = (1 - a) * float(top[c]) + a * float(top[c + channels]);
        const float lower = (1 - a) * float(bottom[c]) + a * float(bottom[c + channels]);
        to.row(v)[u * channels + c] = T((1 - b) * upper + b * lower + half);
      }
    }
  }
}

template <class T, int Channels, class Undistort> static void add(const char* name, Undistort undistort) {
  static const Frame<T> from(1920, 1080, Channels), to(1920, 1080, Channels);
  Group(std::string("undistort ") + name)
      .add("kelcv",
           [=] { undistort(from.data(), from.step, to.data(), to.step, to.size(), fx, fy, cx, cy, k1, k2, nullptr); })
      .add("plain loop", [] { plainUndistort(from, to); })
      .add("copy", [] { copy(from, to); });
}

static struct Lenses {
  Lenses() {
    add<uint8_t, 1>("8u", keliUndistortRadial_8u_C1R);
    add<uint8_t, 3>("8u colour", keliUndistortRadial_8u_C3R);
    add<uint16_t, 1>("16u", keliUndistortRadial_16u_C1R);
    add<uint16_t, 3>("16u colour", keliUndistortRadial_16u_C3R);
    add<float, 1>("32f", keliUndistortRadial_32f_C1R);
    add<float, 3>("32f colour", keliUndistortRadial_32f_C3R);

    static const Frame<float> xMap, yMap;
    // The tilt reaches the library call only; the plain loop does the same work in both groups.
    for (const float tilt : {0.0f, 0.01f}) {
      Group(tilt == 0 ? "undistortion map" : "undistortion map, tilted lens")
          .add("kelcv",
               [=] {
                 keliCreateMapCameraUndistort_32f_C1R(xMap.data(), xMap.step, yMap.data(), yMap.step, xMap.size(), fx,
                                                      fy, cx, cy, k1, k2, tilt, tilt, nullptr);
               })
          .add("plain loop",
               [] {
                 for (int v = 0; v < xMap.height; ++v) {
                   for (int u = 0; u < xMap.width; ++u) position(u, v, xMap.row(v)[u], yMap.row(v)[u]);
                 }
               })
          .add("copy", [] { copy(xMap, yMap); });
    }
  }
} lenses;
