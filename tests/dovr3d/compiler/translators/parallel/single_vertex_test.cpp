// With one vertex in a thread a vector is half a register, and messages answer whole ones.
#include "dovr3d/compiler/translators/parallel/single_vertex_kernel.h"
#include "dovr3d/compiler/translators/parallel/vertex_test.h"

namespace Dovr3D {
namespace {

using shader_run::CSingleVertexKernel;

class SingleVertex : public VertexTranslation {
protected:
    // Hides the Compile of the base class, so the tests below get kernels of one vertex. The
    // common registers are declared here, and a text adds only what goes beyond them.
    std::unique_ptr<CSingleVertexKernel> Compile(const std::string& text) const {
        return std::make_unique<CSingleVertexKernel>(
            "dcl v0, texcoord0 \n dcl v1, texcoord1 \n dcl r0-r7 \n dcl o0, position0 \n" + text,
            setup);
    }
    // v0 holds n in all components and mostly serves as index or count; v1 has four different
    // values, so mixed-up components show.
    static SVector Run(CSingleVertexKernel& kernel, int n) {
        return kernel.Run({{0, Ints(n)}, {1, Ints(1, 2, 3, 4)}})[0];
    }
};
INSTANTIATE_TEST_SUITE_P(Generations, SingleVertex, kAllGenerations);

// For n = 0 the array element becomes (10, 12, 13, 10), since only y and z receive the sum with
// (1, 2, 3, 4). Adding cb1[1] + cb1[2] = (130, 120, 120, 120) gives (140, 132, 133, 130).
TEST_P(SingleVertex, ReadsConstantsAndArrays) {
    for (const bool isInRegisters : {false, true}) {
        if (isInRegisters && !isGeneration6)
            setup.prepare = [](CShader& shader) {
                shader.SetIndexedTemporaryArrayAttribute(9, true);
            };
        const auto kernel = Compile(R"(
            dcl cb1
            dcl r8[2]
            dcl r9[3]
            mov r0, v0
            mov r8[1], v1
            mov r9[0], cb1[0]
            mov r9[1], cb1[1].yxzw
            mov r9[2], cb1[2]
            iadd r9[r0.x].yz, r9[r0.x], r8[1]
            iadd r1, cb1[r0.y + 1], cb1[r0.y + 2]
            iadd o0, r9[r0.x], r1)");
        kernel->constantBuffers[1] = {
            Ints(10), Ints(30, 20, 20, 20), Ints(100), Ints(1000), Ints(10000)};
        EXPECT_EQ(Run(*kernel, 0), Ints(140, 132, 133, 130)) << kernel->List();
        EXPECT_EQ(Run(*kernel, 1), Ints(1120, 1132, 1123, 1120));
        EXPECT_EQ(Run(*kernel, 2), Ints(11100, 11102, 11103, 11100));
    }
}

// Pass 1 continues without a call, and the loop is left after pass 3. Thus n = 2 calls once, n = 3
// twice in passes 0 and 2, and n = 9 three times in passes 0, 2 and 3. Each call adds v1 once.
TEST_P(SingleVertex, BranchesLoopsAndCalls) {
    const auto kernel = Compile(R"(
        mov r0, 0
        rep r1.x, 0, v0.x, 1
            iifc_eq r1.x, 1
                continue
            else
                call l1
            endif
            isetp_ge p0, r1.x, 3
            breakp_nz p0.y
        endrep
        mov o0, r0
        ret
        label l1
            iadd r0, r0, v1
        ret)");
    for (const auto& [n, calls] : {std::pair{0, 0}, {1, 1}, {2, 1}, {3, 2}, {9, 3}})
        EXPECT_EQ(Run(*kernel, n), Ints(calls, 2 * calls, 3 * calls, 4 * calls)) << n;
}

// The sample answers (20, 10, 30, 40), which the swizzle turns into (40, 30, 10, 20). The size
// query sends v1.z = 3 and gets 30, which is added to each component.
TEST_P(SingleVertex, SamplesAndAsksForSizes) {
    constexpr uint32_t kSampler = 2;
    const auto kernel = Compile(R"(
        dcl t0, 2d
        dcl s0
        sample_l r0, v1.yxzw, t0.wzyx, s0
        resinfo_u r1, v1.z, t0
        iadd o0, r0, r1.x)");
    // Its answer is ten times the first parameters.
    kernel->onMessage = [&](const eu::SMessage& message) {
        // The parameters begin in register 1, behind the header. For other messages the condition
        // ends the loop at once, and the handler returns false.
        for (uint32_t i = 0; message.function == kSampler && i < 4; ++i)
            message.Respond(0, i, 10 * message.Get<uint32_t>(1, i));
        return message.function == kSampler;
    };
    EXPECT_EQ(Run(*kernel, 0), Ints(70, 60, 40, 50)) << kernel->List();
}

TEST_P(SingleVertex, GetsBackWhatFoundNoRegister) {
    // Two vectors share a register, so 300 values need 150 registers, more than the 128 of a
    // thread.
    constexpr int kValues = 300;
    std::string text = "dcl r8-r" + std::to_string(8 + kValues) + "\n", sum;
    for (int i = 0; i < kValues; ++i) {
        const std::string value = "r" + std::to_string(8 + i);
        text += "iadd " + value + ", v1, " + std::to_string(i) + "\n";
        // The sums are gathered apart from the writes, so that every value is written before the
        // first one is read and stays alive through both passes.
        sum += "iadd r0, r0, " + value + "\n";
    }
    const auto kernel =
        Compile(text + "mov r0, 0 \n rep r1.x, 0, v0.x, 1 \n" + sum + "endrep \n mov o0, r0");
    // Each pass adds the same values again: for n = 1 the result is 2 * (300 + 44850) = 90300.
    const auto twice = [](int n) { return 2 * (kValues * n + kValues * (kValues - 1) / 2); };
    EXPECT_EQ(Run(*kernel, 2), Ints(twice(1), twice(2), twice(3), twice(4)));
}

} // namespace
} // namespace Dovr3D
