// Knows which memory the GPU still needs. The manager lists the allocations that the commands of a
// batch name, numbers the work, learns from the completion record how far the GPU has come, and
// keeps the driver's own resources alive until their last use is over.
//
// A deferred context lists nothing, and none of its work is ever submitted or complete.
#pragma once

#include <atomic>
#include <cstdint>

#include "containers/dynamic_array.h"
#include "dovr3d/runtime/context/batch_journal.h"
#include "dovr3d/runtime/resources/private_resource.h"

namespace Dovr3D {

class CContext;

struct SAllocationTableEntry {
    uint32_t handle;
    bool isWritten;
};

// Resources that are stamped at every submission.
enum class ESubmitStamped : uint32_t { Scratch, SurfaceHeap, InstructionHeap, DynamicHeap };

class CPrivateResourceManager final : public Ktl::CObject<CAllocator> {
public:
    // Index 0 of the table names no allocation.
    static constexpr uint32_t kCompletionRecordIndex = 1;
    static constexpr uint32_t kVertexBufferCount = 33;
    static constexpr uint32_t kConstantBufferCount = 16;
    static constexpr uint32_t kDrawWrittenCount = 4;

    static uint32_t Create(CContext& context, CPrivateResourceManager*& out);
    explicit CPrivateResourceManager(CContext& context);
    ~CPrivateResourceManager() override;
    uint32_t Initialize();

    CContext& GetContext() const { return context_; }

    // ---- The allocation table of the batch

    // The resource's index in the table, for the commands that name it; the resource is stamped
    // with the current sequence. 0 when the batch takes no more: the caller gives up with
    // kOutOfBatchSpace.
    uint32_t ResolveResource(CResource& resource, EAccess access) {
        const uint32_t index = resource.allocationIndex;
        if (index >= tableSize_ || index <= kCompletionRecordIndex ||
            table_.begin()[index].handle != resource.allocationHandle)
            return EnterResource(resource, access);
        table_.begin()[index].isWritten |= access == EAccess::Write;
        resource.SetLastUse(access, GetCurrentSequence());
        return index;
    }
    // Whether commands of this batch may name the allocation.
    bool IsListed(uint32_t allocationHandle) const;
    bool FillAllocationList() const;
    void ResetAllocationTable();

    // ---- Sequence numbers. Another thread may ask about them while work is recorded.

    // The number of the work that is being recorded.
    uint64_t GetCurrentSequence() const { return currentSequence_.load(std::memory_order_relaxed); }
    uint64_t GetSubmittedSequence() const {
        return submittedSequence_.load(std::memory_order_relaxed);
    }
    // Called after every draw and every submission.
    void AdvanceSequence() {
        currentSequence_.store(GetCurrentSequence() + 1, std::memory_order_relaxed);
    }
    void OnDraw();
    void OnSubmit();
    // Called when a batch was lost: the work behind the last submission will never run.
    void OnBatchLost();

    // Whether the work has left the command buffer. Lost work counts as done once the work is done
    // that was submitted last before it.
    bool IsSubmitted(uint64_t sequence) const;
    bool IsSequenceComplete(uint64_t sequence);
    // IsSubmitted and IsIdle answer true for a null resource.
    bool IsSubmitted(const CResource* resource, EAccess access) const;
    bool IsIdle(const CResource* resource, EAccess access); // No caller reaches this.
    // False when the work has not been submitted, or the GPU seems lost.
    bool WaitForSequence(uint64_t sequence);

    // The next three functions write a flush sequence with FlushFlags, as long as the command
    // processor's GetFlushSize says. WriteCompletionSequence reports all work as complete, the
    // current included: for what comes behind it.
    void WriteCompletionSequence(uint8_t*& cursor, uint32_t flags);
    // Reports the work before the current as complete: for the state that precedes a draw.
    void WriteEmissionSequenceFlush(uint8_t*& cursor, uint32_t flags);
    // Stores the current sequence number where nobody reads it.
    void WriteSecondarySequence(uint8_t*& cursor, uint32_t flags);
    uint64_t GetCompletionRecordAddress() const { return completionRecord_->gpuAddress; }
    uint32_t GetCompletionRecordHandle() const { return completionRecord_->allocationHandle; }

    // The notes about surfaces that the batch writes.
    CBatchJournal& GetJournal() { return journal_; }

    // ---- References. Each setter drops the reference that the slot held.

    void SetVertexBufferBinding(uint32_t index, CResource* resource);
    void SetIndexBufferBinding(CResource* resource);
    void SetConstantBufferBinding(uint32_t index, CResource* resource);
    void SetSubmitStampedResource(ESubmitStamped slot, CResource* resource);
    // The targets of stream output: every draw counts as a write.
    void SetDrawWrittenResource(uint32_t index, CResource* resource);
    // Takes over the caller's reference and drops it when the current work is complete.
    void AddToRetireList(CResource* resource);

    // Lock and unlock the heaps of indirect state. True when that worked for every heap.
    bool MapHeaps();   // No caller reaches this.
    bool UnmapHeaps(); // No caller reaches this.

private:
    // The number of the work before the first, which counts as complete.
    static constexpr uint64_t kFirstSequence = 1;

    uint32_t EnterResource(CResource& resource, EAccess access);
    uint32_t CreateCompletionRecord();
    bool IsAtOrBefore(uint64_t sequence, uint64_t reference) const;
    void WriteSequence(uint8_t*& cursor, uint32_t flags, uint32_t offset, uint64_t sequence);
    void RetireCompleted();
    void PutRetired(CResource& resource);
    static CResource* TakeRetired(CResource*& list);
    CPrivateResource* GetHeap(ESubmitStamped slot) const;

    CContext& context_;
    const bool isDeferred_;

    // The array's storage stays from batch to batch.
    Ktl::CDynamicArray<SAllocationTableEntry, CAllocator> table_;
    uint32_t tableSize_ = 0;
    uint64_t batchSize_ = 0;
    CBatchJournal journal_;

    // The record in which the GPU reports its progress, mapped for as long as the manager lives.
    CPrivateResource* completionRecord_ = nullptr;
    std::atomic<uint64_t> currentSequence_ = kFirstSequence + 1;
    std::atomic<uint64_t> submittedSequence_ = kFirstSequence;
    // The last sequence that was submitted or lost. It is written after submittedSequence_ and read
    // before it, so that nobody takes new work for lost.
    std::atomic<uint64_t> settledSequence_ = kFirstSequence;
    std::atomic<uint64_t> completedSequence_ = kFirstSequence;

    CResource* vertexBuffers_[kVertexBufferCount] = {};
    CResource* indexBuffer_ = nullptr;
    CResource* constantBuffers_[kConstantBufferCount] = {};
    CResource* submitStamped_[4] = {};
    CResource* drawWritten_[kDrawWrittenCount] = {};
    // Resources that wait for their last use, chained through themselves, so that retiring cannot
    // fail.
    CResource* retired_ = nullptr;
};

} // namespace Dovr3D
