// The values of Direct3D's render states in the hardware layer's terms. A value that Direct3D
// doesn't have becomes the one that each function names first.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/runtime/state/pipeline_types.h"
#include "platform/d3d_states.h"

namespace D3d {

Dovr3D::ECompareFunction ConvertCompareFunction(uint32_t function);
Dovr3D::EBlendFactor ConvertBlendFactor(uint32_t factor);
Dovr3D::EBlendOperation ConvertBlendOperation(uint32_t operation);
Dovr3D::EStencilOperation ConvertStencilOperation(uint32_t operation);
Dovr3D::EFillMode ConvertFillMode(uint32_t mode);
Dovr3D::ECullMode ConvertCullMode(uint32_t mode);
Dovr3D::EFogTableMode ConvertFogMode(uint32_t mode);

Dovr3D::SFloat4 ConvertColor(D3DCOLOR color);
float ConvertAlphaReference(uint32_t reference);

} // namespace D3d
