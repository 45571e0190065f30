// The shortest ways from a call to a pixel.
#include "support/driver/driver_test.h"

namespace {

class FirstFrame : public DeviceTest {
protected:
    // A character for each pixel of the upper left corner: '#' where it has this colour.
    std::string Sketch(D3DCOLOR colour) {
        const sim::SImage pixels = Pixels();
        std::string sketch;
        for (UINT y = 0; y < 6; ++y) {
            for (UINT x = 0; x < 8; ++x)
                sketch += pixels.At(x, y) == colour ? '#' : '.';
            sketch += '\n';
        }
        return sketch;
    }
};
ON_EACH_GENERATION(FirstFrame);

TEST_P(FirstFrame, AClearedTargetIsPresented) {
    device->Clear(D3DCLEAR_TARGET, 0x80336699);
    EXPECT_EQ(device->Present(target).pixels, std::vector<uint32_t>(kSide * kSide, 0x80336699));
}

TEST_P(FirstFrame, ATriangleCoversThePixelsOfItsTopAndLeftEdges) {
    constexpr D3DCOLOR kColour = 0xFFFF8000;
    const SVertex corners[] = {{1, 1, 0.5f, 1, kColour, 0, 0, 0}, {5, 1, 0.5f, 1, kColour, 0, 0, 0},
        {1, 5, 0.5f, 1, kColour, 0, 0, 0}};
    SetVertexFormat();
    device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners);
    EXPECT_EQ(Sketch(kColour), "........\n"
                               ".####...\n"
                               ".###....\n"
                               ".##.....\n"
                               ".#......\n"
                               "........\n");
}

// The right edge is three times as far away as the left one, so the middle of the screen shows a
// point a quarter of the way along.
TEST_P(FirstFrame, ATransformedTriangleIsShadedInPerspective) {
    struct SCorner {
        float x, y, z;
        D3DCOLOR colour;
    };
    const SCorner corners[] = {
        {-1, -1, 1, 0xFF000000}, {-1, 1, 1, 0xFF000000}, {3, 0, 3, 0xFFFFFFFF}};
    device->SetTransform(sim::ETransform::Projection,
        {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 1}, {0, 0, -0.5f, 0}}});
    device->SetVertexFormat(
        {{D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION}, {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR}});
    device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners);
    EXPECT_THAT(Pixel(8, 8), IsColour(0xFF404040));
    EXPECT_EQ(Pixel(15, 0), 0u);
}

TEST_P(FirstFrame, ShadersPutEachTexelOnItsPixel) {
    std::vector<uint32_t> texels(kSide * kSide);
    for (UINT i = 0; i < texels.size(); ++i)
        texels[i] = 0x01030507 * i;
    sim::SResource* texture = device->CreateTexture(kSide, kSide);
    device->Write(texture, texels);
    device->SetTexture(0, texture);
    UseVertexShader("vs_3_0\n dcl_position v0\n dcl_texcoord v1\n dcl_position o0\n dcl_texcoord "
                    "o1\n mov o0, v0\n add o1, v1, c0");
    UsePixelShader("ps_3_0\n dcl_texcoord v0.xy\n dcl_2d s0\n texld r0, v0, s0\n mov oC0, r0");
    device->SetVertexShaderConstantF(0, {{0.5f / kSide, 0.5f / kSide, 0, 0}});
    DrawClipSpaceQuad();
    EXPECT_EQ(Pixels().pixels, texels);
}

} // namespace
