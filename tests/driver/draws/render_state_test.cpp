// Render states that depend on each other, on what is bound, or on the order in which they come.
#include <cmath>

#include "support/driver/driver_test.h"

namespace {

constexpr D3DCOLOR kRed = 0xFFFF0000, kGreen = 0xFF00FF00, kWhite = 0xFFFFFFFF;

class RenderState : public DeviceTest {
protected:
    void Set(std::initializer_list<D3DDDIARG_RENDERSTATE> states) {
        for (const auto [state, value] : states)
            device->SetRenderState(state, value);
    }
    // Clears the colour but not the depth, so depths written by one call still count in the next.
    // Several tests depend on that.
    D3DCOLOR DrawOver(D3DCOLOR background, D3DCOLOR colour, float z = 0.5f) {
        device->Clear(D3DCLEAR_TARGET, background);
        DrawQuad(colour, z);
        return Pixel(5, 5);
    }
    // Counts exact matches and then clears the target, so that the next count starts from nothing.
    // The image is taken before the clear.
    UINT CountPixels(D3DCOLOR colour) {
        const sim::SImage image = Pixels();
        UINT count = 0;
        for (UINT i = 0; i < kSide * kSide; ++i)
            count += image.At(i % kSide, i / kSide) == colour;
        device->Clear(D3DCLEAR_TARGET, 0);
        return count;
    }
};
ON_EACH_GENERATION(RenderState);

// BOTHSRCALPHA sets both factors and overrides DESTBLEND. With a source alpha of 0x40 / 255, about
// a quarter, each colour becomes 0x80 / 4 + 0x20 * 3 / 4 = 0x38.
TEST_P(RenderState, BlendFactorsComeBackAfterWhatOverrodeThem) {
    const auto blend = [&] { return DrawOver(0x80202020, 0x40808080); };
    Set({{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_SRCBLEND, D3DBLEND_BOTHSRCALPHA},
        {D3DRS_DESTBLEND, D3DBLEND_ONE}});
    EXPECT_THAT(blend(), IsColour(0x70383838));
    // MAX ignores the factors, which must return with ADD.
    Set({{D3DRS_BLENDOP, D3DBLENDOP_MAX}});
    EXPECT_THAT(blend(), IsColour(0x80808080));
    Set({{D3DRS_BLENDOP, D3DBLENDOP_ADD}});
    EXPECT_THAT(blend(), IsColour(0x70383838));
    // Now the DESTBLEND of ONE from the start takes effect: 0x80 + 0x20 = 0xA0.
    Set({{D3DRS_SRCBLEND, D3DBLEND_ONE}});
    EXPECT_THAT(blend(), IsColour(0xC0A0A0A0));
    // Alpha takes the smaller of 0x40 and 0x80. The colours are scaled by 1, a half and 0 before
    // 0x20 is added.
    Set({{D3DRS_SEPARATEALPHABLENDENABLE, TRUE}, {D3DRS_BLENDOPALPHA, D3DBLENDOP_MIN},
        {D3DRS_SRCBLEND, D3DBLEND_BLENDFACTOR}, {D3DRS_BLENDFACTOR, 0x00FF8000}});
    EXPECT_THAT(blend(), IsColour(0x40A06020));
}

// Both targets are cleared with an alpha of 0. Where it is stored, the source counts for nothing
// and the blue background stays; where the format has none, it reads as 1 and red replaces
// everything.
TEST_P(RenderState, ATargetWithoutAlphaBlendsAsIfItWereOpaque) {
    Set({{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_SRCBLEND, D3DBLEND_DESTALPHA},
        {D3DRS_DESTBLEND, D3DBLEND_INVDESTALPHA}});
    sim::SResource* const withAlpha = target;
    device->SetRenderTarget(
        0, target = device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_X8R8G8B8));
    EXPECT_EQ(DrawOver(0x000000FF, kRed) & 0xFFFFFF, 0xFF0000u);
    device->SetRenderTarget(0, target = withAlpha);
    EXPECT_EQ(DrawOver(0x000000FF, kRed), 0x000000FFu);
}

TEST_P(RenderState, WritesTheChannelsOfItsMask) {
    Set({{D3DRS_COLORWRITEENABLE, D3DCOLORWRITEENABLE_RED | D3DCOLORWRITEENABLE_ALPHA}});
    EXPECT_EQ(DrawOver(0x01020304, 0x11121314), 0x11120304u);
    Set({{D3DRS_COLORWRITEENABLE, 0}});
    // Nothing is coloured, but the depth of 0.25 is stored, and it hides the next quad at 0.5.
    EXPECT_EQ(DrawOver(1, kRed, 0.25f), 1u);
    Set({{D3DRS_COLORWRITEENABLE, 0xF}});
    EXPECT_EQ(DrawOver(1, kRed, 0.5f), 1u) << "the depth was written all the same";
}

