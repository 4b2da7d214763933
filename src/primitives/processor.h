// What the processor says of itself. The library is built for one instruction set and asks none of
// this while it works; it serves those who want to know what a machine has.
#pragma once

#include <cstdint>

namespace kel {

struct KelCpuInfo {
  uint32_t family, stepping, model, type;
  uint32_t featuresEdx;
  uint32_t cacheEax, cacheEdx;
  uint32_t hasMmx, reserved, hasSse, hasSse2, hasHyperThreading, hasSse3, hasLongMode, hasSsse3;
  uint32_t coresPerPackage;
  uint32_t hasSse41, hasSse42;
  uint32_t extendedFamily, extendedModel;
  uint32_t hasMovbe, hasAvx, hasOsxsave;
};

int CpuHasCpuid();
int CpuHasTsc();
int CpuHasMmx();
int CpuHasSse();
int CpuHasSse2();
int CpuHasHyperThreading();
int CpuHasSse3();
int CpuHasLongMode();
int CpuHasSsse3();
int CpuHasSse41();
int CpuHasSse42();
int CpuHasMovbe();
int CpuHasAvxState();     // AVX, and the operating system saves its registers
int CpuHasAvx512State();  // the operating system saves the registers of AVX-512
int CpuCoresPerPackage();
uint32_t CpuGetInfo(KelCpuInfo* info);  // returns the first of the cache descriptor words

// The time-stamp counter: as it is, or after everything before it, or before everything after it.
uint64_t CpuReadTimestamp();
uint64_t CpuReadTimestampAfter();
uint64_t CpuReadTimestampBefore();
uint64_t CpuReadOrderedTimestampAfter();
uint64_t CpuReadOrderedTimestampBefore();

// Writes the size of the largest cache in bytes and returns 0; on failure leaves the value alone.
int32_t kelGetMaxCacheSizeB(int* sizeBytes);

// Processors of one maker describe their caches by bytes out of a published list, each with a meaning.
int CpuIsDescriptorVendor();
struct CacheDescriptor {
  uint32_t descriptor;  // 0 ends a table
  int32_t result;
};
int32_t CacheDescriptorLookup(const CacheDescriptor* table);  // the first entry that the processor names, or -1
int64_t CacheSizeFromDescriptors();                           // the largest cache in bytes, or -1

// The same for any processor that answers the question for its caches so.
struct ProcessorAnswer {
  uint32_t eax, ebx, ecx, edx;
};
int32_t CacheDescriptorLookup(const CacheDescriptor* table, const ProcessorAnswer& answer);
int64_t CacheSizeFromDescriptors(const ProcessorAnswer& answer);

// Sets the floating-point state to its default and returns the one before.
uint32_t FpResetControl();
// Fills the vector registers that a call may change with ones.
void CpuFillVectorRegisters();

}  // namespace kel
