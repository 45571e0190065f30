// How instructions on vectors fill their value-numbering keys.
#pragma once

#include <initializer_list>
#include <iterator>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "services/result.h"

namespace Dovr3D {

// Fills in the key's header, all that is read and the opcode. Answers 2 when the instruction does
// not fit into the key.
template <class Key>
uint32_t FillReadSlotKey(const CVorn4LIRInstruction& instruction, Key& key) {
    const uint32_t result = instruction.CVorn4LIRInstruction::GetValueNumberingHashKey(key);
    if (!Succeeded(result))
        return result;
    const auto slots = instruction.ReadSlots();
    if (slots.size() > std::size(key.readSlots) ||
        !FillKeyField(key.readRegisters, instruction.ReadRegisters()))
        return kInvalidRequest;
    for (uint32_t i = 0; i < slots.size(); ++i) {
        const SReadSlot& slot = slots[i];
        key.readSlots[i] = {slot.subRegister, static_cast<uint8_t>(slot.count), slot.swizzle,
            slot.neededMask, static_cast<uint8_t>(slot.isScalar | slot.isReplicatedVector << 1)};
    }
    for (uint32_t i = 0; i < std::size(key.immediates); ++i) {
        if (instruction.IsImmediate(i))
            key.immediates[i] = instruction.GetImmediate(i);
    }
    key.opcode = instruction.GetOpcode();
    return kSuccess;
}

// `numbers` is what tells the instruction from others besides its operands. Only instructions that
// write whole results are numbered, so write masks say nothing.
template <class Key>
uint32_t FillVectorKey(SValueNumberingKeyHeader& header, const CVorn4LIRInstruction& instruction,
    std::initializer_list<uint32_t> numbers) {
    auto& key = static_cast<Key&>(header);
    return FillKeyField(key.numbers, {numbers.begin(), numbers.size()})
               ? FillReadSlotKey(instruction, key)
               : kInvalidRequest;
}

} // namespace Dovr3D
