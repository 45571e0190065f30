#include <random>

#include "media/decode/vc1_pictures.h"
#include "support/seeds.h"

namespace {

using namespace Media;
using testing::ElementsAre;
using enum EAdapterFlag;

class Vc1 : public Vc1Test {
protected:
    // Forward, forward again, backward, and which of their fields count.
    std::array<uint32_t, 4> Compensations(size_t call = 0) const {
        const auto prediction = Commands("Vc1Prediction").at(call);
        return {prediction[2], prediction[3], prediction[4],
            IsSix() ? prediction[6] & 0xFF : prediction[1] >> 8};
    }
    uint32_t HasPredictedAnchor() const {
        const auto state = Commands("Vc1Picture").at(0);
        return (IsSix() ? state[5] >> 13 : state[2] >> 15) & 1;
    }
    // The surface in each of the four frame stores.
    std::vector<int> References(size_t call = 0) const {
        std::vector<int> references;
        for (uint32_t word = 7; word < 11; ++word) {
            references.push_back(std::ranges::find(surfaces, Commands("PipeBuffers").at(call)[word],
                                     [&](auto* surface) { return AddressOf(surface); }) -
                                 surfaces);
        }
        return references;
    }
};
ON_EACH_GENERATION(Vc1);

TEST_P(Vc1, WritesAPictureAndReportsIt) {
    OpenDecoder();
    DXVA_PictureParameters picture = Frame(5);
    picture.bPicScanMethod = 9;
    picture.bPicDeblocked = 0x42;
    ASSERT_EQ(Decode(surfaces[0], Sliced(picture, {0x80, 7, 3, 0, 1})), S_OK);
    ASSERT_THAT(CommandNames(),
        ElementsAre("VideoFlush", "PipeMode", "VideoSurface", "WriteMemory", "PipeBuffers",
            "IndirectBases", "BitstreamBuffers", "Vc1Prediction", "Vc1Picture", "Vc1DirectMode",
            "Vc1SliceData", "Vc1SliceData", "VideoFlush", "VideoFlush", "SaveRegister",
            "WriteMemory", "WriteMemory"));
    const auto state = Commands("Vc1Picture")[0].words;
    const auto slice = Commands("Vc1SliceData")[1].words;
    if (IsSix()) {
        EXPECT_THAT(state, ElementsAre(0x72000004, 0x40004, 0x23E70100, 0x7F0000, 0x80000800, 0));
        EXPECT_THAT(slice, ElementsAre(0x72280002, 16, 44, 0x02040006));
    } else {
        EXPECT_THAT(state, ElementsAre(0x72210004, 0x30003, 0x4031, 0x30780, 1, 0x7F000800));
        EXPECT_THAT(slice, ElementsAre(0x72280003, 16, 44, 0x20004, 6));
    }
    const DXVA_Status_VC1 status = QueryStatus(1)[0];
    EXPECT_EQ(+status.StatusReportFeedbackNumber, 9);
    EXPECT_EQ(+status.bStatus, 0);
}

TEST_P(Vc1, LeavesTheHeaderToAnEngineThatParsesIt) {
    if (IsSix()) {
        EXPECT_EQ(CreateDecoder(DXVA2_ModeVC1_D, 64, 64), E_INVALIDARG);
        return;
    }
    OpenDecoder(DXVA2_ModeVC1_D);
    DXVA_PictureParameters picture = Frame(0);
    picture.bPicSpatialResid8 = picture.bPicDeblockConfined = 0xFF;
    picture.bPicOverflowBlocks = 0x5A;
    ASSERT_EQ(Decode(surfaces[0], Bitstream(picture)), S_OK);
    EXPECT_THAT(Commands("Vc1ShortPicture").at(0).words,
        ElementsAre(0x72200003, 0x30003, 0x8813, 0x20405AFF, 0xFF));
}

TEST_P(Vc1, RemembersIntensityCompensationForBidirectionalPictures) {
    OpenDecoder();
    ASSERT_EQ(Decode(surfaces[0], Sliced(Frame(0))), S_OK);
    const DXVA_PictureParameters predicted = Compensating(Frame(1, 0), 20, 3);
    for (uint32_t target = 1; const auto& picture : {predicted, Frame(2, 0, 1)}) {
        ASSERT_EQ(Decode(surfaces[target++], Sliced(picture, {0, 0, 0, 4})), S_OK);
        EXPECT_THAT(Compensations(), ElementsAre(0x03031414, 0, 0, 0x0C));
    }
    EXPECT_THAT(References(), ElementsAre(0, 1, 0, 1));
}

TEST_P(Vc1, CompensatesTheIntensityOfEachField) {
    OpenDecoder();
    const struct {
        DXVA_PictureParameters picture;
        std::array<uint32_t, 4> compensations;
        uint32_t boundaries;
        std::vector<int> references;
    } pictures[] = {
        {Interlaced(Frame(0)), {}, 0, {0, 0, 0, 0}},
        // 32 and 0 change nothing.
        {Compensating(Field(Frame(1, 0), kTop), 0x0A20, 0x0100), {0x0001000A, 0, 0, 0x04}, 5,
            {0, 0, 0, 0}},
        // Its top reference is the first field of its own frame.
        {Compensating(Field(Frame(1, 0), kBottom, true), 0x0B0C, 0x0203), {0x03020C0B, 0, 0, 0x0C},
            5, {1, 0, 0, 0}},
        {Field(Frame(2, 0, 1), kTop), {0x03010C0A, 0, 0x0002000B, 0x0D}, 15, {0, 1, 0, 1}},
        {Field(Frame(2, 0, 1), kBottom, true), {0x03000C00, 0, 0x0002000B, 0x09}, 15, {2, 1, 0, 1}},
        // The top field of frame 1 is compensated for the second time.
        {Compensating(Field(Frame(2, 1), kBottom), 0x0D0E, 0x0405),
            {0x05040E0D, 0x0002000B, 0, 0x4C}, 5, {1, 1, 1, 1}},
        {Compensating(Field(Frame(2, 1), kTop, true), 0x200F, 0x0006),
            {0x06040F0D, 0x0002000B, 0, 0x4C}, 5, {1, 1, 2, 1}},
        {Field(Frame(0, 1, 2), kTop), {0x05040E0D, 0x0002000B, 0x06000F00, 0x4E}, 15, {1, 2, 1, 2}},
    };
    for (uint32_t number = 0;
         const auto& [picture, compensations, boundaries, references] : pictures) {
        SCOPED_TRACE(number++);
        ASSERT_EQ(Decode(surfaces[picture.wDecodedPictureIndex], Sliced(picture)), S_OK);
        EXPECT_EQ(Compensations(), compensations);
        EXPECT_EQ(Commands("Vc1Prediction")[0][1] >> (IsSix() ? 8 : 4) & 15, boundaries);
        EXPECT_EQ(References(), references);
    }
}

TEST_P(Vc1, TakesASecondFieldInSeveralCallsForOnePicture) {
    for (const bool isParsed : {false, true}) {
        SCOPED_TRACE(isParsed);
        OpenDecoder(isParsed ? DXVA2_ModeVC1_C : kSecondPrivateVc1Guid);
        const auto buffers = [&](const DXVA_PictureParameters& picture, uint16_t address = 0) {
            return isParsed ? Parsed(picture, {{{address, 1, 0, 0, {}}, {}}}) : Sliced(picture);
        };
        ASSERT_EQ(Decode(surfaces[0], buffers(Frame(0))), S_OK);
        ASSERT_EQ(Decode(surfaces[1], buffers(Field(Frame(1), kTop))), S_OK);
        BeginFrame(surfaces[1]);
        for (const uint16_t call : {0, 1}) {
            const auto field = Compensating(Field(Frame(1, 1), kBottom, true), 0x0B0C, 0x0203);
            ASSERT_EQ(Execute(buffers(field, call)), S_OK);
            EXPECT_THAT(References(call), ElementsAre(1, 0, 0, 0));
            EXPECT_THAT(Compensations(call), ElementsAre(0x03020C0B, 0, 0, 0x0C));
        }
        ASSERT_EQ(EndFrame(), S_OK);
        ASSERT_EQ(Decode(surfaces[2], buffers(Frame(2, 0, 1))), S_OK);
        EXPECT_THAT(Compensations(), ElementsAre(0x03000C00, 0, 0x0002000B, 0x09));
    }
}

TEST_P(Vc1, TellsEveryElementOfThePictureLayer) {
    OpenDecoder();
    keepsBuffers = true;
    const auto describe = [](DXVA_PictureParameters picture, uint8_t types) {
        picture.bPicSpatialResid8 = 0x11;
        picture.bPicOverflowBlocks = 0x40;
        picture.bMVprecisionAndChromaRelation = 0x0D;
        picture.bRcontrol = 1;
        SBuffers buffers = Sliced(
            picture, {0xA5, 0x13, 0x0B, types, 0xC6, 0x09, 0x95, 0x29, 0x6E, 0x2B, 0x59, 0xAA});
        buffers.emplace_back(kBitplanes, Data(8));
        return buffers;
    };
    SBuffers buffers = describe(Frame(0, 1), 0x45);
    buffers.pop_back();
    EXPECT_EQ(Decode(surfaces[0], buffers), E_INVALIDARG) << "the bit planes are missing";

    ASSERT_EQ(Decode(surfaces[0], describe(Frame(0, 1), 0x45)), S_OK);
    EXPECT_EQ(Commands("BitstreamBuffers").at(0)[3], AddressOf(keptBuffers.back()));
    if (IsSix()) {
        EXPECT_THAT(Commands("Vc1Picture")[0].words,
            ElementsAre(0x72000004, 0x40004, 0x2B13C685, 0x00AA9E25, 0xA5592BAE, 0x901));
        EXPECT_THAT(Commands("Vc1Prediction")[0].words,
            ElementsAre(0x72010005, 0x18, 0, 0, 0, 0, 0x1C0000));
    } else {
        EXPECT_THAT(Commands("Vc1Picture")[0].words,
            ElementsAre(0x72210004, 0x30003, 0x01002901, 0x450B13A5, 0x2D9509C6, 0xAA592BAE));
    }

    // An intra picture of the main profile has one quantiser, and a table of its own for luma.
    ASSERT_EQ(Decode(surfaces[0], describe(Picture(0), 0x41)), S_OK);
    if (IsSix()) {
        EXPECT_THAT(Commands("Vc1Picture")[0].words,
            ElementsAre(0x72000004, 0x40004, 0x20130281, 0x00AA9E25, 0xA5592B6E, 0x901));
    } else {
        EXPECT_THAT(Commands("Vc1Picture")[0].words,
            ElementsAre(0x72210004, 0x30003, 0x01002900, 0x410013A5, 0x2D950902, 0xAA592B6E));
    }
}

TEST_P(Vc1, TellsWhichFieldIsReferredTo) {
    OpenDecoder();
    constexpr uint8_t kPredictedFields = 2 | 3 << 2, kBidirectionalFields = 2 | 4 << 2;
    const struct {
        DXVA_PictureParameters picture;
        uint8_t types, referenceBits;
        // Two references, the polarity of the only one, a predicted anchor.
        std::array<uint32_t, 3> bits;
    } fields[] = {
        {Field(Frame(1, 0), kTop), kPredictedFields, 0, {0, 1, 0}},
        {Field(Frame(1, 0), kBottom, true), kPredictedFields, 0, {0, 0, 0}},
        {Field(Frame(1, 0), kTop), kPredictedFields, 2, {0, 0, 0}},
        {Field(Frame(1, 0), kBottom, true), kPredictedFields, 2, {0, 1, 0}},
        {Field(Frame(1, 0), kBottom), kPredictedFields, 2, {0, 1, 0}},
        {Field(Frame(1, 0), kTop, true), kPredictedFields, 0, {0, 1, 0}},
        {Field(Frame(1), kTop), 2 | 1 << 2, 0, {0, 0, 0}},
        {Field(Frame(1, 0), kBottom, true), 2 | 1 << 2, 1, {1, 0, 0}},
        {Field(Frame(2, 0, 1), kTop), kBidirectionalFields, 0, {1, 0, 0}},
        {Field(Frame(2, 0, 1), kBottom, true), kBidirectionalFields, 0, {1, 0, 1}},
        // A wrong type makes no reference of it.
        {Field(Frame(2, 0, 1), kBottom, true), kPredictedFields, 0, {1, 0, 1}},
    };
    for (uint32_t number = 0; const auto& [picture, types, referenceBits, bits] : fields) {
        SCOPED_TRACE(number++);
        ASSERT_EQ(Decode(surfaces[picture.wDecodedPictureIndex],
                      Sliced(picture, {0, 0, 0, types, 0, 0, 0, referenceBits})),
            S_OK);
        const auto state = Commands("Vc1Picture").at(0);
        EXPECT_EQ(state[1], IsSix() ? 0x20004u : 0x10003u);
        const uint32_t references = IsSix() ? state[3] >> 5 : state[4] >> 24;
        EXPECT_EQ((std::array{references & 1, references >> 1 & 1, HasPredictedAnchor()}), bits);
    }

    // Both fields of an intra frame are without vectors.
    ASSERT_EQ(Decode(surfaces[1], Sliced(Frame(1))), S_OK);
    ASSERT_EQ(Decode(surfaces[2],
                  Sliced(Field(Frame(2, 0, 1), kBottom, true), {0, 0, 0, kBidirectionalFields})),
        S_OK);
    EXPECT_EQ(HasPredictedAnchor(), 0u);
}

TEST_P(Vc1, NamesItsBuffersInTheWideForm) {
    SetFlag(NarrowVideoAddresses, false);
    OpenDecoder();
    keepsBuffers = true;
    SBuffers buffers = Sliced(Frame(0), {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80});
    buffers.emplace_back(kBitplanes, Data(8));
    ASSERT_EQ(Decode(surfaces[0], buffers), S_OK);
    const auto direct = Commands("Vc1DirectMode").at(0);
    if (GetParam() != sim::kGeneration7_5) {
        EXPECT_THAT(direct.words, ElementsAre(0x72020001, testing::Gt(0u), direct[1]));
        return;
    }
    EXPECT_THAT(direct.words, ElementsAre(0x72020005, testing::Gt(1u), 0, 0, direct[1], 0, 0));
    EXPECT_EQ(direct[1] & 0x3F, 1u);
    const auto stores = Commands("BitstreamBuffers").at(0);
    constexpr uint32_t kCached = 2 << 1;
    EXPECT_THAT(stores.words, ElementsAre(0x70040008, testing::Gt(0x3Fu), 0, kCached, 0, 0, kCached,
                                  AddressOf(keptBuffers[4]), 0, 0));
    std::vector<uint32_t> bases(26);
    bases[0] = 0x70030018;
    bases[1] = AddressOf(keptBuffers[2]);
    bases[4] = bases[1] + 4096;
    EXPECT_EQ(Commands("IndirectBases").at(0).words, bases);
}

TEST_P(Vc1, GivesTheParserRoomForEveryMacroblock) {
    PutKernelTables();
    DecodeTest::OpenDecoder(kSecondPrivateVc1Guid, 640, 480);
    ASSERT_EQ(Decode(NewSurface(), Sliced(Frame(0))), S_OK);
    const uint32_t rowStore = Commands("BitstreamBuffers").at(0)[1] & ~0x3Fu;
    size_t size = 0;
    for (const D3DDDI_ALLOCATIONLIST& entry : kernel.Submissions().end()[-2].allocations) {
        const sim::CAllocation* allocation = kernel.FindAllocation(entry.hAllocation);
        if (allocation && allocation->Address() == rowStore)
            size = allocation->Bytes().size();
    }
    EXPECT_GE(size, 40u * 30 * 64);
}

TEST_P(Vc1, CopiesASkippedPicture) {
    OpenDecoder();
    ASSERT_EQ(Decode(surfaces[0], Sliced(Frame(0))), S_OK);
    ASSERT_EQ(Decode(surfaces[1], Sliced(Frame(1, 0), {0, 0, 0, 4 << 2})), S_OK);
    EXPECT_EQ(Commands("CopyBases").at(0)[1], AddressOf(surfaces[0]));
    EXPECT_EQ(Commands("Copy").at(0)[1], 96u * 128);
    EXPECT_TRUE(Commands("Vc1SliceData").empty());
    // It has left no vectors, whatever is decoded before they are looked for.
    constexpr uint8_t kB = 2 << 2, kBi = 3 << 2;
    ASSERT_EQ(Decode(surfaces[2], Sliced(Frame(2), {0, 0, 0, kBi})), S_OK);
    const auto own = Commands("Vc1DirectMode").at(0).words;
    ASSERT_EQ(Decode(surfaces[2], Sliced(Frame(2, 0, 1), {0, 0, 0, kB})), S_OK);
    const auto zero = Commands("Vc1DirectMode").at(0).words;
    EXPECT_EQ(zero[1], own[1]);
    const size_t read = zero.size() == 7 ? 4 : 2;
    EXPECT_NE(zero[read], own[read]);

    EXPECT_EQ(Decode(surfaces[1], Sliced(Frame(1), {0, 0, 0, 4 << 2})), E_OUTOFMEMORY);
}

TEST_P(Vc1, MakesTheSecondOutputWithAKernel) {
    SetFlag(Mpeg2PictureAfterVc1);
    OpenDecoder();
    DXVA_PictureParameters picture = Frame(0);
    picture.bPicOBMC = 0x9A;
    picture.bPicScanMethod = 3;
    BeginFrame(surfaces[0], surfaces[1]);
    ASSERT_EQ(Execute(Sliced(picture)), S_OK);
    EXPECT_EQ(Commands("Mpeg2Picture").size(), size_t{IsSix()});
    ASSERT_FALSE(kernel.mediaBatches.empty());
    const sim::SMediaDispatch& pass = kernel.mediaBatches.front().dispatches.at(0);
    EXPECT_EQ(pass.objects.size(), 24u);
    EXPECT_EQ(pass.constants.at(8), 3);
    EXPECT_EQ(pass.constants.at(9), 0x9A);
    EXPECT_EQ(pass.surfaces.at(0).address, AddressOf(surfaces[0]));
    EXPECT_EQ(pass.surfaces.at(4).address, AddressOf(surfaces[1]) + 64 * 128);
    EXPECT_EQ(+QueryStatus(1)[0].StatusReportFeedbackNumber, 3);

    const sim::SMediaBatch& batch = kernel.mediaBatches.front();
    EXPECT_EQ(batch.header.at(3), 0x00013256u);
    EXPECT_THAT(batch.commands.at(0).words,
        ElementsAre(0x7A000003, IsSix() ? 0x0010181C : 0x0110181C, IsSix() ? 4 : 0, 0, 0));
    const auto frontEnd = std::ranges::find(
        batch.commands, 0x70000006u, [](const auto& command) { return command.words[0]; });
    ASSERT_NE(frontEnd, batch.commands.end());
    EXPECT_EQ(frontEnd->words[2] & 0xFFFF, 0x100u);
    EXPECT_THAT(std::span(frontEnd->words).subspan(3), ElementsAre(0, 0x00010001, 0, 0, 0));
}

TEST_P(Vc1, LeavesASecondTargetAsItIsWhenNothingIsWrittenThere) {
    OpenDecoder();
    for (const UINT height : {64, 50}) {
        sim::SResource *const target = NewSurface(64, height), *second = NewSurface(64, height);
        const std::vector<uint8_t> pixels(64 * height * 3 / 2, 77);
        device->Write(second, pixels);
        BeginFrame(target, second);
        EXPECT_EQ(Execute(Sliced(Frame(0))), S_OK);
        EXPECT_EQ(EndFrame(), S_OK);
        EXPECT_TRUE(device->ReadBytes(second) == pixels) << height;
    }
}

TEST_P(Vc1, DecodesFieldsOfAnOddHeightThroughTallerSurfaces) {
    SetFlag(PadOddVc1Fields);
    // The application's surfaces may be higher than the decoder.
    for (const uint32_t height : {48, 80}) {
        OpenDecoder(kSecondPrivateVc1Guid, 48);
        for (sim::SResource*& surface : surfaces)
            surface = NewSurface(64, height);
        DXVA_PictureParameters picture = Frame(0);
        picture.wPicHeightInMBminus1 = 47;
        ASSERT_EQ(Decode(surfaces[0], Sliced(picture)), S_OK);
        picture.wDecodedPictureIndex = picture.wDeblockedPictureIndex = picture.bPicStructure = 1;
        picture.wForwardRefPictureIndex = picture.bPicIntra = 0;
        picture.bPicExtrapolation = 2;
        ASSERT_EQ(Decode(surfaces[1], Sliced(picture)), S_OK);
        EXPECT_EQ(Commands("CopyBases").at(0)[1], AddressOf(surfaces[0]));
        EXPECT_EQ(Commands("PipeBuffers").at(0)[7], Commands("CopyBases")[0][3]);
        EXPECT_EQ(Commands("VideoSurface")[0][4], 48u + 32);
        const uint32_t taller = Commands("PipeBuffers")[0][1];
        const uint32_t chromaRest = (height + 16) * 128, tallerChromaRest = (48 + 32 + 16) * 128;
        const auto lastCopy = [&] {
            return std::pair(Commands("Copy").back()[2], Commands("Copy").back()[3]);
        };
        EXPECT_EQ(lastCopy(), std::pair(chromaRest, tallerChromaRest));

        picture.bPicStructure = 2;
        picture.bSecondField = 1;
        ASSERT_EQ(Decode(surfaces[1], Sliced(picture)), S_OK);
        ASSERT_EQ(Commands("CopyBases").size(), 1u) << "the reference is still there";
        EXPECT_EQ(Commands("CopyBases")[0][1], taller);
        EXPECT_EQ(Commands("CopyBases")[0][3], AddressOf(surfaces[1]));
        EXPECT_EQ(lastCopy(), std::pair(tallerChromaRest, chromaRest));

        // The references have their chroma at other places within the tiles.
        EXPECT_EQ(Decode(NewSurface(64, 64), Sliced(picture)), E_INVALIDARG);
    }

    // Surfaces with an even number of rows have the room by themselves.
    OpenDecoder(kSecondPrivateVc1Guid, 48);
    DXVA_PictureParameters picture = Field(Frame(0), kTop);
    picture.wPicHeightInMBminus1 = 47;
    sim::SResource* const even = NewSurface(64, 64);
    for (const EField field : {kTop, kBottom}) {
        picture.bPicStructure = field;
        picture.bSecondField = field == kBottom;
        EXPECT_EQ(Decode(even, Sliced(picture)), S_OK);
        EXPECT_TRUE(Commands("CopyBases").empty());
        EXPECT_EQ(Commands("PipeBuffers").at(0)[1], AddressOf(even));
    }
}

TEST_P(Vc1, SurvivesDamagedBuffersAndSurfacesOfAllSizes) {
    enum class EForm { Slices, Macroblocks, FieldsOfOddHeight };
    std::vector<DXVA_MBctrl_P> records;
    for (uint16_t address = 0; address < kColumns * kRows; ++address)
        records.push_back({{address, 0x0112, address, 0x0FC0, {1}}, {}});
    for (const EForm form : {EForm::Slices, EForm::Macroblocks, EForm::FieldsOfOddHeight}) {
        const bool isParsed = form == EForm::Macroblocks;
        const bool isField = form == EForm::FieldsOfOddHeight;
        SetFlag(PadOddVc1Fields, isField);
        Open();
        OpenDecoder(isParsed ? DXVA2_ModeVC1_C : kSecondPrivateVc1Guid, isField ? 48 : 64);
        DXVA_PictureParameters picture = Frame(0, 1), reference = Frame(1);
        if (isField) {
            picture = Field(picture, kBottom, true);
            picture.wPicHeightInMBminus1 = reference.wPicHeightInMBminus1 = 47;
        }
        const SBuffers good = isParsed ? Parsed(picture, records) : Sliced(picture);
        const auto objectsOfGoodPicture = [&] {
            if (!isParsed) {
                EXPECT_EQ(Decode(surfaces[1], Sliced(reference)), S_OK);
            }
            EXPECT_EQ(Decode(surfaces[0], good), S_OK);
            std::vector<std::vector<uint32_t>> objects;
            for (const auto& object : Commands(isParsed ? "Macroblock" : "Vc1SliceData"))
                objects.push_back(object.words);
            return objects;
        };
        const auto before = objectsOfGoodPicture();
        for (const uint32_t seed : GetSeeds(80)) {
            SCOPED_TRACE(testing::Message() << "form " << int(form) << ", seed " << seed);
            std::mt19937 random(seed);
            SBuffers damaged = good;
            for (uint32_t changes = 1 + random() % 8; changes > 0; --changes) {
                std::vector<uint8_t>& bytes = damaged[random() % damaged.size()].bytes;
                bytes[random() % bytes.size()] = random() % 2 ? random() : random() % 5;
            }
            if (random() % 4 == 0)
                damaged[1 + random() % 2].statedSize = random() % 100;
            const UINT height = 40 + random() % 8 * 8;
            sim::SResource* const own = NewSurface(16 + random() % 3 * 64, height, FourCc("NV12"));
            const bool isSecondOutput = random() % 2;
            BeginFrame(isSecondOutput ? surfaces[0] : own, isSecondOutput ? own : surfaces[1]);
            Execute(damaged);
            Execute(good);
            EndFrame();
            device->Destroy(own);
            ASSERT_EQ(objectsOfGoodPicture(), before);
        }
    }
}

} // namespace
