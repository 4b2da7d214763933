// Dilation and erosion that take the extrema down the columns first, straight from the image, and then along the row of
// them. Only there the left and right border is made: that of a row of extrema is the same as the extrema of the
// border.
#pragma once

#include "core/buffer_size.h"
#include "core/extend.h"
#include "core/scratch.h"
#include "morphology/extremum.h"
#include "morphology/masked_image.h"
#include "morphology/square3.h"

namespace kel::morphology {

template <class T, int Channels, Op op> class ColumnsFirst {
 public:
  ColumnsFirst(const MaskedImage<T, Channels>& image, Rows<T> destination, void* buffer)
      : image_(image),
        destination_(destination),
        scratch_(buffer),
        first_(image.border.left ? 0 : image.before.width * Channels),
        length_(image.extended - first_ - (image.border.right ? 0 : image.after.width * Channels)) {
    if (image.border.kind == kelBorderConst && image.before.height + image.after.height > 0) {
      constant_ = anywhere(scratch_.take<T>(length_));
      fillPixels<kPixelSize>(image.value, constant_, length_ / Channels);
    }
  }

  // For a whole 3 x 3 square, and images of at least two rows that are as long as Square3 needs.
  void bySquares3() {
    const KelSizeL size = image_.size;
    const auto row = [&](int64_t y) { return sourceRow(y) + Channels - first_; };  // from its first pixel on
    for (int64_t y = 0; y < size.height; y += 2) {
      y = std::min(y, size.height - 2);  // the last of an odd number of rows is done with the one before it
      const Square3<T, Channels, op> squares{{row(y - 1), row(y), row(y + 1), row(y + 2)},
                                             {destination_[y], destination_[y + 1]}};
      squares.write(size.width * Channels, image_.border, constant_);
    }
  }

  // For solid masks.
  void byRectangle() {
    const KelSizeL size = image_.size, members = image_.mask.used();
    const int64_t most = std::min(members.height, size.height);
    auto* const rows = scratch_.take<const Anywhere<T>*>(members.height + most - 1);
    takeExtrema(most);
    const bool isColumn = image_.extended == size.width * Channels;  // then its extrema are the results
    for (int64_t y = 0; y < size.height; y += most) {
      const int64_t count = std::min(most, size.height - y);
      for (int64_t j = 0; j < members.height + count - 1; ++j) rows[j] = sourceRow(y - up_ + j);
      if (isColumn) {
        writeWindowsDown<T, op>(rows, members.height, count, destination_[y], destination_.step() / int64_t(sizeof(T)),
                                length_);
        continue;
      }
      if (members.height > 1) {
        writeWindowsDown<T, op>(rows, members.height, count, extrema(0) + first_, pitch_, length_);
      }
      for (int64_t j = 0; j < count; ++j) {
        extend(members.height > 1 ? extrema(j) + first_ : rows[0], extrema(j));
        writeWindows<T, op, Channels>(extrema(j) + image_.start, members.width, destination_[y + j],
                                      size.width * Channels);
      }
    }
  }

  // For masks with a plan of their columns.
  void byPlan() {
    const ColumnPlan plan = image_.mask.columns;
    const int64_t width = image_.mask.used().width;
    takeExtrema(plan.count);
    for (int64_t y = 0; y < image_.size.height; ++y) {
      const int32_t* row = plan.rows;
      for (int64_t k = 0; k < plan.count; ++k) {
        const ColumnKind kind = plan.kinds[k];
        ExtremumOfRows<T, op> column(extrema(k) + first_, length_);
        if (kind.base >= 0) column.add(extrema(kind.base) + first_);
        for (int32_t i = 0; i < kind.added; ++i) column.add(sourceRow(y - up_ + *--row));
        column.write();
      }
      for (int64_t k = 0; k < plan.count; ++k) extend(extrema(k) + first_, extrema(k));
      ExtremumOfRows<T, op> window(destination_[y], image_.size.width * Channels);
      for (int64_t i = 0; i < width; ++i) {
        const int32_t kind = plan.kindAt[i];
        if (kind >= 0) window.add(extrema(kind) + image_.start + i * Channels);
      }
      window.write();
    }
  }

 private:
  static constexpr int kPixelSize = Channels * int(sizeof(T));

  // Row y of the image continued at its top and bottom, from the first column that lies in memory.
  const Anywhere<T>* sourceRow(int64_t y) const {
    const Border& border = image_.border;
    const int64_t from = borderIndex(y, image_.size.height, border.kind, border.top, border.bottom);
    return from == kBorderValue ? constant_ : image_.rows[from] - (image_.before.width * Channels - first_);
  }

  // Takes room for rows of extrema, which have room for one more vector behind the last. What comes from memory begins
  // at a multiple of 16 bytes.
  void takeExtrema(int64_t count) {
    pitch_ = rowPitch<T>(roundUp(image_.extended, laneCount<T>));
    const int64_t shift = roundUp(first_, laneCount<T>) - first_;
    extrema_ = anywhere(scratch_.take<T>(shift + count * pitch_ + laneCount<T>)) + shift;
  }
  Anywhere<T>* extrema(int64_t i) const { return extrema_ + i * pitch_; }

  // Continues a row of extrema, given from the first column that lies in memory, beyond its ends. Its middle may
  // already be where it belongs.
  void extend(const Anywhere<T>* columns, Anywhere<T>* out) const {
    const int64_t left = image_.before.width;
    extendRow<kPixelSize>(columns + (left * Channels - first_), image_.size.width, image_.border, image_.value, -left,
                          image_.extended / Channels, out);
  }

  const MaskedImage<T, Channels>& image_;
  const Rows<T> destination_;
  Scratch scratch_;
  const int64_t first_, length_;                    // elements of an extended row that lie in memory
  const int64_t up_ = image_.mask.before().height;  // how far the members' rectangle begins above the pixel
  Anywhere<T>* constant_ = nullptr;                 // a row of a constant border
  Anywhere<T>* extrema_ = nullptr;
  int64_t pitch_ = 0;
};

}  // namespace kel::morphology
