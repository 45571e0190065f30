/*
 * Checks where the parts of a surface are said to lie, for the GPU and for a locked mapping. The
 * tests describe a surface, have it laid out by Create and send a request built by Part through
 * Ask, which fetches both kinds of offset in one call. Expected places are mostly written as pitch
 * times row plus column, so that they can be followed by hand. The answer depends on the record
 * and also on the platform set up at the time of the query.
 */
#include "surface_layout/offset_query.h"

#include "surface_layout/layout_fixture.h"
#include "surface_layout/resource_info_accessors.h"

namespace {

class OffsetQueryTest : public LayoutTest {
protected:
    // The request is taken by value and returned filled in, so one Part can't carry results into
    // another query. Success is expected even for parts that don't exist.
    static SarqOffsetRequest Ask(const CRecord& record, SarqOffsetRequest request) {
        request.flags = SarqOffsetFlags::kRender | SarqOffsetFlags::kLock;
        EXPECT_EQ(SarqResGetOffset(record.get(), &request), 0u);
        return request;
    }
    static SarqOffsetRequest Part(uint32_t arrayIndex, uint32_t mipLevel, uint32_t slice = 0,
        uint32_t face = 0, uint32_t plane = 0, uint32_t frame = 0) {
        SarqOffsetRequest request{};
        request.arrayIndex = arrayIndex;
        request.mipLevel = mipLevel;
        request.slice = slice;
        request.face = face;
        request.plane = plane;
        request.frame = frame;
        return request;
    }
};

TEST_F(OffsetQueryTest, GpuStartsAtATileAndIsToldTheRest) {
    SarqResCreateParams params = Texture(256, 256);
    params.maxLod = 8;
    const CRecord record = Create(params);
    ASSERT_NE(record, nullptr);

    const SarqOffsetRequest second = Ask(record, Part(0, 2));
    // The pitch is 1024 and a Y tile is 128 bytes by 32 rows. Level 2 begins at row 256, byte 512:
    // eight rows of tiles are 262144 bytes, and four more tiles of 4096 make 278528. Both offsets
    // within the tile are 0.
    EXPECT_EQ(second.renderOffset, 278528u);
    EXPECT_EQ(second.xOffset, 0u);
    EXPECT_EQ(second.yOffset, 0u);
    EXPECT_EQ(second.lockOffset, 256u * 1024 + 512);
    EXPECT_EQ(second.lockPitch, 1024u);

    // Row 380 lies 28 rows below the tile that begins at 352.
    const SarqOffsetRequest seventh = Ask(record, Part(0, 7));
    EXPECT_EQ(seventh.renderOffset, 352u * 1024 + 4 * 4096);
    EXPECT_EQ(seventh.yOffset, 28u);

    params.flags.placement = SarqPlacement::kLinear;
    params.format = SarqFormat::kA8Unorm;
    params.width = params.height = 6;
    params.maxLod = 2;
    const CRecord linear = Create(params);
    // With pixels of one byte a level can begin between multiples of 4. The GPU then gets the
    // multiple below and the remaining bytes as xOffset.
    const SarqOffsetRequest odd = Ask(linear, Part(0, 2));
    EXPECT_EQ(odd.renderOffset + odd.xOffset, odd.lockOffset);
    EXPECT_EQ(odd.renderOffset % 4, 0u);

    // The earliest generations start at a row of tiles.
    SetUpPlatform(2);
    // The record was laid out for generation 7 and keeps that layout. Just the split changes: the
    // 512 bytes that were four whole tiles are now left to xOffset.
    const SarqOffsetRequest early = Ask(record, Part(0, 7));
    EXPECT_EQ(early.renderOffset, 352u * 1024);
    EXPECT_EQ(early.xOffset, 512u);
    EXPECT_EQ(early.yOffset, 28u);
}

TEST_F(OffsetQueryTest, EachKindLooksAtItsOwnParts) {
    SarqResCreateParams params = Texture(64, 64);
    params.flags.placement = SarqPlacement::kLinear;
    params.depth = 8;
    params.maxLod = 1;
    params.type = SarqType::Volume;
    const CRecord volume = Create(params);
    // Level 1 holds its slices in pairs below the 8 of level 0.
    const SarqOffsetRequest slice = Ask(volume, Part(7, 1, 3, 7));
    EXPECT_EQ(slice.lockOffset, 256u * (8 * 64 + 32) + 128);
    EXPECT_EQ(slice.slicePitch, 256u * 64);

    params.type = SarqType::Cube;
    params.depth = 1;
    params.maxLod = 0;
    for (const uint32_t generation : kGenerations) {
        SetUpPlatform(generation);
        // Cubes come in arrays only from generation 6 on. Before that, element 1 is ignored and
        // gives the same place as element 0.
        params.arraySize = generation >= Dovr3D::kGeneration6 ? 2 : 1;
        const CRecord cube = Create(params);
        ASSERT_NE(cube, nullptr) << generation;
        const uint32_t face = Ask(cube, Part(0, 0, 9, 5)).lockOffset;
        // Faces before 5.75 are exactly 64 rows apart. Later ones have a spacing that the layout
        // chose, so it is read from the record.
        const uint32_t spacing = generation < Dovr3D::kGeneration5_75
                                     ? 256 * 64
                                     : cube->tex.offsets.levels.lockArraySpacing;
        EXPECT_EQ(face, 5 * spacing) << generation;
        const uint32_t other = generation >= Dovr3D::kGeneration6 ? 6 * spacing : 0;
        EXPECT_EQ(Ask(cube, Part(1, 0, 0, 5)).lockOffset, face + other) << generation;
    }

    params.type = SarqType::Buffer;
    params.height = 1;
    // A buffer has no levels, so level 3 is ignored rather than treated as missing.
    EXPECT_EQ(Ask(Create(params), Part(0, 3)).lockOffset, 0u);
}

TEST_F(OffsetQueryTest, ChromaHasItsOwnPitch) {
    struct SPitchCase {
        uint32_t format;
        uint32_t divisor;
    };
    // The divisor is the luma pitch over the chroma pitch. It is 1 where chroma rows are as long
    // as those of luma, as with the interleaved format 33. Face 7 is passed to show that planar
    // surfaces ignore it.
    for (const auto& [format, divisor] :
        {SPitchCase{23, 2}, {24, 2}, {25, 2}, {26, 4}, {32, 2}, {33, 1}, {21, 1}}) {
        SarqResCreateParams params = Texture(100, 60);
        params.format = format;
        params.flags = {SarqPlacement::kLinear, SarqUsage::kVideo, 0};
        const CRecord record = Create(params);
        ASSERT_NE(record, nullptr);
        const uint32_t pitch = SarqResGetPitch(record.get());
        EXPECT_EQ(Ask(record, Part(0, 0, 0, 7, 1)).lockPitch, pitch) << format;
        EXPECT_EQ(Ask(record, Part(0, 0, 0, 7, 2)).lockPitch, pitch / divisor) << format;
    }
}

TEST_F(OffsetQueryTest, FieldsLieApartWhenAskedFor) {
    SarqResCreateParams params = Texture(100, 60);
    params.format = SarqFormat::kNv12;
    params.flags = {SarqPlacement::kTileY | SarqPlacement::kSeparateFields, SarqUsage::kVideo, 0};
    const CRecord record = Create(params);
    ASSERT_NE(record, nullptr);
    // One element was described, but the fields count as two.
    EXPECT_EQ(SarqResGetArraySize(record.get()), 2u);
    const uint32_t pitch = SarqResGetPitch(record.get());
    // Both lumas come first with 60 rows each, then both chromas with 30 each: rows 0, 60, 120 and
    // 150. Plane 3 finds the same interleaved chroma as plane 2.
    EXPECT_EQ(Ask(record, Part(1, 0, 0, 0, 1)).lockOffset, 60 * pitch);
    EXPECT_EQ(Ask(record, Part(0, 0, 0, 0, 2)).lockOffset, 120 * pitch);
    EXPECT_EQ(Ask(record, Part(1, 0, 0, 0, 3)).lockOffset, 150 * pitch);
}

TEST_F(OffsetQueryTest, PartsThatThereAreNotLieAtTheStart) {
    SarqResCreateParams params = Texture(64, 64);
    params.arraySize = 2;
    params.maxLod = 1;
    const CRecord texture = Create(params);
    params.type = SarqType::Cube;
    const CRecord cube = Create(params);
    params.layOutNow = 0;
    const CRecord withoutLayout = Create(params);

    // A part that exists lies elsewhere, so the zeros below aren't simply what every query gives.
    EXPECT_NE(Ask(texture, Part(1, 1)).lockOffset, 0u);
    // One level too many, a level far out of range, one element too many, a seventh face, and a
    // record that was never laid out.
    for (const SarqOffsetRequest& request :
        {Ask(texture, Part(1, 2)), Ask(texture, Part(1, 4000)), Ask(texture, Part(2, 1)),
            Ask(cube, Part(1, 1, 0, 6)), Ask(withoutLayout, Part(1, 1, 0, 5))}) {
        EXPECT_EQ(request.lockOffset, 0u);
        EXPECT_EQ(request.renderOffset, 0u);
        EXPECT_EQ(request.xOffset, 0u);
        EXPECT_EQ(request.yOffset, 0u);
    }
}

TEST_F(OffsetQueryTest, SecondStereoFrameLiesBelowTheFirst) {
    SarqResCreateParams params = Texture(64, 60);
    params.flags.usage = SarqUsage::kFlipChain | SarqUsage::kStereo;
    const CRecord record = Create(params);
    ASSERT_NE(record, nullptr);
    // Frames count from 1 here, so frame 1 is the start of the surface.
    EXPECT_EQ(Ask(record, Part(0, 0, 0, 0, 0, 1)).lockOffset, 0u);
    const SarqOffsetRequest second = Ask(record, Part(0, 0, 0, 0, 0, 2));
    // The second frame begins at row 60, which is 28 rows into the row of tiles that begins at 32.
    EXPECT_EQ(second.lockOffset, 256u * 60);
    EXPECT_EQ(second.renderOffset, 256u * 32);
    EXPECT_EQ(second.yOffset, 28u);
}

} // namespace
