// The render core, as one context sees it. It executes batches one command after the other and
// keeps state, counters and registers from one to the next.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "simulator/gpu/caches.h"
#include "simulator/gpu/draw_context.h"
#include "simulator/gpu/kernel_cache.h"

namespace sim {

class CGpu {
public:
    // `onListing` may be empty, and may change between batches.
    CGpu(uint32_t generation, SStatistics& statistics, const CKernelCache::Listener& onListing);

    // Answers what the GPU has refused, each with command and place. It goes on behind a command
    // that it can't execute, but throws eu::CRefusal for a batch that it can't read.
    std::vector<std::string> Run(const SBatch& batch);
    // Lets the next batch begin without any state. Counters and registers stay.
    void ForgetState() { state_ = CPipelineState(state_.Generation()); }

private:
    void Execute(const SCommand& command, const CMemory& memory);
    void Flush(const std::vector<uint32_t>& words, const CMemory& memory);
    uint32_t ReadRegister(uint32_t address) const;
    uint64_t Time() const;
    void Draw(const SCommand& command, const CMemory& memory);

    SStatistics& statistics_;
    const CKernelCache::Listener& onListing_;
    CPipelineState state_;
    CKernelCache kernels_;
    CCaches caches_;
    bool mayMeetOldSurfaces_ = false;
    SCounters counters_;
    std::map<uint32_t, uint32_t> registers_;
    uint64_t executed_ = 0;
};

} // namespace sim
