#include "morphology/flat.h"

#include <bit>

#include "core/buffer_size.h"
#include "core/extend.h"
#include "core/scratch.h"
#include "morphology/extremum.h"
#include "morphology/square3.h"

namespace kel::morphology {
namespace {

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
        before_(reach(mask.before(), mask.after())),
        after_(reach(mask.after(), mask.before())),
        extended_((before_.width + size.width + after_.width) * Channels),
        width_(mask.right - mask.left),
        height_(mask.bottom - mask.top),
        up_(mask.before().height),
        start_((before_.width - mask.before().width) * Channels),
        scratch_(buffer) {}

  void run() {
    if (mask_.copies()) return copy();
    const bool isRectangle = mask_.isRectangle();
    if (isRectangle && mask_.size.width == 3 && mask_.size.height == 3 && size_.height >= 2 &&
        size_.width * Channels >= Square3<T, Channels, op>::shortest) {
      return bySquares3();
    }
    const bool hasPlan = mask_.isSolid || mask_.columns.count > 0;
    if constexpr (std::is_floating_point_v<T>) {
      // For a few members, finding out whether their order matters takes longer than keeping it.
      const bool isSmall = width_ * height_ <= 8;
      if (isRectangle && !(isSmall && height_ == 1)) return byRowsInOrder();
      if (isSmall || !hasPlan || orderMatters()) return byMembers();
      return mask_.isSolid ? byRowsInOrder() : byColumns();
    } else {
      return mask_.isSolid ? byRectangle() : hasPlan ? byColumns() : byMembers();
    }
  }

 private:
  static constexpr int kPixelSize = Channels * int(sizeof(T));
  using Row = Anywhere<T>*;
  using Extremum = ExtremumOfRows<T, op>;

  // How many pixels beyond a side are looked at, given how far members lie there and opposite: what is mirrored on the
  // opposite side may come from beyond this one.
  KelSizeL reach(KelSizeL members, KelSizeL opposite) const {
    const auto farthest = [&](int64_t there, int64_t mirrored, int64_t size, bool isMade) {
      return std::max<int64_t>({there, isMade && border_.kind == kelBorderMirror ? mirrored - (size - 1) : 0, 0});
    };
    return {farthest(members.width, opposite.width, size_.width, !(border_.left && border_.right)),
            farthest(members.height, opposite.height, size_.height, !(border_.top && border_.bottom))};
  }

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
    extendImage<kPixelSize>(image, -before_.width, y, {extended_ / Channels, 1}, {reinterpret_cast<uint8_t*>(out), 0});
  }

  // Whether floats could tell that they were not compared from member to member: by a NaN, by what loses against the
  // neutral value that comes first, and by zeros of both signs, of which the last one is taken. For solid masks, that
  // one is found in any case.
  bool orderMatters() const {
    const int64_t left = border_.left ? before_.width : 0, right = border_.right ? after_.width : 0;
    const int64_t top = border_.top ? before_.height : 0, bottom = border_.bottom ? after_.height : 0;
    const int accepted = mask_.isSolid ? 3 : 2;
    int found = border_.kind == kelBorderConst ? traces(anywhere(value_), Channels) : 0;
    for (int64_t y = -top; y < size_.height + bottom && found <= accepted; ++y) {
      found |= traces(source_[y] - left * Channels, (left + size_.width + right) * Channels);
    }
    return found > accepted;
  }
  // The sum of 1 for a zero, 2 for a negative one, and 4 for anything else that could tell.
  static int traces(const Anywhere<T>* row, int64_t length) {
    int zeros = 0, negativeZeros = 0, others = 0;
    for (int64_t x = 0; x < length; ++x) {
      const T value = row[x];
      zeros |= std::bit_cast<int32_t>(value) == 0;
      negativeZeros |= std::bit_cast<int32_t>(value) == INT32_MIN;
      others |= !(op == Op::Dilate ? value >= kNeutral<T, op> : value <= kNeutral<T, op>);
    }
    return zeros | negativeZeros << 1 | others << 2;
  }

  // What follows takes the extrema down the columns first, straight from the image, and then along the row of them.
  // Only there the left and right border is made: that of a row of extrema is the same as the extrema of the border.

