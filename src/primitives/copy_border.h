// Copies a region into a larger image and makes the pixels around it.
//
//   replicate  a a | a b c | c c      mirror  c b | a b c | b a      constant  v v | a b c | v v
//
// The source's first pixel lands at row `top`, column `left` of the destination, whose size says how
// wide the border is on the other two sides; it may be wider than the source. Where source and
// destination pointers are equal, the region already lies in the destination: the pointer is that of
// the region's first pixel, and only the border is written. 16-bit entries serve signed pixels too.
//
// All entries of both interfaces are one template over pixel type, channels and size type. Steps, which must be 1 at
// least, are checked before sizes, and the value last.
#pragma once

#include <type_traits>

#include "kelcv/types.h"

namespace kel {

// Holds no state: a set of static functions chosen by pixel type, channels and size type. Sizes,
// top and left count pixels, not elements. Length follows the width member of Size, so steps and
// offsets have the same type as the sizes they come with.
template <class T, int Channels, class Size> struct BorderCopy {
  using Length = decltype(Size::width);
  using Value = std::conditional_t<Channels == 1, T, const T*>;  // one value, or one for each channel

  // The right and lower borders get what remains: with a source 3 wide, a destination 7 wide and
  // left 2, 7 - 3 - 2 = 2 columns lie on the right. If the pointers are equal, srcStep is ignored
  // and dstStep serves both.
  static KelResult replicate(const T* src, Length srcStep, Size srcSize, T* dst, Length dstStep, Size dstSize,
                             Length top, Length left);
  // The edge pixel itself is not repeated: the column just left of the source shows source column
  // 1, the next one column 2. Checks and result codes are those of replicate.
  static KelResult mirror(const T* src, Length srcStep, Size srcSize, T* dst, Length dstStep, Size dstSize, Length top,
                          Length left);
  // With several channels, `value` must point to as many elements as there are channels; null
  // gives kelErrNullPtr, though only after all other checks have passed.
  static KelResult constant(const T* src, Length srcStep, Size srcSize, T* dst, Length dstStep, Size dstSize,
                            Length top, Length left, Value value);

  // `srcDst` is the first pixel of the region, not of the image. With top 1 and left 2, writing
  // reaches one row above it and two pixels to its left, so that memory must belong to the image.
  static KelResult replicateInPlace(T* srcDst, Length step, Size srcSize, Size dstSize, Length top, Length left);
  // Takes its arguments in the order of replicateInPlace; dstSize is again the size of the whole
  // image, borders included.
  static KelResult mirrorInPlace(T* srcDst, Length step, Size srcSize, Size dstSize, Length top, Length left);
};

// --- 32-bit sizes and steps ---

inline constexpr auto& CopyReplicateBorder_8u_C1R = BorderCopy<uint8_t, 1, KelSize>::replicate;
// References to the static members: calling one is calling the member itself. The type and channel
// parts of a name must agree with the template arguments, for nothing checks that they do.
inline constexpr auto& CopyReplicateBorder_8u_C3R = BorderCopy<uint8_t, 3, KelSize>::replicate;
// All four channels are copied alike; none is left out as in the AC4 conversions.
inline constexpr auto& CopyReplicateBorder_8u_C4R = BorderCopy<uint8_t, 4, KelSize>::replicate;
// Callers with signed pixels have to cast their pointers, as int16_t* does not convert to
// uint16_t* by itself.
inline constexpr auto& CopyReplicateBorder_16u_C1R = BorderCopy<uint16_t, 1, KelSize>::replicate;
inline constexpr auto& CopyReplicateBorder_16u_C3R = BorderCopy<uint16_t, 3, KelSize>::replicate;
inline constexpr auto& CopyReplicateBorder_16u_C4R = BorderCopy<uint16_t, 4, KelSize>::replicate;
// Floats are handed on as bytes, so this form and 8u_C4R both ask for pixels of 4 bytes.
inline constexpr auto& CopyReplicateBorder_32f_C1R = BorderCopy<float, 1, KelSize>::replicate;
inline constexpr auto& CopyReplicateBorder_32f_C3R = BorderCopy<float, 3, KelSize>::replicate;
// The largest pixel of the set, 16 bytes.
inline constexpr auto& CopyReplicateBorder_32f_C4R = BorderCopy<float, 4, KelSize>::replicate;
// The in-place forms take one pointer and one step, so their parameter list differs from that of
// the forms above, and one can't stand in for the other without changing the call.
inline constexpr auto& CopyReplicateBorder_8u_C1IR = BorderCopy<uint8_t, 1, KelSize>::replicateInPlace;
// A left of 2 means 6 elements before the pointer here, and 8 in the four-channel form.
inline constexpr auto& CopyReplicateBorder_8u_C3IR = BorderCopy<uint8_t, 3, KelSize>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_8u_C4IR = BorderCopy<uint8_t, 4, KelSize>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_16u_C1IR = BorderCopy<uint16_t, 1, KelSize>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_16u_C3IR = BorderCopy<uint16_t, 3, KelSize>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_16u_C4IR = BorderCopy<uint16_t, 4, KelSize>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_32f_C1IR = BorderCopy<float, 1, KelSize>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_32f_C3IR = BorderCopy<float, 3, KelSize>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_32f_C4IR = BorderCopy<float, 4, KelSize>::replicateInPlace;
// Same parameters as the replicating forms; only the border kind passed on differs, so callers can
// switch between the two by name alone.
inline constexpr auto& CopyMirrorBorder_8u_C1R = BorderCopy<uint8_t, 1, KelSize>::mirror;
inline constexpr auto& CopyMirrorBorder_8u_C3R = BorderCopy<uint8_t, 3, KelSize>::mirror;
inline constexpr auto& CopyMirrorBorder_8u_C4R = BorderCopy<uint8_t, 4, KelSize>::mirror;
inline constexpr auto& CopyMirrorBorder_16u_C1R = BorderCopy<uint16_t, 1, KelSize>::mirror;
inline constexpr auto& CopyMirrorBorder_16u_C3R = BorderCopy<uint16_t, 3, KelSize>::mirror;
inline constexpr auto& CopyMirrorBorder_16u_C4R = BorderCopy<uint16_t, 4, KelSize>::mirror;
inline constexpr auto& CopyMirrorBorder_32f_C1R = BorderCopy<float, 1, KelSize>::mirror;
inline constexpr auto& CopyMirrorBorder_32f_C3R = BorderCopy<float, 3, KelSize>::mirror;
inline constexpr auto& CopyMirrorBorder_32f_C4R = BorderCopy<float, 4, KelSize>::mirror;
// As in the replicating in-place forms, the region is only read, and the mirrored border is made
// from it.
inline constexpr auto& CopyMirrorBorder_8u_C1IR = BorderCopy<uint8_t, 1, KelSize>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_8u_C3IR = BorderCopy<uint8_t, 3, KelSize>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_8u_C4IR = BorderCopy<uint8_t, 4, KelSize>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_16u_C1IR = BorderCopy<uint16_t, 1, KelSize>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_16u_C3IR = BorderCopy<uint16_t, 3, KelSize>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_16u_C4IR = BorderCopy<uint16_t, 4, KelSize>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_32f_C1IR = BorderCopy<float, 1, KelSize>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_32f_C3IR = BorderCopy<float, 3, KelSize>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_32f_C4IR = BorderCopy<float, 4, KelSize>::mirrorInPlace;
// One channel takes the value itself as the last argument.
inline constexpr auto& CopyConstBorder_8u_C1R = BorderCopy<uint8_t, 1, KelSize>::constant;
// From here on three- and four-channel forms take a pointer. A literal 0 still compiles, as a null
// pointer, and the call then returns kelErrNullPtr instead of making a black border.
inline constexpr auto& CopyConstBorder_8u_C3R = BorderCopy<uint8_t, 3, KelSize>::constant;
inline constexpr auto& CopyConstBorder_8u_C4R = BorderCopy<uint8_t, 4, KelSize>::constant;
// The constant border has no in-place names, in either interface.
inline constexpr auto& CopyConstBorder_16u_C1R = BorderCopy<uint16_t, 1, KelSize>::constant;
inline constexpr auto& CopyConstBorder_16u_C3R = BorderCopy<uint16_t, 3, KelSize>::constant;
inline constexpr auto& CopyConstBorder_16u_C4R = BorderCopy<uint16_t, 4, KelSize>::constant;
// The value is a float, so an integer argument is converted to it.
inline constexpr auto& CopyConstBorder_32f_C1R = BorderCopy<float, 1, KelSize>::constant;
inline constexpr auto& CopyConstBorder_32f_C3R = BorderCopy<float, 3, KelSize>::constant;
inline constexpr auto& CopyConstBorder_32f_C4R = BorderCopy<float, 4, KelSize>::constant;

// --- 64-bit sizes and steps ---

inline constexpr auto& CopyReplicateBorder_8u_C1R_L = BorderCopy<uint8_t, 1, KelSizeL>::replicate;
// Each name above has its counterpart here with _L at the end. The 32-bit forms widen their sizes
// before the work, so results and checks are the same.
inline constexpr auto& CopyReplicateBorder_8u_C3R_L = BorderCopy<uint8_t, 3, KelSizeL>::replicate;
inline constexpr auto& CopyReplicateBorder_8u_C4R_L = BorderCopy<uint8_t, 4, KelSizeL>::replicate;
inline constexpr auto& CopyReplicateBorder_16u_C1R_L = BorderCopy<uint16_t, 1, KelSizeL>::replicate;
inline constexpr auto& CopyReplicateBorder_16u_C3R_L = BorderCopy<uint16_t, 3, KelSizeL>::replicate;
inline constexpr auto& CopyReplicateBorder_16u_C4R_L = BorderCopy<uint16_t, 4, KelSizeL>::replicate;
inline constexpr auto& CopyReplicateBorder_32f_C1R_L = BorderCopy<float, 1, KelSizeL>::replicate;
inline constexpr auto& CopyReplicateBorder_32f_C3R_L = BorderCopy<float, 3, KelSizeL>::replicate;
inline constexpr auto& CopyReplicateBorder_32f_C4R_L = BorderCopy<float, 4, KelSizeL>::replicate;
// The single step is 64 bits wide too, like top and left.
inline constexpr auto& CopyReplicateBorder_8u_C1IR_L = BorderCopy<uint8_t, 1, KelSizeL>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_8u_C3IR_L = BorderCopy<uint8_t, 3, KelSizeL>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_8u_C4IR_L = BorderCopy<uint8_t, 4, KelSizeL>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_16u_C1IR_L = BorderCopy<uint16_t, 1, KelSizeL>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_16u_C3IR_L = BorderCopy<uint16_t, 3, KelSizeL>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_16u_C4IR_L = BorderCopy<uint16_t, 4, KelSizeL>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_32f_C1IR_L = BorderCopy<float, 1, KelSizeL>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_32f_C3IR_L = BorderCopy<float, 3, KelSizeL>::replicateInPlace;
inline constexpr auto& CopyReplicateBorder_32f_C4IR_L = BorderCopy<float, 4, KelSizeL>::replicateInPlace;
// KelSizeL is a type of its own, so these are separate instances, which copy_border.cpp lists
// apart from the 32-bit ones.
inline constexpr auto& CopyMirrorBorder_8u_C1R_L = BorderCopy<uint8_t, 1, KelSizeL>::mirror;
inline constexpr auto& CopyMirrorBorder_8u_C3R_L = BorderCopy<uint8_t, 3, KelSizeL>::mirror;
inline constexpr auto& CopyMirrorBorder_8u_C4R_L = BorderCopy<uint8_t, 4, KelSizeL>::mirror;
inline constexpr auto& CopyMirrorBorder_16u_C1R_L = BorderCopy<uint16_t, 1, KelSizeL>::mirror;
inline constexpr auto& CopyMirrorBorder_16u_C3R_L = BorderCopy<uint16_t, 3, KelSizeL>::mirror;
inline constexpr auto& CopyMirrorBorder_16u_C4R_L = BorderCopy<uint16_t, 4, KelSizeL>::mirror;
inline constexpr auto& CopyMirrorBorder_32f_C1R_L = BorderCopy<float, 1, KelSizeL>::mirror;
inline constexpr auto& CopyMirrorBorder_32f_C3R_L = BorderCopy<float, 3, KelSizeL>::mirror;
inline constexpr auto& CopyMirrorBorder_32f_C4R_L = BorderCopy<float, 4, KelSizeL>::mirror;
// The pointer is again that of the region's first pixel, while top and left tell how far the image
// extends before it.
inline constexpr auto& CopyMirrorBorder_8u_C1IR_L = BorderCopy<uint8_t, 1, KelSizeL>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_8u_C3IR_L = BorderCopy<uint8_t, 3, KelSizeL>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_8u_C4IR_L = BorderCopy<uint8_t, 4, KelSizeL>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_16u_C1IR_L = BorderCopy<uint16_t, 1, KelSizeL>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_16u_C3IR_L = BorderCopy<uint16_t, 3, KelSizeL>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_16u_C4IR_L = BorderCopy<uint16_t, 4, KelSizeL>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_32f_C1IR_L = BorderCopy<float, 1, KelSizeL>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_32f_C3IR_L = BorderCopy<float, 3, KelSizeL>::mirrorInPlace;
inline constexpr auto& CopyMirrorBorder_32f_C4IR_L = BorderCopy<float, 4, KelSizeL>::mirrorInPlace;
// The type of the value depends on pixel type and channels, not on the size type, so it is passed
// as in the 32-bit forms.
inline constexpr auto& CopyConstBorder_8u_C1R_L = BorderCopy<uint8_t, 1, KelSizeL>::constant;
inline constexpr auto& CopyConstBorder_8u_C3R_L = BorderCopy<uint8_t, 3, KelSizeL>::constant;
inline constexpr auto& CopyConstBorder_8u_C4R_L = BorderCopy<uint8_t, 4, KelSizeL>::constant;
inline constexpr auto& CopyConstBorder_16u_C1R_L = BorderCopy<uint16_t, 1, KelSizeL>::constant;
inline constexpr auto& CopyConstBorder_16u_C3R_L = BorderCopy<uint16_t, 3, KelSizeL>::constant;
inline constexpr auto& CopyConstBorder_16u_C4R_L = BorderCopy<uint16_t, 4, KelSizeL>::constant;
inline constexpr auto& CopyConstBorder_32f_C1R_L = BorderCopy<float, 1, KelSizeL>::constant;
inline constexpr auto& CopyConstBorder_32f_C3R_L = BorderCopy<float, 3, KelSizeL>::constant;
// Expects four floats behind the pointer, the fourth channel's included.
inline constexpr auto& CopyConstBorder_32f_C4R_L = BorderCopy<float, 4, KelSizeL>::constant;

}  // namespace kel
