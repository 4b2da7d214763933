// A region with its border as small filters see it: row by row, in pieces that need no thought of borders.
#pragma once

#include "core/border.h"
#include "core/rows.h"

namespace kel {

// The pieces follow each other from top to bottom and from left to right: a few pixels beside each side that
// is not in memory, and between them the rest of the row, which is read where it is.
//
//   for (RowPieces<float, 1> piece(source, region, ...); piece.next();) filter(piece);
template <class T, int Radius> class RowPieces {
 public:
  static constexpr int kRows = 2 * Radius + 1;

  // Where the piece lies in the region, and whether it is one of those beside a side.
  int64_t x = 0, y = -1, width = 0;
  bool atSide = false;
  // The source rows around it, from top to bottom, each from the piece's first column on. They can be read
  // as far as Radius pixels to its left and right.
  Anywhere<const T>* row[kRows];

  // The buffer holds a row of border values. If results overwrite the source, the rows that are still needed
  // are kept there too: Radius + 1 more. All are as long as the region is wide, and 2 * Radius pixels.
  RowPieces(Rows<const T> source, KelSize region, KelBorderKind border, T borderValue, void* buffer,
            bool inPlace = false);
  bool next();

 private:
  void enterRow();

  const Rows<const T> source_;
  const KelSize region_;
  const Border border_;
  const T borderValue_;
  const Rows<T> kept_;  // the first row has the border values
  const bool inPlace_;
  int64_t cut_[4];  // where pieces begin and end
  int piece_ = 3;
  Anywhere<const T>* whole_[kRows];  // the source rows from column 0 on
  int64_t column_[3][4 * Radius];    // of the source, beside the sides
  T continued_[kRows][4 * Radius];   // pixels from there
};

}  // namespace kel
