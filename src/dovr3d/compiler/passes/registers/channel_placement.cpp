/*
 * Derives from a destination's partition which channels a register's elements belong to, and tells
 * which instructions write flags beyond the running channels.
 */
#include "dovr3d/compiler/passes/registers/channel_placement.h"

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

EChannelPlacement GetChannelPlacement(uint32_t partition, uint32_t index) {
    const uint32_t headerLength = GetHeaderLength(partition);
    const uint32_t part = partition & ~kHeaderPlacements;
    if (index < headerLength || part < kHalfPlacement)
        return EChannelPlacement::Any;
    // Pairs are counted from behind the header; an odd header length would otherwise swap their
    // halves.
    index -= headerLength;
    const auto select = [](EChannelPlacement first, uint32_t number) {
        return static_cast<EChannelPlacement>(static_cast<uint32_t>(first) + number);
    };
    // Values of sixteen channels, and doubles of eight, take registers in pairs.
    if (part < kQuarterPlacement)
        return select(EChannelPlacement::Quarter, 2 * (part - kHalfPlacement) + index % 2);
    if (part < kDoublePrecisionPlacement)
        return select(EChannelPlacement::Quarter, part - kQuarterPlacement);
    return select(EChannelPlacement::Eighth, 2 * (part - kDoublePrecisionPlacement) + index % 2);
}

bool WritesFlagsOfAllChannels(const CVorn4LIRInstruction& instruction) {
    using enum ECommonOpcode;
    return instruction.IsNoMask() || instruction.GetKind() == EInstructionKind::PixelAlu ||
           (instruction.GetKind() == EInstructionKind::DataMovement &&
               (instruction.Is(MASKTOFLAG) || instruction.Is(REGBITSTOFLAG) ||
                   instruction.Is(ACTIVE_CHANNEL_MASK)));
}

} // namespace Dovr3D
