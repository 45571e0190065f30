/*
 * Answers the compiler's questions about vector instructions and lays out their operands; no
 * native code is emitted here. Many answers are read from the operation that GetParallelOperation
 * finds for the opcode, so a change to that entry affects layout, propagation and conflict checks
 * together. SetUpOperands refuses what cannot be emitted, sizes the operand tables, sets the
 * register counts and allocates the register arrays last. Wide products and carry arithmetic are
 * treated apart, as their two results share an accumulator. A temporary sits behind the results,
 * and the slot queries depend on that position.
 */
#include "dovr3d/compiler/lir/channel_parallel/alu.h"

#include <algorithm>
#include <iterator>

#include "dovr3d/compiler/lir/channel_parallel/alu_operations.h"
#include "dovr3d/compiler/lir/channel_parallel/alu_vorn6.h"
#include "dovr3d/compiler/lir/channel_parallel/alu_vorn7.h"
#include "dovr3d/compiler/lir/channel_parallel/inverse_trigonometry.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"
#include "dovr3d/compiler/lir/channel_parallel/vector_key.h"

namespace Dovr3D {

using enum EParallelOpcode;

uint32_t CVorn4CPALUInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EParallelOpcode opcode, uint32_t simdWidth,
    uint32_t registerCount, bool isPredicated, CVorn4CPALUInstruction*& out) {
    // The first descriptor serves to choose between the two classes; the second is an argument of
    // the chosen constructor.
    return CreateInstructionFor<CVorn6CPALUInstruction, CVorn7CPALUInstruction>(
        descriptor, out, pool, descriptor, opcode, simdWidth, registerCount, isPredicated);
}

CVorn4CPALUInstruction::CVorn4CPALUInstruction(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, EParallelOpcode opcode, uint32_t simdWidth,
    uint32_t registerCount, bool isPredicated)
    : CArithmeticInstruction(pool, descriptor, EInstructionKind::ChannelParallelAlu,
          static_cast<uint32_t>(opcode), simdWidth, registerCount, isPredicated) {}

// ---- Operands

namespace {

// Both results come out of one accumulator.
bool HasTwoResults(const SParallelOperation& operation) {
    return operation.form == EAluForm::WideProduct || operation.form == EAluForm::CarryArithmetic;
}

// Decides from form, width and predication alone, so that SetUpOperands can refuse a request
// before it allocates anything.
bool CanBeEmitted(const SParallelOperation& operation, uint32_t width, bool isPredicated) {
    using enum EAluForm;
    if (operation.form == None || operation.form == Comparison)
        return false;
    if (operation.form == ReadElement)
        return width == 1 && !isPredicated;
    // A plain operation may also run at a width that is only a part of a vector. Mathematical
    // functions are left out even where they share one of these forms.
    const bool isPlain = operation.native != EUOpcode::Math &&
                         (operation.form == MoveImmediate || operation.form == OneSource ||
                             operation.form == TwoSources || operation.form == Select);
    return CVectorEmitter::HasWidth(width) || (isPlain && CVectorEmitter::IsPartOfVector(width));
}

} // namespace

uint32_t CVorn4CPALUInstruction::SetUpOperands() {
    const SParallelOperation& operation = GetParallelOperation(GetParallelOpcode());
    if (!CanBeEmitted(operation, GetSimdWidth(), IsPredicated()))
        return kInvalidRequest;

    const uint32_t sources = operation.GetSourceCount();
    const uint32_t results = HasTwoResults(operation) ? 2 : 1;
    const uint32_t temporaryCount = GetTemporaryRegisterCount();
    // A predicated wide product with four channels gets one fixed source for its flag and three
    // destinations: 0 and 1 for the halves, 2 for the temporary. There is an immediate for each
    // source at least, since an immediate may stand in place of a source.
    const uint32_t result =
        AllocateOperandTables({.fixedSources = IsPredicated() || operation.form == EAluForm::Select,
            .sources = sources,
            .fixedDestinations = operation.form == EAluForm::InverseTrigonometry,
            .destinations = results + (temporaryCount != 0),
            .immediates = std::max(sources, operation.GetImmediateCount())});
    if (!Succeeded(result))
        return result;

    for (uint32_t i = 0; i < sources; ++i)
        SetSourceRegisterCount(i, 1);
    // Only these results can fill as many registers as the creator asked for. The others fill one,
    // whatever count was given.
    const bool isGroup = operation.form == EAluForm::MoveImmediate || IsExtendedMath() || Is(FFRC);
    SetDestinationRegisterCount(0, isGroup ? GetRegisterCount() : 1);
    if (results == 2)
        SetDestinationRegisterCount(1, 1);
    // Index `results` is the slot just behind the results: 1 after a single result, 2 after a
    // pair.
    if (temporaryCount)
        SetDestinationRegisterCount(results, temporaryCount);
    return AllocateRegisterArrays();
}

// Both the layout and IsFixedRegisterWrittenSlot call this, so an override must give the same
// answer while the operands are set up and afterwards.
uint32_t CVorn4CPALUInstruction::GetTemporaryRegisterCount() const {
    const SParallelOperation& operation = GetParallelOperation(GetParallelOpcode());
    if (operation.form == EAluForm::InverseTrigonometry)
        return kInverseTrigonometryRegisters;
    // With four channels a result may lie in another half of its register than the accumulator.
    return HasTwoResults(operation) && GetSimdWidth() == CVectorEmitter::kComponents ? 2 : 0;
}

// With a temporary and three destinations only slot 2 matches; without a temporary no slot does.
bool CVorn4CPALUInstruction::IsFixedRegisterWrittenSlot(uint32_t destination) const {
    return GetTemporaryRegisterCount() && destination + 1 == GetDestinationCount();
}

