#include "dovr3d/compiler/lir/common/data_movement_vorn7.h"

namespace Dovr3D {

using enum ECommonOpcode;

bool CVorn7CommonDataMovementInstruction::IsOrderingBarrier() const {
    return IsBetween(GetCommonOpcode(), SET_RTZ, SET_RTNE);
}

bool CVorn7CommonDataMovementInstruction::HasMessageHeader() const {
    switch (GetCommonOpcode()) {
    case LOADSCATTEREDCONSTANT:
    case LOADDUALCONSTANT_I:
    case LOADDUALCONSTANT:
        return false;
    case READDUALINSTANCEINPUTSCRATCHREG:
        return true;
    default:
        return CVorn4CommonDataMovementInstruction::HasMessageHeader();
    }
}

bool CVorn7CommonDataMovementInstruction::HasSourceDestinationConflict() const {
    // The payload is built, and halves are joined, while sources are still to be read.
    return IsMessage() || (Is(GET_VALUE_FROM_ACTIVE_CHANNEL) && GetDestinationCount() > 1) ||
           CVorn4CommonDataMovementInstruction::HasSourceDestinationConflict();
}

bool CVorn7CommonDataMovementInstruction::IsFixedRegisterWrittenSlot(uint32_t destination) const {
    return IsMessage() && destination + 1 == GetDestinationCount();
}

uint32_t CVorn7CommonDataMovementInstruction::GetPayloadRegister() const {
    return IsMessage() ? DestinationRegisters(GetDestinationCount() - 1)[0] : 0;
}

// Which channel is active depends on where the question is asked, but not within a block.
bool CVorn7CommonDataMovementInstruction::IsValueNumberingCandidate() const {
    return Is(GET_ACTIVE_CHANNEL) ||
           CVorn4CommonDataMovementInstruction::IsValueNumberingCandidate();
}

bool CVorn7CommonDataMovementInstruction::IsFullValueNumberingCandidate() const {
    return !Is(GET_ACTIVE_CHANNEL) &&
           CVorn4CommonDataMovementInstruction::IsFullValueNumberingCandidate();
}

uint32_t CVorn7CommonDataMovementInstruction::GetWrittenSlotPartition(uint32_t destination) const {
    constexpr uint32_t kWhole = 1;
    constexpr uint32_t kFirstQuarter = 4;

    if (IsNoMask() || IsFixedRegisterWrittenSlot(destination))
        return kWhole;
    return Is(READDUALINSTANCEINPUTSCRATCHREG)
               ? kFirstQuarter
               : CVorn4CommonDataMovementInstruction::GetWrittenSlotPartition(destination);
}

} // namespace Dovr3D
