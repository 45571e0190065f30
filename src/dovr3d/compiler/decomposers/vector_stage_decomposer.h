// What the decomposers of the channel-parallel stages share: they write their own code in the words
// of the translator's handlers.
//
// Where the payload has no room for the inputs, the kernel pulls each from the URB when it needs
// it.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/stage_decomposer.h"
#include "dovr3d/compiler/decomposers/urb_messages.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D {

class CVectorStageDecomposer : public CStageDecomposer {
public:
    uint32_t Initialize() { return CreateTranslator(translator_); }

    bool HasInputAccessOverride() const final { return pullsInputs_; }
    uint32_t EmitInputAttributeFetch(const CShaderInstruction& instruction, uint32_t source,
        CVorn4LIRInstructionList& list) final;

protected:
    using Operand = const SLirOperand&;

    CVectorStageDecomposer(const SDecomposerSetup& setup, CShader& shader, bool pullsInputs = false)
        : CStageDecomposer(setup, shader, EChannelLayout::Parallel), pullsInputs_(pullsInputs) {}

    virtual void BeginKernel(CVectorTranslation& t) = 0;
    virtual void EndKernel(CVectorTranslation& t) = 0;
    // Reads an input from the URB. Answers a whole register.
    virtual SLirOperand PullInput(CVectorTranslation& t, const SRegisterAddress&) {
        return t.Refuse();
    }

    // Calls `write(t)` and answers the result.
    template <class Write>
    uint32_t Translate(CVorn4LIRInstructionList& list, Write write) const {
        const CShaderInstruction none;
        CVectorTranslation t(*translator_, none, list);
        write(t);
        return t.GetResult();
    }

    // The present value of an output.
    SLirOperand ReadOutput(CVectorTranslation& t, uint32_t reg) const;
    // On generation 6, writes the default into outputs that an index may pick, for what the shader
    // leaves out.
    void StoreDefaultOutputs(CVectorTranslation& t);
    static CUrbMessages Urb(CVectorTranslation& t) { return CUrbMessages(t); }

private:
    void EmitPrologue(const CLirBuilder& b) final;
    void EmitEpilogue(const CLirBuilder& b) final;

    CVorn4ChannelParallelShaderDecomposer* translator_ = nullptr;
    const bool pullsInputs_;
};

} // namespace Dovr3D
