// The surfaces that generation 7 keeps beside those of views: the control data of multisampled
// targets and the counters of structured buffers.
#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/auxiliary_record.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/resources/zeroed_buffer.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"
#include "dovr3d/runtime/state/processor/view_queries.h"

namespace Dovr3D {
namespace {

// A register that is free between draws, as a draw from stream output loads it anew.
constexpr uint32_t kTransferRegister = 0x2420;

// WantsMultisampleControl tolerates no usage beyond these two and kDisplayable, and the control
// surface itself is created with exactly these two.
constexpr uint32_t kColorUsages = ResourceUsage::kShaderRead | ResourceUsage::kRenderTarget;

// The type is checked before the cast, so a null view or one of another type gives null. A
// non-null result says that the view wants a counter, not that it has one: counter may still be
// null.
CStructuredBufferState* AsCountingView(CSurfaceState* view) {
    auto* structured = view && view->type == EResourceType::StructuredBuffer
                           ? static_cast<CStructuredBufferState*>(view)
                           : nullptr;
    return structured && structured->hasCounter ? structured : nullptr;
}

// Null stands both for a view that counts nothing and for one whose counter was not created. The
// callers treat it differently: CopyBufferValue refuses the request, WriteBufferCounterValue has
// nothing to do and succeeds.
CResource* GetCounterBuffer(CSurfaceState& view) {
    const CStructuredBufferState* counting = AsCountingView(&view);
    return counting && counting->counter ? counting->counter->resource : nullptr;
}

// One usage bit outside the mask is enough to refuse a surface, and so is any sample count but 4
// and 8: with 2 samples the first test already fails.
bool WantsMultisampleControl(const CSurface2DResource& surface) {
    return (surface.sampleCount == 4 || surface.sampleCount == 8) &&
           !(surface.usageFlags & ~(kColorUsages | ResourceUsage::kDisplayable)) &&
           !surface.mipsLieRight && !surface.noAuxiliarySurface;
}

} // namespace

// The control surface comes first, so that a failure there leaves no view to undo. The counter
// comes last because it is stored in the view that the base class returns.
CSurfaceState* CVorn7StateProcessor::CreateSurfaceState(CSurfaceState& view) {
    if (!Succeeded(CreateMultisampleControlSurface(view)))
        return nullptr;
    CSurfaceState* handle = CVorn6PrivateStateProcessor::CreateSurfaceState(view);
    CStructuredBufferState* counting = AsCountingView(handle);
    // A view that already has its counter keeps it. If the counter cannot be made, the new view is
    // destroyed, so the caller gets either a complete view or null.
    if (counting && !counting->counter && !Succeeded(CreateBufferCounterSurface(*counting))) {
        DestroySurfaceState(handle);
        return nullptr;
    }
    return handle;
}

// The counter is retired before the base class forgets the view, as it can be reached only through
// the view.
void CVorn7StateProcessor::ForgetView(CSurfaceState& view) {
    if (CResource* buffer = GetCounterBuffer(view)) {
        // The GPU may still be counting in the buffer.
        buffer->IncRefCount();
        GetResourceManager().AddToRetireList(buffer);
        // The field is cleared as the counter's view is taken out, so GetCounterBuffer gives null
        // for this view from here on. The reference added above keeps the buffer alive when its
        // view goes.
        DestroySurfaceState(std::exchange(AsCountingView(&view)->counter, nullptr));
    }
    CVorn6PrivateStateProcessor::ForgetView(view);
}

// Also succeeds when there is nothing to do: the surface is not multisampled, does not qualify, or
// has its control surface already. Only a failed creation stops CreateSurfaceState.
uint32_t CVorn7StateProcessor::CreateMultisampleControlSurface(const CSurfaceState& view) {
    const CSurface2DResource* surface = GetMultisampledSurface(&view);
    if (!surface || !WantsMultisampleControl(*surface))
        return kSuccess;
    SAuxiliaryRecord* auxiliary = surface->GetAuxiliary();
    if (!auxiliary)
        auxiliary = view.resource->parent->attachments.auxiliary = new SAuxiliaryRecord;
    if (!auxiliary)
        return kOutOfMemory;
    // The record belongs to the resource and not to the view, so a second view of the same
    // resource finds the first one's control surface here.
    if (auxiliary->surface)
        return kSuccess;

    // The size, sample count and array size must follow the surface that is controlled, while the
    // bits per element come from the view.
    const uint32_t result = CPrivate2DResource::Create(context_.GetOwner(),
        {.kind = EPrivateSurfaceKind::MultisampleControl,
            .width = surface->width,
            .height = surface->height,
            .sampleCount = surface->sampleCount,
            .arraySize = surface->arraySize,
            .bitsPerElement = view.bitsPerElement,
            .usageFlags = kColorUsages,
            .tileMode = ETileMode::Y},
        auxiliary->surface);
    // A surface of layout 1 gets its control surface as well, but the flag stays false for it, as
    // it does after a failed creation.
    auxiliary->hasMultisampleControl = Succeeded(result) && surface->multisampleLayout != 1;
    return result;
}

uint32_t CVorn7StateProcessor::CreateBufferCounterSurface(CStructuredBufferState& view) {
    CPrivateResource* buffer = nullptr;
    const uint32_t result = CreateZeroedBuffer(context_.GetOwner(), EPrivateBufferKind::ReadBack,
        sizeof(uint32_t), ResourceUsage::kShaderRead | ResourceUsage::kReadBack, buffer);
    if (!Succeeded(result))
        return result;
    view.counter = CreateBufferView(*buffer, ESurfaceFormat::R32Uint);
    // The local reference is dropped whether or not the view was made, so a failure to create the
    // view does not leak the buffer.
    SafeRelease(buffer);
    return view.counter ? kSuccess : kOutOfMemory;
}

// The comparison must come before the call to the base class, which may replace the recorded view
// and so hide the change.
bool CVorn7StateProcessor::BindInstrumentationUav(CSurfaceState* view) {
    if (view != record_->instrumentationUav)
        record_->derive.Add(kDeriveBindingTables);
    return CVorn6PrivateStateProcessor::BindInstrumentationUav(view);
}

// Unknown does not clear an earlier override, and repeating the current format does not mark the
// render targets as changed.
void CVorn7StateProcessor::SetSurfaceFormatOverride(ESurfaceFormat format) {
    if (format != ESurfaceFormat::Unknown && format != record_->rawFormat) {
        record_->rawFormat = format;
        record_->changes.Add(EChange::RenderTargets);
    }
}

// ---- Commands that read and write a counter

uint32_t CVorn7StateProcessor::GetCopyBufferValueSize() const {
    // This must stay the sum of what CopyBufferValue writes: one flush, one load into the register
    // and one store from it. A command added there has to be added here.
    const CCommandProcessor& commands = GetCommandProcessor();
    return commands.GetFlushSize() + commands.GetMemoryToRegisterSize() +
           commands.GetRegisterToMemorySize();
}

// WriteBufferCounterValue writes a single flush that carries the value, so the size of one flush
// is enough.
uint32_t CVorn7StateProcessor::GetBufferCounterWriteSize() const {
    return GetCommandProcessor().GetFlushSize();
}

// The value travels from the counter through kTransferRegister to the destination, since the two
// commands used here move data only between memory and a register.
uint32_t CVorn7StateProcessor::CopyBufferValue(
    CResource& destination, uint32_t offset, CSurfaceState& source, uint8_t*& cursor) {
    CResource* counter = GetCounterBuffer(source);
    if (!counter)
        return kInvalidRequest;
    CPrivateResourceManager& resources = GetResourceManager();
    const uint32_t from = resources.ResolveResource(*counter, EAccess::Read);
    const uint32_t to = resources.ResolveResource(destination, EAccess::Write);
    // Both resources are resolved before the first command is written, so on this failure the
    // cursor has not moved.
    if (from == 0 || to == 0)
        return kOutOfBatchSpace;

    CCommandProcessor& commands = GetCommandProcessor();
    // Counts that are still in the GPU's caches have to reach memory before the register is loaded
    // from there.
    commands.WriteFlushDefault(cursor, FlushFlags::kAllCaches);
    // With relocations the commands name the allocations that ResolveResource gave, and the offset
    // is passed separately. Without them they take the GPU address, with the offset added.
    if (context_.UsesRelocations()) {
        commands.WriteMemoryToRegisterRelocated(cursor, from, 0, kTransferRegister);
        commands.WriteRegisterToMemoryRelocated(cursor, to, offset, kTransferRegister);
    } else {
        commands.WriteMemoryToRegister(cursor, counter->gpuAddress, kTransferRegister);
        commands.WriteRegisterToMemory(cursor, destination.gpuAddress + offset, kTransferRegister);
    }
    resources.AdvanceSequence();
    resources.OnDraw();
    return kSuccess;
}

// The value is written as the data of a flush's post-sync operation, with no flush flags, so no
// register is needed. A view without a counter counts as success.
uint32_t CVorn7StateProcessor::WriteBufferCounterValue(
    CSurfaceState& view, uint32_t value, uint8_t*& cursor) {
    CResource* counter = GetCounterBuffer(view);
    if (!counter)
        return kSuccess;
    const uint32_t allocation = GetResourceManager().ResolveResource(*counter, EAccess::Write);
    if (allocation == 0)
        return kOutOfBatchSpace;
    if (context_.UsesRelocations())
        GetCommandProcessor().WriteFlushRelocated(cursor, 0, EPostSync::Data, allocation, 0, value);
    else
        GetCommandProcessor().WriteFlush(cursor, 0, EPostSync::Data, counter->gpuAddress, value);
    return kSuccess;
}

} // namespace Dovr3D
