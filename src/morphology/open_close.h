// Opening and closing: an erosion and a dilation, or the other way round.
#pragma once

#include "core/check.h"
#include "core/scratch.h"
#include "morphology/bits.h"
#include "morphology/dilate_erode.h"
#include "morphology/mask_pair.h"

namespace kel {

// The words that operations with several steps accept for 64-bit sizes, where any kind will do if all sides lie in
// memory.
inline bool isLargeBorder(KelBorderKind word) {
  return uint32_t(word) <= 4095 && ((word & kelBorderInMem) == kelBorderInMem || isMorphologyBorder(word));
}

// Takes an image for what one step hands to the next. Buffers have room for it, and behind it for the work of a step.
template <class T> Rows<T> takeImage(Scratch& scratch, int64_t width, int64_t height) {
  const int64_t step = roundUp(width * int64_t(sizeof(T)), 32);
  return {reinterpret_cast<T*>(scratch.take<uint8_t>(step * height, 32)), step};
}

constexpr Op opposite(Op op) { return op == Op::Dilate ? Op::Erode : Op::Dilate; }

// For 64-bit sizes, sides in memory are opened as parts of a larger image: the first step also makes the pixels there
// that the second one looks at.
struct Steps {
  KelBorderKind first, second;  // border words
  int64_t left, top;            // what the first step makes beyond the region
  KelSizeL size;                // of what it makes

  // `before` and `after` say how far the second mask reaches.
  Steps(KelSizeL region, KelBorderKind word, KelSizeL before, KelSizeL after) {
    const bool hasKind = isMorphologyBorder(word & 15);
    second = (hasKind ? word & 15 : kelBorderDefault) | (word & kelBorderInMem);
    first = second | (word & 0xF00);
    const Border border(word);
    left = border.left ? before.width : 0;
    top = border.top ? before.height : 0;
    size = {left + region.width + (border.right ? after.width : 0),
            top + region.height + (border.bottom ? after.height : 0)};
  }
};

// Opening if the first step is an erosion, else closing, with all checks of the exports.
template <class T, int Channels, Op op>
KelResult openOrClose(Rows<const T> source, Rows<T> destination, KelSize size, KelBorderKind border, const T* value,
                      const KelMorphAdvSpec* spec, uint8_t* buffer) {
  if (!source || !destination || !spec || !buffer) return kelErrNullPtr;
  if ((border & 15) == kelBorderConst && !value) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (const KelResult failed = checkSteps(int64_t(size.width) * Channels, source, destination)) return failed;
  if (!isMorphologyBorder(border)) return kelErrBorder;

  const auto masks = load<MaskPair>(spec);
  Scratch scratch(buffer);
  const Rows<T> between = takeImage<T>(scratch, int64_t(size.width) * Channels, size.height);
  uint8_t* const work = scratch.take<uint8_t>(0);
  const KelResult failed = dilateOrErode<T, Channels, op>(source, between, size, border, value,
                                                          static_cast<const KelMorphSpec*>(masks.mask), work);
  if (failed) return failed;
  // The second step makes all sides.
  const KelBorderKind kind = border == kelBorderInMem ? +kelBorderDefault : border & 15;
  return dilateOrErode<T, Channels, opposite(op)>(between, destination, size, kind, value,
                                                  static_cast<const KelMorphSpec*>(masks.second), work);
}

template <class T, int Channels, Op op>
KelResult openOrClose(Rows<const T> source, Rows<T> destination, KelSizeL size, KelBorderKind border, const T* value,
                      const KelMorphAdvSpecL* spec, uint8_t* buffer) {
  if (!source || !destination || !spec || !buffer) return kelErrNullPtr;
  if ((border & 15) == kelBorderConst && !value) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (size.width > INT32_MAX || size.height > INT32_MAX) return kelErrSizeTooLarge;
  if (const KelResult failed = checkSteps(size.width * Channels, source, destination)) return failed;
  if (!isLargeBorder(border)) return kelErrBorder;
  if (size.width == INT32_MAX || size.height == INT32_MAX) return kelErrSizeTooLarge;

  const auto masks = load<MaskPair>(spec);
  const auto* const second = static_cast<const KelMorphSpecL*>(masks.second);
  const KelSizeL reach = load<MorphMask>(load<KelMorphSpecL>(second).mask).reach();
  const Steps steps(size, border, reach, reach);
  Scratch scratch(buffer);
  const Rows<T> between = takeImage<T>(scratch, steps.size.width * Channels, steps.size.height);
  uint8_t* const work = scratch.take<uint8_t>(0);
  const KelResult failed =
      dilateOrErode<T, Channels, op>(source.from(-steps.top, -steps.left * Channels), between, steps.size, steps.first,
                                     value, static_cast<const KelMorphSpecL*>(masks.mask), work);
  if (failed) return failed;
  return dilateOrErode<T, Channels, opposite(op)>(between.from(steps.top, steps.left * Channels), destination, size,
                                                  steps.second, value, second, work);
}

template <Op op>
KelResult openOrCloseBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSize size,
                          KelBorderKind border, const uint8_t* value, const KelMorphAdvSpec* spec, uint8_t* buffer) {
  if (!source.rows || !destination.rows || !spec || !buffer) return kelErrNullPtr;
  // Closing looks at the steps before the offsets.
  const bool hasOffsets = source.offset >= 0 && destination.offset >= 0;
  if ((op == Op::Erode && !hasOffsets) || isEmpty(size)) return kelErrSize;
  if (const KelResult failed = checkSteps((int64_t(size.width) + 7) / 8, source.rows, destination.rows)) return failed;
  if (!hasOffsets) return kelErrSize;
  if (!isMorphologyBorder(border) || (border & 15) == kelBorderMirror) return kelErrBorder;

  const auto masks = load<MaskPair>(spec);
  Scratch scratch(buffer);
  const BitRows<uint8_t> between{takeImage<uint8_t>(scratch, (int64_t(size.width) + 7) / 8, size.height), 0};
  uint8_t* const work = scratch.take<uint8_t>(0);
  morphBits<op>(source, between, widen(size), border, *value != 0, load<BitMask>(masks.mask), work);
  const KelBorderKind kind = border == kelBorderInMem ? +kelBorderDefault : border & 15;
  morphBits<opposite(op)>(between, destination, widen(size), kind, *value != 0, load<BitMask>(masks.second), work);
  return kelOk;
}

