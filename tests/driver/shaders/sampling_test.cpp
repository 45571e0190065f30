// What a texture asks of the kernel that samples it, under each way in which a shader may sample.
#include <vector>

#include "support/driver/driver_test.h"
#include "support/shader_model/assembler.h"

namespace {

constexpr D3DCOLOR kBackground = 0xFF123456;

struct SWayToSample {
    const char* shader; // null for the fixed stages
    bool isProjected = false;
    UINT stage = 0;
    bool picksLevel = false; // the sampler discards nothing for such a request
};

constexpr SWayToSample kWays[] = {
    {nullptr},
    {nullptr, true},
    {"ps_1_1 \n tex t0 \n mov r0, t0"},
    {"ps_1_1 \n tex t1 \n mov r0, t1", true, 1},
    {"ps_1_1 \n texcrd t0 \n texbem t1, t0 \n mov r0, t1", true, 1},
    {"ps_1_2 \n texcrd t0 \n texreg2rgb t1, t0 \n mov r0, t1", false, 1},
    {"ps_1_4 \n texld r5, t0 \n mov r0, r5", false, 5},
    {"ps_1_4 \n texld r0, t1_dw.xyw", true},
    {"ps_2_0 \n dcl t0 \n dcl_2d s15 \n texld r0, t0, s15 \n mov oC0, r0", false, 15},
    {"ps_2_0 \n dcl t0 \n dcl_2d s2 \n mov r0, t0 \n texldp r0, r0, s2 \n mov oC0, r0", true, 2},
    {"ps_2_0 \n dcl t0 \n dcl_2d s0 \n texldb r0, t0, s0 \n mov oC0, r0", false, 0, true},
    {"ps_3_0 \n dcl_texcoord v0 \n dcl_2d s0 \n texldl r0, v0, s0 \n mov oC0, r0", false, 0, true},
    {"ps_3_0 \n dcl_texcoord v0 \n dcl_2d s0 \n texldd r0, v0, s0, c0, c0 \n mov oC0, r0", false, 0,
        true},
    {"ps_3_0 \n dcl_texcoord v0 \n dcl_2d s0 \n texld r0, v0, s0.wzyx \n mov oC0, r0.wzyx"},
    {R"(ps_3_0
        dcl_texcoord v0
        dcl_2d s0
        mov r0, v0
        texld r1.yw, r0, s0
        texld r0.xz, r0, s0
        mov r0.yw, r1
        mov oC0, r0)"},
    {R"(ps_3_0
        dcl_texcoord v0
        dcl_2d s0
        mov r0, v0
        if_lt v0.x, v0.w
            texldl r0, r0, s0
        endif
        mov oC0, r0)",
        false, 0, true},
};

class ShaderSampling : public DeviceTest {
protected:
    struct STexture {
        const char* name;
        sim::SResource* resource;
        D3DCOLOR left, right;
        D3DCOLOR channels = 0xFFFFFFFF;
    };

    STexture MakeShadowMap(const char* name, D3DDDIFORMAT format) {
        sim::SResource* map =
            device->CreateTexture(kSide, kSide, 1, format, D3DDDI_RESOURCEFLAGS::ZBuffer);
        device->SetDepthStencil(map);
        device->Clear(D3DCLEAR_ZBUFFER, 0, 0.75f);
        DrawQuad(0, 0.25f, {0, 0, kSide / 2, kSide});
        device->SetDepthStencil(nullptr);
        return {name, map, 0, 0x00FF0000, 0x00FF0000};
    }

    std::vector<STexture> MakeTextures() {
        sim::SResource* plain = device->CreateTexture(2, 1);
        device->Write(plain, std::array{0x80204060u, 0xC0A08010u});
        sim::SResource* keyed = device->CreateTexture(2, 1);
        device->Write(keyed, std::array{0xFF00FF00u, 0xFF3060F0u});
        device->SetTexture(7, keyed);
        device->SetTextureStageState(7, D3DTSS_TEXTURECOLORKEYVAL, 0xFF00FF00);
        device->SetTexture(7, nullptr);
        device->SetRenderState(D3DRS_COLORKEYENABLE, TRUE);
        sim::SResource* video = device->CreateTexture(4, 1, 1, D3DDDIFORMAT(FourCc("YUY2")));
        device->Write(video, std::array{0xF0515A51u, 0x6E29F029u});
        return {{"plain", plain, 0x80204060, 0xC0A08010}, MakeShadowMap("X8D24", D3DDDIFMT_X8D24),
            {"keyed", keyed, kBackground, 0xFF3060F0}, MakeShadowMap("D16", D3DDDIFMT_D16),
            {"video", video, 0xFFFF0000, 0xFF0000FF}, {"none", nullptr, 0xFF000000, 0xFF000000}};
    }

