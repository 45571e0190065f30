// Random programs compute the same with whatever registers they get: few or many, with values kept
// in scratch memory or copies coalesced.
#include "dovr3d/compiler/kernels/program_text.h"
#include "dovr3d/compiler/passes/registers/register_passes.h"

namespace Dovr3D {
namespace {

class CAllocatedPrograms : public testing::TestWithParam<uint32_t> {};

// The expected values come from the program itself and not from its text or registers, so a single
// result serves all four allocations of that program.
TEST_P(CAllocatedPrograms, ComputeWhatEachChannelWould) {
    constexpr uint32_t kSeed = 23112;
    constexpr uint32_t kPrograms = 100;
    constexpr uint32_t kDepth = 3;
    constexpr SAllocationOptions kOptions[] = {
        {.budget = 128, .flagCount = 4},
        {.budget = 64, .flagCount = 4, .usesBanks = true, .rotatesStart = true},
        {.budget = 32, .flagCount = 2, .reservedCount = 8},
        {.budget = 16, .flagCount = 1},
    };
    const uint32_t generation = GetParam();
    // Seeding inside the test gives each generation the same sequence of programs and start
    // values, so a failure can be repeated from the seed and program number in the trace.
    std::mt19937 random(kSeed);
    uint32_t spilledCount = 0;
    for (uint32_t number = 0; number < kPrograms; ++number) {
        const uint32_t width = number % 2 ? 16 : 8;
        const CProgram program = MakeProgram(random, kDepth, false);
        const std::string text = CProgramText(program, random, width).Get();
        std::vector<int32_t> start(kVariables * width);
        for (int32_t& value : start)
            value = int32_t(random() % 21) - 10;
        const std::vector<int32_t> expected = GetExpected(program, start, width);
        for (const SAllocationOptions& options : kOptions) {
            SCOPED_TRACE(testing::Message()
                         << "seed " << kSeed << ", program " << number << ", width " << width
                         << ", " << options.budget << " registers");
            // Changes every two programs while the width changes every one, so both widths meet
            // both settings: programs 0 and 1 go without siblings, 2 and 3 with them.
            const bool knowsSiblings = number / 2 % 2;
            // Parsed again for each set of options, so no allocation starts from the registers or
            // spills of the one before.
            const lir_text::CKernel kernel(text,
                {.generation = generation,
                    .simdWidth = width,
                    .flags = {
                        .analyses = knowsSiblings * SKernelCompileFlags::kDominatorSiblings}});
            const int spillRounds = CRegisterPasses(kernel, knowsSiblings).Allocate(options);
            spilledCount += spillRounds > 0;
            // A negative count means that no allocation was found, which is accepted only with 16
            // registers. Otherwise the kernel must run and match.
            if (spillRounds < 0)
                ASSERT_EQ(options.budget, 16u) << "there was room";
            else
                ASSERT_EQ(RunKernel(kernel, generation, width, start), expected) << text << '\n'
                                                                                 << kernel.Print();
        }
    }
    // Guards against a run that hardly spills and so proves little: of 400 allocations, more than
    // 100 must have needed at least one spill round.
    EXPECT_GT(spilledCount, kPrograms);
}

INSTANTIATE_TEST_SUITE_P(
    Generations, CAllocatedPrograms, testing::Values(kGeneration6, kGeneration7, kGeneration7_5));

} // namespace
} // namespace Dovr3D
