// Streams of the AVC encoder, completed by the stand-in engine, as another decoder sees them.

#include <numeric>
#include <random>

#include "avc_pictures.h"
#include "player.h"
#include "stand_in_engine.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using enum EPictureType;
using SRows = CStandInEngine::SRows;
using testing::ElementsAre;

class AvcStream : public AvcEncodeTest {
protected:
    // `expected` is the brightness of the picture's first row.
    void Add(const SAvcRequest& request, CStandInEngine::SChoice choice,
        std::optional<int> expected = {}, const SBuffers& further = {}) {
        const int shown = std::ranges::min(request.picture.orderCounts) / 2;
        if (request.picture.isIdr && request.slice.orderCountLsb == 0)
            firstOfGroup_ = reconstructed_.size();
        ASSERT_EQ(EncodeAvc(request, further), S_OK) << "picture " << shown;
        const SRows& rows = reconstructed_[firstOfGroup_ + shown] = engine.Pack(Commands(), choice);
        if (expected) {
            EXPECT_EQ(rows.at(0), *expected) << "picture " << shown;
        }
    }

    // Answers how many frames it is to keep for reference.
    int ExpectDecoderToAgree() {
        CPlayer player(AV_CODEC_ID_H264);
        const std::vector<CPlayer::SPicture> shown = player.Play(engine.pictures);
        EXPECT_EQ(player.GetComplaints(), "");
        EXPECT_EQ(shown.size(), reconstructed_.size());
        for (size_t i = 0; i < shown.size(); ++i) {
            EXPECT_EQ(shown[i].width, sequence.width);
            EXPECT_EQ(shown[i].height, sequence.height);
            EXPECT_EQ(shown[i].rows, reconstructed_[i]) << "picture " << i;
        }
        engine = {};
        reconstructed_.clear();
        return player.GetContext().refs;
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

    // An application's own, for a decoder that keeps no more frames than are used, an even count.
    std::vector<uint8_t> MakeStrictHeaders() {
        // The encoder's own headers have it keep twice as many.
        sequence.referenceCount /= 2;
        OpenAvc(kPackOnly);
        Add({I, 0, 0, 0}, {30});
        sequence.referenceCount *= 2;
        reconstructed_.clear();
        constexpr uint8_t kIdrSlice[] = {0, 0, 1, 0x25};
        std::vector<uint8_t> headers = std::exchange(engine, {}).pictures.at(0);
        headers.erase(std::ranges::search(headers, kIdrSlice).begin(), headers.end());
        return headers;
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

// An application that picks its references by chance, among the latest that it may use.
class CChanceGroup {
public:
    struct SRequest {
        SAvcRequest request;
        CStandInEngine::SChoice choice;
    };

    // A strict decoder keeps no more frames than are used. Some applications leave out those that a
    // picture could use and doesn't.
    CChanceGroup(std::mt19937& random, const SAvcSequenceParameters& sequence, bool isStrict,
        bool namesAll = false)
        : random_(random), sequence_(sequence), isStrict_(isStrict), namesAll_(namesAll) {}

    // In the order of coding, the first an IDR picture.
    std::vector<SRequest> Make() {
        AddFrame(I, 0, true);
        while (requests_.size() < 24) {
            const uint16_t between = random_() % 3;
            const bool isReference = random_() % 4;
            AddFrame(random_() % 5 ? P : I, shown_ + between + 1, isReference);
            std::vector<uint16_t> places(between);
            std::iota(places.begin(), places.end(), shown_ + 1);
            std::ranges::shuffle(places, random_);
            for (const uint16_t place : places)
                AddFrame(B, place, random_() % 2);
            shown_ += between + 1;
        }
        return std::move(requests_);
    }

private:
    struct SFrame {
        uint8_t surface;
        uint8_t fields;
        bool isLongTerm;
    };
    struct SField {
        uint8_t surface;
        bool isBottom;
    };

    uint8_t TakeSurface() {
        uint8_t surface;
        do {
            surface = random_() % 8;
        } while (std::ranges::count(references_, surface, &SFrame::surface));
        return surface;
    }

    void AddFrame(EPictureType type, uint16_t shown, bool isReference) {
        const SFrame frame{TakeSurface(), 3, shown == 0 && random_() % 4 == 0};
        const bool isField = !sequence_.frameMacroblocksOnly && !frame.isLongTerm && random_() % 2;
        if (!isField) {
            AddPicture(type, shown, isReference, frame, false, false, false);
        } else {
            const bool isBottomFirst = random_() % 2;
            AddPicture(type, shown, isReference, frame, true, isBottomFirst, false);
            const std::vector<SFrame> before = references_;
            if (isReference) {
                references_.push_back({frame.surface, uint8_t(isBottomFirst ? 2 : 1), false});
                if (isStrict_)
                    DropOldest();
            }
            const EPictureType second = type == I && random_() % 4 ? P : type;
            AddPicture(second, shown, isReference, frame, true, !isBottomFirst, true);
            references_ = before;
        }
        if (!isReference)
            return;
        ++frameNum_;
        references_.push_back(frame);
        DropOldest();
    }

    void DropOldest() {
        if (references_.size() > sequence_.referenceCount)
            references_.erase(std::ranges::find(references_, false, &SFrame::isLongTerm));
    }

    void AddPicture(EPictureType type, uint16_t shown, bool isReference, const SFrame& frame,
        bool isField, bool isBottom, bool isSecond) {
        std::vector<SField> fields;
        for (const SFrame& reference : references_) {
            for (const bool parity : {false, true}) {
                if (isField ? reference.fields >> parity & 1 : reference.fields == 3 && !parity)
                    fields.push_back({reference.surface, parity});
            }
        }
        if (fields.empty())
            type = I;
        std::vector<SField> lists[2];
        for (int list = 0; list < int(type) - 1; ++list) {
            for (uint32_t count = 1 + random_() % 4; count > 0; --count)
                lists[list].push_back(fields[random_() % fields.size()]);
        }
        const auto surfaces = [](const std::vector<SField>& list) {
            std::vector<uint8_t> all;
            for (const SField field : list)
                all.push_back(field.surface);
            return all;
        };
        std::vector<uint8_t> others;
        if (namesAll_ || random_() % 2)
            others = surfaces(fields);
        SAvcRequest request(type, frame.surface, frameNum_ % 16, shown, surfaces(lists[0]),
            surfaces(lists[1]), others);
        request.picture.isReference = isReference;
        // Some mark both fields of a group's first frame.
        request.picture.isIdr = shown == 0 && (!isSecond || random_() % 2);
        request.picture.coding = isField;
        request.picture.source.flag = isBottom;
        request.slice.becomesLongTerm = frame.isLongTerm;
        request.slice.spatialDirect = random_() % 2;
        if (isField) {
            request.slice.orderCountLsb += isSecond;
            ++request.picture.orderCounts[isSecond ? isBottom : !isBottom];
        }
        for (uint32_t list = 0; list < 2; ++list) {
            for (uint32_t i = 0; i < lists[list].size(); ++i)
                request.slice.lists[list][i].flag = lists[list][i].isBottom;
        }
        CStandInEngine::SChoice choice{int(30 + random_() % 200), {0, -1}};
        if (type != I)
            choice.references[0] = random_() % lists[0].size();
        if (type == B && random_() % 3)
            choice.references[1] = random_() % lists[1].size();
        if (choice.references[1] >= 0 && random_() % 2)
            choice.references[0] = -1;
        requests_.push_back({request, choice});
    }

    std::mt19937& random_;
    const SAvcSequenceParameters& sequence_;
    const bool isStrict_;
    const bool namesAll_;
    std::vector<SFrame> references_;
    std::vector<SRequest> requests_;
    uint16_t frameNum_ = 0;
    uint16_t shown_ = 0;
};

TEST_P(AvcStream, DecodesWhateverReferencesAreUsedAndDropped) {
    for (const uint32_t seed : GetSeeds(32)) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        sequence = AvcSequence(64, 64);
        sequence.frameMacroblocksOnly = random() % 2;
        sequence.direct8x8Inference = sequence.frameMacroblocksOnly; // fields have no choice
        sequence.referenceCount = 1 + random() % 6;
        std::vector<uint8_t> headers;
        if (sequence.referenceCount % 2 == 0)
            headers = MakeStrictHeaders();
        OpenAvc(random() % 2 ? kPackOnly : kFull);
        for (int group = 0; group < 2; ++group) {
            for (auto& [request, choice] :
                CChanceGroup(random, sequence, !headers.empty()).Make()) {
                request.slice.idrId = group;
                if (!headers.empty())
                    request.picture.control = SAvcPictureParameters::kOmitsHeaders;
                // It got too large, say, and is coded once more.
                if (request.picture.isReference && !request.picture.isIdr && random() % 3 == 0) {
                    Add(request, choice);
                    engine.pictures.pop_back();
                }
                Add(request, choice);
                if (request.picture.isIdr) {
                    std::vector<uint8_t>& picture = engine.pictures.back();
                    picture.insert(picture.begin(), headers.begin(), headers.end());
                }
            }
        }
        ExpectDecoderToAgree();
        if (HasFailure())
            return;
    }
}

// Frames and fields may refer to each other.
TEST_P(AvcStream, IsSearchedInReducedCopiesOfItsReferences) {
    using namespace AvcKernel;
    constexpr uint8_t kWhole = 2;
    using SCopy = std::pair<int, uint8_t>; // of the frame that is shown then, or of a field
    SetFlag(EAdapterFlag::SuperHme);
    for (const uint32_t seed : GetSeeds(16)) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        sequence = AvcSequence(64, 64);
        sequence.frameMacroblocksOnly = random() % 4 == 0;
        sequence.referenceCount = 1 + random() % 7;
        OpenAvc(kFull);
        // By their addresses.
        std::map<uint32_t, int> frames;
        std::map<uint32_t, SCopy> copies;
        for (const auto& [request, choice] : CChanceGroup(random, sequence, false, true).Make()) {
            const SAvcPictureParameters& picture = request.picture;
            const int shown = std::ranges::min(picture.orderCounts) / 2;
            for (const sim::SResource* pictures : {sources, reconstructed})
                frames[AddressOf(pictures, picture.source.index)] = shown;
            ASSERT_EQ(EncodeAvc(request), S_OK);

            bool isSearched = false;
            for (const SKernelRun& run : GetKernelRuns(kernel.mediaBatches)) {
                const uint32_t kernelNumber = run.Number();
                if (kernelNumber == kScaleFrame || kernelNumber == kScaleFields) {
                    for (uint8_t field = 0; field <= kernelNumber - kScaleFrame; ++field) {
                        const uint32_t input = run.Address(3 * field);
                        copies[run.Address(24 + 3 * field)] =
                            frames.contains(input)
                                ? SCopy{frames[input], kernelNumber == kScaleFrame ? kWhole : field}
                                : copies.at(input);
                    }
                }
                if (kernelNumber != kMotionOfP && kernelNumber != kMotionOfB)
                    continue;
                isSearched = true;
                for (uint32_t list = 0; list <= kernelNumber - kMotionOfP; ++list) {
                    const SAvcPictureEntry entry = request.slice.lists[list][0];
                    const uint8_t surface = picture.references[entry.index].index;
                    const SCopy expected{frames[AddressOf(sources, surface)],
                        picture.coding & 1 ? uint8_t(entry.flag) : kWhole};
                    EXPECT_EQ(copies[run.Address(2 + list)], expected) << "picture " << shown;
                }
            }
            EXPECT_EQ(isSearched, picture.type != I);
        }
        if (HasFailure())
            return;
    }
}

TEST_P(AvcStream, GoesOnWithAGroupWhileTheNextIsSearched) {
    OpenAvc(kSearchThenPack);
    SAvcRequest next{I, 2, 0, 0};
    next.slice.idrId = 1;
    Add({I, 0, 0, 0}, {30}, 30);
    ASSERT_EQ(Encode(EEncodeFunction::Search, 2, GetBuffers(next)), S_OK);
    Add({P, 1, 1, 1, {0}}, {}, 30);
    Add(next, {80}, 80);
    ExpectDecoderToAgree();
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

TEST_P(AvcStream, HasADecoderKeepMoreFramesThanAreUsedAsFarAsItMay) {
    struct SCase {
        uint8_t used;
        std::optional<uint8_t> buffered; // as the stream says
        int kept;
    };
    // The level has room for three.
    for (const auto& [used, buffered, kept] : std::vector<SCase>{
             {1, {}, 2}, {2, {}, 3}, {4, {}, 4}, {2, 2, 2}, {1, 9, 2}, {12, {}, 12}}) {
        SCOPED_TRACE(int(used));
        sequence = AvcSequence(352, 96);
        sequence.level = 10;
        sequence.referenceCount = used;
        sequence.hasVui = buffered.has_value();
        SAvcVuiParameters vui{};
        vui.hasRestrictions = true;
        vui.bufferedFrames = buffered.value_or(0);
        OpenAvc(kPackOnly);
        Add({I, 0, 0, 0}, {30}, 30, {{EEncodeBuffer::Display, vui}});
        EXPECT_EQ(ExpectDecoderToAgree(), kept);
    }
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
