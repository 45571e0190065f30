// Which pixels a primitive covers, and what they get of its vertices.
#include "state_test.h"

namespace {

class Rasterizer : public StateTest {
protected:
    void SetUp() override {
        StateTest::SetUp();
        Set({{D3DRS_ZENABLE, FALSE}});
    }
    static std::vector<SVertex> At(std::initializer_list<std::pair<float, float>> places) {
        std::vector<SVertex> vertices;
        for (const auto& [x, y] : places)
            vertices.push_back({x, y, 0.5f, 1, kWhite, 0, 0, 0});
        return vertices;
    }
};
ON_EACH_GENERATION(Rasterizer);

TEST_P(Rasterizer, DrawsEachTypeOfPrimitiveFromWhereverItsVerticesAre) {
    const struct {
        D3DPRIMITIVETYPE type;
        UINT count;
        std::vector<SVertex> vertices;
        const char* sketch;
    } kCases[] = {
        {D3DPT_POINTLIST, 2, At({{0, 0}, {3, 2}}), "#... .... ...#"},
        {D3DPT_LINELIST, 2, At({{0, 0}, {3, 0}, {0, 2}, {2, 2}}), "#### .... ###."},
        {D3DPT_LINESTRIP, 2, At({{0, 0}, {3, 0}, {3, 2}}), "#### ...# ...#"},
        {D3DPT_TRIANGLELIST, 2, At({{0, 0}, {2, 0}, {0, 2}, {2, 1}, {4, 1}, {4, 3}}),
            "##.. #.## ...#"},
        {D3DPT_TRIANGLESTRIP, 3, At({{0, 2}, {0, 0}, {2, 2}, {2, 0}, {4, 2}}), "##.. ###. ...."},
        {D3DPT_TRIANGLEFAN, 2, At({{1, 0}, {4, 0}, {4, 2}, {1, 2}}), ".### .### ...."},
    };
    for (const auto& [type, count, vertices, sketch] : kCases) {
        SCOPED_TRACE(type);
        Draw(type, count, vertices);
        EXPECT_EQ(Sketch(4, 3), sketch) << "from the program's memory";

        // Behind one that is not used; backwards for the indices.
        std::vector<SVertex> buffer = At({{9, 9}});
        buffer.insert(buffer.end(), vertices.begin(), vertices.end());
        buffer.insert(buffer.end(), vertices.rbegin(), vertices.rend());
        const UINT size = vertices.size();
        std::vector<UINT> indices = {0};
        for (UINT i = size; i--;)
            indices.push_back(i);
        device->SetStreamSource(0, device->CreateVertexBuffer(buffer), 0, sizeof(SVertex));
        device->DrawPrimitive(type, 1, count);
        EXPECT_EQ(Sketch(4, 3), sketch) << "from a buffer";
        for (sim::SResource* list : {device->CreateIndexBuffer(indices),
                 device->CreateIndexBuffer(std::vector<WORD>(indices.begin(), indices.end()))}) {
            device->SetIndices(list);
            device->DrawIndexedPrimitive(type, 1 + size, 0, size, 1, count);
            EXPECT_EQ(Sketch(4, 3), sketch) << "by indices";
        }
    }
}

TEST_P(Rasterizer, FillsOutlinesOrMarksTheTrianglesThatItKeeps) {
    for (const auto& [mode, sketch] : {std::pair{D3DFILL_SOLID, "####. ###.. ##... #.... ....."},
             {D3DFILL_WIREFRAME, "##### #..#. #.#.. ##... #...."},
             {D3DFILL_POINT, "#...# ..... ..... ..... #...."}}) {
        Set({{D3DRS_FILLMODE, mode}});
        Draw(D3DPT_TRIANGLELIST, 2, At({{0, 0}, {4, 0}, {0, 4}, {4, 4}, {4, 1}, {1, 4}}));
        EXPECT_EQ(Sketch(5, 5), sketch) << mode;
    }
}

TEST_P(Rasterizer, LeavesOutTheLastPixelOfALineOnRequest) {
    Set({{D3DRS_LASTPIXEL, FALSE}});
    Draw(D3DPT_LINELIST, 2, At({{0, 0}, {3, 0}, {3, 1}, {0, 1}}));
    EXPECT_EQ(Sketch(4, 2), "###. .###");
}

TEST_P(Rasterizer, SmoothsNoLinesOfSeveralSamples) {
    device->SetDepthStencil(nullptr);
    device->SetRenderTarget(
        0, target = device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_A8R8G8B8, 4));
    std::vector<std::vector<D3DCOLOR>> pictures;
    for (const UINT smooths : {FALSE, TRUE}) {
        Set({{D3DRS_ANTIALIASEDLINEENABLE, smooths}});
        device->Clear(D3DCLEAR_TARGET, 0);
        Draw(D3DPT_LINELIST, 2, At({{1, 8}, {14, 8}, {2, 2}, {13, 6}}));
        pictures.push_back(Pixels().pixels);
    }
    EXPECT_THAT(pictures[0], testing::Contains(testing::Ne(0u)));
    EXPECT_EQ(pictures[0], pictures[1]);
}

