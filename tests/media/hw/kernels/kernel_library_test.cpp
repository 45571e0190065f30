#include <gtest/gtest.h>

#include <random>

#include "media/hw/kernels/rule_tables.h"
#include "support/media/kernel_file.h"

using namespace Media;
using enum EMediaFormat;
using EColourSpace::Rgb, EColourSpace::Bt601, EColourSpace::Bt709, EColourSpace::Luma;
using Link = MediaKernelLinkEntry;

namespace {

std::unique_ptr<MediaKernelLibrary> Load(
    const std::vector<uint8_t>& file, uint32_t generation = 8) {
    CHeapBlock block;
    block.Allocate(file.size());
    std::ranges::copy(file, block.begin());
    return MediaKernelLibrary::Load(std::move(block), generation);
}

constexpr MediaKernelLayer kTarget[] = {{EKernelLayerKind::Target, X8R8G8B8}};
constexpr Link kCall[] = {{Component::kSetUp, 3, 0}, {200, 3, Link::kExport | 16}};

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

TEST(KernelLibrary, SurvivesBrokenFiles) {
    constexpr uint32_t kLinkTable = 440 * 4 + 85 * kComponentBytes;
    std::mt19937 random(2);
    for (uint32_t round = 0; round < 200; ++round) {
        std::vector<uint8_t> file = MakeKernelFile(kCall);
        file[round % 2 ? random() % (100 * 4) : kLinkTable + random() % 32] ^= 1 << random() % 8;
        if (const auto library = Load(file))
            library->GetKernel(kTarget);
    }
}
