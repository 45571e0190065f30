// The validation before a draw: what the changes of the current record touch, and the order in
// which it is built. The marks stay until all of it has succeeded, so that another attempt builds
// the same.
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/context/flush_flags.h"
#include "dovr3d/runtime/resources/indirect_state_memory_manager.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/cache/state_processor_cache.h"
#include "dovr3d/runtime/state/processor/vorn6_private_state_processor.h"
#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

struct SRule {
    EDerive derived;
    CChangeSet changes;
};

constexpr CChangeSet kVertexPath{
    EChange::VertexElements, EChange::VertexShader, EChange::GeometryShader, EChange::DomainShader};
constexpr CChangeSet kTargets{EChange::RenderTargets, EChange::DepthView};
constexpr CChangeSet kStreamOutput =
    CChangeSet::Range(EChange::StreamOutputOffset, kStreamOutputBufferCount) |
    CChangeSet{
        EChange::GeometryShader, EChange::StreamOutputDeclaration, EChange::StreamOutputTargets};

// Each row names a piece of derived state and the changes after which it is derived anew. What only
// follows from other derived state is in DeriveGroupMask and DeriveItemMask.
constexpr SRule kRules[] = {
    {EDerive::VertexElements, kVertexPath},
    {EDerive::VertexBuffers, {EChange::VertexBuffers}},
    {EDerive::IndexBuffer, {EChange::IndexBuffer}},
    {EDerive::Urb, kVertexPath | CChangeSet{EChange::StreamOutputDeclaration}},
    {EDerive::StreamOutput, kStreamOutput},
    {EDerive::GeometryStage,
        {EChange::GeometryShader, EChange::StreamOutputDeclaration, EChange::Topology}},
    {EDerive::Clipper, kVertexPath | CChangeSet{EChange::PointSizeRange, EChange::Topology,
                                         EChange::HullShader, EChange::StreamOutputDeclaration}},
    {EDerive::SetupAttributes,
        kVertexPath | CChangeSet{EChange::PixelShader, EChange::AttributeSources,
                          EChange::Interpolation, EChange::FogMode, EChange::Topology,
                          EChange::FillMode}},
    {EDerive::Multisample, kTargets | CChangeSet{EChange::Multisample, EChange::PixelShader}},
    {EDerive::DrawingRectangle, kTargets | CChangeSet{EChange::DrawingRectangle,
                                               EChange::RenderTargetWrites, EChange::PixelShader}},
    {EDerive::SetupViewports, {EChange::Viewports}},
    {EDerive::ClipViewports, {EChange::Viewports, EChange::GuardBand}},
    {EDerive::Scissors, {EChange::Viewports, EChange::Scissors}},
    {EDerive::PixelStage, {EChange::RenderTargetWrites}},
    {EDerive::Blend, {EChange::Blend, EChange::RenderTargets, EChange::PixelShader}},
    {EDerive::ColorCalculator,
        {EChange::Blend, EChange::RenderTargets, EChange::PixelShader, EChange::AlphaReference}},
    {EDerive::DepthBuffer, {EChange::DepthView, EChange::DepthStencil}},
};

// The changes that have a rule in kRules. Most draws have only others, and skip the rules.
constexpr CChangeSet kRuled = [] {
    CChangeSet all;
    for (const SRule& rule : kRules)
        all.Add(rule.changes);
    return all;
}();

constexpr CChangeSet kComputeChanges{EChange::ComputeShader, EChange::ComputeUavs,
    Nth(EChange::Samplers, EShaderStage::Compute), Nth(EChange::Textures, EShaderStage::Compute),
    Nth(EChange::ConstantBuffers, EShaderStage::Compute),
    Nth(EChange::Constants, EShaderStage::Compute)};

constexpr CChangeSet kRenderChanges = [] {
    CChangeSet changes = CChangeSet::All();
    changes.Remove(kComputeChanges);
    return changes;
}();

constexpr CDeriveSet kDeriveIndirectState = kDeriveKernels | kDeriveSamplers |
                                            kDerivePushConstants | kDeriveBindingTables |
                                            kDeriveViewportStates | kDeriveUnitStates;

bool MayCompareInKernel(const SStateRecord& record, const CAdapterFlags& adapter) {
    return record.GetPixelShader()->GetInfo().shadowSampler < kStageSamplerCount &&
           adapter.IsSet(EAdapterFlag::EmulateSamplerComparison);
}

bool ReadsSurfaces(const CShader& shader) {
    const SShaderData& data = shader.GetSharedData();
    return data.resources.GetCount() ||
           (data.readsConstantBuffers && data.constantBuffers.GetCount());
}

} // namespace

