#include "core/platform.h"

#include <unistd.h>

#include <algorithm>

namespace kel {

int32_t kelGetMaxCacheSizeB(int32_t* sizeBytes) {
  // The C library has asked the processor once, at start-up: this is a look into its table. Asking the
  // processor here would take microseconds on a virtual machine.
  const long largest = std::max({sysconf(_SC_LEVEL4_CACHE_SIZE), sysconf(_SC_LEVEL3_CACHE_SIZE),
                                 sysconf(_SC_LEVEL2_CACHE_SIZE), sysconf(_SC_LEVEL1_DCACHE_SIZE)});
  if (largest <= 0) return -1;
  *sizeBytes = int32_t(std::min<long>(largest, INT32_MAX));
  return 0;
}

}  // namespace kel

int32_t DllMain(void*, uint32_t, void*) { return 1; }
