// What both encoders share, tried with AVC: creation, questions, stages, status and refusals.

#include <random>

#include "avc_pictures.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/stand_ins.h"
#include "kernel_runs.h"
#include "media/devices/sub_devices/hub.h"
#include "media/os/dxva_registry.h"
#include "support/allocation_failures.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using enum EAdapterFlag;
using enum EEncodeFunction;
using enum EPictureType;
using sim::ECallback;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

enum EStage : uint32_t { kMacroblocks, kScaling, kHme, kRate, kPacking };

class Encoder : public AvcEncodeTest {
protected:
    template <class Answer>
    Answer AskHub(EHubFunction function, GUID guid) {
        HANDLE hub;
        EXPECT_EQ(CreateDecodeDevice(kSubDeviceHubGuid, hub), S_OK);
        Answer answer{};
        EXPECT_EQ(CallExtension(hub, UINT(function), BytesOf(guid), BytesOf(answer)), S_OK);
        return answer;
    }
    template <class Answer>
    Answer Ask(EEncodeFunction function) {
        Answer answer{};
        EXPECT_EQ(
            CallExtension(encoder, UINT(function), {}, BytesOf(answer).first(sizeof answer - 1)),
            E_INVALIDARG);
        EXPECT_EQ(CallExtension(encoder, UINT(function), {}, BytesOf(answer)), S_OK);
        return answer;
    }
    // Else the kernel-mode driver orders them by what they name.
    void OrderEnginesBySemaphores() {
        SetFlag(MediaSemaphores);
        SetFlag(BlitsWaitForOtherContexts);
    }
    sim::SResource* CreateLike(const sim::SResource* surfaces, UINT height) {
        sim::SResourceDescription description = surfaces->description;
        description.height = height;
        return device->CreateResource(description);
    }
    BYTE& FirstByteOf(const D3d::D3DSUBRESOURCE& surface) {
        return kernel.FindAllocation(surface.GetAllocationHandle())->Bytes()[0];
    }
    static void Configure(const char* name, uint32_t value) {
        sim::SetRegistryValue(HKEY_LOCAL_MACHINE, kMachineKeyPath, name, value);
    }
    static uint32_t Reported(const char* name) {
        return MediaOs_ReadRegistryDword(name, ~0u, kReportKey);
    }

    const SAvcRequest idr{I, 0, 0, 0};
    const SAvcRequest predicted{P, 1, 1, 2, {0}};
    const SAvcRequest between{B, 2, 2, 1, {0}, {1}};
};
ON_EACH_GENERATION(Encoder);

TEST_P(Encoder, BothAreListedWithTheirFormatsAndCaps) {
    Open();
    const auto list = [&] { return AskHub<std::array<GUID, 8>>(EHubFunction::GetSubDevices, {}); };
    for (const GUID& guid : {kAvcEncoderGuid, kMpeg2EncoderGuid}) {
        EXPECT_THAT(list(), Contains(guid));
        EXPECT_EQ(AskHub<UINT>(EHubFunction::GetInputFormatCount, guid), 1u);
        EXPECT_EQ(AskHub<UINT>(EHubFunction::GetInputFormats, guid), FourCc("NV12"));
        EXPECT_EQ(AskHub<UINT>(EHubFunction::GetOutputFormats, guid), 41u);
    }
    using SWords = std::array<UINT, 5>;
    EXPECT_THAT(AskHub<SWords>(EHubFunction::GetCaps, kAvcEncoderGuid),
        ElementsAre(
            GetParam() == sim::kGeneration6 ? 0x1FA5FB : 0x25FA5FB, 5, 1920, 1200, 0xC0601));
    EXPECT_THAT(AskHub<SWords>(EHubFunction::GetCaps, kMpeg2EncoderGuid),
        ElementsAre(
            GetParam() == sim::kGeneration7_5 ? 0x7BA5FD : 0x3BA5FD, 5, 1920, 1200, 0x10101));

    HANDLE hub;
    ASSERT_EQ(CreateDecodeDevice(kSubDeviceHubGuid, hub), S_OK);
    GUID guid = kAvcEncoderGuid;
    std::array<UINT, 4> small;
    UINT size;
    EXPECT_EQ(CallExtension(hub, UINT(EHubFunction::GetCaps), BytesOf(guid), BytesOf(small), &size),
        E_INVALIDARG);
    EXPECT_EQ(size, 20u);

    Configure("AVC Encode", 2);
    EXPECT_THAT(list(), Not(Contains(kAvcEncoderGuid)));
    EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, kFull, 64, 48), E_FAIL);
}

