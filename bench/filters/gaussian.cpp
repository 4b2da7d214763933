/*
 * Measures the library's Gaussian filter for four pixel types and masks of 3 to 31 taps, and once
 * more for two row widths. `prepare` does the setup for one size and mask and returns a closure
 * that just filters. The plain counterpart is `plainLoop`, which goes through a float image
 * between its passes.
 */
#include <memory>
#include <vector>

#include "filters/two_passes.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

// A call of the library's filter.
template <class T, class Filter>
static auto prepare(Filter filter, KelDataKind type, int taps, const Frame<T>& source, const Frame<T>& target,
                    KelSize size) {
  int specSize, bufferSize;
  keliFilterGaussianGetBufferSize(size, taps, type, 1, &specSize, &bufferSize);
  // One block holds the spec and, behind it, the scratch. The closure copies the shared pointer,
  // which keeps alive both the block and the raw `buffer` that points into it.
  const std::shared_ptr<uint8_t[]> memory(new uint8_t[size_t(specSize + bufferSize)]);
  uint8_t* const buffer = memory.get() + specSize;
  // Sigma grows with the mask, a fifth of the taps: 15 taps give 3.
  keliFilterGaussianInit(size, taps, float(taps) / 5, kelBorderReplicate, type, 1, memory.get(), buffer);
  // The frames are captured by reference, so they have to outlive the closure; here they are
  // members of static objects.
  return [=, &source, &target] {
    filter(source.data(), source.step, target.data(), target.step, size, T(0), memory.get(), buffer);
  };
}

template <class T> struct Gaussian {
  Frame<T> source, target;
  Frame<float> rows;

  template <class Filter> Gaussian(const std::string& name, KelDataKind type, Filter filter) {
    for (const int taps : {3, 5, 7, 9, 15, 31}) {
      // The plain loop gets equal weights of 1 / taps instead of a bell curve. The number of taps
      // sets its work, not their values.
      Group(name + ", " + std::to_string(taps) + " taps")
          .add("kelcv", prepare(filter, type, taps, source, target, source.size()))
          .add("plain loop",
               [=, this] { plainLoop(source, rows, target, std::vector<float>(size_t(taps), 1 / float(taps)), 1); })
          .add("copy", [=, this] { copy(source, target); });
    }
  }
};

static Gaussian<float> floats("gaussian 32f", kelType32f, keliFilterGaussianBorder_32f_C1R);
static Gaussian<uint8_t> bytes("gaussian 8u", kelType8u, keliFilterGaussianBorder_8u_C1R);
static Gaussian<uint16_t> words("gaussian 16u", kelType16u, keliFilterGaussianBorder_16u_C1R);
static Gaussian<int16_t> shorts("gaussian 16s", kelType16s, keliFilterGaussianBorder_16s_C1R);

// Rows of 2048 floats lie a multiple of 4096 bytes apart, where they would share places in the cache.
struct Widths {
  Frame<float> source{2048, 512}, target{2048, 512};

  Widths() {
    const auto filter = [&](int width) {
      // Both widths use the same frames, so the rows of source and target lie equally far apart in
      // both cases. What differs is the width that the spec and the scratch are made for.
      return prepare(keliFilterGaussianBorder_32f_C1R, kelType32f, 31, source, target, {width, source.height});
    };
    Group("gaussian 32f, 31 taps, by width")
        .add("rows of 2048 pixels", filter(2048))
        .add("rows of 2016 pixels", filter(2016))
        .add("copy", [this] { copy(source, target); });
  }
};
static Widths widths;
