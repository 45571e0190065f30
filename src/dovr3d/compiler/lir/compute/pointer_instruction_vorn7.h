// Accesses through pointers from generation 7 on. A message is built in general registers, the last
// destination, so that the register allocator can put its values in place.
#pragma once

#include "dovr3d/compiler/lir/compute/pointer_instruction.h"

namespace Dovr3D {

class CVorn7ComputeShaderPointerInstruction final : public CVorn6ComputeShaderPointerInstruction {
public:
    using CVorn6ComputeShaderPointerInstruction::CVorn6ComputeShaderPointerInstruction;

    uint32_t GetPayloadDestination() const override {
        return IsPointerMacro() ? kNoDestination : GetDestinationCount() - 1;
    }
    // A payload that is written in every channel may not share registers with a value that only the
    // channels that run have.
    bool AssemblesPayload() const override {
        return !IsPointerMacro() && !HasMessageHeader() && !IsNoMask();
    }
    uint32_t GetMaskedPlacement(uint32_t destination) const override {
        return GetMessagePlacement(destination);
    }
    // Gives up components that nobody reads, so that they are not loaded.
    uint32_t DropUnneededPartialWriteSources(const CRegisterSet& live,
        const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table) override;

protected:
    SPayloadElement LocateInPayload(uint32_t position) const override;

private:
    uint32_t DropMacroComponents(const CRegisterSet& live, CVorn4SSAMappingTable& table);
};

} // namespace Dovr3D
