/*
 * Checks the if, loop, break and fork instructions by running the code they emit and by asking
 * what they say of themselves. CFlow creates one instruction and owns it together with its pool.
 * CFlowProgramEmitter turns the steps of random programs into such instructions, with raw compares
 * and moves between them. The directed tests hand a CFlow to GetEntered, which builds a small if
 * around it, runs that on a simulated machine and answers a mask of channels. The last tests emit
 * nothing and look only at creation, operands and graph edges.
 */
#include "dovr3d/compiler/lir/common/flow_control.h"

#include "dovr3d/compiler/backend/codegen/random_programs.h"
#include "dovr3d/compiler/lir/label_instruction.h"
#include "dovr3d/compiler/lir/registers/translation.h"
#include "dovr3d/compiler/lir/translated_operand.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::ElementsAre;

using CFlowControl = CVorn6CommonFlowControlInstruction;

// Holds one instruction with the immediates given.
class CFlow {
public:
    // Immediates fill the slots from 0 upwards, and their meaning depends on the opcode: IF_F
    // takes two labels, IF_ICMP_I a value and then a label.
    CFlow(uint32_t generation, ECommonOpcode opcode, uint32_t width,
        std::initializer_list<uint32_t> immediates = {}, bool isAlign16 = false) {
        const SPlatformDescriptor platform = PlatformOf(generation);
        EXPECT_EQ(
            isAlign16
                ? CFlowControl::CreateAlign16(pool_, platform, opcode, width, instruction_)
                : CFlowControl::Create(pool_, platform, opcode, width, width / 8, instruction_),
            kSuccess);
        uint32_t index = 0;
        for (uint32_t immediate : immediates)
            instruction_->SetImmediate(index++, immediate);
    }
    // The body runs before the members are destroyed, so the instruction goes back while its pool
    // still exists. A copy would release it a second time, hence the deleted constructor.
    ~CFlow() { instruction_->Release(); }
    CFlow(const CFlow&) = delete;

    CFlowControl* operator->() const { return instruction_; }

    // Gives the source consecutive registers: with a width of 16 and first = 20 these are r20 and
    // r21.
    void SetSource(uint32_t source, uint32_t first) {
        for (uint32_t& reg : instruction_->SourceRegisters(source))
            reg = first++;
    }
    void Emit(CTestKernel& kernel) const {
        EXPECT_EQ(instruction_->EmitCode(*kernel), kSuccess);
        EXPECT_EQ(kernel->RecordBlockEnd(), kSuccess);
    }

private:
    CLIRPool pool_;
    CFlowControl* instruction_ = nullptr;
};

// Takes each form that the generation has by turns.
class CFlowProgramEmitter final : public CProgramEmitter {
public:
    CFlowProgramEmitter(CTestKernel& kernel, uint32_t generation)
        : CProgramEmitter(kernel), generation_(generation) {}

private:
    void OpenIf(const SCondition& condition, uint32_t otherwise, uint32_t end) override {
        // IF_F reads the flag and takes two labels. The compared forms do their own comparison and
        // take only the label for channels that fail it. IF_F must stay first, as it is the form
        // that TakeTurn leaves to later generations.
        static constexpr ECommonOpcode kForms[] = {IF_F, IF_ICMP_I, IF_ICMP};
        const ECommonOpcode form = kForms[TakeTurn(1, std::size(kForms))];
        if (form == IF_F) {
            AddOnFlag(IF_F, condition, {otherwise, end});
            return;
        }
        AddCompared(form, GetComparison(condition), GetRegister(condition.variable),
            condition.value, otherwise);
    }
    void AddElse(uint32_t end) override { Add(ELSE, {end}); }
    void CloseIf(uint32_t next) override { Add(ENDIF, {next}); }

