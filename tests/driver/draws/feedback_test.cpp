// Textures that are drawn into while they are bound for reading. The simulator refuses to read what
// has not left the caches of the draws before.
#include "support/driver/driver_test.h"

namespace {

using Usage = D3DDDI_RESOURCEFLAGS;

class Feedback : public DeviceTest {
protected:
    void Set(UINT state, UINT value) { device->SetTextureStageState(0, state, value); }
};
ON_EACH_GENERATION(Feedback);

// Level 0 is read while level 1 is the render target. Both draws take the texture's colour and
// ignore the vertices' 0.
TEST_P(Feedback, OneLevelIsMadeFromAnother) {
    constexpr D3DCOLOR kFirst = 0xFF102030;
    sim::SResource* texture =
        device->CreateTexture(kSide, kSide, 2, D3DDDIFMT_A8R8G8B8, Usage::RenderTarget);
    device->Write(texture, std::vector(kSide * kSide, kFirst));
    device->SetDepthStencil(nullptr);
    device->SetTexture(0, texture);
    Set(D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    device->SetRenderTarget(0, texture, 1);
    // The second changes nothing but what the first has written.
    for (int draw = 0; draw < 2; ++draw)
        DrawQuad(0, 0.5f, {0, 0, kSide / 2, kSide / 2});

    device->SetRenderTarget(0, target);
    Set(D3DTSS_MIPFILTER, D3DDDITEXF_POINT);
    // Both levels should hold the same colour, so level 0 is kept out of this read; otherwise it
    // would hide a failed draw into level 1.
    Set(D3DTSS_MAXMIPLEVEL, 1);
    DrawQuad();
    EXPECT_EQ(Pixel(3, 3), kFirst);
}

// One texture stays bound as depth buffer and as texture throughout. Each round writes a new depth
// and reads it back, so a stale value would show as the depth of the round before.
TEST_P(Feedback, DepthsAreReadBetweenDrawsThatWriteThem) {
    for (const bool hasHierarchy : {true, false}) {
        // The bit is set to do without the hierarchy, hence the negation.
        kernel.adapterBlock.SetBit(32, 17, !hasHierarchy);
        Reopen();
        sim::SResource* depths =
            device->CreateTexture(kSide, kSide, 1, FourCc("INTZ"), Usage::ZBuffer);
        const HANDLE readDepth = UsePixelShader(R"(ps_2_0
            dcl t0
            dcl_2d s0
            texld r0, t0, s0
            mov oC0, r0.x)");
        device->SetDepthStencil(depths);
        device->SetTexture(0, depths);
        // Both quads have to pass whatever is stored; the reading one lies at 0.5 and would fail
        // an ordinary test against 0x40 / 255.
        device->SetRenderState(D3DRS_ZFUNC, D3DCMP_ALWAYS);
        for (const BYTE depth : {0x40, 0x80, 0xC0}) {
            Set(D3DTSS_COLOROP, D3DTOP_DISABLE);
            device->SetPixelShader(nullptr);
            device->SetRenderState(D3DRS_ZWRITEENABLE, TRUE);
            DrawQuad(0, depth / 255.0f);
            device->SetPixelShader(readDepth);
            // With writes left on, the reading quad would replace the depths it is meant to read.
            device->SetRenderState(D3DRS_ZWRITEENABLE, FALSE);
            DrawQuad();
            // The shader copies the depth to all four channels, so 0x40 is seen as 0x40404040.
            EXPECT_THAT(Pixel(3, 3), IsColour(depth * 0x01010101u));
        }
    }
}

} // namespace
