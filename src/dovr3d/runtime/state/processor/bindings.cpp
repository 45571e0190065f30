// Shaders, views, samplers and buffers come into the current record and leave all records.
#include <algorithm>
#include <cstring>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/resources/zeroed_buffer.h"
#include "dovr3d/runtime/state/processor/generation_limits.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "dovr3d/runtime/state/processor/state_record.h"
#include "dovr3d/runtime/state/processor/view_queries.h"
#include "dovr3d/shaders/compute_shader.h"
#include "dovr3d/shaders/stream_output.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

// The one bit that SetAuxiliaryView passes as its role. Like the other roles it reaches NoteRole,
// so it is tested against the resource's dirtyMask and then added to its rebindMask.
constexpr uint32_t kAuxiliaryRole = 0x10000;

// Guards the arrays that are indexed by stage. The cast to unsigned turns a negative value into a
// large one, so a single comparison covers both ends of the range.
bool IsStage(EShaderStage stage) {
    return static_cast<uint32_t>(stage) < kShaderStageCount;
}

// The role of one stage among roles that have a bit for each stage.
uint32_t GetStageRole(uint32_t roles, EShaderStage stage) {
    // `roles` is a run of neighbouring bits whose lowest belongs to the stage with value 0. With
    // roles 0x3F00 and a stage of value 2, countr_zero gives 8 and the result is bit 10, 0x400. A
    // mask of zero must not be passed, since countr_zero would then give 32 and the shift would be
    // out of range.
    return 1u << (std::countr_zero(roles) + static_cast<uint32_t>(stage));
}

// True when one of the places held the view.
bool Unbind(std::span<CSurfaceState*> places, const CSurfaceState* view) {
    // The loop goes on after a hit because one view may sit in several slots at once. A null view
    // matches the empty places and so reports true for them.
    bool wasBound = false;
    for (CSurfaceState*& place : places) {
        if (place == view) {
            place = nullptr;
            wasBound = true;
        }
    }
    return wasBound;
}

// Takes the pointer by reference and treats it as a span of one, so the caller's own place is
// cleared.
bool Unbind(CSurfaceState*& place, const CSurfaceState* view) {
    return Unbind({&place, 1}, view);
}

// Searches the first `count` places, which is enough because the setters raise the count to slot +
// 1 whenever they bind something new. Afterwards the count drops past empty places at the end:
// with A, B, null, V and a count of 4, removing V leaves 2. Gaps in the middle stay, since the
// slots of the views behind them must not move.
bool UnbindCounted(std::span<CSurfaceState*> places, uint32_t& count, const CSurfaceState* view) {
    if (!Unbind(places.first(count), view))
        return false;
    while (count && !places[count - 1])
        --count;
    return true;
}

// A target and the storage of its counters belong together, so losing the target empties the
// storage of the same index as well.
void UnbindStreamOutput(SStateRecord& record, const CSurfaceState* view) {
    SStreamOutputState& output = record.streamOutput;
    for (uint32_t buffer = 0; buffer < kStreamOutputBufferCount; ++buffer) {
        if (Unbind(output.targets[buffer], view)) {
            output.counterStorages[buffer] = nullptr;
            record.changes.Add(EChange::StreamOutputTargets);
        }
    }
    // The view may itself be a counter storage, as it is when ReleaseCounterStorage gives up the
    // last reference. The counter places are therefore searched too. None of these four marks a
    // change.
    Unbind(output.previousTargets, view);
    Unbind(output.counterStorages, view);
    Unbind(output.pendingCounter, view);
    Unbind(output.sourceCounter, view);
}

// Unbinds the view everywhere but as a render target, which holds a reference.
void UnbindView(SStateRecord& record, const CSurfaceState* view) {
    // The loop index serves twice: it picks the stage's state and, through Nth, the change bit of
    // that same stage.
    for (uint32_t index = 0; index < kShaderStageCount; ++index) {
        SStageState& stage = record.stages[index];
        if (UnbindCounted(stage.textures, stage.textureCount, view))
            record.changes.Add(Nth(EChange::Textures, index));
        if (UnbindCounted(stage.constantBuffers, stage.constantBufferCount, view))
            record.changes.Add(Nth(EChange::ConstantBuffers, index));
    }
    if (Unbind(record.depthView, view))
        record.changes.Add(EChange::DepthView);
    if (Unbind(record.pixelUavs, view))
        record.changes.Add(EChange::PixelUavs);
    if (Unbind(record.computeUavs, view))
        record.changes.Add(EChange::ComputeUavs);
    // No change is marked for these two, just as their setters ignore what BindView returns.
    Unbind(record.instrumentationUav, view);
    Unbind(record.auxiliaryViews, view);
    for (uint32_t slot = 0; slot < kVertexBufferCount; ++slot)
        if (Unbind(record.vertexBuffers[slot].view, view))
            record.NoteVertexBufferChange(slot);
    if (Unbind(record.indexBuffer.view, view))
        record.changes.Add(EChange::IndexBuffer);
    UnbindStreamOutput(record, view);
}

