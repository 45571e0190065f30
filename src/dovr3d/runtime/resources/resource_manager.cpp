/*
 * Tracks which allocations a batch names and how far the GPU has come, and lets go of retired
 * resources accordingly. Entering a resource in the table stamps it with the current sequence
 * number. OnSubmit raises the submitted and settled numbers to the current one, while the GPU
 * reports progress in the completion record through the flushes that WriteSequence emits.
 * IsSequenceComplete compares a stamp with these numbers; waiting and the retire list both rest on
 * it. Initialize must succeed first, since submission and the completion queries use the record
 * without a null check.
 */
#include "dovr3d/runtime/resources/resource_manager.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <span>

#include "dovr3d/runtime/context/command_processor.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/completion_record.h"
#include "platform/timers.h"
#include "services/time_limit.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kFirstTableCapacity = 256;
constexpr uint32_t kPollsBeforeSleeping = 1000;

constexpr ESubmitStamped kHeaps[] = {
    ESubmitStamped::SurfaceHeap, ESubmitStamped::InstructionHeap, ESubmitStamped::DynamicHeap};

void ReleaseAll(std::span<CResource*> resources) {
    for (CResource*& resource : resources)
        SafeRelease(resource);
}

// The GPU may change the word at any time. Acquire order keeps later reads behind this one, so
// that IsSequenceComplete sees the marker before it reads the number.
uint64_t ReadShared(uint64_t& word) {
    return std::atomic_ref(word).load(std::memory_order_acquire);
}

} // namespace

uint32_t CPrivateResourceManager::Create(CContext& context, CPrivateResourceManager*& out) {
    out = nullptr;
    if (context.GetGeneration() < kGeneration6 || context.GetGeneration() > kGeneration7_5)
        return kInvalidRequest;
    return CreateObject(out, context);
}

CPrivateResourceManager::CPrivateResourceManager(CContext& context)
    : context_(context), isDeferred_(context.IsDeferred()) {}

CPrivateResourceManager::~CPrivateResourceManager() {
    ReleaseAll(submitStamped_);
    ReleaseAll(drawWritten_);
    SafeRelease(completionRecord_);
    ReleaseAll(vertexBuffers_);
    SafeRelease(indexBuffer_);
    ReleaseAll(constantBuffers_);
    // TakeRetired reads the link before the release, which may destroy the resource that holds it.
    // The list is emptied here whether or not the work is complete.
    while (CResource* resource = TakeRetired(retired_))
        SafeRelease(resource);
}

uint32_t CPrivateResourceManager::Initialize() {
    if (!table_.Resize(kFirstTableCapacity))
        return kOutOfMemory;
    const uint32_t result = CreateCompletionRecord();
    if (Succeeded(result))
        ResetAllocationTable();
    return result;
}

uint32_t CPrivateResourceManager::CreateCompletionRecord() {
    const uint32_t result =
        CPrivateResource::Create(context_.GetOwner(), EPrivateBufferKind::ReadBack,
            sizeof(SCompletionRecord), ResourceUsage::kReadBack, completionRecord_);
    if (!Succeeded(result))
        return result;
    uint8_t* memory = completionRecord_->Lock(LockFlags::kWriteAtOnce);
    if (!memory)
        return kInvalidRequest;
    const SCompletionRecord record = {kFirstSequence, SCompletionRecord::kMarker, 0, 0};
    std::memcpy(memory, &record, sizeof record);
    completionRecord_->Unlock();
    // This lock is not undone: it leaves the record mapped for reading, and IsSequenceComplete
    // polls it through GetCpuPointer.
    return completionRecord_->Lock(LockFlags::kReadOnly | LockFlags::kDoNotWait) ? kSuccess
                                                                                 : kInvalidRequest;
}