// If the exchange fails or both indices are equal, the sources are where they were, and inverting
// the predicate would make a select choose the other value.
uint32_t CVorn4CPALUInstruction::SwapSources(uint32_t first, uint32_t second) {
    const uint32_t result = ExchangeModifiedSources(first, second);
    if (!Succeeded(result) || first == second)
        return result;
    if (GetParallelOperation(GetParallelOpcode()).form == EAluForm::Select)
        SetPredicateInverse(!IsPredicateInverted());
    return kSuccess;
}

// ---- What kind of instruction it is

bool CVorn4CPALUInstruction::IsImmediateForm() const {
    return GetParallelOperation(GetParallelOpcode()).immediateOperands != 0;
}

// Selects count as commutative only because SwapSources inverts their predicate with the exchange.
// Code that reorders their sources in another way must invert it too.
bool CVorn4CPALUInstruction::IsCommutative() const {
    switch (GetParallelOpcode()) {
    case AND:
    case OR:
    case XOR:
    case FADD:
    case FMUL:
    case IADD:
    case IMUL:
    case UMUL:
    case FSEL:
    case ISEL:
    case USEL:
    case UADDC:
    case DADD:
    case DMUL:
    case DMIN:
    case DMAX:
        return true;
    default:
        return IsBetween(GetParallelOpcode(), FMAX, UMIN);
    }
}

bool CVorn4CPALUInstruction::IsDotProduct() const {
    return IsBetween(GetParallelOpcode(), FDP2, FDP4);
}

bool CVorn4CPALUInstruction::IsExtendedMath() const {
    return GetParallelOperation(GetParallelOpcode()).native == EUOpcode::Math;
}

bool CVorn4CPALUInstruction::IsComponentWise() const {
    return !IsDotProduct();
}

// Bit i stands for component i: 0x3 is x and y, 0x7 is x, y and z.
uint8_t CVorn4CPALUInstruction::GetSourceChannels() const {
    return Is(FDP2) ? 0x3 : Is(FDP3) ? 0x7 : kAllChannels;
}

// Only instructions whose sources are floats can take over a producer's negate or absolute, which
// is that of a float.
bool CVorn4CPALUInstruction::IsFoldTargetOpcode() const {
    const SParallelOperation& operation = GetParallelOperation(GetParallelOpcode());
    return operation.type == EUType::F && operation.native != EUOpcode::Math &&
           operation.native != EUOpcode::F16To32;
}

// In instructions with three sources a source can repeat one component for all channels, but not a
// vector for both vertices.
bool CVorn4CPALUInstruction::AcceptsCopyPropagation() const {
    const SParallelOperation& operation = GetParallelOperation(GetParallelOpcode());
    if (operation.form != EAluForm::ThreeSources)
        return operation.native != EUOpcode::Math && operation.form != EAluForm::BitFieldInsert;
    if (!Is(FMAD))
        return false;
    // The flag of a predicated instruction is skipped, because its swizzle may replicate a
    // component as well and would be taken for that of a source. One source with a replicated
    // component is enough.
    const auto sources = ReadSlots().subspan(GetFixedSourceCount(), operation.GetSourceCount());
    return std::any_of(sources.begin(), sources.end(),
        [](const SReadSlot& source) { return GetReplicatedComponent(source.swizzle).has_value(); });
}

bool CVorn4CPALUInstruction::IsPlainComputation() const {
    return CVorn4LIRInstruction::IsPlainComputation() && !IsMoveImmediate();
}

bool CVorn4CPALUInstruction::HasSourceDestinationConflict() const {
    const SParallelOperation& operation = GetParallelOperation(GetParallelOpcode());
    // Instructions of these forms read sources after they have begun to write.
    if (operation.form == EAluForm::InverseTrigonometry ||
        operation.form == EAluForm::BitFieldInsert)
        return true;
    // Destination 1 writes components that destination 0 does not. With masks 0x3 and 0x7 the rest
    // is 0x4, a conflict; with 0x7 and 0x3 nothing remains and the base decides.
    if (HasTwoResults(operation) &&
        Destination(1).GetEffectiveMask() & ~Destination(0).GetEffectiveMask())
        return true;
    return CVorn4LIRInstruction::HasSourceDestinationConflict();
}

bool CVorn4CPALUInstruction::SupportsComponentMask(uint32_t destination, bool isFixed) const {
    return !HasTwoResults(GetParallelOperation(GetParallelOpcode())) &&
           UsesWriteMask(destination, isFixed);
}

// The temporary is written without regard to a write mask, so it takes a whole placement.
uint32_t CVorn4CPALUInstruction::GetMaskedPlacement(uint32_t destination) const {
    return IsFixedRegisterWrittenSlot(destination) ? kWholePlacement : kQuarterPlacement;
}

// ---- Value numbering

uint32_t CVorn4CPALUInstruction::GetValueNumberingHashKey(SValueNumberingKeyHeader& header) const {
    // The cast is unchecked: the caller has to pass a key of this very type.
    auto& key = static_cast<SVorn4CPALUValueNumberingHashKey&>(header);
    // The key has room for a fixed number of masks. An instruction with more destinations gets no
    // key, since a key without one of its masks could make different instructions look equal.
    if (GetDestinationCount() > key.kDestinations)
        return kInvalidRequest;
    DescribeModifiers(key);
    // Two instructions with the same sources but different masks do not write the same components,
    // so the masks belong to the key.
    for (uint32_t i = 0; i < GetDestinationCount(); ++i)
        key.writeMasks[i] = Destination(i).GetEffectiveMask();
    return FillReadSlotKey(*this, key);
}

} // namespace Dovr3D
