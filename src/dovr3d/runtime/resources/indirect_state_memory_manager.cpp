/*
 * Hands out blocks of state pools as offsets into mapped heaps. A block holds its pool, its offset
 * and the pool's generation, and GetCpuAddress works out the pointer from the present heap each
 * time. When a request does not fit or the heap has lost its mapping, RenewPool gets a larger or
 * emptied heap, binds it at the client and raises the generation, and the caller has to write its
 * state anew. Block records are reused through a list of spares and deleted with the manager.
 */
#include "dovr3d/runtime/resources/indirect_state_memory_manager.h"

#include <algorithm>
#include <cstring>

#include "containers/linear_allocator.h"
#include "dovr3d/runtime/context/command_transport.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"

namespace Dovr3D {

namespace {

constexpr uint32_t kUnusedStart = CIndirectStateLinearAllocator::kUnusedStart;

// The size limits of a pool's heap, which begins with the size of one step.
struct SPoolRule {
    EStatePool pool;
    ESubmitStamped stampedAs;
    uint32_t growthStep;
    uint32_t maximumSize;
};
constexpr SPoolRule kPools[kStatePoolCount] = {
    {EStatePool::Instructions, ESubmitStamped::InstructionHeap, 512 << 10, 8 << 20},
    {EStatePool::Surfaces, ESubmitStamped::SurfaceHeap, 128 << 10, 4 << 20},
    {EStatePool::Dynamic, ESubmitStamped::DynamicHeap, 128 << 10, 4 << 20},
};

// The heap stays locked. Its first 64 bytes, which the pool's allocator never hands out, are
// zeroed so that a read at offset 0 finds zeros.
bool MapAndClearStart(CIndirectStateHeap& heap, uint32_t lockFlags) {
    uint8_t* memory = heap.Lock(lockFlags);
    if (memory)
        std::memset(memory, 0, kUnusedStart);
    return memory;
}

} // namespace

bool CIndirectStateLinearAllocator::Allocate(uint32_t size, uint32_t alignment, uint32_t& offset) {
    // Worked out in 64 bits so that the sum cannot wrap. With next_ at 100, alignment 64 and size
    // 32, the offset is 128 and next_ becomes 160.
    const uint64_t start = uint64_t{next_} + Ktl::GetPadding(next_, alignment);
    if (start + size > size_)
        return false;
    offset = static_cast<uint32_t>(start);
    next_ = offset + size;
    return true;
}

uint8_t* CIndirectState::GetCpuAddress() const {
    const CIndirectStateHeap* heap = manager_.GetHeap(pool_);
    return heap && heap->IsLocked() && !IsStale() ? heap->GetCpuPointer() + offset_ : nullptr;
}

uint8_t* CIndirectState::AllocateAligned(uint32_t size, uint32_t alignment) {
    uint8_t* address = GetCpuAddress();
    // The padding counts from the start of the heap, not of the block: at offset 96 with nothing
    // used, alignment 64 skips 32 bytes and lands on 128.
    const uint64_t start = uint64_t{used_} + Ktl::GetPadding(offset_ + used_, alignment);
    if (!address || start + size > size_)
        return nullptr;
    used_ = static_cast<uint32_t>(start) + size;
    return address + start;
}

uint32_t CIndirectStateMemoryManager::Create(
    CContext& context, IIndirectStateClient& client, CIndirectStateMemoryManager*& out) {
    return CreateObject(out, context, client);
}

CIndirectStateMemoryManager::CIndirectStateMemoryManager(
    CContext& context, IIndirectStateClient& client)
    : context_(context), client_(client) {}

CIndirectStateMemoryManager::~CIndirectStateMemoryManager() {
    // Deletes the blocks that callers still hold as well as the spare ones, as made_ links both.
    while (made_)
        delete std::exchange(made_, made_->nextMade_);
    for (const SPoolRule& rule : kPools) {
        context_.GetResourceManager()->SetSubmitStampedResource(rule.stampedAs, nullptr);
        SafeRelease(GetPool(rule.pool).heap);
    }
}

uint32_t CIndirectStateMemoryManager::Initialize() {
    for (const SPoolRule& rule : kPools) {
        SPool& pool = GetPool(rule.pool);
        const bool isOfSurfaces = rule.pool == EStatePool::Surfaces;
        // This pool lives in the batch and gets only a size; growthStep and maximumSize stay 0,
        // and RenewPool reads them only where there is a heap.
        if (isOfSurfaces && context_.UsesRelocations()) {
            pool.allocator.SetSize(CPrivateCommandTransport::kFirstStateAreaSize);
            continue;
        }
        const uint32_t limit = isOfSurfaces ? client_.GetIndirectStatePoolLimit() : UINT32_MAX;
        pool.growthStep = std::min(rule.growthStep, limit);
        pool.maximumSize = std::min(rule.maximumSize, limit);
        pool.allocator.SetSize(pool.growthStep);
        const uint32_t result = CreateHeap(pool.growthStep, pool.heap);
        if (!Succeeded(result))
            return result;
    }
    RegisterHeaps();
    return BindHeaps();
}

uint32_t CIndirectStateMemoryManager::CreateHeap(uint32_t size, CIndirectStateHeap*& out) {
    const uint32_t result = CreateObject(out, context_.GetOwner(), size);
    if (!Succeeded(result) || MapAndClearStart(*out, LockFlags::kWriteAtOnce))
        return result;
    SafeRelease(out);
    return kInvalidRequest;
}

void CIndirectStateMemoryManager::RegisterHeaps() {
    for (const SPoolRule& rule : kPools)
        context_.GetResourceManager()->SetSubmitStampedResource(rule.stampedAs, GetHeap(rule.pool));
}

uint32_t CIndirectStateMemoryManager::BindHeaps() {
    for (const SPoolRule& rule : kPools) {
        CIndirectStateHeap* heap = GetHeap(rule.pool);
        const uint32_t result = heap ? client_.BindIndirectStateHeap(rule.pool, *heap) : kSuccess;
        if (!Succeeded(result))
            return result;
    }
    return kSuccess;
}

uint32_t CIndirectStateMemoryManager::Allocate(
    EStatePool poolName, uint32_t size, uint32_t alignment, CIndirectState*& out) {
    out = nullptr;
    SPool& pool = GetPool(poolName);
    if (!size || !alignment)
        return kInvalidRequest;

    uint32_t offset = 0;
    if (IsLost(pool) || !pool.allocator.Allocate(size, alignment, offset)) [[unlikely]] {
        // What the request would take in an empty heap: with alignment 256 and size 1000, the
        // start moves from 64 to 256 and the need is 1256.
        const uint32_t firstOffset = kUnusedStart + Ktl::GetPadding(kUnusedStart, alignment);
        return RenewPool(poolName, uint64_t{firstOffset} + size);
    }
    out = TakeBlock();
    // The bytes at the offset are already taken and come back only when the allocator is reset.
    if (!out)
        return kOutOfMemory;
    out->pool_ = poolName;
    out->offset_ = offset;
    out->size_ = size;
    out->alignment_ = alignment;
    out->used_ = 0;
    out->generation_ = pool.generation;
    return kSuccess;
}

CIndirectState* CIndirectStateMemoryManager::TakeBlock() {
    if (spare_)
        return std::exchange(spare_, spare_->nextSpare_);
    auto* block = new CIndirectState(*this);
    if (block)
        block->nextMade_ = std::exchange(made_, block);
    return block;
}

uint32_t CIndirectStateMemoryManager::Renew(CIndirectState*& block) {
    CIndirectState* fresh;
    const uint32_t result = Allocate(block->pool_, block->size_, block->alignment_, fresh);
    if (Succeeded(result)) {
        Free(block);
        block = fresh;
    }
    return result;
}

void CIndirectStateMemoryManager::Free(CIndirectState*& block) {
    if (!block)
        return;
    // Pool generations start at 1 and only rise, so 0 makes the block stale at once.
    block->generation_ = 0;
    block->nextSpare_ = std::exchange(spare_, block);
    block = nullptr;
}

// Never succeeds: the caller's other blocks of the pool are gone too.
uint32_t CIndirectStateMemoryManager::RenewPool(EStatePool poolName, uint64_t neededSize) {
    SPool& pool = GetPool(poolName);
    uint32_t result = kOutOfBatchSpace;
    if (pool.heap) {
        // Refused before anything changes, so the pool's blocks stay valid.
        if (neededSize > pool.maximumSize)
            return kInvalidRequest;
        const uint32_t size = pool.allocator.GetSize();
        // The need is rounded up to whole steps and added to the present size: 1256 bytes in a
        // dynamic pool of 128 KiB give 256 KiB.
        const uint64_t step = neededSize + Ktl::GetPadding(neededSize, pool.growthStep);
        const auto grownSize =
            static_cast<uint32_t>(std::min<uint64_t>(size + step, pool.maximumSize));
        // A lost heap is mapped again at its old size even if the request needs more; the next
        // attempt then finds it mapped and grows it.
        bool startsAfresh = grownSize == size || IsLost(pool);
        if (!startsAfresh) {
            result = GrowHeap(pool, grownSize);
            // A heap that cannot grow is emptied and used again, which costs no more memory.
            startsAfresh = !Succeeded(result) && neededSize <= size;
        }
        if (startsAfresh)
            result = DiscardHeap(pool);
        if (!Succeeded(result))
            return result | kHeapFull;
        pool.allocator.Reset();
        result = WithFailure(MergeResult(result, BindHeaps()), kHeapFull);
    }
    // The pool's blocks become stale here. A pool in the batch comes straight to this point;
    // InvalidatePool is what empties it.
    ++pool.generation;
    client_.MarkPoolStateDirty(poolName);
    client_.RequestStateCacheFlush();
    return result;
}

uint32_t CIndirectStateMemoryManager::DiscardHeap(SPool& pool) {
    if (MapAndClearStart(*pool.heap, LockFlags::kWriteFresh))
        return kSuccess | kHeapReplaced;
    // The failed lock leaves the heap unlocked, so the next request sees it as lost and tries
    // again.
    client_.OnIndirectStateMemoryReset();
    return kInvalidRequest;
}

uint32_t CIndirectStateMemoryManager::GrowHeap(SPool& pool, uint32_t size) {
    CIndirectStateHeap* grown;
    // Made before the old heap is touched, so a failure leaves the pool as it was. Resetting the
    // fill position and binding the new heap are left to RenewPool.
    const uint32_t result = CreateHeap(size, grown);
    if (!Succeeded(result))
        return result;
    pool.heap->Unlock();
    context_.GetResourceManager()->AddToRetireList(std::exchange(pool.heap, grown));
    pool.allocator.SetSize(size);
    RegisterHeaps();
    return kSuccess;
}

// The GPU may still read what stands in the heaps: none is filled again before it has fresh memory.
void CIndirectStateMemoryManager::ResetPools() {
    for (SPool& pool : pools_) {
        // An unlocked heap counts as lost, which sends the next Allocate through RenewPool to
        // DiscardHeap.
        if (pool.heap)
            pool.heap->Unlock();
        ++pool.generation;
    }
}

void CIndirectStateMemoryManager::InvalidatePool(EStatePool poolName) {
    SPool& pool = GetPool(poolName);
    ++pool.generation;
    // A heap keeps its fill position, so new blocks go behind the old contents rather than over
    // them.
    if (!pool.heap)
        pool.allocator.Reset();
}

} // namespace Dovr3D
