/*
 * These tests copy, stretch, fill, present and draw into surfaces, and compare the pixels read
 * back with values worked out by hand. Most write a small source, run one driver call on it and
 * read the destination; where a format cannot be compared directly, it is shown on the render
 * target first. Blits share the device with the program's own draws, so some tests check that
 * state, depth, stencil and open queries come through untouched. Adapter flags are set before
 * Reopen, and a rotation before the primary is created, because both are taken over at that
 * moment. Tests of commands rather than pixels flush first, so that the last submission holds just
 * the call in question.
 */
#include "driver/resources/resource_test.h"
#include "services/adapter_flag.h"
#include "support/allocation_failures.h"

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::ElementsAreArray;
using BltFlags = D3DDDI_BLTFLAGS;

constexpr D3DCOLOR kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kBlue = 0xFF0000FF, kWhite = 0xFFFFFFFF;

class Blits : public ResourceTest {};
ON_EACH_GENERATION(Blits);

// The source is 2 by 2 and the destination 4 by 2, so only the width is stretched. With the linear
// filter the second pixel lies a quarter of the way from red to green: 0xBF of red and 0x40 of
// green.
TEST_P(Blits, StretchesMirrorsAndKeys) {
    sim::SResource* source = TargetWith(2, {kRed, kGreen, kBlue, kWhite});
    const struct {
        UINT flags;
        std::vector<D3DCOLOR> expected;
    } cases[] = {
        {BltFlags::Point, {kRed, kRed, kGreen, kGreen, kBlue, kBlue, kWhite, kWhite}},
        {BltFlags::Linear,
            {kRed, 0xFFBF4000, 0xFF40BF00, kGreen, kBlue, 0xFF4040FF, 0xFFBFBFFF, kWhite}},
        {BltFlags::Point | BltFlags::MirrorLeftRight,
            {kGreen, kGreen, kRed, kRed, kWhite, kWhite, kBlue, kBlue}},
        {BltFlags::Point | BltFlags::MirrorUpDown,
            {kBlue, kBlue, kWhite, kWhite, kRed, kRed, kGreen, kGreen}},
        {BltFlags::Point | BltFlags::SrcColorKey, {kRed, kRed, 1, 1, kBlue, kBlue, kWhite, kWhite}},
    };
    for (const auto& [flags, expected] : cases) {
        // Filled with 1, a value that no copy produces, so that pixels left out by the key can be
        // told from written ones.
        sim::SResource* destination = TargetWith(4, std::vector<D3DCOLOR>(8, 1));
        EXPECT_EQ(Blt(source, Whole(source), destination, Whole(destination), flags, kGreen), S_OK);
        const auto pixels = PixelsOf(destination);
        for (size_t i = 0; i < pixels.size(); ++i)
            EXPECT_THAT(pixels[i], IsColour(expected[i])) << "flags " << flags << ", pixel " << i;
    }
}

// The second texel differs from the key in the lowest bit, the third in the upper bits, so a
// comparison in fewer bits than the format has would be caught. X8R8G8B8 differs in red instead,
// as its top byte is no part of the colour.
TEST_P(Blits, AKeyOfEitherSideCountsInItsOwnFormat) {
    const struct {
        D3DDDIFORMAT format;
        std::array<uint32_t, 3> texels;
    } cases[] = {{D3DDDIFMT_A8R8G8B8, {0x80123456, 0x80123457, 0x7F123456}},
        {D3DDDIFMT_R5G6B5, {0x1234, 0x1235, 0x9234}}, {D3DDDIFMT_L8, {0x12, 0x13, 0x92}},
        {D3DDDIFMT_A8L8, {0x1234, 0x1235, 0x9234}}, {D3DDDIFMT_A4L4, {0x12, 0x13, 0x92}},
        {D3DDDIFMT_P8, {0x12, 0x13, 0x92}}, {D3DDDIFMT_A8, {0x12, 0x13, 0x92}},
        {D3DDDIFMT_X8R8G8B8, {0xFF123456, 0xFF123457, 0xFF923456}},
        {D3DDDIFMT_A1R5G5B5, {0x1234, 0x1235, 0x9234}},
        {D3DDDIFMT_A4R4G4B4, {0x1234, 0x1235, 0x9234}}};
    for (const auto& [format, texels] : cases) {
        for (const D3DDDI_POOL pool : {D3DDDIPOOL_VIDEOMEMORY, D3DDDIPOOL_SYSTEMMEM}) {
            SCOPED_TRACE(testing::Message() << NameOf(format) << ", pool " << pool);
            const auto [key, near, far] = texels;
            const auto surfaceWith = [&](std::array<uint32_t, 4> values, D3DDDI_POOL where) {
                sim::SResource* surface = device->CreateResource(
                    {.format = format, .width = 4, .height = 1, .pool = where});
                // The surface is four texels wide, so this is the size of one. Of each value the
                // low bytes are taken: 0x1234 in a 16-bit format becomes 0x34, 0x12.
                const size_t size = surface->ExtentOf(0).rowBytes / 4;
                Bytes bytes;
                for (const uint32_t value : values)
                    bytes.insert(bytes.end(), reinterpret_cast<const BYTE*>(&value),
                        reinterpret_cast<const BYTE*>(&value) + size);
                device->Write(surface, bytes);
                return surface;
            };
            sim::SResource* source = surfaceWith({key, near, far, near}, D3DDDIPOOL_VIDEOMEMORY);
            sim::SResource* destination = surfaceWith({far, key, near, key}, pool);
            EXPECT_EQ(
                Blt(source, {0, 0, 3, 1}, destination, {0, 0, 3, 1}, BltFlags::DstColorKey, key),
                S_OK);
            // Only the second texel held the key and is replaced. The fourth holds it as well but
            // lies outside the rectangle.
            EXPECT_THAT(PixelsOf(destination), ElementsAre(far, near, near, key));
            EXPECT_EQ(
                Blt(source, Whole(source), destination, Whole(source), BltFlags::SrcColorKey, key),
                S_OK);
            // Now the source is asked: its first texel is the key, so the destination keeps its
            // own there and takes the other three.
            EXPECT_THAT(PixelsOf(destination), ElementsAre(far, near, far, near));
        }
    }
}