// Whether the resource's memory was replaced while it was bound in this role.
bool NoteRole(CResource& resource, uint32_t role) {
    // Must be read before the mask is cleared below. A true result makes the binding count as new
    // even when the pointer is the same, because state built earlier still refers to the replaced
    // memory.
    const bool isDirty = resource.dirtyMask & role;
    resource.rebindMask |= role;
    // A vertex buffer may be bound in other slots as well, so its mark stays until the validation
    // clears it.
    resource.dirtyMask &= ~role | ResourceUsage::kVertexBuffer;
    return isDirty;
}

} // namespace

// ---- Shaders

void CPublicStateProcessor::SetShader(EShaderStage stage, CShader* shader) {
    // Works on the current record alone; UnbindShaderEverywhere is the one that goes through all
    // records.
    record_->Change(Nth(EChange::Shader, stage), record_->Stage(stage).shader, shader);
}

void CPublicStateProcessor::SetVertexShader(CVertexShader* shader) {
    SetShader(EShaderStage::Vertex, shader);
}

void CPublicStateProcessor::SetHullShader(CShader* shader) {
    SetShader(EShaderStage::Hull, shader);
}

void CPublicStateProcessor::SetDomainShader(CShader* shader) {
    SetShader(EShaderStage::Domain, shader);
}

void CPublicStateProcessor::SetGeometryShader(CGeometryShader* shader) {
    // The declaration is set apart from the shader, so a shader that only streams out leaves its
    // declaration bound while the geometry stage itself stays empty. A null shader clears both.
    record_->Change(EChange::StreamOutputDeclaration, record_->streamOutput.declaration,
        shader ? GetStreamOutput(*shader) : nullptr);
    // A shader without instructions only says what is streamed out.
    SetShader(EShaderStage::Geometry, shader && !OnlyStreamsOut(*shader) ? shader : nullptr);
}

void CPublicStateProcessor::SetPixelShader(CPixelShader* shader) {
    SetShader(EShaderStage::Pixel, shader);
}

void CPublicStateProcessor::SetComputeShader(CComputeShader* shader) {
    SetShader(EShaderStage::Compute, shader);
}

// The shader and its declaration are looked for separately, because SetGeometryShader may have
// bound the declaration without the shader. For the other stages `streamOutput` is null, so the
// second test then matches just those records that have no declaration anyway.
void CPublicStateProcessor::UnbindShaderEverywhere(const CShader& shader) {
    const EShaderStage stage = shader.GetStage();
    const CStreamOutput* streamOutput =
        stage == EShaderStage::Geometry
            ? GetStreamOutput(static_cast<const CGeometryShader&>(shader))
            : nullptr;
    // Records other than the current one may hold the shader too, and would keep a dangling
    // pointer if they were passed over.
    for (SStateRecord* record : records_) {
        if (record->Stage(stage).shader == &shader)
            record->Change(Nth(EChange::Shader, stage), record->Stage(stage).shader, nullptr);
        if (record->streamOutput.declaration == streamOutput)
            record->Change(
                EChange::StreamOutputDeclaration, record->streamOutput.declaration, nullptr);
    }
}

void CPublicStateProcessor::SetShaderConstant(
    EShaderStage stage, uint32_t index, const void* value) {
    // A stage or index out of range is ignored without a report to the caller.
    if (!IsStage(stage) || index >= kStageConstantCount)
        return;
    // One constant is four words, so `value` must point to at least 16 readable bytes. Copying
    // them as integers keeps the exact bits whatever their type, and memcpy asks for no alignment.
    std::array<uint32_t, 4> words;
    std::memcpy(words.data(), value, sizeof words);
    record_->Change(Nth(EChange::Constants, stage), record_->Stage(stage).constants[index], words);
}

