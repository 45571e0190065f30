// Random geometry shaders with arrays, predicates, switches, loops and subroutines that stay emit
// the same on every generation, as written and behind the shader compiler's passes.
#include <gtest/gtest.h>

#include <sstream>

#include "support/il_text/random_statements.h"
#include "support/seeds.h"
#include "support/shader_run/geometry_kernel.h"

namespace shader_run {
namespace {

using namespace Dovr3D;

// r7.x is scratch for an index, a condition or a loop's exit, and each pattern sets it right
// before reading it. The mask 3 keeps an index inside r10[4]. In the switch it leaves 0 and 3 to
// default, and case 1 runs on into case 2.
constexpr const char* kStatements[] = {
    "mov D, S",
    "iadd D, S, -S",
    "xor D, S, S",
    "imax D, S, S",
    "movc_z D, S, S, S",
    "iadd D, S, v0{0}",
    "isetp_lt p0, S, S",
    "(p0.x) iadd D, S, S",
    "(!p0.y) mov D, S",
    "and r7.x, X, 3\nmov r10[r7.x].xz, S",
    "and r7.x, X, 3\niadd D, r10[r7.x], r10[1].zzxy",
    "mov o0, S\nemit",
    "mov o0.xz, S\nemit\ncut",
    "and r7.x, X, 2\nif_nz r7.x\nBendif",
    "iifc_gt X, X\nBelse\nBendif",
    "rep L.x, 0, 3, 1\nBand r7.x, X, 1\nbreakp_z r7.x\nBendrep",
    "rep L.x, 0, 2, 1\nand r7.x, X, 4\ncontinuec_z r7.x\nBendrep",
    "and r7.x, X, 3\nswitch r7.x\ncase 1\nBcase 2\nBbreak\ndefault\nBbreak\nendswitch",
    "call lF",
    "and r7.x, X, 12\nretc_z r7.x",
};

std::string WriteShader(uint32_t seed) {
    constexpr uint32_t kFunctions = 3;
    il_text::CRandomStatements statements(
        kStatements, {.deepest = 2, .firstCounter = 20, .functions = kFunctions}, seed);
    // o0 starts at 0 because one statement writes only its x and z. p0 is set from the input: (1,
    // 6, 3, 12) makes p0.x true and (4, 1, 7, 2) makes it false, so the two primitives of the test
    // part ways at predicated statements.
    std::string text = R"(
        dcl v0, position0
        dcl o0, position0
        dcl r0-r7
        dcl r10[4]
        dcl r20-r30
        mov o0, 0
        isetp_lt p0, v0{0}, 2
    )";
    for (int i = 0; i < 6; ++i)
        text += "iadd r" + std::to_string(i) + ", v0{0}.yzwx, " + std::to_string(i) + "\n";
    for (const char* element : {"0], r0", "1], r1", "2], r2", "3], r3"})
        text += std::string("mov r10[") + element + "\n";
    // The two emits at the end bring r1 and r2 out even if no statement did, and the ret keeps
    // main from running on into l1.
    text += statements.WriteBlock(10) + "mov o0, r1\nemit\nmov o0, r2\nemit\nret\n";
    for (uint32_t function = 1; function <= kFunctions; ++function) {
        // Tells the writer whose block comes next, so it has to precede WriteBlock.
        statements.BeginFunction(function);
        text += "label l" + std::to_string(function) + "\n" + statements.WriteBlock(4) + "ret\n";
    }
    return text;
}

// A line for each vertex.
std::string Describe(const std::vector<CGeometryKernel::CEmitted>& primitives) {
    std::ostringstream text;
    for (const CGeometryKernel::CEmitted& emitted : primitives) {
        for (const SEmittedVertex& vertex : emitted) {
            for (const uint32_t bits : vertex.outputs.at(0).bits)
                text << int32_t(bits) << ' ';
            text << (vertex.endsStrip ? "|\n" : "\n");
        }
        // Closes each primitive, even one without vertices, so a vertex that went to the other
        // primitive changes the text.
        text << "-\n";
    }
    return text.str();
}

TEST(GeometryRandomShaders, EmitTheSameEverywhere) {
    constexpr SGeometryShaderInfo kInfo = {
        .inputPrimitive = 0, .outputTopology = 4, .maxOutputVertexCount = 40};
    for (const uint32_t seed : GetSeeds(25)) {
        const std::string text = WriteShader(seed);
        std::string expected;
        for (const uint32_t generation : kGenerations) {
            for (const SShaderCompileOptions& options : {kAsWritten, SShaderCompileOptions{}}) {
                // A lambda, since the commas between braces would split the argument of the macro
                // below.
                const auto run = [&] {
                    CGeometryKernel kernel(
                        text, kInfo, {.generation = generation, .options = options});
                    return Describe(
                        kernel.RunPair({{{0, Ints(1, 6, 3, 12)}}}, {{{0, Ints(4, 1, 7, 2)}}}));
                };
                std::string emitted;
                ASSERT_NO_THROW(emitted = run())
                    << "seed " << seed << ", generation " << generation << '\n'
                    << text;
                // True for a seed's first run only, as Describe writes at least a dash for each
                // primitive. That run, on the first generation and as written, is the measure for
                // the others.
                if (expected.empty())
                    expected = emitted;
                ASSERT_EQ(emitted, expected)
                    << "seed " << seed << ", generation " << generation << '\n'
                    << text;
            }
        }
    }
}

} // namespace
} // namespace shader_run
