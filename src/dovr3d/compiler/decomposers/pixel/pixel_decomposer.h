// Turns a pixel shader into low-level instructions, on all generations.
//
// The translator takes the arithmetic. This class interpolates the inputs before it, and behind it
// blends the fog in and writes the render targets, which ends the thread. Discards are its own too,
// and from generation 7 on inputs evaluated elsewhere than at the pixel, and fences.
//
// Thirty-two pixels are two rows of sixteen, with an instruction for each. Generation 6 cannot
// branch in both at once: there a shader with flow control is translated twice, one row after the
// other.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/backend/symbols/pixel_symbol_table.h"
#include "dovr3d/compiler/decomposers/kernel_keys.h"
#include "dovr3d/compiler/decomposers/serial_stage_decomposer.h"
#include "dovr3d/compiler/translators/serial/operand_list.h"

namespace Dovr3D {

struct SPixelShaderInfo;
struct SRenderTargetWriteForm;
struct SShaderInputDeclType;

class CVorn6_0PixelShaderDecomposer final : public CSerialStageDecomposer {
public:
    using SKey = SVorn6PixelShaderKernelProgramCacheKey;

    // The setup's symbol table is one of pixel shaders. The key outlives the decomposer.
    static uint32_t Create(
        const SDecomposerSetup& setup, const SKey& key, CVorn6_0PixelShaderDecomposer*& out);
    CVorn6_0PixelShaderDecomposer(const SDecomposerSetup& setup, const SKey& key);
    uint32_t Initialize();

    uint32_t DecomposeInstruction(
        const CShaderInstruction& instruction, CVorn4LIRInstructionList& list) override;

    bool IsYuvSampler(uint32_t sampler) const override;
    uint32_t GetYuvColorStandard(uint32_t sampler) const override;
    bool IsChromaKeySampler(uint32_t sampler) const override;
    uint32_t GetChromaKeyIndex(uint32_t sampler) const override;
    bool IgnoresSamplerLod(uint32_t sampler) const override;
    EShaderOpcode GetSpecialSampleOpcode() const override;
    bool IsSpecialSampler(uint32_t sampler) const override;
    uint32_t GetSpecialSamplerParameter() const override { return key_.specialization.comparison; }
    uint32_t GetSpecialSamplerMode() const override { return key_.specialization.filter; }
    bool IsIndexedInputStrided() const override;

    uint32_t NotePixelKill() override;
    bool UsesPixelKill() const override { return killCount_ != 0; }
    uint32_t FlushPendingPixelKill(CVorn4LIRInstructionList& list) override;

private:
    // One component of one output.
    struct SOutputComponent {
        uint32_t reg;
        uint32_t component;
    };
    // What the writes to render targets carry beside their colour.
    struct SSpecialOutputs;

    // ---- Rows and their values

    // A pair of barycentric coordinates, whose registers alternate.
    template <class Block, class... Indices>
    SLirOperand Barycentrics(const Block& block, Indices... indices) const {
        SLirOperand values;
        for (uint32_t i = 0; i < 2 * symbols_.GetHalfCount(); ++i)
            values.AddRegister(block.Get(indices..., i));
        return values;
    }
    SLirOperand RowHeader(uint32_t row) const { return Reg(symbols_.rowHeaders.Get(row)); }
    // The place of a component in scratch memory, in registers from the start of the inputs or of
    // the outputs.
    uint32_t GetScratchOffset(uint32_t reg, uint32_t component, uint32_t row) const;
    // Whether the thread has no row behind this one.
    bool IsLastRow(uint32_t row) const;

    const SPixelShaderInfo& GetInfo() const;
    bool IsVorn6() const { return GetGeneration() == kGeneration6; }
    bool WritesTrace() const { return key_.writesTrace == 1 && !IsVorn6(); }
    void DecomposeMainFunction(const CLirBuilder& b) override;

    // ---- Inputs (pixel_prologue.cpp)

