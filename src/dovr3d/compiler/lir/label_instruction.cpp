/*
 * Keeps a label's number in immediate 0, its only operand, and passes it to the code generator's
 * context when its turn comes in the code.
 */
#include "dovr3d/compiler/lir/label_instruction.h"

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"

namespace Dovr3D {

uint32_t CVorn4LabelInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, uint32_t label, CVorn4LabelInstruction*& out) {
    const uint32_t result = CreateInstructionFor<CVorn4LabelInstruction>(descriptor, out, pool);
    // The number is stored only if there is an instruction; the result is returned either way.
    if (out)
        out->SetImmediate(0, label);
    return result;
}

uint32_t CVorn4LabelInstruction::SetUpOperands() {
    const uint32_t result = AllocateOperandTables({.immediates = 1});
    return Succeeded(result) ? AllocateRegisterArrays() : result;
}

uint32_t CVorn4LabelInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return context.AddLabel(GetLabel());
}

} // namespace Dovr3D
