// How tests name the opcodes of the shader language.
#pragma once

#include "dovr3d/il/opcode_table.h"

namespace Dovr3D {

// The mnemonic, or "" for what is no instruction.
inline const char* GetOpcodeName(EShaderOpcode opcode) {
    static constexpr const char* kNames[] = {
#define OPCODE(number, name, mnemonic, ...) mnemonic,
#include "dovr3d/il/opcode_list.inc"
#undef OPCODE
    };
    const auto number = static_cast<uint32_t>(opcode);
    return number < kShaderOpcodeCount ? kNames[number] : "";
}

} // namespace Dovr3D
