#include <gtest/gtest.h>

#include <random>

#include "media/hw/kernels/rule_tables.h"
#include "support/media/kernel_file.h"

using namespace Media;
using enum EMediaFormat;
using EColourSpace::Rgb, EColourSpace::Bt601, EColourSpace::Bt709, EColourSpace::Luma;
using Link = MediaKernelLinkEntry;

namespace {

std::unique_ptr<MediaKernelLibrary> Load(const std::vector<uint8_t>& file, uint32_t generation = 8,
    EKernelLibraryMode mode = EKernelLibraryMode::OneProcAmp) {
    CHeapBlock block;
    block.Allocate(file.size());
    std::ranges::copy(file, block.begin());
    return MediaKernelLibrary::Load(std::move(block), generation, mode);
}

constexpr uint32_t kLinkTable = 440 * 4 + 85 * kComponentBytes; // its place in a file
constexpr MediaKernelLayer kTarget[] = {{EKernelLayerKind::Target, X8R8G8B8}};
constexpr Link kCall[] = {{Component::kSetUp, 3, 0}, {200, 3, Link::kExport | 16}};

std::vector<int> ComponentsOf(const MediaKernelEntry* kernel) {
    std::vector<int> numbers;
    for (size_t end = kComponentBytes; kernel && end <= kernel->code.size(); end += kComponentBytes)
        numbers.push_back(kernel->code[end - 2]);
    return numbers;
}

} // namespace

TEST(KernelLibrary, AppendsACalleeAndJumpsToIt) {
    // Set-up, store and end come before it.
    for (const auto& [generation, distance] : {std::pair(8, 12), {10, 96}}) {
        const auto library = Load(MakeKernelFile(kCall), generation);
        const MediaKernelEntry* kernel = library->GetKernel(kTarget);
        ASSERT_TRUE(kernel && kernel->code.size() == 4 * kComponentBytes);
        EXPECT_EQ(kernel->code[3 * kComponentBytes], 200);
        EXPECT_EQ(kernel->code[12], distance);
        EXPECT_EQ(library->GetKernel(kTarget), kernel);
    }
}

TEST(KernelLibrary, RefusesLinksThatMakeNoSense) {
    const std::vector<Link> cases[] = {
        {{Component::kSetUp, 64, 0}},
        {{Component::kSetUp, 3, 20}, {200, 3, Link::kExport}},
        {{Component::kSetUp, 3, Link::kDependency},
            {Component::kSetUp, 3, Link::kExport | Link::kDependency}},
    };
    for (const std::vector<Link>& links : cases)
        EXPECT_FALSE(Load(MakeKernelFile(links))->GetKernel(kTarget));
}

TEST(KernelLibrary, LinksEightLayersOfAnyColourSpaces) {
    const auto library = Load(MakeKernelFile());
    std::mt19937 random(1);
    for (uint32_t round = 0; round < 300; ++round) {
        std::vector<MediaKernelLayer> layers;
        for (uint32_t index = 0; index < 8; ++index) {
            const EColourSpace space = std::array{Rgb, Bt601, Bt709, Luma}[random() % 4];
            layers.push_back(
                {index == round % 9 ? EKernelLayerKind::MainVideo : EKernelLayerKind::SubStream,
                    space == Rgb ? A8R8G8B8 : NV12, space});
        }
        layers.push_back({EKernelLayerKind::Target, round % 2 ? YUY2 : X8R8G8B8});
        ASSERT_TRUE(library->GetKernel(layers)) << round;
    }
}

TEST(KernelLibrary, TriesRulesByPrecedenceAndTakesSecondaryOnesFromTheirOwnFile) {
    using enum ERuleOp;
    // clang-format off
    constexpr MediaKernelRule kPrimary[] = {
        {Rule, 0},   {IfState, 0},  {AddComponent, 10}, {SetState, 30},
        {Rule, 255}, {IfState, 0},  {IfLayerFormat, int16_t(YUY2)}, {AddComponent, 11}, {SetState, 30},
        {Rule, 0},   {IfState, 30}, {AddComponent, 12}, {SetState, RuleValue::kEndState}, {End, 0}};
    constexpr MediaKernelRule kSecondary[] = {
        {Rule, 0},   {IfState, 0},  {IfColourSpace, RuleValue::kAnyYuvSpace}, {AddComponent, 13}, {SetState, 30},
        {End, 0}};
    constexpr MediaKernelRule kWithoutAction[] = {{Rule, 0}, {IfState, 0}, {IfCounter, 0}, {End, 0}};
    // clang-format on
    std::vector<uint8_t> otherFile = MakeKernelFile();
    std::fill_n(&otherFile[440 * 4 + 13 * kComponentBytes], kComponentBytes, 99);
    const auto library = Load(MakeKernelFile()), other = Load(otherFile);
    const auto link = [&](EMediaFormat format) {
        const MediaKernelLayer target = {EKernelLayerKind::Target, format};
        return ComponentsOf(library->GetKernel({&target, 1}));
    };
    ASSERT_TRUE(library->SetRules(kPrimary, kSecondary, &other->GetComponents()));
    EXPECT_EQ(link(X8R8G8B8), (std::vector{10, 12}));
    EXPECT_EQ(link(YUY2), (std::vector{11, 12}));
    EXPECT_EQ(link(NV12), (std::vector{99, 12}));
    EXPECT_FALSE(library->SetRules(kWithoutAction));
    EXPECT_TRUE(link(UYVY).empty());
}

