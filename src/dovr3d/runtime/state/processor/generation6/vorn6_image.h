// The commands of a state record that only generation 6 sends.
#pragma once

#include <array>

#include "commands/vorn6_pipeline.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

struct SVorn6Image {
    V6HDL::Addressed<V6HDL::Vorn6::BindDepthBuffer> depthBuffer;
    V6HDL::Addressed<V6HDL::Vorn6::BindStencilBuffer> stencilBuffer;
    V6HDL::Addressed<V6HDL::Vorn6::BindHierarchicalDepth> hierarchicalDepth;
    V6HDL::Vorn6::SetDepthClearValue depthClearValue;
    V6HDL::Vorn6::ConfigureGeometryStage geometryStage;
    V6HDL::Vorn6::ConfigurePixelStage pixelStage;
    // In the order of EShaderStage.
    std::array<V6HDL::Vorn6::PushConstants, 3> pushConstants{V6HDL::Vorn6::kPushVertexConstants,
        V6HDL::Vorn6::kPushGeometryConstants, V6HDL::Vorn6::kPushPixelConstants};
    V6HDL::Vorn6::PointToMergeStates mergePointers;
    V6HDL::Vorn6::BindSamplers samplerPointers;
    V6HDL::Vorn6::PointToViewports viewportPointers;
    V6HDL::Vorn6::BindSurfaces bindingTablePointers;
    V6HDL::Vorn6::PartitionUrb urb;
    // Kept up to date, but never sent.
    std::array<V6HDL::Vorn6::SetStreamOutputIndex, kStreamOutputBufferCount> streamOutputIndices;
    bool samplesMultisampledTexture = false;

    bool InterleavesStencil() const {
        return depthBuffer.command.Get(V6HDL::Vorn6::BindDepthBuffer::kFormat) ==
               V6HDL::EDepthFormat::Unorm24Stencil8;
    }
};

} // namespace Dovr3D
