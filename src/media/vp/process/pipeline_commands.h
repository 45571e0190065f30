// The commands around the media objects of a render pass, for the hardware before generation 6 and
// for that from 6 on.
#pragma once

#include <cstdint>

#include "media/hw/common/hw_caps.h"
#include "media/os/command_buffer.h"
#include "media/vp/process/binding_block.h"

namespace Media {

struct SPipelineSetup {
    const MediaOsSurface& slotBuffer;
    const VpBindingBlock& surfaces;
    const VpPalette& palette;
    uint32_t constantBlock;
    uint32_t descriptorSet;
    uint32_t lastThread;
};

void VpWritePipelineSetup(
    CCommandBuffer& commands, const MediaHwCaps& caps, const SPipelineSetup& setup);
void VpWriteBatchBufferStart(CCommandBuffer& commands, const MediaOsResource& batch);

// An SStoredStatistics at this offset. Before generation 6 it gets neither index nor count.
void VpWriteStatisticsReadback(CCommandBuffer& commands, const MediaOsResource& target,
    uint32_t offset, uint32_t index, uint32_t sampleCount);
// A LumaHistogram, from generation 6 on.
void VpWriteHistogramReadback(CCommandBuffer& commands, const MediaOsResource& target);

} // namespace Media
