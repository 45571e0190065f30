// Vector arithmetic from generation 7 on, with its bit-field, carry and half-float instructions.
#pragma once

#include "dovr3d/compiler/lir/channel_parallel/alu_vorn6.h"

namespace Dovr3D {

class CVorn7CPALUInstruction final : public CVorn6CPALUInstruction {
public:
    using CVorn6CPALUInstruction::CVorn6CPALUInstruction;

    bool SupportsComponentMask(uint32_t destination, bool isFixed) const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t GetTemporaryRegisterCount() const override;
};

} // namespace Dovr3D
