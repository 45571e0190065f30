// Copies what an emission sends from the image into the command buffer. The writer copies the same
// into the image of what was last sent, and notes it as sent in this batch.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/runtime/state/processor/hardware_state_image.h"
#include "dovr3d/runtime/state/processor/state_bits.h"

namespace Dovr3D {

// Where the blocks lie in an image. A block without a place is never dropped as unchanged, and the
// generation's code writes it by itself.
class CBlockTable {
public:
    struct SPlace {
        uint16_t offset = 0;
        // The size includes the record before the command, which is sent only where memory is named
        // by records.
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
    // Has the block sent whenever it is dirty.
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
        // The blocks to send: in a full emission all active ones, else the dirty ones.
        CBlockSet due;
        uint64_t dueVertexBuffers;
        bool isFull;
        bool withRecords;
    };

    CStateWriter(const SEmission& emission, uint8_t* cursor)
        : emission_(emission), cursor_(cursor) {}

    // For writing what is not in the image. Whoever does that advances the cursor.
    uint8_t*& GetCursor() { return cursor_; }
    bool IsFull() const { return emission_.isFull; }
    template <typename... More>
    [[gnu::always_inline]] bool IsDue(EBlock block, More... more) const {
        return emission_.due.HasAny(block, more...);
    }
    bool IsAnyDue(const CBlockSet& blocks) const { return emission_.due.HasAny(blocks); }

    // Sends those of the blocks that are due, in this order. Where none is due, which is most often
    // so, that costs a test or two for all of them.
    template <typename... Several>
    [[gnu::always_inline]] void Blocks(Several... blocks) {
        if (IsDue(blocks...))
            ((IsDue(blocks) ? Block(blocks) : void()), ...);
    }
    // Sends the block, whether due or not.
    void Block(EBlock block);
    // Notes that the block has gone out through Command.
    void Remember(EBlock block);
    // SamplerTables, VertexBuffers and VertexLayout send those of their blocks that are due.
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
