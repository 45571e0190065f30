#include "services/adapter_flag.h"
#include "support/media/video_test.h"

namespace Media {
namespace {

using enum EAdapterFlag;
using testing::ElementsAre;
using testing::FieldsAre;

class VideoCaps : public VideoTest {
protected:
    template <class Answer>
    HRESULT Ask(D3DDDICAPS_TYPE type, Answer& answer, const void* about = nullptr) {
        return adapter->GetCaps(type, &answer, sizeof answer, about);
    }

    std::vector<GUID> ListDevices() {
        UINT count = 99;
        EXPECT_EQ(Ask(D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDCOUNT, count, &description), S_OK);
        std::array<GUID, 4> guids{};
        EXPECT_EQ(Ask(D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDS, guids, &description), S_OK);
        return {guids.begin(), guids.begin() + count};
    }

    DXVADDI_VIDEOPROCESSORCAPS GetCaps(const GUID& guid) {
        const DXVADDI_VIDEOPROCESSORINPUT input = {&guid, description, D3DDDIFMT_X8R8G8B8};
        DXVADDI_VIDEOPROCESSORCAPS caps{};
        EXPECT_EQ(Ask(D3DDDICAPS_GETVIDEOPROCESSORCAPS, caps, &input), S_OK);
        return caps;
    }
};
ON_EACH_GENERATION(VideoCaps);

TEST_P(VideoCaps, ListTheDevicesThatTheVideoCanAfford) {
    SetFlag(ReferenceDeinterlace, false);
    SetFlag(FieldAdaptiveDeinterlace);
    SetFlag(EdgeFilteringDeinterlace);
    Open();
    EXPECT_THAT(ListDevices(), ElementsAre(kEdgeFilteringDeviceGuid, kFieldAdaptiveDeviceGuid,
                                   DXVA2_VideoProcBobDevice, DXVA2_VideoProcProgressiveDevice));
    std::array<GUID, 3> tooFew;
    EXPECT_EQ(Ask(D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDS, tooFew, &description), E_INVALIDARG);
    description.SampleHeight = 577;
    EXPECT_THAT(
        ListDevices(), ElementsAre(DXVA2_VideoProcBobDevice, DXVA2_VideoProcProgressiveDevice));
    description.Format = D3DDDIFMT_R5G6B5;
    EXPECT_THAT(ListDevices(), ElementsAre());
    description.OutputFrameFreq.Denominator = 0;
    UINT count;
    EXPECT_EQ(Ask(D3DDDICAPS_GETVIDEOPROCESSORDEVICEGUIDCOUNT, count, &description), E_INVALIDARG);
}

TEST_P(VideoCaps, OfferAyuvOnlyWhereItCanBeDrawn) {
    for (const bool hasContext : {false, true}) {
        SetFlag(MediaHardwareContext, hasContext);
        Open();
        const DXVADDI_VIDEOPROCESSORINPUT input = {
            &DXVA2_VideoProcBobDevice, description, D3DDDIFMT_X8R8G8B8};
        UINT count = 0;
        EXPECT_EQ(Ask(D3DDDICAPS_GETVIDEOPROCESSORRTSUBSTREAMFORMATCOUNT, count, &input), S_OK);
        EXPECT_EQ(count, 2u + hasContext);
        std::array<D3DDDIFORMAT, 3> formats{};
        EXPECT_EQ(Ask(D3DDDICAPS_GETVIDEOPROCESSORRTSUBSTREAMFORMATS, formats, &input), S_OK);
        EXPECT_EQ(formats[2], hasContext ? FourCc("AYUV") : D3DDDIFMT_UNKNOWN);
        description.Format = FourCc("AYUV");
        EXPECT_EQ(ListDevices().empty(), !hasContext);
        description.Format = FourCc("NV12");
    }
}

TEST_P(VideoCaps, TellWhatEachDeviceDoes) {
    SetFlag(LargeFrameSharpness, false);
    Open();
    constexpr auto kPool = D3DDDIPOOL_LOCALVIDMEM;
    constexpr auto kYuy2 = FourCc("YUY2");
    EXPECT_THAT(
        GetCaps(kEdgeFilteringDeviceGuid), FieldsAre(kPool, 0, 1, kYuy2, 0x110, 15, 0xEFF, 1, 1));
    EXPECT_THAT(
        GetCaps(kFieldAdaptiveDeviceGuid), FieldsAre(kPool, 0, 1, kYuy2, 0x20, 15, 0x2FF, 0, 0));
    EXPECT_THAT(
        GetCaps(kRegistrationDeviceGuid), FieldsAre(kPool, 0, 0, kYuy2, 2, 15, 0x2FF, 0, 0));
    Set("EnableFMD", 0);
    description.SampleWidth = 769;
    description.OutputFrameFreq.Numerator = 75;
    EXPECT_THAT(
        GetCaps(kEdgeFilteringDeviceGuid), FieldsAre(kPool, 0, 1, kYuy2, 0x10, 0, 0x6FF, 1, 0));
}

TEST_P(VideoCaps, GiveTheRangesOfControlsAndFilters) {
    SetFlag(SamplerDenoise, false);
    Open();
    const struct {
        D3DDDICAPS_TYPE type;
        UINT which;
        HRESULT result;
        std::array<LONG, 4> range;
    } kCases[] = {
        {D3DDDICAPS_GETPROCAMPRANGE, 1, S_OK, {-6553599, 6553600, 0, 6554}},
        {D3DDDICAPS_GETPROCAMPRANGE, 8, S_OK, {0, 655360, 65536, 655}},
        {D3DDDICAPS_GETPROCAMPRANGE, 3, E_INVALIDARG, {1, 1, 1, 1}},
        {D3DDDICAPS_FILTERPROPERTYRANGE, 0, E_INVALIDARG, {1, 1, 1, 1}},
        {D3DDDICAPS_FILTERPROPERTYRANGE, 6, E_NOTIMPL, {1, 1, 1, 1}},
        {D3DDDICAPS_FILTERPROPERTYRANGE, 7, S_OK, {0, 64 << 16, 0, 1 << 16}},
        {D3DDDICAPS_FILTERPROPERTYRANGE, 12, S_OK, {}},
        {D3DDDICAPS_FILTERPROPERTYRANGE, 13, E_INVALIDARG, {1, 1, 1, 1}},
    };
    for (const auto& [type, which, result, range] : kCases) {
        const DXVADDI_QUERYPROCAMPINPUT input = {&DXVA2_VideoProcBobDevice, description, {}, which};
        std::array<LONG, 4> answer = {1, 1, 1, 1};
        EXPECT_EQ(Ask(type, answer, &input), result) << which;
        EXPECT_EQ(answer, range) << which;
    }
}

TEST_P(VideoCaps, OfferMoreToDxvaHdWhereTheAdapterHasIt) {
    for (const bool hasMore : {false, true}) {
        SetFlag(XvyccOutput, hasMore);
        SetFlag(FrameRateConversion, hasMore);
        Open();
        D3DDDI_DXVAHD_VPDEVCAPS caps{};
        caps.DeviceType = 7;
        EXPECT_EQ(Ask(D3DDDICAPS_DXVAHD_GETVPDEVCAPS, caps), S_OK);
        EXPECT_THAT(caps, FieldsAre(7, 2 * hasMore, 4, 63, 0, D3DDDIPOOL_VIDEOMEMORY, 2 + hasMore,
                              8, 1 + hasMore, 6, 8));
        std::array<D3DDDIFORMAT, 2> formats;
        EXPECT_EQ(
            Ask(D3DDDICAPS_DXVAHD_GETVPOUTPUTFORMATS, formats), hasMore ? E_INVALIDARG : S_OK);
        D3DDDI_DXVAHD_VPCAPS processors[2] = {};
        EXPECT_EQ(Ask(D3DDDICAPS_DXVAHD_GETVPCAPS, processors), S_OK);
        EXPECT_THAT(processors[0], FieldsAre(kVideoProcessorGuid, 1, 1, 7, 0, 0));
        EXPECT_EQ(processors[1].CustomRateCount, hasMore ? 2u : 0u);
    }
    D3DDDI_DXVAHD_FILTER_RANGE_DATA range;
    for (const UINT filter : {6, 2})
        EXPECT_EQ(Ask(D3DDDICAPS_DXVAHD_GETVPFILTERRANGE, range, &filter),
            filter < 6 ? S_OK : E_INVALIDARG);
    EXPECT_THAT(range, FieldsAre(-1800, 1800, 0, 0.1f));
}

} // namespace
} // namespace Media