TEST_P(Blits, IndicesWithoutTheirPaletteAreGrey) {
    sim::SResource* indices = device->CreateResource({D3DDDIFMT_P8, 2, 1});
    device->Write(indices, std::array<BYTE, 2>{0x40, 0xC0});
    sim::SResource* shades = TargetWith(2, {0, 0});
    device->Blt(indices, shades);
    EXPECT_THAT(PixelsOf(shades), ElementsAre(0xFF404040, 0xFFC0C0C0));

    shades = TargetWith(2, {kRed, kRed});
    // The key is compared with the index 0x40, not with the grey that it turns into.
    Blt(indices, Whole(indices), shades, Whole(shades), BltFlags::SrcColorKey, 0x40);
    EXPECT_THAT(PixelsOf(shades), ElementsAre(kRed, 0xFFC0C0C0));
}

// Nothing asks for point sampling here. A filter would make 0x60 and 0xA0 of these two, indices
// that have nothing to do with either.
TEST_P(Blits, IndicesAreStretchedWithoutAFilter) {
    sim::SResource* small = device->CreateResource({D3DDDIFMT_P8, 2, 1});
    sim::SResource* large = device->CreateResource({D3DDDIFMT_P8, 4, 1});
    device->Write(small, std::array<BYTE, 2>{0x40, 0xC0});
    EXPECT_EQ(Blt(small, Whole(small), large, Whole(large)), S_OK);
    EXPECT_THAT(PixelsOf(large), ElementsAre(0x40, 0x40, 0xC0, 0xC0));
}

TEST_P(Blits, DepthsAreStretchedWithoutAFilter) {
    for (const D3DDDIFORMAT format : {D3DDDIFMT_D16, D3DDDIFMT_S8D24, D3DDDIFMT_X8D24}) {
        sim::SResource* small = device->CreateDepthStencil(2, 1, format);
        sim::SResource* large = device->CreateDepthStencil(4, 2, format);
        for (const auto& [left, depth] : {std::pair{0, 0x1234u}, {1, 0x4321u}}) {
            // One column at a time gets its depth, so the left and the right one differ and any
            // mixture of them would show.
            const D3DDDIARG_DEPTHFILL fill = {small->handle, 0, {left, 0, left + 1, 1}, depth};
            EXPECT_EQ(device->Call(&Funcs::pfnDepthFill, &fill), S_OK);
        }
        EXPECT_EQ(Blt(small, Whole(small), large, Whole(large)), S_OK) << NameOf(format);
        EXPECT_THAT(PixelsOf(large),
            ElementsAre(0x1234, 0x1234, 0x4321, 0x4321, 0x1234, 0x1234, 0x4321, 0x4321))
            << NameOf(format);
    }
}

TEST_P(Blits, ConvertsIntoEveryTargetFormatAndBack) {
    sim::SResource* source = TargetWith(2, {kRed, 0xFF000000});
    for (const D3DDDIFORMAT format : FormatsFor(FORMATOP_OFFSCREEN_RENDERTARGET)) {
        // A8 has no colour to compare, and the formats above 0xFF are those named by four
        // characters.
        if (format == D3DDDIFMT_A8 || format > 0xFF)
            continue;
        sim::SResource* middle = device->CreateRenderTarget(2, 1, format);
        device->Blt(source, middle);
        device->Blt(middle, target, BltFlags::Point);
        // The upper half is alpha and red: 0xFFFF for red and 0xFF00 for black. Green and blue are
        // left out, so a format without them can pass. Columns 7 and 8 lie on either side of the
        // boundary.
        EXPECT_EQ(Pixel(7, 3) >> 16, 0xFFFFu) << NameOf(format);
        EXPECT_EQ(Pixel(8, 3) >> 16, 0xFF00u) << NameOf(format);
    }
}

TEST_P(Blits, ReadsAndWritesEachFaceOfACube) {
    sim::SResource* cube = device->CreateCubeTexture(4, 2, D3DDDIFMT_A8R8G8B8, Usage::RenderTarget);
    sim::SResource* large = device->CreateRenderTarget(4, 4);
    // With two levels a face takes two subresources: 2 * face is its 4 by 4 level and 2 * face + 1
    // its 2 by 2 one. The texels differ between the faces too, so a wrong face is noticed.
    for (UINT face = 0; face < 6; ++face) {
        const std::vector<D3DCOLOR> texels = {face, face + 0x100, face + 0x10000, face + 0x1000000};
        device->Write(cube, texels, 2 * face + 1);
        D3DDDIARG_BLT blt = {cube->handle, 2 * face + 1, {0, 0, 2, 2}, large->handle, 0,
            {0, 0, 4, 4}, 0, {BltFlags::Point}};
        ASSERT_EQ(device->Call(&Funcs::pfnBlt, &blt), S_OK);
        const auto pixels = PixelsOf(large);
        EXPECT_THAT(
            (std::array{pixels[0], pixels[3], pixels[12], pixels[15]}), ElementsAreArray(texels));

        // The same stretch again, but into the larger level of the face it reads from, so source
        // and destination are one resource.
        blt.hDstResource = cube->handle;
        blt.DstSubResourceIndex = 2 * face;
        ASSERT_EQ(device->Call(&Funcs::pfnBlt, &blt), S_OK);
        EXPECT_EQ(PixelsOf(cube, 2 * face), pixels);
    }
}

