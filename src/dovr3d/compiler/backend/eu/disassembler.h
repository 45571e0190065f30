// Prints finished kernels for people to read. No caller reaches this.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/text_string.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

// Appends a line for each instruction, native or compact. The zeros that compaction leaves behind a
// kernel are not part of it.
uint32_t DisassembleKernel(const SPlatformDescriptor& platform, const uint8_t* code, uint32_t size,
    Ktl::CString<CAllocator>& text);

} // namespace Dovr3D
