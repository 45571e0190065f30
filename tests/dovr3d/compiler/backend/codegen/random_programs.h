// Random programs of nested ifs and loops, for tests of whatever turns such programs into kernels:
// each channel must compute what it would compute by itself.
#pragma once

#include <gmock/gmock.h>

#include <array>
#include <memory>
#include <random>
#include <vector>

#include "dovr3d/compiler/backend/codegen/compile_flags.h"
#include "dovr3d/compiler/backend/codegen/test_kernel.h"
#include "simulator/eu/machine.h"

namespace Dovr3D {

inline constexpr uint32_t kVariables = 4;

// A variable has a value in each channel.
struct SCondition {
    uint32_t variable;
    EUCondition comparison;
    int32_t value;

    bool Holds(int32_t variableValue) const {
        return comparison == EUCondition::Less ? variableValue < value : variableValue > value;
    }
};

struct SStatement {
    enum EKind { Add, AddVariable, If, Loop, Break, Continue } kind;
    uint32_t variable = 0;
    int32_t value = 0; // of Loop the number of rounds
    SCondition condition{};
    std::vector<SStatement> body;
    std::vector<SStatement> otherwise;
};
using CProgram = std::vector<SStatement>;

inline CProgram MakeProgram(std::mt19937& random, uint32_t depth, bool isInLoop) {
    const auto below = [&](uint32_t bound) -> uint32_t { return random() % bound; };
    CProgram program(1 + below(4));
    for (SStatement& statement : program) {
        using enum SStatement::EKind;
        constexpr EUCondition kComparisons[] = {EUCondition::Less, EUCondition::Greater};
        std::vector kinds = {Add, AddVariable};
        if (depth)
            kinds.insert(kinds.end(), {If, Loop});
        if (isInLoop)
            kinds.insert(kinds.end(), {Break, Continue});
        statement.kind = kinds[below(kinds.size())];
        statement.variable = below(kVariables);
        statement.value = int32_t(below(9)) - 4;
        statement.condition = {below(kVariables), kComparisons[below(2)], int32_t(below(21)) - 10};
        if (statement.kind == If) {
            statement.body = MakeProgram(random, depth - 1, isInLoop);
            if (below(2))
                statement.otherwise = MakeProgram(random, depth - 1, isInLoop);
        }
        if (statement.kind == Loop) {
            statement.value = 1 + below(3);
            statement.body = MakeProgram(random, depth - 1, true);
        }
    }
    return program;
}

// ---- What one channel computes

enum class EFlow { Next, Break, Continue };

inline EFlow Interpret(const CProgram& program, std::array<int32_t, kVariables>& variables) {
    for (const SStatement& statement : program) {
        const bool holds = statement.condition.Holds(variables[statement.condition.variable]);
        EFlow flow = EFlow::Next;
        switch (statement.kind) {
        case SStatement::Add:
            variables[statement.variable] += statement.value;
            break;
        case SStatement::AddVariable:
            variables[statement.variable] += variables[statement.condition.variable] & 7;
            break;
        case SStatement::If:
            flow = Interpret(holds ? statement.body : statement.otherwise, variables);
            break;
        case SStatement::Loop:
            for (int32_t round = 0; round < statement.value; ++round) {
                if (Interpret(statement.body, variables) == EFlow::Break)
                    break;
            }
            break;
        case SStatement::Break:
            flow = holds ? EFlow::Break : EFlow::Next;
            break;
        case SStatement::Continue:
            flow = holds ? EFlow::Continue : EFlow::Next;
            break;
        }
        if (flow != EFlow::Next)
            return flow;
    }
    return EFlow::Next;
}

// ---- The kernel for all channels

// Lays out a program and adds its arithmetic; a subclass adds what steers the flow.
class CProgramEmitter {
public:
    explicit CProgramEmitter(CTestKernel& kernel)
        : kernel_(kernel), encoder_(kernel->GetAlign1Encoder()), width_(kernel->GetSimdWidth()) {}
    virtual ~CProgramEmitter() = default;

