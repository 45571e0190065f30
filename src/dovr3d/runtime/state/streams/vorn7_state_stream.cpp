/*
 * Fills the state that generation 7 reads from memory: viewports, sample positions, binding tables
 * with their surfaces, and the thread payload and descriptor of a compute kernel. The overrides
 * are reached through the base class, while WriteComputeState runs the whole compute stage itself.
 * Each step returns a result code, and the first failure ends the sequence, so later steps can
 * count on the earlier ones. Two pieces of state outlive a call: cachesTargets_, which
 * WriteTableEntries resets and CompleteSurface clears, and the payload fields, which
 * WriteComputeThreadPayload fills for GetComputeThreadPayload.
 */
#include "dovr3d/runtime/state/streams/vorn7_state_stream.h"

#include <algorithm>

#include "commands/vorn7_indirect_state.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/cache/vorn7_state_processor_cache.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/runtime/state/streams/compute_payload.h"
#include "dovr3d/shaders/compute_shader.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using V6HDL::SurfaceState;
using V6HDL::Vorn7::SurfaceFields;
using V6HDL::Vorn7::Viewport;

// The cast is unchecked. It holds because the stream's only constructor takes a
// CVorn7StateProcessor as its owner.
CVorn7StateProcessor& AsVorn7(CVorn6PrivateStateProcessor& processor) {
    return static_cast<CVorn7StateProcessor&>(processor);
}

} // namespace

CVorn7StateProcessorStream::CVorn7StateProcessorStream(CVorn7StateProcessor& owner)
    : CVorn6StateProcessorStream(owner) {}

std::span<const EShaderStage> CVorn7StateProcessorStream::GetDrawingStages() const {
    using enum EShaderStage;
    static constexpr EShaderStage kStages[] = {Vertex, Hull, Domain, Geometry, Pixel};
    return kStages;
}

uint32_t CVorn7StateProcessorStream::WriteTransformViewports() {
    const SStateRecord& record = owner_.GetRecord();
    // One element holds both transforms of a viewport, so a change to either kind rewrites the
    // whole array.
    if (!record.derive.HasAny(EDerive::ClipViewports, EDerive::SetupViewports))
        return kSuccess;
    const uint32_t count = owner_.GetViewportCount();
    SStateSpace space;
    const uint32_t result =
        AllocateIndirectState(EKind::ClipViewports, count * sizeof(Viewport), space);
    if (!Succeeded(result))
        return result;
    for (uint32_t index = 0; index < count; ++index) {
        // Emit returns the position behind what it wrote, which packs the elements without gaps.
        space.data = V6HDL::Emit(space.data,
            Viewport{record.indirect.setupViewports[index], record.indirect.clipViewports[index]});
    }
    // Set only once the array has been allocated and filled; after a failed allocation the earlier
    // pointer stays in place.
    owner_.SetStatePointer(EStatePointer::ClipViewports, space.offset);
    return kSuccess;
}

// Writes the numbers of eight samples, one a byte; then where the samples lie, a digit each: x, and
// y.
void CVorn7StateProcessorStream::WriteSamplePositions(uint8_t* destination) const {
    using SRegister = std::array<uint32_t, 8>;
    constexpr SRegister kEightSamples{0x03020100, 0x07060504, 0x1DF351DB, 0xB59F3779};
    constexpr SRegister kFourSamples{0x03020100, 0x03020100, 0xEA6EA226};
    // A count of 0 or 1 writes a register of zeros, 8 takes the first table, and every other count
    // takes the table of four.
    const uint32_t count = owner_.GetRecord().multisample.sampleCount;
    V6HDL::Emit(destination, count == 8 ? kEightSamples : count > 1 ? kFourSamples : SRegister{});
}

// ---- Binding tables

uint32_t CVorn7StateProcessorStream::GetTableSize(
    EShaderStage, const CVorn6KernelProgram& program) const {
    // The stage plays no part here: the kernel program alone decides how many entries its table
    // has.
    return program.GetBindingTableEntryCount();
}