// Appends the resource to the table when ResolveResource finds that its remembered index no longer
// fits. The counters and the resource change only after the entry is stored, so a refusal leaves
// them as they were. After a reset the first resource gets index 2.
uint32_t CPrivateResourceManager::EnterResource(CResource& resource, EAccess access) {
    if (isDeferred_ || !resource.allocationHandle)
        return 0;
    const uint32_t index = tableSize_;
    // Added in 64 bits, so that large sizes reach the budget test as their true sum and do not
    // wrap.
    const uint64_t batchSize = batchSize_ + resource.size;
    if (index >= context_.GetCommandTransport()->GetAllocationListCapacity() ||
        batchSize >= CPrivateCommandTransport::kAllocationBudget ||
        !table_.SetElement(index, {resource.allocationHandle, access == EAccess::Write}))
        return 0;
    ++tableSize_;
    batchSize_ = batchSize;
    resource.allocationIndex = index;
    resource.SetLastUse(access, GetCurrentSequence());
    return index;
}

// Searches only the part in use, as entries from tableSize_ on may be left over from earlier
// batches.
bool CPrivateResourceManager::IsListed(uint32_t allocationHandle) const {
    return std::ranges::any_of(std::span(table_.begin(), tableSize_),
        [&](const SAllocationTableEntry& entry) { return entry.handle == allocationHandle; });
}

// Keeps the order of the table, because commands already written name each allocation by its
// index.
bool CPrivateResourceManager::FillAllocationList() const {
    CPrivateCommandTransport& transport = *context_.GetCommandTransport();
    for (uint32_t index = 0; index < tableSize_; ++index) {
        const SAllocationTableEntry& entry = table_.GetElement(index);
        if (!transport.SetAllocationEntry(index, entry.handle, entry.isWritten))
            return false;
    }
    return true;
}

// Leaves only the completion record in the table, as every batch ends with a write into that.
void CPrivateResourceManager::ResetAllocationTable() {
    table_.GetElement(kCompletionRecordIndex) = {completionRecord_->allocationHandle, true};
    // Resources keep their index from earlier batches. An old index 5 lies beyond the size of 2
    // set here, and once the table has grown past it, ResolveResource still compares the handle.
    tableSize_ = kCompletionRecordIndex + 1;
    batchSize_ = 0;
}

// Stamps the number that is current at the call, so it belongs before the AdvanceSequence that
// follows the draw; afterwards the targets would carry the number of the next one.
void CPrivateResourceManager::OnDraw() {
    for (CResource* resource : drawWritten_) {
        if (resource)
            resource->SetLastUse(EAccess::Write, GetCurrentSequence());
    }
}

void CPrivateResourceManager::OnSubmit() {
    const auto stamp = static_cast<uint32_t>(GetCurrentSequence());
    for (const std::span<CResource*> resources :
        {std::span(submitStamped_), std::span(drawWritten_)}) {
        for (CResource* resource : resources) {
            if (resource)
                resource->submitStamp = stamp;
        }
    }
    completionRecord_->submitStamp = stamp;
    // Relaxed order is enough, because the release store below publishes this value too: a thread
    // that acquires the new settled number also sees the new submitted one.
    submittedSequence_.store(GetCurrentSequence(), std::memory_order_relaxed);
    settledSequence_.store(GetCurrentSequence(), std::memory_order_release);
    journal_.OnBatchTaken();
    // Nothing else sweeps the retire list, so a resource stays on it until a submission finds its
    // work complete or the manager is destroyed.
    RetireCompleted();
}

// Leaves submittedSequence_ behind, and that gap marks the lost work. With 7 submitted and 10
// current, 8 to 10 become settled but not submitted. The number then advances to 11, so that new
// work does not share one with lost work.
void CPrivateResourceManager::OnBatchLost() {
    journal_.OnBatchLost();
    settledSequence_.store(GetCurrentSequence(), std::memory_order_release);
    AdvanceSequence();
}

// Compares distances, so that the order holds when the numbers wrap.
bool CPrivateResourceManager::IsAtOrBefore(uint64_t sequence, uint64_t reference) const {
    // With current 10 and reference 7, the limit is 3. Sequence 9 is 2 ahead, so the answer is
    // false; 5 wraps to a huge distance, so it is true. A number not yet handed out, such as 11,
    // would also pass as earlier.
    return sequence == reference || sequence - reference > GetCurrentSequence() - reference;
}