template <Op op>
KelResult openOrCloseBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size,
                          KelBorderKind border, const uint8_t* value, const KelMorphAdvSpecL* spec, uint8_t* buffer) {
  if (!source.rows || !destination.rows || !spec || !buffer) return kelErrNullPtr;
  const bool needsValue = (border & 15) == kelBorderConst;
  if (needsValue && !value) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (size.width > INT32_MAX || size.height > INT32_MAX) return kelErrSizeTooLarge;
  if (const KelResult failed = checkSteps((size.width + 7) / 8, source.rows, destination.rows)) return failed;
  if (!isLargeBorder(border)) return kelErrBorder;
  if (size.width == INT32_MAX || size.height == INT32_MAX) return kelErrSizeTooLarge;
  if (source.offset < 0) return kelErrSize;

  const auto masks = load<MaskPair>(spec);
  const auto bits = [](const void* mask) { return load<BitMask>(load<KelMorphSpecL>(mask).bits); };
  const BitMask second = bits(masks.second);
  const auto [x, y] = second.anchor;
  Steps steps(size, border, {x, y}, {second.size.width - 1 - x, second.size.height - 1 - y});
  if (source.rows.isShorterThan((steps.size.width + 7) / 8)) return kelErrStep;
  if ((steps.second & 15) == kelBorderMirror) return kelErrBorder;
  if (destination.offset < 0) return kelErrSize;

  // One of the second side flags without its first stands for all four sides.
  if (steps.first & ~steps.first << 4 & 0xF00) steps.first |= kelBorderInMem;
  Scratch scratch(buffer);
  const BitRows<uint8_t> between{takeImage<uint8_t>(scratch, (steps.size.width + 7) / 8, steps.size.height), 0};
  uint8_t* const work = scratch.take<uint8_t>(0);
  const BitRows<const uint8_t> first{source.rows.from(-steps.top, 0), source.offset - steps.left};
  const bool isSet = needsValue && *value;
  morphBits<op>(first, between, steps.size, steps.first, isSet, bits(masks.mask), work);
  morphBits<opposite(op)>({between.rows.from(steps.top, 0), steps.left}, destination, size, steps.second, isSet, second,
                          work);
  return kelOk;
}

}  // namespace kel
