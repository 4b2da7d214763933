/*
 * Times row filters for nine kernel lengths as one library call for the frame, as one call per row
 * and as a scalar loop, with a copy for scale. The two static objects at the end set this up: each
 * passes its constructor a function that fits a library call to one common signature. The closures
 * made there go on using the object's frames, kernel and buffer.
 */
#include <vector>

#include "support.h"

using namespace kel::bench;

// Filters along rows of floats and of 16-bit words, as one call and, as a ring of rows does it, with a call for
// every row.
template <class T> struct Rows {
  using Filter = KelResult (*)(const T*, int, T* const*, KelSize, const T*, int, uint8_t*);

  Frame<T> in, out;
  std::vector<T*> pointers;
  T kernel[31];
  uint8_t buffer[8192];

  Rows(const std::string& name, Filter filter) {
    for (int y = 0; y < 1080; ++y) pointers.push_back(out.row(y));
    // Taps run from 1 to 7 and start again, so all 31 sum to 118; shorter filters use the first
    // ones.
    for (int k = 0; k < 31; ++k) kernel[k] = T(1 + k % 7);
    for (const int taps : {1, 2, 3, 4, 5, 7, 9, 15, 31}) {
      Group(name + ", " + std::to_string(taps) + " taps")
          .add("kelcv", [=, this] { filter(in.data(), in.step, pointers.data(), in.size(), kernel, taps, buffer); })
          .add("row by row",
               [=, this] {
                 for (int y = 0; y < 1080; ++y) {
                   // With a height of 1 the list of output rows has one entry, so the address of
                   // this row's pointer serves as the list.
                   filter(in.row(y), in.step, &pointers[size_t(y)], {1920, 1}, kernel, taps, buffer);
                 }
               })
          .add("plain loop",
               [=, this] {
                 for (int y = 0; y < 1080; ++y) {
                   const T* const row = in.row(y);
                   T* const to = out.row(y);
                   for (int x = 0; x < 1920 - taps; ++x) {
                     float sum = 0;
                     for (int k = 0; k < taps; ++k) sum += float(kernel[k]) * float(row[x + k]);
                     // Words are divided by 8, rounded half up and capped, because converting a
                     // float too large for uint16_t is undefined. A sum of 12 gives 1.5 and ends
                     // as 2.
                     to[x] = T(sizeof(T) == 2 ? std::min(sum * 0.125f + 0.5f, 65535.0f) : sum);
                   }
                 }
               })
          .add("copy", [=, this] { copy(in, out); });
    }
  }
};

static Rows<float> floats("rows 32f", [](const float* src, int step, float* const* out, KelSize size,
                                         const float* kernel, int taps, uint8_t* buffer) {
  return keliFilterRowBorderPipeline_32f_C1R(src, step, out, size, kernel, taps, taps / 2, kelBorderReplicate, 0,
                                             buffer);
});
// A lambda without captures converts to the function pointer, and this one adds the 8 that the
// float function does not take.
static Rows<uint16_t> words("rows 16u", [](const uint16_t* src, int step, uint16_t* const* out, KelSize size,
                                           const uint16_t* kernel, int taps, uint8_t* buffer) {
  return keliFilterRowBorderPipeline_16u_C1R(src, step, out, size, kernel, taps, taps / 2, kelBorderReplicate, 0, 8,
                                             buffer);
});