// Source and destination overlap in all but one row. The first copy gives 1, 1, 2, 3, 4, 5;
// copying row by row from the top would have spread the 1 over everything.
TEST_P(Blits, ASurfaceCanBeScrolled) {
    sim::SResource* surface = TargetWith(1, {1, 2, 3, 4, 5, 6});
    EXPECT_EQ(Blt(surface, {0, 0, 1, 5}, surface, {0, 1, 1, 6}), S_OK);
    EXPECT_EQ(Blt(surface, {0, 0, 1, 5}, surface, {0, 1, 1, 6}), S_OK);
    EXPECT_THAT(PixelsOf(surface), ElementsAre(1, 1, 1, 2, 3, 4));
}

TEST_P(Blits, RefusesWhatItCannotDraw) {
    sim::SResource* packed = device->CreateResource({FourCc("YUY2"), 8, 8});
    sim::SResource* planar = device->CreateResource({FourCc("NV12"), 8, 8});
    sim::SResource* blocks = device->CreateTexture(8, 8, 1, FourCc("DXT1"));
    constexpr RECT kAll = {0, 0, 8, 8}, kPart = {0, 0, 4, 4};
    // Both rectangles are 4 by 4 and share the pixels from 2 to 4. What works for a colour surface
    // above is refused for packed video.
    EXPECT_EQ(Blt(packed, kPart, packed, {2, 2, 6, 6}), E_INVALIDARG);
    EXPECT_EQ(Blt(packed, kAll, planar, kAll), E_INVALIDARG);
    EXPECT_EQ(Blt(target, kAll, blocks, kAll), E_INVALIDARG);
    // Blocks to blocks, but with a stretch from 4 by 4 to 8 by 8.
    EXPECT_EQ(
        Blt(blocks, kPart, device->CreateTexture(8, 8, 1, FourCc("DXT1")), kAll), E_INVALIDARG);
    EXPECT_EQ(Blt(packed, kAll, target, kAll, BltFlags::SrcColorKey), E_NOTIMPL);
    EXPECT_EQ(Blt(target, kAll, packed, kAll), E_OUTOFMEMORY);
    EXPECT_EQ(Fill(blocks, kAll, 0), E_OUTOFMEMORY);
    // The left side, 4, lies beyond the right one, 3.
    EXPECT_EQ(Fill(target, {4, 0, 3, 1}, 0), E_INVALIDARG);
    EXPECT_EQ(Fill(InSystemMemory(target->description), kPart, 0), E_NOTIMPL);
}

// The fill takes alpha, Y, U and V for video: 0x51, 0x5A, 0xF0 is red and 0x29, 0xF0, 0x6E is
// blue. The fill thus writes the components as they are, and the blit to the target converts them.
TEST_P(Blits, FilledVideoShowsItsColourInEveryLayout) {
    constexpr D3DCOLOR kVideoRed = 0xFF515AF0, kVideoBlue = 0xFF29F06E;
    sim::SResource* packed = device->CreateResource({FourCc("YUY2"), 16, 8});
    for (const D3DDDIFORMAT format : FormatsFor(FORMATOP_OFFSCREENPLAIN)) {
        if (!IsAmong(format, kPackedVideo) && !IsAmong(format, kPlanarVideo))
            continue;
        SCOPED_TRACE(NameOf(format));
        sim::SResource* video = device->CreateResource({format, 16, 8});
        EXPECT_EQ(Fill(video, Whole(video), kVideoRed), S_OK);
        EXPECT_EQ(Fill(video, {8, 4, 16, 8}, kVideoBlue), S_OK);
        // Directly, through a larger one like it, and through a packed surface.
        sim::SResource* large = device->CreateResource({format, 32, 16});
        device->Blt(video, large, BltFlags::Point);
        device->Blt(video, packed, BltFlags::Point);
        for (sim::SResource* shown : {video, large, packed}) {
            device->Blt(shown, target, BltFlags::Point);
            const sim::SImage image = Pixels();
            // Blue fills the lower right quarter. (8, 8) is its first pixel, and the other two lie
            // just outside, one to the left and one above. The tolerance of 3 is for the rounding
            // of the conversion.
            EXPECT_THAT(image.At(7, 15), IsColour(kRed, 3));
            EXPECT_THAT(image.At(15, 7), IsColour(kRed, 3));
            EXPECT_THAT(image.At(8, 8), IsColour(kBlue, 3));
        }
    }
}

TEST_P(Blits, ThePlanesOfAnOddSizeStayApart) {
    constexpr D3DCOLOR kVideoRed = 0xFF515AF0;
    for (const D3DDDIFORMAT format : FormatsFor(FORMATOP_OFFSCREENPLAIN)) {
        // At 5 by 7 the last column and row have no neighbour to share their chroma with, and 1 by
        // 1 has nothing else. A plane that began too early would be overwritten by the one before
        // it.
        for (const auto& [width, height] : {std::pair{1u, 1u}, {5u, 7u}, {127u, 6u}, {6u, 3u}}) {
            if (!IsAmong(format, kPackedVideo) && !IsAmong(format, kPlanarVideo))
                continue;
            sim::SResource* video = device->CreateResource({format, width, height});
            sim::SResource* copy = device->CreateResource({format, width, height});
            EXPECT_EQ(Fill(video, Whole(video), kVideoRed), S_OK);
            device->Blt(video, copy);
            device->Blt(copy, target);
            // Every pixel is asked, since trouble would show at the edges, but a surface gives one
            // message instead of one for each pixel.
            EXPECT_TRUE(std::ranges::all_of(
                Pixels().pixels, [](D3DCOLOR pixel) { return IsColour(kRed, 3).Matches(pixel); }))
                << NameOf(format) << ", " << width << " x " << height;
        }
    }
}

