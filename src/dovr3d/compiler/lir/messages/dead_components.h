// Lets a message answer only what somebody reads.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

// Answers which components of an instruction's answer, destination 0, somebody reads. The answer
// has those in the mask, without gaps, in `registerCount` registers each.
uint32_t FindLiveComponents(const CVorn4LIRInstruction& instruction, uint32_t componentMask,
    uint32_t registerCount, const CRegisterSet& live);
// Takes the registers of all components out of the answer that are in `from`, but not in `to`.
uint32_t RemoveComponents(CVorn4LIRInstruction& instruction, uint32_t from, uint32_t to,
    uint32_t registerCount, CVorn4SSAMappingTable& table);

} // namespace Dovr3D
