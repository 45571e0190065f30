// Which components of a shader's registers go into the eight doublewords of a patch's header, where
// the tessellator looks for its factors.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "dovr3d/compiler/translators/parallel/vector_translation.h"
#include "dovr3d/il/shader_declarations.h"

namespace Dovr3D {

class CTessellationFactors {
public:
    static constexpr uint32_t kDoublewords = 8;
    struct SSource {
        uint32_t reg;
        uint32_t component;
    };

    // The list is finalised. Of several components for one doubleword the last counts.
    explicit CTessellationFactors(const CShaderOutputDecl& outputs);

    const std::optional<SSource>& GetSource(uint32_t doubleword) const {
        return sources_[doubleword];
    }
    // A bit for each doubleword that has a source.
    uint32_t GetMask() const;
    // Answers the header's two vectors.
    std::array<SLirOperand, 2> Gather(CVectorTranslation& t, const CRegisterMap<>& registers) const;

private:
    std::array<std::optional<SSource>, kDoublewords> sources_;
};

} // namespace Dovr3D
