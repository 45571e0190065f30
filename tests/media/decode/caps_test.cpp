#include <algorithm>
#include <cstring>

#include "media/os/dxva_registry.h"
#include "support/media/decode_test.h"

namespace {

using namespace Media;
using testing::ElementsAre;
using enum EAdapterFlag;

class DecodeCaps : public DecodeTest {
protected:
    void SetUp() override { Open(); }

    // Asks for the count, then for so many. The type behind that of a count is that of its list.
    template <class Value>
    std::vector<Value> List(D3DDDICAPS_TYPE countType, const void* info = nullptr) {
        UINT count = 0;
        EXPECT_EQ(adapter->GetCaps(countType, &count, sizeof count, info), S_OK);
        Value unwritten;
        std::memset(&unwritten, 0xCD, sizeof unwritten);
        std::vector<Value> values(count, unwritten);
        const D3DDDICAPS_TYPE listType = D3DDDICAPS_TYPE(countType + 1);
        if (count) {
            EXPECT_EQ(adapter->GetCaps(listType, values.data(), count * sizeof(Value), info), S_OK);
        }
        return values;
    }
    std::vector<GUID> Guids() { return List<GUID>(D3DDDICAPS_GETDECODEGUIDCOUNT); }
    auto Configurations(const GUID& guid) {
        const DXVADDI_DECODEINPUT input{&guid, {}};
        return List<DXVADDI_CONFIGPICTUREDECODE>(D3DDDICAPS_GETDECODECONFIGURATIONCOUNT, &input);
    }
    using SBufferInfo = std::array<UINT, 4>;
    auto Buffers(const GUID& guid, UINT width, UINT height) {
        DXVADDI_DECODEINPUT input{&guid, {}};
        input.VideoDesc.SampleWidth = width;
        input.VideoDesc.SampleHeight = height;
        return List<SBufferInfo>(D3DDDICAPS_GETDECODECOMPRESSEDBUFFERINFOCOUNT, &input);
    }
};
ON_EACH_GENERATION(DecodeCaps);

TEST_P(DecodeCaps, ListsWhatAdapterAndRegistryAllow) {
    EXPECT_THAT(Guids(),
        ElementsAre(DXVA2_ModeMPEG2_VLD, DXVA2_ModeMPEG2_IDCT, DXVA2_ModeMPEG2_MoComp,
            DXVA2_ModeVC1_D, kSecondPrivateVc1Guid, kPrivateVc1Guid, kAvcVldGuid, DXVA2_ModeH264_E,
            kSubDeviceHubGuid, DXVA2_ModeWMV9_B, DXVA2_ModeWMV9_C, DXVA2_ModeVC1_B, DXVA2_ModeVC1_C,
            kAvcMoCompGuid, kAvcIdctGuid, kResolutionListGuid, GUID{}, GUID{}, GUID{}, GUID{}));
    GUID tooFew[19];
    EXPECT_EQ(adapter->GetCaps(D3DDDICAPS_GETDECODEGUIDS, tooFew, sizeof tooFew), E_INVALIDARG);

    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "AVC Decode Mode", 0xF);
    sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kMachineKeyPath, "JPEG Decode Mode", 4);
    EXPECT_EQ(Guids().size(), 25u);
    for (const char* name :
        {"AVC Decode Mode", "VC1 Decode Mode", "WMV9 Decode Mode", "JPEG Decode Mode"})
        sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, name, 0);
    SetFlag(DecodeMpeg2Idct, false);
    Open();
    EXPECT_THAT(Guids(), ElementsAre(DXVA2_ModeMPEG2_VLD, DXVA2_ModeMPEG2_MoComp, kSubDeviceHubGuid,
                             kResolutionListGuid));
    EXPECT_TRUE(Configurations(DXVA2_ModeMPEG2_IDCT).empty());
    EXPECT_EQ(Buffers(DXVA2_ModeMPEG2_IDCT, 16, 16), std::vector<SBufferInfo>(3));
}

TEST_P(DecodeCaps, CountsMoreAvcExtensionsThanItListsAndLeavesTheRestNull) {
    const struct {
        DWORD mode;
        bool hasShortSlices;
        size_t counted;
        size_t listed;
    } kCases[] = {
        {0x307, true, 20, 16},
        {0x207, true, 19, 19},
        {0x107, true, 17, 17},
        {0x007, true, 20, 20},
        {0x007, false, 20, 17},
        {0x303, true, 14, 14},
    };
    for (const auto& [mode, hasShortSlices, counted, listed] : kCases) {
        SCOPED_TRACE(mode);
        sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "AVC Decode Mode", mode);
        SetFlag(DecodeAvcShortSlices, hasShortSlices);
        Open();
        const std::vector<GUID> guids = Guids();
        ASSERT_EQ(guids.size(), counted);
        EXPECT_EQ(guids[listed - 1], kResolutionListGuid);
        EXPECT_EQ(size_t(std::ranges::count(guids, GUID{})), counted - listed);
    }
}

