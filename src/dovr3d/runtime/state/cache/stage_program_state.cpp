// What the commands of the stages of generation 6 say of their programs.
#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/runtime/state/cache/stage_program_fields.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

uint32_t GetLocationCode(EPixelLocation location) {
    constexpr uint32_t kCodes[] = {0, 2, 3};
    return kCodes[static_cast<uint32_t>(location)];
}

uint32_t GetBarycentricSets(const SPixelInputs& inputs) {
    uint32_t sets = 0;
    for (uint32_t set = 0; set < inputs.barycentricModes.size(); ++set)
        sets |= uint32_t{inputs.barycentricModes[set]} << set;
    return sets;
}

} // namespace

uint32_t CVorn6StateProcessorCache::ApplyVertexProgramState() {
    using V6HDL::ConfigureVertexStage;
    SStateRecord& record = owner_.GetRecord();
    const SGenerationLimits& limits = owner_.GetLimits();
    const CVorn6VertexShaderKernelProgram* program = GetVertexProgram();
    auto& stage = record.Edit(EBlock::VertexStage, record.image.vertexStage);
    SetKernel(stage, GetKernelStartAddress(EShaderStage::Vertex));
    SetProgramFields(stage, program, owner_);
    SetUrbRead(stage, program, limits.urbReadOffset, limits.urbReadLength);
    stage.Set(
        ConfigureVertexStage::kFirstRegister, program ? program->GetFirstPayloadRegister() : 0);
    return kSuccess;
}

uint32_t CVorn6StateProcessorCache::ApplyGeometryProgramState() {
    using V6HDL::Vorn6::ConfigureGeometryStage;
    SStateRecord& record = owner_.GetRecord();
    const CGeometryKernelProgram* program = GetGeometryProgram();
    const SGeometryDispatch dispatch = program ? program->GetDispatch() : SGeometryDispatch{};
    auto& stage = record.Edit(EBlock::GeometryStage, record.image.vorn6.geometryStage);
    SetProgramFields(stage, program, owner_);
    // With a program, the state processor sets the kernel and what it reads, as both depend on the
    // topology.
    if (!program) {
        SetKernel(stage, 0);
        SetUrbRead(stage, nullptr, {}, {});
    }
    stage.Set(ConfigureGeometryStage::kFirstRegister, dispatch.firstPayloadRegister);
    stage.Set(ConfigureGeometryStage::kReorder, dispatch.reordersVertices);
    stage.Set(ConfigureGeometryStage::kDropAdjacency, dispatch.dropsAdjacency);
    stage.Set(ConfigureGeometryStage::kStreamOutputIndex, dispatch.readsStreamOutputIndex);
    return kSuccess;
}

void CVorn6StateProcessorCache::ApplyPixelSettings(const CVorn6PixelShaderKernelProgram* program) {
    SPixelStageSettings& settings = owner_.GetRecord().EditPixelStage();
    const SPixelInputs inputs = program ? program->GetInputs() : SPixelInputs{};
    settings.prefetchedSurfaces = std::min(
        program ? program->GetBindingTableEntryCount() : 0, V6HDL::kMostPrefetchedSurfaces);
    settings.scratchSizeCode = V6HDL::ScratchSizeCode(GetScratchSizePerThread(EShaderStage::Pixel));
    settings.writesDepth = inputs.computesDepth;
    settings.needsDepth = inputs.usesSourceDepth;
    settings.needsW = inputs.usesSourceW;
    settings.xyOffsetMode = GetLocationCode(inputs.positionXY);
    settings.zwMode = GetLocationCode(inputs.positionZW);
    settings.barycentricSets = GetBarycentricSets(inputs);
    settings.payloadHasCoverage = program && program->WritesCoverage();
    if (program) {
        settings.isSingleFlow = program->IsSingleProgramFlow();
        return;
    }
    settings.dispatches8 = settings.dispatches16 = settings.dispatches32 = false;
    settings.isPerPixel = false;
    settings.kernels = {};
    settings.firstRegisters = {};
    owner_.SetAttributeCount(0);
}

uint32_t CVorn6StateProcessorCache::ApplyPixelProgramState() {
    SStateRecord& record = owner_.GetRecord();
    const CVorn6PixelShaderKernelProgram* program = GetPixelProgram();
    ApplyPixelSettings(program);
    if (!program)
        return kSuccess;
    SPixelStageSettings& settings = record.EditPixelStage();
    settings.prefetchedSurfaces = owner_.GetPrefetchedSurfaces(settings.prefetchedSurfaces);
    const uint32_t scratchSize = program->GetScratchSpaceSize();
    if (scratchSize != 0 && owner_.GetAdapter().IsSet(EAdapterFlag::LinearScratchSizes))
        settings.scratchSizeCode = scratchSize / V6HDL::kScratchAlignment - 1;
    return kSuccess;
}

uint32_t CVorn6StateProcessorCache::UpdateScratchSpace() {
    SStateRecord& record = owner_.GetRecord();
    uint32_t vertex = 0, geometry = 0, pixel = 0;
    uint32_t result = GetScratchSpace(EShaderStage::Vertex, vertex);
    if (Succeeded(result))
        result = GetScratchSpace(EShaderStage::Geometry, geometry);
    if (Succeeded(result))
        result = GetScratchSpace(EShaderStage::Pixel, pixel);
    record.Update(EBlock::VertexStage, record.image.vertexStage,
        V6HDL::ConfigureVertexStage::kScratch, vertex);
    SetGeometryScratchSpace(geometry);
    if (record.pixelStage.scratchOffset != pixel)
        record.EditPixelStage().scratchOffset = pixel;
    return result;
}

void CVorn6StateProcessorCache::SetGeometryScratchSpace(uint32_t offset) {
    SStateRecord& record = owner_.GetRecord();
    record.Update(EBlock::GeometryStage, record.image.vorn6.geometryStage,
        V6HDL::Vorn6::ConfigureGeometryStage::kScratch, offset);
}

} // namespace Dovr3D
