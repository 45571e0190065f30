// Defines registers without saying what is in them: the passes then find a beginning for every
// value. It emits no code.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"
#include "services/platform_descriptor.h"

namespace Dovr3D {

enum class EInitOpcode : uint32_t { Registers = 0, Flag = 1 };

class CVorn4InitInstruction final : public CVorn4LIRInstruction {
public:
    // What is defined is destination 0 if it is registers, or the only fixed destination, of one
    // register, if it is a flag.
    static uint32_t Create(CMultiPoolAllocator& pool, const SPlatformDescriptor& descriptor,
        EInitOpcode opcode, uint32_t registerCount, CVorn4InitInstruction*& out);
    CVorn4InitInstruction(CMultiPoolAllocator& pool, EInitOpcode opcode, uint32_t registerCount)
        : CVorn4LIRInstruction(pool, EInstructionKind::Init, static_cast<uint32_t>(opcode), 0),
          registerCount_(registerCount) {}

    bool IsInit() const override { return true; }
    bool WritesAllChannels(uint32_t) const override { return true; }
    void UpdateNonMultipleSet(uint32_t, CRegisterSet&, bool&) const override {}
    uint32_t EmitCode(CVorn4CodeGeneratorContext&) override { return kSuccess; }

protected:
    uint32_t SetUpOperands() override;

private:
    uint32_t registerCount_;
};

} // namespace Dovr3D