bool CPrivateResourceManager::IsSubmitted(uint64_t sequence) const {
    return !isDeferred_ && IsAtOrBefore(sequence, settledSequence_.load(std::memory_order_acquire));
}

bool CPrivateResourceManager::IsSequenceComplete(uint64_t sequence) {
    if (isDeferred_)
        return false;
    const uint64_t settled = settledSequence_.load(std::memory_order_acquire);
    // The GPU never reports a number from a lost batch, so the last submitted one stands in for
    // it. With 7 submitted and 8 to 10 lost, asking for 9 means asking for 7.
    if (IsAtOrBefore(sequence, settled) && !IsAtOrBefore(sequence, GetSubmittedSequence()))
        sequence = GetSubmittedSequence();
    // The cached number spares a read of the shared record when the work is already known to be
    // done.
    if (IsAtOrBefore(sequence, completedSequence_.load(std::memory_order_acquire)))
        return true;
    auto& record = *reinterpret_cast<SCompletionRecord*>(completionRecord_->GetCpuPointer());
    // Without the marker written at creation, the number in the record is not used and the work
    // counts as unfinished.
    if (ReadShared(record.marker) != SCompletionRecord::kMarker)
        return false;
    const uint64_t completed = ReadShared(record.completedSequence);
    completedSequence_.store(completed, std::memory_order_release);
    return IsAtOrBefore(sequence, completed);
}

bool CPrivateResourceManager::IsSubmitted(const CResource* resource, EAccess access) const {
    return !resource || IsSubmitted(resource->GetLastUse(access));
}

// Looks at the last use of the given kind alone: a resource that is idle for Read may still have a
// write under way.
bool CPrivateResourceManager::IsIdle(const CResource* resource, EAccess access) {
    return !resource ||
           (IsSubmitted(resource, access) && IsSequenceComplete(resource->GetLastUse(access)));
}

bool CPrivateResourceManager::WaitForSequence(uint64_t sequence) {
    // The GPU cannot reach work that is still in the command buffer, so waiting for it would only
    // use up the time limit.
    if (!IsSubmitted(sequence))
        return false;
    if (IsSequenceComplete(sequence))
        return true;
    const CTimeLimit limit(kLongestGpuWaitMilliseconds);
    for (uint32_t poll = 0; !limit.IsOver(); ++poll) {
        // The first 1000 polls merely yield, which keeps short waits short. Later ones sleep a
        // millisecond each, so that a long wait does not occupy a core.
        Sleep(poll < kPollsBeforeSleeping ? 0 : 1);
        if (IsSequenceComplete(sequence))
            return true;
    }
    return false;
}

void CPrivateResourceManager::WriteCompletionSequence(uint8_t*& cursor, uint32_t flags) {
    WriteSequence(
        cursor, flags, offsetof(SCompletionRecord, completedSequence), GetCurrentSequence());
}

// With 12 as the current number this writes 11, since the draw numbered 12 still lies behind the
// flush.
void CPrivateResourceManager::WriteEmissionSequenceFlush(uint8_t*& cursor, uint32_t flags) {
    WriteSequence(
        cursor, flags, offsetof(SCompletionRecord, completedSequence), GetCurrentSequence() - 1);
}

void CPrivateResourceManager::WriteSecondarySequence(uint8_t*& cursor, uint32_t flags) {
    WriteSequence(
        cursor, flags, offsetof(SCompletionRecord, secondarySequence), GetCurrentSequence());
}

// With relocations the target is table entry 1 plus the offset, which holds because every reset
// puts the completion record there. With addresses it is the record's own GPU address plus the
// offset.
void CPrivateResourceManager::WriteSequence(
    uint8_t*& cursor, uint32_t flags, uint32_t offset, uint64_t sequence) {
    CCommandProcessor& commands = *context_.GetCommandProcessor();
    switch (context_.GetSubmissionMode()) {
    case ESubmissionMode::Relocations:
        commands.WriteFlushRelocated(
            cursor, flags, EPostSync::Data, kCompletionRecordIndex, offset, sequence);
        break;
    case ESubmissionMode::AddressesWithBatchEnd:
        commands.WriteFlush(
            cursor, flags, EPostSync::Data, GetCompletionRecordAddress() + offset, sequence);
        break;
    default:
        // No flush is written in the other modes, but the space is filled and the cursor moves by
        // the full length that callers expect.
        std::memset(cursor, 0, commands.GetFlushSize());
        cursor += commands.GetFlushSize();
    }
}