TEST_P(Rasterizer, ShadesFlatFromTheVertexThatEachTypeNames) {
    Set({{D3DRS_SHADEMODE, D3DSHADE_FLAT}, {D3DRS_SPECULARENABLE, TRUE}});
    const auto colours = [&](D3DPRIMITIVETYPE type, std::vector<SVertex> vertices) {
        for (UINT i = 0; i < vertices.size(); ++i) {
            vertices[i].diffuse = 0x10 * (i + 1);
            vertices[i].specular = 0x1000 * (i + 1);
        }
        Draw(type, 2, vertices);
        return std::pair(Pixel(3, 0), Pixel(7, 5));
    };
    const std::pair<D3DCOLOR, D3DCOLOR> firstAndSecond = {0x1010, 0x2020};
    EXPECT_EQ(colours(D3DPT_TRIANGLESTRIP, At({{0, 0}, {8, 0}, {0, 8}, {8, 8}})), firstAndSecond);
    EXPECT_EQ(colours(D3DPT_LINESTRIP, At({{0, 0}, {7, 0}, {7, 7}})), firstAndSecond);
    EXPECT_EQ(colours(D3DPT_TRIANGLEFAN, At({{0, 8}, {0, 0}, {8, 0}, {8, 8}})),
        std::pair(0x2020u, 0x3030u));
    EXPECT_EQ(colours(D3DPT_TRIANGLELIST, At({{0, 0}, {8, 0}, {0, 8}, {8, 0}, {8, 8}, {0, 8}})),
        std::pair(0x1010u, 0x4040u));
}

TEST_P(Rasterizer, ShadesSmoothlyInBothOtherModes) {
    constexpr UINT kPhong = 3;
    for (const UINT mode : {UINT{D3DSHADE_GOURAUD}, kPhong}) {
        Set({{D3DRS_SHADEMODE, mode}});
        std::vector<SVertex> line = At({{0, 0}, {16, 0}});
        line[0].diffuse = 0;
        line[1].diffuse = 0x80;
        Draw(D3DPT_LINELIST, 1, line);
        EXPECT_THAT(Pixel(8, 0), IsColour(0x40, 4)) << mode;
    }
}

TEST_P(Rasterizer, ShadesFlatBetweenShadersOfModel3Too) {
    Set({{D3DRS_SHADEMODE, D3DSHADE_FLAT}});
    UseVertexShader("vs_3_0\n dcl_position v0\n dcl_color v1\n dcl_position o0\n dcl_color o1\n"
                    "mov o0, v0\n mov o1, v1");
    UsePixelShader("ps_3_0\n dcl_color v0\n mov oC0, v0");
    device->SetVertexFormat(
        {{D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_POSITION}, {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR}});
    const struct {
        float x, y;
        D3DCOLOR colour;
    } corners[] = {{-1, -1, 0x10}, {-1, 1, 0x20}, {1, -1, 0x30}, {1, 1, 0x40}};
    device->DrawPrimitiveUP(D3DPT_TRIANGLESTRIP, 2, corners);
    EXPECT_EQ(Pixel(2, 12), 0x10u);
    EXPECT_EQ(Pixel(12, 2), 0x20u);
}

TEST_P(Rasterizer, TakesAllOfAColourWhereAPixelIsCovered) {
    device->SetDepthStencil(nullptr);
    device->SetRenderTarget(
        0, target = device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_A8R8G8B8, 4));
    UseVertexShader("vs_3_0\n dcl_position v0\n dcl_color v1\n dcl_position o0\n dcl_color0 o1\n"
                    "dcl_color1 o2\n mov o0, v0\n mov o1, v1\n mov o2, v1");
    device->SetVertexFormat(
        {{D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_POSITION}, {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR}});
    const struct {
        float x, y;
        D3DCOLOR colour;
    } corners[] = {{-1, -1, 0}, {-0.9f, 1, kWhite}, {0.7f, -0.8f, kWhite}};
    for (const char* input : {"color0", "color1"}) {
        UsePixelShader("ps_3_0\n dcl_" + std::string(input) + " v0\n mov oC0, v0");
        device->Clear(D3DCLEAR_TARGET, 0);
        device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, 1, corners);
        const std::vector<D3DCOLOR> pixels = Pixels().pixels;
        EXPECT_GT(std::ranges::count_if(pixels, std::identity()), 50);
        for (const D3DCOLOR pixel : pixels)
            ASSERT_EQ(pixel, (pixel & 0xFF) * 0x01010101) << input;
    }
}

