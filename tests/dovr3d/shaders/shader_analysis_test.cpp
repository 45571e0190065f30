/*
 * Checks the facts common to shaders that AnalyzeInstruction collects in the shader data, with
 * pixel shaders as the example. The first test feeds instructions straight to the analysis and
 * compares flags and nesting. The second runs a whole program through Revalidate and compares the
 * bit masks that sort samplers by texture shape and opcode.
 */
#include <string>

#include <gtest/gtest.h>

#include "dovr3d/shaders/pixel_shader.h"
#include "support/il_text/shader.h"

namespace {

using namespace Dovr3D;
using il_text::CShaderPtr;
using il_text::MakeShader;

// Most of the facts are lasting flags, but the nesting counters follow the current position.
// Nested therefore means that a block is still open after the last instruction. Names come out in
// the order of the table.
std::string ListFacts(const SShaderData& data) {
    const struct {
        const char* name;
        bool isTrue;
    } facts[] = {
        {"flow", data.hasFlowControl},
        {"predicated", data.hasPredicatedInstructions},
        {"calls", data.callsFunctions},
        {"in-label", data.isInsideLabel},
        {"nested", data.ifNesting != 0 || data.loopNesting != 0},
        {"loads-raw", data.loadsRawMemory},
        {"r[x]", data.indexesTemporaries},
        {"r[n]", data.usesTemporaryArrays},
        {"t[x]", data.indexesResources},
        {"s[x]", data.indexesSamplers},
        {"cb[x]", data.indexesConstantBuffers},
    };
    std::string text;
    for (const auto& [name, isTrue] : facts)
        text += isTrue ? (text.empty() ? "" : " ") + std::string(name) : "";
    return text;
}

// Closed blocks bring the nesting back to zero, and the ret after a label ends the subroutine. A
// constant index as in r1[2] marks an array and a relative one marks indexing, also within the
// index of another operand. For constant buffers only the braces count, since they pick the
// buffer; an index in square brackets stays within it.
TEST(ShaderAnalysis, NotesWhatInstructionsDo) {
    const struct {
        const char* text;
        const char* facts;
    } cases[] = {
        {"mov r0, r1\nret", ""},
        {"(p0) mov r0, r1", "predicated"},
        {"if_nz r0.x\nswitch r0.x\nendswitch\nelse\nendif", "flow"},
        {"loop\nrep r0.x, 0, 1, 1\nendrep\nendloop", "flow"},
        {"if_nz r0.x", "flow nested"},
        {"do", "flow nested"},
        {"call l1\nlabel l1\nret", "flow calls"},
        {"label l1", "flow in-label"},
        {"ld_raw r0, r1, u0", "loads-raw"},
        {"mov r0, r1[r2.x]", "r[x]"},
        {"mov r0[r2.x], r1", "r[x]"},
        {"mov r0, r1[2]", "r[n]"},
        {"mov r0[2], r1", "r[n]"},
        {"mov r0, v1[r1[2].x]", "r[n]"},
        {"mov r0, cb0[r1.x + 2]", ""},
        {"mov r0, cb0[2]{r1.x}", "cb[x]"},
        {"sample(2d) r0, r0, t0[r1.x], s0", "t[x]"},
        {"sample r0, r0, t0, s0[r1.x]", "s[x]"},
    };
    for (const auto& [text, facts] : cases) {
        const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("");
        // The shader has no declarations, so the facts come from the instructions alone.
        for (const CShaderInstruction& instruction : il_text::ParseProgram(text).instructions)
            shader->AnalyzeInstruction(instruction);
        EXPECT_EQ(ListFacts(shader->GetData()), facts) << text;
    }
}

// Bit n stands for sampler n. The declared shape decides, except that s3 follows the cubearray
// written on its instruction and not the 2d of t0. The buffer sampled with s2 is neither flat nor
// cube, but s2 is still a plain sampler. Both the bias with s0 and the explicit level with s3
// count as lod.
TEST(ShaderAnalysis, SortsSamplersByWhatTheySample) {
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>(R"(
        dcl r0
        dcl s0-s4
        dcl t0, 2d
        dcl t1, cube
        dcl t2, buffer
        sample_b r0, r0, t0, s0
        sample_c r0, r0, t1, s1, r0.x
        sample r0, r0, t2, s2
        sample_l(cubearray) r0, r0, t0[r0.x], s3
        gather4_po_c r0, r0, r0, t0, s4, r0.x)");
    ASSERT_EQ(shader->Revalidate(), kSuccess);
    // The reference stays valid over the later call, so the last check sees any change to the
    // masks.
    const SShaderData& data = shader->GetData();
    EXPECT_EQ(data.flatSamplers, 0b10001);
    EXPECT_EQ(data.cubeSamplers, 0b01010);
    EXPECT_EQ(data.comparingSamplers, 0b10010);
    EXPECT_EQ(data.plainSamplers, 0b01101);
    EXPECT_EQ(data.lodSamplers, 0b01001);

    // There are 16 of them.
    shader->AnalyzeInstruction(il_text::ParseInstruction("sample r0, r0, t0, s16"));
    EXPECT_EQ(data.plainSamplers, 0b01101);
}

} // namespace
