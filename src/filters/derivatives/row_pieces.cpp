/*
 * Settles once which columns the outer pieces read, then walks the region with next(). At each new
 * row enterRow() picks the source rows through borderIndex, or the copies of those already
 * overwritten. The middle piece points straight into them; outer ones are gathered in made_, which
 * later calls refill.
 */
#include "filters/derivatives/row_pieces.h"

#include <initializer_list>

#include "core/memory.h"

namespace kel::filters {

template <class T, int Radius>
RowPieces<T, Radius>::RowPieces(Rows<const T> source, KelSize region, KelBorderKind border, T borderValue, void* buffer,
                                bool inPlace)
    : source_(source),
      width_(region.width),
      height_(region.height),
      border_(border),
      borderValue_(borderValue),
      buffer_(static_cast<T*>(buffer) + Radius, (width_ + 2 * Radius) * int64_t(sizeof(T))),
      inPlace_(inPlace),
      cut_{0, border_.left ? 0 : Radius, width_ - (border_.right ? 0 : Radius), width_} {
  // A region too narrow for both cuts goes whole to the first piece: with Radius 2 and width 3,
  // cuts 0, 2, 1, 3 become 0, 3, 3, 3.
  if (cut_[1] > cut_[2]) cut_[1] = cut_[2] = width_;
  for (const int p : {0, 2}) {
    for (int64_t x = cut_[p] - Radius; x < cut_[p + 1] + Radius; ++x) {
      column_[p][x - cut_[p] + Radius] = borderIndex(x, width_, border_.kind, border_.left, border_.right);
    }
  }
  if (border_.kind == kelBorderConst) fillPixels<sizeof(T)>(&borderValue, buffer, width_ + 2 * Radius);
}

template <class T, int Radius> void RowPieces<T, Radius>::enterRow() {
  ++y;
  // Slot 0 is left for border values. With Radius 2, rows 5, 6 and 7 lie in slots 3, 1 and 2, and
  // row 8 replaces row 5.
  const auto kept = [&](int64_t y) { return buffer_[1 + y % (Radius + 1)]; };
  if (inPlace_) {
    const int64_t left = border_.left ? -Radius : 0, right = width_ + (border_.right ? Radius : 0);
    CopyRowKernel_8u(source_[y] + left, kept(y) + left, (right - left) * int64_t(sizeof(T)));
  }
  rowsMade = false;
  for (int k = 0; k < kRows; ++k) {
    const int64_t wanted = y + k - Radius;
    const int64_t from = borderIndex(wanted, height_, border_.kind, border_.top, border_.bottom);
    // Row y counts too: results of its first pieces land before its later pieces are read.
    const bool overwritten = inPlace_ && from >= 0 && from <= y;
    whole_[k] = from == kBorderValue ? buffer_[0] : overwritten ? kept(from) : source_[from];
    rowsMade |= from != wanted;
  }
}

template <class T, int Radius> bool RowPieces<T, Radius>::next() {
  do {
    if (++piece_ == 3) {
      if (y + 1 == height_) return false;
      enterRow();
      piece_ = 0;
    }
  } while (cut_[piece_] == cut_[piece_ + 1]);

  x = cut_[piece_];
  width = cut_[piece_ + 1] - x;
  columnsMade = piece_ != 1;
  for (int k = 0; k < kRows; ++k) row[k] = columnsMade ? anywhere<const T>(made_[k]) + Radius : whole_[k] + x;
  if (columnsMade) {
    for (int64_t i = 0; i < width + 2 * Radius; ++i) {
      const int64_t from = column_[piece_][i];
      for (int k = 0; k < kRows; ++k) made_[k][i] = from == kBorderValue ? borderValue_ : T(whole_[k][from]);
    }
  }
  return true;
}

// The bodies are compiled here, so another type or radius needs its own line to link.
template class RowPieces<uint8_t, 1>;
template class RowPieces<uint8_t, 2>;
template class RowPieces<float, 1>;
template class RowPieces<float, 2>;

}  // namespace kel::filters
