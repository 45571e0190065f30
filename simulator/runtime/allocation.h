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
    // With `systemMemory` the bytes are the caller's.
    CAllocation(const SAllocationRecord& record, uint32_t address, void* systemMemory);

    const SAllocationRecord& Record() const { return record_; }
    uint32_t Address() const { return address_; }
    std::span<uint8_t> Bytes() const { return bytes_; }

    void* Lock(bool throughAperture);
    // Answers false when it was not locked.
    bool Unlock();
    bool IsLocked() const { return locks_ > 0; }
    bool IsLockedThroughAperture() const { return locks_ > 0 && throughAperture_; }

    // Around whatever else reads and writes the bytes while the aperture is open.
    void TakeFromAperture() { CopyAperture(false); }
    void ShowInAperture() { CopyAperture(true); }

    HANDLE resource = nullptr;     // the runtime's, when it was made for one
    D3DKMT_HANDLE firstHandle = 0; // of all that discarding locks made of one allocation
    // The last batch of each GPU context that uses it, and the last that writes it.
    std::map<const void*, uint64_t> lastUses;
    std::map<const void*, uint64_t> lastWrites;
    uint64_t replacedBefore = 0; // a batch; 0 while it is the one in use
    uint64_t replacedAtCall = 0; // the last that the runtime had queued then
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