    void EmitPrologue(const CLirBuilder& b) override;
    // Answers the mode whose coordinates PatchBarycentrics gives to pixels that are not covered;
    // None where it has nothing to do.
    EInterpolationMode GetStandInMode(EInterpolationMode mode) const;
    void PatchBarycentrics(const CLirBuilder& b, uint32_t row, EInterpolationMode mode) const;
    void SetUpInput(const CLirBuilder& b, uint32_t row, uint32_t reg, uint32_t component) const;
    void SetUpPosition(
        const CLirBuilder& b, uint32_t row, const SLirOperand& value, uint32_t component) const;
    void Interpolate(const CLirBuilder& b, uint32_t row, const SLirOperand& value, uint32_t reg,
        uint32_t component, EInterpolationMode mode) const;
    void InterpolateAt(const CLirBuilder& b, const SLirOperand& barycentrics,
        const SLirOperand& value, uint32_t reg, uint32_t component) const;
    void DefineOutputsAndTemporaries(const CLirBuilder& b, uint32_t row) const;
    void FindReciprocalSize(const CLirBuilder& b) const;

    // ---- Outputs (pixel_epilogue.cpp)

    void EmitEpilogue(const CLirBuilder& b) override;
    // Without colours only the last target is written, for a thread whose pixels are all dead.
    void WriteRenderTargets(const CLirBuilder& b, bool withColors);
    void WriteRenderTarget(const CLirBuilder& b, uint32_t row, const SSpecialOutputs& special,
        uint32_t target, bool withColor) const;
    SRenderTargetWriteForm ChooseWriteForm(
        const SSpecialOutputs& special, uint32_t reg, bool withColor) const;
    // The values of one write, in the message's order.
    COperandList ReadWrittenValues(const CLirBuilder& b, uint32_t row,
        const SSpecialOutputs& special, const SRenderTargetWriteForm& form, uint32_t reg) const;
    // Answers the output's own registers, or the given source staging register when the output has
    // to be read from memory.
    SLirOperand ReadOutput(
        const CLirBuilder& b, uint32_t row, SOutputComponent output, uint32_t staging) const;
    SLirOperand ReadDepth(const CLirBuilder& b, uint32_t row, SOutputComponent depth) const;
    SLirOperand ReadColor(const CLirBuilder& b, uint32_t row, SOutputComponent color) const;
    SLirOperand GetReplicatedColor() const;
    void ComputeFogFactor(const CLirBuilder& b, uint32_t row, const SSpecialOutputs& special) const;

    // ---- Instructions (pixel_discard.cpp, pixel_evaluation.cpp)

    void DecomposeDiscard(const CLirBuilder& b, const CShaderInstruction& instruction);
    // Drops the pixels for which the comparison of the given component holds. The header with the
    // new mask replaces that of the row, or goes to a staging register when more components follow.
    void DiscardComponent(const CLirBuilder& b, const CShaderInstruction& instruction,
        uint32_t component, bool isOneOfSeveral);
    void StageDiscardOperands(
        const CLirBuilder& b, const CShaderInstruction& instruction, uint32_t component);
    SLirOperand ReadDiscardSource(const CLirBuilder& b, const CShaderInstruction& instruction,
        uint32_t source, uint32_t component, uint32_t row) const;
    void DecomposeEvaluation(const CLirBuilder& b, const CShaderInstruction& instruction);
    void DecomposeSynchronize(const CLirBuilder& b, const CShaderInstruction& instruction) const;

    const SKey& key_;
    CVorn4PixelShaderSymbolTable& symbols_;
    // No caller reaches this: programs compile flow control for at most sixteen pixels.
    bool takesRowsInTurn_ = false;
    uint32_t killCount_ = 0;
    bool isKillPending_ = false;
    // All writes to one target share this number.
    uint32_t writeGroup_ = 1;
};

} // namespace Dovr3D
