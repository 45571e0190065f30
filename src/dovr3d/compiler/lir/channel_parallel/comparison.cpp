/*
 * Implements a vector comparison that writes a flag and, on request, a register of answers. The
 * test in comparison_ is tied to the order of the sources, so SwapSources mirrors it, the value
 * numbering key includes it and EmitCode turns it into the native condition. Simplify may move a
 * constant into source 1, for which it can change the opcode to VFCMP and swap the sources.
 */
#include "dovr3d/compiler/lir/channel_parallel/comparison.h"

#include <iterator>
#include <optional>

#include "dovr3d/compiler/lir/channel_parallel/vector_constant.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"

namespace Dovr3D {

using enum EParallelOpcode;

uint32_t CVorn4CPComparisonInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EParallelOpcode opcode, uint32_t simdWidth,
    bool hasRegisterDestination, CVorn4CPComparisonInstruction*& out) {
    return CreateInstructionFor<CVorn4CPComparisonInstruction>(
        descriptor, out, pool, opcode, simdWidth, hasRegisterDestination);
}

CVorn4CPComparisonInstruction::CVorn4CPComparisonInstruction(CMultiPoolAllocator& pool,
    EParallelOpcode opcode, uint32_t simdWidth, bool hasRegisterDestination)
    : CWithSourceModifiers(pool, EInstructionKind::ChannelParallelComparison,
          static_cast<uint32_t>(opcode), simdWidth),
      hasRegisterDestination_(hasRegisterDestination) {}

// An opcode that is no comparison, or an unsupported width, fails before anything is allocated.
// The register counts are set between the two allocations, so the arrays are allocated with the
// counts known.
uint32_t CVorn4CPComparisonInstruction::SetUpOperands() {
    if (GetParallelOperation(GetParallelOpcode()).form != EAluForm::Comparison ||
        !CVectorEmitter::HasWidth(GetSimdWidth()))
        return kInvalidRequest;
    const uint32_t result = AllocateOperandTables({.sources = 2,
        .fixedDestinations = 1,
        .destinations = hasRegisterDestination_,
        .immediates = 2});
    if (!Succeeded(result))
        return result;
    SetSourceRegisterCount(0, 1);
    SetSourceRegisterCount(1, 1);
    if (hasRegisterDestination_)
        SetDestinationRegisterCount(0, 1);
    return AllocateRegisterArrays();
}

// Commutative means here that SwapSources can keep the result by mirroring the test, not that the
// test is symmetric. FCMPN is left out.
bool CVorn4CPComparisonInstruction::IsCommutative() const {
    return Is(VFCMP) || Is(FCMP) || Is(ICMP) || Is(UCMP);
}

uint32_t CVorn4CPComparisonInstruction::SwapSources(uint32_t first, uint32_t second) {
    const uint32_t result = ExchangeModifiedSources(first, second);
    // After an exchange a < b must become b > a. With equal indices nothing has moved, and
    // mirroring would change the result.
    if (Succeeded(result) && first != second)
        comparison_ = Mirror(comparison_);
    return result;
}

uint32_t CVorn4CPComparisonInstruction::GetValueNumberingHashKey(
    SValueNumberingKeyHeader& header) const {
    auto& key = static_cast<SVorn4CPComparisonValueNumberingHashKey&>(header);
    if (GetWrittenSlotCount() > std::size(key.writeMasks))
        return kInvalidRequest;
    for (uint32_t i = 0; i < GetWrittenSlotCount(); ++i)
        key.writeMasks[i] = WrittenSlots()[i].GetEffectiveMask();
    // Bit i stands for source i, so negating source 1 alone gives 2. The bits are ORed in, so both
    // fields must arrive clear.
    for (uint32_t i = 0; i < std::size(key.immediates); ++i) {
        key.negatedSources |= uint32_t{IsSourceNegated(i)} << i;
        key.absoluteSources |= uint32_t{IsSourceAbsolute(i)} << i;
    }
    // Without the test in the key, a < b and a >= b would look like the same value.
    key.comparison = static_cast<uint32_t>(comparison_);
    return FillReadSlotKey(*this, key);
}

// Moves an immediate to source 1, the only place for it. Comparisons are never decided here: the
// readers of their flag would not learn of it.
uint32_t CVorn4CPComparisonInstruction::Simplify(
    CVorn4LIRInstruction*& replacement, CVorn4SSAMappingTable& table, CVorn4RegImmedMap& known) {
    replacement = nullptr;
    const uint32_t mask = WrittenSlots()[0].GetEffectiveMask();
    if (!mask || GetAddedSourceCount() || !(Is(FCMP) || Is(ICMP) || Is(UCMP)))
        return kSuccess;
    const EUType type = GetParallelOperation(GetParallelOpcode()).type;
    const std::optional<CVectorConstant> constants[] = {
        CVectorConstant::FromSource(*this, 0, type, mask, known),
        CVectorConstant::FromSource(*this, 1, type, mask, known)};
    if (constants[0].has_value() == constants[1].has_value())
        return kSuccess;

    const uint32_t source = constants[0] ? 0 : 1;
    const std::optional<uint32_t> uniform = constants[source]->GetUniform();
    // One value for all components suits each of the three opcodes. Differing values have to be
    // packed, which is tried for FCMP alone, as VFCMP is its packed form.
    const std::optional<uint32_t> immediate =
        uniform || !Is(FCMP) ? uniform : constants[source]->Pack();
    // A constant in source 0 needs the swap below, which is refused while the test is
    // kDeferredComparison.
    if (!immediate || (source == 0 && comparison_ == kDeferredComparison))
        return kSuccess;
    if (!uniform)
        SetOpcode(static_cast<uint32_t>(VFCMP));
    // The immediate goes in first and changes places afterwards: 2 < x ends as x > 2.
    const uint32_t result = ReplaceSourceByImmediate(source, *immediate, table);
    return Succeeded(result) && source == 0 ? SwapSources(0, 1) : result;
}

uint32_t CVorn4CPComparisonInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const SParallelOperation& operation = GetParallelOperation(GetParallelOpcode());
    CVectorEmitter emitter(context, *this);
    CNativeEmitter::SExecution execution = emitter.GetWhole();
    execution.condition = ToEUCondition(comparison_);
    execution.flag = FixedDestinationRegister(0);
    if (execution.condition == EUCondition::None)
        return kInvalidRequest;

    emitter.KeepPreviousValue();
    emitter.KeepPreviousFlag();
    SNativeOperand second = emitter.GetVector(1, operation.type);
    // The immediate of VFCMP packs one float per component; without the type VF its bits would be
    // read as a single number.
    if (Is(VFCMP) && second.IsImmediate())
        second.type = EUType::VF;
    // The null register drops the answers, but its mask still limits which components are
    // compared.
    emitter.EmitVector(operation.native, execution,
        hasRegisterDestination_
            ? emitter.GetResultPlace(0, operation.type)
            : NullRegister(operation.type).Masked(WrittenSlots()[0].GetEffectiveMask()),
        emitter.GetVector(0, operation.type), second);
    return emitter.GetResult();
}

} // namespace Dovr3D
