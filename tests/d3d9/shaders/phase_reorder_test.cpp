/*
 * Runs the pass that reorders a pixel shader so that texture samples gather into fewer phases, and
 * checks that the result still computes the same colour. Programs are compared by a symbolic
 * reading that ignores register numbers and order, as both may change.
 */
#include "d3d9/shaders/pixel/phase_reorder.h"

#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <string>

#include "support/shader_text/assemble.h"

namespace D3d {
namespace {

constexpr const char* kHead = "ps_2_0 \n dcl t0 \n dcl_2d s0 \n";

// What a program without partial writes does, whatever its order and its registers.
struct SMeaning {
    std::string colour;
    int phases = 0;
};

SMeaning Read(std::span<const uint32_t> tokens) {
    SMeaning meaning;
    // Each temporary holds the text of the expression last written to it, so renamed registers
    // give equal texts: after mov r1, c0 the entry of r1 is "1(2:0,)", the opcode and then file
    // and number of the source.
    std::map<uint32_t, std::string> temporaries;
    bool wasSampling = false;
    CTokenReader reader(tokens);
    for (SInstruction instruction; reader.Read(instruction);) {
        if (instruction.opcode == D3DSIO_DCL)
            continue;
        const bool samples = instruction.opcode == D3DSIO_TEX;
        // A phase is counted where a sample follows something else; a run of samples is one phase.
        meaning.phases += samples && !wasSampling;
        wasSampling = samples;
        std::string value = std::to_string(instruction.opcode) + "(";
        for (const SParameter& source : instruction.GetSources()) {
            value += source.file == D3DSPR_TEMP
                         ? temporaries[source.number]
                         : std::to_string(source.file) + ":" + std::to_string(source.number);
            value += ",";
        }
        const SParameter& result = instruction.destination;
        (result.file == D3DSPR_TEMP ? temporaries[result.number] : meaning.colour) = value + ")";
    }
    return meaning;
}

std::optional<SMeaning> Reorder(const std::vector<uint32_t>& tokens) {
    STokenUsage usage;
    usage.dimensions[0] = Dovr3D::EResourceDimension::Texture2D;
    CTokenWriter writer(tokens[0]);
    if (!PSPHASEREORDER(usage).ReorderPhases(tokens, writer))
        return std::nullopt;
    return Read(writer.Finish());
}

std::vector<uint32_t> Repeat(std::string start, const char* step, int count) {
    for (int i = 0; i < count; ++i)
        start += step;
    return shader_text::Assemble(kHead + start + "mov oC0, r1");
}

TEST(PhaseReorder, SamplesThatOnlyShareARegisterShareAPhase) {
    // Each coordinate comes from t0 and c1 and none from an earlier sample, so all six samples can
    // go ahead of the mad chain once r0 is no longer shared.
    const auto tokens =
        Repeat("mov r1, c0 \n", "add r0, t0, c1 \n texld r0, r0, s0 \n mad r1, r1, c2, r0 \n", 6);
    ASSERT_EQ(Read(tokens).phases, 6);
    const std::optional<SMeaning> reordered = Reorder(tokens);
    ASSERT_TRUE(reordered);
    EXPECT_EQ(reordered->phases, 1);
    EXPECT_EQ(reordered->colour, Read(tokens).colour);
}

TEST(PhaseReorder, AChainOfSamplesFitsUpToFourLinks) {
    const char* link = "mul r1, r1, c0 \n texld r1, r1, s0 \n";
    const auto four = Repeat("texld r1, t0, s0 \n", link, 3);
    const std::optional<SMeaning> reordered = Reorder(four);
    ASSERT_TRUE(reordered);
    EXPECT_EQ(reordered->phases, 4);
    EXPECT_EQ(reordered->colour, Read(four).colour);

    // Each coordinate needs the sample before it, so phases can't merge: one start and three links
    // make four, and a fourth link makes five, which the pass declines.
    EXPECT_FALSE(Reorder(Repeat("texld r1, t0, s0 \n", link, 4)));
}

} // namespace
} // namespace D3d
