/*
 * Emits what frames a compute thread: a "nop" for EXECUTION_MASK_PUSH, a move of zeros for
 * CLEAR_FLAG_REGISTERS and a message to the thread spawner for END_OF_THREAD. Only the last has a
 * source and a payload. SetUpOperands reserves both, and EmitCode copies the header from one to
 * the other before it sends.
 */
#include "dovr3d/compiler/lir/compute/compute_control.h"

#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

using enum EComputeOpcode;

uint32_t CVorn6ComputeShaderControlInstruction::SetUpOperands() {
    if (!IsBetween(static_cast<EComputeOpcode>(GetOpcode()), END_OF_THREAD, CLEAR_FLAG_REGISTERS))
        return kInvalidRequest;
    // The answer serves as a count: 1 for END_OF_THREAD, otherwise 0.
    const uint32_t sources = IsEndOfThread();
    const uint32_t result = AllocateOperandTables(
        {.fixedSources = Is(EXECUTION_MASK_PUSH), .sources = sources, .immediates = sources});
    if (!Succeeded(result))
        return result;
    if (IsEndOfThread())
        SetSourceRegisterCount(0, 1);
    passState.payloadLength = sources;
    return AllocateRegisterArrays();
}

uint32_t CVorn6ComputeShaderControlInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    using EMask = CNativeEmitter::EMask;
    if (Is(EXECUTION_MASK_PUSH)) {
        CVorn6EUInstructionEncoder& encoder = context.GetAlign1Encoder();
        // The opcode computes nothing; its flag matters as an operand only.
        encoder.Begin(EUOpcode::Nop, 8);
        return context.AddInstruction(encoder.GetNativeInstruction());
    }
    CNativeEmitter emitter(context, *this);
    if (Is(CLEAR_FLAG_REGISTERS)) {
        // Two words are cleared, whichever channels are switched on.
        emitter.Move(
            {.channels = 2, .mask = EMask::All}, emitter.GetFlag(0), Immediate(0, EUType::UW));
    } else {
        // The message reads its header from the payload register, so the copy must come first.
        const uint32_t payload = context.GetRegisterNumber(GetPayloadRegister());
        emitter.Move(kWholeRegister, emitter.GetPayload(payload), emitter.GetSource(0));
        emitter.Send({.mask = EMask::Active}, EUSharedFunction::ThreadSpawner,
            {.payload = payload,
                .descriptor = Immediate(context.GetMessageDescriptors().BuildEndOfThreadDescriptor(
                    {.endOfThread = true, .bit4 = true}))});
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
