#include "dovr3d/compiler/lir/common/init_instruction.h"

namespace Dovr3D {

uint32_t CVorn4InitInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EInitOpcode opcode, uint32_t registerCount,
    CVorn4InitInstruction*& out) {
    return CreateInstructionFor<CVorn4InitInstruction>(
        descriptor, out, pool, opcode, registerCount);
}

uint32_t CVorn4InitInstruction::SetUpOperands() {
    const bool definesFlag = Is(EInitOpcode::Flag);
    const uint32_t result =
        AllocateOperandTables({.fixedDestinations = definesFlag, .destinations = !definesFlag});
    if (!Succeeded(result))
        return result;
    if (!definesFlag)
        SetDestinationRegisterCount(0, registerCount_);
    return AllocateRegisterArrays();
}

} // namespace Dovr3D
