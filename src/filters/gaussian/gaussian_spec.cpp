/*
 * Works out how much memory a Gaussian filter needs and fills the record that holds its kernel. A
 * caller asks for the sizes, allocates, then initialises with the same kernel size and type; the
 * init functions get no length to check against. The 64-bit functions write a KelGaussianSpec with
 * half a kernel, while the 32-bit ones put a KelGaussianLegacySpec and all taps in front of it.
 * The kernel is aligned by address, not by offset, so a record copied to an address with another
 * remainder modulo 64 loses its kernel.
 */
#include "filters/gaussian/gaussian_spec.h"

#include <cmath>

#include "core/border.h"
#include "core/buffer_size.h"
#include "core/element_types.h"
#include "core/rows.h"
#include "core/scratch.h"
#include "core/simd.h"
#include "filters/pipeline/pipeline_sizes.h"
#include "kelcv/filters.h"

namespace kel::filters {
namespace {

// --- Checks and sizes ---

KelResult check(KelSizeL size, uint32_t kernelSize, KelDataKind type, int numChannels) {
  if (isEmpty(size)) return kelErrSize;
  // The size is unsigned, so callers choose how a negative one fails: clamped to 0 it stops here,
  // while a cast turns -3 into 4294967293, which passes and has to be caught later.
  if (kernelSize < 3 || kernelSize % 2 == 0) return kelErrBadArg;
  if (!isPixelType(type)) return kelErrDataType;
  if (numChannels != 1 && numChannels != 3) return kelErrNumChannels;
  return kelOk;
}

// Nothing uses it, but callers allocate by this number.
constexpr int kInitBufferSize = 64;

// An odd kernel stores (kernelSize + 1) / 2 floats, which take 2 * kernelSize + 2 bytes. The other
// 128 cover the header and up to 63 bytes of alignment. For size 5 that makes 12 + 128 = 140.
int64_t specSize(int64_t kernelSize) { return 2 * kernelSize + 130; }

template <class Size>
KelResult reportSpecSize(int kernelSize, KelDataKind type, int numChannels, Size* pSpecSize, Size* pInitBufferSize) {
  if (!pSpecSize || !pInitBufferSize) return kelErrNullPtr;
  if (const KelResult failed = check({1, 1}, std::max(kernelSize, 0), type, numChannels)) return failed;
  return reportSizes(specSize(kernelSize), kInitBufferSize, pSpecSize, pInitBufferSize);
}

// Room for a row of floats for each tap, which a filter keeps at a time, and for one with its surroundings.
ByteCount bufferSize(int64_t width, int64_t kernelSize, int numChannels) {
  // For 100 pixels of 3 channels, 1200 bytes round up to 1216; with 5 taps the total is 6 * 1216 +
  // 60 + 64 = 7420.
  const ByteCount row = roundUp(ByteCount(width) * numChannels * 4, 64);
  return (kernelSize + 1) * row + 12 * kernelSize + 64;
}

// What both halves of a pipeline would take. Callers of the 32-bit interface allocate by this number, so it is fixed.
ByteCount pipelineBufferSize(KelSize size, int64_t kernelSize, KelDataKind type, int numChannels) {
  const bool colour = numChannels == 3;
  const int64_t width = size.width, height = size.height, rows = std::min(kernelSize, height);
  // This counts elements, not bytes: the returns below multiply it by 4 for floats and by 2 for
  // the other types.
  const ByteCount length = roundUp((width + kernelSize) * numChannels, 8);
  int64_t stages;
  if (type == kelType32f) {
    stages = colour ? RowPipelineBufferSize_32f_C3R(kernelSize) : RowPipelineBufferSize_32f_C1R(kernelSize);
    stages += ColumnPipelineBufferSize_32f_C1R(kernelSize);
    return 4 * length * (rows + 2 * kernelSize) + 8 * (rows + kernelSize) + stages + 192;
  }
  if (type == kelType16u) {
    stages = colour ? RowPipelineBufferSize_16u_C3R(kernelSize) + ColumnPipelineBufferSize_16u_C3R(width)
                    : RowPipelineBufferSize_16u_C1R(kernelSize) + ColumnPipelineBufferSize_32f_C1R(kernelSize);
  } else {
    stages = colour ? ColumnPipelineBufferSize_16s_C3R(width) : ColumnPipelineBufferSize_16s_C1R(width);
    if (type == kelType8u)
      stages += colour ? RowPipelineBufferSize_8u16s_C3R(kernelSize) : RowPipelineBufferSize_8u16s_C1R(kernelSize);
    else
      stages += colour ? RowPipelineBufferSize_16s_C3R(kernelSize) : RowPipelineBufferSize_16s_C1R(kernelSize);
  }
  return 2 * length * (rows + 2 * kernelSize - 1) + 8 * (height + kernelSize) + stages + 192;
}

// --- Kernels ---

// The weights are promised to the bit, and so is the order in which they are made and added.
void fillKernel(int kernelSize, float sigma, float* kernel) {
  const int radius = kernelSize / 2;
  const float scale = 1 / (sigma * sigma);
  float sum = 0;
  for (int k = 0; k < radius; ++k) {
    const float x = float(radius - k);
    // Half the square is exact up to a radius of 64.
    const bool rounded = radius > 64 && k < radius / 8 * 8;
    // Both groupings are equal in algebra but can round differently, so they must not be merged.
    // With a radius of 70, weights 0 to 63 take the first and 64 to 69 the second.
    const float weight = std::exp(rounded ? -x * scale * (x * 0.5f) : x * x * -0.5f * scale);
    kernel[k] = weight;
    sum += weight + weight;
  }
  // The centre is e^0 and is added last; the outer weights were counted twice, once for each half.
  // For size 5 and sigma 1, the weights 0.1353, 0.6065 and 1 sum to 2.4837 and become 0.0545,
  // 0.2442 and 0.4026.
  kernel[radius] = 1;
  const float reciprocal = 1 / (sum + 1);
  for (int k = 0; k <= radius; ++k) kernel[k] *= reciprocal;
}

void storeHeader(int kernelSize, KelDataKind type, KelGaussianSpec* pSpec) {
  // Loaded before it is changed, so that the field not set here keeps the bytes it had.
  auto spec = load<KelGaussianSpec>(pSpec);
  spec.kernelSize = kernelSize;
  spec.alignment = 64;
  spec.dataType = type;
  spec.zero = 0;
  store(pSpec, spec);
}

// All taps: floats four times each, integers as fractions.
void storeTaps(const float* kernel, const KelGaussianLegacySpec& header, uint8_t* pSpec) {
  const int last = header.kernelSize - 1;
  uint8_t* taps = Scratch(pSpec + sizeof header).take<uint8_t>(0, 16);
  for (int k = 0; k <= last; ++k) {
    // Mirrors the stored half: five taps read weights 0, 1, 2, 1, 0.
    const float weight = kernel[std::min(k, last - k)];
    if (header.dataType == kelType32f) {
      store(taps + 16 * int64_t(k), spread(weight));
    } else {
      // Rounds to nearest, tap by tap, without evening out the total: at 12 bits, size 5 and sigma
      // 1 give 223, 1000, 1649, 1000, 223, which add up to 4095 rather than 4096.
      const int tap = int(double(weight * float(1 << header.fractionBits)) + 0.5);
      // At 15 bits a weight of 1 becomes 32768, which fits an unsigned tap but not a signed one.
      store(taps + 2 * int64_t(k), uint16_t(header.dataType == kelType16u ? tap : std::min(tap, INT16_MAX)));
    }
  }
}

}  // namespace
}  // namespace kel::filters

