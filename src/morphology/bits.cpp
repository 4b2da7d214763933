#include "morphology/bits.h"

#include <algorithm>
#include <cstring>

#include "core/scratch.h"
#include "core/simd.h"

namespace kel {

// --- The record ---

namespace {

template <class Spec> constexpr int kHeadSize = 0;  // the mask begins so many bytes after the record
template <> constexpr int kHeadSize<KelMorphBitSpec> = 144;
template <> constexpr int kHeadSize<KelMorphBitSpecL> = 160;

int64_t planeSize(KelSizeL mask) { return roundUp(mask.width * mask.height, 16); }
template <class Spec> int64_t recordSize(KelSizeL mask) { return kHeadSize<Spec> + 3 * planeSize(mask); }

}  // namespace

template <class Spec>
void MorphBitSpecInit(int64_t roiWidth, const uint8_t* mask, KelSizeL maskSize, KelPoint anchor, Spec* out) {
  const int64_t count = maskSize.width * maskSize.height, plane = planeSize(maskSize);
  uint8_t* const copy = reinterpret_cast<uint8_t*>(out) + kHeadSize<Spec>;
  Spec spec{};
  spec.maskCopy = copy;
  spec.maskSize = {decltype(spec.maskSize.width)(maskSize.width), decltype(spec.maskSize.height)(maskSize.height)};
  spec.reserved5 = 1;
  spec.roiWidth = decltype(spec.roiWidth)(roiWidth);
  spec.reserved6 = -1;

  std::memcpy(copy, mask, size_t(count));
  if (std::all_of(mask, mask + count, [](uint8_t member) { return member == 0; })) {
    spec.reserved2 = copy;
    spec.mode = 3;
  } else {
    spec.complementPlane = copy + plane;
    spec.memberPlane = copy + 2 * plane;
    spec.anchor = anchor;
    spec.rightExtent = int32_t(maskSize.width - 1 - anchor.x);
    spec.bottomExtent = int32_t(maskSize.height - 1 - anchor.y);
    spec.rowPitch = decltype(spec.rowPitch)(roundUp(roiWidth, 16));
    for (int64_t i = 0; i < count; ++i) {
      spec.complementPlane[i] = mask[i] ? 0 : 255;
      spec.memberPlane[i] = mask[i] ? 255 : 0;
    }
  }
  std::memcpy(static_cast<void*>(out), &spec, sizeof spec);
}
template void MorphBitSpecInit(int64_t, const uint8_t*, KelSizeL, KelPoint, KelMorphBitSpec*);
template void MorphBitSpecInit(int64_t, const uint8_t*, KelSizeL, KelPoint, KelMorphBitSpecL*);

template <class Spec> BitMask::BitMask(const Spec* p) {
  const Spec spec = load<Spec>(p);
  members = spec.memberPlane;
  size = {spec.maskSize.width, spec.maskSize.height};
  anchor = spec.anchor;
  copies = spec.mode == 3;
}
template BitMask::BitMask(const KelMorphBitSpec*);
template BitMask::BitMask(const KelMorphBitSpecL*);

// --- Sizes ---

namespace {

// Far more than morphBits needs, but callers may count on the sizes that they were told.
int64_t workSize(int64_t width, KelSizeL mask) { return roundUp(4 * (width + mask.width), 16) * 2 * mask.height + 16; }

// The second of the two numbers of which the larger one is reported. It decides for small images only, and it has
// always wrapped for large masks: there the first one counts.
int32_t smallWorkSize(int64_t roiWidth, KelSizeL mask) {
  const auto width = uint32_t(roiWidth), w = uint32_t(mask.width), h = uint32_t(mask.height);
  const auto align = [](uint32_t n, uint32_t multiple) { return (n + multiple - 1) & -multiple; };
  const uint32_t bordered = align((width + w - 1) * h, 32) + align(width, 32) * h + align(w, 32) + 32;
  const uint32_t rows = 8 * (5 * h + 1) + (h * h + 1) * (width + 32) + 32;
  const uint32_t larger = int32_t(bordered) > int32_t(rows) ? bordered : rows;
  return int32_t(16 * h + 64 + align(24 * h, 16) + align(w * h, 16) + larger);
}

int64_t reportedWorkSize(int64_t width, KelSizeL mask) {
  return std::max<int64_t>(workSize(width, mask), smallWorkSize(width, mask));
}

}  // namespace

KelResult MorphBitBufferSize_L(KelSizeL roiSize, KelSizeL maskSize, int64_t* pSize) {
  for (const int64_t side : {roiSize.width, roiSize.height, maskSize.width, maskSize.height}) {
    if (side < 1 || side > INT32_MAX) return kelErrSize;
  }
  *pSize = reportedWorkSize(roiSize.width, maskSize);
  return kelOk;
}

// --- Rows of packed pixels ---

namespace {

// `count` pixels, at most 8, of which no byte is read that holds none of them.
int getBits(BitPointer<const uint8_t> p, int count) {
  int bits = p.byte[0] >> p.bit;
  if (p.bit + count > 8) bits |= p.byte[1] << (8 - p.bit);
  return bits;
}

// Within one byte; the other bits stay.
void setBits(BitPointer<uint8_t> p, int count, int bits) {
  const int mask = ((1 << count) - 1) << p.bit;
  *p.byte = uint8_t((*p.byte & ~mask) | (bits << p.bit & mask));
}

// Reads and writes nothing but these pixels and the bits beside them in their bytes.
void copyBits(BitPointer<const uint8_t> from, BitPointer<uint8_t> to, int64_t count) {
  if (to.bit > 0) {
    const int first = int(std::min<int64_t>(8 - to.bit, count));
    setBits(to, first, getBits(from, first));
    from = from + first;
    to = to + first;
    count -= first;
  }
  const int64_t bytes = count / 8;
  const int shift = from.bit;
  if (shift == 0) {
    std::memcpy(to.byte, from.byte, size_t(bytes));
  } else {
    int64_t i = 0;
    for (; i + 8 <= bytes; i += 8) {
      store(to.byte + i, load<uint64_t>(from.byte + i) >> shift | load<uint64_t>(from.byte + i + 1) << (8 - shift));
    }
    for (; i < bytes; ++i) to.byte[i] = uint8_t(getBits({from.byte + i, shift}, 8));
  }
  if (count % 8 > 0) setBits(to + bytes * 8, count % 8, getBits(from + bytes * 8, count % 8));
}

void fillBits(BitPointer<uint8_t> to, int64_t count, bool value) {
  const int bits = value ? 255 : 0;
  if (to.bit > 0) {
    const int first = int(std::min<int64_t>(8 - to.bit, count));
    setBits(to, first, bits);
    to = to + first;
    count -= first;
  }
  std::memset(to.byte, bits, size_t(count / 8));
  if (count % 8 > 0) setBits(to + count / 8 * 8, count % 8, bits);
}

bool pixel(BitPointer<const uint8_t> p) { return *p.byte >> p.bit & 1; }

// Copies a row with `left` pixels before it and `right` pixels behind it.
void extendBits(BitPointer<const uint8_t> row, int64_t width, Border border, bool value, int64_t left, int64_t right,
                BitPointer<uint8_t> out) {
  const int64_t first = border.left ? -left : 0, end = border.right ? width + right : width;
  copyBits(row + first, out + first, end - first);
  const bool replicates = border.kind == kelBorderReplicate;
  if (!border.left) fillBits(out + -left, left, replicates ? pixel(row) : value);
  if (!border.right) fillBits(out + width, right, replicates ? pixel(row + (width - 1)) : value);
}

}  // namespace

// --- Dilation and erosion ---

namespace {

template <Op op, class V> V combine(V a, V b) { return op == Op::Dilate ? a | b : a & b; }

}  // namespace

template <Op op>
void morphBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size, KelBorderKind word,
               bool value, const BitMask& mask, uint8_t* buffer) {
  const auto [width, height] = size;
  if (mask.copies) {
    for (int64_t y = 0; y < height; ++y) copyBits(source[y], destination[y], width);
    return;
  }
  Border border(word);
  if (border.kind == kelBorderDefault) value = op == Op::Erode;

  // The rows under the mask stand below each other in the work buffer, borders made, each pixel at the bit that it
  // has in the destination.
  const int64_t left = mask.anchor.x, right = mask.size.width - 1 - left, above = mask.anchor.y;
  const int64_t start = roundUp(left, 8);
  const int phase = int(destination.offset & 7);
  const int64_t pitch = (start + phase + width + right + 7) / 8;
  const int64_t words = (phase + width + 63) / 64;
  uint8_t* const result = buffer;
  uint8_t* const block = buffer + words * 8;
  const int64_t capacity = (workSize(width, mask.size) - words * 8 - 16) / pitch;
  const auto row = [=](int64_t i) { return BitPointer<uint8_t>(block + i * pitch, start + phase); };

  int64_t filled = 0;
  for (int64_t y = 0; y < height;) {
    const int64_t rows = std::min(capacity - mask.size.height + 1, height - y);
    for (; filled < rows + mask.size.height - 1; ++filled) {
      const int64_t from = borderIndex(y - above + filled, height, border.kind, border.top, border.bottom);
      if (from == kBorderValue) {
        fillBits(row(filled) + -left, left + width + right, value);
      } else {
        extendBits(source[from], width, border, value, left, right, row(filled));
      }
    }
    for (int64_t i = 0; i < rows; ++i, ++y) {
      std::memset(result, op == Op::Dilate ? 0 : 255, size_t(words) * 8);
      for (int64_t v = 0; v < mask.size.height; ++v) {
        for (int64_t u = 0; u < mask.size.width; ++u) {
          if (!mask.members[v * mask.size.width + u]) continue;
          const BitPointer<uint8_t> in(block + (i + v) * pitch, start - left + u);
          for (int64_t k = 0; k < words * 8; k += 8) {
            const uint64_t seen = load<uint64_t>(in.byte + k) >> in.bit | load<uint64_t>(in.byte + k + 1)
                                                                              << (8 - in.bit);
            store(result + k, combine<op>(load<uint64_t>(result + k), seen));
          }
        }
      }
      copyBits({result, phase}, destination[y], width);
    }
    filled = mask.size.height - 1;
    std::memmove(block, block + rows * pitch, size_t(filled * pitch));
  }
}
template void morphBits<Op::Dilate>(BitRows<const uint8_t>, BitRows<uint8_t>, KelSizeL, KelBorderKind, bool,
                                    const BitMask&, uint8_t*);
