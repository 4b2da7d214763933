// A region with its border as small filters see it: row by row, in pieces that need no thought of borders.
#pragma once

#include "core/border.h"
#include "core/rows.h"

namespace kel::filters {

// The pieces follow each other from top to bottom and from left to right: the few pixels beside a side that
// is not in memory, and between them the rest of the row, whose source is read where it is.
//
//   RowPieces<float, 1> piece(source, region, border, borderValue, buffer);
//   while (piece.next()) filter(piece);
template <class T, int Radius> class RowPieces {
 public:
  int64_t x = 0, y = -1, width = 0;  // where the piece lies in the region

  // The source rows around it, from top to bottom, each from the piece's first column on. They can be read
  // Radius pixels further than the piece to both sides.
  static constexpr int kRows = 2 * Radius + 1;
  Anywhere<const T>* row[kRows];
  bool rowsMade = false, columnsMade = false;  // does the border rule make some of their pixels?

  // The buffer holds a row of border values and, if the results overwrite the source, the Radius + 1 rows
  // that are still needed. Each is 2 * Radius pixels longer than the region is wide.
  RowPieces(Rows<const T> source, KelSize region, KelBorderKind border, T borderValue, void* buffer,
            bool inPlace = false);
  RowPieces(const RowPieces&) = delete;
  RowPieces& operator=(const RowPieces&) = delete;

  bool next();  // false after the last one

 private:
  void enterRow();

  const Rows<const T> source_;
  const int64_t width_, height_;
  const Border border_;
  const T borderValue_;
  const Rows<T> buffer_;
  const bool inPlace_;

  int piece_ = 2;                    // of three in each row, some of them empty
  int64_t cut_[4];                   // where they begin and end
  Anywhere<const T>* whole_[kRows];  // the source rows from column 0 on
  int64_t column_[3][4 * Radius];    // which ones the outer pieces read
  T made_[kRows][4 * Radius];        // and what is there
};

}  // namespace kel::filters
