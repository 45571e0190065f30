// The copy into mapped graphics memory, which is write-combined and never read back.
#pragma once

#include <cstdint>

// Stores past the processor's caches and issues no fence: the submission does. The ranges must not
// overlap.
void CopyToGraphicsMemory(void* destination, const void* source, uint64_t size) noexcept;
