/*
 * Checks computed layouts against numbers worked out by hand. Most tests run a table: each row
 * changes a plain texture, creates a record under the platform in force and compares pitch, size,
 * spacing or plane positions. Two tests go below record creation and call SarqTexFillPitchAndSize
 * and SarqTexAlloc directly, because only these tell by their status why a layout failed. Where a
 * table names a generation or an adapter flag, the platform is set up before the record is
 * created.
 */
#include "surface_layout/texture_layout.h"

#include <functional>

#include "surface_layout/arithmetic.h"
#include "surface_layout/layout_fixture.h"
#include "surface_layout/resource_info_accessors.h"

namespace {

class TextureLayoutTest : public LayoutTest {};

struct SLayoutCase {
    const char* name;
    uint32_t generation;
    std::function<void(SarqResCreateParams&)> change; // of a Y-tiled texture of 64 x 64
    uint32_t pitch;
    uint32_t rows; // before the size is rounded to pages
    // Zero leaves the spacing unchecked.
    uint32_t arraySpacing = 0;
};

constexpr auto kLinear = SarqPlacement::kLinear;

// What the GPU computes by itself must be what we allocate: the numbers are its own.
TEST_F(TextureLayoutTest, PitchRowsAndSpacingAreThoseOfTheGeneration) {
    using namespace Dovr3D;
    using Params = SarqResCreateParams;
    // Each case starts from 64 x 64 pixels of 4 bytes, so from a pitch of 256. Y tiles round the
    // pitch to 128 bytes and the rows to 32, X tiles to 512 and 8, and the rows given here include
    // that. The array of generation 6, for example, needs 2 * 140 = 280 rows and gets 288.
    static const SLayoutCase kCases[] = {
        {"level chain, linear", kGeneration7,
            [](Params& p) {
                // Level 8 begins at row 384 and takes 4 rows, which makes 388; linear rows aren't
                // rounded to tiles.
                p.flags.placement = kLinear;
                p.width = p.height = 256;
                p.maxLod = 8;
            },
            1024, 388},
        {"array of base levels", kGeneration7, [](Params& p) { p.arraySize = 6; }, 256, 384,
            256 * 64},
        {"array of chains", kGeneration7,
            [](Params& p) {
                // With a second level, each slice has room for 64 + 32 + 48 = 144 rows. Generation
                // 6, in the next case, keeps such room even for slices of a single level.
                p.arraySize = 2;
                p.maxLod = 1;
            },
            256, 288, 256 * (64 + 32 + 12 * 4)},
        {"array of generation 6", kGeneration6, [](Params& p) { p.arraySize = 2; }, 256, 288,
            256 * (64 + 32 + 11 * 4)},
        {"compressed array", kGeneration7,
            [](Params& p) {
                // Rows are counted in blocks of 4 pixels, so 64 + 32 + 48 becomes 16 + 8 + 12. A
                // row has 16 blocks of 8 bytes, hence the pitch of 128.
                p.format = SarqFormat::kDxt1;
                p.flags.placement = kLinear;
                p.arraySize = 2;
                p.maxLod = 6;
            },
            128, 2 * (16 + 8 + 12), 128 * (16 + 8 + 12)},
        {"colour samples apart", kGeneration7,
            [](Params& p) {
                // Each sample has a slice of its own: 4 * 100 = 400 rows round to 416, and a pitch
                // of 400 bytes rounds to 512.
                p.flags.usage = SarqUsage::kRenderTarget;
                p.width = p.height = 100;
                p.samples = 4;
            },
            512, 416},
        {"colour samples beside each other", kGeneration6,
            [](Params& p) {
                // Four samples double both sides: 200 pixels are 800 bytes, rounded to 896, and
                // 200 rows become 224.
                p.flags.usage = SarqUsage::kRenderTarget;
                p.width = p.height = 100;
                p.samples = 4;
            },
            896, 224},
        {"depth samples beside each other", kGeneration7,
            [](Params& p) {
                // Eight samples take 4 columns by 2 rows: 400 pixels are 1600 bytes, rounded to
                // 1664.
                p.flags.usage = SarqUsage::kDepth;
                p.width = p.height = 100;
                p.samples = 8;
            },
            1664, 224},
        {"separate stencil", kGeneration7,
            [](Params& p) {
                // Stencil is stored at double width and half height: 100 rounds to 104, which
                // gives 208 bytes by 52 rows, and whole tiles make that 256 by 64.
                p.flags.usage = SarqUsage::kSeparateStencil;
                p.format = SarqFormat::kPlain8;
                p.width = p.height = 100;
            },
            256, 64},
        {"cube map as an array", kGeneration5_75, [](Params& p) { p.type = SarqType::Cube; }, 256,
            // 6 * (64 + 32 + 11 * 2)
            736, 256 * 118},
        {"cube map of the first kind", kGeneration5,
            [](Params& p) {
                p.type = SarqType::Cube;
                p.flags.placement = kLinear;
            },
            256, 386},
        {"cube map of the first kind with levels", kGeneration5,
            [](Params& p) {
                // Level 0 needs 6 rows of faces, level 1 needs 3, level 2 needs 2 and level 3 one.
                // Two pixel rows come on top, as in the case before: 6 * 64 + 2 = 386.
                p.type = SarqType::Cube;
                p.flags.placement = kLinear;
                p.maxLod = 3;
            },
            // Rows of 1, 2, 4 and 6 faces.
            256, 6 * 64 + 3 * 32 + 2 * 16 + 8 + 2},
        {"volume", kGeneration7,
            [](Params& p) {
                // The depth halves with each level while the slices side by side double: 8 slices
                // stand one to a row and 4 in pairs, then 2 and 1 fill a single row each.
                p.type = SarqType::Volume;
                p.flags.placement = kLinear;
                p.depth = 8;
                p.maxLod = 3;
            },
            256, 8 * 64 + 2 * 32 + 16 + 8, 256 * 64},
        {"spare rows", kGeneration7,
            [](Params& p) {
                // The pitch is 64 pixels of 2 bytes, and two rows are added to the 64 of the
                // texture.
                p.format = SarqFormat::kYuy2;
                p.flags.placement = kLinear;
            },
            128, 66},
        {"hierarchical depth", kGeneration7,
            [](Params& p) { p.flags.usage = SarqUsage::kHierarchicalDepth; }, 128,
            // (64 + 32 + 96) / 2
            96},
        {"hierarchical depth of generation 6", kGeneration6,
            [](Params& p) {
                p.flags.usage = SarqUsage::kHierarchicalDepth;
                p.width = p.height = 1024;
            },
            1024, 512},
        {"control of 4 samples", kGeneration7,
            [](Params& p) {
                // Each pixel of 4 samples takes one byte, so 300 rounds to 384. With 8 samples it
                // takes four, so 1200 rounds to 1280.
                p.flags.usage = SarqUsage::kMultisampleControl;
                p.samples = 4;
                p.width = 300;
            },
            384, 64},
        {"control of 8 samples", kGeneration7,
            [](Params& p) {
                p.flags.usage = SarqUsage::kMultisampleControl;
                p.samples = 8;
                p.width = 300;
            },
            1280, 64},
        {"control of one sample", kGeneration7,
            [](Params& p) {
                p.flags.usage = SarqUsage::kMultisampleControl;
                p.width = p.height = 4096;
            },
            // 16384 bytes / 32, 4 * 4096 / 128
            512, 128},
        {"flip chain", kGeneration7,
            [](Params& p) {
                // 1366 * 4 = 5464 bytes, rounded to 11 tiles of 512.
                p.flags = {SarqPlacement::kTileX, SarqUsage::kFlipChain, 0};
                p.width = 1366;
                p.height = 768;
            },
            5632, 768},
        {"buffer of elements", kGeneration7,
            [](Params& p) {
                // The elements lie end to end in one row, 5 * 1000 bytes, and the pitch isn't
                // rounded.
                p.type = SarqType::Buffer;
                p.flags = {kLinear, SarqUsage::kVertexBuffer, 0};
                p.format = SarqFormat::kPlain8;
                p.width = 1000;
                p.height = 1;
                p.arraySize = 5;
            },
            5000, 1},
    };
    for (const SLayoutCase& row : kCases) {
        SCOPED_TRACE(row.name);
        SetUpPlatform(row.generation);
        SarqResCreateParams params = Texture(64, 64);
        row.change(params);
        const CRecord record = Create(params);
        // Goes on after a refusal, so that one failing case doesn't hide those behind it.
        if (!record) {
            ADD_FAILURE() << "refused";
            continue;
        }
        EXPECT_EQ(SarqResGetRenderPitch(record.get()), row.pitch);
        EXPECT_EQ(SarqResGetSize(record.get()), Sarq::RoundUp(row.pitch * row.rows, 4096));
        if (row.arraySpacing) {
            EXPECT_EQ(record->tex.offsets.levels.lockArraySpacing, row.arraySpacing);
        }
    }
}

// Columns are bytes, and rows are counted at the surface's pitch. In format 19 plane 3 begins
// below the 60 luma rows and plane 2 after its 30 rows, at 90; format 20 puts both into the same
// rows, at columns 0 and 64. Format 26 packs chroma regardless of the pitch: 15 * 64 = 960 bytes
// are 3 rows of 256 and 192 bytes, so plane 2 begins at row 63, column 192. Both planes take 1920
// bytes, hence 8 rows and 68 in all.
TEST_F(TextureLayoutTest, PlanesLieWhereTheVideoFormatsPutThem) {
    struct SPlaneCase {
        uint32_t format;
        uint32_t second[2]; // column and row of plane 2
        uint32_t third[2];
        uint32_t pitch;
        uint32_t rows;
    };
    // 100 x 60; with half the pitch, chroma takes 30 rows of 64 bytes.
    constexpr SPlaneCase kCases[] = {
        {19, {0, 90}, {0, 60}, 128, 120},
        {20, {64, 60}, {0, 60}, 128, 90},
        {21, {0, 60}, {0, 90}, 128, 120},
        {22, {0, 60}, {64, 60}, 128, 90},
        {23, {0, 60}, {0, 75}, 128, 90},
        {25, {0, 75}, {0, 60}, 128, 90},
        // 15 rows of 64 bytes.
        {26, {192, 63}, {0, 60}, 256, 68},
        {27, {0, 60}, {0, 120}, 128, 180},
        {30, {0, 60}, {0, 90}, 128, 120},
        {32, {0, 60}, {0, 60}, 128, 120},
        {33, {0, 60}, {0, 60}, 128, 90},
        {34, {0, 60}, {0, 60}, 128, 120},
    };
    for (const SPlaneCase& row : kCases) {
        SCOPED_TRACE(row.format);
        SarqResCreateParams params = Texture(100, 60);
        params.format = row.format;
        params.flags = {SarqPlacement::kLinear, SarqUsage::kVideo, 0};
        const CRecord record = Create(params);
        ASSERT_NE(record, nullptr);
        const auto& planes = record->tex.offsets.planes;
        EXPECT_EQ(planes.columns[2], row.second[0]);
        EXPECT_EQ(planes.rows[2], row.second[1]);
        EXPECT_EQ(planes.columns[3], row.third[0]);
        EXPECT_EQ(planes.rows[3], row.third[1]);
        EXPECT_EQ(SarqResGetRenderPitch(record.get()), row.pitch);
        EXPECT_EQ(SarqResGetSize(record.get()), Sarq::RoundUp(row.pitch * row.rows, 4096));
    }
}

// Each chroma plane counts, not just the first. Format 33 has chroma at row 60 or 61. In format 19
// the later plane begins at 60 + 30 = 90, which is even, or at 62 + 31 = 93, which isn't. In
// format 23 it begins at 60 + 15 = 75.
TEST_F(TextureLayoutTest, PlanarSurfacesAreTiledOnlyWhenChromaBeginsOnAnEvenRow) {
    struct STilingCase {
        uint32_t format;
        uint32_t height;
        SarqTileType expected;
    };
    constexpr STilingCase kCases[] = {
        {33, 60, SarqTileType::Y},
        {33, 61, SarqTileType::Linear},
        {19, 60, SarqTileType::Y},
        {19, 62, SarqTileType::Linear},
        {23, 60, SarqTileType::Linear},
    };
    for (const STilingCase& row : kCases) {
        SarqResCreateParams params = Texture(100, row.height);
        params.format = row.format;
        // The choice of tiling is left open, so a surface that can't be tiled becomes linear
        // instead of being refused.
        params.flags = {SarqPlacement::kTilings, SarqUsage::kVideo, 0};
        const CRecord record = Create(params);
        ASSERT_NE(record, nullptr);
        EXPECT_EQ(SarqResGetTileType(record.get()), row.expected)
            << row.format << ", height " << row.height;
    }
}

TEST_F(TextureLayoutTest, PitchAndSizeFollowTheRestrictions) {
    SarqRestrictions restrictions{};
    restrictions.pitchAlignment = restrictions.renderPitchAlignment = restrictions.minimumPitch =
        32;
    // SarqSetTilingInfo has to run before the fill, which rounds the pitch to whole tiles: 4 bytes
    // become 512.
    SarqTexInfo tiled{};
    tiled.flags.placement = SarqPlacement::kTileX;
    SarqSetTilingInfo(tiled);
    EXPECT_EQ(SarqTexFillPitchAndSize(tiled, 4, 1, restrictions), SarqStatus::Success);
    EXPECT_EQ(tiled.allocationPitch, 512u);
    EXPECT_EQ(tiled.renderPitch, 512u);

    // 400 rounds to 416, a multiple of 32, and 416 * 100 = 41600 rounds up to 11 pages.
    SarqTexInfo linear{};
    EXPECT_EQ(SarqTexFillPitchAndSize(linear, 400, 100, restrictions), SarqStatus::Success);
    EXPECT_EQ(linear.lockPitch, 416u);
    EXPECT_EQ(linear.allocationSize, 45056u);

    // Exactly 2 GiB fit, in a single row too; a product that wraps 32 bits doesn't pass for a small
    // one.
    for (const uint64_t rows : {1 << 15, 1}) {
        EXPECT_EQ(SarqTexFillPitchAndSize(linear, (uint64_t{1} << 31) / rows, rows, restrictions),
            SarqStatus::Success);
        EXPECT_EQ(linear.allocationSize, 1u << 31);
    }
    // At a pitch of 65536 the first count is one row too many. The second makes 2^32 bytes and the
    // third 2^64, which would wrap to 0 even in 64 bits.
    for (const uint64_t rows : {(uint64_t{1} << 15) + 1, uint64_t{1} << 16, uint64_t{1} << 48})
        EXPECT_EQ(
            SarqTexFillPitchAndSize(linear, 1 << 16, rows, restrictions), SarqStatus::TooLarge);

    // Whole tiles give 3 * 512 = 1536, and only the render pitch goes on to the next power of two.
    restrictions.powerOfTwoRenderPitch = 1;
    EXPECT_EQ(SarqTexFillPitchAndSize(tiled, 1025, 1, restrictions), SarqStatus::Success);
    EXPECT_EQ(tiled.lockPitch, 1536u);
    EXPECT_EQ(tiled.renderPitch, 2048u);
}

TEST_F(TextureLayoutTest, TypeWithoutLayoutIsToldFromOneTooLarge) {
    SarqTexInfo tex{};
    tex.type = SarqType::Kind7;
    EXPECT_EQ(SarqTexAlloc(tex), SarqStatus::NotPossible);

    tex.type = SarqType::Buffer;
    tex.format = SarqFormat::kPlain8;
    tex.bitsPerPixel = 8;
    tex.flags = {SarqPlacement::kLinear, SarqUsage::kDepth, 0}; // at most 128 KiB of pitch
    // Four elements of 64 KiB make a pitch of 256 KiB, so the type has a layout and only the limit
    // stands in its way.
    tex.baseWidth = 64 * 1024;
    tex.baseHeight = 1;
    tex.arraySize = 4;
    EXPECT_EQ(SarqTexAlloc(tex), SarqStatus::TooLarge);
}

// The flags are workarounds and preferences of single adapters.
TEST_F(TextureLayoutTest, AdapterFlagsChangeTheLayout) {
    using Params = SarqResCreateParams;
    // Each case is created without and with its flag, and the field chosen by the member pointer
    // is compared both times. Where the two values are equal, the flag must have no effect.
    struct SFlagCase {
        const char* name;
        uint32_t generation;
        SarqSecondFlag flag;
        std::function<void(Params&)> change;
        uint32_t SarqTexInfo::*field;
        uint32_t without;
        uint32_t with;
    };
    static const SFlagCase kCases[] = {
        {"two rows", Dovr3D::kGeneration6, SarqFlag::kTwoRows, [](Params&) {},
            &SarqTexInfo::verticalAlignment, 4, 2},
        {"two rows unless a power of two", Dovr3D::kGeneration6, SarqFlag::kTwoRowsUnlessPowerOfTwo,
            [](Params& p) { p.width = 60; }, &SarqTexInfo::verticalAlignment, 4, 2},
        {"a power of two", Dovr3D::kGeneration6, SarqFlag::kTwoRowsUnlessPowerOfTwo, [](Params&) {},
            &SarqTexInfo::verticalAlignment, 4, 4},
        {"two rows of 96 bits", Dovr3D::kGeneration7, SarqFlag::kTwoRowsFor96Bits,
            [](Params& p) { p.format = SarqFormat::kPlain96; }, &SarqTexInfo::verticalAlignment, 4,
            2},
        {"pitch of 64 bytes", Dovr3D::kGeneration7, SarqFlag::k64ByteTexturePitch,
            [](Params& p) {
                // 17 * 4 = 68 bytes round to 96 in steps of 32 and to 128 in steps of 64.
                p.flags.placement = kLinear;
                p.width = 17;
            },
            &SarqTexInfo::lockPitch, 96, 128},
        {"alignment of 32 KiB", Dovr3D::kGeneration7, SarqFlag::k32KiBOnRequest,
            [](Params& p) { p.flags.alignmentRequests = SarqAlignmentRequest::k32KiB; },
            &SarqTexInfo::baseAlignment, 4096, 32768},
        {"alignment of 512 KiB", Dovr3D::kGeneration7, SarqFlag::k512KiBOnRequest,
            [](Params& p) { p.flags.alignmentRequests = SarqAlignmentRequest::k512KiB; },
            &SarqTexInfo::baseAlignment, 4096, 524288},
        {"flip chain pitch", Dovr3D::kGeneration5, SarqFlag::kPowerOfTwoFlipChainPitch,
            [](Params& p) {
                p.flags = {SarqPlacement::kTileX, SarqUsage::kFlipChain, 0};
                p.width = 1366;
            },
            &SarqTexInfo::allocationPitch, 5632, 8192},
    };
    for (const SFlagCase& row : kCases) {
        SarqResCreateParams params = Texture(64, 64);
        row.change(params);
        for (const bool set : {false, true}) {
            SetUpPlatform(row.generation, set ? With(row.flag) : SarqSecondFlagTable{});
            const CRecord record = Create(params);
            ASSERT_NE(record, nullptr) << row.name;
            EXPECT_EQ(record->tex.*row.field, set ? row.with : row.without) << row.name;
        }
    }
}

TEST_F(TextureLayoutTest, StereoFramesLieInOneTallBuffer) {
    SarqResCreateParams params = Texture(64, 60);
    // The frames are rounded together: 120 rows become 128, and the second frame starts right at
    // row 60, within a row of tiles.
    params.flags.usage = SarqUsage::kFlipChain | SarqUsage::kStereo;
    const CRecord tiled = Create(params);
    ASSERT_NE(tiled, nullptr);
    EXPECT_EQ(SarqResGetTallBufferHeight(tiled.get()), 128u);
    EXPECT_EQ(SarqResGetSize(tiled.get()), 256u * 128);
    EXPECT_EQ(tiled->tex.stereoFrame2Offset, 256u * 60);

    // The memory that holds a linear pair has room for both, though the size counts one frame.
    params.flags.placement = SarqPlacement::kLinear | SarqPlacement::kSystemMemory;
    const CRecord linear = Create(params);
    ASSERT_NE(linear, nullptr);
    EXPECT_EQ(SarqResGetSize(linear.get()), 4096u * 60);
    EXPECT_EQ(linear->tex.tallBufferSize, 4096u * 120);
    EXPECT_GE(linear->systemMemorySize, 4096u * 120);
}

TEST_F(TextureLayoutTest, LevelSizesAreThoseInMemory) {
    struct SLevelCase {
        uint32_t usage;
        uint32_t samples;
        uint32_t width;
        uint32_t height;
    };
    // Level 0 of 100 x 100.
    constexpr SLevelCase kCases[] = {
        {SarqUsage::kTexture, 1, 100, 100},
        {SarqUsage::kDepth, 4, 100, 100},
        {SarqUsage::kDepth, 8, 100, 100},
        {SarqUsage::kSeparateStencil, 1, 208, 52},
    };
    // Multisampled depth is measured in pixels, not in samples, while stencil is measured as it is
    // stored, at double width and half height.
    for (const SLevelCase& row : kCases) {
        SarqResCreateParams params = Texture(100, 100);
        params.flags.usage = row.usage;
        params.samples = row.samples;
        const CRecord record = Create(params);
        ASSERT_NE(record, nullptr);
        EXPECT_EQ(SarqResGetMipWidth(record.get(), 0), row.width) << row.usage;
        EXPECT_EQ(SarqResGetMipHeight(record.get(), 0), row.height) << row.usage;
        EXPECT_EQ(SarqResIsMsaaFormatDepthStencil(record.get()), row.samples > 1);
    }
    const CRecord record = Create(Texture(100, 100));
    // 100 >> 3 is 12. Level 40 lies past the chain and past the width of a 32-bit shift, yet must
    // give the smallest width, 1 rounded up to 4.
    EXPECT_EQ(SarqResGetMipWidth(record.get(), 3), 12u);
    EXPECT_EQ(SarqResGetMipWidth(record.get(), 40), 4u);
}

// Ties go to the even number, so 0.5 gives 0 and 1.5 gives 2. Values out of range wrap by 256 and
// don't stop at the ends: 256 becomes 0 and -1 becomes 255.
TEST(Arithmetic, RoundsToTheNearestByte) {
    constexpr std::pair<float, uint8_t> kCases[] = {
        {0.0f, 0}, {0.5f, 0}, {1.5f, 2}, {254.6f, 255}, {256.0f, 0}, {-1.0f, 255}};
    for (const auto& [value, expected] : kCases)
        EXPECT_EQ(Sarq::RoundToByte(value), expected) << value;
}

} // namespace
