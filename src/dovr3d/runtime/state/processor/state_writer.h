// Copies what an emission sends from the image into the command buffer. It copies the same into the
// image of what was last sent, and notes it as sent in this batch.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/runtime/state/processor/hardware_state_image.h"
#include "dovr3d/runtime/state/processor/state_bits.h"

namespace Dovr3D {

// Where the blocks lie in an image. One that lies nowhere is never dropped as unchanged, and is
// written by its description itself.
class CBlockTable {
public:
    struct SPlace {
        uint16_t offset = 0;
        // With the record before the command, which is sent only where memory is named by records.
        uint16_t bytes = 0;
        uint16_t recordBytes = 0;
    };

    template <typename Member>
    void Place(EBlock block, const SHardwareStateImage& image, const Member& member) {
        SPlace& place = places_[static_cast<uint32_t>(block)];
        place.offset = static_cast<uint16_t>(
            reinterpret_cast<const uint8_t*>(&member) - reinterpret_cast<const uint8_t*>(&image));
        place.bytes = sizeof member;
        if constexpr (requires { member.record; })
            place.recordBytes = sizeof member.record;
        comparable_.Add(block);
    }
    // The block is sent whenever it is dirty.
    void NeverDrop(EBlock block) { comparable_.Remove(block); }

    const SPlace& operator[](EBlock block) const { return places_[static_cast<uint32_t>(block)]; }
    const CBlockSet& GetComparable() const { return comparable_; }
    bool AreEqual(
        EBlock block, const SHardwareStateImage& left, const SHardwareStateImage& right) const;

private:
    std::array<SPlace, CBlockSet::kCount> places_;
    CBlockSet comparable_;
};

class CStateWriter {
public:
    struct SEmission {
        const SHardwareStateImage& image;
        SHardwareStateImage& lastSent;
        CBlockSet& sentInBatch;
        const CBlockTable& table;
        // In a full emission all active blocks, else the dirty ones.
        CBlockSet due;
        uint64_t dueVertexBuffers;
        bool isFull;
        bool withRecords;
    };

    CStateWriter(const SEmission& emission, uint8_t* cursor)
        : emission_(emission), cursor_(cursor) {}

    // For what is not in the image: whoever writes there advances it.
    uint8_t*& GetCursor() { return cursor_; }
    bool IsFull() const { return emission_.isFull; }
    template <typename... More>
    [[gnu::always_inline]] bool IsDue(EBlock block, More... more) const {
        return emission_.due.HasAny(block, more...);
    }
    bool IsAnyDue(const CBlockSet& blocks) const { return emission_.due.HasAny(blocks); }

    // Each of the blocks that is due, in this order. Where none is, which is most often so, that
    // costs a test or two for all of them.
    template <typename... Several>
    [[gnu::always_inline]] void Blocks(Several... blocks) {
        if (IsDue(blocks...))
            ((IsDue(blocks) ? Block(blocks) : void()), ...);
    }
    // Due or not.
    void Block(EBlock block);
    // The block has gone out as part of a Command.
    void Remember(EBlock block);
    // These three as far as they are due.
    void SamplerTables();
    void VertexBuffers();
    void VertexLayout();

    template <typename Packet>
    void Command(const Packet& packet) {
        cursor_ = V6HDL::Emit(cursor_, packet);
    }

private:
    void Copy(const void* bytes, uint32_t size);

    SEmission emission_;
    uint8_t* cursor_;
};

} // namespace Dovr3D
