/*
 * Checks clears on the simulated GPU in two ways: by the pixels they leave, and by whether they
 * cost a draw at all. For the second, the fixture flushes, runs the work, flushes again and
 * compares the kernel's count of draws. The tests rely on the driver remembering what a target
 * holds, so a clear to the same contents may be dropped, but never after something has changed
 * them.
 */
#include "support/driver/driver_test.h"

namespace {

constexpr D3DCOLOR kRed = 0x80FF4000, kGreen = 0xFF00FF00, kBlue = 0xFF0000FF;

class Clear : public DeviceTest {
protected:
    // Whether the work has made the GPU draw.
    template <class Work>
    bool ReachesTheGpu(Work work) {
        // Work that is still batched would otherwise be counted as the caller's.
        device->Flush();
        const uint64_t before = kernel.Statistics().draws;
        work();
        device->Flush();
        return kernel.Statistics().draws != before;
    }
    bool Clears(UINT flags, D3DCOLOR colour, std::vector<RECT> rectangles = {}) {
        return ReachesTheGpu([&] { device->Clear(flags, colour, 1, 0, rectangles); });
    }
};
ON_EACH_GENERATION(Clear);

TEST_P(Clear, StaysInsideViewportAndScissor) {
    device->SetViewport(2, 2, 10, 10);
    device->SetScissorRect({-5, 4, 8, 100});
    device->Clear(D3DCLEAR_TARGET, kRed);
    device->SetRenderState(D3DRS_SCISSORTESTENABLE, TRUE);
    // The viewport covers 2 to 11 both ways and the scissor cuts that to x below 8 and y from 4.
    // The first rectangle leaves x 2 to 3, y 4 to 5, and the second x 6 to 7, y 10 to 11. The
    // third has its right edge left of its left one and clears nothing.
    device->Clear(D3DCLEAR_TARGET, kGreen, 1, 0, {{-9, -9, 4, 6}, {6, 10, 99, 99}, {5, 8, 4, 9}});

    const sim::SImage pixels = Pixels();
    for (UINT y = 0; y < kSide; ++y) {
        for (UINT x = 0; x < kSide; ++x) {
            const bool isInside = x >= 2 && x < 12 && y >= 2 && y < 12;
            const bool isListed = (x < 4 && y >= 4 && y < 6) || (x >= 6 && x < 8 && y >= 10);
            ASSERT_EQ(pixels.At(x, y), !isInside ? 0 : isListed ? kGreen : kRed) << x << "," << y;
        }
    }
    EXPECT_FALSE(Clears(D3DCLEAR_TARGET, kBlue, {{12, 0, 16, 16}}));
}

TEST_P(Clear, TakesTheRectanglesAsTheyAreWithoutTheRuntimesFlag) {
    device->SetViewport(0, 0, 2, 2);
    const D3DDDIARG_CLEAR clear = {D3DCLEAR_TARGET, kRed, 0, 0};
    const RECT area = {8, 8, 1000, 1000};
    // No rectangles means no clear here, not a clear of the whole viewport.
    EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnClear, &clear, 0, nullptr), S_OK);
    EXPECT_EQ(device->Call(&D3DDDI_DEVICEFUNCS::pfnClear, &clear, 1, &area), S_OK);
    EXPECT_EQ(Pixel(0, 0), 0u);
    EXPECT_EQ(Pixel(15, 15), kRed);
}

TEST_P(Clear, ClearsEveryTargetAndDepthApartFromStencil) {
    sim::SResource* second = device->CreateRenderTarget(kSide, kSide);
    device->SetRenderTarget(2, second);
    // Stencil has eight bits, so 0x105 is stored as 5, the reference used below.
    device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, kRed, 0.75f, 0x105);
    EXPECT_EQ(device->ReadPixels(second).At(3, 3), kRed);
    device->SetRenderTarget(2, nullptr);
    device->Clear(D3DCLEAR_ZBUFFER, 0, 0.25f, 9, {{0, 0, 8, 16}});
    device->Clear(D3DCLEAR_STENCIL, 0, 0, 6, {{0, 0, 16, 8}});

    device->SetRenderState(D3DRS_STENCILENABLE, TRUE);
    device->SetRenderState(D3DRS_STENCILFUNC, D3DCMP_EQUAL);
    device->SetRenderState(D3DRS_STENCILREF, 5);
    // The quad passes only where depth is still 0.75 (x from 8) and stencil still 5 (y from 8).
    DrawQuad(kGreen);
    EXPECT_EQ(Pixel(12, 12), kGreen);
    EXPECT_EQ(Pixel(3, 12), kRed);
    EXPECT_EQ(Pixel(12, 3), kRed);
}

TEST_P(Clear, IsLeftOutOnlyWhileTheTargetHoldsIt) {
    constexpr UINT kAll = D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL;
    EXPECT_FALSE(Clears(kAll, 0));
    EXPECT_TRUE(Clears(kAll, kRed));
    EXPECT_FALSE(Clears(D3DCLEAR_TARGET, kRed));

    DrawQuad();
    EXPECT_TRUE(Clears(D3DCLEAR_TARGET, kRed));
    // Only the colour was renewed by the line before, so depth still needs a draw.
    EXPECT_TRUE(Clears(kAll, kRed));

    device->SetRenderState(D3DRS_SRGBWRITEENABLE, TRUE);
    // The same colour is stored as other bits when it is converted to sRGB.
    EXPECT_TRUE(Clears(kAll, kRed));
    device->SetRenderState(D3DRS_SRGBWRITEENABLE, FALSE);

    const std::vector<RECT> two = {{0, 0, 4, 4}, {8, 8, 9, 9}};
    EXPECT_TRUE(Clears(kAll, kBlue, two));
    EXPECT_TRUE(Clears(kAll, kBlue, two));
    EXPECT_FALSE(Clears(kAll, kBlue, {two[0]}));
}

TEST_P(Clear, RemembersADrawAcrossAChangeOfTarget) {
    DrawQuad(kGreen);
    device->SetRenderTarget(0, device->CreateRenderTarget(kSide, kSide));
    device->Clear(D3DCLEAR_TARGET, kRed);
    device->SetRenderTarget(0, target);
    // If the first target's draw were forgotten while another was bound, this clear would seem
    // needless and the green would stay.
    device->Clear(D3DCLEAR_TARGET, 0);
    EXPECT_EQ(Pixel(3, 3), 0u);
}

} // namespace
