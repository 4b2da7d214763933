#include <memory>
#include <vector>

#include "filters/two_passes.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

template <class T, class Tap> struct Separable {
  Frame<T> source, target;
  Frame<float> rows;

  // `filter` is the library's; the taps of both kernels are the same.
  template <class Filter> void add(const std::string& name, std::vector<Tap> taps, int divisor, Filter filter) {
    constexpr bool floats = std::is_same_v<Tap, float>;
    const int n = int(taps.size());
    const KelDataKind type = floats ? kelType32f : kelType16s;
    int specSize, bufferSize;
    keliFilterSeparableGetSpecSize({n, n}, type, 1, &specSize);
    keliFilterSeparableGetBufferSize(source.size(), {n, n}, kelType8u, type, 1, &bufferSize);
    const std::shared_ptr<uint8_t[]> memory(new uint8_t[size_t(specSize + bufferSize)]);
    auto* const spec = reinterpret_cast<KelSeparableSpec*>(memory.get());
    if constexpr (floats)
      keliFilterSeparableInit_32f(taps.data(), taps.data(), {n, n}, kelType32f, 1, spec);
    else
      keliFilterSeparableInit_16s(taps.data(), taps.data(), {n, n}, divisor, 0, kelType8u, 1, spec);

    Group(name + " " + std::to_string(n) + "x" + std::to_string(n))
        .add("kelcv",
             [=, this] {
               filter(source.data(), source.step, target.data(), target.step, source.size(), kelBorderReplicate, T(0),
                      spec, memory.get() + specSize);
             })
        .add("plain loop", [=, this] { plainLoop(source, rows, target, taps, 1 / (float(divisor) * float(divisor))); })
        .add("copy", [=, this] { copy(source, target); });
  }

  template <class Filter> Separable(const std::string& name, Filter filter) {
    // Binomial kernels are exact in integers, the others are not.
    if (std::is_same_v<T, uint8_t>) {
      add(name + " binomial", {1, 2, 1}, 4, filter);
      add(name + " binomial", {1, 4, 6, 4, 1}, 16, filter);
    }
    for (const int n : {1, 2, 3, 4, 5, 7, 9, 15, 31}) {
      std::vector<Tap> taps;
      for (int k = 0; k < n; ++k) taps.push_back(std::is_same_v<Tap, float> ? Tap(1.0f / float(n)) : Tap(100 + k));
      add(name, taps, 100 * n, filter);
    }
  }
};

static Separable<float, float> floats("separable 32f", keliFilterSeparable_32f_C1R);
static Separable<uint8_t, int16_t> bytes("separable 8u", keliFilterSeparable_8u_C1R);
static Separable<uint16_t, float> words("separable 16u", keliFilterSeparable_16u_C1R);
static Separable<int16_t, int16_t> shorts("separable 16s", keliFilterSeparable_16s_C1R);
