// What Wine does otherwise than the system that it stands for.
#pragma once

#include "simulator/system/host.h"

inline bool RunsOnWine() {
    const HMODULE library = sim::LoadHostLibrary("ntdll.dll");
    return library && sim::FindHostFunction(library, "wine_get_version");
}

#define SKIP_ON_WINE(reason) \
    if (RunsOnWine())        \
    GTEST_SKIP() << reason
