/*
 * Computes how much memory a separable filter needs and fills the record that describes its
 * kernels. A caller asks for the size of the record, allocates it and initialises it with 16-bit
 * or float kernels; the size of the working buffer is asked for separately, as it also depends on
 * the image. The record and copies of both kernels form one block, whose pointers lead into
 * itself. The filters read the kernels, their sizes and the divisor from there, so the layout and
 * the sizes computed here must agree with what they take.
 */
#include "filters/separable/separable_spec.h"

#include <cstring>
#include <type_traits>

#include "core/buffer_size.h"
#include "core/element_types.h"
#include "core/rows.h"
#include "core/simd.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

bool isKernelType(KelDataKind type) { return type == kelType16s || type == kelType32f; }
// Every type but kelType16s counts as 4 bytes, so callers check isKernelType() first.
int64_t tapSize(KelDataKind kernelType) { return kernelType == kelType16s ? 2 : 4; }

KelResult specSize(KelSize kernelSize, KelDataKind kernelType, int numChannels, int* pSpecSize) {
  if (isEmpty(kernelSize)) return kelErrSize;
  if (!pSpecSize) return kelErrNullPtr;
  if (!isKernelType(kernelType)) return kelErrDataType;
  if (!isChannelCount(numChannels)) return kelErrNumChannels;
  // Added in 64 bits, because the sum of two large ints could overflow.
  const int64_t taps = int64_t(kernelSize.width) + kernelSize.height;
  static_assert(sizeof(KelSeparableSpec) <= 127);
  // The 127 bytes cover the record itself, as asserted above, and the taps follow it. Kernels of 5
  // and 5 shorts need 10 * 2 + 127 = 147 bytes.
  return reportSize(taps * tapSize(kernelType) + 127, pSpecSize);
}

// Room for a row of floats for each tap of the column, which a filter keeps at a time, and for the ends of a row.
KelResult bufferSize(KelSizeL roiSize, KelSize kernelSize, KelDataKind dataType, KelDataKind kernelType,
                     int numChannels, int64_t* pBufferSize) {
  if (isEmpty(roiSize) || isEmpty(kernelSize)) return kelErrSize;
  if (!pBufferSize) return kelErrNullPtr;
  // The type of the pixels is checked but doesn't affect the size, since the rows are counted as
  // floats in any case.
  if (!isPixelType(dataType)) return kelErrDataType;
  if (!isKernelType(kernelType)) return kelErrDataType;
  if (!isChannelCount(numChannels)) return kelErrNumChannels;

  const ByteCount kernelWidth = uint32_t(kernelSize.width), kernelHeight = uint32_t(kernelSize.height);
  // The second term is the ring of rows, and matches the room that takeRing() gives each of them.
  // The 1 can be subtracted because an empty kernel was refused above.
  const ByteCount floats =
      kernelWidth * uint64_t(tapSize(kernelType)) + (uint64_t(roiSize.width) + kernelWidth - 1) * kernelHeight;
  // For 100 pixels, 3 channels and 5 x 5 taps of 16 bits, `floats` is 10 + 104 * 5 = 530, and the
  // result 1280 + 40 + 6360 = 7680 bytes. The 8 bytes for each tap of the column hold it as
  // floats, or twice as shorts.
  const ByteCount bytes = kernelWidth * 256 + kernelHeight * 8 + floats * 4 * uint32_t(numChannels);
  return reportSize(bytes, pBufferSize);
}

// Kernels and the record may lie at any address.
template <class Tap>
KelResult initialise(const Tap* rowKernel, const Tap* columnKernel, KelSize size, KelSeparableSpec spec,
                     KelSeparableSpec* pSpec) {
  // The taps are copied right behind the record, first the row's and then the column's, so the
  // caller may release its own kernels. The stored pointers are absolute: a record copied
  // elsewhere would still refer to the old block.
  auto* const row = reinterpret_cast<Tap*>(reinterpret_cast<char*>(pSpec) + sizeof(KelSeparableSpec));
  Tap* const column = row + size.width;
  spec.kernelWidth = size.width;
  spec.kernelHeight = size.height;
  if constexpr (std::is_same_v<Tap, float>) {
    spec.rowKernel32f = row;
    spec.columnKernel32f = column;
  } else {
    spec.rowKernel16s = row;
    spec.columnKernel16s = column;
  }
  std::memcpy(row, rowKernel, size_t(size.width) * sizeof(Tap));
  std::memcpy(column, columnKernel, size_t(size.height) * sizeof(Tap));
  // `spec` is a local copy that is complete by now, and store() writes it without asking for
  // alignment.
  store(pSpec, spec);
  return kelOk;
}

