// What a shader computes does not depend on the passes that it went through. The judge is a plain
// reading of the shader as it was written.

#include <gtest/gtest.h>

#include "il_reading.h"
#include "random_shader.h"
#include "support/seeds.h"
#include "support/shader_run/pixel_kernel.h"
#include "support/shader_run/vertex_kernel.h"

namespace shader_run {
namespace {

using namespace Dovr3D;
using O = SShaderCompileOptions;

// Each by itself, none, and all.
O GetOptions(uint32_t seed) {
    constexpr uint32_t kNeeded = O::kLowerSwitches;
    constexpr uint32_t kAlone[] = {0, O::kScalarizeIndexedTemporaries, O::kUnrollLoops,
        O::kSimplifyConditionals, O::kLowerSingleCaseSwitches, O::kInlineFunctions,
        O::kPromoteIndexedTemporaries, O::kPropagateConstantIndices};
    // Eight entries and the two further cases make ten choices. Seed 13 gives 3, which adds the
    // simplifying of conditionals alone; seed 20 gives 0, which adds nothing.
    const uint32_t choice = seed % (std::size(kAlone) + 2);
    if (choice < std::size(kAlone))
        return {.passFlags = kNeeded | kAlone[choice], .predicationLimit = 0};
    // Choice 8 keeps the default predicationLimit, where the choices above set it to 0. Choice 9
    // unrolls loops in part: seeds 9, 19 and 29 give the factors 2, 3 and 4.
    return choice == std::size(kAlone)
               ? O{.passFlags = kNeeded}
               : O{.passFlags = kNeeded | O::kUnrollLoops, .partialUnrollFactor = 2 + seed % 3};
}

// The same seed yields the same constants, so a failing case can be repeated from its seed. Each
// component is an integer from 0 to 999, as the ending computes with integers.
std::vector<SVector> MakeConstants(uint32_t count, uint32_t seed) {
    std::mt19937 random(seed);
    std::vector<SVector> constants(count);
    for (SVector& constant : constants) {
        for (uint32_t& bits : constant.bits)
            bits = random() % 1000;
    }
    return constants;
}

// The constants behind the shader's own are those that each vertex or pixel begins with.
constexpr const char* kBeginning = R"(
    dcl v0, texcoord0, linear
    ftoi r4.x, v0.x
    mov r0, cb0[r4.x + 8]
    mov r1, cb0[r4.x + 9]
    mov r2, cb0[r4.x + 10]
    mov r3, cb0[r4.x + 11])";
// Folds four registers and two array elements into the one output that is compared. The
// multiplications weigh r0 to r3 by 105, 35, 7 and 1, so an exchange of two of them tends to show:
// 1, 2, 3 and 4 give 5, then 28, then 200.
constexpr const char* kEnding = R"(
    dcl o0, color0
    imad r0, r0, 3, r1
    imad r0, r0, 5, r2
    imad r0, r0, 7, r3
    iadd r0, r0, r0[1]
    iadd o0, r0, r1[1])";

class RandomShaders : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Generations, RandomShaders, testing::Values(kGeneration6, kGeneration7));

TEST_P(RandomShaders, ComputeTheSameForVertices) {
    for (const uint32_t seed : GetSeeds(60)) {
        const std::string text = CRandomShader(seed, kBeginning, kEnding).GetText();
        const std::vector<SVector> constants = MakeConstants(48, seed);
        const CILReading reading(text, constants);
        for (const O& options : {GetOptions(seed), O{}}) {
            SCOPED_TRACE(testing::Message()
                         << "seed " << seed << ", passes " << std::hex << options.passFlags);
            CVertexKernel kernel(text, {.generation = GetParam(), .options = options});
            ASSERT_EQ(kernel.GetResult(), kSuccess) << text;
            kernel.constantBuffers[0] = constants;
            // Whole numbers pass ftoi exactly, so the vertices begin with different constants:
            // input 5 reads cb0[13] to cb0[16]. The two of a pair run together and may part at a
            // branch.
            for (const float first : {0.0f, 2.0f, 4.0f}) {
                auto vertices = kernel.RunPair({{0, Floats(first)}}, {{0, Floats(first + 1)}});
                ASSERT_EQ(vertices[0].outputs[0], reading.Run(Floats(first))) << text;
                ASSERT_EQ(vertices[1].outputs[0], reading.Run(Floats(first + 1))) << text;
            }
        }
    }
}