// An index of 33 or more is ignored without an error, and the resource gains no reference.
void CPrivateResourceManager::SetVertexBufferBinding(uint32_t index, CResource* resource) {
    if (index < kVertexBufferCount)
        SetReference(vertexBuffers_[index], resource);
}

void CPrivateResourceManager::SetIndexBufferBinding(CResource* resource) {
    SetReference(indexBuffer_, resource);
}

void CPrivateResourceManager::SetConstantBufferBinding(uint32_t index, CResource* resource) {
    if (index < kConstantBufferCount)
        SetReference(constantBuffers_[index], resource);
}

void CPrivateResourceManager::SetSubmitStampedResource(ESubmitStamped slot, CResource* resource) {
    SetReference(submitStamped_[static_cast<uint32_t>(slot)], resource);
}

void CPrivateResourceManager::SetDrawWrittenResource(uint32_t index, CResource* resource) {
    if (index < kDrawWrittenCount)
        SetReference(drawWritten_[index], resource);
}

void CPrivateResourceManager::AddToRetireList(CResource* resource) {
    // An alias has no memory of its own to keep, and a resource needs only one reference from the
    // list.
    if (resource && !resource->IsAlias()) {
        // RetireCompleted goes by the read stamp alone, so it is set even if the resource was only
        // written. For a resource already on the list this prolongs the stay.
        resource->SetLastUse(EAccess::Read, GetCurrentSequence());
        if (!resource->nextRetired)
            return PutRetired(*resource);
    }
    // Null, aliases and resources already listed end here; the reference that the caller handed
    // over is dropped at once.
    SafeRelease(resource);
}

// The last resource links to itself and not to null, so a nextRetired that is not null tells
// AddToRetireList that the resource is listed.
void CPrivateResourceManager::PutRetired(CResource& resource) {
    resource.nextRetired = retired_ ? retired_ : &resource;
    retired_ = &resource;
}

// From a list of A and B, where B links to itself, the first call returns A and leaves B, the
// second returns B and leaves null. Clearing the link allows the resource to be retired again.
CResource* CPrivateResourceManager::TakeRetired(CResource*& list) {
    CResource* first = list;
    if (first) {
        list = first->nextRetired == first ? nullptr : first->nextRetired;
        first->nextRetired = nullptr;
    }
    return first;
}

void CPrivateResourceManager::RetireCompleted() {
    // The list is detached first, because PutRetired puts unfinished resources back on retired_; a
    // loop over that same list would meet them again and again.
    CResource* waiting = std::exchange(retired_, nullptr);
    while (CResource* resource = TakeRetired(waiting)) {
        if (IsSequenceComplete(resource->GetLastUse(EAccess::Read)))
            SafeRelease(resource);
        else
            PutRetired(*resource);
    }
}

// The cast is unchecked while the setter accepts any CResource, so the heap slots must be given
// private resources only.
CPrivateResource* CPrivateResourceManager::GetHeap(ESubmitStamped slot) const {
    return static_cast<CPrivateResource*>(submitStamped_[static_cast<uint32_t>(slot)]);
}

bool CPrivateResourceManager::MapHeaps() {
    bool areMapped = true;
    // An empty slot counts as mapped. The &= does not short-circuit, so the remaining heaps are
    // locked even after one has failed.
    for (const ESubmitStamped slot : kHeaps)
        areMapped &= !GetHeap(slot) || GetHeap(slot)->Lock(LockFlags::kWriteAtOnce);
    return areMapped;
}

bool CPrivateResourceManager::UnmapHeaps() {
    bool areUnmapped = true;
    // Here too each heap gets its turn, so that one failure does not leave the heaps after it
    // locked.
    for (const ESubmitStamped slot : kHeaps)
        areUnmapped &= !GetHeap(slot) || GetHeap(slot)->Unlock();
    return areUnmapped;
}

} // namespace Dovr3D