TEST_P(Encoder, IsCreatedOnlyForWhatItCanDo) {
    EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, kFull, 1920, 1200), S_OK);
    EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, kFull, 1921, 1080), E_INVALIDARG);
    EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, kFull, 1280, 0), E_INVALIDARG);
    EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, 8, 64, 48), E_INVALIDARG);
    EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, kFull, 1, 1), S_OK);
    EXPECT_EQ(CreateEncoder(kMpeg2EncoderGuid, kPackOnly, 64, 48),
        GetParam() == sim::kGeneration6 ? E_INVALIDARG : S_OK);

    for (const char* name : {"olmtab600.bin", "olmtab700.bin", "olmtab750.bin"})
        PutSystemFile(name, std::vector<uint8_t>(100));
    EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, kPackOnly, 64, 48), E_FAIL);
}

TEST_P(Encoder, CountsWhileItIsOpen) {
    SetFlag(NoDecodeLockWithEncoder);
    OpenAvc(kFull);
    HANDLE first = std::exchange(encoder, nullptr);
    ASSERT_EQ(CreateEncoder(kAvcEncoderGuid, kFull, 64, 48), S_OK);
    for (const HANDLE handle : {first, std::exchange(encoder, nullptr)}) {
        EXPECT_NE(GetMediaDevice().encoderCount, 0u);
        EXPECT_EQ(DestroyDecodeDevice(handle), S_OK);
    }
    EXPECT_EQ(GetMediaDevice().encoderCount, 0u);
}

TEST_P(Encoder, WritesIntoNoSurfaceThatIsMadeAfterTheRequest) {
    OpenAvc(kPackOnly);
    kernel.execution = sim::EExecution::Lagging;
    ASSERT_EQ(EncodeAvc(idr), S_OK);
    const sim::SResourceDescription description = reconstructed->description;
    device->Destroy(reconstructed);
    reconstructed = device->CreateResource(description);
    kernel.Finish();
    EXPECT_NE(Commands("PipeBuffers").at(0)[1] & ~63u, AddressOf(reconstructed));
}

TEST_P(Encoder, BorrowsGpuContextsWhereItGetsNone) {
    constexpr uint32_t kSecondVideoSlot = 3;
    for (const uint32_t slot : {kVideoSlot, kSecondVideoSlot}) {
        SCOPED_TRACE(slot);
        Open();
        encoder = nullptr;
        kernel.FailCallback(1, ECallback::CreateContext, E_OUTOFMEMORY, 100);
        EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, kSearchThenPack, 64, 48), E_OUTOFMEMORY);
        kernel.StopFailingCallbacks();

        ASSERT_EQ(GetMediaDevice().CreateGpuContext(slot, kVideoEngine), S_OK);
        kernel.FailCallback(1, ECallback::CreateContext, E_OUTOFMEMORY, 100);
        OpenAvc(kFull);
        GetMediaDevice().DestroyGpuContext(slot);
        for (const SAvcRequest& request : {idr, predicted}) {
            EXPECT_EQ(EncodeAvc(request), S_OK);
            EXPECT_EQ(Submissions().back().node, kVideoEngine);
            EXPECT_EQ(QueryStatus(1)[0].status, EEncodeStatus::Done);
        }
        kernel.StopFailingCallbacks();
    }
}

