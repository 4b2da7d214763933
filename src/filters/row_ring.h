// Rows that were filtered along, kept while a filter combines them down the columns.
//
// There are as many of them as a column has taps. The walk down an image filters each of its rows once, into the
// place of one that is no longer needed:
//
//   taps = 3      y = 0      y = 1      y = 2      y = 3
//   place 0     > row -1     row 2      row 2    > row 2
//   place 1       row 0    > row 0      row 3      row 3      > the window's top
//   place 2       row 1      row 1    > row 1      row 4
//
// Rows beyond the image that are the same as one in it are copied from there, not filtered again: an image
// that is overwritten on the way down no longer has it.
#pragma once

#include <cstring>
#include <initializer_list>

#include "core/border.h"
#include "core/scratch.h"
#include "filters/function_reference.h"

namespace kel::filters {

template <class T> class RowRing {
 public:
  // `memory` holds `taps` rows of `length` values, or has `room` for longer ones: then they lie as far apart as is
  // best. A window with an even number of taps reaches one row further down than up.
  RowRing(T* memory, int64_t length, int64_t taps, int64_t room = 0)
      : memory_(memory), length_(length), pitch_(length), taps_(taps) {
    if (rowPitch<T>(length) <= room) pitch_ = rowPitch<T>(length);
  }

  // The window's rows from top to bottom. Those from `top` on lie one after the other, and then those before it.
  T* operator[](int64_t tap) const { return place(top_ + tap < taps_ ? top_ + tap : top_ + tap - taps_); }
  T* place(int64_t i) const { return memory_ + i * pitch_; }
  int64_t top() const { return top_; }
  int64_t length() const { return length_; }
  int64_t taps() const { return taps_; }

  // Calls combine(y) for every row of an image, when the window stands around it. Before that, filter(row, out)
  // has filled all rows of the window. `source` says which row stands for one beyond the image: itself if it is
  // to be filtered like the others, or kBorderValue, which then is the row that `filter` gets.
  [[gnu::noinline]] void walk(int64_t height, FunctionReference<int64_t(int64_t)> source,
                              FunctionReference<void(int64_t, T*)> filter, FunctionReference<void(int64_t)> combine) {
    const int64_t above = (taps_ - 1) / 2, below = taps_ - 1 - above;
    const auto placeOf = [&](int64_t row) { return place((row + above) % taps_); };
    const auto enter = [&](int64_t row, int64_t from) {
      if (from == row || from == kBorderValue)
        filter(from, placeOf(row));
      else
        std::memmove(placeOf(row), placeOf(from), size_t(length_) * sizeof(T));  // at times one and the same place
    };

    for (const bool copies : {false, true}) {  // which need their originals
      for (int64_t row = -above; row <= below; ++row) {
        const int64_t from = source(row);
        if (copies == (from != row)) enter(row, from);
      }
    }
    for (int64_t y = 0; y < height; ++y) {
      if (y > 0) enter(y + below, source(y + below));
      top_ = y % taps_;
      combine(y);
    }
  }

 private:
  T* memory_;
  int64_t length_, pitch_, taps_, top_ = 0;
};

}  // namespace kel::filters
