#include <cfloat>

#include "state_test.h"

namespace {

constexpr D3DCOLOR kColour = 0x80F02060, kHaze = 0x0010C0E0;

class Fog : public StateTest {
protected:
    void SetUp() override {
        StateTest::SetUp();
        Set({{D3DRS_ZENABLE, FALSE}, {D3DRS_FOGENABLE, TRUE}, {D3DRS_FOGCOLOR, kHaze}});
    }
    static testing::Matcher<D3DCOLOR> IsSeenThrough(float clearness) {
        const SColour colour = SColour::Of(kColour);
        const SColour seen = Mix(std::clamp(clearness, 0.0f, 1.0f), colour, SColour::Of(kHaze));
        return IsColour(seen.WithAlpha(colour.a).Packed(), 2);
    }
};
ON_EACH_GENERATION(Fog);

TEST_P(Fog, OfPixelsFollowsEachFormulaByDepthAndByDistance) {
    for (const bool isByDistance : {false, true}) {
        const float scale = isByDistance ? 40 : 1;
        const float start = 0.25f * scale, end = 0.75f * scale, density = 1.5f / scale;
        const D3DDDIARG_WINFO range = {1, isByDistance ? 100.0f : 1.0f};
        device->Call(&D3DDDI_DEVICEFUNCS::pfnUpdateWInfo, &range);
        device->SetRenderStateF(D3DRS_FOGSTART, start);
        device->SetRenderStateF(D3DRS_FOGEND, end);
        device->SetRenderStateF(D3DRS_FOGDENSITY, density);
        for (const float place : {0.125f, 0.375f, 0.625f, 0.875f}) {
            const float d = place * scale;
            for (const auto& [mode, clearness] :
                {std::pair{D3DFOG_LINEAR, (end - d) / (end - start)},
                    {D3DFOG_EXP, std::exp(-d * density)},
                    {D3DFOG_EXP2, std::exp(-d * density * d * density)}}) {
                Set({{D3DRS_FOGTABLEMODE, mode}});
                EXPECT_THAT(isByDistance ? Dot(kColour, 0, 0.5f, 1 / d) : Dot(kColour, 0, d),
                    IsSeenThrough(clearness))
                    << "mode " << mode << " at " << d;
            }
        }
    }
}

TEST_P(Fog, ThatEndsBeforeItStartsHidesWhatIsNear) {
    Set({{D3DRS_FOGTABLEMODE, D3DFOG_LINEAR}});
    for (const float scale : {1.0f, 40.0f}) {
        const D3DDDIARG_WINFO range = {1, scale == 1 ? 1.0f : 100.0f};
        device->Call(&D3DDDI_DEVICEFUNCS::pfnUpdateWInfo, &range);
        device->SetRenderStateF(D3DRS_FOGSTART, 0.75f * scale);
        device->SetRenderStateF(D3DRS_FOGEND, 0.25f * scale);
        for (const float place : {0.125f, 0.375f, 0.625f, 0.875f}) {
            EXPECT_THAT(
                scale == 1 ? Dot(kColour, 0, place) : Dot(kColour, 0, 0.5f, 1 / (place * scale)),
                IsSeenThrough(2 * (place - 0.25f)))
                << place * scale;
        }
    }
}

// As programs ask for none.
TEST_P(Fog, ThatIsAsFarAsCanBeHidesNothing) {
    Set({{D3DRS_FOGTABLEMODE, D3DFOG_LINEAR}});
    device->SetRenderStateF(D3DRS_FOGSTART, FLT_MAX);
    device->SetRenderStateF(D3DRS_FOGEND, FLT_MAX);
    EXPECT_THAT(Dot(kColour, 0, 0.5f), IsSeenThrough(1));
}

TEST_P(Fog, OfVerticesIsTheSpecularAlphaOrWhatTheShaderWrites) {
    EXPECT_THAT(Dot(kColour, 0x40000000), IsSeenThrough(0.25f));
    UsePixelShader("ps_2_0\n dcl v0\n mov oC0, v0");
    EXPECT_THAT(Dot(kColour, 0xC0000000), IsSeenThrough(0.75f));

    UseVertexShader("vs_2_0\n dcl_position v0\n mov oPos, v0\n mov oD0, c0\n mov oFog, c1.x");
    const SColour colour = SColour::Of(kColour);
    for (const float clearness : {-1.0f, 0.4f, 2.0f}) {
        device->SetVertexShaderConstantF(
            0, {{colour.r, colour.g, colour.b, colour.a}, {clearness}});
        DrawClipSpaceQuad();
        EXPECT_THAT(Pixel(5, 5), IsSeenThrough(clearness)) << clearness;
    }
}

TEST_P(Fog, OfVerticesIsSmoothWhereColoursAreFlat) {
    Set({{D3DRS_SHADEMODE, D3DSHADE_FLAT}});
    const auto expectSmoothFog = [&](const char* what) {
        Draw(D3DPT_LINELIST, 1,
            {{0, 0, 0.5f, 1, kColour, 0, 0, 0}, {16, 0, 0.5f, 1, ~kColour, 0xFF000000, 0, 0}});
        for (const UINT x : {0u, 4u, 8u, 15u})
            EXPECT_THAT(Pixel(x, 0), IsSeenThrough(x / 16.0f)) << what << " at " << x;
    };
    expectSmoothFog("one colour");
    Set({{D3DRS_SPECULARENABLE, TRUE}});
    expectSmoothFog("two colours");
    UsePixelShader("ps_2_0\n dcl v0\n dcl v1\n add r0, v0, v1\n sub r0, r0, v1\n mov oC0, r0");
    expectSmoothFog("a shader");
}

} // namespace
