// What no decoder of the stream shows: the words of the commands, fields, and the arithmetic
// coder's headers.

#include "avc_pictures.h"

namespace {

using namespace Media;
using enum EAdapterFlag;
using enum EPictureType;
using testing::ElementsAre;
using SWords = std::vector<uint32_t>;

std::string WithoutSpaces(std::string bits) {
    std::erase(bits, ' ');
    return bits;
}

class AvcCommands : public AvcEncodeTest {
protected:
    template <class Value>
    Value ByGeneration(Value vorn6, Value vorn7, Value vorn7_5) const {
        return GetParam() == sim::kGeneration6   ? vorn6
               : GetParam() == sim::kGeneration7 ? vorn7
                                                 : vorn7_5;
    }

    // Without its first bytes.
    std::string Inserted(size_t which, uint32_t skippedBytes) const {
        const sim::SVideoCommand command = Commands("InsertBits").at(which);
        std::string bits;
        const uint32_t count = 32 * (command.words.size() - 3) + (command[1] >> 8 & 63);
        for (uint32_t i = 8 * skippedBytes; i < count; ++i)
            bits += '0' + (command[2 + i / 32] >> (i % 32 ^ 7) & 1);
        return bits;
    }

    // All eight in a row, in raster order.
    std::vector<uint8_t> Matrices() const {
        std::vector<uint8_t> all;
        for (const sim::SVideoCommand& command : Commands("QuantMatrix")) {
            const sim::SBytes bytes(std::span(command.words).subspan(2));
            all.insert(all.end(), bytes.begin(), bytes.end() - (command[1] < 2 ? 16 : 0));
        }
        return all;
    }

