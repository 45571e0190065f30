// Has the addresses of a command that was emitted patched through the batch's patch list, for a
// kernel-mode driver that reads no records in the command buffer. The entries say what the record
// before the command would have said. Whoever emits the command remembers it as sent.
// No caller reaches this: the kernel-mode driver reads the records.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/runtime/state/processor/hardware_state_image.h"
#include "platform/d3dddi_callbacks.h"

namespace Dovr3D {

using SHeapBasesBlock = decltype(SHardwareStateImage::heapBases);

// What a patch entry is for. When a batch is split, a later entry of a slot takes the place of an
// earlier one.
enum class EPatchSlot : uint32_t {
    DynamicHeap = 1,
    GeneralHeap,
    DepthBuffer,
    StencilBuffer,
    HierarchicalDepth,
    IndexBuffer,
    FirstVertexBuffer = 8,
    FirstStreamOutputBuffer = 572,
};

// `position` is where the command begins in the command buffer, in bytes.
class CRelocationWriter {
public:
    explicit CRelocationWriter(std::span<D3DDDI_PATCHLOCATIONLIST> list) : list_(list) {}

    uint32_t GetCount() const { return count_; }
    // False once an entry found no room: the batch must not be submitted then.
    bool IsComplete() const { return isComplete_; }

    void WriteStateBaseRelocations(uint32_t position, const SHeapBasesBlock& heaps);
    void WriteDepthRelocation(uint32_t position, const V6HDL::AddressRecord& record);
    void WriteStencilRelocation(uint32_t position, const V6HDL::AddressRecord& record);
    void WriteHierarchicalDepthRelocation(uint32_t position, const V6HDL::AddressRecord& record);
    void WriteIndexBufferRelocation(uint32_t position, const V6HDL::IndexRecord& record);
    // For a vertex buffer, `position` is where that buffer's own words begin, and not its command.
    void WriteVertexBufferRelocations(
        uint32_t position, uint32_t buffer, const V6HDL::VertexRecord& record);
    void RecordStreamOutputBufferPatches(
        uint32_t position, uint32_t buffer, const V6HDL::Vorn7::StreamOutputRecord& record);

private:
    void Add(uint32_t allocation, uint32_t slot, uint32_t offset, uint32_t position, uint32_t word);
    void AddSurface(uint32_t position, EPatchSlot slot, const V6HDL::AddressRecord& record);
    // Patches the address of the range's first byte into `word`, and that of its last byte into the
    // next.
    template <class Record>
    void AddRange(uint32_t position, uint32_t word, uint32_t slot, const Record& record);

    const std::span<D3DDDI_PATCHLOCATIONLIST> list_;
    uint32_t count_ = 0;
    bool isComplete_ = true;
};

} // namespace Dovr3D
