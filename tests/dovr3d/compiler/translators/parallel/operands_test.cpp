// Where the translator of the vertex side finds operands, and where it puts results.
#include "dovr3d/compiler/kernels/shader_limits.h"
#include "dovr3d/compiler/translators/parallel/vertex_test.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"

namespace Dovr3D {
namespace {

class VertexOperands : public VertexTranslation {
protected:
    // The request stays in the setup for later compilations of the same test, because nothing here
    // takes it back.
    void KeepArrayInRegisters(uint32_t array) {
        setup.prepare = [=](CShader& shader) {
            shader.SetIndexedTemporaryArrayAttribute(array, true);
        };
    }
};
INSTANTIATE_TEST_SUITE_P(Generations, VertexOperands, kAllGenerations);

// The fixed part is (4, 3, 2, 1) - (1, 1, 1, 0) + (10, 20, 0, 0) = (13, 22, 1, 1). The rest
// depends on n: vertex 0 skips the branch and adds 100 + 200, vertex 1 adds 1000 + 200 + 1000, and
// vertex 2 adds 1000 + 1000 + 5000.
TEST_P(VertexOperands, ConstantsComeFromRegistersAndBuffers) {
    for (const bool usesSampler : {false, true}) {
        // The bool serves as a count, so the list of flags is empty in the first pass and holds
        // one flag in the second.
        setup.flags.assign(usesSampler, EAdapterFlag::SamplerConstantLoad);
        const auto kernel = Compile(R"(
            dcl c2
            dcl c3
            dcl cb1
            mov r0, v0
            iadd r1, c2.wzyx, -c3
            iadd r1, r1, cb1[1].yxzw
            if_nz r0.x
                iadd r1, r1, cb1[4]
            endif
            iadd r1, r1, cb1[r0.y + 2]
            iadd o1, r1, cb1[r0.y + 3])");
        kernel->constants = {{2, Ints(1, 2, 3, 4)}, {3, Ints(1, 1, 1, 0)}};
        // Element 0 is read by no instruction, so its -1 in a result would show an index that is
        // off.
        kernel->constantBuffers[1] = {
            Ints(-1), Ints(20, 10, 0, 0), Ints(100), Ints(200), Ints(1000), Ints(5000)};
        ExpectForEachPair(*kernel, {0, 1, 2}, [](int n) {
            const int rest = n == 0 ? 300 : n == 1 ? 2200 : 7000;
            return Ints(13 + rest, 22 + rest, 1 + rest, 1 + rest);
        });
    }
}

// For n = 1 the branch makes r9[1] (20, 31, 31, 20) and the predicate makes r9[2] (30, 30, 30, 7),
// which add up to (50, 61, 61, 27). For n = 2 the write hits r9[2] itself, so the sum is twice
// (30, 41, 41, 30).
TEST_P(VertexOperands, ArraysAreWrittenInPartAndByIndex) {
    for (const bool isInRegisters : {false, true}) {
        if (isInRegisters && !isGeneration6)
            KeepArrayInRegisters(9);
        const auto kernel = Compile(R"(
            dcl r8[2]
            dcl r9[4]
            mov r9[0], 10
            mov r9[1], 20
            mov r9[2], 30
            mov r9[3], 40
            mov r0, v0
            mov r8[1], r0
            isetp_eq p0, r0, 1
            if_nz r0.x
                iadd r9[r0.x].yz, r9[r0.x + 1], 1
            endif
            (p0) mov r9[2].w, 7
            iadd r1, r9[r8[1].x], r9[2]
            mov o1, r1)");
        ExpectForEachPair(*kernel, {0, 1, 2}, [](int n) {
            return n == 0 ? Ints(40) : n == 1 ? Ints(50, 61, 61, 27) : Ints(60, 82, 82, 60);
        });
    }
}

// Both vertices of the pair use different indices in one instruction. The first adds v4 and o3, 30
// + 2, into o2.xy, the second v3 and o3, 20 + 2, into o4.xy; the components outside the mask keep
// their earlier values.
TEST_P(VertexOperands, AnIndexPicksInputsAndOutputs) {
    CVertexKernel kernel(R"(
        dcl v0, position0
        dcl v2-v4, texcoord0
        dcl r0
        dcl o0, position0
        dcl o2-o4, texcoord0
        mov o0, v0
        mov r0, v0
        mov o2, 1
        mov o3, 2
        mov o4, 3
        iadd o2[r0.y].xy, v2[r0.x], o3)",
        setup);
    const auto inputs = [](int from, int to) {
        return CRegisters{{0, Ints(from, to, 0, 0)}, {2, Ints(10)}, {3, Ints(20)}, {4, Ints(30)}};
    };
    auto pair = kernel.RunPair(inputs(2, 0), inputs(1, 2));
    EXPECT_EQ(pair[0].outputs,
        (CRegisters{{0, Ints(2, 0, 0, 0)}, {2, Ints(32, 32, 1, 1)}, {3, Ints(2)}, {4, Ints(3)}}));
    EXPECT_EQ(pair[1].outputs,
        (CRegisters{{0, Ints(1, 2, 0, 0)}, {2, Ints(1)}, {3, Ints(2)}, {4, Ints(22, 22, 3, 3)}}));
}

// For n = 1 only p0.y is set, and the swizzle wzyx brings it to z, so o1.z alone receives 1 * 5.
// For n = 3 p0.w is brought to x, which receives 15.
TEST_P(VertexOperands, APredicateHasAnySwizzle) {
    const auto kernel = Compile(R"(
        mov o1, 0
        isetp_eq p0, v0, (0, 1, 2, 3)
        (p0.wzyx) umul r0, o1, v0, 5
        )");
    ExpectForEachPair(
        *kernel, {1, 3}, [](int n) { return n == 1 ? Ints(0, 0, 5, 0) : Ints(15, 0, 0, 0); });
}

// The values are all written before the loop and read in it, so they are alive together and exceed
// the 128 registers of a thread. Pass k adds 150 * n + 11175 + 150 * k to r0, and r8 ends as 2 *
// n: one pass with n = 1 gives 150 + 11175 + 150 + 2 = 11477.
TEST_P(VertexOperands, ValuesThatFindNoRegisterComeBackFromMemory) {
    constexpr int kValues = 150;
    std::string text = "dcl r8-r" + std::to_string(8 + kValues) + "\n";
    for (int i = 0; i < kValues; ++i)
        text += "iadd r" + std::to_string(8 + i) + ", v0, " + std::to_string(i) + "\n";
    text += "mov r0, 0 \n rep r1.x, 0, v0.x, 1 \n";
    for (int i = 0; i < kValues; ++i) {
        const std::string value = "r" + std::to_string(8 + i);
        text += "iadd " + value + ", " + value + ", 1 \n iadd r0, r0, " + value + "\n";
    }
    const auto kernel = Compile(text + "endrep \n iadd o1, r0, r8");
    // Without this the sums could be right although nothing had gone to memory.
    EXPECT_GT(kernel->GetProgram().GetScratchSpaceSize(), 0u);
    ExpectForEachPair(*kernel, {0, 1, 3}, [](int n) {
        return Ints(
            n * (kValues * n + kValues * (kValues - 1) / 2) + kValues * n * (n + 1) / 2 + 2 * n);
    });
}

// An array of four ends at r9[3], so r9[4] must fail both as a source and as a destination.
TEST_P(VertexOperands, WhatLiesOutsideItsTableIsRefused) {
    for (const char* text : {"dcl r9[4] \n mov o1, r9[4]", "dcl r9[4] \n mov r9[4], v0",
             "mov o1, v1[7]", "mov o1[7], v0", "(p1) mov o1, v0", "mov o1, r0[1]",
             "dcl cb0 \n mov o1, cb0[v0.x]", "add p0, v0, v1"})
        EXPECT_EQ(Compile(text)->GetResult(), kInvalidRequest) << text;
}

TEST_P(VertexOperands, WithoutMemoryThereIsNoKernelRatherThanAWrongOne) {
    const auto shader = il_text::MakeShader<CVertexShader>(R"(
        dcl v0, position0
        dcl r0-r1
        dcl r2[2]
        dcl o0, position0
        mov r0, v0
        rep r1.x, 0, r0.x, 1
            ifc_lt r0.y, 1.0
                nrm3 r2[r1.x], r0
            endif
        endrep
        sgn o0, r2[1]
        end)");
    const std::array<uint8_t, CAdapterFlags::kBlockSize> block{};
    const CAdapterFlags adapter(block.data());
    const SProgramTarget target = {
        adapter, {.renderCoreGeneration = GetParam()}, GetShaderLimits(GetParam(), adapter).kernel};
    // The shader is compiled once, outside the failing runs, so that the failures below strike
    // only the making of the kernel.
    ASSERT_EQ(CShaderCompiler(GetParam(), target.caps).Compile(*shader, setup.options), kSuccess);

    const auto compile = [&]() -> std::vector<uint8_t> {
        CVertexKernel::CProgram::SKey key{};
        key.shader = shader.get();
        CVertexKernel::CProgram* program;
        if (!Succeeded(CVertexKernel::CProgram::Create(target, key, program)))
            return {};
        // The holder keeps the program until the return statement has copied its code into the
        // vector.
        const shader_run::CProgramPtr<CVertexKernel::CProgram> holder(program);
        const uint8_t* code = program->GetKernelBinary().GetLinearBuffer();
        // A null buffer gives an empty range, which counts as no kernel.
        return {code, code ? code + program->GetKernelBinary().GetSize() : code};
    };
    const std::vector<uint8_t> whole = compile();
    ASSERT_FALSE(whole.empty());
    // A failed allocation may cost the kernel or be overcome, but code that comes out has to equal
    // the whole kernel byte for byte.
    WithEachAllocationFailing(
        [&] { EXPECT_THAT(compile(), testing::AnyOf(testing::IsEmpty(), whole)); });
}

} // namespace
} // namespace Dovr3D
