// Reads the clock of the execution unit into the components of a register. From generation 7 on.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "dovr3d/compiler/lir/lir_opcodes.h"

namespace Dovr3D {

class CVorn7CommonDebugInstruction final : public CVorn4LIRInstruction {
public:
    static uint32_t Create(CMultiPoolAllocator& pool, uint32_t simdWidth, uint32_t registerCount,
        CVorn7CommonDebugInstruction*& out) {
        return CreateInstruction(out, pool, simdWidth, registerCount);
    }
    CVorn7CommonDebugInstruction(
        CMultiPoolAllocator& pool, uint32_t simdWidth, uint32_t registerCount)
        : CVorn4LIRInstruction(pool, EInstructionKind::Debug,
              static_cast<uint32_t>(ECommonOpcode::READCYCLECOUNTER), simdWidth),
          registerCount_(registerCount) {}

    // The swizzle tells which part of the clock each component gets. No caller reaches this.
    void SetSourceSwizzle(uint8_t swizzle) { sourceSwizzle_ = swizzle; }

    bool IsInstrumentation() const override { return true; }
    bool UsesWriteMask(uint32_t, bool) const override { return true; }
    bool IsValueNumberingCandidate() const override { return false; }
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t registerCount_;
    uint8_t sourceSwizzle_ = kIdentitySwizzle;
};

} // namespace Dovr3D
