/*
 * Takes a load's address apart into base * factor + offset by going back, one instruction at a
 * time, over copies, additions of constants and multiplications with them. It ends at a base that
 * can't be resolved further, or as soon as the factor is 0 and the address is a constant.
 */
#include "dovr3d/compiler/passes/loads/load_address.h"

#include "dovr3d/compiler/lir/lir_opcodes.h"
#include "dovr3d/compiler/lir/values/ssa_mapping_table.h"
#include "dovr3d/compiler/passes/simplify/common_arithmetic.h"
#include "dovr3d/compiler/passes/simplify/value_tracing.h"

namespace Dovr3D {

namespace {

using enum EAluOpcode;

// The same address, expressed by what its base was computed from. None when that is not a register
// times a factor plus an offset.
std::optional<SLoadAddress> StepBack(
    const CVorn4SSAMappingTable& table, const SLoadAddress& address) {
    const CVorn4LIRInstruction* const writer = table.GetInstruction(address.base);
    if (!writer || writer->GetKind() != EInstructionKind::ChannelSerialAlu ||
        !IsPlainResult(*writer))
        return std::nullopt;
    const auto isConstant = [&](uint32_t source) { return writer->IsImmediate(source); };
    // With base = x * m + a, the address becomes x * (factor * m) + (offset + factor * a). For s *
    // 16 + 4 and s = t + 2 this gives t * 16 + 36, as 4 + 16 * 2 = 36. The unsigned arithmetic
    // wraps.
    const auto add = [&](uint32_t constant) {
        return address.offset + address.factor * writer->GetImmediate(constant);
    };
    if (writer->IsMoveImmediate())
        return SLoadAddress{.offset = add(0)};
    if (writer->Is(IADD) && isConstant(1) && IsPlainRegister(*writer, 0))
        return SLoadAddress{writer->SourceRegisters(0)[0], address.factor, add(1)};
    if (writer->Is(IADD) && isConstant(0) && IsPlainRegister(*writer, 1))
        return SLoadAddress{writer->SourceRegisters(1)[0], address.factor, add(0)};
    if (writer->Is(IMAD_32) && isConstant(1) && isConstant(2) && IsPlainRegister(*writer, 0)) {
        return SLoadAddress{
            writer->SourceRegisters(0)[0], address.factor * writer->GetImmediate(1), add(2)};
    }
    return std::nullopt;
}

} // namespace

std::optional<SLoadAddress> FindLoadAddress(
    const CVorn4SSAMappingTable& table, const CVorn4LIRInstruction& load, uint32_t source) {
    if (load.IsImmediate(source))
        return SLoadAddress{.offset = load.GetImmediate(source)};
    if (!IsPlainRegister(load, source))
        return std::nullopt;
    SLoadAddress address = {.base = load.SourceRegisters(source)[0], .factor = 1};
    bool isComputed = false;
    while (address.factor) {
        address.base = FindCopySource(table, address.base);
        const auto previous = StepBack(table, address);
        // A register that leads back through copies alone, without a constant on the way, counts
        // as no address found.
        if (!previous)
            return isComputed ? std::optional(address) : std::nullopt;
        address = *previous;
        isComputed = true;
    }
    return address;
}

} // namespace Dovr3D
