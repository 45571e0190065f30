/*
 * Maps an opcode to its mnemonic by position, so the list must run in number order without gaps
 * from zero.
 */
#include "dovr3d/il/opcode_table.h"

namespace Dovr3D {

const char* GetOpcodeName(EShaderOpcode opcode) {
    static constexpr std::array<const char*, kShaderOpcodeCount> kNames = {
#define OPCODE(number, name, mnemonic, ...) mnemonic,
#include "dovr3d/il/opcode_list.inc"
#undef OPCODE
    };
    const auto number = static_cast<uint32_t>(opcode);
    return number < kShaderOpcodeCount ? kNames[number] : "";
}

} // namespace Dovr3D
