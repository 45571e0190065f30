// Arithmetic from generation 7 on, with its bit-field, carry and half-float instructions, and the
// sums over all channels that stand in for atomics of a whole thread.
//
// The accumulator serves eight channels of doublewords. Products of the others go through a
// temporary register, which is the last destination.
#pragma once

#include "dovr3d/compiler/lir/channel_serial/alu_vorn6.h"

namespace Dovr3D {

class CVorn7CSALUInstruction final : public CVorn6CSALUInstruction {
public:
    using CVorn6CSALUInstruction::CVorn6CSALUInstruction;

    bool AcceptsCopyPropagation() const override;
    bool IsUnsplittable() const override;
    bool IsPlainComputation() const override;
    bool IsFullValueNumberingCandidate() const override;
    bool HasSourceDestinationConflict() const override;
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override;
    // Also gives up halves of a product that nobody reads.
    uint32_t DropUnneededPartialWriteSources(const CRegisterSet& live,
        const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t SetUpOperands() override;
};

} // namespace Dovr3D
