// Computes what pixel shaders alone ask for from generation 7 on, where a pixel has up to eight
// samples.
#pragma once

#include "dovr3d/compiler/lir/pixel/pixel_alu.h"

namespace Dovr3D {

class CVorn7PSALUInstruction final : public CVorn6PSALUInstruction {
public:
    using CVorn6PSALUInstruction::CVorn6PSALUInstruction;

    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    const SOperands* FindOperands() const override;
};

} // namespace Dovr3D
