/*
 * Compares the library's separable filters with a two-pass loop and a copy, over several pixel
 * types and kernel lengths, and then at two widths for a kernel of 63 taps. The set-up is done
 * once per entry, outside the measured closure, which holds the prepared memory and makes just the
 * filter call.
 */
#include <memory>
#include <vector>

#include "filters/two_passes.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

// A call of the library's filter. The taps of both kernels are the same.
template <class T, class Tap, class Filter>
static auto prepare(Filter filter, const std::vector<Tap>& taps, int divisor, const Frame<T>& source,
                    const Frame<T>& target, KelSize size) {
  constexpr bool floats = std::is_same_v<Tap, float>;
  const int n = int(taps.size());
  const KelDataKind type = floats ? kelType32f : kelType16s;
  int specSize, bufferSize;
  keliFilterSeparableGetSpecSize({n, n}, type, 1, &specSize);
  keliFilterSeparableGetBufferSize(size, {n, n}, kelType8u, type, 1, &bufferSize);
  // One block holds the record and, behind it, the work buffer: with a record of 1000 bytes the
  // buffer starts at byte 1000. Both sizes must be known before it is allocated.
  const std::shared_ptr<uint8_t[]> memory(new uint8_t[size_t(specSize + bufferSize)]);
  auto* const spec = reinterpret_cast<KelSeparableSpec*>(memory.get());
  if constexpr (floats)
    keliFilterSeparableInit_32f(taps.data(), taps.data(), {n, n}, kelType32f, 1, spec);
  else
    keliFilterSeparableInit_16s(taps.data(), taps.data(), {n, n}, divisor, 0, kelType8u, 1, spec);
  // The shared pointer is captured by value and keeps the block, and with it spec, alive in every
  // copy of the closure. The frames are captured by reference and must outlive it.
  return [=, &source, &target] {
    filter(source.data(), source.step, target.data(), target.step, size, kelBorderReplicate, T(0), spec,
           memory.get() + specSize);
  };
}

template <class T, class Tap> struct Separable {
  Frame<T> source, target;
  Frame<float> rows;

  template <class Filter> void add(const std::string& name, std::vector<Tap> taps, int divisor, Filter filter) {
    const std::string n = std::to_string(taps.size());
    // Both passes of the plain loop leave their sums undivided, so integer pixels need the squared
    // divisor: 1 2 1 applied twice makes a flat area 16 times brighter, and 4 * 4 takes that back.
    Group(name + " " + n + "x" + n)
        .add("kelcv", prepare(filter, taps, divisor, source, target, source.size()))
        .add("plain loop", [=, this] { plainLoop(source, rows, target, taps, 1 / (float(divisor) * float(divisor))); })
        .add("copy", [=, this] { copy(source, target); });
  }

  template <class Filter> Separable(const std::string& name, Filter filter) {
    // Binomial kernels are exact in integers, the others are not.
    if (std::is_same_v<Tap, int16_t>) {
      // The divisors are the sums of the taps, 1 + 2 + 1 = 4 and 1 + 4 + 6 + 4 + 1 = 16, so flat
      // areas keep their brightness.
      add(name + " binomial", {1, 2, 1}, 4, filter);
      add(name + " binomial", {1, 4, 6, 4, 1}, 16, filter);
    }
    for (const int n : {1, 2, 3, 4, 5, 7, 9, 15, 31}) {
      std::vector<Tap> taps;
      // Integer taps rise from 100 while the divisor is 100 * n, so the gain is a little above
      // one. For n = 3 it is 303 / 300 in each pass, and a byte of 255 would reach 260 in the
      // plain loop, which clamps it.
      for (int k = 0; k < n; ++k) taps.push_back(std::is_same_v<Tap, float> ? Tap(1.0f / float(n)) : Tap(100 + k));
      add(name, taps, 100 * n, filter);
    }
  }
};

static Separable<float, float> floats("separable 32f", keliFilterSeparable_32f_C1R);
static Separable<uint8_t, int16_t> bytes("separable 8u", keliFilterSeparable_8u_C1R);
static Separable<uint16_t, float> words("separable 16u", keliFilterSeparable_16u_C1R);
static Separable<int16_t, int16_t> shorts("separable 16s", keliFilterSeparable_16s_C1R);

// Filtered rows of 2048 pixels lie a multiple of 4096 bytes apart, where they would share places in the cache.
template <class T, class Tap> struct Widths {
  Frame<T> source{2048, 512}, target{2048, 512};

  template <class Filter> Widths(const std::string& name, Tap tap, int divisor, Filter filter) {
    // Frames and kernel stay the same and just the width changes: 2048 floats take 8192 bytes,
    // 2016 take 8064, which is no multiple of 4096.
    const auto run = [&](int width) {
      return prepare(filter, std::vector<Tap>(63, tap), divisor, source, target, {width, source.height});
    };
    Group(name + " 63x63 by width")
        .add("rows of 2048 pixels", run(2048))
        .add("rows of 2016 pixels", run(2016))
        .add("copy", [this] { copy(source, target); });
  }
};
static Widths<float, float> floatWidths("separable 32f", 1 / 63.0f, 1, keliFilterSeparable_32f_C1R);
static Widths<uint8_t, int16_t> byteWidths("separable 8u", 1, 64, keliFilterSeparable_8u_C1R);
