// The allocations that one media batch names. Commands refer to them by index; index 0 stands for
// none.
#pragma once

#include <array>
#include <cstdint>

#include "d3d9/device/submission/gpu_context.h"

namespace Media {

class CAllocationList {
public:
    static constexpr uint32_t kCapacity = 256;

    // Answers the allocation's index in the list, which stays the same when it is added again. -1
    // for no allocation, and when the list has `limit` entries.
    int32_t Add(D3DKMT_HANDLE allocation, bool isWritten, uint32_t limit) {
        uint32_t index = 1;
        while (index < count_ && entries_[index].allocation != allocation)
            ++index;
        if (allocation == 0 || index >= limit || index >= kCapacity)
            return -1;
        if (index == count_)
            entries_[count_++] = {allocation, false};
        entries_[index].isWritten |= isWritten;
        return index;
    }

    bool CopyTo(D3d::SGpuContext& context) const {
        context.SetAllocationListEntry(0, 0, false);
        for (uint32_t index = 1; index < count_; ++index) {
            if (!context.SetAllocationListEntry(
                    index, entries_[index].allocation, entries_[index].isWritten))
                return false;
        }
        return true;
    }

    void Clear() { count_ = 1; }

private:
    struct SEntry {
        D3DKMT_HANDLE allocation = 0;
        bool isWritten = false;
    };

    std::array<SEntry, kCapacity> entries_;
    uint32_t count_ = 1;
};

} // namespace Media