// Both references have to mean 0x80, which an equal alpha does not exceed. Clamping 0x8000 to 0xFF
// would reject 0x82 as well, and keeping its low byte would let 0x80 pass.
TEST_P(RenderState, TestsAlphaAgainstReferencesOf8And16Bits) {
    Set({{D3DRS_ALPHATESTENABLE, TRUE}, {D3DRS_ALPHAFUNC, D3DCMP_GREATER}});
    for (const UINT reference : {0x80, 0x8000}) {
        Set({{D3DRS_ALPHAREF, reference}});
        EXPECT_EQ(DrawOver(0, 0x80FFFFFF), 0u);
        EXPECT_EQ(DrawOver(0, 0x82FFFFFF), 0x82FFFFFFu);
    }
}

// The quad at 0.5 lies behind the cleared 0.25. Taking the depth buffer away must suspend the
// test, and bringing it back must resume it, without ZENABLE being set again.
TEST_P(RenderState, TestsDepthOnlyWithADepthBuffer) {
    device->Clear(D3DCLEAR_ZBUFFER, 0, 0.25f);
    Set({{D3DRS_ZENABLE, D3DZB_USEW}});
    EXPECT_EQ(DrawOver(0, kRed), 0u);
    device->SetDepthStencil(nullptr);
    EXPECT_EQ(DrawOver(0, kRed), kRed);
    device->SetDepthStencil(depthStencil);
    EXPECT_EQ(DrawOver(0, kRed), 0u);

    Set({{D3DRS_ZENABLE, D3DZB_FALSE}});
    // Had this quad stored its depth of 0, the one at 0.125 would be hidden below.
    EXPECT_EQ(DrawOver(0, kRed, 0), kRed);
    Set({{D3DRS_ZENABLE, D3DZB_TRUE}});
    EXPECT_EQ(DrawOver(0, kGreen, 0.125f), kGreen) << "no depth was written meanwhile";
}

// The first quad leaves 0.5 in the buffer, and writes are then off so that it stays there. A bias
// of -0.01 brings 0.505 to 0.495, which passes, but 0.515 only to 0.505.
TEST_P(RenderState, BiasesDepthBothWays) {
    DrawQuad(kRed);
    Set({{D3DRS_ZFUNC, D3DCMP_LESS}, {D3DRS_ZWRITEENABLE, FALSE}});
    EXPECT_EQ(DrawOver(0, kGreen), 0u);
    device->SetRenderStateF(D3DRS_DEPTHBIAS, -0.01f);
    EXPECT_EQ(DrawOver(0, kGreen, 0.505f), kGreen);
    EXPECT_EQ(DrawOver(0, kGreen, 0.515f), 0u);
    // The bias of 20 has to be capped: a full 20 steps would still bring a quad from 18 steps
    // behind to the front.
    Set({{D3DRS_DEPTHBIAS, 0}, {D3DRS_ZBIAS, 20}});
    EXPECT_EQ(DrawOver(0, kGreen), kGreen);
    EXPECT_EQ(DrawOver(0, kGreen, 0.5f + 18 * 0x1p-24f), 0u);
}

TEST_P(RenderState, BringsFacesForwardByStepsOfTheirDepthBuffer) {
    // D16 comes twice, so that the step is also seen to grow again after the finer format.
    constexpr std::pair<D3DDDIFORMAT, float> kSteps[] = {
        {D3DDDIFMT_D16, 0x1p-16f}, {D3DDDIFMT_S8D24, 0x1p-24f}, {D3DDDIFMT_D16, 0x1p-16f}};
    device->SetDepthStencil(nullptr);
    for (const auto& [format, step] : kSteps) {
        for (const bool isNearGreater : {false, true}) {
            SCOPED_TRACE(testing::Message() << format << (isNearGreater ? ", greater" : ", less"));
            // Forward means a smaller depth with LESS and a greater one with GREATER, so the bias
            // has to follow the comparison.
            const float towardsViewer = isNearGreater ? step : -step;
            // The bias is set before there is a depth buffer, and stays while that changes.
            Set({{D3DRS_ZBIAS, 8}, {D3DRS_ZFUNC, isNearGreater ? D3DCMP_GREATER : D3DCMP_LESS},
                {D3DRS_ZWRITEENABLE, FALSE}});
            device->SetDepthStencil(device->CreateDepthStencil(kSide, kSide, format));
            device->Clear(D3DCLEAR_ZBUFFER, 0, 0.5f);
            EXPECT_EQ(DrawOver(0, kGreen), kGreen);
            // Six steps behind, a bias of 8 puts the quad two steps in front. Ten steps behind, it
            // stays two short.
            EXPECT_EQ(DrawOver(0, kGreen, 0.5f - 6 * towardsViewer), kGreen);
            EXPECT_EQ(DrawOver(0, kGreen, 0.5f - 10 * towardsViewer), 0u);
        }
    }
}

