// What an instruction passes on from register to register.
//
// Moved registers keep their value: those of copies, the parts of splits and joins, and the sources
// that a message copies into its payload. Kept registers bring the old contents of a destination
// that is written in part, and leave changed.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

// Some registers that are moved together. Positions count within ReadRegisters and
// WrittenRegisters.
struct SRegisterMove {
    uint32_t read = 0;
    uint32_t written = 0;
    uint32_t count = 0;
};

// Whether the instruction is a copy, split or join that does nothing but move all it reads.
bool IsMove(const CVorn4LIRInstruction& instruction);
// The source that stands in a message's payload from this register of a destination on. The move
// has a count of 0 when none begins there.
SRegisterMove FindPayloadMove(
    const CVorn4LIRInstruction& instruction, uint32_t destination, uint32_t position);

// Visits a move for each value that the instruction moves.
template <class Visit>
void ForEachMove(const CVorn4LIRInstruction& instruction, Visit visit) {
    if (IsMove(instruction)) {
        // Both sides have the registers in the same order.
        const auto visitParts = [&](auto slots) {
            for (const auto& part : slots) {
                if (part.count)
                    visit(SRegisterMove{part.offset, part.offset, part.count});
            }
        };
        if (instruction.IsSplit())
            visitParts(instruction.WrittenSlots());
        else
            visitParts(instruction.ReadSlots());
        return;
    }
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        for (uint32_t k = 0; k < instruction.Destination(i).count;) {
            const SRegisterMove move = FindPayloadMove(instruction, i, k);
            if (move.count)
                visit(move);
            k += move.count ? move.count : 1;
        }
    }
}

// Visits a move for each of the old contents that a partial write keeps.
template <class Visit>
void ForEachKeptValue(const CVorn4LIRInstruction& instruction, Visit visit) {
    const auto read = instruction.ReadSlots();
    const auto written = instruction.WrittenSlots();
    const auto keep = [&](const SReadSlot& old, const SWrittenSlot& slot) {
        if (old.count && old.count == slot.count)
            visit(SRegisterMove{old.offset, slot.offset, old.count});
    };
    const uint32_t fixed = instruction.GetFixedSourceCount();
    const uint32_t addedFixed = instruction.GetAddedFixedSourceCount();
    for (uint32_t i = 0; i < addedFixed && i < instruction.GetFixedDestinationCount(); ++i)
        keep(read[fixed - addedFixed + i], written[i]);
    // Destinations that belong to the instruction's own machinery keep nothing.
    uint32_t old = instruction.GetSourceCount() - instruction.GetAddedSourceCount();
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        if (!instruction.IsFixedRegisterWrittenSlot(i) && old < instruction.GetSourceCount())
            keep(instruction.Source(old++), instruction.Destination(i));
    }
}

} // namespace Dovr3D
