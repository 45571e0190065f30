// Streams of the MPEG-2 encoder, completed by the stand-in engine, as another decoder sees them.

#include "mpeg2_pictures.h"
#include "player.h"
#include "stand_in_engine.h"
#include "support/allocation_failures.h"

namespace {

using namespace Media;
using enum EPictureType;
using enum EEncodeBuffer;
using SRows = CStandInEngine::SRows;
using testing::_;
using testing::ElementsAre;

// A unit of the stream, from its start code to the next.
std::vector<uint8_t> FindUnit(const std::vector<uint8_t>& picture, std::vector<uint8_t> start) {
    start.insert(start.begin(), {0, 0, 1});
    const auto begin = std::ranges::search(picture, start).begin();
    const auto end = std::search(begin + 3, picture.end(), start.begin(), start.begin() + 3);
    return {begin, end};
}

// The first value of each matrix is told apart from the rest, which rise.
std::vector<uint8_t> MakeMatrices(uint8_t nonIntraFirst) {
    std::vector<uint8_t> bytes(kEncodeMatricesSize);
    bytes[5] = bytes[6] = 1;
    for (uint32_t i = 0; i < 128; ++i)
        bytes[9 + 2 * i] = i == 0 ? 8 : i == 64 ? nonIntraFirst : 100 + i % 64;
    return bytes;
}

class Mpeg2Stream : public Mpeg2EncodeTest {
protected:
    // `expected` is the brightness of the picture's first row.
    void Add(const SPicture& picture, CStandInEngine::SChoice choice, int expected,
        const SSlices& slices = {}, const SBuffers& further = {}) {
        if (picture.beginsGop)
            firstOfGroup_ = reconstructed_.size();
        ASSERT_EQ(EncodeMpeg2(picture, slices, further), S_OK) << picture.temporalReference;
        const SRows& rows = reconstructed_[firstOfGroup_ + picture.temporalReference] =
            engine.Pack(Commands(), choice);
        EXPECT_EQ(rows.at(0), expected) << picture.temporalReference;
    }

    // Also begins a new stream.
    std::vector<CPlayer::SPicture> ExpectDecoderToAgree() {
        player = CPlayer(AV_CODEC_ID_MPEG2VIDEO);
        const auto shown = player.Play(std::exchange(engine.pictures, {}));
        EXPECT_EQ(player.GetComplaints(), "");
        EXPECT_EQ(shown.size(), reconstructed_.size());
        for (size_t i = 0; i < shown.size(); ++i) {
            // An interlaced sequence may have a row below all that is shown.
            reconstructed_[i].resize(shown[i].rows.size());
            EXPECT_EQ(shown[i].rows, reconstructed_[i]) << "picture " << i;
        }
        reconstructed_.clear();
        return shown;
    }

