// What the decomposers of all stages share: the walk through a function, and the code that kernels
// of several stages have.
//
// A stage adds what comes before and behind the main function, and the instructions that only it
// has. All others are the translator's.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_builder.h"
#include "dovr3d/compiler/translators/shader_decomposer.h"

namespace Dovr3D {

class CChannelTranslator;

class CStageDecomposer : public CVorn4ShaderDecomposer {
public:
    ~CStageDecomposer() override;

    uint32_t DecomposeFunction(CShaderFunction& function, CVorn4LIRInstructionList& list) final;
    uint32_t DecomposeDefaultKernel(CVorn4LIRInstructionList&) override { return kSuccess; }

    // CreateSpillWrite and CreateFillRead leave the work to the translator.
    uint32_t CreateSpillWrite(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) final;
    uint32_t CreateFillRead(CVorn4LIRBasicBlock& block,
        const CVorn4LIRBasicBlock::CPosition& position, const SScratchAccess& access) final;

protected:
    using CVorn4ShaderDecomposer::CVorn4ShaderDecomposer;

    // `out` is for the stage's own use; this class owns it.
    template <class Translator>
    uint32_t CreateTranslator(Translator*& out) {
        const uint32_t result = Translator::Create(*this, out);
        translator_ = out;
        return result;
    }

    // EmitPrologue and EmitEpilogue leave their result in the builder, which has the form of the
    // stage's instructions.
    virtual void EmitPrologue(const CLirBuilder& b) = 0;
    virtual void EmitEpilogue(const CLirBuilder& b) = 0;
    // Writes prologue, instructions and epilogue.
    virtual void DecomposeMainFunction(const CLirBuilder& b);
    // Instructions that are not the stage's own go to the translator.
    virtual uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list);

    CLirBuilder MakeBuilder(CVorn4LIRInstructionList& list, uint32_t& result) const;
    // Sets up the call stack, where the shader has calls.
    void EmitCallStackSetup(const CLirBuilder& b) const;
    // Keeps register 0 as it came, on adapters that want it so. To be called behind the last
    // message.
    void KeepThreadHeader(const CLirBuilder& b) const;
    // The first and the last code of an instrumented kernel.
    void EmitKernelTraceStart(const CLirBuilder& b, bool usesLastRegisters = false) const;
    void EmitKernelTraceEnd(const CLirBuilder& b) const;
    // Gives every instruction what it reads and writes beside its operands. To be called once for
    // each list.
    void CompleteInstructions(CVorn4LIRInstructionList& list) const;

private:
    void DecomposeBody(const CLirBuilder& b);

    CChannelTranslator* translator_ = nullptr;
};

} // namespace Dovr3D
