// Reads and writes whole files. A read answers an empty block on every failure, and for a file that
// is empty.
#pragma once

#include <span>
#include <string_view>

#include "media/os/media_heap.h"
#include "platform/types.h"

namespace Media {

CHeapBlock MediaOs_ReadFile(const char* path);
// Reads a file of the system directory.
CHeapBlock MediaOs_ReadSystemFile(std::string_view name);
// No caller reaches this.
HRESULT MediaOs_WriteFile(const char* path, std::span<const uint8_t> bytes);

} // namespace Media
