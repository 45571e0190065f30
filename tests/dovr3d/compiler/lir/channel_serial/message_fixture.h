// Instructions that send messages, with registers of their own.
#pragma once

#include <cstring>
#include <vector>

#include "dovr3d/compiler/lir/channel_serial/alu_fixture.h"

namespace Dovr3D {

using CMessageInstructions = std::vector<CVorn4LIRInstruction*>;

// The sources have the registers of alu_fixture.h.
inline constexpr uint32_t kAnswer = 60;
inline constexpr uint32_t kPayload = 80;
inline constexpr uint32_t kMessageRegister = 2; // on generation 6

inline void NumberMessageRegisters(CVorn4LIRInstruction& instruction) {
    for (uint32_t i = 0; i < instruction.GetSourceCount(); ++i) {
        for (uint32_t half = 0; half < instruction.Source(i).count; ++half)
            instruction.SourceRegisters(i)[half] = kFirstSource + 2 * i + half;
    }
    const uint32_t payload = instruction.GetPayloadDestination();
    for (uint32_t i = 0; i < instruction.GetDestinationCount(); ++i) {
        uint32_t next = i == payload ? kPayload : kAnswer;
        for (uint32_t& reg : instruction.DestinationRegisters(i))
            reg = next++;
    }
    if (payload == CVorn4LIRInstruction::kNoDestination)
        instruction.passState.payloadRegisters[0] = kMessageRegister;
}

// Whether value numbering takes two instructions for the same.
template <class Key>
bool HaveEqualKeys(const CVorn4LIRInstruction& first, const CVorn4LIRInstruction& second) {
    Key keys[2] = {};
    for (Key& key : keys) {
        key.kind = Key::kKind;
        EXPECT_EQ((&key == keys ? first : second).GetValueNumberingHashKey(key), kSuccess);
    }
    return std::memcmp(&keys[0], &keys[1], sizeof(Key)) == 0;
}

} // namespace Dovr3D
