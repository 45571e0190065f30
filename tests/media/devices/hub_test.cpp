/*
 * Opens the hub and the desktop compositor as a client would and checks their answers to extension
 * calls. The fixture sets two adapter flags, then each test opens the device it needs, and the
 * shared handle names whatever was opened last. So Ask reaches the hub after List, and the
 * compositor once a sub-device was opened in its place. A client must answer the compositor's
 * challenge before Compose submits anything.
 */
#include "media/devices/sub_devices/hub.h"

#include "crypto/sha256.h"
#include "media/devices/sub_devices/desktop_compositor.h"
#include "media/os/guids.h"
#include "services/adapter_flag.h"
#include "support/media/media_test.h"

namespace Media {
namespace {

using testing::Contains;
using testing::Not;

class Hub : public MediaTest {
protected:
    // The flags must be set before a test opens the device, so they are set here and not in the
    // tests.
    Hub() {
        SetFlag(EAdapterFlag::DesktopCompositorHardware);
        SetFlag(EAdapterFlag::DesktopCompositor);
    }

    // The block is as long as the type of the output, so a test gives a wrong length by passing a
    // wrong type. The length that comes back is kept in size.
    template <class Function, class Record>
    HRESULT Ask(Function function, Record& output, GUID guid = {}) {
        return CallExtension(handle, UINT(function), BytesOf(guid), BytesOf(output), &size);
    }

    // Opens everything anew, so a flag that was changed since the last call counts. The array
    // isn't cleared and only its first count entries are returned. Three sub-devices must report a
    // size of 48 bytes.
    std::vector<GUID> List() {
        Open();
        EXPECT_EQ(CreateDecodeDevice(kSubDeviceHubGuid, handle), S_OK);
        uint32_t count = 0;
        std::array<GUID, 8> guids;
        EXPECT_EQ(Ask(EHubFunction::GetSubDeviceCount, count), S_OK);
        EXPECT_EQ(Ask(EHubFunction::GetSubDevices, guids), S_OK);
        EXPECT_EQ(size, count * sizeof(GUID));
        return {guids.begin(), guids.begin() + count};
    }

    // Answers the compositor's challenge as a client with this key would.
    bool IsLetIn(std::string_view key) {
        std::array<uint8_t, 20> handshake;
        EXPECT_EQ(Ask(ECompositorFunction::GetChallenge, handshake), S_OK);
        std::vector<uint8_t> message(key.begin(), key.end());
        // The digest is made of the key followed by the 16 bytes of the challenge, and its first
        // 16 bytes take the challenge's place.
        message.insert(message.end(), handshake.begin(), handshake.begin() + 16);
        std::copy_n(crypto::Sha256Digest(message).begin(), 16, handshake.begin());
        EXPECT_EQ(Ask(ECompositorFunction::AnswerChallenge, handshake), S_OK);
        // A wrong answer is no failed call: S_OK comes back either way, and byte 16 tells whether
        // the client was let in.
        return handshake[16] == 0;
    }

