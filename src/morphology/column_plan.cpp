#include "morphology/column_plan.h"

namespace kel::morphology {

ColumnPlan planColumns(const uint8_t* grid, int64_t step, int64_t width, int64_t height, int32_t* memory) {
  const auto isMember = [=](int64_t row, int64_t column) { return grid[row * step + column] != 0; };
  const auto hasAllOf = [=](int64_t column, int64_t other) {
    for (int64_t j = 0; j < height; ++j) {
      if (isMember(j, other) && !isMember(j, column)) return false;
    }
    return true;
  };

  // Until the kind of a column is known, its place holds -1 less the number of its members.
  int32_t* const kindAt = memory;
  int64_t members = 0, steps = 0;
  for (int64_t i = 0; i < width; ++i) {
    kindAt[i] = -1;
    for (int64_t j = 0; j < height; ++j) kindAt[i] -= isMember(j, i);
    members += -1 - kindAt[i];
    steps += kindAt[i] != -1;
  }

  // Kinds and rows grow towards each other. They don't meet: a plan that would take so much saves no step.
  auto* const kinds = reinterpret_cast<ColumnKind*>(kindAt + width);
  int32_t* const rows = memory + height * (width + 1);
  int32_t* row = rows;
  int32_t count = 0;
  for (int64_t size = 1; size <= height; ++size) {
    for (int64_t i = 0; i < width; ++i) {
      if (kindAt[i] != -1 - size) continue;
      int32_t base = count - 1;
      while (base >= 0 && !hasAllOf(i, kinds[base].column)) --base;
      int32_t added = 0;
      for (int64_t j = 0; j < height; ++j) {
        if (!isMember(j, i) || (base >= 0 && isMember(j, kinds[base].column))) continue;
        if (++steps >= members) return {};
        *--row = int32_t(j);
        ++added;
      }
      kindAt[i] = base;
      if (added == 0) continue;
      if (++steps >= members || count == height) return {};
      kindAt[i] = count;
      kinds[count++] = {int32_t(i), base, added};
    }
  }
  return {kindAt, kinds, rows, count};
}

}  // namespace kel::morphology
