// Binding textures, and the states of their samplers.
#include "support/driver/driver_test.h"

namespace {

constexpr D3DCOLOR kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kBlue = 0xFF0000FF, kWhite = 0xFFFFFFFF;

class Textures : public DeviceTest {
protected:
    // Each level in one colour.
    sim::SResource* Levels(std::vector<D3DCOLOR> colours) {
        const UINT side = 1 << (colours.size() - 1);
        sim::SResource* texture = device->CreateTexture(side, side, colours.size());
        for (UINT level = 0; level < colours.size(); ++level)
            device->Write(texture, std::vector(side * side >> 2 * level, colours[level]), level);
        return texture;
    }
    sim::SResource* RedAndGreen() {
        sim::SResource* texture = device->CreateTexture(2, 1);
        device->Write(texture, std::array{kRed, kGreen});
        return texture;
    }
    void Set(UINT state, UINT value) { device->SetTextureStageState(0, state, value); }
    D3DCOLOR Draw() {
        DrawQuad();
        return Pixel(5, 5);
    }
    // Everywhere at the same coordinate.
    D3DCOLOR SampleAt(float u) {
        SetVertexFormat();
        device->DrawPrimitiveUP(
            D3DPT_POINTLIST, 1, std::array{SVertex{5, 5, 0.5f, 1, kWhite, 0, u, 0.5f}});
        return Pixel(5, 5);
    }
    void SampleWithShader(UINT sampler) {
        const std::string s = "s" + std::to_string(sampler);
        UsePixelShader(
            "ps_2_0\n dcl t0\n dcl_2d " + s + "\n texld r0, t0, " + s + "\n mov oC0, r0");
    }
};
ON_EACH_GENERATION(Textures);

TEST_P(Textures, AreBoundWhenAShaderComesToReadThem) {
    sim::SResource* green = Levels({kGreen});
    device->SetTexture(0, Levels({kRed}));
    device->SetTexture(15, green);
    EXPECT_EQ(Draw(), kRed);
    SampleWithShader(15);
    EXPECT_EQ(Draw(), kGreen);
    device->SetTexture(0, Levels({kBlue}));
    device->Destroy(green);
    EXPECT_EQ(Draw(), 0xFF000000) << "no texture is opaque black";
    device->SetTextureStageState(15, D3DTSS_ADDRESS, D3DTADDRESS_BORDER);
    EXPECT_EQ(SampleAt(2), 0xFF000000) << "and has no border";
    device->SetPixelShader(nullptr);
    EXPECT_EQ(Draw(), kBlue);
}

TEST_P(Textures, AreSampledByVertexShaders) {
    UseVertexShader(R"(vs_3_0
        dcl_position v0
        dcl_position o0
        dcl_color o1
        dcl_2d s1
        def c0, 0.75, 0.5, 0, 0
        mov o0, v0
        texldl r0, c0, s1
        mov o1, r0)");
    UsePixelShader("ps_3_0\n dcl_color v0\n mov oC0, v0");
    device->SetTexture(1, Levels({kBlue}));
    device->SetTexture(D3DVERTEXTEXTURESAMPLER0 + 1, RedAndGreen());
    DrawClipSpaceQuad();
    EXPECT_EQ(Pixel(5, 5), kGreen);
}

TEST_P(Textures, AreAddressedAndFilteredAsTheirStatesSay) {
    device->SetTexture(0, RedAndGreen());
    Set(D3DTSS_BORDERCOLOR, 0xFF102030);
    for (const auto& [mode, expected] :
        {std::pair<UINT, D3DCOLOR>{D3DTADDRESS_WRAP, kRed}, {D3DTADDRESS_MIRROR, kGreen},
            {D3DTADDRESS_BORDER, 0xFF102030}, {0, kRed}, {D3DTADDRESS_CLAMP, kGreen}}) {
        Set(D3DTSS_ADDRESS, mode);
        EXPECT_EQ(SampleAt(1.25f), expected) << mode;
    }
    Set(D3DTSS_MAGFILTER, D3DDDITEXF_LINEAR);
    EXPECT_THAT(SampleAt(0.375f), IsColour(0xFFBF4000));
    Set(D3DTSS_MAGFILTER, D3DDDITEXF_GAUSSIANQUAD);
    EXPECT_EQ(SampleAt(0.375f), kRed);
}

TEST_P(Textures, UseTheLevelsThatTheyHave) {
    device->SetTexture(0, Levels({kRed, kGreen, kBlue}));
    Set(D3DTSS_MAXMIPLEVEL, 1);
    EXPECT_EQ(Draw(), kRed) << "without a filter between levels there is one";
    Set(D3DTSS_MIPFILTER, D3DDDITEXF_POINT);
    EXPECT_EQ(Draw(), kGreen);
    Set(D3DTSS_MAXMIPLEVEL, 9);
    EXPECT_EQ(Draw(), kBlue);
    device->SetTexture(0, Levels({kRed, kGreen}));
    EXPECT_EQ(Draw(), kGreen);

    // Two texels on sixteen pixels are level -3.
    Set(D3DTSS_MAXMIPLEVEL, 0);
    Set(D3DTSS_MIPMAPLODBIAS, std::bit_cast<UINT>(4.0f));
    Set(D3DTSS_MIPMAPLODBIAS, FourCc("GET1"));
    EXPECT_EQ(Draw(), kGreen);
}

TEST_P(Textures, OutliveTheCacheOfSamplers) {
    device->SetTexture(0, RedAndGreen());
    Set(D3DTSS_ADDRESSU, D3DTADDRESS_BORDER);
    kernel.execution = sim::EExecution::Lagging;
    SetVertexFormat();
    constexpr UINT kCount = 4 * kSide * kSide;
    for (UINT i = 0; i < 2 * kCount; ++i) {
        Set(D3DTSS_BORDERCOLOR, i % kCount);
        device->DrawPrimitiveUP(D3DPT_POINTLIST, 1,
            std::array{SVertex{float(i % kSide), float(i / kSide % kSide), 0, 1, kWhite, 0, 2, 0}});
    }
    const sim::SImage image = Pixels();
    for (UINT i = 0; i < kSide * kSide; ++i)
        ASSERT_EQ(image.At(i % kSide, i / kSide), 3 * kSide * kSide + i);
}

TEST_P(Textures, ShowWhatWasRenderedWhileTheyStayedBound) {
    sim::SResource* texture = device->CreateTexture(
        kSide, kSide, 1, D3DDDIFMT_A8R8G8B8, D3DDDI_RESOURCEFLAGS::RenderTarget);
    device->SetTexture(0, texture);
    SampleWithShader(0);
    for (const D3DCOLOR colour : {kRed, kWhite, 0xFF123456}) {
        device->SetRenderTarget(0, texture);
        device->Clear(D3DCLEAR_TARGET, colour);
        device->SetRenderTarget(0, target);
        EXPECT_EQ(Draw(), colour);
    }
}

TEST_P(Textures, OfDepthAreComparedAndOthersAreNot) {
    sim::SResource* shadowMap =
        device->CreateTexture(kSide, kSide, 1, D3DDDIFMT_X8D24, D3DDDI_RESOURCEFLAGS::ZBuffer);
    device->SetDepthStencil(shadowMap);
    device->Clear(D3DCLEAR_ZBUFFER, 0, 0.75f);
    DrawQuad(0, 0.25f, {0, 0, 8, 16});
    device->SetDepthStencil(nullptr);

    UsePixelShader(R"(ps_2_0
        def c0, 0, 0, 0.5, 1
        dcl t0
        dcl_2d s0
        mov r0, c0
        mov r0.xy, t0
        texld r0, r0, s0
        mov oC0, r0.x)");
    device->SetTexture(0, shadowMap);
    EXPECT_EQ(Draw(), 0u);
    EXPECT_EQ(Pixel(12, 5), kWhite);
    device->SetTexture(0, Levels({0x00400000}));
    EXPECT_EQ(Draw(), 0x40404040u);
}

TEST_P(Textures, TakeTheDepthBufferOnRequest) {
    DrawQuad(0, 0.25f, {0, 0, 8, 16});
    device->SetTexture(
        0, device->CreateTexture(kSide, kSide, 1, FourCc("INTZ"), D3DDDI_RESOURCEFLAGS::ZBuffer));
    // Whatever else is bound.
    device->SetRenderTarget(0, device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_A8R8G8B8, 4));
    device->SetRenderState(D3DRS_POINTSIZE, 0x7FA05000);
    device->SetRenderTarget(0, target);
    device->SetRenderState(D3DRS_ZENABLE, FALSE);
    SampleWithShader(0);
    EXPECT_THAT(Draw() & 0xFF0000, IsColour(0x400000));
    EXPECT_EQ(Pixel(12, 5) & 0xFF0000, 0xFF0000u);
}

