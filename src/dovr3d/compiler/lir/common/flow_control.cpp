/*
 * Turns structured control flow into native branches. The table kBranches gives each opcode its
 * native instruction and its kind of test; operand setup, jump targets and emission all read it,
 * so they agree on where constants and labels lie. Create picks the class for the generation,
 * SetUpOperands reserves the operands, the control-flow graph asks its questions, and EmitCode
 * encodes last. The generation 7 class narrows the accepted opcodes and encodes two label fields,
 * but hands breaks, continues and opcodes that emit nothing back to the generation 6 class.
 */
#include "dovr3d/compiler/lir/common/flow_control.h"

#include <algorithm>
#include <iterator>

#include "dovr3d/compiler/backend/codegen/code_generator_context.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align1.h"
#include "dovr3d/compiler/backend/eu/instruction_encoder_align16.h"
#include "dovr3d/compiler/lir/registers/temporary_register.h"
#include "dovr3d/compiler/lir/translated_operand.h"

namespace Dovr3D {

using enum ECommonOpcode;

namespace {

// What decides which way a channel goes.
enum class ETest : uint8_t { None, Flag, Registers, Immediate };

// One row of the table below. The type matters only for rows that compare; the others keep the
// default.
struct SBranch {
    ECommonOpcode opcode;
    EUOpcode native; // Nop: the opcode emits nothing
    ETest test = ETest::None;
    EUType type = EUType::D; // of the values that are compared
};

// Rows are found by opcode, so their order is free. An opcode without a row, such as JMPI, is
// refused by SetUpOperands, which is why EmitCode can use the result of FindBranch without a
// check. Loop starts that test, the WHILE and FOR forms, are emitted as an If that decides whether
// channels enter the loop.
constexpr SBranch kBranches[] = {
    {IF_F, EUOpcode::If, ETest::Flag},
    {IF_FCMP, EUOpcode::If, ETest::Registers, EUType::F},
    {IF_ICMP, EUOpcode::If, ETest::Registers, EUType::D},
    {IF_UCMP, EUOpcode::If, ETest::Registers, EUType::UD},
    {IF_FCMP_I, EUOpcode::If, ETest::Immediate, EUType::F},
    {IF_ICMP_I, EUOpcode::If, ETest::Immediate, EUType::D},
    {IF_UCMP_I, EUOpcode::If, ETest::Immediate, EUType::UD},
    {ELSE, EUOpcode::Else},
    {ENDIF, EUOpcode::Endif},
    {LOOP, EUOpcode::Nop},
    {ENDLOOP, EUOpcode::While},
    {CONTINUE, EUOpcode::Cont},
    {CONTINUE_F, EUOpcode::Cont, ETest::Flag},
    {BREAK, EUOpcode::Break},
    {BREAK_F, EUOpcode::Break, ETest::Flag},
    {ENDLOOP_F, EUOpcode::While, ETest::Flag},
    {ENDLOOP_I, EUOpcode::While, ETest::Immediate, EUType::D},
    {CASE, EUOpcode::Case, ETest::Immediate, EUType::D},
    {WHILE_ICMP_I, EUOpcode::If, ETest::Immediate, EUType::D},
    {WHILE_F, EUOpcode::If, ETest::Flag},
    {FOR_ICMP, EUOpcode::If, ETest::Registers, EUType::D},
    {ENDLOOP_UCMP, EUOpcode::While, ETest::Registers, EUType::UD},
    {FORK, EUOpcode::Fork},
    {ENDFORK, EUOpcode::Nop},
};

const SBranch* FindBranch(ECommonOpcode opcode) {
    const auto* found = std::ranges::find(kBranches, opcode, &SBranch::opcode);
    return found == std::end(kBranches) ? nullptr : found;
}

// Tells which immediate names the place where the channels go on. It is the second where the first
// is a comparison's constant, or another place that breaks, continues and forks name.
uint32_t GetTargetImmediate(const SBranch& branch) {
    // IF_ICMP has its label in immediate 0, while IF_ICMP_I keeps the constant there and the label
    // in 1. IF_F answers 0 even when immediate 1 holds a second label, since channels that do not
    // enter go to the first.
    const bool isSecond = branch.test == ETest::Immediate || branch.native == EUOpcode::Break ||
                          branch.native == EUOpcode::Cont || branch.native == EUOpcode::Fork;
    return isSecond ? 1 : 0;
}

// The mask of a fork's channels is one of four words of the state register, or there is none.
constexpr uint32_t kForkMaskCount = 4;
// With two bytes for each mask, the four masks start at bytes 8, 10, 12 and 14.
constexpr uint32_t kFirstForkMask = 8; // byte
constexpr uint32_t kForkMaskSize = 2;

} // namespace

uint32_t CVorn6CommonFlowControlInstruction::Create(CMultiPoolAllocator& pool,
    const SPlatformDescriptor& descriptor, ECommonOpcode opcode, uint32_t simdWidth,
    const SForm& form, CVorn6CommonFlowControlInstruction*& out) {
    return CreateInstructionFor<CVorn6CommonFlowControlInstruction,
        CVorn7CommonFlowControlInstruction>(descriptor, out, pool, opcode, simdWidth, form);
}

// Reserves operands according to the table row: IF_ICMP gets two sources, IF_ICMP_I one, and IF_F
// a fixed source for its flag. Opcodes that emit something get room for two immediates even if
// they name a single label; LOOP and ENDFORK get none.
uint32_t CVorn6CommonFlowControlInstruction::SetUpOperands() {
    const SBranch* branch = FindBranch(GetCommonOpcode());
    if (!branch)
        return kInvalidRequest;
    const uint32_t sourceCount = branch->test == ETest::Registers   ? 2
                                 : branch->test == ETest::Immediate ? 1
                                                                    : 0;
    const uint32_t result = AllocateOperandTables({.fixedSources = branch->test == ETest::Flag,
        .sources = sourceCount,
        .immediates = branch->native == EUOpcode::Nop ? 0u : 2u});
    if (!Succeeded(result))
        return result;
    for (uint32_t source = 0; source < sourceCount; ++source)
        SetSourceRegisterCount(source, form_.registerCount);
    // The flag's size does not come from the form but from the virtual GetFlagRegisterCount, so
    // that generation 7 can ask for a second register. It must be set before the register arrays
    // are allocated.
    if (branch->test == ETest::Flag)
        ReadSlots()[0].count = GetFlagRegisterCount();
    return AllocateRegisterArrays();
}

// Refuses rows that compare, CASE among them. The forks need a test of their own because their
// rows have no test and would otherwise pass.
uint32_t CVorn7CommonFlowControlInstruction::SetUpOperands() {
    const SBranch* branch = FindBranch(GetCommonOpcode());
    const bool exists = branch && (branch->test == ETest::None || branch->test == ETest::Flag);
    if (!exists || Is(FORK) || Is(ENDFORK))
        return kInvalidRequest;
    return CVorn6CommonFlowControlInstruction::SetUpOperands();
}

// A flag register has one bit for each of 16 channels, so widths 8 and 16 take one register and
// width 32 takes two.
uint32_t CVorn7CommonFlowControlInstruction::GetFlagRegisterCount() const {
    constexpr uint32_t kChannelsOfFlag = 16;
    return GetSimdWidth() > kChannelsOfFlag ? 2 : 1;
}

// Walks down the rows of the map, one for each flag register, while the component stays the same.
// A branch without a flag has no fixed source and is left alone.
void CVorn6CommonFlowControlInstruction::SetFlagOperand(const STranslatedSource& operand) {
    const CTemporaryRegister* map = operand.registerMap;
    if (!map || !map->IsAssigned() || !GetFixedSourceCount())
        return;
    uint32_t row = 0;
    for (uint32_t& flag : RegistersOf(ReadSlots()[0]))
        flag = map->GetRegister(row++, GetSelector(operand.swizzle, 0), 0);
}

// ---- What the control-flow graph asks

bool CVorn6CommonFlowControlInstruction::IsIf() const {
    // The range depends on the order of ECommonOpcode: an opcode inserted between its ends would
    // count as an if. A fork counts as one too, which pairs it with ENDFORK in IsEndIf.
    return IsBetween(GetCommonOpcode(), IF_F, IF_UCMP_I) || Is(FORK);
}

bool CVorn6CommonFlowControlInstruction::IsLoopEnd() const {
    return Is(ENDLOOP) || Is(ENDLOOP_F) || Is(ENDLOOP_I) || Is(ENDLOOP_UCMP);
}

bool CVorn6CommonFlowControlInstruction::IsConditionalLoopStart() const {
    return IsBetween(GetCommonOpcode(), WHILE_ICMP_I, FOR_ICMP);
}

// These four send their channels away without a test, so the graph gets no edge to the next block.
// Their forms with a flag can fall through.
bool CVorn6CommonFlowControlInstruction::CanFallThrough() const {
    return !(Is(ELSE) || Is(ENDLOOP) || Is(CONTINUE) || Is(BREAK));
}

uint32_t CVorn6CommonFlowControlInstruction::GetJumpTargetCount() const {
    return Is(LOOP) || IsEndIf() ? 0 : 1;
}

// The answer 0 also stands for having no target; GetJumpTargetCount tells that apart from a label
// 0.
uint32_t CVorn6CommonFlowControlInstruction::GetJumpTarget() const {
    return GetJumpTargetCount() ? GetImmediate(GetTargetImmediate(*FindBranch(GetCommonOpcode())))
                                : 0;
}

// ---- Emission

CVorn6EUInstructionEncoder& CVorn6CommonFlowControlInstruction::BeginInstruction(
    CVorn4CodeGeneratorContext& context, EUOpcode opcode) const {
    CVorn6EUInstructionEncoder& encoder =
        IsAlign16() ? static_cast<CVorn6EUInstructionEncoder&>(context.GetAlign16Encoder())
                    : context.GetAlign1Encoder();
    encoder.Begin(opcode, GetSimdWidth());
    // Only a branch of width 8 can belong to the upper half, channels 8 to 15; wider ones start at
    // the first channel.
    ApplyQuarterControl(encoder, GetSimdWidth() == 8 && IsUpperHalf());
    return encoder;
}

// Where registers hold vectors, a swizzle that repeats one component selects the predicate of that
// component; otherwise the caller's predicate stays.
void CVorn6CommonFlowControlInstruction::SetPredicate(
    CVorn6EUInstructionEncoder& encoder, EUPredicate ofVector) const {
    EUPredicate predicate = ofVector;
    if (IsAlign16()) {
        constexpr EUPredicate kComponents[] = {
            EUPredicate::X, EUPredicate::Y, EUPredicate::Z, EUPredicate::W};
        constexpr uint32_t kInAllPositions = 0x55;
        const uint32_t swizzle = ReadSlots()[0].swizzle;
        const uint32_t component = GetSelector(swizzle, 0);
        // Multiplying by 0x55 repeats a two-bit selector in all four positions: z is 2 and gives
        // 0xAA. The plain order xyzw, 0xE4, starts with x but differs from 0x00, so it does not
        // match.
        if (swizzle == component * kInAllPositions)
            predicate = kComponents[component];
    }
    encoder.SetFlagRegister(FixedSourceRegister(0));
    encoder.SetPredicateInverse(isPredicateInverted_);
    encoder.SetPredicateControl(predicate);
}

uint32_t CVorn6CommonFlowControlInstruction::SetBranchPredicate(
    CVorn6EUInstructionEncoder& encoder) const {
    EUPredicate predicate = EUPredicate::Normal;
    if (needsAllChannels_ && !IsAlign16()) {
        // The test over all channels is chosen by width, and only 8 and 16 have one here. A branch
        // of width 32 that needs it fails.
        if (GetSimdWidth() != 8 && GetSimdWidth() != 16)
            return kInvalidRequest;
        predicate = GetSimdWidth() == 8 ? EUPredicate::All8H : EUPredicate::All16H;
    }
    SetPredicate(encoder, predicate);
    return kSuccess;
}

// Encodes one register operand of a comparison, with its region or swizzle and its modifiers.
void CVorn6CommonFlowControlInstruction::SetComparedSource(
    const CVorn4CodeGeneratorContext& context, CVorn6EUInstructionEncoder& encoder, uint32_t source,
    EUType type) const {
    const SReadSlot& slot = Source(source);
    const uint32_t reg = SourceRegisters(source)[0];
    const uint32_t number = context.GetRegisterNumber(reg);
    const uint32_t element = context.GetSubRegister(reg) + slot.subRegister;
    const bool isScalar = slot.isScalar || slot.isReplicatedVector;
    if (IsAlign16()) {
        // A single element that all channels read is a component of the vector around it.
        const uint32_t component = slot.isScalar ? element % 4 : 0;
        // Element 6 is component 2 of the vector that starts at element 4, so the swizzle becomes
        // 0xAA and the operand starts at 4. A replicated vector keeps its own swizzle, and the
        // stride of 0 below repeats it.
        const uint32_t swizzle = slot.isScalar ? component * 0x55 : slot.swizzle;
        encoder.SetSourceAlign16(
            source, EURegisterFile::General, number, element - component, type);
        encoder.SetSourceSwizzle(source, SEUSwizzle::Unpack(swizzle));
        if (isScalar)
            encoder.SetSourceVerticalStride(source, 0);
    } else {
        encoder.SetSource(source, EURegisterFile::General, number, element, type);
        if (isScalar)
            encoder.SetSourceRegion(source, SEURegion::kScalar);
    }
    // Unsigned values have no sign to change, so negation and absolute value are left out for
    // them.
    if (type != EUType::UD) {
        encoder.SetSourceNegate(source, IsSourceNegated(source));
        encoder.SetSourceAbsolute(source, IsSourceAbsolute(source));
    }
}

// Branches of generation 6 may compare, and have their distance where other instructions have the
// destination.
uint32_t CVorn6CommonFlowControlInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const SBranch& branch = *FindBranch(GetCommonOpcode());
    switch (branch.native) {
    // LOOP and ENDFORK only mark a place, so no native instruction is added.
    case EUOpcode::Nop:
        return kSuccess;
    case EUOpcode::Break:
    case EUOpcode::Cont:
        return EmitExit(context, branch.native, branch.test == ETest::Flag);
    case EUOpcode::Fork:
        return EmitFork(context);
    default:
        break;
    }

