/*
 * Serves small requests from pools of equal blocks and large ones from the heap. Initialize sorts
 * the given sizes, merges close ones and fills a table from request size to pool. AllocateBlock
 * and FreeBlock both go through this table, so it must not change while blocks are alive. A small
 * header before each block keeps the requested size, which is all that FreeBlock needs to find the
 * way back. Heap blocks hang in a doubly linked list, so each can be freed alone and the
 * destructor finds the rest.
 */
#include "dovr3d/compiler/lir/lir_pool.h"

#include <algorithm>

#include "services/program_allocator.h"

namespace Dovr3D {

namespace {

// This header stands in the four bytes before each block and tells where the block goes back to.
struct SBlockHeader {
    uint16_t size;
    uint16_t marker;
};
static_assert(sizeof(SBlockHeader) == 4);

constexpr uint16_t kPoolMarker = 0xABCD;
// Stands in the size field of heap blocks. It is larger than `kLargestPoolBlock`, so one
// comparison in FreeBlock tells the two kinds apart.
constexpr uint16_t kHeapBlock = 0xFFFF;

constexpr uint32_t AlignUp(uint32_t size) {
    constexpr uint32_t kMask = CMultiPoolAllocator::kBlockAlignment - 1;
    return (size + kMask) & ~kMask;
}

SBlockHeader& HeaderOf(void* block) {
    return static_cast<SBlockHeader*>(block)[-1];
}

// Whether a size may share the pool that `first` opened: small sizes never do, larger ones when the
// waste stays small.
constexpr bool SharesPool(uint32_t first, uint32_t size) {
    // `first` stays the size that opened the pool, so the waste cannot creep up. Of the sizes 300,
    // 308 and 316, the first two share a pool and 316 opens the next.
    return (size > 256 && size <= first + 8) || (size > 64 && size <= first + 4);
}

constexpr uint32_t kLIRSizes[] = {16, 24, 36, 48, 64, 80, 100, 120, 150, 190, 240, 300, 320, 344,
    368, 392, 420, 448, 496, 560, 640, 768, 1024};

} // namespace

struct CMultiPoolAllocator::SChunk {
    SChunk* next;
};

struct CMultiPoolAllocator::SFreeBlock {
    SFreeBlock* next;
};

// This record stands before a block from the heap. Its last four bytes are the block's
// SBlockHeader.
struct CMultiPoolAllocator::SHeapBlock {
    SHeapBlock* next;
    SHeapBlock* previous;
    uint8_t header[kBlockAlignment];
};

CLIRPool::CLIRPool() : CMultiPoolAllocator(kLIRSizes) {}

void CMultiPoolAllocator::Initialize(std::span<const uint32_t> sizes) {
    std::array<uint32_t, 2 * kMostPools> sorted{};
    const size_t count = std::min(sizes.size(), sorted.size());
    std::copy_n(sizes.begin(), count, sorted.begin());
    // Merging compares a size only with the newest pool, and the table below needs rising block
    // sizes. Both depend on this order.
    std::sort(sorted.begin(), sorted.begin() + count);

    uint32_t first = 0;
    for (size_t i = 0; i < count; ++i) {
        const uint32_t size = std::min(sorted[i], kLargestPoolBlock);
        // Once all pools are taken, the remaining sizes raise the block size of the last one.
        if (poolCount_ && (size == first || SharesPool(first, size) || poolCount_ == kMostPools)) {
            pools_[poolCount_ - 1].blockSize = size;
            continue;
        }
        first = size;
        pools_[poolCount_++].blockSize = size;
    }
    if (!poolCount_)
        return;
    // Whatever the profile says, the last pool serves the largest blocks.
    pools_[poolCount_ - 1].blockSize = kLargestPoolBlock;

    uint32_t pool = 0;
    // Block sizes rise strictly from pool to pool, so one step is enough for each size. With pools
    // of 16 and 24, sizes 0 to 16 lead to pool 0 and 17 to 24 to pool 1.
    for (uint32_t size = 0; size <= kLargestPoolBlock; ++size) {
        if (size > pools_[pool].blockSize)
            ++pool;
        poolOfSize_[size] = static_cast<uint8_t>(pool);
    }
    // The stride includes the header of the following block and keeps blocks aligned: 24 + 4 bytes
    // become 32.
    for (uint32_t i = 0; i < poolCount_; ++i)
        pools_[i].stride = AlignUp(pools_[i].blockSize + sizeof(SBlockHeader));
}

CMultiPoolAllocator::~CMultiPoolAllocator() {
    for (SPool& pool : pools_) {
        while (SChunk* chunk = pool.chunks) {
            // The link lies inside the chunk, so it must be read before the chunk is freed.
            pool.chunks = chunk->next;
            FreeMemory(chunk);
        }
    }
    while (SHeapBlock* block = heapBlocks_) {
        heapBlocks_ = block->next;
        FreeMemory(block);
    }
}

bool CMultiPoolAllocator::AddChunk(SPool& pool) noexcept {
    // The heap aligns chunks; the first block's header lies behind the link, at the end of its 16
    // bytes.
    auto* memory = static_cast<uint8_t*>(
        AllocateMemory(0, kBlockAlignment + uint64_t{kBlocksPerChunk} * pool.stride));
    if (!memory)
        return false;
    pool.chunks = ::new (memory) SChunk{pool.chunks};
    pool.unused = memory + kBlockAlignment;
    pool.unusedCount = kBlocksPerChunk;
    return true;
}

void* CMultiPoolAllocator::AllocateBlock(uint64_t size) noexcept {
    if (!IsInitialized())
        return nullptr;
    if (size > kLargestPoolBlock)
        return AllocateFromHeap(size);

    SPool& pool = pools_[poolOfSize_[size]];
    void* block;
    if (pool.freed) {
        block = pool.freed;
        pool.freed = pool.freed->next;
    } else {
        if (!pool.unusedCount && !AddChunk(pool))
            return nullptr;
        block = pool.unused;
        pool.unused += pool.stride;
        --pool.unusedCount;
    }
    // The header is written anew on each allocation, since a reused block may now serve another
    // size of the same pool.
    HeaderOf(block) = {static_cast<uint16_t>(size), kPoolMarker};
    return block;
}

void CMultiPoolAllocator::FreeBlock(void* block) noexcept {
    if (!block)
        return;
    const uint16_t size = HeaderOf(block).size;
    if (size > kLargestPoolBlock)
        return FreeToHeap(block);
    SPool& pool = pools_[poolOfSize_[size]];
    // The link to the next free block is stored in the block itself and overwrites its beginning.
    // The header before it stays intact.
    pool.freed = ::new (block) SFreeBlock{pool.freed};
}

void* CMultiPoolAllocator::AllocateFromHeap(uint64_t size) noexcept {
    void* memory = AllocateMemory(0, sizeof(SHeapBlock) + size);
    if (!memory)
        return nullptr;
    auto* heapBlock = ::new (memory) SHeapBlock{heapBlocks_, nullptr, {}};
    if (heapBlocks_)
        heapBlocks_->previous = heapBlock;
    heapBlocks_ = heapBlock;
    void* block = heapBlock + 1;
    HeaderOf(block) = {kHeapBlock, 0};
    return block;
}

void CMultiPoolAllocator::FreeToHeap(void* block) noexcept {
    SHeapBlock* heapBlock = static_cast<SHeapBlock*>(block) - 1;
    // A block without a predecessor is the head of the list, so `heapBlocks_` itself must move on.
    if (heapBlock->next)
        heapBlock->next->previous = heapBlock->previous;
    (heapBlock->previous ? heapBlock->previous->next : heapBlocks_) = heapBlock->next;
    FreeMemory(heapBlock);
}

} // namespace Dovr3D
