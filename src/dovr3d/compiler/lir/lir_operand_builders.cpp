// Fills operands from what a translator knows of a shader's registers.
//
// No caller reaches this: translators write operands with CLirBuilder and CSerialEmitter.

#include <algorithm>

#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/channel_serial/sample_operations.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/lir_operand.h"
#include "dovr3d/compiler/lir/registers/temporary_register.h"
#include "dovr3d/compiler/lir/translated_operand.h"

namespace Dovr3D {

namespace {

bool ReadsFloats(const CVorn4LIRInstruction& instruction) {
    const auto opcode = static_cast<EAluOpcode>(instruction.GetOpcode());
    switch (instruction.GetKind()) {
    case EInstructionKind::ChannelSerialAlu:
    case EInstructionKind::ChannelSerialComparison:
        return GetAluOperation(opcode).type == EUType::F;
    case EInstructionKind::ChannelSerialSample: {
        const SSampleOperation* operation = FindSampleOperation(opcode, kGeneration7);
        return !operation ||
               GetSampleParameterType(operation->message, ESampleParameter::U) == EUType::F;
    }
    default:
        return false;
    }
}

} // namespace

void CVorn4LIRInstruction::SetSourceOperand(uint32_t source, const STranslatedSource& operand,
    bool useSelectedComponent, uint32_t component) {
    CTemporaryRegister* const map = operand.registerMap;
    const uint32_t selected = map ? map->GetCurrentColumn() : 0;

    if ((!map || map->IsConstant()) && !operand.isRegisterOnly) {
        const uint32_t value = map ? map->GetComponentValue(GetSelector(operand.swizzle, selected))
                                   : operand.immediate;
        const SLirOperand constant =
            Bits(value).AbsoluteIf(operand.absolute).NegatedIf(operand.negate);
        SetSourceImmediate(source, constant.GetImmediate(ReadsFloats(*this)));
        return;
    }
    if (!map || !map->IsAssigned()) {
        DropRegisters(Source(source));
        return;
    }

    const uint32_t column =
        GetSelector(operand.swizzle, useSelectedComponent ? selected : component);
    map->EnsureForm(column);
    uint32_t half = 0;
    for (uint32_t& reg : SourceRegisters(source))
        reg = map->GetRegisterAtCurrentRow(column, half++);
    if (map->IsScalar()) {
        Source(source).isScalar = true;
        Source(source).subRegister = map->GetElementOffset();
    }
    if (operand.HasIdentitySwizzle())
        Source(source).swizzle = kIdentitySwizzle;
    if (operand.absolute)
        SetSourceAbsolute(source, true);
    if (operand.negate)
        SetSourceNegate(source, true);
}

void CVorn4LIRInstruction::SetDestinationOperand(
    uint32_t destination, const STranslatedDestination& operand) {
    CTemporaryRegister& map = *operand.registerMap;
    if (map.IsAllocatedHigh())
        return;
    if (operand.predicate)
        SetPredicateRegister(*operand.predicate);
    const auto registers = DestinationRegisters(destination);
    for (uint32_t column = 0; column < 4; ++column) {
        map.EnsureForm(column);
        const uint32_t halves = map.GetEffectiveHalves(map.GetCurrentRow(), column);
        for (uint32_t half = 0; half < halves; ++half) {
            if (const uint32_t index = halves * column + half; index < registers.size())
                registers[index] = map.GetRegisterAtCurrentRow(column, half);
        }
    }
    if (operand.saturate)
        SetDestinationSaturate(destination, true);
}

void CVorn4LIRInstruction::SetScalarDestinationOperand(
    uint32_t destination, const STranslatedDestination& operand) {
    CTemporaryRegister& map = *operand.registerMap;
    if (map.IsAllocatedHigh())
        return;
    if (operand.predicate)
        SetPredicateRegister(*operand.predicate);
    map.EnsureForm(map.GetCurrentColumn());
    uint32_t half = 0;
    for (uint32_t& reg : DestinationRegisters(destination))
        reg = map.GetRegisterAtCurrent(half++);
    if (operand.saturate)
        SetDestinationSaturate(destination, true);
}

void CVorn4LIRInstruction::SetPredicateRegister(CTemporaryRegister& predicate) {
    FixedSourceRegister(0) = predicate.GetRegisterAtCurrent();
    SetPredicateInverse(predicate.IsInverted());
}

void CVorn4LIRInstruction::SetFixedWrittenRegister(uint32_t slot, CTemporaryRegister& flag) {
    if (!flag.IsAssigned())
        flag.Allocate();
    FixedDestinationRegister(slot) = flag.GetRegisterAtCurrent();
}

void CVorn4LIRInstruction::SetFirstSourceRegisterFromOperand(const STranslatedSource& operand) {
    CTemporaryRegister& map = *operand.registerMap;
    FixedSourceRegister(0) = map.GetRegisterAtCurrent(map.GetEffectiveHalvesAtCurrent() - 1);
}

void CVorn4LIRInstruction::SetAddedFixedSourceRegister(uint32_t index, uint32_t reg) {
    if (index < addedFixedSourceCount_)
        FixedSourceRegister(fixedSourceCount_ - addedFixedSourceCount_ + index) = reg;
}

void CVorn4CommonDataMovementInstruction::SetDestinationFromTemporary(
    uint32_t destination, CTemporaryRegister& temporary) {
    if (!temporary.IsAssigned())
        temporary.Allocate();
    uint32_t half = 0;
    for (uint32_t& reg : DestinationRegisters(destination))
        reg = temporary.GetRegisterAtCurrent(half++);
}

void CVorn4CommonDataMovementInstruction::SetSourceFromTemporary(
    uint32_t source, CTemporaryRegister& temporary, uint32_t componentSelector) {
    uint32_t half = 0;
    for (uint32_t& reg : SourceRegisters(source))
        reg = temporary.GetRegisterAtCurrentRow(componentSelector & 3, half++);
}

} // namespace Dovr3D
