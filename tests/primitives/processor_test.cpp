/*
 * Checks the processor queries, time stamps, cache sizes and register helpers. Feature answers are
 * compared with the flags that Linux lists, and that test is skipped where there are none. Cache
 * descriptors are decoded from fixed words, so those results do not depend on the machine, while
 * the other checks run on the real processor.
 */
#include "primitives/processor.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>

#include "core/platform.h"

namespace kel {
namespace {

// The operating system asks the same processor the same questions.
TEST(Processor, AgreesWithTheOperatingSystem) {
  std::ifstream file("/proc/cpuinfo");
  std::string line, flags;
  while (std::getline(file, line)) {
    // The added space lets the last flag be found too, since has looks for a space on both sides;
    // without them "sse" would match inside "sse2".
    if (line.rfind("flags", 0) == 0) flags = line + " ";
  }
  if (flags.empty()) GTEST_SKIP() << "no /proc/cpuinfo";
  const auto has = [&](const char* flag) { return flags.find(std::string(" ") + flag + " ") != std::string::npos; };
  EXPECT_EQ(CpuHasTsc(), has("tsc"));
  EXPECT_EQ(CpuHasMmx(), has("mmx"));
  EXPECT_EQ(CpuHasSse(), has("sse"));
  EXPECT_EQ(CpuHasSse2(), has("sse2"));
  EXPECT_EQ(CpuHasSse3(), has("pni"));
  EXPECT_EQ(CpuHasLongMode(), has("lm"));
  EXPECT_EQ(CpuHasSsse3(), has("ssse3"));
  EXPECT_EQ(CpuHasSse41(), has("sse4_1"));
  EXPECT_EQ(CpuHasSse42(), has("sse4_2"));
  EXPECT_EQ(CpuHasMovbe(), has("movbe"));
  EXPECT_EQ(CpuHasAvxState(), has("avx"));

  KelCpuInfo info{};
  CpuGetInfo(&info);
  // The fields have to be exactly 0 or 1, not just something other than 0.
  EXPECT_EQ(info.hasSse42, uint32_t(has("sse4_2")));
  EXPECT_EQ(info.hasAvx, uint32_t(has("avx")));
  EXPECT_GE(info.coresPerPackage, 1u);
}

TEST(Processor, TimeGoesOn) {
  // A braced list is evaluated from left to right, so the readings are taken in the order written.
  const uint64_t times[] = {CpuReadTimestamp(),
                            CpuReadTimestampAfter(),
                            CpuReadTimestampBefore(),
                            CpuReadOrderedTimestampAfter(),
                            CpuReadOrderedTimestampBefore(),
                            CpuReadTimestamp()};
  for (int i = 1; i < 6; ++i) EXPECT_GT(times[i], times[i - 1]);
}

TEST(Processor, CacheSizes) {
  int32_t size = -7;
  ASSERT_EQ(kelGetMaxCacheSizeB(&size), 0);
  EXPECT_GT(size, 0);
  EXPECT_EQ(DllMain(nullptr, 1, nullptr), 1);

  // Few processors still describe their caches, so here are the words of some that did.
  const struct {
    ProcessorAnswer answer;
    int size;
  } cases[] = {
      {{0x05B0B101, 0x005657F0, 0, 0x2CB4304E}, 6 << 20},
      {{0x665B5001, 0, 0, 0x007A7043}, 512 << 10},
      {{0x00004401, 0, 0x00450000, 0}, 2 << 20},  // the larger one counts, wherever it stands
      {{0x00004401, 0, 0x80450000, 0}, 1 << 20},  // a word that says it is none
      {{0x00000043, 0, 0, 0}, -1},                // a count, not a cache
      {{0x00FEFF01, 0x000000F0, 0, 0}, -1},
  };
  for (const auto& c : cases) EXPECT_EQ(CacheSizeFromDescriptors(c.answer), c.size) << std::hex << c.answer.eax;
  // The first case holds both 0xB4 and 0x4E, and the lookup gives 2, not the larger 3. The entry
  // with descriptor 0 ends the table: the second case has zero bytes and still gives -1 instead of
  // 4, and a table that starts with that entry is empty.
  const CacheDescriptor table[] = {{0x44, 1}, {0xB4, 2}, {0x4E, 3}, {0, 4}};
  EXPECT_EQ(CacheDescriptorLookup(table, cases[0].answer), 2);
  EXPECT_EQ(CacheDescriptorLookup(table, cases[1].answer), -1);
  EXPECT_EQ(CacheDescriptorLookup(table + 3), -1);
  EXPECT_EQ(CpuHasCpuid(), 1);
  // A size may come from descriptors only if the vendor is one that uses them.
  EXPECT_EQ(CacheSizeFromDescriptors() == -1 || CpuIsDescriptorVendor(), true);
}

TEST(Processor, VectorRegistersFillWithoutHarm) {
  volatile double x = 3;
  CpuFillVectorRegisters();
  EXPECT_EQ(x * 2, 6);
  // The call returns the state from before it, so the second call shows what the first one set.
  const uint32_t state = FpResetControl();
  EXPECT_EQ(FpResetControl(), 0x1F80u);
  EXPECT_EQ(state & 0x1F80, 0x1F80u);
}

}  // namespace
}  // namespace kel