    void OpenLoop(uint32_t counter, uint32_t start, uint32_t end) override {
        // LOOP and WHILE_F must come first, because later generations take just those two. The
        // WHILE and FOR forms test the counter before the body; with the others the body runs once
        // before the first test.
        static constexpr ECommonOpcode kForms[] = {
            LOOP, WHILE_F, ENDLOOP_I, ENDLOOP_UCMP, WHILE_ICMP_I, FOR_ICMP};
        const ECommonOpcode form = kForms[TakeTurn(2, std::size(kForms))];
        loops_.push_back(form);
        const bool isTestedAtStart = form == WHILE_F || form == WHILE_ICMP_I || form == FOR_ICMP;
        // LOOP stands before the start label, so the jump back does not run it again. A WHILE or
        // FOR stands behind the label together with its comparison, so that each round tests the
        // counter afresh.
        if (!isTestedAtStart)
            Add(LOOP, {});
        AddLabel(start);
        if (form == WHILE_F)
            AddWhileCounting(WHILE_F, counter, end);
        else if (isTestedAtStart)
            AddCompared(form, EComparison::Greater, counter, 0, end);
    }
    void CloseLoop(uint32_t counter, uint32_t start) override {
        // Loops nest, so the form chosen by the matching OpenLoop is at the back. Forms tested at
        // the start close with an unconditional jump back. The compared ends test for inequality
        // with zero, where signed and unsigned reading agree.
        const ECommonOpcode form = loops_.back();
        loops_.pop_back();
        if (form == LOOP)
            AddWhileCounting(ENDLOOP_F, counter, start);
        else if (form == ENDLOOP_I || form == ENDLOOP_UCMP)
            AddCompared(form, EComparison::NotEqual, counter, 0, start);
        else
            Add(ENDLOOP, {start});
    }

    void AddBreak(const SCondition& condition, const SExit& exit) override {
        AddExit(BREAK, BREAK_F, condition, exit);
    }
    void AddContinue(const SCondition& condition, const SExit& exit) override {
        AddExit(CONTINUE, CONTINUE_F, condition, exit);
    }
    void AddLabel(uint32_t label) override {
        CLIRPool pool;
        CVorn4LabelInstruction* instruction;
        ASSERT_EQ(CVorn4LabelInstruction::Create(pool, PlatformOf(generation_), label, instruction),
            kSuccess);
        EXPECT_EQ(instruction->EmitCode(*kernel_), kSuccess);
        instruction->Release();
    }

    // By itself or within an if of its own.
    void AddExit(ECommonOpcode opcode, ECommonOpcode opcodeWithFlag, const SCondition& condition,
        const SExit& exit) {
        // An odd turn uses one instruction that reads the flag, an even one wraps the plain opcode
        // in an if. The first label is where channels meet again: the exit's meeting point or,
        // within the if made here, the end of that if, whose ENDIF then leads on to the meeting
        // point.
        if (turn_++ % 2) {
            AddOnFlag(opcodeWithFlag, condition, {exit.meetingPoint, exit.target});
            return;
        }
        const uint32_t end = ownLabel_++;
        OpenIf(condition, end, end);
        Add(opcode, {end, exit.target});
        AddLabel(end);
        CloseIf(exit.meetingPoint);
    }

    void Add(ECommonOpcode opcode, std::initializer_list<uint32_t> labels) {
        CFlow(generation_, opcode, width_, labels).Emit(kernel_);
    }
    // Sets the flag where the counter is above zero, so 3 goes on and 0 leaves the loop. The
    // comparison has to be emitted first, since the instruction reads its flag.
    void AddWhileCounting(ECommonOpcode opcode, uint32_t counter, uint32_t label) {
        EmitComparison(EUCondition::Greater, counter, 0);
        Add(opcode, {label});
    }
    // Every other time by a flag that says the opposite.
    void AddOnFlag(ECommonOpcode opcode, SCondition condition, std::initializer_list<uint32_t> to) {
        CFlow flow(generation_, opcode, width_, to);
        // The first call inverts, since isInverted_ starts as false. For x < 5 it emits x >= 5 and
        // an inverted predicate: x = 3 gives a clear flag and still counts as fulfilled. Only Less
        // and Greater have their opposite here, so other comparisons must not be passed in.
        isInverted_ = !isInverted_;
        if (isInverted_) {
            condition.comparison = condition.comparison == EUCondition::Less
                                       ? EUCondition::GreaterEqual
                                       : EUCondition::LessEqual;
        }
        flow->SetPredicateInverse(isInverted_);
        EmitComparison(condition);
        flow.Emit(kernel_);
    }
    void AddCompared(
        ECommonOpcode opcode, EComparison comparison, uint32_t reg, int32_t value, uint32_t label) {
        CFlow flow(generation_, opcode, width_);
        flow->SetConditionalModifier(comparison);
        flow.SetSource(0, reg);
        // One source means a comparison with an immediate, which takes slot 0 and moves the label
        // to slot 1. With two sources the value goes through kOther, stored negated and negated
        // again when read: for 5 the move writes -5 and the instruction sees 5. The move has to be
        // emitted before the flow.
        if (flow->GetSourceCount() == 1) {
            flow->SetImmediate(0, uint32_t(value));
            flow->SetImmediate(1, label);
        } else {
            encoder_.Begin(EUOpcode::Mov, width_);
            encoder_.SetDestination(EURegisterFile::General, kOther, 0, EUType::D);
            encoder_.SetImmediateSource(0, uint32_t(-value), EUType::D);
            kernel_.Add();
            flow.SetSource(1, kOther);
            flow->SetSourceNegate(1, true);
            flow->SetImmediate(0, label);
        }
        flow.Emit(kernel_);
    }

