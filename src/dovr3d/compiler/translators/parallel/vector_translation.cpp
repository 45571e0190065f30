/*
 * Turns the operands of one shader instruction into low-level registers and writes results back
 * under its mask, saturation and predicate. Sources are found in a register or fetched, then get
 * their swizzle and modifiers. Intermediate values go to fresh registers without the predicate.
 * Results pass through Open, which finds or prepares a place, an emitting callback, and Close,
 * which stores the place if it was only a stand-by for memory. Apply routes mathematical functions
 * around the limits of their unit. Failures are recorded in the builder while translation goes on
 * with harmless operands.
 */
#include "dovr3d/compiler/translators/parallel/vector_translation.h"

#include "dovr3d/compiler/lir/channel_parallel/alu_operations.h"
#include "dovr3d/compiler/lir/channel_parallel/register_index.h"
#include "dovr3d/compiler/lir/common/data_movement.h"
#include "dovr3d/compiler/lir/vector_float.h"

namespace Dovr3D {

using enum EParallelOpcode;

namespace {

constexpr uint32_t kComponents = 4;

// Such an operand can be passed on or copied as it stands. Immediates do not qualify, so
// generation 6 moves them to a register before a mathematical function.
bool IsWholeAndPlain(const SLirOperand& source) {
    return source.IsRegister() && source.swizzle == kIdentitySwizzle && !source.HasModifiers();
}

// Minimum and maximum use the condition in place of the predicate.
bool CanBePredicated(EParallelOpcode opcode) {
    // Both ranges follow the order of EParallelOpcode, so an opcode inserted into one of them
    // loses direct predication too. ResultOf then computes into a temporary and predicates the
    // final move.
    return !IsBetween(opcode, FMAX, UMIN) && !IsBetween(opcode, DMOV, ITOD);
}

} // namespace

// The translator, its symbols and the instruction are kept by reference and must outlive this
// object.
CVectorTranslation::CVectorTranslation(CVorn4ChannelParallelShaderDecomposer& translator,
    const CShaderInstruction& instruction, CVorn4LIRInstructionList& list, uint32_t flags)
    : CLirBuilder(list, translator.GetStage().GetPlatformDescriptor(),
          {.width = translator.GetStage().GetSimdWidth(),
              .flags = flags,
              .isChannelParallel = true}),
      translator_(translator), symbols_(translator.GetSymbols()), instruction_(instruction) {}

// Register 0 only gives the caller a well-formed operand to go on with; the reported failure is
// what counts.
SLirOperand CVectorTranslation::Refuse() const {
    Report(kInvalidRequest);
    return Reg(0);
}

// ---- Reading

SLirOperand CVectorTranslation::Source(uint32_t source) {
    const SSourceToken token = instruction_.GetSourceOperand(source);
    const SLirOperand value = token.GetType() == ERegisterType::Immediate
                                  ? LoadImmediate(source)
                                  : Read(SRegisterAddress::OfSource(instruction_, source));
    // The order matters: the absolute value comes before the negation, so a source with both
    // yields -|x|, and 3 and -3 both become -3.
    return value.Swizzled(token.GetSwizzle())
        .AbsoluteIf(token.IsAbsolute())
        .NegatedIf(token.IsNegated());
}

SLirOperand CVectorTranslation::Read(const SRegisterAddress& address) {
    // None means that the value has no register to read from directly, so Fetch must bring it.
    const SLirOperand reg = translator_.FindRegister(*this, address);
    return reg.IsNone() ? translator_.Fetch(*this, address) : reg;
}

SLirOperand CVectorTranslation::ReadIndex(const SRegisterIndex& index) {
    // Only temporaries are accepted as index registers; any other type fails the translation.
    if (index.relative.GetType() != ERegisterType::Temporary)
        return Refuse();
    return Read(SRegisterAddress::OfIndexRegister(index.relative, index.relativeOffset))
        .Component(index.relative.GetSelector(kX));
}

SLirOperand CVectorTranslation::ReadElement(
    const SRegisterIndex& index, uint32_t first, uint32_t count) {
    // A count of 0 must be refused here, since count - 1 would wrap to the largest number and the
    // limit below would limit nothing.
    if (!index.isRelative || !Require(count != 0))
        return kNoOperand;
    const SLirOperand relative = ReadIndex(index);
    // The minimum is unsigned, so a negative sum counts as huge and gives the last element. With
    // first 2 and count 8, an index of 3 gives 5 and an index of -5 gives 7.
    return Value(UMIN, first ? Value(IADD_I, relative, Int(first)) : relative, Int(count - 1));
}

SLirOperand CVectorTranslation::LookUp(const CRegisterBlock<2>& table, Operand number) {
    const SLirOperand place = Temporary();
    // The symbol table answers 0 for a register it does not have, and the lookup needs both.
    Require(table.Get(0) && table.Get(1));
    Add<CVorn7CPIndexInstruction>({place}, {Regs({table.Get(0), table.Get(1)}), number},
        EVorn7ParallelOpcode::GET_INDEXED_LOOKUP_TABLE, GetForm().width, 2u, 0u);
    return place;
}

// With 4 elements for each vertex, vertex 2 and element 1 give 9. Without a vertex the element
// passes unchanged, even if it is none as well.
SLirOperand CVectorTranslation::AddVertices(Operand element, Operand vertex, uint32_t perVertex) {
    if (vertex.IsNone())
        return element;
    return element.IsNone() ? Value(IMUL_I_16BITRESULT, vertex, Int(perVertex))
                            : Value(IMAD_IR, vertex, Int(perVertex), element);
}

SLirOperand CVectorTranslation::ReadPredicate(SSourceToken token) {
    // Predicate register 0 is the only one accepted.
    SLirOperand flag = token.number == 0 ? Declared(symbols_.predicate.Get()) : Refuse();
    if (token.IsReplicating() || token.GetSwizzle() == kIdentitySwizzle) {
        flag = flag.Swizzled(token.GetSwizzle());
    } else {
        // The hardware cannot exchange the bits of a flag.
        const SLirOperand bits = Temporary();
        // Spreads the flag into an ordinary register, whose components can be swizzled; the
        // comparison with 0 then makes a flag again.
        Move(ECommonOpcode::FLAGTOREG, {bits}, {flag});
        flag = Test(UCMP, EComparison::NotEqual, bits.Swizzled(token.GetSwizzle()), Int(0));
    }
    // Negation comes last, so it holds for both ways above.
    return flag.NegatedIf(token.IsNegated());
}

SLirOperand CVectorTranslation::LoadImmediate(uint32_t source) {
    // The token's number tells how many values the immediate has. A single one is repeated in all
    // four components.
    const bool isVector = instruction_.GetSourceOperand(source).number == kComponents;
    std::array<uint32_t, kComponents> bits;
    for (uint32_t component = 0; component < kComponents; ++component)
        bits[component] = instruction_.GetSourceImmediate(source, isVector ? component : kX);
    return Constant(bits);
}

// One move for each value that differs from the others, unless all fit into one immediate.
SLirOperand CVectorTranslation::Constant(const std::array<uint32_t, 4>& bits) {
    // Compares bits, not numbers, so 0.0 and -0.0 count as different and each gets its own move.
    const auto findEqual = [&](uint32_t component) {
        uint32_t mask = 0;
        for (uint32_t other = 0; other < kComponents; ++other)
            mask |= bits[other] == bits[component] ? MaskOf(other) : 0;
        return mask;
    };
    uint32_t done = findEqual(kX);
    // Skipped when all components are equal, because the single move below does as well.
    if (const auto packed = PackVectorFloatImmediate(bits); packed && done != kAllChannels)
        return Value(VFMOV_I, Bits(*packed));
    // Writes all components, so the register is never partly undefined. For 1, 2, 1, 2 this puts 1
    // everywhere, and the loop adds one move of 2 to y and w.
    const SLirOperand vector = Value(MOV_I, Bits(bits[kX]));
    for (uint32_t component = kY; component < kComponents; ++component) {
        if (!(done & MaskOf(component)))
            Alu(MOV_I, vector.Masked(findEqual(component)), Bits(bits[component]));
        done |= findEqual(component);
    }
    return vector;
}

SLirOperand CVectorTranslation::ReplicateHalf(Operand reg, uint32_t half) {
    const SLirOperand vector = Temporary();
    // Half 1 starts at component 4, the first of the second vector.
    if (auto* replication = Move(ECommonOpcode::REPLICATEVECTOR, {vector}, {reg}))
        replication->Source(0).subRegister = half * kComponents;
    return vector;
}

// ---- Values

SLirOperand CVectorTranslation::TemporaryFor(uint32_t destination) {
    return Temporary().Saturated(instruction_.GetDestinationOperand(destination).IsSaturated());
}

SLirOperand CVectorTranslation::ValueIn(
    Operand place, EParallelOpcode opcode, CLirOperands sources) {
    // Takes over the precision of the instruction but not its predicate, so a value is complete
    // wherever later steps read it.
    Apply(Precise(), opcode, place, sources);
    return place;
}

SLirOperand CVectorTranslation::Test(
    EParallelOpcode opcode, EComparison comparison, Operand first, Operand second) {
    const SLirOperand flag = Temporary();
    // Neither of these comparisons is a condition that can be tested, so both fail the
    // translation.
    Require(comparison != EComparison::None && comparison != kDeferredComparison);
    Compare(opcode, comparison, flag, first, second);
    return flag;
}

SLirOperand CVectorTranslation::Choose(
    EParallelOpcode select, Operand flag, Operand first, Operand second) {
    const SLirOperand chosen = Temporary();
    Select(select, chosen, flag, first, second);
    return chosen;
}

SLirOperand CVectorTranslation::VectorOf(Operand whole) {
    // With one register for each value the whole register is the vector already, and no
    // instruction is needed.
    if (GetWholeCount() == 1)
        return whole.Plain();
    const SLirOperand vector = Temporary();
    // The second half goes to a temporary that nobody reads.
    Split(ECommonOpcode::SIMDSPLITREG, {vector, Temporary()}, whole);
    return vector;
}

void CVectorTranslation::Apply(
    const CLirBuilder& b, EParallelOpcode opcode, Operand place, CLirOperands sources) {
    if (GetParallelOperation(opcode).native == EUOpcode::Math)
        ApplyMath(b, opcode, place, sources);
    else
        b.Compute(opcode, {place}, sources);
}

// The unit for mathematical functions takes no modifiers. That of generation 6 knows no swizzles
// either, and answers into a whole register.
void CVectorTranslation::ApplyMath(
    const CLirBuilder& b, EParallelOpcode opcode, Operand place, CLirOperands sources) {
    // The move follows the type of the operation, so that integer operands get integer modifiers
    // and their bits do not pass through a float move.
    const EParallelOpcode move = GetParallelOperation(opcode).type == EUType::F ? FMOV : IMOV;
    std::array<SLirOperand, 2> plain;
    // Guards the array above, which holds two arguments.
    if (!Require(sources.size() <= plain.size()))
        return;
    for (uint32_t i = 0; i < sources.size(); ++i) {
        plain[i] = IsGeneration6() && !IsWholeAndPlain(sources[i]) ? Value(move, sources[i])
                                                                   : Unmodified(sources[i], move);
    }
    const CLirOperands arguments(plain.data(), sources.size());
    if (!IsGeneration6() || GetWholeCount() == 1) {
        b.Compute(opcode, {place}, arguments);
        return;
    }
    // Saturates in the function itself, so the move at the end must not do it again.
    const SLirOperand whole = WholeRegister().Saturated(place.isSaturated);
    // Runs without the predicate, since the result goes to a fresh register; the move below
    // carries the predicate and the mask of the place.
    b.If(kNoOperand).RegisterCount(GetWholeCount()).Compute(opcode, {whole}, arguments);
    b.Alu(move, place.Saturated(false), VectorOf(whole));
}

// ---- Results

uint32_t CVectorTranslation::GetMask(uint32_t destination) const {
    const SDestinationToken token = instruction_.GetDestinationOperand(destination);
    // A mask of 0 makes Write return before it opens a destination or emits anything.
    return token.GetType() == ERegisterType::Null ? 0 : token.GetWriteMask();
}

void CVectorTranslation::ResultOf(EParallelOpcode opcode, CLirOperands sources) {
    const auto emit = [&](const CLirBuilder& b, Operand place) {
        Apply(b, opcode, place, sources);
    };
    if (CanBePredicated(opcode))
        Write(0, emit);
    else
        WriteUnpredicated(emit);
}

void CVectorTranslation::Deliver(Operand value, uint32_t destination) {
    Write(destination, [&](const CLirBuilder& b, Operand whole) {
        // A value made by TemporaryFor is saturated already, so saturation is dropped here and the
        // cheaper copy becomes possible.
        const SLirOperand place = whole.Saturated(whole.isSaturated && !value.isSaturated);
        // Copy is called on this builder and not on b, so it would ignore the predicate. It also
        // moves whole vectors, hence the tests for mask, swizzle and saturation.
        if (IsWholeAndPlain(value) && place.mask == kAllChannels && !place.isSaturated &&
            !IsPredicated())
            Copy(place, value);
        else
            b.Alu(FMOV, place, value);
    });
}

CVectorTranslation::SOpenDestination CVectorTranslation::Open(uint32_t destination) {
    const auto address = SRegisterAddress::OfDestination(instruction_, destination);
    const uint32_t mask = GetMask(destination);
    // Patch factors at a fixed address have registers of their own in the symbol table; one that
    // is not declared fails the translation.
    SLirOperand place = address.type == ERegisterType::PatchFactor && !address.IsRelative()
                            ? Declared(symbols_.patchFactors.Get(address.GetFlatNumber()))
                            : translator_.FindRegister(*this, address);
    const bool needsStore = place.IsNone();
    if (needsStore) {
        // Close stores the whole vector. When only x and y are written, or the predicate may be
        // false, the old content must be fetched first, or the store would spoil the remaining
        // components.
        const bool keepsSome = mask != kAllChannels || IsPredicated();
        place = keepsSome ? translator_.Fetch(*this, address) : Temporary();
    }
    const bool saturates = instruction_.GetDestinationOperand(destination).IsSaturated();
    return {place.Masked(mask).Saturated(saturates), needsStore};
}

void CVectorTranslation::Close(uint32_t destination, const SOpenDestination& open) {
    if (open.needsStore) {
        // Plain drops the write mask and saturation, so the kept components are stored along with
        // the new ones.
        translator_.Store(
            *this, SRegisterAddress::OfDestination(instruction_, destination), open.place.Plain());
    }
}

SLirOperand CVectorTranslation::GetPredicate() {
    // Without a predicate the answer is no operand, which leaves the builder unconditional.
    // Reading a predicate may emit instructions of its own, so it happens before the result is
    // emitted.
    return IsPredicated() ? ReadPredicate(instruction_.GetPredicateOperand()) : kNoOperand;
}

CLirBuilder CVectorTranslation::Precise() const {
    const bool isPartial = instruction_.GetOpcodeToken().IsPartialPrecision();
    // Adds to the flags the builder already has instead of replacing them.
    return Flags(GetForm().flags | (isPartial ? kPartialPrecision : 0u));
}

} // namespace Dovr3D
