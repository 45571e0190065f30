// What the translators of the pixel shader models 1.0 to 1.4 share: their arithmetic, with the
// source modifiers, result shifts and pairs of instructions that the later models and the shader
// language lack. Nothing is declared in these models, and r0 is the colour.
#pragma once

#include "d3d9/shaders/pixel/pixel_translator.h"

namespace D3d {

class CPixelTranslator1_x : public CPixelTranslator {
protected:
    // Temporaries for values that live within one instruction; below them lie the program's own
    // registers and those of the modified sources.
    static constexpr IL::SOperand kCoordinate = IL::Temporary(15);
    static constexpr IL::SOperand kWork = IL::Temporary(16);

    CPixelTranslator1_x(const STranslationInput& input, const SPixelVariantState& state,
        Dovr3D::CPixelShader& shader);

    // Answers false for an instruction that is no arithmetic.
    bool ConvertArithmetic1_x();
    // The program's name for a register becomes the one under which its value is found.
    virtual SParameter ResolveSource(const SParameter& source, uint32_t componentsRead) = 0;
    virtual SParameter ResolveDestination(const SParameter& destination) { return destination; }
    // Must follow each write of one of the program's registers.
    virtual void NoteWrite(const SParameter& destination);

    // The source, resolved and with its modifier applied; dividing by z or w is left to the caller.
    IL::SOperand ExpandSourceModifier(uint32_t source);
    // Scales the result, which was written without saturation if it has a shift.
    void FinishDestination(const SParameter& destination);
    IL::SOperand BeginDestination(const SParameter& destination);

    IL::SOperand DeclareTexCoordInput(uint32_t stage);
    // Adds the stage's bump matrix, applied to x and y of `slope`, to x and y of `base`.
    void EmitBump(const IL::SOperand& result, const IL::SOperand& base, const IL::SOperand& slope,
        uint32_t stage);
    // Writes x / y as the depth, and the far plane where y is 0.
    void EmitDepth(const IL::SOperand& value);

private:
    static constexpr uint32_t kFirstCacheRegister = 10;

    // A modified source whose value is still in its register.
    struct SCachedSource {
        SParameter source{.file = D3DSPR_LABEL};
        uint32_t lastUse = 0;
    };

    IL::SOperand MapSourceRegister(const SParameter& source) override;
    void EndMainProgram() override;
    bool IsReadByPartner(const SParameter& destination);
    void EmitOperation(const IL::SOperand& result, std::span<const IL::SOperand, 3> sources);

    std::array<SCachedSource, 5> cache_;
    uint32_t useCount_ = 0;
    // Where the result of a pair's first instruction belongs, while the second reads the old value.
    SParameter deferredDestination_;
    bool isCoIssuePending_ = false;
};

} // namespace D3d
