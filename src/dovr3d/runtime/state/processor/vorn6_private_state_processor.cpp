// The state processor's life, its batches and its heaps.
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"

#include <cstring>

#include "dovr3d/compiler/kernels/shader_compiler/shader_compiler.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/indirect_state_memory_manager.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"

namespace Dovr3D {
namespace {

// The blocks of every generation that are sent from the start.
constexpr CBlockSet kCommonBlocks{EBlock::Flush, EBlock::Pipeline, EBlock::HeapBases,
    EBlock::TargetTiling, EBlock::LineSmoothing, EBlock::DepthBuffer, EBlock::StencilBuffer,
    EBlock::HierarchicalDepth, EBlock::DepthClearValue, EBlock::DrawingRectangle,
    EBlock::SamplePositions, EBlock::MonochromeFilter, EBlock::SampleMask, EBlock::IndexBuffer,
    EBlock::VertexBuffers, EBlock::VertexLayout, EBlock::VertexFetchStatistics, EBlock::VertexStage,
    EBlock::GeometryStage, EBlock::Clipper, EBlock::Rasterizer, EBlock::PixelInputs,
    EBlock::PixelStage, EBlock::ScissorPointer, EBlock::Urb, EBlock::ViewportPointers};

} // namespace

CVorn6PrivateStateProcessor& CVorn6PrivateStateProcessor::Of(const CContext& context) {
    return static_cast<CVorn6PrivateStateProcessor&>(*context.GetStateProcessor());
}

CVorn6PrivateStateProcessor::CVorn6PrivateStateProcessor(CContext& context)
    : CPublicStateProcessor(context, ownLimits_), adapter_(context.GetAdapterFlags()),
      isVorn6_(context.GetGeneration() == kGeneration6),
      ownLimits_(GetGenerationLimits(context.GetGeneration(), adapter_)) {
    capabilities_ = {
        .hasTessellation = !isVorn6_,
        .hasCompute = !isVorn6_,
        .shaderLevel = isVorn6_ ? 2u : 3u,
        .maxSampleCount = isVorn6_ ? 4u : 8u,
        .maxTargetWidth = ownLimits_.largestSurface,
        .maxTargetHeight = ownLimits_.largestSurface,
        .pointSize = kPointSizeRange,
        .lodBias = kLodBiasRange,
    };

    // No command is all zero, so none counts as sent yet.
    SHardwareStateImage& image = lastSent_;
    std::memset(static_cast<void*>(&image), 0, sizeof image);
    blocks_.Place(EBlock::Pipeline, image, image.pipeline);
    blocks_.Place(EBlock::HeapBases, image, image.heapBases);
    blocks_.Place(EBlock::SystemKernel, image, image.systemKernel);
    blocks_.Place(EBlock::LineSmoothing, image, image.lineSmoothing);
    for (uint32_t key = 0; key < kChromaKeyCount; ++key)
        blocks_.Place(Nth(EBlock::ChromaKey, key), image, image.chromaKeys[key]);
    blocks_.Place(EBlock::Palette0, image, image.palette0);
    blocks_.Place(EBlock::Palette1, image, image.palette1);
    blocks_.Place(EBlock::DrawingRectangle, image, image.drawingRectangle);
    blocks_.Place(EBlock::SamplePositions, image, image.samplePositions);
    blocks_.Place(EBlock::MonochromeFilter, image, image.monochromeFilter);
    blocks_.Place(EBlock::SampleMask, image, image.sampleMask);
    blocks_.Place(EBlock::IndexBuffer, image, image.indexBuffer);
    blocks_.Place(EBlock::VertexFetchStatistics, image, image.vertexFetchStatistics);
    blocks_.Place(EBlock::VertexStage, image, image.vertexStage);
    blocks_.Place(EBlock::Clipper, image, image.clipper);
    blocks_.Place(EBlock::Rasterizer, image, image.rasterizer);
    blocks_.Place(EBlock::PixelInputs, image, image.pixelInputs);
    blocks_.Place(EBlock::ScissorPointer, image, image.scissorPointer);
    blocks_.NeverDrop(EBlock::ScissorPointer);
}

uint32_t CVorn6PrivateStateProcessor::Initialize() {
    uint32_t result = InitializeRecords();
    if (Succeeded(result))
        result =
            CShaderCompiler::Create(context_.GetGeneration(), limits_.shaders.kernel, compiler_);
    return Succeeded(result) ? CreateCacheAndStream() : result;
}

void CVorn6PrivateStateProcessor::Uninitialize() {
    ReleaseView(std::exchange(defaultView_, nullptr));
    SafeRelease(compiler_);
    SafeRelease(stream_);
    SafeRelease(cache_);
    DestroyRecords();
}

void CVorn6PrivateStateProcessor::InitializeRecord(SStateRecord& record) {
    const uint32_t size = limits_.largestSurface;
    record.activeBlocks = kCommonBlocks;
    record.dirty = CBlockSet::All();
    record.drawingRectangle = {0, 0, int32_t(size), int32_t(size)};
    record.scissors.fill(record.drawingRectangle);
    record.viewports.fill({.width = size, .height = size});
    record.image.drawingRectangle.Set(V6HDL::DrawRectangle::kRight, size - 1);
    record.image.drawingRectangle.Set(V6HDL::DrawRectangle::kBottom, size - 1);
    record.image.samplePositions.words[0] =
        V6HDL::HeaderWord(V6HDL::SetSamplePositions::kOpening, isVorn6_ ? 3 : 4);

    const SShaderLimits& shaders = limits_.shaders;
    record.Stage(EShaderStage::Vertex).threadCount = shaders.vertexThreads.minimum;
    record.Stage(EShaderStage::Hull).threadCount = shaders.hullThreads.minimum;
    record.Stage(EShaderStage::Domain).threadCount = shaders.domainThreads.minimum;
    record.Stage(EShaderStage::Geometry).threadCount = shaders.geometryThreads.minimum;
    record.Stage(EShaderStage::Pixel).threadCount = shaders.pixelThreads.minimum;
}

CCommandProcessor& CVorn6PrivateStateProcessor::GetCommandProcessor() const {
    return *context_.GetCommandTransport()->GetCommandProcessor();
}

CPrivateResourceManager& CVorn6PrivateStateProcessor::GetResourceManager() const {
    return *context_.GetResourceManager();
}

void CVorn6PrivateStateProcessor::InvalidateAllState() {
    SStateRecord& record = *record_;
    record.changes = CChangeSet::All();
    record.derive = CDeriveSet::All();
    record.dirty = CBlockSet::All();
    record.sentOnce.Clear();
    record.changedVertexBuffers |= usedVertexBuffers_;
    record.epoch = epoch_;
    areHeapsBound_ = false;
}

// What was derived for the record is still good, except for what all records share: the GPU's
// state, the choice of the kernels, and the surfaces, which the other record may have drawn into.
void CVorn6PrivateStateProcessor::ResumeRecord() {
    SStateRecord& record = *record_;
    if (record.epoch != epoch_ || record.streamOutput.isInUse ||
        record.pipelineMode != EPipelineMode::Render)
        return InvalidateAllState();
    record.dirty = CBlockSet::All();
    record.changedVertexBuffers |= usedVertexBuffers_;
    record.derive.Add(kDeriveKernels | kDeriveBindingTables | CDeriveSet{EDerive::VertexBuffers});
    record.changes.Add(EChange::DepthView);
    areHeapsBound_ = false;
}

void CVorn6PrivateStateProcessor::OnNewBatch() {
    if (!stream_)
        return;
    ++epoch_;
    InvalidateAllState();
    stream_->OnNewBatch();
}

void CVorn6PrivateStateProcessor::SetBatchStateAreaSize(uint32_t size) {
    if (stream_)
        stream_->SetBatchStateAreaSize(size);
}

bool CVorn6PrivateStateProcessor::ReleaseUnusedMemory() {
    return stream_->ReleaseUnusedStateBlocks();
}

uint32_t CVorn6PrivateStateProcessor::BindIndirectStateHeap(
    EStatePool pool, CIndirectStateHeap& heap) {
    using V6HDL::HeapRecord;
    using V6HDL::SetHeapBases;
    // With relocations the surface states travel in the batch, and not in a heap.
    if (pool == EStatePool::Surfaces && context_.UsesRelocations())
        return kInvalidRequest;
    const uint32_t allocation = GetResourceManager().ResolveResource(
        heap, pool == EStatePool::Instructions ? EAccess::Write : EAccess::Read);
    if (allocation == 0 && !context_.IsDeferred()) {
        areHeapsBound_ = false;
        return kOutOfBatchSpace;
    }

    auto& [record, bases] = record_->Edit(EBlock::HeapBases, record_->image.heapBases);
    const auto start = static_cast<uint32_t>(heap.gpuAddress);
    const uint32_t end = context_.UsesRelocations() ? 0 : start + heap.size;
    switch (pool) {
    case EStatePool::Instructions:
        record.Set(HeapRecord::kGeneralHeap, allocation);
        record.Set(HeapRecord::kKernelHeap, allocation);
        bases.Set(SetHeapBases::kGeneralBase, start);
        bases.Set(SetHeapBases::kGeneralEnd, end);
        bases.Set(SetHeapBases::kKernelBase, start);
        bases.Set(SetHeapBases::kKernelEnd, end);
        break;
    case EStatePool::Surfaces:
        bases.Set(SetHeapBases::kSurfaceBase, start);
        break;
    case EStatePool::Dynamic:
        record.Set(HeapRecord::kDynamicHeap, allocation);
        bases.Set(SetHeapBases::kDynamicBase, start);
        bases.Set(SetHeapBases::kDynamicEnd, end);
        break;
    }
    return kSuccess;
}

void CVorn6PrivateStateProcessor::MarkPoolStateDirty(EStatePool pool) {
    record_->epoch = ++epoch_;
    switch (pool) {
    case EStatePool::Instructions:
        return record_->derive.Add(kDeriveKernels);
    case EStatePool::Surfaces:
        return record_->derive.Add(kDeriveBindingTables);
    case EStatePool::Dynamic:
        return record_->derive.Add(
            kDeriveSamplers | kDerivePushConstants | kDeriveViewportStates | kDeriveUnitStates);
    }
}

void CVorn6PrivateStateProcessor::RequestStateCacheFlush() {
    RequestFlush(FlushFlags::kStateCaches | FlushFlags::kConstantCache);
}

void CVorn6PrivateStateProcessor::OnIndirectStateMemoryReset() {
    cache_->GetMemoryManager().ResetPools();
    ++epoch_;
    InvalidateAllState();
}

void CVorn6PrivateStateProcessor::SetStatePointer(EStatePointer pointer, uint32_t offset) {
    if (pointer == EStatePointer::Scissors)
        record_->Update(EBlock::ScissorPointer, record_->image.scissorPointer,
            V6HDL::PointToScissor::kOffset, offset);
}

void CVorn6PrivateStateProcessor::SetSystemInstructionPointer(uint32_t offset) {
    record_->Edit(EBlock::SystemKernel, record_->image.systemKernel)
        .Set(V6HDL::SetSystemKernel::kKernel, offset);
    if (offset)
        record_->activeBlocks.Add(EBlock::SystemKernel);
}

} // namespace Dovr3D