    CStandInEngine engine;
    CPlayer player{AV_CODEC_ID_MPEG2VIDEO}; // of the last stream

private:
    std::map<size_t, SRows> reconstructed_;
    size_t firstOfGroup_ = 0;
};
ON_GENERATIONS_THAT_PACK_MPEG2(Mpeg2Stream);

TEST_P(Mpeg2Stream, DecodesInOrderInEveryMode) {
    sequence = Mpeg2Sequence(60, 42);
    for (const uint16_t functions : {kPackOnly, kSearchThenPack, kFull}) {
        SCOPED_TRACE(functions);
        OpenMpeg2(functions);
        for (const int base : {40, 150}) {
            Add(Mpeg2Picture(I, 0, 0), {base}, base);
            Add(Mpeg2Picture(I, 1, 3), {base + 60}, base + 60);
            Add(Mpeg2Picture(B, 2, 1, 0, 1), {0, {0, 0}}, base + 30);
            Add(Mpeg2Picture(B, 3, 2, 0, 1), {0, {0, -1}}, base);
            Add(Mpeg2Picture(P, 0, 5, 1), {}, base + 63);
            SPicture last = Mpeg2Picture(B, 2, 4, 1, 0);
            last.endsSequence = base == 150;
            Add(last, {0, {-1, 0}}, base + 63);
        }
        EXPECT_EQ(Commands("Mpeg2SliceGroup").at(0)[1], 0xB9000u);
        EXPECT_THAT(QueryStatus(1), ElementsAre(testing::FieldsAre(104, 2, 0, EEncodeStatus::Done,
                                        0, EEncodeFunction::Pack, _, _, _, _, _)));
        const auto shown = ExpectDecoderToAgree();
        EXPECT_EQ(shown.at(0).width, 60);
        EXPECT_EQ(shown.at(0).height, 42);
        EXPECT_EQ(shown.at(4).type, AV_PICTURE_TYPE_B);
    }
}

TEST_P(Mpeg2Stream, DecodesWithSeveralGroupsOfSlices) {
    for (const uint16_t functions : {kPackOnly, kSearchThenPack, kFull}) {
        SCOPED_TRACE(functions);
        OpenMpeg2(functions);
        Add(Mpeg2Picture(I, 0, 0), {70}, 70,
            {{4, 0, 0, 1, 0, 0}, {2, 0, 1, 1, 40, 0}, {2, 2, 1, 1, 9, 0}, {4, 0, 2, 1, 9, 0}});
        const auto groups = Commands("Mpeg2SliceGroup");
        ASSERT_EQ(groups.size(), 2u);
        EXPECT_THAT(groups[0].words, ElementsAre(0x73430006, 0x133000, 0x01020000, 1, 0, 0, 0, 0));
        EXPECT_THAT(groups[1].words, ElementsAre(0x73430006, 0x1B3000, 0x03000102, 9, 0, 0, 0, 0));
        EXPECT_EQ(returned[2].bytes[18], 1) << "the caller sees the quantiser that it gets";
        if (functions == kPackOnly) {
            EXPECT_EQ(Commands("Mpeg2Macroblock").size(), 12u) << "each group runs its own";
        }
        Add(Mpeg2Picture(P, 1, 1, 0), {}, 73,
            {{4, 0, 0, 0, 8, 0}, {4, 0, 1, 0, 16, 0}, {4, 0, 2, 0, 24, 0}});
        EXPECT_THAT(ExpectDecoderToAgree().at(1).rows, ElementsAre(73, 73, 77, 77, 81, 81));
    }
}

TEST_P(Mpeg2Stream, HasTheCommandsThatTheCallerFilledWhereItWasTold) {
    OpenMpeg2(kPackOnly);
    SMacroblockLayout layout{};
    ASSERT_EQ(
        CallExtension(encoder, UINT(EEncodeFunction::GetMacroblockLayout), {}, BytesOf(layout)),
        S_OK);
    sim::SResource* data = videoBuffers[EEncodeBuffer::MacroblockData];
    std::vector<BYTE> bytes = device->ReadBytes(data);
    for (uint32_t macroblock = 0; macroblock < 12; ++macroblock) {
        std::fill_n(&bytes[layout.code.offset + macroblock * layout.code.stride], 16, 0x11);
        std::fill_n(&bytes[layout.vectors.offset + macroblock * layout.vectors.stride], 16, 0x22);
    }
    device->Write(data, bytes);
    EXPECT_EQ(EncodeMpeg2(Mpeg2Picture(I, 0, 0)), S_OK);
    const auto commands = Commands("Mpeg2Macroblock");
    ASSERT_EQ(commands.size(), 12u);
    for (const sim::SVideoCommand& command : commands) {
        EXPECT_THAT(command.words, ElementsAre(0x73490007, 0x11111111, 0x11111111, 0x11111111,
                                       0x11111111, 0x22222222, 0x22222222, 0x22222222, 0x22222222));
    }
}

TEST_P(Mpeg2Stream, DecodesInterlacedFramesWithEachCodingFlag) {
    sequence.isProgressive = false;
    OpenMpeg2(kFull);
    for (uint32_t flag = 0; flag < 8; ++flag) {
        const auto vary = [&](SPicture picture) {
            picture.isInterlaced = flag != 0;
            picture.isBottomFieldFirst = flag == 1;
            picture.framePredictionOnly = flag == 2;
            picture.alternateScan = flag == 3;
            picture.intraVlcFormat = flag == 4;
            picture.quantiserScaleType = flag == 5;
            picture.intraDcPrecision = flag == 6 ? 2 : 0;
            picture.hasConcealmentVectors = flag == 7;
            return picture;
        };
        Add(vary(Mpeg2Picture(I, 0, 0)), {20}, 20);
        Add(vary(Mpeg2Picture(P, 1, 2, 0)), {}, flag == 5 ? 23 : 26,
            RowSlices(flag == 5 ? 12 : 16));
        Add(vary(Mpeg2Picture(B, 2, 1, 0, 1)), {0, {0, -1}}, 20);
        EXPECT_EQ(Commands("Mpeg2Picture").at(0)[3] >> 16, 3u) << "four rows";
        const CPlayer::SPicture first = ExpectDecoderToAgree().at(0);
        EXPECT_EQ(first.isTopFieldFirst, flag != 1);
        EXPECT_EQ(first.isInterlaced, flag != 0);
    }
}

TEST_P(Mpeg2Stream, HasTheMatricesThatItsLastSequenceHeaderCarried) {
    OpenMpeg2(kFull);
    Add(Mpeg2Picture(I, 0, 0), {50}, 50, {}, {{Matrices, MakeMatrices(32)}});
    EXPECT_THAT(std::span(Commands("QuantMatrix").at(0).words).subspan(1, 2),
        ElementsAre(0, 106 << 24 | 105 << 16 | 101 << 8 | 8));
    EXPECT_EQ(Commands("ForwardQuantMatrix").at(1)[2], (65536 / 102) << 16 | 2048u);
    Add(Mpeg2Picture(P, 1, 1, 0), {}, 56);
    Add(Mpeg2Picture(P, 2, 2, 1), {}, 62, {}, {{Matrices, MakeMatrices(64)}});
    Add(Mpeg2Picture(I, 0, 0), {50}, 50);
    EXPECT_EQ(Commands("ForwardQuantMatrix").at(0)[2] & 0xFFFF, 8192u);
    Add(Mpeg2Picture(P, 1, 1, 0), {}, 53);
    ExpectDecoderToAgree();
}

TEST_P(Mpeg2Stream, TellsTheDecoderOfRateDisplayAndTime) {
    sequence.bitRate = 104'857'201;
    sequence.bufferSize = 1030;
    sequence.frameRateExtensionN = 1;
    OpenMpeg2(kFull);
    SPicture picture = Mpeg2Picture(I, 0, 0);
    picture.hours = 23;
    picture.minutes = 59;
    picture.seconds = 58;
    picture.pictures = 24;
    picture.hasCompositeDisplay = true;
    picture.subCarrierPhase = 0xA5;
    picture.isBottomFieldFirst = false; // the default
    Add(picture, {50}, 50, {}, {{Display, SMpeg2DisplayParameters{2, 0, 1, 5, 6, 7, 56, 40}}});
    // A rate of 262,144 units and a buffer of 1,030, whose upper bits stand in the extension.
    EXPECT_THAT(FindUnit(engine.pictures.at(0), {0xB3}),
        ElementsAre(0, 0, 1, 0xB3, 4, 0, 0x30, 0x13, 0, 0, 0x20, 0x30));
    EXPECT_THAT(FindUnit(engine.pictures.at(0), {0xB5, 0x14}),
        ElementsAre(0, 0, 1, 0xB5, 0x14, 0x8A, 0, 3, 1, 0x20));
    // The time and the closed group; then the sub-carrier's phase, behind eleven bits of zeros.
    EXPECT_THAT(FindUnit(engine.pictures.at(0), {0xB8}),
        ElementsAre(0, 0, 1, 0xB8, 0x5F, 0xBF, 0x4C, 0x40));
    const std::vector<uint8_t> coding = FindUnit(engine.pictures.at(0), {0xB5, 0x8F});
    EXPECT_THAT(std::span(coding).last(2), ElementsAre(0x02, 0x94));
    EXPECT_EQ(coding.at(7), 0x41) << "no field comes first; predicted as a frame; progressive";
    EXPECT_THAT(FindUnit(engine.pictures.at(0), {0xB5, 0x25}),
        ElementsAre(0, 0, 1, 0xB5, 0x25, 5, 6, 7, 0, 0xE2, 1, 0x40));
    ExpectDecoderToAgree();
    const AVCodecContext& told = player.GetContext();
    EXPECT_EQ(std::tuple(told.profile, told.level, told.colorspace), std::tuple(4, 8, 7));
    EXPECT_EQ(av_cmp_q(told.framerate, {50, 1}), 0);

    picture.repeatsFirstField = true;
    Add(picture, {50}, 50);
    EXPECT_EQ(FindUnit(engine.pictures.at(0), {0xB5, 0x8F}).at(7), 0xC3) << "shown three times";
    EXPECT_THAT(FindUnit(engine.pictures.at(0), {0xB5, 0x25}), testing::IsEmpty())
        << "it is told once";
}

TEST_P(Mpeg2Stream, FindsTheReconstructionOfASourceThatIsNamed) {
    OpenMpeg2(kFull);
    SPicture intra = Mpeg2Picture(I, 1, 0), predicted = Mpeg2Picture(P, 2, 1, 1);
    intra.reconstructed.index = 6;
    predicted.lastPictureInGop = true;
    Add(intra, {50}, 50);
    Add(predicted, {}, 53);
    // One source surface may serve for all pictures.
    predicted = Mpeg2Picture(P, 2, 2, 2);
    predicted.reconstructed.index = 5;
    Add(predicted, {}, 56);
    EXPECT_EQ(QueryStatus(1)[0].picture, 5);
    ExpectDecoderToAgree();
}

TEST_P(Mpeg2Stream, GoesOnRightlyBehindEachRefusedRequest) {
    struct SRequest {
        SMpeg2SequenceParameters sequence;
        SPicture picture;
        SSlices slices;
    };
    void (*const kFaults[])(SRequest&) = {
        [](SRequest& r) { r.sequence.chromaFormat = 2; },
        [](SRequest& r) { r.sequence.profile = 0x20; },
        [](SRequest& r) { r.sequence.level = 5; },
        [](SRequest& r) { r.sequence.width = 65; },
        [](SRequest& r) { r.sequence.height = 49; },
        [](SRequest& r) { r.sequence.height = 0; },
        [](SRequest& r) { r.picture.type = EPictureType{4}; },
        [](SRequest& r) { r.picture.type = EPictureType{0}; },
        [](SRequest& r) { r.picture.isField = true; },
        [](SRequest& r) { r.picture.unsupportedCoding = true; },
        [](SRequest& r) { r.picture.fCodes = 0x3343; },
        [](SRequest& r) { r.picture.references[0].index = kSurfaceCount; },
        [](SRequest& r) { r.picture.references[0] = r.picture.reconstructed; },
        [](SRequest& r) { r.picture.reconstructed.index = 126; },
        [](SRequest& r) { r.picture.lastPictureInGop = r.picture.references[0].index = 7; },
        [](SRequest& r) { r.slices.clear(); },
        [](SRequest& r) { r.slices.resize(1000, r.slices[0]); },
        [](SRequest& r) { r.slices.push_back(r.slices[0]); },
        [](SRequest& r) { r.slices[2].macroblockCount = 0xFFFF; },
        [](SRequest& r) { r.slices[1].macroblockCount = 0; },
        [](SRequest& r) { r.slices[0].column = 4; },
        [](SRequest& r) { r.slices[2].row = 3; },
    };
    for (const uint16_t functions : {kPackOnly, kFull}) {
        OpenMpeg2(functions);
        Add(Mpeg2Picture(I, 0, 0), {10}, 10);
        uint8_t shown = 0;
        const auto expectRefusal = [&](auto spoil) {
            ++shown;
            const SPicture good = Mpeg2Picture(P, shown % 2, shown, !(shown % 2));
            EXPECT_EQ(EncodeBuffers(0, spoil(good)), E_INVALIDARG) << "fault " << int(shown);
            EXPECT_TRUE(Submissions().empty());
            Add(good, {}, 10 + 3 * shown);
        };
        for (const auto fault : kFaults) {
            expectRefusal([&](const SPicture& good) {
                SRequest request{sequence, good, RowSlices()};
                fault(request);
                SBuffers buffers{{Picture, request.picture}, {Slices, request.slices}};
                if (std::memcmp(&request.sequence, &sequence, sizeof sequence) != 0)
                    buffers.emplace_back(Sequence, request.sequence);
                return buffers;
            });
        }
        for (const auto& [type, size] :
            {std::pair(Sequence, 23), {Picture, 47}, {Slices, 9}, {Display, 7}, {Matrices, 523}}) {
            expectRefusal([&](const SPicture& good) {
                SBuffers buffers = GetBuffers(good);
                buffers.emplace_back(type, std::vector<uint8_t>(size));
                return buffers;
            });
        }
        ExpectDecoderToAgree();
    }
}

TEST_P(Mpeg2Stream, HasItsSequenceHeaderWhereverTheFirstRequestHasFailed) {
    using sim::ECallback;
    for (const uint16_t functions : {kPackOnly, kFull}) {
        OpenMpeg2(functions);
        SPicture intra = Mpeg2Picture(I, 0, 0);
        SBuffers buffers = GetBuffers(intra);
        for (const ECallback kind : {ECallback::Lock, ECallback::Render}) {
            for (int number = functions == kFull ? 2 : 1; number > 0; --number) {
                kernel.FailCallback(number, kind, E_OUTOFMEMORY, 2);
                EXPECT_EQ(EncodeBuffers(0, buffers), E_OUTOFMEMORY) << int(kind) << " " << number;
                kernel.StopFailingCallbacks();
            }
        }
        intra.beginsGop = false;
        Add(intra, {90}, 90);
        ExpectDecoderToAgree();
    }
}

TEST_P(Mpeg2Stream, AsksForTheRoomThatItsGroupsNeed) {
    sequence = Mpeg2Sequence(80, 1200);
    kernel.firstCommandBufferSize = 0x4000;
    OpenMpeg2(kPackOnly);
    SSlices slices;
    for (uint16_t at = 0; at < 5 * 75; ++at)
        slices.push_back({1, uint16_t(at % 5), uint16_t(at / 5), 0, uint8_t(1 + at % 2), 0});
    Add(Mpeg2Picture(I, 0, 0), {30}, 30, slices);
    EXPECT_EQ(Commands("Mpeg2Macroblock").size(), slices.size());
    ExpectDecoderToAgree();
}

TEST_P(Mpeg2Stream, LeaksNothingWhenCreationFailsAndAllocatesNothingLater) {
    Open();
    const auto create = [&] { CreateEncoder(kMpeg2EncoderGuid, kFull, 64, 48); };
    EXPECT_GT(WithEachAllocationFailing(create), 5u);
    for (const auto kind : {sim::ECallback::Allocate, sim::ECallback::Lock}) {
        uint32_t number = 0;
        do {
            kernel.FailCallback(++number, kind, E_OUTOFMEMORY, 2);
            create();
        } while (kernel.StopFailingCallbacks());
    }

    OpenMpeg2(kFull);
    const uint32_t allocations = kernel.Calls(sim::ECallback::Allocate);
    Add(Mpeg2Picture(I, 0, 0), {10}, 10);
    sim::FailAllocation(1);
    Add(Mpeg2Picture(P, 1, 2, 0), {}, 13);
    Add(Mpeg2Picture(B, 2, 1, 0, 1), {}, 10);
    Add(Mpeg2Picture(I, 0, 0), {10}, 10);
    EXPECT_FALSE(sim::StopFailingAllocations());
    EXPECT_EQ(kernel.Calls(sim::ECallback::Allocate), allocations);
}

} // namespace
