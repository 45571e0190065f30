#include "dovr3d/compiler/passes/registers/register_moves.h"

#include <algorithm>

namespace Dovr3D {

bool IsMove(const CVorn4LIRInstruction& instruction) {
    if (!instruction.IsCopy() && !instruction.IsSplit() && !instruction.IsJoin())
        return false;
    // The instruction does more than move if a scalar source spreads one element, if an immediate
    // has lost its registers, or if a partial write reads more than it moves.
    const auto slots = instruction.ReadSlots();
    const bool isPlain = std::ranges::all_of(slots, [](const SReadSlot& slot) {
        return !slot.isScalar && !slot.isReplicatedVector && slot.swizzle == kIdentitySwizzle;
    });
    // A join of flags has a destination for its temporary values behind the joined one.
    const size_t moved = instruction.IsJoin() && instruction.GetFixedDestinationCount()
                             ? instruction.WrittenSlots()[0].count
                             : instruction.WrittenRegisters().size();
    return isPlain && instruction.ReadRegisters().size() == moved;
}

SRegisterMove FindPayloadMove(
    const CVorn4LIRInstruction& instruction, uint32_t destination, uint32_t position) {
    const SWrittenSlot& payload = instruction.Destination(destination);
    const auto first = instruction.LocatePayloadElement(destination, position);
    if (!first.isFound || first.index)
        return {};
    const SReadSlot& source = instruction.ReadSlots()[first.readSlot];
    if (source.count > payload.count - position)
        return {};
    for (uint32_t i = 1; i < source.count; ++i) {
        const auto next = instruction.LocatePayloadElement(destination, position + i);
        if (!next.isFound || next.readSlot != first.readSlot || next.index != i)
            return {};
    }
    return {source.offset, payload.offset + position, source.count};
}

} // namespace Dovr3D
