// How the translators name the flag of a branch.

#include "dovr3d/compiler/backend/registers/temporary_register.h"
#include "dovr3d/compiler/lir/common/flow_control.h"
#include "dovr3d/compiler/lir/translated_operand.h"

namespace Dovr3D {

void CVorn6CommonFlowControlInstruction::SetFlagOperand(const STranslatedSource& operand) {
    const CTemporaryRegister* map = operand.registerMap;
    if (!map || !map->IsAssigned() || !GetFixedSourceCount())
        return;
    uint32_t row = 0;
    for (uint32_t& flag : RegistersOf(ReadSlots()[0]))
        flag = map->GetRegister(row++, 0, GetSelector(operand.swizzle, 0));
}

} // namespace Dovr3D
