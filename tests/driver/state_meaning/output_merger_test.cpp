// What becomes of a pixel after its shader: the tests, blending, several targets, several samples.
#include "state_test.h"

namespace {

constexpr D3DCOLOR kSource = 0x60C04810, kBackground = 0xB0305098, kFactor = 0x30E08040;

bool Compare(UINT function, UINT value, UINT other) {
    const UINT relation = value < other ? 1 : value == other ? 2 : 4;
    return (function - D3DCMP_NEVER) & relation;
}

class OutputMerger : public StateTest {
protected:
    SColour Weight(UINT factor) const {
        switch (factor) {
        case D3DBLEND_ZERO:
            return 0;
        case D3DBLEND_SRCCOLOR:
            return source;
        case D3DBLEND_SRCALPHA:
            return source.a;
        case D3DBLEND_DESTALPHA:
            return background.a;
        case D3DBLEND_DESTCOLOR:
            return background;
        case D3DBLEND_SRCALPHASAT:
            return SColour(std::min(source.a, 1 - background.a)).WithAlpha(1);
        case D3DBLEND_BLENDFACTOR:
            return SColour::Of(kFactor);
        default: // each stands behind its opposite
            return 1 - Weight(factor - 1);
        }
    }
    SColour Blend(UINT operation, UINT sourceFactor, UINT backgroundFactor) const {
        const SColour x = source * Weight(sourceFactor), y = background * Weight(backgroundFactor);
        return operation == D3DBLENDOP_ADD        ? x + y
               : operation == D3DBLENDOP_SUBTRACT ? x - y
               : operation == D3DBLENDOP_REVSUBTRACT
                   ? y - x
                   : source.Zip(background, [&](float one, float other) {
                         return operation == D3DBLENDOP_MIN ? std::min(one, other)
                                                            : std::max(one, other);
                     });
    }
    D3DCOLOR DotOverBackground(D3DCOLOR colour = kSource, float z = 0.5f) {
        device->Clear(D3DCLEAR_TARGET, kBackground);
        return Dot(colour, 0, z);
    }
    // The depth and the stencil stay as they are.
    bool HasStencil(UINT value) {
        Set({{D3DRS_ZENABLE, FALSE}, {D3DRS_STENCILFUNC, D3DCMP_EQUAL}, {D3DRS_STENCILREF, value},
            {D3DRS_STENCILWRITEMASK, 0}});
        const bool isEqual = DotOverBackground() == kSource;
        Set({{D3DRS_ZENABLE, TRUE}, {D3DRS_STENCILWRITEMASK, 0xFF}});
        return isEqual;
    }