uint32_t CVorn6PrivateStateProcessor::ValidateState() {
    SStateRecord& record = *record_;
    if (!record.changes.HasAny(kRenderChanges) && record.derive.IsEmpty() &&
        !record.HasDirtyBlocks())
        return kSuccess;

    const uint32_t result = RunValidation();
    if (record.dirty.Has(EBlock::PixelStage))
        EncodePixelStage();
    RequestStateFlushes();
    if (Succeeded(result)) {
        record.changes.Remove(kRenderChanges);
        record.derive.Clear();
    }
    record.lastValidationSucceeded = Succeeded(result);
    return result;
}

uint32_t CVorn6PrivateStateProcessor::BindHeaps() {
    const uint32_t result = areHeapsBound_ ? kSuccess : cache_->GetMemoryManager().BindHeaps();
    areHeapsBound_ = Succeeded(result);
    return result;
}

uint32_t CVorn6PrivateStateProcessor::RunValidation() {
    const SStateRecord& record = *record_;
    uint32_t result = BindHeaps();
    DeriveGroupMask();
    if (Succeeded(result))
        result = RunDeriveGroupPassesA();
    if (!Succeeded(result))
        return result;

    UpdateStagePresence();
    DeriveItemMask();
    if (record.derive.HasAny(kDeriveIndirectState))
        result = WriteIndirectState();
    if (Succeeded(result))
        result = RunDeriveGroupPassesB();
    if (Succeeded(result) &&
        record.derive.HasAny(kDeriveKernels | CDeriveSet{EDerive::GeometryStage}))
        result = cache_->UpdateScratchSpace();
    return result;
}

void CVorn6PrivateStateProcessor::DeriveGroupMask() {
    SStateRecord& record = *record_;
    const CChangeSet changes = record.changes;
    if (changes.HasAny(kRuled)) {
#pragma GCC unroll 32
        for (const SRule& rule : kRules)
            if (changes.HasAny(rule.changes))
                record.derive.Add(rule.derived);
    }
    if (changes.HasAny(
            EChange::PixelShader, EChange::Blend, Nth(EChange::Samplers, EShaderStage::Pixel)) &&
        adapter_.IsSet(EAdapterFlag::NoHierarchicalDepthWithDiscards))
        record.derive.Add(EDerive::DepthBuffer);
    if (changes.HasAny(kTargets) && adapter_.IsSet(EAdapterFlag::AlignMultisampledRectangles))
        record.derive.Add(EDerive::Scissors);
}

uint32_t CVorn6PrivateStateProcessor::RunDeriveGroupPassesA() {
    const SStateRecord& record = *record_;
    const CDeriveSet& derive = record.derive;
    uint32_t result = kSuccess;
    if (derive.Has(EDerive::VertexElements))
        result = BuildVertexElements();
    if (Succeeded(result) && derive.Has(EDerive::VertexBuffers))
        result = BuildVertexBuffers();
    if (Succeeded(result) && derive.Has(EDerive::IndexBuffer))
        result = BuildIndexBuffer();
    if (!Succeeded(result))
        return result;

    if (record.changes.Has(EChange::RenderTargets))
        BuildTargetTiling();
    if (derive.Has(EDerive::Multisample))
        BuildMultisampleState();
    if (derive.Has(EDerive::DrawingRectangle))
        BuildDrawingRectangle();
    if (record.changes.Has(EChange::StreamOutputTargets)) {
        for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer) {
            const CSurfaceState* counters = record.streamOutput.counterStorages[buffer];
            GetResourceManager().SetDrawWrittenResource(
                buffer, counters ? counters->resource : nullptr);
        }
    }
    return derive.Has(EDerive::StreamOutput) ? BuildStreamOutput() : kSuccess;
}

bool CVorn6PrivateStateProcessor::IsStagePresent(EShaderStage stage) const {
    return record_->Stage(stage).shader;
}

void CVorn6PrivateStateProcessor::UpdateStagePresence() {
    constexpr CChangeSet kShaders =
        CChangeSet::Range(EChange::Shader, kRenderStageCount) |
        CChangeSet{EChange::StreamOutputDeclaration, EChange::VertexElements};
    SStateRecord& record = *record_;
    if (record.changes.HasAny(kShaders)) {
        for (uint32_t index = 0; index < kRenderStageCount; ++index) {
            const bool isPresent = IsStagePresent(static_cast<EShaderStage>(index));
            if (std::exchange(record.stages[index].isPresent, isPresent) != isPresent)
                record.derive.Add(Nth(EDerive::Kernel, index), Nth(EDerive::Samplers, index),
                    Nth(EDerive::PushConstants, index), Nth(EDerive::BindingTable, index));
        }
        const uint32_t viewportCount = GetViewportCount();
        if (std::exchange(record.viewportCount, viewportCount) != viewportCount)
            record.derive.Add(kDeriveViewportStates);
    }
    const bool needsRasterization = IsRasterizationNeeded();
    if (std::exchange(record.needsRasterization, needsRasterization) != needsRasterization)
        record.derive.Add(EDerive::Scissors, EDerive::Clipper, EDerive::GeometryStage);
}

