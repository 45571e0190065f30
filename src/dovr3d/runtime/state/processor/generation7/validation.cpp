// What generation 7 adds to the validation before a draw, and the validation before a dispatch.
#include <algorithm>

#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation7/l3_configurations.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_blocks.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/runtime/state/streams/vorn7_state_stream.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using namespace V6HDL::Vorn7;
using V6HDL::ConfigureClipper;
using V6HDL::ConfigureRasterizer;

// Compares the given fields alone: the exclusive or finds the differing bits of a field's word,
// and the mask drops those of its neighbors. Other differences between the commands go unnoticed.
template <typename Command, typename... Fields>
bool Differ(const Command& left, const Command& right, Fields... fields) {
    return (((left.words[fields.word] ^ right.words[fields.word]) & fields.Mask()) || ...);
}

bool DifferInDepthBias(const ConfigureRasterizer& left, const ConfigureRasterizer& right) {
    using R = ConfigureRasterizer;
    return Differ(left, right, R::kBiasSolid, R::kBiasWireframe, R::kBiasPoint, R::kDepthBias,
        R::kDepthBiasSlope, R::kDepthBiasClamp);
}

} // namespace

// Just notes the wish. The next ValidateState carries out the switch through SelectPipeline.
void CVorn7StateProcessor::SetPipelineMode(EPipelineMode mode) {
    if (record_->pipelineMode != mode) {
        record_->pipelineMode = mode;
        record_->changes.Add(EChange::PipelineMode);
    }
}

// Brings the state up to date for the pipeline that is selected, and then asks for the flushes
// that go before the work. A mode beyond Compute is refused before anything changes.
uint32_t CVorn7StateProcessor::ValidateState() {
    if (record_->pipelineMode > EPipelineMode::Compute)
        return kInvalidRequest;
    // The switch has to come before the validation, because it marks all state as changed and
    // picks the L3 configuration that the validation builds on.
    if (record_->changes.Has(EChange::PipelineMode))
        SelectPipeline();
    const bool computes = record_->pipelineMode == EPipelineMode::Compute;
    const uint32_t result =
        computes ? ValidateComputeState() : CVorn6PrivateStateProcessor::ValidateState();

    // The flushes below are requested whatever the result of the validation was.
    RequestUavFlush();
    if (!computes && adapter_.IsSet(EAdapterFlag::FewThreads)) {
        // On these adapters the flush and the stall come with each render validation, whether or
        // not any state has changed. The depth and vertex caches are left out.
        RequestFlush(
            FlushFlags::kAllCaches & ~(FlushFlags::kDepthCache | FlushFlags::kVertexCache));
        RequestStall();
    }
    return result;
}

// Has what a shader has written, and what came before it, reach memory before the next draw.
void CVorn7StateProcessor::RequestUavFlush() {
    // The flag of the previous validation counts as well. If the first draw writes and the next
    // two do not, the first and second get a flush and the third gets none.
    if (record_->vorn7.writesUavs || wroteUavs_)
        RequestFlush(FlushFlags::kDataPortCache);
    wroteUavs_ = record_->vorn7.writesUavs;
}

// Makes the image match the requested mode and asks for the stalls that the switch needs. If the
// image already names this pipeline, nothing is rebuilt.
void CVorn7StateProcessor::SelectPipeline() {
    SStateRecord& record = *record_;
    const bool computes = record.pipelineMode == EPipelineMode::Compute;
    if (ChangeField(record.image.pipeline, V6HDL::SelectPipeline::kPipeline,
            computes ? V6HDL::EPipeline::Compute : V6HDL::EPipeline::Render)) {
        // A validation forgets the changes of both pipelines, so a switch builds everything again.
        record.activeBlocks.Remove(computes ? Vorn7Blocks::kRender : Vorn7Blocks::kCompute);
        // The blocks of the other pipeline have just been taken out, so the active blocks belong
        // to one pipeline at a time.
        record.activeBlocks.Add(computes ? Vorn7Blocks::kCompute : Vorn7Blocks::kRender);
        // Set at once, as BuildUrbAllocation and BuildComputeFrontEnd take the size of the URB
        // from its row.
        Image().l3 = {computes ? SelectComputeL3Configuration(adapter_)
                               : SelectRenderL3Configuration(adapter_)};
        // RequestStateFlushes works this out anew for rendering; for compute it stays false.
        Image().runsOptionalStages = false;
        InvalidateAllState();
    }
    // Compared with what was last sent, not with the previous image, so switching there and back
    // between two submissions asks for no stall.
    if (Differ(record.image.pipeline, lastSent_.pipeline, V6HDL::SelectPipeline::kPipeline))
        RequestStall();
    // This looks at the flags gathered so far, so a stall requested earlier by other code also
    // brings the depth stall.
    if (record.flush.flags & FlushFlags::kStall)
        RequestFlush(FlushFlags::kDepthStall);
}

