// Tells which blts the GPU has finished: each gets an entry, into which the GPU writes its id.
#pragma once

#include <cstdint>
#include <span>

#include "media/hw/interface/hw_interface.h"
#include "media/hw/render_results.h"

namespace Media {

class CRenderStatusRing {
public:
    HRESULT Create(CMediaDevice& device);

    // Behind all that has been submitted.
    HRESULT Write(MediaHwInterface& hw, uint32_t id);
    void Query(std::span<SRenderStatus> entries);

private:
    static constexpr uint32_t kEntryCount = 512;

    SRenderStatus& GetEntry(uint32_t number) const;

    COwnedSurface buffer_;
    CResourceLock lock_;
    uint32_t written_ = 0;
    uint32_t pending_ = 0;
};

} // namespace Media
