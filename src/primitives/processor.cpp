/*
 * Answers what a machine has by running CPUID anew for each Leaf built, with no answer kept
 * between calls. The feature tests pick single bits out of those words, and CpuGetInfo gathers
 * them into one record. Extended control register 0 is read only once leaf 1 has said that it can
 * be. Leaf 2 is unpacked into descriptor bytes, which are matched against a caller's table or the
 * local one of sizes; the overloads that take a ProcessorAnswer do this without asking the
 * processor. The timestamp readers run CPUID as a barrier and drop its answer.
 */
#include "primitives/processor.h"

#include <cpuid.h>
#include <unistd.h>
#include <x86intrin.h>

#include <algorithm>

#include "core/floating_point_state.h"

namespace kel {
namespace {

struct Leaf : ProcessorAnswer {
  // Passes a subleaf even where a leaf has none: leaf 4 reads it from ECX and would otherwise see
  // whatever is there.
  explicit Leaf(uint32_t leaf, uint32_t subleaf = 0) { __cpuid_count(leaf, subleaf, eax, ebx, ecx, edx); }
};

int bit(uint32_t word, int i) { return int(word >> i & 1); }

// Extended control register 0: which registers the operating system saves. Needs leaf 1, ECX bit 27.
uint32_t savedRegisters() {
  uint32_t low, high;
  // ECX = 0 names the register. The upper half in EDX is taken only so that the compiler knows it
  // is overwritten.
  asm volatile("xgetbv" : "=a"(low), "=d"(high) : "c"(0));
  return low;
}

// The up to 15 descriptor bytes of leaf 2.
struct Descriptors {
  uint8_t bytes[16] = {};

