// What the decomposers of hull and domain shaders share: their inputs are the control points of a
// patch, which all have the same registers, without holes. Either the payload brings them, or the
// kernel pulls each from the URB when it needs it.
//
// They write their own code in the words of the translator's handlers.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/stage_decomposer.h"
#include "dovr3d/compiler/decomposers/urb_messages.h"
#include "dovr3d/compiler/translators/parallel/vector_translation.h"

namespace Dovr3D {

class CPatchStageDecomposer : public CStageDecomposer {
public:
    uint32_t Initialize();

    uint32_t GetInputCount() const final;
    uint32_t GetHighestInputIndex() const final;
    uint32_t GetInputVertexCount() const final { return pointCount_; }
    bool HasInputAccessOverride() const final { return pullsInputs_; }
    uint32_t EmitInputAttributeFetch(const CShaderInstruction& instruction, uint32_t source,
        CVorn4LIRInstructionList& list) final;

protected:
    using Operand = const SLirOperand&;

    CPatchStageDecomposer(
        const SDecomposerSetup& setup, CShader& shader, uint32_t pointCount, bool pullsInputs)
        : CStageDecomposer(setup, shader, EChannelLayout::Parallel), pointCount_(pointCount),
          pullsInputs_(pullsInputs) {}

    virtual void BeginKernel(CVectorTranslation& t) = 0;
    virtual void EndKernel(CVectorTranslation& t) = 0;
    // Answers a whole register.
    virtual SLirOperand PullInput(CVectorTranslation& t, const SRegisterAddress& address) = 0;

    // Calls `write(t)` and answers the result.
    template <class Write>
    uint32_t Translate(CVorn4LIRInstructionList& list, Write write) {
        const CShaderInstruction none;
        CVectorTranslation t(*translator_, none, list);
        write(t);
        return t.GetResult();
    }
    static CUrbMessages Urb(const CVectorTranslation& t) { return {t, t.GetSymbols()}; }

private:
    void EmitPrologue(const CLirBuilder& b) final;
    void EmitEpilogue(const CLirBuilder& b) final;

    CVorn4ChannelParallelShaderDecomposer* translator_ = nullptr;
    const uint32_t pointCount_;
    const bool pullsInputs_;
};

} // namespace Dovr3D
