// What the library needs from the machine it runs on, and what the machine's loader needs from it.
#pragma once

#include <cstdint>

namespace kel {

// Writes the size of the largest cache in bytes and returns 0; on failure leaves the value alone.
// Engines that write large images ask whether these will still be in a cache when someone reads them.
int32_t kelGetMaxCacheSizeB(int32_t* sizeBytes);

// Are `bytes` written in one go better sent past the caches?
inline bool exceedsCache(int64_t bytes) {
  int32_t cache = 0;
  return kelGetMaxCacheSizeB(&cache) == 0 && bytes > cache;
}

}  // namespace kel

// Called by loaders that announce loading and unloading. There is nothing to prepare: returns 1. Nobody calls it in
// here, so the linker has to be told to keep it.
extern "C" [[gnu::used, gnu::retain]] int32_t DllMain(void* module, uint32_t reason, void* reserved);
