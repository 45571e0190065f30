/*
 * Runs small vertex shaders written as text and checks what comes back for each vertex: header,
 * position, clip and cull distances, and output registers. Each test builds a CVertexKernel from
 * the shader text and a setup, then calls Run for one vertex or RunPair for two with separate
 * inputs keyed by register number. Every test repeats for each entry of kGenerations, which
 * reaches the kernel through the fixture's Setup.
 */
#include <gmock/gmock.h>

#include <string>

#include "services/adapter_flag.h"
#include "support/shader_run/vertex_kernel.h"

namespace shader_run {
namespace {

using std::to_string;

class VertexDecomposer : public testing::TestWithParam<uint32_t> {
protected:
    SSetup Setup(std::vector<EAdapterFlag> flags = {}) const { return {GetParam(), flags}; }
};
INSTANTIATE_TEST_SUITE_P(Generations, VertexDecomposer, testing::ValuesIn(kGenerations));

TEST_P(VertexDecomposer, WritesBothVerticesWithTheirOutputsInOrder) {
    // The expectations are the same with and without the flag, so keeping the thread header must
    // not shift or change any result.
    for (const SSetup& setup : {Setup(), Setup({EAdapterFlag::KeepThreadHeader})}) {
        CVertexKernel kernel(R"(
            dcl v1, position0
            dcl v4, texcoord0
            dcl c3
            dcl o0, texcoord0
            dcl o2, position0
            dcl o5, color0
            add o2, v1, c3
            mov o0.xy, v4.wzyx)",
            setup);
        // Has to be set before RunPair, which reads it. The second vertex then gets -1 + 10 = 9 in
        // x and -4 + 10 = 6 in w.
        kernel.constants[3] = Floats(10);
        auto vertices = kernel.RunPair({{1, Floats(1, 2, 3, 4)}, {4, Floats(5, 6, 7, 8)}},
            {{1, Floats(-1, -2, -3, -4)}, {4, Floats(9)}});

        EXPECT_EQ(vertices[0].header, Ints(0));
        EXPECT_EQ(vertices[0].position, Floats(11, 12, 13, 14));
        EXPECT_EQ(vertices[1].position, Floats(9, 8, 7, 6));
        // What the shader leaves alone is (0, 0, 0, 1).
        EXPECT_EQ(vertices[0].outputs, (CRegisters{{0, Floats(8, 7, 0, 1)},
                                           {2, Floats(11, 12, 13, 14)}, {5, Floats(0, 0, 0, 1)}}));
        EXPECT_EQ(vertices[1].outputs[0], Floats(9, 9, 0, 1));
    }
}

TEST_P(VertexDecomposer, WritesHeaderAndPositionOfAShaderWithoutOutputs) {
    CVertexKernel kernel("dcl r0 \n mov r0, 1.0", Setup());
    EXPECT_EQ(kernel.Run(), SVertex{});
}

TEST_P(VertexDecomposer, TakesPointSizeAndTheLastWholePosition) {
    CVertexKernel kernel(R"(
        dcl o0, position0
        dcl o1, position1
        dcl o2.xyz, position2
        dcl o3.y, psize0
        mov o0, 1.0
        mov o1, 2.0
        mov o2.xyz, 3.0
        mov o3.y, 7.5)",
        Setup());
    // The position comes from o1: it is declared after o0, while the later o2 lacks w and does not
    // count. Point size ends up in the header's w although the shader writes it to o3.y.
    const SVertex vertex = kernel.Run();
    EXPECT_EQ(vertex.position, Floats(2));
    EXPECT_EQ(vertex.header, Floats(0, 0, 0, 7.5f));
}

TEST_P(VertexDecomposer, PacksTheFirstEightDistances) {
    CVertexKernel kernel(R"(
        dcl v0, position0
        dcl o0.yw, clip0
        dcl o1, cull0
        dcl o2.xyz, clip1
        mov o0.yw, v0
        add o1, v0, 10.0
        add o2.xyz, v0, 20.0)",
        Setup());
    // Only written components take a slot, in register order with clip and cull mixed: two from
    // o0, four from o1, then o2. That makes nine, so o2.z, which would be 23, is dropped.
    EXPECT_THAT(kernel.Run({{0, Floats(1, 2, 3, 4)}}).distances,
        testing::ElementsAre(Floats(2, 4, 11, 12), Floats(13, 14, 21, 22)));
}

TEST_P(VertexDecomposer, NeedsSeveralMessagesForALongVertex) {
    for (const uint32_t count : {10u, 11u, 17u, 30u}) {
        std::string text = "dcl v0, position0 \n dcl o0.x, clip0 \n";
        for (uint32_t reg = 1; reg < count; ++reg)
            text += "dcl o" + to_string(reg) + ", texcoord0 \n";
        // Each output gets its own number added, so swapped or repeated registers show up: o3 is
        // 3.5 in the first vertex and 103 in the second. These sums are exact in a float, which
        // allows comparing for equality.
        for (uint32_t reg = 1; reg < count; ++reg)
            text += "add o" + to_string(reg) + ", v0, " + to_string(reg) + ".0 \n";
        auto vertices =
            CVertexKernel(text, Setup()).RunPair({{0, Floats(0.5f)}}, {{0, Floats(100)}});
        for (uint32_t reg = 1; reg < count; ++reg) {
            EXPECT_EQ(vertices[0].outputs[reg], Floats(0.5f + float(reg)))
                << reg << " of " << count;
            EXPECT_EQ(vertices[1].outputs[reg], Floats(100 + float(reg))) << reg << " of " << count;
        }
    }
}

TEST_P(VertexDecomposer, LetsAnIndexPickInputsAndOutputsBehindGaps) {
    // Both o3 and o4 are cleared before the indexed write, so the one the index passes over reads
    // 0 and not the default (0, 0, 0, 1).
    CVertexKernel kernel(R"(
        dcl v0, blendindices0
        dcl v5-v7, texcoord0
        dcl o0, position0
        dcl o3-o4, texcoord0
        dcl r0
        mov r0, v0
        mov o0, v5[r0.x]
        mov o3, 0.0
        mov o4, 0.0
        mov o3[r0.y], v6)",
        Setup());
    const CRegisters picked = {{5, Floats(5)}, {6, Floats(6)}, {7, Floats(7)}};
    CRegisters first = picked, second = picked;
    first[0] = Ints(2, 0, 0, 0);
    second[0] = Ints(0, 1, 0, 0);
    // The two vertices carry different indices in one run. The first reads v5[2], which is v7, and
    // writes o3[0]; the second reads v5 itself and writes o3[1], which is o4.
    auto vertices = kernel.RunPair(first, second);
    EXPECT_EQ(vertices[0].outputs, (CRegisters{{0, Floats(7)}, {3, Floats(6)}, {4, Floats(0)}}));
    EXPECT_EQ(vertices[1].outputs, (CRegisters{{0, Floats(5)}, {3, Floats(0)}, {4, Floats(6)}}));
    EXPECT_EQ(vertices[1].position, Floats(5));
}

} // namespace
} // namespace shader_run