  explicit Descriptors(const ProcessorAnswer& leaf) {
    if ((leaf.eax & 255) != 1) return;  // no descriptors, or more than one leaf of them
    // The low byte of EAX is the count just tested; cleared, it cannot pass for a descriptor.
    const uint32_t words[4] = {leaf.eax & ~255u, leaf.ebx, leaf.ecx, leaf.edx};
    for (int i = 0; i < 16; ++i) {
      const uint32_t word = words[i / 4];
      // A set bit 31 marks a word without descriptors, and its four bytes stay 0. Otherwise EBX =
      // 0x00004D00, for one, gives bytes[5] = 0x4D.
      if (!bit(word, 31)) bytes[i] = uint8_t(word >> 8 * (i % 4));
    }
  }
  // Asked for 0 it says yes, since bytes[0] is 0 in every case; CacheSizeFromDescriptors therefore
  // skips zeros first.
  bool has(uint32_t descriptor) const {
    for (const uint8_t b : bytes) {
      if (b == descriptor) return true;
    }
    return false;
  }
};

// The published descriptors of the largest cache level, by falling size.
struct CacheSize {
  int64_t bytes;
  uint8_t descriptors[9];
};
constexpr int64_t KiB = 1024, MiB = 1024 * KiB;
// The search stops at the first row with a hit, so the falling order is what makes the answer the
// largest. Short rows are filled up with zeros.
constexpr CacheSize cacheSizes[] = {
    {24 * MiB, {0xEC}},
    {18 * MiB, {0xEB}},
    {16 * MiB, {0x4D}},
    {12 * MiB, {0xEA, 0x4C}},
    {8 * MiB, {0xE4, 0xDE, 0x4B, 0x47}},
    {6 * MiB, {0x4E, 0x4A}},
    {4 * MiB, {0xE3, 0xDD, 0xD8, 0x49, 0x29, 0x46}},
    {3 * MiB, {0x48}},
    {2 * MiB, {0xE2, 0xDC, 0xD7, 0xD2, 0x25, 0x7D, 0x85, 0x45}},
    {1 * MiB, {0xD6, 0xD1, 0x23, 0x87, 0x7C, 0x78, 0x84, 0x44}},
    {512 * KiB, {0xD0, 0x22, 0x7B, 0x80, 0x86, 0x3E, 0x7F, 0x83, 0x43}},
};

}  // namespace

int CpuHasCpuid() { return 1; }
int CpuHasTsc() { return bit(Leaf(1).edx, 4); }
int CpuHasMmx() { return bit(Leaf(1).edx, 23); }
int CpuHasSse() { return bit(Leaf(1).edx, 25); }
int CpuHasSse2() { return bit(Leaf(1).edx, 26); }
int CpuHasHyperThreading() {
  const Leaf leaf(1);
  // The feature bit only makes the count of logical processors in EBX bits 16 to 23 valid; a count
  // of 1 still means no.
  return bit(leaf.edx, 28) && (leaf.ebx >> 16 & 255) > 1;
}
int CpuHasSse3() { return bit(Leaf(1).ecx, 0); }
// The highest extended leaf is asked for first, because the bits of a leaf beyond it would mean
// nothing.
int CpuHasLongMode() { return Leaf(0x80000000).eax >= 0x80000001 && bit(Leaf(0x80000001).edx, 29); }
int CpuHasSsse3() { return bit(Leaf(1).ecx, 9); }
int CpuHasSse41() { return bit(Leaf(1).ecx, 19); }
int CpuHasSse42() { return bit(Leaf(1).ecx, 20); }
int CpuHasMovbe() { return bit(Leaf(1).ecx, 22); }
int CpuHasAvxState() {
  const uint32_t features = Leaf(1).ecx;
  // Bits 1 and 2 stand for the XMM registers and the upper halves of YMM; both must be saved. The
  // test of bit 27 must stay to the left: without it, reading the control register is an illegal
  // instruction.
  return bit(features, 27) && bit(features, 28) && (savedRegisters() & 0x06) == 0x06;
}
int CpuHasAvx512State() { return bit(Leaf(1).ecx, 27) && (savedRegisters() & 0xE0) == 0xE0; }
// The field holds the count less one: 7 in the top six bits gives 8. Without leaf 4 the answer is
// 1.
int CpuCoresPerPackage() { return int32_t(Leaf(0).eax) < 4 ? 1 : 1 + int(Leaf(4).eax >> 26); }

uint32_t CpuGetInfo(KelCpuInfo* info) {
  const Leaf features(1), caches(2);
  // The fields go out raw, with the extended ones not added in: 0x000906EA gives family 6, model
  // 14, stepping 10 and extended model 9.
  info->family = features.eax >> 8 & 15;
  info->stepping = features.eax & 15;
  info->model = features.eax >> 4 & 15;
  info->type = features.eax >> 12 & 3;
  info->extendedFamily = features.eax >> 20 & 255;
  info->extendedModel = features.eax >> 16 & 15;
  info->featuresEdx = features.edx;
  info->cacheEax = caches.eax;
  info->cacheEdx = caches.edx;
  info->hasMmx = CpuHasMmx();
  info->hasSse = CpuHasSse();
  info->hasSse2 = CpuHasSse2();
  info->hasHyperThreading = CpuHasHyperThreading();
  info->hasSse3 = CpuHasSse3();
  info->hasLongMode = CpuHasLongMode();
  info->hasSsse3 = CpuHasSsse3();
  info->coresPerPackage = CpuCoresPerPackage();
  info->hasSse41 = CpuHasSse41();
  info->hasSse42 = CpuHasSse42();
  info->hasMovbe = CpuHasMovbe();
  // The processor's bit alone; unlike CpuHasAvxState, it does not ask whether the operating system
  // saves the registers.
  info->hasAvx = bit(features.ecx, 28);
  info->hasOsxsave = bit(features.ecx, 27);
  return caches.eax;
}

uint64_t CpuReadTimestamp() { return __rdtsc(); }
uint64_t CpuReadTimestampAfter() {
  Leaf(0);  // waits for everything before it
  return __rdtsc();
}
uint64_t CpuReadTimestampBefore() {
  const uint64_t time = __rdtsc();
  Leaf(0);
  return time;
}
uint64_t CpuReadOrderedTimestampAfter() {
  unsigned processor;
  Leaf(0);
  // RDTSCP itself waits for earlier instructions; the processor number it also delivers is
  // dropped.
  return __rdtscp(&processor);
}
uint64_t CpuReadOrderedTimestampBefore() {
  unsigned processor;
  const uint64_t time = __rdtscp(&processor);
  Leaf(0);
  return time;
}

int32_t kelGetMaxCacheSizeB(int* sizeBytes) {
  long largest = 0;
#ifdef _SC_LEVEL1_DCACHE_SIZE  // glibc; others don't say
  // The C library has asked the processor once, at start-up: this is a look into its table. Asking the
  // processor here would take microseconds on a virtual machine.
  largest = std::max({sysconf(_SC_LEVEL4_CACHE_SIZE), sysconf(_SC_LEVEL3_CACHE_SIZE), sysconf(_SC_LEVEL2_CACHE_SIZE),
                      sysconf(_SC_LEVEL1_DCACHE_SIZE)});
#endif
  // Levels that are absent or unknown come as 0 or -1, so this is reached only if no level has a
  // size.
  if (largest <= 0) return -1;
  *sizeBytes = int32_t(std::min<long>(largest, INT32_MAX));
  return 0;
}

// Only processors of that maker answer leaf 2 with a count of 1: no need to know them by name.
int CpuIsDescriptorVendor() { return int32_t(Leaf(0).eax) >= 2 && (Leaf(2).eax & 255) == 1; }

int32_t CacheDescriptorLookup(const CacheDescriptor* table) { return CacheDescriptorLookup(table, Leaf(2)); }
// The order of the table decides, not that of the processor's bytes: the first entry with a match
// wins.
int32_t CacheDescriptorLookup(const CacheDescriptor* table, const ProcessorAnswer& answer) {
  const Descriptors processor(answer);
  for (; table->descriptor != 0; ++table) {
    if (processor.has(table->descriptor & 255)) return table->result;
  }
  return -1;
}

int64_t CacheSizeFromDescriptors() { return CpuIsDescriptorVendor() ? CacheSizeFromDescriptors(Leaf(2)) : -1; }
int64_t CacheSizeFromDescriptors(const ProcessorAnswer& answer) {
  const Descriptors processor(answer);
  for (const CacheSize& size : cacheSizes) {
    for (const uint8_t descriptor : size.descriptors) {
      if (descriptor != 0 && processor.has(descriptor)) return size.bytes;
    }
  }
  return -1;
}

uint32_t FpResetControl() {
  const uint32_t before = floatingPointState();
  setFloatingPointState(kExceptionMasks);
  return before;
}

void CpuFillVectorRegisters() {
  // The widest set is tried first, and each only after its test, since these instructions fault
  // where the operating system has not enabled their registers.
  if (CpuHasAvx512State()) {
    asm volatile(
        "vpternlogd $255, %%zmm0, %%zmm0, %%zmm0\n vpternlogd $255, %%zmm1, %%zmm1, %%zmm1\n"
        "vpternlogd $255, %%zmm2, %%zmm2, %%zmm2\n vpternlogd $255, %%zmm3, %%zmm3, %%zmm3\n"
        "vpternlogd $255, %%zmm4, %%zmm4, %%zmm4\n vpternlogd $255, %%zmm5, %%zmm5, %%zmm5\n"
        ".irp n,16,17,18,19,20,21,22,23,24,25,26,27,28,29,30,31\n"
        "vpternlogd $255, %%zmm\\n, %%zmm\\n, %%zmm\\n\n.endr" ::
            : "xmm0", "xmm1", "xmm2", "xmm3", "xmm4", "xmm5");
  } else if (CpuHasAvxState()) {
    asm volatile(
        ".irp n,0,1,2,3,4,5\n vpcmpeqd %%xmm\\n, %%xmm\\n, %%xmm\\n\n"
        "vinsertf128 $1, %%xmm\\n, %%ymm\\n, %%ymm\\n\n.endr\n vzeroupper" ::
            : "xmm0", "xmm1", "xmm2", "xmm3", "xmm4", "xmm5");
  } else {
    // Compared as integers, a register equals itself whatever it held, so all bits become ones; a
    // floating-point comparison would fail on NaN.
    asm volatile(".irp n,0,1,2,3,4,5\n pcmpeqd %%xmm\\n, %%xmm\\n\n.endr" ::
                     : "xmm0", "xmm1", "xmm2", "xmm3", "xmm4", "xmm5");
  }
}

}  // namespace kel
