#include "dovr3d/runtime/state/processor/generation6/vorn6_0_state_processor.h"

#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn6;

constexpr uint32_t kStageCount = 3;

// The command changes only the pointers whose bit is set. Nothing clears the bit again.
template <typename Command>
void SetPointer(SStateRecord& record, EBlock block, Command& command, const SPointerFields& fields,
    uint32_t offset) {
    if (record.Update(block, command, fields.offset, offset))
        command.Set(fields.counts, true);
}

template <typename Command>
void SetStagePointer(
    SStateRecord& record, EBlock block, Command& command, EShaderStage stage, uint32_t offset) {
    if (const auto index = static_cast<uint32_t>(stage); index < kStageCount)
        SetPointer(record, block, command, Command::kStages[index], offset);
}

} // namespace

CVorn6_0StateProcessor::CVorn6_0StateProcessor(CContext& context)
    : CVorn6PrivateStateProcessor(context) {
    const auto place = [this](EBlock block, const auto& member) {
        blocks_.Place(block, lastSent_, member);
    };
    const SVorn6Image& own = lastSent_.vorn6;
    place(EBlock::DepthBuffer, own.depthBuffer);
    place(EBlock::StencilBuffer, own.stencilBuffer);
    place(EBlock::HierarchicalDepth, own.hierarchicalDepth);
    place(EBlock::DepthClearValue, own.depthClearValue);
    place(EBlock::GeometryStage, own.geometryStage);
    place(EBlock::PixelStage, own.pixelStage);
    for (uint32_t stage = 0; stage < kStageCount; ++stage)
        place(Nth(EBlock::PushConstants, stage), own.pushConstants[stage]);
    place(EBlock::MergePointers, own.mergePointers);
    place(EBlock::SamplerPointers, own.samplerPointers);
    place(EBlock::ViewportPointers, own.viewportPointers);
    place(EBlock::BindingTablePointers, own.bindingTablePointers);
    place(EBlock::Urb, own.urb);
}

uint32_t CVorn6_0StateProcessor::CreateCacheAndStream() {
    const uint32_t result = CVorn6StateProcessorCache::Create(*this, cache_);
    return Succeeded(result) ? CVorn6StateProcessorStream::Create(*this, stream_) : result;
}

void CVorn6_0StateProcessor::InitializeRecord(SStateRecord& record) {
    CVorn6PrivateStateProcessor::InitializeRecord(record);
    record.pixelStage.lastThread = kPixelThreadGranule - 1;
    record.pixelStage.EncodeTests(record.image.vorn6.pixelStage);
    record.pixelStage.EncodeKernel(record.image.vorn6.pixelStage);

    CBlockSet& blocks = record.activeBlocks;
    blocks.Add(CBlockSet::Range(EBlock::PushConstants, kStageCount));
    blocks.Add(EBlock::MergePointers, EBlock::SamplerPointers, EBlock::BindingTablePointers);
    if (adapter_.IsSet(EAdapterFlag::MultisampledTextureRegister))
        blocks.Add(EBlock::MultisampledTextureRegister);
    if (adapter_.IsSet(EAdapterFlag::AttributeCountRegister))
        blocks.Add(EBlock::AttributeCountRegister);
    if (adapter_.IsSet(EAdapterFlag::DepthFormatRegister))
        blocks.Add(EBlock::DepthFormatRegister);
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer)
        record.image.vorn6.streamOutputIndices[buffer].Set(SetStreamOutputIndex::kBuffer, buffer);
}

void CVorn6_0StateProcessor::ApplyStatistics(uint32_t mask) {
    CVorn6PrivateStateProcessor::ApplyStatistics(mask);
    ConfigureGeometryStage& stage = record_->image.vorn6.geometryStage;
    record_->Update(
        EBlock::GeometryStage, stage, stage.kStatistics, (mask & kCountGeometryStage) != 0);
    record_->Update(EBlock::GeometryStage, stage, stage.kStreamOutputStatistics,
        (mask & kCountStreamOutput) != 0);
}

