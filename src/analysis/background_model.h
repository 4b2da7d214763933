// What a background model knows of a video, in memory of the caller's.
//
// Every pixel keeps a few components: colours that it has had, each with a variance and with a weight that
// says how much of the time. Their weights are sorted: a plane for each rank, the heaviest first. The colours
// stay in the mean plane where they were first written, and the rank planes say which one that is.
#pragma once

#include <utility>

#include "core/scratch.h"
#include "kelcv/analysis.h"

namespace kel::analysis {

struct Component {
  float mean[3], variance;
};

// Stands at the first multiple of 32 in the caller's buffer, and in front of all that it points to.
struct State {
  uint32_t frameCount;
  uint8_t* gaussCounts;
  uint32_t historyFrames;
  float varianceInit, varianceMin, varianceMax, backgroundDistance, backgroundWeight, matchDistance, decayPrior;
  int32_t gaussInUse;
  uint8_t shadowLabel, shadowOn;
  float shadowBrightnessMin;
  int32_t gaussMax;
  float** weightPlanes;
  Component** meanPlanes;
  int32_t** rankPlanes;
  int64_t pixels;      // in each plane
  uint8_t unused[32];  // the record's size is part of the reported one

  void setParameters(const KelFGMMModel& model) {
    historyFrames = model.historyFrames;
    varianceInit = model.varianceInit;
    varianceMin = model.varianceMin;
    varianceMax = model.varianceMax;
    backgroundDistance = model.backgroundDistance;
    backgroundWeight = model.backgroundWeight;
    matchDistance = model.matchDistance;
    decayPrior = model.decayPrior;
    shadowLabel = model.shadowLabel;
    shadowOn = model.shadowOn;
    shadowBrightnessMin = model.shadowBrightnessMin;
  }
};
static_assert(sizeof(State) == 128);

// The components of one pixel, by rank.
struct Pixel {
  const State& state;
  int64_t index;

  float& weight(int rank) const { return state.weightPlanes[rank][index]; }
  int32_t& plane(int rank) const { return state.rankPlanes[rank][index]; }
  Component& component(int rank) const { return state.meanPlanes[plane(rank)][index]; }
  void swapWithHeavier(int rank) const {
    std::swap(weight(rank), weight(rank - 1));
    std::swap(plane(rank), plane(rank - 1));
  }
};

inline State* stateIn(const KelFGMMState* buffer) {
  return Scratch(const_cast<KelFGMMState*>(buffer)).take<State>(1, 32);
}

}  // namespace kel::analysis
