// Vertex declarations, and how their elements find the shaders' registers.
#include "support/driver/driver_test.h"

namespace {

using Funcs = D3DDDI_DEVICEFUNCS;

class Declarations : public DeviceTest {
protected:
    // The bit has to be set before Reopen, so that the reopened driver finds it. Callers set their
    // vertex format after this, not before.
    void ClipTransformedVerticesByShader() {
        kernel.adapterBlock.SetBit(34, 8);
        Reopen();
    }
};
ON_EACH_GENERATION(Declarations);

// Each case feeds raw words to the shader as a tangent, scales them into the range of a colour and
// reads the point that lands in the middle of the target. Components a type lacks become 0, 0 and
// 1. For SHORT2, 0xFFE0FFC0 holds -64 in its low half and -32 in its high one; times -1/255 they
// give 0x40 red and 0x20 green, while the missing w of 1 turns negative and is clamped to an alpha
// of 0.
TEST_P(Declarations, ConvertEveryType) {
    const struct {
        D3DDECLTYPE type;
        std::array<uint32_t, 4> words;
        float scale;
        D3DCOLOR expected;
    } kCases[] = {{D3DDECLTYPE_FLOAT1, {0x3F000000, ~0u}, 1, 0xFF800000},
        {D3DDECLTYPE_FLOAT3, {0x3F000000, 0x3E800000, 0x3F800000}, 1, 0xFF8040FF},
        {D3DDECLTYPE_D3DCOLOR, {0x10203040}, 1, 0x10203040},
        {D3DDECLTYPE_UBYTE4, {0x10203040}, 1 / 255.0f, 0x10403020},
        {D3DDECLTYPE_UBYTE4N, {0x10203040}, 1, 0x10403020},
        {D3DDECLTYPE_SHORT2, {0xFFE0FFC0}, -1 / 255.0f, 0x00402000},
        {D3DDECLTYPE_SHORT4, {0x00200040, 0x00800010}, 1 / 255.0f, 0x80402010},
        {D3DDECLTYPE_SHORT2N, {0x20004000}, 1, 0xFF804000},
        {D3DDECLTYPE_SHORT4N, {0xE000C000, 0x8001F000}, -1, 0xFF804020},
        {D3DDECLTYPE_USHORT2N, {0x20004000}, 1, 0xFF402000},
        {D3DDECLTYPE_USHORT4N, {0x20004000, 0x8000F000}, 1, 0x804020F0},
        {D3DDECLTYPE_UDEC3, {0x10 << 20 | 0x20 << 10 | 0x40}, 1 / 255.0f, 0x01402010},
        {D3DDECLTYPE_FLOAT16_2, {0x34003800}, 1, 0xFF804000},
        {D3DDECLTYPE_FLOAT16_4, {0x34003800, 0x38003C00}, 1, 0x808040FF}};
    // The registers run against the order of the elements, so they can only be matched by usage
    // and index.
    UseVertexShader(R"(vs_2_0
        dcl_position v3
        dcl_tangent5 v1
        mov oPos, v3
        mul oD0, v1, c0.x)");
    for (const auto& [type, words, scale, expected] : kCases) {
        const struct {
            float position[4];
            std::array<uint32_t, 4> words;
        } point[] = {{{0, 0, 0, 1}, words}};
        device->SetVertexFormat(
            {{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITION}, {type, D3DDECLUSAGE_TANGENT, 5}});
        device->SetVertexShaderConstantF(0, {{scale}});
        device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, point);
        EXPECT_THAT(Pixel(8, 8), IsColour(expected)) << "type " << int{type};
    }
}

TEST_P(Declarations, LeaveOutElementsThatCannotBe) {
    // Filler elements name stream 16, one past the last that Direct3D 9 has, and claim the
    // position that element 1 really supplies.
    std::vector<D3DDDIVERTEXELEMENT> elements(66, {16, 0, D3DDECLTYPE_FLOAT4, 0, 0, 0});
    elements[1] = {0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITIONT, 0};
    // Neither the type nor the usage exists.
    elements[2] = {0, 0, 200, 0, 200, 0};
    // A usage index of 16 is out of range. Were it taken for colour 0, the pixel would show the 22
    // at offset 20.
    elements[3] = {0, 20, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 16};
    // This is the 64th element, the last that a declaration may have, and it reads the 11 at
    // offset 16. The next one claims the same colour from offset 20 but comes too late to count.
    elements[63] = {0, 16, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0};
    elements[64] = {0, 20, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0};
    device->SetVertexDeclaration(device->CreateVertexDeclaration(elements));
    device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, std::array{SVertex{3, 3, 0, 1, 11, 22, 0, 0}});
    EXPECT_EQ(Pixel(3, 3), 11u);
}

