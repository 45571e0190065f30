// The memory of what the GPU reads by offset: kernels, and the state that commands point to.
//
// Each pool is one heap, filled from its start; freeing a block gives no room back. A full heap is
// replaced by a larger or a fresh one. All its blocks are stale then, the allocation fails with
// kHeapFull, and the caller writes its state again.
#pragma once

#include <cstdint>

#include "dovr3d/runtime/resources/indirect_state_client.h"
#include "dovr3d/runtime/resources/private_resource.h"

namespace Dovr3D {

class CContext;
class CIndirectStateMemoryManager;

// The memory of one pool. It is mapped for as long as it is in use.
class CIndirectStateHeap final : public CPrivateResource {
public:
    CIndirectStateHeap(IHostDevice& device, uint32_t byteCount)
        : CPrivateResource(device, EPrivateBufferKind::State, byteCount, 0) {}
};

// Hands out offsets of a range whose first bytes may be kept back, so that offset 0 means "none".
class CIndirectStateLinearAllocator {
public:
    static constexpr uint32_t kUnusedStart = 64;

    explicit CIndirectStateLinearAllocator(uint32_t size = 0, bool keepsStart = true)
        : size_(size), start_(keepsStart ? kUnusedStart : 0), next_(start_) {}

    // The size of the whole range.
    uint32_t GetSize() const { return size_; }
    void SetSize(uint32_t size) { size_ = size; }
    uint32_t GetUsedSize() const { return next_ - start_; }
    void Reset() { next_ = start_; }
    // False, with nothing taken, when the piece doesn't fit. Any alignment will do.
    bool Allocate(uint32_t size, uint32_t alignment, uint32_t& offset);

private:
    uint32_t size_;
    uint32_t start_;
    uint32_t next_;
};

// A block of a pool. It belongs to the memory manager: give it back with Free.
class CIndirectState final : public Ktl::CObject<CAllocator> {
public:
    // True once the pool was renewed or invalidated: the contents are gone.
    bool IsStale() const;
    // Counts from the start of the heap; never 0.
    uint32_t GetHeapOffset() const { return offset_; }
    uint32_t GetSize() const { return size_; }
    EStatePool GetPool() const { return pool_; }

    // Null when the block is stale and when the pool has no mapped heap.
    uint8_t* GetCpuAddress() const;

    // Takes the next bytes of the block and answers the processor's address of them. Null also when
    // they don't fit.
    uint8_t* AllocateAligned(uint32_t size, uint32_t alignment);
    uint8_t* Allocate(uint32_t size) { return AllocateAligned(size, 1); } // No caller reaches this.
    // Gives back the last bytes that were taken; Reset gives back all.
    // No caller reaches this, nor the next function.
    void Release(uint32_t size) { used_ -= size < used_ ? size : used_; }
    void Reset() { used_ = 0; }

private:
    friend CIndirectStateMemoryManager;
    explicit CIndirectState(CIndirectStateMemoryManager& manager) : manager_(manager) {}

    CIndirectStateMemoryManager& manager_;
    EStatePool pool_ = EStatePool::Instructions;
    uint32_t offset_ = 0;
    uint32_t size_ = 0;
    uint32_t alignment_ = 0;
    uint32_t used_ = 0;
    // The pool's generation when the block was taken; 0 while the block is spare.
    uint64_t generation_ = 0;
    CIndirectState* nextMade_ = nullptr;
    CIndirectState* nextSpare_ = nullptr;
};

class CIndirectStateMemoryManager final : public Ktl::CObject<CAllocator> {
public:
    // Binds the heaps at the client before it returns. The client outlives the manager.
    static uint32_t Create(
        CContext& context, IIndirectStateClient& client, CIndirectStateMemoryManager*& out);
    CIndirectStateMemoryManager(CContext& context, IIndirectStateClient& client);
    ~CIndirectStateMemoryManager() override;
    uint32_t Initialize();

    // `out` is null on failure. kHeapFull: the heap was replaced, and the caller begins again.
    // kOutOfBatchSpace: the pool lives in the batch and is full.
    uint32_t Allocate(EStatePool pool, uint32_t size, uint32_t alignment, CIndirectState*& out);
    // Replaces the block by one of the same size and alignment; on failure the old one stays.
    // No caller reaches this.
    uint32_t Renew(CIndirectState*& block);
    void Free(CIndirectState*& block);

    // Hands the heaps to the client once more.
    uint32_t BindHeaps();
    // All blocks become stale, and each heap is replaced when it is next needed.
    void ResetPools();
    // The pool's blocks become stale. One that lives in the batch is empty again.
    void InvalidatePool(EStatePool pool);

    // The pool's heap. Null for a pool that lives in the batch.
    CIndirectStateHeap* GetHeap(EStatePool pool) const { return GetPool(pool).heap; }
    // A number that changes whenever the pool's blocks become stale; never 0.
    uint64_t GetGeneration(EStatePool pool) const { return GetPool(pool).generation; }

private:
    struct SPool {
        CIndirectStateHeap* heap = nullptr;
        CIndirectStateLinearAllocator allocator;
        uint64_t generation = 1;
        uint32_t growthStep = 0;
        uint32_t maximumSize = 0;
    };

    SPool& GetPool(EStatePool pool) { return pools_[static_cast<uint32_t>(pool)]; }
    const SPool& GetPool(EStatePool pool) const { return pools_[static_cast<uint32_t>(pool)]; }
    static bool IsLost(const SPool& pool) { return pool.heap && !pool.heap->IsLocked(); }
    uint32_t CreateHeap(uint32_t size, CIndirectStateHeap*& out);
    uint32_t RenewPool(EStatePool pool, uint64_t neededSize);
    uint32_t DiscardHeap(SPool& pool);
    uint32_t GrowHeap(SPool& pool, uint32_t size);
    void RegisterHeaps();
    CIndirectState* TakeBlock();

    CContext& context_;
    IIndirectStateClient& client_;
    SPool pools_[kStatePoolCount];
    CIndirectState* made_ = nullptr;
    CIndirectState* spare_ = nullptr;
};

inline bool CIndirectState::IsStale() const {
    return generation_ != manager_.GetGeneration(pool_);
}

} // namespace Dovr3D
