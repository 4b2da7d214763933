// Ranges in blocks of a fixed length, which the compiler turns into vectors.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

namespace kel {

// Calls change(in, out) with arrays of Length elements at any address of their own; the last block is filled
// up with zeros. Source and destination may be the same range.
template <int Length, class Src, class Dst, class Change>
void forBlocks(const Src* src, Dst* dst, int64_t n, Change change) {
  const char* from = reinterpret_cast<const char*>(src);
  char* to = reinterpret_cast<char*>(dst);
  const auto block = [&](size_t count) {
    Src in[Length] = {};
    Dst out[Length];
    std::memcpy(in, from, count * sizeof(Src));
    change(in, out);
    std::memcpy(to, out, count * sizeof(Dst));
  };
  for (; n >= Length; n -= Length, from += Length * sizeof(Src), to += Length * sizeof(Dst)) block(Length);
  if (n > 0) block(size_t(n));
}

// The same for a function of one element.
template <class Src, class Dst, class Change> void forElements(const Src* src, Dst* dst, int64_t n, Change change) {
  constexpr int length = 64 / int(std::min(sizeof(Src), sizeof(Dst)));
  forBlocks<length>(src, dst, n, [=](const Src* in, Dst* out) {
    for (int i = 0; i < length; ++i) out[i] = change(in[i]);
  });
}

}  // namespace kel
