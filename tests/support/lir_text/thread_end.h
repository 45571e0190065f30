// Ends the thread of a test's kernel: real ones end with a message of their stage.
#pragma once

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/lir/lir_instruction.h"

namespace lir_text {

// Made by the translator for the word "end". Its code is one send with a fixed payload register
// and descriptor, whatever the kernel has computed.
class CThreadEnd final : public Dovr3D::CVorn4LIRInstruction {
public:
    static uint32_t Create(Dovr3D::CMultiPoolAllocator& pool, CThreadEnd*& out) {
        return Dovr3D::CreateInstruction(out, pool);
    }
    explicit CThreadEnd(Dovr3D::CMultiPoolAllocator& pool)
        : CVorn4LIRInstruction(pool, Dovr3D::EInstructionKind::EndOfThread, 0, 0) {}

    // The instruction leaves no result for others to read, so this answer is what shows that it is
    // needed.
    bool HasSideEffects() const override { return true; }
    bool IsEndOfThread() const override { return true; }

    uint32_t EmitCode(Dovr3D::CVorn4CodeGeneratorContext& context) override {
        constexpr uint32_t kPayload = 16;
        constexpr uint32_t kDescriptor = 0x82000010;
        Dovr3D::CVorn6EUInstructionEncoder_Align1& encoder = context.GetAlign1Encoder();
        // Begin opens the instruction, the setters fill it in, and only then is the native form
        // handed to the context, whose result is passed on.
        encoder.Begin(Dovr3D::EUOpcode::Send, 8);
        encoder.SetMaskControl(true);
        encoder.SetMessageSource(kPayload, Dovr3D::EUType::UD);
        encoder.SetImmediateSource(1, kDescriptor, Dovr3D::EUType::UD);
        return context.AddInstruction(encoder.GetNativeInstruction());
    }
};

} // namespace lir_text
