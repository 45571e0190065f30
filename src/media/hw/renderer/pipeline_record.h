// What a renderer without a hardware context needs to run kernels, on generations 5 to 7.5: its
// state heap, its binding tables and its sampler tables. It writes the commands that go before the
// media objects of each pass. Those commands carry address records on every generation that knows
// them.
#pragma once

#include <cstdint>

#include "media/hw/common/batch_buffer.h"
#include "media/hw/common/binding_table_set.h"
#include "media/hw/common/pipeline_commands.h"
#include "media/hw/common/sampler_tables.h"
#include "media/hw/renderer/media_state_heap.h"

namespace Media {

// A command buffer of the client as which the renderers write.
CCommandBuffer OpenRendererCommands(CMediaDevice& device);
// Keeps the tail for binding tables and surface states free of commands.
void MediaHw_WriteVpCommandBufferHeader(
    CCommandBuffer& commands, uint32_t surfaceAreaSize, bool isLargeFrame);

class MediaPipelineRecord {
public:
    HRESULT Create(CMediaDevice& device, const MediaStateHeapParams& heapParams,
        MediaBindingTableSet::SSizes tableSizes);

    CMediaDevice& GetDevice() const { return *device_; }

    // Locks the heap and empties the binding tables and the sampler tables.
    bool BeginPass();
    // Loads a palette as CSamplerTables does, but a palette that is named must have been taken, it
    // gets exactly these entries, and generation 5 converts no YUV into another.
    int32_t LoadPalette(const SPaletteData& data, EColourConversion mode, int32_t palette);

    // Writes the commands for the heap's current media state, with the header when the buffer is
    // empty.
    void WritePipelineCommands(CCommandBuffer& commands) const;
    // The inline data follows, and counts in `bytes`.
    void WriteMediaObject(V6HDL::CCommandWriter& writer, uint32_t descriptor, uint32_t bytes) const;
    uint32_t GetMediaObjectHeaderSize() const;
    // Submits the pipeline's commands and a jump to the batch. Media state and batch become busy.
    HRESULT SubmitBatch(CBatchBuffer& batch);

    MediaStateHeap heap;
    MediaBindingTableSet bindingTables;
    CSamplerTables samplerTables;
    bool isLargeFrame = false;
    // Before generation 6: the URB's room for constants.
    uint32_t constantUrbEntries = 0;
    uint32_t constantUrbEntrySize = 0;

private:
    void WriteVorn6Commands(CCommandBuffer& commands) const;

    CMediaDevice* device_ = nullptr;
};

} // namespace Media
