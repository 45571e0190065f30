#include "dovr3d/runtime/state/cache/state_processor_cache.h"

#include <bit>

#include "dovr3d/compiler/kernels/programs/pixel/pixel_program.h"
#include "dovr3d/compiler/kernels/programs/vertex/vertex_program.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/resources/surface_views.h"
#include "dovr3d/runtime/state/cache/pixel_key.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

constexpr uint32_t kProgramCapacity = 8192;
constexpr uint32_t kSmallCapacity = 128;

using CEntry = CVorn6KernelProgramCacheData;

} // namespace

uint32_t CStateProcessorCache::Initialize() {
    return CIndirectStateMemoryManager::Create(owner_.GetContext(), owner_, memoryManager_);
}

SProgramTarget CStateProcessorCache::GetProgramTarget() const {
    return {
        owner_.GetAdapter(), owner_.GetContext().GetPlatform(), owner_.GetLimits().shaders.kernel};
}

CVorn6StateProcessorCache::CVorn6StateProcessorCache(CVorn6PrivateStateProcessor& owner)
    : CStateProcessorCache(owner), pixelPrograms_(kProgramCapacity, *this),
      vertexPrograms_(kProgramCapacity, *this), geometryPrograms_(kProgramCapacity, *this),
      systemPrograms_(kSmallCapacity, *this), scratchSpaces_(kSmallCapacity, *this),
      resourceStates_(kSmallCapacity, *this) {}

// ---- Shaders come and go

bool CVorn6StateProcessorCache::IsDeferred() const {
    return owner_.GetContext().GetOptions().transportKind == ETransportKind::Deferred;
}

uint32_t CVorn6StateProcessorCache::OnVertexShaderCreated(CVertexShader& shader) {
    CEntry* entry = nullptr;
    if (!IsDeferred() && Succeeded(vertexPrograms_.Insert({.shader = &shader}, entry)))
        shader.SetCacheEntry(entry);
    return kSuccess;
}

uint32_t CVorn6StateProcessorCache::OnPixelShaderCreated(
    CPixelShader& shader, const SSamplerSpecialization* request) {
    if (!request || !owner_.GetAdapter().IsSet(EAdapterFlag::EmulateSamplerComparison))
        return kSuccess;
    SVorn6PixelShaderKernelProgramCacheKey key;
    key.shader = &shader;
    if (request->isValid && request->sampler == shader.GetInfo().shadowSampler)
        key.specialization = *request;
    CEntry* entry = nullptr;
    if (!IsDeferred() && Succeeded(pixelPrograms_.Insert(key, entry)))
        shader.SetCacheEntry(entry);
    return kSuccess;
}

void CVorn6StateProcessorCache::OnVertexShaderDestroyed(CVertexShader& shader) {
    RemovePrograms(vertexPrograms_, shader);
}

void CVorn6StateProcessorCache::OnGeometryShaderDestroyed(CGeometryShader& shader) {
    const void* streamOutput = shader.GetStreamOutput();
    geometryPrograms_.RemoveMatching([&](const SVorn6GeometryShaderKernelProgramCacheKey& key) {
        return key.shader == &shader || (streamOutput && key.streamOutput == streamOutput);
    });
    shader.SetCacheEntry(nullptr);
    ForgetProgram(EShaderStage::Geometry);
}

void CVorn6StateProcessorCache::OnPixelShaderDestroyed(CPixelShader& shader) {
    RemovePrograms(pixelPrograms_, shader);
}

void CVorn6StateProcessorCache::OnStreamOutputDestroyed(CStreamOutput& streamOutput) {
    geometryPrograms_.RemoveMatching([&](const SVorn6GeometryShaderKernelProgramCacheKey& key) {
        return key.streamOutput == &streamOutput;
    });
    ForgetProgram(EShaderStage::Geometry);
}

void CVorn6StateProcessorCache::ForgetProgram(EShaderStage stage) {
    Current(stage) = nullptr;
    // The records may be gone before the cache is.
    if (SStateRecord* record = owner_.GetCurrentRecord())
        record->derive.Add(Nth(EDerive::Kernel, stage));
}

// ---- The programs of the next draw

bool CVorn6StateProcessorCache::IsPresent(EShaderStage stage) const {
    return owner_.GetRecord().Stage(stage).isPresent;
}

bool CVorn6StateProcessorCache::MustDerive(EShaderStage stage) const {
    return owner_.GetRecord().derive.Has(Nth(EDerive::Kernel, stage));
}

uint32_t CVorn6StateProcessorCache::Restore(CPrivateStateCacheData* entry) {
    if (!entry)
        return kInvalidRequest;
    return entry->IsEvicted() ? entry->Upload() : kSuccess;
}

bool CVorn6StateProcessorCache::WritesTrace(EShaderStage stage) const {
    const SStateRecord& record = owner_.GetRecord();
    return record.vorn7.kernelTrace &&
           (record.vorn7.tracedStages >> static_cast<uint32_t>(stage) & 1) &&
           record.Stage(stage).shader->GetSharedData().traceBuffer.GetCount() != 0;
}

uint32_t CVorn6StateProcessorCache::SelectVertexProgram() {
    return Select(EShaderStage::Vertex, [&](CEntry*& entry) {
        return vertexPrograms_.GetOrCreate({.writesTrace = WritesTrace(EShaderStage::Vertex),
                                               .shader = owner_.GetRecord().GetVertexShader()},
            entry);
    });
}