    const SColour source = SColour::Of(kSource), background = SColour::Of(kBackground);
};
ON_EACH_GENERATION(OutputMerger);

TEST_P(OutputMerger, BlendsWithEachFactorAndOperation) {
    constexpr UINT kFactors[] = {D3DBLEND_ZERO, D3DBLEND_ONE, D3DBLEND_SRCCOLOR,
        D3DBLEND_INVSRCCOLOR, D3DBLEND_SRCALPHA, D3DBLEND_INVSRCALPHA, D3DBLEND_DESTALPHA,
        D3DBLEND_INVDESTALPHA, D3DBLEND_DESTCOLOR, D3DBLEND_INVDESTCOLOR, D3DBLEND_SRCALPHASAT,
        D3DBLEND_BLENDFACTOR, D3DBLEND_INVBLENDFACTOR};
    constexpr UINT kCount = std::size(kFactors);
    Set({{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_BLENDFACTOR, kFactor}});
    for (UINT operation = D3DBLENDOP_ADD; operation <= D3DBLENDOP_MAX; ++operation) {
        for (UINT i = 0; i < kCount; ++i) {
            const UINT first = kFactors[i], second = kFactors[(i + operation) % kCount];
            const UINT alphaOperation = 1 + (operation + i) % D3DBLENDOP_MAX;
            SCOPED_TRACE(testing::Message() << operation << " of " << first << ", " << second);
            Set({{D3DRS_BLENDOP, operation}, {D3DRS_SRCBLEND, first}, {D3DRS_DESTBLEND, second},
                {D3DRS_BLENDOPALPHA, alphaOperation}, {D3DRS_SRCBLENDALPHA, second},
                {D3DRS_DESTBLENDALPHA, first}, {D3DRS_SEPARATEALPHABLENDENABLE, FALSE}});
            const SColour expected = Blend(operation, first, second);
            EXPECT_THAT(DotOverBackground(), IsColour(expected.Packed()));
            Set({{D3DRS_SEPARATEALPHABLENDENABLE, TRUE}});
            EXPECT_THAT(DotOverBackground(),
                IsColour(expected.WithAlpha(Blend(alphaOperation, second, first).a).Packed()));
        }
    }
    Set({{D3DRS_BLENDOP, D3DBLENDOP_ADD}, {D3DRS_SEPARATEALPHABLENDENABLE, FALSE},
        {D3DRS_SRCBLEND, D3DBLEND_BOTHINVSRCALPHA}});
    EXPECT_THAT(DotOverBackground(), IsColour(Mix(source.a, background, source).Packed()));
}

TEST_P(OutputMerger, TestsAlphaDepthAndStencilWithEachFunction) {
    constexpr UINT kHeld = 0x80;
    for (UINT function = D3DCMP_NEVER; function <= D3DCMP_ALWAYS; ++function) {
        for (const UINT value : {kHeld - 1, kHeld, kHeld + 1}) {
            SCOPED_TRACE(testing::Message() << function << " of " << value);
            const bool passes = Compare(function, value, kHeld);
            device->Clear(D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0, kHeld / 256.0f, kHeld + 0x10);
            Set({{D3DRS_ZWRITEENABLE, FALSE}, {D3DRS_ZFUNC, function}});
            EXPECT_EQ(DotOverBackground(kSource, value / 256.0f) == kSource, passes) << "depth";
            Set({{D3DRS_ZFUNC, D3DCMP_ALWAYS}, {D3DRS_ALPHATESTENABLE, TRUE},
                {D3DRS_ALPHAFUNC, function}, {D3DRS_ALPHAREF, kHeld}});
            EXPECT_EQ(DotOverBackground(value << 24) != kBackground, passes) << "alpha";
            Set({{D3DRS_ALPHATESTENABLE, FALSE}, {D3DRS_STENCILENABLE, TRUE},
                {D3DRS_STENCILFUNC, function}, {D3DRS_STENCILREF, value},
                {D3DRS_STENCILMASK, 0xEF}});
            EXPECT_EQ(DotOverBackground() == kSource, passes) << "stencil";
            Set({{D3DRS_STENCILENABLE, FALSE}});
        }
    }
}

TEST_P(OutputMerger, TestsAlphaInTheSameStepsInEveryFormat) {
    Set({{D3DRS_ALPHATESTENABLE, TRUE}});
    for (const D3DDDIFORMAT format : {D3DDDIFMT_A8R8G8B8, D3DDDIFMT_A2R10G10B10,
             D3DDDIFMT_A16B16G16R16, D3DDDIFMT_A16B16G16R16F, D3DDDIFMT_A32B32G32R32F}) {
        sim::SResource* surface = device->CreateRenderTarget(kSide, kSide, format);
        for (const UINT reference : {0u, 1u, 0x80u, 0xFEu, 0xFFu}) {
            for (UINT function = D3DCMP_NEVER; function <= D3DCMP_ALWAYS; ++function) {
                Set({{D3DRS_ALPHAFUNC, function}, {D3DRS_ALPHAREF, reference}});
                device->SetRenderTarget(0, surface);
                device->Clear(D3DCLEAR_TARGET, 0);
                // One pixel for each alpha beside the reference.
                std::string expected;
                for (UINT x = 0; x < 3; ++x) {
                    const UINT alpha = std::clamp(int(reference + x) - 1, 0, 0xFF);
                    Draw(D3DPT_POINTLIST, 1,
                        {{float(x), 0, 0.5f, 1, alpha << 24 | 0xFFFFFF, 0, 0, 0}});
                    expected += Compare(function, alpha, reference) ? '#' : '.';
                }
                device->SetRenderTarget(0, target);
                device->Blt(surface, target);
                EXPECT_EQ(Sketch(3, 1), expected)
                    << "format " << format << ", " << function << " of " << reference;
            }
        }
    }
}

// Rounded to 8 bits this alpha would reach the reference.
TEST_P(OutputMerger, TestsAlphaAlikeWithAndWithoutColour) {
    device->SetRenderTarget(
        0, target = device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_A16B16G16R16F));
    UsePixelShader("ps_2_0\n def c0, 1, 1, 1, 0.5005\n mov r0, c0\n mov oC0, r0");
    Set({{D3DRS_ZENABLE, TRUE}, {D3DRS_ALPHATESTENABLE, TRUE}, {D3DRS_ALPHAREF, 0x80},
        {D3DRS_ALPHAFUNC, D3DCMP_GREATEREQUAL}});
    const HANDLE query = device->CreateQuery(D3DDDIQUERYTYPE_OCCLUSION);
    for (const UINT channels : {0xF, 0}) {
        Set({{D3DRS_COLORWRITEENABLE, channels}});
        device->BeginQuery(query);
        DrawQuad(kWhite, 0.25f);
        device->EndQuery(query);
        EXPECT_EQ(device->QueryResult<UINT>(query), 0u) << channels;
    }
}

