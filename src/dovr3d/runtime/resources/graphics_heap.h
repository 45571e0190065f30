// Small blocks of graphics memory, such as the results of queries, without an allocation for each.
#pragma once

#include <cstdint>

#include "containers/dynamic_array.h"
#include "dovr3d/runtime/resources/graphics_heap_allocator.h"
#include "dovr3d/runtime/resources/private_resource.h"

namespace Dovr3D {

class CGraphicsHeapManager;
class CPrivateResourceManager;

// A block lies in one page. It belongs to its heap: give it back with FreeBlock, before the heap
// goes.
class CGraphicsHeapBlock final : public Ktl::CObject<CAllocator> {
public:
    CPrivateResource& GetPage() const { return page_; }
    uint32_t GetOffsetInPage() const;
    uint64_t GetGpuAddress() const { return page_.gpuAddress + GetOffsetInPage(); }
    // Null while the pages are not mapped.
    uint8_t* GetCpuAddress() const {
        return page_.IsLocked() ? page_.GetCpuPointer() + GetOffsetInPage() : nullptr;
    }

    // The number of the last work that names the block. The block's user keeps it up to date.
    uint64_t lastUseSequence = 0;

private:
    friend CGraphicsHeapManager;
    CGraphicsHeapBlock(CPrivateResource& page, CGraphicsHeapAllocator::CBlockDesc& range)
        : page_(page), range_(range) {}

    CPrivateResource& page_;
    CGraphicsHeapAllocator::CBlockDesc& range_;
    CGraphicsHeapBlock* nextPending_ = nullptr;
};

// The heap owns its pages, makes them as they are needed and keeps them mapped. A block that is
// freed while the GPU may still use it waits. The heap's destructor needs none of the context's
// members.
class CGraphicsHeapManager final : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kPageSize = 4096;
    static constexpr uint32_t kMaxPageCount = 4096;

    static uint32_t Create(CPrivateResourceManager& resourceManager, EPrivateBufferKind pageKind,
        CGraphicsHeapManager*& out) {
        return CreateObject(out, resourceManager, pageKind);
    }
    CGraphicsHeapManager(CPrivateResourceManager& resourceManager, EPrivateBufferKind pageKind)
        : resourceManager_(resourceManager), pageKind_(pageKind) {}
    ~CGraphicsHeapManager() override;
    uint32_t Initialize();

    // A block is a page at most. A full heap waits for the GPU; the answer is kOutOfBatchSpace when
    // the work that it would have to wait for has not been submitted.
    uint32_t AllocateBlock(uint32_t size, uint32_t alignment, CGraphicsHeapBlock*& out);
    void FreeBlock(CGraphicsHeapBlock*& block);
    // Waits for the blocks whose last use is the oldest, and frees all that are done.
    uint32_t ReclaimOldest();

    // The index of the block's page in the batch; 0 when the batch takes no more.
    uint32_t ResolveBlock(const CGraphicsHeapBlock& block, EAccess access);

    // No caller reaches this: they serve CPublicQueryProcessor::MapResults and UnmapResults.
    bool MapPages();
    bool UnmapPages();
    uint32_t GetPageCount() const { return pages_.GetSize(); }

private:
    uint32_t AddPage();
    void FreeCompleted();
    void Destroy(CGraphicsHeapBlock* block);

    CPrivateResourceManager& resourceManager_;
    const EPrivateBufferKind pageKind_;
    CGraphicsHeapAllocator allocator_{0, kPageSize* kMaxPageCount};
    Ktl::CDynamicArray<CPrivateResource*, CAllocator> pages_;
    // Freed blocks that the GPU may still use, chained through themselves, so that freeing cannot
    // fail.
    CGraphicsHeapBlock* pending_ = nullptr;
};

inline uint32_t CGraphicsHeapBlock::GetOffsetInPage() const {
    return range_.GetAddress() % CGraphicsHeapManager::kPageSize;
}

} // namespace Dovr3D