// The second quad runs from x = 16 back to 8, which reverses its winding. The left half is thus
// incremented from 0 to 1, and the right half inverted from 0 to 0xFF.
TEST_P(RenderState, GivesCounterClockwiseFacesTheirOwnStencilOperations) {
    Set({{D3DRS_STENCILENABLE, TRUE}, {D3DRS_TWOSIDEDSTENCILMODE, TRUE},
        {D3DRS_CULLMODE, D3DCULL_NONE}, {D3DRS_STENCILPASS, D3DSTENCILOP_INCR},
        {D3DRS_CCW_STENCILPASS, D3DSTENCILOP_INVERT}});
    DrawQuad(0, 0.5f, {0, 0, 8, 16});
    DrawQuad(0, 0.5f, {16, 0, 8, 16});
    Set({{D3DRS_STENCILPASS, D3DSTENCILOP_KEEP}, {D3DRS_STENCILFUNC, D3DCMP_EQUAL},
        {D3DRS_STENCILREF, 1}});
    DrawQuad(kRed);
    // Only the low eight bits of the reference count, so this matches 0xFF.
    Set({{D3DRS_STENCILREF, 0x1FF}});
    DrawQuad(kGreen);
    EXPECT_EQ(Pixel(3, 3), kRed);
    EXPECT_EQ(Pixel(12, 3), kGreen);
}

// The first quad covers 4 columns clockwise, 64 pixels. The second goes from 16 back to 4, 12
// columns or 192 pixels, counter-clockwise.
TEST_P(RenderState, CullsByWinding) {
    for (const auto& [mode, expected] :
        {std::pair{D3DCULL_NONE, 256u}, {D3DCULL_CW, 192u}, {D3DCULL_CCW, 64u}}) {
        Set({{D3DRS_CULLMODE, mode}});
        DrawQuad(kRed, 0.5f, {0, 0, 4, 16});
        DrawQuad(kRed, 0.5f, {16, 0, 4, 16});
        EXPECT_EQ(CountPixels(kRed), expected) << mode;
    }
}

TEST_P(RenderState, DrawsInsideViewportAndScissor) {
    // Scissor and viewport are opened again before counting, because they would also confine the
    // clear in CountPixels. Each case therefore has to set them anew.
    const auto count = [&] {
        DrawQuad(kRed);
        Set({{D3DRS_SCISSORTESTENABLE, FALSE}});
        device->SetViewport(0, 0, kSide, kSide);
        return CountPixels(kRed);
    };
    device->SetScissorRect({-5, 3, 6, 100});
    device->SetViewport(2, 1, 10, 8);
    EXPECT_EQ(count(), 80u);
    device->SetViewport(2, 1, 10, 8);
    Set({{D3DRS_SCISSORTESTENABLE, TRUE}});
    // Columns 2 to 5 and rows 3 to 8 are in both rectangles: 4 * 6 pixels.
    EXPECT_EQ(count(), 24u);
    device->SetViewport(6, 0, 10, 8);
    Set({{D3DRS_SCISSORTESTENABLE, TRUE}});
    EXPECT_EQ(count(), 0u);
    device->SetViewport(0, 0, 0, 0);
    EXPECT_EQ(count(), 0u);
    // The right edge overflows to 0x10. The viewport must be empty all the same, not wrap round
    // onto the target.
    device->SetViewport(0xFFFFFFF0, 0, 0x20, 8);
    EXPECT_EQ(count(), 0u);
}

