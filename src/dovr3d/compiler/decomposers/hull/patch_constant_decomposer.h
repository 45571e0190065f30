// Turns a fork or join phase of a hull shader into low-level instructions of four channels.
//
// In the end it writes the declared components of its outputs into the patch's constants, and those
// that are tessellation factors into its header too. Several instances of a phase declare the same
// outputs and share them out as they run: each notes what it writes, and hands on only that.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/hull/hull_decomposer.h"

namespace Dovr3D {

class CVorn7_0HullShaderPatchConstantDecomposer final : public CHullShaderDecomposer {
public:
    static constexpr uint32_t kSimdWidth = 4;

    CVorn7_0HullShaderPatchConstantDecomposer(
        const SDecomposerSetup& setup, CPatchConstantShader& phase, const SHullPlan& plan);

    uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) override;
    EInputAccessKind GetInputAccessKind() const override { return EInputAccessKind::Single; }
    uint32_t EmitPatchConstantRead(const SPatchRead& read, CVorn4LIRInstructionList& list) override;

private:
    class CChannels;

    void BeginKernel(CVectorTranslation& t) override;
    void EndKernel(CVectorTranslation& t) override;

    bool SharesOutputs() const { return info_.instanceCount > 1; }
    // The register that notes what was written: each component has a bit for each output.
    SLirOperand WrittenOutputs() const { return Reg(symbols_.writtenOutputs.Get()); }
    void NoteWrittenOutputs(CVectorTranslation& t, const CShaderInstruction& instruction) const;

    uint32_t GetOutputMask(uint32_t reg) const;
    // How many outputs from this one on can leave in one message: 1, or whole rows.
    uint32_t CountBlock(uint32_t first) const;
    void WritePatchConstants(CVectorTranslation& t) const;
    void WritePatchHeader(CVectorTranslation& t) const;

    const SPatchConstantShaderInfo& info_;
};

} // namespace Dovr3D