TEST_P(Blits, TheChromaOfAnOddSizeStaysWithItsLuma) {
    constexpr std::pair<D3DCOLOR, D3DCOLOR> kColours[] = {{0xFF515AF0, kRed}, {0xFF29F06E, kBlue}};
    // Neighbours of this size share no chroma in any format.
    constexpr LONG kSquare = 4;
    // The assertion leaves this function alone, so a picture reports its first wrong pixel and the
    // test goes on with the next.
    const auto expectSquares = [&](const sim::SImage& image) {
        for (UINT i = 0; i < image.pixels.size(); ++i) {
            const UINT x = i % image.width, y = i / image.width;
            ASSERT_THAT(
                image.pixels[i], IsColour(kColours[(x / kSquare + y / kSquare) % 2].second, 3))
                << x << ", " << y;
        }
    };
    for (const D3DDDIFORMAT format : FormatsFor(FORMATOP_OFFSCREENPLAIN)) {
        for (const auto& [width, height] : {std::pair{9, 5}, {15, 6}, {6, 13}}) {
            if (!IsAmong(format, kPlanarVideo))
                continue;
            SCOPED_TRACE(testing::Message() << NameOf(format) << ", " << width << " x " << height);
            const auto create = [&](D3DDDIFORMAT of) {
                return device->CreateResource({of, UINT(width), UINT(height)});
            };
            sim::SResource* video = create(format);
            // The squares form a chessboard. At a width of 9 the last one reaches from 8 to 12,
            // beyond the edge, and the fill must still succeed and colour the part that is there.
            for (LONG y = 0; y < height; y += kSquare) {
                for (LONG x = 0; x < width; x += kSquare)
                    EXPECT_EQ(Fill(video, {x, y, x + kSquare, y + kSquare},
                                  kColours[(x + y) / kSquare % 2].first),
                        S_OK);
            }
            sim::SResource* colours = create(D3DDDIFMT_A8R8G8B8);
            device->Blt(video, colours);
            expectSquares(device->ReadPixels(colours));
            // Into other planes, too.
            if (!IsAmong(format, "YV12 IYUV"))
                continue;
            // The copy goes from planes to planes before colours are made of it, so chroma planes
            // that were swapped or shifted on the way would show in the squares.
            sim::SResource* other = create(FourCc("I420"));
            device->Blt(video, other);
            device->Blt(other, colours);
            expectSquares(device->ReadPixels(colours));
        }
    }
}

TEST_P(Blits, AFillWritesTheFormatsOwnValueIntoItsRectangleOnly) {
    // In R5G6B5 the 0x40 of green becomes 16 of 63, so the value is 0xF800 + 0x200, or 0xFA00. In
    // A2R10G10B10 the alpha of 0x80 becomes 2 of 3 and green 257 of 1023.
    const std::tuple<D3DDDIFORMAT, UINT, uint32_t> cases[] = {
        {D3DDDIFMT_A8R8G8B8, Usage::RenderTarget, 0x80FF4000},
        {D3DDDIFMT_R5G6B5, Usage::RenderTarget, 0xFA00},
        {D3DDDIFMT_A2R10G10B10, Usage::RenderTarget, 0xBFF40400}, {D3DDDIFMT_A8, 0, 0x80}};
    for (const auto& [format, usage, value] : cases) {
        sim::SResource* texture = device->CreateTexture(8, 4, 2, format, usage);
        FillWithNoise(texture);
        const auto top = PixelsOf(texture, 0);
        auto expected = PixelsOf(texture, 1);
        // Level 1 of an 8 by 4 texture is 4 by 2. The rectangle covers columns 1 and 2 of its
        // second row, which are texels 5 and 6. The noise around them must stay.
        expected[5] = expected[6] = value;
        EXPECT_EQ(Fill(texture, {1, 1, 3, 2}, 0x80FF4000, 1), S_OK);
        EXPECT_EQ(PixelsOf(texture, 1), expected) << NameOf(format);
        EXPECT_EQ(PixelsOf(texture, 0), top) << NameOf(format);
    }
}

// The left half holds a depth of about a quarter and the right half 1. The quad lies between, so
// it is hidden on the left and visible on the right, provided the depth test reads the values that
// the fill and the copy wrote.
TEST_P(Blits, TheDepthTestSeesWhatWasFilledAndCopied) {
    for (const auto& [format, quarter] :
        {std::pair{D3DDDIFMT_S8D24, 0x3FFFFFu}, {D3DDDIFMT_D16, 0x3FFFu}}) {
        sim::SResource* filled = device->CreateDepthStencil(kSide, kSide, format);
        sim::SResource* copy = device->CreateDepthStencil(kSide, kSide, format);
        device->SetDepthStencil(filled);
        device->Clear(D3DCLEAR_ZBUFFER, 0, 1);
        const D3DDDIARG_DEPTHFILL fill = {filled->handle, 0, {0, 0, 8, kSide}, quarter};
        EXPECT_EQ(device->Call(&Funcs::pfnDepthFill, &fill), S_OK);
        EXPECT_EQ(PixelsOf(filled)[0], quarter);
        // Made before anything is drawn against the filled buffer, so that both start from the
        // same depths.
        device->Blt(filled, copy);

        for (sim::SResource* depth : {filled, copy}) {
            device->SetDepthStencil(depth);
            device->SetRenderState(D3DRS_ZENABLE, 1);
            device->Clear(D3DCLEAR_TARGET, kRed);
            DrawQuad(kGreen);
            EXPECT_THAT(Pixel(7, 5), IsColour(kRed)) << NameOf(format);
            EXPECT_THAT(Pixel(8, 5), IsColour(kGreen)) << NameOf(format);
        }
    }
}

