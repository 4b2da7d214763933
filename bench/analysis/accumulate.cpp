// Accumulators, absolute differences and motion history: one pass over memory each.
#include <cmath>

#include "support.h"

using namespace kel;
using namespace kel::bench;

static Frame<uint8_t> a8, b8, out8, mask;
static Frame<uint16_t> a16, b16, out16;
// The accumulators and the motion history update sum in place, and no plain loop clears it first,
// so a run starts from what the one before left there.
static Frame<float> a32, b32, out32, sum;
static const KelSize size = sum.size();
// Keeps only the lowest bit, so that a mask byte is 0 or 1: 6 becomes 0 and 7 becomes 1.
static const bool halfOfMaskCleared = [] {
  for (size_t i = 0; i < mask.bytes(); ++i) mask.data()[i] &= 1;
  return true;
}();

// The copy moves as many bytes as the operation, which reads and writes so many for each pixel.
template <class Library, class Pixel>
static Group compare(const std::string& name, int bytesPerPixel, Library library, Pixel pixel) {
  // Each pair of lambdas has types of its own, so each call of this template gets its own two
  // frames.
  static const Frame<uint8_t> from(1920 * 9), to(1920 * 9);
  // Halved because a copied byte counts twice, once read and once written. "sum 8u" reads 1 + 4
  // bytes and writes 4, which makes 9 for a pixel, so the copy moves 4.5 of them.
  const size_t half = size_t(size.width) * size_t(size.height) * size_t(bytesPerPixel) / 2;
  const auto everyPixel = [pixel] {
    // The index runs straight through memory and takes no account of the step between rows.
    for (int i = 0; i < size.width * size.height; ++i) pixel(i);
  };
  return Group(name).add("kelcv", library).add("plain loop", everyPixel).add("copy", [half] {
    std::memcpy(to.data(), from.data(), half);
  });
}

static const Group accumulators[] = {
    compare(
        "sum 8u", 9, [] { keliAdd_8u32f_C1IR(a8.data(), a8.step, sum.data(), sum.step, size); },
        [](int i) { sum.data()[i] += a8.data()[i]; }),
    compare(
        "masked sum 8u", 10,
        [] { keliAdd_8u32f_C1IMR(a8.data(), a8.step, mask.data(), mask.step, sum.data(), sum.step, size); },
        [](int i) {
          if (mask.data()[i]) sum.data()[i] += a8.data()[i];
        }),
    compare(
        "masked product 8u", 11,
        [] {
          keliAddProduct_8u32f_C1IMR(a8.data(), a8.step, b8.data(), b8.step, mask.data(), mask.step, sum.data(),
                                     sum.step, size);
        },
        [](int i) {
          // The product is taken in int and is at most 255 * 255 = 65025, which float holds
          // exactly.
          if (mask.data()[i]) sum.data()[i] += float(a8.data()[i] * b8.data()[i]);
        }),
    compare(
        "square 16u", 10, [] { keliAddSquare_16u32f_C1IR(a16.data(), a16.step, sum.data(), sum.step, size); },
        [](int i) { sum.data()[i] += float(a16.data()[i]) * float(a16.data()[i]); }),
    compare(
        "average 8u", 9, [] { keliAddWeighted_8u32f_C1IR(a8.data(), a8.step, sum.data(), sum.step, size, 0.1f); },
        [](int i) { sum.data()[i] += (a8.data()[i] - sum.data()[i]) * 0.1f; }),
    compare(
        "masked average 32f", 13,
        [] {
          keliAddWeighted_32f_C1IMR(a32.data(), a32.step, mask.data(), mask.step, sum.data(), sum.step, size, 0.1f);
        },
        [](int i) {
          if (mask.data()[i]) sum.data()[i] += (a32.data()[i] - sum.data()[i]) * 0.1f;
        }),
    compare(
        "weighted sum 32f", 12,
        [] {
          keliAddWeighted_32f_C1R(a32.data(), a32.step, b32.data(), b32.step, out32.data(), out32.step, size, 0.1f);
        },
        [](int i) { out32.data()[i] = a32.data()[i] * 0.1f + b32.data()[i] * 0.9f; }),
};

static const Group differences[] = {
    compare(
        "difference 8u", 3,
        [] { keliAbsDiff_8u_C1R(a8.data(), a8.step, b8.data(), b8.step, out8.data(), out8.step, size); },
        [](int i) { out8.data()[i] = uint8_t(std::abs(a8.data()[i] - b8.data()[i])); }),
    compare(
        "difference 16u", 6,
        [] { keliAbsDiff_16u_C1R(a16.data(), a16.step, b16.data(), b16.step, out16.data(), out16.step, size); },
        [](int i) { out16.data()[i] = uint16_t(std::abs(a16.data()[i] - b16.data()[i])); }),
    compare(
        "difference 32f", 12,
        [] { keliAbsDiff_32f_C1R(a32.data(), a32.step, b32.data(), b32.step, out32.data(), out32.step, size); },
        [](int i) { out32.data()[i] = std::abs(a32.data()[i] - b32.data()[i]); }),
    compare(
        "difference 8u to a constant", 2,
        [] { keliAbsDiffC_8u_C1R(a8.data(), a8.step, out8.data(), out8.step, size, 100); },
        [](int i) { out8.data()[i] = uint8_t(std::abs(a8.data()[i] - 100)); }),
    compare(
        "difference 16u to a constant", 4,
        [] { keliAbsDiffC_16u_C1R(a16.data(), a16.step, out16.data(), out16.step, size, 100); },
        [](int i) { out16.data()[i] = uint16_t(std::abs(a16.data()[i] - 100)); }),
    compare(
        "difference 32f to a constant, in place", 8,
        [] { keliAbsDiffC_32f_C1R(out32.data(), out32.step, out32.data(), out32.step, size, 100); },
        [](int i) { out32.data()[i] = std::abs(out32.data()[i] - 100); }),
};

static const Group motionHistory = compare(
    "motion history 8u", 9,
    [] { keliUpdateMotionHistory_8u32f_C1IR(mask.data(), mask.step, sum.data(), sum.step, size, 100, 10); },
    [](int i) { sum.data()[i] = mask.data()[i]       ? 100
                                : sum.data()[i] < 90 ? 0
                                                     : sum.data()[i]; });
