// Writes native instructions down as single calls, for the emission of one low-level instruction:
//
//     CNativeEmitter emitter(context, *this);
//     emitter.Emit(EUOpcode::Add, {.channels = 8}, emitter.GetDestination(0),
//         emitter.GetSource(0), Immediate(4));
//     return emitter.GetResult();
//
// Unless told otherwise the native instructions run in the channels in which the low-level one
// does. The first failure is kept and nothing is added after it, so that no step needs a test of
// its own.
#pragma once

#include <cstdint>
#include <span>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/native_operand.h"

namespace Dovr3D {

class CNativeEmitter {
public:
    static constexpr uint32_t kNoFlag = 0xFFFFFFFF;

    enum class EMask : uint8_t {
        Own,    // what the low-level instruction asks for
        Active, // the channels that are switched on
        All,
    };

    struct SExecution {
        uint32_t channels = 8;
        // Whether this is the second instruction of a value that takes two.
        bool isSecondPart = false;
        EMask mask = EMask::Own;
        EUCondition condition = EUCondition::None;
        EUMathFunction function = {};
        EUPredicate predicate = EUPredicate::None;
        bool isPredicateInverted = false;
        // The flag that the condition writes or the predicate reads, by the compiler's number.
        uint32_t flag = kNoFlag;
        bool saturates = false;
        bool writesAccumulator = false;
        // Runs in the last four of eight channels.
        bool isSecondNibble = false;
        // Runs as if for the first channels of the dispatch, which alone have integers in the
        // accumulator from generation 7 on. Needs EMask::All.
        bool isInFirstQuarter = false;
    };

    struct SMessage {
        uint32_t payload = 0; // the first register, in the hardware's numbers
        // The register that takes the answer.
        SNativeOperand response = NullRegister();
        // The message's descriptor: an immediate, or a0.0.
        SNativeOperand descriptor;
        // Has the thread go on with its next instruction before others get their turn.
        bool isUninterrupted = false;
        // Has the message wait for earlier threads that draw the same pixels.
        bool isInDrawingOrder = false;
    };

    CNativeEmitter(CVorn4CodeGeneratorContext& context, const CVorn4LIRInstruction& instruction)
        : context_(context), instruction_(&instruction), encoder_(context.GetAlign1Encoder()) {}
    // Emits code that no low-level instruction stands for, at the end of a kernel that the context
    // has finished with. Only the hardware's registers can be operands then.
    CNativeEmitter(
        CVorn4CodeGeneratorContext& context, CVorn4CodeGeneratorContext::CKernelStream& stream)
        : context_(context), encoder_(context.GetAlign1Encoder()), stream_(&stream) {}

    uint32_t GetResult() const { return result_; }
    bool HasFailed() const { return !Succeeded(result_); }
    // Takes over the result of a step that was done without this emitter; a failure is kept.
    void Follow(uint32_t result) {
        if (!HasFailed())
            result_ = result;
    }

    // ---- Operands. Register numbers are the compiler's.

    SNativeOperand GetRegister(uint32_t reg, EUType type = EUType::UD) const;
    SNativeOperand GetFlag(uint32_t flag) const;
    // Answers the register's place in bytes, as address registers name it.
    uint32_t GetByteAddress(uint32_t reg) const;
    // Answers register `index` of the operand. A scalar source is the same for each index; a source
    // without registers is its immediate.
    SNativeOperand GetSource(uint32_t source, uint32_t index = 0) const;
    SNativeOperand GetDestination(uint32_t destination, uint32_t index = 0) const {
        return GetRegister(instruction_->DestinationRegisters(destination)[index]);
    }
    // A register of a message's payload.
    SNativeOperand GetPayload(uint32_t number, EUType type = EUType::UD) const {
        return {.file = encoder_.GetMessageRegisterFile(), .type = type, .number = number};
    }

    // ---- Instructions