TEST_P(RenderState, ClipsAtTheFarPlaneAndTheUsersPlanes) {
    Set({{D3DRS_ZENABLE, FALSE}});
    // With W being 1, a depth of 1.5 lies beyond the far plane.
    DrawClipSpaceQuad(1.5f);
    EXPECT_EQ(CountPixels(kWhite), 0u);
    Set({{D3DRS_CLIPPING, FALSE}});
    DrawClipSpaceQuad(1.5f);
    EXPECT_EQ(CountPixels(kWhite), 256u);

    // Pixels are 1/8 apart in clip space, so the planes pass halfway between two of them. Plane 1
    // keeps columns 8 to 15 and plane 5 rows 0 to 7. They are set while clipping is off and have
    // to be kept.
    device->SetClipPlane(1, {1, 0, 0, 1.0f / 16});
    device->SetClipPlane(5, {0, 1, 0, -1.0f / 16});
    for (const auto& [planes, expected] : {std::pair{0x02u, 128u}, {0x22u, 64u}, {0x20u, 128u}}) {
        Set({{D3DRS_CLIPPING, TRUE}, {D3DRS_CLIPPLANEENABLE, planes}});
        DrawClipSpaceQuad();
        EXPECT_EQ(CountPixels(kWhite), expected) << planes;
    }
}

// The size of 8 is set once and must survive being limited to 4. Each count is the square of the
// size in force.
TEST_P(RenderState, KeepsThePointSizeBetweenItsBounds) {
    const auto count = [&] {
        SetVertexFormat();
        device->DrawPrimitiveUP(
            D3DPT_POINTLIST, 1, std::array{SVertex{7.5f, 7.5f, 0, 1, kRed, 0, 0, 0}});
        return CountPixels(kRed);
    };
    device->SetRenderStateF(D3DRS_POINTSIZE_MAX, 4);
    device->SetRenderStateF(D3DRS_POINTSIZE, 8);
    EXPECT_EQ(count(), 16u);
    device->SetRenderStateF(D3DRS_POINTSIZE_MAX, 1000);
    // This code arrives through the point size state but is no size; the 8 has to stay.
    Set({{D3DRS_POINTSIZE, FourCc("A2M0")}});
    EXPECT_EQ(count(), 64u);
    device->SetRenderStateF(D3DRS_POINTSIZE_MIN, 10);
    EXPECT_EQ(count(), 100u);
    // The maximum wins over a minimum that is greater.
    device->SetRenderStateF(D3DRS_POINTSIZE_MAX, 6);
    EXPECT_EQ(count(), 36u);
}

TEST_P(RenderState, ShowsAWidePointWhoseCentreIsOutside) {
    device->SetRenderStateF(D3DRS_POINTSIZE, 8);
    device->SetVertexFormat({{D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION}});
    const float point[][3] = {{-1.1875f, 0.0625f, 0.5f}};
    device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, point);
    EXPECT_EQ(CountPixels(kWhite), 3 * 8u);
}

TEST_P(RenderState, FogsWithWhatWasSetWhileItWasOff) {
    device->SetRenderStateF(D3DRS_FOGSTART, 0.25f);
    device->SetRenderStateF(D3DRS_FOGEND, 0.75f);
    // Chosen so that exponential fog leaves exactly a quarter of the colour at a depth of 0.375.
    // Linear fog leaves (0.75 - 0.375) / 0.5 = 0.75 there.
    device->SetRenderStateF(D3DRS_FOGDENSITY, std::log(4.0f) / 0.375f);
    Set({{D3DRS_ZENABLE, FALSE}, {D3DRS_FOGCOLOR, 0xFF0000FF},
        {D3DRS_FOGTABLEMODE, D3DFOG_LINEAR}});
    EXPECT_EQ(DrawOver(0, kRed, 0.375f), kRed);
    Set({{D3DRS_FOGENABLE, TRUE}});
    EXPECT_THAT(DrawOver(0, kRed, 0.375f), IsColour(0xFFBF0040, 2));
    Set({{D3DRS_FOGTABLEMODE, D3DFOG_EXP}});
    EXPECT_THAT(DrawOver(0, kRed, 0.375f), IsColour(0xFF4000BF, 2));

    // By W, which is 1 here.
    const D3DDDIARG_WINFO range = {0.5f, 100};
    // A W of 1 is past the fog's end of 0.75, so nothing but the fog's colour remains.
    device->Call(&D3DDDI_DEVICEFUNCS::pfnUpdateWInfo, &range);
    Set({{D3DRS_FOGTABLEMODE, D3DFOG_LINEAR}});
    EXPECT_THAT(DrawOver(0, kRed, 0.375f), IsColour(0xFF0000FF));

    // Fixed-function fog does not apply to pixel shaders of model 3, although it is still enabled.
    UsePixelShader("ps_3_0\n def c0, 0, 1, 0, 1\n mov oC0, c0");
    EXPECT_EQ(DrawOver(0, kRed), kGreen);
}

} // namespace