using namespace kel;
using namespace kel::filters;

KelResult keliFilterGaussianGetSpecSize_L(int kernelSize, KelDataKind dataType, int numChannels, int64_t* pSpecSize,
                                          int64_t* pInitBufferSize) {
  return reportSpecSize(kernelSize, dataType, numChannels, pSpecSize, pInitBufferSize);
}
KelResult keliFilterGaussianGetSpecSize(int kernelSize, KelDataKind dataType, int numChannels, int* pSpecSize,
                                        int* pInitBufferSize) {
  return reportSpecSize(kernelSize, dataType, numChannels, pSpecSize, pInitBufferSize);
}

KelResult keliFilterGaussianGetBufferSize_L(KelSizeL roiSize, int kernelSize, KelDataKind dataType,
                                            KelBorderKind borderType, int numChannels, int64_t* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (const KelResult failed = check(roiSize, std::max(kernelSize, 0), dataType, numChannels)) return failed;
  if (!isFilterBorder(withoutUnusedKind(borderType))) return kelErrBorder;
  return reportSize(bufferSize(roiSize.width, kernelSize, numChannels), pBufferSize);
}
KelResult keliFilterGaussianGetBufferSize(KelSize roiSize, int kernelSize, KelDataKind dataType, int numChannels,
                                          int* pSpecSize, int* pBufferSize) {
  if (!pSpecSize || !pBufferSize) return kelErrNullPtr;
  const KelSizeL size = widen(roiSize);
  if (const KelResult failed = check(size, uint32_t(kernelSize), dataType, numChannels)) return failed;
  if (kernelSize < 0) return kelErrBadArg;
  // For 5 taps on 8-bit data, 76 bytes in front plus 140 make 216.
  const int64_t specBytes = gaussianSpecOffset(kernelSize, dataType) + specSize(kernelSize);
  const ByteCount bytes = std::max(pipelineBufferSize(roiSize, kernelSize, dataType, numChannels),
                                   bufferSize(size.width, kernelSize, numChannels));
  return reportSizes(specBytes, bytes, pSpecSize, pBufferSize);
}