TEST_P(Blits, StencilGoesToTheStencilTestAndComesBackAsItWasDrawn) {
    // The first row gets a stencil of 6 and all others 5. The test compares with 6, so only that
    // row may be drawn, and each pass raises it to 7.
    sim::SResource* values = InSystemMemory({D3DDDIFMT_S8_LOCKABLE, kSide, kSide});
    sim::SResource* depth = device->CreateDepthStencil(kSide, kSide);
    std::vector<uint8_t> expected(kSide * kSide, 5);
    std::fill_n(expected.begin(), kSide, 6);
    device->Write(values, expected);
    device->Blt(values, depth);

    device->SetDepthStencil(depth);
    // The depths of this buffer were never set, so they must not decide what is drawn.
    device->SetRenderState(D3DRS_ZFUNC, D3DCMP_ALWAYS);
    device->SetRenderState(D3DRS_STENCILENABLE, TRUE);
    device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_EQUAL);
    device->SetRenderState(D3DRS_STENCILREF, 6);
    device->SetRenderState(D3DRS_STENCILPASS, D3DSTENCILOP_INCR);
    device->Clear(D3DCLEAR_TARGET, kRed);
    DrawQuad(kGreen);
    EXPECT_THAT(Pixel(5, 0), IsColour(kGreen));
    EXPECT_THAT(Pixel(5, 1), IsColour(kRed));

    // The copy back must bring what the draw made of the stencil, not what was once copied in.
    std::fill_n(expected.begin(), kSide, 7);
    device->Blt(depth, values);
    EXPECT_EQ(device->ReadBytes(values), expected);
}

TEST_P(Blits, SamplesAreAveragedCopiedAndFilled) {
    sim::SResource* samples = device->CreateRenderTarget(2, 2, D3DDDIFMT_A8R8G8B8, 4);
    sim::SResource* more = device->CreateRenderTarget(2, 2, D3DDDIFMT_A8R8G8B8, 4);
    sim::SResource* system = InSystemMemory(samples->description);
    // The colours go from single samples to four, then from four to four, and are averaged on the
    // way to system memory. All samples of a pixel are alike, so no step may change a colour.
    device->Blt(TargetWith(2, {kRed, kGreen, kBlue, kWhite}), samples);
    device->Blt(samples, more);
    device->Blt(more, system);
    EXPECT_THAT(PixelsOf(system), ElementsAre(kRed, kGreen, kBlue, kWhite));

    // Red goes to the lower right pixel and white over the upper two. The surface is then white,
    // white, blue, red, and the mirrored copy shows red at the lower left and blue at the lower
    // right.
    EXPECT_EQ(Blt(system, {0, 0, 1, 1}, more, {1, 1, 2, 2}), S_OK);
    EXPECT_EQ(Blt(TargetWith(1, {kWhite}), {0, 0, 1, 1}, more, {0, 0, 2, 1}), S_OK);
    device->Blt(more, target, BltFlags::Point | BltFlags::MirrorLeftRight);
    EXPECT_THAT(
        (std::array{Pixel(0, 0), Pixel(0, 15), Pixel(15, 15)}), ElementsAre(kWhite, kRed, kBlue));

    EXPECT_EQ(Fill(samples, {0, 0, 2, 1}, kBlue), S_OK);
    // The changes above went to the other surface, so the lower row still has its first colours.
    EXPECT_THAT(PixelsOf(samples), ElementsAre(kBlue, kBlue, kBlue, kWhite));
}

TEST_P(Blits, GeneratedLevelsAverageEachFace) {
    for (const UINT faces : {1u, 6u}) {
        sim::SResource* texture = device->CreateResource({.width = 4,
            .height = 4,
            .flags = Usage::Texture | Usage::AutogenMipmap | (faces == 6 ? Usage::CubeMap : 0u)});
        for (UINT face = 0; face < faces; ++face) {
            std::vector<D3DCOLOR> texels(16, 0xFF000000 + 16 * face);
            std::fill_n(texels.begin(), 8, 0xFF800000 + 16 * face);
            // With generated levels a face has a single subresource for the program, so the number
            // of the face is the index.
            device->Write(texture, texels, face);
        }
        device->GenerateMipSubLevels(texture);

        // The runtime cannot name the smaller levels, but a shader can.
        UsePixelShader(faces == 6 ? "ps_3_0\n dcl_cube s0\n texldl oC0, c0, s0"
                                  : "ps_3_0\n dcl_2d s0\n texldl oC0, c0, s0");
        UseVertexShader("vs_3_0\n dcl_position v0\n dcl_position o0\n mov o0, v0");
        device->SetTexture(0, texture);
        // Without a filter between levels the shader would get the largest level, whatever it asks
        // for.
        device->SetTextureStageState(0, D3DTSS_MIPFILTER, D3DDDITEXF_POINT);
        // The fourth component chooses level 2, the single texel of a 4 by 4 texture. For a cube
        // the first three point along negative z, to face 5.
        device->SetPixelShaderConstantF(0, {{0.1f, 0.1f, -1, 2}});
        DrawClipSpaceQuad();
        // Half of the texels have a red of 0x80 and the others none, so the average is 0x40. Blue
        // names the face: 16 * 5 for the cube and 0 for the plain texture.
        EXPECT_THAT(Pixel(2, 2), IsColour(0xFF400000 + 16 * (faces - 1)));
    }

    // Has three levels of its own but was not made for generated ones, and is refused.
    D3DDDIARG_GENERATEMIPSUBLEVELS plain = {
        device->CreateTexture(4, 4, 3)->handle, D3DDDITEXF_LINEAR};
    EXPECT_EQ(device->Call(&Funcs::pfnGenerateMipSubLevels, &plain), E_INVALIDARG);
}