    D3DCOLOR SampleAt(float u, float w) {
        device->Clear(D3DCLEAR_TARGET, kBackground);
        device->SetVertexShaderConstantF(0, {{u * w, 0.5f * w, 0.5f * w, w}});
        DrawClipSpaceQuad();
        return Pixel(1, 1);
    }

    // Calls `sample` with the way, whose shader is set, and the coordinate that it may divide by.
    void ForEachWay(auto sample) {
        device->SetViewport(0, 0, 2, 2, 0, 1);
        UseVertexShader("vs_1_1 \n dcl_position v0 \n mov oPos, v0 \n mov oT0, c0 \n mov oT1, c0");
        device->SetTextureStageState(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
        for (const SWayToSample& way : kWays) {
            SCOPED_TRACE(way.shader ? way.shader : "fixed stages");
            if (way.shader)
                UsePixelShader(way.shader);
            device->SetTextureStageState(way.stage, D3DTSS_TEXTURETRANSFORMFLAGS,
                way.isProjected ? D3DTTFF_PROJECTED | 4 : 0);
            sample(way, way.isProjected ? 2.0f : 1.0f);
        }
    }

    void TryEachWayWithEachTexture() {
        const std::vector<STexture> textures = MakeTextures();
        ForEachWay([&](const SWayToSample& way, float w) {
            for (const auto& [name, texture, left, right, channels] : textures) {
                if ((!way.shader && !texture) || (way.picksLevel && left == kBackground))
                    continue;
                device->SetTexture(way.stage, texture);
                EXPECT_THAT(SampleAt(0.2f, w) & channels, IsColour(left, 2)) << name;
                EXPECT_THAT(SampleAt(0.8f, w) & channels, IsColour(right, 2)) << name;
            }
        });
    }
};
ON_EACH_GENERATION(ShaderSampling);

TEST_P(ShaderSampling, ComparesConvertsAndDiscardsAsTheTextureAsks) {
    TryEachWayWithEachTexture();
}

TEST_P(ShaderSampling, DoesSoInKernelsThatKnowTheirSamplers) {
    // Comparisons in the kernel, kernels for samplers without levels.
    for (const auto [word, bit] : {std::array{34, 31}, {42, 10}})
        kernel.adapterBlock.SetBit(word, bit);
    Reopen();
    TryEachWayWithEachTexture();
}

TEST_P(ShaderSampling, TakesFourTexelsAtOnceFromTheSamePlace) {
    sim::SResource* texture = device->CreateTexture(4, 1, 1, D3DDDIFMT_R32F);
    device->Write(texture, std::array{0.2f, 0.4f, 0.6f, 0.8f});
    ForEachWay([&](const SWayToSample& way, float w) {
        if (way.picksLevel)
            return;
        device->SetTexture(way.stage, texture);
        device->SetTextureStageState(way.stage, D3DTSS_MIPMAPLODBIAS, FourCc("GET4"));
        const auto texels = std::bit_cast<std::array<BYTE, 4>>(SampleAt(0.25f, w));
        EXPECT_THAT(texels, testing::UnorderedElementsAre(51, 51, 102, 102));
    });
}

// Every texel has the key. Pixels below the diagonal must not notice.
TEST_P(ShaderSampling, AKeyedTextureKillsOnlyThePixelsThatReadIt) {
    sim::SResource* keyed = device->CreateTexture(2, 1);
    device->Write(keyed, std::array{0xFF00FF00u, 0xFF00FF00u});
    device->SetTexture(0, keyed);
    device->SetTextureStageState(0, D3DTSS_TEXTURECOLORKEYVAL, 0xFF00FF00);
    device->SetRenderState(D3DRS_COLORKEYENABLE, TRUE);
    device->SetPixelShaderConstantI(0, {{{3, 0, 0, 0}}});
    constexpr UINT kFirst = 3; // an odd number leaves blocks of two by two partly covered
    for (const char* body : {
             "if_gt r1.x, r1.y; texld r0, v0, s0; endif",
             "if_gt r1.x, r1.y; texldp r0, v0, s0; endif",
             "rep i0; break_le r1.x, r1.y; texld r0, v0, s0; endrep",
             "rep i0; if_gt r1.x, r1.y; texld r2, v0, s0; add r0, r0, r2; endif; endrep",
             "setp_gt p0, r1.x, r1.y; (p0.x) texld r0, v0, s0",
             "setp_le p0, r1.x, r1.y; (!p0) texld r0, v0, s0",
             "setp_gt p0, c0, c0.y; setp_gt p0.z, r1.x, r1.y; (p0) texld r0, v0, s0",
         }) {
        SCOPED_TRACE(body);
        device->SetPixelShader(device->CreatePixelShader(shader_model::Assemble(
            "ps_3_0; def c0, 1, 1, 1, 1; dcl_texcoord0 v0; dcl_2d s0; mov r0, c0; mov r1, v0;" +
            std::string(body) + "; mov oC0, r0")));
        device->Clear(D3DCLEAR_TARGET, kBackground);
        DrawQuad(0, 0.5f, {kFirst, kFirst, kSide, kSide});
        const sim::SImage image = Pixels();
        for (UINT y = 0; y < kSide; ++y) {
            for (UINT x = 0; x < kSide; ++x) {
                const bool isDrawn = kFirst <= x && x <= y;
                ASSERT_THAT(image.At(x, y), IsColour(isDrawn ? 0xFFFFFFFF : kBackground))
                    << x << ", " << y;
            }
        }
    }
}

TEST_P(ShaderSampling, AKernelThatComparesFollowsTheFilterAndTheAddressing) {
    const auto drawAll = [&] {
        device->SetTexture(0, MakeShadowMap("", D3DDDIFMT_X8D24).resource);
        UsePixelShader(R"(ps_2_0
            def c0, 0.7, 1.3, 0, 0
            def c1, -0.11, -0.1, 0.5, 1
            dcl t0
            dcl_2d s0
            mov r0, c0
            mad r0, t0, r0, c1
            texld r0, r0, s0
            mov oC0, r0)");
        std::vector<D3DCOLOR> pixels;
        for (const UINT address : {D3DTADDRESS_WRAP, D3DTADDRESS_CLAMP, D3DTADDRESS_MIRROR}) {
            for (const UINT filter : {D3DDDITEXF_POINT, D3DDDITEXF_LINEAR}) {
                device->SetTextureStageState(0, D3DTSS_ADDRESSU, address);
                device->SetTextureStageState(0, D3DTSS_MAGFILTER, filter);
                device->SetTextureStageState(0, D3DTSS_MINFILTER, filter);
                DrawQuad();
                const sim::SImage image = Pixels();
                for (UINT x = 0; x < kSide; ++x)
                    pixels.push_back(image.At(x, 5));
            }
        }
        return pixels;
    };
    const std::vector<D3DCOLOR> bySampler = drawAll();
    kernel.adapterBlock.SetBit(34, 31);
    Reopen();
    const std::vector<D3DCOLOR> byKernel = drawAll();
    for (size_t i = 0; i < byKernel.size(); ++i)
        EXPECT_THAT(byKernel[i], IsColour(bySampler[i], 2)) << i;
}

// What lies on the lit surface itself, or beyond all that the light sees, is lit.
TEST_P(ShaderSampling, DepthsThatAreEqualAreLitWhoeverCompares) {
    for (const bool isInKernel : {false, true}) {
        if (isInKernel) {
            kernel.adapterBlock.SetBit(34, 31);
            Reopen();
        }
        UsePixelShader("ps_2_0 \n dcl t0 \n dcl_2d s0 \n mov r0, t0 \n mov r0.z, c0 \n"
                       "texld r0, r0, s0 \n mov oC0, r0.x");
        for (const auto& [depth, reference, isLit] :
            {std::tuple(1.0f, 1.0f, true), {1, 1.5f, true}, {0, 0, true}, {0, -1, true},
                {0.5f, 0.25f, true}, {0.5f, 0.75f, false}, {0.5f, 1.5f, false}}) {
            sim::SResource* map = device->CreateTexture(
                kSide, kSide, 1, D3DDDIFMT_X8D24, D3DDDI_RESOURCEFLAGS::ZBuffer);
            device->SetDepthStencil(map);
            device->Clear(D3DCLEAR_ZBUFFER, 0, depth);
            device->SetDepthStencil(nullptr);
            device->SetTexture(0, map);
            device->SetPixelShaderConstantF(0, {{0, 0, reference, 1}});
            for (const UINT filter : {D3DDDITEXF_POINT, D3DDDITEXF_LINEAR}) {
                device->SetTextureStageState(0, D3DTSS_MAGFILTER, filter);
                device->SetTextureStageState(0, D3DTSS_MINFILTER, filter);
                DrawQuad();
                EXPECT_EQ(Pixel(5, 5) & 0xFF0000, isLit ? 0xFF0000u : 0)
                    << isInKernel << ": " << reference << " at " << depth << ", " << filter;
            }
        }
    }
}

} // namespace
