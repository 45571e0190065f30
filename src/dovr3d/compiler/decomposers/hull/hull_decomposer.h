// What the decomposers of a hull shader's phases share.
//
// Their kernels end no thread: the kernel program puts them in a row, so each leaves the payload as
// it found it. The thread's header names the patch's entry in the URB and the primitive. Its third
// doubleword is cleared, as messages want it; what stood there is in a copy behind the payload.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/symbols/hull_symbol_table.h"
#include "dovr3d/compiler/decomposers/hull/patch_layout.h"
#include "dovr3d/compiler/decomposers/hull/patch_stage_decomposer.h"
#include "dovr3d/shaders/hull_shader.h"

namespace Dovr3D {

// How the threads of a hull shader run; the same for all its phases.
struct SHullPlan {
    static constexpr uint32_t kMostInstances = 16;
    static constexpr uint32_t kInstanceMask = 0x7F;
    // Where the number of the thread's instance begins in the third doubleword of its header.
    static constexpr uint32_t GetInstanceShift(uint32_t generation) {
        return generation == kGeneration7 ? 16 : 17;
    }

    // The shader is split into its phases.
    explicit SHullPlan(const CHullShader& shader);

    uint32_t instanceCount;
    // How many instances, from the first on, run the control-point phase.
    uint32_t controlPointInstances;
    bool pullsInputs;
    bool writesTrace;
    // Where the outputs of the stage before begin in an input vertex, in rows.
    uint32_t inputOffset;
    SPatchLayout patch;
};

class CHullShaderDecomposer : public CPatchStageDecomposer {
public:
    uint32_t EmitOutputControlPointRead(
        const SPatchRead& read, CVorn4LIRInstructionList& list) final;
    uint32_t EmitControlPointRecordRead(
        const SPatchRead& read, CVorn4LIRInstructionList& list) final {
        return EmitOutputControlPointRead(read, list);
    }
    uint32_t GetHighestOutputControlPointIndex() const final {
        return hull_.controlPointOutputs.GetHighestIndex();
    }

protected:
    // The setup's symbol table is one of hull shaders. The plan outlives the decomposer.
    CHullShaderDecomposer(
        const SDecomposerSetup& setup, CHullMiniShader& phase, const SHullPlan& plan);

    // The first vector of a register of the payload, for all objects.
    static SLirOperand ReadPayload(CVectorTranslation& t, uint32_t reg);
    SLirOperand ReadInstance(CVectorTranslation& t) const;
    void ReadPrimitiveId(CVectorTranslation& t) const;
    void KeepPayload(CVectorTranslation& t) const;

    // A header with the patch's handle for all objects; the caller chooses the channels.
    static SLirOperand MakePatchHeader(CVectorTranslation& t);
    // `offset` is where the read's registers begin in the patch's entry.
    uint32_t ReadPatch(const SPatchRead& read, uint32_t offset, CVorn4LIRInstructionList& list);

    CVorn7HullShaderSymbolTable& symbols_;
    const SHullShaderInfo& hull_;
    const SHullPlan& plan_;

private:
    SLirOperand PullInput(CVectorTranslation& t, const SRegisterAddress& address) final;
};

} // namespace Dovr3D
