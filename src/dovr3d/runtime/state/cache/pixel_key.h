// Which of the pipeline's state becomes part of a pixel kernel's code.
#pragma once

#include <cstdint>

#include "dovr3d/base/adapter_access.h"
#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/runtime/state/processor/state_record.h"

namespace Dovr3D {

// Fills a new key for the record's pixel shader, which must be bound. kInvalidRequest when a
// sampler that the shader declares is not bound.
uint32_t PreparePixelKey(const SStateRecord& record, const CAdapterFlags& adapter,
    SVorn6PixelShaderKernelProgramCacheKey& key);

} // namespace Dovr3D
