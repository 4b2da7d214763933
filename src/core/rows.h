// Images as the engines see them: rows of elements that may lie at any address.
#pragma once

#include <cstdint>
#include <type_traits>

#include "kelcv/types.h"

namespace kel {

// An element at any address, aligned or not. Callers may pass images and buffers that start
// anywhere; the compiler vectorises loops over these with unaligned loads and stores, where plain
// float* loops would be undefined and could crash. Bytes need no such care and stay plain bytes.
template <class T> struct __attribute__((packed, may_alias)) Unaligned {
  T value;
  operator T() const { return value; }
  Unaligned& operator=(T v) {
    value = v;
    return *this;
  }
};

template <class T>
using Anywhere =
    std::conditional_t<sizeof(T) == 1, T,
                       std::conditional_t<std::is_const_v<T>, const Unaligned<std::remove_const_t<T>>, Unaligned<T>>>;

template <class T> Anywhere<T>* anywhere(T* p) { return reinterpret_cast<Anywhere<T>*>(p); }

// A region's first element and its row step in bytes: the one place where a row number becomes an
// address. Everything is formed in 64 bits, so that no offset wraps, however large the image.
template <class T> class Rows {
 public:
  Rows(T* first, int64_t stepInBytes) : first_(first), step_(stepInBytes) {}
  operator Rows<const T>() const requires(!std::is_const_v<T>) { return {first_, step_}; }

  explicit operator bool() const { return first_ != nullptr; }
  T* first() const { return first_; }
  int64_t step() const { return step_; }

  Anywhere<T>* operator[](int64_t y) const {
    using Byte = std::conditional_t<std::is_const_v<T>, const char, char>;
    return reinterpret_cast<Anywhere<T>*>(reinterpret_cast<Byte*>(first_) + y * step_);
  }

  // The region that begins y rows down and x elements to the right.
  Rows from(int64_t y, int64_t x) const { return {reinterpret_cast<T*>((*this)[y] + x), step_}; }

  bool isShorterThan(int64_t elements) const { return step_ < elements * int64_t(sizeof(T)); }
  bool splitsElements() const { return step_ % int64_t(sizeof(T)) != 0; }

 private:
  T* first_;
  int64_t step_;
};

// Do two regions share memory? Not if they lie side by side in one image, where their rows only take turns. Widths
// count elements, steps are positive.
template <class A, class B> bool overlap(Rows<A> a, KelSizeL sizeA, Rows<B> b, KelSizeL sizeB) {
  const auto address = [](const void* p) { return reinterpret_cast<intptr_t>(p); };
  const int64_t rowA = sizeA.width * int64_t(sizeof(A)), rowB = sizeB.width * int64_t(sizeof(B));
  const int64_t fromAToB = address(b.first()) - address(a.first());
  if (fromAToB >= (sizeA.height - 1) * a.step() + rowA || -fromAToB >= (sizeB.height - 1) * b.step() + rowB)
    return false;
  if (a.step() != b.step()) return true;  // hardly ever are they apart then
  const int64_t behindRowOfA = (fromAToB % a.step() + a.step()) % a.step();
  return behindRowOfA < rowA || behindRowOfA + rowB > a.step();
}

inline KelSizeL widen(KelSize size) { return {size.width, size.height}; }
inline KelSizeL widen(KelSizeL size) { return size; }
inline bool isEmpty(KelSize size) { return size.width < 1 || size.height < 1; }
inline bool isEmpty(KelSizeL size) { return size.width < 1 || size.height < 1; }

}  // namespace kel