    void Emit(const CProgram& program) {
        for (const SStatement& statement : program)
            Emit(statement);
        EndBlock();
    }

    static constexpr uint32_t kFirstRegister = 20;
    uint32_t GetRegister(uint32_t variable) const { return kFirstRegister + variable * width_ / 8; }

protected:
    // Where channels go on that leave an if or a loop: what they pass first, and where they go.
    struct SExit {
        uint32_t meetingPoint;
        uint32_t target;
    };

    virtual void OpenIf(const SCondition& condition, uint32_t otherwise, uint32_t end) = 0;
    virtual void AddElse(uint32_t end) = 0;
    virtual void CloseIf(uint32_t next) = 0;
    // The loop runs while its counter is above 0, and at least once.
    virtual void OpenLoop(uint32_t counter, uint32_t start, uint32_t end) = 0;
    virtual void CloseLoop(uint32_t counter, uint32_t start) = 0;
    virtual void AddBreak(const SCondition& condition, const SExit& exit) = 0;
    virtual void AddContinue(const SCondition& condition, const SExit& exit) = 0;
    virtual void AddLabel(uint32_t label) { EXPECT_EQ(kernel_->AddLabel(label), kSuccess); }

    // Into the flag that a reset encoder names.
    void EmitComparison(EUCondition comparison, uint32_t reg, int32_t value) {
        encoder_.Begin(EUOpcode::Cmp, width_);
        encoder_.SetConditionalModifier(comparison);
        encoder_.SetDestination(EURegisterFile::Architecture, EURegister::kNull, 0, EUType::D);
        encoder_.SetSource(0, EURegisterFile::General, reg, 0, EUType::D);
        encoder_.SetImmediateSource(1, value, EUType::D);
        kernel_.Add();
    }
    void EmitComparison(const SCondition& condition) {
        EmitComparison(condition.comparison, GetRegister(condition.variable), condition.value);
    }
    void EndBlock() { EXPECT_EQ(kernel_->RecordBlockEnd(), kSuccess); }

    CTestKernel& kernel_;
    CVorn6EUInstructionEncoder_Align1& encoder_;
    const uint32_t width_;

private:
    struct SLoop {
        uint32_t next;
        uint32_t end;
    };

    void Emit(const SStatement& statement) {
        switch (statement.kind) {
        case SStatement::Add:
            EmitAdd(GetRegister(statement.variable), statement.value);
            break;
        case SStatement::AddVariable:
            Begin(EUOpcode::And, kTemporary, GetRegister(statement.condition.variable));
            encoder_.SetImmediateSource(1, 7, EUType::D);
            kernel_.Add();
            Begin(EUOpcode::Add, GetRegister(statement.variable), GetRegister(statement.variable));
            encoder_.SetSource(1, EURegisterFile::General, kTemporary, 0, EUType::D);
            kernel_.Add();
            break;
        case SStatement::If:
            EmitIf(statement);
            break;
        case SStatement::Loop:
            EmitLoop(statement);
            break;
        case SStatement::Break:
            AddBreak(statement.condition, {meetingPoints_.back(), loops_.back().end});
            break;
        case SStatement::Continue:
            AddContinue(statement.condition, {meetingPoints_.back(), loops_.back().next});
            break;
        }
    }

    void EmitIf(const SStatement& statement) {
        const uint32_t end = lastLabel_++;
        const uint32_t otherwise = statement.otherwise.empty() ? end : lastLabel_++;
        OpenIf(statement.condition, otherwise, end);
        EmitBetween(statement.body, otherwise);
        if (!statement.otherwise.empty()) {
            AddElse(end);
            AddLabel(otherwise);
            EmitBetween(statement.otherwise, end);
        }
        AddLabel(end);
        if (!meetingPoints_.empty()) {
            CloseIf(meetingPoints_.back());
        } else {
            const uint32_t behind = lastLabel_++;
            CloseIf(behind);
            AddLabel(behind);
        }
    }

