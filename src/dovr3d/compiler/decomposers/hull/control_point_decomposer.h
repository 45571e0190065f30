// Turns the control-point phase of a hull shader into low-level instructions.
//
// A thread computes two control points side by side, an even one and the next: those of its
// instance, or all pairs in a loop where it is the only one.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/decomposers/hull/hull_decomposer.h"

namespace Dovr3D {

class CVorn7_0HullShaderControlPointDecomposer final : public CHullShaderDecomposer {
public:
    static constexpr uint32_t kSimdWidth = 8;

    CVorn7_0HullShaderControlPointDecomposer(
        const SDecomposerSetup& setup, CControlPointShader& phase, const SHullPlan& plan);

    uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) override;
    EInputAccessKind GetInputAccessKind() const override { return EInputAccessKind::DualInstance; }
    // Reads tessellation factors, which stay in their registers until the kernel ends.
    uint32_t EmitPatchConstantRead(const SPatchRead& read, CVorn4LIRInstructionList& list) override;

private:
    void BeginKernel(CVectorTranslation& t) override;
    void EndKernel(CVectorTranslation& t) override;

    bool HasLoop() const;
    // Whether the threads count more points than the patch has.
    bool HasSurplusPoints() const;
    SLirOperand PointIndex() const { return Reg(symbols_.controlPointIndex.Get()); }

    void BeginPoints(CVectorTranslation& t) const;
    SLirOperand MakeOutputHeader(CVectorTranslation& t) const;
    void WriteOutputs(CVectorTranslation& t) const;
    void Synchronize(CVectorTranslation& t) const;
    void EndLoop(CVectorTranslation& t) const;
    void WritePayloadPoints(CVectorTranslation& t) const;
    void WriteFactors(CVectorTranslation& t) const;

    const SControlPointShaderInfo& info_;
};

} // namespace Dovr3D
