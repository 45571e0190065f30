// The commands around the media objects of a render pass. There are two sets of them: for hardware
// before generation 6, and for all later.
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

// Has the GPU store an SStoredStatistics at this offset. Before generation 6 that gets neither its
// index nor its count of samples.
void VpWriteStatisticsReadback(CCommandBuffer& commands, const MediaOsResource& target,
    uint32_t offset, uint32_t index, uint32_t sampleCount);
// Has the GPU store a LumaHistogram. Only for generation 6 and later.
void VpWriteHistogramReadback(CCommandBuffer& commands, const MediaOsResource& target);

} // namespace Media