void CPublicStateProcessor::SetVertexShaderConstantF(uint32_t index, const void* value) {
    SetShaderConstant(EShaderStage::Vertex, index, value);
}

void CPublicStateProcessor::SetGeometryShaderConstantF(uint32_t index, const void* value) {
    SetShaderConstant(EShaderStage::Geometry, index, value);
}

void CPublicStateProcessor::SetPixelShaderConstantF(uint32_t index, const void* value) {
    SetShaderConstant(EShaderStage::Pixel, index, value);
}

// ---- Views

bool CPublicStateProcessor::BindView(
    CSurfaceState*& place, CSurfaceState* view, uint32_t role, EBindingKind kind) {
    // The place takes the new view at once, even when that is null. The result tells the setter
    // whether to mark a change: the pointer differs, the view had to be refreshed, or its
    // resource's memory was replaced. No reference is taken here, so a caller that wants to own
    // the view must count it itself.
    bool isNew = std::exchange(place, view) != view;
    if (!view)
        return isNew;
    view->isBound = true;
    // The view's contents may have changed since it was last bound, in which case the same pointer
    // still counts as a new binding.
    if (view->changed) {
        RefreshView(*view);
        isNew = true;
    }
    // A view without a resource has no role to note and no earlier writes to wait for.
    if (CResource* resource = view->resource) {
        isNew |= NoteRole(*resource, role);
        // What the GPU has written may still lie in a cache that readers do not look into.
        const bool isReadNow = kind != EBindingKind::Rendered && kind != EBindingKind::None &&
                               role != ResourceUsage::kInstrumentationWrite;
        // The comparison relies on the order of EBindingKind, where Rendered and ShaderWritten
        // stand at or above Rendered. A texture bound from a resource last used as a render target
        // asks for the flush here; its kind then becomes Read below, so binding it again asks for
        // none.
        if (isReadNow && resource->bindingKind >= EBindingKind::Rendered) {
            RequestCacheFlushes();
            hasReadTargets_ = true;
        }
        // A binding of kind None leaves the earlier kind standing, so a write it recorded still
        // leads to a flush at the next reading binding.
        if (kind != EBindingKind::None)
            resource->bindingKind = kind;
    }
    return isNew;
}

CSurfaceState* CPublicStateProcessor::AddViewReference(CSurfaceState& view) {
    view.IncRefCount();
    return &view;
}

void CPublicStateProcessor::ReleaseView(CSurfaceState* view) {
    // A count of 1 means that the caller holds the last reference. Most places hold plain
    // pointers, so every record must let go of the view before SafeRelease destroys it. With a
    // higher count the bindings stay as they are. A null view is accepted.
    if (view && view->GetRefCount() == 1) {
        for (SStateRecord* record : records_)
            UnbindView(*record, view);
        ForgetView(*view);
    }
    SafeRelease(view);
}

bool CPublicStateProcessor::SetStageTexture(
    CSurfaceState* view, EShaderStage stage, uint32_t slot) {
    if (!IsStage(stage) || slot >= kStageTextureCount)
        return false;
    SStageState& state = record_->Stage(stage);
    if (BindView(state.textures[slot], view, GetStageRole(ResourceUsage::kShaderRead, stage),
            EBindingKind::Read)) {
        // The count rises to cover this slot even when null is bound there, and it is never
        // lowered here; UnbindCounted does that. Binding slot 5 while the count is 2 makes it 6,
        // with the empty slots between included.
        state.textureCount = std::max(state.textureCount, slot + 1);
        record_->changes.Add(Nth(EChange::Textures, stage));
    }
    return true;
}

bool CPublicStateProcessor::SetStageConstantBuffer(
    CSurfaceState* view, EShaderStage stage, uint32_t slot) {
    if (!IsStage(stage) || slot >= kStageConstantBufferCount)
        return false;
    SStageState& state = record_->Stage(stage);
    // Follows the same steps as SetStageTexture, with the constant buffers' own role bits, count
    // and change bit.
    if (BindView(state.constantBuffers[slot], view,
            GetStageRole(ResourceUsage::kConstantBuffer, stage), EBindingKind::Read)) {
        state.constantBufferCount = std::max(state.constantBufferCount, slot + 1);
        record_->changes.Add(Nth(EChange::ConstantBuffers, stage));
    }
    return true;
}

