// The codec layer's commands for work that kernels do, and its second-level batches. Loads of
// constants and descriptors are the plain commands.
// No caller reaches this: none of the layer's decoders has such work.
#pragma once

#include "commands/media_pipeline.h"
#include "media/decode/codec_layer/hw_interface.h"
#include "media/hw/common/batch_buffer.h"

namespace Media {

// The sizes are in registers.
V6HDL::ConfigureMediaFrontEnd DescribeMediaFrontEndState(const CodecHwInterface& hw,
    uint32_t urbEntryCount, uint32_t urbEntrySize, uint32_t constantSize);

// WriteFlush and WritePipeControl write a command that waits for all work before it. With a
// resource, it then writes the value to the resource's start.
bool WriteFlush(
    CVideoCommands& commands, const MediaOsResource* resource, uint32_t value, bool invalidates);
// WritePipeControl is for generation 6.
bool WritePipeControl(CVideoCommands& commands, const MediaOsResource* resource, uint64_t value);

// Submits the commands behind a jump to `batch`, unless that is null.
HRESULT SubmitCommandBuffer(CVideoCommands& commands, const CBatchBuffer* batch);

} // namespace Media
