// Parts of the pipeline that a performance tool switches off or limits, to see what they cost.
#pragma once

#include <cstdint>

#include "services/instrumentation_escapes.h"
#include "services/metrics/metrics_files.h"

// Whether the tool wants the override in this process. Callers give their own process's id.
bool IsOverrideActive(EMetricsOverride override, uint32_t processId);

struct SRegisterList {
    static constexpr uint32_t kMaxPairs = 128;
    static constexpr uint32_t kWritten = 255;

    uint32_t marker; // kWritten once the list was made, even an empty one
    uint32_t count;
    SRegisterPair pairs[kMaxPairs];
};

// The registers that put the overrides into force, and those that undo them.
struct SOverrideRegisters {
    uint32_t flags;      // a bit for each override that is on
    uint32_t limits[28]; // of the execution units, as the kernel-mode driver answered them
    SRegisterList set;
    SRegisterList clear;
};

// Both lists are empty when no override is on.
void BuildOverrideRegisterLists(SOverrideRegisters& registers);
