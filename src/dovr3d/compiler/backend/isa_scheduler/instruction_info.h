// What the scheduler knows of a single instruction.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "dovr3d/compiler/backend/eu/native_instruction.h"
#include "dovr3d/compiler/backend/isa_scheduler/machine_model.h"
#include "dovr3d/compiler/backend/isa_scheduler/register_range.h"
#include "dovr3d/compiler/backend/isa_scheduler/send_message.h"

namespace Dovr3D {

class CVorn6EUInstructionDecoder;

namespace ISAScheduler {

// Why a later instruction must stay behind an earlier one.
enum class EEdgeKind : uint8_t {
    Barrier,
    ReadAfterWrite,
    WriteAfterRead,
    WriteAfterWrite,
};

// Whether other instructions may move across this one, and if not, why.
enum class EBarrier : uint8_t { None, Barrier, FlowControl };

enum class EAccess : uint8_t {
    Read,
    Write,
    // The message registers of a send. Two sends that share one keep their order, as if they wrote
    // it.
    Payload,
};

struct SRegisterAccess {
    EAccess access;
    SRegisterRange range;
};

// Describes one instruction, which stays where it is.
class CInstInfo {
public:
    // Fails for an execution size that no instruction has.
    uint32_t Analyze(const SEUInstruction& instruction, CVorn6EUInstructionDecoder& decoder,
        uint32_t generation);

    const SEUInstruction& GetInstruction() const { return *instruction_; }
    uint32_t GetChannels() const { return channels_; }
    // Answers false for an instruction whose registers are only known when the kernel runs. It
    // keeps its whole block from being reordered.
    bool IsAnalyzable() const { return isAnalyzable_; }
    EBarrier GetBarrier() const { return barrier_; }
    bool IsSend() const { return isSend_; }
    const SendMsgDescriptor& GetMessage() const { return message_; }

    // Whether the instruction touches the accumulator, by name or implicitly.
    bool ReadsAccumulator() const { return readsAccumulator_; }
    bool WritesAccumulator() const { return writesAccumulator_; }

    // Answers all registers and memory that the instruction touches, but for accumulators that it
    // doesn't name.
    std::span<const SRegisterAccess> GetAccesses() const {
        return std::span(accesses_).first(accessCount_);
    }

    uint32_t GetIssueCycles(const SMachineModel& model) const {
        return (channels_ < 8 ? 1 : channels_ / 8) * model.issue;
    }
    // Answers how many cycles a later instruction waits that depends on this one.
    uint32_t GetEdgeLatency(
        EEdgeKind kind, ERegisterClass registerClass, const SMachineModel& model) const;

private:
    friend class COperandReader;

    // There is room for three sources, a destination, the flags read and the flags written.
    static constexpr uint32_t kMostAccesses = 6;

    const SEUInstruction* instruction_;
    uint8_t channels_;
    bool isAnalyzable_;
    bool isSend_;
    bool readsAccumulator_;
    bool writesAccumulator_;
    EBarrier barrier_;
    SendMsgDescriptor message_;
    uint8_t accessCount_;
    std::array<SRegisterAccess, kMostAccesses> accesses_;
};

} // namespace ISAScheduler
} // namespace Dovr3D