// The program adds to the target, writes red and alpha alone and draws into the upper left 8 by 8
// pixels. A blit that took over any of this would be clipped, summed up or lose its green and
// blue.
TEST_P(Blits, TheApplicationsStateSurvivesAndDoesNotReachTheBlit) {
    sim::SResource* texture = device->CreateTexture(1, 1);
    sim::SResource* other = TargetWith(2, {kRed, kGreen, kBlue, kWhite});
    device->Write(texture, std::array{0xFF404040});
    device->SetTexture(0, texture);
    device->SetRenderState(D3DRS_ALPHABLENDENABLE, 1);
    device->SetRenderState(D3DRS_DESTBLEND, D3DBLEND_ONE);
    device->SetRenderState(D3DRS_COLORWRITEENABLE, 0x9);
    device->SetViewport(0, 0, 8, 8);
    // More than fit into a batch, and than the first chunk of vertices holds.
    for (int round = 0; round < 60; ++round) {
        // Rounds 0, 20 and 40 draw, and each adds 0x40 of red, which makes 0xC0. A draw that had
        // lost its texture, blending or write mask to a blit in between would give another colour.
        if (round % 20 == 0)
            DrawQuad();
        EXPECT_EQ(Blt(other, Whole(other), target, {10, 10, 12, 12}), S_OK);
        EXPECT_EQ(Fill(other, {0, 0, 1, 1}, kWhite), S_OK);
    }
    EXPECT_THAT(Pixel(3, 3), IsColour(0xFFC00000));
    EXPECT_THAT(Pixel(9, 9), IsColour(0));
    EXPECT_THAT((std::array{Pixel(10, 10), Pixel(11, 10), Pixel(10, 11)}),
        ElementsAre(kWhite, kGreen, kBlue));
}

// The query stays open while blits and a fill cover the same target. Only the two quads may count:
// 3 * 2 and 5 * 1 are 11.
TEST_P(Blits, AnOcclusionQueryCountsNone) {
    sim::SResource* other = device->CreateRenderTarget(4, 4, D3DDDIFMT_A8R8G8B8, 4);
    sim::SResource* system = InSystemMemory(target->description);
    const HANDLE query = device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION);
    device->BeginQuery(query);
    DrawQuad(kRed, 0.5f, {0, 0, 3, 2});
    EXPECT_EQ(Fill(target, {0, 0, 2, 2}, kBlue), S_OK);
    for (sim::SResource* surface : {other, system})
        device->Blt(target, surface), device->Blt(surface, target);
    DrawQuad(kRed, 0.25f, {0, 0, 5, 1});
    device->EndQuery(query);
    EXPECT_EQ(device->QueryResult<UINT>(query), 11u);
}

TEST_P(Blits, EveryFormatDoesWhatIsOfferedForIt) {
    // Only red is compared, as a format may lack the other channels. The target is emptied
    // afterwards, so the red of one check cannot satisfy the next.
    const auto expectRed = [&](sim::SResource* surface, const char* what) {
        device->Blt(surface, target);
        EXPECT_EQ(Pixel(9, 9) & 0xFF0000, 0xFF0000u) << what;
        EXPECT_EQ(Fill(target, Whole(target), 0), S_OK);
    };
    for (const FORMATOP& entry : adapter->Formats()) {
        const auto format = static_cast<D3DDDIFORMAT>(entry.Format);
        SCOPED_TRACE(NameOf(format));
        if (entry.Operations & FORMATOP_AUTOGENMIPMAP) {
            sim::SResource* texture = device->CreateTexture(5, 3, 1, format, Usage::AutogenMipmap);
            EXPECT_EQ(Fill(texture, Whole(texture), kRed), S_OK);
            device->GenerateMipSubLevels(texture);
            // A 5 by 3 texture has levels of 2 by 1 and 1 by 1 below it, and this shows the last.
            // Only the top level was filled, so its red must have passed through both steps.
            EXPECT_EQ(Blt(texture, {0, 0, 1, 1}, target, Whole(target), 0, 0, 2), S_OK);
            expectRed(target, "generated");
        }
        for (UINT samples = 1; samples <= 8 && entry.Operations & FORMATOP_OFFSCREEN_RENDERTARGET;
             ++samples) {
            // Bit samples - 1 tells whether that number of samples is offered: four samples are
            // bit 3. Bit 0 stands for the plain surface.
            if (!(entry.BltMsTypes >> (samples - 1) & 1))
                continue;
            SCOPED_TRACE(samples);
            sim::SResource* surface = device->CreateRenderTarget(3, 3, format, samples);
            sim::SResource* plain = device->CreateRenderTarget(3, 3, format);
            EXPECT_EQ(Fill(surface, Whole(surface), kRed), S_OK);
            device->Blt(surface, plain);
            expectRed(plain, "resolved");
        }
    }
}

TEST_P(Blits, ABlitThatRunsOutOfMemorySaysSoAndTheNextIsRight) {
    sim::SResource* system = InSystemMemory({D3DDDIFMT_A8R8G8B8, 1, 1});
    device->Write(system, std::array{kGreen});
    sim::SResource* destination = TargetWith(1, {0});
    // The shader is compiled by now: its allocations are other tests' business.
    device->Blt(system, destination);
    WithEachAllocationFailing([&] {
        // The call may succeed, or say that memory ran out or that it was not done, but give no
        // other answer.
        const HRESULT result = Blt(system, {0, 0, 1, 1}, target, {0, 0, 1, 1});
        EXPECT_THAT(result, testing::AnyOf(S_OK, E_OUTOFMEMORY, E_NOTIMPL));
    });
    EXPECT_EQ(Pixel(0, 0), kGreen);
}

