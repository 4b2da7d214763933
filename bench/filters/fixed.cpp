// Filters with fixed masks, beside the loop that anyone would write for the pixels with all their neighbours.
#include <memory>

#include "support.h"

using namespace kel::bench;

// Scratch of 1 MiB shared by all filters here, which therefore have to run one after another.
static const auto buffer = std::make_unique<uint8_t[]>(1 << 20);

// Holds a source and a target for one pair of pixel types and builds groups on them. The cases
// keep a pointer to the object, so it has to outlive them; the instances below are static.
template <class Src, class Dst> struct Images {
  Frame<Src> source;
  Frame<Dst> target;

  template <class Filter> void run(Filter filter, KelMaskCode mask) const {
    filter(source.data(), source.step, target.data(), target.step, source.size(), mask, kelBorderReplicate, Src(0),
           buffer.get());
  }
  // Weights as a matrix, and a divisor.
  template <int Taps> void plain(const int (&weights)[Taps * Taps], int divisor) const {
    constexpr int reach = Taps / 2;
    const int end = source.width - reach;
    for (int y = reach; y < source.height - reach; ++y) {
      // Collects the pointers to the rows under the mask once per output row, so that the inner
      // loops index without going through the frame.
      const Src* rows[Taps];
      for (int j = 0; j < Taps; ++j) rows[j] = source.row(y + j - reach);
      Dst* __restrict const out = target.row(y);
      for (int x = reach; x < end; ++x) {
        // The type of the sum is what arithmetic makes of a pixel: int for bytes, float for
        // floats. Adding 25 bytes of 255 gives 6375, far beyond a byte.
        decltype(Src() + 0) sum = 0;
        for (int j = 0; j < Taps; ++j) {
          for (int i = 0; i < Taps; ++i) sum += rows[j][x + i - reach] * weights[j * Taps + i];
        }
        // For integers the division drops the fraction: a sum of 14 over 9 gives 1.
        out[x] = Dst(sum / divisor);
      }
    }
  }
  // The copy is one of the source's bytes.
  template <class Filter, int N> Group compare(const std::string& name, Filter filter, const int (&weights)[N]) const {
    // The mask size follows from the number of weights. Matrices of other than 9 or 25 weights
    // don't compile, as they don't fit `plain<5>`.
    constexpr int taps = N == 9 ? 3 : 5;
    // The first letter of the name sets the divisor: a name that begins with m is a mean and is
    // divided by N, others by 1. Renaming a group can thus change what its plain loop computes.
    return Group(name)
        .add("kelcv", [=, this] { run(filter, taps == 3 ? kelMask3x3 : kelMask5x5); })
        .add("plain loop", [=, this] { plain<taps>(weights, name[0] == 'm' ? N : 1); })
        .add("copy", [this] { copy(source, source2_); });
  }

 private:
  Frame<Src> source2_;
};

static const Images<uint8_t, uint8_t> bytes;
static const Images<uint8_t, int16_t> shorts;
static const Images<float, float> floats;

static const int ones3[] = {1, 1, 1, 1, 1, 1, 1, 1, 1};
static const int ones5[] = {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1};
// The weights of both Laplacians add up to 0, so a flat area gives 0: here 4 * 2 - 8.
static const int laplace3[] = {2, 0, 2, 0, -8, 0, 2, 0, 2};
static const int laplace5[] = {2, 4, 4, 4, 2, 4, 0, -8, 0, 4, 4, -8, -24, -8, 4, 4, 0, -8, 0, 4, 2, 4, 4, 4, 2};
// Each cross matrix is a column times a row, here (1, 0, -1) times (-1, 0, 1). The larger one is
// (1, 2, 0, -2, -1) times (-1, -2, 0, 2, 1).
static const int cross3[] = {-1, 0, 1, 0, 0, 0, 1, 0, -1};
static const int cross5[] = {-1, -2, 0, 2, 1, -2, -4, 0, 4, 2, 0, 0, 0, 0, 0, 2, 4, 0, -4, -2, 1, 2, 0, -2, -1};

