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
