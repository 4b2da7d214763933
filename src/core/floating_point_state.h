// The processor's floating-point control and status register, changed for a while.
#pragma once

#include <nmmintrin.h>

#include <cstdint>

namespace kel {

inline constexpr uint32_t kInvalidOperation = 0x0001;  // sticky flag: a NaN appeared or a conversion overflowed
inline constexpr uint32_t kSubnormalOperand = 0x0002;  // sticky flag: a subnormal number was read
inline constexpr uint32_t kDivisionByZero = 0x0004;    // sticky flag
inline constexpr uint32_t kInexactResult = 0x0020;     // sticky flag: a result was rounded
inline constexpr uint32_t kFlags = 0x003F;             // all of these
inline constexpr uint32_t kSubnormalsAreZero = 0x0040;
inline constexpr uint32_t kInvalidMask = 0x0080;    // an invalid operation is no exception
inline constexpr uint32_t kSubnormalMask = 0x0100;  // reading a subnormal number is none either
inline constexpr uint32_t kExceptionMasks = 0x1F80;
inline constexpr uint32_t kRoundingField = 0x6000;  // 0: to nearest, ties to even

// Reads or writes the register and keeps the arithmetic on either side of it where it stands: the
// compiler does not know that it depends on the register, but moves no memory access across here.
inline uint32_t floatingPointState() {
  asm volatile("" ::: "memory");
  return _mm_getcsr();
}
inline void setFloatingPointState(uint32_t state) {
  asm volatile("" ::: "memory");
  _mm_setcsr(state);
  asm volatile("" ::: "memory");
}

// Arithmetic with a local variable could still move. After this the compiler takes the variable for one that others
// know and may change, which ties it to the register's changes like all memory.
template <class T> void tieToFloatingPointState(T& local) { asm volatile("" : : "r"(&local) : "memory"); }

// Runs a scope in another state. `during` makes it out of the caller's, and `after` makes what the caller finds out of
// his own and of what the work left. Callers know which flags a function leaves behind, so each has rules of its own.
template <class After> class FloatingPointScope {
 public:
  template <class During>
  FloatingPointScope(During during, After after) : caller_(floatingPointState()), after_(after) {
    const uint32_t state = during(caller_);
    if (state != caller_) setFloatingPointState(state);  // which takes longer than to read it
  }
  ~FloatingPointScope() {
    const uint32_t now = floatingPointState(), state = after_(caller_, now);
    if (state != now) setFloatingPointState(state);
  }
  FloatingPointScope(const FloatingPointScope&) = delete;
  FloatingPointScope& operator=(const FloatingPointScope&) = delete;

 private:
  const uint32_t caller_;
  const After after_;
};

// For conversions of numbers that may be too small for an integer. They give the lowest one, which saturates as it
// should, and don't stop callers with floating-point traps on while what this returns lives.
inline auto withoutInvalidConversions() {
  return FloatingPointScope([](uint32_t caller) { return caller | kInvalidMask; },
                            [](uint32_t caller, uint32_t now) { return (now ^ caller) & kInvalidMask ? caller : now; });
}

}  // namespace kel
