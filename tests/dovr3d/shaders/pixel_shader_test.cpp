/*
 * Checks the facts that a pixel shader gathers from its declarations and instructions, and those
 * it settles in Finalize. Input facts and depth are noted when a register is declared, while
 * shadow samples, texel offsets, discards and memory writes are noted instruction by instruction.
 * Render targets, attribute numbers, saturated outputs and the early depth mode are read after
 * Finalize. A finalized shader refuses the ordinary Clone.
 */
#include "dovr3d/shaders/pixel_shader.h"

#include <string>

#include <gtest/gtest.h>

#include "support/il_text/shader.h"

namespace {

using namespace Dovr3D;
using il_text::CShaderPtr;
using il_text::MakeShader;

// Joins the names of the true facts with single spaces, in the order of the table. Expected
// strings must keep that order, and an empty string means that no fact holds.
std::string ListInputFacts(const SPixelShaderInfo& info) {
    const struct {
        const char* name;
        bool isTrue;
    } facts[] = {
        {"position", info.readsPosition},
        {"sample-index", info.readsSampleIndex},
        {"colors", info.hasDefaultColors},
        {"fog", info.hasDefaultFog},
        {"texture-coordinates", info.hasDefaultTextureCoordinates},
        {"per-sample", info.isPerSample},
        {"centroid", info.hasCentroidInputs},
        {"flat-centroid", info.hasNoPerspectiveCentroidInputs},
    };
    std::string text;
    for (const auto& [name, isTrue] : facts)
        text += isTrue ? (text.empty() ? "" : " ") + std::string(name) : "";
    return text;
}

// The default interpolation matters only for the usages that have a fact of their own. The
// specular register carries colors in xyz and fog in w, so a full mask reports both and a part of
// it only one. A sample interpolation mode or the sample index makes the shader run per sample.
TEST(PixelShader, NotesItsInputs) {
    const struct {
        const char* declaration;
        const char* facts;
        bool isDeclared = true;
    } cases[] = {
        {"dcl v0, position, constant", "position"},
        {"dcl v0, color, default", "colors"},
        {"dcl v0, color, linear", ""},
        {"dcl v0, specular, default", "colors fog"},
        {"dcl v0.xyz, specular, default", "colors"},
        {"dcl v0.w, specular, default", "fog"},
        {"dcl v0.x, fog, default", "fog"},
        {"dcl v0, texcoord3, default", "texture-coordinates"},
        {"dcl v0, texcoord3, centroid", "centroid"},
        {"dcl v0, texcoord3, noperspective_centroid", "flat-centroid"},
        {"dcl v0, texcoord3, noperspective_sample", "per-sample"},
        {"dcl v0.x, sampleindex, constant", "sample-index per-sample"},
        // Usages of other stages.
        {"dcl v0, threadid, default", "", false},
        {"dcl v0, vertexid, centroid", "centroid", false},
    };
    // Facts and registers are checked apart: the row with vertexid sets the centroid fact although
    // its register is not declared.
    for (const auto& [declaration, facts, isDeclared] : cases) {
        const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>(declaration);
        EXPECT_EQ(ListInputFacts(shader->GetInfo()), facts) << declaration;
        EXPECT_EQ(shader->GetData().inputs.IsDeclared(0), isDeclared) << declaration;
    }

    // Without more words an input has the default interpolation.
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("");
    shader->DeclareInput(2, EShaderUsage::TextureCoordinate, 0x3);
    EXPECT_TRUE(shader->GetInfo().hasDefaultTextureCoordinates);
    EXPECT_EQ(shader->GetData().inputs.GetRecord(2).interpolation, EInterpolationMode::Default);
}

// The targets are packed in register order. The depth output and color9 take no place in the
// table, so o4 becomes entry 1 right after o0.
TEST(PixelShader, FindsItsRenderTargets) {
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>(R"(
        dcl o0, color3
        dcl o1.x, depth
        dcl o2, color9
        dcl o4.xy, color0
        dcl o4.zw, color1)");
    ASSERT_EQ(shader->Finalize(), kSuccess);
    const SPixelShaderInfo& info = shader->GetInfo();
    EXPECT_TRUE(info.writesDepth);
    ASSERT_EQ(info.renderTargetCount, 2u);
    EXPECT_EQ(info.renderTargets[0].target, 3u);
    EXPECT_EQ(info.renderTargets[0].reg, 0u);
    // The last component decides.
    EXPECT_EQ(info.renderTargets[1].target, 1u);
    EXPECT_EQ(info.renderTargets[1].reg, 4u);
}

// Declaring a conservative depth output makes the shader read z of the position. An existing
// position input is widened by z, from mask 0x3 to 0x7, and a full one stays as it is. Without
// one, a new input with mask 0x4 is added behind the highest declared register; with only v1
// declared that is v2, although v0 is free.
TEST(PixelShader, ConservativeDepthNeedsTheDepthOfThePixel) {
    const struct {
        const char* inputs;
        uint32_t reg;
        uint32_t mask;
    } cases[] = {
        {"", 0, 0x4},
        {"dcl v0, color\ndcl v1, texcoord", 2, 0x4},
        // The place behind the last input may be taken.
        {"dcl v1, color", 2, 0x4},
        {"dcl v3.xy, position", 3, 0x7},
        {"dcl v3.xyzw, position", 3, 0xF},
    };
    for (const auto& [inputs, reg, mask] : cases) {
        const CShaderPtr<CPixelShader> shader =
            MakeShader<CPixelShader>(std::string(inputs) + "\ndcl o1.x, depthle");
        EXPECT_EQ(shader->GetInfo().depthComparison, EComparison::LessEqual);
        EXPECT_TRUE(shader->GetInfo().writesDepth);
        EXPECT_TRUE(shader->GetInfo().readsPosition);
        const SShaderInputDeclType& record = shader->GetData().inputs.GetRecord(reg);
        EXPECT_EQ(record.componentMask, mask) << inputs;
        // Index 2 is the z component, which must be the position whether the register was added or
        // widened.
        EXPECT_EQ(record.usages[2], EShaderUsage::Position) << inputs;
    }
}

// Bits in the constant mask stand for attributes in the order they are counted and not for
// registers. In the first row v2 is the second attribute and gets bit 1. The sample index takes no
// number, so in the second row v1 becomes attribute 0.
TEST(PixelShader, CountsItsAttributes) {
    const struct {
        const char* inputs;
        uint32_t count;
        uint32_t constantOnes;
    } cases[] = {
        {"dcl v0, color, linear\ndcl v2, texcoord, constant", 2, 0b10},
        {"dcl v0.x, sampleindex\ndcl v1, texcoord, constant", 1, 0b1},
        {"dcl v0.x, face, constant\ndcl v1, texcoord", 1, 0b1},
        {"dcl v0.x, primitiveid, constant\ndcl v1.x, face, constant", 2, 0b11},
    };
    for (const auto& [inputs, count, constantOnes] : cases) {
        const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>(inputs);
        ASSERT_EQ(shader->Finalize(), kSuccess);
        EXPECT_EQ(shader->GetInfo().attributeCount, count) << inputs;
        EXPECT_EQ(shader->GetInfo().constantAttributes, constantOnes) << inputs;
    }
}

// Passes the instructions to the analysis without appending them to the program. Calls on the same
// shader add up.
void Analyze(CPixelShader& shader, std::string_view text) {
    for (const CShaderInstruction& instruction : il_text::ParseProgram(text).instructions)
        shader.AnalyzeInstruction(instruction);
}

// The first shadow sample of a flat texture, here from t1 with s1, fixes the opcode and the
// sampler. The cube t4 before it does not count. Later samples join only if both agree: t2 fails
// once by opcode and once by sampler, and t3 matches. Resource 128 is out of range and must not
// raise the highest number.
TEST(PixelShader, FollowsTheFirstShadowSample) {
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>(R"(
        dcl t0-t3, 2d
        dcl t4, cube)");
    Analyze(*shader, R"(
        sample_c r0, r0, t4, s1, r0.x
        sample_c_p r0, r0, t1, s1, r0.x
        sample_c r0, r0, t2, s1, r0.x
        sample_c_p r0, r0, t2, s0, r0.x
        sample_c_p r0, r0, t3, s1, r0.x
        sample_c_p r0, r0, t128, s1, r0.x)");
    const SPixelShaderInfo& info = shader->GetInfo();
    EXPECT_EQ(info.shadowOpcode, EShaderOpcode::SampleCompareProjected);
    EXPECT_EQ(info.shadowSampler, 1u);
    for (uint32_t resource = 0; resource < 5; ++resource)
        EXPECT_EQ(info.isShadowResource[resource], resource == 1 || resource == 3) << resource;
    EXPECT_EQ(info.highestShadowResource, 3u);
}

// Immediate offsets and the _po forms count alike, while a gather4 without an offset does not.
// That makes two for t5 and three for t2, with t128 left out.
TEST(PixelShader, CountsSamplesWithTexelOffsets) {
    const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("");
    uint32_t resource;
    Analyze(*shader, R"(
        gather4 r0, r0+(1, 0, 0), t5, s0
        gather4 r0, r0+(0, -1, 0), t5, s0
        gather4 r0, r0, t5, s0
        gather4_po r0, r0, r0, t2, s0
        gather4_po r0, r0, r0, t2, s0
        gather4_po_c r0, r0, r0, t2, s0, r0
        gather4_po r0, r0, r0, t128, s0)");
    EXPECT_TRUE(shader->GetMostOffsetSampledResource(resource));
    EXPECT_EQ(resource, 2u);
    // Of equals the first.
    Analyze(*shader, "gather4 r0, r0+(0, -1, 0), t5, s0");
    // Now both have three. The lower number wins, although t5 was sampled first.
    EXPECT_TRUE(shader->GetMostOffsetSampledResource(resource));
    EXPECT_EQ(resource, 2u);

    const CShaderPtr<CPixelShader> other = MakeShader<CPixelShader>("");
    // Two samples with offsets are too few to name a resource, even if no other competes.
    Analyze(*other, "gather4_po r0, r0, r0, t2, s0\ngather4_po r0, r0, r0, t2, s0");
    EXPECT_FALSE(other->GetMostOffsetSampledResource(resource));
}

// An output counts as saturated only if all of its components are surely written that way. A
// partial write, a later plain mov to a single component, or a write under an if is enough to lose
// it.
TEST(PixelShader, KnowsOutputsThatASaturatingMoveWrites) {
    const struct {
        const char* text;
        bool isSaturated;
    } cases[] = {
        {"mov_sat o0, r0", true},
        {"mov_sat o0.xyz, r0", false},
        {"mov o0, r0", false},
        {"mov_sat o0, r0\nmov o0.x, r0", false},
        {"if_nz r0.x\nmov_sat o0, r0\nendif", false},
    };
    for (const auto& [text, isSaturated] : cases) {
        const CShaderPtr<CPixelShader> shader =
            MakeShader<CPixelShader>(std::string("dcl r0\ndcl o0, color\n") + text);
        // The moves are part of the program here, and the result is read after the shader has
        // passed both steps.
        ASSERT_EQ(shader->Revalidate(), kSuccess);
        ASSERT_EQ(shader->Finalize(), kSuccess);
        EXPECT_EQ(shader->GetInfo().isOutputSaturated[0], isSaturated) << text;
    }
}

// Atomic operations and counters count as memory writes just as stores do, and counters are noted
// separately too. Every row declares u0, so the load in the last one shows that a declaration
// alone does not set writesMemory.
TEST(PixelShader, NotesDiscardsAndMemoryWrites) {
    const struct {
        const char* instruction;
        bool usesDiscard;
        bool writesMemory;
        bool usesCounters;
    } cases[] = {
        {"texkill_lt r0, 0.0", true, false, false},
        {"discard_nz r0.x", true, false, false},
        {"store_typed u0, r0, r0", false, true, false},
        {"fetch_umin r0, u0, r0, r0", false, true, false},
        {"counter_inc r0, u0", false, true, true},
        {"ld_raw r0, r0, t0", false, false, false},
    };
    for (const auto& [instruction, usesDiscard, writesMemory, usesCounters] : cases) {
        const CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("dcl u0, buffer, raw");
        Analyze(*shader, instruction);
        EXPECT_EQ(shader->GetInfo().usesDiscard, usesDiscard) << instruction;
        EXPECT_EQ(shader->GetInfo().writesMemory, writesMemory) << instruction;
        EXPECT_EQ(shader->GetInfo().usesCounters, usesCounters) << instruction;
    }
}

TEST(PixelShader, AlwaysRunsWhenItMayWriteMemory) {
    CShaderPtr<CPixelShader> shader = MakeShader<CPixelShader>("dcl u0, buffer, raw");
    ASSERT_EQ(shader->Finalize(), kSuccess);
    // No instruction writes here; the declared u0 is enough for Finalize to choose this mode.
    EXPECT_EQ(shader->GetInfo().earlyDepthMode, EEarlyDepthMode::AlwaysExecutes);
    // A copy for another purpose is still possible.
    EXPECT_EQ(shader->Clone(), nullptr);
    // The wrapper takes over the new reference and gives it back at the end of the statement.
    EXPECT_NE(CShaderPtr<CPixelShader>(shader->CloneUnchecked()), nullptr);
}

} // namespace
