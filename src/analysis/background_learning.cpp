// Learns a video frame by frame and marks what does not belong to it.
//
// A row is done in groups of four pixels, and what is left of it pixel by pixel. These are two rules, not one:
// the pixels of a group influence each other, and weights are rescaled at other ranks and with other roundings.
// All of it shows in the masks, so neither may be derived from the other.
#include <algorithm>

#include "analysis/background_model.h"
#include "core/rows.h"
#include "core/simd.h"

namespace kel::analysis {
namespace {

// What a frame does to the weights.
struct Rates {
  float learn, keep, decay, prune;

  Rates(double learnRate, float decayPrior)
      : learn(float(learnRate)), keep(1 - learn), decay(float(-learnRate * decayPrior)), prune(-decay) {}
};

// A divisor. Weights can all be 0; their shares are 0 then, where a NaN would never leave the model again.
float orOne(float x) { return x == 0 ? 1 : x; }
Floats orOne(Floats x) { return select(x == 0, spread(1.0f), x); }

// v where the mask is set, 0 elsewhere.
Floats where(Ints mask, Floats v) { return (Floats)((Ints)v & mask); }

// Of three channels, as floats or vectors. The order of the sum decides the last bits.
template <class T> T dot(const T* a, const T* b) { return a[2] * b[2] + (a[0] * b[0] + a[1] * b[1]); }
float dot(Floats a, Floats b) {
  const Floats products = a * b;
  return products[2] + (products[0] + products[1]);
}

// Makes a colour that matched nothing a component of its own and returns how many the pixel has now.
[[gnu::always_inline]] inline int addComponent(Pixel pixel, const Rates& rates, int count, Floats colour,
                                               bool grouped) {
  const State& state = pixel.state;
  const int newCount = std::min(count + 1, state.gaussInUse), slot = newCount - 1;
  const float weight = newCount == 1 ? 1 : rates.learn;
  for (int rank = 0; rank < (grouped ? state.gaussInUse : slot); ++rank) pixel.weight(rank) *= rates.keep;
  pixel.weight(slot) = weight;
  store(&pixel.component(slot), Floats{colour[0], colour[1], colour[2], state.varianceInit});
  for (int rank = slot; rank > 0; --rank) {
    if (!(pixel.weight(rank - 1) > weight)) pixel.swapWithHeavier(rank);
  }
  return newCount;
}

// The mask's value for a pixel that is not background: a shadow has the colour of a background component,
// but is darker.
[[gnu::always_inline]] inline uint8_t labelForeground(Pixel pixel, int count, Floats colour, bool grouped) {
  const State& state = pixel.state;
  if (!state.shadowOn) return 255;
  float weights = 0;
  for (int rank = 0; rank < count; ++rank) {
    // Read at once, as it was written: a processor waits for writes that a read takes only parts of, or several.
    const Floats component = load<Floats>(&pixel.component(rank)), mean = where(Ints{-1, -1, -1, 0}, component);
    const float brightness = dot(mean, mean), common = dot(mean, colour);
    if (brightness == 0) return 255;
    if (common <= brightness && common >= state.shadowBrightnessMin * brightness) {
      const float ratio = common / brightness;
      const Floats d = mean * ratio - colour;
      const float limit = state.backgroundDistance * component[3];
      if (dot(d, d) < (grouped ? limit * ratio * ratio : ratio * ratio * limit)) return state.shadowLabel;
    }
    weights += pixel.weight(rank);
    if (weights > state.backgroundWeight) return 255;
  }
  return 255;
}

// One of the pixels that are left at the end of a row.
[[gnu::noinline]] uint8_t updateSingle(State state, Rates rates, int64_t index, const uint8_t* bytes) {
  const Pixel pixel{state, index};
  const Floats colour{float(bytes[0]), float(bytes[1]), float(bytes[2])};
  int count = state.gaussCounts[index], live = count;
  bool matched = false, background = false;
  float total = 0;
  // A pruned component counts twice, so that as many at the end are left as they are.
  for (int rank = 0, remaining = count; remaining > 0; ++rank) {
    float weight = pixel.weight(rank) * rates.keep + rates.decay;
    bool matches = false;
    if (!matched) {
      Component& component = pixel.component(rank);
      const float variance = component.variance;
      float d[3];
      for (int i = 0; i < 3; ++i) d[i] = component.mean[i] - colour[i];
      const float distance = dot(d, d);
      background |= total < state.backgroundWeight && distance < state.backgroundDistance * variance;
      matches = distance < state.matchDistance * variance;
      if (matches) {
        matched = true;
        weight += rates.learn;
        const float share = rates.learn / orOne(weight);
        for (int i = 0; i < 3; ++i) component.mean[i] -= d[i] * share;
        component.variance =
            std::min(std::max((distance - variance) * share + variance, state.varianceMin), state.varianceMax);
      }
    }
    const bool pruned = weight < rates.prune;
    pixel.weight(rank) = pruned && !matches ? 0 : weight;
    if (matches) {
      for (int r = rank; r > 0 && !(pixel.weight(r - 1) > weight); --r) pixel.swapWithHeavier(r);
    }
    total += pruned ? 0 : weight;
    live -= pruned;
    remaining -= 1 + pruned;
  }

  const float scale = 1 / orOne(total);
  for (int rank = 0; rank < live; ++rank) pixel.weight(rank) *= scale;

  if (!matched) count = addComponent(pixel, rates, count, colour, false);
  state.gaussCounts[index] = uint8_t(count);
  return background ? 0 : labelForeground(pixel, count, colour, false);
}

// Four records become one vector for each of their fields, and back again.
[[gnu::always_inline]] inline void transpose(Floats* v) {
  __m128 a = (__m128)v[0], b = (__m128)v[1], c = (__m128)v[2], d = (__m128)v[3];
  _MM_TRANSPOSE4_PS(a, b, c, d);
  v[0] = (Floats)a, v[1] = (Floats)b, v[2] = (Floats)c, v[3] = (Floats)d;
}

// Exchanges what two planes hold at four neighbouring pixels, where `moves` is set.
void exchange(void* a, void* b, Ints moves) {
  const Ints fromA = load<Ints>(a), fromB = load<Ints>(b);
  store(a, select(moves, fromB, fromA));
  store(b, select(moves, fromA, fromB));
}

// Four neighbours, a pixel in each lane.
struct Group {
  const State& state;
  const Rates& rates;
  int64_t index;
  Floats colour[3], total = {};
  Ints remaining;