// ---- The 3D pipeline

void CVorn7StateProcessor::DeriveGroupMask() {
    // The base class adds its groups first, and this method adds to them without removing any.
    CVorn6PrivateStateProcessor::DeriveGroupMask();
    const CChangeSet& changes = record_->changes;
    CDeriveSet& derive = record_->derive;
    // A pixel shader has no URB entries, but its presence changes how many stages share the push
    // constant space, which BuildUrbAllocation divides at its end.
    if (changes.HasAny(EChange::HullShader, EChange::DomainShader, EChange::PixelShader))
        derive.Add(EDerive::Urb);
    // The command of stream output also says whether anything is drawn.
    if (IsRasterizationNeeded() != record_->needsRasterization ||
        (record_->streamOutput.declaration &&
            changes.HasAny(EChange::VertexShader, EChange::HullShader, EChange::DomainShader)))
        derive.Add(EDerive::StreamOutput);
}

void CVorn7StateProcessor::DeriveItemMask() {
    CVorn6PrivateStateProcessor::DeriveItemMask();
    const CShader* shader = record_->GetVertexShader();
    // The vertex stage's binding table has to be derived again when a shader with trace buffer
    // entries is bound, even if its resources are the same.
    if (record_->changes.Has(EChange::VertexShader) && shader &&
        shader->GetData().traceBuffer.GetCount() != 0)
        record_->derive.Add(Nth(EDerive::BindingTable, EShaderStage::Vertex));
}

uint32_t CVorn7StateProcessor::SelectKernelPrograms() {
    uint32_t result = CVorn6PrivateStateProcessor::SelectKernelPrograms();
    // A step runs only if those before it have succeeded, so the first failure is the one
    // returned.
    if (Succeeded(result) && record_->derive.Has(EDerive::HullKernel))
        result = GetVorn7Cache().SelectHullProgram();
    if (Succeeded(result) && record_->derive.Has(EDerive::DomainKernel))
        result = GetVorn7Cache().SelectDomainProgram();
    return result;
}

uint32_t CVorn7StateProcessor::RunDeriveGroupPassesB() {
    const uint32_t result = CVorn6PrivateStateProcessor::RunDeriveGroupPassesB();
    if (!Succeeded(result))
        return result;
    const CDeriveSet& derive = record_->derive;
    // New samplers rebuild the stage command just as a new kernel does.
    if (derive.HasAny(EDerive::HullKernel, Nth(EDerive::Samplers, EShaderStage::Hull)))
        BuildHullStage();
    if (derive.HasAny(EDerive::DomainKernel, Nth(EDerive::Samplers, EShaderStage::Domain)))
        BuildDomainStage();
    return result;
}

// The clipper culls too, before it clips.
void CVorn7StateProcessor::CompleteClipper() {
    // The values are copied from the rasterizer command in the image, which must therefore be
    // complete by now.
    const ConfigureRasterizer& rasterizer = record_->image.rasterizer;
    const auto update = [&](auto field, auto value) {
        record_->Update(EBlock::Clipper, record_->image.clipper, field, value);
    };
    update(ConfigureClipper::kCullMode, rasterizer.Get(ConfigureRasterizer::kCullMode));
    update(ConfigureClipper::kFrontWinding, rasterizer.Get(ConfigureRasterizer::kFrontWinding));
    // Adapters without the flag cull early in all cases. With it, early culling needs a triangle
    // list and a disabled hull stage.
    update(ConfigureClipper::kEarlyCull,
        !adapter_.IsSet(EAdapterFlag::EarlyCullOfTriangleListsOnly) ||
            (!Image().hullStage.Get(ConfigureHullStage::kEnable) &&
                GetEffectiveTopology() == EPrimitiveTopology::TriangleList));
}

