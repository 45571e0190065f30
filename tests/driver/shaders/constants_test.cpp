// The ways in which a constant reaches a kernel: as an immediate, in a register, from a buffer.
#include <string>

#include "support/driver/driver_test.h"

namespace {

class ShaderConstants : public DeviceTest {
protected:
    D3DCOLOR Draw() {
        DrawQuad();
        return Pixel(5, 5);
    }
    D3DCOLOR DrawWithVertexShader() {
        DrawClipSpaceQuad();
        return Pixel(5, 5);
    }
};
ON_EACH_GENERATION(ShaderConstants);

TEST_P(ShaderConstants, AChangeShowsInTheNextDrawAndNotInTheLast) {
    kernel.execution = sim::EExecution::Lagging;
    UsePixelShader("ps_2_0 \n mov oC0, c17");
    for (UINT column = 0; column < kSide; ++column) {
        device->SetPixelShaderConstantF(17, {{column / 15.f, 0, 0, 1}});
        DrawQuad(0, 0.5f, {LONG(column), 0, LONG(column + 1), kSide});
    }
    const sim::SImage image = Pixels();
    for (UINT column = 0; column < kSide; ++column)
        EXPECT_THAT(image.At(column, 3), IsColour(0xFF000000 | column * 17 << 16));
}

TEST_P(ShaderConstants, WhatAShaderDefinesHidesTheProgramsValueFromThatShaderAlone) {
    device->SetPixelShaderConstantF(0, {{0, 1, 0, 1}});
    const HANDLE reading = UsePixelShader("ps_2_0 \n mov oC0, c0");
    EXPECT_THAT(Draw(), IsColour(0xFF00FF00));

    UsePixelShader("ps_2_0 \n def c0, 1, 0, 0.2, 1 \n mov oC0, c0");
    device->SetPixelShaderConstantF(0, {{0, 0, 1, 1}});
    EXPECT_THAT(Draw(), IsColour(0xFFFF0033));

    device->SetPixelShader(reading);
    EXPECT_THAT(Draw(), IsColour(0xFF0000FF));
}

TEST_P(ShaderConstants, ShadersThatTakeTurnsEachFindTheirOwnSlots) {
    device->SetPixelShaderConstantF(3, {{1, 0, 0, 0}, {0, 0.4f, 0, 1}});
    const HANDLE first = UsePixelShader("ps_2_0 \n mov r0, c3 \n add r0, r0, c4 \n mov oC0, r0");
    const HANDLE second = UsePixelShader("ps_2_0 \n mov oC0, c4");
    for (int turn = 0; turn < 2; ++turn) {
        device->SetPixelShader(first);
        EXPECT_THAT(Draw(), IsColour(0xFFFF6600));
        device->SetPixelShader(second);
        EXPECT_THAT(Draw(), IsColour(0xFF006600));
    }
}

TEST_P(ShaderConstants, MoreThanFitIntoTheRegistersAllCount) {
    constexpr UINT kCount = 224;
    std::string text = "ps_3_0 \n mov r0, c0 \n";
    for (UINT i = 1; i < kCount; ++i)
        text += "add r0, r0, c" + std::to_string(i) + "\n";
    UsePixelShader(text + "mov oC0, r0");
    device->SetPixelShaderConstantF(0, std::vector<sim::Float4>(kCount, {1 / 255.f, 0, 0, 0}));
    EXPECT_THAT(Draw(), IsColour(kCount << 16, 0));

    device->SetPixelShaderConstantF(kCount - 1, {{0, 1, 0, 0}});
    EXPECT_THAT(Draw(), IsColour((kCount - 1) << 16 | 0xFF00, 0));
}

TEST_P(ShaderConstants, TheOldestModelsSeeThemClamped) {
    device->SetPixelShaderConstantF(0, {{4, -4, 0.8f, 1}, {0.25f, -0.25f, 0.25f, 1}});
    UsePixelShader("ps_1_1 \n mul r0, c0, c1");
    EXPECT_THAT(Draw(), IsColour(0xFF404033));
    UsePixelShader("ps_2_0 \n mov r0, c0 \n mul r0, r0, c1 \n mov oC0, r0");
    EXPECT_THAT(Draw(), IsColour(0xFFFFFF33));
}

TEST_P(ShaderConstants, AnIndexReachesTheProgramsValuesAndTheShadersOwn) {
    UseVertexShader(R"(vs_2_0
        def c201, 0, 0, 1, 1
        dcl_position v0
        mov oPos, v0
        mova a0.x, c0.x
        mov oD0, c200[a0.x])");
    device->SetVertexShaderConstantF(200, {{1, 0, 0, 1}, {1, 1, 1, 1}, {0, 1, 0, 1}});
    const D3DCOLOR expected[] = {0xFFFF0000, 0xFF0000FF, 0xFF00FF00};
    for (int index = 0; index < 3; ++index) {
        device->SetVertexShaderConstantF(0, {{float(index), 0, 0, 0}});
        EXPECT_THAT(DrawWithVertexShader(), IsColour(expected[index])) << index;
    }
}

TEST_P(ShaderConstants, IntegersCountLoopsAndBooleansChoose) {
    UseVertexShader(R"(vs_2_0
        def c1, 0.2, 0, 0, 1
        dcl_position v0
        mov oPos, v0
        mov r0, c1.yyyw
        rep i3
            add r0.x, r0.x, c1.x
        endrep
        if b7
            mov r0.z, c1.w
        endif
        mov oD0, r0)");
    device->SetVertexShaderConstantI(3, {{2, 0, 0, 0}});
    EXPECT_THAT(DrawWithVertexShader(), IsColour(0xFF660000));
    device->SetVertexShaderConstantI(3, {{0, 0, 0, 0}});
    device->SetVertexShaderConstantB(7, {5});
    EXPECT_THAT(DrawWithVertexShader(), IsColour(0xFF0000FF));
}

TEST_P(ShaderConstants, TheFixedStagesLeaveTheProgramsValuesAlone) {
    device->SetPixelShaderConstantF(8, {{0, 1, 0, 1}});
    device->SetRenderState(D3DRS_TEXTUREFACTOR, 0xFFFF0000);
    device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    device->SetTextureStageState(0, D3DTSS_COLORARG1, D3DTA_TFACTOR);
    EXPECT_THAT(Draw(), IsColour(0xFFFF0000));
    device->SetRenderState(D3DRS_TEXTUREFACTOR, 0xFF000080);
    EXPECT_THAT(Draw(), IsColour(0xFF000080));

    UsePixelShader("ps_2_0 \n mov oC0, c8");
    EXPECT_THAT(Draw(), IsColour(0xFF00FF00));
}

} // namespace
