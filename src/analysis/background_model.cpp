// The size of a background model, and its beginning.
#include "analysis/background_model.h"

#include <algorithm>
#include <cstring>

#include "core/buffer_size.h"
#include "core/rows.h"

namespace kel::analysis {
namespace {

// Works out how many bytes a model takes and lays it out in the caller's buffer. Initialisation
// repeats the size calculation to check its arguments and to know how much to clear, then takes
// the record, the pointer tables and the planes from that memory in turn. The buffer must
// therefore hold what the size call reports for the same arguments.
KelResult FGMMStateSize_8u_C3R(KelSize size, int maxGauss, int* pSize) {
  if (!pSize) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (maxGauss < 1) return kelErrBadArg;
  const int64_t pixels = int64_t(size.width) * size.height;
  // Dividing the limit keeps the check itself from overflowing.
  if (pixels > INT32_MAX / maxGauss) return kelErrSizeTooLarge;
  const int64_t components = pixels * maxGauss, table = roundUp(int64_t(maxGauss) * 8, 32);
  const int64_t weightsAndRanks = roundUp(8 * components, 64), means = roundUp(16 * components, 32);
  // For 10 x 10 pixels and 3 components, 2432 + 100 + 96 rounds up to 2656, and 4800 + 416 bring
  // it to 7872.
  return reportSize(roundUp(weightsAndRanks + pixels + 3 * table, 32) + means + 416, pSize);
}

KelResult initialise(KelSize size, int maxGauss, const KelFGMMModel* pModel, KelFGMMState* pState) {
  if (!pModel || !pState) return kelErrNullPtr;
  int bytes = 0;
  if (const KelResult failed = FGMMStateSize_8u_C3R(size, maxGauss, &bytes)) return failed;
  std::memset(pState, 0, size_t(bytes));

  Scratch scratch(pState);
  // The record has to be taken first, because stateIn finds it again by the same take on the bare
  // buffer.
  State& state = *scratch.take<State>(1, 32);
  state.pixels = int64_t(size.width) * size.height;
  state.gaussCounts = scratch.take<uint8_t>(state.pixels);
  state.gaussMax = state.gaussInUse = maxGauss;
  state.setParameters(*pModel);
  state.weightPlanes = scratch.take<float*>(maxGauss, 32);
  state.meanPlanes = scratch.take<Component*>(maxGauss, 32);
  state.rankPlanes = scratch.take<int32_t*>(maxGauss, 32);
  float* weights = scratch.take<float>(state.pixels * maxGauss, 32);
  Component* means = scratch.take<Component>(state.pixels * maxGauss, 4);
  int32_t* ranks = scratch.take<int32_t>(state.pixels * maxGauss, 4);
  for (int rank = 0; rank < maxGauss; ++rank) {
    state.weightPlanes[rank] = weights + rank * state.pixels;
    state.meanPlanes[rank] = means + rank * state.pixels;
    state.rankPlanes[rank] = ranks + rank * state.pixels;
    // Rank r starts out at mean plane r; left at zero, all ranks of a pixel would share plane 0.
    std::fill_n(state.rankPlanes[rank], state.pixels, rank);
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel::analysis;

KelResult keliFGMMGetBufferSize_8u_C3R(KelSize roiSize, int maxGauss, int* pSize) {
  return FGMMStateSize_8u_C3R(roiSize, maxGauss, pSize);
}
KelResult keliFGMMInit_8u_C3R(KelSize roiSize, int maxGauss, const KelFGMMModel* pModel, KelFGMMState* pState) {
  return initialise(roiSize, maxGauss, pModel, pState);
}