bool CPublicStateProcessor::SetRenderTarget(CSurfaceState* view, uint32_t index) {
    if (index >= kRenderTargetCount)
        return false;
    // The new view is counted before the old one is released. If both are the same view with a
    // single reference, the opposite order would destroy it while it is being bound.
    CSurfaceState* previous = record_->renderTargets[index];
    if (view)
        view->IncRefCount();
    if (BindView(record_->renderTargets[index], view, ResourceUsage::kRenderTarget,
            EBindingKind::Rendered))
        record_->changes.Add(EChange::RenderTargets);
    ReleaseView(previous);
    return true;
}

bool CPublicStateProcessor::SetDepthStencilView(CSurfaceState* view) {
    // Takes no reference, unlike SetRenderTarget. The view stays valid in its place because
    // ReleaseView clears it from all records before the last reference goes.
    if (BindView(record_->depthView, view, ResourceUsage::kDepthBuffer, EBindingKind::Rendered))
        record_->changes.Add(EChange::DepthView);
    return true;
}

bool CPublicStateProcessor::BindPixelUav(CSurfaceState* view, uint32_t index) {
    if (index >= kStageUavCount)
        return false;
    if (BindView(record_->pixelUavs[index], view, ResourceUsage::kPixelWrite,
            EBindingKind::ShaderWritten))
        record_->changes.Add(EChange::PixelUavs);
    return true;
}

bool CPublicStateProcessor::BindComputeUav(CSurfaceState* view, uint32_t index) {
    if (index >= kStageUavCount)
        return false;
    if (BindView(record_->computeUavs[index], view, ResourceUsage::kComputeWrite,
            EBindingKind::ShaderWritten))
        record_->changes.Add(EChange::ComputeUavs);
    return true;
}

bool CPublicStateProcessor::BindInstrumentationUav(CSurfaceState* view) {
    // The role kInstrumentationWrite keeps BindView from requesting cache flushes for this view.
    BindView(record_->instrumentationUav, view, ResourceUsage::kInstrumentationWrite,
        EBindingKind::ShaderWritten);
    return true;
}

bool CPublicStateProcessor::SetAuxiliaryView(uint32_t index, CSurfaceState* view) {
    if (index >= record_->auxiliaryViews.size())
        return false;
    // The result is dropped, so a new auxiliary view marks no change in the record.
    BindView(record_->auxiliaryViews[index], view, kAuxiliaryRole, EBindingKind::None);
    return true;
}

void CPublicStateProcessor::DestroyAuxiliaryView(CSurfaceState* view) {
    ReleaseView(view);
}

void CPublicStateProcessor::SetDrawMode(EDrawMode mode) {
    // A mode beyond Raw is ignored and the current one stays. The change is filed under the render
    // targets.
    if (mode <= EDrawMode::Raw)
        record_->Change(EChange::RenderTargets, record_->drawMode, mode);
}

uint32_t CPublicStateProcessor::GetSampleCount() const {
    // Without a multisampled surface behind the sampled target, the answer is 1 and not 0.
    const CSurface2DResource* surface = GetMultisampledSurface(record_->GetSampledTarget());
    return surface ? surface->sampleCount : 1;
}

// ---- Stream output

bool CPublicStateProcessor::SetStreamOutputTarget(CSurfaceState* view, uint32_t buffer) {
    if (buffer >= kStreamOutputBufferCount)
        return false;
    SStreamOutputState& output = record_->streamOutput;
    // Once set, this stays set here: unbinding a target later does not clear it.
    output.isInUse |= view != nullptr;
    // Has to run before BindView, which overwrites the place that `previous` is read from. The new
    // view is first taken out of the previous targets, so that it isn't listed as both. If the
    // slot was empty, whatever else was noted as previous remains.
    if (CSurfaceState* previous = output.targets[buffer]; previous != view) {
        Unbind(output.previousTargets[buffer], view);
        if (previous)
            output.previousTargets[buffer] = previous;
        output.counterStorages[buffer] =
            view && view->resource ? GetCounterStorage(*view->resource) : nullptr;
    }
    if (BindView(
            output.targets[buffer], view, ResourceUsage::kStreamOutput, EBindingKind::Rendered))
        record_->changes.Add(EChange::StreamOutputTargets);
    return true;
}

