// One shader of the program is several of the hardware's, and several handles may be one shader.
#include <string>

#include "support/driver/driver_test.h"
#include "support/shader_text/assemble.h"

namespace {

class ShaderVariants : public DeviceTest {
protected:
    D3DCOLOR Draw(D3DCOLOR colour = 0xFFFFFFFF) {
        DrawQuad(colour);
        return Pixel(5, 5);
    }
};
ON_EACH_GENERATION(ShaderVariants);

TEST_P(ShaderVariants, AnOldShaderSamplesWhateverKindOfTextureIsBound) {
    sim::SResource* flat = device->CreateTexture(1, 1);
    device->Write(flat, std::array{0xFFFF0000u});
    sim::SResource* volume = device->CreateVolumeTexture(1, 1, 1);
    device->Write(volume, std::array{0xFF00FF00u});
    sim::SResource* cube = device->CreateCubeTexture(1);
    for (UINT face = 0; face < 6; ++face)
        device->Write(cube, std::array{0xFF0000FFu}, face);

    UsePixelShader("ps_1_1 \n tex t0 \n mov r0, t0");
    for (int turn = 0; turn < 2; ++turn) {
        device->SetTexture(0, flat);
        EXPECT_THAT(Draw(), IsColour(0xFFFF0000));
        device->SetTexture(0, volume);
        EXPECT_THAT(Draw(), IsColour(0xFF00FF00));
        device->SetTexture(0, cube);
        EXPECT_THAT(Draw(), IsColour(0xFF0000FF));
    }
}

TEST_P(ShaderVariants, AVertexShaderFollowsTheSetOfClipPlanes) {
    UseVertexShader(
        "vs_1_1 \n def c0, 1, 1, 1, 1 \n dcl_position v0 \n mov oPos, v0 \n mov oD0, c0");
    device->SetClipPlane(1, {1, 0, 0, 0});
    device->SetClipPlane(4, {0, 1, 0, 0});
    for (const UINT planes : {0x00u, 0x02u, 0x10u, 0x12u, 0x02u, 0x00u}) {
        device->SetRenderState(D3DRS_CLIPPLANEENABLE, planes);
        device->Clear(D3DCLEAR_TARGET, 0);
        DrawClipSpaceQuad();
        const sim::SImage image = Pixels();
        EXPECT_EQ(image.At(12, 3), 0xFFFFFFFF) << planes;
        EXPECT_EQ(image.At(3, 3) == 0, (planes & 0x02) != 0) << planes;
        EXPECT_EQ(image.At(12, 12) == 0, (planes & 0x10) != 0) << planes;
    }
}

TEST_P(ShaderVariants, EachOfSixPlanesClipsWhereverThePositionIsWritten) {
    for (const char* shader : {R"(vs_3_0
             dcl_position v0
             dcl_color o0
             dcl_position o11
             mov o11, v0
             mov o0, c0)",
             R"(vs_2_0
             dcl_position v0
             mova a0.x, c5.x
             mov oD0, c0[a0.x]
             call l0
             ret
             label l0
             mov oPos, v0
             ret)"}) {
        UseVertexShader(shader);
        device->SetVertexShaderConstantF(0, {{1, 1, 1, 1}});
        for (const UINT planes : {0x3Fu, 0x3Du}) {
            device->SetRenderState(D3DRS_CLIPPLANEENABLE, planes);
            for (UINT plane = 0; plane < 6; ++plane) {
                device->SetClipPlane(plane, {1, 0, 0, 0});
                device->Clear(D3DCLEAR_TARGET, 0);
                DrawClipSpaceQuad();
                const sim::SImage image = Pixels();
                EXPECT_EQ(image.At(12, 3), 0xFFFFFFFF) << planes << ' ' << plane;
                EXPECT_EQ(image.At(3, 3) == 0, planes >> plane & 1) << planes << ' ' << plane;
                device->SetClipPlane(plane, {0, 0, 0, 1});
            }
        }
    }
}

TEST_P(ShaderVariants, OneThatLacksMemoryLeavesTheOthersAsTheyAre) {
    // The front end's allocations come first.
    for (UINT number = 1; number < 12; ++number) {
        Reopen();
        sim::SResource* flat = device->CreateTexture(1, 1);
        device->Write(flat, std::array{0xFFFFFF00u});
        device->SetTexture(0, flat);
        DrawQuad();

        device->SetTexture(0, device->CreateVolumeTexture(1, 1, 1));
        sim::FailAllocation(number);
        DrawQuad();
        ASSERT_TRUE(sim::StopFailingAllocations());

        device->SetTexture(0, flat);
        EXPECT_THAT(Draw(0xFF00FFFF), IsColour(0xFF00FF00)) << number;
    }
}