uint32_t CVorn7StateProcessorStream::WriteTableEntries(const SStageBindings& bindings) {
    // A table without a shader is refused here, because everything below reads the shader's
    // declarations.
    if (!bindings.shader)
        return kInvalidRequest;
    const SShaderData& shader = bindings.shader->GetSharedData();
    SStateRecord& record = owner_.GetRecord();

    // An index that the shader computes is limited to the slot behind the last, where the null
    // surface is.
    uint32_t result = shader.indexesResources ? BindTextures(bindings, kStageTextureCount + 1)
                                              : BindDeclaredTextures(bindings);
    if (Succeeded(result)) {
        // Constant buffers follow the same rule as textures: a computed index needs every slot
        // bound and one more, otherwise the declared slots are enough.
        result = shader.indexesConstantBuffers
                     ? BindConstantBuffers(bindings, kStageConstantBufferCount + 1)
                     : BindDeclaredConstantBuffers(bindings);
    }
    if (Succeeded(result) && bindings.table.stage == EShaderStage::Compute)
        result = BindUavs(bindings, record.computeUavs);
    if (Succeeded(result) && bindings.table.stage == EShaderStage::Pixel) {
        // CompleteSurface only ever clears this flag, so it must be set again before the targets
        // of a new table are bound. Without that, one displayable target would keep the targets of
        // all later tables uncached.
        cachesTargets_ = true;
        result = BindUavs(bindings, record.pixelUavs);
        if (Succeeded(result))
            result = BindRenderTargets(bindings);
    }
    // The trace buffer is independent of the stage. Its view comes from instrumentationUav in the
    // record, not from the views of the compute or pixel stage.
    if (Succeeded(result) && shader.traceBuffer.GetCount() != 0) {
        result = BindUav(bindings.table, bindings.program.GetTraceBufferBindingIndex(0),
            bindings.program.GetTraceCounterBindingIndex(0), record.instrumentationUav);
    }
    return result;
}

