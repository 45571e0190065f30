// Translates ps_1_4. Its two phases need no work. A texture coordinate that texcrd copies as it
// stands is not copied: the register becomes an alias of it.
#pragma once

#include "d3d9/shaders/pixel/translator_1_x.h"

namespace D3d {

class CPixelTranslator1_4 final : public CPixelTranslator1_x {
public:
    CPixelTranslator1_4(const STranslationInput& input, const SPixelVariantState& state,
        Dovr3D::CPixelShader& shader)
        : CPixelTranslator1_x(input, state, shader) {}

private:
    struct SAlias {
        uint32_t components = 0;
        uint32_t stage = 0;
    };

    void ConvertInstruction() override;
    SParameter ResolveSource(const SParameter& source, uint32_t componentsRead) override;
    void NoteWrite(const SParameter& destination) override;

    void EndAlias(uint32_t reg);
    void ConvertTexCrd();
    void ConvertSample();
    void ConvertTexDepth();

    std::array<SAlias, kTemporaryCount> aliases_;
};

} // namespace D3d