TEST_P(Encoder, DescribesTheBuffersOfItsMode) {
    using SRow = std::array<UINT, 5>;
    const auto rows = [&] {
        std::vector<SRow> all;
        for (const SEncodeBufferDescription& each : DescribeBuffers())
            all.push_back(
                {UINT(each.type), each.width, each.height, each.count, each.isInSystemMemory});
        return all;
    };
    const SRow kSequence{160, 1096, 1, 1, 1}, kPicture{161, 196, 1, 1, 1},
        kSlice{162, 868, 1, 1, 1};
    const SRow kMatrices{163, 524, 1, 1, 1}, kBitstream{164, 960, 1620, 3, 0};
    ASSERT_EQ(CreateEncoder(kAvcEncoderGuid, kFull, 1920, 1080), S_OK);
    EXPECT_THAT(rows(),
        ElementsAre(kSequence, kPicture, kSlice, kMatrices, kBitstream, SRow{167, 296, 1, 1, 1}));
    EXPECT_THAT((Ask<std::array<UINT, 8>>(GetMacroblockLayout)),
        ElementsAre(32, 16, 16, 64, 32, 524288, 524288, 128));

    ASSERT_EQ(CreateEncoder(kAvcEncoderGuid, kPackOnly, 1920, 1080), S_OK);
    EXPECT_EQ(SetCallerControl(true), S_OK);
    EXPECT_EQ(Ask<SEncodeControl>(GetControl).flags, 0u) << "it has no search to steer";
    EXPECT_THAT(rows(), ElementsAre(kSequence, kPicture, kSlice, kMatrices, kBitstream,
                            SRow{165, 192, 8192, 6, 0}));
    ASSERT_EQ(CreateEncoder(kAvcEncoderGuid, kPackOnly, 1920, 1200), S_OK);
    EXPECT_GE(192u * rows().back()[2], 1'754'112u);

    ASSERT_EQ(CreateEncoder(kAvcEncoderGuid, kSearchOnly, 640, 480), S_OK);
    EXPECT_EQ(Ask<SEncodeControl>(GetControlCaps).flags, 1u << 20);
    EXPECT_EQ(SetCallerControl(true), S_OK);
    EXPECT_EQ(SetCallerControl(false), S_OK);
    EXPECT_EQ(Ask<SEncodeControl>(GetControl).flags, 1u << 20);
    EXPECT_THAT(rows(),
        ElementsAre(kSequence, kPicture, kSlice, SRow{165, 192, 1244, 6, 0},
            SRow{169, 1024, 1, 1, 1}, SRow{170, 96, 1200, 6, 0}, SRow{171, 48, 1200, 6, 0}));

    SEncodeBufferDescription room[6];
    D3DDDIFORMAT format;
    SEncodeBufferLists lists{4, sizeof room, &format, room};
    EXPECT_EQ(
        CallExtension(encoder, UINT(GetBufferDescriptions), {}, BytesOf(lists)), E_INVALIDARG);
    EXPECT_EQ(CallExtension(encoder, 259, {}, {}), E_INVALIDARG);
}

TEST_P(Encoder, SubmitsTheStagesOfEachModeInOrder) {
    const std::vector<uint32_t> packing = {kPacking, kPacking, kPacking};
    for (const uint16_t functions : {kSearchOnly, kPackOnly, kSearchThenPack, kFull}) {
        OpenAvc(functions);
        for (const SAvcRequest& request : {idr, predicted, between, idr, predicted}) {
            SCOPED_TRACE(testing::Message() << functions << ", type " << int(request.picture.type));
            const auto expect = [&](EEncodeFunction function, std::vector<uint32_t> stages) {
                ASSERT_EQ(
                    Encode(function, request.picture.source.index, GetBuffers(request)), S_OK);
                EXPECT_EQ(Stages(), stages);
                for (const sim::SSubmission& batch : Submissions()) {
                    const uint32_t stage = batch.words[3] >> 2 & 7;
                    EXPECT_EQ(batch.words[3] & 0xFFE3,
                        0x6100u | functions << 5 | uint32_t(request.picture.type));
                    EXPECT_EQ(batch.node, stage == kPacking);
                }
                const SEncodeStatusReport report = QueryStatus(1)[0];
                EXPECT_EQ(report.status, EEncodeStatus::Done);
                EXPECT_EQ(report.function, function == Search ? Search : Pack);
                EXPECT_EQ(report.feedbackNumber, request.picture.feedbackNumber);
            };
            std::vector<uint32_t> kernels = {kScaling, kHme, kMacroblocks};
            if (request.picture.type == I)
                std::erase(kernels, kHme);
            if (functions == kFull) {
                kernels.insert(kernels.end(), packing.begin(), packing.end());
                expect(SearchAndPack, kernels);
                continue;
            }
            kernels.push_back(kMacroblocks); // the tag
            if (functions & kSearchOnly)
                expect(Search, kernels);
            if (functions & kPackOnly)
                expect(Pack, packing);
        }
        for (const auto& [function, needs] :
            {std::pair(Search, kSearchOnly), {Pack, kPackOnly}, {SearchAndPack, kFull}}) {
            if (functions != kFull && !(functions & needs)) {
                EXPECT_EQ(Encode(function, 0, GetBuffers(idr)), E_INVALIDARG);
            }
        }
    }
}

TEST_P(Encoder, NeverWaitsForASignalThatWillNotCome) {
    OpenAvc(kSearchThenPack);
    const auto turns = [&](EEncodeFunction function, const SAvcRequest& request) {
        const uint32_t waits = kernel.Calls(ECallback::WaitForSemaphores);
        const uint32_t signals = kernel.Calls(ECallback::SignalSemaphores);
        EXPECT_EQ(Encode(function, request.picture.source.index, GetBuffers(request)), S_OK);
        return std::string(kernel.Calls(ECallback::WaitForSemaphores) - waits, 'w') +
               std::string(kernel.Calls(ECallback::SignalSemaphores) - signals, 's');
    };
    EXPECT_EQ(turns(Pack, idr), "s") << "nothing has been searched";
    EXPECT_EQ(turns(Search, predicted), "ws") << "it reads what has been packed";
    EXPECT_EQ(turns(Pack, predicted), "ws");
    EXPECT_EQ(turns(Search, between), "ws");
    EXPECT_EQ(turns(Pack, between), "ws") << "its macroblocks' records have been read";
    for (const char* expected : {"s", "s", "s", "ws"})
        EXPECT_EQ(turns(Search, idr), expected) << "a semaphore counts to three";
}

