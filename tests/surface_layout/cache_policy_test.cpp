/*
 * Checks how a surface is cached, whether it can be mapped directly and whether it belongs in the
 * global GTT. The records are filled in by hand and never laid out, so type, placement and usage
 * are all that the answers can draw on. The platform set up last decides as well, which is why the
 * same record is asked about again after another SetUpPlatform. The cache type query goes through
 * a callback that plays the kernel-mode driver and shares its state with the test through globals.
 */
#include "surface_layout/cache_policy.h"

#include <cstring>

#include "surface_layout/layout_fixture.h"

namespace {

class CachePolicyTest : public LayoutTest {};

// Everything else in the record stays zero. It lives on the stack of the test and must not go to
// SarqResFree.
SarqResInfo MakeRecord(SarqType type, uint32_t placement, uint32_t usage) {
    SarqResInfo info{};
    info.tex.type = type;
    info.tex.flags = {placement, usage, 0};
    return info;
}

constexpr uint32_t CacheType(uint32_t type) {
    return type << SarqPlacement::kGpuCacheShift;
}

TEST_F(CachePolicyTest, GpuIsRecommendedACacheByGenerationAndType) {
    struct SCacheCase {
        uint32_t generation;
        uint32_t placement;
        uint32_t usage;
        uint8_t expected;
    };
    constexpr uint32_t kTarget = SarqUsage::kRenderTarget;
    // The rows for 7.5 look for the edges of the ranges: types 11 and 18 give 0xA0 like type 3,
    // while 4 and 19 fall to 0x80.
    constexpr SCacheCase kCases[] = {
        {Dovr3D::kGeneration7, 0, 0, 0},
        {Dovr3D::kGeneration7, SarqPlacement::kGpuCacheModifier, 0, 0x10},
        {Dovr3D::kGeneration7, CacheType(3), kTarget, 0x60},
        {Dovr3D::kGeneration7, CacheType(2), kTarget, 0x80},
        {Dovr3D::kGeneration7_5, CacheType(3), 0, 0xA0},
        {Dovr3D::kGeneration7_5, CacheType(4), 0, 0x80},
        {Dovr3D::kGeneration7_5, CacheType(11), 0, 0xA0},
        {Dovr3D::kGeneration7_5, CacheType(18), 0, 0xA0},
        {Dovr3D::kGeneration7_5, CacheType(19), 0, 0x80},
    };
    for (const SCacheCase& row : kCases) {
        SetUpPlatform(row.generation);
        const SarqResInfo info = MakeRecord(SarqType::Texture2D, row.placement, row.usage);
        EXPECT_EQ(SarqResGetGpuCacheRecommendation(&info), row.expected)
            << row.generation << ", placement " << row.placement;
    }
}

TEST_F(CachePolicyTest, WhatTheDisplayReadsIsNotMappedDirectly) {
    const SarqResInfo primary =
        MakeRecord(SarqType::Primary, SarqPlacement::kTileX, SarqUsage::kFlipChain);
    const SarqResInfo overlay =
        MakeRecord(SarqType::Texture2D, SarqPlacement::kLinear, SarqUsage::kOverlay);
    const SarqResInfo tiled =
        MakeRecord(SarqType::Texture2D, SarqPlacement::kTileY, SarqUsage::kTexture);
    EXPECT_TRUE(SarqResIsDirectlyMappable(&primary));
    EXPECT_TRUE(SarqResIsDirectlyMappable(&tiled));

    // Until here the platform of the fixture applies, generation 7 with all flags clear, where
    // even the primary can be mapped.
    const SarqFirstFlagTable inGlobalTable = With(SarqFlag::kGlobalGttForDisplay);
    SetUpPlatform(Dovr3D::kGeneration7, {}, inGlobalTable);
    EXPECT_TRUE(SarqResIsInGlobalGtt(&primary));
    EXPECT_FALSE(SarqResIsDirectlyMappable(&overlay));
    EXPECT_TRUE(SarqResIsDirectlyMappable(&tiled));

    // The flag of the second table wins, although the one of the first table is still set.
    SetUpPlatform(Dovr3D::kGeneration7, With(SarqFlag::kDisplayOutsideGlobalGtt), inGlobalTable);
    EXPECT_FALSE(SarqResIsInGlobalGtt(&primary));

    // Each setup replaces both tables, so the display flag is clear again and the linear overlay
    // can be mapped once more.
    SetUpPlatform(Dovr3D::kGeneration7, With(SarqFlag::kOnlyLinearIsMappable));
    EXPECT_FALSE(SarqResIsDirectlyMappable(&tiled));
    EXPECT_TRUE(SarqResIsDirectlyMappable(&overlay));
}

TEST_F(CachePolicyTest, EachPurposeFollowsItsFlag) {
    // Asks twice, with the lowest bit clear and set beforehand. Equal results show that the bit is
    // written for a yes and for a no, and the mask shows that the other bits survive: a yes turns
    // both 0xF0 and 0xF1 into 0xF1.
    const auto uses = [](uint32_t kind, uint32_t purpose) {
        uint32_t clear = 0xF0;
        uint32_t set = 0xF1;
        SarqGetUseGlobalGtt(kind, purpose, &clear);
        SarqGetUseGlobalGtt(kind, purpose, &set);
        EXPECT_EQ(clear, set);
        EXPECT_EQ(clear & ~1u, 0xF0u);
        return clear & 1;
    };
    struct SPurposeCase {
        SarqSecondFlag flag;
        uint32_t kind;
        uint32_t purpose;
        bool expected;
    };
    // The flag for kind 1 holds for purposes 8 and 12 of that kind but not for purpose 12 of kind
    // 3.
    constexpr SPurposeCase kCases[] = {
        {SarqFlag::kGlobalGttForPurpose6, 3, 6, true},
        {SarqFlag::kGlobalGttForPurpose6, 3, 8, false},
        {SarqFlag::kGlobalGttForKind1, 1, 8, true},
        {SarqFlag::kGlobalGttForKind1, 1, 12, true},
        {SarqFlag::kGlobalGttForKind1, 3, 12, false},
        {SarqFlag::kGlobalGttForAll, 3, 10, true},
        {SarqFlag::kTwoRows, 1, 0, false},
        {SarqFlag::kTwoRows, 1, 1, true},
    };
    for (const SPurposeCase& row : kCases) {
        SetUpPlatform(Dovr3D::kGeneration7, With(row.flag));
        EXPECT_EQ(uses(row.kind, row.purpose), row.expected) << row.kind << ", " << row.purpose;
    }
    // The display flag of the first table has no say in purposes.
    SetUpPlatform(Dovr3D::kGeneration7, {}, With(SarqFlag::kGlobalGttForDisplay));
    EXPECT_FALSE(uses(1, 1));
    // A null result pointer must be tolerated. Coming back from the call is the whole check.
    SarqGetUseGlobalGtt(1, 1, nullptr);
}

uint32_t lastQuery[13];
bool answersQuery;

HRESULT AnswerEscape(HANDLE, const D3DDDICB_ESCAPE* escape) {
    EXPECT_EQ(escape->PrivateDriverDataSize, sizeof(lastQuery));
    // The query is copied before the answer goes into the same buffer. Copied later, words 5 and 6
    // would hold the answer and not what was sent.
    std::memcpy(lastQuery, escape->pPrivateDriverData, sizeof(lastQuery));
    auto* payload = static_cast<uint8_t*>(escape->pPrivateDriverData);
    payload[20] = answersQuery;
    // The low five bits of 0xEB are 11, the type expected in the placement afterwards. The higher
    // bits must not spill into its neighbours.
    payload[24] = 0xEB;
    return 0;
}

TEST_F(CachePolicyTest, KernelModeDriverDecidesTheCacheType) {
    int device = 0;
    // All five type bits start out set, so a new type that is merely ORed in would show up as 31.
    // The lowest bit stands for the rest of the placement, which must be kept.
    SarqResInfo info = MakeRecord(SarqType::Texture2D, CacheType(31) | 1, 0);
    const auto query = [&](uint32_t value, SarqEscapeCallback callback) {
        return SarqResQueryGpuCacheType(&device, nullptr, value, &info, 0b1011101, callback);
    };
    // No callback, a value of 0 and a driver that says no are all refusals, and none of them may
    // touch the placement.
    EXPECT_FALSE(query(7, nullptr));
    EXPECT_FALSE(query(0, AnswerEscape));
    answersQuery = false;
    EXPECT_FALSE(query(7, AnswerEscape));
    EXPECT_EQ(info.tex.flags.placement, CacheType(31) | 1);

    answersQuery = true;
    EXPECT_TRUE(query(7, AnswerEscape));
    EXPECT_EQ(info.tex.flags.placement, CacheType(11) | SarqPlacement::kGpuCacheModifier | 1);
    // Word 7 is the value passed in. Words 5 and 6, where the answer goes, are sent as zero.
    constexpr uint32_t kExpected[13] = {36, 0, 2, 0, 10, 0, 0, 7, 2, 1, 1, 1, 1};
    for (size_t word = 0; word < std::size(kExpected); ++word)
        EXPECT_EQ(lastQuery[word], kExpected[word]) << word;
}

} // namespace