// Binds the slots that the shader declares and no others. The views are indexed by slot without a
// check, so the span must reach the highest declared slot.
uint32_t CVorn7StateProcessorStream::BindUavs(
    const SStageBindings& bindings, std::span<CSurfaceState* const> views) {
    const CShaderResourceDecl& declared = bindings.shader->GetSharedData().writableResources;
    // Assigned rather than accumulated: a shader without writable resources turns the flag off
    // again.
    owner_.GetRecord().vorn7.writesUavs = declared.GetCount() != 0;
    for (const uint32_t slot : declared.GetDeclaredIndices()) {
        const uint32_t result = BindUav(bindings.table, bindings.program.GetUavBindingIndex(slot),
            bindings.program.GetUavCounterBindingIndex(slot), views[slot]);
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

// Fills two entries for one view: the view itself, and the counter that belongs to a structured
// buffer.
uint32_t CVorn7StateProcessorStream::BindUav(
    const SBindingTableSpace& table, uint32_t entry, uint32_t counterEntry, CSurfaceState* view) {
    const uint32_t result = BindView(table, entry, view, EUse::ShaderWritten);
    // The type check is what makes the downcast below valid. It also covers a null view, which
    // then has no counter either.
    const bool isStructured = view && view->type == EResourceType::StructuredBuffer;
    CSurfaceState* counter =
        isStructured ? static_cast<CStructuredBufferState*>(view)->counter : nullptr;
    // The counter's entry is bound even when there is no counter, in which case BindView gets null
    // for it.
    return Succeeded(result) ? BindView(table, counterEntry, counter, EUse::ShaderWritten) : result;
}

uint32_t CVorn7StateProcessorStream::CompleteSurface(
    const CSurfaceState& view, EUse use, V6HDL::EncodedSurface& surface) {
    const CResource& resource = *view.resource;
    const bool isTarget = use == EUse::Rendered;
    // The flag stays off for the rest of the table, so targets completed after a displayable one
    // are uncached as well.
    if (isTarget && (resource.usageFlags & ResourceUsage::kDisplayable))
        cachesTargets_ = false;
    // Only render targets can lose caching; surfaces that are sampled or written by shaders are
    // cached whatever the flag says.
    surface.state.Set(
        SurfaceFields::kMemoryControl, !isTarget || cachesTargets_ ? SurfaceFields::kCached : 0);
    // Buffers end here, since the array flag, the refresh and the auxiliary surface below concern
    // textures only.
    if (view.IsBuffer())
        return kSuccess;
    // One view can be sampled either way, so the flag is written in both directions. For other
    // uses the state keeps the value it came with.
    if (use == EUse::Sampled || use == EUse::SampledAsArray)
        surface.state.Set(SurfaceFields::kIsArray, use == EUse::SampledAsArray);
    AsVorn7(owner_).RefreshSurfaceState(view, isTarget, surface.state);

    const SAuxiliaryRecord* auxiliary = resource.GetAuxiliary();
    // An auxiliary surface matters only if it holds multisample control data or a fast clear is
    // still pending. In all other cases the surface is complete without it.
    if (!auxiliary || !auxiliary->surface ||
        !(auxiliary->hasMultisampleControl || auxiliary->fastClear->isPending))
        return kSuccess;
    // The auxiliary surface is resolved for writing only when the main surface is a render target;
    // every other use resolves it for reading.
    const uint32_t allocation = owner_.GetContext().GetResourceManager()->ResolveResource(
        *auxiliary->surface, isTarget ? EAccess::Write : EAccess::Read);
    if (usesRelocations_)
        surface.header.Set(V6HDL::StagedSurface::kAuxiliaryAllocation, allocation);
    // An allocation of 0 means that the resource could not be resolved, which the caller sees as a
    // lack of batch space.
    return allocation != 0 ? kSuccess : kOutOfBatchSpace;
}

void CVorn7StateProcessorStream::SetLastElement(SurfaceState& surface, uint32_t last) const {
    V6HDL::Vorn7::SetLastElement(surface, last);
}

void CVorn7StateProcessorStream::SizeLikeDepthBuffer(
    SurfaceState& surface, const CSurface1DState& depth) const {
    SizeLike<SurfaceFields>(surface, depth);
}

// ---- The compute stage

uint32_t CVorn7StateProcessorStream::WriteComputeState() {
    constexpr EShaderStage kStage = EShaderStage::Compute;
    const CDeriveSet& derive = owner_.GetRecord().derive;
    uint32_t result = kSuccess;
    if (derive.Has(Nth(EDerive::Samplers, kStage)))
        result = WriteStageSamplers(kStage);
    // If the constants need not be derived, the payload of an earlier call stays valid, and
    // GetComputeThreadPayload goes on reporting it.
    if (Succeeded(result) && derive.Has(Nth(EDerive::PushConstants, kStage)))
        result = WriteComputeThreadPayload();
    if (Succeeded(result) && derive.Has(Nth(EDerive::BindingTable, kStage)))
        result = WriteBindingTable(kStage);
    // The descriptor does not depend on a derive flag: it is written on every call in which the
    // steps before it succeeded.
    return Succeeded(result) ? WriteComputeDescriptor() : result;
}

// Each hardware thread of a group gets the constants and the numbers of its own channels.
uint32_t CVorn7StateProcessorStream::WriteComputeThreadPayload() {
    constexpr EShaderStage kStage = EShaderStage::Compute;
    constexpr EKind kKind = Nth(EKind::Constants, kStage);
    BeginKind(kKind);
    // Cleared before anything can fail, so that an early return cannot leave the previous payload
    // looking current.
    isPayloadWritten_ = false;
    payloadOffset_ = payloadSize_ = 0;
    const CComputeKernelProgram* program = AsVorn7(owner_).GetVorn7Cache().GetComputeProgram();
    // Having no program is not an error here, but the payload stays marked as unwritten and
    // GetComputeThreadPayload will refuse it.
    if (!program)
        return kSuccess;

    const SComputeDispatch& dispatch = program->GetDispatch();
    const SComputeShaderInfo& shader =
        static_cast<const CComputeShader*>(owner_.GetRecord().Stage(kStage).shader)->GetInfo();
    // A thread's number in the dispatch is its group's number times the group size plus its number
    // in the group, so the components of both masks are needed. Reading x of the first (0x1) and z
    // of the second (0x4) gives 0x5.
    CChannelIdentifiers identifiers({.groupSize = shader.threadGroupSize,
        .channelCount = dispatch.simdWidth,
        .hasLinearIndex = shader.threadIndexInGroupMask != 0,
        .componentMask = shader.threadIdMask | shader.threadIdInGroupMask,
        .isSixteenBits = owner_.GetAdapter().IsSet(EAdapterFlag::PackedThreadIds)});
    const uint32_t registerSize = owner_.GetLimits().shaders.kernel.registerSize;
    // Each thread's share holds the offsets, then the constants, then the channel numbers. With
    // registers of 32 bytes, a payload of 4 registers has 128 bytes; one register of offsets and
    // one of constants leave 64 for the numbers.
    const uint32_t threadSize = dispatch.payloadRegisterCount * registerSize;
    const uint32_t offsetsSize = program->GetPushConstantPrologueCount() * registerSize;
    const uint32_t constantsSize = program->GetPushConstantRegisterCount() * registerSize;
    // Nobody tells how large the blocks of group memory are that a dispatch places. A single one
    // lies at offset 0; several would lie on top of each other.
    if (offsetsSize + constantsSize + identifiers.GetSize() > threadSize ||
        shader.CountBlocksPlacedAtDispatch() > 1)
        return kInvalidRequest;

    const uint32_t size = threadSize * dispatch.threadsPerGroup;
    SStateSpace space;
    // A kernel without payload registers allocates nothing and still counts as written, with a
    // size of 0.
    if (size != 0) {
        if (const uint32_t result = AllocateIndirectState(kKind, size, space); !Succeeded(result))
            return result;
        // The size is a whole multiple of threadSize, so the pointer meets the end exactly.
        for (uint8_t* thread = space.data; thread != space.data + size; thread += threadSize) {
            std::fill_n(thread, offsetsSize, 0);
            // CopyConstants returns the end of the constants, where the numbers begin. Write is
            // told no thread index, so the calls must run in thread order, once for each thread.
            identifiers.Write(CopyConstants(kStage, *program, thread + offsetsSize));
        }
    }
    isPayloadWritten_ = true;
    payloadOffset_ = space.offset;
    payloadSize_ = size;
    return kSuccess;
}

// When the payload has not been written, both outputs are set to 0 and the result must be checked
// to tell this from an empty payload.
uint32_t CVorn7StateProcessorStream::GetComputeThreadPayload(
    uint32_t& offset, uint32_t& size) const {
    offset = payloadOffset_;
    size = payloadSize_;
    return isPayloadWritten_ ? kSuccess : kInvalidRequest;
}

uint32_t CVorn7StateProcessorStream::WriteComputeDescriptor() {
    const V6HDL::Vorn7::ComputeDescriptor& descriptor = owner_.GetRecord().vorn7.computeDescriptor;
    SStateSpace space;
    const uint32_t result =
        AllocateIndirectState(EKind::ComputeDescriptor, sizeof descriptor, space);
    if (Succeeded(result)) {
        V6HDL::Emit(space.data, descriptor);
        // The processor learns the new offset only after the descriptor is in place; on failure it
        // keeps the old one.
        AsVorn7(owner_).SetInterfaceDescriptorOffset(space.offset);
    }
    return result;
}

} // namespace Dovr3D
