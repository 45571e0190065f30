#include "dovr3d/compiler/passes/ssa/phi_instruction.h"

namespace Dovr3D {

uint32_t CVorn4PhiInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EPhiOpcode opcode, uint32_t sourceCount, uint32_t key,
    CVorn4PhiInstruction*& out) {
    return CreateInstructionFor<CVorn4PhiInstruction>(
        descriptor, out, pool, opcode, sourceCount, key);
}

CVorn4PhiInstruction::CVorn4PhiInstruction(
    CMultiPoolAllocator& pool, EPhiOpcode opcode, uint32_t sourceCount, uint32_t key)
    : CVorn4LIRInstruction(pool, EInstructionKind::Phi, static_cast<uint32_t>(opcode), 0),
      sourceCount_(sourceCount), key_(key) {}

uint32_t CVorn4PhiInstruction::SetUpOperands() {
    SOperandCounts counts;
    if (IsFlagPhi()) {
        counts.fixedSources = sourceCount_;
        counts.fixedDestinations = 1;
    } else {
        counts.sources = counts.immediates = sourceCount_;
        counts.destinations = 1;
    }
    const uint32_t result = AllocateOperandTables(counts);
    if (!Succeeded(result))
        return result;
    for (SReadSlot& slot : ReadSlots())
        slot.count = 1;
    for (SWrittenSlot& slot : WrittenSlots())
        slot.count = 1;
    return AllocateRegisterArrays();
}

uint32_t& CVorn4PhiInstruction::Value(uint32_t predecessor) {
    return RegistersOf(ReadSlots()[predecessor])[0];
}

uint32_t& CVorn4PhiInstruction::Result() {
    return RegistersOf(WrittenSlots()[0])[0];
}

void CVorn4PhiInstruction::UpdateNonMultipleSet(
    uint32_t divisor, CRegisterSet& nonMultiples, bool& changed) const {
    for (uint32_t i = 0; i < GetSourceCount(); ++i) {
        if (!IsSourceKnownMultiple(i, divisor, nonMultiples))
            return AddDestinationRegistersToSet(0, nonMultiples, changed);
    }
}

} // namespace Dovr3D
