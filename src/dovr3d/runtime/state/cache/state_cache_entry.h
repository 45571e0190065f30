// What every entry of the state processor's caches has: the time of its last use and, for most, a
// block of the instruction heap. The block may be lost at any time, when the heap is replaced or
// the cache is trimmed; the entry can always fill a new one.
#pragma once

#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/runtime/resources/indirect_state_memory_manager.h"

namespace Dovr3D {

class CStateProcessorCache;

class CPrivateStateCacheData : public Ktl::CObject<CAllocator> {
public:
    using Owner = CStateProcessorCache;

    ~CPrivateStateCacheData() override { Evict(); }

    // Whether the entry must be uploaded before it is used.
    virtual bool IsEvicted() const { return !block_ || block_->IsStale(); }
    virtual uint32_t Upload() = 0;
    void Evict();

    // What commands name the block by: its offset in the heap. 0 without one.
    uint32_t GetHeapOffset() const { return block_ ? block_->GetHeapOffset() : 0; }

    uint64_t GetLastUseStamp() const { return lastUseStamp_; }
    void SetLastUseStamp(uint64_t stamp) { lastUseStamp_ = stamp; }

protected:
    explicit CPrivateStateCacheData(CStateProcessorCache& owner) : owner_(owner) {}

    // Takes a new block in place of the old one. Without `contents` the block is filled with zeros.
    uint32_t FillBlock(const uint8_t* contents, uint32_t size, uint32_t alignment);

    CStateProcessorCache& owner_;

private:
    CIndirectState* block_ = nullptr;
    uint64_t lastUseStamp_ = 0;
};

} // namespace Dovr3D
