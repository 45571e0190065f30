/*
 * Keeps a descriptor for each stretch of an address range, free or in use, and links them in rings
 * whose heads are members of the allocator. Allocate searches the free lists and lets Carve cut
 * the piece out; Free goes straight to JoinAndList, which merges the block with free neighbours
 * and files it by size. Descriptors left over from merging become spares, which AddFreeBlock uses
 * before it asks for memory.
 */
#include "dovr3d/runtime/resources/graphics_heap_allocator.h"

#include <algorithm>
#include <bit>

#include "containers/linear_allocator.h"

namespace Dovr3D {

namespace {

// The size classes: up to 64 bytes, up to 128, and so on; the last class has all that are larger.
uint32_t GetClassOf(uint32_t size, uint32_t classCount) {
    // Sizes 129 to 256 give class 2, and with seven classes 2049 and up give 6. Size 0 would wrap
    // round, so callers pass at least 1.
    return std::min<uint32_t>(std::bit_width((size - 1) / 64), classCount - 1);
}

uint64_t FindStart(uint64_t address, uint32_t size, uint32_t alignment, uint32_t boundary) {
    const uint64_t start = address + Ktl::GetPadding(address, alignment);
    // At address 190 with size 100, alignment 64 and boundary 256, the start is 192 and the last
    // byte 291, past 256, so the block begins at 256 instead.
    if (boundary && start / boundary != (start + size - 1) / boundary)
        return address + Ktl::GetPadding(address, boundary);
    return start;
}

} // namespace

CGraphicsHeapAllocator::~CGraphicsHeapAllocator() {
    for (CBlockDesc* block = blocks_.byAddress_.next; block != &blocks_;)
        delete std::exchange(block, block->byAddress_.next);
    for (CBlockDesc* block = spares_.byUse_.next; block != &spares_;)
        delete std::exchange(block, block->byUse_.next);
}

void CGraphicsHeapAllocator::LinkBefore(Ring ring, CBlockDesc& position, CBlockDesc& block) {
    block.*ring = {(position.*ring).previous, &position};
    ((position.*ring).previous->*ring).next = &block;
    (position.*ring).previous = &block;
}

void CGraphicsHeapAllocator::Unlink(Ring ring, CBlockDesc& block) {
    // The links are copied before they change. The block ends up pointing to itself, so unlinking
    // one that is in no ring does no harm; Discard and AddFreeBlock count on that.
    const auto [previous, next] = block.*ring;
    (previous->*ring).next = next;
    (next->*ring).previous = previous;
    block.*ring = {&block, &block};
}

uint32_t CGraphicsHeapAllocator::Allocate(
    uint32_t size, uint32_t alignment, uint32_t boundary, CBlockDesc*& out) {
    out = nullptr;
    const uint64_t roundedSize = uint64_t{size} + Ktl::GetPadding(size, alignment);
    if (!size)
        return kInvalidRequest;
    if (roundedSize > rangeSize_)
        return kHeapFull;
    size = static_cast<uint32_t>(roundedSize);

    // Lower classes hold only blocks that are too small. Within a class a block may still lose too
    // much to padding, so each is tested.
    for (uint32_t sizeClass = GetClassOf(size, kClassCount); sizeClass < kClassCount; ++sizeClass) {
        CBlockDesc& list = freeLists_[sizeClass];
        for (CBlockDesc* block = list.byUse_.next; block != &list; block = block->byUse_.next) {
            const uint64_t start = FindStart(block->address_, size, alignment, boundary);
            if (start + size > block->address_ + block->size_)
                continue;
            const uint32_t result = Carve(*block, start, size);
            out = Succeeded(result) ? block : nullptr;
            return result;
        }
    }
    return kHeapFull;
}

// What lies before and behind the piece stays free.
uint32_t CGraphicsHeapAllocator::Carve(CBlockDesc& block, uint64_t start, uint32_t size) {
    Unlink(&CBlockDesc::byUse_, block);
    // Must be cleared before the leftovers are added, or JoinAndList would merge them straight
    // back into this block.
    block.isFree_ = false;

    // A block of 1000 bytes at 100, with start 128 and size 256, leaves 28 bytes in front and 716
    // at 384.
    const auto leadingSize = static_cast<uint32_t>(start - block.address_);
    uint32_t result = AddFreeBlock(block, block.address_, leadingSize);
    if (Succeeded(result)) {
        block.address_ = start;
        block.size_ -= leadingSize;
        result = AddFreeBlock(*block.byAddress_.next, start + size, block.size_ - size);
    }
    if (!Succeeded(result)) {
        // If the second leftover fails, the first is already listed; joining takes it back in, and
        // the block is whole again.
        JoinAndList(block);
        return result;
    }
    block.size_ = size;
    usedSize_ += size;
    return kSuccess;
}

uint32_t CGraphicsHeapAllocator::AddFreeBlock(CBlockDesc& before, uint64_t address, uint32_t size) {
    if (!size)
        return kSuccess;
    CBlockDesc* block = spareCount_ ? spares_.byUse_.next : new CBlockDesc;
    if (!block)
        return kOutOfMemory;
    spareCount_ -= spareCount_ > 0;
    Unlink(&CBlockDesc::byUse_, *block);
    block->address_ = address;
    block->size_ = size;
    LinkBefore(&CBlockDesc::byAddress_, before, *block);
    JoinAndList(*block);
    return kSuccess;
}

void CGraphicsHeapAllocator::Free(CBlockDesc& block) {
    // Comes first, since joining adds the neighbours' sizes to this block's.
    usedSize_ -= block.size_;
    JoinAndList(block);
}

void CGraphicsHeapAllocator::JoinAndList(CBlockDesc& block) {
    // The ring's head is never marked free, so merging stops at both ends of the range.
    for (CBlockDesc* neighbour : {block.byAddress_.previous, block.byAddress_.next}) {
        if (!neighbour->isFree_)
            continue;
        block.address_ = std::min(block.address_, neighbour->address_);
        block.size_ += neighbour->size_;
        Discard(*neighbour);
    }
    block.isFree_ = true;
    CBlockDesc& list = freeLists_[GetClassOf(block.size_, kClassCount)];
    CBlockDesc* position = list.byUse_.next;
    while (position != &list && position->size_ < block.size_)
        position = position->byUse_.next;
    LinkBefore(&CBlockDesc::byUse_, *position, block);
}

void CGraphicsHeapAllocator::Discard(CBlockDesc& block) {
    Unlink(&CBlockDesc::byAddress_, block);
    Unlink(&CBlockDesc::byUse_, block);
    if (spareCount_ == kMaxSpareCount) {
        delete &block;
        return;
    }
    LinkBefore(&CBlockDesc::byUse_, spares_, block);
    ++spareCount_;
}

uint32_t CGraphicsHeapAllocator::Grow(uint32_t size) {
    if (size > UINT32_MAX - rangeSize_)
        return kInvalidRequest;
    // With blocks_ as the position the new room goes to the end of the ring, where it merges with
    // a free last block.
    const uint32_t result = AddFreeBlock(blocks_, base_ + rangeSize_, size);
    if (Succeeded(result))
        rangeSize_ += size;
    return result;
}

// Discarding a block leaves a spare one, so AddFreeBlock needs no memory.
void CGraphicsHeapAllocator::Reset() {
    while (blocks_.byAddress_.next != &blocks_)
        Discard(*blocks_.byAddress_.next);
    usedSize_ = 0;
    AddFreeBlock(blocks_, base_, rangeSize_);
}

} // namespace Dovr3D