    static EComparison GetComparison(const SCondition& condition) {
        return condition.comparison == EUCondition::Less ? EComparison::Less : EComparison::Greater;
    }
    // Later generations have the first forms alone.
    size_t TakeTurn(size_t formsOfAll, size_t formsOfGeneration6) {
        return turn_++ % (generation_ == kGeneration6 ? formsOfGeneration6 : formsOfAll);
    }

    // AddCompared overwrites this register whenever it needs a second source, so a program must
    // not keep a value in it.
    static constexpr uint32_t kOther = 12;

    const uint32_t generation_;
    // OpenIf, OpenLoop and AddExit share this count, so a choice in one shifts the forms that the
    // others get next.
    uint32_t turn_ = 0;
    // Labels for the ifs that AddExit makes; they must not meet the labels passed in by the
    // program.
    uint32_t ownLabel_ = 30000;
    bool isInverted_ = false;
    std::vector<ECommonOpcode> loops_;
};

class CFlowControlTest : public testing::TestWithParam<uint32_t> {};

TEST_P(CFlowControlTest, TakesEachChannelWhereItWants) {
    constexpr uint32_t kSeed = 13140;
    constexpr uint32_t kPrograms = 200;
    CheckRandomPrograms(GetParam(), kSeed, kPrograms,
        [&](CTestKernel& kernel) { return CFlowProgramEmitter(kernel, GetParam()); });
}

// Runs "if; r10 = 1; endif" and answers the channels that entered.
template <class SetRegisters>
uint32_t GetEntered(uint32_t generation, uint32_t width, CFlow& flow, SetRegisters setRegisters) {
    constexpr uint32_t kEnd = 7;
    CTestKernel kernel(generation, width);
    flow.Emit(kernel);
    CVorn6EUInstructionEncoder_Align1& encoder = kernel->GetAlign1Encoder();
    encoder.Begin(EUOpcode::Mov, width);
    encoder.SetDestination(EURegisterFile::General, 10, 0, EUType::UD);
    encoder.SetImmediateSource(0, 1, EUType::UD);
    kernel.Add();
    EXPECT_EQ(kernel->AddLabel(kEnd), kSuccess);
    CFlow(generation, ENDIF, width, {kEnd + 1}).Emit(kernel);
    EXPECT_EQ(kernel->AddLabel(kEnd + 1), kSuccess);
    EXPECT_EQ(kernel->ResolveLabels(), kSuccess);

    eu::CMachine machine(generation, width);
    setRegisters(machine);
    EXPECT_TRUE(machine.RunFragment(kernel.GetCode()));
    uint32_t entered = 0;
    for (uint32_t channel = 0; channel < width; ++channel)
        entered |= machine.GetElement<uint32_t>(eu::R(10), channel) << channel;
    return entered;
}

