/*
 * Carries commands from a reservation to the submission of a batch. ReserveSpace hands out a
 * cursor into the device's command buffer, the first reservation puts a header in front where
 * relocations are used, and ReleaseSpace closes the reservation again. Flush adds the closing
 * commands, submits and clears what was kept for the batch; a batch that fails on the way is
 * dropped instead. closingSize_ ties the two halves together: it is held back from callers so that
 * EndBatch still finds room.
 */
#include "dovr3d/runtime/context/command_transport.h"

#include <algorithm>

#include "commands/batch_records.h"
#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/processors/query/query_processor.h"
#include "dovr3d/runtime/resources/resource_manager.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "services/adapter_flag.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kKiB = 1024;
// The kernel-mode driver keeps so much of the reserved tail of a command buffer for itself.
constexpr uint32_t kTailOverhead = kKiB;
constexpr uint32_t kLargestTail = 60 * kKiB;
constexpr uint32_t kWantedBufferSize = 128 * kKiB;
constexpr uint32_t kWantedAllocationCount = 256;
constexpr uint32_t kPatchLocationCapacity = 4096;
constexpr uint32_t kCompletionWriteSlot = 7;

// The sample positions of one sample at the pixel's corner, in the form of generation 6 and with an
// idle word behind them.
constexpr uint32_t kSingleSampleCommand[] = {0x790D0001, 0x10, 0, 0};
constexpr uint32_t kFlushBeforeSingleSample = FlushFlags::kWriteCaches | FlushFlags::kStall;

ECommandBufferClient GetClientOf(EContextKind kind) {
    if (kind == EContextKind::Direct3D9)
        return ECommandBufferClient::Graphics;
    return kind == EContextKind::SecondGraphics ? ECommandBufferClient::SecondGraphics
                                                : ECommandBufferClient::None;
}

// Asked both when Initialize adds up closingSize_ and when EndBatch writes. The two must agree, or
// the closing commands would outgrow their room.
bool ResetsSamples(const CContext& context) {
    return context.GetAdapterFlags().IsSet(EAdapterFlag::ResetSamplesAtBatchEnd);
}

bool WritesBatchEnd(const CContext& context) {
    return context.GetSubmissionMode() == ESubmissionMode::AddressesWithBatchEnd;
}

} // namespace

uint32_t CPrivateCommandTransport::Create(CContext& context, CPrivateCommandTransport*& out) {
    out = nullptr;
    if (context.GetOptions().transportKind == ETransportKind::Immediate)
        return CreateObject(out, context);
    if (!context.IsDeferred())
        return kInvalidRequest;
    // CreateObject fills a pointer of the type it makes, so passing `out` itself would make the
    // base class.
    CPrivateDeferredCommandTransport* deferred;
    const uint32_t result = CreateObject(deferred, context);
    out = deferred;
    return result;
}

CPrivateCommandTransport::CPrivateCommandTransport(CContext& context)
    : context_(context), device_(context.GetOwner()),
      client_(GetClientOf(context.GetOptions().kind)) {}

CPrivateCommandTransport::~CPrivateCommandTransport() {
    SafeRelease(commandProcessor_);
    for (SQueryPlace& place : queryPlaces_)
        SafeRelease(place.resource);
}

// The command processor comes first, as the closing size is taken from its flush size. The patch
// list is allocated only where commands carry addresses; with relocations it stays empty, and
// AddPatchLocation then adds nothing.
uint32_t CPrivateCommandTransport::Initialize() {
    const uint32_t result = CCommandProcessor::Create(context_, *this, commandProcessor_);
    if (!Succeeded(result))
        return result;
    if (!context_.UsesRelocations() && !patchLocations_.ResizeExact(kPatchLocationCapacity))
        return kOutOfMemory;

    // One flush for the completion write, perhaps a second flush with 16 bytes of sample
    // positions, and perhaps the batch end. A command added to EndBatch must be counted here too.
    closingSize_ = GetBatchEndSize();
    if (ResetsSamples(context_))
        closingSize_ += GetBatchEndSize() + sizeof kSingleSampleCommand;
    if (WritesBatchEnd(context_))
        closingSize_ += CCommandProcessor::kBatchEndSize;
    return kSuccess;
}

