// Pixel shaders are built on another thread while the program's own draws. This is where a build
// with the thread sanitizer finds what the two share.
#include <string>
#include <vector>

#include "support/driver/driver_test.h"
#include "support/shader_text/assemble.h"

namespace {

class BackgroundBuilds : public DeviceTest {
protected:
    static constexpr UINT kProgramCount = 4;

    struct SShader {
        HANDLE handle = nullptr;
        D3DCOLOR colour = 0;
    };

    // Each adds a colour of its own to the texture's red, and no two are alike.
    SShader Create(UINT number) {
        const UINT green = number % 16, blue = number / 16 % 16;
        const std::string literal = "0, " + std::to_string(green / 15.0) + ", " +
                                    std::to_string(blue / 15.0) + ", 1\n";
        const char* const programs[kProgramCount] = {
            "ps_1_1 \n def c0, %tex t0 \n add r0, t0, c0",
            "ps_1_4 \n def c0, %texld r0, t0 \n add r0, r0, c0",
            "ps_2_0 \n def c0, %dcl t0 \n dcl_2d s0 \n texld r0, t0, s0 \n add r0, r0, c0 \n"
            "mov oC0, r0",
            "ps_3_0 \n def c0, %defi i0, 3, 0, 1, 0 \n dcl_texcoord v0 \n dcl_2d s0 \n"
            "texld r0, v0, s0 \n mov r1, c0 \n rep i0 \n max r1, r1, c0 \n endrep \n"
            "add oC0, r0, r1",
        };
        std::string text = programs[number % kProgramCount];
        text.replace(text.find('%'), 1, literal);
        return {device->CreatePixelShader(shader_text::Assemble(text)),
            0xFFFF0000 | green * 17 << 8 | blue * 17};
    }

    D3DCOLOR Draw() {
        DrawQuad();
        return Pixel(5, 5);
    }
};
ON_EACH_GENERATION(BackgroundBuilds);

TEST_P(BackgroundBuilds, DisturbNoDraw) {
    sim::SResource* flat = device->CreateTexture(1, 1);
    device->Write(flat, std::array{0xFFFF0000u});
    sim::SResource* volume = device->CreateVolumeTexture(1, 1, 1);
    device->Write(volume, std::array{0xFFFF0000u});
    device->SetTexture(0, flat);

    std::vector<SShader> shaders;
    for (UINT number = 0; number < 96; ++number) {
        SCOPED_TRACE(number);
        const SShader created = Create(number);
        const bool isDeletedAtOnce = number % 5 == 4;
        if (isDeletedAtOnce)
            device->DeletePixelShader(created.handle);
        else
            shaders.push_back(created);
        // An older one is used, and built again for the other kind of texture.
        const SShader& used = shaders[shaders.size() / 2];
        device->SetPixelShader(used.handle);
        device->SetTexture(0, number & 4 ? volume : flat);
        ASSERT_THAT(Draw(), IsColour(used.colour));
    }
    device->SetTexture(0, flat);
    for (const SShader& shader : shaders) {
        device->SetPixelShader(shader.handle);
        ASSERT_THAT(Draw(), IsColour(shader.colour));
    }
}

TEST_P(BackgroundBuilds, ThatLackMemoryAreMadeUpForAtTheFirstDraws) {
    sim::SResource* texture = device->CreateTexture(1, 1);
    device->Write(texture, std::array{0xFFFF0000u});
    device->SetTexture(0, texture);
    DrawQuad();
    for (uint32_t program = 0; program < kProgramCount; ++program) {
        bool hasFailed = true;
        for (uint32_t number = 1; hasFailed; ++number) {
            SCOPED_TRACE(testing::Message() << program << ' ' << number);
            SShader shader;
            sim::FailAllocation(number);
            try {
                shader = Create(number * kProgramCount + program);
                device->SetPixelShader(shader.handle);
            } catch (const sim::CCallFailed&) {
            }
            hasFailed = sim::StopFailingAllocations();
            if (!shader.handle)
                continue;
            DrawQuad();
            ASSERT_THAT(Draw(), IsColour(shader.colour));
            device->DeletePixelShader(shader.handle);
        }
    }
}

} // namespace