TEST_P(Encoder, ReportsEachPictureOnceTheNewestFirst) {
    using enum EEncodeStatus;
    OpenAvc(kPackOnly);
    const auto encode = [&](uint32_t number) {
        SAvcRequest request = idr;
        request.picture.feedbackNumber = number;
        request.picture.reconstructed.index = number % kSurfaceCount;
        ASSERT_EQ(EncodeAvc(request), S_OK);
    };
    const auto query = [&] {
        std::vector<std::pair<EEncodeStatus, UINT>> answers;
        for (const SEncodeStatusReport& report : QueryStatus(3))
            answers.emplace_back(report.status, report.feedbackNumber);
        return answers;
    };
    const bool isVorn6 = GetParam() == sim::kGeneration6;
    kernel.mediaRegisters = {
        {isVorn6 ? 0x12420 : 0x124A0, 4711}, {isVorn6 ? 0x12418 : 0x124B4, 3 << 16}};
    encode(5);
    const SEncodeStatusReport report = QueryStatus(1)[0];
    EXPECT_EQ(std::tuple(report.picture, report.bitstreamSize, report.suggestedQpChange),
        std::tuple(5, 4711u, 3));

    encode(1);
    kernel.execution = sim::EExecution::Lagging;
    encode(2);
    using SAnswer = std::pair<EEncodeStatus, UINT>;
    EXPECT_THAT(query(), ElementsAre(SAnswer(Pending, 2), SAnswer(Done, 1), SAnswer(NoEntry, 0)));
    kernel.Finish();
    EXPECT_THAT(query(), ElementsAre(SAnswer(Done, 2), SAnswer(NoEntry, 0), SAnswer(NoEntry, 0)));

    // The engine is reset while it packs one of them.
    for (const uint32_t number : {3, 4, 5}) {
        kernel.execution = number == 4 ? sim::EExecution::Discarding : sim::EExecution::AtOnce;
        encode(number);
    }
    EXPECT_THAT(query(), ElementsAre(SAnswer(Done, 5), SAnswer(Failed, 4), SAnswer(Done, 3)));

    kernel.keepsSubmissions = false;
    for (uint32_t number = 1; number <= 513; ++number)
        encode(number);
    const auto all = QueryStatus(512);
    EXPECT_EQ(all[0].feedbackNumber, 513u);
    EXPECT_EQ(SAnswer(all[510].status, all[510].feedbackNumber), SAnswer(Done, 3));
}

TEST_P(Encoder, ReportsAPictureAsPendingWhileOnlyTheNextSearchIsDone) {
    using enum EEncodeStatus;
    OrderEnginesBySemaphores();
    OpenAvc(kSearchThenPack);
    ASSERT_EQ(EncodeAvc(idr), S_OK);
    kernel.execution = sim::EExecution::Lagging;
    SAvcRequest last = predicted;
    last.picture.isReference = false;
    ASSERT_EQ(EncodeAvc(last), S_OK);
    ASSERT_EQ(Encode(Search, 0, GetBuffers(idr)), S_OK);
    const auto statuses = [&] {
        std::vector<EEncodeStatus> all;
        for (const SEncodeStatusReport& report : QueryStatus(3))
            all.push_back(report.status);
        return all;
    };
    kernel.queues.RunUpTo(kernel.queues.SubmittedCount());
    EXPECT_THAT(statuses(), ElementsAre(Done, Pending, Done));
    kernel.Finish();
    EXPECT_THAT(statuses(), ElementsAre(Done, Done, Done)) << "with both of the first picture";
}