  // Finds the columns of the source that lie in memory, as far as the mask reaches.
  void prepareColumns() {
    firstColumn_ = border_.left ? 0 : before_.width * Channels;
    columns_ = extended_ - firstColumn_ - (border_.right ? 0 : after_.width * Channels);
    if (border_.kind == kelBorderConst && before_.height + after_.height > 0) {
      constant_ = anywhere(scratch_.take<T>(columns_));
      fillPixels<kPixelSize>(value_, constant_, columns_ / Channels);
    }
  }

  // Takes room for rows of extrema, which have room for one more vector behind the last. What comes from memory begins
  // at a multiple of 16 bytes.
  void takeExtrema(int64_t count) {
    stride_ = roundUp(extended_, laneCount<T>);
    // Rows a multiple of a large power of 2 apart would share places in the cache.
    if (stride_ * int64_t(sizeof(T)) % 1024 == 0) stride_ += laneCount<T>;
    const int64_t shift = roundUp(firstColumn_, laneCount<T>) - firstColumn_;
    extrema_ = anywhere(scratch_.take<T>(shift + count * stride_ + laneCount<T>)) + shift;
  }
  Row extrema(int64_t i) const { return extrema_ + i * stride_; }

  // Row y of the image continued at its top and bottom.
  const Anywhere<T>* sourceRow(int64_t y) const {
    const int64_t from = borderIndex(y, size_.height, border_.kind, border_.top, border_.bottom);
    return from == kBorderValue ? constant_ : source_[from] - (before_.width * Channels - firstColumn_);
  }

  // Makes the ends of a row of extrema.
  void extendEnds(Row row) const {
    extendRow<kPixelSize>(row + before_.width * Channels, size_.width, border_, value_, -before_.width,
                          extended_ / Channels, row);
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
    prepareColumns();
    const int64_t most = std::min(height_, size_.height);
    auto* const rows = scratch_.take<const Anywhere<T>*>(height_ + most - 1);
    takeExtrema(most);
    for (int64_t y = 0; y < size_.height; y += most) {
      const int64_t count = std::min(most, size_.height - y);
      for (int64_t j = 0; j < height_ + count - 1; ++j) rows[j] = sourceRow(y - up_ + j);
      writeWindowsDown<T, op>(rows, height_, count, extrema(0) + firstColumn_, stride_, columns_);
      for (int64_t j = count - 1; j >= 0; --j) {  // upwards, since vectors reach into the row below
        extendEnds(extrema(j));
        writeWindows(extrema(j) + start_, width_, destination_[y + j]);
      }
    }
  }

  void byColumns() {
    const ColumnPlan plan = mask_.columns;
    prepareColumns();
    takeExtrema(plan.count);
    for (int64_t y = 0; y < size_.height; ++y) {
      const int32_t* row = plan.rows;
      for (int64_t k = 0; k < plan.count; ++k) {
        const ColumnKind kind = plan.kinds[k];
        Extremum column(extrema(k) + firstColumn_, columns_);
        if (kind.base >= 0) column.add(extrema(kind.base) + firstColumn_);
        for (int32_t i = 0; i < kind.added; ++i) column.add(sourceRow(y - up_ + *--row));
        column.write();
      }
      for (int64_t k = 0; k < plan.count; ++k) extendEnds(extrema(k));
      Extremum window(destination_[y], size_.width * Channels);
      for (int64_t i = 0; i < width_; ++i) {
        const int32_t kind = plan.kindOf[i];
        if (kind >= 0) window.add(extrema(kind) + start_ + i * Channels);
      }
      window.write();
    }
  }

  // Any mask, one member after the other.
  void byMembers() {
    const int64_t rows = before_.height + 1 + after_.height;
    const Row ring = anywhere(scratch_.take<T>(rows * extended_));
    const auto row = [&](int64_t y) { return ring + (y + before_.height) % rows * extended_; };
    for (int64_t y = -before_.height; y < after_.height; ++y) extend(y, row(y));
    for (int64_t y = 0; y < size_.height; ++y) {
      extend(y + after_.height, row(y + after_.height));
      Extremum extremum(destination_[y], size_.width * Channels, !mask_.isRectangle());
      for (int64_t j = 0; j < height_; ++j) {
        const uint8_t* const members = mask_.grid + (mask_.top + j) * mask_.size.width + mask_.left;
        const Row first = row(y - up_ + j) + start_;
        for (int64_t i = 0; i < width_; ++i) {
          if (members[i]) extremum.add(first + i * Channels);
        }
      }
      extremum.write();
    }
  }

