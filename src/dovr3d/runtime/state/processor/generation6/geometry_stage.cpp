// The geometry stage of generation 6, which also does the stream output, and the stage's share of
// the URB.
#include <algorithm>
#include <bit>

#include "dovr3d/base/rounding.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"
#include "dovr3d/shaders/stream_output.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn6;

constexpr EShaderStage kGeometry = EShaderStage::Geometry;

bool AddsVertices(const CGeometryShader& shader) {
    constexpr uint32_t kVerticesOfPrimitive[] = {1, 2, 3, 4, 6, 4, 3};
    const SGeometryShaderInfo& info = shader.GetInfo();
    return info.inputPrimitive < std::size(kVerticesOfPrimitive) &&
           info.maxOutputVertexCount > kVerticesOfPrimitive[info.inputPrimitive];
}

// Recognises two shaders of applications that run better with many threads.
bool PrefersManyThreads(const CGeometryShader& shader) {
    const auto hash = static_cast<uint32_t>(shader.GetHash());
    return hash == 0xE1609EAB || hash == 0xEEA62BEB;
}

uint32_t GetStreamOutputStride(const CStreamOutput& declaration, uint32_t buffer) {
    uint32_t stride = 0;
    if (declaration.IsSingleBuffer(true)) {
        stride = declaration.GetBufferStride(buffer);
    } else {
        for (const SStreamOutputDeclaration& element : declaration.GetDeclarations())
            if (element.buffer == buffer)
                stride = sizeof(float) * std::popcount(element.componentMask);
    }
    return std::max(stride, 1u);
}

} // namespace

bool CVorn6_0StateProcessor::IsStagePresent(EShaderStage stage) const {
    if (stage == kGeometry && record_->streamOutput.declaration)
        return true;
    return stage <= EShaderStage::Pixel && CVorn6PrivateStateProcessor::IsStagePresent(stage);
}

uint32_t CVorn6_0StateProcessor::BuildUrbAllocation() {
    constexpr uint32_t kElementBytes = 16;
    SStateRecord& record = *record_;
    const SShaderLimits& urb = limits_.shaders;
    const CVorn6KernelProgram* vertex = cache_->GetVertexProgram();
    const CVorn6KernelProgram* geometry = cache_->GetGeometryProgram();
    if ((record.GetVertexShader() && !vertex) || (record.Stage(kGeometry).isPresent && !geometry))
        return kInvalidRequest;

    // An entry of the URB holds a vertex as it was fetched, and then what the kernel makes of it.
    const auto getRows = [&](const CVorn6KernelProgram* program, uint32_t leastBytes) {
        const uint32_t bytes = program ? program->GetOutputEntryLength() * urb.urbUnitSize : 0;
        return std::max(DivideRoundingUp(std::max(bytes, leastBytes), urb.urbRowSize), 1u);
    };
    const uint32_t vertexRows = getRows(vertex, record.image.vertexElementCount * kElementBytes);
    const uint32_t geometryRows = getRows(geometry, 0);
    if (!limits_.vertexUrb.entrySize.Contains(vertexRows) ||
        !limits_.geometryUrb.entrySize.Contains(geometryRows))
        return kInvalidRequest;

    const uint32_t entries =
        urb.urbSize / urb.urbRowSize / (vertexRows + (geometry ? geometryRows : 0));
    const auto fit = [&](const SUrbLimits& stage, uint32_t count) {
        const uint32_t clamped = stage.entries.Clamp(count);
        return clamped - clamped % limits_.urbEntryGranule;
    };
    PartitionUrb& command = record.Edit(EBlock::Urb, record.image.vorn6.urb);
    command.Set(PartitionUrb::kVertexEntries, fit(limits_.vertexUrb, entries));
    command.Set(PartitionUrb::kVertexSizeLess1, vertexRows - 1);
    command.Set(PartitionUrb::kGeometryEntries, fit(limits_.geometryUrb, geometry ? entries : 0));
    command.Set(PartitionUrb::kGeometrySizeLess1, geometryRows - 1);
    return kSuccess;
}

// While pixels are drawn, the pixel stage needs threads too.
uint32_t CVorn6_0StateProcessor::GetGeometryThreadLimit() const {
    const bool isHalf = adapter_.IsSet(EAdapterFlag::HalfConfiguration);
    const CGeometryShader* shader = record_->GetGeometryShader();
    const uint32_t all = limits_.shaders.geometryThreads.maximum;
    if (!record_->needsRasterization)
        return all;
    if (shader && AddsVertices(*shader))
        return !isHalf ? 20 : PrefersManyThreads(*shader) ? 14 : 4;
    if (adapter_.IsSet(EAdapterFlag::FewGeometryThreadsWhileRasterizing))
        return isHalf ? 14 : 28;
    return isHalf ? 22 : all;
}

