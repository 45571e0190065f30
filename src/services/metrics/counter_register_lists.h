// The metrics sets that the driver knows by itself, as lists of register values.
#pragma once

#include <cstdint>

#include "services/instrumentation_escapes.h"

// Starts and stops the counters. Every list begins with it.
inline constexpr uint32_t kCounterControlRegister = 0x2360;

// Fills in the pairs of a set. False when the architecture has no such set.
bool FillRegisterList(
    uint32_t architecture, uint32_t variant, uint32_t set, SCounterConfiguration& configuration);

// Whether the tool may program a register for counters of its own.
bool IsCounterRegister(uint32_t architecture, uint32_t offset);

// Registers that belong to the driver: the tool may name them, but its values are left out.
bool IsDriverCounterRegister(uint32_t offset);