KelResult keliFilterGaussianInit_L(KelSizeL roiSize, int kernelSize, float sigma, KelBorderKind borderType,
                                   KelDataKind dataType, int numChannels, KelGaussianSpec* pSpec,
                                   uint8_t* pInitBuffer) {
  if (!pSpec || !pInitBuffer) return kelErrNullPtr;
  if (const KelResult failed = check(roiSize, std::max(kernelSize, 0), dataType, numChannels)) return failed;
  if (sigma <= 0) return kelErrBadArg;
  // The border and the image size are checked, but the record keeps neither.
  if (!isFilterBorder(withoutUnusedKind(borderType))) return kelErrBorder;
  fillKernel(kernelSize, sigma, gaussianKernel(pSpec));
  storeHeader(kernelSize, dataType, pSpec);
  return kelOk;
}
KelResult keliFilterGaussianInit(KelSize roiSize, int kernelSize, float sigma, KelBorderKind borderType,
                                 KelDataKind dataType, int numChannels, uint8_t* pSpec, uint8_t* pBuffer) {
  if (!pSpec || !pBuffer) return kelErrNullPtr;
  const KelSizeL size = widen(roiSize);
  if (const KelResult failed = check(size, uint32_t(kernelSize), dataType, numChannels)) return failed;
  // Negated so that NaN is refused too.
  if (!(sigma > 0)) return kelErrBadArg;
  if (!isFilterBorder(borderType)) return kelErrBorder;
  // Odd negative sizes get this far, and must stop before the offset and the kernel are worked out
  // from them.
  if (kernelSize < 0) return kelErrBadArg;

  const int fractionBits = dataType == kelType32f ? 0 : dataType == kelType8u ? 12 : 15;
  const KelGaussianLegacySpec header{kernelSize, sizeof header, dataType, borderType, fractionBits};
  auto* const spec = reinterpret_cast<KelGaussianSpec*>(pSpec + gaussianSpecOffset(kernelSize, dataType));
  // Has to come before storeTaps, which reads these weights.
  fillKernel(kernelSize, sigma, gaussianKernel(spec));
  store(pSpec, header);
  storeTaps(gaussianKernel(spec), header, pSpec);
  storeHeader(kernelSize, dataType, spec);  // last: at some addresses, the last tap reaches into it
  return kelOk;
}
