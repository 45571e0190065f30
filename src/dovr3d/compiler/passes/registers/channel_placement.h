// Which channels of the dispatch the elements of a register belong to.
//
// While one arm of a conditional runs, the channels of the other one wait. Their values may lie in
// the same registers as long as every write leaves their elements alone. That holds between two
// values that lie in the same channels; any other write would destroy what waits.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CVorn4LIRInstruction;

enum class EChannelPlacement : uint8_t {
    None, // nobody writes the register
    // Written for all channels at once, or now for these and now for those.
    Any,
    // A doubleword for each channel of a quarter of the dispatch, whose number is added.
    Quarter,
    // A quadword for each channel of an eighth, whose number is added.
    Eighth = Quarter + 4,
};
inline constexpr uint32_t kChannelPlacements = 14;

// The placement of one register of a destination. `partition` is what GetWrittenSlotPartition
// answers, `index` the register's place in the destination.
EChannelPlacement GetChannelPlacement(uint32_t partition, uint32_t index);

// Whether one register can hold now a value of the first, now one of the second.
constexpr bool AreCompatible(EChannelPlacement first, EChannelPlacement second) {
    return first == second || first <= EChannelPlacement::Any || second <= EChannelPlacement::Any;
}
// The placement of a register that gets writes of both.
constexpr EChannelPlacement Unite(EChannelPlacement first, EChannelPlacement second) {
    return first == second ? first : EChannelPlacement::Any;
}

// Whether the instruction writes into its flags the bits of channels that don't run, too.
bool WritesFlagsOfAllChannels(const CVorn4LIRInstruction& instruction);

} // namespace Dovr3D