    static SAvcRequest AsField(SAvcRequest request, bool isBottom) {
        request.picture.coding = 1;
        request.picture.source.flag = isBottom;
        return request;
    }
};
ON_EACH_GENERATION(AvcCommands);

TEST_P(AvcCommands, PackAPictureTwiceWithoutRateControl) {
    sequence = AvcSequence(1920, 1080, kAvcHigh);
    OpenAvc(kPackOnly);
    SAvcRequest idr{I, 0, 0, 0};
    idr.slice.becomesLongTerm = true;
    ASSERT_EQ(EncodeAvc(idr), S_OK);
    ASSERT_EQ(EncodeAvc({P, 1, 1, 2, {0}}), S_OK);
    EXPECT_EQ(Commands("PipeMode").size(), 1u) << "the first pass was good enough";
    EXPECT_EQ(
        Commands("ConditionalEnd").at(0)[0], ByGeneration(0x1B600001u, 0x1B200001u, 0x1B200001u));

    SAvcRequest request{B, 2, 2, 1, {0, 1}, {1}};
    request.picture.usesCabac = request.picture.transform8x8 = true;
    request.picture.weightedBipredIdc = 2;
    request.picture.chromaQpOffset = -2;
    request.picture.secondChromaQpOffset = 3;
    request.picture.sliceCount = 2;
    request.slice.qpDelta = -4;
    request.slice.cabacInitIdc = 1;
    request.slice.alphaOffset = -1;
    request.slice.betaOffset = 2;
    request.slice.id = 0x17;
    OverflowEachPass();
    ASSERT_EQ(EncodeAvc(request), S_OK);

    const auto modes = Commands("PipeMode");
    ASSERT_EQ(modes.size(), 2u);
    EXPECT_THAT(std::span(modes[0].words).first(3),
        ElementsAre(ByGeneration(0x70000002, 0x70000003, 0x70000003), 0x20020612, 0x100000));
    EXPECT_EQ(modes[1][1], 0x20020212u);

    const auto pictures = Commands("AvcPicture");
    const SWords first =
        ByGeneration<SWords>({0x7100000B, 8160, 0x440078, 0x031E0410, 0x149C, 0x8F, 0x0A8C0A8C, 0,
                                 0x01020305, 0xFFFEFDFB, 0x80200000, 0x10000, 0},
            {0x7100000E, 8160, 0x430077, 0x031E0800, 0x159C, 0x0800008F, 0x0A8C0A8C, 0, 0x01020305,
                0xFFFEFDFB, 0x80200000, 0x10000, 0, 0, 0, 0},
            {0x7100000F, 8160, 0x430077, 0x031E0800, 0x159C, 0xD800008F, 0x0A8C0A8C, 0, 0x01020305,
                0xFFFEFDFB, 0x81FF8000, 0x10000, 0, 0, 0, 0, 0});
    EXPECT_EQ(pictures.at(0).words, first);
    EXPECT_EQ(pictures.at(1)[3], first[3] | ByGeneration(0x6000, 0, 0));
    EXPECT_EQ(pictures.at(1)[4], first[4] | 0x8000);

    const auto slices = Commands("AvcSlice");
    const uint32_t rounding = ByGeneration(0u, 0x2D000000u, 0x2D000000u);
    EXPECT_THAT(slices.at(0).words, ElementsAre(0x71030009, 1, 0x01020505, 0xA11A020F, 0, 0x400000,
                                        0x60433070, 0, 0, rounding, 0));
    EXPECT_THAT(
        std::span(slices.at(3).words).subspan(4, 3), ElementsAre(0x40000000, 0x440000, 0x20CB3070));
    EXPECT_EQ(Commands("AvcReferences").at(0)[2], 0x80800240u);
    EXPECT_THAT(Commands("AvcWeights"), testing::IsEmpty());

    const uint32_t data = AddressOf(videoBuffers[EEncodeBuffer::MacroblockData], 2);
    const auto jumps = Commands("JumpToBatch");
    EXPECT_THAT(jumps.at(1).words,
        ElementsAre(ByGeneration(0x18C00000, 0x18C00100, 0x18C00000), data + 120 * 64 * 64));
    const sim::SVideoCommand bases = Commands("IndirectBases").at(0);
    EXPECT_EQ(bases[ByGeneration(3, 3, 6)] & ~63u, data + 524288);
    EXPECT_EQ(
        bases[ByGeneration(9, 9, 21)] & ~63u, AddressOf(videoBuffers[EEncodeBuffer::Bitstream], 2));
    EXPECT_EQ(Commands("PipeBuffers").at(0)[ByGeneration(3, 3, 7)], AddressOf(sources, 2));
    const sim::SVideoCommand direct = Commands("AvcDirectMode").at(0);
    EXPECT_THAT(std::span(direct.words).last(2), ElementsAre(2, 2));
    EXPECT_EQ(direct[ByGeneration(33, 33, 18)], direct[ByGeneration(31, 31, 16)])
        << "a picture that is no reference shares the vectors of the unused stores";
}

TEST_P(AvcCommands, HaveTheVectorsBehindAllCodesThatTheKernelSees) {
    sequence = AvcSequence(1024, 64);
    OpenAvc(kPackOnly);
    ASSERT_EQ(EncodeAvc({I, 0, 0, 0}), S_OK);
    const uint32_t vectors = Commands("IndirectBases").at(0)[ByGeneration(3, 3, 6)] & ~63u;
    EXPECT_EQ(vectors - AddressOf(videoBuffers[EEncodeBuffer::MacroblockData], 0),
        ByGeneration(20480u, 16384u, 16384u));
}

TEST_P(AvcCommands, KeepTheDirectVectorsOfAFramesFieldsApart) {
    constexpr uint32_t kFirstStore = 1;
    constexpr uint32_t kCurrent = 33;
    SetFlag(EAdapterFlag::NarrowVideoAddresses); // the wide form has one address for both
    sequence = AvcSequence(64, 96);
    sequence.frameMacroblocksOnly = false;
    OpenAvc(kPackOnly);
    const auto pack = [&](const SAvcRequest& request) {
        EXPECT_EQ(EncodeAvc(request), S_OK);
        return Commands("AvcDirectMode").at(0);
    };
    const uint32_t top = pack(AsField({I, 0, 0, 0}, false))[kCurrent];
    const uint32_t bottom = pack(AsField({P, 0, 0, 0, {0}}, true))[kCurrent + 1];
    constexpr uint32_t kSlots = 17;
    EXPECT_EQ(bottom - top, kSlots * ByGeneration(8 * 8192u, 6 * 256u, 6 * 256u));
    const sim::SVideoCommand frame = pack({P, 1, 1, 1, {0}});
    EXPECT_EQ(frame[kFirstStore], top);
    EXPECT_EQ(frame[kFirstStore + 1], bottom);
    EXPECT_EQ(frame[kCurrent], frame[kCurrent + 1]);
}

TEST_P(AvcCommands, TellRateControlOfEachOfFourPasses) {
    AddRateControl(sequence);
    OpenAvc(kFull);
    SAvcRequest request{I, 0, 0, 0};
    request.picture.endsSequence = request.picture.endsStream = true;
    ASSERT_EQ(EncodeAvc(request), S_OK);
    EXPECT_EQ(QueryStatus(1)[0].passCount, 1);
    EXPECT_THAT(Commands("InsertBits").back().words,
        ElementsAre(
            ByGeneration(0x71480002, 0x70480002, 0x70480002), 0x2006, 0x0A010000, 0x0B010000));

    OverflowEachPass();
    ASSERT_EQ(EncodeAvc(request), S_OK);
    EXPECT_EQ(QueryStatus(1)[0].passCount, 4);
    SWords limits, raises, controls;
    for (const sim::SVideoCommand& state : Commands("AvcPicture")) {
        limits.push_back(state[5] & 0xFFFFFF);
        raises.push_back(state[8]);
        EXPECT_THAT(
            std::span(state.words).subspan(9, 3), ElementsAre(0x81828384, 0x10000, 0x10000));
    }
    for (const sim::SVideoCommand& slice : Commands("AvcSlice"))
        controls.push_back(slice[6]);
    EXPECT_THAT(limits, ElementsAre(0x8F, 0x1028F, 0x1028F, 0x1028F));
    EXPECT_EQ(raises, GetParam() == sim::kGeneration6
                          ? (SWords{0x02040608, 0x01020304, 0x01020304, 0x01010202})
                          : SWords(4, 0x02040608));
    EXPECT_THAT(controls, ElementsAre(0x604BB000, 0xE04BB000, 0xE04BB000, 0xE0CBB000));
}

TEST_P(AvcCommands, DoWithoutASecondLevel) {
    SetFlag(NoSecondLevelVideoBatches);
    AddRateControl(sequence);
    OpenAvc(kFull);
    SAvcRequest request{I, 0, 0, 0};
    OverflowEachPass();
    ASSERT_EQ(EncodeAvc(request), S_OK);
    EXPECT_EQ(Commands("PipeMode").size(), 2u);
    EXPECT_EQ(Commands("JumpToBatch").at(0)[0] >> 22 & 1, 0u);
    request.picture.sliceCount = 2;
    EXPECT_EQ(EncodeAvc(request), E_INVALIDARG);
}

TEST_P(AvcCommands, NumberAndOrderFields) {
    sequence = AvcSequence(64, 720);
    sequence.frameMacroblocksOnly = false;
    sequence.hasVui = true;
    SAvcVuiParameters vui{};
    vui.hasNalHrd = vui.isLowDelay = true;
    vui.bufferCountMinusOne = vui.bitRateScale = vui.bufferSizesMinusOne[0] = 1;
    vui.bufferSizeScale = vui.constantRateBits = 2;
    vui.bitRatesMinusOne[1] = 0xFFFFFFFE;
    vui.timeOffsetLength = 24;
    OpenAvc(kFull);
    ASSERT_EQ(EncodeAvc(AsField({I, 0, 0, 0}, false), {{EEncodeBuffer::Display, vui}}), S_OK);
    // 46 rows in 23 units, of which 4 times 4 lines are cropped.
    EXPECT_THAT(Inserted(1, 8),
        testing::StartsWith(WithoutSpaces("1 1 1 00101 00101 0 00100 000010111 0 0 1 1 1 1 1 00101 "
                                          "1 0 0 0 0 0 1 010 0001 0010 1 010 0" +
                                          std::string(31, '0') + std::string(32, '1') +
                                          "1 1 00000 00000 00000 11000 0 1 0 0 1")));
    const uint32_t topRecords = Commands("JumpToBatch").at(0)[1];

    ASSERT_EQ(EncodeAvc(AsField({P, 0, 0, 0, {0}}, true)), S_OK);
    EXPECT_EQ(Inserted(2, 3), WithoutSpaces("00100001 1 1 1 0000 1 1 00000000 0 0 0 1 1 1 1"));
    EXPECT_EQ(Commands("JumpToBatch").at(0)[1], topRecords + 4 * 23 * 64);
    EXPECT_EQ(Commands("AvcPicture").at(0)[3] >> 8 & 3, 3u);
    EXPECT_EQ(QueryStatus(1)[0].isField, 1);

    SAvcRequest top = AsField({P, 1, 1, 1, {0, 0}}, false);
    top.picture.usesCabac = top.slice.lists[0][0].flag = true;
    top.slice.cabacInitIdc = 2;
    top.slice.qpDelta = -40;
    top.slice.disableDeblockingIdc = 1;
    ASSERT_EQ(EncodeAvc(top), S_OK);
    EXPECT_EQ(Inserted(2, 4),
        WithoutSpaces("1 1 1 0001 1 0 00000010 1 010 1 1 011 00100 0 011 00000111101 010"));
    EXPECT_EQ(Commands("PipeMode").at(0)[1] >> 8 & 3, 1u) << "nothing is deblocked";

    // In a decoder's order: its own parity, the first field, then the rest.
    SAvcRequest bottom = AsField({P, 1, 1, 1, {0, 1, 0}}, true);
    bottom.slice.lists[0][0].flag = true;
    ASSERT_EQ(EncodeAvc(bottom), S_OK);
    EXPECT_EQ(Inserted(2, 4), WithoutSpaces("1 1 1 0001 1 1 00000010 1 011 0 0 1 1 1 1"));
    EXPECT_EQ(Commands("AvcReferences").at(0)[2], 0x80202221u);
}

TEST_P(AvcCommands, HaveTheMatricesThatADecoderWillUse) {
    sequence = AvcSequence(64, 48, kAvcHigh);
    OpenAvc(kPackOnly);
    // Each list has one value, but for its second; the last ends early.
    const auto lists = [](bool isForPicture, uint8_t first) {
        std::vector<uint8_t> bytes = {isForPicture, 0, 0, 0, 0};
        for (uint8_t list = 0; list < 8; ++list) {
            bytes.insert(bytes.end(), {uint8_t(first + list), 1});
            bytes.insert(bytes.end(), list < 6 ? 14 : 62, first + list);
        }
        bytes[5 + 96 + 64 + 3] = 0;
        bytes.resize(kEncodeMatricesSize);
        return SBuffers{{EEncodeBuffer::Matrices, bytes}};
    };
    // The last value of each.
    const auto encode = [&](SAvcRequest request, int pictureFlags, const SBuffers& further = {}) {
        request.picture.transform8x8 = true;
        request.picture.hasMatrices = pictureFlags > 0;
        request.picture.hasLists = pictureFlags > 1;
        EXPECT_EQ(EncodeAvc(request, further), S_OK);
        const std::vector<uint8_t> all = Matrices();
        std::vector<int> last;
        for (const int end : {16, 32, 48, 64, 80, 96, 160, 224})
            last.push_back(all.at(end - 1));
        return last;
    };
    const SAvcRequest idr{I, 0, 0, 0}, next{I, 1, 1, 1};
    const auto kDefaults = ElementsAre(42, 42, 42, 34, 34, 34, 42, 35);
    EXPECT_THAT(encode(idr, 0, lists(true, 100)), testing::Each(16));
    EXPECT_THAT(encode(next, 1), kDefaults);
    EXPECT_THAT(encode(next, 2), ElementsAre(100, 101, 102, 103, 104, 105, 106, 107));
    // Column after column, so the second of the first row comes fifth.
    EXPECT_THAT(
        std::span(Commands("ForwardQuantMatrix").at(0).words).subspan(ByGeneration(3, 4, 4), 1),
        ElementsAre(ByGeneration(0xFFFF028Fu, 0x028FFFFFu, 0x028FFFFFu)));

    sequence.hasMatrices = sequence.hasLists = true;
    EXPECT_THAT(encode(idr, 0), kDefaults) << "lists that were never sent";
    EXPECT_THAT(encode(next, 0, lists(false, 50)), kDefaults) << "the stream doesn't have them yet";
    EXPECT_THAT(encode(idr, 0), ElementsAre(50, 51, 52, 53, 54, 55, 56, 57));
    EXPECT_THAT(encode(next, 1), ElementsAre(50, 50, 50, 53, 53, 53, 56, 57));
}

TEST_P(AvcCommands, LeaveOutWhatTheProfileOrTheCallerDoesNotWant) {
    OpenAvc(kPackOnly);
    SAvcRequest request{I, 0, 0, 0};
    request.picture.qp = -3;
    request.picture.transform8x8 = true;
    request.picture.chromaQpOffset = 2;
    request.picture.secondChromaQpOffset = 5;
    request.picture.control = SAvcPictureParameters::kOmitsHeaders;
    request.picture.endsSequence = true;
    ASSERT_EQ(EncodeAvc(request), S_OK);
    ASSERT_EQ(Commands("InsertBits").size(), 1u);
    EXPECT_EQ(Commands("AvcSlice").at(0)[6] >> 15 & 1, 0u) << "nothing follows the slice";
    EXPECT_EQ(Commands("InsertBits")[0][2], 0x01000000u);
    EXPECT_EQ(Commands("AvcPicture").at(0)[3] >> 16, 0x0202u);
    SAvcPictureParameters seen;
    std::memcpy(&seen, returned[1].bytes.data(), sizeof seen);
    EXPECT_EQ(
        std::tuple(+seen.qp, +seen.transform8x8, +seen.secondChromaQpOffset), std::tuple(25, 0, 0));

    // The sequence's set is still to be written, and the caller's bytes come in chunks.
    ASSERT_EQ(
        EncodeAvc({I, 1, 1, 1}, {{EEncodeBuffer::PackedHeaders, std::vector<uint8_t>(40'001)}}),
        S_OK);
    SWords sizes, flags;
    for (const sim::SVideoCommand& command : Commands("InsertBits")) {
        sizes.push_back(command.words.size() - 2);
        flags.push_back(command[1] & 0xFF);
    }
    EXPECT_THAT(std::span(sizes).subspan(3, 3), ElementsAre(4095, 4095, 1811));
    EXPECT_THAT(flags, ElementsAre(0x48, 0x48, 0x48, 0x40, 0x40, 0x40, 0x4C));
}

TEST_P(AvcCommands, NeverShareMacroblockDataWithAReferenceOrAPictureUnderWay) {
    sequence.referenceCount = 3;
    OpenAvc(kFull);
    std::vector<uint32_t> used;
    for (uint8_t number = 0; number < 24; ++number) {
        std::vector<uint8_t> list;
        for (int back = 1; back <= std::min(number % 10, 3); ++back)
            list.push_back((number - back) % kSurfaceCount);
        const SAvcRequest request(
            list.empty() ? I : P, number % kSurfaceCount, number % 10, number % 10, list);
        ASSERT_EQ(EncodeAvc(request), S_OK);
        const uint32_t records = Commands("JumpToBatch").at(0)[1];
        EXPECT_EQ(
            std::count(used.end() - std::min<size_t>(used.size(), 3), used.end(), records), 0);
        used.push_back(records);
    }
}

TEST_P(AvcCommands, FollowTheAdapterAndTheTargetUsage) {
    for (const EAdapterFlag flag : {VariantAvcEncoder, LargeAvcFrameLimits, VideoClockGating})
        SetFlag(flag);
    OpenAvc(kPackOnly);
    SAvcRequest request{I, 0, 0, 0};
    request.picture.usesCabac = true;
    for (const auto& [usage, trellis] : {std::pair(1, 0xF), {2, 0xE}, {3, 0xD}, {5, 0xC}, {7, 0}}) {
        sequence.targetUsage = usage;
        ASSERT_EQ(EncodeAvc(request), S_OK);
        EXPECT_EQ(Commands("AvcPicture").at(0)[5] >> 28, ByGeneration<uint32_t>(0, 0, trellis));
    }
    const sim::SVideoCommand state = Commands("AvcPicture").at(0);
    EXPECT_EQ(state[4], 0x1494u);
    EXPECT_EQ(state[10], ByGeneration(0x8200003Fu, 0x80200000u, 0x81FF8000u));
    EXPECT_EQ(state[11], ByGeneration(0x1003Fu, 0x10000u, 0x10000u));
    EXPECT_EQ(Commands("PipeMode").at(0)[2], 0x100040u);
}

class AvcPatches : public AvcEncodeTest {
protected:
    // The word of the command, the offset in the allocation, and the driver id.
    using SPatch = std::array<uint32_t, 3>;

    // Of the first command of the batch that begins with this word.
    std::vector<SPatch> Patches(size_t batch, uint32_t header) const {
        const sim::SSubmission& submission = Submissions()[batch];
        const uint32_t first =
            std::ranges::find(submission.words, header) - submission.words.begin();
        std::vector<SPatch> found;
        for (const D3DDDI_PATCHLOCATIONLIST& patch : submission.patches) {
            if (const uint32_t word = patch.PatchOffset / 4 - first; word < (header & 0xFF) + 2)
                found.push_back({word, patch.AllocationOffset, patch.DriverId});
        }
        return found;
    }
};
INSTANTIATE_TEST_SUITE_P(, AvcPatches, testing::Values(sim::kGeneration7_5), NameOfGeneration);

TEST_P(AvcPatches, HaveThePlacesAndIdsOfEitherForm) {
    const auto words = [](const std::vector<SPatch>& patches, uint32_t id) {
        SWords found;
        for (const SPatch& patch : patches) {
            found.push_back(patch[0]);
            EXPECT_EQ(patch[2], id) << "word " << patch[0];
        }
        return found;
    };
    const auto encode = [&] {
        Open();
        encoder = nullptr;
        OpenAvc(kPackOnly);
        EXPECT_EQ(EncodeAvc({I, 0, 0, 0}), S_OK);
        EXPECT_EQ(EncodeAvc({P, 1, 1, 1, {0}}), S_OK);
    };

    // 4096 bytes of codes, and 4096 + 1024 of vectors; a bitstream of 64 x 72.
    encode();
    EXPECT_THAT(words(Patches(0, 0x70020038), 0), ElementsAre(1, 4, 7, 10, 13, 16, 19, 52));
    EXPECT_THAT(Patches(0, 0x70030018), ElementsAre(SPatch{6, 4096, 0}, SPatch{9, 12288, 0},
                                            SPatch{21, 0, 0}, SPatch{24, 8192, 0}));
    EXPECT_THAT(Patches(0, 0x70040008), ElementsAre(SPatch{1, 0, 0}));
    EXPECT_EQ(words(Patches(0, 0x71020035), 0).size(), 17u);
    EXPECT_EQ(Patches(0, 0x71020035).back(), (SPatch{18, 1024, 0}));
    EXPECT_THAT(Patches(0, 0x18C00000), ElementsAre(SPatch{1, 0, 0x57FB}));
    EXPECT_THAT(Patches(1, 0x1B200001), ElementsAre(SPatch{2, 0, 0xA7F2}));
    EXPECT_THAT(Patches(2, 0x13004001), ElementsAre(SPatch{1, 0, 0xC7FA}));

    SetFlag(NarrowVideoAddresses);
    encode();
    EXPECT_THAT(words(Patches(0, 0x70020017), 0), ElementsAre(1, 2, 3, 4, 5, 6, 7, 23));
    EXPECT_THAT(words(Patches(0, 0x70030009), 0), ElementsAre(3, 4, 9, 10));
    EXPECT_THAT(Patches(0, 0x70040002), ElementsAre(SPatch{1, 0, 0}));
    EXPECT_EQ(words(Patches(0, 0x71020043), 0x1802).size(), 34u);
}

TEST_P(AvcPatches, PutTheTagOfASearchBehindTheStatusRecords) {
    OpenAvc(kSearchOnly);
    ASSERT_EQ(EncodeAvc({I, 0, 0, 0}), S_OK);
    EXPECT_THAT(Patches(Submissions().size() - 1, 0x7A000003),
        ElementsAre(ElementsAre(2, 59400, testing::AnyOf(0xBFFAu, 0xBFFBu))));
}

TEST_P(AvcPatches, SayWhatAKernelWritesAndNameNoGlobalSurface) {
    OpenAvc(kSearchOnly);
    ASSERT_EQ(EncodeAvc({I, 0, 0, 0}), S_OK);
    std::vector<uint32_t> ids;
    for (const sim::SSubmission& submission : Submissions()) {
        for (const D3DDDI_PATCHLOCATIONLIST& patch : submission.patches) {
            if (patch.PatchOffset / 4 >= submission.words.size()) // in the tail
                ids.push_back(patch.DriverId);
        }
    }
    EXPECT_THAT(ids, testing::IsSupersetOf({0u, 4u}));
    EXPECT_THAT(ids, testing::Each(testing::AnyOf(0u, 4u)));
}

} // namespace
