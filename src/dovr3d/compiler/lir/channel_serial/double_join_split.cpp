/*
 * Interleaves low and high halves into doubles, or separates them again, with plain doubleword
 * moves. Both instructions share the operand setup, which takes its register counts from the
 * creator, and both declare a conflict between sources and destinations, because they write part
 * of the result while source registers are still to be read.
 */
#include "dovr3d/compiler/lir/channel_serial/double_join_split.h"

#include "dovr3d/compiler/lir/channel_serial/double_emitter.h"
#include "dovr3d/compiler/lir/source_key.h"

namespace Dovr3D {

uint32_t CDoubleHalvesInstruction::SetUpOperands() {
    // The kind set by the derived class decides which opcode is accepted: a join has two sources
    // and one destination, a split the reverse.
    const bool isJoin = GetKind() == EInstructionKind::DoublePrecisionJoin;
    if (!Is(isJoin ? EAluOpcode::JOIN_DP : EAluOpcode::SPLIT_DP))
        return kInvalidRequest;
    const uint32_t sources = isJoin ? 2 : 1;
    const uint32_t destinations = isJoin ? 1 : 2;
    const uint32_t result = AllocateOperandTables(
        {.sources = sources, .destinations = destinations, .immediates = sources});
    if (!Succeeded(result))
        return result;
    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, counts_.sourceRegisters);
    for (uint32_t i = 0; i < destinations; ++i)
        SetDestinationRegisterCount(i, counts_.destinationRegisters);
    return AllocateRegisterArrays();
}

// ---- Join

uint32_t CVorn7CSJoinDPInstruction::GetMaskedPlacement(uint32_t) const {
    return kWholePlacement;
}

uint32_t CVorn7CSJoinDPInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const {
    // The caller has to pass the header of a key of exactly this type, since the cast is not
    // checked.
    return FillSourceKey(*this, static_cast<SVorn7CSJoinDPValueNumberingHashKey&>(key));
}

uint32_t CVorn7CSJoinDPInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    constexpr uint32_t kPerRegister = 4;
    CDoubleEmitter emitter(context, *this);
    // The halves are moved as doublewords: a move of doubles may take denormals for zeros.
    for (const uint32_t index : {0u, 1u}) {
        for (const uint32_t half : {0u, 1u}) {
            // For index 1 and half 1, elements 4 to 7 of the high halves go to doublewords 1, 3, 5
            // and 7 of the second register.
            const SNativeOperand values = emitter.GetSource(half);
            // A scalar or an immediate has one value for all channels, so the second pass must not
            // step on by four elements.
            const bool isSame = Source(half).isScalar || values.IsImmediate();
            emitter.Move({.channels = kPerRegister, .isSecondNibble = index == 1},
                emitter.GetDestination(0, index).Skip(half).WithStride(2),
                isSame ? values : values.Skip(kPerRegister * index));
        }
    }
    return emitter.GetResult();
}

// ---- Split

uint32_t CVorn7CSSplitDPInstruction::GetMaskedPlacement(uint32_t) const {
    return GetQuarter() > 3 ? kWholePlacement : kQuarterPlacement + GetQuarter();
}

uint32_t CVorn7CSSplitDPInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& key) const {
    return FillSourceKey(*this, static_cast<SVorn7CSSplitDPValueNumberingHashKey&>(key));
}

uint32_t CVorn7CSSplitDPInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    CDoubleEmitter emitter(context, *this);
    for (const uint32_t half : {0u, 1u}) {
        // One move of eight channels reads across both source registers: doublewords 0, 2, up to
        // 14 for the low halves and 1, 3, up to 15 for the high ones.
        emitter.Move({}, emitter.GetDestination(half),
            emitter.GetRegister(SourceRegisters(0)[0]).Skip(half).In(kHalvesOfDoubles));
    }
    return emitter.GetResult();
}

} // namespace Dovr3D
