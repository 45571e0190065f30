// What the pointers of a draw point to.
#include "dovr3d/runtime/resources/buffer_views.h"
#include "dovr3d/runtime/state/streams/compute_payload.h"
#include "dovr3d/runtime/state/streams/vorn6_state_stream.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using testing::Each;
using testing::ElementsAre;
using V6HDL::ESurfaceType;
using V6HDL::SurfaceState;

class StateStream : public PipelineTest {
protected:
    // The surface holds the width minus one, in bits 6 to 18 of word 2 on generation 6 and in the
    // low 14 bits on the others. A width of 16 is stored as 15.
    uint32_t GetWidth(const SurfaceState& surface) const {
        return 1 + (IsVorn6() ? surface.words[2] >> 6 & 0x1FFF : surface.words[2] & 0x3FFF);
    }
    // Each staged surface starts with the same header word, so counting that word counts the
    // surfaces.
    ptrdiff_t CountStagedSurfaces(const Words& words) const {
        return std::ranges::count(words, V6HDL::StagedSurface::kHeader);
    }
};
ON_EACH_CONTEXT_GENERATION(StateStream);

TEST_P(StateStream, SamplersStandAtTheirSlotsAndOnlyBordersHaveColours) {
    state->SetPixelShader(MakePixelShader("dcl s3" + std::string(kPixelShader)));
    state->SetSamplerState(
        MakeSampler({.addressW = EAddressMode::Border, .borderColor = {1, 0, 0.2f, 1}}),
        EStage::Pixel, 3);
    Emit();
    // A sampler takes four words, so these 64 bytes hold s0 to s3. Words 4 to 11 belong to s1 and
    // s2, which the shader does not declare, and s3 starts at word 12.
    const Words samplers = ReadHeap(EStatePool::Dynamic, GetSamplerOffset(EStage::Pixel), 64);
    EXPECT_NE(samplers[0], 0u);
    EXPECT_EQ(samplers[2], 0u);
    EXPECT_THAT(Words(samplers.begin() + 4, samplers.begin() + 12), Each(0u));
    // Word 14 is the third word of s3 and holds the place of its border colour, which is 0 for s0.
    // Red takes the lowest byte: 0.2 * 255 = 51 = 0x33 stands in the byte for blue.
    EXPECT_EQ(ReadHeap(EStatePool::Dynamic, samplers[14], 4)[0], 0xFF3300FFu);
}

TEST_P(StateStream, FogComesBeforeTheShadersConstants) {
    state->SetPixelShader(MakePixelShader("dcl c3\ndcl o0, color0\nmov o0, c3\nend"));
    const SFloat4 value{5, 6, 7, 8};
    state->SetPixelShaderConstantF(3, &value);
    state->SetFogEnable(true);
    state->SetFogTableMode(EFogTableMode::Exponential);
    state->SetOtherInterpolation(EInterpolationMode::Linear);
    state->SetFogColor({1, 0.5f, 0, 1});
    state->SetFogRange(2, 3);
    state->SetFogDensity(0.6931471f);
    Emit();
    std::vector<float> pushed;
    for (const uint32_t word : ReadPushConstants(EStage::Pixel))
        pushed.push_back(std::bit_cast<float>(word));
    // Fog takes the first twelve words: the colour, the range with two values for the density, and
    // four zeros. The density set here is ln 2, and 0.8325546 is its square root. Register c3
    // follows directly, since c0 to c2 are not declared and take no space.
    EXPECT_THAT(pushed,
        ElementsAre(1, 0.5f, 0, 1, 2, 3, 1, testing::FloatEq(0.8325546f), 0, 0, 0, 0, 5, 6, 7, 8));
}

TEST_P(StateStream, ASurfaceIsWrittenOnceInABatch) {
    CSurfaceState* other = MakeView(ResourceUsage::kShaderRead, EFormat::L8Unorm, 16);
    // Returns how many surfaces this draw staged, not how many it uses.
    const auto draw = [&](CSurfaceState* view) {
        state->SetStageTexture(view, EStage::Pixel, 0);
        return CountStagedSurfaces(Emit());
    };
    EXPECT_EQ(draw(texture), 3) << "with the target and the null surface";
    EXPECT_EQ(draw(other), 1);
    EXPECT_EQ(GetWidth(*ReadTable(EStage::Pixel, 2)[0]), 16u);
    // Both views, and the null surface for the draw after this, were staged earlier in the same
    // batch, so the table can point to them again.
    EXPECT_EQ(draw(texture), 0);
    EXPECT_EQ(draw(nullptr), 0);
    EXPECT_EQ(ReadTable(EStage::Pixel, 2)[0]->Get(SurfaceState::kType), ESurfaceType::None);
    // The next batch cannot use what the last one staged, so the texture, the target and the null
    // surface are all written again.
    Flush();
    EXPECT_EQ(draw(texture), 3);
}

TEST_P(StateStream, WhatAValidationStagedWaitsForTheNextEmission) {
    ASSERT_EQ(Validate(), kSuccess);
    // Marks all state as changed between the validation and the draw. The table that is then sent
    // must still lead to whole surfaces.
    state->InvalidateAllState();
    Emit();
    const auto table = ReadTable(EStage::Pixel, 2);
    EXPECT_EQ(GetWidth(*table[0]), kSide);
    EXPECT_EQ(table[1]->Get(SurfaceState::kType), ESurfaceType::Plane);
}

