// Doubles of vertex shaders, which have two in a vector.
#include <gtest/gtest.h>

#include "support/shader_run/vertex_kernel.h"

namespace shader_run {
namespace {

using namespace Dovr3D;

SVector Doubles(double x, double y) {
    return {std::bit_cast<std::array<uint32_t, 4>>(std::array{x, y})};
}

class VertexDoubles : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Generations, VertexDoubles, testing::Values(kGeneration7, kGeneration7_5));

TEST_P(VertexDoubles, ComputeTheSameWhateverWasSkipped) {
    constexpr double kSmall = 3e-310; // has no exponent of its own
    const struct {
        const char* text;
        SVector expected;
    } kCases[] = {
        {"if_nz v0.x \n dadd r0, v1, v2 \n endif \n dadd r0, v1, v1", Doubles(2 * kSmall, 14)},
        {"if_nz v0.x \n dadd r0, v1, v2 \n endif \n ddiv r0.zw, v1, v2", Doubles(0, 3.5)},
        // One of two doubles, from the other's place.
        {"dmul r1.xy, v1.zwxy, v2 \n dadd r0.xy, r1, v2", Doubles(8, 0)},
        {"dmul r1.zw, v1, v2.zwxy \n dadd r0.zw, r1, v2", Doubles(0, 9)},
    };
    // Since v0 is 0, the if_nz block is skipped, and the instruction after it has to do its own
    // work. In the third case 7 * 1 + 1 gives 8, in the fourth 7 * 1 + 2 gives 9.
    for (const auto& [text, expected] : kCases) {
        for (const SShaderCompileOptions& options : {SShaderCompileOptions{}, kAsWritten}) {
            CVertexKernel kernel(std::string(R"(
                dcl v0-v2, texcoord0
                dcl o0, position0
                dcl o1, texcoord0
                dcl r0-r1
                mov r0, 0
                )") + text + "\n mov o0, v0 \n mov o1, r0",
                {.generation = GetParam(), .options = options});
            // Output 1 is r0, which was cleared first, so a half that the case never writes
            // compares as 0. The sum 2 * kSmall would also be 0 if tiny values were flushed.
            EXPECT_EQ(
                kernel.Run({{0, Ints(0)}, {1, Doubles(kSmall, 7)}, {2, Doubles(1, 2)}}).outputs[1],
                expected)
                << text << '\n'
                << kernel.List();
        }
    }
}

} // namespace
} // namespace shader_run