  // Solid masks of floats: first along each row, then down the rows. The order is part of the promised bits, since
  // floats that are equal or not a number tell which one came last. Where the mask is a whole rectangle, windows are
  // done in blocks of as many as the mask has rows, and first comes the part of a window that lies below its block. The
  // blocks begin anew with every part of the image: the rows at its top and at its bottom that look beyond it, and
  // those in between. Other masks go from top to bottom; they come here only without a NaN.
  void byRowsInOrder() {
    const Row extended = anywhere(scratch_.take<T>(extended_ + laneCount<T>));
    std::fill_n(extended + extended_, laneCount<T>, T(0));  // is compared too: a NaN could stop callers with traps on
    const auto filter = [&](int64_t y, Row out) {           // tells whether the row holds a NaN
      extend(y, extended);
      const bool hasNaN = holdsNaN(extended, extended_);
      if (!hasNaN) {
        writeWindows(extended + start_, width_, out);
      } else {
        Extremum window(out, size_.width * Channels);
        for (int64_t i = 0; i < width_; ++i) window.add(extended + i * Channels);
        window.write();
      }
      return hasNaN;
    };
    if (height_ == 1) {
      for (int64_t y = 0; y < size_.height; ++y) filter(y - up_, destination_[y]);
      return;
    }

    const int64_t most = std::min(height_, size_.height), length = size_.width * Channels, slots = height_ + most - 1;
    auto* const rows = scratch_.take<const Anywhere<T>*>(slots);
    const Row ring = anywhere(scratch_.take<T>(slots * length));
    const auto filtered = [&](int64_t y) { return ring + (y + up_) % slots * length; };
    const bool isRectangle = mask_.isRectangle();
    int64_t next = -up_, lastWithNaN = next - 1;
    const auto writePart = [&](int64_t begin, int64_t end) {
      for (int64_t y = begin; y < end; y += most) {
        const int64_t first = y - up_, count = std::min(most, end - y);
        for (; next < first + height_ + count - 1; ++next) {
          if (filter(next, filtered(next))) lastWithNaN = next;
        }
        for (int64_t j = 0; j < height_ + count - 1; ++j) rows[j] = filtered(first + j);
        if (lastWithNaN < first) {
          const auto write = isRectangle ? writeWindowsDown<T, op> : writeWindowsDown<T, op, true>;
          write(rows, height_, count, destination_[y], destination_.step() / int64_t(sizeof(T)), length);
          continue;
        }
        for (int64_t j = 0; j < count; ++j) {
          Extremum window(destination_[y + j], length);
          for (int64_t i = height_; i < height_ + j; ++i) window.add(rows[i]);
          for (int64_t i = j; i < height_; ++i) window.add(rows[i]);
          window.write();
        }
      }
    };
    const bool inParts = isRectangle && width_ < size_.width && height_ < size_.height;
    const int64_t top = inParts && !border_.top ? up_ : 0;
    const int64_t bottom = size_.height - (inParts && !border_.bottom ? up_ : 0);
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
  const KelSizeL before_, after_;  // what is looked at beyond the image on the left and above, and opposite
  const int64_t extended_;         // elements of a row with all that is looked at beyond its ends
  const int64_t width_, height_;   // of the rectangle that holds all members of the mask,
  const int64_t up_;               // how far it begins above the pixel,
  const int64_t start_;            // and where in such a row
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
  T pixel[Channels];  // of its own, since the caller's may lie in the destination
  std::fill_n(pixel, Channels, kNeutral<T, op>);
  if (kindOf(border) == kelBorderConst) std::memcpy(pixel, value, sizeof pixel);
  if (kindOf(border) == kelBorderDefault) border = (border & kelBorderInMem) | kelBorderConst;
  Filter<T, Channels, op>(source, destination, size, Border(border), pixel, mask, buffer).run();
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

}  // namespace kel::morphology
