#include "morphology/flat.h"

#include "core/border/extend.h"
#include "core/scratch.h"
#include "morphology/extremum.h"

namespace kel {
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
        reach_(mask.reach()),
        extended_((size.width + 2 * reach_.width) * Channels),
        scratch_(buffer) {}

  void run() {
    if (mask_.copies()) return copy();
    if (std::is_floating_point_v<T> && mask_.isRectangle() && mask_.size.height > 1) return byRowsInOrder();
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

  // Rectangles of floats: first along each row, then down the rows, each time one pixel after the other. The order is
  // part of the promised bits, since floats that are equal or not a number tell which came last. Rows are taken as
  // they lie in a ring that begins anew with every part of the image: the rows at its top and at its bottom that look
  // beyond it, and those in between.
  void byRowsInOrder() {
    const int64_t rows = mask_.size.height, length = size_.width * Channels;
    const Row ring = anywhere(scratch_.take<T>(rows * length)), extended = anywhere(scratch_.take<T>(extended_));
    const auto row = [&](int64_t y) { return ring + (y + reach_.height) % rows * length; };
    const auto fill = [&](int64_t y) {
      extend(y, extended);
      Extremum extremum(row(y), length);
      for (int64_t i = 0; i < mask_.size.width; ++i) extremum.add(extended + i * Channels);
      extremum.write();
    };

    for (int64_t y = -reach_.height; y < reach_.height; ++y) fill(y);
    const bool inParts = mask_.size.width < size_.width && rows < size_.height;
    int64_t first = 0;  // row of the part
    for (int64_t y = 0; y < size_.height; ++y) {
      fill(y + reach_.height);
      if (inParts && !border_.top && y == reach_.height) first = y;
      if (inParts && !border_.bottom && y == size_.height - reach_.height) first = y;
      Extremum extremum(destination_[y], length);
      for (int64_t j = 0; j < rows; ++j) {
        const int64_t slot = j - (y - first) % rows;
        extremum.add(row(y - reach_.height + (slot < 0 ? slot + rows : slot)));
      }
      extremum.write();
    }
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