    void EmitLoop(const SStatement& statement) {
        const uint32_t start = lastLabel_++, meeting = lastLabel_++;
        const SLoop loop = {lastLabel_++, lastLabel_++};
        const uint32_t counter = kFirstCounter + uint32_t(loops_.size()) * width_ / 8;
        Begin(EUOpcode::Mov, counter);
        encoder_.SetImmediateSource(0, statement.value, EUType::D);
        kernel_.Add();
        EndBlock();
        OpenLoop(counter, start, loop.end);
        loops_.push_back(loop);
        EmitBetween(statement.body, meeting);
        loops_.pop_back();
        AddLabel(meeting);
        AddLabel(loop.next);
        EmitAdd(counter, -1);
        CloseLoop(counter, start);
        AddLabel(loop.end);
    }

    void EmitBetween(const CProgram& program, uint32_t meetingPoint) {
        meetingPoints_.push_back(meetingPoint);
        Emit(program);
        meetingPoints_.pop_back();
    }

    void EmitAdd(uint32_t reg, int32_t value) {
        Begin(EUOpcode::Add, reg, reg);
        encoder_.SetImmediateSource(1, value, EUType::D);
        kernel_.Add();
    }

    void Begin(EUOpcode opcode, uint32_t destination) {
        encoder_.Begin(opcode, width_);
        encoder_.SetDestination(EURegisterFile::General, destination, 0, EUType::D);
    }
    void Begin(EUOpcode opcode, uint32_t destination, uint32_t source) {
        Begin(opcode, destination);
        encoder_.SetSource(0, EURegisterFile::General, source, 0, EUType::D);
    }

    static constexpr uint32_t kTemporary = 10;
    static constexpr uint32_t kFirstCounter = 50;

    uint32_t lastLabel_ = 0;
    std::vector<uint32_t> meetingPoints_;
    std::vector<SLoop> loops_;
};

// Runs random programs, by turns at width 8 and 16, and again as their kernels are finished.
// `makeEmitter` answers the emitter for a kernel.
template <class MakeEmitter>
void CheckRandomPrograms(
    uint32_t generation, uint32_t seed, uint32_t count, MakeEmitter makeEmitter) {
    constexpr uint32_t kDepth = 4;
    std::mt19937 random(seed);
    for (uint32_t number = 0; number < count; ++number) {
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", program " << number);
        const uint32_t width = number % 2 ? 16 : 8;
        const CProgram program = MakeProgram(random, kDepth, false);
        CTestKernel kernel(generation, width);
        auto emitter = makeEmitter(kernel);
        emitter.Emit(program);

        std::vector<int32_t> start(kVariables * width), expected(kVariables * width);
        for (int32_t& value : start)
            value = int32_t(random() % 21) - 10;
        for (uint32_t channel = 0; channel < width; ++channel) {
            std::array<int32_t, kVariables> variables;
            for (uint32_t i = 0; i < kVariables; ++i)
                variables[i] = start[i * width + channel];
            Interpret(program, variables);
            for (uint32_t i = 0; i < kVariables; ++i)
                expected[i * width + channel] = variables[i];
        }

        const auto check = [&](const char* step) {
            SCOPED_TRACE(step);
            eu::CMachine machine(generation, width);
            machine.Set(eu::R(CProgramEmitter::kFirstRegister), start);
            ASSERT_TRUE(machine.RunFragment(kernel.GetCode()));
            ASSERT_THAT(
                machine.Get<int32_t>(eu::R(CProgramEmitter::kFirstRegister), expected.size()),
                testing::ElementsAreArray(expected));
        };
        ASSERT_EQ(kernel->ResolveLabels(), kSuccess);
        check("labels resolved");
        ASSERT_EQ(kernel->SetDependencyControl(), kSuccess);
        ASSERT_EQ(
            kernel->ScheduleInstructions(nullptr, {.passes = SKernelCompileFlags::kIsaScheduling}),
            kSuccess);
        check("scheduled");
        ASSERT_EQ(kernel->CompactInstructions(), kSuccess);
        check("compacted");
        if (testing::Test::HasFatalFailure())
            return;
    }
}

} // namespace Dovr3D
