#include "state_test.h"

namespace {

constexpr D3DCOLOR kBorder = 0x11223344;

class Samplers : public StateTest {
protected:
    // With steps from pixel to pixel that the shader states itself.
    D3DCOLOR Sample(sim::Float4 place, float step = 0, const std::string& kind = "2d") {
        if (std::exchange(kind_, kind) != kind)
            UsePixelShader("ps_3_0\n dcl_" + kind + R"( s0
                mov r0, c0
                mov r1, c1
                texldd r0, r0, s0, r1.xyyy, r1.yxyy
                mov oC0, r0)");
        device->SetPixelShaderConstantF(0, {place, {step, 0, 0, 0}});
        return Dot(0);
    }

private:
    std::string kind_;
};
ON_EACH_GENERATION(Samplers);

TEST_P(Samplers, AddressEachAxisInEachMode) {
    constexpr int kTexels = 4;
    const auto texelOf = [](UINT mode, int i) {
        const int folded = i < 0 ? -1 - i : i;
        switch (mode) {
        case D3DTADDRESS_WRAP:
            return i & (kTexels - 1);
        case D3DTADDRESS_MIRROR:
            return folded / kTexels % 2 ? kTexels - 1 - folded % kTexels : folded % kTexels;
        case D3DTADDRESS_CLAMP:
            return std::clamp(i, 0, kTexels - 1);
        case D3DTADDRESS_MIRRORONCE:
            return std::min(folded, kTexels - 1);
        default:
            return i >= 0 && i < kTexels ? i : -1;
        }
    };
    std::vector<D3DCOLOR> texels;
    for (UINT i = 0; i < kTexels * kTexels * kTexels; ++i)
        texels.push_back(i % kTexels | i / kTexels % kTexels << 8 | i / kTexels / kTexels << 16);
    sim::SResource* volume = device->CreateVolumeTexture(kTexels, kTexels, kTexels);
    device->Write(volume, texels);
    device->SetTexture(0, volume);
    SetStage(0, {{D3DTSS_BORDERCOLOR, kBorder}});

    constexpr UINT kStates[] = {D3DTSS_ADDRESSU, D3DTSS_ADDRESSV, D3DTSS_ADDRESSW};
    for (UINT axis = 0; axis < 3; ++axis) {
        for (UINT mode = D3DTADDRESS_WRAP; mode <= D3DTADDRESS_MIRRORONCE; ++mode) {
            SetStage(0, {{kStates[axis], mode}});
            for (const int i : {-7, -2, 1, 5, 10}) {
                sim::Float4 place = {0.1f, 0.1f, 0.1f, 0};
                place[axis] = (i + 0.5f) / kTexels;
                const int texel = texelOf(mode, i);
                EXPECT_EQ(Sample(place, 0, "volume"), texel < 0 ? kBorder : texel << 8 * axis)
                    << "axis " << axis << ", mode " << mode << ", texel " << i;
            }
        }
    }
}

TEST_P(Samplers, FilterWithinAndBetweenLevels) {
    // Red rises to the right in each level, and blue with the level.
    sim::SResource* texture = device->CreateTexture(8, 8, 3);
    for (UINT level = 0, side = 8; level < 3; ++level, side /= 2) {
        std::vector<D3DCOLOR> texels;
        for (UINT i = 0; i < side * side; ++i)
            texels.push_back((i % side < side / 2 ? 0 : 0x800000) + 0x40 * level);
        device->Write(texture, texels, level);
    }
    device->SetTexture(0, texture);

    constexpr UINT kNone = D3DDDITEXF_NONE, kPoint = D3DDDITEXF_POINT, kLinear = D3DDDITEXF_LINEAR;
    const struct {
        UINT larger, smaller, between;
        float level, bias;
        D3DCOLOR expected;
    } kCases[] = {
        {kPoint, kLinear, kNone, -1, 0, 0x800000},
        {kLinear, kPoint, kNone, -1, 0, 0x600000},
        {kLinear, kPoint, kNone, 1, 0, 0x800000},
        {kPoint, kLinear, kNone, 2, 0, 0x600000},
        {kPoint, kPoint, kPoint, 0.75f, 0, 0x800040},
        {kPoint, kLinear, kPoint, 1.25f, 0, 0x500040},
        {kPoint, kPoint, kLinear, 1.25f, 0, 0x800050},
        {kPoint, kLinear, kLinear, 0.5f, 0, 0x580020},
        {kPoint, kPoint, kLinear, 7, 0, 0x800080},
        {kPoint, kPoint, kLinear, 2, -1.5f, 0x800020},
        {kLinear, D3DDDITEXF_ANISOTROPIC, kPoint, 1, 0, 0x500040},
    };
    for (const auto& [larger, smaller, between, level, bias, expected] : kCases) {
        SetStage(
            0, {{D3DTSS_MAGFILTER, larger}, {D3DTSS_MINFILTER, smaller},
                   {D3DTSS_MIPFILTER, between}, {D3DTSS_MIPMAPLODBIAS, std::bit_cast<UINT>(bias)}});
        EXPECT_THAT(
            Sample({0.5f + 1 / 32.0f, 0.5f, 0, 0}, std::exp2(level) / 8), IsColour(expected, 2))
            << larger << smaller << between << " at level " << level;
    }
}

TEST_P(Samplers, FilterATextureOfOneLevelThatIsDrawnSmaller) {
    device->SetTexture(0, Texture(4, 1, {0, 0, 0x800000, 0x800000}));
    SetStage(0, {{D3DTSS_MAGFILTER, D3DDDITEXF_POINT}, {D3DTSS_MINFILTER, D3DDDITEXF_LINEAR},
                    {D3DTSS_MIPFILTER, D3DDDITEXF_POINT}});
    EXPECT_THAT(Sample({0.5f, 0.5f, 0, 0}, 0.5f), IsColour(0x400000, 2));
}

TEST_P(Samplers, FindEachFaceOfACubeTheRightWayUp) {
    sim::SResource* cube = device->CreateCubeTexture(2);
    for (UINT face = 0; face < 6; ++face)
        device->Write(
            cube, std::array{16 * face, 16 * face + 1, 16 * face + 2, 16 * face + 3}, face);
    device->SetTexture(0, cube);
    // Towards the upper right texel of each face.
    const sim::Float4 kDirections[] = {
        {2, 1, -1, 0}, {-2, 1, 1, 0}, {1, 2, -1, 0}, {1, -2, 1, 0}, {1, 1, 2, 0}, {-1, 1, -2, 0}};
    for (UINT face = 0; face < 6; ++face)
        EXPECT_EQ(Sample(kDirections[face], 0, "cube"), 16 * face + 1);
}

TEST_P(Samplers, TheFixedStagesPickAndProjectTheirCoordinates) {
    device->SetTexture(0, Texture(4, 1, {1, 2, 3, 4}));
    device->SetVertexFormat(
        {{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT}, {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD},
            {D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_TEXCOORD, 1}});
    const auto sample = [&](UINT set, UINT flags) {
        SetStage(0, {{D3DTSS_TEXCOORDINDEX, set}, {D3DTSS_TEXTURETRANSFORMFLAGS, flags}});
        const float point[][9] = {{0, 0, 0, 1, 0.1f, 0.16f, 0.8f, 0, 2}};
        device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, point);
        return Pixel(0, 0);
    };
    EXPECT_EQ(sample(0, 0), 1u);
    EXPECT_EQ(sample(1, 0), 4u);
    EXPECT_EQ(sample(1, 3 | D3DTTFF_PROJECTED), 2u);
    EXPECT_EQ(sample(0, 2 | D3DTTFF_PROJECTED), 3u);
}

} // namespace