TEST_P(OutputMerger, ChangesTheStencilByEachOperationOnEachOutcome) {
    const struct {
        UINT operation, before, after, writeMask = 0xFF;
    } kCases[] = {{D3DSTENCILOP_KEEP, 7, 7}, {D3DSTENCILOP_ZERO, 7, 0},
        {D3DSTENCILOP_REPLACE, 7, 0x5A}, {D3DSTENCILOP_REPLACE, 0x87, 0x8A, 0x0F},
        {D3DSTENCILOP_INCRSAT, 7, 8}, {D3DSTENCILOP_INCRSAT, 255, 255},
        {D3DSTENCILOP_DECRSAT, 7, 6}, {D3DSTENCILOP_DECRSAT, 0, 0}, {D3DSTENCILOP_INVERT, 7, 0xF8},
        {D3DSTENCILOP_INCR, 255, 0}, {D3DSTENCILOP_DECR, 0, 255}};
    Set({{D3DRS_STENCILENABLE, TRUE}});
    for (const D3DRENDERSTATETYPE outcome :
        {D3DRS_STENCILFAIL, D3DRS_STENCILZFAIL, D3DRS_STENCILPASS}) {
        for (const auto& [operation, before, after, writeMask] : kCases) {
            device->Clear(D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, 0, 0.5f, before);
            Set({{outcome, operation}, {D3DRS_STENCILREF, 0x5A},
                {D3DRS_STENCILWRITEMASK, writeMask},
                {D3DRS_STENCILFUNC, outcome == D3DRS_STENCILFAIL ? D3DCMP_NEVER : D3DCMP_ALWAYS}});
            Dot(kSource, 0, outcome == D3DRS_STENCILZFAIL ? 0.75f : 0.25f);
            EXPECT_TRUE(HasStencil(after)) << outcome << ": " << operation << " of " << before;
        }
        Set({{outcome, D3DSTENCILOP_KEEP}});
    }
}

TEST_P(OutputMerger, APixelThatFailsTheAlphaTestLeavesDepthAndStencilAlone) {
    Set({{D3DRS_ALPHATESTENABLE, TRUE}, {D3DRS_ALPHAFUNC, D3DCMP_GREATER}, {D3DRS_ALPHAREF, 0x20},
        {D3DRS_STENCILENABLE, TRUE}, {D3DRS_STENCILPASS, D3DSTENCILOP_INCR}});
    EXPECT_EQ(DotOverBackground(0x10FFFFFF, 0.25f), kBackground);
    EXPECT_EQ(DotOverBackground(), kSource);
    EXPECT_TRUE(HasStencil(1));
}

