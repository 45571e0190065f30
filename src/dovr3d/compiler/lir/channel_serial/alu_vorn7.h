// Arithmetic from generation 7 on, with its bit-field, carry and half-float instructions, and the
// sums over all channels that stand in for atomics of a whole thread.
//
// The accumulator holds doublewords of the first and the third eight channels of a dispatch alone.
// Products of the others are computed as if for the first ones and come through a temporary
// register, which is the last destination.
//
//     REPLACE_SUBREG                 replaces element number immediate 0 by immediate 1
//     SCALAR_ATOMIC_IADD, _ALLOC     the sum of the values up to each channel: of source 0, of an
//                                    immediate. Destination 1 is a temporary
//     …_PSMASK                       the same over the pixels that are drawn. One source is the
//                                    header with the pixel mask, one has the channels' numbers;
//                                    destination 2 is 1 where the pixel is drawn, else 0
//     …_POST, …_POST_PSMASK          source 0 + source 1 − source 2, with a temporary as
//                                    destination 1. The masked ones also read which pixels are
//                                    drawn, destination 2 above: the add as its last source, the
//                                    allocation as source 2
#pragma once

#include "dovr3d/compiler/lir/channel_serial/alu_vorn6.h"

namespace Dovr3D {

class CVorn7CSALUInstruction final : public CVorn6CSALUInstruction {
public:
    using CVorn6CSALUInstruction::CVorn6CSALUInstruction;

    // Whether one factor has less than 17 bits: then the product takes one native instruction.
    bool HasShortFactor() const;

    bool AcceptsCopyPropagation() const override;
    bool IsUnsplittable() const override;
    bool IsPlainComputation() const override;
    bool IsFullValueNumberingCandidate() const override;
    bool HasSourceDestinationConflict() const override;
    bool IsFixedRegisterWrittenSlot(uint32_t destination) const override;
    bool WritesAllChannels(uint32_t destination) const override;
    // Gives up halves of a product that nobody reads, too, and the temporary when it is not needed.
    uint32_t DropUnneededPartialWriteSources(const CRegisterSet& live,
        const CRegisterSet& liveFlags, CVorn4SSAMappingTable& table) override;
    uint32_t EmitCode(CVorn4CodeGeneratorContext& context) override;

protected:
    uint32_t GetTemporaryRegisterCount() const override;

private:
    uint32_t EmitProduct(CVorn4CodeGeneratorContext& context) const;
    uint32_t EmitMultiplyAdd(CVorn4CodeGeneratorContext& context) const;
    uint32_t EmitChannelSum(CVorn4CodeGeneratorContext& context) const;
    uint32_t EmitChannelSumRest(CVorn4CodeGeneratorContext& context) const;
};

} // namespace Dovr3D