uint32_t CVorn6StateProcessorCache::SelectGeometryProgram() {
    return Select(EShaderStage::Geometry, [&](CEntry*& entry) {
        const SStateRecord& record = owner_.GetRecord();
        // From generation 7 on, stream output is no part of the kernel.
        const bool streams = owner_.GetContext().GetGeneration() == kGeneration6;
        return geometryPrograms_.GetOrCreate(
            {.shader = record.GetGeometryShader(),
                .streamOutput = streams ? record.streamOutput.declaration : nullptr},
            entry);
    });
}

uint32_t CVorn6StateProcessorCache::SelectPixelProgram() {
    return Select(EShaderStage::Pixel, [&](CEntry*& entry) {
        SVorn6PixelShaderKernelProgramCacheKey key;
        key.writesTrace = WritesTrace(EShaderStage::Pixel);
        const uint32_t result = PreparePixelKey(owner_.GetRecord(), owner_.GetAdapter(), key);
        return Succeeded(result) ? pixelPrograms_.GetOrCreate(key, entry) : result;
    });
}

const CVorn6VertexShaderKernelProgram* CVorn6StateProcessorCache::GetVertexProgram() const {
    return static_cast<const CVorn6VertexShaderKernelProgram*>(GetProgram(EShaderStage::Vertex));
}

const CVorn6PixelShaderKernelProgram* CVorn6StateProcessorCache::GetPixelProgram() const {
    return static_cast<const CVorn6PixelShaderKernelProgram*>(GetProgram(EShaderStage::Pixel));
}

// ---- Memory

uint32_t CVorn6StateProcessorCache::GetScratchSizePerThread(EShaderStage stage) const {
    const CVorn6KernelProgram* program = GetProgram(stage);
    const uint32_t size = program ? program->GetScratchSpaceSize() : 0;
    // From generation 7 on, the pixel stage is told a power of two on every adapter.
    const bool roundsUp = size != 0 && stage == EShaderStage::Pixel &&
                          owner_.GetContext().GetGeneration() != kGeneration6;
    return roundsUp ? std::bit_ceil(size) : size;
}

uint32_t CVorn6StateProcessorCache::GetScratchSpace(
    EShaderStage stage, uint32_t threadCount, uint32_t sizePerThread, uint32_t& offset) {
    offset = 0;
    if (sizePerThread == 0)
        return kSuccess;
    CVorn6ScratchSpaceStateCacheData* entry = nullptr;
    const uint32_t result = scratchSpaces_.GetOrCreate(
        {.threadCount = threadCount, .sizePerThread = sizePerThread, .stage = stage}, entry);
    if (Succeeded(result))
        offset = entry->GetHeapOffset();
    return result;
}

uint32_t CVorn6StateProcessorCache::GetScratchSpace(EShaderStage stage, uint32_t& offset) {
    return GetScratchSpace(
        stage, owner_.GetRecord().Stage(stage).threadCount, GetScratchSizePerThread(stage), offset);
}

uint32_t CVorn6StateProcessorCache::SelectSystemInstructionProgram() {
    const uint32_t result = systemPrograms_.GetOrCreate({}, systemProgram_);
    if (Succeeded(result))
        owner_.SetSystemInstructionPointer(systemProgram_->GetHeapOffset());
    return result;
}

uint32_t CVorn6StateProcessorCache::GetSystemInstructionScratchBuffer(CSurfaceState*& view) {
    view = nullptr;
    if (!systemProgram_)
        return kSuccess;
    const SKernelCaps& caps = owner_.GetLimits().shaders.kernel;
    const uint32_t size = systemProgram_->GetProgram().GetScratchSpaceSize() *
                          caps.executionUnitNumbers * caps.threadsPerExecutionUnit;
    const uint32_t result = resourceStates_.GetOrCreate({size}, systemScratch_);
    if (Succeeded(result))
        view = systemScratch_->GetView();
    return result;
}

uint32_t CVorn6StateProcessorCache::MarkCurrentMemoryUsed() {
    const CSurfaceState* view = systemScratch_ ? systemScratch_->GetView() : nullptr;
    owner_.GetContext().GetResourceManager()->SetSubmitStampedResource(
        ESubmitStamped::Scratch, view ? view->resource : nullptr);
    if (!systemProgram_)
        return kSuccess;
    // When the instruction heap is replaced, the system kernel's block is lost like those of the
    // stages' programs.
    const uint32_t result = Restore(systemProgram_);
    if (Succeeded(result))
        owner_.SetSystemInstructionPointer(systemProgram_->GetHeapOffset());
    return result;
}

bool CVorn6StateProcessorCache::Trim() {
    bool hasTrimmed = vertexPrograms_.Trim();
    hasTrimmed |= geometryPrograms_.Trim();
    hasTrimmed |= pixelPrograms_.Trim();
    hasTrimmed |= systemPrograms_.Trim();
    hasTrimmed |= resourceStates_.Trim();
    // A program that stays in use is not looked up, and may be among the trimmed ones.
    if (hasTrimmed)
        owner_.MarkPoolStateDirty(EStatePool::Instructions);
    return hasTrimmed;
}

} // namespace Dovr3D