KelResult initialise(const int16_t* rowKernel, const int16_t* columnKernel, KelSize kernelSize, int divisor,
                     int scaleFactor, KelDataKind dataType, int numChannels, KelSeparableSpec* pSpec) {
  if (!rowKernel || !pSpec || !columnKernel) return kelErrNullPtr;
  if (isEmpty(kernelSize)) return kelErrSize;
  if (dataType != kelType16s && dataType != kelType8u) return kelErrDataType;
  if (!isChannelCount(numChannels)) return kelErrNumChannels;
  // The filters compute 1 / divisor and don't check it again.
  if (divisor == 0) return kelErrDivisorZero;
  // Zeroes all fields, so the pointers for float kernels stay null and the filters can tell which
  // kind was given.
  KelSeparableSpec spec{};
  spec.divisor = divisor;
  spec.scaleFactor = scaleFactor;
  spec.numChannels = numChannels;
  return initialise(rowKernel, columnKernel, kernelSize, spec, pSpec);
}

KelResult initialise(const float* rowKernel, const float* columnKernel, KelSize kernelSize, KelDataKind dataType,
                     int numChannels, KelSeparableSpec* pSpec) {
  if (!rowKernel || !pSpec || !columnKernel) return kelErrNullPtr;
  if (isEmpty(kernelSize)) return kelErrSize;
  if (dataType != kelType8u && dataType != kelType16u && dataType != kelType32f) return kelErrDataType;
  if (!isChannelCount(numChannels)) return kelErrNumChannels;
  KelSeparableSpec spec{};
  spec.isFloat = 1;
  // Float kernels carry their own scale. A divisor of 1 lets the filters treat both kinds of spec
  // alike.
  spec.divisor = 1;
  spec.numChannels = numChannels;
  return initialise(rowKernel, columnKernel, kernelSize, spec, pSpec);
}

}  // namespace
}  // namespace kel::filters

using namespace kel;
using namespace kel::filters;

KelResult keliFilterSeparableGetSpecSize(KelSize kernelSize, KelDataKind kernelType, int numChannels, int* pSpecSize) {
  // Asked before the size here, so a null pointer together with an empty kernel gives
  // kelErrNullPtr, while the variant with 64-bit sizes gives kelErrSize.
  if (!pSpecSize) return kelErrNullPtr;
  return specSize(kernelSize, kernelType, numChannels, pSpecSize);
}
KelResult keliFilterSeparableGetSpecSize_L(KelSize kernelSize, KelDataKind kernelType, int numChannels,
                                           int* pSpecSize) {
  return specSize(kernelSize, kernelType, numChannels, pSpecSize);
}

KelResult keliFilterSeparableGetBufferSize(KelSize roiSize, KelSize kernelSize, KelDataKind dataType,
                                           KelDataKind kernelType, int numChannels, int* pBufferSize) {
  // bufferSize() gets the address of a local and could not notice that the caller's pointer is
  // null.
  if (!pBufferSize) return kelErrNullPtr;
  int64_t bytes;
  if (const KelResult failed = bufferSize(widen(roiSize), kernelSize, dataType, kernelType, numChannels, &bytes))
    return failed;
  // The size was computed in 64 bits and is reported a second time, now as an int.
  return reportSize(bytes, pBufferSize);
}
KelResult keliFilterSeparableGetBufferSize_L(KelSizeL roiSize, KelSize kernelSize, KelDataKind dataType,
                                             KelDataKind kernelType, int numChannels, int64_t* pBufferSize) {
  return bufferSize(roiSize, kernelSize, dataType, kernelType, numChannels, pBufferSize);
}

// Both variants take the same arguments, as kernel sizes are ints in either interface.
KelResult keliFilterSeparableInit_16s(const int16_t* pRowKernel, const int16_t* pColumnKernel, KelSize kernelSize,
                                      int divisor, int scaleFactor, KelDataKind dataType, int numChannels,
                                      KelSeparableSpec* pSpec) {
  return initialise(pRowKernel, pColumnKernel, kernelSize, divisor, scaleFactor, dataType, numChannels, pSpec);
}
KelResult keliFilterSeparableInit_16s_L(const int16_t* pRowKernel, const int16_t* pColumnKernel, KelSize kernelSize,
                                        int divisor, int scaleFactor, KelDataKind dataType, int numChannels,
                                        KelSeparableSpec* pSpec) {
  return initialise(pRowKernel, pColumnKernel, kernelSize, divisor, scaleFactor, dataType, numChannels, pSpec);
}
KelResult keliFilterSeparableInit_32f(const float* pRowKernel, const float* pColumnKernel, KelSize kernelSize,
                                      KelDataKind dataType, int numChannels, KelSeparableSpec* pSpec) {
  return initialise(pRowKernel, pColumnKernel, kernelSize, dataType, numChannels, pSpec);
}
KelResult keliFilterSeparableInit_32f_L(const float* pRowKernel, const float* pColumnKernel, KelSize kernelSize,
                                        KelDataKind dataType, int numChannels, KelSeparableSpec* pSpec) {
  return initialise(pRowKernel, pColumnKernel, kernelSize, dataType, numChannels, pSpec);
}
