// Opening and closing: an erosion and a dilation, or the other way round.
#pragma once

#include "core/buffer_size.h"
#include "core/check.h"
#include "core/scratch.h"
#include "morphology/bits.h"
#include "morphology/dilate_erode.h"
#include "morphology/mask_pair.h"

namespace kel::morphology {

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

struct Steps {
  KelBorderKind first, second;  // border words
  KelSizeL size;                // of what the first step makes,
  int64_t left = 0, top = 0;    // and where the region begins in it
};

// Sides in memory are only looked at by the first step; the second one makes all sides.
inline Steps separateSteps(KelSize region, KelBorderKind border) {
  return {border, border == kelBorderInMem ? +kelBorderDefault : kindOf(border), widen(region)};
}

// For 64-bit sizes, an image with sides in memory is opened as a part of a larger one: the first step also makes the
// pixels there that the second mask reaches.
inline Steps connectedSteps(KelSizeL region, KelBorderKind word, KelSizeL reachBefore, KelSizeL reachAfter) {
  const bool hasKind = isMorphologyBorder(kindOf(word));
  const KelBorderKind second = (hasKind ? kindOf(word) : kelBorderDefault) | (word & kelBorderInMem);
  const Border border(word);
  const int64_t left = border.left ? reachBefore.width : 0, top = border.top ? reachBefore.height : 0;
  const KelSizeL size{left + region.width + (border.right ? reachAfter.width : 0),
                      top + region.height + (border.bottom ? reachAfter.height : 0)};
  return {second | (word & 0xF00), second, size, left, top};
}

template <class T, int Channels, Op op, class Size, class Spec>
KelResult runSteps(Rows<const T> source, Rows<T> destination, Size size, const Steps& steps, const T* value,
                   const MaskPair<Spec>& masks, uint8_t* buffer) {
  Scratch scratch(buffer);
  const Rows<T> between = takeImage<T>(scratch, steps.size.width * Channels, steps.size.height);
  uint8_t* const work = scratch.take<uint8_t>(0);
  const Size made{decltype(size.width)(steps.size.width), decltype(size.height)(steps.size.height)};
  if (const KelResult failed = dilateOrErode<T, Channels, op>(source.from(-steps.top, -steps.left * Channels), between,
                                                              made, steps.first, value, masks.mask, work)) {
    return failed;
  }
  return dilateOrErode<T, Channels, opposite(op)>(between.from(steps.top, steps.left * Channels), destination, size,
                                                  steps.second, value, masks.second, work);
}

template <Op op>
void runSteps(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size, const Steps& steps,
              bool value, const BitMask& mask, const BitMask& second, uint8_t* buffer) {
  Scratch scratch(buffer);
  const BitRows<uint8_t> between{takeImage<uint8_t>(scratch, (steps.size.width + 7) / 8, steps.size.height), 0};
  uint8_t* const work = scratch.take<uint8_t>(0);
  morphBits<op>({source.rows.from(-steps.top, 0), source.offset - steps.left}, between, steps.size, steps.first, value,
                mask, work);
  morphBits<opposite(op)>({between.rows.from(steps.top, 0), steps.left}, destination, size, steps.second, value, second,
                          work);
}

// --- Opening if the first step is an erosion, else closing, with all checks of the exports ---
//
// These may write over their source, unless the caller still needs it (`keepsSource`).

template <class T, int Channels, Op op, bool keepsSource = false>
KelResult openOrClose(Rows<const T> source, Rows<T> destination, KelSize size, KelBorderKind border, const T* value,
                      const KelMorphAdvSpec* spec, uint8_t* buffer) {
  const bool noValue = lacksValue(border, value);
  if (const KelResult failed = checkPixels<Channels>(source, destination, size, spec, buffer, noValue)) return failed;
  if (!isMorphologyBorder(border)) return kelErrBorder;
  if (keepsSource && source.first() == destination.first()) return kelErrInPlace;
  return runSteps<T, Channels, op>(source, destination, size, separateSteps(size, border), value,
                                   load<MaskPair<KelMorphSpec>>(spec), buffer);
}

template <class T, int Channels, Op op, bool keepsSource = false>
KelResult openOrClose(Rows<const T> source, Rows<T> destination, KelSizeL size, KelBorderKind border, const T* value,
                      const KelMorphAdvSpecL* spec, uint8_t* buffer) {
  const bool noValue = lacksValue(border, value);
  if (const KelResult failed = checkPixels<Channels>(source, destination, size, spec, buffer, noValue)) return failed;
  if (!isLargeBorder(border)) return kelErrBorder;
  if (keepsSource && source.first() == destination.first()) return kelErrInPlace;
  if (std::max(size.width, size.height) == INT32_MAX) return kelErrSizeTooLarge;
  const auto masks = load<MaskPair<KelMorphSpecL>>(spec);
  const KelSizeL reach = load<MorphMask>(load<KelMorphSpecL>(masks.second).mask).reach();
  return runSteps<T, Channels, op>(source, destination, size, connectedSteps(size, border, reach, reach), value, masks,
                                   buffer);
}

template <Op op, bool keepsSource = false>
KelResult openOrCloseBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSize size,
                          KelBorderKind border, const uint8_t* value, const KelMorphAdvSpec* spec, uint8_t* buffer) {
  if (!source.rows || !destination.rows || !spec || !buffer) return kelErrNullPtr;
  // Closing looks at the steps before the offsets.
  const bool hasOffsets = source.offset >= 0 && destination.offset >= 0;
  if ((op == Op::Erode && !hasOffsets) || isEmpty(size)) return kelErrSize;
  if (const KelResult failed = checkSteps((int64_t(size.width) + 7) / 8, source.rows, destination.rows)) return failed;
  if (!hasOffsets) return kelErrSize;
  if (!isMorphologyBorder(border) || kindOf(border) == kelBorderMirror) return kelErrBorder;
  if (keepsSource && source.rows.first() == destination.rows.first()) return kelErrInPlace;
  const auto masks = load<MaskPair<KelMorphBitSpec>>(spec);
  runSteps<op>(source, destination, widen(size), separateSteps(size, border), *value != 0, loadBitMask(masks.mask),
               loadBitMask(masks.second), buffer);
  return kelOk;
}