static const Group groups[] = {
    bytes.compare("mean 3x3 8u", keliFilterLowpassBorder_8u_C1R, ones3),
    bytes.compare("mean 5x5 8u", keliFilterLowpassBorder_8u_C1R, ones5),
    floats.compare("mean 3x3 32f", keliFilterLowpassBorder_32f_C1R, ones3),
    floats.compare("mean 5x5 32f", keliFilterLowpassBorder_32f_C1R, ones5),
    shorts.compare("Laplacian 3x3 8u", keliFilterLaplacianBorder_8u16s_C1R, laplace3),
    shorts.compare("Laplacian 5x5 8u", keliFilterLaplacianBorder_8u16s_C1R, laplace5),
    floats.compare("Laplacian 3x3 32f", keliFilterLaplacianBorder_32f_C1R, laplace3),
    floats.compare("Laplacian 5x5 32f", keliFilterLaplacianBorder_32f_C1R, laplace5),
    shorts.compare("cross derivative 3x3 8u", keliFilterSobelCrossBorder_8u16s_C1R, cross3),
    shorts.compare("cross derivative 5x5 8u", keliFilterSobelCrossBorder_8u16s_C1R, cross5),
    floats.compare("cross derivative 3x3 32f", keliFilterSobelCrossBorder_32f_C1R, cross3),
};

// What should make no difference: where the result lies, and rows that are a multiple of 4096 bytes long.
template <class T, class Filter> static void places(const std::string& name, Filter filter) {
  // Static because the cases run after this function has returned. Each combination of pixel type
  // and filter type has its own set, and the closures reach it without capturing it.
  static const Frame<T> canvas(2 * 1920, 1080), target, even(2048, 1080), even2(2048, 1080), odd(2032, 1080),
      odd2(2032, 1080);
  const auto run = [=](const Frame<T>& from, T* to, int step, KelSize size, KelMaskCode mask) {
    filter(from.data(), from.step, to, step, size, mask, kelBorderReplicate, T(0), buffer.get());
  };
  for (const KelMaskCode mask : {kelMask3x3, kelMask5x5}) {
    const std::string title = name + (mask == kelMask3x3 ? " 3x3 " : " 5x5 ") + (sizeof(T) == 1 ? "8u" : "32f");
    // The canvas is two images wide. The source is its left half; the result goes to a separate
    // frame, to the right half of the same rows, or over the source itself, which the next run
    // then reads.
    Group(title + " into")
        .add("another image", [=] { run(canvas, target.data(), target.step, target.size(), mask); })
        .add("the same canvas", [=] { run(canvas, canvas.row(0) + 1920, canvas.step, target.size(), mask); })
        .add("its source", [=] { run(canvas, canvas.data(), canvas.step, target.size(), mask); })
        .add("copy", [] { copy(target, canvas); });
    // If rows are packed, 2048 floats take 8192 bytes, twice 4096, and 2048 bytes take half of
    // 4096, so every second row is that far apart. Rows of 2032 pixels avoid this with nearly the
    // same work.
    Group(title + " of rows")
        .add("2032 pixels long", [=] { run(odd, odd2.data(), odd2.step, odd.size(), mask); })
        .add("2048 pixels long", [=] { run(even, even2.data(), even2.step, even.size(), mask); })
        .add("copy", [] { copy(even, even2); });
  }
}

// A lambda called on the spot, so that the groups are built during static initialisation; the
// value itself carries nothing.
static const bool placed = [] {
  places<uint8_t>("mean", keliFilterLowpassBorder_8u_C1R);
  places<float>("mean", keliFilterLowpassBorder_32f_C1R);
  places<float>("Laplacian", keliFilterLaplacianBorder_32f_C1R);
  return true;
}();
