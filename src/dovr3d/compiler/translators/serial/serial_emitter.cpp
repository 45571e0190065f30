/*
 * Turns the formulas of one shader instruction into instructions for the current row of channels.
 * Source fetches a register component once and keeps it, Compute fits operands to what an
 * operation accepts, and the Write functions put results into staging registers through
 * BeginResult. Only Finish copies those to the real destinations, so a handler must call it after
 * its last write. Registers for intermediate values are noted in the stack taken_, which the walks
 * unwind, so a value must not be used after the walk that made it has moved on.
 */
#include "dovr3d/compiler/translators/serial/serial_emitter.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_serial/alu_operations.h"
#include "dovr3d/compiler/lir/common/split_instruction.h"
#include "dovr3d/compiler/translators/serial/serial_operands.h"

namespace Dovr3D {

using enum EAluOpcode;

namespace {

constexpr uint32_t kComponents = 4;

// Whether the operation takes an immediate as its last source.
bool TakesImmediate(const SAluOperation& operation) {
    const bool hasRoom = operation.form == EAluForm::TwoSources ||
                         operation.form == EAluForm::Select ||
                         operation.form == EAluForm::Comparison;
    // Operations that fail this test, math and narrow types among them, get their immediates
    // through a register, which Compute and Compare see to.
    return operation.form == EAluForm::MoveImmediate ||
           (hasRoom && operation.native != EUOpcode::Math && !IsNarrow(operation.type));
}

// Where this is false, Compute applies a negation or absolute value in a move of its own first.
bool TakesModifiers(const SAluOperation& operation) {
    switch (operation.native) {
    case EUOpcode::Math:
    case EUOpcode::Bfe:
    case EUOpcode::Fbh:
    case EUOpcode::Fbl:
    case EUOpcode::Addc:
    case EUOpcode::Subb:
        return false;
    default:
        return true;
    }
}

} // namespace

// The builder made here is the base of those used later, so its partial precision flag holds for
// the whole instruction. It is made from scope_, which therefore has to be declared before it.
CSerialEmitter::CSerialEmitter(
    SSerialContext& context, const CShaderInstruction& instruction, CVorn4LIRInstructionList& list)
    : context_(context), scope_(context.registers, list, instruction),
      builder_(scope_.MakeBuilder({.width = context.stage.GetSimdWidth(),
          .flags = instruction.GetOpcodeToken().IsPartialPrecision() ? kPartialPrecision : 0u})) {}

uint32_t CSerialEmitter::Finish() {
    for (std::optional<CTemporaryRegister>& result : results_) {
        if (!result)
            continue;
        // Only components that BeginResult has marked are stored. The walk covers the rows again,
        // because the handler's own walks are over by now.
        ForEachRow([&] {
            ForEachComponent(result->GetWrittenMask(), [&](uint32_t c) {
                WriteDestination(*this, result->GetDestination(), c, result->GetOperand(c));
            });
        });
        // A result that is asked for after this starts with no written components. predicate_
        // stays and is tied to it again.
        result.reset();
    }
    for (std::optional<CTemporaryRegister>& source : sources_)
        source.reset();
    return GetResult();
}

CLirBuilder CSerialEmitter::GetDispatchBuilder() const {
    // With a SIMD width of 16 and two rows, this builder covers 32 channels.
    return builder_.With({.width = GetStage().GetSimdWidth() * GetSymbols().rows.GetCount()});
}

// ---- Registers

// The few formulas that need more registers than the pool has get some that nobody else will.
uint32_t CSerialEmitter::Keep(uint32_t reg) {
    if (reg == CTranslatorRegisters::kNone)
        return context_.symbols.TakeVirtualRegisters();
    // Registers from the symbol table are not noted, so GiveBackRegisters hands the pool only what
    // came from it.
    return taken_[takenCount_++] = reg;
}

// Gives back the newest registers first. With a mark of 3 and 5 registers taken, entries 4 and 3
// go back, and values made before the mark stay valid.
void CSerialEmitter::GiveBackRegisters(uint32_t mark) {
    while (takenCount_ > mark)
        context_.registers.GiveBackRegister(taken_[--takenCount_]);
}

SLirOperand CSerialEmitter::NewRegisters(uint32_t count) {
    SLirOperand value;
    // Each register is taken by itself, so those of one value need not be neighbors.
    for (uint32_t i = 0; i < count; ++i)
        value.AddRegister(Keep(context_.registers.TakeRegister()));
    return value;
}

// A flag takes one register at any width, which is why SplitRow can hand it to both halves.
SLirOperand CSerialEmitter::NewFlag() {
    return Reg(Keep(context_.registers.TakeHighRegister()));
}

SLirOperand CSerialEmitter::GetSourceStaging(uint32_t source, uint32_t component) const {
    return InRow([&](uint32_t row, uint32_t half) {
        return GetSymbols().sources.Get(source, component, row, half);
    });
}

// Staging registers belong to the symbol table and not to taken_, so results outlive the walk that
// wrote them until Finish stores them.
SLirOperand CSerialEmitter::GetResultStaging(uint32_t destination, uint32_t component) const {
    return InRow([&](uint32_t row, uint32_t half) {
        return GetSymbols().results.Get(destination, component, row, half);
    });
}

// ---- Halves

// Immediates, flags and registers that all channels share serve both halves.
std::array<COperandList, 2> CSerialEmitter::SplitRow(const COperandList& values) {
    std::array<COperandList, 2> halves;
    for (const SLirOperand& value : values) {
        std::array<SLirOperand, 2> parts = {value, value};
        if (value.IsRegister() && value.listedCount == 2) {
            parts = {NewRegisters(1), NewRegisters(1)};
            // The split takes the plain registers, and both parts then get the modifiers back:
            // -|x| becomes -|part| in each half.
            builder_.Split(ECommonOpcode::SIMDSPLITREG, parts, value.Plain());
            for (SLirOperand& part : parts)
                part = part.AbsoluteIf(value.isAbsolute).NegatedIf(value.isNegated);
        }
        halves[0].Add(parts[0]);
        halves[1].Add(parts[1]);
    }
    return halves;
}

// The builder must serve the full row again by now, since NewValue takes its register count from
// it. Both halves must have answered equally many results.
COperandList CSerialEmitter::JoinRow(const std::array<COperandList, 2>& halves) {
    COperandList values;
    for (uint32_t i = 0; i < halves[0].size(); ++i) {
        values.Add(NewValue());
        builder_.Join(ECommonOpcode::JOINREG, values[i], {halves[0][i], halves[1][i]});
    }
    return values;
}

COperandList CSerialEmitter::TakeApart(Operand answer, bool dropsUnusedParts) {
    COperandList parts;
    // An answer of 8 registers has 4 parts when a value takes two registers, and 8 when it takes
    // one.
    for (uint32_t i = 0; i < answer.listedCount / GetRegisterCount(); ++i)
        parts.Add(NewValue());
    if (auto* split =
            builder_.Split(ECommonOpcode::CHANNELSPLITREG, parts, answer, GetRegisterCount()))
        split->SetDropsUnusedParts(dropsUnusedParts);
    return parts;
}

// ---- Sources

void CSerialEmitter::LoadSharedValues() {
    // sharedValues_ has kSources entries, so sources beyond that get no shared value.
    const uint32_t count = std::min(GetInstruction().GetSourceOperandCount(), kSources);
    for (uint32_t source = 0; source < count; ++source)
        sharedValues_[source] = ReadSharedValue(*this, source);
}

SLirOperand CSerialEmitter::Source(uint32_t source, uint32_t component) {
    if (!Require(source < kSources && component < kComponents))
        return kNoOperand;
    const SSourceToken token = GetInstruction().GetSourceOperand(source);
    // Values are kept under the register's component, before the swizzle. With .yyxx, component 0
    // fetches y, component 1 finds it there, and component 2 fetches x.
    const uint32_t selected = token.GetSelector(component);
    CTemporaryRegister& held =
        sources_[source] ? *sources_[source] : sources_[source].emplace(scope_);
    if (token.GetType() == ERegisterType::Immediate) {
        // An immediate whose number is 1 has a single value, which serves whichever component is
        // selected.
        held.SetComponentValue(selected,
            GetInstruction().GetSourceImmediate(source, token.number == 1 ? 0 : selected));
    } else if (held.GetOperand(selected).IsNone()) {
        // The staging place goes by the component that asks first. As a component has one
        // selector, two different register components never share a place.
        held.Bind(
            selected, ReadSource(*this, source, selected, GetSourceStaging(source, component)));
    }
    // Modifiers go onto the answer only, so the kept value stays plain.
    return held.GetOperand(selected).AbsoluteIf(token.IsAbsolute()).NegatedIf(token.IsNegated());
}

SLirOperand CSerialEmitter::GetPredicateFlag(SSourceToken token, uint32_t component) {
    const uint32_t flag = GetSymbols().predicates.Get(token.GetSelector(component), GetRow());
    // Only predicate register 0 is supported, and a flag of 0 means that the symbol table has none
    // for this component. Either case is noted as a failure.
    Require(token.number == 0 && flag != 0);
    return Reg(flag);
}

// ---- Values

SLirOperand CSerialEmitter::InRegisters(Operand value, bool isFloat) {
    // A value that is in registers already comes back unchanged, with its modifiers.
    return value.IsImmediate() ? Alu(MOV_I, Bits(value.GetImmediate(isFloat))) : value;
}

void CSerialEmitter::Move(Operand destination, Operand value) {
    if (value.IsImmediate())
        builder_.Alu(MOV_I, destination, value.Plain());
    else if (value.GetRegister() != destination.GetRegister())
        builder_.Copy(destination, value.Plain());
}

void CSerialEmitter::Compute(
    const CLirBuilder& b, EAluOpcode opcode, CLirOperands destinations, CLirOperands sources) {
    const SAluOperation& operation = GetAluOperation(opcode);
    const bool isFloat = operation.type == EUType::F;
    COperandList fitted;
    for (const SLirOperand& source : sources) {
        // The last source is known by its address and not by its value. In FMIN(layer, 511) the
        // immediate may stay, while in FMAX(0, x) the 0 needs a register. The moves made here use
        // builder_ and not b, so they run without the predicate of b.
        if (source.IsImmediate() && !(&source == &sources.back() && TakesImmediate(operation)))
            fitted.Add(InRegisters(source, isFloat));
        else if (source.HasModifiers() && !TakesModifiers(operation))
            fitted.Add(Alu(isFloat ? FMOV : IMOV, source));
        else
            fitted.Add(source);
    }
    b.Compute(opcode, destinations, fitted);
}

void CSerialEmitter::Compute(EAluOpcode opcode, CLirOperands destinations, CLirOperands sources) {
    Compute(builder_, opcode, destinations, sources);
}

SLirOperand CSerialEmitter::AluInto(
    Operand destination, EAluOpcode opcode, CLirOperands sources, Operand flag) {
    // The flag is the predicate of the operation or, for a select, what chooses between the
    // sources. The answer is plain, so that a saturation mark on the destination does not pass to
    // its readers.
    Compute(builder_.If(flag), opcode, {destination}, sources);
    return destination.Plain();
}

SLirOperand CSerialEmitter::Compare(EAluOpcode opcode, EComparison comparison, Operand first,
    Operand second, Operand flag, Operand mask) {
    const SAluOperation& operation = GetAluOperation(opcode);
    const bool isFloat = operation.type == EUType::F;
    // Comparisons do not go through Compute, so immediates are fitted here. The first operand can
    // never stay one.
    const SLirOperand left = InRegisters(first, isFloat);
    const SLirOperand right = TakesImmediate(operation) ? second : InRegisters(second, isFloat);
    const SLirOperand written = flag.IsNone() ? NewFlag() : flag;
    builder_.Compare(opcode, comparison, written, left, right, mask);
    return written;
}

// ---- Results

uint32_t CSerialEmitter::GetWriteMask(uint32_t destination) const {
    // A missing destination counts as unwritten, which lets ForEachWritten ask for both
    // destinations of any instruction.
    if (destination >= GetInstruction().GetDestinationOperandCount())
        return 0;
    const SDestinationToken token = GetInstruction().GetDestinationOperand(destination);
    switch (token.GetType()) {
    case ERegisterType::Null:
    case ERegisterType::Predicate:
    case ERegisterType::WritableResource:
    case ERegisterType::GroupMemory:
        return 0;
    default:
        return token.GetWriteMask();
    }
}

CTemporaryRegister& CSerialEmitter::GetResultTemporary(uint32_t destination) {
    std::optional<CTemporaryRegister>& result = results_[destination];
    if (result)
        return *result;
    // The predicate is made once, before the first result is tied to it, and serves both
    // destinations. The inversion is set here for all its components, so BeginResult binds the
    // flags as they are.
    if (GetInstruction().GetOpcodeToken().IsPredicated() && !predicate_) {
        predicate_.emplace(scope_, CTemporaryRegister::SFlags{});
        predicate_->SetInverted(GetInstruction().GetPredicateOperand().IsNegated());
    }
    result.emplace(scope_).TieToDestination(destination, predicate_ ? &*predicate_ : nullptr);
    return *result;
}

CSerialEmitter::SResultPlace CSerialEmitter::BeginResult(uint32_t destination) {
    const uint32_t c = GetComponent();
    const SLirOperand staging = GetResultStaging(destination, c);
    CTemporaryRegister& result = GetResultTemporary(destination);
    result.Bind(c, staging);
    result.MarkWritten(c);
    if (!result.GetPredicate())
        return {staging, kNoOperand};
    predicate_->Bind(c, GetPredicateFlag(GetInstruction().GetPredicateOperand(), c));
    // The old value has to be in place before the predicated write, which leaves the other
    // channels untouched. Without it they would hold leftovers when Finish stores the component.
    Move(staging, ReadDestination(*this, destination, c, staging));
    return {staging, result.GetPredicate()->GetOperand(c)};
}

void CSerialEmitter::WriteTo(uint32_t destination, EAluOpcode opcode, CLirOperands sources) {
    if (!IsWritten(destination))
        return;
    // An instruction that chooses between its sources has no room for a predicate.
    const bool isPredicated = GetInstruction().GetOpcodeToken().IsPredicated();
    if (isPredicated && GetAluOperation(opcode).native == EUOpcode::Sel) {
        // The choice goes to a fresh value without the predicate and is saturated there, since
        // WriteBits does not saturate. WriteBits then applies the predicate.
        const SLirOperand chosen = NewValue().Saturated(IsSaturated(destination));
        return WriteBits(AluInto(chosen, opcode, sources), destination);
    }
    const auto [registers, predicate] = BeginResult(destination);
    AluInto(registers.Saturated(IsSaturated(destination)), opcode, sources, predicate);
}

void CSerialEmitter::WriteSelected(
    EAluOpcode opcode, Operand flag, Operand ifSet, Operand ifClear, uint32_t destination) {
    if (!IsWritten(destination))
        return;
    // The flag takes the select's predicate, so the instruction's own predicate has to wait for
    // the second step.
    const SLirOperand chosen = NewValue().Saturated(IsSaturated(destination));
    WriteBits(AluInto(chosen, opcode, {ifSet, ifClear}, flag), destination);
}

void CSerialEmitter::WriteFloat(Operand value, uint32_t destination) {
    if (value.IsImmediate())
        WriteTo(destination, MOV_I, {Bits(value.GetImmediate(true))});
    else if (value.HasModifiers() || IsSaturated(destination))
        WriteTo(destination, FMOV, {value});
    else
        WriteBits(value, destination);
}

void CSerialEmitter::WriteBits(Operand value, uint32_t destination) {
    if (!IsWritten(destination))
        return;
    const auto [registers, predicate] = BeginResult(destination);
    if (predicate.IsNone())
        Move(registers, value);
    else
        builder_.If(predicate).Alu(value.IsImmediate() ? MOV_I : IMOV, registers, value.Plain());
}

void CSerialEmitter::WriteSwizzled(const CLirVector& value, uint32_t source) {
    const SSourceToken token = GetInstruction().GetSourceOperand(source);
    // The swizzle is applied to the answer: if the source's selector for x is w, the destination's
    // x gets value[kW].
    ForEachWritten([&](uint32_t c) { WriteFloat(value[token.GetSelector(c)]); });
}

} // namespace Dovr3D