TEST_P(StateStream, ATargetThatIsNotWrittenIsAsLargeAsTheDepthBuffer) {
    state->SetDepthStencilView(MakeView(ResourceUsage::kDepthBuffer, EFormat::R16Unorm, 48));
    // With no channel written, the target's place in the table gets a null surface, which takes
    // its width of 48 from the depth buffer.
    state->SetColorWriteMask(0, {false, false, false, false});
    Emit();
    const SurfaceState surface = *ReadTable(EStage::Pixel, 2)[1];
    EXPECT_EQ(surface.Get(SurfaceState::kType), ESurfaceType::None);
    EXPECT_EQ(GetWidth(surface), 48u);
}

TEST_P(StateStream, AFullStateAreaEndsTheBatchAndAFullHeapIsReplaced) {
    CSurfaceState* other = MakeView(ResourceUsage::kShaderRead, EFormat::L8Unorm, 16);
    state->SetPixelShader(MakePixelShader("dcl c0" + std::string(kPixelShader)));
    const uint64_t heap = state->GetCache().GetMemoryManager().GetGeneration(EStatePool::Dynamic);
    // The constant differs in each draw and the textures take turns, so new data is needed again
    // and again until both the state area and the dynamic heap have run full.
    for (uint32_t draw = 0; draw < 2500; ++draw) {
        const SFloat4 value{float(draw)};
        state->SetPixelShaderConstantF(0, &value);
        state->SetStageTexture(draw % 2 ? other : texture, EStage::Pixel, 0);
        Emit();
        // Checked after each draw, because the draws right after a new batch or a new heap are the
        // ones that could point to old data.
        ASSERT_EQ(ReadPushConstants(EStage::Pixel)[0], std::bit_cast<uint32_t>(value[0]));
        ASSERT_NE(
            ReadHeap(EStatePool::Dynamic, GetSamplerOffset(EStage::Pixel), 4)[0], 0xCDCDCDCDu);
        ASSERT_LT(
            GetTableOffset(EStage::Pixel), context->GetCommandTransport()->GetStateAreaSize());
    }
    EXPECT_GT(device.batches.size(), 1u);
    EXPECT_NE(state->GetCache().GetMemoryManager().GetGeneration(EStatePool::Dynamic), heap);
    // The last draw is number 2499, which is odd and so uses the view with a width of 16.
    EXPECT_EQ(GetWidth(*ReadTable(EStage::Pixel, 2)[0]), 16u);
}

TEST_P(StateStream, WhereCommandsCarryAddressesTheTablesLieInAHeap) {
    Reopen({.submissionMode = ESubmissionMode::Addresses});
    // Set after Reopen and before the validation, which writes the address into the surface.
    texture->resource->gpuAddress = 0x123000;
    ASSERT_EQ(Validate(), kSuccess);
    // In this mode nothing is staged in the command stream. The table's first entry is an offset
    // in the surface heap, and the second word found there is the texture's address.
    EXPECT_EQ(state->GetStream().GetStagedSize(), 0u);
    const Words table = ReadHeap(EStatePool::Surfaces, GetTableOffset(EStage::Pixel), 8);
    EXPECT_EQ(ReadHeap(EStatePool::Surfaces, table[0], 8)[1], 0x123000u);
}

TEST(ChannelIdentifiers, EachThreadGoesOnWhereTheLastEnded) {
    using Halves = std::vector<uint16_t>;
    // Thread 8 of a 3 x 2 x 2 group has x = 2, y = 0 and z = 1, since 8 = 1 * 6 + 0 * 3 + 2. In
    // the second case the eight values of y come first and those of z after them, each in 16 bits.
    // In the first and third cases each value takes two halves, the upper one zero.
    const struct {
        CChannelIdentifiers::SLayout layout;
        Halves second;
    } kCases[] = {
        // Of a group of 3 x 2 x 2 the threads 8 to 11, and then the first again.
        {{{3, 2, 2}, 8, false, 1, true}, {2, 0, 0, 0, 1, 0, 2, 0, 0, 0, 1, 0, 2, 0, 0, 0}},
        {{{3, 2, 2}, 8, false, 6, true}, {0, 1, 1, 1, 0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0}},
        {{{3, 2, 2}, 8, true, 0, false}, {8, 0, 9, 0, 10, 0, 11, 0, 0, 0, 1, 0, 2, 0, 3, 0}},
        {{{32, 1, 1}, 16, true, 0, true},
            {16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31}},
    };
    for (const auto& [layout, second] : kCases) {
        CChannelIdentifiers identifiers(layout);
        Halves written(identifiers.GetSize() / 2);
        identifiers.Write(reinterpret_cast<uint8_t*>(written.data()));
        // The same buffer is written twice, and the second result is compared. It begins where the
        // first ended: after 8 threads in the first three cases, after 16 in the last.
        identifiers.Write(reinterpret_cast<uint8_t*>(written.data()));
        EXPECT_EQ(written, second);
    }
}

} // namespace
