// Marks the place that jumps to its label number reach. It emits no code.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

class CVorn4LabelInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        uint32_t label, CVorn4LabelInstruction*& out);
    explicit CVorn4LabelInstruction(CMultiPoolAllocator& pool)
        : CVorn4LIRInstruction(pool, EInstructionKind::Label, 0, 0) {}

    uint32_t GetLabel() const { return GetImmediate(0); }

    bool IsLabel() const override { return true; }
    bool IsMarker() const override { return true; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
};

} // namespace Dovr3D
