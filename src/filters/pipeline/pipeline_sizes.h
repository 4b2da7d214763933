// How many bytes of work memory a row or a column stage takes, slack for alignment included.
//
// Callers allocate by these numbers, so they are fixed, whatever a stage really uses. Filters that are
// built of both stages add them up in 64 bits and report the sum with reportSize.
#pragma once

#include <cstdint>

#include "core/buffer_size.h"
#include "core/rows.h"

namespace kel::filters {

// Row stages depend on the kernel only.
inline int64_t RowPipelineBufferSize_16s_C1R(int64_t kernelSize) { return 48 * kernelSize + 112; }
inline int64_t RowPipelineBufferSize_16s_C3R(int64_t kernelSize) { return 40 * kernelSize + 96; }
inline int64_t RowPipelineBufferSize_16u_C1R(int64_t kernelSize) { return 48 * kernelSize + 80; }
inline int64_t RowPipelineBufferSize_16u_C3R(int64_t kernelSize) { return 112 * kernelSize + 80; }
inline int64_t RowPipelineBufferSize_32f_C1R(int64_t kernelSize) { return 64 * kernelSize + 96; }
inline int64_t RowPipelineBufferSize_32f_C3R(int64_t kernelSize) { return 192 * kernelSize + 96; }
inline int64_t RowPipelineBufferSize_8u16s_C1R(int64_t kernelSize) { return 36 * kernelSize + 144; }
inline int64_t RowPipelineBufferSize_8u16s_C3R(int64_t kernelSize) { return 60 * kernelSize + 144; }
inline int64_t RowPipelineBufferSize_Low_16s_C1R(int64_t kernelSize) { return 24 * kernelSize + 96; }
inline int64_t RowPipelineBufferSize_Low_16s_C3R(int64_t kernelSize) { return 208 * kernelSize + 96; }

// Column stages depend on the width in pixels, or on the kernel.
inline int64_t ColumnPipelineBufferSize_16s_C1R(int64_t width) { return roundUp(width, 4) * 12 + 64; }
inline int64_t ColumnPipelineBufferSize_16s_C3R(int64_t width) { return roundUp(width, 4) * 36 + 64; }
inline int64_t ColumnPipelineBufferSize_16u_C3R(int64_t width) { return roundUp(3 * width, 4) * 36 + 32; }
inline int64_t ColumnPipelineBufferSize_32f_C1R(int64_t kernelSize) { return 16 * kernelSize + 32; }

// Answers a query for one of these sizes. Every query wants a region and a kernel, whatever it counts.
inline KelResult reportPipelineSize(KelSize roiSize, int32_t kernelSize, int64_t bytes, int* pBufferSize) {
  if (!pBufferSize) return kelErrNullPtr;
  if (isEmpty(roiSize) || kernelSize < 1) return kelErrSize;
  return reportSize(bytes, pBufferSize);
}

}  // namespace kel::filters