TEST_P(CFlowControlTest, EntersWhenTheFlagIsSetInAllChannels) {
    for (const uint32_t width : {8u, 16u}) {
        const uint32_t all = (1u << width) - 1;
        // all - 2 clears the bit of channel 1 alone, 0xFD for eight channels. That one bit must
        // keep the whole group out.
        for (const uint32_t flag : {all, all - 2}) {
            CFlow flow(GetParam(), IF_F, width, {7, 7});
            flow->SetAllChannels(true);
            const uint32_t entered = GetEntered(GetParam(), width, flow,
                [&](eu::CMachine& machine) { machine.SetElement(eu::kFlag0, 0, flag); });
            EXPECT_EQ(entered, flag == all ? all : 0) << width << " channels";
        }
    }
    // A test of all channels at a width of 32 is refused at emission, and the refusal must leave
    // no code behind.
    CTestKernel kernel(GetParam(), 32);
    CFlow flow(GetParam(), IF_F, 32, {7, 7});
    flow->SetAllChannels(true);
    EXPECT_EQ(flow->EmitCode(*kernel), kInvalidRequest);
    EXPECT_TRUE(kernel.GetCode().empty());
}

TEST_P(CFlowControlTest, TestsOneComponentOfEachVector) {
    constexpr uint32_t kFlag = 0b0010'0101; // of the two vectors: x and z, y
    // A swizzle has two bits for each channel of a vector. 0x55 repeats y, which is clear in bit 1
    // and set in bit 5, so only the second vector enters: 0xF0. 0x00 and 0xAA repeat x and z, set
    // in the first vector alone, and 0xFF repeats w, set in neither.
    constexpr struct {
        uint8_t swizzle;
        uint32_t entered;
    } kCases[] = {{kIdentitySwizzle, kFlag}, {0x00, 0x0F}, {0x55, 0xF0}, {0xAA, 0x0F}, {0xFF, 0}};
    for (const auto& [swizzle, expected] : kCases) {
        CFlow flow(GetParam(), IF_F, 8, {7, 7}, true);
        flow->ReadSlots()[0].swizzle = swizzle;
        const uint32_t entered = GetEntered(GetParam(), 8, flow,
            [](eu::CMachine& machine) { machine.SetElement(eu::kFlag0, 0, kFlag); });
        EXPECT_EQ(entered, expected) << "swizzle " << uint32_t{swizzle};
    }
}

TEST(CFlowControlOfGeneration6, ComparesByTypeAndModifiers) {
    constexpr uint32_t kWidth = 16;
    // r20 and r21: -4, -3 ... 11; r22 and r23 hold 2 in each channel.
    const auto getEntered = [](CFlow& flow, auto first) {
        flow.SetSource(0, 20);
        if (flow->GetSourceCount() == 2)
            flow.SetSource(1, 22);
        return GetEntered(kGeneration6, kWidth, flow, [&](eu::CMachine& machine) {
            for (uint32_t channel = 0; channel < kWidth; ++channel)
                machine.SetElement(eu::R(20), channel, decltype(first)(first + int(channel)));
            machine.Fill(eu::R(22), decltype(first){2}, kWidth);
        });
    };
    {
        CFlow flow(kGeneration6, IF_FCMP, kWidth, {7});
        flow->SetConditionalModifier(EComparison::GreaterEqual);
        // None leaves GreaterEqual in force. |x| >= 2 fails for -1, 0 and 1 in channels 3 to 5,
        // hence 0xFFC7. With both sides negated it becomes |x| <= 2, true in channels 2 to 6,
        // hence 0x007C.
        flow->SetConditionalModifier(EComparison::None);
        flow->SetSourceAbsolute(0, true);
        EXPECT_EQ(getEntered(flow, -4.0f), 0xFFC7u);
        flow->SetSourceNegate(0, true);
        flow->SetSourceNegate(1, true);
        EXPECT_EQ(getEntered(flow, -4.0f), 0x007Cu);
    }
    {
        CFlow flow(kGeneration6, IF_FCMP_I, kWidth, {0x40000000 /* 2.0 */, 7});
        flow->SetConditionalModifier(EComparison::LessEqual);
        EXPECT_EQ(getEntered(flow, -4.0f), 0x007Fu);
    }
    for (const ECommonOpcode opcode : {IF_UCMP, IF_UCMP_I}) {
        CFlow flow(kGeneration6, opcode, kWidth, {opcode == IF_UCMP ? 7u : 2u, 7});
        flow->SetConditionalModifier(EComparison::Greater);
        // The negation has no effect on an unsigned comparison: 0xFF8F is plain x > 2, false only
        // for 0, 1 and 2 in channels 4 to 6. If it counted, 1 would become a large number and
        // channel 5 would enter.
        flow->SetSourceNegate(0, true);
        EXPECT_EQ(getEntered(flow, -4), 0xFF8Fu) << "of unsigned numbers the negative are large";
    }
    {
        CFlow flow(kGeneration6, CASE, kWidth, {3, 7});
        flow->SetConditionalModifier(EComparison::Equal);
        EXPECT_EQ(getEntered(flow, -4), 0x0080u);
        // The first run finds 3 in channel 7 only. As a scalar source, element 7 is read for all
        // channels, so all 16 enter.
        flow->SetScalarSource(0, 20, 7);
        EXPECT_EQ(GetEntered(kGeneration6, kWidth, flow,
                      [](eu::CMachine& machine) { machine.SetElement(eu::R(20), 7, 3); }),
            0xFFFFu);
    }
}

