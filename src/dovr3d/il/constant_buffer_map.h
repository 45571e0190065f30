// Which values of constant buffers a shader finds in its direct constant registers.
//
// The shader object owns the map; the compiler fills it when it places constants, and whoever fills
// the registers reads it.
// No caller reaches this: it serves direct_constant_placement.h alone.
#pragma once

#include <array>
#include <cstdint>

#include "containers/allocator.h"
#include "containers/object.h"
#include "dovr3d/base/create_object.h"
#include "dovr3d/il/opcode_table.h"

namespace Dovr3D {

// One value of a constant buffer.
struct SConstantComponent {
    uint32_t buffer = 0;
    uint32_t element = 0;
    uint32_t component = 0;
    // An operation that is applied to the value before it is stored; None leaves it as it is.
    EShaderOpcode operation = EShaderOpcode::None;

    bool operator==(const SConstantComponent&) const = default;
};

class CShaderConstantBufferMap : public Ktl::CObject<CAllocator> {
public:
    static constexpr uint32_t kSlotCount = 32;

    struct SEntry {
        SConstantComponent value;
        // How many components from this one on hold consecutive values of one element; 0 when the
        // component is free.
        uint32_t runLength = 0;
    };

    static uint32_t Create(CShaderConstantBufferMap*& out) { return CreateObject(out); }
    uint32_t Initialize() { return kSuccess; }

    // Puts `count` consecutive values into a slot, from `component` on. Refuses, with nothing
    // written, what doesn't fit into the slot.
    uint32_t AddEntries(
        const SConstantComponent& first, uint32_t slot, uint32_t component, uint32_t count);

    bool IsSlotUsed(uint32_t slot) const { return slot < kSlotCount && slots_[slot].isUsed; }
    // The slot is below kSlotCount, the component below 4.
    const SEntry& GetEntry(uint32_t slot, uint32_t component) const {
        return slots_[slot].entries[component];
    }

private:
    struct SSlot {
        std::array<SEntry, 4> entries;
        bool isUsed = false;
    };

    std::array<SSlot, kSlotCount> slots_;
};

} // namespace Dovr3D