TEST_P(Textures, AreReadAsSrgbOnRequest) {
    device->SetTexture(0, Levels({0xFF808080}));
    Set(D3DTSS_SRGBTEXTURE, TRUE);
    EXPECT_THAT(Draw(), IsColour(0xFF373737));
    Set(D3DTSS_SRGBTEXTURE, FALSE);
    EXPECT_EQ(Draw(), 0xFF808080);
}

TEST_P(Textures, WithFourBitsOfLuminanceGoThroughTheGreyPalette) {
    sim::SResource* texture = device->CreateTexture(2, 1, 1, D3DDDIFMT_A4L4);
    device->Write(texture, std::array<BYTE, 2>{0xF1, 0x8C});
    device->SetTexture(0, texture);
    EXPECT_EQ(Draw(), 0xFF111111);
    // It is not loaded again for the next batch, nor after a blit.
    device->Blt(Levels({kRed}), device->CreateRenderTarget(2, 2));
    EXPECT_EQ(SampleAt(0.75f), 0x88CCCCCC);
}

TEST_P(Textures, GiveFourTexelsAtOnceOnRequest) {
    sim::SResource* texture = device->CreateTexture(2, 2, 1, D3DDDIFMT_R32F);
    device->Write(texture, std::array{0.2f, 0.4f, 0.6f, 0.8f});
    device->SetTexture(0, texture);
    SampleWithShader(0);
    const auto channels = [&] { return std::bit_cast<std::array<BYTE, 4>>(SampleAt(0.5f)); };
    Set(D3DTSS_MIPMAPLODBIAS, FourCc("GET4"));
    EXPECT_THAT(channels(), testing::UnorderedElementsAre(51, 102, 153, 204));
    Set(D3DTSS_MIPMAPLODBIAS, FourCc("GET1"));
    EXPECT_EQ(channels()[2], 204);
}

