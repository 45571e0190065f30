// What of the bound surfaces a draw reaches when they differ in size, samples or format.
#include "state_test.h"

namespace {

constexpr D3DCOLOR kBefore = 0xFF102030, kDrawn = 0xFF60C020;

class Targets : public StateTest {
protected:
    sim::SResource* MakeTarget(UINT side, UINT samples = 0) {
        sim::SResource* surface =
            device->CreateRenderTarget(side, side, D3DDDIFMT_A8R8G8B8, samples);
        device->SetDepthStencil(nullptr);
        device->SetRenderTarget(0, surface);
        device->Clear(D3DCLEAR_TARGET, kBefore);
        return surface;
    }
    // A colour for each pixel of the surface that is not as before.
    UINT CountDrawn(sim::SResource* surface) {
        return std::ranges::count(device->ReadPixels(surface).pixels, kDrawn);
    }
    void DrawIntoTwo(UINT side = kSide) {
        UsePixelShader(R"(ps_2_0
            dcl v0
            mov oC0, v0
            mov oC1, v0)");
        DrawQuad(kDrawn, 0.5f, {0, 0, LONG(side), LONG(side)});
    }
};
ON_EACH_GENERATION(Targets);

TEST_P(Targets, WithOtherSamplesThanTheFirstIsAsGoodAsNotBound) {
    for (const UINT samples : {0u, 2u, 4u, 8u}) {
        for (const UINT others : {0u, 2u, 4u, 8u}) {
            if (GetParam() == sim::kGeneration6 && std::max(samples, others) > 4)
                continue;
            SCOPED_TRACE(testing::Message() << others << " beside " << samples);
            const UINT drawnOther = samples == others ? kSide * kSide : 0;
            sim::SResource* first = MakeTarget(kSide, samples);
            sim::SResource* second = MakeTarget(kSide, others);
            sim::SResource* depth =
                device->CreateDepthStencil(kSide, kSide, D3DDDIFMT_S8D24, others);
            device->SetRenderTarget(0, first);
            device->SetRenderTarget(1, second);
            device->SetDepthStencil(depth);
            device->Clear(D3DCLEAR_ZBUFFER, 0, 0.25f);
            DrawIntoTwo();
            // In front of everything, where there is a depth buffer.
            EXPECT_EQ(CountDrawn(first), samples == others ? 0 : kSide * kSide);
            EXPECT_EQ(CountDrawn(second), 0u);

            // What fits changes with the first target, also when that keeps nothing.
            device->SetDepthStencil(nullptr);
            DrawIntoTwo();
            EXPECT_EQ(CountDrawn(second), drawnOther);
            device->SetRenderTarget(
                0, device->CreateRenderTarget(kSide, kSide, D3DDDIFORMAT(FourCc("NULL"))));
            DrawIntoTwo();
            EXPECT_EQ(CountDrawn(second), kSide * kSide);
            device->SetRenderTarget(1, nullptr);
        }
    }
}

TEST_P(Targets, ASmallerOneLimitsOthersOnlyWhileItIsBound) {
    sim::SResource* large = MakeTarget(kSide);
    sim::SResource* small = MakeTarget(kSide / 2);
    device->SetRenderTarget(0, large);
    device->SetRenderTarget(1, small);
    DrawIntoTwo();
    EXPECT_EQ(CountDrawn(small), kSide * kSide / 4);
    // Generation 6 draws no pixel that one of the targets lacks.
    const UINT drawn = GetParam() == sim::kGeneration6 ? kSide * kSide / 4 : kSide * kSide;
    EXPECT_EQ(CountDrawn(large), drawn);
    device->SetRenderTarget(1, nullptr);
    device->Clear(D3DCLEAR_TARGET, kBefore);
    DrawIntoTwo();
    EXPECT_EQ(CountDrawn(large), kSide * kSide);

    device->Clear(D3DCLEAR_TARGET, kBefore);
    device->SetRenderTarget(1, small);
    device->Destroy(small);
    DrawIntoTwo();
    EXPECT_EQ(CountDrawn(large), kSide * kSide);
}

TEST_P(Targets, DepthsOutsideTheWrittenTargetStay) {
    constexpr UINT kWidth = 64, kHeight = 48;
    const auto fill = [&](D3DCOLOR colour, float z) {
        device->SetViewport(0, 6, kWidth, kHeight - 6);
        DrawQuad(colour, z, {0, 0, kWidth, kHeight});
    };
    sim::SResource* whole = device->CreateRenderTarget(kWidth, kHeight);
    sim::SResource* depth = device->CreateDepthStencil(kWidth, kHeight);
    for (const auto& [keepsPixels, colours] : {std::pair{true, 0xF}, {true, 0}, {false, 0xF}}) {
        SCOPED_TRACE(testing::Message() << keepsPixels << ", " << colours);
        device->SetRenderTarget(0, whole);
        device->SetDepthStencil(depth);
        device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, kBefore);
        device->SetRenderTarget(0,
            device->CreateRenderTarget(40, 30, keepsPixels ? D3DDDIFMT_A8R8G8B8 : FourCc("NULL")));
        Set({{D3DRS_COLORWRITEENABLE, UINT(colours)}});
        fill(0, 0.5f);
        Set({{D3DRS_COLORWRITEENABLE, 0xF}});
        device->SetRenderTarget(0, whole);
        fill(kDrawn, 1);
        const sim::SImage image = device->ReadPixels(whole);
        EXPECT_EQ(image.At(39, 29), kBefore);
        // One that keeps no pixels has no size either, nor has one that isn't written.
        const bool isLimited = keepsPixels && colours;
        for (const auto& [x, y] : {std::pair{44, 9}, {60, 9}, {9, 30}, {60, 47}})
            EXPECT_EQ(image.At(x, y), isLimited ? kDrawn : kBefore) << x << ", " << y;
    }
}

TEST_P(Targets, EncodeColoursOnlyInTheFormatsThatAreOfferedForIt) {
    constexpr D3DCOLOR kLinear = 0xFF402060, kEncoded = 0xFF8963A5;
    const std::pair<D3DDDIFORMAT, D3DCOLOR> kFormats[] = {{D3DDDIFMT_A8R8G8B8, kEncoded},
        {D3DDDIFMT_A2R10G10B10, kEncoded}, {D3DDDIFMT_A2B10G10R10, kLinear}};
    for (const auto& [format, expected] : kFormats) {
        sim::SResource* texture =
            device->CreateTexture(kSide, kSide, 1, format, D3DDDI_RESOURCEFLAGS::RenderTarget);
        device->SetRenderTarget(0, texture);
        Set({{D3DRS_SRGBWRITEENABLE, TRUE}});
        DrawQuad(kLinear);
        Set({{D3DRS_SRGBWRITEENABLE, FALSE}});
        device->SetRenderTarget(0, target);
        device->SetTexture(0, texture);
        DrawQuad();
        EXPECT_THAT(Pixel(5, 5), IsColour(expected)) << format;
        device->SetTexture(0, nullptr);
    }
}

} // namespace