uint32_t CPrivateCommandTransport::GetBatchEndSize() const {
    return commandProcessor_->GetFlushSize();
}

bool CPrivateCommandTransport::AcquireCommandBuffer() {
    if (!device_.SetCommandBufferClient(client_))
        return false;
    // Whoever had the command buffer before may have left the GPU in any state.
    isFullStateSent_ = false;
    return true;
}

// Before the batch has started, the header and the reserved tail are still to be taken from the
// free space, so they are deducted in advance. The sum is signed because it can fall below zero:
// with 4000 bytes free and the first tail of 7168 + 1024 = 8192 bytes it does, and the answer is
// 0.
uint32_t CPrivateCommandTransport::GetAvailableSpace() const {
    if (isReservationOpen_ || device_.GetCommandBufferClient() != client_)
        return 0;
    int64_t space = int64_t{device_.GetCommandBufferFreeSpace()} - closingSize_;
    if (!isBatchStarted_ && !WritesBatchEnd(context_))
        space -= V6HDL::BatchHeader::kBytes + stateAreaSize_ + kTailOverhead;
    return static_cast<uint32_t>(std::max<int64_t>(space, 0));
}

uint32_t CPrivateCommandTransport::ReserveSpace(uint32_t size, uint8_t*& cursor) {
    cursor = nullptr;
    // While a reservation is open the available space is 0, so a second request normally ends here
    // with kOutOfBatchSpace. Only a request for 0 bytes gets as far as the next check.
    if (size > CPrivateCommandTransport::GetAvailableSpace())
        return kOutOfBatchSpace;
    if (isReservationOpen_)
        return kInvalidRequest;
    const uint32_t result = Reserve(size, cursor);
    isReservationOpen_ = Succeeded(result);
    reservedSize_ = size;
    return result;
}

void CPrivateCommandTransport::ReleaseSpace(uint32_t unusedSize) {
    // The device takes back the end of what was reserved last, so the amount is limited to that
    // reservation.
    if (isReservationOpen_ && unusedSize)
        device_.ReturnCommandBufferSpace(std::min(unusedSize, reservedSize_));
    isReservationOpen_ = false;
}

// Unlike ReserveSpace, this neither holds back closingSize_ nor opens a reservation, which is why
// EndBatch can use it to take the room that was kept free.
uint32_t CPrivateCommandTransport::Reserve(uint32_t size, uint8_t*& cursor) {
    if (!isBatchStarted_ && context_.UsesRelocations()) [[unlikely]] {
        const uint32_t result = StartBatch();
        if (!Succeeded(result))
            return result;
    }
    cursor = device_.ReserveCommandBufferSpace(size);
    return cursor ? kSuccess : kOutOfBatchSpace;
}

uint32_t CPrivateCommandTransport::StartBatch() {
    using V6HDL::BatchHeader;
    if (device_.GetCommandBufferClient() != client_)
        return kOutOfBatchSpace;
    // The tail is set aside before the header is reserved, so that commands cannot grow into the
    // state area. With the first state area it is 8192 bytes, and the header says 8 KiB.
    const uint32_t tailSize = stateAreaSize_ + kTailOverhead;
    device_.SetCommandBufferReservedSize(tailSize);
    uint8_t* cursor = device_.ReserveCommandBufferSpace(BatchHeader::kBytes);
    if (!cursor)
        return kOutOfBatchSpace;

    BatchHeader header;
    header.Set(BatchHeader::kReservedKiB, tailSize / kKiB);
    header.Set(BatchHeader::kComputeMode, context_.GetComputeGroupProcessor() != nullptr);
    header.Set(BatchHeader::kContextKind, static_cast<uint32_t>(context_.GetOptions().kind));
    Emit(cursor, header);
    isBatchStarted_ = true;
    return kSuccess;
}