TEST_P(OutputMerger, WritesAndBlendsEachOfFourTargetsUnderItsOwnMask) {
    constexpr D3DRENDERSTATETYPE kMasks[] = {D3DRS_COLORWRITEENABLE, D3DRS_COLORWRITEENABLE1,
        D3DRS_COLORWRITEENABLE2, D3DRS_COLORWRITEENABLE3};
    sim::SResource* targets[4];
    for (UINT i = 0; i < 4; ++i) {
        device->SetRenderTarget(i, targets[i] = device->CreateRenderTarget(kSide, kSide));
        Set({{kMasks[i], 0xFu & ~(1 << i)}});
    }
    UsePixelShader(R"(ps_2_0
        def c0, 0.25098, 0.25098, 0.25098, 0.25098
        dcl v0
        mov oC0, v0
        add r0, v0, v0
        mov oC1, r0
        mov oC2, c0
        add r0, v0, c0
        mov oC3, r0)");
    Set({{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_DESTBLEND, D3DBLEND_ONE}});
    const auto expect = [&](std::array<D3DCOLOR, 4> colours) {
        device->Clear(D3DCLEAR_TARGET, 0x04040404);
        DrawQuad(0x10203040);
        for (UINT i = 0; i < 4; ++i)
            EXPECT_THAT(device->ReadPixels(targets[i]).At(9, 9), IsColour(colours[i])) << i;
    };
    expect({0x14043444, 0x24440484, 0x44444404, 0x04647484});
    UsePixelShader(
        "ps_3_0 \n def c0, 0.25098, 0.25098, 0.25098, 0.25098 \n mov oC0, c0 \n mov oC2, c0");
    expect({0x44044444, 0x04040404, 0x44444404, 0x04040404});
}

TEST_P(OutputMerger, WritesSrgbOnRequestAndBlendsBeforeThat) {
    Set({{D3DRS_SRGBWRITEENABLE, TRUE}});
    EXPECT_THAT(Dot(0x80373737), IsColour(0x80808080));
    Set({{D3DRS_ALPHABLENDENABLE, TRUE}, {D3DRS_DESTBLEND, D3DBLEND_ONE}});
    EXPECT_THAT(Dot(0x00373737), IsColour(0x80B0B0B0));
}

TEST_P(OutputMerger, CoversAndMasksSamplesOneByOne) {
    device->SetRenderTarget(
        0, target = device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_A8R8G8B8, 4));
    device->SetDepthStencil(device->CreateDepthStencil(kSide, kSide, D3DDDIFMT_S8D24, 4));
    const auto drawUpTo = [&](float right) {
        device->Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER, 0);
        Draw(D3DPT_TRIANGLELIST, 1,
            {{right, -20, 0, 1, kWhite, 0, 0, 0}, {right, 20, 0, 1, kWhite, 0, 0, 0},
                {-20, 0, 0, 1, kWhite, 0, 0, 0}});
        return Pixel(4, 4) & 0xFF;
    };
    for (UINT covered = 0; covered <= 4; ++covered)
        EXPECT_NEAR(drawUpTo(3.5f + covered / 4.0f), 255 * covered / 4.0, 1) << covered;
    Set({{D3DRS_MULTISAMPLEMASK, 0b1011}});
    EXPECT_NEAR(drawUpTo(8), 191, 1);
    // All samples then follow the centre of their pixel.
    Set({{D3DRS_MULTISAMPLEMASK, ~0u}, {D3DRS_MULTISAMPLEANTIALIAS, FALSE}});
    EXPECT_EQ(drawUpTo(3.75f), 0u);
    EXPECT_EQ(drawUpTo(4.25f), 255u);
}

// A centre outside the triangle would lie beyond the edge of the program's picture.
TEST_P(OutputMerger, TakesCoordinatesOfOldShadersInsideTheTriangleWhereTheAdapterWants) {
    for (const bool isInside : {false, true}) {
        kernel.adapterBlock.SetBit(34, 16, isInside);
        Reopen();
        target = device->CreateRenderTarget(kSide, kSide, D3DDDIFMT_A8R8G8B8, 4);
        device->SetRenderTarget(0, target);
        device->SetDepthStencil(nullptr);
        UsePixelShader("ps_1_4\n texcrd r0.xyz, t0\n mov r0.a, r0.b");
        // One sample of four, with 0.5 at the edge and 0.6 at the centre.
        Draw(D3DPT_TRIANGLELIST, 1,
            {{3.75f, -20, 0, 1, 0, 0, 0.5f, 0}, {3.75f, 20, 0, 1, 0, 0, 0.5f, 0},
                {-20, 0, 0, 1, 0, 0, 0.5f - 23.75f * 0.4f, 0}});
        const UINT red = Pixel(4, 4) >> 16 & 0xFF;
        EXPECT_EQ(red > 128 / 4, !isInside) << red;
    }
}

} // namespace
