#include "core/memory.h"

#include "core/simd.h"

namespace kel {

void CopyRowKernel_8u(const void* src, void* dst, int64_t bytes) {
  const char* from = static_cast<const char*>(src);
  char* to = static_cast<char*>(dst);
  if (bytes < 16) {
    for (; bytes > 0; --bytes) *to++ = *from++;
    return;
  }
  // The first and the last 16 bytes as they lie; between them aligned stores, which may overlap both.
  const char* const last = from + bytes - 16;
  const Bytes head = load<Bytes>(from), tail = load<Bytes>(last);
  char* const end = to + bytes - 16;
  store(to, head);
  const int64_t toBoundary = 16 - int64_t(reinterpret_cast<uintptr_t>(to) & 15);
  from += toBoundary, to += toBoundary;
  for (; to + 48 <= end; from += 64, to += 64) {
    const Bytes a = load<Bytes>(from), b = load<Bytes>(from + 16), c = load<Bytes>(from + 32),
                d = load<Bytes>(from + 48);
    store(to, a), store(to + 16, b), store(to + 32, c), store(to + 48, d);
  }
  for (; to < end; from += 16, to += 16) store(to, load<Bytes>(from));
  store(end, tail);
}

}  // namespace kel
