// What the tests of levels down and up share: the types of the functions for one kind of image.
#pragma once

#include <algorithm>
#include <optional>

#include "support/border.h"
#include "support/traps.h"

namespace kel::test {

inline int mirrored(int i, int n) { return plainBorderIndex(i, n, kelBorderMirror, false, false); }

// Does a kernel not sharpen? Others may go beyond what integers hold, which stops callers with traps on.
inline bool isMild(const auto& kernel) {
  return std::all_of(kernel.begin(), kernel.end(), [](auto tap) { return tap >= 0; });
}

template <class T, int Channels, class StateRecord, bool Wide = false> struct LayerFunctions {
  using Value = T;
  using TapValue = std::conditional_t<std::is_same_v<T, float>, float, int16_t>;
  using Size = std::conditional_t<Wide, KelSizeL, KelSize>;
  using Step = std::conditional_t<Wide, int64_t, int>;
  using State = StateRecord;
  static constexpr int channels = Channels;
  static constexpr bool isWide = Wide;

  KelResult (*function)(const T*, Step, Size, T*, Step, Size, State*);

  KelResult run(const Image<T>& source, const Image<T>& target, State* state, bool withTraps = false) const {
    std::optional<Traps> traps;
    if (withTraps) traps.emplace();
    return function(source.at(), source.step, {source.width, source.height}, target.at(), target.step,
                    {target.width, target.height}, state);
  }
};

}  // namespace kel::test
