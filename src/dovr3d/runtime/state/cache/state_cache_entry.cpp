#include "dovr3d/runtime/state/cache/state_cache_entry.h"

#include <cstring>

#include "dovr3d/runtime/state/cache/state_processor_cache.h"

namespace Dovr3D {

void CPrivateStateCacheData::Evict() {
    if (block_)
        owner_.GetMemoryManager().Free(block_);
}

uint32_t CPrivateStateCacheData::FillBlock(
    const uint8_t* contents, uint32_t size, uint32_t alignment) {
    Evict();
    const uint32_t result =
        owner_.GetMemoryManager().Allocate(EStatePool::Instructions, size, alignment, block_);
    if (!Succeeded(result))
        return result;
    uint8_t* destination = block_->GetCpuAddress();
    if (!destination) {
        Evict();
        return kHeapFull;
    }
    if (contents)
        std::memcpy(destination, contents, size);
    else
        std::memset(destination, 0, size);
    return kSuccess;
}

} // namespace Dovr3D