// A failed ASSERT leaves only this function. A caller that must stop then wraps the call in
// ASSERT_NO_FATAL_FAILURE; without it, the next text still runs.
void ExpectTheSameForPixels(
    uint32_t generation, const std::string& text, uint32_t seed, const O& options = {}) {
    SCOPED_TRACE(testing::Message() << "passes " << std::hex << options.passFlags);
    const std::vector<SVector> constants = MakeConstants(48, seed);
    const CILReading reading(text, constants);
    CPixelKernel kernel(text, {.generation = generation, .options = options});
    ASSERT_EQ(kernel.GetResult(), kSuccess) << text;
    kernel.constantBuffers[0] = constants;
    // The input grows by 1 from pixel to pixel, so pixel i is compared with a reading of Floats(i)
    // and begins at cb0[i + 8]. The 48 constants suffice up to i = 36.
    kernel.inputs[0].perX = Floats(1);
    for (const uint32_t width : kernel.GetWidths()) {
        std::vector<SPixel> pixels = kernel.Run(width);
        for (uint32_t i = 0; i < width; ++i)
            ASSERT_EQ(pixels[i].colors[0], reading.Run(Floats(float(i))))
                << i << " of " << width << "\n"
                << text;
    }
}

TEST_P(RandomShaders, ComputeTheSameForPixels) {
    for (const uint32_t seed : GetSeeds(20)) {
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        const std::string text = CRandomShader(seed, kBeginning, kEnding).GetText();
        for (const O& options : {GetOptions(seed), O{}})
            ASSERT_NO_FATAL_FAILURE(ExpectTheSameForPixels(GetParam(), text, seed, options));
    }
}

// What few of them have.
TEST_P(RandomShaders, KeepValuesInBranches) {
    // The mask 3 keeps each index within the four elements of r0[]. In the first body, case 0
    // falls through into the default. In the last, the mask 0 sends every pixel to case 0, so r6.x
    // stays 1.
    for (const char* body : {R"(
             mov r5.x, 4
             rep r5.y, 1, r5.x, 1
             and r6.x, r3.x, 3
             switch r6.x
             case 0
             iadd r0, r0, r5.y
             default
             break
             endswitch
             endrep)",
             R"(
             and r5.x, r0.x, 1
             if_z r5.x
             and r6.x, r1.x, 3
             iadd r0[r6.x], r2.x, 1
             endif)",
             R"(
             and r5.x, r0.x, 1
             if_z r5.x
             and r6.x, r1.x, 3
             iadd r0, r0[r6.x], 1
             endif)",
             // All pixels leave early, with a value that they share.
             R"(
             mov r6.x, 1
             mov r5, cb0[1]
             and r5.x, r5.x, 0
             switch r5.x
             case 0
             break
             default
             mov r6.x, 2
             break
             endswitch
             iadd r0, r0, r6.x)"}) {
        // The array r0[4] is apart from the register r0. It is filled before the body, so that an
        // indexed read finds a known element and the ending can read r0[1] and r1[1] whatever the
        // body wrote.
        const std::string text = std::string("dcl r0-r6 \n dcl r0[4] \n dcl r1[2] \n dcl cb0 \n") +
                                 kBeginning + R"(
             mov r0[0], r0
             mov r0[1], r1
             mov r0[2], r2
             mov r0[3], r3
             mov r1[1], r1)" + body +
                                 kEnding + "\n ret";
        ExpectTheSameForPixels(GetParam(), text, 1);
    }
}

// The first pixel does not call it, so what it counted is not there to be read.
TEST_P(RandomShaders, IndexConstantsInASubroutineThatFewCall) {
    // Only pixels with an odd r4.x enter l1, and r6.x is written nowhere else, so the index has to
    // come from a pixel that is running. Each of these adds cb0[0], cb0[1] and cb0[2], then leaves
    // the loop with r6.x at 3.
    const std::string text = std::string("dcl r0-r7 \n dcl cb0 \n") + kBeginning + R"(
        and r5.x, r4.x, 1
        callnz_nz l1, r5.x
        dcl o0, color0
        mov o0, r0
        ret
        label l1
        mov r6.x, 0
        loop
            usetp_ge r7.x, r6.x, 3
            breakp_nz r7.x
            iadd r0, r0, cb0[r6.x]
            iadd r6.x, r6.x, 1
        endloop
        ret)";
    ExpectTheSameForPixels(GetParam(), text, 1, kAsWritten);
}

} // namespace
} // namespace shader_run
