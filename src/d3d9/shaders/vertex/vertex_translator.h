// Translates vertex shaders of every model, and adds the distances to the user's clip planes.
#pragma once

#include "d3d9/shaders/translation/shader_translator.h"
#include "d3d9/shaders/vertex/vertex_signature.h"

namespace D3d {

// Used for one translation: construct it, call TranslateProgram, and read the signature if that
// succeeded. The signature fills up while instructions are converted, so it is incomplete before
// then.
class CVertexTranslator final : public CShaderTranslator {
public:
    CVertexTranslator(const STranslationInput& input, Dovr3D::CShader& shader, uint32_t clipPlanes);

    const SVertexSignature& GetSignature() const { return signature_; }

private:
    void ConvertInstruction() override;
    IL::SOperand MapDestinationRegister(const SParameter& destination) override;
    IL::SOperand MapSourceRegister(const SParameter& source) override;
    void EndMainProgram() override;
    void DeclareRegisters() override;

    bool IsModel3() const { return version_ >= D3DVS_VERSION(3, 0); }
    IL::SOperand MapFixedOutput(const SParameter& destination);
    void TranslateDeclaration();
    void NoteOutput(uint32_t reg, const SShaderSemantic& semantic, uint32_t mask);
    void ConvertAddressMove(Dovr3D::EShaderOpcode rounding);
    void ConvertDistance();
    void ConvertLighting();
    void ConvertPartialExponent();
    void ConvertPartialLogarithm();
    void ConvertSample();

    // The same object as in the base class, whose own reference is private.
    Dovr3D::CShader& shader_;
    SVertexSignature signature_;
    // One bit per enabled plane; zero adds no clip code.
    uint32_t clipPlanes_;
    // The default holds for models below 3, whose position register is fixed; a model 3
    // declaration can change it.
    uint32_t positionOutput_ = kPositionRegister;
    // Set when an operand is addressed relatively, and read once all instructions are converted.
    bool hasIndexedInputs_ = false;
    bool hasIndexedOutputs_ = false;
};

} // namespace D3d
