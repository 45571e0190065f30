// Writes the short sequences with which a thread talks to the units around it. They concern the
// thread, not its channels, so they run whatever the execution mask:
//
//     CUnmaskedSequence sequence(context);
//     sequence.Add(EUOpcode::Mov, 8, General(header), General(payload));
//     sequence.Add(EUOpcode::Or, 1, General(header, 2), General(header, 2), Immediate(bits));
//     sequence.Send(EUSharedFunction::Gateway, kNullOperand, header, descriptor);
//     return sequence.GetResult();
//
// Nothing is written any more after the first failure.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "services/result.h"

namespace Dovr3D {

struct SSequenceOperand {
    EURegisterFile file = EURegisterFile::Architecture;
    uint32_t number = EURegister::kNull; // an immediate's value
    uint32_t element = 0;
    EUType type = EUType::UD;
    // Of a source; without one each channel reads its own element.
    std::optional<SEURegion> region = {};
};
inline constexpr SSequenceOperand kNullOperand;

constexpr SSequenceOperand General(
    uint32_t number, uint32_t element = 0, EUType type = EUType::UD) {
    return {EURegisterFile::General, number, element, type};
}
constexpr SSequenceOperand Architecture(
    uint32_t number, uint32_t element = 0, EUType type = EUType::UD) {
    return {EURegisterFile::Architecture, number, element, type};
}
constexpr SSequenceOperand Immediate(uint32_t value, EUType type = EUType::UD) {
    return {EURegisterFile::Immediate, value, 0, type};
}

class CUnmaskedSequence {
public:
    using CKernelStream = CVorn4CodeGeneratorContext::CKernelStream;

    explicit CUnmaskedSequence(CVorn4CodeGeneratorContext& context)
        : context_(context), encoder_(context.GetAlign1Encoder()) {}
    // For a kernel that the context has finished with: the instructions go to the end of its
    // stream.
    CUnmaskedSequence(CVorn4CodeGeneratorContext& context, CKernelStream& stream)
        : context_(context), encoder_(context.GetAlign1Encoder()), stream_(&stream) {}

    // Of the instructions that follow.
    void SetQuarter(uint32_t quarter) { quarter_ = quarter; }

    void Add(EUOpcode opcode, uint32_t channels, const SSequenceOperand& destination,
        const SSequenceOperand& source0, const std::optional<SSequenceOperand>& source1 = {}) {
        Begin(opcode, channels, destination);
        SetSource(0, source0);
        if (source1)
            SetSource(1, *source1);
        Finish();
    }
    // The message begins in a message register on generation 6, in a general one on later ones.
    void Send(EUSharedFunction function, const SSequenceOperand& response, uint32_t message,
        uint32_t descriptor, uint32_t channels = 8) {
        Begin(EUOpcode::Send, channels, response);
        encoder_.SetSharedFunctionId(function);
        encoder_.SetMessageSource(message, EUType::UD);
        encoder_.SetImmediateSource(1, descriptor, EUType::UD);
        Finish();
    }
    // Stops the thread until the gateway has notified it.
    void WaitForNotification() {
        constexpr SSequenceOperand kNotification = Architecture(EURegister::kNotification);
        Add(EUOpcode::Wait, 1, kNotification, kNotification, kNullOperand);
    }

    uint32_t GetResult() const { return result_; }

private:
    void Begin(EUOpcode opcode, uint32_t channels, const SSequenceOperand& destination) {
        encoder_.Begin(opcode, channels);
        encoder_.SetCompressionControl(quarter_);
        encoder_.SetMaskControl(true);
        encoder_.SetDestination(
            destination.file, destination.number, destination.element, destination.type);
    }
    void SetSource(uint32_t source, const SSequenceOperand& operand) {
        if (operand.file == EURegisterFile::Immediate) {
            encoder_.SetImmediateSource(source, operand.number, operand.type);
            return;
        }
        encoder_.SetSource(source, operand.file, operand.number, operand.element, operand.type);
        if (operand.region)
            encoder_.SetSourceRegion(source, *operand.region);
    }
    void Finish() {
        if (!Succeeded(result_))
            return;
        SEUInstruction& instruction = encoder_.GetNativeInstruction();
        if (!stream_) {
            result_ = context_.AddInstruction(instruction);
        } else if (void* place = stream_->Reserve(kNativeInstructionSize)) {
            std::memcpy(place, &instruction, kNativeInstructionSize);
        } else {
            result_ = kOutOfMemory;
        }
    }

    CVorn4CodeGeneratorContext& context_;
    CVorn6EUInstructionEncoder_Align1& encoder_;
    CKernelStream* stream_ = nullptr;
    uint32_t quarter_ = 0;
    uint32_t result_ = kSuccess;
};

} // namespace Dovr3D