template void morphBits<Op::Erode>(BitRows<const uint8_t>, BitRows<uint8_t>, KelSizeL, KelBorderKind, bool,
                                   const BitMask&, uint8_t*);

// --- Checks and exports ---

namespace {

// The checks up to the border word, in their order.
KelResult checkBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size, KelBorderKind border,
                    const void* spec, const void* buffer) {
  if (!source.rows || !destination.rows || !spec || !buffer) return kelErrNullPtr;
  if (source.offset < 0 || destination.offset < 0 || isEmpty(size)) return kelErrSize;
  if (size.width > INT32_MAX || size.height > INT32_MAX) return kelErrSizeTooLarge;
  const int64_t bytes = (size.width + 7) / 8;
  if (source.rows.isShorterThan(bytes) || destination.rows.isShorterThan(bytes)) return kelErrStep;
  if (!isMorphologyBorder(border) || (border & 15) == kelBorderMirror) return kelErrBorder;
  return kelOk;
}

template <Op op>
KelResult morph(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSize roiSize, KelBorderKind border,
                uint8_t value, const KelMorphBitSpec* spec, uint8_t* buffer) {
  const KelSizeL size{roiSize.width, roiSize.height};
  if (const KelResult failed = checkBits(source, destination, size, border, spec, buffer)) return failed;
  if (source.rows.first() == destination.rows.first()) return kelErrInPlace;
  morphBits<op>(source, destination, size, border, value != 0, BitMask(spec), buffer);
  return kelOk;
}

