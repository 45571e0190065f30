/*
 * Answers questions about a state record that several of its fields decide together, and sets up
 * the identity maps of the attributes.
 */
#include "dovr3d/runtime/state/processor/state_record.h"

#include <numeric>

#include "dovr3d/runtime/resources/blend_state.h"
#include "dovr3d/runtime/resources/depth_stencil_state.h"

namespace Dovr3D {

SAttributeState::SAttributeState() {
    std::iota(coordinateSources.begin(), coordinateSources.end(), 0);
    std::iota(inputSources.begin(), inputSources.end(), 0);
}

V6HDL::SetupViewport SViewport::GetTransform() const {
    const float halfWidth = static_cast<float>(width) * 0.5f;
    const float halfHeight = static_cast<float>(height) * 0.5f;
    // The height is negated because clip space points up and pixels count down. At 640 by 480 from
    // the origin, y = 1 maps to -240 + 240 = 0 and y = -1 to 480.
    return {halfWidth, -halfHeight, maxZ - minZ, static_cast<float>(x) + halfWidth,
        static_cast<float>(y) + halfHeight, minZ};
}

const CShader* SStateRecord::GetLastVertexShader() const {
    using enum EShaderStage;
    // Runs against the order of the pipeline, so the latest bound stage wins.
    for (const EShaderStage stage : {Geometry, Domain, Vertex})
        if (const CShader* shader = Stage(stage).shader)
            return shader;
    return nullptr;
}

const SBlendStates& SStateRecord::GetBlend() const {
    return blendObject ? *static_cast<const SBlendStates*>(blendObject->encodedState) : blend;
}

const V6HDL::DepthStencilState& SStateRecord::GetDepthStencil() const {
    return depthStencilObject ? depthStencilObject->encodedState : depthStencil;
}

const CSurfaceState* SStateRecord::GetFirstTarget() const {
    if (const CPixelShader* shader = GetPixelShader()) {
        const SPixelShaderInfo& info = shader->GetInfo();
        for (uint32_t position = 0; position < info.renderTargetCount; ++position) {
            const uint32_t target = info.renderTargets[position].target;
            // Follows the order of the shader's outputs, not of the slots, and skips outputs whose
            // target is out of range or unbound.
            if (target < kRenderTargetCount && renderTargets[target])
                return renderTargets[target];
        }
    }
    return nullptr;
}

const CSurfaceState* SStateRecord::GetSampledTarget() const {
    const CSurfaceState* target = GetFirstTarget();
    // Still null if no depth view is bound either.
    return target ? target : depthView;
}

const SVertexElement* SStateRecord::FindVertexElement(EShaderUsage usage) const {
    // Each step clears the lowest set bit: 0b10100 visits elements 2 and 4.
    for (uint64_t rest = usedVertexElements; rest; rest &= rest - 1) {
        const SVertexElement& element = vertexElements[std::countr_zero(rest)];
        if (element.usage == usage)
            return &element;
    }
    return nullptr;
}

} // namespace Dovr3D