TEST(CFlowControlOfGeneration6, ComparesComponentsOfVectors) {
    CFlow flow(kGeneration6, IF_ICMP, 8, {7}, true);
    flow->SetConditionalModifier(EComparison::Less);
    flow.SetSource(0, 20);
    flow.SetSource(1, 21);
    // The lowest pair of bits belongs to x. The first source is thus read backwards, as 4, 3, 2, 1
    // and 8, 7, 6, 5, and the second as 3 and then 8 throughout. Less holds in channels 2 and 3
    // and in 5 to 7.
    flow->Source(0).swizzle = 0b00'01'10'11;
    flow->Source(1).swizzle = 0x55;
    const auto getEntered = [&] {
        return GetEntered(kGeneration6, 8, flow, [](eu::CMachine& machine) {
            machine.Set(eu::R(20), {1, 2, 3, 4, 5, 6, 7, 8});
            machine.Set(eu::R(21), {0, 3, 0, 0, 0, 8, 0, 0});
        });
    };
    EXPECT_EQ(getEntered(), 0b1110'1100u);
    // One element for all, whatever the swizzle says.
    flow->SetScalarSource(1, 21, 5);
    // Element 5 holds 8, and 4, 3, 2 and 1 are all below it, so the first vector enters whole.
    // Channel 4 still compares 8 with 8 and stays out.
    EXPECT_EQ(getEntered(), 0b1110'1111u);
}

TEST(CFlowControlOfGeneration6, ForksByAMaskOfTheThreadsState) {
    constexpr uint32_t kWidth = 16;
    // Selector 0 lets in all channels whatever the state holds; 1 to 4 take the 16-bit words 4 to
    // 7 of the state as their mask. A selector of 5 can be created and is refused only by
    // EmitCode.
    for (const uint32_t selector : {0u, 1u, 2u, 3u, 4u}) {
        CFlow flow(kGeneration6, FORK, kWidth, {selector, 7});
        const uint32_t entered = GetEntered(kGeneration6, kWidth, flow, [](eu::CMachine& machine) {
            machine.Set<uint16_t>(eu::kState, {0, 0, 0, 0, 0x0001, 0x0020, 0x0300, 0xF000});
        });
        constexpr uint32_t kExpected[] = {0xFFFF, 0x0001, 0x0020, 0x0300, 0xF000};
        EXPECT_EQ(entered, kExpected[selector]);
    }
    CTestKernel kernel(kGeneration6, kWidth);
    EXPECT_EQ(CFlow(kGeneration6, FORK, kWidth, {5, 7})->EmitCode(*kernel), kInvalidRequest);
}

TEST(CFlowControl, NamesTheEdgesOfTheGraph) {
    constexpr uint32_t kNone = 0;
    // Where the first immediate is a compared value, a selector or a meeting point, the jump
    // target is the second one, 11. ELSE, ENDLOOP, CONTINUE and BREAK jump without a condition and
    // so have no edge to the next block.
    constexpr struct {
        ECommonOpcode opcode;
        uint32_t target; // immediates are 10 and 11
        bool canFallThrough = true;
    } kCases[] = {{IF_F, 10}, {IF_ICMP, 10}, {IF_FCMP_I, 11}, {ELSE, 10, false}, {ENDIF, kNone},
        {LOOP, kNone}, {WHILE_ICMP_I, 11}, {WHILE_F, 10}, {FOR_ICMP, 10}, {ENDLOOP, 10, false},
        {ENDLOOP_F, 10}, {ENDLOOP_I, 11}, {ENDLOOP_UCMP, 10}, {CONTINUE, 11, false},
        {CONTINUE_F, 11}, {BREAK, 11, false}, {BREAK_F, 11}, {CASE, 11}, {FORK, 11},
        {ENDFORK, kNone}};
    for (const auto& [opcode, target, canFallThrough] : kCases) {
        SCOPED_TRACE(GetOpcodeName(opcode));
        CFlow flow(kGeneration6, opcode, 8, {10, 11});
        EXPECT_EQ(flow->GetJumpTargetCount(), target == kNone ? 0 : 1);
        EXPECT_EQ(flow->GetJumpTarget(), target);
        EXPECT_EQ(flow->CanFallThrough(), canFallThrough);
        // The sum is 1 only if exactly one kind claims the opcode, so an overlap fails as well as
        // a gap.
        EXPECT_EQ(flow->IsIf() + flow->IsElse() + flow->IsEndIf() + flow->IsLoopStart() +
                      flow->IsLoopEnd() + flow->IsBreak() + flow->IsContinue() + flow->IsCase(),
            1);
    }
}

TEST(CFlowControl, ExistsWhereTheGenerationHasIt) {
    constexpr uint32_t kLater = kLastCompilerGeneration;
    // A generation outside the supported range answers kOutOfMemory, an opcode that cannot be had
    // in a supported one kInvalidRequest. Both leave the pointer null, and SafeReleaseToPool has
    // to accept that.
    constexpr struct {
        uint32_t generation;
        ECommonOpcode opcode;
        uint32_t result;
    } kCases[] = {{kGeneration6, IF_FCMP, kSuccess}, {kGeneration7, IF_FCMP, kInvalidRequest},
        {kGeneration7, FORK, kInvalidRequest}, {kGeneration7, CASE, kInvalidRequest},
        {kGeneration7_5, ENDLOOP_I, kInvalidRequest}, {kGeneration6, JMPI, kInvalidRequest},
        {kGeneration7, COPYREG, kInvalidRequest}, {kLater, IF_F, kSuccess},
        {kLater + 1, IF_F, kOutOfMemory}, {kGeneration5_75, IF_F, kOutOfMemory}};
    for (const auto& [generation, opcode, expected] : kCases) {
        SCOPED_TRACE(testing::Message() << generation << ' ' << GetOpcodeName(opcode));
        CLIRPool pool;
        CFlowControl* instruction = nullptr;
        EXPECT_EQ(CFlowControl::Create(pool, PlatformOf(generation), opcode, 8, 1, instruction),
            expected);
        EXPECT_EQ(instruction != nullptr, expected == kSuccess);
        SafeReleaseToPool(instruction);
    }
}

TEST(CFlowControl, TakesItsFlagFromEachRowOfChannels) {
    constexpr uint32_t kFirst = CTranslation::kFirstPoolRegister;
    CTranslation translation(2, 1);
    CTemporaryRegister map(translation.GetScope());
    const STranslatedSource operand = {.registerMap = &map, .swizzle = 0b00'01'00'10};
    CFlow flow(kGeneration7, IF_F, 32);
    // Neither an operand without a map nor a map without registers changes the instruction. The
    // numbers are taken at the time of the call, so it has to be repeated after Allocate.
    flow->SetFlagOperand({});
    flow->SetFlagOperand(operand);
    EXPECT_THAT(flow->ReadRegisters(), ElementsAre(0, 0)) << "nothing is assigned yet";
    map.Allocate();
    flow->SetFlagOperand(operand);
    // The lowest two bits of the swizzle select component 2. A row of 16 channels takes four
    // registers, one for each component, so the second row reads 4 + 2 = 6 behind the first
    // register.
    EXPECT_THAT(flow->ReadRegisters(), ElementsAre(kFirst + 2, kFirst + 6));

    CFlow narrow(kGeneration7, IF_F, 16);
    narrow->SetFlagOperand(operand);
    EXPECT_THAT(narrow->ReadRegisters(), ElementsAre(kFirst + 2));
}

INSTANTIATE_TEST_SUITE_P(
    Generations, CFlowControlTest, testing::Values(kGeneration6, kGeneration7, kGeneration7_5));

} // namespace
} // namespace Dovr3D