// The kernels run ahead of the video engine as far as the encoder lets them.
TEST_P(Encoder, PacksEachPictureFromItsOwnRecordsHoweverLate) {
    // The macroblock kernel leaves a command for each macroblock. These say whose they are, and
    // the first ends its slice.
    constexpr uint32_t kKernelsForMacroblocks = 24;
    OrderEnginesBySemaphores();
    kernel.onMediaBatch = [](const sim::SMediaBatch& batch) {
        for (const sim::SMediaDispatch& dispatch : batch.dispatches) {
            if (WordsOf(dispatch.kernel)[1] >= kKernelsForMacroblocks)
                continue;
            uint32_t record[16] = {0x71490009};
            record[10] = dispatch.surfaces.at(3).address;
            record[11] = 0x05000000;
            std::memcpy(dispatch.surfaces.at(0).memory.data(), record, sizeof record);
        }
    };
    for (const uint32_t seed : GetSeeds(12)) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        kernel.execution = sim::EExecution::AtOnce;
        sequence.referenceCount = 1 + random() % 6;
        OpenAvc(kFull);
        kernel.execution = sim::EExecution::Lagging;
        kernel.lag = 100;
        kernel.queues.seed = 1 + seed;
        earlierCommands.clear();
        const uint32_t betweenOfEight = random() % 8;
        std::vector<uint8_t> anchors;
        uint16_t frameNum = 0;
        uint8_t surface = 0;
        for (uint16_t shown = 0; shown < 24; ++shown) {
            do {
                surface = (surface + 1) % kSurfaceCount;
            } while (std::ranges::count(anchors, surface));
            const bool isBetween = shown > 0 && random() % 8 < betweenOfEight;
            SAvcRequest request(shown == 0  ? I
                                : isBetween ? B
                                            : P,
                surface, frameNum % 16, shown, anchors,
                isBetween ? anchors : std::vector<uint8_t>());
            request.picture.control = random() % 2;
            ASSERT_EQ(EncodeAvc(request), S_OK);
            if (isBetween)
                continue;
            ++frameNum;
            anchors.push_back(surface);
            if (anchors.size() > sequence.referenceCount)
                anchors.erase(anchors.begin());
        }
        kernel.Finish();

        std::ranges::move(
            std::exchange(kernel.videoCommands, {}), std::back_inserter(earlierCommands));
        uint32_t source = 0, count = 0;
        for (const sim::SVideoCommand& command : earlierCommands) {
            if (command.name == "PipeBuffers") {
                source = command[command.words.size() == 58 ? 7 : 3] & ~63u;
            } else if (command.name == "AvcMacroblock") {
                EXPECT_EQ(command[10], source) << "picture " << count;
                ++count;
            }
        }
        EXPECT_EQ(count, 24u);
    }
}

TEST_P(Encoder, ReducesAFrameForFieldsOnlyOnceItIsPacked) {
    OrderEnginesBySemaphores();
    sequence.frameMacroblocksOnly = false;
    OpenAvc(kFull);
    kernel.execution = sim::EExecution::Lagging;
    kernel.lag = 100;
    std::vector<bool> isPacked;
    kernel.onMediaBatch = [&](const sim::SMediaBatch& batch) {
        for (const sim::SMediaDispatch& dispatch : batch.dispatches) {
            if (WordsOf(dispatch.kernel)[1] == AvcKernel::kScaleFields &&
                dispatch.surfaces.at(0).address == AddressOf(reconstructed, 0))
                isPacked.push_back(!Commands("AvcSlice").empty());
        }
    };
    SAvcRequest field = predicted;
    field.picture.coding = 1;
    ASSERT_EQ(EncodeAvc(idr), S_OK);
    ASSERT_EQ(EncodeAvc(field), S_OK);
    kernel.Finish();
    EXPECT_THAT(isPacked, ElementsAre(true));
}

TEST_P(Encoder, ReportsItsSettingsWithTheFirstRequest) {
    SetFlag(SuperHme);
    SetFlag(EncodeWalker);
    Configure("AVC Encode HME", 0);
    AddRateControl(sequence);
    OpenAvc(kFull);
    EXPECT_EQ(Send(SearchAndPack, 0, GetBuffers(idr)), S_OK) << "without a bitstream buffer";
    EXPECT_THAT(Submissions(), IsEmpty());
    EXPECT_EQ(Reported("AVC Encode Mode"), 4u);
    EXPECT_EQ(Reported("AVC Encode BRC Mode"), 1u);
    EXPECT_EQ(Reported("Encode HW Walker"), 1u);
    EXPECT_EQ(Reported("AVC Encode SuperHME"), ~0u);
    MediaOs_WriteReportValue("AVC Encode Mode", 9);
    EXPECT_EQ(EncodeAvc(idr), S_OK);
    EXPECT_EQ(Reported("AVC Encode Mode"), 9u);
}

