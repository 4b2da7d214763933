#include "morphology/bits.h"

#include <algorithm>
#include <cstring>

#include "core/buffer_size.h"
#include "core/check.h"
#include "core/memory.h"
#include "morphology/exports.h"

namespace kel::morphology {
namespace {

template <Op op, class V> V combine(V a, V b) { return op == Op::Dilate ? a | b : a & b; }

// An image and what lies beyond its edges.
struct BorderedBits {
  BitRows<const uint8_t> rows;
  KelSizeL size;
  Border border;
  bool value;  // of a constant border

  // The row that is read for row y; kBorderValue if there is none.
  int64_t index(int64_t y) const { return borderIndex(y, size.height, border.kind, border.top, border.bottom); }
};

// Goes through a row in vectors of 128 pixels: every pixel takes in those `left` pixels before it and `right` pixels
// behind it, 0 to 64.
template <Op op> class Spread {
 public:
  Spread(int64_t left, int64_t right, Longs before, Longs first)
      : left_(left), right_(right), before_(joined<1>(before, first)), here_(first) {}

  // Takes the next vector and gives the result for the one before it.
  Longs next(Longs ahead) {
    const Longs behind = joined<1>(here_, ahead);
    const Longs fromLeft = shiftUp(here_, left_) | shiftDown(before_, 64 - left_);
    const Longs fromRight = shiftDown(here_, right_) | shiftUp(behind, 64 - right_);
    const Longs result = combine<op>(here_, combine<op>(fromLeft, fromRight));
    before_ = behind;
    here_ = ahead;
    return result;
  }

  // The results for so many bytes, which are whole vectors; column(i) gives the vector that begins at byte i.
  template <class Column> void write(int64_t bytes, Column column, uint8_t* out) {
#pragma GCC unroll 2  // spares copies between registers
    for (int64_t i = 0; i < bytes; i += 16) store(out + i, next(column(i + 16)));
  }

 private:
  const int64_t left_, right_;
  Longs before_, here_;  // what lies one half of a vector before the current one, and that one
};

// The pixels from a byte on in three rows.
template <Op op> auto threeRows(const uint8_t* a, const uint8_t* b, const uint8_t* c) {
  return
      [=](int64_t i) { return combine<op>(load<Longs>(a + i), combine<op>(load<Longs>(b + i), load<Longs>(c + i))); };
}

// --- Small rectangles ---

// For masks of up to 3 x 3 members: each row straight from the three above each other to the destination. The pixels of
// both images lie at the same bits of their bytes, rows are at least 128 pixels long, and none of their ends lies in
// memory.
template <Op op>
void morphRows(const BorderedBits& source, BitRows<uint8_t> destination, const BitMask& mask, uint8_t* buffer) {
  const int phase = int(destination.offset & 7);
  const int64_t bits = phase + source.size.width, bytes = (bits + 7) / 8, whole = bits / 128 * 16;
  std::memset(buffer, source.value ? 255 : 0, size_t(bytes));
  const auto row = [&](int64_t y) {
    const int64_t from = source.index(y);
    return from == kBorderValue ? buffer : source.rows[from].byte;
  };

  const auto fromBit = [](int64_t bit) {  // that bit and all after it
    return bit < 64 ? Longs{-1L << bit, -1} : Longs{0, -1L << (bit - 64)};
  };
  const Longs isInside = fromBit(phase), isBehind = fromBit(bits % 128);
  Bytes toFront;  // moves what lies behind the last whole vector from the end of a vector to its front
  for (int i = 0; i < 16; ++i) toFront[i] = uint8_t(i < bytes - whole ? i + 16 - (bytes - whole) : 255);

  for (int64_t y = 0; y < source.size.height; ++y) {
    const int64_t top = y - mask.anchor.y, bottom = top + mask.size.height - 1;
    const uint8_t *const a = row(top), *const b = row(std::min(top + 1, bottom)), *const c = row(bottom);
    const auto rows = threeRows<op>(a, b, c);

    // The rows are continued together, which is the same as one by one.
    const bool replicates = source.border.kind == kelBorderReplicate;
    const auto beyond = [&](int64_t bit) {
      const int64_t i = bit >> 3;
      return Longs{} - int64_t(replicates ? combine<op>(a[i], combine<op>(b[i], c[i])) >> (bit & 7) & 1 : source.value);
    };
    const Longs start = rows(0), end = rows(bytes - 16), before = beyond(phase), behind = beyond(bits - 1);
    const Longs first = (start & isInside) | (before & ~isInside);
    const Longs last = ((Longs)shuffle((Bytes)end, toFront) & ~isBehind) | (behind & isBehind);

    uint8_t* const out = destination[y].byte;
    const uint8_t own = *out;
    Spread<op> spread(mask.anchor.x, mask.size.width - 1 - mask.anchor.x, before, first);
    spread.write(whole - 16, rows, out);
    store(out + whole - 16, spread.next(last));
    if (bits % 128 > 0) {
      const Longs rest = spread.next(behind);
      copyBits({reinterpret_cast<const uint8_t*>(&rest), 0}, {out + whole, 0}, bits % 128);
    }
    const int inside = 255 << phase;
    *out = uint8_t((*out & inside) | (own & ~inside));
  }
}

// --- All other masks ---
//
// The source rows stand in the work buffer, borders made, as one long string of bits: there a pixel's neighbours lie at
// the same distances everywhere, and the inner loop knows nothing of rows.

constexpr int kGap = 8;  // bytes between two rows, as far as their borders are written too far

// Copies a row with `left` pixels before it and `right` pixels behind it, each at the bit of its byte that it had.
// The first pixel's byte goes to `out`.
void extendBits(BitPointer<const uint8_t> row, int64_t width, Border border, bool value, int64_t left, int64_t right,
                uint8_t* out) {
  const auto first = row + (border.left ? -left : 0), last = row + (width - 1 + (border.right ? right : 0));
  uint8_t* const end = out + (last.byte - row.byte);
  std::memcpy(out + (first.byte - row.byte), first.byte, size_t(last.byte - first.byte + 1));

  const bool replicates = border.kind == kelBorderReplicate;
  if (!border.right) {
    const uint64_t beyond = (replicates ? *last : value) ? ~uint64_t(0) : 0;
    const int own = (2 << last.bit) - 1;
    *end = uint8_t((*last.byte & own) | (int(beyond) & ~own));  // *end itself would have to wait for the copy
    for (int64_t i = 0; i < right; i += 64) store(end + 1 + i / 8, beyond);
  }
  if (!border.left) {
    const uint64_t beyond = (replicates ? *first : value) ? ~uint64_t(0) : 0;
    const int own = 255 << first.bit;
    *out = uint8_t((*out & own) | (int(beyond) & ~own));
    for (int64_t i = 0; i < left; i += 64) store(out - 8 - i / 8, beyond);
  }
}

// Calls f(left, top, right, bottom) for rectangles that make up the mask: runs of members with the same runs below.
template <class F> void forEachRectangle(const BitMask& mask, F f) {
  const auto [width, height] = mask.size;
  for (int64_t top = 0, bottom; top < height; top = bottom) {
    const uint8_t* const row = mask.members + top * width;
    for (bottom = top + 1; bottom < height; ++bottom) {
      if (std::memcmp(row, mask.members + bottom * width, size_t(width)) != 0) break;
    }
    for (int64_t left = 0, right; left < width; left = right) {
      right = left + 1;
      if (!row[left]) continue;
      while (right < width && row[right]) ++right;
      f(left, top, right, bottom);
    }
  }
}

// Spreads `count` rows over a rectangle that reaches so far from each pixel, together with the rows below. The result
// is in `out`, or still in `rows` if there was nothing to do.
template <Op op>
const uint8_t* spreadOverRectangle(const uint8_t* rows, int64_t step, int64_t count, int64_t left, int64_t right,
                                   int64_t below, uint8_t* out) {
  // It grows threefold at most each time.
  for (int64_t l = 0, r = 0, b = 0; l < left || r < right || b < below; rows = out) {
    const int64_t columns = std::min<int64_t>(l + 1 + r, 64);
    const int64_t moreLeft = std::min(columns, left - l), moreRight = std::min(columns, right - r);
    const int64_t moreBelow = std::min(2 * (1 + b), below - b), half = std::min(1 + b, moreBelow);
    l += moreLeft, r += moreRight, b += moreBelow;
    const auto column = threeRows<op>(rows, rows + half * step, rows + moreBelow * step);
    Spread<op>(moreLeft, moreRight, Longs{}, column(0)).write(roundUp((count + below - b) * step, 16), column, out);
  }
  return rows;
}

template <Op op>
void morphBlocks(const BorderedBits& source, BitRows<uint8_t> destination, const BitMask& mask, uint8_t* buffer) {
  const int64_t width = source.size.width, height = source.size.height;
  const int64_t left = mask.anchor.x, right = mask.size.width - 1 - left, below = mask.size.height - 1;
  const int64_t phase = source.rows.offset & 7, start = (left + 7) / 8;  // first pixel: bit `phase` of byte `start`
  const int64_t step = start + (phase + width + right + 7) / 8 + kGap;

  // Half of the buffer is for the source rows, the other half for what a rectangle of the mask makes of them.
  const int64_t half = int64_t(bitWorkSize(width, mask.size) - 32) / 32 * 16, most = half / step - below;
  uint8_t *const spreadRows = buffer, *const sourceRows = buffer + half;

  for (int64_t y = 0; y < height; y += most) {
    const int64_t count = std::min(most, height - y);
    for (int64_t i = 0; i < count + below; ++i) {
      const int64_t from = source.index(y - mask.anchor.y + i);
      uint8_t* const row = sourceRows + i * step;
      if (from == kBorderValue) {
        std::memset(row, source.value ? 255 : 0, size_t(step));
      } else {
        extendBits(source.rows[from], width, source.border, source.value, left, right, row + start);
      }
    }

    bool isFirst = true;
    forEachRectangle(mask, [&](int64_t columnsBegin, int64_t rowsBegin, int64_t columnsEnd, int64_t rowsEnd) {
      // Around the mask's own pixel if it lies in these columns: then the results need no shift.
      const int64_t middle = std::clamp(left, columnsBegin, columnsEnd - 1);
      const uint8_t* const rows =
          spreadOverRectangle<op>(sourceRows + rowsBegin * step, step, count, middle - columnsBegin,
                                  columnsEnd - 1 - middle, rowsEnd - 1 - rowsBegin, spreadRows);
      for (int64_t i = 0; i < count; ++i) {
        const BitPointer<const uint8_t> row(rows + i * step + start, phase + middle - left);
        if (isFirst) {
          copyBits(row, destination[y + i], width);
        } else {
          mergeBits(row, destination[y + i], width, [](auto a, auto b) { return combine<op>(a, b); });
        }
      }
      isFirst = false;
    });
  }
}

}  // namespace

template <Op op>
void morphBits(BitRows<const uint8_t> source, BitRows<uint8_t> destination, KelSizeL size, KelBorderKind word,
               bool value, const BitMask& mask, uint8_t* buffer) {
  const auto [width, height] = size;
  if (mask.copies) {
    for (int64_t y = 0; y < height; ++y) copyBits(source[y], destination[y], width);
    return;
  }
  const Border border(word);
  const BorderedBits image{source, size, border, border.kind == kelBorderDefault ? op == Op::Erode : value};
  const bool isSmall = mask.size.width <= 3 && mask.size.height <= 3 &&
                       std::all_of(mask.members, mask.members + mask.size.width * mask.size.height, std::identity());
  if (isSmall && width >= 128 && (source.offset - destination.offset) % 8 == 0 && !border.left && !border.right) {
    morphRows<op>(image, destination, mask, buffer);
  } else {
    morphBlocks<op>(image, destination, mask, buffer);
  }
}
template void morphBits<Op::Dilate>(BitRows<const uint8_t>, BitRows<uint8_t>, KelSizeL, KelBorderKind, bool,
                                    const BitMask&, uint8_t*);
template void morphBits<Op::Erode>(BitRows<const uint8_t>, BitRows<uint8_t>, KelSizeL, KelBorderKind, bool,
                                   const BitMask&, uint8_t*);

// --- Checks and exports ---

namespace {

template <Op op, class Size, class Spec>
KelResult morph(BitRows<const uint8_t> source, BitRows<uint8_t> destination, Size region, KelBorderKind border,
                const uint8_t* value, const Spec* spec, uint8_t* buffer) {
  const KelSizeL size = widen(region);
  if (!source.rows || !destination.rows || !spec || !buffer) return kelErrNullPtr;
  if (source.offset < 0 || destination.offset < 0 || isEmpty(size)) return kelErrSize;
  if (size.width > INT32_MAX || size.height > INT32_MAX) return kelErrSizeTooLarge;
  if (const KelResult failed = checkSteps((size.width + 7) / 8, source.rows, destination.rows)) return failed;
  if (!isMorphologyBorder(border) || kindOf(border) == kelBorderMirror) return kelErrBorder;
  const bool needsValue = kindOf(border) == kelBorderConst, lacksValue = needsValue && !value;
  const bool isInPlace = source.rows.first() == destination.rows.first();
  if (isInPlace && (op == Op::Dilate || !lacksValue)) return kelErrInPlace;
  if (lacksValue) return kelErrNullPtr;
  morphBits<op>(source, destination, size, border, needsValue && *value, loadBitMask(spec), buffer);
  return kelOk;
}

}  // namespace
}  // namespace kel::morphology

using namespace kel::morphology;

EXPORT_FOR_BITS(Dilate, KelMorphBitSpec, KelMorphSpecL, morph, Op::Dilate)
EXPORT_FOR_BITS(Erode, KelMorphBitSpec, KelMorphSpecL, morph, Op::Erode)