void CPublicStateProcessor::SetStreamOutputBufferOffset(uint32_t buffer, uint32_t offset) {
    if (buffer >= kStreamOutputBufferCount)
        return;
    // The offset is kept for each buffer whether or not a target is bound. The notes on the buffer
    // itself are rewritten for an explicit offset alone; kAppend leaves them, since appending goes
    // on from where the last output ended.
    record_->streamOutput.offsets[buffer] = offset;
    record_->changes.Add(Nth(EChange::StreamOutputOffset, buffer));
    CBufferResource* target = GetViewedBuffer(record_->streamOutput.targets[buffer]);
    if (target && offset != kAppend) {
        target->streamOutput.offset = offset;
        target->streamOutput.stride = 0;
        target->streamOutput.isFilled = true;
    }
}

// ---- Samplers

bool CPublicStateProcessor::SetSamplerState(
    CSamplerState* sampler, EShaderStage stage, uint32_t slot) {
    if (!IsStage(stage) || slot >= kStageSamplerCount)
        return false;
    CSamplerState*& place = record_->Stage(stage).samplers[slot];
    // Must be tested before SetReference replaces the place and before RefreshSampler brings the
    // sampler up to date.
    if (place != sampler || (sampler && sampler->changed))
        record_->changes.Add(Nth(EChange::Samplers, stage));
    SetReference(place, sampler);
    if (sampler) {
        sampler->isBound = true;
        if (sampler->changed)
            RefreshSampler(*sampler);
    }
    return true;
}

void CPublicStateProcessor::DestroySamplerState(CSamplerState* sampler) {
    // With a count of 1 the caller's reference is the only one, so no record can hold the sampler
    // and the search is skipped. Otherwise each place gives back its own reference, and the
    // caller's goes last, which keeps the pointer valid for the comparisons.
    if (sampler && sampler->GetRefCount() > 1) {
        for (SStateRecord* record : records_) {
            for (uint32_t stage = 0; stage < kShaderStageCount; ++stage) {
                for (CSamplerState*& place : record->stages[stage].samplers) {
                    if (place == sampler) {
                        SafeRelease(place);
                        record->changes.Add(Nth(EChange::Samplers, stage));
                    }
                }
            }
        }
    }
    SafeRelease(sampler);
}

// ---- Vertex input

bool CPublicStateProcessor::BindBuffer(CResource*& place, CResource* resource, uint32_t role) {
    // Compared before SetReference, which makes the two equal. Unlike most views, a resource bound
    // directly is held by a reference.
    bool isNew = place != resource;
    SetReference(place, resource);
    if (resource) {
        isNew |= NoteRole(*resource, role);
        resource->bindingKind = EBindingKind::Read;
    }
    return isNew;
}

void CPublicStateProcessor::NoteVertexBuffer(uint32_t slot, const CResource* resource) {
    record_->NoteVertexBufferChange(slot);
    // The shift is done in 64 bits, so slots from 32 on get their own bit as well.
    usedVertexBuffers_ |= uint64_t{1} << slot;
    // Slot 0 alone supplies the source counter. Binding a buffer there that cannot be streamed
    // into, or none, clears it, so that a count from an earlier buffer isn't used.
    if (slot == 0) {
        const bool isStreamedInto = resource && resource->usageFlags & ResourceUsage::kStreamOutput;
        record_->streamOutput.sourceCounter =
            isStreamedInto ? GetCounterStorage(*resource) : nullptr;
    }
}

bool CPublicStateProcessor::SetVertexBufferState(CSurfaceState* view, uint32_t slot) {
    // A null view passes the check and unbinds the slot, while a view of anything but a buffer is
    // refused.
    if (slot >= kVertexBufferCount || (view && !view->IsBuffer()))
        return false;
    if (BindView(record_->vertexBuffers[slot].view, view, ResourceUsage::kVertexBuffer,
            EBindingKind::Read))
        NoteVertexBuffer(slot, view ? view->resource : nullptr);
    return true;
}

bool CPublicStateProcessor::SetVertexBufferResource(uint32_t slot, CResource* resource) {
    if (slot >= kVertexBufferCount)
        return false;
    // Fills the slot's `resource`, whereas SetVertexBufferState fills its `view`; neither setter
    // clears the other's place.
    if (BindBuffer(record_->vertexBuffers[slot].resource, resource, ResourceUsage::kVertexBuffer))
        NoteVertexBuffer(slot, resource);
    return true;
}

