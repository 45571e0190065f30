/*
 * Finds which components of an answer are still read, and takes the registers of unwanted ones out
 * of destination 0. Both functions walk four possible components in order and give registers only
 * to those in the mask, so the mask passed in must match the destination as it stands at the call.
 */
#include "dovr3d/compiler/lir/messages/dead_components.h"

#include <algorithm>

namespace Dovr3D {

namespace {

constexpr uint32_t kComponents = 4;

} // namespace

uint32_t FindLiveComponents(const CVorn4LIRInstruction& instruction, uint32_t componentMask,
    uint32_t registerCount, const CRegisterSet& live) {
    const auto answer = instruction.DestinationRegisters(0);
    uint32_t result = 0;
    for (uint32_t component = 0, first = 0; component < kComponents; ++component) {
        if (!(componentMask >> component & 1))
            continue;
        // With the binary mask 1011 and two registers each, component 3 has registers 4 and 5. One
        // live register keeps the whole component.
        const auto registers = answer.subspan(first, registerCount);
        first += registerCount;
        if (std::any_of(
                registers.begin(), registers.end(), [&](uint32_t reg) { return live.IsSet(reg); }))
            result |= 1u << component;
    }
    return result;
}

uint32_t RemoveComponents(CVorn4LIRInstruction& instruction, uint32_t from, uint32_t to,
    uint32_t registerCount, CVorn4SSAMappingTable& table) {
    return instruction.ChangeOperands(table, [&] {
        uint32_t position = instruction.Destination(0).offset;
        for (uint32_t component = 0; component < kComponents; ++component) {
            if (!(from >> component & 1))
                continue;
            if (to >> component & 1) {
                position += registerCount;
                continue;
            }
            // The position stays the same, since each removal brings the next register to it.
            for (uint32_t i = 0; i < registerCount; ++i)
                instruction.RemoveWrittenRegister(position);
        }
    });
}

} // namespace Dovr3D
