/*
 * Fetches an instruction by number and hands it to Translate; a failed fetch is passed on, and
 * EndProgram produces no code but counts as success.
 */
#include "dovr3d/compiler/translators/shader_translator.h"

#include "dovr3d/il/instruction_list.h"

namespace Dovr3D {

uint32_t CShaderTranslator::DecomposeInstruction(
    uint32_t number, const CShaderInstructionList& instructions, CVorn4LIRInstructionList& list) {
    CShaderInstruction instruction;
    const uint32_t result = instructions.GetInstruction(number, instruction);
    return Succeeded(result) && instruction.GetOpcode() != EShaderOpcode::EndProgram
               ? Translate(instruction, list)
               : result;
}

} // namespace Dovr3D