    CVorn6EUInstructionEncoder& encoder = BeginInstruction(context, branch.native);
    const bool compares = branch.test == ETest::Registers || branch.test == ETest::Immediate;
    // Fills both source fields in any case: registers first, then the constant of a comparison,
    // then the null register. IF_ICMP_I thus compares register source 0 with immediate 0, whereas
    // ELSE gets null twice.
    for (uint32_t source = 0; source < 2; ++source) {
        if (source < GetSourceCount())
            SetComparedSource(context, encoder, source, branch.type);
        else if (compares)
            encoder.SetImmediateSource(source, GetImmediate(0), branch.type);
        else if (IsAlign16())
            encoder.SetSourceAlign16(
                source, EURegisterFile::Architecture, EURegister::kNull, 0, EUType::D);
        else
            encoder.SetSource(
                source, EURegisterFile::Architecture, EURegister::kNull, 0, EUType::D);
    }
    encoder.SetConditionalModifier(ToEUCondition(comparison_));
    encoder.SetJumpCount(GetImmediate(GetTargetImmediate(branch)));
    encoder.SetDestinationRegisterFile(EURegisterFile::Immediate);
    // Fails before AddInstruction, so a branch whose predicate cannot be encoded leaves nothing in
    // the code.
    if (branch.test == ETest::Flag) {
        if (const uint32_t result = SetBranchPredicate(encoder); !Succeeded(result))
            return result;
    }
    return context.AddInstruction(encoder.GetNativeInstruction());
}