TEST_P(DecodeCaps, ARefusedListChangesNoConfiguration) {
    Guids();
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "AVC Decode Mode", 0x244);
    GUID tooFew;
    EXPECT_EQ(adapter->GetCaps(D3DDDICAPS_GETDECODEGUIDS, &tooFew, sizeof tooFew), E_INVALIDARG);
    EXPECT_EQ(Configurations(DXVA2_ModeH264_E).at(0).ConfigBitstreamRaw, 2u);
}

TEST_P(DecodeCaps, TellsFormatsAndBuffers) {
    const auto formats = [&](const GUID& guid) {
        return List<D3DDDIFORMAT>(D3DDDICAPS_GETDECODERTFORMATCOUNT, &guid);
    };
    for (const GUID& guid :
        {DXVA2_ModeMPEG2_VLD, DXVA2_ModeVC1_C, DXVA2_ModeH264_E, kJpegGuid, kSubDeviceHubGuid}) {
        for (const D3DDDIFORMAT format : formats(guid))
            NewSurface(64, 64, format); // throws when it can't be made
    }
    EXPECT_EQ(formats(kJpegGuid).size(), GetParam() == sim::kGeneration6 ? 2u : 6u);
    UINT count;
    EXPECT_EQ(adapter->GetCaps(D3DDDICAPS_GETDECODERTFORMATCOUNT, &count, 4, &DXVA_NoEncrypt),
        E_INVALIDARG);

    EXPECT_EQ(Buffers(DXVA2_ModeMPEG2_VLD, 720, 480),
        (std::vector<SBufferInfo>{{150, 44, 1, 1}, {151, 1621, 32, 1}, {152, 1622, 1536, 3},
            {154, 516, 1, 1}, {155, 22, 1620, 1}, {156, 45 * 512, 36, 3}}));
    EXPECT_THAT(Buffers(kPrivateVc1Guid, 80, 32).back(), ElementsAre(171, 3, 2, 3));
    const bool isSix = GetParam() == sim::kGeneration6;
    EXPECT_THAT(Buffers(DXVA2_ModeH264_E, 0, 0).back(),
        ElementsAre(156, isSix ? 960 : 2048, isSix ? 1800 : 6144, 3));
    EXPECT_THAT(Buffers(kJpegGuid, 640, 480).at(1), ElementsAre(156, 640, 1440, 3));
}

TEST_P(DecodeCaps, OffersShortSlicesFirstAndTellsTheLargestPictures) {
    const std::vector<GUID> guids = Guids();
    const auto avc = Configurations(DXVA2_ModeH264_E);
    ASSERT_EQ(avc.size(), 2u);
    EXPECT_EQ(avc[0].ConfigBitstreamRaw, 2u);
    EXPECT_EQ(avc[1].ConfigBitstreamRaw, 1u);
    EXPECT_EQ(avc[1].ConfigSpecificIDCT, 2u);
    EXPECT_EQ(avc[1].guidConfigResidDiffEncryption, DXVA_NoEncrypt);

    const auto largest = Configurations(kResolutionListGuid);
    ASSERT_EQ(largest.size(), guids.size() - 1);
    const bool isSix = GetParam() == sim::kGeneration6;
    EXPECT_EQ(largest[3].guidConfigBitstreamEncryption, DXVA2_ModeVC1_D);
    EXPECT_EQ(largest[0].ConfigMBcontrolRasterOrder, isSix ? 1920u : 2048u);
    EXPECT_EQ(largest[3].ConfigResidDiffHost, isSix ? 1200u : 4096u);
    EXPECT_EQ(largest[14].guidConfigBitstreamEncryption, kAvcIdctGuid);
    for (const auto& rest : std::span(largest).subspan(15)) {
        EXPECT_EQ(rest.guidConfigBitstreamEncryption, GUID{});
        EXPECT_EQ(rest.ConfigMBcontrolRasterOrder, 0u);
        EXPECT_EQ(rest.ConfigResidDiffHost, 0u);
    }

    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "AVC Decode Mode", 0x244);
    Guids();
    const auto longOnly = Configurations(DXVA2_ModeH264_E);
    ASSERT_EQ(longOnly.size(), 1u);
    EXPECT_EQ(longOnly[0].ConfigBitstreamRaw, 1u);
}

} // namespace
