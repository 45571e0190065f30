// The state of the pipeline as the hardware wants it: commands that are ready to be copied into the
// command buffer, and the indirect state that the stream copies into the heaps.
#pragma once

#include <array>
#include <cstdint>

#include "commands/indirect_state.h"
#include "commands/pipeline_setup.h"
#include "commands/rasterizer.h"
#include "commands/relocation_records.h"
#include "commands/sampler_tables.h"
#include "commands/shader_stages.h"
#include "commands/vertex_input.h"
#include "dovr3d/runtime/state/pipeline_types.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_image.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_image.h"

namespace Dovr3D {

using SVertexBufferBlock = V6HDL::Relocated<V6HDL::VertexRecord, V6HDL::VertexBuffer>;
using SIndexBufferBlock = V6HDL::Relocated<V6HDL::IndexRecord, V6HDL::BindIndexBuffer>;

// What a slot holds while no vertex buffer is bound to it.
constexpr SVertexBufferBlock NullVertexBuffer(uint32_t slot) {
    SVertexBufferBlock block;
    block.command.Set(V6HDL::VertexBuffer::kNumber, slot);
    block.command.Set(V6HDL::VertexBuffer::kNull, true);
    return block;
}

struct SHardwareStateImage {
    SHardwareStateImage() {
        for (uint32_t key = 0; key < kChromaKeyCount; ++key)
            chromaKeys[key].Set(V6HDL::SetChromaKey::kKey, key);
        for (uint32_t slot = 0; slot < kVertexBufferCount; ++slot)
            vertexBuffers[slot] = NullVertexBuffer(slot);
    }

    V6HDL::SelectPipeline pipeline;
    V6HDL::Relocated<V6HDL::HeapRecord, V6HDL::SetHeapBases> heapBases;
    V6HDL::SetSystemKernel systemKernel;
    // The value of the register that says how the render target is tiled.
    uint32_t targetTiling = 0;
    V6HDL::DrawRectangle drawingRectangle;
    V6HDL::SetSamplePositions samplePositions;
    V6HDL::SetSampleMask sampleMask;
    V6HDL::CountVertexFetch vertexFetchStatistics;
    V6HDL::ConfigureVertexStage vertexStage;
    V6HDL::ConfigureClipper clipper;
    V6HDL::ConfigureRasterizer rasterizer;
    V6HDL::MapPixelInputs pixelInputs;
    V6HDL::PointToScissor scissorPointer;
    SVorn6Image vorn6;
    SVorn7Image vorn7;

    SIndexBufferBlock indexBuffer;
    std::array<SVertexBufferBlock, kVertexBufferCount> vertexBuffers;
    uint32_t vertexElementCount = 0;
    std::array<V6HDL::VertexElement, kVertexElementCount> vertexElements;

    V6HDL::SetLineSmoothing lineSmoothing;
    V6HDL::SetMonochromeFilter monochromeFilter;
    std::array<V6HDL::SetChromaKey, kChromaKeyCount> chromaKeys;
    V6HDL::LoadPalette0 palette0;
    V6HDL::LoadPalette1 palette1;
    // Kept up to date, but never sent.
    V6HDL::SetLineStipple lineStipple;
    V6HDL::SetPolygonStippleOffset polygonStippleOffset;
    V6HDL::SetPolygonStipplePattern polygonStipplePattern;
};

using SBlendStates = std::array<V6HDL::BlendState, kRenderTargetCount>;

struct SIndirectState {
    SBlendStates blend;
    V6HDL::DepthStencilState depthStencil;
    V6HDL::ColorCalculatorState colorCalculator;
    std::array<V6HDL::ClipViewport, kViewportCount> clipViewports;
    std::array<V6HDL::SetupViewport, kViewportCount> setupViewports;
    std::array<V6HDL::DepthRange, kViewportCount> depthRanges;
    std::array<V6HDL::ScissorRectangle, kViewportCount> scissors;
};

// Sets the field. True when that made a difference to its bits.
template <typename Record, typename Field, typename Value>
constexpr bool ChangeField(Record& record, Field field, Value value) {
    const uint32_t before = record.words[field.word];
    record.Set(field, value);
    return record.words[field.word] != before;
}

} // namespace Dovr3D
