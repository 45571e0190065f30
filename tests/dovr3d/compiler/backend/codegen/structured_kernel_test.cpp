// Kernels of nested ifs and loops, put together as the instructions of the compiler do it, compute
// what each channel would compute by itself.
#include "dovr3d/compiler/backend/codegen/random_programs.h"

namespace Dovr3D {
namespace {

// Turns the ifs, loops and exits of a random program into the EU's own flow instructions, for
// three generations. A condition is emitted first as a comparison, the instruction that it
// predicates comes next, and SetTarget or AddExit writes the labels, adds the instruction and ends
// the block. Whatever else an instruction carries must therefore be encoded before that last step.
class CNativeProgramEmitter final : public CProgramEmitter {
public:
    CNativeProgramEmitter(CTestKernel& kernel, uint32_t generation)
        : CProgramEmitter(kernel), generation_(generation) {}

private:
    void OpenIf(const SCondition& condition, uint32_t otherwise, uint32_t end) override {
        EmitComparison(condition);
        BeginFlow(EUOpcode::If, true);
        // On generation 6 an if has a single target, the jump count that SetTarget writes; the
        // later ones also take the end of the whole if.
        if (generation_ != kGeneration6)
            encoder_.SetUpdateTarget(end);
        SetTarget(otherwise);
    }
    void AddElse(uint32_t end) override {
        BeginFlow(EUOpcode::Else, false);
        SetTarget(end);
    }
    void CloseIf(uint32_t next) override {
        BeginFlow(EUOpcode::Endif, false);
        SetTarget(next);
    }
    // A loop is entered without an instruction; the while at its end only needs a label to go back
    // to.
    void OpenLoop(uint32_t, uint32_t start, uint32_t) override { AddLabel(start); }
    void CloseLoop(uint32_t counter, uint32_t start) override {
        EmitComparison(EUCondition::Greater, counter, 0);
        BeginFlow(EUOpcode::While, true);
        SetTarget(start);
    }
    void AddBreak(const SCondition& condition, const SExit& exit) override {
        AddExit(EUOpcode::Break, condition, exit);
    }
    void AddContinue(const SCondition& condition, const SExit& exit) override {
        AddExit(EUOpcode::Cont, condition, exit);
    }

    void AddExit(EUOpcode opcode, const SCondition& condition, const SExit& exit) {
        EmitComparison(condition);
        BeginFlow(opcode, true);
        // Break and continue hold two labels on generation 6 as well, so they don't go through
        // SetTarget, which would write a jump count there.
        encoder_.SetJumpTarget(exit.meetingPoint);
        encoder_.SetUpdateTarget(exit.target);
        kernel_.Add();
        EndBlock();
    }
    void BeginFlow(EUOpcode opcode, bool isPredicated) {
        encoder_.Begin(opcode, width_);
        if (isPredicated)
            encoder_.SetPredicateControl(EUPredicate::Normal);
    }
    void SetTarget(uint32_t label) {
        if (generation_ == kGeneration6)
            encoder_.SetJumpCount(label);
        else
            encoder_.SetJumpTarget(label);
        kernel_.Add();
        EndBlock();
    }

    const uint32_t generation_;
};

class CStructuredKernel : public testing::TestWithParam<uint32_t> {};

TEST_P(CStructuredKernel, ComputesWhatEachChannelWould) {
    constexpr uint32_t kSeed = 12101;
    constexpr uint32_t kPrograms = 300;
    CheckRandomPrograms(GetParam(), kSeed, kPrograms,
        [&](CTestKernel& kernel) { return CNativeProgramEmitter(kernel, GetParam()); });
}

INSTANTIATE_TEST_SUITE_P(
    Generations, CStructuredKernel, testing::Values(kGeneration6, kGeneration7, kGeneration7_5));

} // namespace
} // namespace Dovr3D
