// Lets the driver's own memory manager lay out what the kernel-mode driver allocates: it is
// stricter than the simulator, and packs some surfaces otherwise. With TESK_OWN_LAYOUT=1 in the
// environment each test from outside runs on it.
#pragma once

#include "simulator/runtime/adapter_block.h"
#include "simulator/runtime/allocation_record.h"

bool LayOutAsTheDriver(sim::SAllocationRecord& record, const sim::CAdapterBlock& adapter);
