#include "media/decode/mpeg2_pictures.h"
#include "media/os/dxva_registry.h"
#include "media/os/media_escapes.h"
#include "support/allocation_failures.h"

namespace {

using namespace Media;
using testing::ElementsAre;
using enum EAdapterFlag;

class Decoder : public Mpeg2Test {
protected:
    HRESULT DecodeNumbered(uint8_t number) {
        DXVA_PictureParameters picture = Picture(0);
        picture.bPicScanMethod = number;
        return Decode(surfaces[0], Bitstream(picture));
    }
    // Each as its number, with 100 more for each step of its status.
    std::vector<int> Reports(size_t count) {
        std::vector<int> reports;
        for (const DXVA_Status_VC1& status : QueryStatus(count))
            reports.push_back(status.StatusReportFeedbackNumber + 100 * status.bStatus);
        return reports;
    }
};
ON_EACH_GENERATION(Decoder);

TEST_P(Decoder, IsMadeOnlyWithinTheLimitsOfTheAdapter) {
    const bool isSix = GetParam() == sim::kGeneration6;
    // Slices have at most 127 macroblocks.
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_VLD, isSix ? 1920 : 2032, 16), S_OK);
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_VLD, isSix ? 1936 : 2033, 16), E_INVALIDARG);
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_IDCT, isSix ? 1920 : 2048, 16), S_OK);
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_IDCT, isSix ? 1936 : 2064, 16), E_INVALIDARG);
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_VLD, 16, isSix ? 1201 : 2049), E_INVALIDARG);
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_VLD, 0, 16), E_INVALIDARG);
    EXPECT_EQ(CreateDecoder(DXVA_NoEncrypt, 16, 16), DDERR_UNSUPPORTEDMODE);
    SetFlag(MultiFormatEngine, false);
    Open();
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_VLD, 16, 16), E_INVALIDARG);
}

TEST_P(Decoder, TellsTheKernelAndTheReportKeyWhatItDoes) {
    std::vector<std::array<uint32_t, 5>> escapes;
    kernel.answerEscape = [&](std::span<uint8_t> data) {
        if (data.size() == sizeof(MediaEscapePacket)) {
            auto& packet = *reinterpret_cast<MediaEscapePacket*>(data.data());
            escapes.push_back({uint32_t(packet.function), packet.isStarted, packet.codecFamily,
                packet.decodeLevel, packet.value});
            packet.value = 6;
        }
        return S_OK;
    };
    SetFlag(MediaStateNotification);
    SetFlag(MediaResetSetting);
    SetFlag(LargeVideoHandling);
    MediaOs_WriteReportValue("Media Reset Count", 5);
    Open();
    escapes.clear();
    DecodeTest::OpenDecoder(DXVA2_ModeMPEG2_VLD, 784, 64);
    ASSERT_EQ(Decode(NewSurface(), Bitstream(Picture(0, 1))), S_OK);
    const std::vector<uint32_t>& batch = kernel.Submissions().end()[-2].words;
    EXPECT_EQ(batch[2], 0xA000u);
    EXPECT_EQ(batch[3], 0x00013022u);
    DestroyDecodeDevice(decoder);
    kernel.answerEscape = nullptr;

    EXPECT_EQ(escapes,
        (decltype(escapes){{2, 1, 1, 3, 0}, {3, 0, 0, 0, 5}, {4, 0, 0, 0, 0}, {2, 0, 1, 3, 0}}));
    EXPECT_EQ(MediaOs_ReadRegistryDword("Media Reset Count", 0, kReportKey), 6u);
    EXPECT_EQ(MediaOs_ReadRegistryDword("MPEG2 Decode Mode", 0, kReportKey), 4u);
}

TEST_P(Decoder, ReportsFinishedPicturesTheNewestFirst) {
    OpenDecoder();
    for (const uint32_t errors : {0, 0x40, 0x01}) {
        kernel.videoErrors = errors;
        ASSERT_EQ(DecodeNumbered(errors + 1), S_OK);
    }
    EXPECT_THAT(Reports(4), ElementsAre(202, GetParam() == sim::kGeneration6 ? 65 : 265, 1, 0));
    EXPECT_THAT(Reports(1), ElementsAre(0));

    kernel.videoErrors = 0;
    kernel.FailCallback(1, sim::ECallback::Render);
    EXPECT_EQ(DecodeNumbered(8), E_OUTOFMEMORY);
    kernel.execution = sim::EExecution::Lagging;
    ASSERT_EQ(DecodeNumbered(9), S_OK);
    EXPECT_THAT(Reports(2), ElementsAre(0, 0));
    kernel.Finish();
    EXPECT_THAT(Reports(2), ElementsAre(9, 0));

    kernel.execution = sim::EExecution::AtOnce;
    for (const uint8_t number : {1, 2, 3})
        ASSERT_EQ(DecodeNumbered(number), S_OK);
    EXPECT_THAT(Reports(2), ElementsAre(3, 2));
    EXPECT_THAT(Reports(2), ElementsAre(1, 0)) << "what had no room comes with the next answer";
}

