/*
 * Maps payload registers back to the sources that fill them, and narrows loads to the components
 * that are still live. POINTER_ALIGNED_UNTYPED_READ has its components removed from its one
 * destination, while a load macro keeps an empty destination for each dropped component. If
 * nothing is live, either one stays as it is.
 */
#include "dovr3d/compiler/lir/compute/pointer_instruction_vorn7.h"

#include <algorithm>

#include "dovr3d/compiler/lir/messages/dead_components.h"

namespace Dovr3D {

// The payload holds the address and then the values, GetRegisterCount() registers each. At width
// 16 without a header, position 3 gives source 1 + 3 / 2 = 2 and index 1, the second register of
// the first value. The address of a DWords message is not found, as the message counts doublewords
// and cannot take the source unchanged.
CVorn4LIRInstruction::SPayloadElement CVorn7ComputeShaderPointerInstruction::LocateInPayload(
    uint32_t position) const {
    const uint32_t source = GetAddressSource() + position / GetRegisterCount();
    const bool isConverted =
        source == GetAddressSource() && GetOperation().message == EPointerMessage::DWords;
    return {.isFound = source < GetSourceCount() && !isConverted,
        .readSlot = GetFixedSourceCount() + source,
        .index = position % GetRegisterCount()};
}

uint32_t CVorn7ComputeShaderPointerInstruction::DropUnneededPartialWriteSources(
    const CRegisterSet& live, const CRegisterSet&, CVorn4SSAMappingTable& table) {
    if (IsLoadPointerMacro())
        return DropMacroComponents(live, table);
    if (!Is(EComputeOpcode::POINTER_ALIGNED_UNTYPED_READ))
        return kSuccess;
    const uint32_t before = GetComponentMask();
    const uint32_t mask = FindLiveComponents(*this, before, GetRegisterCount(), live);
    if (!mask || mask == before)
        return kSuccess;
    SetComponentMask(mask);
    return RemoveComponents(*this, before, mask, GetRegisterCount(), table);
}

// A component that is dropped keeps its destination, without registers: whoever replaces the macro
// counts the destinations.
uint32_t CVorn7ComputeShaderPointerInstruction::DropMacroComponents(
    const CRegisterSet& live, CVorn4SSAMappingTable& table) {
    constexpr uint32_t kComponents = 4;
    uint32_t destinations[kComponents] = {};
    uint32_t mask = 0;
    // Destinations are numbered by the first mask, not the current one: with 0b1011, component 3
    // has destination 2.
    for (uint32_t component = 0, next = 0; component < kComponents; ++component) {
        if (!(GetFirstComponentMask() >> component & 1))
            continue;
        destinations[component] = next++;
        if (IsDestinationIn(destinations[component], live))
            mask |= 1u << component;
    }
    if (!mask || mask == GetComponentMask())
        return kSuccess;

    return ChangeOperands(table, [&] {
        for (uint32_t component = 0; component < kComponents; ++component) {
            if ((GetComponentMask() & ~mask) >> component & 1)
                DropRegisters(Destination(destinations[component]));
        }
        // This must follow the loop, which needs the old mask to find what is newly dropped.
        SetComponentMask(mask);
    });
}

} // namespace Dovr3D