    // The execution for one or two registers of a value, from its register `index` on.
    SExecution GetExecution(uint32_t index, uint32_t registers) const;

    void Emit(EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source);
    void Emit(EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source0, const SNativeOperand& source1);
    // Instructions with three sources have eight channels at most. The sources are registers:
    // vectors, or one element for all channels.
    void Emit(EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source0, const SNativeOperand& source1,
        const SNativeOperand& source2);
    // Emits an instruction on vectors of four components, whose operands have swizzles and a write
    // mask. It has eight channels at most. A source whose region has no vertical stride is the same
    // vector for all.
    void EmitVector(EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source);
    void EmitVector(EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source0, const SNativeOperand& source1);
    void Move(const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source) {
        Emit(EUOpcode::Mov, execution, destination, source);
    }
    // Computes destination = source + value, also for an immediate source.
    void AddValue(const SExecution& execution, const SNativeOperand& destination,
        const SNativeOperand& source, uint32_t value);
    // Copies the registers of a value, all at the same time: any of them may be read and written.
    void CopyRegisters(std::span<const uint32_t> to, std::span<const uint32_t> from);
    void Send(const SExecution& execution, EUSharedFunction function, const SMessage& message);
    void SendToDataPort(const SExecution& execution, EUDataPort port, const SMessage& message);
    // Sends a message whose answer is vectors.
    void SendForVectors(
        const SExecution& execution, EUSharedFunction function, const SMessage& message);

    // Sets the compiler's flag in the channels in which the values differ.
    void WriteFlag(SExecution execution, uint32_t flag, const SNativeOperand& source,
        const SNativeOperand& other = Immediate(0));
    // Sets the compiler's flag in the channels that are switched on and clears it in the others.
    void ReadActiveChannels(SExecution execution, uint32_t flag);
    // Writes 1 where the flag is set, else 0.
    void ReadFlag(SExecution execution, const SNativeOperand& destination, uint32_t flag);
    // Makes arithmetic on doubles keep denormals. The code for that is emitted once for each
    // kernel.
    void KeepDenormals();
    // Writes 0 to 7 to the channels of one register.
    void NumberChannels(SExecution execution, const SNativeOperand& destination);

    // The type by which an instruction names a message's registers: sixteen channels of doublewords
    // would be more than an operand may have.
    static constexpr EUType GetMessageType(const SExecution& execution) {
        return execution.channels > 8 ? EUType::UW : EUType::UD;
    }

private:
    void Begin(EUOpcode opcode, const SExecution& execution);
    void Begin(CVorn6EUInstructionEncoder& encoder, EUOpcode opcode, const SExecution& execution);
    void BeginVector(
        EUOpcode opcode, const SExecution& execution, const SNativeOperand& destination);
    void CompleteSend(const SMessage& message);
    void SetDestination(const SNativeOperand& operand);
    void SetSource(uint32_t source, const SNativeOperand& operand);
    void SetVectorSource(uint32_t source, const SNativeOperand& operand);
    void SwitchOnNullCompare(
        CVorn6EUInstructionEncoder& encoder, EUOpcode opcode, const SNativeOperand& destination);
    void Add(CVorn6EUInstructionEncoder& encoder);

    CVorn4CodeGeneratorContext& context_;
    const CVorn4LIRInstruction* instruction_ = nullptr;
    CVorn6EUInstructionEncoder_Align1& encoder_;
    CVorn4CodeGeneratorContext::CKernelStream* stream_ = nullptr;
    uint32_t result_ = kSuccess;
};

// kOnce and kWholeRegister run whichever channels are switched on: kOnce for a single element,
// kWholeRegister for all of a register.
inline constexpr CNativeEmitter::SExecution kOnce = {
    .channels = 1, .mask = CNativeEmitter::EMask::All};
inline constexpr CNativeEmitter::SExecution kWholeRegister = {
    .channels = 8, .mask = CNativeEmitter::EMask::All};

} // namespace Dovr3D
