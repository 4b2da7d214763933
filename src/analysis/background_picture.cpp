// The scene as a background model knows it, without what moves.
#include "analysis/background_model.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel::analysis {
namespace {

// The mean of the heaviest components, as many as it takes to be background.
void renderPixel(Pixel pixel, uint8_t* out) {
  const int count = pixel.state.gaussCounts[pixel.index];
  Floats sum = {};
  float weights = 0;
  for (int rank = 0; rank < count; ++rank) {
    const float weight = pixel.weight(rank);
    // The variance rides along in the fourth lane and is dropped when three bytes are written.
    sum += load<Floats>(&pixel.component(rank)) * weight;
    weights += weight;
    // Tested after adding, so the component that crosses the limit still counts: weights 0.6, 0.3
    // and 0.1 with a limit of 0.7 average the first two and divide by 0.9.
    if (weights > pixel.state.backgroundWeight) break;
  }
  // A pixel without components has no weight to divide by and comes out black.
  const Ints mean = count == 0 ? Ints{} : roundToInts(sum / weights);
  const Bytes bytes = saturateToBytes(saturateToShorts(mean, mean), Shorts{});
  for (int i = 0; i < 3; ++i) out[i] = bytes[i];
}

KelResult renderBackground(Rows<uint8_t> out, KelSize size, const KelFGMMState* pState) {
  if (!out || !pState) return kelErrNullPtr;
  if (out.step() < 1) return kelErrStep;
  if (isEmpty(size)) return kelErrSize;
  const State& state = *stateIn(pState);
  if (int64_t(size.width) * size.height > state.pixels) return kelErrSize;
  for (int64_t y = 0; y < size.height; ++y) {
    for (int64_t x = 0; x < size.width; ++x) {
      // The model's planes have no row padding and the state keeps no width, so size.width must be
      // the one the model was filled with.
      renderPixel({state, y * size.width + x}, out[y] + 3 * x);
    }
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel::analysis;

KelResult keliFGMMBackground_8u_C3R(uint8_t* pDst, int dstStep, KelSize roiSize, const KelFGMMState* pState) {
  return renderBackground({pDst, dstStep}, roiSize, pState);
}
