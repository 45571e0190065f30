// The codec layer's commands for work that kernels do, and its second-level batches. None of its
// decoders has such work yet. Loads of constants and descriptors are the plain commands.
#pragma once

#include "commands/media_pipeline.h"
#include "media/decode/codec_layer/hw_interface.h"
#include "media/hw/common/batch_buffer.h"

namespace Media {

// The sizes are in registers.
V6HDL::ConfigureMediaFrontEnd DescribeMediaFrontEndState(const CodecHwInterface& hw,
    uint32_t urbEntryCount, uint32_t urbEntrySize, uint32_t constantSize);

// With a resource, each writes its value to the start of that once all before it is done.
bool WriteFlush(
    CVideoCommands& commands, const MediaOsResource* resource, uint32_t value, bool invalidates);
// Generation 6.
bool WritePipeControl(CVideoCommands& commands, const MediaOsResource* resource, uint64_t value);

// Generation 6. Each heap may be null; the kernel-mode driver supplies that of the surface states.
struct SCodecHeaps {
    const MediaOsResource* general;
    const MediaOsResource* dynamic;
    const MediaOsResource* indirect;
    const MediaOsResource* kernels;
};
bool WriteStateBaseAddress(CVideoCommands& commands, const SCodecHeaps& heaps);

// An object for each block of 16 x 16 of the luma, then of the chroma, and the end of the batch.
bool WriteMediaObjects(V6HDL::CCommandWriter& batch, uint32_t descriptor, uint32_t widthInBlocks,
    uint32_t heightInBlocks);
// Behind a jump to `batch`, unless that is null.
HRESULT SubmitCommandBuffer(CVideoCommands& commands, const CBatchBuffer* batch);

} // namespace Media
