// Tells which blts the GPU has finished: each gets an entry, into which the GPU writes its id.
#pragma once

#include <cstdint>
#include <span>

#include "media/hw/common/progress_ring.h"
#include "media/hw/interface/hw_interface.h"
#include "media/hw/render_results.h"

namespace Media {

class CRenderStatusRing {
public:
    HRESULT Create(CMediaDevice& device);

    // Lets the GPU write the id behind all that has been submitted.
    HRESULT Write(MediaHwInterface& hw, uint32_t id);
    void Query(std::span<SRenderStatus> entries);

private:
    struct SMemory {
        SRenderStatus records[512];
    };

    CProgressRing<SMemory> ring_;
};

} // namespace Media
