// Data movement from generation 7 on. Messages have no registers of their own there: the payload is
// built in general registers, which the instruction therefore names as its last destination.
#pragma once

#include "dovr3d/compiler/lir/common/data_movement.h"

namespace Dovr3D {

class CVorn7CommonDataMovementInstruction final : public CVorn4CommonDataMovementInstruction {
public:
    using CVorn4CommonDataMovementInstruction::CVorn4CommonDataMovementInstruction;

    bool IsOrderingBarrier() const override;
    bool HasSourceDestinationConflict() const override;
    bool IsValueNumberingCandidate() const override;
    bool IsFullValueNumberingCandidate() const override;
    uint32_t GetPayloadDestination() const override {
        return IsMessage() ? GetDestinationCount() - 1 : kNoDestination;
    }
    bool HasDynamicSurfaceIndex() const override { return GetOptions().hasDynamicSurfaceIndex; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override;
    bool HasMessageHeader() const override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

    // Replaces a computed surface by one that is known after all. No caller reaches this.
    void SetSurfaceIndex(uint32_t index);

    bool HasPayloadDestination() const override { return true; }
    EUDataPort GetDataPortTarget(const CVorn4CodeGeneratorContext& context) const override;
    EUSharedFunction GetWriteSharedFunctionId() const override;

private:
    uint32_t EmitActiveChannel(CVorn4CodeGeneratorContext& context);
    uint32_t EmitValueOfChannel(CVorn4CodeGeneratorContext& context);
    uint32_t EmitRoundingModeChange(CVorn4CodeGeneratorContext& context);
};

} // namespace Dovr3D
