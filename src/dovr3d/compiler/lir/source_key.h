// How instructions fill what their value-numbering keys say of sources that are read as a whole,
// without swizzles. See channel_parallel/vector_key.h for the others.
#pragma once

#include <iterator>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/value_numbering_keys.h"
#include "services/result.h"

namespace Dovr3D {

// Fills in the header, the sources and the opcode. Answers 2 when the instruction does not fit.
template <class Key>
uint32_t FillSourceKey(const CVorn4LIRInstruction& instruction, Key& key) {
    const uint32_t result = instruction.CVorn4LIRInstruction::GetValueNumberingHashKey(key);
    if (!Succeeded(result))
        return result;
    const uint32_t sources = instruction.GetSourceCount();
    if (sources > std::size(key.registerCounts) ||
        !FillKeyField(key.readRegisters, instruction.ReadRegisters()))
        return kInvalidRequest;
    for (uint32_t i = 0; i < sources; ++i) {
        const SReadSlot& source = instruction.Source(i);
        key.subRegisters[i] = source.subRegister;
        key.registerCounts[i] = source.count;
        if constexpr (requires { key.scalarSources; })
            key.scalarSources |= uint32_t{source.isScalar} << i;
    }
    for (uint32_t i = 0; i < std::size(key.immediates); ++i) {
        if (instruction.IsImmediate(i))
            key.immediates[i] = instruction.GetImmediate(i);
    }
    key.opcode = instruction.GetOpcode();
    return kSuccess;
}

} // namespace Dovr3D
