// Random programs compute the same whatever passes run over them and whatever room they have.
#include "dovr3d/compiler/kernels/program_text.h"
#include "support/seeds.h"

namespace Dovr3D {
namespace {

// A set of compile flags with the name that a failure prints for it.
struct SWishes {
    const char* name;
    SKernelCompileFlags flags;
};

using EPass = SKernelCompileFlags::EPass;
using EOption = SKernelCompileFlags::EOption;

constexpr uint32_t kCoalescing =
    EPass::kCoalesceCopies | EPass::kCoalesceSplits | EPass::kCoalesceJoins;

// The first entry leaves the flags at their defaults and the last takes kAllPasses. Those between
// switch on one pass or a few related ones, so the name in a failure narrows down what broke the
// program.
constexpr SWishes kWishes[] = {
    {"nothing", {}},
    {"value numbering", {.passes = EPass::kValueNumbering}},
    {"register candidates", {.passes = EPass::kRegisterCandidates}},
    {"move modifiers", {.passes = EPass::kFoldMoveModifiers}},
    {"block scheduling", {.passes = EPass::kScheduleBlocks | EPass::kMarkSampleRuns}},
    {"coalescing", {.passes = kCoalescing}},
    {"immediates", {.passes = EPass::kPropagateImmediates}},
    {"hoisting", {.passes = EPass::kHoistLoopInvariants}},
    {"uniform values", {.passes = EPass::kAnalyzeUniformValues}},
    {"combining", {.passes = EPass::kCombineInstructions | EPass::kCombineInstructionsMode}},
    {"banks", {.passes = EPass::kAssignRegisterBanks | EPass::kRotatingStartRegister}},
    {"accumulator", {.passes = EPass::kForwardThroughAccumulator}},
    {"narrow arithmetic", {.passes = EPass::kSplitWideAlu}},
    {"sinking", {.options = EOption::kSinkInstructions}},
    {"moves", {.options = EOption::kPropagateMoves}},
    {"renaming", {.options = EOption::kRenameBeforeSpill}},
    {"siblings", {.analyses = SKernelCompileFlags::kDominatorSiblings}},
    {"everything", kAllPasses},
};

// Decides one run completely. `wishes` is a reference, so its entry must outlive the case, as the
// static ones of kWishes do.
struct SCase {
    uint32_t generation;
    uint32_t width;
    uint32_t seed;
    const SWishes& wishes;
    uint32_t ceiling;
};

// Empty when the program computes what it should.
std::string FindDifference(const CProgram& program, const SCase& test) {
    // One generator, seeded anew, first chooses the forms in the text and then the start values,
    // so the same program and case give the same answer again, as Shrink needs. A program with
    // fewer additions draws fewer numbers and so starts with other values.
    std::mt19937 random(test.seed);
    const std::string text = CProgramText(program, random, test.width).Get();
    // Ordered by variable, then by channel, with values from -10 to 10: a draw of 25 leaves 4 and
    // gives -6.
    std::vector<int32_t> start(kVariables * test.width);
    for (int32_t& value : start)
        value = int32_t(random() % 21) - 10;

    const lir_text::CKernel kernel(
        text, {.generation = test.generation, .simdWidth = test.width, .flags = test.wishes.flags});
    CVorn4KernelFunctionList::SCompileOutput output;
    const uint32_t result = CompileKernel(kernel, {.ceiling = test.ceiling}, output);
    // A compilation that asks for a rebuild or exceeds its ceiling counts as a difference too. It
    // returns before RunKernel, which needs a kernel that has got its hardware registers.
    if (result != kSuccess || output.needsRebuild || output.registersUsed > test.ceiling)
        return "result " + std::to_string(result) + "\n" + text;
    const auto expected = GetExpected(program, start, test.width);
    const auto found = RunKernel(kernel, test.generation, test.width, start);
    return found == expected
               ? ""
               : testing::PrintToString(found) + "\n" + testing::PrintToString(expected) + "\n" +
                     text + "\n" + kernel.Print();
}

class CPassPipeline : public testing::TestWithParam<uint32_t> {};

// Each program goes through 18 sets of flags with two ceilings, thus 36 compilations, as long as
// none fails.
TEST_P(CPassPipeline, ProgramsComputeWhatEachChannelWould) {
    constexpr uint32_t kPrograms = 60;
    constexpr uint32_t kDepth = 3;
    for (const uint32_t seed : GetSeeds(kPrograms)) {
        std::mt19937 random(seed);
        const CProgram program = MakeProgram(random, kDepth, false);
        for (const SWishes& wishes : kWishes) {
            // At width 16 a value takes two registers, so the twelve ballast values of the text
            // alone want 24 of the 36.
            for (uint32_t ceiling : {128u, 36u}) {
                const SCase test = {GetParam(), seed % 2 ? 16u : 8u, seed, wishes, ceiling};
                if (FindDifference(program, test).empty())
                    continue;
                CProgram smallest = program;
                // The predicate reads the very object that Shrink edits, so each trial is compiled
                // and run as it stands at that moment.
                Shrink(smallest, [&] { return !FindDifference(smallest, test).empty(); });
                // FAIL leaves the test, so the first difference ends it. The message is computed
                // again, for the shrunken program.
                FAIL() << "seed " << seed << ", width " << test.width << ", " << wishes.name << ", "
                       << ceiling << " registers\n"
                       << FindDifference(smallest, test);
            }
        }
    }
}

// Copies for phis that nobody reads any more must not ask for flags of their own.
TEST(PassPipeline, FindsRoomForTheFlagsOfNestedLoops) {
    // The inner loop reads f40 and f41, and the function it calls writes them again, so both must
    // live on while the loops need f199, f201 and f235. The text is only compiled, not run.
    const lir_text::CKernel kernel(R"(
        r22 = IADD r2, 7
        f40 = UCMP_lt r0, r9
        f41 = UCMP_lt r9, r2
        r198 = MOV_I 0
        loop
            f199 = UCMP_lt r198, 3
            r200 = MOV_I 0
            loop
                f201 = UCMP_lt r200, 2
                continue f40
                call 1
                break f41
            endloop f201
        endloop f199
        end
        function 1:
            r234 = MOV_I 0
            loop
                f235 = UCMP_ge r234, 2
                break f235
                f41 = UCMP_lt r22, 5
                f40 = COPYFLAG f40
            endloop
            ret
    )");
    CVorn4KernelFunctionList::SCompileOutput output;
    EXPECT_EQ(CompileKernel(kernel, {}, output), kSuccess);
    EXPECT_FALSE(output.needsRebuild);
}

// The parameter is the generation; the width follows from the seed, 16 when it is odd and 8 when
// it is even.
INSTANTIATE_TEST_SUITE_P(
    Generations, CPassPipeline, testing::Values(kGeneration6, kGeneration7, kGeneration7_5));

} // namespace
} // namespace Dovr3D