  [[gnu::always_inline]] Group(const State& s, const Rates& r, int64_t i, const uint8_t* bytes)
      : state(s), rates(r), index(i) {
    const Bytes pixels =
        (Bytes)_mm_unpacklo_epi64((__m128i)load8Bytes<Bytes>(bytes), (__m128i)load4Bytes<Bytes>(bytes + 8));
    for (int c = 0; c < 3; ++c) {
      const Ints order = Ints{0, 3, 6, 9} + c - 256;  // all but the lowest byte of each lane become 0
      colour[c] = toFloats((Ints)shuffle(pixels, (Bytes)order));
    }
    remaining = lowInts(load4Bytes<Bytes>(state.gaussCounts + index));
  }

  float* weights(int rank) const { return state.weightPlanes[rank] + index; }
  [[gnu::always_inline]] Floats agedWeights(int rank) const {
    return load<Floats>(weights(rank)) * rates.keep + rates.decay;
  }

  // Ends the visit of a rank. What has just matched keeps its weight even if it is pruned.
  [[gnu::always_inline]] void putBack(int rank, Floats weight, Ints matches) {
    const Ints pruned = weight < rates.prune;
    store(weights(rank), where(~pruned | matches, weight));
    total += where(~pruned, weight);
    remaining += pruned - 1;
  }

  // When no pixel looks for a match: weights go on ageing while one of the four has components left. Those that
  // are left out count for nothing in the total, and as it stays a little below 1, they grow with every frame.
  void finishWeights(int rank) {
    for (; rank < state.gaussInUse && signBits(remaining > 0); ++rank) putBack(rank, agedWeights(rank), Ints{});
    total = orOne(total);
    for (rank = 0; rank < state.gaussInUse; ++rank) {
      store(weights(rank), minimum(load<Floats>(weights(rank)) / total, spread(1.0f)));
    }
  }

