// What a GPU needs beside the right state, and what no picture shows: flushes, waits, registers,
// and the numbers of threads.
#include "dovr3d/runtime/resources/resource_manager.h"
#include "services/adapter_flag.h"
#include "support/pipeline_test.h"

namespace {

using namespace Dovr3D;
using enum EAdapterFlag;
using sim::ECommand;
using testing::Contains;
using testing::ElementsAre;
using testing::Not;

// In the second word of a flush.
constexpr uint32_t kDepthCache = 1 << 0, kPixelStall = 1 << 1, kStateCaches = 1 << 11 | 1 << 2;
constexpr uint32_t kDepthStall = 1 << 13, kStall = 1 << 20;

class Workarounds : public PipelineTest {
protected:
    void Start(std::initializer_list<EAdapterFlag> flags) {
        for (const EAdapterFlag flag : flags)
            device.SetFlag(flag);
        Reopen();
        Emit();
    }

    // What the flushes before all other commands do.
    uint32_t GetOpening(const Words& words) const {
        uint32_t bits = 0;
        for (const sim::SCommand& command : sim::ReadCommands(words, GetParam()).commands) {
            if (command.kind == ECommand::FlushAndWrite)
                bits |= command.words[1];
            else if (!command.IsRecord())
                break;
        }
        return bits & (kDepthCache | kPixelStall | kStateCaches | kDepthStall | kStall);
    }

    uint32_t Register(uint32_t address) const {
        return gpu.Get(ECommand::SetRegister, address).back();
    }
    uint32_t PixelWord(uint32_t word) const {
        return gpu.Get(ECommand::ConfigurePixelStage).at(word);
    }
    uint32_t GetPixelThreads() const {
        return 1 + (IsVorn6() ? PixelWord(5) >> 25 : PixelWord(4) >> 24);
    }