// Encodes breaks and continues for both generations. The instruction pointer serves as destination
// and first source, and the second source is an immediate because its place holds the two targets.
uint32_t CVorn6CommonFlowControlInstruction::EmitExit(
    CVorn4CodeGeneratorContext& context, EUOpcode opcode, bool hasFlag) const {
    CVorn6EUInstructionEncoder& encoder = BeginInstruction(context, opcode);
    constexpr auto kFile = EURegisterFile::Architecture;
    constexpr uint32_t kRegister = EURegister::kInstructionPointer;
    if (IsAlign16()) {
        encoder.SetDestinationAlign16(kFile, kRegister, 0, EUType::UD);
        encoder.SetSourceAlign16(0, kFile, kRegister, 0, EUType::UD);
        encoder.SetSourceVerticalStride(0, 0);
    } else {
        encoder.SetDestination(kFile, kRegister, 0, EUType::UD);
        encoder.SetSource(0, kFile, kRegister, 0, EUType::UD);
        encoder.SetSourceRegion(0, SEURegion::kScalar);
    }
    encoder.SetSourceRegisterFile(1, EURegisterFile::Immediate);
    encoder.SetSourceType(1, EUType::D);
    // Channels may leave while others go on, hence two labels. For a BREAK inside an if, the first
    // is the end of that if and the second lies behind the loop, where the channels that left
    // resume.
    encoder.SetJumpTarget(GetImmediate(0));
    encoder.SetUpdateTarget(GetImmediate(1));
    if (hasFlag)
        SetPredicate(encoder, EUPredicate::Normal);
    return context.AddInstruction(encoder.GetNativeInstruction());
}