// The pixel shader stays bound while the vertex shaders change, so each new pair has to be linked
// afresh. With c0 as the normal and c1 as the texture coordinate, v0 * 0.5 + v4 is (0.25, 0.5,
// 0.25, 0.5), or 0x80408040. Swapped inputs would give another colour.
TEST_P(Declarations, LinkShadersOfModel3ByTheirSemantics) {
    UsePixelShader(R"(ps_3_0
        dcl_texcoord3 v0
        dcl_normal v4
        mad oC0, v0, v4.w, v4)");
    // The second shader puts the two outputs in the opposite order and has a colour between them
    // that the pixel shader does not read.
    for (const std::string outputs :
        {"dcl_normal o1\n dcl_texcoord3 o5\n mov o1, c0\n mov o5, c1\n",
            "dcl_texcoord3 o1\n dcl_color o2\n dcl_normal o3\n mov o1, c1\n mov o2, c1\n mov o3, "
            "c0\n"}) {
        UseVertexShader("vs_3_0\n dcl_position v0\n dcl_position o0\n" + outputs + "mov o0, v0");
        device->SetVertexShaderConstantF(0, {{0.25f, 0, 0, 0.5f}, {0, 1, 0.5f, 0}});
        device->Clear(D3DCLEAR_TARGET, 0);
        DrawClipSpaceQuad();
        EXPECT_THAT(Pixel(5, 5), IsColour(0x80408040)) << outputs;
    }
}

// A missing diffuse colour has to be white and a missing specular one black: the texel is
// multiplied by the first and has the second added, and must come out unchanged. This holds for
// transformed vertices as well as for a shader that writes no colours.
TEST_P(Declarations, WithoutColoursStandForWhiteOnesThatNothingShinesOn) {
    sim::SResource* texture = device->CreateTexture(1, 1);
    device->Write(texture, std::array{0x80204060u});
    device->SetTexture(0, texture);
    device->SetRenderState(D3DRS_SPECULARENABLE, TRUE);
    device->SetVertexFormat({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT},
        {D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_TEXCOORD}});
    const float point[][6] = {{3, 3, 0, 1, 0.5f, 0.5f}};
    device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, point);
    EXPECT_EQ(Pixel(3, 3), 0x80204060u);

    UseVertexShader(R"(vs_1_1
        dcl_position v0
        dcl_texcoord v1
        mov oPos, v0
        mov oT0, v1)");
    DrawClipSpaceQuad();
    EXPECT_EQ(Pixel(5, 5), 0x80204060u);
}

// Transformed vertices bypass the bound shader, or the left half would turn red from c0. The last
// quad shows that the shader is back in force without being set again.
TEST_P(Declarations, PassTransformedVerticesByTheApplicationsShader) {
    UseVertexShader(R"(vs_1_1
        dcl_position v0
        mov oPos, v0
        mov oD0, c0)");
    device->SetVertexShaderConstantF(0, {{1, 0, 0, 1}});
    DrawClipSpaceQuad();
    DrawQuad(0xFF00FF00, 0.5f, {0, 0, 8, 16});
    EXPECT_EQ(Pixel(3, 3), 0xFF00FF00);
    EXPECT_EQ(Pixel(12, 3), 0xFFFF0000);
    DrawClipSpaceQuad();
    EXPECT_EQ(Pixel(3, 3), 0xFFFF0000);
}

// The triangle reaches over both sides of the target, and its corners differ in their reciprocal
// W, so clipping and perspective both affect the colours being compared.
TEST_P(Declarations, DrawTheSameThroughTheirOwnShader) {
    const auto draw = [&] {
        // Set within the lambda, because the second draw comes after Reopen.
        SetVertexFormat();
        device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1,
            std::array<SVertex, 3>{
                {{-4, 1, 0.5f, 1, 0xFFFF0000, 0, 0, 0}, {30, 2, 0.5f, 0.25f, 0xFF00FF00, 0, 0, 0},
                    {1, 14, 0.5f, 0.5f, 0xFF0000FF, 0, 0, 0}}});
        return Pixels();
    };
    const sim::SImage plain = draw();
    ClipTransformedVerticesByShader();
    const sim::SImage passed = draw();
    for (UINT i = 0; i < kSide * kSide; ++i)
        ASSERT_THAT(passed.At(i % kSide, i / kSide), IsColour(plain.At(i % kSide, i / kSide))) << i;
}

TEST_P(Declarations, StayInForceWhenTheyAreDeleted) {
    ClipTransformedVerticesByShader();
    const auto elements = sim::PackElements(
        {{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT}, {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR}});
    // Two elements; the driver fills in the handle, which the test keeps for deleting the
    // declaration later.
    D3DDDIARG_CREATEVERTEXSHADERDECL declaration = {2, nullptr};
    device->Call(&Funcs::pfnCreateVertexShaderDecl, &declaration, elements.data());
    device->Call(&Funcs::pfnSetVertexShaderDecl, declaration.ShaderHandle);
    const auto draw = [&](D3DCOLOR colour) {
        device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1,
            std::array<SVertex, 3>{{{0, 0, 0, 1, colour, 0, 0, 0}, {9, 0, 0, 1, colour, 0, 0, 0},
                {0, 9, 0, 1, colour, 0, 0, 0}}});
        return Pixel(2, 2);
    };
    // The colours differ so that the pixel left by this draw cannot pass for the one made after
    // the deletion.
    EXPECT_EQ(draw(5), 5u);
    device->Call(&Funcs::pfnDeleteVertexShaderDecl, declaration.ShaderHandle);
    EXPECT_EQ(draw(6), 6u);
}

} // namespace