TEST_P(Encoder, RefusesBadRequestsBeforeItSubmitsAnything) {
    struct SSent : SAvcRequest {
        SAvcSequenceParameters sequence;
        std::function<void(SBuffers&)> edit = [](SBuffers&) {};
    };
    const auto add = [](EEncodeBuffer type, UINT size, UINT offset = 0) {
        return [=](SSent& r) {
            r.edit = [=](SBuffers& buffers) {
                buffers.emplace_back(type, std::vector<uint8_t>(std::min(size, 600u), 40));
                buffers.back().statedSize = size;
                buffers.back().offset = offset;
            };
        };
    };
    const auto cut = [](size_t which, size_t size) {
        return [=](SSent& r) { r.edit = [=](SBuffers& b) { b[which].bytes.resize(size); }; };
    };
    const auto editSlices = [](void (*change)(SAvcSliceParameters&)) {
        return [=](SSent& r) {
            r.edit = [=](SBuffers& b) {
                change(*reinterpret_cast<SAvcSliceParameters*>(b[1].bytes.data()));
            };
        };
    };
#define CASE(...)                                     \
    {                                                 \
#__VA_ARGS__, [&](SSent & r) { __VA_ARGS__; } \
    }
    const std::pair<const char*, std::function<void(SSent&)>> cases[] = {
        CASE(cut(0, 193)(r)),
        CASE(cut(1, 867)(r)),
        CASE(cut(1, 868 * 5)(r)),
        CASE(cut(2, 1095)(r)),
        CASE(r.edit = [](SBuffers& b) { b.erase(b.begin() + 1); }),
        CASE(add(EEncodeBuffer::Matrices, 523)(r)),
        CASE(add(EEncodeBuffer::Matrices, 524)(r)), // for picture parameters 40
        CASE(add(EEncodeBuffer::Display, 295)(r)),
        CASE(add(EEncodeBuffer::PackedHeaders, 16, 0xFFFFFFF8)(r)),
        CASE(add(EEncodeBuffer::PackedHeaders, 1 << 24)(r)),
        CASE(add(EEncodeBuffer::ControlTables, 100)(r)),
        CASE(add(EEncodeBuffer::Bitstream, 4)(r)),    // no such subresource
        CASE(add(EEncodeBuffer::ControlInput, 4)(r)), // not bound
        CASE(r.sequence.width = 65),
        CASE(r.sequence.height = 49),
        CASE(r.sequence.height = 0),
        CASE(r.sequence.width = 48), // its references have another size
        CASE(r.sequence.id = 6),
        CASE(r.sequence.profile = 110),
        CASE(r.sequence.log2MaxFrameNumMinus4 = 13),
        CASE(r.sequence.orderCountType = 3),
        CASE(r.picture.sequenceId = 1),
        CASE(r.picture.id = r.slice.pictureId = 12),
        CASE(r.slice.pictureId = 1),
        CASE(r.picture.type = EPictureType{4}),
        CASE(r.picture.coding = 1),
        CASE(r.picture.coding = 2),
        CASE(r.picture.isIdr = true),
        CASE(r.picture.reconstructed.index = kSurfaceCount),
        CASE(r.picture.source.index = kSurfaceCount),
        CASE(r.picture.reconstructed = r.picture.references[0]),
        CASE(r.picture.references[0].index = 5),               // never coded
        CASE(r.edit = [](SBuffers& b) { b[0].bytes[4] = 2; }), // two slices
        CASE(r.edit = [](SBuffers& b) { b[0].bytes[4] = 0; }),
        CASE(r.slice.type = 1),
        CASE(r.slice.type = 3),
        CASE(r.slice.countsMinusOne[0] = 32),
        CASE(r.slice.countsMinusOne[0] = 16), // only fields may have so many
        CASE(r.slice.lists[0][0].index = 1),
        CASE(r.slice.lists[0][0].index = 16),
        CASE(r.slice.lists[0][0].index = 127),
        CASE(r.slice.countsMinusOne[0] = 2, r.slice.lists[0][1].index = 127), // and one behind it
        CASE(r.slice.lumaLog2Denominator = 8),
        CASE(editSlices([](SAvcSliceParameters& s) { s.firstMacroblock = 1; })(r)),
    };
#undef CASE
    OpenAvc(kFull);
    ASSERT_EQ(EncodeAvc(idr), S_OK);
    const auto send = [&](const SSent& sent) {
        SBuffers buffers = GetBuffers(sent);
        buffers.emplace_back(EEncodeBuffer::Sequence, sent.sequence);
        sent.edit(buffers);
        return EncodeBuffers(sent.picture.source.index, buffers);
    };
    // What tells the picture apart, and stays as the buffers take their turns.
    const auto essence = [&] {
        std::vector<std::vector<uint32_t>> words;
        for (const char* name : {"AvcPicture", "AvcReferences", "AvcSlice", "InsertBits"}) {
            for (const sim::SVideoCommand& command : Commands(name))
                words.push_back(command.words);
        }
        return words;
    };
    ASSERT_EQ(send({predicted, sequence}), S_OK);
    const auto expected = essence();
    for (const auto& [name, change] : cases) {
        SCOPED_TRACE(name);
        SSent sent{predicted, sequence};
        change(sent);
        EXPECT_EQ(send(sent), E_INVALIDARG);
        EXPECT_THAT(Submissions(), IsEmpty());
        ASSERT_EQ(send({predicted, sequence}), S_OK);
        EXPECT_EQ(essence(), expected);
    }
}

