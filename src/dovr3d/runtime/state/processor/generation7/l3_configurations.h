// The ways in which generation 7 can share out its third-level cache.
#pragma once

#include <cstdint>

#include "dovr3d/base/adapter_access.h"
#include "dovr3d/runtime/context/command_processor.h"

namespace Dovr3D {

// The rows of the table that the render and the compute pipeline use.
uint32_t SelectRenderL3Configuration(const CAdapterFlags& adapter);
uint32_t SelectComputeL3Configuration(const CAdapterFlags& adapter);

const SL3Configuration& GetL3Configuration(uint32_t row);
// The size of the URB in bytes. The smaller models have only a part of what the table says.
uint32_t GetUrbSize(uint32_t row, const CAdapterFlags& adapter);

} // namespace Dovr3D
