/*
 * Emits native code for moves, arithmetic, selection and conversions on doubles.
 * GetDoubleOperation maps the opcode to a form; SetUpOperands sizes the operands by it and
 * CDoubleEmission picks the way to emit by it, so the two agree. Compute and Choose write the
 * destination directly, vertex by vertex, while Narrow and Widen go through a work register,
 * destination 1, which is requested for those two forms alone. An opcode outside the table is
 * refused in SetUpOperands and again in Emit.
 */
#include "dovr3d/compiler/lir/channel_parallel/double_alu.h"

#include <algorithm>

#include "dovr3d/compiler/lir/channel_parallel/vector_emitter.h"

namespace Dovr3D {

using enum EParallelOpcode;

namespace {

constexpr EUType kDouble = EUType::DF;

// Compute needs one native operation for each vertex and register, Choose a comparison before its
// select, and Narrow and Widen two moves through the work register. None marks an opcode that is
// not handled.
enum class EDoubleForm : uint8_t { None, Compute, Choose, Narrow, Widen };

struct SDoubleOperation {
    EDoubleForm form = EDoubleForm::None;
    EUOpcode native = EUOpcode::Mov;
    uint32_t sourceCount = 1;
    // The condition for which a "sel" takes a source.
    EUCondition condition = EUCondition::None;
    // The type of the operand of a conversion that is no double.
    EUType type = kDouble;
};

constexpr SDoubleOperation GetDoubleOperation(EParallelOpcode opcode) {
    switch (opcode) {
    case DMOV:
        return {EDoubleForm::Compute, EUOpcode::Mov, 1};
    case DADD:
        return {EDoubleForm::Compute, EUOpcode::Add, 2};
    case DMUL:
        return {EDoubleForm::Compute, EUOpcode::Mul, 2};
    case DMAD:
        return {EDoubleForm::Compute, EUOpcode::Mad, 3};
    // The minimum is a select that takes source 0 where it is less than source 1, the maximum one
    // that takes it where it is greater or equal. The condition sits in the select itself, so
    // neither opcode is given a flag.
    case DMIN:
        return {EDoubleForm::Compute, EUOpcode::Sel, 2, EUCondition::Less};
    case DMAX:
        return {EDoubleForm::Compute, EUOpcode::Sel, 2, EUCondition::GreaterEqual};
    // The native select has two sources; the third one counted here, source 0, goes to the
    // comparison that sets the flag.
    case DMOVC:
        return {EDoubleForm::Choose, EUOpcode::Sel, 3};
    case DTOF:
        return {.form = EDoubleForm::Narrow, .type = EUType::F};
    case DTOU:
        return {.form = EDoubleForm::Narrow, .type = EUType::UD};
    case DTOI:
        return {.form = EDoubleForm::Narrow, .type = EUType::D};
    case FTOD:
        return {.form = EDoubleForm::Widen, .type = EUType::F};
    case UTOD:
        return {.form = EDoubleForm::Widen, .type = EUType::UD};
    case ITOD:
        return {.form = EDoubleForm::Widen, .type = EUType::D};
    default:
        return {};
    }
}

// Serves a single call of EmitCode. It keeps a reference to the instruction and must not outlive
// it.
class CDoubleEmission {
public:
    CDoubleEmission(
        CVorn4CodeGeneratorContext& context, const CVorn7CPALUDPInstruction& instruction)
        : instruction_(instruction),
          operation_(GetDoubleOperation(instruction.GetParallelOpcode())),
          emitter_(context, instruction) {}

    uint32_t Emit();

private:
    using SExecution = CNativeEmitter::SExecution;

    void Compute();
    void Choose();
    void Narrow();
    void Widen();

    // A double is written whole, even if the mask names only one of its two components.
    SNativeOperand GetResult(uint32_t index = 0) const;
    // Valid only for Narrow and Widen, since the other forms have no destination 1. The type is
    // that of the 32-bit side of the conversion.
    SNativeOperand GetScratch() const { return emitter_.GetDestination(1).As(operation_.type); }
    // Used for writes to the work register, which holds nothing that a disabled channel would have
    // to keep.
    SExecution GetUnmasked(uint32_t channels) const {
        return {.channels = channels, .mask = CNativeEmitter::EMask::All};
    }

