// Appends the instruction that a line names, without its operands.
#pragma once

#include <cstdint>
#include <vector>

#include "dovr3d/compiler/lir/instruction_list.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/il/opcode_token.h"
#include "support/lir_text/statement.h"

namespace lir_text {

// What the kernel is made for.
struct STarget {
    Dovr3D::SPlatformDescriptor descriptor;
    uint32_t simdWidth = 8;
    // The names of arithmetic opcodes mean those of vertex, geometry, hull and domain shaders.
    bool isChannelParallel = false;
};

// How many registers a value has when nothing else is said.
constexpr uint32_t GetRegistersPerValue(uint32_t simdWidth) {
    return simdWidth > 8 ? 2 : 1;
}

// What the small letters behind an opcode say.
struct SModifiers {
    uint32_t simdWidth;
    uint32_t quarter = 0;
    uint32_t flags = 0;
    std::vector<uint32_t> saturated{}; // destinations
    Dovr3D::EComparison comparison = Dovr3D::EComparison::None;
    bool needsAllChannels = false;
    bool hasDualOffsets = false;
    bool isFixed = false;
    bool endsThread = false;
};
SModifiers ParseModifiers(const SStatement& statement, uint32_t simdWidth);

// A result word; 2 when the generation has no such instruction. Throws for an unknown opcode.
uint32_t AppendInstruction(const SStatement& statement, const STarget& target,
    Dovr3D::CVorn4LIRInstructionList& list, Dovr3D::CVorn4LIRInstruction*& out);

} // namespace lir_text