void CVorn6PrivateStateProcessor::DeriveItemMask() {
    SStateRecord& record = *record_;
    for (uint32_t stage = 0; stage < kRenderStageCount; ++stage)
        if (record.stages[stage].isPresent)
            DeriveStageItems(static_cast<EShaderStage>(stage));
    if (record.Stage(EShaderStage::Pixel).isPresent)
        DerivePixelItems();
    if (record.Stage(EShaderStage::Geometry).isPresent && record.changes.HasAny(kStreamOutput)) {
        record.derive.Add(Nth(EDerive::BindingTable, EShaderStage::Geometry),
            Nth(EDerive::PushConstants, EShaderStage::Geometry));
        if (record.changes.Has(EChange::StreamOutputDeclaration))
            record.derive.Add(EDerive::GeometryKernel);
    }

    if (record.derive.HasAny(EDerive::Scissors, EDerive::DrawingRectangle) &&
        adapter_.IsSet(EAdapterFlag::AlignMultisampledRectangles))
        record.derive.Add(EDerive::DepthBuffer);
    if (record.derive.Has(EDerive::DepthBuffer))
        record.derive.Add(EDerive::DepthStencil);
}

void CVorn6PrivateStateProcessor::DeriveStageItems(EShaderStage stage) {
    const CChangeSet changes = record_->changes;
    CDeriveSet& derive = record_->derive;
    const CShader* shader = record_->Stage(stage).shader;
    const EDerive table = Nth(EDerive::BindingTable, stage);
    const EDerive constants = Nth(EDerive::PushConstants, stage);

    if (changes.Has(Nth(EChange::Shader, stage))) {
        derive.Add(Nth(EDerive::Kernel, stage), Nth(EDerive::Samplers, stage), constants);
        // Most vertex shaders never look into their binding table.
        if (stage != EShaderStage::Vertex || ReadsSurfaces(*shader))
            derive.Add(table);
    }
    if (changes.Has(Nth(EChange::Samplers, stage)))
        derive.Add(Nth(EDerive::Samplers, stage));
    if (changes.Has(Nth(EChange::Constants, stage)))
        derive.Add(constants);
    if (changes.Has(Nth(EChange::Textures, stage)))
        derive.Add(table);
    if (changes.Has(Nth(EChange::ConstantBuffers, stage)) && shader) {
        if (shader->GetSharedData().readsConstantBuffers)
            derive.Add(table);
        if (stage >= EShaderStage::Hull)
            derive.Add(constants);
    }
}

void CVorn6PrivateStateProcessor::DerivePixelItems() {
    constexpr EShaderStage kPixel = EShaderStage::Pixel;
    SStateRecord& record = *record_;
    const CChangeSet changes = record.changes;

    // The kernel's key holds colour keys, the interpolation, where the fog comes from, and whether
    // the textures let it compare depths.
    if (changes.HasAny(Nth(EChange::Samplers, kPixel), EChange::FogMode, EChange::Interpolation) ||
        (record.fog.isEnabled && changes.HasAny(kVertexPath)) ||
        (changes.Has(Nth(EChange::Textures, kPixel)) && MayCompareInKernel(record, adapter_)))
        record.derive.Add(EDerive::PixelKernel, Nth(EDerive::PushConstants, kPixel));
    if (changes.Has(EChange::FogConstants) || record.derive.Has(EDerive::Multisample))
        record.derive.Add(Nth(EDerive::PushConstants, kPixel));
    if (changes.HasAny(kTargets | CChangeSet{EChange::RenderTargetWrites, EChange::PixelUavs}))
        record.derive.Add(Nth(EDerive::BindingTable, kPixel));
}

uint32_t CVorn6PrivateStateProcessor::SelectKernelPrograms() {
    const CDeriveSet& derive = record_->derive;
    uint32_t result = kSuccess;
    if (derive.Has(EDerive::VertexKernel))
        result = cache_->SelectVertexProgram();
    if (Succeeded(result) && derive.Has(EDerive::GeometryKernel))
        result = cache_->SelectGeometryProgram();
    if (Succeeded(result) && derive.Has(EDerive::PixelKernel))
        result = cache_->SelectPixelProgram();
    return result;
}

