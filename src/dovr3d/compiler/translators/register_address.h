// Which register an operand of the shader names, alike for sources, destinations and the registers
// that hold an index.
#pragma once

#include <cstdint>

#include "dovr3d/il/shader_instruction.h"

namespace Dovr3D {

// An index in one dimension: the value of a register, a number, or their sum.
struct SRegisterIndex {
    bool isRelative = false;
    SSourceToken relative{};
    // Where the index register is an element of an array: which one.
    uint32_t relativeOffset = 0;
    bool hasOffset = false;
    uint32_t offset = 0; // 0 without an offset

    bool IsGiven() const { return isRelative || hasOffset; }
};

struct SRegisterAddress {
    ERegisterType type = ERegisterType::None;
    uint32_t number = 0;
    SRegisterIndex first{};
    SRegisterIndex second{};
    // Which source of the instruction has this address; 0 for destinations and index registers.
    uint32_t source = 0;

    // The register's number in a file whose registers the first index counts.
    uint32_t GetFlatNumber() const { return number + first.offset; }
    bool IsRelative() const { return first.isRelative || second.isRelative; }

    static SRegisterAddress OfSource(const CShaderInstruction& instruction, uint32_t source) {
        const SSourceToken token = instruction.GetSourceOperand(source);
        return {token.GetType(), token.number,
            {token.HasRelativeIndex(), instruction.GetSourceRelativeIndex(source),
                instruction.GetSourceRelativeIndexOffset(source), token.HasIndexOffset(),
                token.HasIndexOffset() ? instruction.GetSourceIndexOffset(source) : 0},
            {token.HasSecondRelativeIndex(), instruction.GetSourceSecondRelativeIndex(source),
                instruction.GetSourceSecondRelativeIndexOffset(source),
                token.HasSecondIndexOffset(),
                token.HasSecondIndexOffset() ? instruction.GetSourceSecondIndexOffset(source) : 0},
            source};
    }
    static SRegisterAddress OfDestination(const CShaderInstruction& instruction, uint32_t slot) {
        const SDestinationToken token = instruction.GetDestinationOperand(slot);
        return {token.GetType(), token.number,
            {token.HasRelativeIndex(), instruction.GetDestinationRelativeIndex(slot),
                instruction.GetDestinationRelativeIndexOffset(slot), token.HasIndexOffset(),
                token.HasIndexOffset() ? instruction.GetDestinationIndexOffset(slot) : 0}};
    }
    static SRegisterAddress OfIndexRegister(SSourceToken token, uint32_t offset) {
        return {token.GetType(), token.number,
            {.hasOffset = token.HasIndexOffset(), .offset = token.HasIndexOffset() ? offset : 0}};
    }
};

} // namespace Dovr3D
