// Translates ps_1_0 to ps_1_3 and the programs of the fixed-function stages.
//
// There t# is two things: a texture coordinate, which only the addressing instructions read, and a
// register that they fill and the arithmetic uses. The second is a temporary above r1.
#pragma once

#include "d3d9/shaders/pixel/translator_1_x.h"

namespace D3d {

class CPixelTranslator1_3 final : public CPixelTranslator1_x {
public:
    CPixelTranslator1_3(const STranslationInput& input, const SPixelVariantState& state,
        Dovr3D::CPixelShader& shader)
        : CPixelTranslator1_x(input, state, shader) {}

private:
    void ConvertInstruction() override;
    SParameter ResolveSource(const SParameter& source, uint32_t) override {
        return ResolveDestination(source);
    }
    SParameter ResolveDestination(const SParameter& destination) override;

    // The present addressing instruction works on the texture stage of its destination.
    bool HasStage();
    uint32_t GetStage() const { return instruction_.destination.number; }
    IL::SOperand GetCoordinate() { return DeclareTexCoordInput(GetStage()); }
    IL::SOperand WriteStageRegister();
    bool IsProjected() const { return state_.transforms[GetStage()].isProjected; }
    // The stage's texture coordinate, with the divisor in w.
    IL::SOperand GetProjectiveCoordinate();
    void SampleStage(const IL::SOperand& coordinate, ESample kind = ESample::Plain);

    void TranslateTexCoord();
    void TranslateTexBem();
    void TranslateTexDp3();
    void TranslateTexM3x2();
    void TranslateTexM3x3();
    // Writes the dot product of the stage's coordinate and the source into one component of
    // kCoordinate.
    void EmitMatrixRow(uint32_t row);
    bool ReadNextRow();
    void EmitReflection(const IL::SOperand& eye);
};

} // namespace D3d
