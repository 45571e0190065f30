/*
 * Loads host libraries and looks up their functions; both answer null on failure.
 */
#include <dlfcn.h>

#include "simulator/system/host.h"

namespace sim {

HMODULE LoadHostLibrary(const char* path) {
    return static_cast<HMODULE>(dlopen(path, RTLD_NOW));
}

FARPROC FindHostFunction(HMODULE library, const char* name) {
    return reinterpret_cast<FARPROC>(dlsym(library, name));
}

} // namespace sim
