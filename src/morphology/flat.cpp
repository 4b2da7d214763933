#include "morphology/flat.h"

#include <bit>

#include "core/border/extend.h"
#include "core/buffer_size.h"
#include "core/scratch.h"
#include "morphology/extremum.h"
#include "morphology/square3.h"

namespace kel {
namespace {

// The different columns of a mask. Those that select the same rows share their extrema, and one that selects all rows
// of another and some more builds on that one's.
struct ColumnPlan {
  static constexpr int kMost = 64;  // rows, columns and kinds

  int kinds = 0, steps = 0, members = 0;
  uint64_t added[kMost];  // the rows of each kind that its base does not have; bit j is row j
  int base[kMost];        // an earlier kind, or -1
  int kindOf[kMost];      // of each column; -1 if it is empty

  explicit ColumnPlan(const MorphMask& mask) {
    const int width = int(mask.right - mask.left), height = int(mask.bottom - mask.top);
    uint64_t columns[kMost] = {}, known[kMost];
    for (int i = 0; i < width; ++i) {
      for (int j = 0; j < height; ++j) {
        const bool isMember = mask.grid[(mask.top + j) * mask.size.width + mask.left + i] != 0;
        columns[i] |= uint64_t(isMember) << j;
        members += isMember;
      }
      kindOf[i] = -1;
      steps += columns[i] != 0;
    }
    for (int count = 1; count <= height; ++count) {
      for (int i = 0; i < width; ++i) {
        if (std::popcount(columns[i]) != count) continue;
        int k = 0;
        while (k < kinds && known[k] != columns[i]) ++k;
        kindOf[i] = k;
        if (k < kinds) continue;
        known[kinds] = columns[i];
        base[kinds] = -1;
        for (int b = 0; b < kinds; ++b) {
          if ((known[b] & ~columns[i]) == 0) base[kinds] = b;
        }
        added[kinds] = base[kinds] < 0 ? columns[i] : columns[i] & ~known[base[kinds]];
        steps += 1 + std::popcount(added[kinds]);
        ++kinds;
      }
    }
  }
  static bool fits(const MorphMask& mask) { return mask.right - mask.left <= kMost && mask.bottom - mask.top <= kMost; }
};

template <class T, int Channels, Op op> class Filter {
 public:
  Filter(Rows<const T> source, Rows<T> destination, KelSizeL size, Border border, const T* value, const MorphMask& mask,
         void* buffer)
      : source_(source),
        destination_(destination),
        size_(size),
        border_(border),
        value_(value),
        mask_(mask),
        reach_(mask.reach()),
        extended_((size.width + 2 * reach_.width) * Channels),
        scratch_(buffer) {}

  void run() {
    if (mask_.copies()) return copy();
    const bool isSquare3 = mask_.isRectangle() && mask_.size.width == 3 && mask_.size.height == 3;
    if (std::is_integral_v<T> || isSquare3) {
      const bool isLarge = size_.width * Channels >= Square3<T, Channels, op>::shortest && size_.height >= 2;
      if (isSquare3 && isLarge) return bySquares3();
      if (mask_.isSolid) return byRectangle();
      if (ColumnPlan::fits(mask_)) {
        const ColumnPlan plan(mask_);
        if (plan.steps < plan.members && plan.kinds <= mask_.size.height) return byColumns(plan);
      }
    }
    if constexpr (std::is_floating_point_v<T>) {
      if (mask_.isRectangle() && mask_.size.height > 1) return byRowsInOrder();
    }
    return byMembers();
  }

 private:
  static constexpr int kPixelSize = Channels * int(sizeof(T));
  using Row = Anywhere<T>*;
  using Extremum = ExtremumOfRows<T, op>;

  void copy() {
    for (int64_t y = 0; y < size_.height; ++y) {
      std::memmove(destination_[y], source_[y], size_t(size_.width * kPixelSize));
    }
  }

  // Row y of the image continued beyond its edges, from the first column that the mask reaches.
  void extend(int64_t y, Row out) {
    const BorderedImage image{{reinterpret_cast<const uint8_t*>(source_.first()), source_.step()},
                              size_.width,
                              size_.height,
                              border_,
                              value_};
    extendImage<kPixelSize>(image, -reach_.width, y, {size_.width + 2 * reach_.width, 1},
                            {reinterpret_cast<uint8_t*>(out), 0});
  }

  // What follows takes the extrema down the columns first, straight from the image, and then along the row of them.
  // Only there the left and right border is made: that of a row of extrema is the same as the extrema of the border.

  // Finds the columns of the source that lie in memory, as far as the mask reaches.
  void prepareColumns() {
    const int64_t reach = reach_.width * Channels;
    firstColumn_ = border_.left ? 0 : reach;
    columns_ = extended_ - firstColumn_ - (border_.right ? 0 : reach);
    if (border_.kind == kelBorderConst && reach_.height > 0) {
      constant_ = anywhere(scratch_.take<T>(columns_));
      fillPixels<kPixelSize>(value_, constant_, columns_ / Channels);
    }
  }

  // Takes room for rows of extrema, which have room for one more vector behind the last. What comes from memory begins
  // at a multiple of 16 bytes.
  void takeExtrema(int64_t count) {
    stride_ = roundUp(extended_, laneCount<T>);
    const int64_t shift = roundUp(firstColumn_, laneCount<T>) - firstColumn_;
    extrema_ = anywhere(scratch_.take<T>(shift + count * stride_ + laneCount<T>)) + shift;
  }
  Row extrema(int64_t i) const { return extrema_ + i * stride_; }

  // Row y of the image continued at its top and bottom.
  const Anywhere<T>* sourceRow(int64_t y) const {
    const int64_t from = borderIndex(y, size_.height, border_.kind, border_.top, border_.bottom);
    return from == kBorderValue ? constant_ : source_[from] - (reach_.width * Channels - firstColumn_);
  }

  // Makes the ends of a row of extrema.
  void extendEnds(Row row) const {
    const int64_t reach = reach_.width;
    extendRow<kPixelSize>(row + reach * Channels, size_.width, border_, value_, -reach, size_.width + 2 * reach, row);
  }

  // Windows along a row of extrema, which is overwritten.
  void writeWindows(Row row, int64_t width, Row out) const {
    int64_t length = (size_.width + width - 1) * Channels;
    if (writeNarrowWindows<T, op, Channels>(row, length, width, out, size_.width * Channels)) return;
    // Wider ones are made of narrower ones that overlap.
    constexpr int first = Windows<T, op, Channels, 16>::fit ? 16 : Windows<T, op, Channels, 8>::fit ? 8 : 2;
    Windows<T, op, Channels, first>::write(row, length, row, length);
    length -= (first - 1) * Channels;
    int64_t covered = first;
    for (; width > 5 * covered; covered *= 5) {
      length -= 4 * covered * Channels;
      Extremum wider(row, length);
      for (int i = 0; i < 5; ++i) wider.add(row + i * covered * Channels);
      wider.write();
    }
    Extremum window(out, size_.width * Channels);
    for (int64_t i = 0; i < width - covered; i += covered) window.add(row + i * Channels);
    window.add(row + (width - covered) * Channels).write();
  }

  void bySquares3() {
    prepareColumns();
    const auto row = [&](int64_t y) { return sourceRow(y) + Channels - firstColumn_; };  // from its first pixel on
    for (int64_t y = 0; y < size_.height; y += 2) {
      y = std::min(y, size_.height - 2);  // the last of an odd number of rows is done with the one before it
      const Square3<T, Channels, op> squares{{row(y - 1), row(y), row(y + 1), row(y + 2)},
                                             {destination_[y], destination_[y + 1]}};
      squares.write(size_.width * Channels, border_, constant_);
    }
  }

  void byRectangle() {
    const int64_t width = mask_.right - mask_.left, height = mask_.bottom - mask_.top;
    prepareColumns();
    const int64_t most = std::min(height, size_.height);
    auto* const rows = scratch_.take<const Anywhere<T>*>(height + most - 1);
    takeExtrema(most);
    for (int64_t y = 0; y < size_.height; y += most) {
      const int64_t count = std::min(most, size_.height - y);
      for (int64_t j = 0; j < height + count - 1; ++j) rows[j] = sourceRow(y + j + mask_.top - reach_.height);
      writeWindowsDown<T, op>(rows, height, count, extrema(0) + firstColumn_, stride_, columns_);
      for (int64_t j = count - 1; j >= 0; --j) {  // upwards, since vectors reach into the row below
        extendEnds(extrema(j));
        writeWindows(extrema(j) + mask_.left * Channels, width, destination_[y + j]);
      }
    }
  }

  void byColumns(const ColumnPlan& plan) {
    prepareColumns();
    takeExtrema(plan.kinds);
    for (int64_t y = 0; y < size_.height; ++y) {
      for (int k = 0; k < plan.kinds; ++k) {
        Extremum column(extrema(k) + firstColumn_, columns_);
        if (plan.base[k] >= 0) column.add(extrema(plan.base[k]) + firstColumn_);
        for (uint64_t rest = plan.added[k]; rest; rest &= rest - 1) {
          column.add(sourceRow(y + mask_.top + std::countr_zero(rest) - reach_.height));
        }
        column.write();
      }
      for (int k = 0; k < plan.kinds; ++k) extendEnds(extrema(k));
      Extremum window(destination_[y], size_.width * Channels);
      for (int64_t i = mask_.left; i < mask_.right; ++i) {
        const int kind = plan.kindOf[i - mask_.left];
        if (kind >= 0) window.add(extrema(kind) + i * Channels);
      }
      window.write();
    }
  }

  // Any mask, one member after the other.
  void byMembers() {
    const int64_t rows = mask_.size.height;
    const Row ring = anywhere(scratch_.take<T>(rows * extended_));
    const auto row = [&](int64_t y) { return ring + (y + reach_.height) % rows * extended_; };
    for (int64_t y = -reach_.height; y < reach_.height; ++y) extend(y, row(y));
    for (int64_t y = 0; y < size_.height; ++y) {
      extend(y + reach_.height, row(y + reach_.height));
      Extremum extremum(destination_[y], size_.width * Channels, !mask_.isRectangle());
      for (int64_t j = mask_.top; j < mask_.bottom; ++j) {
        const uint8_t* const members = mask_.grid + j * mask_.size.width;
        for (int64_t i = mask_.left; i < mask_.right; ++i) {
          if (members[i]) extremum.add(row(y + j - reach_.height) + i * Channels);
        }
      }
      extremum.write();
    }
  }

  // Rectangles of floats: first along each row, then down the rows. The order is part of the promised bits, since
  // floats that are equal or not a number tell which one came last. Windows are done in blocks of as many as the mask
  // has rows, and first comes the part of a window that lies below its block. The blocks begin anew with every part of
  // the image: the rows at its top and at its bottom that look beyond it, and those in between.
  void byRowsInOrder() {
    const int64_t height = mask_.size.height, most = std::min(height, size_.height), reach = reach_.height;
    const int64_t length = size_.width * Channels, slots = height + most - 1;
    auto* const rows = scratch_.take<const Anywhere<T>*>(slots);
    const Row ring = anywhere(scratch_.take<T>(slots * length));
    const Row extended = anywhere(scratch_.take<T>(extended_ + laneCount<T>));
    const auto filtered = [&](int64_t y) { return ring + (y + reach) % slots * length; };

    int64_t next = -reach, lastWithNaN = next - 1;
    const auto filterNext = [&] {
      extend(next, extended);
      if (!holdsNaN(extended, extended_)) return writeWindows(extended, mask_.size.width, filtered(next));
      lastWithNaN = next;
      Extremum window(filtered(next), length);
      for (int64_t i = 0; i < mask_.size.width; ++i) window.add(extended + i * Channels);
      window.write();
    };
    const auto writePart = [&](int64_t begin, int64_t end) {
      for (int64_t y = begin; y < end; y += most) {
        const int64_t count = std::min(most, end - y);
        for (; next < y + count + reach; ++next) filterNext();
        for (int64_t j = 0; j < height + count - 1; ++j) rows[j] = filtered(y - reach + j);
        if (lastWithNaN < y - reach) {
          writeWindowsDown<T, op>(rows, height, count, destination_[y], destination_.step() / int64_t(sizeof(T)),
                                  length);
          continue;
        }
        for (int64_t j = 0; j < count; ++j) {
          Extremum window(destination_[y + j], length);
          for (int64_t i = height; i < height + j; ++i) window.add(rows[i]);
          for (int64_t i = j; i < height; ++i) window.add(rows[i]);
          window.write();
        }
      }
    };
    const bool inParts = mask_.size.width < size_.width && height < size_.height;
    const int64_t top = inParts && !border_.top ? reach : 0;
    const int64_t bottom = size_.height - (inParts && !border_.bottom ? reach : 0);
    writePart(0, top);
    writePart(top, bottom);
    writePart(bottom, size_.height);
  }
  static bool holdsNaN(const Anywhere<T>* row, int64_t length) {
    int found = 0;
    for (int64_t x = 0; x < length; ++x) found |= T(row[x]) != T(row[x]);
    return found;
  }

  const Rows<const T> source_;
  const Rows<T> destination_;
  const KelSizeL size_;
  const Border border_;
  const T* const value_;
  const MorphMask& mask_;
  const KelSizeL reach_;
  const int64_t extended_;  // elements of a row with all that the mask reaches beyond its ends
  Scratch scratch_;

  // Filters that begin with the columns need these.
  int64_t firstColumn_, columns_;  // elements of such rows that come from memory
  Row constant_;                   // a row of a constant border
  Row extrema_;
  int64_t stride_;
};

}  // namespace

template <class T, int Channels, Op op>
void MorphologyBorderEngine(Rows<const T> source, Rows<T> destination, KelSizeL size, KelBorderKind border,
                            const T* value, const MorphMask& mask, void* buffer) {
  const T neutral[] = {kNeutral<T, op>, kNeutral<T, op>, kNeutral<T, op>, kNeutral<T, op>};
  if ((border & 15) == kelBorderDefault) {
    border = (border & kelBorderInMem) | kelBorderConst;
    value = neutral;
  }
  Filter<T, Channels, op>(source, destination, size, Border(border), value, mask, buffer).run();
}

#define ENGINE(T, CHANNELS)                                                                                      \
  template void MorphologyBorderEngine<T, CHANNELS, Op::Dilate>(Rows<const T>, Rows<T>, KelSizeL, KelBorderKind, \
                                                                const T*, const MorphMask&, void*);              \
  template void MorphologyBorderEngine<T, CHANNELS, Op::Erode>(Rows<const T>, Rows<T>, KelSizeL, KelBorderKind,  \
                                                               const T*, const MorphMask&, void*);
ENGINE(uint8_t, 1)
ENGINE(uint8_t, 3)
ENGINE(uint8_t, 4)
ENGINE(uint16_t, 1)
ENGINE(int16_t, 1)
ENGINE(float, 1)
ENGINE(float, 3)
ENGINE(float, 4)

}  // namespace kel
