// The library's entry routine.
#pragma once

#include <cstdint>

// Some systems' loaders announce loading and unloading to a function of this name. ELF's don't look for it, so it is
// not exported, and the linker has to be told to keep it. There is nothing to prepare: returns 1.
extern "C" [[gnu::used, gnu::retain]] int32_t DllMain(void* module, uint32_t reason, void* reserved);