    const CVorn7CPALUDPInstruction& instruction_;
    const SDoubleOperation operation_;
    CVectorEmitter emitter_;
};

uint32_t CDoubleEmission::Emit() {
    // This comes before the first arithmetic or select is emitted; the two conversion forms do
    // without it.
    if (operation_.form == EDoubleForm::Compute || operation_.form == EDoubleForm::Choose)
        emitter_.KeepDenormals();
    emitter_.KeepPreviousValue();
    switch (operation_.form) {
    case EDoubleForm::Compute:
        Compute();
        break;
    case EDoubleForm::Choose:
        Choose();
        break;
    case EDoubleForm::Narrow:
        Narrow();
        break;
    case EDoubleForm::Widen:
        Widen();
        break;
    case EDoubleForm::None:
        return kInvalidRequest;
    }
    return emitter_.GetResult();
}

SNativeOperand CDoubleEmission::GetResult(uint32_t index) const {
    // Widens the mask to whole pairs: z alone, 0x4, becomes 0xC, and y with z, 0x6, touches both
    // pairs and becomes 0xF. An empty mask stays empty.
    constexpr uint32_t kPairs[] = {0x3, 0xC};
    SNativeOperand result = emitter_.GetResultPlace(0, kDouble, index);
    uint32_t mask = 0;
    for (const uint32_t pair : kPairs)
        mask |= result.writeMask & pair ? pair : 0;
    return result.Masked(mask);
}

void CDoubleEmission::Compute() {
    // Only DMOV can span several registers. SetUpOperands gives the other opcodes a count of 1, so
    // their loop runs once.
    for (uint32_t index = 0; index < instruction_.Destination(0).count; ++index) {
        emitter_.ForEachVertex([&](SExecution execution, uint32_t vertex) {
            execution.condition = operation_.condition;
            execution.saturates = instruction_.IsDestinationSaturated(0);
            const auto get = [&](uint32_t source) {
                return CVectorEmitter::OfVertex(emitter_.GetVector(source, kDouble, index), vertex);
            };
            const SNativeOperand result = CVectorEmitter::OfVertex(GetResult(index), vertex);
            // DMAD is source 0 times source 1 plus source 2, but the native operation wants the
            // summand first, hence the order 2, 0, 1.
            if (operation_.sourceCount == 1)
                emitter_.EmitVector(operation_.native, execution, result, get(0));
            else if (operation_.sourceCount == 2)
                emitter_.EmitVector(operation_.native, execution, result, get(0), get(1));
            else // adds its first source to the product of the others
                emitter_.EmitVector(operation_.native, execution, result, get(2), get(0), get(1));
        });
    }
}

void CDoubleEmission::Choose() {
    enum { Condition, IfNotZero, IfZero };
    const uint32_t flag = instruction_.FixedDestinationRegister(0);
    // A vertex's second double goes by the second flag of that vertex, so the second channel
    // compares its condition.
    SNativeOperand condition = emitter_.GetVector(Condition, EUType::UD);
    // The low four bits hold the first two selectors, and multiplying by 0x11 repeats them in the
    // upper two. For xyzw, 0xE4, this leaves 0x4 and gives 0x44, which is xyxy.
    condition.swizzle = (condition.swizzle & 0xF) * 0x11;
    emitter_.ForEachVertex([&](SExecution execution, uint32_t vertex) {
        const auto of = [&](const SNativeOperand& operand) {
            return CVectorEmitter::OfVertex(operand, vertex);
        };
        execution.flag = flag;
        // The copy is taken before the predicate is set, so the comparison itself runs
        // unpredicated. Its channels count 32-bit components, as the condition is no double.
        SExecution comparison = execution;
        comparison.channels = CVectorEmitter::kComponents;
        comparison.condition = EUCondition::Zero;
        emitter_.EmitVector(EUOpcode::Cmp, comparison, NullRegister(), of(condition), Immediate(0));
        execution.predicate = EUPredicate::Normal;
        execution.saturates = instruction_.IsDestinationSaturated(0);
        // The flag is set where the condition is 0, so IfZero has to be the first operand, the one
        // taken where the flag is set. A condition of 5 clears the flag and yields IfNotZero.
        emitter_.EmitVector(EUOpcode::Sel, execution, of(GetResult()),
            of(emitter_.GetVector(IfZero, kDouble)), of(emitter_.GetVector(IfNotZero, kDouble)));
    });
}

// The conversion leaves its results in the temporary register where the doubles began, in x and z.
// The first component that the destination writes takes the result in x, the next one that in z.
void CDoubleEmission::Narrow() {
    constexpr uint32_t kSecond = 2;
    // Saturation belongs to this move, which converts the value; the later one only puts the
    // results in their components.
    SExecution conversion = GetUnmasked(emitter_.GetDoubleChannels(instruction_.GetSimdWidth()));
    conversion.saturates = instruction_.IsDestinationSaturated(0);
    emitter_.EmitVector(EUOpcode::Mov, conversion, GetScratch(), emitter_.GetVector(0, kDouble));

    const SNativeOperand result = emitter_.GetResultPlace(0, operation_.type);
    uint32_t swizzle = 0;
    // A component reads z as soon as a lower one is written. With the mask 0xA, y finds nothing
    // below it and reads x, while w finds y and reads z, which makes the swizzle 0xA0. Component 0
    // has none below it and keeps selector 0.
    for (uint32_t component = 1; component < CVectorEmitter::kComponents; ++component) {
        const bool hasEarlier = result.writeMask & ((1u << component) - 1);
        swizzle |= hasEarlier ? kSecond << 2 * component : 0;
    }
    emitter_.EmitVector(EUOpcode::Mov, emitter_.GetWhole(), result, GetScratch().Swizzled(swizzle));
}

void CDoubleEmission::Widen() {
    SNativeOperand source = emitter_.GetVector(0, operation_.type);
    // The first two selectors name the values for the two doubles. Repeating each, so that y and w
    // become yyww, puts the values in x and z of the work register, where the doubles of a vertex
    // begin.
    const uint32_t first = GetSelector(source.swizzle, 0);
    const uint32_t second = GetSelector(source.swizzle, 1);
    emitter_.EmitVector(EUOpcode::Mov, GetUnmasked(instruction_.GetSimdWidth()), GetScratch(),
        source.Swizzled(SEUSwizzle{first, first, second, second}.Pack()));
    // The conversion happens in this move, from the 32-bit type of the work register to a double,
    // so saturation is set here.
    emitter_.ForEachVertex([&](SExecution execution, uint32_t vertex) {
        execution.saturates = instruction_.IsDestinationSaturated(0);
        emitter_.EmitVector(EUOpcode::Mov, execution, CVectorEmitter::OfVertex(GetResult(), vertex),
            CVectorEmitter::OfVertex(GetScratch(), vertex));
    });
}

} // namespace

// ---- What kind of instruction it is

uint32_t CVorn7CPALUDPInstruction::SetUpOperands() {
    const SDoubleOperation operation = GetDoubleOperation(GetParallelOpcode());
    if (operation.form == EDoubleForm::None || !CVectorEmitter::HasWidth(GetSimdWidth()))
        return kInvalidRequest;
    const uint32_t temporaryCount = GetTemporaryRegisterCount();
    const uint32_t result = AllocateOperandTables({.sources = operation.sourceCount,
        .fixedDestinations = operation.form == EDoubleForm::Choose,
        .destinations = 1 + temporaryCount,
        .immediates = operation.sourceCount});
    if (!Succeeded(result))
        return result;
    // The register count passed to the constructor matters for DMOV alone.
    const uint32_t count = Is(DMOV) ? GetRegisterCount() : 1;
    for (uint32_t i = 0; i < operation.sourceCount; ++i)
        SetSourceRegisterCount(i, count);
    SetDestinationRegisterCount(0, count);
    // Destination 1 exists only if a temporary was requested above.
    if (temporaryCount)
        SetDestinationRegisterCount(1, temporaryCount);
    return AllocateRegisterArrays();
}

uint32_t CVorn7CPALUDPInstruction::GetTemporaryRegisterCount() const {
    const EDoubleForm form = GetDoubleOperation(GetParallelOpcode()).form;
    return form == EDoubleForm::Narrow || form == EDoubleForm::Widen ? 1 : 0;
}

// A source that is the same for both vertices is read again for the second one, after the first
// result is written.
bool CVorn7CPALUDPInstruction::HasSourceDestinationConflict() const {
    // If a scalar source shared its register with the destination, the second vertex could read
    // the first one's result instead. Other sources are left to the rule of the base class.
    const auto slots = ReadSlots();
    return std::any_of(slots.begin(), slots.end(), [](const SReadSlot& slot) {
        return slot.isScalar || slot.isReplicatedVector;
    }) || CVorn4CPALUInstruction::HasSourceDestinationConflict();
}

uint32_t CVorn7CPALUDPInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    return CDoubleEmission(context, *this).Emit();
}

} // namespace Dovr3D
