/*
 * Goes through the declared outputs once and notes which components feed the vertex header. Single
 * values are overwritten by later declarations, while clip and cull distances are appended to one
 * common list.
 */
#include "dovr3d/compiler/decomposers/vertex_header.h"

#include <algorithm>

#include "dovr3d/il/shader_declarations.h"

namespace Dovr3D {

SVertexHeaderOutputs::SVertexHeaderOutputs(const CShaderOutputDecl& outputs) {
    using enum EShaderUsage;
    for (const uint32_t reg : outputs.GetDeclaredIndices()) {
        const SShaderOutputDeclType& record = outputs.GetRecord(reg);
        // Position counts only if it fills all four components of one output.
        if (record.componentMask == kAllChannels &&
            std::ranges::count(record.usages, Position) == 4)
            position = reg;
        for (uint32_t component = 0; component < 4; ++component) {
            if (!(record.componentMask >> component & 1))
                continue;
            const EShaderUsage usage = record.usages[component];
            // Within one output the first component with a point size stays; a later output
            // replaces it.
            if (usage == PointSize && (!pointSize || pointSize->reg != reg))
                pointSize = {reg, component};
            if (usage == RenderTargetSlice)
                slice = {reg, component};
            if (usage == Viewport)
                viewport = {reg, component};
            if ((usage == ClipDistance || usage == CullDistance) && distanceCount < kMostDistances)
                distances[distanceCount++] = {reg, component};
        }
    }
}

} // namespace Dovr3D
