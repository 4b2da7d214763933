// The arguments that all statistics share, and their checks.
#pragma once

#include <initializer_list>

#include "core/rows.h"

namespace kel::statistics {

// When a mask's step is looked at: with the images' steps, or after these were found to be whole
// elements. It decides between two error codes where a call has both faults.
enum class MaskStep { withImages, afterImages };

// Of means and deviations, those of 16-bit images do the latter.
template <class T>
inline constexpr MaskStep kMaskStepOfMeans = sizeof(T) == 2 ? MaskStep::afterImages : MaskStep::withImages;

// Pointers, size, steps, and last the channel of interest, which callers count from 1. One-channel
// images pass channel 1, and calls without a mask any `mask`: it is not looked at.
template <class T, int Channels, bool Masked>
KelResult checkStatistic(std::initializer_list<Rows<const T>> images, Rows<const uint8_t> mask, KelSize size,
                         int channel, MaskStep order = MaskStep::withImages) {
  for (const auto& image : images)
    if (!image) return kelErrNullPtr;
  if (Masked && !mask) return kelErrNullPtr;
  if (isEmpty(size)) return kelErrSize;

  const bool maskTooShort = Masked && mask.isShorterThan(size.width);
  for (const auto& image : images)
    if (image.isShorterThan(int64_t(size.width) * Channels)) return kelErrStep;
  if (maskTooShort && order == MaskStep::withImages) return kelErrStep;
  for (const auto& image : images)
    if (image.splitsElements()) return kelErrStepMultiple;
  if (maskTooShort) return kelErrStep;

  return channel >= 1 && channel <= 3 ? kelOk : kelErrChannelOfInterest;
}

// What a statistic of one image looks at.
template <class T, int Channels, bool Masked> struct Region {
  Rows<const T> image;
  Rows<const uint8_t> mask;  // not looked at if not Masked
  KelSize size;
  int channel;  // counted from 1

  Region part(int64_t x, int64_t y, KelSize partSize) const {
    return {image.from(y, x * Channels), Masked ? mask.from(y, x) : mask, partSize, channel};
  }
  int64_t pixels() const { return int64_t(size.width) * size.height; }
  KelResult check(MaskStep order = MaskStep::withImages) const {
    return checkStatistic<T, Channels, Masked>({image}, mask, size, channel, order);
  }
};

}  // namespace kel::statistics
