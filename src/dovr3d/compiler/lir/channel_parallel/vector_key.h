// How instructions on vectors fill their value-numbering keys.
#pragma once

#include <initializer_list>
#include <iterator>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "services/result.h"

namespace Dovr3D {

// `numbers` is what tells the instruction from others besides its operands. Only whole results are
// numbered, so write masks say nothing.
template <class Key>
uint32_t FillVectorKey(SValueNumberingKeyHeader& header, const CVorn4LIRInstruction& instruction,
    std::initializer_list<uint32_t> numbers) {
    const uint32_t result = instruction.CVorn4LIRInstruction::GetValueNumberingHashKey(header);
    if (!Succeeded(result))
        return result;
    auto& key = static_cast<Key&>(header);
    const auto slots = instruction.ReadSlots();
    if (slots.size() > std::size(key.readSlots) ||
        !FillKeyField(key.readRegisters, instruction.ReadRegisters()) ||
        !FillKeyField(key.numbers, {numbers.begin(), numbers.size()}))
        return kInvalidRequest;
    for (uint32_t i = 0; i < slots.size(); ++i)
        key.readSlots[i] = DescribeReadSlot(slots[i]);
    for (uint32_t i = 0; i < std::size(key.immediates); ++i) {
        if (instruction.IsImmediate(i))
            key.immediates[i] = instruction.GetImmediate(i);
    }
    key.opcode = instruction.GetOpcode();
    return kSuccess;
}

} // namespace Dovr3D
