// Flood fills. Pixels that equal the seed or lie in a range around it are filled as they are found; fills that
// compare neighbours keep a map of what they have taken.
#include "segmentation/regions/flood_fill.h"

#include <cmath>

#include "core/check.h"
#include "core/floating_point_state.h"
#include "core/numbers.h"
#include "kelcv/segmentation.h"
#include "segmentation/buffer_size.h"
#include "segmentation/regions/region_grower.h"

namespace kel::segmentation {
namespace {

// Fills the connected region around a seed with a new value and reports its area, rectangle and
// value. Each exported function builds a Fill, whose pixel type and channel count follow from the
// arguments, and calls equal, gradient or range on it. These check the arguments and then take one
// of two paths. paintInterval paints pixels as it finds them and relies on painted ones no longer
// lying in the interval. paintGrown first collects the region in a map in the caller's buffer and
// paints it afterwards, for fills that judge a pixel by its neighbour or whose new value would
// itself still count as fillable. Both end in report, which alone writes the caller's region.
int64_t growthBytes(KelSize size) {
  // Must cover what paintGrown takes: one Run and one map byte per pixel. A roi of 4 by 3 gets 6 *
  // 5 + 16 * 12 + 64 = 286 bytes, of which the map uses 12. A Run that outgrew 16 bytes would need
  // another formula. The sides are widened before they are multiplied, as the product of two ints
  // may not fit an int.
  return (int64_t(size.width) + 2) * (int64_t(size.height) + 2) + 16 * int64_t(size.width) * size.height + 64;
}

// How much a pixel may differ from the neighbour that it is reached from.
template <class T, int Channels> class Tolerance {
 public:
  // Lays the bounds out as the channels lie in a row, over as many vectors as there are channels,
  // since the pattern then starts afresh. With three channels of floats, four to a vector, the
  // vectors hold channels 0 1 2 0, 1 2 0 1 and 2 0 1 2.
  Tolerance(const T* minDelta, const T* maxDelta) {
    for (int i = 0; i < Channels * kLanes; ++i) {
      const T down = minDelta[i % Channels], up = maxDelta[i % Channels];
      // Of floats the distance from the middle of what is allowed counts, rounded as callers know it. NaN never joins.
      down_[i / kLanes][i % kLanes] = kIsFloat ? T((down - up) * 0.5f) : down;
      // For floats the pair becomes a middle and a half width. Bounds of 2 down and 6 up give
      // down_ = -2 and up_ = 4, and |d - 2| <= 4 holds for differences d from -2 to 6, both
      // included.
      up_[i / kLanes][i % kLanes] = kIsFloat ? T((down + up) * 0.5f) : up;
    }
  }

  // The difference is signed: minDelta limits how far a pixel may lie below the one it is reached
  // from, maxDelta how far above. Swapping the two arguments changes the result unless both bounds
  // are equal.
  bool operator()(const Anywhere<T>* pixel, const Anywhere<T>* from) const {
    bool joins = true;
    for (int c = 0; c < Channels; ++c) {
      // The first vector starts with channel 0 and has at least four lanes, so it holds the bounds
      // of all three channels of a colour.
      const T down = down_[0][c], up = up_[0][c];
      if constexpr (kIsFloat) {
        joins &= std::abs((pixel[c] - from[c]) + down) <= up;
      } else {
        // One unsigned comparison checks both ends. With 2 down and 6 up, a difference of 6 gives
        // 8 <= 8 and joins, while -3 gives -1, which wraps to a huge number and fails. Pixels of 8
        // and 16 bits are subtracted as int, so the difference itself cannot wrap.
        joins &= uint32_t(pixel[c] - from[c] + down) <= uint32_t(down) + up;
      }
    }
    // Every channel has to pass; one that differs too much keeps the whole pixel out.
    return joins;
  }

  // Is each of 16 pixels in a row reached from the one before it?
  bool reach16(const Anywhere<T>* pixels) const {
    Longs all = ~Longs{};
    // 16 pixels fill Channels * sizeof(T) vectors of 16 bytes: one for 8-bit grey, twelve for
    // three channels of floats.
    for (int i = 0; i < Channels * int(sizeof(T)); ++i) {
      const auto* const elements = pixels + i * kLanes;
      // Going back by Channels elements pairs each value with the same channel of the pixel
      // before. The pixel before the first of the 16 is therefore read too and has to be readable.
      const auto v = load<Lanes<T>>(elements), from = load<Lanes<T>>(elements - Channels);
      // The bounds repeat after Channels vectors. With three float channels, vector 3 starts at
      // element 12, which is channel 0 again, and so uses down_[0].
      const auto down = down_[i % Channels], up = up_[i % Channels];
      if constexpr (kIsFloat) {
        all &= (Longs)(absolute((v - from) + down) <= up);
      } else {
        // Both sides are written as additions, so that unsigned lanes need no negative difference.
        // Saturation matters near the top: from 250 with 10 up, the limit becomes 255, whereas a
        // wrapped sum of 4 would turn away a pixel of 252.
        all &= (Longs)((v <= addSaturated(from, up)) & (from <= addSaturated(v, down)));
      }
    }
    // Each comparison leaves all bits of a lane set or clear, so a single failed lane clears at
    // least one of the 16 sign bits. If this holds and the pixel before the first belongs to the
    // region, all 16 do, each by way of its predecessor.
    return signBits(all) == 0xFFFF;
  }

 private:
  static constexpr bool kIsFloat = std::is_floating_point_v<T>;
  static constexpr int kLanes = laneCount<T>;
  Lanes<T> down_[Channels], up_[Channels];  // repeated as in a row
};

// The arguments of one call and the three ways to fill with them. Image, region and buffer stay
// the caller's and are only pointed to.
template <class T, int Channels> class Fill {
 public:
  // The value of a single channel is passed by itself, a colour by its address.
  using Value = std::conditional_t<Channels == 1, T, const T*>;

  // Nothing is checked here, because a constructor cannot return a result. The public methods call
  // check() before they read a pixel.
  Fill(T* image, int step, KelSize size, KelPoint seed, Value newValue, KelFillRegion* region, void* buffer)
      : image_(image, step), size_(size), seed_(seed), newValue_(own(newValue)), region_(region), buffer_(buffer) {}

  // Fills what has exactly the value of the seed.
  KelResult equal(int neighbours) const {
    if (const KelResult failed = check()) return failed;
    const Interval<T, Channels> equal(seedPixel(), seedPixel());
    // If the new value equals the seed, painting would change nothing and painted pixels could not
    // be told from the rest. It then succeeds at once, and the caller's region is left unwritten.
    return staysIn(equal) ? kelOk : paintInterval(neighbours, equal, 0);
  }

  // Compares each pixel with the neighbour that it is reached from, not with the seed, so a region
  // may drift far from the seed's value. In a row of 10 12 14 16 with both deltas 2, a fill from
  // the 10 takes all four, where range would stop after 12.
  KelResult gradient(int neighbours, Value minDelta, Value maxDelta) const {
    const OwnPixel<T, Channels> least = own(minDelta), most = own(maxDelta);
    // Only a colour can be missing here, since a single value is passed by its own address. A
    // missing delta is reported before anything that check() finds.
    if (!least || !most) return kelErrNullPtr;
    if (const KelResult failed = check()) return failed;
    if constexpr (std::is_floating_point_v<T>) {
      for (int c = 0; c < Channels; ++c) {
        // Only floats need this, as the other types used with deltas are unsigned. A NaN delta
        // passes, for NaN < 0 is false, but then no neighbour joins.
        if (least[c] < 0 || most[c] < 0) return kelErrOutOfRange;
      }
    }
    return paintGrown(neighbours, Tolerance<T, Channels>(least, most));
  }

  // Compares each pixel with the value that the seed had before the fill, so the order in which
  // pixels are reached does not matter to the result.
  KelResult range(int neighbours, Value minDelta, Value maxDelta) const {
    const OwnPixel<T, Channels> least = own(minDelta), most = own(maxDelta);
    if (!least || !most) return kelErrNullPtr;
    if (const KelResult failed = check()) return failed;
    // Valid only after check(), which makes sure that the seed lies within the image.
    const auto* const seed = seedPixel();
    // Callers know that this one does nothing then, and that the others fill.
    if (std::is_same_v<T, uint8_t> && Channels == 1 && neighbours == 8 && staysIn({seed, seed})) return kelOk;

    // Bounds for each channel by itself, both included. A seed of 100 with deltas of 10 and 20
    // accepts 90 to 120.
    T low[Channels], high[Channels];
    for (int c = 0; c < Channels; ++c) {
      if constexpr (std::is_floating_point_v<T>) {
        low[c] = seed[c] - least[c];
        high[c] = seed[c] + most[c];
      } else {
        // Computed in 64 bits and then clamped to the type. For 8 bits, a seed of 5 less 10 gives
        // -5 and so 0; wrapped, it would be 251, and the seed would lie outside of its own range.
        low[c] = saturate<T>(int64_t(seed[c]) - least[c]);
        high[c] = saturate<T>(int64_t(seed[c]) + most[c]);
      }
    }
    const Interval<T, Channels> range(anywhere(low), anywhere(high));
    // With a range of 90 to 120, a new value of 50 marks a pixel as done by itself, and the
    // interval is enough. A new value of 110 needs the map, except in an image of a single row.
    if (size_.height == 1 || !staysIn(range))
      return paintInterval(neighbours, range, int64_t(size_.width) * size_.height / 4);
    // Painted pixels would look as if they were still to be filled.
    return paintGrown(neighbours, [range](const auto* pixel, const auto*) { return range.contains(pixel); });
  }

 private:
  // Brings both forms of Value to an address. For one channel that is the address of the caller's
  // parameter, which ends with the call it belongs to, while newValue_ is still read later.
  static OwnPixel<T, Channels> own(const Value& value) {
    if constexpr (Channels == 1)
      return &value;
    else
      return value;
  }

  // Goes from pointers to image to seed, and the first failure decides the result. The region is
  // not written on any of them.
  KelResult check() const {
    if (!newValue_ || !region_ || !buffer_) return kelErrNullPtr;
    // The width is passed in elements, not pixels, and widened first, so that three times a large
    // width does not overflow.
    if (const KelResult failed = checkImages(int64_t(size_.width) * Channels, size_.height, image_)) return failed;
    // The last valid seed is width - 1, height - 1. seedPixel() depends on this.
    if (seed_.x < 0 || seed_.x >= size_.width || seed_.y < 0 || seed_.y >= size_.height) return kelErrOutOfRange;
    return kelOk;
  }

  // Some pixels beyond a region are compared too. What these hold, perhaps NaN, is not to stop callers with
  // floating-point traps on.
  static auto withoutTraps() {
    // The first function gives the state to work in: the caller's with all exceptions masked for
    // floats, and unchanged for integers. The second returns the caller's state and ignores its
    // other argument, so nothing that happened during the fill is carried into it.
    return FloatingPointScope(
        [](uint32_t caller) { return std::is_floating_point_v<T> ? caller | kExceptionMasks : caller; },
        [](uint32_t caller, uint32_t) { return caller; });
  }

  // Columns count pixels while a row counts elements, hence the factor: column 5 of a colour image
  // starts at element 15.
  const Anywhere<T>* seedPixel() const { return image_[seed_.y] + int64_t(seed_.x) * Channels; }

  // Would painted pixels lie in it, too?
  bool staysIn(const Interval<T, Channels>& interval) const { return interval.contains(anywhere<const T>(newValue_)); }

  KelResult paintInterval(int neighbours, const Interval<T, Channels>& interval, int64_t capacity) const {
    // It has a name so that it lasts until the fill has returned; a temporary would end on this
    // very line.
    const auto scope = withoutTraps();
    return report(fillInterval(image_, size_, seed_, interval, newValue_, neighbours == 8, capacity, buffer_));
  }

  // Grows the region by any rule that takes a pixel and the one it is reached from. The range rule
  // ignores the second, Tolerance needs it.
  template <class Joins> KelResult paintGrown(int neighbours, const Joins& joins) const {
    const auto scope = withoutTraps();
    const int64_t pixels = int64_t(size_.width) * size_.height;
    Scratch scratch(buffer_);
    // A run for every pixel is room for the worst case, in which no two pixels of the region share
    // one. The caller's buffer has to hold these and the map behind them.
    Run* const runs = scratch.take<Run>(pixels, alignof(Run));
    uint8_t* const taken = scratch.take<uint8_t>(pixels, 1);
    // The buffer comes from the caller with any content, and a leftover byte would pass for a
    // pixel already taken.
    std::memset(taken, 0, size_t(pixels));

    RegionGrower<T, Channels, Joins> grower(image_, size_, neighbours == 8, joins, taken, runs);
    const Extent grown = grower.grow(seed_);
    // Painting has to wait until growing is over, as the rule reads the image. With both deltas 2,
    // a 12 beside a 10 joins; had the 10 already been painted 200, it would not.
    grower.paintRegion(image_, newValue_);
    return report(grown);
  }

  KelResult report(const Extent& filled) const {
    *region_ = {double(filled.area), {}, filled.rect()};
    // The new value is reported, not the one the seed had. The assignment above has cleared all
    // entries, so those beyond the last channel stay 0.
    for (int c = 0; c < Channels; ++c) region_->value[c] = double(newValue_[c]);
    return kelOk;
  }

  Rows<T> image_;
  KelSize size_;
  KelPoint seed_;
  // Tests false if the caller passed no colour.
  OwnPixel<T, Channels> newValue_;
  KelFillRegion* region_;
  void* buffer_;
};
// Channels cannot be deduced from the constructor, as Value only depends on it, so these guides
// decide: a new value passed by itself means one channel, one passed by address means three. T is
// deduced from the image and the new value alike, and the two have to agree exactly.
template <class T> Fill(T*, int, KelSize, KelPoint, T, KelFillRegion*, void*) -> Fill<T, 1>;
template <class T> Fill(T*, int, KelSize, KelPoint, const T*, KelFillRegion*, void*) -> Fill<T, 3>;

}  // namespace
}  // namespace kel::segmentation

