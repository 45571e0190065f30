/*
 * Drives a process device directly with a set of stream filters and checks the passes it runs, its
 * field records and its statistics. `SetUp` opens the device, makes the state with its target and
 * creates the processor from that state. A test then fills in `filters`, shows a frame and calls
 * `Process`, which returns the names of the kernels that `PassTest` has recorded.
 */
#include "media/vp/process/process_device.h"
#include "media/vp/processor_state.h"
#include "media/vp/sub_device/requests.h"
#include "pass_test.h"

namespace Media {
namespace {

using enum EAdapterFlag;

// The device as the sub-device that prepares frames for an encoder drives it.
class FilteredPasses : public PassTest {
protected:
    void SetUp() override {
        SetFlags({SamplerDenoise, ReferenceDeinterlace, AdaptiveScaler, ScalerSharpness});
        OpenDevice();
        state.emplace(GetMediaDevice(), VpModeReport::EClient::PreProcessing);
        state->target =
            MediaOsSurface::FromHandle(state->device, MakeSurface(Format("NV12"), kScreen), 0);
        // Has to be set before a test calls `ShowFrame`, since samples take their destination from
        // it.
        blt.TargetRect = kScreen;
        ASSERT_EQ(VpProcessDevice::Create(*state, processor), S_OK);
    }

    Names Process(bool needsStatistics = false) {
        passes.clear();
        blt.pSrcSurfaces = samples.data();
        blt.NumSrcSurfaces = samples.size();
        EXPECT_EQ(processor->Blt(blt, &filters, needsStatistics), S_OK);
        Names names;
        std::ranges::transform(passes, std::back_inserter(names), &SSeenPass::name);
        return names;
    }

    std::optional<VpProcessorState> state;
    // Declared after the state it is created from, so it is destroyed first.
    std::unique_ptr<VpProcessDevice> processor;
    VpStreamFilters filters{};
};
ON_EACH_GENERATION(FilteredPasses);

TEST_P(FilteredPasses, MeasureProgressiveFramesWithoutChangingThem) {
    filters.detailLevel = 100;
    for (uint32_t index = 0; index < 3; ++index) {
        ShowFrame(index + 1);
        // Each frame leaves a different value, so the 71 below can come only from index 1: 70 + 1.
        kernel.mediaRegisters[0x5000] = 70 + index;
        ASSERT_EQ(Process(true), (Names{"PL_DI_PA", "NV12_AVS_IEF_PA", "PA_NV12"}));
        // The second pass reads the surface that the first one read, not the first one's output,
        // so the picture itself isn't filtered.
        EXPECT_EQ(passes[1].Address(kSourceEntry), passes[0].Address(kDndiSourceEntry));
    }
    EXPECT_EQ(state->settings.Get().SharpnessFactor, 63);
    EXPECT_EQ(processor->GetFieldRecord(1).frame, 1u);
    const SStoredStatistics statistics = processor->ReadStatistics(1).value();
    EXPECT_EQ(statistics.index, 1u);
    // Every pixel of the 64 by 48 frame.
    EXPECT_EQ(statistics.sampleCount, 64u * 48);
    EXPECT_EQ(statistics.registers[0], 71u);
}

TEST_P(FilteredPasses, ScaleEachFieldByItself) {
    filters.flags = uint32_t(VpStreamFilters::EDeinterlace::Bob) << 3;
    filters.control = 1 << 30;
    ShowFrame(1);
    ASSERT_EQ(Process(), (Names{"PL2_Scaling_NV12", "PL2_Scaling_NV12"}));
    for (const auto& [entry, first] : passes[0].surfaces) {
        EXPECT_EQ(first.words[0] & 0x1000, 0x1000u);
        // The exclusive or leaves 0x800 alone, so the two passes differ in that bit and no other
        // of word 0, for the target as well as the source. It also shows that 0x1000 is set in
        // both.
        EXPECT_EQ(first.words[0] ^ passes[1].surfaces.at(entry).words[0], 0x800u);
    }
    EXPECT_EQ(passes[1].objects.size(), 8u * 6);
}

} // namespace
} // namespace Media