uint32_t CPrivateCommandTransport::Flush(uint32_t flags) {
    // The device destroys cached resources after a submission, and that may ask for a flush.
    if (isFlushing_)
        return kSuccess;
    // The batch stays as it is here: a writer still holds a cursor into the buffer.
    if (isReservationOpen_)
        return kInvalidRequest;

    uint32_t result = kSuccess;
    isFlushing_ = true;
    // While another client has the buffer, nothing in it is ours to submit.
    if (device_.GetCommandBufferClient() == client_) {
        // Discarding skips both the closing commands and the submission, and still answers
        // kSuccess. A failure in either of these steps leads to the same DropBatch, but keeps its
        // error.
        const bool discards = flags & FlushFlags::kDiscardBatch;
        if (!discards)
            result = EndBatch();
        if (!discards && Succeeded(result) && !Submit())
            result = kInvalidRequest;
        if (discards || !Succeeded(result))
            DropBatch();
    }
    isFlushing_ = false;
    // This happens even when another client holds the buffer, so after any flush that gets here
    // the allocation table is empty and resources must be resolved again.
    BeginNextBatch();
    return result;
}

// Room for the end of the batch was kept free.
uint32_t CPrivateCommandTransport::EndBatch() {
    uint8_t* cursor = nullptr;
    const uint32_t result = Reserve(closingSize_, cursor);
    if (!Succeeded(result))
        return result | kInvalidRequest;

    // The order matters at the end: the completion write comes first, then the flush that the
    // sample positions need before them, and the batch end after everything else.
    context_.GetResourceManager()->WriteCompletionSequence(cursor, 0);
    if (ResetsSamples(context_)) {
        commandProcessor_->WriteFlushDefault(cursor, kFlushBeforeSingleSample);
        cursor = V6HDL::Emit(cursor, kSingleSampleCommand);
    }
    if (WritesBatchEnd(context_))
        commandProcessor_->WriteBatchEnd(cursor);
    return kSuccess;
}

bool CPrivateCommandTransport::Submit() {
    CPrivateResourceManager& resources = *context_.GetResourceManager();
    // Both lists must be with the device before the submission that uses them.
    if (!resources.FillAllocationList() ||
        !device_.SetPatchLocationList({patchLocations_.begin(), patchLocationCount_}))
        return false;

    // The sizes are what is wanted for the next buffer. What the device really gives is read back
    // in AdjustStateArea, also after a failure.
    const bool isTaken = device_.SubmitCommandBuffer(kWantedBufferSize, kWantedAllocationCount);
    AdjustStateArea();
    if (!isTaken)
        return false;
    // Taken before AdvanceSequence, which moves on to the number of the next batch.
    lastSubmittedSequence_ = static_cast<uint32_t>(resources.GetCurrentSequence());
    resources.OnSubmit();
    resources.AdvanceSequence();
    return true;
}

// Tells everybody who keeps a record of the batch's work. The sequence numbers come last: once they
// are settled, another thread reads what the queries have found.
void CPrivateCommandTransport::DropBatch() {
    device_.SetCommandBufferReservedSize(0);
    device_.ResetCommandBuffer();
    // The context makes its query processor after the transport, so there may be none yet.
    if (CPublicQueryProcessor* queries = context_.GetQueryProcessor())
        queries->OnBatchLost();
    context_.GetResourceManager()->OnBatchLost();
}

// Reserves half of each buffer for the batch's own state, as far as binding tables can reach.
void CPrivateCommandTransport::AdjustStateArea() {
    // Rounded down to whole KiB, the unit of the batch header. A buffer of 128 KiB has a half of
    // 64 KiB, which is cut to 60 KiB and leaves 60416 bytes of state; one of 100000 bytes gives a
    // tail of 49152 and 48128 bytes of state.
    const uint32_t half = device_.GetCommandBufferSize(client_) / 2 / kKiB * kKiB;
    const uint32_t tailSize = std::min(half, kLargestTail);
    // A tail no larger than the overhead would leave no state area, or wrap around in the
    // subtraction, so the old size is kept.
    if (tailSize <= kTailOverhead || tailSize - kTailOverhead == stateAreaSize_)
        return;
    stateAreaSize_ = tailSize - kTailOverhead;
    if (CPublicStateProcessor* stateProcessor = context_.GetStateProcessor())
        stateProcessor->SetBatchStateAreaSize(stateAreaSize_);
}