TEST_P(Rasterizer, SpreadsATextureOverASprite) {
    device->SetTexture(0, Texture(2, 2, {1, 2, 3, 4}));
    device->SetRenderStateF(D3DRS_POINTSIZE, 4);
    const auto corners = [&] {
        Draw(D3DPT_POINTLIST, 1, {{3.5f, 3.5f, 0, 1, kWhite, 0, 0.75f, 0.25f}});
        return std::array{Pixel(2, 2), Pixel(5, 2), Pixel(2, 5), Pixel(5, 5)};
    };
    EXPECT_THAT(corners(), testing::Each(2u));
    Set({{D3DRS_POINTSPRITEENABLE, TRUE}});
    EXPECT_THAT(corners(), testing::ElementsAre(1, 2, 3, 4));
    UsePixelShader("ps_2_0\n dcl t3\n dcl_2d s0\n texld r0, t3, s0\n mov oC0, r0");
    device->Clear(D3DCLEAR_TARGET, 0);
    EXPECT_THAT(corners(), testing::ElementsAre(1, 2, 3, 4)) << "in a coordinate that it lacks";
}

TEST_P(Rasterizer, KeepsThePerspectiveOfTexturesWhateverOldProgramsAskFor) {
    std::vector<D3DCOLOR> ramp(256);
    std::iota(ramp.begin(), ramp.end(), 0xFF000000);
    device->SetTexture(0, Texture(256, 1, ramp));
    for (const UINT perspective : {TRUE, FALSE}) {
        Set({{D3DRS_TEXTUREPERSPECTIVE, perspective}});
        Draw(D3DPT_LINELIST, 1,
            {{0, 0, 0.5f, 1, kWhite, 0, 0, 0.5f}, {16, 0, 0.5f, 0.25f, kWhite, 0, 1, 0.5f}});
        // Half way on the target, a fifth of the way to the vertex that is four times as far.
        EXPECT_THAT(Pixel(8, 0), IsColour(0xFF000033, 4)) << perspective;
    }
}

TEST_P(Rasterizer, TakesTheSizeOfAPointFromItsVertex) {
    device->SetVertexFormat(
        {{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT}, {D3DDECLTYPE_FLOAT1, D3DDECLUSAGE_PSIZE}});
    const float points[][5] = {{0.5f, 0.5f, 0, 1, 2}, {4, 1, 0, 1, 3}};
    device->DrawPrimitiveUP(D3DPT_POINTLIST, 2, points);
    EXPECT_EQ(Sketch(7, 4), "##.###. ##.###. ...###. .......");
    device->SetRenderStateF(D3DRS_POINTSIZE_MIN, 4);
    device->SetRenderStateF(D3DRS_POINTSIZE_MAX, 2);
    device->DrawPrimitiveUP(D3DPT_POINTLIST, 2, points);
    EXPECT_EQ(Sketch(7, 4), "##.##.. ##.##.. ....... .......") << "the maximum wins";
    device->SetRenderStateF(D3DRS_POINTSIZE_MIN, 1);
    device->SetRenderStateF(D3DRS_POINTSIZE_MAX, 64);

    UseVertexShader("vs_2_0\n dcl_position v0\n mov oPos, v0\n mov oD0, c0\n mov oPts, c0.x");
    device->SetVertexShaderConstantF(0, {{3, 1, 1, 1}});
    device->SetVertexFormat({{D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_POSITION}});
    const float place[][2] = {{-0.75f, 0.875f}};
    device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, place);
    EXPECT_EQ(Sketch(5, 4), ".###. .###. .###. .....");
}

TEST_P(Rasterizer, MapsClipSpaceOntoTheViewportAndItsDepths) {
    Set({{D3DRS_ZENABLE, TRUE}});
    device->SetViewport(1, 1, 3, 2, 0.25f, 0.5f);
    DrawClipSpaceQuad(0.5f);
    device->SetViewport(0, 0, kSide, kSide);
    EXPECT_EQ(Sketch(5, 4), "..... .###. .###. .....");
    Set({{D3DRS_ZWRITEENABLE, FALSE}});
    DrawQuad(kWhite, 0.38f);
    EXPECT_EQ(Sketch(5, 2), "##### #...#");
    DrawQuad(kWhite, 0.37f);
    EXPECT_EQ(Sketch(5, 2), "##### #####");
}

