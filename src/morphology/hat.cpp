// What an opening takes away (top-hat) and what a closing adds (black-hat).
#include "morphology/difference.h"
#include "morphology/exports.h"
#include "morphology/mask_pair.h"
#include "morphology/open_close.h"

namespace kel::morphology {
namespace {

template <class Size> constexpr bool isLarge = std::is_same_v<Size, KelSizeL>;

template <class T, int Channels, Op first, class Size, class Spec>
KelResult hat(Rows<const T> source, Rows<T> destination, Size size, KelBorderKind border, const T* value,
              const Spec* spec, uint8_t* buffer) {
  if (isLarge<Size> && (size.height >= INT32_MAX || size.width >= INT32_MAX)) return kelErrSizeTooLarge;
  // The opened or closed image is left in the destination, and the source is needed again
  // afterwards. Apart from the size limit, the arguments are checked in this call, so the record
  // is read only after it.
  if (const KelResult failed =
          openOrClose<T, Channels, first, true>(source, destination, size, border, value, spec, buffer)) {
    return failed;
  }
  // Results are negative where a border or a mode lets the two steps look at different pixels.
  bool raises = std::is_same_v<T, float>;
  // With 64-bit sizes the record decides for signed pixels, and unsigned ones never ask for it.
  // With 32-bit sizes only floats do.
  if (isLarge<Size>) raises = std::is_signed_v<T> && !load<MaskPair<void>>(spec).keepsNegative;
  const Rows<const T> found = destination;
  const int64_t width = int64_t(size.width) * Channels;
  // The order keeps ordinary results positive: a source of 9 opened to 4 gives 5, and a source of
  // 4 closed to 9 gives 5 as well. The destination is read and overwritten in the same pass.
  if (first == Op::Erode)
    writeDifference<T>(source, found, destination, width, size.height, raises);
  else
    writeDifference<T>(found, source, destination, width, size.height, raises);
  return kelOk;
}

template <Op first, class Size, class Spec>
KelResult hatOfBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, Size size, KelBorderKind border,
                    const uint8_t* value, const Spec* spec, uint8_t* buffer) {
  if (isLarge<Size> && (size.height >= INT32_MAX || size.width >= INT32_MAX)) return kelErrSizeTooLarge;
  if (const KelResult failed = openOrCloseBits<first, true>(source, destination, size, border, value, spec, buffer)) {
    return failed;
  }
  for (int64_t y = 0; y < size.height; ++y) {
    // For bits there is nothing below 0: where the subtrahend alone is set, the result is simply
    // 0.
    mergeBits(source[y], destination[y], size.width,
              [](auto found, auto original) { return first == Op::Erode ? original & ~found : found & ~original; });
  }
  return kelOk;
}

}  // namespace
}  // namespace kel::morphology

using namespace kel::morphology;

// The step that comes first names the operation: eroding first is an opening and makes the
// top-hat, dilating first is a closing and makes the black-hat.
EXPORT_FOR_PIXELS(MorphTophat, KelMorphAdvSpec, hat, Op::Erode)
EXPORT_FOR_PIXELS(MorphBlackhat, KelMorphAdvSpec, hat, Op::Dilate)
EXPORT_FOR_BITS(MorphTophat, KelMorphAdvSpec, KelMorphAdvSpecL, hatOfBits, Op::Erode)
EXPORT_FOR_BITS(MorphBlackhat, KelMorphAdvSpec, KelMorphAdvSpecL, hatOfBits, Op::Dilate)