// Programs that don't look at the answer have their picture all the same.
TEST_P(Blits, FillsAndLevelsAreMadeAlsoBehindARefusedBatch) {
    sim::SResource* texture =
        device->CreateTexture(2, 2, 1, D3DDDIFMT_A8R8G8B8, Usage::AutogenMipmap);
    // The flush empties the batch, and the copy then puts in commands that use the texture, so
    // there is something to submit and refuse. The check afterwards proves that the refusal took
    // place within the call.
    const auto makeBehindARefusal = [&](auto make) {
        device->Flush();
        device->Blt(texture, target);
        kernel.FailCallback(1, ECallback::Render, E_OUTOFMEMORY);
        EXPECT_EQ(make(), E_OUTOFMEMORY);
        EXPECT_TRUE(kernel.StopFailingCallbacks());
    };
    makeBehindARefusal([&] { return Fill(texture, Whole(texture), kRed); });
    makeBehindARefusal([&] {
        const D3DDDIARG_GENERATEMIPSUBLEVELS generate = {texture->handle, D3DDDITEXF_LINEAR};
        return device->Call(&Funcs::pfnGenerateMipSubLevels, &generate);
    });
    // The refused calls reported a failure, yet the fill must be seen in level 0 and the generated
    // red in level 1.
    for (const UINT level : {0u, 1u}) {
        EXPECT_EQ(Blt(texture, {0, 0, 1, 1}, target, Whole(target), 0, 0, level), S_OK);
        EXPECT_EQ(Pixel(9, 9), kRed) << level;
    }
}

class Presenting : public ResourceTest {
protected:
    // Takes the rotation that the kernel has at the moment of the call, so a test sets that first.
    sim::SResource* Primary(UINT samples = 0) {
        return device->CreateResource({.width = 3,
            .height = 2,
            .flags = Usage::Primary | Usage::RenderTarget,
            .samples = samples,
            .rotation = kernel.rotation});
    }
    HRESULT SetDisplayMode(sim::SResource* resource) {
        const D3DDDIARG_SETDISPLAYMODE mode = {resource->handle, 0};
        return device->Call(&Funcs::pfnSetDisplayMode, &mode);
    }
};
ON_EACH_GENERATION(Presenting);

TEST_P(Presenting, ShowsWhatWasDrawnWithOneSubmission) {
    device->Clear(D3DCLEAR_TARGET, kWhite);
    DrawQuad(kRed, 0.5f, {0, 0, 8, kSide});
    // The first call submits the clear and the quad. The second has nothing new to submit and must
    // not render again.
    EXPECT_EQ(
        CallsOf(ECallback::Render, [&] { device->Present(target), device->Present(target); }), 1u);
    EXPECT_EQ(kernel.Screen().At(7, 9), kRed);
    EXPECT_EQ(kernel.Screen().At(8, 9), kWhite);

    sim::SResource* system = InSystemMemory({D3DDDIFMT_A8R8G8B8, 2, 1});
    // The same surface is written and presented twice. The second colour shows that its contents
    // are read anew each time.
    for (const D3DCOLOR colour : {kGreen, kBlue}) {
        device->Write(system, std::array{colour, kRed});
        EXPECT_THAT(device->Present(system).pixels, ElementsAre(colour, kRed));
    }
}

TEST_P(Presenting, TurnsAndResolvesAPrimaryForTheDisplay) {
    // The picture has rows 1, 2, 3 and 4, 5, 6. Turned by 90 degrees it is 2 wide and 3 high, with
    // rows 3, 6 and 2, 5 and 1, 4.
    const std::pair<D3DDDI_ROTATION, std::vector<uint32_t>> cases[] = {
        {D3DDDI_ROTATION_IDENTITY, {1, 2, 3, 4, 5, 6}}, {D3DDDI_ROTATION_90, {3, 6, 2, 5, 1, 4}},
        {D3DDDI_ROTATION_180, {6, 5, 4, 3, 2, 1}}, {D3DDDI_ROTATION_270, {4, 1, 5, 2, 6, 3}}};
    sim::SResource* picture = TargetWith(3, {1, 2, 3, 4, 5, 6});
    for (const auto& [rotation, shown] : cases) {
        // With 4 samples the primary must be averaged as well as turned, and the same pixels must
        // come out.
        for (const UINT samples : {0, 4}) {
            kernel.rotation = rotation;
            sim::SResource* primary = Primary(samples);
            EXPECT_EQ(SetDisplayMode(primary), S_OK);
            device->Blt(picture, primary);
            EXPECT_EQ(device->Present(primary).pixels, shown)
                << rotation << ", samples " << samples;
            device->Destroy(primary);
        }
    }
    EXPECT_EQ(SetDisplayMode(target), E_INVALIDARG);
}

TEST_P(Presenting, PassesFailuresOn) {
    const auto present = [&](sim::SResource* source, UINT index, sim::SResource* destination) {
        const D3DDDIARG_PRESENT arguments = {
            source->handle, index, destination ? destination->handle : nullptr, 0, 0, 0};
        return device->Call(&Funcs::pfnPresent, &arguments);
    };
    // The target has one subresource, so index 1 does not exist.
    EXPECT_EQ(present(target, 1, nullptr), E_OUTOFMEMORY);
    EXPECT_EQ(present(target, 0, InSystemMemory(target->description)), E_OUTOFMEMORY);
    kernel.rotation = D3DDDI_ROTATION_90;
    EXPECT_EQ(present(target, 0, Primary()), E_INVALIDARG);
    // All three were turned down by the driver itself, before the runtime was asked to present
    // anything.
    EXPECT_EQ(kernel.Calls(ECallback::Present), 0u);
    kernel.FailCallback(1, ECallback::Present, D3DERR_DEVICEREMOVED);
    EXPECT_EQ(present(target, 0, nullptr), D3DERR_DEVICEREMOVED);
    EXPECT_EQ(device->Call(&Funcs::pfnPresent, nullptr), E_INVALIDARG);
}