TEST_P(Textures, LeaveOutTheirKeyColourOnAnyStage) {
    Set(D3DTSS_COLOROP, D3DTOP_SELECTARG2);
    device->SetTextureStageState(1, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    device->SetTextureStageState(1, D3DTSS_TEXCOORDINDEX, 0);
    device->SetTexture(1, RedAndGreen());
    device->SetTextureStageState(1, D3DTSS_TEXTURECOLORKEYVAL, kRed);
    device->SetRenderState(D3DRS_COLORKEYENABLE, TRUE);
    EXPECT_EQ(Draw(), 0u);
    EXPECT_EQ(Pixel(12, 5), kGreen);
    // A blit that begins the batch knows nothing of the key.
    device->Blt(Levels({kRed}), device->CreateRenderTarget(2, 2));
    EXPECT_EQ(Draw(), 0u);
    device->SetTextureStageState(1, D3DTSS_DISABLETEXTURECOLORKEY, FALSE);
    EXPECT_EQ(Draw(), 0u);
    device->SetTextureStageState(1, D3DTSS_DISABLETEXTURECOLORKEY, TRUE);
    EXPECT_EQ(Draw(), kRed);
    device->SetTextureStageState(1, D3DTSS_DISABLETEXTURECOLORKEY, FALSE);
    EXPECT_EQ(Draw(), kRed);
}

TEST_P(Textures, WrapAroundTheShorterWay) {
    device->SetTexture(0, RedAndGreen());
    const auto draw = [&] {
        SetVertexFormat();
        device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1,
            std::array<SVertex, 3>{{{0, 0, 0, 1, kWhite, 0, 0.05f, 0},
                {16, 0, 0, 1, kWhite, 0, 0.65f, 0}, {0, 16, 0, 1, kWhite, 0, 0.05f, 0}}});
        return Pixel(6, 1);
    };
    EXPECT_EQ(draw(), kRed);
    device->SetRenderState(D3DRS_WRAP0, D3DWRAP_U);
    EXPECT_EQ(draw(), kGreen);
    Set(D3DTSS_ADDRESSU, D3DTADDRESS_CLAMP);
    EXPECT_EQ(draw(), kRed);

    // The second stage reads the first set too.
    Set(D3DTSS_COLOROP, D3DTOP_SELECTARG2);
    device->SetTexture(1, RedAndGreen());
    device->SetTextureStageState(1, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    device->SetTextureStageState(1, D3DTSS_TEXCOORDINDEX, 0);
    EXPECT_EQ(draw(), kGreen);

    device->SetRenderState(D3DRS_WRAP0, 0);
    UsePixelShader("ps_2_0\n dcl t0\n mov oC0, t0.x");
    EXPECT_THAT(draw(), IsColour(0x46464646)) << "no stage is left to say that it has ended";
}

TEST_P(Textures, FollowTheRenderStatesOfTheOldestInterfaces) {
    device->SetTexture(0, Levels({0x80FF8000, kBlue}));
    const auto blend = [&](UINT mode) {
        device->SetRenderState(D3DRS_TEXTUREMAPBLEND, mode);
        DrawQuad(0x40808080);
        return Pixel(5, 5);
    };
    device->SetRenderState(D3DRS_TEXTUREMIN, D3DFILTER_NEAREST);
    Set(D3DTSS_MAXMIPLEVEL, 1);
    EXPECT_THAT(blend(D3DTBLEND_DECAL), IsColour(0x80FF8000));
    EXPECT_THAT(blend(D3DTBLEND_MODULATE), IsColour(0x80804000));
    EXPECT_THAT(blend(D3DTBLEND_MODULATEALPHA), IsColour(0x20804000));
    EXPECT_THAT(blend(D3DTBLEND_DECALALPHA), IsColour(0x40C08040));
    EXPECT_THAT(blend(D3DTBLEND_ADD), IsColour(0x40FFFF80));
    device->SetRenderState(D3DRS_TEXTUREMIN, D3DFILTER_MIPNEAREST);
    EXPECT_THAT(blend(D3DTBLEND_COPY), IsColour(kBlue));
}

} // namespace