  // The same where a group has one heavy component and the weights of all others have faded below the normal
  // floats. These take the processor many times as long, so they are counted in units of the smallest float, which
  // rounds them at the same place. They are too small to change the total.
  void finishFadedWeights(Floats weight) {
    store(weights(0), spread(1.0f));
    const Doubles keep = spread(double(rates.keep)), total[2] = {lowDoubles(weight), highDoubles(weight)};
    for (int rank = 1; rank < state.gaussInUse; ++rank) {
      Ints units = load<Ints>(weights(rank));
      remaining -= 1;
      if (signBits(remaining > 0)) {
        units = roundToInts(lowDoubles(units) * keep, highDoubles(units) * keep);
      }
      store(weights(rank), roundToInts(lowDoubles(units) / total[0], highDoubles(units) / total[1]));
    }
  }
};

// The components of a group at one rank.
struct GroupComponents {
  Component* from[4];
  Floats fields[4], d[3], distance;  // fields: the means of the three channels and the variance

  [[gnu::always_inline]] GroupComponents(const Group& group, int rank) {
    const State& state = group.state;
    for (int i = 0; i < 4; ++i) {
      from[i] = state.meanPlanes[state.rankPlanes[rank][group.index + i]] + group.index + i;
      fields[i] = load<Floats>(from[i]);
    }
    transpose(fields);
    for (int i = 0; i < 3; ++i) d[i] = fields[i] - group.colour[i];
    distance = dot(d, d);
  }

  Ints isWithin(float variances) const { return distance < variances * fields[3]; }

