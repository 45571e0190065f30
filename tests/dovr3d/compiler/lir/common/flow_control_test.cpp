#include "dovr3d/compiler/lir/common/flow_control.h"

#include "dovr3d/compiler/backend/codegen/random_programs.h"
#include "dovr3d/compiler/lir/label_instruction.h"
#include "support/allocation_failures.h"
#include "support/machine.h"

namespace Dovr3D {
namespace {

using enum ECommonOpcode;
using testing::ElementsAre;

using CFlowControl = CVorn6CommonFlowControlInstruction;

// Holds one instruction with the immediates given.
class CFlow {
public:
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
    ~CFlow() { instruction_->Release(); }
    CFlow(const CFlow&) = delete;

    CFlowControl* operator->() const { return instruction_; }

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
        static constexpr ECommonOpcode kForms[] = {
            LOOP, WHILE_F, ENDLOOP_I, ENDLOOP_UCMP, WHILE_ICMP_I, FOR_ICMP};
        const ECommonOpcode form = kForms[TakeTurn(2, std::size(kForms))];
        loops_.push_back(form);
        const bool isTestedAtStart = form == WHILE_F || form == WHILE_ICMP_I || form == FOR_ICMP;
        if (!isTestedAtStart)
            Add(LOOP, {});
        AddLabel(start);
        if (form == WHILE_F)
            AddWhileCounting(WHILE_F, counter, end);
        else if (isTestedAtStart)
            AddCompared(form, EComparison::Greater, counter, 0, end);
    }
    void CloseLoop(uint32_t counter, uint32_t start) override {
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
        AddOnFlag(BREAK_F, condition, {exit.meetingPoint, exit.target});
    }
    void AddContinue(const SCondition& condition, const SExit& exit) override {
        AddOnFlag(CONTINUE_F, condition, {exit.meetingPoint, exit.target});
    }
    void AddLabel(uint32_t label) override {
        CLIRPool pool;
        CVorn4LabelInstruction* instruction;
        ASSERT_EQ(CVorn4LabelInstruction::Create(pool, PlatformOf(generation_), label, instruction),
            kSuccess);
        EXPECT_EQ(instruction->EmitCode(*kernel_), kSuccess);
        instruction->Release();
    }

    void Add(ECommonOpcode opcode, std::initializer_list<uint32_t> labels) {
        CFlow(generation_, opcode, width_, labels).Emit(kernel_);
    }
    void AddWhileCounting(ECommonOpcode opcode, uint32_t counter, uint32_t label) {
        EmitComparison(EUCondition::Greater, counter, 0);
        Add(opcode, {label});
    }
    // Every other time by a flag that says the opposite.
    void AddOnFlag(ECommonOpcode opcode, SCondition condition, std::initializer_list<uint32_t> to) {
        CFlow flow(generation_, opcode, width_, to);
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

    static constexpr uint32_t kOther = 12;

    const uint32_t generation_;
    uint32_t turn_ = 0;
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

INSTANTIATE_TEST_SUITE_P(
    Generations, CFlowControlTest, testing::Values(kGeneration6, kGeneration7, kGeneration7_5));

} // namespace
} // namespace Dovr3D
