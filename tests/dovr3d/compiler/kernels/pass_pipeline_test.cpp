// Random programs compute the same whatever passes run over them and whatever room they have.
#include "dovr3d/compiler/backend/codegen/kernel_caps.h"
#include "dovr3d/compiler/kernels/program_text.h"
#include "dovr3d/runtime/shaders/shader.h"

namespace Dovr3D {
namespace {

struct SWishes {
    const char* name;
    SKernelCompileFlags flags;
};

using EFlags0 = SKernelCompileFlags::EFlags0;
using EFlags1 = SKernelCompileFlags::EFlags1;

constexpr uint32_t kCoalescing =
    EFlags0::kCoalesceCopies | EFlags0::kCoalesceSplits | EFlags0::kCoalesceJoins;

constexpr SWishes kWishes[] = {
    {"nothing", {}},
    {"value numbering", {.flags0 = EFlags0::kValueNumbering}},
    {"register candidates", {.flags0 = EFlags0::kRegisterCandidates}},
    {"move modifiers", {.flags0 = EFlags0::kFoldMoveModifiers}},
    {"block scheduling", {.flags0 = EFlags0::kScheduleBlocks | EFlags0::kMarkSampleRuns}},
    {"coalescing", {.flags0 = kCoalescing}},
    {"immediates", {.flags0 = EFlags0::kPropagateImmediates}},
    {"hoisting", {.flags0 = EFlags0::kHoistLoopInvariants}},
    {"uniform values", {.flags0 = EFlags0::kAnalyzeUniformValues}},
    {"combining", {.flags0 = EFlags0::kCombineInstructions | EFlags0::kCombineInstructionsMode}},
    {"banks", {.flags0 = EFlags0::kAssignRegisterBanks | EFlags0::kRotatingStartRegister}},
    {"accumulator", {.flags0 = EFlags0::kForwardThroughAccumulator}},
    {"narrow arithmetic", {.flags0 = EFlags0::kSplitWideAlu}},
    {"sinking", {.flags1 = EFlags1::kSinkInstructions}},
    {"moves", {.flags1 = EFlags1::kPropagateMoves}},
    {"renaming", {.flags1 = EFlags1::kRenameBeforeSpill}},
    {"siblings", {.flags3 = SKernelCompileFlags::kDominatorSiblings}},
    {"everything", {.flags0 = ~(EFlags0::kScatteredConstantMode | EFlags0::kBypassTiedSources |
                                EFlags0::kPlaceMessagePayloads),
                       .flags1 = EFlags1::kRenameBeforeSpill | EFlags1::kSinkInstructions |
                                 EFlags1::kPropagateMoves,
                       .flags3 = SKernelCompileFlags::kDominatorSiblings}},
};

class CPassPipeline : public testing::TestWithParam<uint32_t> {};

TEST_P(CPassPipeline, ProgramsComputeWhatEachChannelWould) {
    constexpr uint32_t kSeed = 23111;
    constexpr uint32_t kPrograms = 60;
    constexpr uint32_t kDepth = 3;
    constexpr SKernelCaps kCaps = [] {
        SKernelCaps caps{};
        caps.generalRegisterCount = 128;
        caps.messageRegisterCount = 24;
        return caps;
    }();
    const uint32_t generation = GetParam();
    std::mt19937 random(kSeed);
    for (uint32_t number = 0; number < kPrograms; ++number) {
        const uint32_t width = number % 2 ? 16 : 8;
        const CProgram program = MakeProgram(random, kDepth, false);
        const std::string text = CProgramText(program, random, width).Get();
        std::vector<int32_t> start(kVariables * width);
        for (int32_t& value : start)
            value = int32_t(random() % 21) - 10;
        const std::vector<int32_t> expected = GetExpected(program, start, width);

        for (const SWishes& wishes : kWishes) {
            for (uint32_t ceiling : {128u, 36u}) {
                SCOPED_TRACE(testing::Message()
                             << "program " << number << ", width " << width << ", " << wishes.name
                             << ", " << ceiling << " registers");
                const lir_text::CKernel kernel(
                    text, {.generation = generation, .simdWidth = width, .flags = wishes.flags});
                CVorn4KernelFunctionList::SCompileOutput output;
                ASSERT_EQ(kernel.GetFunctions().Compile({.mustFinish = true,
                                                            .decomposer = &kernel.GetDecomposer(),
                                                            .symbols = &kernel.GetSymbols(),
                                                            .caps = &kCaps,
                                                            .registerCeiling = ceiling,
                                                            .registerStep = 4,
                                                            .secondClassRegisters = 2,
                                                            .stage = EShaderStage::Pixel},
                              output),
                    kSuccess)
                    << text;
                ASSERT_FALSE(output.needsRebuild);
                ASSERT_LE(output.registersUsed, ceiling);
                ASSERT_EQ(RunKernel(kernel, generation, width, start), expected) << text << '\n'
                                                                                 << kernel.Print();
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(
    Generations, CPassPipeline, testing::Values(kGeneration6, kGeneration7, kGeneration7_5));

} // namespace
} // namespace Dovr3D