  // Pulls those that match towards the colours of the group.
  [[gnu::always_inline]] void pull(const State& state, Ints matches, Floats share) {
    share = where(matches, share);
    for (int i = 0; i < 3; ++i) fields[i] -= d[i] * share;
    const Floats variance = (distance - fields[3]) * share + fields[3];
    const Floats clamped = minimum(spread(state.varianceMax), maximum(spread(state.varianceMin), variance));
    fields[3] = select(matches, clamped, fields[3]);
    transpose(fields);
    for (int i = 0; i < 4; ++i) store(from[i], fields[i]);
  }
};

// A group in which anything may happen. Not inlined, so that the usual way below keeps its registers.
[[gnu::noinline]] void updateMixedGroup(State state, Rates rates, int64_t index, const uint8_t* bytes, uint8_t* mask) {
  Group group(state, rates, index, bytes);
  Ints matched = {}, background = {};
  int rank = 0;
  for (; rank < state.gaussInUse; ++rank) {
    const Ints searching = (group.remaining > 0) & ~matched;
    if (!signBits(searching)) break;
    GroupComponents components(group, rank);
    background |= searching & (group.total < state.backgroundWeight) & components.isWithin(state.backgroundDistance);
    const Ints matches = searching & components.isWithin(state.matchDistance);
    const Floats aged = group.agedWeights(rank), weight = select(matches, aged + rates.learn, aged);
    group.putBack(rank, weight, matches);
    if (!signBits(matches)) continue;

    matched |= matches;
    components.pull(state, matches, rates.learn / orOne(weight));
    for (int r = rank; r > 0; --r) {
      const Ints moves = matches & ~(load<Floats>(group.weights(r - 1)) > weight);
      if (!signBits(moves)) break;
      exchange(group.weights(r - 1), group.weights(r), moves);
      exchange(state.rankPlanes[r - 1] + index, state.rankPlanes[r] + index, moves);
    }
  }
  group.finishWeights(rank);

  Floats colours[] = {group.colour[0], group.colour[1], group.colour[2], Floats{}};
  transpose(colours);
  const bool allMatched = signBits(~matched) == 0;
  for (int i = 0; i < 4; ++i) {
    const Pixel pixel{state, index + i};
    int count = state.gaussCounts[pixel.index];
    if (!matched[i]) count = addComponent(pixel, rates, count, colours[i], true);
    if (!allMatched) count = std::min(count, state.gaussInUse);
    state.gaussCounts[pixel.index] = uint8_t(count);
    mask[i] = background[i] ? 0 : labelForeground(pixel, std::min(count, state.gaussInUse), colours[i], true);
  }
}

// Most groups look as they nearly always did: the heaviest component of all four matches and is background.
// The result is the same as above, sooner.
[[gnu::always_inline]] inline void updateGroup(const State& state, const Rates& rates, int64_t index,
                                               const uint8_t* bytes, uint8_t* mask) {
  Group group(state, rates, index, bytes);
  GroupComponents heaviest(group, 0);
  const Ints usual = (group.remaining > 0) & (group.total < state.backgroundWeight) &
                     heaviest.isWithin(state.backgroundDistance) & heaviest.isWithin(state.matchDistance);
  if (signBits(~usual)) return updateMixedGroup(state, rates, index, bytes, mask);

  // Where no other component has any weight, none gets any, unless weights grow with age. Read before anything is
  // written, since a read may have to wait for writes to planes that lie a multiple of 4096 bytes away.
  Ints others = {};
  for (int rank = 1; rank < state.gaussInUse; ++rank) others |= load<Ints>(group.weights(rank));
  const Floats weight = group.agedWeights(0) + rates.learn;
  heaviest.pull(state, usual, rates.learn / orOne(weight));
  constexpr int fractionBits = 0x7FFFFF;  // all that subnormal floats have
  if (!signBits(others != 0) && rates.decay <= 0) {
    store(group.weights(0), weight / orOne(where(~(weight < rates.prune), weight)));
  } else if (!signBits((others & ~fractionBits) != 0) && rates.decay == 0 && rates.keep >= 0 &&
             !signBits(weight < 0x1p-100f)) {
    group.finishFadedWeights(weight);
  } else {
    group.putBack(0, weight, usual);
    group.finishWeights(1);
  }
  store4Bytes(mask, Bytes{});
}

// --- Frames ---

KelResult updateFrame(Rows<const uint8_t> frame, Rows<uint8_t> mask, KelSize size, KelFGMMState* pState,
                      const KelFGMMModel* pModel, double learnRate) {
  if (!frame || !mask || !pState) return kelErrNullPtr;
  if (frame.step() < 1 || mask.step() < 1) return kelErrStep;
  if (isEmpty(size)) return kelErrSize;
  State& stored = *stateIn(pState);
  if (int64_t(size.width) * size.height > stored.pixels) return kelErrSize;
  if (pModel) {
    if (uint32_t(pModel->gaussInUse) > uint32_t(stored.gaussMax)) return kelErrBadArg;
    stored.setParameters(*pModel);
    stored.gaussInUse = std::max(pModel->gaussInUse, 1);
  }
  if (stored.frameCount < UINT32_MAX) ++stored.frameCount;
  if (!(learnRate >= 0) || stored.frameCount == 1) {
    learnRate = 1.0 / double(std::min<int64_t>(2 * int64_t(stored.frameCount), std::max(stored.historyFrames, 1u)));
  }
  const Rates rates(learnRate, stored.decayPrior);
  // A copy, which no write to the planes can change: the loop keeps it in registers. Functions that it calls
  // now and then take copies of their own for the same reason.
  const State state = stored;
  for (int64_t y = 0; y < size.height; ++y) {
    const int64_t row = y * size.width;
    int64_t x = 0;
    for (; x + 4 <= size.width; x += 4) updateGroup(state, rates, row + x, frame[y] + 3 * x, mask[y] + x);
    for (; x < size.width; ++x) mask[y][x] = updateSingle(state, rates, row + x, frame[y] + 3 * x);
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::analysis

using namespace kel::analysis;

KelResult keliFGMMForeground_8u_C3R(const uint8_t* pSrc, int srcStep, uint8_t* pDst, int dstStep, KelSize roiSize,
                                    KelFGMMState* pState, const KelFGMMModel* pModel, double learnRate) {
  return updateFrame({pSrc, srcStep}, {pDst, dstStep}, roiSize, pState, pModel, learnRate);
}
