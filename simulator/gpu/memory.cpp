/*
 * Turns the GPU addresses of a batch into spans of host bytes and refuses an address that no
 * listed allocation holds. The constructor lists the local area beside the batch's own
 * allocations, so that From finds both in one search.
 */
#include "simulator/gpu/memory.h"

#include "simulator/gpu/bits.h"
#include "simulator/gpu/command_reader.h"

namespace sim {

void SRegion::RefuseOutside(uint64_t offset) const {
    Refuse("byte ", offset, " of ", name, " lies outside its allocation, which ends after ",
        bytes.size());
}

void SRegion::RefuseWrite() const {
    Refuse(name, " is written, but its allocation is not listed as written");
}

CMemory::CMemory(const SBatch& batch, std::span<uint8_t> localArea, CCaches* caches)
    : listed_(batch.allocations), caches_(caches) {
    listed_.push_back({kLocalAreaAddress, localArea, false});
}

SRegion CMemory::From(uint32_t address, const char* name, ECache cache) const {
    SRegion region = {{}, false, name, address, cache, cache == ECache::None ? nullptr : caches_};
    // An allocation may stand in the list more than once.
    for (const SListedMemory& memory : listed_) {
        // The difference is unsigned, so an address below the allocation wraps to a huge number
        // and fails the same comparison as one behind its end.
        if (address - memory.address < memory.bytes.size()) {
            region.bytes = memory.bytes.subspan(address - memory.address);
            // One writable listing is enough, whichever order the listings come in.
            region.isWritable |= memory.isWritten;
        }
    }
    if (region.bytes.empty())
        Refuse(name, " at address ", std::hex, address, " lies in no allocation of this batch");
    return region;
}

} // namespace sim
