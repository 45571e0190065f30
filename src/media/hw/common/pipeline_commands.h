// The commands of the media pipeline that the hardware interface and the renderers write alike, in
// the form of the device's generation. Only PatchHeapBases uses patch entries.
#pragma once

#include <cstdint>

#include "commands/media_pipeline.h"
#include "commands/vorn5_media.h"
#include "media/os/command_buffer.h"

namespace Media {

class CSamplerTables;
class CStateHeap;
class MediaBindingTableSet;

template <class Command>
V6HDL::AddressRecord MakeAddressRecord(uint32_t index, uint32_t offset, bool isWritten) {
    V6HDL::AddressRecord record = V6HDL::AddressRecord::For<Command>(index, offset);
    record.Set(V6HDL::kAddressIsWritten, isWritten);
    return record;
}

void InvalidateReadCaches(V6HDL::FlushAndWrite& flush);

// The buffers that commands and kernels point into. Any of them may be null, and then gets no
// address; the kernel-mode driver supplies that of the surface states.
struct SMediaHeaps {
    const MediaOsResource* general = nullptr;
    const MediaOsResource* dynamic = nullptr;
    const MediaOsResource* indirect = nullptr;
    const MediaOsResource* kernels = nullptr;
    bool areWritten = false;
};
// Writes the base addresses of the heaps. The function with SMediaHeaps is for generation 6 and
// later, and names the heaps in a record.
bool WriteHeapBases(CCommandBuffer& commands, const SMediaHeaps& heaps);
void WriteHeapBases(CCommandBuffer& commands, const CStateHeap& heap);

// On generation 7.5 patch entries tell the bases, in a form of each client's own.
enum class EHeapForm {
    StateHeap, // Without bounds.
    Encoder,   // The short command.
    Video,     // With bounds; a heap that is null has neither base nor bound.
};
struct SHeapPatches {
    EHeapForm form;
    uint32_t driverId = 0;
    uint32_t heapSize = 0; // for the bounds
};
void PatchHeapBases(
    CCommandBuffer& commands, const SMediaHeaps& heaps, const SHeapPatches& patches);

void WriteJump(CCommandBuffer& commands, const MediaOsResource& batch);
void WriteRegisterStore(
    CCommandBuffer& commands, const MediaOsResource& target, uint32_t reg, uint32_t offset);

uint32_t GetMediaObjectHeaderSize(uint32_t generation);
// The inline data follows, and counts in `bytes`.
void WriteMediaObjectHeader(
    V6HDL::CCommandWriter& writer, uint32_t generation, uint32_t descriptor, uint32_t bytes);

// Writes a media object for each block of 16 x 16 of the luma, then of the chroma, and ends the
// batch.
bool WriteMediaObjects(V6HDL::CCommandWriter& batch, uint32_t descriptor, uint32_t widthInBlocks,
    uint32_t heightInBlocks);

// These two are for generations before 6: they write the heap's current tag, and all that media
// objects need behind the header.
void WriteVorn5Tag(CCommandBuffer& commands, const CStateHeap& heap);
void WriteVorn5Pipeline(CCommandBuffer& commands, const CStateHeap& heap,
    const MediaBindingTableSet& surfaces, const CSamplerTables& samplerTables,
    V6HDL::Vorn5::ReserveConstantUrb constantUrb);

} // namespace Media