TEST_P(Rasterizer, ReachesEveryEdgeOfTheLargestTarget) {
    constexpr UINT kLargest = 8192;
    device->SetDepthStencil(nullptr);
    for (const auto& [width, height] : {std::pair{kLargest, 1u}, {1u, kLargest}}) {
        sim::SResource* strip = device->CreateRenderTarget(width, height);
        device->SetRenderTarget(0, strip);
        for (const UINT parts : {1, 2}) {
            device->Clear(D3DCLEAR_TARGET, 0);
            const UINT x = width / parts * (parts - 1), y = height / parts * (parts - 1);
            device->SetViewport(x, y, width - x, height - y);
            DrawClipSpaceQuad();
            const std::vector<D3DCOLOR> pixels = device->ReadPixels(strip).pixels;
            EXPECT_EQ(std::ranges::count(pixels, kWhite), kLargest / parts)
                << width << " x " << height << ", from " << x << ", " << y;
        }
    }
}

TEST_P(Rasterizer, SeesTheEdgeOfAPointOnEachSideOfTheViewport) {
    constexpr float kSize = 255, kOutside = 127.4f, kMiddle = kSide / 2, kLast = kSide - 1;
    device->SetRenderStateF(D3DRS_POINTSIZE, kSize);
    UseVertexShader("vs_2_0\n dcl_position v0\n mov oPos, v0\n mov oD0, c0");
    device->SetVertexShaderConstantF(0, {{1, 1, 1, 1}});
    for (const auto& [x, y] : {std::pair{-kOutside, kMiddle}, {kLast + kOutside, kMiddle},
             {kMiddle, -kOutside}, {kMiddle, kLast + kOutside}}) {
        device->Clear(D3DCLEAR_TARGET, 0);
        device->SetVertexFormat({{D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_POSITION}});
        const float place[][2] = {{x / kMiddle - 1, 1 - y / kMiddle}};
        device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, place);
        EXPECT_EQ(std::ranges::count(Pixels().pixels, kWhite), kSide) << x << ", " << y;
    }
}

// What lies wholly before an edge of the viewport may still cover samples behind it.
TEST_P(Rasterizer, LeavesNoHolesInAMeshAtTheEdgesOfTheViewport) {
    constexpr int kCells = 40;
    Set({{D3DRS_CULLMODE, D3DCULL_NONE}});
    UseVertexShader("vs_2_0\n dcl_position v0\n mov oPos, v0\n mov oD0, c0");
    device->SetVertexShaderConstantF(0, {{1, 1, 1, 1}});
    std::vector<std::array<float, 2>> mesh;
    for (int cell = 0; cell < kCells * kCells; ++cell) {
        for (const auto& [x, y] : {std::pair{0, 0}, {1, 0}, {0, 1}, {1, 0}, {1, 1}, {0, 1}})
            mesh.push_back({(cell % kCells + x) * 2.4f / kCells - 1.21f,
                (cell / kCells + y) * 2.4f / kCells - 1.21f});
    }
    for (const UINT samples : {0, 4}) {
        SCOPED_TRACE(samples);
        target = device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_A8R8G8B8, samples);
        device->SetDepthStencil(nullptr);
        device->SetRenderTarget(0, target);
        device->SetViewport(0, 0, kSide, kSide);
        device->Clear(D3DCLEAR_TARGET, 0);
        device->SetViewport(3, 5, 9, 7);
        device->SetVertexFormat({{D3DDECLTYPE_FLOAT2, D3DDECLUSAGE_POSITION}});
        device->DrawPrimitiveUP(D3DPT_TRIANGLELIST, mesh.size() / 3, mesh);
        const sim::SImage image = Pixels();
        for (UINT y = 0; y < kSide; ++y) {
            for (UINT x = 0; x < kSide; ++x) {
                const bool isInside = 3 <= x && x < 12 && 5 <= y && y < 12;
                ASSERT_EQ(image.At(x, y), isInside ? kWhite : 0) << x << ", " << y;
            }
        }
    }
}

TEST_P(Rasterizer, BiasesDepthByItsSlope) {
    Set({{D3DRS_ZENABLE, TRUE}, {D3DRS_ZWRITEENABLE, FALSE}});
    device->Clear(D3DCLEAR_ZBUFFER, 0, 0.35f);
    std::vector<SVertex> ramp = At({{0, 0}, {8, 0}, {0, 8}});
    ramp[0].z = ramp[2].z = 0;
    ramp[1].z = 0.8f;
    for (const auto& [bias, sketch] :
        {std::pair{0.0f, "####..."}, {2, "##....."}, {-1, "#####.."}}) {
        device->SetRenderStateF(D3DRS_SLOPESCALEDEPTHBIAS, bias);
        Draw(D3DPT_TRIANGLELIST, 1, ramp);
        EXPECT_EQ(Sketch(7, 1), sketch) << bias;
    }
}

} // namespace