template <Op op>
KelResult morph(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size, KelBorderKind border,
                const uint8_t* value, const KelMorphSpecL* spec, uint8_t* buffer) {
  if (const KelResult failed = checkBits(source, destination, size, border, spec, buffer)) return failed;
  const bool inPlace = source.rows.first() == destination.rows.first();
  const bool needsValue = (border & 15) == kelBorderConst;
  if (inPlace && (op == Op::Dilate || value || !needsValue)) return kelErrInPlace;
  if (needsValue && !value) return kelErrNullPtr;
  const KelMorphBitSpecL* const bits = load<KelMorphSpecL>(spec).bits;
  morphBits<op>(source, destination, size, border, needsValue && *value, BitMask(bits), buffer);
  return kelOk;
}

}  // namespace
}  // namespace kel

using kel::Op;

KelResult keliMorphologyBorderGetSize_1u_C1R(KelSize roiSize, KelSize maskSize, int* pSpecSize, int* pBufferSize) {
  if (!pSpecSize || !pBufferSize) return kelErrNullPtr;
  if (kel::isEmpty(roiSize) || kel::isEmpty(maskSize)) return kelErrSize;
  const KelSizeL mask{maskSize.width, maskSize.height};
  const int64_t spec = kel::recordSize<KelMorphBitSpec>(mask), buffer = kel::reportedWorkSize(roiSize.width, mask);
  if (std::max(spec, buffer) > INT32_MAX) return kelErrSizeTooLarge;
  *pSpecSize = int(spec);
  *pBufferSize = int(buffer);
  return kelOk;
}

