// The usages of vertex declarations and of dcl, as the hardware layer names them.
#pragma once

#include <cstdint>
#include <iterator>

#include "dovr3d/il/shader_usage.h"
#include "platform/d3d_states.h"

namespace D3d {

constexpr Dovr3D::EShaderUsage ConvertDeclaredUsage(uint32_t usage, uint32_t usageIndex) {
    using enum Dovr3D::EShaderUsage;
    // In the order of D3DDECLUSAGE.
    constexpr Dovr3D::EShaderUsage kUsages[] = {Position, BlendWeight, BlendIndices, Normal,
        PointSize, TextureCoordinate, Tangent, Binormal, TessFactor, Position, PrimaryColor,
        FogFactor, Depth};
    if (usage == D3DDECLUSAGE_COLOR && usageIndex == 1)
        return SecondaryColor;
    return usage < std::size(kUsages) ? kUsages[usage] : Unknown;
}

} // namespace D3d
