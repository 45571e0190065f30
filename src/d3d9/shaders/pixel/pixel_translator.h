// Translates pixel shaders of the models 2.0, 2.x and 3.0, and is the base of the older models'
// translators: it knows the stage's registers, samples and discards.
#pragma once

#include "d3d9/shaders/pixel/pixel_variant.h"
#include "d3d9/shaders/translation/shader_translator.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace D3d {

class CPixelTranslator : public CShaderTranslator {
public:
    CPixelTranslator(const STranslationInput& input, const SPixelVariantState& state,
        Dovr3D::CPixelShader& shader)
        : CPixelTranslator(input, state, shader, input.usage.temporaryCount) {}

    const CPixelInputs& GetInputs() const { return inputs_; }

protected:
    CPixelTranslator(const STranslationInput& input, const SPixelVariantState& state,
        Dovr3D::CPixelShader& shader, uint32_t firstFree)
        : CShaderTranslator(input, shader, firstFree), state_(state), shader_(shader) {}

    static constexpr uint32_t kModel3InputCount = 10;

    enum class ESample { Plain, Projected, Biased, ExplicitLevel };

    IL::SOperand MapDestinationRegister(const SParameter& destination) override;
    IL::SOperand MapSourceRegister(const SParameter& source) override;

    // Declares one of the registers that the models below 3 share. The first declaration holds.
    IL::SOperand DeclareFixedInput(uint32_t reg, uint32_t mask, bool isCentroid);
    IL::SOperand WriteColor(uint32_t target, uint32_t mask);
    IL::SOperand WriteDepth();
    // Samples a texture. If the bound texture asks for it, this compares with the coordinate's z or
    // fetches four texels.
    void EmitSample(ESample kind, const IL::SOperand& result, const IL::SOperand& coordinate,
        uint32_t sampler, uint32_t swizzle = kIdentitySwizzle);
    // Discards the pixel when one of these components is negative.
    void TranslateTexKill(const IL::SOperand& value, uint32_t mask);

    const SPixelVariantState& state_;

private:
    void ConvertInstruction() override;
    void DeclareRegisters() override;

    bool IsModel3() const { return version_ >= D3DPS_VERSION(3, 0); }
    // Answers the shader language's register for an input of the program, or one past the last.
    uint32_t MapInputNumber(const SParameter& parameter) const;
    void TranslateDeclaration();
    void DeclareSemantic(uint32_t number, const SDeclaredRegister& input);
    // Brings together the inputs that share a register of the program, once all are declared.
    void JoinInputs();
    void ConvertSample();
    // Samples with gradients, and compares if the bound texture asks for it.
    void EmitGradientSample(
        const IL::SOperand& result, const IL::SOperand& coordinate, const SParameter& sampler);
    void DeclareInput(uint32_t reg, const SDeclaredRegister& input);

    Dovr3D::CPixelShader& shader_;
    CPixelInputs inputs_{};
    // For each input that shares one of v0 to v9, the number of that register.
    std::array<uint32_t, kSharingInputCount> sharedNumbers_{};
    uint32_t sharingInputCount_ = 0;
    // For each of v0 to v9 that has several semantics, the temporary in which their inputs are put
    // together; of type Null for the others.
    std::array<IL::SOperand, kModel3InputCount> joinedInputs_;
    bool hasJoinedInputs_ = false;
    uint32_t writtenTargets_ = 0; // one bit each
    uint32_t writtenComponents_ = 0;
    bool writesDepth_ = false;
    bool hasIndexedInputs_ = false;
};

} // namespace D3d