uint32_t CVorn6_0StateProcessor::BuildGeometryStage() {
    using Stage = ConfigureGeometryStage;
    if (const uint32_t result = cache_->ApplyGeometryProgramState(); !Succeeded(result))
        return result;
    SStateRecord& record = *record_;
    Stage& stage = record.Edit(EBlock::GeometryStage, record.image.vorn6.geometryStage);
    stage.Set(Stage::kLastThread, LimitThreads(kGeometry, {limits_.shaders.geometryThreads.minimum,
                                                              GetGeometryThreadLimit()}) -
                                      1);
    stage.Set(Stage::kRasterizing, record.needsRasterization);
    stage.Set(Stage::kSamplerGroups, GetSamplerGroups(GetSamplerCount(kGeometry)));

    const CVorn6KernelProgram* program = cache_->GetGeometryProgram();
    stage.Set(Stage::kEnable, program != nullptr);
    if (!program)
        return kSuccess;
    // Without a shader the program has kernels for points, lines and triangles.
    if (!record.GetGeometryShader() && record.topology > EPrimitiveTopology::RectangleList)
        return kInvalidRequest;
    const uint32_t corners = record.topology < EPrimitiveTopology::LineList       ? 1
                             : record.topology < EPrimitiveTopology::TriangleList ? 2
                                                                                  : 3;
    const CVorn6KernelProgram::SEntry entry = program->GetEntry(corners, record.needsRasterization);
    stage.Set(Stage::kKernel, cache_->GetKernelStartAddress(kGeometry) + entry.kernelOffset);
    stage.Set(Stage::kUrbReadOffset, limits_.urbReadOffset.Clamp(entry.readOffset));
    stage.Set(Stage::kUrbReadLength, limits_.urbReadLength.Clamp(entry.readLength));
    return kSuccess;
}

uint32_t CVorn6_0StateProcessor::BuildStreamOutputIndex(uint32_t buffer, bool& isRestarted) {
    constexpr uint32_t kNoLimit = 0x80000000;
    SStreamOutputState& output = record_->streamOutput;
    SetStreamOutputIndex& command = record_->image.vorn6.streamOutputIndices[buffer];
    const bool isUsed = output.declaration->IsBufferUsed(buffer);
    if (!isUsed || !output.targets[buffer]) {
        command.Set(SetStreamOutputIndex::kIndexLimit, isUsed ? 0 : kNoLimit);
        return kSuccess;
    }
    CBufferResource* target = GetViewedBuffer(output.targets[buffer]);
    if (!target || target->type != EResourceType::StreamOutputBuffer)
        return kInvalidRequest;
    if (!record_->changes.Has(Nth(EChange::StreamOutputOffset, buffer)))
        return kSuccess;

    auto& filled = target->streamOutput;
    const uint32_t stride = GetStreamOutputStride(*output.declaration, buffer);
    uint64_t offset = output.offsets[buffer] == kAppend ? filled.offset : output.offsets[buffer];
    if (output.offsets[buffer] != kAppend || filled.isFilled ||
        context_.GetOptions().appendsDirectly) {
        command.Set(SetStreamOutputIndex::kIndex, 0);
        isRestarted |= buffer == 0;
    } else if (filled.isCounterWritten) {
        // The hardware goes on counting what it writes into the buffer, also in a new batch.
        return kSuccess;
    } else if (CSurfaceState* counters = output.counterStorages[buffer]) {
        // Only the GPU knows how far it has filled the buffer.
        uint32_t written = 0;
        if (const uint32_t result = ReadCounterStorage(*counters, written); !Succeeded(result))
            return result;
        offset = std::min<uint64_t>(offset + uint64_t{filled.stride} * written, target->size);
        SetStreamOutputBufferOffset(buffer, static_cast<uint32_t>(offset));
    }
    filled.stride = stride;
    command.Set(SetStreamOutputIndex::kIndexLimit,
        offset < target->size ? static_cast<uint32_t>(target->size - offset) / stride : 0);
    return kSuccess;
}

uint32_t CVorn6_0StateProcessor::BuildStreamOutput() {
    SStreamOutputState& output = record_->streamOutput;
    bool isRestarted = false;
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount && output.declaration; ++buffer)
        if (const uint32_t result = BuildStreamOutputIndex(buffer, isRestarted); !Succeeded(result))
            return result;

    // The hardware keeps the count of the buffer that it has just left, unless it goes on counting.
    const CBufferResource* left = GetViewedBuffer(output.previousTargets[0]);
    bool keepsCount = false;
    if (left && left->streamOutput.isCounterWritten) {
        keepsCount = isRestarted || !output.declaration || !output.targets[0];
        output.pendingCounter = keepsCount ? GetCounterStorage(*left) : nullptr;
    }
    record_->image.vorn6.streamOutputIndices[0].Set(
        SetStreamOutputIndex::kLoadVertexCount, keepsCount);
    return kSuccess;
}

} // namespace Dovr3D