class Targets : public ResourceTest {};
ON_EACH_GENERATION(Targets);

TEST_P(Targets, EachFaceAndLevelIsDrawnIntoAlone) {
    sim::SResource* cube = device->CreateCubeTexture(8, 2, D3DDDIFMT_A8R8G8B8, Usage::RenderTarget);
    device->SetDepthStencil(nullptr);
    // Six faces with two levels each. All are drawn before the first is read, so a draw that
    // spilled into a neighbour would leave a wrong colour there.
    for (UINT i = 0; i < 12; ++i) {
        device->SetRenderTarget(0, cube, i);
        DrawQuad(0xFF000000 + i);
    }
    for (UINT i = 0; i < 12; ++i)
        EXPECT_THAT(PixelsOf(cube, i), Each(0xFF000000 + i));
}

// The simulator looks for such a face elsewhere, so the commands must tell.
TEST_P(Targets, AnAdapterMayDrawAFaceWhereItLiesInItsTile) {
    // The flag is a number counted over all bits of the block: dividing by 32 gives the word and
    // the remainder the bit.
    const auto flag = static_cast<uint32_t>(EAdapterFlag::CubeFacesAtOwnOrigin);
    kernel.adapterBlock.SetBit(flag / 32, flag % 32);
    kernel.keepsSubmissions = true;
    Reopen();
    sim::SResource* cube =
        device->CreateCubeTexture(kSide, 1, D3DDDIFMT_A8R8G8B8, Usage::RenderTarget);
    const RECT whole = {0, 0, kSide, kSide};
    const auto draw = [&](sim::SResource* depth) {
        device->SetRenderTarget(0, cube, 1);
        device->SetDepthStencil(depth);
        DrawQuad();
    };
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"a draw without depth", [&] { draw(nullptr); }},
        {"a draw with depth", [&] { draw(depthStencil); }},
        {"a fill", [&] { Fill(cube, whole, kRed, 1); }},
        {"a stretched copy", [&] {
             const D3DDDIARG_BLT blt = {
                 target->handle, 0, {0, 0, 4, 4}, cube->handle, 1, whole, 0, {}};
             device->Call(&Funcs::pfnBlt, &blt);
         }}};
    for (const auto& [name, run] : cases) {
        // Empties the batch, so that the last submission after the case holds its commands alone.
        device->Flush();
        run();
        device->Flush();
        UINT found = 0;
        const std::vector<uint32_t>& words = kernel.Submissions().back().words;
        for (size_t i = 0; i + 3 < words.size(); ++i) {
            // The command is followed by the first corner, the last corner and the origin.
            // Rectangles with an origin of zero belong to surfaces that are not displaced and are
            // passed over.
            const uint32_t origin = words[i + 3];
            if (words[i] != 0x79000002 || origin == 0) // the drawing rectangle
                continue;
            EXPECT_EQ(words[i + 1], origin) << name;
            // A corner has x in its lower and y in its upper half, so 0x10001 moves both by one.
            // The last corner is inclusive, hence kSide - 1.
            EXPECT_EQ(words[i + 2], origin + (kSide - 1) * 0x10001) << name;
            ++found;
        }
        // Without this a case that sent no displaced rectangle at all would pass unnoticed.
        EXPECT_GT(found, 0u) << name;
    }
}

// The first quad leaves 0.25 everywhere. Green, at 0.5, appears because no buffer is bound, and
// must not write its depth either. Blue at the same depth is then hidden behind the old values on
// both sides.
TEST_P(Targets, DepthCountsOnlyWhileThereIsABuffer) {
    device->SetRenderState(D3DRS_ZENABLE, 1);
    DrawQuad(kRed, 0.25f);
    device->SetDepthStencil(nullptr);
    DrawQuad(kGreen, 0.5f, {0, 0, 8, kSide});
    device->SetDepthStencil(depthStencil);
    DrawQuad(kBlue, 0.5f);
    EXPECT_THAT(Pixel(3, 3), IsColour(kGreen));
    EXPECT_THAT(Pixel(9, 3), IsColour(kRed));
}

TEST_P(Targets, AnAdapterThatWantsADepthViewStillDrawsIntoAPrimary) {
    const auto flag = static_cast<uint32_t>(EAdapterFlag::AlwaysBindDepthView);
    kernel.adapterBlock.SetBit(flag / 32, flag % 32);
    // The flag was set after the first device had been made, so a new one is needed to see it.
    Reopen();
    device->SetDepthStencil(nullptr);
    device->SetRenderTarget(
        0, target = device->CreateResource({.flags = Usage::Primary | Usage::RenderTarget}));
    DrawQuad(kRed);
    EXPECT_EQ(Pixel(0, 0), kRed);
}

TEST_P(Targets, ATargetThatKeepsNothingLetsDepthBeDrawn) {
    device->SetRenderState(D3DRS_ZENABLE, 1);
    // A target of this format stores no colour, but the quad in the right half must still leave
    // its depth of 0.25.
    device->SetRenderTarget(0, device->CreateRenderTarget(kSide, kSide, FourCc("NULL")));
    DrawQuad(kRed, 0.25f, {8, 0, kSide, kSide});
    device->SetRenderTarget(0, target);
    DrawQuad(kBlue, 0.5f);
    EXPECT_THAT(Pixel(3, 9), IsColour(kBlue));
    // Blue is hidden here by a quad that was never visible in this target, so the pixel keeps its
    // zero.
    EXPECT_THAT(Pixel(9, 9), IsColour(0));
}

} // namespace