    CPixelShader* MakeShaderWithScratch() {
        return MakePixelShader(R"(
            dcl v0, texcoord0, linear
            dcl r0
            dcl r0[20]
            dcl o0, color0
            ftou r0, v0
            mov r0[r0.x], v0
            mov o0, r0[r0.y]
            end)");
    }
};
ON_EACH_CONTEXT_GENERATION(Workarounds);

class WorkaroundsOf6 : public Workarounds {};
INSTANTIATE_TEST_SUITE_P(, WorkaroundsOf6, testing::Values(kGeneration6));

class WorkaroundsOf7 : public Workarounds {};
FROM_GENERATION_7(WorkaroundsOf7);

TEST_P(Workarounds, TheDrawsOfAnotherRecordEndBeforeItsDepthsAreUsed) {
    SStateRecord* own = state->GetCurrentRecord();
    SStateRecord* other = state->CreateRecord();
    Emit();
    state->SetCurrentRecord(other);
    state->CopyRecordToCurrent(own);
    EXPECT_EQ(GetOpening(Emit()), kDepthCache | kStall);
    state->SetCurrentRecord(own);
    EXPECT_EQ(GetOpening(Emit()), kDepthCache | kStall);
    state->DestroyRecord(other);
}

TEST_P(Workarounds, TheDepthCacheIsWrittenBackAroundFastClearsAndResolvesOnly) {
    Emit();
    for (const bool on : {true, false}) {
        state->SetDepthBufferClearOp(on);
        EXPECT_EQ(GetOpening(Emit()), kDepthCache);
    }
    for (const auto operation : {EDepthOperation::ResolveDepth, EDepthOperation::None}) {
        state->SetDepthResolveOp(operation);
        EXPECT_EQ(GetOpening(Emit()), kDepthCache);
    }
    state->SetDepthTestEnable(true);
    EXPECT_EQ(GetOpening(Emit()), 0u);
}

TEST_P(Workarounds, AChangeBringsItsFlushOnlyOnTheAdaptersThatAskForIt) {
    const uint32_t from7 = IsVorn6() ? 0 : ~0u;
    const struct {
        EAdapterFlag flag;
        std::function<void()> change;
        uint32_t expected;
    } kCases[] = {
        {FlushOnDepthRange, [&] { state->SetDepthRange(0, 0, 0.5f); }, kStateCaches},
        {StallOnVertexStageSwitch, [&] { state->SetVertexShader(nullptr); }, kStall},
        {StallOnUnpipelinedState,
            [&] {
                state->SetDrawingRectangle({0, 0, 9, 9});
            },
            kStall},
        {StallOnDepthBias, [&] { state->SetDepthBiasConstant(1); }, kStall & from7},
        {StallOnPositionMode, [&] { state->SetPositionTransformMode(EPositionMode::Screen); },
            kStall & ~from7},
    };
    for (const auto& [flag, change, expected] : kCases) {
        SCOPED_TRACE(static_cast<uint32_t>(flag));
        Start({});
        change();
        EXPECT_EQ(GetOpening(Emit()), 0u);
        Start({flag});
        change();
        EXPECT_EQ(GetOpening(Emit()), expected);
        change();
        EXPECT_EQ(GetOpening(Emit()), 0u) << "set to what it was";
    }
}

TEST_P(Workarounds, TheViewportsTransformOfTransformedVerticesIsAPositionModeToo) {
    Start({StallOnPositionMode});
    state->SetPositionTransformMode(EPositionMode::Screen);
    state->SetRenderTarget(
        MakeView(ResourceUsage::kRenderTarget, EFormat::B8G8R8A8Unorm, kSide, 4), 0);
    Emit();
    for (const bool on : {true, false}) {
        state->SetMultisampleEnable(on);
        EXPECT_EQ(GetOpening(Emit()), IsVorn6() ? kDepthCache | kStall : kDepthCache);
    }
}

TEST_P(Workarounds, AdaptersThatAskForItBlockTheChannelsThatATargetLacksInMemory) {
    constexpr uint32_t kBlue = 1 << 24, kGreen = 1 << 25, kRed = 1 << 26, kAlpha = 1 << 27;
    constexpr std::pair<EFormat, uint32_t> kCases[] = {{EFormat::B8G8R8A8Unorm, 0},
        // Written as its twin with alpha.
        {EFormat::B8G8R8X8Unorm, 0}, {EFormat::R8G8B8X8Srgb, 0}, {EFormat::B5G6R5Unorm, kAlpha},
        {EFormat::B5G5R5X1Unorm, kAlpha}, {EFormat::R16G16Float, kBlue | kAlpha},
        {EFormat::R32Float, kGreen | kBlue | kAlpha}, {EFormat::L8Unorm, 0},
        {EFormat::A8Unorm, kRed | kGreen | kBlue}};
    Start({BlockAbsentChannels});
    for (const auto& [format, blocked] : kCases) {
        state->SetRenderTarget(MakeView(ResourceUsage::kRenderTarget, format), 0);
        Emit();
        const uint32_t pointer =
            gpu.Get(IsVorn6() ? ECommand::PointToMergeStates : ECommand::PointToBlendStates)[1];
        EXPECT_EQ(
            ReadHeap(EStatePool::Dynamic, pointer & ~31u, 8)[1] & (kRed | kGreen | kBlue | kAlpha),
            blocked)
            << static_cast<uint32_t>(format);
    }
}

TEST_P(Workarounds, APointerIntoANewHeapIsSentThoughItsOffsetIsTheOldOne) {
    state->SetVertexShader(MakeVertexShader(
        "dcl v0, position0 \n dcl c0 \n dcl o0, position0 \n mul o0, v0, c0 \n end"));
    Emit();
    const Words before = gpu.Get(ECommand::PushVertexConstants);
    CIndirectState* block = nullptr;
    state->GetCache().GetMemoryManager().Allocate(EStatePool::Dynamic, 0x80000, 64, block);
    EXPECT_THAT(KindsOf(Emit()),
        testing::IsSupersetOf({ECommand::SetHeapBases, ECommand::PushVertexConstants,
            ECommand::PointToViewports, ECommand::PointToScissor}));
    EXPECT_EQ(gpu.Get(ECommand::PushVertexConstants), before);
}

TEST_P(Workarounds, APixelStageThatFetchesNothingAheadStillSaysThatItSamples) {
    constexpr uint32_t kFields = 0x7BFC0000;
    Emit();
    EXPECT_EQ(PixelWord(2) & kFields, 0x48080000u);
    Start({NoStatePrefetch});
    EXPECT_EQ(PixelWord(2) & kFields, IsVorn6() ? 0x40000000u : 0x48080000u);
    EXPECT_EQ(gpu.Get(ECommand::ConfigureVertexStage).at(2) & kFields, 0u);
}

TEST_P(Workarounds, EachModelGetsItsThreadsAndItsUrb) {
    const auto describe = [&] {
        const ECommand urb = IsVorn6() ? ECommand::PartitionUrb : ECommand::ReserveVertexUrb;
        return Words{1 + (gpu.Get(ECommand::ConfigureVertexStage).at(5) >> 25), GetPixelThreads(),
            gpu.Get(urb).at(1)};
    };
    Emit();
    EXPECT_EQ(describe(), (IsVorn6() ? Words{60, 60, 256} : Words{128, 172, 0x040002C0}));
    Start({HalfConfiguration});
    EXPECT_EQ(describe(), (IsVorn6() ? Words{24, 24, 256} : Words{36, 48, 0x04000200}));
    if (IsVorn6())
        return;
    // A quarter of a half: two blocks of entries behind the two of constants.
    Start({SmallestConfiguration});
    EXPECT_EQ(describe(), (Words{16, 16, 0x04000100}));
}

TEST_P(Workarounds, AThreadsScratchSpaceIsNoSmallerThanItsKernelCountsIt) {
    Start({LinearScratchSizes});
    state->SetPixelShader(MakeShaderWithScratch());
    Emit();
    // Three KiB: as that less one, or as the next power of two.
    EXPECT_EQ(PixelWord(3) & 0xF, 2u);
    EXPECT_EQ(state->GetCache().GetScratchSizePerThread(EStage::Pixel), IsVorn6() ? 3072u : 4096u);
}

TEST_P(WorkaroundsOf6, RegistersFollowTheStateBetweenTwoWaits) {
    Start({MultisampledTextureRegister, AttributeCountRegister, DepthFormatRegister,
        NoHierarchicalDepth});
    const auto expectWaits = [&] {
        const Words words = Emit();
        EXPECT_TRUE(GetOpening(words) & kStall);
        EXPECT_EQ(KindsOf(words).back(), ECommand::FlushAndWrite);
    };
    EXPECT_EQ(Register(0x20D0), 0x02800080u);
    EXPECT_EQ(Register(0x2124), 0x80008u);
    EXPECT_EQ(Register(0x208C), 0x02000000u);
    EXPECT_EQ(Register(0x2090), 0x30001u);

    state->SetDepthStencilView(MakeView(ResourceUsage::kDepthBuffer, EFormat::R16Unorm));
    expectWaits();
    EXPECT_EQ(Register(0x2124), 0x80000u);

    state->SetStageTexture(
        MakeView(ResourceUsage::kShaderRead, EFormat::B8G8R8A8Unorm, kSide, 4), EStage::Pixel, 0);
    expectWaits();
    EXPECT_EQ(Register(0x208C), 0x02000200u);

    std::string shader = "dcl o0, color0 \n dcl r0 \n";
    for (int input = 0; input < 17; ++input)
        shader += "dcl v" + std::to_string(input) + ", color0, linear \n";
    shader += "mov r0, v0 \n";
    for (int input = 1; input < 17; ++input)
        shader += "add r0, r0, v" + std::to_string(input) + "\n";
    state->SetPixelShader(MakePixelShader(shader + "mov o0, r0 \n end"));
    expectWaits();
    EXPECT_EQ(Register(0x2090), 0x30002u);
}

TEST_P(WorkaroundsOf6, ASmallestUrbAndAnEmptyDrawComeBeforeTheRealOne) {
    Start({DrawBetweenUrbPartitions});
    EXPECT_THAT(FindAll(batch, ECommand::PartitionUrb),
        ElementsAre(Words{0x78050001, 24, 0}, Words{0x78050001, 256, 0}));
    EXPECT_THAT(FindAll(batch, ECommand::Primitive), ElementsAre(Words{0x7B001004, 1, 0, 1, 0, 0}));
}

TEST_P(WorkaroundsOf7, AllDepthStateFollowsAFlushBetweenTwoWaitsForTheDepthTests) {
    using enum ECommand;
    Start({DepthStallsAroundDepthState});
    state->SetDepthClearValue(0.5f, EFormat::D24X8);
    const Words words = Emit();
    EXPECT_THAT(
        KindsOf(words), ElementsAre(FlushAndWrite, FlushAndWrite, FlushAndWrite, BindStencilBuffer,
                            BindHierarchicalDepth, BindDepthBuffer, SetDepthClearValue));
    const auto flushes = FindAll(words, FlushAndWrite);
    EXPECT_THAT((Words{flushes.at(0)[1], flushes.at(1)[1], flushes.at(2)[1]}),
        ElementsAre(0x01002000, 0x01000001, 0x01002000));
}

TEST_P(WorkaroundsOf7, FewerThreadsRunWhilePixelsAreDiscardedAndAllHaveScratchSpaceAfterwards) {
    Start({FewPixelThreadsWithDiscards});
    state->SetPixelShader(MakeShaderWithScratch());
    state->SetAlphaTestEnable(true);
    Emit();
    EXPECT_EQ(GetPixelThreads(), 84u);

    state->SetAlphaTestEnable(false);
    EXPECT_EQ(GetOpening(Emit()), kPixelStall | kStall);
    ASSERT_EQ(GetPixelThreads(), 128u);
    const uint32_t size = 128 * (1024 << (PixelWord(3) & 0xF));
    EXPECT_EQ(ReadHeap(EStatePool::Instructions, PixelWord(3) & ~1023u, size), Words(size / 4));
}

TEST_P(WorkaroundsOf7, TheStateOfTheVertexStageWaitsForALargeDraw) {
    Start({FlushAfterLargeDraws});
    CPublicPrimitiveProcessor& primitives = *context->GetPrimitiveProcessor();
    for (const uint32_t count : {63u, 64u}) {
        primitives.SetVertexCountPerInstance(count);
        Append(primitives.GetDrawSize(), [&](uint8_t*& cursor) { primitives.Draw(cursor); });
        state->SetCullMode(count % 2 ? ECullMode::Clockwise : ECullMode::None);
        EXPECT_THAT(KindsOf(Emit()), Not(Contains(ECommand::FlushAndWrite)));
        state->SetVertexShaderBelowModel3(count % 2 == 0);
        EXPECT_EQ(KindsOf(Emit()).front() == ECommand::FlushAndWrite, count == 64);
    }
}

} // namespace
