/*
 * Ignores its arguments and answers 1 to loading and unloading alike.
 */
#include "core/platform.h"

int32_t DllMain(void*, uint32_t, void*) { return 1; }
