// What a record holds, for how long, and what goes with a depth buffer's views.
#include "dovr3d/runtime/processors/clear/temporary_view.h"
#include "dovr3d/runtime/state/processor/depth_level_records.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;

class StateRecords : public PipelineTest {};
ON_EACH_CONTEXT_GENERATION(StateRecords);

TEST_P(StateRecords, WhatLiesOutsideItsRangeChangesNothing) {
    // Sends what the fixture has set up, so that the last Emit would show any change made by the
    // calls in between.
    Emit();
    EXPECT_FALSE(state->SetRenderTarget(target, kRenderTargetCount));
    EXPECT_FALSE(state->SetStageTexture(texture, EStage::Pixel, kStageTextureCount));
    // The stage itself is out of range here, while the slot is a good one.
    EXPECT_FALSE(state->SetStageTexture(texture, EStage{kShaderStageCount}, 0));
    EXPECT_FALSE(state->SetSamplerState(nullptr, EStage::Pixel, kStageSamplerCount));
    EXPECT_FALSE(state->SetVertexBufferResource(kVertexBufferCount, vertices));
    // The slot is in range, but the view is one of a texture, which cannot serve as a vertex
    // buffer.
    EXPECT_FALSE(state->SetVertexBufferState(texture, 0));
    const SFloat4 value{1, 2, 3, 4};
    state->SetPixelShaderConstantF(kStageConstantCount, &value);
    state->SetVertexElement(kVertexElementCount, {});
    state->SetViewport(kViewportCount, 0, 0, 1, 1, 0, 1);
    state->SetScissorRect(kViewportCount, {0, 0, 1, 1});
    state->SetBlendEnable(kRenderTargetCount, true);
    // From here on the slots are good and the values lie outside their enumerations.
    state->SetSrcColorBlend(0, EBlendFactor{99});
    state->SetDepthFunction(ECompareFunction{99});
    state->SetStencilPassOp(EStencilOperation{99});
    state->SetCullMode(ECullMode{99});
    state->SetFrontWinding(EWinding{99});
    state->SetFillMode(EFillMode{99});
    state->SetPrimitiveTopology(EPrimitiveTopology{999});
    EXPECT_THAT(Emit(), testing::IsEmpty());
}

TEST_P(StateRecords, WhatIsDestroyedLeavesEveryRecord) {
    // Held in an optional so that the view can be destroyed in the middle of the test, while two
    // records still point to it.
    std::optional<CTemporaryView> view(
        std::in_place, *state, SSlices{*texture->resource}, texture->format);
    CPixelShader* shader = state->CreatePixelShader(*Parse<CPixelShader>(kPixelShader));
    state->SetStageTexture(view->Get(), EStage::Pixel, 5);
    state->SetPixelShader(shader);
    SStateRecord* other = state->CreateRecord();
    state->SetCurrentRecord(other);
    // The copy takes over the bindings of the state's own record, so both now hold the view and
    // the shader.
    ASSERT_TRUE(state->CopyRecordToCurrent(state->GetOwnRecord()));
    EXPECT_EQ(other->Stage(EStage::Pixel).textures[5], view->Get());

    view.reset();
    state->DestroyPixelShader(shader);
    for (const SStateRecord* record : {other, state->GetOwnRecord()}) {
        EXPECT_EQ(record->Stage(EStage::Pixel).textures[5], nullptr);
        EXPECT_EQ(record->GetPixelShader(), nullptr);
    }
    // The copy's references go with it, and no others.
    const uint32_t references = target->GetRefCount();
    // The copied record held one reference to the target. Destroying the current record also makes
    // the state's own record current again.
    state->DestroyRecord(other);
    EXPECT_EQ(target->GetRefCount(), references - 1);
    EXPECT_EQ(state->GetCurrentRecord(), state->GetOwnRecord());
    // The destroyed shader left this place null. The last draw shows that the remaining record
    // still works.
    state->SetPixelShader(pixelShader);
    Emit();
}

TEST_P(StateRecords, EveryAlphaReferenceOfEightBitsArrivesAsItself) {
    state->SetAlphaTestEnable(true);
    for (uint32_t reference = 0; reference < 256; ++reference) {
        // The float is turned back into eight bits on the way, and it has to be rounded: a value
        // such as 128/255 may come out slightly below 128 and would be cut to 127.
        state->SetAlphaTestReference(static_cast<float>(reference) / 255);
        ASSERT_EQ(Validate(), kSuccess);
        const auto& colors = state->GetRecord().indirect.colorCalculator;
        ASSERT_EQ(colors.Get(colors.kAlphaReference), reference);
    }
}

TEST_P(StateRecords, HierarchicalDepthLivesAsLongAsAViewOfItsBuffer) {
    device.SetFlag(EAdapterFlag::HierarchicalDepthWithStencilLevels);
    Reopen();
    CPrivate2DResource* buffer = nullptr;
    // Two levels, of which the views use only the first, so that the test can tell whether the
    // other one gets a record.
    CPrivate2DResource::Create(device,
        {.width = 32,
            .height = 32,
            .mipLevels = 2,
            .bitsPerElement = 32,
            .usageFlags = ResourceUsage::kDepthBuffer,
            .tileMode = ETileMode::Y},
        buffer);
    // The body runs again for each allocation that fails. A level's record must exist exactly when
    // the view was made, so a failure halfway leaves nothing behind.
    WithEachAllocationFailing([&] {
        {
            const CTemporaryView view(*state, {*buffer}, EFormat::D24S8);
            ASSERT_EQ(FindDepthLevel(*buffer, 0) != nullptr, bool{view});
            // Leaves this run alone; the runs with other failing allocations go on.
            if (!view)
                return;
            // A second view of the same level is made and destroyed at once. The level must
            // outlive it, because the first view still needs it.
            static_cast<void>(CTemporaryView(*state, {*buffer}, EFormat::D24S8));
            const SDepthLevelRecord* level = FindDepthLevel(*buffer, 0);
            ASSERT_TRUE(level && level->separateStencil);
            // Generation 6 has surfaces for each level that is viewed.
            EXPECT_EQ(FindDepthLevel(*buffer, 1) == nullptr, IsVorn6());
        }
        // The last view has gone at the end of the block above, and the records of its levels must
        // have gone with it.
        EXPECT_EQ(buffer->GetDepthLevels(), nullptr);
    });
    // The views are gone by now, so the test gives back its own reference last.
    SafeRelease(buffer);
}

} // namespace