using namespace kel::segmentation;

KelResult keliFloodFillGetSize(KelSize roiSize, int* pBufferSize) { return answerFillSize(roiSize, pBufferSize); }
// For fills that keep a map. The formula has to stay in step with what paintGrown takes from the
// buffer.
KelResult keliFloodFillGetSize_Grad(KelSize roiSize, int* pBufferSize) {
  return answerSize(roiSize, growthBytes, pBufferSize, UINT32_MAX);
}

// Here as in all functions below, the types of pImage and of the new value select the Fill, and
// the number handed to its method selects the neighbours. Only 8 stands for eight of them; the
// methods treat any other number as four.
KelResult keliFloodFill_4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint8_t newVal,
                                     KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).equal(4);
}
KelResult keliFloodFill_8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint8_t newVal,
                                     KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).equal(8);
}
// pNewVal points to three values, one for each channel. Null gives kelErrNullPtr.
KelResult keliFloodFill_4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                     const uint8_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).equal(4);
}
KelResult keliFloodFill_8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                     const uint8_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).equal(8);
}
KelResult keliFloodFill_4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint16_t newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).equal(4);
}
KelResult keliFloodFill_8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint16_t newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).equal(8);
}
KelResult keliFloodFill_4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                      const uint16_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).equal(4);
}
KelResult keliFloodFill_8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                      const uint16_t* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).equal(8);
}
// newVal is an int and the image int32_t; the guide for one channel accepts them because both are
// the same type.
KelResult keliFloodFill_4Con_32s_C1IR(int32_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, int newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).equal(4);
}
KelResult keliFloodFill_8Con_32s_C1IR(int32_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, int newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).equal(8);
}
KelResult keliFloodFill_4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).equal(4);
}
KelResult keliFloodFill_8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                      KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).equal(8);
}
KelResult keliFloodFill_4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                      const float* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).equal(4);
}
KelResult keliFloodFill_8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                      const float* pNewVal, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).equal(8);
}
// minDelta and maxDelta apply in the direction of travel. With a maxDelta of 0 a fill can go down
// a slope but not up, so two seeds in the same area may give different regions.
KelResult keliFloodFill_Grad4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint8_t newVal,
                                         uint8_t minDelta, uint8_t maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).gradient(4, minDelta, maxDelta);
}
KelResult keliFloodFill_Grad8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed, uint8_t newVal,
                                         uint8_t minDelta, uint8_t maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).gradient(8, minDelta, maxDelta);
}
// Each channel has its own pair of deltas, and a pixel joins only if all three differences are
// allowed.
KelResult keliFloodFill_Grad4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                         const uint8_t* pNewVal, const uint8_t* pMinDelta, const uint8_t* pMaxDelta,
                                         KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).gradient(4, pMinDelta, pMaxDelta);
}
KelResult keliFloodFill_Grad8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                         const uint8_t* pNewVal, const uint8_t* pMinDelta, const uint8_t* pMaxDelta,
                                         KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).gradient(8, pMinDelta, pMaxDelta);
}
KelResult keliFloodFill_Grad4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          uint16_t newVal, uint16_t minDelta, uint16_t maxDelta, KelFillRegion* pRegion,
                                          uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).gradient(4, minDelta, maxDelta);
}
KelResult keliFloodFill_Grad8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          uint16_t newVal, uint16_t minDelta, uint16_t maxDelta, KelFillRegion* pRegion,
                                          uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).gradient(8, minDelta, maxDelta);
}
KelResult keliFloodFill_Grad4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const uint16_t* pNewVal, const uint16_t* pMinDelta, const uint16_t* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).gradient(4, pMinDelta, pMaxDelta);
}
KelResult keliFloodFill_Grad8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const uint16_t* pNewVal, const uint16_t* pMinDelta, const uint16_t* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).gradient(8, pMinDelta, pMaxDelta);
}
// A negative delta gives kelErrOutOfRange, but only after pointers, image and seed have been found
// valid.
KelResult keliFloodFill_Grad4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                          float minDelta, float maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).gradient(4, minDelta, maxDelta);
}
KelResult keliFloodFill_Grad8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                          float minDelta, float maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).gradient(8, minDelta, maxDelta);
}
KelResult keliFloodFill_Grad4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const float* pNewVal, const float* pMinDelta, const float* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).gradient(4, pMinDelta, pMaxDelta);
}
KelResult keliFloodFill_Grad8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const float* pNewVal, const float* pMinDelta, const float* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).gradient(8, pMinDelta, pMaxDelta);
}
// If newVal equals the seed, this still finds the region and reports it, unlike the function with
// eight neighbours below.
KelResult keliFloodFill_Range4Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          uint8_t newVal, uint8_t minDelta, uint8_t maxDelta, KelFillRegion* pRegion,
                                          uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).range(4, minDelta, maxDelta);
}
// If newVal equals the seed, this returns kelOk without writing to pRegion, so a caller who reads
// it then finds what was there before.
KelResult keliFloodFill_Range8Con_8u_C1IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          uint8_t newVal, uint8_t minDelta, uint8_t maxDelta, KelFillRegion* pRegion,
                                          uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).range(8, minDelta, maxDelta);
}
// The three pairs of deltas span a box around the seed's colour, and a pixel has to lie within it
// in every channel.
KelResult keliFloodFill_Range4Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const uint8_t* pNewVal, const uint8_t* pMinDelta, const uint8_t* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).range(4, pMinDelta, pMaxDelta);
}
KelResult keliFloodFill_Range8Con_8u_C3IR(uint8_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                          const uint8_t* pNewVal, const uint8_t* pMinDelta, const uint8_t* pMaxDelta,
                                          KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).range(8, pMinDelta, pMaxDelta);
}
KelResult keliFloodFill_Range4Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           uint16_t newVal, uint16_t minDelta, uint16_t maxDelta,
                                           KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).range(4, minDelta, maxDelta);
}
KelResult keliFloodFill_Range8Con_16u_C1IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           uint16_t newVal, uint16_t minDelta, uint16_t maxDelta,
                                           KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).range(8, minDelta, maxDelta);
}
KelResult keliFloodFill_Range4Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           const uint16_t* pNewVal, const uint16_t* pMinDelta,
                                           const uint16_t* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).range(4, pMinDelta, pMaxDelta);
}
KelResult keliFloodFill_Range8Con_16u_C3IR(uint16_t* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           const uint16_t* pNewVal, const uint16_t* pMinDelta,
                                           const uint16_t* pMaxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).range(8, pMinDelta, pMaxDelta);
}
// Bounds of floats are not clamped: a seed of 1.5 with deltas of 0.5 and 1 accepts 1 to 2.5.
KelResult keliFloodFill_Range4Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                           float minDelta, float maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).range(4, minDelta, maxDelta);
}
KelResult keliFloodFill_Range8Con_32f_C1IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed, float newVal,
                                           float minDelta, float maxDelta, KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, newVal, pRegion, pBuffer).range(8, minDelta, maxDelta);
}
KelResult keliFloodFill_Range4Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           const float* pNewVal, const float* pMinDelta, const float* pMaxDelta,
                                           KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).range(4, pMinDelta, pMaxDelta);
}
KelResult keliFloodFill_Range8Con_32f_C3IR(float* pImage, int imageStep, KelSize roiSize, KelPoint seed,
                                           const float* pNewVal, const float* pMinDelta, const float* pMaxDelta,
                                           KelFillRegion* pRegion, uint8_t* pBuffer) {
  return Fill(pImage, imageStep, roiSize, seed, pNewVal, pRegion, pBuffer).range(8, pMinDelta, pMaxDelta);
}
