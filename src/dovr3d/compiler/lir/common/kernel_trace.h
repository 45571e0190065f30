// Records when each thread of a kernel began and ended, in a buffer that a profiler reads. From
// generation 7 on.
//
// PROLOGTRACE begins the thread's record and takes a number for it from a counter in memory,
// IPTRACE notes in it which kernel it is, and EPILOGTRACE completes it and writes it to the place
// that the number stands for. The record fills one register. Until then it is kept, with the
// number, by the operands:
//
//     PROLOGTRACE   destination 0: the number; 1: scratch; 2: the record. Source 0: the record so
//                   far. Immediate 0: what identifies the kernel
//     IPTRACE       destination 0: the record
//     EPILOGTRACE   sources 0 to 2: the destinations of PROLOGTRACE. Destination 0: the message
//
// or by the last three registers of the kernel, whatever the operands say.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CNativeEmitter;

class CVorn7CommonKernelTraceInstruction final : public CVorn4LIRInstruction {
public:
    // `registerCount` is the size of the destination of IPTRACE.
    static uint32_t Create(CMultiPoolAllocator& pool, ECommonOpcode opcode, uint32_t simdWidth,
        uint32_t registerCount, bool usesLastRegisters, CVorn7CommonKernelTraceInstruction*& out) {
        return CreateInstruction(out, pool, opcode, simdWidth, registerCount, usesLastRegisters);
    }
    CVorn7CommonKernelTraceInstruction(CMultiPoolAllocator& pool, ECommonOpcode opcode,
        uint32_t simdWidth, uint32_t registerCount, bool usesLastRegisters)
        : CVorn4LIRInstruction(
              pool, EInstructionKind::KernelTrace, static_cast<uint32_t>(opcode), simdWidth),
          registerCount_(registerCount), usesLastRegisters_(usesLastRegisters) {}

    ECommonOpcode GetCommonOpcode() const { return static_cast<ECommonOpcode>(GetOpcode()); }

    bool HasSideEffects() const override { return true; }
    bool IsInstrumentation() const override { return true; }
    bool IsOrderingBarrier() const override { return true; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    void EmitPrologue(const CVorn4CodeGeneratorContext& context, CNativeEmitter& emitter) const;
    void EmitEpilogue(const CVorn4CodeGeneratorContext& context, CNativeEmitter& emitter) const;

    uint32_t registerCount_;
    bool usesLastRegisters_;
};

// The epilogue of hull shaders, whose kernels are complete before it can stand anywhere: it goes to
// the end of the stream and finds everything in the kernel's last registers.
uint32_t EmitKernelTraceEpilogue(
    CVorn4CodeGeneratorContext& context, CVorn4CodeGeneratorContext::CKernelStream& stream);

} // namespace Dovr3D