TEST_P(Decoder, TellsAddressesInTheFormOfItsAdapter) {
    SetFlag(NarrowVideoAddresses, false);
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "PreDeblocking", 1);
    sim::SetRegistryValue(HKEY_CURRENT_USER, kUserKeyPath, "ReferencePicture", 5);
    OpenDecoder();
    ASSERT_EQ(Decode(surfaces[0], Bitstream(Picture(0))), S_OK);
    const sim::SSubmission& batch = kernel.Submissions().end()[-2];
    const auto buffers = Commands("PipeBuffers").at(0);
    const bool isWide = GetParam() == sim::kGeneration7_5;
    EXPECT_EQ(buffers[0], isWide ? 0x70020038u : 0x70020016u);
    EXPECT_EQ(buffers[1], AddressOf(surfaces[0]) | !isWide);
    EXPECT_TRUE(!isWide || buffers[3] == (1 << 1 | 1)) << "behind the address";
    EXPECT_EQ(buffers[isWide ? 21 : 8], AddressOf(surfaces[0]));
    EXPECT_EQ(Commands("Mpeg2SliceData").at(3).data.at(0), 64);
    EXPECT_EQ(batch.patches.empty(), !isWide);
    if (!isWide) {
        const auto block = std::ranges::find(batch.words, 0xF0040005);
        EXPECT_EQ(block[1] >> 29, GetParam() == sim::kGeneration6 ? 4u : 6u);
    }
}

TEST_P(Decoder, StoresItsStatusThroughTheTableThatItsPatchesName) {
    for (const bool isGlobal : {GetParam() != sim::kGeneration7_5, true}) {
        OpenDecoder();
        ASSERT_EQ(Decode(surfaces[0], Bitstream(Picture(0))), S_OK);
        for (const char* name : {"WriteMemory", "SaveRegister"})
            EXPECT_EQ(Commands(name).at(0)[0] >> 22 & 1, isGlobal) << name;
        kernel.adapterBlock.SetBit(46, 11); // the same for all addresses
        Open();
    }
}

TEST_P(Decoder, AsksForALongerBufferWhenAPictureDoesNotFit) {
    Open();
    kernel.firstCommandBufferSize = 512;
    OpenDecoder();
    EXPECT_EQ(DecodeNumbered(1), S_OK);
    EXPECT_EQ(Commands("Mpeg2SliceData").size(), 4u);
}

TEST_P(Decoder, LeavesNothingBehindWhenItsCreationFails) {
    SetFlag(PartialMpeg2Pictures);
    SetFlag(Mpeg2Settings);
    Open();
    const size_t objects = kernel.CountOpenObjects() + 2; // the contexts stay with the device
    const auto create = [&] {
        if (CreateDecoder(DXVA2_ModeMPEG2_VLD, 32, 32) == S_OK)
            DestroyDecodeDevice(decoder);
        EXPECT_LE(kernel.CountOpenObjects(), objects);
    };
    kernel.FailCallback(2, sim::ECallback::CreateContext);
    EXPECT_EQ(CreateDecoder(DXVA2_ModeMPEG2_VLD, 32, 32), E_OUTOFMEMORY);
    EXPECT_GT(WithEachAllocationFailing(create), 2u);
    for (const auto kind :
        {sim::ECallback::Allocate, sim::ECallback::Lock, sim::ECallback::CreateSemaphore}) {
        uint32_t number = 0;
        do {
            kernel.FailCallback(++number, kind, E_OUTOFMEMORY, 2);
            create();
        } while (kernel.StopFailingCallbacks());
    }
}

TEST_P(Decoder, AllocatesNothingForAPicture) {
    SetFlag(BlitsWaitForOtherContexts);
    OpenDecoder();
    ASSERT_EQ(DecodeNumbered(1), S_OK);
    BeginFrame(surfaces[1]);
    const uint32_t signals = kernel.Calls(sim::ECallback::SignalSemaphores);
    uint32_t allocations = 0;
    beforeExecute = [&] { allocations = kernel.Calls(sim::ECallback::Allocate); };
    ASSERT_EQ(Execute(Bitstream(Picture(0))), S_OK);
    EXPECT_EQ(kernel.Calls(sim::ECallback::Allocate), allocations);
    EXPECT_EQ(kernel.Calls(sim::ECallback::SignalSemaphores), signals + 1)
        << "whoever shows the picture before need not wait for this one";
}

} // namespace
