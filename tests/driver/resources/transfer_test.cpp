/*
 * Sends known bytes through the driver's copy entries and compares what arrives with an
 * expectation kept in plain memory. FillWithNoise gives each surface its own bytes, an entry moves
 * some of them, and Copy or a loop repeats the move on the expectation. Calls that must be refused
 * or must write nothing often run before the last comparison, so that it also shows that they left
 * everything alone. Several tests send a whole surface from system memory to video memory and
 * back, so that both directions take part.
 */
#include <numeric>

#include "driver/resources/resource_test.h"

namespace {

class Transfers : public ResourceTest {
protected:
    HRESULT TexBlt(
        sim::SResource* source, RECT from, sim::SResource* destination, POINT to, UINT face = 0) {
        const D3DDDIARG_TEXBLT blt = {destination->handle, source->handle, face, to, from};
        return device->Call(&Funcs::pfnTexBlt, &blt);
    }
    // What a copy of a rectangle of bytes makes of the destination.
    static void Copy(const Bytes& source, UINT sourcePitch, POINT from, Bytes& destination,
        UINT destinationPitch, POINT to, SIZE size) {
        // Columns count bytes, not texels: five texels of 16 bits make size.cx = 10. Nothing is
        // clipped here, so the caller passes only the part that is inside.
        for (LONG row = 0; row < size.cy; ++row) {
            std::copy_n(&source[(from.y + row) * sourcePitch + from.x], size.cx,
                &destination[(to.y + row) * destinationPitch + to.x]);
        }
    }
};
ON_EACH_GENERATION(Transfers);

TEST_P(Transfers, EveryLevelOfEveryFormatGoesUpAcrossAndDown) {
    // Zero levels make the whole chain, 20x12, 10x6, 5x3, 2x1 and 1x1, and so sizes that are no
    // multiple of a compressed block. The cube has 6 faces of 2 levels, 12 subresources.
    const struct {
        UINT operation, flags, width, height, levels;
    } kinds[] = {{FORMATOP_TEXTURE, 0, 20, 12, 0}, {FORMATOP_CUBETEXTURE, Usage::CubeMap, 4, 4, 2}};
    for (const auto& kind : kinds) {
        for (const D3DDDIFORMAT format : FormatsFor(kind.operation)) {
            SCOPED_TRACE(NameOf(format) + ", kind " + std::to_string(kind.operation));
            const sim::SResourceDescription description = {
                format, kind.width, kind.height, 1, kind.levels, Usage::Texture | kind.flags};
            sim::SResource* chain[] = {InSystemMemory(description),
                device->CreateResource(description), device->CreateResource(description),
                InSystemMemory(description)};
            const auto written = FillWithNoise(chain[0]);
            for (size_t i = 1; i < std::size(chain); ++i) {
                device->UpdateTexture(chain[i - 1], chain[i]);
                EXPECT_EQ(Contents(chain[i]), written) << "step " << i;
            }
            for (sim::SResource* texture : chain)
                device->Destroy(texture);
        }
    }
}

TEST_P(Transfers, EverySliceOfEveryVolumeFormatGoesUp) {
    for (const D3DDDIFORMAT format : FormatsFor(FORMATOP_VOLUMETEXTURE)) {
        sim::SResource* volume = device->CreateVolumeTexture(8, 4, 4, 0, format);
        sim::SResource* source = InSystemMemory(volume->description);
        const auto written = FillWithNoise(source);
        device->UpdateTexture(source, volume);
        EXPECT_EQ(Contents(volume), written) << NameOf(format);
        device->Destroy(volume);
    }
}

TEST_P(Transfers, ARectangleLeavesTheRestOnEveryWay) {
    for (const bool isSourceInSystem : {false, true}) {
        for (const bool isDestinationInSystem : {false, !isSourceInSystem}) {
            const auto create = [&](UINT width, bool isInSystem) {
                const sim::SResourceDescription description = {
                    D3DDDIFMT_R5G6B5, width, 9, 1, 1, Usage::Texture};
                return isInSystem ? InSystemMemory(description)
                                  : device->CreateResource(description);
            };
            // Different widths give different pitches, 22 and 26 bytes at 2 bytes a texel, so that
            // a mix-up of them shows.
            sim::SResource* source = create(11, isSourceInSystem);
            sim::SResource* destination = create(13, isDestinationInSystem);
            const Bytes from = FillWithNoise(source)[0];
            Bytes expected = FillWithNoise(destination)[0];
            EXPECT_EQ(Blt(source, {1, 2, 6, 5}, destination, {7, 5, 12, 8}), S_OK);
            Copy(from, 22, {2, 2}, expected, 26, {14, 5}, {10, 3});

            // What reaches over an edge stays away on both sides.
            EXPECT_EQ(Blt(source, {-2, 1, 3, 4}, destination, {0, 0, 5, 3}), S_OK);
            // Source columns -2 and -1 do not exist, so of 5 texels 3 are left. They begin at
            // source column 0 and at destination column 2, which is byte 4.
            Copy(from, 22, {0, 1}, expected, 26, {4, 0}, {6, 3});
            EXPECT_EQ(Blt(source, {3, 6, 12, 11}, destination, {7, -1, 16, 4}), S_OK);
            // Both sides clip. The first row would land at -1, and of the source rows 7 to 10 only
            // 7 and 8 exist, which leaves 2. Columns end at 13 in the destination, so 6 of 9
            // arrive, 12 bytes from source column 3.
            Copy(from, 22, {6, 7}, expected, 26, {14, 0}, {12, 2});
            for (const RECT beyond : {RECT{13, 0, 18, 3}, RECT{-9, 0, -4, 3}, RECT{0, 9, 5, 12}}) {
                EXPECT_EQ(Blt(source, {0, 0, 5, 3}, destination, beyond), S_OK);
                EXPECT_EQ(Blt(source, beyond, destination, {0, 0, 5, 3}), S_OK);
            }
            constexpr RECT kInsideOut = {5, 0, 0, 3};
            EXPECT_EQ(Blt(source, {0, 0, 5, 3}, destination, kInsideOut), E_INVALIDARG);
            EXPECT_EQ(Blt(source, kInsideOut, destination, {0, 0, 5, 3}), E_INVALIDARG);
            const D3DDDIARG_BLT noLevel = {
                source->handle, 1, {}, destination->handle, 0, {}, 0, {}};
            EXPECT_EQ(device->Call(&Funcs::pfnBlt, &noLevel), E_INVALIDARG);
            EXPECT_EQ(device->ReadBytes(destination), expected);
        }
    }
}

TEST_P(Transfers, TheLongestSidesArriveOnEveryLevel) {
    const sim::SResourceDescription descriptions[] = {
        {D3DDDIFMT_A32B32G32R32F, 8192, 1, 1, 3, Usage::Texture},
        {FourCc("DXT5"), 8192, 4, 1, 3, Usage::Texture},
        {D3DDDIFMT_L8, 1, 8192, 1, 3, Usage::Texture},
        {FourCc("DXT1"), 4, 8192, 1, 3, Usage::Texture}, {FourCc("NV12"), 4, 8192},
        {FourCc("YV12"), 8192, 2}};
    for (const sim::SResourceDescription& description : descriptions) {
        sim::SResource* source = InSystemMemory(description);
        sim::SResource* video = device->CreateResource(description);
        sim::SResource* back = InSystemMemory(description);
        const auto written = FillWithNoise(source);
        device->UpdateTexture(source, video);
        device->UpdateTexture(video, back);
        EXPECT_TRUE(Contents(back) == written) << NameOf(description.format);
    }
}

// The chunks are the same on every generation.
class LargeTransfers : public ResourceTest {};
INSTANTIATE_TEST_SUITE_P(, LargeTransfers, testing::Values(sim::kGeneration7), NameOfGeneration);

TEST_P(LargeTransfers, ASurfaceOfSeveralChunksArrivesWhileTheGpuLags) {
    kernel.execution = sim::EExecution::Lagging;
    // Few texels and many bytes, for the simulator's sake: five chunks and a bit.
    const sim::SResourceDescription description = {
        D3DDDIFMT_A32B32G32R32F, 512, 650, 1, 1, Usage::Texture};
    // A row has 512 * 16 = 8192 bytes, and 650 of them make 5324800, a little over five times 1
    // MiB.
    sim::SResource* source = InSystemMemory(description);
    sim::SResource* texture = device->CreateResource(description);
    sim::SResource* back = InSystemMemory(description);
    const auto written = FillWithNoise(source);
    device->Blt(source, texture);
    device->Blt(texture, back);
    EXPECT_TRUE(Contents(back) == written);
}

TEST_P(Transfers, PlanarVideoKeepsItsChroma) {
    for (const D3DDDIFORMAT format : {FourCc("NV12"), FourCc("YV12")}) {
        const sim::SResourceDescription description = {format, 16, 8};
        sim::SResource* chain[] = {InSystemMemory(description), device->CreateResource(description),
            device->CreateResource(description), InSystemMemory(description)};
        // At 16x8 these are 128 bytes of luma with 64 of chroma behind them. A copy of the first 8
        // rows alone would lose the last third.
        const auto written = FillWithNoise(chain[0]);
        for (size_t i = 1; i < std::size(chain); ++i)
            device->Blt(chain[i - 1], chain[i]);
        EXPECT_EQ(Contents(chain[3]), written) << NameOf(format);
    }
}

TEST_P(Transfers, NoRowInSystemMemoryGoesBeyondItsPitch) {
    // The resource uses the caller's memory itself, which therefore has to outlive it.
    const auto over = [&](Bytes& memory, D3DDDIFORMAT format, UINT width, UINT pitch) {
        const D3DDDI_SURFACEINFO surface = {width, 2, 1, memory.data(), pitch, 0};
        D3DDDIARG_CREATERESOURCE arguments = {};
        arguments.Format = format;
        arguments.Pool = D3DDDIPOOL_SYSTEMMEM;
        arguments.pSurfList = &surface;
        arguments.SurfCount = 1;
        EXPECT_EQ(device->Call(&Funcs::pfnCreateResource, &arguments), S_OK);
        return arguments.hResource;
    };
    // A pitch of 0 stands for rows without a gap: 2 rows of 3 bytes are 6. A pitch of 2 cannot
    // hold a row of 3, so the blits have to be refused, which an empty expectation means.
    const struct {
        D3DDDIFORMAT format;
        UINT width, pitch, size;
        Bytes expected;
    } cases[] = {
        {D3DDDIFMT_A8, 3, 0, 6, Bytes(6, 0xA0)},
        {D3DDDIFMT_A8, 3, 2, 4, {}},
        {FourCc("NV12"), 3, 3, 9, {1, 1, 1, 1, 1, 1, 2, 3, 0}},
        {FourCc("YV12"), 3, 3, 8, {1, 1, 1, 1, 1, 1, 3, 2}},
        {FourCc("YV12"), 1, 1, 2, {1, 1}},
    };
    for (const auto& [format, width, pitch, size, expected] : cases) {
        Bytes memory(size);
        const HANDLE system = over(memory, format, width, pitch);
        sim::SResource* video = device->CreateResource({format, width, 2});
        // The colour's lower bytes become luma 1, U 2 and V 3. NV12 stores U before V, and of a
        // chroma row of 3 bytes the last stays 0, as no second pair fits. YV12 puts V first, in
        // rows of 3 / 2 = 1 byte; at a pitch of 1 that is 0 and no chroma is written.
        EXPECT_EQ(Fill(video, Whole(video), 0xA0010203), S_OK);
        const D3DDDIARG_BLT down = {video->handle, 0, Whole(video), system, 0, Whole(video), 0, {}};
        const D3DDDIARG_BLT up = {system, 0, Whole(video), video->handle, 0, Whole(video), 0, {}};
        for (const D3DDDIARG_BLT& blt : {down, up})
            EXPECT_EQ(device->Call(&Funcs::pfnBlt, &blt) == S_OK, !expected.empty())
                << NameOf(format);
        EXPECT_EQ(memory, expected.empty() ? Bytes(size) : expected);
        device->Call(&Funcs::pfnDestroyResource, system);
    }
}

TEST_P(Transfers, AVertexBufferInAFormatOfTexelsHoldsTheRowsOfASurface) {
    sim::SResource* buffer =
        device->CreateResource({D3DDDIFMT_A8R8G8B8, 48, 1, 1, 1, Usage::VertexBuffer});
    sim::SResource* surface = TargetWith(4, std::vector<D3DCOLOR>(12));
    for (const D3DCOLOR first : {10, 30}) {
        auto* texels =
            reinterpret_cast<D3DCOLOR*>(device->Lock(buffer, 0, LockFlags::Discard).bytes);
        std::iota(texels, texels + 12, first);
        device->Unlock(buffer);
        // The 48 bytes hold 12 texels, which count as rows of 4 like those of the surface: column
        // 1 of row 1 is texel 1 * 4 + 1 = 5, and one row further down it is texel 9.
        EXPECT_EQ(Blt(buffer, {1, 1, 3, 3}, surface, {2, 0, 4, 2}), S_OK);
        EXPECT_THAT(PixelsOf(surface), testing::ElementsAre(0, 0, first + 5, first + 6, 0, 0,
                                           first + 9, first + 10, 0, 0, 0, 0));
    }
    EXPECT_EQ(Blt(buffer, {3, 0, 2, 1}, surface, {0, 0, 2, 1}), E_INVALIDARG);
    // From INT32_MIN to 2 the width overflows a signed 32-bit number, and the call still has to
    // succeed; with an empty source nothing is copied.
    EXPECT_EQ(Blt(buffer, {0, 0, 0, 1}, surface, {INT32_MIN, 0, 2, 1}), S_OK);
    EXPECT_EQ(Blt(buffer, {0, 0, 1, 1}, target, {0, 0, 1, 1}), E_INVALIDARG);
}

TEST_P(Transfers, AnUnusedByteArrivesAsAlphaUnlessTheBlitAsksForMoreThanACopy) {
    using Flags = D3DDDI_BLTFLAGS;
    sim::SResource* system = InSystemMemory({D3DDDIFMT_X8R8G8B8, 1, 1});
    device->Write(system, std::array{0x10203040});
    // A plain copy brings the unused 0x10 along as alpha. With Point alone the byte counts as
    // opaque, 0xFF, and with Rotate beside it the bytes arrive unchanged again.
    const std::pair<UINT, D3DCOLOR> cases[] = {
        {0, 0x10203040}, {Flags::Point, 0xFF203040}, {Flags::Point | Flags::Rotate, 0x10203040}};
    for (const auto& [flags, expected] : cases) {
        EXPECT_EQ(Blt(system, Whole(system), target, Whole(system), flags), S_OK);
        EXPECT_EQ(Pixel(0, 0), expected) << flags;
    }
}

TEST_P(Transfers, WhatMustBeStretchedOrConvertedGoesThroughACopyOfTheRightLevel) {
    sim::SResource* system = InSystemMemory({D3DDDIFMT_R5G6B5, 2, 2, 1, 2, Usage::Texture});
    // Only the level of 1x1 is red, so a blit that took level 0 would show another colour.
    device->Write(system, std::array<uint16_t, 1>{0xF800}, 1);
    EXPECT_EQ(BltSubresource(system, 1, target, 0), S_OK);
    EXPECT_THAT(Pixels().pixels, testing::Each(0xFFFF0000));

    device->Clear(D3DCLEAR_TARGET, 0xFF00FF00);
    EXPECT_EQ(BltSubresource(target, 0, system, 1), S_OK);
    EXPECT_THAT(PixelsOf(system, 1), testing::ElementsAre(0x07E0));
    EXPECT_THAT(PixelsOf(system, 0), testing::Each(0));
}

TEST_P(Transfers, ATextureBlitSkipsLargerLevelsAndHalvesItsRectangle) {
    sim::SResource* source = InSystemMemory({D3DDDIFMT_L8, 32, 32, 1, 0, Usage::Texture});
    sim::SResource* destination = device->CreateTexture(8, 8, 3, D3DDDIFMT_L8);
    const auto from = FillWithNoise(source);
    auto expected = FillWithNoise(destination);
    EXPECT_EQ(TexBlt(source, {12, 4, 20, 9}, destination, {12, 4}), S_OK);
    // The source skips 32x32 and 16x16, as 8x8 is its third level. There 12 to 20 becomes 3 to 5
    // and 4 to 9 becomes 1 to 3, with far edges rounded up. The destination point counts in the
    // source's first level too, so 12,4 becomes 3,1.
    Copy(from[2], 8, {3, 1}, expected[0], 8, {3, 1}, {2, 2});
    Copy(from[3], 4, {1, 0}, expected[1], 4, {1, 0}, {2, 2});
    Copy(from[4], 2, {0, 0}, expected[2], 2, {0, 0}, {2, 1});

    // What reaches over an edge of the first level stays away from all.
    EXPECT_EQ(TexBlt(source, {24, -4, 40, 8}, destination, {0, 0}), S_OK);
    // Clipping comes before halving: columns 32 to 40 and rows -4 to 0 drop out, which moves the
    // destination from row 0 to row 4. Row 4 is row 1 at a quarter of the size and row 0 at an
    // eighth.
    Copy(from[2], 8, {6, 0}, expected[0], 8, {0, 1}, {2, 2});
    Copy(from[3], 4, {3, 0}, expected[1], 4, {0, 0}, {1, 1});
    Copy(from[4], 2, {1, 0}, expected[2], 2, {0, 0}, {1, 1});
    // The 8 columns left would land at -8 to 0, so nothing is written and the call still succeeds.
    EXPECT_EQ(TexBlt(source, {24, -4, 40, 8}, destination, {-8, 0}), S_OK);
    EXPECT_EQ(TexBlt(source, {9, 0, 8, 8}, destination, {0, 0}), E_INVALIDARG);
    EXPECT_EQ(Contents(destination), expected);
    // No level of 32x32 is 7x7, so the chains have nothing in common to copy.
    EXPECT_EQ(
        TexBlt(source, {0, 0, 8, 8}, device->CreateTexture(7, 7, 1, D3DDDIFMT_L8), {}), E_FAIL);
    sim::SResource* cube = device->CreateCubeTexture(4);
    EXPECT_EQ(TexBlt(InSystemMemory(cube->description), {0, 0, 4, 4}, cube, {}, 6), E_FAIL);
}

TEST_P(Transfers, ATextureBlitCopiesAllThatItsRectangleTouchesInEachLevel) {
    constexpr LONG kWidth = 128, kHeight = 64;
    constexpr RECT kFrom = {30, 20, 93, 52};
    constexpr POINT kTo = {10, 10};
    sim::SResource* destination = device->CreateTexture(kWidth, kHeight, 0, D3DDDIFMT_L8);
    sim::SResource* source = InSystemMemory(destination->description);
    const auto from = FillWithNoise(source);
    auto expected = FillWithNoise(destination);
    EXPECT_EQ(TexBlt(source, kFrom, destination, kTo), S_OK);
    for (int level = 0; level < 5; ++level) {
        // Near edges round down and far ones up, so that a texel touched in part is copied whole.
        // At level 3, 30 to 93 becomes 3 to (93 + 7) >> 3 = 12, which is 9 texels.
        const auto end = [&](LONG edge) { return (edge + (1 << level) - 1) >> level; };
        Copy(from[level], kWidth >> level, {kFrom.left >> level, kFrom.top >> level},
            expected[level], kWidth >> level, {kTo.x >> level, kTo.y >> level},
            {end(kFrom.right) - (kFrom.left >> level), end(kFrom.bottom) - (kFrom.top >> level)});
        EXPECT_EQ(device->ReadBytes(destination, level), expected[level]) << level;
    }
}

TEST_P(Transfers, AVolumeBlitMovesItsBox) {
    sim::SResource* volume = device->CreateVolumeTexture(4, 4, 4, 1, D3DDDIFMT_L8);
    sim::SResource* source = InSystemMemory(volume->description);
    const Bytes from = FillWithNoise(source)[0];
    Bytes expected = FillWithNoise(volume)[0];
    D3DDDIARG_VOLUMEBLT blt = {volume->handle, source->handle, 1, 0, 2, {0, 1, 2, 3, 0, 2}};
    EXPECT_EQ(device->Call(&Funcs::pfnVolBlt, &blt), S_OK);
    // The slices of 4 rows lie one behind the other, so row 1 of slice 1 is row 5 of the bytes,
    // and destination slices 2 and 3 begin at rows 8 and 12.
    Copy(from, 4, {0, 1}, expected, 4, {1, 8}, {2, 2});
    Copy(from, 4, {0, 5}, expected, 4, {1, 12}, {2, 2});

    // The second slice has no place.
    blt.DstZ = 3;
    EXPECT_EQ(device->Call(&Funcs::pfnVolBlt, &blt), S_OK);
    Copy(from, 4, {0, 1}, expected, 4, {1, 12}, {2, 2});
    blt.SrcBox.Right = 0, blt.SrcBox.Left = 2;
    EXPECT_EQ(device->Call(&Funcs::pfnVolBlt, &blt), E_INVALIDARG);
    // The box is still inside out, but a source in video memory is refused with another answer,
    // which goes before that for the box.
    blt.hSrcResource = volume->handle;
    EXPECT_EQ(device->Call(&Funcs::pfnVolBlt, &blt), E_FAIL);
    EXPECT_EQ(device->ReadBytes(volume), expected);
}

TEST_P(Transfers, ABufferBlitCopiesItsRangeAtAnyAlignment) {
    constexpr UINT kSize = 300000;
    const Bytes from = Noise(kSize);
    Bytes expected = Noise(kSize);
    sim::SResource* source = device->CreateVertexBuffer(from, 0, D3DDDIPOOL_SYSTEMMEM);
    sim::SResource* destination = device->CreateVertexBuffer(expected);
    const auto copy = [&](UINT to, D3DDDIRANGE range) {
        const D3DDDIARG_BUFFERBLT blt = {destination->handle, source->handle, to, range};
        return device->Call(&Funcs::pfnBufBlt, &blt);
    };
    // Destination, offset and size: an odd source on an even place, both at multiples of 16, both
    // odd, the last byte, and nothing at all.
    const std::pair<UINT, D3DDDIRANGE> ranges[] = {
        {16, {5, 270003}}, {32, {16, 100}}, {201, {7, 9001}}, {kSize - 1, {0, 1}}, {4, {0, 0}}};
    for (const auto& [to, range] : ranges) {
        EXPECT_EQ(copy(to, range), S_OK);
        std::copy_n(&from[range.Offset], range.Size, &expected[to]);
    }
    EXPECT_EQ(copy(kSize - 1, {0, 2}), E_INVALIDARG);
    // In 32 bits the end wraps to 1, which a comparison of the end with the size alone would let
    // through.
    EXPECT_EQ(copy(0, {~0u, 2}), E_INVALIDARG);
    EXPECT_TRUE(device->ReadBytes(destination) == expected);
}

TEST_P(Transfers, LockableDepthIsConvertedBothWays) {
    const auto lockable = [&](D3DDDIFORMAT format) { return InSystemMemory({format, 2, 1}); };
    sim::SResource* depth = device->CreateDepthStencil(2, 1);
    sim::SResource* words = lockable(D3DDDIFMT_D16_LOCKABLE);
    sim::SResource* floats = lockable(D3DDDIFMT_D32F_LOCKABLE);
    sim::SResource* stencil = lockable(D3DDDIFMT_S8_LOCKABLE);
    device->Write(words, std::array<uint16_t, 2>{0x1234, 0xFFFF});
    device->Write(stencil, Bytes{7, 9});
    // The stencil goes first, and the depth blit that follows has to keep it.
    device->Blt(stencil, depth);
    device->Blt(words, depth);
    // The 16 bits are spread over 24 by repeating the upper ones: 0x1234 becomes 0x123412 and
    // 0xFFFF becomes 0xFFFFFF.
    EXPECT_THAT(PixelsOf(depth), testing::ElementsAre(0x07123412, 0x09FFFFFF));

    device->Write(floats, std::array{0.5f, 2.0f});
    device->Blt(floats, depth);
    device->Blt(depth, words);
    // Half of 65535 is 32767.5, which rounds to 0x8000. The 2.0 was held to 1, the largest depth.
    EXPECT_THAT(PixelsOf(words), testing::ElementsAre(0x8000, 0xFFFF));
    EXPECT_EQ(Blt(stencil, Whole(stencil), device->CreateDepthStencil(2, 1, D3DDDIFMT_D16),
                  Whole(stencil)),
        E_NOTIMPL);
}

} // namespace
