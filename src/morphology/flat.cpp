/*
 * Picks a way to dilate or erode an image and runs it. Masks that merely copy are done at once;
 * otherwise border, image and mask are bundled for one of two classes, which writes the
 * destination. Integers go by the shape of the mask, floats also by whether the order of its
 * members matters.
 */
#include "morphology/flat.h"

#include "morphology/columns_first.h"
#include "morphology/in_order.h"

namespace kel::morphology {

template <class T, int Channels, Op op>
void MorphologyBorderEngine(Rows<const T> source, Rows<T> destination, KelSizeL size, KelBorderKind border,
                            const T* value, const MorphMask& mask, void* buffer) {
  if (mask.copies()) {
    for (int64_t y = 0; y < size.height; ++y) {
      // Source and destination may be the same image here, which memcpy would not allow.
      std::memmove(destination[y], source[y], size_t(size.width) * Channels * sizeof(T));
    }
    return;
  }
  T neutral[Channels];
  std::fill_n(neutral, Channels, kNeutral<T, op>);
  // Decided before the default border turns constant below: its `value` may be null.
  const OwnPixel<T, Channels> pixel = kindOf(border) == kelBorderConst ? value : neutral;
  if (kindOf(border) == kelBorderDefault) border = (border & kelBorderInMem) | kelBorderConst;
  const MaskedImage<T, Channels> image{source, size, Border(border), pixel, mask};

  const bool isRectangle = mask.isRectangle(), hasPlan = mask.isSolid || mask.columns.count > 0;
  const KelSizeL members = mask.used();
  // Built only when called, as its constructor may already fill a border row in the shared buffer.
  const auto columnsFirst = [&] { return ColumnsFirst<T, Channels, op>(image, destination, buffer); };
  InOrder<T, Channels, op> inOrder(image, destination, buffer);
  // Rows are written in pairs, five as 0-1, 2-3 and 3-4; a single row would start at -1.
  if (isRectangle && members.width == 3 && members.height == 3 && size.height >= 2 &&
      size.width * Channels >= Square3<T, Channels, op>::shortest) {
    return columnsFirst().bySquares3();
  }
  if constexpr (std::is_floating_point_v<T>) {
    // For a few members, finding out whether their order matters takes longer than keeping it.
    const bool isSmall = members.width * members.height <= 8;
    // A row of 5 members goes on to byMembers, a column of 5 or a row of 9 to byRows.
    if (isRectangle && !(isSmall && members.height == 1)) return inOrder.byRows();
    if (isSmall || !hasPlan || inOrder.orderMatters()) return inOrder.byMembers();
    return mask.isSolid ? inOrder.byRows() : columnsFirst().byPlan();
  } else {
    // Solidity is tested first, since `hasPlan` also holds for solid masks without column kinds.
    return mask.isSolid ? columnsFirst().byRectangle() : hasPlan ? columnsFirst().byPlan() : inOrder.byMembers();
  }
}

// The template's body is visible only here, so each exported pixel type needs its line below to
// link.
#define ENGINE(T, CHANNELS)                                                                                      \
  template void MorphologyBorderEngine<T, CHANNELS, Op::Dilate>(Rows<const T>, Rows<T>, KelSizeL, KelBorderKind, \
                                                                const T*, const MorphMask&, void*);              \
  template void MorphologyBorderEngine<T, CHANNELS, Op::Erode>(Rows<const T>, Rows<T>, KelSizeL, KelBorderKind,  \
                                                               const T*, const MorphMask&, void*);
ENGINE(uint8_t, 1)
ENGINE(uint8_t, 3)
ENGINE(uint8_t, 4)
ENGINE(uint16_t, 1)
ENGINE(int16_t, 1)
ENGINE(float, 1)
ENGINE(float, 3)
ENGINE(float, 4)

}  // namespace kel::morphology
