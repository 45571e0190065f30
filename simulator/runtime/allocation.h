// The memory behind one allocation handle. It holds its bytes as the GPU sees them, tiles and all,
// and shows them row by row to whoever locks it through the aperture.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <new>
#include <span>

#include "platform/d3dddi_types.h"
#include "simulator/runtime/allocation_record.h"

namespace sim {

class CAllocation {
public:
    // With `systemMemory` the allocation uses the caller's bytes and owns none.
    CAllocation(const SAllocationRecord& record, uint32_t address, void* systemMemory);

    const SAllocationRecord& Record() const { return record_; }
    uint32_t Address() const { return address_; }
    std::span<uint8_t> Bytes() const { return bytes_; }

    void* Lock(bool throughAperture);
    // Ends a lock. Answers false when the allocation was not locked.
    bool Unlock();
    bool IsLocked() const { return locks_ > 0; }
    bool IsLockedThroughAperture() const { return locks_ > 0 && throughAperture_; }

    // Called before and after anything else reads or writes the bytes while the allocation may be
    // locked through the aperture. TakeFromAperture takes over what the driver has written there;
    // ShowInAperture shows there what is new.
    void TakeFromAperture() { CopyAperture(false); }
    void ShowInAperture() { CopyAperture(true); }

    HANDLE resource = nullptr;     // the runtime's resource that it was made for, or null
    D3DKMT_HANDLE firstHandle = 0; // shared by all copies that discarding locks have made
    // For each GPU context, the last batch that uses the allocation, and the last that writes it.
    std::map<const void*, uint64_t> lastUses;
    std::map<const void*, uint64_t> lastWrites;
    // When a discard replaced this memory, the number of the next batch; 0 while it is in use.
    uint64_t replacedBefore = 0;
    // How many calls the runtime had queued when the memory was replaced.
    uint64_t replacedAtCall = 0;
    uint32_t priority = 0;
    bool isPrimary = false;

private:
    struct SFreePages {
        void operator()(uint8_t* pages) const {
            operator delete (pages, std::align_val_t{kTileBytes});
        }
    };
    using Pages = std::unique_ptr<uint8_t, SFreePages>;
    static Pages NewPages(size_t size);
    void CopyAperture(bool intoAperture);

    SAllocationRecord record_;
    uint32_t address_;
    Pages own_;
    Pages aperture_;
    std::span<uint8_t> bytes_;
    uint32_t locks_ = 0;
    bool throughAperture_ = false;
};

} // namespace sim