    HANDLE handle = nullptr;
    UINT size = 0;
};
INSTANTIATE_TEST_SUITE_P(, Hub, testing::Values(sim::kGeneration7), NameOfGeneration);

TEST_P(Hub, ListsWhatTheAdapterHasAndRefusesBadBlocks) {
    EXPECT_THAT(List(), testing::IsSupersetOf({kProcessingPolicyGuid, kDesktopCompositorGuid}));
    // Eight bytes where a count of four is expected. Blocks that are too long are refused like
    // those that are too short.
    uint64_t tooLong;
    EXPECT_EQ(Ask(EHubFunction::GetSubDeviceCount, tooLong), E_INVALIDARG);
    std::array<uint8_t, 20> tooShort;
    EXPECT_EQ(Ask(EHubFunction::GetSubDevices, tooShort), E_INVALIDARG);
    EXPECT_EQ(size, UINT32_MAX);
    EXPECT_EQ(Ask(EHubFunction::GetCaps, tooLong, kJpegGuid), E_INVALIDARG);
    uint16_t halfACount;
    EXPECT_EQ(
        Ask(EHubFunction::GetInputFormatCount, halfACount, kDesktopCompositorGuid), E_INVALIDARG);

    // A failed creation leaves the hub as it was.
    std::array<uint32_t, 4> tooWide = {1921, 1080};
    EXPECT_EQ(Ask(EHubFunction::Create, tooWide, kDesktopCompositorGuid), E_INVALIDARG);
    D3DDDIFORMAT format;
    EXPECT_EQ(Ask(EHubFunction::GetInputFormats, format, kDesktopCompositorGuid), S_OK);
    EXPECT_EQ(format, FourCc("NV12"));

    SetFlag(EAdapterFlag::DesktopCompositor, false);
    EXPECT_THAT(List(), Not(Contains(kDesktopCompositorGuid)));
}

TEST_P(Hub, ComposesTheDesktopOnlyForAClientThatKnowsTheKey) {
    Open();
    sim::SResource* target = device->CreateRenderTarget(64, 64);
    device->Flush();
    kernel.keepsSubmissions = true;
    kernel.execution = sim::EExecution::Discarding;
    std::array<uint32_t, 4> parameters = {64, 64};
    ASSERT_EQ(OpenSubDevice(kDesktopCompositorGuid, BytesOf(parameters), handle), S_OK);
    const D3DDDIARG_SETDECODERENDERTARGET setTarget{handle, target->handle, 0};
    ASSERT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnSetDecodeRenderTarget, &setTarget), S_OK);
    std::array<uint32_t, 6> record = {1, 0, 0, 0, 1, 0};
    // Holds the record by reference: later changes to it are sent, and what the compositor writes
    // back is seen.
    const auto compose = [&] {
        return CallExtension(handle, UINT(ECompositorFunction::Compose), BytesOf(record), {});
    };

    EXPECT_EQ(compose(), E_INVALIDARG);
    EXPECT_FALSE(IsLetIn("another key"));
    EXPECT_EQ(compose(), E_INVALIDARG);
    EXPECT_TRUE(kernel.Submissions().empty());

    ASSERT_TRUE(IsLetIn(kTestCompositorKey));
    EXPECT_EQ(compose(), S_OK);
    ASSERT_EQ(kernel.Submissions().size(), 1u);
    EXPECT_EQ(kernel.Submissions()[0].words.size(), 6u);
    EXPECT_EQ(kernel.Submissions()[0].words[3], 0x0001B001u);
    // A wrong first word gets a status of its own, and the right value is written back into the
    // record.
    record[0] = 7;
    EXPECT_EQ(compose(), 0x4002);
    EXPECT_EQ(record[0], 1u);

    // The client is still let in and the record is right again, so the refusal comes from the lost
    // target.
    device->Destroy(target);
    EXPECT_EQ(compose(), E_INVALIDARG);
}

TEST_P(Hub, AdvisesAgainstLargePicturesOnTheOldGenerationAlone) {
    // Generation 7 says yes to 1280x720 and no to 1281x721, which generation 9 accepts.
    for (auto [generation, width, height, answer] : {std::array<uint32_t, 4>{7, 1280, 720, 1},
             {7, 1281, 721, 0}, {9, 1281, 721, 1}, {6, 640, 480, 0}}) {
        OpenAs(generation);
        ASSERT_EQ(CreateDecodeDevice(kSubDeviceHubGuid, handle), S_OK);
        // The 99 is in the place of the answer, so an answer that is never written fails the test.
        std::array<uint32_t, 7> query = {1, 0, width, height, 1920, 1080, 99};
        EXPECT_EQ(Ask(EHubFunction::GetCaps, query, kProcessingPolicyGuid), S_OK);
        EXPECT_EQ(query[6], answer) << generation << " " << width;
    }
}

} // namespace
} // namespace Media
