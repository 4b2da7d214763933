// Dilation and erosion that compare pixels in a certain order. Floats can tell: of two that are equal or of which one
// is not a number, the later one is taken.
#pragma once

#include <bit>
#include <cmath>

#include "core/extend.h"
#include "core/scratch.h"
#include "morphology/extremum.h"
#include "morphology/masked_image.h"

namespace kel::morphology {

template <class T, int Channels, Op op> class InOrder {
 public:
  InOrder(const MaskedImage<T, Channels>& image, Rows<T> destination, void* buffer)
      : image_(image), destination_(destination), scratch_(buffer) {}

  // Any mask, one member after the other.
  void byMembers() {
    const KelSizeL before = image_.before, after = image_.after;
    const int64_t rows = before.height + 1 + after.height;  // what is looked at for a row of results
    const Row ring = anywhere(scratch_.take<T>(rows * image_.extended));
    for (int64_t y = -before.height; y < after.height; ++y) extend(y, ring + (y + before.height) * image_.extended);
    for (int64_t y = 0; y < image_.size.height; ++y) {
      const int64_t top = y % rows;
      const auto row = [&](int64_t i) {
        const int64_t place = top + before.height + i;
        return ring + (place < rows ? place : place - rows) * image_.extended;
      };
      extend(y + after.height, row(after.height));
      Extremum extremum(destination_[y], length_, !image_.mask.isRectangle());
      image_.mask.forEachMember([&](int64_t i, int64_t j) { extremum.add(row(j) + (before.width + i) * Channels); });
      extremum.write();
    }
  }

  // Solid masks: first along each row, then down the rows. The order is part of the promised bits. Where the mask is a
  // whole rectangle, windows are done in blocks of as many as the mask has rows, and first comes the part of a window
  // that lies below its block. The blocks begin anew with every part of the image: the rows at its top and at its
  // bottom that look beyond it, and those in between. Other masks go from top to bottom; they come here only without a
  // NaN.
  void byRows() {
    const KelSizeL size = image_.size, members = image_.mask.used();
    const int64_t up = image_.mask.before().height;
    const Row extended = anywhere(scratch_.take<T>(image_.extended + laneCount<T>));
    // What lies behind the row is compared too: a NaN could stop callers with traps on.
    std::fill_n(extended + image_.extended, laneCount<T>, T(0));
    if (members.height == 1) {
      for (int64_t y = 0; y < size.height; ++y) filterAlong(y - up, extended, destination_[y]);
      return;
    }

    const int64_t most = std::min(members.height, size.height), slots = members.height + most - 1;
    auto* const rows = scratch_.take<const Anywhere<T>*>(slots);
    const Row ring = anywhere(scratch_.take<T>(slots * length_));
    const auto filtered = [&](int64_t y) { return ring + (y + up) % slots * length_; };
    const bool isRectangle = image_.mask.isRectangle();
    int64_t next = -up, lastWithNaN = next - 1;
    const auto writePart = [&](int64_t begin, int64_t end) {
      for (int64_t y = begin; y < end; y += most) {
        const int64_t first = y - up, count = std::min(most, end - y);
        for (; next < first + members.height + count - 1; ++next) {
          if (filterAlong(next, extended, filtered(next))) lastWithNaN = next;
        }
        for (int64_t j = 0; j < members.height + count - 1; ++j) rows[j] = filtered(first + j);
        if (lastWithNaN < first) {
          const auto write = isRectangle ? writeWindowsDown<T, op> : writeWindowsDown<T, op, true>;
          write(rows, members.height, count, destination_[y], destination_.step() / int64_t(sizeof(T)), length_);
          continue;
        }
        for (int64_t j = 0; j < count; ++j) {
          Extremum window(destination_[y + j], length_);
          for (int64_t i = members.height; i < members.height + j; ++i) window.add(rows[i]);
          for (int64_t i = j; i < members.height; ++i) window.add(rows[i]);
          window.write();
        }
      }
    };
    const bool inParts = isRectangle && members.width < size.width && members.height < size.height;
    const int64_t top = inParts && !image_.border.top ? up : 0;
    const int64_t bottom = size.height - (inParts && !image_.border.bottom ? up : 0);
    writePart(0, top);
    writePart(top, bottom);
    writePart(bottom, size.height);
  }

  // Whether floats could tell that they were not compared from member to member: by a NaN, by what loses against the
  // neutral value that comes first, and by zeros of both signs, of which the last one is taken. For solid masks, that
  // one is found in any case.
  bool orderMatters() const {
    const Border& border = image_.border;
    const int64_t left = border.left ? image_.before.width : 0, right = border.right ? image_.after.width : 0;
    const int64_t top = border.top ? image_.before.height : 0, bottom = border.bottom ? image_.after.height : 0;
    const int accepted = image_.mask.isSolid ? 3 : 2;
    int found = border.kind == kelBorderConst ? traces(anywhere(image_.value), Channels) : 0;
    for (int64_t y = -top; y < image_.size.height + bottom && found <= accepted; ++y) {
      found |= traces(image_.rows[y] - left * Channels, (left + image_.size.width + right) * Channels);
    }
    return found > accepted;
  }

 private:
  using Row = Anywhere<T>*;
  using Extremum = ExtremumOfRows<T, op>;

  // Row y of the image continued beyond its edges, from the first column that the mask reaches.
  void extend(int64_t y, Row out) const {
    const BorderedImage image{{reinterpret_cast<const uint8_t*>(image_.rows.first()), image_.rows.step()},
                              image_.size.width,
                              image_.size.height,
                              image_.border,
                              image_.value};
    constexpr int pixelSize = Channels * int(sizeof(T));
    extendImage<pixelSize>(image, -image_.before.width, y, {image_.extended / Channels, 1},
                           {reinterpret_cast<uint8_t*>(out), 0});
  }

  // The windows along row y, which is put into `extended` first. Tells whether it holds a NaN.
  bool filterAlong(int64_t y, Row extended, Row out) const {
    extend(y, extended);
    const bool hasNaN = holdsNaN(extended, image_.extended);
    const Row first = extended + image_.start;
    const int64_t width = image_.mask.used().width;
    if (!hasNaN) {
      writeWindows<T, op, Channels>(first, width, out, length_);
    } else {
      Extremum window(out, length_);
      for (int64_t i = 0; i < width; ++i) window.add(first + i * Channels);
      window.write();
    }
    return hasNaN;
  }

  // One comparison looks at two numbers: those of the two halves of the row, which overlap if its length is odd.
  static bool holdsNaN(const Anywhere<T>* row, int64_t length) {
    const int64_t half = (length + 1) / 2;
    const Anywhere<T>* const second = row + length - half;
    int found = 0;
    for (int64_t x = 0; x < half; ++x) found |= std::isunordered(T(row[x]), T(second[x]));
    return found;
  }

  // The sum of 1 for a zero, 2 for a negative one, and 4 for anything else that could tell.
  static int traces(const Anywhere<const T>* row, int64_t length) {
    int zeros = 0, negativeZeros = 0, others = 0;
    for (int64_t x = 0; x < length; ++x) {
      const T value = row[x];
      zeros |= std::bit_cast<int32_t>(value) == 0;
      negativeZeros |= std::bit_cast<int32_t>(value) == INT32_MIN;
      others |= !(op == Op::Dilate ? value >= kNeutral<T, op> : value <= kNeutral<T, op>);
    }
    return zeros | negativeZeros << 1 | others << 2;
  }

  const MaskedImage<T, Channels>& image_;
  const Rows<T> destination_;
  Scratch scratch_;
  const int64_t length_ = image_.size.width * Channels;  // of a row of results
};

}  // namespace kel::morphology