template <Op op, bool keepsSource = false>
KelResult openOrCloseBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size,
                          KelBorderKind border, const uint8_t* value, const KelMorphAdvSpecL* spec, uint8_t* buffer) {
  const bool noValue = lacksValue(border, value);
  if (!source.rows || !destination.rows || !spec || !buffer || noValue) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;
  if (std::max(size.width, size.height) > INT32_MAX) return kelErrSizeTooLarge;
  if (const KelResult failed = checkSteps((size.width + 7) / 8, source.rows, destination.rows)) return failed;
  if (!isLargeBorder(border)) return kelErrBorder;
  if (std::max(size.width, size.height) == INT32_MAX) return kelErrSizeTooLarge;
  if (source.offset < 0) return kelErrSize;

  const auto masks = load<MaskPair<KelMorphSpecL>>(spec);
  const BitMask mask = loadBitMask(masks.mask), second = loadBitMask(masks.second);
  const auto [x, y] = second.anchor;
  Steps steps = connectedSteps(size, border, {x, y}, {second.size.width - 1 - x, second.size.height - 1 - y});
  if (std::max(steps.size.width, steps.size.height) > INT32_MAX) return kelErrSizeTooLarge;
  if (source.rows.isShorterThan((steps.size.width + 7) / 8)) return kelErrStep;
  if (kindOf(steps.second) == kelBorderMirror) return kelErrBorder;
  if (keepsSource && source.rows.first() == destination.rows.first()) return kelErrInPlace;
  if (destination.offset < 0) return kelErrSize;
  steps.first = foldSideFlags(steps.first);
  const bool isSet = kindOf(border) == kelBorderConst && *value;
  runSteps<op>(source, destination, size, steps, isSet, mask, second, buffer);
  return kelOk;
}

}  // namespace kel::morphology