void CVorn6_0StateProcessor::SetStatePointer(EStatePointer pointer, uint32_t offset) {
    SVorn6Image& image = record_->image.vorn6;
    const auto merge = [&](const SPointerFields& fields) {
        record_->Edit(EBlock::MergePointers, image.mergePointers).Set(fields.offset, offset);
        image.mergePointers.Set(fields.counts, offset != 0);
    };
    const auto viewport = [&](const SPointerFields& fields) {
        SetPointer(*record_, EBlock::ViewportPointers, image.viewportPointers, fields, offset);
    };
    switch (pointer) {
    case EStatePointer::Blend:
        return merge(PointToMergeStates::kBlend);
    case EStatePointer::DepthStencil:
        return merge(PointToMergeStates::kDepthStencil);
    case EStatePointer::ColorCalculator:
        return merge(PointToMergeStates::kColorCalculator);
    case EStatePointer::ClipViewports:
        return viewport(PointToViewports::kClip);
    case EStatePointer::SetupViewports:
        return viewport(PointToViewports::kSetup);
    case EStatePointer::DepthRanges:
        return viewport(PointToViewports::kDepthRange);
    case EStatePointer::Scissors:
        return CVorn6PrivateStateProcessor::SetStatePointer(pointer, offset);
    }
}

void CVorn6_0StateProcessor::SetSamplerStatePointer(EShaderStage stage, uint32_t offset) {
    SetStagePointer(
        *record_, EBlock::SamplerPointers, record_->image.vorn6.samplerPointers, stage, offset);
}

void CVorn6_0StateProcessor::SetBindingTablePointer(EShaderStage stage, uint32_t offset) {
    SetStagePointer(*record_, EBlock::BindingTablePointers,
        record_->image.vorn6.bindingTablePointers, stage, offset);
}

void CVorn6_0StateProcessor::SetPushConstantBuffer(
    EShaderStage stage, uint32_t piece, uint32_t offset, uint32_t length) {
    const auto index = static_cast<uint32_t>(stage);
    if (index >= kStageCount || piece >= kPushConstantPieceCount ||
        length > limits_.longestPushConstants)
        return;
    const EBlock block = Nth(EBlock::PushConstants, stage);
    PushConstants& command = record_->image.vorn6.pushConstants[index];
    record_->Update(block, command, PushConstants::Start(piece), offset);
    record_->Update(block, command, PushConstants::LastRegister(piece), length ? length - 1 : 0);
    command.Set(PushConstants::Valid(piece), offset != 0);
}

void CVorn6_0StateProcessor::SetSamplesMultisampledTexture(bool on) {
    bool& stored = record_->image.vorn6.samplesMultisampledTexture;
    if (stored != on) {
        record_->Edit(EBlock::MultisampledTextureRegister, stored) = on;
        RequestStall();
    }
}

void CVorn6_0StateProcessor::EncodePixelStage() {
    const SPixelStageSettings& settings = record_->pixelStage;
    ConfigurePixelStage& stage = record_->image.vorn6.pixelStage;
    settings.EncodeTests(stage);
    settings.EncodeKernel(stage);
    stage.Set(stage.kWritesDepth, settings.writesDepth);
    stage.Set(stage.kAttributeCount, settings.attributeCount);
}

void CVorn6_0StateProcessor::RequestStateFlushes() {
    CVorn6PrivateStateProcessor::RequestStateFlushes();
    SStateRecord& record = *record_;
    const SVorn6Image& now = record.image.vorn6;
    const SVorn6Image& sent = lastSent_.vorn6;

    // The threads of the geometry stage hold entries of the URB.
    constexpr V6HDL::Field<> kGeometryThreads = ConfigureGeometryStage::kLastThread;
    if (now.geometryStage.Get(kGeometryThreads) != sent.geometryStage.Get(kGeometryThreads))
        record.dirty.Add(EBlock::Urb);
    constexpr V6HDL::Field<> kPixelThreads = ConfigurePixelStage::kLastThread;
    if (now.pixelStage.Get(kPixelThreads) != sent.pixelStage.Get(kPixelThreads) &&
        adapter_.IsSet(EAdapterFlag::DepthStallOnPixelThreads))
        RequestFlush(FlushFlags::kDepthStall);

    constexpr V6HDL::Flag kPretransformed = V6HDL::ConfigureClipper::kPretransformed;
    constexpr V6HDL::Flag kTransforms = V6HDL::ConfigureRasterizer::kViewportTransform;
    if (adapter_.IsSet(EAdapterFlag::StallOnPositionMode) &&
        (record.image.clipper.Get(kPretransformed) != lastSent_.clipper.Get(kPretransformed) ||
            record.image.rasterizer.Get(kTransforms) != lastSent_.rasterizer.Get(kTransforms)))
        RequestStall();
    if (HasManyAttributes(record.image) != HasManyAttributes(lastSent_)) {
        record.dirty.Add(EBlock::AttributeCountRegister);
        RequestStall();
    }
    if (record.activeBlocks.Has(EBlock::DepthFormatRegister) &&
        now.InterleavesStencil() != sent.InterleavesStencil()) {
        record.dirty.Add(EBlock::DepthFormatRegister);
        RequestStall();
    }
}

} // namespace Dovr3D