KelResult keliMorphologyBorderInit_1u_C1R(KelSize roiSize, const uint8_t* pMask, KelSize maskSize,
                                          KelMorphBitSpec* pSpec, uint8_t* pBuffer) {
  if (!pMask || !pSpec || !pBuffer) return kelErrNullPtr;
  if (kel::isEmpty(roiSize) || kel::isEmpty(maskSize)) return kelErrSize;
  const KelPoint middle{(maskSize.width - 1) / 2, (maskSize.height - 1) / 2};
  kel::MorphBitSpecInit(roiSize.width, pMask, {maskSize.width, maskSize.height}, middle, pSpec);
  return kelOk;
}

KelResult keliDilateBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst, int dstStep,
                                  int dstBitOffset, KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                  const KelMorphBitSpec* pSpec, uint8_t* pBuffer) {
  return kel::morph<Op::Dilate>({{pSrc, srcStep}, srcBitOffset}, {{pDst, dstStep}, dstBitOffset}, roiSize, borderType,
                                borderValue, pSpec, pBuffer);
}
KelResult keliErodeBorder_1u_C1R(const uint8_t* pSrc, int srcStep, int srcBitOffset, uint8_t* pDst, int dstStep,
                                 int dstBitOffset, KelSize roiSize, KelBorderKind borderType, uint8_t borderValue,
                                 const KelMorphBitSpec* pSpec, uint8_t* pBuffer) {
  return kel::morph<Op::Erode>({{pSrc, srcStep}, srcBitOffset}, {{pDst, dstStep}, dstBitOffset}, roiSize, borderType,
                               borderValue, pSpec, pBuffer);
}
KelResult keliDilate_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst, int64_t dstStep,
                              int dstBitOffset, KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                              const KelMorphSpecL* pSpec, uint8_t* pBuffer) {
  return kel::morph<Op::Dilate>({{pSrc, srcStep}, srcBitOffset}, {{pDst, dstStep}, dstBitOffset}, roiSize, borderType,
                                pBorderValue, pSpec, pBuffer);
}
KelResult keliErode_1u_C1R_L(const uint8_t* pSrc, int64_t srcStep, int srcBitOffset, uint8_t* pDst, int64_t dstStep,
                             int dstBitOffset, KelSizeL roiSize, KelBorderKind borderType, const uint8_t* pBorderValue,
                             const KelMorphSpecL* pSpec, uint8_t* pBuffer) {
  return kel::morph<Op::Erode>({{pSrc, srcStep}, srcBitOffset}, {{pDst, dstStep}, dstBitOffset}, roiSize, borderType,
                               pBorderValue, pSpec, pBuffer);
}
