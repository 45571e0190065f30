/*
 * Lets instrumented kernels write records into a journal buffer and hands these to the caller.
 * Begin attaches the query to the state processor, binds the journal's view and sets its counter
 * to 0; End detaches it and copies the counter into a small buffer for reading back; Read maps
 * both buffers. DispatchKernelTrace is a separate path that runs the trace's own compute shader
 * with a borrowed state record, then puts the application's record back.
 */
#include "dovr3d/runtime/processors/query/kernel_trace_query.h"

#include <algorithm>

#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/clear/clear_processor.h"
#include "dovr3d/runtime/processors/compute_group_processor.h"
#include "dovr3d/runtime/processors/query/query_writer.h"
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/generation7/vorn7_state_processor.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kRecordSize = 32;
// Room for 32768 records in 1048576 bytes, which the view in Initialize addresses as 262144
// elements of 4 bytes.
constexpr uint32_t kJournalSize = 32768 * kRecordSize;
constexpr uint32_t kLockAttempts = 4;
constexpr uint32_t kValidationAttempts = 3;

template <class Resource>
const uint8_t* Map(Resource& resource) {
    // A lock may fail to take hold, so it is tried up to four times. The caller must still test
    // the pointer for null.
    for (uint32_t attempt = 0; attempt < kLockAttempts && !resource.IsLocked(); ++attempt)
        resource.Lock(LockFlags::kReadOnly);
    return resource.GetCpuPointer();
}

// `write` advances the cursor and answers a result.
template <class Write>
uint32_t WriteReserved(CPrivateCommandTransport& transport, uint32_t size, Write write) {
    // A size of 0 is answered as lack of space. The unused rest is given back even when the write
    // fails: of 256 reserved bytes with 200 written, 56 are released.
    uint8_t* cursor = nullptr;
    uint32_t result = size ? transport.ReserveSpace(size, cursor) : kOutOfBatchSpace;
    if (!Succeeded(result))
        return result;
    const uint8_t* end = cursor + size;
    result = write(cursor);
    transport.ReleaseSpace(end - cursor);
    return result;
}

uint32_t ValidateAndDispatch(CContext& context, uint32_t x, uint32_t y, uint32_t z) {
    CPublicStateProcessor& state = *context.GetStateProcessor();
    CPublicComputeGroupProcessor& groups = *context.GetComputeGroupProcessor();
    CPrivateCommandTransport& transport = *context.GetCommandTransport();

    uint32_t result = 0;
    // Results are bit flags. Success and an invalid request both end the loop, as only other
    // failures are worth another attempt.
    for (uint32_t i = 0; i < kValidationAttempts && !(result & (kSuccess | kInvalidRequest)); ++i)
        result = state.ValidateState();
    if (!Succeeded(result))
        return result;
    state.DropUnchangedDirtyBlocks();
    groups.SetThreadGroupCount(x, y, z);
    if (!Succeeded(result = groups.BeginDispatch()))
        return result;
    // The state must be in the command stream before the dispatch that uses it, so each gets its
    // own reservation in this order.
    result = WriteReserved(transport, state.GetFullStateSize(),
        [&](uint8_t*& cursor) { return state.EmitFullState(cursor) ? kSuccess : kInvalidRequest; });
    if (!Succeeded(result))
        return result;
    return WriteReserved(transport, groups.GetDispatchSize(transport.GetAvailableSpace()),
        [&](uint8_t*& cursor) { return groups.Dispatch(cursor); });
}

} // namespace

CKernelTraceQuery::~CKernelTraceQuery() {
    // Must come first, or the state processor would keep pointing to a destroyed query and its
    // view.
    Detach();
    if (view_)
        GetContext().GetStateProcessor()->DestroySurfaceState(view_);
    for (CResource* buffer : std::initializer_list<CResource*>{journal_, count_}) {
        if (buffer)
            GetContext().GetResourceManager()->AddToRetireList(buffer);
    }
}

