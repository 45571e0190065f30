#include "stage_operations.h"

namespace {

constexpr D3DCOLOR kDiffuse = 0x60204870, kSpecular = 0x30905010, kTexel = 0xB0683090,
                   kFactor = 0x40C0A050, kConstant = 0xD0103860;

class TextureStages : public StateTest {
protected:
    void SetUp() override {
        StateTest::SetUp();
        for (UINT stage = 0; stage < 8; ++stage)
            device->SetTexture(stage, Texture(1, 1, {kTexel}));
        Set({{D3DRS_TEXTUREFACTOR, kFactor}});
    }
    void Use(UINT stage, UINT operation, UINT first, UINT second = 0, UINT third = 0) {
        SetStage(stage,
            {{D3DTSS_COLOROP, operation}, {D3DTSS_COLORARG1, first}, {D3DTSS_COLORARG2, second},
                {D3DTSS_COLORARG0, third}, {D3DTSS_ALPHAOP, operation}, {D3DTSS_ALPHAARG1, first},
                {D3DTSS_ALPHAARG2, second}, {D3DTSS_ALPHAARG0, third}});
    }
    void Expect(const SColour& expected) {
        EXPECT_THAT(Dot(kDiffuse, kSpecular), IsColour(expected.Packed()));
    }

    const SColour diffuse = SColour::Of(kDiffuse), specular = SColour::Of(kSpecular),
                  texel = SColour::Of(kTexel), factor = SColour::Of(kFactor);
};
ON_EACH_GENERATION(TextureStages);

TEST_P(TextureStages, ComputeEachOperation) {
    const SStageInputs inputs = {texel, diffuse, factor, {diffuse, 1 - specular, texel, factor}};
    Use(0, D3DTOP_SELECTARG1, D3DTA_SPECULAR | D3DTA_COMPLEMENT);
    for (const auto& [name, operation, compute, isForColourOnly] : kStageOperations) {
        SCOPED_TRACE(name);
        const SColour result = compute(inputs);
        Use(1, operation, D3DTA_TEXTURE, D3DTA_DIFFUSE, D3DTA_TFACTOR);
        if (!isForColourOnly)
            Expect(result);
        // A dot product goes into the alpha as well, whatever that has for an operation.
        SetStage(1, {{D3DTSS_ALPHAOP, D3DTOP_SELECTARG2}});
        Expect(operation == D3DTOP_DOTPRODUCT3 ? result : result.WithAlpha(diffuse.a));
    }
}

TEST_P(TextureStages, ReadEachArgumentWithEachModifier) {
    const std::pair<UINT, SColour> kArguments[] = {{D3DTA_DIFFUSE, diffuse},
        {D3DTA_CURRENT, texel * diffuse}, {D3DTA_TEXTURE, texel}, {D3DTA_TFACTOR, factor},
        {D3DTA_SPECULAR, specular}, {D3DTA_TEMP, texel * factor},
        {D3DTA_CONSTANT, SColour::Of(kConstant)}};
    Use(0, D3DTOP_MODULATE, D3DTA_TEXTURE, D3DTA_CURRENT);
    Use(1, D3DTOP_MODULATE, D3DTA_TEXTURE, D3DTA_TFACTOR);
    SetStage(1, {{D3DTSS_RESULTARG, D3DTA_TEMP}});
    SetStage(2, {{D3DTSS_CONSTANT, kConstant}});
    for (const auto& [argument, value] : kArguments) {
        for (const UINT modifiers : {0x00, 0x10, 0x20, 0x30}) {
            SCOPED_TRACE(argument | modifiers);
            Use(2, D3DTOP_SELECTARG1, argument | modifiers);
            const SColour read = modifiers & D3DTA_ALPHAREPLICATE ? SColour(value.a) : value;
            Expect(modifiers & D3DTA_COMPLEMENT ? 1 - read : read);
        }
    }
}

TEST_P(TextureStages, ClampBetweenThemAndEndAtTheFirstThatIsOff) {
    Use(0, D3DTOP_SUBTRACT, D3DTA_DIFFUSE, D3DTA_TEXTURE);
    SColour expected = SColour::Of((diffuse - texel).Packed());
    for (UINT stage = 1; stage < 8; ++stage) {
        const bool adds = stage % 3 == 1;
        Use(stage, adds ? D3DTOP_ADD : D3DTOP_MODULATE, D3DTA_TEXTURE, D3DTA_CURRENT);
        expected = (adds ? expected + texel : expected * texel).Zip(1, [](float x, float y) {
            return std::min(x, y);
        });
        SCOPED_TRACE(stage);
        Expect(expected);
    }
    SetStage(0, {{D3DTSS_COLOROP, D3DTOP_DISABLE}});
    Expect(diffuse);
    Set({{D3DRS_SPECULARENABLE, TRUE}});
    Expect((diffuse + specular).WithAlpha(diffuse.a));
}

TEST_P(TextureStages, ABumpMapMovesTheCoordinatesOfTheNext) {
    const std::vector<D3DCOLOR> texels = {0xFF102030, 0xFF405060, 0xFF708090, 0xFFA0B0C0};
    device->SetTexture(1, Texture(2, 2, texels));
    sim::SResource* bumps = device->CreateTexture(1, 1, 1, D3DDDIFMT_L6V5U5);
    device->Write(bumps, std::array<WORD, 1>{0x8308}); // about du 1/2, dv -1/2, luminance 1/2
    device->SetTexture(0, bumps);
    SetStage(1, {{D3DTSS_TEXCOORDINDEX, 0}});
    Use(1, D3DTOP_SELECTARG1, D3DTA_TEXTURE);
    const auto setMatrix = [&](std::array<float, 4> matrix) {
        for (UINT i = 0; i < 4; ++i)
            SetStage(0, {{D3DTSS_BUMPENVMAT00 + i, std::bit_cast<UINT>(matrix[i])}});
    };

    SetStage(0, {{D3DTSS_COLOROP, D3DTOP_BUMPENVMAP}});
    setMatrix({0.5f, 0, 0, 0.5f});
    Expect(SColour::Of(texels[1]));
    setMatrix({0, 0.5f, 0.5f, 0});
    Expect(SColour::Of(texels[2]));
    SetStage(0, {{D3DTSS_COLOROP, D3DTOP_BUMPENVMAPLUMINANCE},
                    {D3DTSS_BUMPENVLSCALE, std::bit_cast<UINT>(0.5f)},
                    {D3DTSS_BUMPENVLOFFSET, std::bit_cast<UINT>(0.25f)}});
    EXPECT_THAT(Dot(kDiffuse) & 0xFFFFFF, IsColour(0x384048));
}

} // namespace
