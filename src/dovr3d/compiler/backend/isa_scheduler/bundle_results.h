// What the instructions of a bundle write, to find out whether another one must wait for them.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "dovr3d/compiler/backend/isa_scheduler/instruction_info.h"
#include "dovr3d/compiler/backend/isa_scheduler/operand_presence_table.h"
#include "dovr3d/compiler/backend/isa_scheduler/register_range.h"

namespace Dovr3D {

class CVorn6EUInstructionDecoder;

namespace ISAScheduler {

class CBundleResults {
public:
    CBundleResults(CVorn6EUInstructionDecoder& decoder, uint32_t generation)
        : decoder_(decoder), operands_(GetOperandPresence(generation)) {}

    void Add(const CInstInfo& instruction);
    bool Touches(const CInstInfo& instruction) const;

private:
    // The bits of a register's sixteen lanes, and one for messages. Messages take and fill whole
    // registers, so they are compared by register, not by lane.
    static constexpr uint32_t kAllLanes = 0xFFFF;
    static constexpr uint32_t kMessage = 0x10000;

    struct SFootprint {
        uint32_t slot = 0;
        uint32_t lanes = 0;
        uint32_t nextLanes = 0; // lanes in the next register
    };

    static bool IsRegister(const SRegisterAccess& access) {
        return access.range.registerClass == ERegisterClass::General ||
               access.range.registerClass == ERegisterClass::Message;
    }
    static uint32_t SpreadComponents(uint32_t components);
    SFootprint GetFootprint(const SEUInstruction& instruction, EURegisterFile file, uint32_t number,
        uint32_t lanes) const;
    SFootprint GetDestination(const SEUInstruction& instruction) const;
    SFootprint GetSource(const SEUInstruction& instruction, uint32_t source) const;
    bool Meets(const SFootprint& footprint) const {
        return (lanes_[footprint.slot] & footprint.lanes) ||
               (lanes_[footprint.slot + 1] & footprint.nextLanes);
    }

    CVorn6EUInstructionDecoder& decoder_;
    const COperandPresence& operands_;
    std::array<uint32_t, kSlotCount + 1> lanes_{};
};

} // namespace ISAScheduler
} // namespace Dovr3D
