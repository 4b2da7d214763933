// Cuts areas out of the caller's work buffer, which may start at any address.
#pragma once

#include <cstdint>
#include <cstring>

namespace kel {

// Takes areas from front to back; a size query counts the same areas in the same order, each with
// up to alignment - 1 bytes in front of it.
class Scratch {
 public:
  explicit Scratch(void* buffer) : next_(static_cast<char*>(buffer)) {}

  template <class T> T* take(int64_t count, int alignment = 16) {
    next_ += -reinterpret_cast<uintptr_t>(next_) & uintptr_t(alignment - 1);
    T* area = reinterpret_cast<T*>(next_);
    next_ += count * int64_t(sizeof(T));
    return area;
  }

  // The same, cleared. Rows beyond whose ends vectors compute need that too: leftover bytes could stop a caller with
  // floating-point traps on.
  template <class T> T* takeZeros(int64_t count, int alignment = 16) {
    T* const area = take<T>(count, alignment);
    std::memset(area, 0, size_t(count) * sizeof(T));
    return area;
  }

 private:
  char* next_;
};

// How far apart rows of so many values lie best. Rows that begin a multiple of 512 bytes apart share places in the
// first-level cache, so these lie a cache line further apart.
template <class T> int64_t rowPitch(int64_t length) {
  constexpr int64_t line = 64 / sizeof(T);
  return length % (8 * line) == 0 ? length + line : length;
}

}  // namespace kel
