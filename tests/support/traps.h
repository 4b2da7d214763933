#pragma once

#include <gtest/gtest.h>

#include "core/floating_point_state.h"

namespace kel::test {

// While one of these lives, an invalid operation, a division by zero and an overflow are signals, as some callers have
// them. Pixels cause none, so whatever ends the test computed with leftover bytes.
class Traps {
 public:
  Traps() : before_(floatingPointState()) { setFloatingPointState(before_ & ~(kFlags | kTraps)); }
  ~Traps() {
    EXPECT_EQ(floatingPointState() & kTraps, 0u) << "the caller's traps stayed off";
    setFloatingPointState(before_);
  }
  Traps(const Traps&) = delete;
  Traps& operator=(const Traps&) = delete;

 private:
  static constexpr uint32_t kTraps = _MM_MASK_INVALID | _MM_MASK_DIV_ZERO | _MM_MASK_OVERFLOW;
  const uint32_t before_;
};

}  // namespace kel::test
