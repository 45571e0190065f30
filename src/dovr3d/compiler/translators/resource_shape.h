// How the sampler addresses the resources of each dimension.
#pragma once

#include <cstdint>
#include <iterator>

#include "dovr3d/compiler/lir/messages/sampler_message.h"
#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

struct SResourceShape {
    // How many coordinates there are without the layer of an array, which follows them. 0 for what
    // is not declared.
    uint32_t coordinateCount = 0;
    bool isArray = false;
    // How many texel offsets the resource has a use for.
    uint32_t offsetCount = 0;
};

constexpr SResourceShape GetResourceShape(EResourceDimension dimension) {
    constexpr SResourceShape kShapes[] = {{}, {1}, {1, false, 1}, {1, true, 1}, {2, false, 2},
        {2, true, 2}, {3, false, 3}, {3}, {3, true}};
    const auto index = static_cast<uint32_t>(dimension);
    return index < std::size(kShapes) ? kShapes[index] : SResourceShape{};
}

constexpr bool IsCube(EResourceDimension dimension) {
    return dimension >= EResourceDimension::TextureCube;
}

// The instruction's texel offsets, as far as the resource has a use for them.
inline STexelOffsets GetTexelOffsets(
    const CShaderInstruction& instruction, const SResourceShape& resource) {
    const uint32_t count =
        instruction.GetSourceOperand(0).HasTexelOffsets() ? resource.offsetCount : 0;
    return {.u = count > 0 ? instruction.GetTexelOffsetU() : 0,
        .v = count > 1 ? instruction.GetTexelOffsetV() : 0,
        .r = count > 2 ? instruction.GetTexelOffsetW() : 0};
}

} // namespace Dovr3D
