#pragma once

#include <cfenv>

namespace kel::test {

// While one of these lives, an invalid operation, a division by zero and an overflow are signals, as some callers have
// them. Pixels cause none, so whatever ends the test computed with leftover bytes.
class Traps {
 public:
  Traps() {
    std::feclearexcept(FE_ALL_EXCEPT);
    feenableexcept(FE_INVALID | FE_DIVBYZERO | FE_OVERFLOW);
  }
  ~Traps() {
    fedisableexcept(FE_ALL_EXCEPT);
    std::feclearexcept(FE_ALL_EXCEPT);
  }
  Traps(const Traps&) = delete;
  Traps& operator=(const Traps&) = delete;
};

}  // namespace kel::test
