// Writes a hull kernel: puts the kernels of its phases in a row, and between them the code that
// decides which thread runs which, lets the threads wait for each other and ends them.
//
// That code works in the registers behind the payload, which hold nothing between two phases. The
// first failure is kept.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/message_descriptors.h"
#include "dovr3d/compiler/lir/native_emitter.h"

namespace Dovr3D {

class CPhaseLinker {
public:
    using CKernelStream = CVorn4CodeGeneratorContext::CKernelStream;
    // Where a jump stands whose target is not known yet.
    enum class EJump : uint32_t { None = UINT32_MAX };

    // `savedHeader` is the last register that the phases leave alone.
    CPhaseLinker(CVorn4CodeGeneratorContext& context, CKernelStream& kernel, uint32_t savedHeader,
        uint32_t instanceCount);

    uint32_t GetResult() const { return emitter_.GetResult(); }
    bool Report(uint32_t result) {
        emitter_.Follow(result);
        return !emitter_.HasFailed();
    }

    // Keeps a copy of the thread's header, and clears what messages would take for an offset.
    void BeginThread();
    // The code has its labels resolved and is not compacted.
    void Append(CKernelStream& code);

    // ---- Which threads run what

    // Loads the number of the thread's instance for SkipFrom. It holds until a phase has run.
    void LoadInstance();
    // Writes a jump that this instance and all later ones take. Answers none when there are no such
    // instances.
    EJump SkipFrom(uint32_t instance);
    EJump Skip();
    // Makes the jump lead to the code that comes next.
    void Land(EJump jump);

    void WaitForAllInstances();
    // Between BeginFourChannels and EndFourChannels only the first four channels run.
    EJump BeginFourChannels();
    void EndFourChannels(EJump begin);

    // ---- The end

    // The last thread of the patch gives back the entries of the input control points.
    void ReleaseInputs(uint32_t count);
    void EndThread(bool hasCalls);

private:
    EJump SkipIf(EUCondition condition, const SNativeOperand& value, uint32_t limit);
    EJump Jump(EUPredicate predicate);
    void Compute(EUOpcode opcode, const SNativeOperand& result, const SNativeOperand& source,
        uint32_t immediate);
    void CountThreads(EUUrbAtomic operation, const SNativeOperand& answer);
    void AddEncoded(CVorn6EUInstructionEncoder& encoder);
    // The jump's instruction; null after a failure.
    SEUInstruction* Find(EJump jump);

    SNativeOperand Work(uint32_t number) const {
        return GeneralRegister(savedHeader_ + 1 + number);
    }
    // The header's doubleword with what the hardware tells about instance, barrier and counter.
    SNativeOperand ThreadFields() const;
    uint32_t GetGeneration() const { return context_.GetPlatformDescriptor().renderCoreGeneration; }

    CVorn4CodeGeneratorContext& context_;
    CKernelStream& kernel_;
    CNativeEmitter emitter_;
    const uint32_t savedHeader_;
    const uint32_t instanceCount_;
};

} // namespace Dovr3D
