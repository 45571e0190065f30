// What a state record holds from generation 7 on.
#pragma once

#include <array>
#include <cstdint>

#include "commands/memory_commands.h"
#include "commands/relocation_records.h"
#include "commands/vorn7_compute.h"
#include "commands/vorn7_pipeline.h"
#include "commands/vorn7_stages.h"
#include "dovr3d/runtime/state/pipeline_types.h"

namespace Dovr3D {

// One command for each stage that draws, in the order of EShaderStage.
template <typename Command>
constexpr std::array<Command, V6HDL::Vorn7::kStageCount> ForEachDrawingStage() {
    using enum V6HDL::Vorn7::EStage;
    return {Command(Vertex), Command(Geometry), Command(Pixel), Command(Hull), Command(Domain)};
}

struct SStreamOutputDeclarationList {
    using SEntry = std::array<V6HDL::Vorn7::StreamOutputDeclaration, V6HDL::Vorn7::kStreamCount>;

    V6HDL::Vorn7::DeclareStreamOutputs command;
    std::array<SEntry, V6HDL::Vorn7::DeclareStreamOutputs::kMostEntries> entries{};
    // How many of the entries are sent.
    uint32_t entryCount = 0;
};

// The commands for the register in which stream output counts how far it has filled a buffer.
struct SStreamOutputOffsetCommands {
    // Sent before a target that was never drawn to is saved.
    V6HDL::SetRegister reset;
    V6HDL::Addressed<V6HDL::SaveRegister> save;
    V6HDL::Addressed<V6HDL::RestoreRegister> restore;
    V6HDL::SetRegister set;
};

// How the third-level cache, of which the URB is a part, is shared out.
struct SL3Use {
    // A row of the table in l3_configurations.h.
    uint32_t row = 0;
    // Rows at the end of the URB, which the hull and the geometry stage need cleared.
    uint32_t urbTailRows = 0;
};

// The commands that generation 6 lacks, or has in another form.
struct SVorn7Image {
    template <typename Command>
    using SForStages = std::array<Command, V6HDL::Vorn7::kStageCount>;
    using SStreamOutputBuffer =
        V6HDL::Relocated<V6HDL::Vorn7::StreamOutputRecord, V6HDL::Vorn7::BindStreamOutputBuffer>;

    V6HDL::Addressed<V6HDL::Vorn7::BindDepthBuffer> depthBuffer;
    V6HDL::Addressed<V6HDL::Vorn7::BindStencilBuffer> stencilBuffer;
    V6HDL::Addressed<V6HDL::Vorn7::BindHierarchicalDepth> hierarchicalDepth;
    V6HDL::Vorn7::SetDepthClearValue depthClearValue;

    V6HDL::Vorn7::ConfigureHullStage hullStage;
    V6HDL::Vorn7::ConfigureTessellator tessellator;
    V6HDL::Vorn7::ConfigureDomainStage domainStage;
    V6HDL::Vorn7::ConfigureGeometryStage geometryStage;
    V6HDL::Vorn7::ConfigurePixelTests pixelTests;
    V6HDL::Vorn7::ConfigurePixelStage pixelStage;

    SForStages<V6HDL::Vorn7::ReservePushSpace> pushSpaces =
        ForEachDrawingStage<V6HDL::Vorn7::ReservePushSpace>();
    SForStages<V6HDL::Vorn7::PushConstants> pushConstants =
        ForEachDrawingStage<V6HDL::Vorn7::PushConstants>();
    SForStages<V6HDL::Vorn7::BindSamplers> samplerPointers =
        ForEachDrawingStage<V6HDL::Vorn7::BindSamplers>();
    SForStages<V6HDL::Vorn7::BindSurfaces> bindingTablePointers =
        ForEachDrawingStage<V6HDL::Vorn7::BindSurfaces>();
    // One command for each stage before the rasterizer, in the order of the pipeline.
    std::array<V6HDL::Vorn7::ReserveUrb, 4> urb{
        V6HDL::Vorn7::ReserveUrb(V6HDL::Vorn7::EStage::Vertex),
        V6HDL::Vorn7::ReserveUrb(V6HDL::Vorn7::EStage::Hull),
        V6HDL::Vorn7::ReserveUrb(V6HDL::Vorn7::EStage::Domain),
        V6HDL::Vorn7::ReserveUrb(V6HDL::Vorn7::EStage::Geometry)};

    V6HDL::Vorn7::PointToColorState colorCalculatorPointer;
    V6HDL::Vorn7::PointToBlendStates blendPointer;
    V6HDL::Vorn7::PointToDepthStencil depthStencilPointer;
    V6HDL::Vorn7::PointToViewports viewportPointer;
    V6HDL::Vorn7::PointToDepthRanges depthRangePointer;

    SL3Use l3;
    // Whether the hull or the geometry stage runs. No command says so, but a change may stall.
    uint32_t runsOptionalStages = 0;
    V6HDL::FilterTopology topologyFilter;
    // The upper half of a value says which bits of the lower one count.
    static constexpr uint32_t kWithoutHullStage = 0x80000;
    static constexpr uint32_t kWithHullStage = 0x80008;
    V6HDL::SetRegister samplerRegister;

    V6HDL::Vorn7::ConfigureComputeFrontEnd computeFrontEnd;
    V6HDL::Vorn7::LoadComputeDescriptors computeDescriptorLoad;

    V6HDL::Vorn7::ConfigureStreamOutput streamOutput;
    std::array<SStreamOutputBuffer, kStreamOutputBufferCount> streamOutputBuffers;
    std::array<SStreamOutputOffsetCommands, kStreamOutputBufferCount> streamOutputOffsets;
    SStreamOutputDeclarationList streamOutputDeclarations;
};

// What the validation keeps beside the commands.
struct SVorn7State {
    // Whether the shader that the last binding table was written for may write memory.
    bool writesUavs = false;
    // The state stream copies the descriptor into the heap.
    V6HDL::Vorn7::ComputeDescriptor computeDescriptor;

    // The query that the kernels write their trace for, and the stages that do: one bit each, in
    // the order of EShaderStage.
    void* kernelTrace = nullptr;
    uint32_t tracedStages = 0;
};

} // namespace Dovr3D