bool CPublicStateProcessor::SetIndexBufferState(CSurfaceState* view) {
    if (BindView(record_->indexBuffer.view, view, ResourceUsage::kIndexBuffer, EBindingKind::Read))
        record_->changes.Add(EChange::IndexBuffer);
    return true;
}

void CPublicStateProcessor::SetIndexBuffer(CResource* resource) {
    if (BindBuffer(record_->indexBuffer.resource, resource, ResourceUsage::kIndexBuffer))
        record_->changes.Add(EChange::IndexBuffer);
}

// ---- Counters of stream output

CSurfaceState* CPublicStateProcessor::GetCounterStorage(const CResource& resource) const {
    return resource.GetCounterStorage();
}

uint32_t CPublicStateProcessor::GetCounterStorageUnits() const {
    return limits_.counterStorageUnits;
}

uint32_t CPublicStateProcessor::GetCounterStride() const {
    return context_.GetAdapterFlags().IsSet(EAdapterFlag::WideCounters) ? 16 : 4;
}

// Each view of the buffer holds one reference to the counters.
uint32_t CPublicStateProcessor::CreateCounterStorage(CResource& resource) {

    // The storage hangs on the parent, so all views of the buffer share one. The first call
    // creates it and later calls add a reference, each to be matched by a ReleaseCounterStorage.
    CBufferState*& storage = resource.parent->attachments.counterStorage;
    if (storage) {
        storage->IncRefCount();
        return kSuccess;
    }
    // One counter for each unit, a stride apart. Four units with a stride of 16 take 64 bytes.
    const uint32_t size = GetCounterStorageUnits() * GetCounterStride();
    CPrivateResource* counters = nullptr;
    uint32_t result = CreateZeroedBuffer(context_.GetOwner(), EPrivateBufferKind::ReadBack, size,
        ResourceUsage::kReadBack, counters);
    if (Succeeded(result))
        result = CBufferState::Create(ESurfaceFormat::R32Float, 0, size, counters, storage);
    // Gives up this method's own reference, on failure as well as on success.
    SafeRelease(counters);
    return result;
}

void CPublicStateProcessor::ReleaseCounterStorage(CResource& resource) {
    CBufferState*& storage = resource.parent->attachments.counterStorage;
    if (!storage)
        return;
    if (storage->GetRefCount() > 1) {
        storage->DecRefCount();
        return;
    }
    // The retire list gets a reference of its own, taken before the view is released. Without it
    // the memory could go with the view while the GPU may still write to it.
    storage->resource->IncRefCount();
    context_.GetResourceManager()->AddToRetireList(storage->resource);
    // The attachment is emptied first, so it never points to a view that is being destroyed.
    // ReleaseView then clears the counters from all records.
    ReleaseView(std::exchange(storage, nullptr));
}

uint32_t CPublicStateProcessor::ReadCounterStorage(CSurfaceState& storage, uint32_t& vertexCount) {
    auto& counters = static_cast<CPrivateResource&>(*storage.resource);
    CPrivateResourceManager& manager = *context_.GetResourceManager();
    const uint64_t sequence = counters.GetLastUse(EAccess::Write);
    // A write that has not been submitted would never finish, so waiting for it would not end. The
    // caller gets kOutOfBatchSpace instead of a count.
    if (context_.IsDeferred() || !manager.IsSubmitted(sequence))
        return kOutOfBatchSpace;
    // The wait is over before the lock is taken, which is why the lock itself need not wait. A
    // failed wait skips the lock and ends as a failed lock does, with nothing to unlock.
    const uint8_t* values = manager.WaitForSequence(sequence)
                                ? counters.Lock(LockFlags::kReadOnly | LockFlags::kDoNotWait)
                                : nullptr;
    if (!values)
        return kInvalidRequest;
    vertexCount = 0;
    // Reads the first four bytes of each unit's counter and keeps the greatest. With a stride of
    // 16 the reads are at bytes 0, 16, 32 and so on; values of 0, 12 and 0 give 12.
    for (uint32_t unit = 0; unit < GetCounterStorageUnits(); ++unit) {
        uint32_t value;
        std::memcpy(&value, values + unit * GetCounterStride(), sizeof value);
        vertexCount = std::max(vertexCount, value);
    }
    counters.Unlock();
    return kSuccess;
}

} // namespace Dovr3D