TEST_P(ShaderVariants, OneThatLackedMemoryForLongComesBackWithoutCostingEachDrawABuild) {
    constexpr int kLongTime = 250, kSoon = 16, kMostBuilds = 12; // in draws
    for (const UINT number : {4, 7, 10}) {
        SCOPED_TRACE(number);
        const auto drawWithoutMemory = [&](auto draw) {
            int builds = 0;
            for (int i = 0; i < kLongTime; ++i) {
                sim::FailAllocation(number);
                draw();
                builds += sim::StopFailingAllocations();
            }
            EXPECT_LE(builds, kMostBuilds);
            device->Clear(D3DCLEAR_TARGET, 0);
            for (int i = 0; i < kSoon; ++i)
                draw();
            return Pixel(12, 3);
        };
        Reopen();
        sim::SResource* volume = device->CreateVolumeTexture(1, 1, 1);
        device->Write(volume, std::array{0xFF00FF00u});
        for (const bool hasShader : {false, true}) {
            device->SetTexture(0, nullptr);
            if (hasShader)
                UsePixelShader("ps_1_1 \n tex t0 \n mov r0, t0");
            DrawQuad();
            device->SetTexture(0, volume);
            EXPECT_THAT(drawWithoutMemory([&] { DrawQuad(); }), IsColour(0xFF00FF00));
        }

        UseVertexShader("vs_1_1 \n dcl_position v0 \n mov oPos, v0");
        DrawClipSpaceQuad();
        device->SetClipPlane(1, {1, 0, 0, 0});
        device->SetRenderState(D3DRS_CLIPPLANEENABLE, 2);
        EXPECT_THAT(drawWithoutMemory([&] { DrawClipSpaceQuad(); }), IsColour(0xFF00FF00));
    }
}

TEST_P(ShaderVariants, TheAlphaOfAStageReadsWhatItsColourRead) {
    sim::SResource* texture = device->CreateTexture(1, 1);
    device->Write(texture, std::array{0x00FF8080u});
    device->SetTexture(0, texture);
    const std::pair<UINT, UINT> states[] = {{D3DTSS_COLOROP, D3DTOP_SELECTARG1},
        {D3DTSS_COLORARG1, D3DTA_CURRENT | D3DTA_ALPHAREPLICATE},
        {D3DTSS_ALPHAOP, D3DTOP_DOTPRODUCT3}, {D3DTSS_ALPHAARG1, D3DTA_TEXTURE},
        {D3DTSS_ALPHAARG2, D3DTA_CURRENT}};
    for (const auto& [state, value] : states)
        device->SetTextureStageState(0, state, value);
    EXPECT_THAT(Draw(0x20C08080), IsColour(0x81202020));
}

TEST_P(ShaderVariants, ASharedShaderLivesAsLongAsAnyOfItsHandles) {
    const auto tokens = shader_text::Assemble("ps_2_0 \n def c0, 0, 1, 0, 1 \n mov oC0, c0");
    const HANDLE first = device->CreatePixelShader(tokens);
    const HANDLE second = device->CreatePixelShader(tokens);
    ASSERT_NE(first, second);
    device->SetPixelShader(second);
    device->DeletePixelShader(first);
    EXPECT_THAT(Draw(0xFFFF0000), IsColour(0xFF00FF00));

    // The fixed stages take the place of a shader that is deleted while in use.
    device->DeletePixelShader(second);
    EXPECT_THAT(Draw(0xFFFF0000), IsColour(0xFFFF0000));
}

TEST_P(ShaderVariants, ShadersComeAndGoWhileOthersDraw) {
    kernel.execution = sim::EExecution::Lagging;
    const auto create = [&](UINT red) {
        return device->CreatePixelShader(shader_text::Assemble(
            "ps_2_0 \n def c0, " + std::to_string(red / 255.f) + ", 0, 0, 1 \n mov oC0, c0"));
    };
    HANDLE next = create(0);
    for (UINT column = 0; column < kSide; ++column) {
        const HANDLE shader = std::exchange(next, create((column + 1) * 10));
        const HANDLE neverUsed = create(200 + column);
        device->SetPixelShader(shader);
        DrawQuad(0, 0.5f, {LONG(column), 0, LONG(column + 1), kSide});
        device->DeletePixelShader(neverUsed);
        device->DeletePixelShader(shader);
    }
    const sim::SImage image = Pixels();
    for (UINT column = 0; column < kSide; ++column)
        EXPECT_THAT(image.At(column, 3), IsColour(0xFF000000 | column * 10 << 16));
}

} // namespace
