// The steps of which the system routines of all generations are made. All run in every channel.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

class CRoutineWriter {
public:
    using Operand = const SNativeOperand&;

    static constexpr uint32_t kRegisterSize = 32;
    // How many registers one message can move.
    static constexpr uint32_t kMostRegisters = 4;

    CRoutineWriter(
        CVorn4CodeGeneratorContext& context, CVorn4CodeGeneratorContext::CKernelStream& stream)
        : context_(context), emitter_(context, stream) {}

    uint32_t GetResult() const { return emitter_.GetResult(); }
    uint32_t GetGeneralRegisterCount() const {
        return context_.GetKernelCaps().generalRegisterCount;
    }
    SNativeOperand Message(uint32_t number) const { return emitter_.GetPayload(number); }
    // Where in the buffer the routine is at work, in units of 16 bytes.
    SNativeOperand Offset() const;

    void Enter();
    void WaitForDebugger();
    // Ends the routine. Offset() then must hold the reasons to stop that the debugger has left set.
    void Leave();
    void MarkAllReasons();

    // Copies `count` doublewords.
    void Move(Operand to, Operand from, uint32_t count = 8);
    // Waits until the answer of a message has arrived in the register.
    void Touch(Operand reg) { Move(reg, reg); }
    // BeginChannelTest and then TestChannels put into flag register f0.`half` which channels of
    // that half are switched on. They overwrite r4.
    void BeginChannelTest();
    void TestChannels(uint32_t half);

    // Computes into `place` where this thread's own area begins, if each thread has `size` bytes.
    void LocateArea(Operand place, uint32_t size);
    void LocateFillArea(uint32_t saveSize, uint32_t fillSize);
    // Writes the registers behind the header to `offset` bytes beyond `base`. With `commit` the
    // write is answered in that register.
    void Write(Operand header, uint32_t registers, uint32_t offset, Operand base,
        Operand commit = NullRegister());
    void Write(Operand header, uint32_t registers, uint32_t offset) {
        Write(header, registers, offset, Offset());
    }
    void Read(Operand header, Operand first, uint32_t registers, uint32_t offset);

private:
    void Compute(EUOpcode opcode, Operand result, Operand first, Operand second);
    void Send(Operand header, Operand base, uint32_t offset, Operand answer, uint32_t descriptor);

    CVorn4CodeGeneratorContext& context_;
    CNativeEmitter emitter_;
};

// These functions write the routine for a generation, and answer how many bytes of the buffer each
// thread needs.
uint32_t WriteVorn6Routine(CRoutineWriter& w);
uint32_t WriteVorn7Routine(CRoutineWriter& w);

} // namespace Dovr3D
