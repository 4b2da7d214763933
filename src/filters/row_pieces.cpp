/*
 * Walks a region row by row in up to three pieces per row, with border columns looked up in tables
 * the constructor builds once. On each new row, next() has enterRow() choose the source rows
 * around it. Side pieces are assembled from those pixel by pixel, while the middle one points
 * straight into them.
 */
#include "filters/row_pieces.h"

#include "core/memory.h"

namespace kel {

template <class T, int Radius>
RowPieces<T, Radius>::RowPieces(Rows<const T> source, KelSize region, KelBorderKind border, T borderValue, void* buffer,
                                bool inPlace)
    : source_(source),
      region_(region),
      border_(border),
      borderValue_(borderValue),
      kept_(static_cast<T*>(buffer) + Radius, (region.width + 2 * Radius) * int64_t(sizeof(T))),
      inPlace_(inPlace),
      cut_{0, border_.left ? 0 : Radius, region.width - (border_.right ? 0 : Radius), region.width} {
  // Too narrow for two side pieces, so the left one takes the whole row: with Radius 2, width 3
  // and neither side in memory, cuts 0 2 1 3 become 0 3 3 3.
  if (cut_[1] > cut_[2]) cut_[1] = cut_[2] = region.width;
  for (int p = 0; p < 3; p += 2) {
    for (int64_t x = cut_[p] - Radius; x < cut_[p + 1] + Radius; ++x) {
      column_[p][x - cut_[p] + Radius] = borderIndex(x, region.width, border_.kind, border_.left, border_.right);
    }
  }
  if (border_.kind == kelBorderConst) fillPixels<sizeof(T)>(&borderValue, buffer, region.width + 2 * Radius);
}

template <class T, int Radius> void RowPieces<T, Radius>::enterRow() {
  ++y;
  if (inPlace_) {
    const int64_t left = border_.left ? -Radius : 0, right = region_.width + (border_.right ? Radius : 0);
    // Must happen before results overwrite row y. Slots repeat every Radius + 1 rows, so rows y -
    // Radius to y stay available.
    CopyRowKernel_8u(source_[y] + left, kept_[1 + y % (Radius + 1)] + left, (right - left) * int64_t(sizeof(T)));
  }
  for (int k = 0; k < kRows; ++k) {
    const int64_t from = borderIndex(y + k - Radius, region_.height, border_.kind, border_.top, border_.bottom);
    const bool overwritten = inPlace_ && from >= 0 && from <= y;
    whole_[k] = from == kBorderValue ? kept_[0] : overwritten ? kept_[1 + from % (Radius + 1)] : source_[from];
  }
}

template <class T, int Radius> bool RowPieces<T, Radius>::next() {
  do {
    // piece_ starts at 3, so the first call enters row 0.
    if (++piece_ > 2) {
      if (y + 1 == region_.height) return false;
      enterRow();
      piece_ = 0;
    }
  } while (cut_[piece_] == cut_[piece_ + 1]);

  x = cut_[piece_];
  width = cut_[piece_ + 1] - x;
  atSide = piece_ != 1;
  for (int k = 0; k < kRows; ++k) row[k] = atSide ? anywhere<const T>(continued_[k]) + Radius : whole_[k] + x;
  if (atSide) {
    for (int i = 0; i < width + 2 * Radius; ++i) {
      const int64_t from = column_[piece_][i];
      for (int k = 0; k < kRows; ++k) continued_[k][i] = from == kBorderValue ? borderValue_ : T(whole_[k][from]);
    }
  }
  return true;
}

// Other types or radii need a line here to link.
template class RowPieces<uint8_t, 1>;
template class RowPieces<uint8_t, 2>;
template class RowPieces<float, 1>;
template class RowPieces<float, 2>;

}  // namespace kel