// Compares the finished image with what was last sent and requests the flushes and stalls that the
// differences call for. A field that was changed and then set back costs nothing here.
void CVorn7StateProcessor::RequestStateFlushes() {
    CVorn6PrivateStateProcessor::RequestStateFlushes();
    SStateRecord& record = *record_;
    SVorn7Image& image = Image();
    const SVorn7Image& sent = lastSent_.vorn7;
    CompleteClipper();

    const bool runsGeometry = image.geometryStage.Get(ConfigureGeometryStage::kEnable);
    // Kept in the image so that the next validation can tell whether the geometry and hull stages
    // went from both off to at least one on, or back. Such a step sends the L3 register again.
    image.runsOptionalStages = runsGeometry || image.hullStage.Get(ConfigureHullStage::kEnable);
    if (image.runsOptionalStages != sent.runsOptionalStages)
        record.dirty.Add(EBlock::L3Register);

    if (Differ(image.depthBuffer.command, sent.depthBuffer.command, BindDepthBuffer::kHierarchical))
        RequestFlush(FlushFlags::kDepthCache);
    // A new thread limit for the pixel stage needs the pixels in flight to finish first, hence the
    // pixel stall along with the general one.
    if (Differ(image.pixelStage, sent.pixelStage, ConfigurePixelStage::kLastThread)) {
        RequestFlush(FlushFlags::kPixelStall);
        RequestStall();
    }
    // Three separate reasons, each tied to an adapter flag, lead to the same stall. Stream output
    // blocks count if they are both dirty and active.
    if ((adapter_.IsSet(EAdapterFlag::StallOnDepthBias) &&
            DifferInDepthBias(record.image.rasterizer, lastSent_.rasterizer)) ||
        (adapter_.IsSet(EAdapterFlag::StallOnGeometryStageSwitch) &&
            runsGeometry != sent.geometryStage.Get(ConfigureGeometryStage::kEnable)) ||
        (adapter_.IsSet(EAdapterFlag::StallOnStreamOutput) &&
            record.dirty.HasAny(Vorn7Blocks::kStreamOutputState & record.activeBlocks)))
        RequestStall();
}

// ---- The compute pipeline

uint32_t CVorn7StateProcessor::ValidateComputeState() {
    // Turns changes into derived work, carries that work out in order and writes the compute
    // state. Unlike the render path, it handles a single stage and does not call the base class.
    constexpr EShaderStage kStage = EShaderStage::Compute;
    SStateRecord& record = *record_;
    CDeriveSet& derive = record.derive;
    const CChangeSet& changes = record.changes;
    SStageState& stage = record.Stage(kStage);
    stage.isPresent = stage.shader;
    if (stage.isPresent)
        context_.GetCommandTransport()->SetComputeUsed();
    // The space for constants follows from the L3 row, which SelectPipeline sets when the pipeline
    // switches.
    if (changes.Has(EChange::PipelineMode))
        BuildComputeFrontEnd();

    constexpr EDerive kSamplers = Nth(EDerive::Samplers, kStage);
    constexpr EDerive kPayload = Nth(EDerive::PushConstants, kStage);
    constexpr EDerive kTable = Nth(EDerive::BindingTable, kStage);
    // A new shader renews its samplers, its payload and its binding table along with the kernel,
    // even if the client has bound nothing else.
    if (changes.Has(EChange::ComputeShader))
        derive.Add(EDerive::ComputeKernel, kSamplers, kPayload, kTable);
    if (changes.Has(Nth(EChange::Samplers, kStage)))
        derive.Add(kSamplers);
    if (changes.HasAny(Nth(EChange::Constants, kStage), Nth(EChange::ConstantBuffers, kStage)))
        derive.Add(kPayload);
    // Constant buffers appear here and in the test for the payload, so a change to one renews
    // both.
    if (changes.HasAny(Nth(EChange::Textures, kStage), Nth(EChange::ConstantBuffers, kStage),
            EChange::ComputeUavs))
        derive.Add(kTable);

    // From here on `result` guards the steps, so a failure skips all that follow.
    uint32_t result = BindHeaps();
    if (Succeeded(result) && derive.Has(EDerive::ComputeKernel)) {
        // The program is chosen first; its state and then its scratch space are settled for that
        // choice.
        result = GetVorn7Cache().SelectComputeProgram();
        if (Succeeded(result))
            result = GetVorn7Cache().ApplyComputeProgramState();
        if (Succeeded(result))
            result = GetVorn7Cache().UpdateComputeScratchSpace();
    }
    if (Succeeded(result) && derive.HasAny(EDerive::ComputeKernel, kSamplers, kPayload, kTable)) {
        // The sampler count goes into the descriptor before the stream writes the compute state.
        record.vorn7.computeDescriptor.Set(
            ComputeDescriptor::kSamplerGroups, V6HDL::SamplerGroups(GetSamplerCount(kStage)));
        result = GetVorn7Stream().WriteComputeState();
    }
    // The changes are forgotten on success alone. After a failure they remain, and the next
    // validation tries the same work again.
    if (Succeeded(result)) {
        record.changes.Clear();
        derive.Clear();
    }
    return result;
}

// Threads of the compute stage have no URB entries of their own: all of the URB holds constants.
void CVorn7StateProcessor::BuildComputeFrontEnd() {
    // The size of the URB in bytes becomes a count of registers. Clamping keeps that count within
    // the adapter's limits before one is taken off for the field.
    const uint32_t registers = GetUrbSize(Image().l3.row, adapter_) / limits_.shaders.urbUnitSize;
    record_->Edit(EBlock::ComputeFrontEnd, Image().computeFrontEnd)
        .Set(ConfigureComputeFrontEnd::kConstantSpaceLess1,
            limits_.shaders.computeConstantSize.Clamp(registers) - 1);
}

} // namespace Dovr3D
