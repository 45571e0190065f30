/*
 * Deals out small blocks from pages of 4096 bytes, which are made on demand and kept until the
 * heap goes. The allocator hands out addresses in one range that spans all possible pages; an
 * address divided by the page size gives the page, and the remainder the offset. A freed block
 * that the GPU may still use waits in a chain, and AllocateBlock draws on that chain when the
 * range is full.
 */
#include "dovr3d/runtime/resources/graphics_heap.h"

#include <algorithm>

#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/resources/resource_manager.h"

namespace Dovr3D {

CGraphicsHeapManager::~CGraphicsHeapManager() {
    // The head moves on before the block is deleted, because the link lies in the block itself.
    while (pending_)
        Destroy(std::exchange(pending_, pending_->nextPending_));
    for (CPrivateResource*& page : pages_)
        SafeRelease(page);
}

uint32_t CGraphicsHeapManager::Initialize() {
    const uint32_t result = allocator_.Initialize();
    return Succeeded(result) ? AddPage() : result;
}

uint32_t CGraphicsHeapManager::AddPage() {
    CPrivateResource* page;
    uint32_t result = CPrivateResource::Create(
        resourceManager_.GetContext().GetOwner(), pageKind_, kPageSize, 0, page);
    // A page that cannot be mapped means a full heap if there are others, and a lack of memory if
    // it is the first.
    if (Succeeded(result) && !page->Lock(LockFlags::kWriteAtOnce))
        result = pages_.GetSize() ? kHeapFull : kOutOfTransientMemory;
    if (Succeeded(result) && !pages_.Append(page))
        result = kOutOfMemory;
    if (!Succeeded(result))
        SafeRelease(page);
    return result;
}

uint32_t CGraphicsHeapManager::AllocateBlock(
    uint32_t size, uint32_t alignment, CGraphicsHeapBlock*& out) {
    out = nullptr;
    if (size > kPageSize || alignment > kPageSize)
        return kInvalidRequest;

    CGraphicsHeapAllocator::CBlockDesc* range;
    uint32_t result = allocator_.Allocate(size, alignment, kPageSize, range);
    // Each round frees at least one block.
    while ((result & kHeapFull) && pending_) {
        result = ReclaimOldest();
        if (Succeeded(result))
            result = allocator_.Allocate(size, alignment, kPageSize, range);
    }
    if (!Succeeded(result))
        return result;

    // Address 9216 lies in page 2 at offset 1024. If only page 0 exists, the loop adds two pages.
    const auto pageIndex = static_cast<uint32_t>(range->GetAddress() / kPageSize);
    while (Succeeded(result) && pageIndex >= pages_.GetSize())
        result = AddPage();
    if (Succeeded(result))
        out = new CGraphicsHeapBlock(*pages_.GetElement(pageIndex), *range);
    if (out)
        return kSuccess;
    // Without a block nothing else would return the range. Pages added on the way stay for later
    // calls.
    allocator_.Free(*range);
    return Succeeded(result) ? kOutOfMemory : result;
}

void CGraphicsHeapManager::FreeBlock(CGraphicsHeapBlock*& block) {
    if (!block)
        return;
    if (resourceManager_.IsSubmitted(block->lastUseSequence) &&
        resourceManager_.IsSequenceComplete(block->lastUseSequence))
        Destroy(block);
    else
        block->nextPending_ = std::exchange(pending_, block);
    block = nullptr;
}

uint32_t CGraphicsHeapManager::ReclaimOldest() {
    if (!pending_)
        return kSuccess;
    // If blocks wait for 7, 5 and 9, this waits for 5 only; the others are freed too if they
    // happen to be done.
    uint64_t oldest = pending_->lastUseSequence;
    for (const CGraphicsHeapBlock* block = pending_; block; block = block->nextPending_)
        oldest = std::min(oldest, block->lastUseSequence);
    // Waiting for work that was never submitted would not end, so the caller has to submit it
    // first.
    if (!resourceManager_.IsSubmitted(oldest))
        return kOutOfBatchSpace;
    if (!resourceManager_.WaitForSequence(oldest))
        return kInvalidRequest;
    FreeCompleted();
    return kSuccess;
}

void CGraphicsHeapManager::FreeCompleted() {
    // The chain is detached first, because FreeBlock puts blocks that are still in use back on
    // `pending_`. The next link is read before the call, which overwrites it or deletes the block.
    for (CGraphicsHeapBlock* next = std::exchange(pending_, nullptr); next;) {
        CGraphicsHeapBlock* block = std::exchange(next, next->nextPending_);
        FreeBlock(block);
    }
}

void CGraphicsHeapManager::Destroy(CGraphicsHeapBlock* block) {
    allocator_.Free(block->range_);
    delete block;
}

uint32_t CGraphicsHeapManager::ResolveBlock(const CGraphicsHeapBlock& block, EAccess access) {
    return resourceManager_.ResolveResource(block.GetPage(), access);
}

bool CGraphicsHeapManager::MapPages() {
    bool areMapped = true;
    // Goes on after a failure, so the remaining pages are still mapped.
    for (CPrivateResource* page : pages_)
        areMapped &= page->Lock(LockFlags::kWriteAtOnce) != nullptr;
    return areMapped;
}

bool CGraphicsHeapManager::UnmapPages() {
    bool areUnmapped = true;
    for (CPrivateResource* page : pages_)
        areUnmapped &= page->Unlock();
    return areUnmapped;
}

} // namespace Dovr3D
