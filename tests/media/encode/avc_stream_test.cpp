// Streams of the AVC encoder, completed by the stand-in engine, as another decoder sees them.

#include "avc_pictures.h"
#include "player.h"
#include "stand_in_engine.h"

namespace {

using namespace Media;
using enum EPictureType;
using SRows = CStandInEngine::SRows;
using testing::ElementsAre;

class AvcStream : public AvcEncodeTest {
protected:
    // `expected` is the brightness of the picture's first row.
    void Add(const SAvcRequest& request, CStandInEngine::SChoice choice, int expected,
        const SBuffers& further = {}) {
        const int shown = request.picture.orderCounts[0] / 2;
        if (request.picture.isIdr)
            firstOfGroup_ = reconstructed_.size();
        ASSERT_EQ(EncodeAvc(request, further), S_OK) << "picture " << shown;
        const SRows& rows = reconstructed_[firstOfGroup_ + shown] = engine.Pack(Commands(), choice);
        EXPECT_EQ(rows.at(0), expected) << "picture " << shown;
    }

    void ExpectDecoderToAgree() {
        CPlayer player(AV_CODEC_ID_H264);
        const std::vector<CPlayer::SPicture> shown = player.Play(engine.pictures);
        EXPECT_EQ(player.GetComplaints(), "");
        ASSERT_EQ(shown.size(), reconstructed_.size());
        for (size_t i = 0; i < shown.size(); ++i) {
            EXPECT_EQ(shown[i].width, sequence.width);
            EXPECT_EQ(shown[i].height, sequence.height);
            EXPECT_EQ(shown[i].rows, reconstructed_[i]) << "picture " << i;
        }
        engine = {};
        reconstructed_.clear();
    }

    // Two groups of pictures, in which every picture differs from its neighbours.
    void AddGroups(uint8_t sliceCount) {
        const auto sliced = [&](SAvcRequest request) {
            request.picture.sliceCount = sliceCount;
            return request;
        };
        for (const int base : {0, 100}) {
            SAvcRequest idr = sliced({I, 0, 0, 0});
            idr.slice.idrId = base;
            Add(idr, {base + 20}, base + 20);
            Add(sliced({I, 1, 1, 3, {}, {}, {0}}), {base + 60}, base + 60);
            Add(sliced({B, 2, 2, 1, {0}, {1}}), {0, {-1, 0}}, base + 60);
            Add(sliced({B, 3, 2, 2, {0}, {1}}), {0, {0, 0}}, base + 40);
            Add(sliced({P, 4, 2, 5, {1, 0}}), {0, {1}}, base + 20);
            Add(sliced({B, 5, 3, 4, {1}, {4}, {0}}), {0, {0, 0}}, base + 40);
            Add(sliced({P, 6, 3, 6, {1}, {}, {0, 4}}), {}, base + 60);
        }
    }