TEST(KernelLibrary, TheMatrixIsTheOneThatIsNamedOrFitsTheSize) {
    using Matrix = ETransferMatrix;
    const struct {
        EMediaFormat format;
        ETransferMatrix matrix;
        uint32_t width, height;
        EColourSpace space;
    } kCases[] = {
        {NV12, Matrix::Unknown, 720, 576, Bt601},
        {NV12, Matrix::Unknown, 768, 576, Bt709},
        {NV12, Matrix::Unknown, 720, 577, Bt709},
        {NV12, Matrix::Bt601, 1920, 1080, Bt601},
        {NV12, Matrix::Smpte240, 64, 64, Bt709},
        {IA44, Matrix::Bt709, 64, 64, Bt709},
        {X8R8G8B8, Matrix::Bt709, 64, 64, Rgb},
        {Planar400, Matrix::Bt601, 64, 64, Luma},
    };
    for (const auto& [format, matrix, width, height, space] : kCases)
        EXPECT_EQ(MediaHw_DefaultColorSpace(format, matrix, false, width, height), space)
            << uint32_t(format) << " " << uint32_t(matrix) << " " << width;
}

TEST(KernelLibrary, OnlyOlderKernelsTakeThreeProcAmps) {
    std::array<MediaProcAmpParams, 4> table;
    std::vector<MediaKernelLayer> layers;
    for (int32_t index = 0; index < 4; ++index) {
        table[index] = {.contrast = 2.0f + index, .version = 1};
        layers.push_back(
            {.kind = index == 1 ? EKernelLayerKind::MainVideo : EKernelLayerKind::SubStream,
                .format = NV12,
                .colourSpace = Bt601,
                .procAmp = index});
    }
    layers.push_back({EKernelLayerKind::Target, X8R8G8B8});
    const auto older = Load(MakeKernelFile(), 7, EKernelLibraryMode::SeveralProcAmps);
    const auto newer = Load(MakeKernelFile());
    older->SetProcAmpTable(table);
    newer->SetProcAmpTable(table);
    EXPECT_FALSE(older->GetKernel(layers));
    const MediaKernelEntry* kernel = newer->GetKernel(layers);
    ASSERT_TRUE(kernel);
    EXPECT_EQ(kernel->prepared.FindConversion(0)->coefficients,
        (CscCoefficients{0, 0, 384, -128, 384, 0, 0, -16, 0, 384, 0, -128}));
    EXPECT_EQ(kernel->prepared.conversionCount, 2u);

    // Their coefficients come with the constants, so a change needs no other kernel.
    layers[0].procAmp = -1;
    ASSERT_TRUE(kernel = older->GetKernel(layers));
    const int32_t tag = kernel->tag;
    table[3] = {.contrast = 0.5f, .version = 2};
    ASSERT_EQ(older->GetKernel(layers)->tag, tag);
    for (int32_t slot = 0; const int16_t factor : {384, 512, 64, 149}) {
        EXPECT_EQ(kernel->prepared.FindConversion(slot)->coefficients[0], factor) << slot;
        ++slot;
    }
}

TEST(KernelLibrary, LinksAnewWhenCoefficientsInTheCodeChange) {
    const auto library = Load(MakeKernelFile());
    MediaProcAmpParams procAmp{.version = 1};
    library->SetProcAmpTable({&procAmp, 1});
    std::vector<MediaKernelLayer> layers(2, {EKernelLayerKind::MainVideo, NV12, Bt601});
    layers.push_back({EKernelLayerKind::Target, X8R8G8B8});
    // The constants hold those of the first video alone.
    for (const uint32_t video : {0, 1}) {
        layers[video].procAmp = 0;
        layers[1 - video].procAmp = -1;
        const MediaKernelEntry* kernel = library->GetKernel(layers);
        ASSERT_TRUE(kernel);
        const int32_t tag = kernel->tag;
        ++procAmp.version;
        ASSERT_TRUE(kernel = library->GetKernel(layers));
        EXPECT_EQ(kernel->tag == tag, video == 0);
    }
}

// Beside the first video's, which the constants hold. One video alone never needs more.
TEST(KernelLibrary, TheCodeHoldsFourConversions) {
    const auto library = Load(MakeKernelFile());
    std::vector<MediaKernelLayer> layers(4, {EKernelLayerKind::MainVideo, NV12, Bt601});
    layers[1].procAmp = 0;
    layers.push_back({EKernelLayerKind::SubStream, A8R8G8B8, Rgb});
    layers.push_back({EKernelLayerKind::SubStream, NV12, Bt709});
    layers.push_back({EKernelLayerKind::Target, X8R8G8B8});
    EXPECT_TRUE(library->GetKernel(layers));
    layers.insert(layers.begin() + 2, {EKernelLayerKind::SubStream, Planar400, Luma});
    EXPECT_FALSE(library->GetKernel(layers));
}

// Whoever installs this driver leaves those of the last one where they are.
TEST(KernelLibrary, RefusesFilesOfOtherDrivers) {
    std::vector<uint8_t> file = MakeKernelFile();
    file[kLinkTable + offsetof(SLinkTableHeader, numbering)] ^= 1;
    EXPECT_FALSE(Load(file));
}

TEST(KernelLibrary, SurvivesBrokenFiles) {
    std::mt19937 random(2);
    for (uint32_t round = 0; round < 200; ++round) {
        std::vector<uint8_t> file = MakeKernelFile(kCall);
        file[round % 2 ? random() % (100 * 4) : kLinkTable + random() % 32] ^= 1 << random() % 8;
        if (const auto library = Load(file))
            library->GetKernel(kTarget);
    }
}
