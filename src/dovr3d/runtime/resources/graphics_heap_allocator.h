// Shares out a range of addresses in blocks. It never touches the memory behind the addresses.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/base/result.h"

namespace Dovr3D {

// Free blocks are kept in classes by size, each in rising order, so a request takes the smallest
// that fits. Free neighbours are joined at once.
class CGraphicsHeapAllocator final : public Ktl::CObject<CAllocator> {
public:
    // Describes a block, and belongs to the allocator.
    class CBlockDesc final : public Ktl::CObject<CAllocator> {
    public:
        uint64_t GetAddress() const { return address_; }
        uint32_t GetSize() const { return size_; }

    private:
        friend CGraphicsHeapAllocator;
        struct SLinks {
            CBlockDesc* previous;
            CBlockDesc* next;
        };

        uint64_t address_ = 0;
        uint32_t size_ = 0;
        bool isFree_ = false;
        // The block's neighbours in two rings: all blocks by address, and the free or spare ones.
        SLinks byAddress_{this, this};
        SLinks byUse_{this, this};
    };

    // No caller reaches this.
    static uint32_t Create(uint64_t base, uint32_t size, CGraphicsHeapAllocator*& out) {
        return CreateObject(out, base, size);
    }
    CGraphicsHeapAllocator(uint64_t base, uint32_t size) : base_(base), rangeSize_(size) {}
    ~CGraphicsHeapAllocator() override;
    uint32_t Initialize() { return AddFreeBlock(blocks_, base_, rangeSize_); }

    // The size is rounded up to the alignment. The block crosses no multiple of `boundary`, or
    // begins at one; 0 means no boundary. kHeapFull when nothing fits.
    uint32_t Allocate(uint32_t size, uint32_t alignment, uint32_t boundary, CBlockDesc*& out);
    void Free(CBlockDesc& block);
    // Adds room at the end of the range.
    uint32_t Grow(uint32_t size); // No caller reaches this.
    // Empties the range: all its blocks are gone.
    void Reset(); // No caller reaches this.

    uint32_t GetUsedSize() const { return usedSize_; }

private:
    using Ring = CBlockDesc::SLinks CBlockDesc::*;
    static constexpr uint32_t kClassCount = 7;
    static constexpr uint32_t kMaxSpareCount = 33;

    static void LinkBefore(Ring ring, CBlockDesc& position, CBlockDesc& block);
    static void Unlink(Ring ring, CBlockDesc& block);

    uint32_t Carve(CBlockDesc& block, uint64_t start, uint32_t size);
    uint32_t AddFreeBlock(CBlockDesc& before, uint64_t address, uint32_t size);
    void JoinAndList(CBlockDesc& block);
    void Discard(CBlockDesc& block);

    const uint64_t base_;
    uint32_t rangeSize_;
    uint32_t usedSize_ = 0;
    // The heads of the rings.
    CBlockDesc blocks_;
    CBlockDesc freeLists_[kClassCount];
    CBlockDesc spares_;
    uint32_t spareCount_ = 0;
};

} // namespace Dovr3D