    CStandInEngine engine;

private:
    std::map<int, SRows> reconstructed_;
    int firstOfGroup_ = 0;
};
ON_EACH_GENERATION(AvcStream);

TEST_P(AvcStream, DecodesInEveryModeThatPacks) {
    sequence = AvcSequence(72, 68);
    for (const uint16_t functions : {kPackOnly, kSearchThenPack, kFull}) {
        for (const uint8_t sliceCount : {1, 3}) {
            SCOPED_TRACE(testing::Message() << functions << " with " << int(sliceCount));
            OpenAvc(functions);
            AddGroups(sliceCount);
            ExpectDecoderToAgree();
        }
    }
}

TEST_P(AvcStream, DecodesAfterTheLastPassOfRateControl) {
    SetFlag(EAdapterFlag::ExtendedRateControl, GetParam() != sim::kGeneration6);
    AddRateControl(sequence);
    OverflowEachPass();
    OpenAvc(kFull);
    AddGroups(2);
    EXPECT_EQ(Commands("PipeMode").size(), 4u);
    ExpectDecoderToAgree();
}

TEST_P(AvcStream, DecodesWithNarrowAddresses) {
    SetFlag(EAdapterFlag::NarrowVideoAddresses);
    OpenAvc(kPackOnly);
    AddGroups(2);
    EXPECT_LE(Commands("PipeBuffers").at(0).words.size(), 25u);
    ExpectDecoderToAgree();
}

TEST_P(AvcStream, HasTheCallersOrderOfReferences) {
    OpenAvc(kPackOnly);
    // Surface 0 is the oldest. The frame numbers run over after 15, between any two of the three.
    for (const uint16_t first : {1, 14, 15}) {
        for (const std::vector<uint8_t>& list : std::vector<std::vector<uint8_t>>{{2, 1, 0},
                 {2, 0, 1}, {1, 2, 0}, {0, 1, 2}, {0}, {1, 0}, {1, 1, 2}, {2, 2, 2, 0}}) {
            for (int chosen = 0; chosen < int(list.size()); ++chosen) {
                SCOPED_TRACE(testing::PrintToString(std::tuple(first, list, chosen)));
                if (first > 1 && list.size() != 3)
                    continue;
                for (uint16_t number = 0; number < first; ++number)
                    Add({I, 7, number, number}, {9}, 9);
                for (uint8_t surface = 0; surface < 3; ++surface) {
                    const uint16_t number = first + surface;
                    Add({I, surface, uint16_t(number % 16), number}, {50 + 50 * surface},
                        50 + 50 * surface);
                }
                Add({P, 3, uint16_t((first + 3) % 16), uint16_t(first + 3), list, {}, {0, 1, 2}},
                    {0, {chosen}}, 50 + 50 * list[chosen]);
                ExpectDecoderToAgree();
                if (first > 1)
                    break;
            }
        }
    }
}

TEST_P(AvcStream, DecodesWithEveryOptionalHeader) {
    sequence = AvcSequence(64, 48, kAvcHigh);
    sequence.id = 5;
    sequence.referenceCount = 12;
    sequence.hasMatrices = sequence.hasLists = sequence.hasVui = true;
    SAvcVuiParameters vui{};
    vui.hasAspectRatio = vui.hasOverscan = vui.hasSignalType = vui.hasColourDescription = true;
    vui.hasChromaLocation = vui.hasTiming = vui.hasRestrictions = true;
    vui.aspectRatioIdc = 255;
    vui.sampleWidth = vui.sampleHeight = vui.unitsInTick = 1; // zeros that must be escaped
    vui.timeScale = 60;
    vui.bufferedFrames = 16;
    std::vector<uint8_t> matrices(kEncodeMatricesSize, 200);
    std::fill_n(matrices.begin(), 4, 0);
    matrices[4] = sequence.id;
    // Data of the user's, of 255 * 78 + 105 bytes.
    std::vector<uint8_t> message = {0, 0, 1, 6, 5};
    message.insert(message.end(), 78, 255);
    message.insert(message.end(), 1 + 255 * 78 + 105, 105);
    message.push_back(0x80);
    OpenAvc(kPackOnly);

    const auto high = [&](SAvcRequest request) {
        request.picture.sequenceId = sequence.id;
        request.picture.id = request.slice.pictureId = 11;
        request.picture.transform8x8 = request.picture.hasMatrices = true;
        request.picture.hasBottomFieldOrder = request.picture.isWeighted = true;
        request.picture.chromaQpOffset = -3;
        request.slice.type += 5;
        request.slice.qpDelta = 100;
        request.slice.alphaOffset = -6;
        return request;
    };
    Add(high({I, 0, 0, 0}), {40}, 40,
        {{EEncodeBuffer::Matrices, matrices}, {EEncodeBuffer::Display, vui},
            {EEncodeBuffer::PackedHeaders, message}});
    EXPECT_FALSE(std::ranges::search(engine.pictures[0], message).empty());

    SAvcRequest weighted = high({P, 1, 1, 1, {0, 0}});
    weighted.slice.lumaLog2Denominator = 2;
    for (auto& weights : std::span(weighted.slice.weights[0], 2))
        std::ranges::copy(std::array<SAvcWeight, 3>{{{4, 0}, {1, 0}, {1, 0}}}, weights);
    weighted.slice.weights[0][1][0] = {6, -7};
    weighted.slice.weights[0][1][2] = {1, 3};
    Add(weighted, {0, {1}}, 53);
    EXPECT_LT(engine.pictures[1].size(), 100u) << "the message is sent once";
    ExpectDecoderToAgree();
}

TEST_P(AvcStream, DecodesWithEachWayOfCountingPictures) {
    for (const uint8_t type : {1, 2}) {
        sequence = AvcSequence(64, 48, kAvcBaseline);
        sequence.chromaFormat = 0;
        sequence.hasMatrices = true;
        sequence.orderCountType = type;
        sequence.log2MaxFrameNumMinus4 = 12;
        sequence.orderCycleLength = 2;
        sequence.offsetsForReferences[0] = sequence.offsetsForReferences[1] = 2;
        OpenAvc(kPackOnly);
        Add({I, 0, 0, 0}, {30}, 30);
        Add({I, 1, 1, 1}, {70}, 70);
        Add({P, 2, 2, 2, {0}, {}, {1}}, {}, 30);
        ExpectDecoderToAgree();
    }
}

TEST_P(AvcStream, GoesOnRightlyWhereverARequestHasFailed) {
    using sim::ECallback;
    OpenAvc(kFull);
    const auto addAfterFailures = [&](const SAvcRequest& request, int brightness, int expected) {
        // The last call of each kind fails before the first does, so no try can succeed early.
        for (const auto& [kind, calls] : {std::pair(ECallback::Render, 4),
                 {ECallback::SignalSemaphores, 2}, {ECallback::WaitForSemaphores, 1}}) {
            for (int number = calls; number > 0; --number) {
                kernel.FailCallback(number, kind);
                EXPECT_LT(EncodeAvc(request), 0) << int(kind) << " " << number;
                EXPECT_TRUE(kernel.StopFailingCallbacks());
            }
        }
        Add(request, {brightness}, expected);
        const auto reports = QueryStatus(2);
        EXPECT_EQ(reports[0].status, EEncodeStatus::Done);
        EXPECT_EQ(reports[1].status, EEncodeStatus::NoEntry);
    };
    addAfterFailures({I, 0, 0, 0}, 30, 30);
    addAfterFailures({I, 1, 1, 1, {}, {}, {0}}, 80, 80);
    addAfterFailures({P, 2, 2, 2, {0}, {}, {1}}, 0, 30);
    ExpectDecoderToAgree();
}

} // namespace