uint32_t CVorn6CommonFlowControlInstruction::EmitFork(CVorn4CodeGeneratorContext& context) const {
    // 0 means no mask and reads the null register. 1 to 4 pick a word of the state register: 3
    // gives byte 8 + 2 * 2 = 12. Larger numbers are refused, as they would reach past the last
    // mask.
    const uint32_t mask = GetImmediate(0);
    if (mask > kForkMaskCount)
        return kInvalidRequest;
    CVorn6EUInstructionEncoder_Align1& encoder = context.GetAlign1Encoder();
    encoder.Begin(EUOpcode::Fork, GetSimdWidth());
    ApplyQuarterControl(encoder, 0);
    if (mask == 0) {
        encoder.SetSource(0, EURegisterFile::Architecture, EURegister::kNull, 0, EUType::UD);
    } else {
        encoder.SetSource(0, EURegisterFile::Architecture, EURegister::kState,
            kFirstForkMask + (mask - 1) * kForkMaskSize, EUType::UB);
    }
    encoder.SetJumpCount(GetImmediate(1));
    encoder.SetSourceRegion(0, {16, 16, 1});
    return context.AddInstruction(encoder.GetNativeInstruction());
}

// Exits are encoded as in generation 6, and opcodes without a native instruction again emit
// nothing, so both go to the base class. The others lose the compared sources and carry labels in
// the target fields instead of a jump count.
uint32_t CVorn7CommonFlowControlInstruction::EmitCode(CVorn4CodeGeneratorContext& context) {
    const SBranch& branch = *FindBranch(GetCommonOpcode());
    const bool isExit = branch.native == EUOpcode::Break || branch.native == EUOpcode::Cont;
    if (isExit || branch.native == EUOpcode::Nop)
        return CVorn6CommonFlowControlInstruction::EmitCode(context);

    CVorn6EUInstructionEncoder& encoder = BeginInstruction(context, branch.native);
    // Immediate 0 is the label in each form that gets here, because SetUpOperands refuses
    // comparisons and exits have already returned. An if with labels 7 and 9 jumps to 7 and
    // updates to 9; with 7 alone, both fields get 7.
    encoder.SetJumpTarget(GetImmediate(0));
    // An if without an else part, and a loop's start, name one label for both targets.
    if (branch.native == EUOpcode::If)
        encoder.SetUpdateTarget(GetImmediate(IsImmediate(1) ? 1 : 0));
    if (branch.test == ETest::Flag) {
        if (const uint32_t result = SetBranchPredicate(encoder); !Succeeded(result))
            return result;
    }
    return context.AddInstruction(encoder.GetNativeInstruction());
}

} // namespace Dovr3D
