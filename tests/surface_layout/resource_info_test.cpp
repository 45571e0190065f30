/*
 * Creates records and checks them through the accessors and as raw bytes. A record gets its layout
 * at creation or, with layOutNow at 0, later from SarqResEnsureLayout; the tests follow both ways,
 * then the memory behind a record and failing allocations. The last test damages copies of a good
 * record and puts queries to them. Creation depends on the platform in force, so SetUpPlatform
 * comes first wherever the generation changes.
 */
#include "surface_layout/resource_info.h"

#include <cstring>
#include <random>

#include "support/allocation_failures.h"
#include "surface_layout/layout_fixture.h"
#include "surface_layout/offset_query.h"
#include "surface_layout/resource_info_accessors.h"

namespace {

using ResourceInfoTest = LayoutTest;

// Copies the bytes out, so the field need neither be aligned for T nor have that type. The caller
// keeps offset plus sizeof(T) inside the record.
template <class T>
T ReadAt(const SarqResInfo* info, size_t offset) {
    T value;
    std::memcpy(&value, reinterpret_cast<const uint8_t*>(info) + offset, sizeof(value));
    return value;
}

TEST_F(ResourceInfoTest, RecordHoldsTheLayoutWhereItsPeersReadIt) {
    SarqResCreateParams params = Texture(256, 256);
    params.maxLod = 8;
    params.refreshRate = 0x100000003C;
    params.runtimeFlags = 0x40;
    params.runtimeFormat = 21;
    params.vidPnSourceId = 1;
    params.rotated = 1;
    const CRecord record = Create(params);
    ASSERT_NE(record, nullptr);

    // Pairs of byte offset and 32-bit value, so a field that moves fails here even if code using
    // its name still works. The size 425984 is a pitch of 1024 times 416 rows: the level chain
    // ends at row 388, rounded up to whole tiles of 32 rows.
    constexpr uint32_t kExpected[][2] = {{0, 2}, {4, 2}, {8, 53}, {12, 32}, {52, 1}, {60, 4096},
        {64, 4}, {68, 4}, {72, 1024}, {76, 1024}, {80, 1024}, {84, 425984}, {88, 425984},
        {92, 425984}, {816, 128}, {820, 32}, {824, 4096}, {832, 4}, {864, 21}, {872, 1},
        {880, 0x3C}, {884, 0x10}, {888, 0x40}, {892, 1}};
    for (const auto& [offset, value] : kExpected)
        EXPECT_EQ(ReadAt<uint32_t>(record.get(), offset), value) << offset;
    EXPECT_EQ(ReadAt<uint16_t>(record.get(), 878), 2795);

    // Level 2 lies beside level 1, past its 128 pixels of 4 bytes, hence column 512. From there
    // each level lies under the one before: 256 + 64 = 320, 320 + 32 = 352. Level 7 is 2 rows high
    // but takes 4, so level 8 begins at 384.
    constexpr uint32_t kRows[] = {0, 256, 256, 320, 352, 368, 376, 380, 384};
    for (uint32_t lod = 0; lod <= params.maxLod; ++lod) {
        EXPECT_EQ(ReadAt<uint32_t>(record.get(), 104 + 4 * lod), lod < 2 ? 0u : 512u) << lod;
        EXPECT_EQ(ReadAt<uint32_t>(record.get(), 164 + 4 * lod), kRows[lod]) << lod;
    }
}

// The kernel-mode driver lays out what it allocates; what it leaves alone is laid out here.
TEST_F(ResourceInfoTest, RecordWithoutLayoutGetsOneUnlessItsPeerFilledIt) {
    SarqResCreateParams params = Texture(256, 256);
    params.samples = 0;
    params.layOutNow = 0;
    const CRecord record = Create(params);
    ASSERT_NE(record, nullptr);
    EXPECT_EQ(SarqResGetNumSamples(record.get()), 1u);
    EXPECT_EQ(SarqResGetPitch(record.get()), 0u);
    EXPECT_EQ(SarqResGetSize(record.get()), 0u);
    // The allocation size is worked out without touching the record, which still reports a size of
    // 0 afterwards.
    EXPECT_EQ(SarqResGetAllocationSize(record.get()), 1024u * 256);
    EXPECT_EQ(SarqResGetSize(record.get()), 0u);

    ASSERT_TRUE(SarqResEnsureLayout(record.get()));
    EXPECT_EQ(SarqResGetPitch(record.get()), 1024u);
    EXPECT_EQ(SarqResGetSize(record.get()), 1024u * 256);

    // A pitch written by a peer must survive the second call, so a record that has a layout may
    // not be laid out again.
    record->tex.renderPitch = 2048;
    ASSERT_TRUE(SarqResEnsureLayout(record.get()));
    EXPECT_EQ(SarqResGetRenderPitch(record.get()), 2048u);

    // Creation succeeds because no layout is tried yet. SarqResEnsureLayout then fails and must
    // leave the record's bytes as they were.
    params.width = 1u << 31;
    const CRecord impossible = Create(params);
    ASSERT_NE(impossible, nullptr);
    const SarqResInfo before = *impossible;
    EXPECT_FALSE(SarqResEnsureLayout(impossible.get()));
    EXPECT_EQ(std::memcmp(&before, impossible.get(), sizeof(before)), 0);
    EXPECT_EQ(SarqResGetAllocationSize(impossible.get()), 0u);
}

TEST_F(ResourceInfoTest, SystemMemoryBelongsToWhoeverAllocatedIt) {
    SarqResCreateParams params = Texture(64, 64);
    params.flags.placement = SarqPlacement::kSystemMemory | SarqPlacement::kLinear;
    params.layOutNow = 0;
    {
        const CRecord record = Create(params);
        ASSERT_NE(record, nullptr);
        auto* memory = static_cast<uint8_t*>(SarqResGetSystemMemory(record.get()));
        EXPECT_EQ(reinterpret_cast<uintptr_t>(memory) % 4096, 0u);
        std::fill_n(memory, SarqResGetSize(record.get()), uint8_t{0xAB});
        EXPECT_EQ(record->systemMemorySize, 256u * 64 + 4096);
        // The copy points to the same memory instead of getting its own, and is destroyed before
        // the record.
        const CRecord copy(SarqResCopy(record.get()));
        ASSERT_NE(copy, nullptr);
        EXPECT_EQ(SarqResGetSystemMemory(copy.get()), memory);
    }
    {
        uint8_t memory[16];
        // Memory of the caller is taken as it is, whatever its alignment and although the layout
        // needs 16384 bytes.
        params.systemMemory = memory + 1;
        params.systemMemorySize = 15;
        const CRecord record = Create(params);
        ASSERT_NE(record, nullptr);
        EXPECT_EQ(SarqResGetSystemMemory(record.get()), memory + 1);
        EXPECT_EQ(record->systemMemorySize, 15u);
    }
    params.flags.placement |= SarqPlacement::kTileX;
    EXPECT_EQ(Create(params), nullptr);
}

TEST_F(ResourceInfoTest, EveryAllocationMayFail) {
    SarqResCreateParams params = Texture(64, 64);
    params.flags.placement = SarqPlacement::kSystemMemory | SarqPlacement::kLinear;
    // Made before the failures begin, so that only the new record and the copy are counted.
    const CRecord original = Create(params);
    const uint32_t allocations = WithEachAllocationFailing([&] {
        const CRecord record = Create(params);
        const CRecord copy(record ? SarqResCopy(original.get()) : nullptr);
    });
    EXPECT_EQ(allocations, 3u);
}

// A record opened from another process may hold anything: no query crashes on it, and no offset
// leads out of the surface.
TEST_F(ResourceInfoTest, RecordsFromOutsideAreNotTrusted) {
    constexpr uint32_t kSeed = 928;
    std::mt19937 random(kSeed);
    SarqResCreateParams params = Texture(256, 256);
    params.maxLod = 8;
    for (const uint32_t generation : kGenerations) {
        SetUpPlatform(generation);
        const CRecord sound = Create(params);
        ASSERT_NE(sound, nullptr);
        for (uint32_t i = 0; i < 20000; ++i) {
            SCOPED_TRACE(testing::Message() << "generation code " << generation << ", case " << i);
            SarqResInfo info = *sound;
            constexpr uint32_t kValues[] = {0, 1, 3, 4, 19, 33, 0x80000000, 0xFFFFFFFF};
            auto* words = reinterpret_cast<uint8_t*>(&info.tex);
            // Half the picks fall on the first 24 words, which the tables would otherwise crowd
            // out, and half the values are edge cases instead of random ones.
            const uint32_t changes = 1 + random() % 12;
            for (uint32_t change = 0; change < changes; ++change) {
                // Most of the record is offset tables.
                const size_t word =
                    random() % 2 ? random() % 24 : random() % (sizeof(info.tex) / 4);
                const uint32_t value = random() % 2 ? kValues[random() % 8] : random();
                std::memcpy(words + 4 * word, &value, sizeof(value));
            }
            // Indices run past what exists: levels up to 39 where the texture has 9, faces up to
            // 7. The request starts zeroed, so an offset that isn't written reads as 0.
            SarqOffsetRequest request{};
            request.flags = SarqOffsetFlags::kLock | SarqOffsetFlags::kRender;
            request.arrayIndex = random() % 3;
            request.mipLevel = random() % 40;
            request.slice = random() % 3;
            request.face = random() % 8;
            request.plane = random() % 6;
            request.frame = random() % 4;
            SarqResGetOffset(&info, &request);
            // The 1 keeps the bound above an offset of 0 when the damage has zeroed all four
            // sizes.
            const uint32_t size = std::max({info.tex.lockSize, info.tex.renderSize,
                info.tex.allocationSize, info.tex.tallBufferSize, 1u});
            ASSERT_LT(request.lockOffset, size);
            ASSERT_LT(request.renderOffset, size);
            SarqResGetMipWidth(&info, request.mipLevel);
            SarqResGetMipHeight(&info, request.mipLevel);
            SarqResGetAllocationSize(&info);
            // Comes last because it may write a new layout into the record.
            SarqResEnsureLayout(&info);
        }
    }
}

} // namespace