uint32_t CKernelTraceQuery::Initialize() {
    IHostDevice& device = GetContext().GetOwner();
    CStructuredBufferState* description = nullptr;
    uint32_t result = CJournalResource::Create(device,
        {.size = kJournalSize,
            .width = kJournalSize,
            .stride = sizeof(uint32_t),
            .usageFlags = ResourceUsage::kShaderRead | ResourceUsage::kInstrumentationWrite},
        journal_);
    if (Succeeded(result)) {
        result = CPrivateResource::Create(device, EPrivateBufferKind::ReadBack, sizeof(uint32_t),
            ResourceUsage::kReadBack, count_);
    }
    if (Succeeded(result)) {
        result = CStructuredBufferState::Create(ESurfaceFormat::R32Float, 0,
            kJournalSize / sizeof(uint32_t), true, journal_, description);
    }
    // Whatever was created before the failure stays in its member, and the destructor disposes of
    // it.
    if (!Succeeded(result))
        return result;
    view_ = GetContext().GetStateProcessor()->CreateSurfaceState(*description);
    SafeRelease(description);
    return view_ ? kSuccess : kOutOfMemory;
}

void CKernelTraceQuery::Detach() {
    CPublicStateProcessor& state = *GetContext().GetStateProcessor();
    // Another query may have attached itself since, and its binding must stay. This also makes the
    // call in the destructor harmless after End.
    if (state.GetInstrumentation() != this)
        return;
    state.SetInstrumentation(nullptr);
    state.BindInstrumentationUav(nullptr);
}

uint32_t CKernelTraceQuery::Begin() {
    // Read leaves the journal locked for its caller, so the pointer that it gave out ends here.
    journal_->Unlock();
    CPublicStateProcessor& state = *GetContext().GetStateProcessor();
    state.SetInstrumentation(this);
    // The state processor may not have accepted the query, and then the view isn't bound.
    if (state.GetInstrumentation())
        state.BindInstrumentationUav(view_);
    return GetContext().GetClearProcessor()->WriteBufferCounter(*view_, 0);
}

uint32_t CKernelTraceQuery::End() {
    // Detached before the counter is copied, so that later work is no longer set up to add
    // records.
    Detach();
    const uint32_t result =
        GetContext().GetClearProcessor()->WriteCopyBufferValue(*count_, 0, *view_);
    return Succeeded(result) ? WriteEnd([](CQueryWriter& writer) { writer.Flush(); }) : result;
}

uint32_t CKernelTraceQuery::Read(UQueryResult& result) {
    const uint8_t* records = Map(*journal_);
    const uint8_t* count = Map(*count_);
    if (!records || !count)
        return kOutOfTransientMemory;
    uint32_t written;
    std::memcpy(&written, count, sizeof written);
    count_->Unlock();
    // The counter can exceed what the journal holds: 40000 is reported as 32768, while 500 stays
    // 500. The records aren't copied, so the journal remains locked.
    result.trace = {records, kJournalSize, std::min(written, kJournalSize / kRecordSize), true};
    return kSuccess;
}

uint32_t DispatchKernelTrace(
    CContext& context, CSurfaceState& view, uint32_t x, uint32_t y, uint32_t z) {
    if (!context.GetComputeGroupProcessor())
        return kSuccess;
    CVorn7StateProcessor& state = CVorn7StateProcessor::Of(context);
    CComputeShader* shader = state.GetInstrumentationShader();
    if (!shader)
        return kSuccess;

    // The trace's own kernel is dispatched with a spare record, so that the application's state
    // stays as it is.
    SStateRecord* previous = state.GetCurrentRecord();
    SStateRecord* spare = context.GetClearProcessor()->GetSpareRecord();
    // From here on the setters act on the spare record. No path may return before the previous
    // record is current again.
    state.SetCurrentRecord(spare);
    spare->vorn7.kernelTrace = previous->vorn7.kernelTrace;
    // Only the bit of the compute stage is set, since this dispatch runs no other.
    spare->vorn7.tracedStages = 1u << static_cast<uint32_t>(EShaderStage::Compute);
    // Keeps the trace's own dispatch out of the pipeline statistics.
    state.SetStatisticsEnable(false);
    state.SetPipelineMode(EPipelineMode::Compute);
    state.SetComputeShader(shader);
    state.BindInstrumentationUav(&view);

    uint32_t result = ValidateAndDispatch(context, x, y, z);
    // Sent even if the dispatch failed, but the earlier failure is then the one that is answered.
    const uint32_t sent = context.GetCommandTransport()->Flush();
    if (Succeeded(result))
        result = sent;
    // The record must not keep the trace's buffer alive.
    state.BindInstrumentationUav(nullptr);
    spare->vorn7.kernelTrace = nullptr;
    state.SetStatisticsEnable(true);
    state.SetCurrentRecord(previous);
    return result;
}

} // namespace Dovr3D
