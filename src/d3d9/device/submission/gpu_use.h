// Which batches use an allocation.
#pragma once

#include <algorithm>
#include <cstdint>

namespace D3d {

enum class EGpuUse : uint32_t { Read = 1, Write = 2, ReadOrWrite = 3 };

// The last batches of one GPU context that read and write an allocation. A batch has the number
// that the context's submission count has while it is being written.
struct D3DALLOCUSAGE {
    void Mark(EGpuUse use, uint32_t batch) {
        if (use != EGpuUse::Write)
            useFence = batch;
        if (use != EGpuUse::Read)
            writeFence = batch;
    }
    bool IsBusy(EGpuUse use, uint32_t batch) const {
        return (use != EGpuUse::Write && useFence == batch) ||
               (use != EGpuUse::Read && writeFence == batch);
    }
    void MarkIdle(EGpuUse use) {
        writeFence = kNoBatch;
        if (use != EGpuUse::Write)
            useFence = kNoBatch;
    }
    bool MayBeInUse(EGpuUse use) const {
        return writeFence != kNoBatch || (use != EGpuUse::Write && useFence != kNoBatch);
    }
    // How many of this context's batches another context must wait for before it uses the
    // allocation; 0 for none.
    uint32_t CountBatchesBefore(EGpuUse next) const {
        return next == EGpuUse::Read ? writeFence + 1 : std::max(useFence + 1, writeFence + 1);
    }

    static constexpr uint32_t kNoBatch = ~0u;
    uint32_t useFence = kNoBatch;
    uint32_t writeFence = kNoBatch;
};

} // namespace D3d