void CPrivateCommandTransport::BeginNextBatch() {
    isBatchStarted_ = isFullStateSent_ = isComputeUsed_ = false;
    patchLocationCount_ = 0;
    commandProcessor_->ResetFlushCounter();
    context_.GetResourceManager()->ResetAllocationTable();
    // Null while the context is being made or reset, as the transport exists before the state
    // processor and is flushed after its release.
    CPublicStateProcessor* stateProcessor = context_.GetStateProcessor();
    if (stateProcessor && context_.UsesRelocations())
        stateProcessor->OnNewBatch();
}

void CPrivateCommandTransport::SetQueryPlace(uint32_t which, CResource* resource, uint32_t offset) {
    if (which >= std::size(queryPlaces_))
        return;
    SetReference(queryPlaces_[which].resource, resource);
    queryPlaces_[which].offset = offset;
}

// Reserves before it resolves, because running out of space calls for a flush, and that would make
// the index worthless. Index 0 means failure with relocations, and then the whole reservation is
// given back; without them it tells `write` to use the address.
template <class Write>
uint32_t CPrivateCommandTransport::WriteTo(const SQueryPlace& place, uint32_t size, Write write) {
    if (!place.resource)
        return kInvalidRequest;
    uint8_t* cursor;
    const uint32_t result = ReserveSpace(size, cursor);
    if (!Succeeded(result))
        return result;
    const uint32_t allocation =
        context_.UsesRelocations()
            ? context_.GetResourceManager()->ResolveResource(*place.resource, EAccess::Write)
            : 0;
    if (context_.UsesRelocations() && !allocation) {
        ReleaseSpace(size);
        return kOutOfBatchSpace;
    }
    write(cursor, allocation, place.resource->gpuAddress + place.offset);
    ReleaseSpace();
    return kSuccess;
}

uint32_t CPrivateCommandTransport::WriteQueryData(uint64_t value) {
    CCommandProcessor& commands = *commandProcessor_;
    const SQueryPlace& place = queryPlaces_[0];
    return WriteTo(place, commands.GetFlushSize() + commands.GetStoreDataSize(),
        [&](uint8_t* cursor, uint32_t allocation, uint64_t address) {
            commands.WriteFlushDefault(cursor, FlushFlags::kAllCaches);
            if (allocation)
                commands.WriteStoreDataRelocated(cursor, allocation, place.offset, value);
            else
                commands.WriteStoreData(cursor, address, value);
        });
}

uint32_t CPrivateCommandTransport::WriteQueryCountAndData(uint64_t value) {
    CCommandProcessor& commands = *commandProcessor_;
    const SQueryPlace& place = queryPlaces_[1];
    return WriteTo(place, 2 * commands.GetFlushSize(),
        [&](uint8_t* cursor, uint32_t allocation, uint64_t address) {
            const auto write = [&](uint32_t flags, EPostSync what, uint32_t behind, uint64_t data) {
                if (allocation)
                    commands.WriteFlushRelocated(
                        cursor, flags, what, allocation, place.offset + behind, data);
                else
                    commands.WriteFlush(cursor, flags, what, address + behind, data);
            };
            // The count goes to the start of the place and the value 8 bytes behind it: with an
            // offset of 64 they land at 64 and 72. Each is the write of its own flush, hence the
            // room for two.
            write(FlushFlags::kDepthStall, EPostSync::DepthCount, 0, 0);
            write(0, EPostSync::Data, sizeof(uint64_t), value);
        });
}

void CPrivateCommandTransport::AddPatchLocation(
    const uint8_t* address, uint32_t allocationIndex, uint32_t offset) {
    if (patchLocationCount_ < patchLocations_.GetSize()) {
        patchLocations_.GetElement(patchLocationCount_++) = {allocationIndex, kCompletionWriteSlot,
            0, offset, device_.GetCommandBufferOffset(address), 0};
    }
}

} // namespace Dovr3D
