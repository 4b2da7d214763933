/*
 * Checks that the version text is built from the numeric fields, that the names are as expected,
 * and that repeated calls return the same pointer.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>

#include "kelcv.h"

TEST(Version, TextAgreesWithNumbers) {
  const KelLibVersion* v = kelcvGetLibVersion();
  ASSERT_EQ(v, kelcvGetLibVersion());
  char text[64];
  std::snprintf(text, sizeof text, "%d.%d.%d (r0x%08x)", v->major, v->minor, v->majorBuild, unsigned(v->build));
  EXPECT_STREQ(v->version, text);
  EXPECT_EQ(std::memcmp(v->targetCpu, "q3\0\0", 4), 0);
  EXPECT_STREQ(v->name, "kelCV SSE4.2 (q3)");
  EXPECT_EQ(std::strlen(v->buildDate), 11u);
}
