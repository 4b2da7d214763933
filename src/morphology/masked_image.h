// What a dilation or an erosion looks at: an image, and as much beyond its edges as the mask reaches.
#pragma once

#include <algorithm>

#include "core/border.h"
#include "core/rows.h"
#include "morphology/mask.h"

namespace kel::morphology {

template <class T, int Channels> struct MaskedImage {
  Rows<const T> rows;
  KelSizeL size;
  Border border;
  const T* value;  // of a constant border
  const MorphMask& mask;

  // How many pixels are looked at beyond the left and upper side, and beyond those opposite.
  const KelSizeL before = reach(mask.before(), mask.after()), after = reach(mask.after(), mask.before());

  // A row that is continued so far on both sides: how many elements it has, and where the members' rectangle begins in
  // it for the first pixel.
  const int64_t extended = (before.width + size.width + after.width) * Channels;
  const int64_t start = (before.width - mask.before().width) * Channels;

 private:
  // Members lie so far beyond this side and the opposite one. What is mirrored there may come from memory here.
  KelSizeL reach(KelSizeL members, KelSizeL opposite) const {
    const auto farthest = [&](int64_t there, int64_t mirrored, int64_t size, bool isOneMade) {
      return std::max<int64_t>({there, isOneMade && border.kind == kelBorderMirror ? mirrored - (size - 1) : 0, 0});
    };
    return {farthest(members.width, opposite.width, size.width, border.left != border.right),
            farthest(members.height, opposite.height, size.height, border.top != border.bottom)};
  }
};

}  // namespace kel::morphology
