// What the machine's loader needs from the library.
#pragma once

#include <cstdint>

// Called by loaders that announce loading and unloading. There is nothing to prepare: returns 1. Nobody calls it in
// here, so the linker has to be told to keep it.
extern "C" [[gnu::used, gnu::retain]] int32_t DllMain(void* module, uint32_t reason, void* reserved);