void CVorn6PrivateStateProcessor::BuildIndirectState() {
    const CDeriveSet& derive = record_->derive;
    if (derive.Has(EDerive::SetupViewports))
        BuildViewportTransforms();
    if (derive.Has(EDerive::ClipViewports))
        BuildClipViewports();
    if (derive.Has(EDerive::Scissors))
        BuildScissorRectangles();
    if (derive.Has(EDerive::Blend))
        BuildBlendState();
    if (derive.Has(EDerive::DepthStencil))
        BuildDepthStencilState();
    if (derive.Has(EDerive::ColorCalculator))
        BuildColorCalculatorState();
}

uint32_t CVorn6PrivateStateProcessor::WriteIndirectState() {
    const CDeriveSet& derive = record_->derive;
    uint32_t result = derive.HasAny(kDeriveKernels) ? SelectKernelPrograms() : kSuccess;
    BuildIndirectState();
    if (Succeeded(result) && derive.HasAny(kDeriveUnitStates))
        result = stream_->WriteUnitStates();
    if (Succeeded(result) && derive.HasAny(kDeriveViewportStates))
        result = stream_->WriteViewportStates();
    if (Succeeded(result) && derive.HasAny(kDeriveSamplers))
        result = stream_->WriteSamplerStates();
    const uint32_t stageCount = isVorn6_ ? 3 : kRenderStageCount;
    for (uint32_t stage = 0; stage < stageCount && Succeeded(result); ++stage)
        if (derive.Has(Nth(EDerive::PushConstants, stage)))
            result = stream_->WritePushConstants(static_cast<EShaderStage>(stage));
    if (Succeeded(result) && derive.HasAny(kDeriveBindingTables))
        result = stream_->WriteBindingTables();
    return Succeeded(result) && derive.HasAny(kDeriveKernels) ? cache_->MarkCurrentMemoryUsed()
                                                              : result;
}

uint32_t CVorn6PrivateStateProcessor::RunDeriveGroupPassesB() {
    const CDeriveSet& derive = record_->derive;
    uint32_t result = kSuccess;
    if (derive.Has(EDerive::Urb))
        result = BuildUrbAllocation();
    if (Succeeded(result) && derive.Has(EDerive::VertexKernel))
        result = BuildVertexStage();
    if (Succeeded(result) && derive.HasAny(EDerive::GeometryStage, EDerive::GeometryKernel))
        result = BuildGeometryStage();
    if (!Succeeded(result))
        return result;

    if (derive.HasAny(EDerive::Clipper, EDerive::PixelKernel))
        BuildClipper();
    if (derive.Has(EDerive::SetupAttributes))
        BuildSetupAttributes();
    if (derive.HasAny(EDerive::PixelStage, EDerive::PixelKernel, EDerive::Multisample,
            EDerive::Blend, EDerive::DepthStencil))
        result = BuildPixelStage();
    if (Succeeded(result) && derive.Has(EDerive::DepthBuffer))
        result = BuildDepthBuffer();
    return result;
}

void CVorn6PrivateStateProcessor::RequestStateFlushes() {
    const SStateRecord& record = *record_;
    const auto isSwitchedOn = [&](V6HDL::Flag flag) {
        return record.image.rasterizer.Get(flag) && !lastSent_.rasterizer.Get(flag);
    };
    constexpr V6HDL::Flag kVertexStage = V6HDL::ConfigureVertexStage::kEnable;
    if (adapter_.IsSet(EAdapterFlag::StallOnVertexStageSwitch) &&
        record.image.vertexStage.Get(kVertexStage) != lastSent_.vertexStage.Get(kVertexStage))
        RequestStall();
    if (adapter_.IsSet(EAdapterFlag::FlushOnViewportEnable) &&
        (isSwitchedOn(V6HDL::ConfigureRasterizer::kViewportTransform) ||
            isSwitchedOn(V6HDL::ConfigureRasterizer::kScissor)))
        RequestFlush(FlushFlags::kStateCaches);

    // Another record may have cleared or resolved this very buffer.
    if (record.changes.Has(EChange::DepthView))
        return RequestFlush(FlushFlags::kDepthCache);
    constexpr CBlockSet kDepthBlocks{EBlock::DepthBuffer, EBlock::StencilBuffer,
        EBlock::HierarchicalDepth, EBlock::DepthClearValue, EBlock::SamplePositions};
    (record.dirty & kDepthBlocks).ForEach([&](EBlock block) {
        if (!blocks_.AreEqual(block, record.image, lastSent_))
            RequestFlush(FlushFlags::kDepthCache);
    });
}

} // namespace Dovr3D
