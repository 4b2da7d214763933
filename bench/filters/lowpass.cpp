/*
 * Compares the library's 3x3 and 5x5 means on float frames with a direct loop and a bare copy.
 * Both groups share the same frames and work buffer, so their entries have to run one after
 * another.
 */
#include <memory>

#include "support.h"

using namespace kel::bench;

// What anyone would write for the pixels that have all their neighbours.
template <int Reach> void plainMean(const Frame<float>& from, const Frame<float>& to) {
  // A margin of Reach pixels is left out, since the window would leave the frame there; the target
  // keeps its old values in it.
  for (int y = Reach; y < from.height - Reach; ++y) {
    for (int x = Reach; x < from.width - Reach; ++x) {
      float sum = 0;
      for (int v = -Reach; v <= Reach; ++v)
        for (int u = -Reach; u <= Reach; ++u) sum += from.row(y + v)[x + u];
      // The divisor is 9 for a Reach of 1 and 25 for a Reach of 2.
      to.row(y)[x] = sum / ((2 * Reach + 1) * (2 * Reach + 1));
    }
  }
}

static Frame<float> source, target;
static const auto buffer = std::make_unique<uint8_t[]>(1 << 20);

static void mean(KelMaskCode mask) {
  keliFilterLowpassBorder_32f_C1R(source.data(), source.step, target.data(), target.step, source.size(), mask,
                                  kelBorderReplicate, 0, buffer.get());
}

static Group mean3 = Group("mean 3x3 32f")
                         .add("kelcv", [] { mean(kelMask3x3); })
                         .add("plain loop", [] { plainMean<1>(source, target); })
                         .add("copy", [] { copy(source, target); });
static Group mean5 = Group("mean 5x5 32f")
                         .add("kelcv", [] { mean(kelMask5x5); })
                         .add("plain loop", [] { plainMean<2>(source, target); })
                         .add("copy", [] { copy(source, target); });
