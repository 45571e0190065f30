// The copy that the hot paths use for uploads and records.
#pragma once

#include <cstdint>
#include <cstring>

// Copies size bytes; the two ranges must not overlap. The C library picks the widest vector moves
// of the processor it runs on, and copies of a known small size become plain moves.
inline void FastMemCopy(void* destination, const void* source, uint64_t size) noexcept {
    if (size)
        std::memcpy(destination, source, size);
}