TEST_P(Encoder, RefusesResourcesThatAreGoneOrTooSmall) {
    OpenAvc(kPackOnly);
    const auto expectRefusal = [&] {
        EXPECT_EQ(EncodeAvc(idr), E_INVALIDARG);
        EXPECT_THAT(Submissions(), IsEmpty());
    };
    const auto newSurface = [&](UINT width, UINT height) {
        return device->CreateResource({.format = FourCc("NV12"),
            .width = width,
            .height = height,
            .flags = D3DDDI_RESOURCEFLAGS::DecodeRenderTarget});
    };
    EXPECT_EQ(Bind(sources, EEncodeBuffer::Picture), E_INVALIDARG);
    for (sim::SResource* wrong : {newSurface(64, 32), newSurface(1024, 64), newSurface(64, 256),
             videoBuffers[EEncodeBuffer::Bitstream]}) {
        Bind(wrong, EEncodeBuffer::Reconstructed);
        expectRefusal();
    }
    Bind(reconstructed, EEncodeBuffer::Reconstructed);
    Bind(device->CreateResource({.format = D3DDDIFMT_P8,
             .width = 64,
             .height = 4,
             .flags = D3DDDI_RESOURCEFLAGS::DecodeCompressedBuffer}),
        EEncodeBuffer::MacroblockData);
    expectRefusal();
    Bind(videoBuffers[EEncodeBuffer::MacroblockData], EEncodeBuffer::MacroblockData);
    ASSERT_EQ(EncodeAvc(idr), S_OK);

    device->Destroy(reconstructed);
    expectRefusal();
    Bind(newSurface(64, 64), EEncodeBuffer::Reconstructed);
    ASSERT_EQ(EncodeAvc(idr), S_OK);
    device->Destroy(std::exchange(sources, nullptr));
    expectRefusal();
}

TEST_P(Encoder, PacksSurfacesThatEndWithinAMacroblock) {
    sequence = AvcSequence(64, 40);
    OpenAvc(kPackOnly);
    const struct {
        UINT height, reconstructedHeight, chromaRow;
    } kCases[] = {{40, 40, 64}, {40, 64, 64}, {40, 48, 64}, {48, 40, 64}, {48, 64, 64},
        {64, 48, 64}, {48, 48, 48}};
    for (const auto& [height, reconstructedHeight, chromaRow] : kCases) {
        sources = CreateLike(sources, height);
        reconstructed = CreateLike(reconstructed, reconstructedHeight);
        Bind(reconstructed, EEncodeBuffer::Reconstructed);
        EXPECT_EQ(EncodeAvc(idr), S_OK);
        EXPECT_EQ(EncodeAvc(predicted), S_OK);
        EXPECT_EQ(Commands("VideoSurface").at(0)[4], chromaRow);
    }
    sequence.frameMacroblocksOnly = false;
    EXPECT_EQ(EncodeAvc(idr), E_INVALIDARG) << "it would have a fourth row";
}

TEST_P(Encoder, SeesWhatEachEngineWritesIntoSuchASurface) {
    constexpr uint32_t kPackingSlot = 4;
    sequence = AvcSequence(64, 40);
    OpenAvc(kPackOnly);
    sources = CreateLike(sources, 40);
    const MediaOsSurface source =
        MediaOsSurface::FromHandle(GetMediaDevice(), sources->handle, idr.picture.source.index);
    for (const uint32_t slot : {D3d::kMainSlot, kPackingSlot, kPackingSlot}) {
        EXPECT_TRUE(GetMediaDevice().WaitForResources(slot, source, D3d::EGpuUse::Write));
        const BYTE written = ++FirstByteOf(*source.GetSubresource());
        ASSERT_EQ(EncodeAvc(idr), S_OK);
        EXPECT_EQ(FirstByteOf(*D3d::GetWholePicture(*source.GetSubresource())), written);
    }
}

