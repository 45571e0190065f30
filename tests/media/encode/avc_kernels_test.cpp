// Which kernels the AVC encoder runs for a picture, and what each is given.

#include <bit>

#include "avc_kernel_test.h"
#include "support/media/encoder_kernels.h"

namespace {

using namespace Media;
using namespace AvcKernel;
using enum EPictureType;
using testing::ElementsAre;
using testing::ElementsAreArray;

class AvcKernels : public AvcKernelTest {
protected:
    const SAvcRequest intra{I, 0, 0, 0};
    const SAvcRequest predicted{P, 1, 1, 3, {0}};
    const SAvcRequest between{B, 2, 2, 1, {0}, {1}};
};
ON_EACH_GENERATION(AvcKernels);

TEST_P(AvcKernels, RunInOrderForTwoGroupsOfPicturesInEveryMode) {
    SetFlag(EAdapterFlag::SuperHme);
    SAvcRequest temporal(B, 3, 2, 2, {0}, {1});
    temporal.slice.spatialDirect = false;
    const std::pair<SAvcRequest, SWords> kGroup[] = {{intra, {kScaleFrame, kScaleFrame, kIFrame}},
        {predicted, {kScaleFrame, kScaleFrame, kMotionOfP, kMotionOfP, kPFrame}},
        {between, {kScaleFrame, kScaleFrame, kMotionOfB, kMotionOfB, kBFrame}},
        {temporal, {kScaleFrame, kScaleFrame, kMotionOfB, kMotionOfB, kTemporalBFrame}},
        {{P, 4, 2, 6, {1}}, {kScaleFrame, kScaleFrame, kMotionOfP, kMotionOfP, kPFrame}}};
    for (const bool hasWalker : {false, true}) {
        SetFlag(EAdapterFlag::EncodeWalker, hasWalker);
        for (const uint16_t functions : {kSearchOnly, kSearchThenPack, kFull}) {
            Open();
            encoder = nullptr;
            OpenAvc(functions);
            for (int group = 0; group < 2; ++group) {
                for (auto [request, kernels] : kGroup) {
                    // Generation 6 has one step only.
                    if (IsVorn6())
                        kernels.erase(std::unique(kernels.begin(), kernels.end()), kernels.end());
                    ASSERT_EQ(Search(request, functions), kernels) << functions << hasWalker;
                    for (size_t i = 0; i < kernels.size(); ++i)
                        EXPECT_EQ(Stages()[i], kernels[i] == kScaleFrame  ? 1
                                               : kernels[i] >= kMotionOfP ? 2
                                                                          : 0);
                    EXPECT_EQ(QueryStatus(1)[0].status, EEncodeStatus::Done);
                    if (functions == kSearchThenPack) {
                        ASSERT_EQ(Encode(EEncodeFunction::Pack, request.picture.source.index,
                                      GetBuffers(request)),
                            S_OK);
                    }
                }
            }
        }
    }
}

TEST_P(AvcKernels, AreChosenByAdapterUsageAndStructure) {
    SwitchOff("AVC Encode HME");
    sequence.frameMacroblocksOnly = false;
    OpenAvc(kSearchOnly);
    for (const auto& [usage, first] : {std::pair(4, 0u), {7, kFast}, {1, kThorough}}) {
        sequence.targetUsage = usage;
        EXPECT_THAT(Search(intra), ElementsAre(first + kIFrame));
        EXPECT_EQ(Run(first).Binary(), IsVorn6() ? 5 : IsVorn7_5() ? 2 : 3);
        EXPECT_EQ(Run(first).descriptor[2] & ~31u, 0x860 + first / 8 * 0xC00);
        EXPECT_THAT(Search(Field(predicted, false)), ElementsAre(first + kPField));
        EXPECT_THAT(Search(Field(between, true)), ElementsAre(first + kBField));
        EXPECT_THAT(Run(first + kBField).descriptor,
            ElementsAre(testing::_, 0, 0x1060 + first / 8 * 0xC00 + (IsVorn7_5() ? 0 : 0x10), 0,
                IsVorn7_5() ? 0x50000 : 0x30000, 0, 0, 0));
    }
    SetFlag(EAdapterFlag::GenericAvcEncodeKernels);
    Open();
    encoder = nullptr;
    OpenAvc(kSearchOnly);
    Search(intra);
    EXPECT_EQ(Run(kThorough + kIFrame).Binary(), 6u);
}

TEST_P(AvcKernels, RefuseABinaryThatIsCutOrStatesTooManyKernels) {
    constexpr size_t kTableHeader = 4 * (CKernelTable::kPlainKernelCount + 1);
    const uint32_t binary = IsVorn6() ? 5 : IsVorn7_5() ? 2 : 3;
    const uint32_t start = binary * 35 * kEncoderKernelDistance;
    const auto createWith = [&](size_t offset, uint32_t word) {
        std::vector<uint8_t> table = MakeEncoderKernelTable();
        std::memcpy(&table[offset], &word, sizeof word);
        PutSystemFile(IsVorn6()     ? "olmtab600.bin"
                      : IsVorn7_5() ? "olmtab750.bin"
                                    : "olmtab700.bin",
            IsVorn6() ? table : Sign(table));
        return CreateEncoder(kAvcEncoderGuid, kSearchOnly, 64, 48);
    };
    EXPECT_EQ(createWith(kTableHeader + start, 34), S_OK);
    EXPECT_EQ(createWith(kTableHeader + start, 35), E_FAIL);
    EXPECT_EQ(createWith(kTableHeader + start, -1), E_FAIL);
    EXPECT_EQ(createWith(4 * (binary + 1), start + 4 * 34), E_FAIL);
}

TEST_P(AvcKernels, GetTheConstantsOfThePicture) {
    OpenAvc(kSearchOnly);
    Search(intra);
    const SWords ofI = Run(kIFrame).Constants();
    Search(predicted);
    const SWords ofP = Run(kPFrame).Constants();
    const SWords motion = Run(kMotionOfP).Constants();
    EXPECT_EQ(Run(kPFrame).samplers.at(0), 0x120FF10F);
    SAvcRequest placed = between;
    placed.picture.referenceOrderCounts[1][0] = 6;
    Search(placed);
    const SWords ofB = Run(kBFrame).Constants();
    if (!IsVorn7_5()) {
        EXPECT_THAT(ofI, ElementsAreArray<uint32_t>({0xB, 0, 57, 0, 0x00040203, 0x00FFFEFD,
                             0x04030201, 2, 0x05000000, 0x00A00000, 0, 0xFF1D1D1E, 0, 0xFFFF0000, 0,
                             0, 0, 0x01240000, 0, 0, 0, 0, 0, 0}));
        EXPECT_THAT(ofP, ElementsAreArray<uint32_t>({0xB, IsVorn6() ? 0x1508u : 0x1A08u, 0x3910,
                             0x00AFAF00, 0x30040203, 0x00FFFEFD, 0x04030201, 0x62, 0x05000000,
                             0x00A03000, 0x28300000, 0xFF1D1D1E, 2048, 0xFFFF0000, 0x1A, 0x3909,
                             0x28301000, 0x41240000, 0, 0, 0, 0, 0, 0}));
        EXPECT_THAT(ofB, ElementsAreArray<uint32_t>({0xB, IsVorn6() ? 0x00201C08u : 0x00202908u,
                             0x3910, 0x00AFAF00, 0x50040203, 0x00FFFEFD, 0x04030201, 2, 0x05000000,
                             0x00A07700, 0x20200000, 0xFF1D1D1E, 0x00550800, 0xFFFF0000, 0x1A,
                             0x3909, 0x20200800, 0x41240000, 0, 0, 0, 0, 0, 0}));
        EXPECT_THAT(motion,
            ElementsAre(0, 0x00200010, 0x3939, 0xAF00, 0x00010000, 0x77A01000, 0x28301E00, 16));
        return;
    }
    const auto head = [](const SWords& words) { return std::span(words).first(9); };
    const auto tail = [](const SWords& words) { return std::span(words).subspan(33); };
    EXPECT_THAT(head(ofI), ElementsAre(2, 0, 0x3910, 0x00A83000, 0x00040203, 0x28300000, 0x05000000,
                               0x00400002, 0x1E03000A));
    EXPECT_THAT(head(ofP), ElementsAre(3, 8, 0x3910, 0x00AC3000, 0x30040203, 0x28300000, 0x05000000,
                               0x01400062, 0x5B493D29));
    EXPECT_THAT(head(ofB), ElementsAre(3, 0x00200008, 0x3910, 0x00A87700, 0x50040203, 0x20200000,
                               0x05000000, 0xFF400002, testing::_));
    EXPECT_THAT(tail(ofB),
        ElementsAre(0x00040C24, 0x00550800, 0xFFFF00FF, 0x40000000, 1, 0x3909, 0x20200800));
    EXPECT_EQ((SWords{ofI[13], ofP[13], ofB[13]}), SWords(3, 0xFF1D1D1E)) << "of the picture";
    EXPECT_EQ(ofI[32], 0xFFFF0000);
    EXPECT_EQ(ofP[32], 0xFFE100F0);
    EXPECT_EQ(ofB[32] & 0xFFFF, 432u);
    EXPECT_EQ(ofP[16], 0x120FF10Fu);
    EXPECT_THAT(head(motion), ElementsAre(0, 0x00200010, 0x3939, 0x77A41000, 0x00010000, 0x28301E00,
                                  0x08000010, 0, 0x5B493D29));
    EXPECT_EQ(motion.at(16), 0x120FF10Fu);
}

TEST_P(AvcKernels, KeepVectorsWithinTheLevel) {
    struct SLevel {
        uint8_t number;
        uint32_t mostVectors;
        int range; // in pixels
    };
    OpenAvc(kSearchOnly);
    for (const SLevel level : {SLevel{9, 16, 64}, {20, 16, 128}, {30, 16, 256}, {52, 8, 512}}) {
        sequence.level = level.number;
        Search(intra);
        Search(predicted);
        const SWords words = Run(kPFrame).Constants();
        EXPECT_EQ(words[1] & 0x3F, level.mostVectors) << int(level.number);
        EXPECT_EQ(words[IsVorn7_5() ? 34 : 12] & 0xFFFF, 4u * level.range) << int(level.number);
    }
}

TEST_P(AvcKernels, SearchFastOrThoroughlyAsTheTargetUsageAsks) {
    struct SCase {
        uint8_t usage;
        const SAvcRequest& request;
        uint32_t number;
        SWords older; // words 0, 2, 10 and 14 to 17
        SWords newer; // words 0, 2, 16, the high half of 32, 38 and 39
    };
    const SCase cases[] = {
        {7, intra, kFast + kIFrame, {1, 4, 0x18180000, 0, 0, 0, 0x01240000},
            {2, 0x3902, 0x120FF10F, 0xFFFF, 0x3902, 0x28300800}},
        {7, predicted, kFast + kPFrame,
            {1, 0x3904, 0x18180000, 0x10, 0x3904, 0x18180800, 0x81240000},
            {3, 0x3902, 0x120FF10F, 0xFFE1, 0x3902, 0x28300800}},
        {7, between, kFast + kBFrame, {1, 0x3904, 0x18180000, 0x10, 0x3904, 0x18180800, 0x81240000},
            {3, 0x3902, 0x120FF10F, 0xFFFF, 0x3902, 0x20200800}},
        {1, intra, kThorough + kIFrame, {9, 57, 0, 0, 0, 0, 0x01240000},
            {0, 0x3941, 0x0101F00F, 0xFFFF, 0x3941, 0x28300400}},
        {1, predicted, kThorough + kPFrame,
            {9, 0x3939, 0x28300000, 8, 0x3941, 0x28300400, 0x81240000},
            {1, 0x3939, 0x0101F00F, 0xFFE1, 0x3941, 0x28300400}},
        {1, between, kThorough + kBFrame,
            {9, 0x3939, 0x20200000, 8, 0x3941, 0x20200400, 0x81240000},
            {1, 0x3939, 0x0101F00F, 0xE1E1, 0x3941, 0x20200400}},
    };
    SetFlag(EAdapterFlag::SuperHme);
    OpenAvc(kSearchOnly);
    for (const auto& [usage, request, number, older, newer] : cases) {
        SCOPED_TRACE(number);
        sequence.targetUsage = usage;
        const bool hasTwoSteps = usage == 1 && !IsVorn6();
        EXPECT_EQ(std::ranges::count(Search(request), kScaleFrame), hasTwoSteps ? 2 : 1);
        const SWords w = Run(number).Constants();
        if (IsVorn7_5())
            EXPECT_EQ((SWords{w[0], w[2], w[16], w[32] >> 16, w[38], w[39]}), newer);
        else
            EXPECT_EQ((SWords{w[0], w[2], w[10], w[14], w[15], w[16], w[17]}), older);
        EXPECT_EQ(Run(number).samplers.at(0), number % 8 == 0 ? 0 : 0x0101F00F);
    }

    const SWords first = Run(kMotionOfB).Constants(),
                 last = Run(kMotionOfB, !IsVorn6()).Constants();
    if (IsVorn7_5()) {
        EXPECT_THAT((SWords{last[3], last[16], first[6], last[6]}),
            ElementsAre(0x77A43000, 0x0101F00F, 0x08000000, 0x08000018));
    } else {
        EXPECT_THAT((SWords{last[5], first[7], last[7]}),
            ElementsAre(0x77A03000, IsVorn6() ? 16 : 0, IsVorn6() ? 16 : 24));
    }

    sequence.targetUsage = 6;
    EXPECT_EQ(Search(intra).back(), GetParam() == sim::kGeneration7 ? +kIFrame : kFast + kIFrame);
}

TEST_P(AvcKernels, OfTheGenericBinaryHaveLongerPaths) {
    if (IsVorn7_5())
        GTEST_SKIP() << "its constants are the same for all binaries";
    SetFlag(EAdapterFlag::GenericAvcEncodeKernels);
    OpenAvc(kSearchOnly);
    Search(intra);
    EXPECT_THAT(Run(kIFrame).Constants(0, 8),
        ElementsAre(9, 1 << 29, 57, 0, 0x00040203, 0x00FFFEFD, 0x04030201, 0x22));
    Search(predicted);
    Search(between);
    const SWords w = Run(kBFrame).Constants();
    EXPECT_THAT((SWords{w[0], w[1], w[2], w[7], w[15], Run(kMotionOfB).Constants()[1]}),
        ElementsAre(9, IsVorn6() ? 0x20201C08u : 0x20202908u, 0x3F10, 2, 0x3F3F, 0x20200010));
}

TEST_P(AvcKernels, OfTheVariantComeFromABinaryOfTheirOwn) {
    SetFlag(EAdapterFlag::VariantAvcEncoder);
    OpenAvc(kFull);
    Search(intra, kFull);
    EXPECT_EQ(Run(kIFrame).Binary(), IsVorn6() ? 5u : 4u);
}

TEST_P(AvcKernels, OfTheSmallProductOfGeneration7ShareItsLargerUrb) {
    kernel.adapterBlock.SetValueAt(8, 14u);
    if (GetParam() != sim::kGeneration7) {
        EXPECT_EQ(CreateEncoder(kAvcEncoderGuid, kFull, 64, 48), E_FAIL);
        return;
    }
    OpenAvc(kFull);
    Search(intra, kFull);
    EXPECT_THAT(Search(predicted, kFull), ElementsAre(kScaleFrame, kMotionOfP, kPFrame));
    EXPECT_EQ(Run(kPFrame).Binary(), 3u);
    EXPECT_EQ(Run(kPFrame).Command("ConfigureComputeFrontEnd")[4], (3040 - 75) / 16 << 16 | 43u);
    for (const auto& [name, header] : {std::pair("PipeMode", 0x70000003u),
             {"PipeBuffers", 0x70020017u}, {"AvcPicture", 0x7100000Eu}})
        EXPECT_EQ(Commands(name).at(0)[0], header);
    EXPECT_EQ(QueryStatus(1)[0].status, EEncodeStatus::Done);
}

TEST_P(AvcKernels, WeighAndScaleByTheDistanceOfTheReferences) {
    OpenAvc(kSearchOnly);
    Search(intra);
    Search(predicted);
    const auto get = [&](int32_t current, int32_t later) {
        SAvcRequest request = between;
        request.picture.weightedBipredIdc = 2;
        request.picture.qp = 51;
        request.picture.chromaQpOffset = 12;
        request.picture.orderCounts[0] = current;
        request.picture.referenceOrderCounts[1][0] = request.picture.referenceOrderCounts[1][1] =
            later;
        Search(request);
        const SWords words = Run(kBFrame).Constants();
        EXPECT_EQ(words[IsVorn7_5() ? 13 : 11], 0xFF272733);
        return std::pair(words[1] >> 16, int16_t(words[IsVorn7_5() ? 34 : 12] >> 16));
    };
    EXPECT_EQ(get(2, 6), std::pair(21u, int16_t(85)));
    EXPECT_EQ(get(INT32_MAX, 6), std::pair(43u, int16_t(1023)));
    EXPECT_EQ(get(INT32_MIN, 6).second, -1024);
}

TEST_P(AvcKernels, WeighBothFieldsOfAFrameAlike) {
    sequence.frameMacroblocksOnly = false;
    OpenAvc(kSearchOnly);
    Search(intra);
    Search(predicted);
    SAvcRequest request = between;
    request.picture.weightedBipredIdc = 2;
    for (const uint32_t weight : {21, 43}) {
        for (const bool isBottom : {false, true}) {
            Search(Field(request, isBottom));
            EXPECT_EQ(Run(kBField).Constants()[1] >> 16, weight) << isBottom;
        }
    }
}

TEST_P(AvcKernels, SeeTheSourceTheReferencesAndTheirVectors) {
    OpenAvc(kSearchOnly);
    const sim::SResource* data = videoBuffers[EEncodeBuffer::MacroblockData];
    const uint32_t searched = IsVorn7_5() ? 14 : 10;
    Search(intra);
    EXPECT_EQ(Run(kIFrame).Entries(),
        (IsVorn7_5() ? SWords{0, 1, 3, 4, 10, 14} : SWords{0, 1, 3, 4, 10}));
    const uint32_t firstCopy = Run(kScaleFrame).Address(24);
    Search(predicted);
    const uint32_t secondCopy = Run(kScaleFrame).Address(24);
    EXPECT_EQ(Run(kMotionOfP).Entries(),
        (IsVorn7_5() ? SWords{0, 1, 2, 8, 9, 10} : SWords{0, 1, 2, 4, 5, 6}));

    Search(between);
    EXPECT_EQ(Run(kScaleFrame).Address(0), AddressOf(sources, 2));
    EXPECT_EQ(Run(kScaleFrame).surfaces[0].width, IsVorn6() ? 64u : 16u);
    const SKernelRun motion = Run(kMotionOfB), run = Run(kBFrame);
    EXPECT_THAT((SWords{motion.Address(1), motion.Address(2), motion.Address(3)}),
        ElementsAre(Run(kScaleFrame).Address(24), firstCopy, secondCopy));
    EXPECT_EQ(run.Address(9), motion.Address(0));
    const std::pair<uint32_t, uint32_t> kAddresses[] = {{0, AddressOf(data, 2)},
        {1, AddressOf(data, 2) + 4096}, {3, AddressOf(sources, 2)},
        {5, AddressOf(reconstructed, 0)}, {6, AddressOf(reconstructed, 1)},
        {7, AddressOf(data, 0) + 4096}, {8, AddressOf(data, 1) + 4096},
        {searched, AddressOf(sources, 2)}, {searched + 1, AddressOf(reconstructed, 0)},
        {searched + 2, AddressOf(reconstructed, 1)}};
    for (const auto& [entry, address] : kAddresses) {
        EXPECT_EQ(run.Address(entry), address) << entry;
        EXPECT_EQ(run.surfaces.at(entry).isMediaForm, entry >= searched) << entry;
        EXPECT_EQ(run.surfaces.at(entry).isWritten, entry < 2) << entry;
    }
    for (const uint32_t entry : {0, 1, 3, 4, 5, 7, 9})
        EXPECT_EQ(run.surfaces.at(entry).words[5] >> 16 & 3, !IsVorn6() && entry >= 3 && entry <= 5)
            << entry;
    EXPECT_EQ(run.surfaces.at(0).width, (IsVorn6() ? 16u : 12u) * 16);
    const sim::SBoundSurface& whole = run.surfaces.at(searched);
    EXPECT_EQ(run.Address(4), whole.address + whole.words[3] * whole.pitch);
    if (!IsVorn6()) {
        EXPECT_THAT(run.surfaces.at(1).words,
            ElementsAre(0x835C0400, testing::_, 0x0002007F, 3, 0, 0, 0, 0x09770000));
    }
}

TEST_P(AvcKernels, ScaleBothFieldsOnceAndSearchEachInItsHalf) {
    SetFlag(EAdapterFlag::SuperHme);
    sequence = AvcSequence(1920, 1080);
    sequence.frameMacroblocksOnly = false;
    OpenAvc(kSearchOnly);
    EXPECT_EQ(Search(Field(intra, false)),
        (IsVorn6() ? SWords{kScaleFields, kIField} : SWords{kScaleFields, kScaleFields, kIField}));
    const SKernelRun scaling = Run(kScaleFields);
    EXPECT_THAT(scaling.Entries(), ElementsAre(0, 3, 24, 27));
    EXPECT_EQ(scaling.surfaces.at(3).words[0] & 0x1800, 0x1800u);
    EXPECT_EQ(scaling.surfaces.at(3).height, 540u);
    EXPECT_EQ(scaling.objects.size(), IsVorn6() ? 510u : 2040u);
    if (IsVorn6()) {
        EXPECT_EQ(std::bit_cast<float>(scaling.objects[0][4]), 1 / 480.0f) << "of columns";
        EXPECT_EQ(std::bit_cast<float>(scaling.Constants()[24]), 1 / 135.0f) << "of rows";
    } else {
        EXPECT_THAT((SWords{scaling.objects[121][0], scaling.objects[122][0]}),
            ElementsAre(12 << 16, 8 << 16 | 8));
        EXPECT_EQ(scaling.surfaces.at(3).words[5] >> 16 & 3, 1u) << "cached";
        EXPECT_EQ(scaling.Constants()[16], 1080u << 16 | 1920);
        EXPECT_EQ(Run(kScaleFields, 1).Constants()[16], 272u << 16 | 480);
        EXPECT_EQ(Run(kScaleFields, 1).Address(3), scaling.Address(27));
        EXPECT_EQ(Run(kScaleFields, 1).objects.size(), 160u);
    }

    EXPECT_EQ(Search(Field({P, 0, 0, 0, {0}}, true)),
        (IsVorn6() ? SWords{kMotionOfP, kPField} : SWords{kMotionOfP, kMotionOfP, kPField}));
    const SKernelRun motion = Run(kMotionOfP, !IsVorn6()), run = Run(kPField);
    EXPECT_EQ(motion.Address(1), scaling.Address(27));
    EXPECT_EQ(motion.Address(2), scaling.Address(24));
    EXPECT_EQ(motion.objects.size(), 30u * 9);
    EXPECT_EQ(run.objects.size(), 120u * 34);
    EXPECT_EQ(run.Address(0), AddressOf(videoBuffers[EEncodeBuffer::MacroblockData]) + 4080 * 64);
    EXPECT_EQ(run.Address(7), run.Address(1) - 128 * 4096) << "the upper field's vectors";
    EXPECT_EQ(run.surfaces.at(3).words[0] & 0x1800, 0x1800u);
    EXPECT_EQ(run.surfaces.at(5).words[0] & 0x1800, 0x1000u);
    EXPECT_EQ(run.surfaces.contains(17), IsVorn7_5());
}

TEST_P(AvcKernels, KeepTheCopyOfEachReferenceHoweverManyThereAre) {
    sequence.referenceCount = 8;
    OpenAvc(kFull);
    std::vector<uint8_t> references;
    SWords copies;
    const auto searchAnother = [&](const SAvcRequest& request) {
        Search(request, kFull);
        const uint32_t copy = Run(kScaleFrame).Address(24);
        EXPECT_THAT(copies, testing::Not(testing::Contains(copy))) << references.size();
        return copy;
    };
    for (uint8_t surface = 0; surface < 9; ++surface) {
        SAvcRequest request = intra;
        if (surface > 0)
            request = {
                P, surface, surface, uint16_t(2 * surface), {references.back()}, {}, references};
        copies.push_back(searchAnother(request));
        references.push_back(surface);
    }
    references.erase(references.begin());
    copies.erase(copies.begin());
    for (int count = 0; count < 5; ++count)
        searchAnother({B, 0, 9, 15, {7}, {8}, references});
}

TEST_P(AvcKernels, StayInsideTheirBuffersAtAnySize) {
    SetFlag(EAdapterFlag::SuperHme);
    SetFlag(EAdapterFlag::ExtendedRateControl);
    // The simulator refuses what doesn't.
    for (const auto& [width, height] : {std::pair(2, 2), {800, 450}, {264, 520}, {1920, 1200}}) {
        sequence = AvcSequence(width, height);
        AddRateControl(sequence);
        OpenAvc(kFull);
        for (const bool isInterlaced : {false, true}) {
            sequence.frameMacroblocksOnly = !isInterlaced;
            Search(intra, kFull);
            Search(predicted, kFull);
            EXPECT_EQ(Run(kPFrame).objects.size(),
                (width + 15u) / 16 * (isInterlaced ? (height + 31) / 32 * 2 : (height + 15) / 16));
        }
        Search(Field(intra, false), kFull);
        Search(Field({P, 0, 0, 0, {0}}, true), kFull);
    }
}

TEST_P(AvcKernels, SearchASmallerSequenceAsAnEncoderOfItsSizeDoes) {
    SetFlag(EAdapterFlag::SuperHme);
    std::vector<SBlocks> sizes[2]; // of the surfaces that each kernel sees
    for (const bool isLarger : {false, true}) {
        sequence = isLarger ? AvcSequence(320, 320) : AvcSequence(64, 48);
        OpenAvc(kSearchOnly);
        sequence = AvcSequence(64, 48);
        sequence.frameMacroblocksOnly = false;
        for (const SAvcRequest& request :
            {intra, predicted, Field(intra, false), Field({P, 0, 0, 0, {0}}, true)}) {
            Search(request);
            for (const SKernelRun& run : GetKernelRuns(kernel.mediaBatches)) {
                SBlocks& seen = sizes[isLarger].emplace_back();
                for (const auto& [entry, surface] : run.surfaces)
                    seen.emplace_back(surface.width, surface.height);
            }
        }
    }
    EXPECT_EQ(sizes[0], sizes[1]);
}

TEST_P(AvcKernels, TakeTheMacroblocksBehindTheirNeighbours) {
    OpenAvc(kSearchOnly);
    const SBlocks kShallow = {{0, 0}, {1, 0}, {2, 0}, {0, 1}, {3, 0}, {1, 1}, {2, 1}, {0, 2},
        {3, 1}, {1, 2}, {2, 2}, {3, 2}};
    const SBlocks kSteep = {{0, 0}, {1, 0}, {0, 1}, {2, 0}, {1, 1}, {0, 2}, {3, 0}, {2, 1}, {1, 2},
        {3, 1}, {2, 2}, {3, 2}};
    Search(intra);
    EXPECT_EQ(Run(kIFrame).Blocks(), IsVorn6() ? kShallow : kSteep);
    EXPECT_THAT(
        Run(kIFrame).objectHeads[0], ElementsAre(0x71000005, 0, 1 << 21, 0, 0, IsVorn6() ? 15 : 3));
    Search(predicted);
    EXPECT_EQ(Run(kPFrame).Blocks(), kShallow);
    EXPECT_THAT(Run(kPFrame).Command("ConfigureComputeFrontEnd"),
        ElementsAre(
            0x70000006, 0, testing::_, 0, 123 << 16 | 43, 0xC00000FF, 0xFFF1F00F, 0xEFE1E01F));

    // A smaller sequence has lists of its own.
    sequence.width = sequence.height = 32;
    Search(intra);
    EXPECT_EQ(Run(kIFrame).Blocks().size(), 4u);
}

TEST_P(AvcKernels, TellOfAScoreboardThatNobodyUsesWhereTheAdapterWantsThat) {
    SetFlag(EAdapterFlag::AlwaysUseScoreboard);
    SwitchOff("AVC HW Scoreboard");
    OpenAvc(kSearchOnly);
    Search(intra);
    EXPECT_EQ(Run(kIFrame).objectHeads[0][2], 0u);
    for (const uint32_t kernel : {+kScaleFrame, +kIFrame})
        EXPECT_EQ(Run(kernel).Command("ConfigureComputeFrontEnd")[5] >> 31, 1u) << kernel;
}

TEST_P(AvcKernels, LeaveThatToTheWalkerWhereThereIsOne) {
    SetFlag(EAdapterFlag::EncodeWalker);
    sequence = AvcSequence(320, 144);
    OpenAvc(kSearchOnly);
    Search(intra);
    EXPECT_THAT(Run(kIFrame).Command("WalkBlocks"),
        ElementsAreArray<uint32_t>({0x71030010, 0, 1 << 21, 0, 0, 3, 0x80000000, 0x03FF03FF,
            0x90014, 0, 0, 1, 0x103FF, 0x90014, 0, 20, 0x90000, 0}));
    EXPECT_FALSE(Run(kScaleFrame).objects.empty()) << "scaling has its list all the same";
    Search(predicted);
    EXPECT_EQ(Run(kPFrame).Command("WalkBlocks")[5], 15u);
    EXPECT_EQ(Run(kPFrame).Command("WalkBlocks")[12], 0x103FEu);
    EXPECT_THAT(Run(kMotionOfP).Command("WalkBlocks"),
        ElementsAreArray<uint32_t>({0x71030010, 0, 0, 0, 0, 0, 0x80000000, 0x03FF03FF, 0x30005, 0,
            4, 0x10000, 1, 0x30005, 0, 5, 0x30000, 0}));
}

TEST_P(AvcKernels, EachSeeTheirOwnConstantsWhileTheGpuLagsBehind) {
    SetFlag(EAdapterFlag::SuperHme);
    std::vector<std::vector<uint8_t>> seen[2];
    for (const bool lags : {false, true}) {
        kernel.execution = lags ? sim::EExecution::Lagging : sim::EExecution::AtOnce;
        kernel.onMediaBatch = [&](const sim::SMediaBatch& batch) {
            for (const sim::SMediaDispatch& dispatch : batch.dispatches)
                seen[lags].push_back(dispatch.constants);
        };
        OpenAvc(kSearchOnly);
        for (uint8_t number = 0; number < 7; ++number) {
            SAvcRequest request =
                number ? SAvcRequest(P, number, number, number, {uint8_t(number - 1)}) : intra;
            request.picture.qp = 20 + number;
            Search(request);
        }
        Open();
        encoder = nullptr;
    }
    EXPECT_EQ(seen[0], seen[1]);
}

TEST_P(AvcKernels, GoOnWhereverMemoryOrALockHasFailed) {
    SetFlag(EAdapterFlag::SuperHme);
    SetFlag(EAdapterFlag::ExtendedRateControl);
    AddRateControl(sequence);
    OpenAvc(kFull);
    const SWords expected[] = {Search(intra, kFull), Search(predicted, kFull)};
    for (const auto kind : {sim::ECallback::Allocate, sim::ECallback::Lock}) {
        OpenAvc(kFull);
        for (const size_t which : {0, 1}) {
            // Failures that pass unnoticed would leave fewer kernels.
            for (uint32_t number = 1;; ++number) {
                kernel.FailCallback(number, kind, E_OUTOFMEMORY, 2);
                const HRESULT result = EncodeAvc(which ? predicted : intra);
                const bool hasFailed = kernel.StopFailingCallbacks();
                if (result >= 0 || !hasFailed)
                    break;
            }
            EXPECT_EQ(GetKernelNumbers(kernel.mediaBatches), expected[which]);
        }
    }
}

} // namespace
