#include <memory>
#include <vector>

#include "filters/two_passes.h"
#include "support.h"

using namespace kel;
using namespace kel::bench;

template <class T> struct Gaussian {
  Frame<T> source, target;
  Frame<float> rows;

  template <class Filter> Gaussian(const std::string& name, KelDataKind type, Filter filter) {
    for (const int taps : {3, 5, 7, 9, 15, 31}) {
      int specSize, bufferSize;
      keliFilterGaussianGetBufferSize(source.size(), taps, type, 1, &specSize, &bufferSize);
      const std::shared_ptr<uint8_t[]> memory(new uint8_t[size_t(specSize + bufferSize)]);
      uint8_t* const buffer = memory.get() + specSize;
      keliFilterGaussianInit(source.size(), taps, float(taps) / 5, kelBorderReplicate, type, 1, memory.get(), buffer);
      Group(name + ", " + std::to_string(taps) + " taps")
          .add("kelcv",
               [=, this] {
                 filter(source.data(), source.step, target.data(), target.step, source.size(), T(0), memory.get(),
                        buffer);
               })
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