TEST_P(Encoder, ShowsWhatItHasPackedToACallerThatSearches) {
    OrderEnginesBySemaphores();
    sequence = AvcSequence(64, 40);
    OpenAvc(kPackOnly);
    reconstructed = CreateLike(reconstructed, 40);
    Bind(reconstructed, EEncodeBuffer::Reconstructed);
    D3d::D3DSUBRESOURCE& picture = *D3d::D3DRESOURCE::FromHandle(reconstructed->handle)
                                        ->GetSubresource(idr.picture.reconstructed.index);
    kernel.execution = sim::EExecution::Lagging;
    for (kernel.queues.seed = 0; kernel.queues.seed < 8; ++kernel.queues.seed) {
        FirstByteOf(picture) = 0;
        ASSERT_EQ(EncodeAvc(idr), S_OK);
        kernel.Finish();
        EXPECT_NE(FirstByteOf(picture), 0) << "the engine's mark";
    }
}

TEST_P(Encoder, AsksForALargerCommandBufferBeforeThePicture) {
    sequence = AvcSequence(16, 1088);
    OpenAvc(kFull);
    ASSERT_EQ(EncodeAvc(idr), S_OK);
    ASSERT_EQ(EncodeAvc(predicted), S_OK);
    SAvcRequest large = between;
    large.picture.sliceCount = 68;
    large.picture.weightedBipredIdc = 1;

    kernel.FailCallback(1, ECallback::Render, E_OUTOFMEMORY, 3);
    EXPECT_EQ(EncodeAvc(large), E_OUTOFMEMORY);
    EXPECT_THAT(Submissions(), IsEmpty());
    OverflowEachPass();
    ASSERT_EQ(EncodeAvc(large), S_OK);
    EXPECT_EQ(Commands("AvcWeights").size(), 2 * 2 * 68u);
}

TEST_P(Encoder, SurvivesParametersByChance) {
    SetFlag(SuperHme);
    SetFlag(ExtendedRateControl, GetParam() != sim::kGeneration6);
    AddRateControl(sequence);
    sequence.frameMacroblocksOnly = false;
    OpenAvc(kFull);
    for (const uint32_t seed : GetSeeds(60)) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        for (const SAvcRequest& request : {idr, predicted, between}) {
            SBuffers buffers = GetBuffers(request);
            for (SBuffer& buffer : buffers) {
                // What counts lies at the two ends of each record.
                for (uint32_t i = random() % 3; i > 0; --i) {
                    const size_t at = random() % 72;
                    buffer.bytes[at < 36 ? at : buffer.bytes.size() - (at - 35)] =
                        random() >> 24 >> random() % 8;
                }
            }
            if (EncodeBuffers(request.picture.source.index, buffers) < 0) {
                EXPECT_THAT(Submissions(), IsEmpty());
            }
        }
    }
}

TEST_P(Encoder, LeaksNothingWhereAnAllocationFails) {
    SetFlag(SuperHme);
    AddRateControl(sequence);
    OpenAvc(kFull);
    const auto work = [&] {
        if (CreateEncoder(kAvcEncoderGuid, kFull, 64, 48) < 0)
            return;
        Bind(reconstructed, EEncodeBuffer::Reconstructed);
        Bind(videoBuffers[EEncodeBuffer::Bitstream], EEncodeBuffer::Bitstream);
        for (const SAvcRequest& request : {idr, predicted}) {
            if (EncodeAvc(request) < 0) {
                EXPECT_EQ(EncodeAvc(request), S_OK);
            }
        }
    };
    kernel.keepsSubmissions = false;
    EXPECT_GT(WithEachAllocationFailing(work), 20u);
    for (const auto kind : {ECallback::Allocate, ECallback::Lock, ECallback::CreateSemaphore}) {
        uint32_t number = 0;
        do {
            kernel.FailCallback(++number, kind);
            work();
        } while (kernel.StopFailingCallbacks());
    }
}

TEST_P(Encoder, AllocatesNothingAfterTheFirstPictures) {
    SetFlag(SuperHme);
    AddRateControl(sequence);
    for (const uint16_t functions : {kSearchThenPack, kFull}) {
        OpenAvc(functions);
        const auto encodeGroup = [&] {
            for (const SAvcRequest& request : {idr, predicted, between})
                EXPECT_EQ(EncodeAvc(request), S_OK);
        };
        encodeGroup();
        const uint32_t allocations = kernel.Calls(ECallback::Allocate);
        sim::FailAllocation(1);
        for (int group = 0; group < 4; ++group)
            encodeGroup();
        EXPECT_FALSE(sim::StopFailingAllocations());
        EXPECT_EQ(kernel.Calls(ECallback::Allocate), allocations);
    }
}

} // namespace
