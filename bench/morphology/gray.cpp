/*
 * Times 3x3 dilation with a weight for each neighbour, on bytes and floats, beside a plain loop
 * and a copy. The library and the loop use the same weight tables. Both library records are built
 * once during static initialisation, before the groups are set up, and the entries then just read
 * them.
 */
#include <memory>
#include <vector>

#include "support.h"

using namespace kel::bench;

// What anyone would write for the pixels that have all their neighbours.
template <class T, class Value> void plainDilation(const Frame<T>& from, const Frame<T>& to, const Value* mask) {
  const int width = from.width;
  for (int y = 1; y < from.height - 1; ++y) {
    const T* const rows[] = {from.row(y - 1), from.row(y), from.row(y + 1)};
    T* __restrict const out = to.row(y);
    for (int x = 1; x < width - 1; ++x) {
      // Starting at 0 also makes 0 the lowest result, however far the weights pull the neighbours
      // down.
      Value best = 0;
      for (int v = 0; v < 3; ++v)
        for (int u = 0; u < 3; ++u) best = std::max(best, rows[v][x + u - 1] + mask[3 * v + u]);
      // Sums are kept in Value, int or float, and capped before they are narrowed. A pixel of 150
      // with a diagonal neighbour of 200 becomes 180, because that neighbour counts as 200 - 20.
      out[x] = T(std::min<Value>(best, 255));
    }
  }
}

static Frame<uint8_t> bytes, bytesOut;
static Frame<float> floats, floatsOut;
static const int intMask[9] = {-20, -10, -20, -10, 0, -10, -20, -10, -20};
static const float floatMask[9] = {-20, -10, -20, -10, 0, -10, -20, -10, -20};

// One block for two records of up to 100 bytes each: bytes use the first half, floats the second.
static const auto specMemory = std::make_unique<uint8_t[]>(200);
static KelMorphGraySpec* const byteSpec = reinterpret_cast<KelMorphGraySpec*>(specMemory.get());
static KelMorphGraySpec* const floatSpec = reinterpret_cast<KelMorphGraySpec*>(specMemory.get() + 100);
// Exists for the calls in its initialiser, so it must follow the frames, weights and records. A
// single | evaluates both sides, where || could skip the second call. The anchor {1, 1} is the
// centre, as in the plain loop.
static const KelResult built = keliMorphGrayInit_8u_C1R(byteSpec, bytes.size(), intMask, {3, 3}, {1, 1}) |
                               keliMorphGrayInit_32f_C1R(floatSpec, floats.size(), floatMask, {3, 3}, {1, 1});

static Group ofBytes = Group("gray dilation 3x3 8u")
                           .add("kelcv",
                                [] {
                                  keliGrayDilateBorder_8u_C1R(bytes.data(), bytes.step, bytesOut.data(), bytesOut.step,
                                                              bytes.size(), kelBorderReplicate, byteSpec);
                                })
                           .add("plain loop", [] { plainDilation(bytes, bytesOut, intMask); })
                           .add("copy", [] { copy(bytes, bytesOut); });
static Group ofFloats =
    Group("gray dilation 3x3 32f")
        .add("kelcv",
             [] {
               keliGrayDilateBorder_32f_C1R(floats.data(), floats.step, floatsOut.data(), floatsOut.step, floats.size(),
                                            kelBorderReplicate, floatSpec);
             })
        .add("plain loop", [] { plainDilation(floats, floatsOut, floatMask); })
        .add("copy", [] { copy(floats, floatsOut); });
