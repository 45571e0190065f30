// Texture stages by chance, with and without textures, give what the meaning of each stage says.
#include <sstream>

#include "stage_operations.h"
#include "support/seeds.h"
#include "support/shader_model/chance.h"

namespace {

constexpr UINT kStageCount = 8;
constexpr const char* kArguments[] = {
    "DIFFUSE", "CURRENT", "TEXTURE", "TFACTOR", "SPECULAR", "TEMP", "CONSTANT"};
// What these do takes more than the stage's own arguments.
constexpr std::pair<UINT, const char*> kOtherOperations[] = {{D3DTOP_DISABLE, "DISABLE"},
    {D3DTOP_PREMODULATE, "PREMODULATE"}, {D3DTOP_BUMPENVMAP, "BUMPENVMAP"},
    {D3DTOP_BUMPENVMAPLUMINANCE, "BUMPENVMAPLUMINANCE"}};

struct SFunction {
    UINT operation = D3DTOP_DISABLE;
    std::array<UINT, 3> arguments = {}; // by their numbers

    bool IsBump() const {
        return operation == D3DTOP_BUMPENVMAP || operation == D3DTOP_BUMPENVMAPLUMINANCE;
    }
    bool ReadsTexture(UINT number) const {
        return (arguments[number] & D3DTA_SELECTMASK) == D3DTA_TEXTURE;
    }
};

struct STexture {
    const char* kind;
    bool hasAlpha;
    D3DCOLOR texel, projectedTexel;
    sim::SResource* resource;
};

struct SStage {
    SFunction colour, alpha;
    bool writesTemporary = false;
    D3DCOLOR constant = 0;
    const STexture* texture = nullptr;
    UINT transform = 0; // D3DTTFF flags
    float luminanceScale = 0, luminanceOffset = 0;

    D3DCOLOR ReadTexel() const {
        return transform & D3DTTFF_PROJECTED ? texture->projectedTexel : texture->texel;
    }
};

struct SPicture {
    std::array<SStage, kStageCount> stages;
    D3DCOLOR diffuse, specular, factor;
    bool addsSpecular;
    // Stage 0 as the oldest interfaces set it.
    bool modulatesAsOfOld;
};

SColour Clamped(const SColour& colour) {
    return colour.Zip(0, [](float x, float) { return std::clamp(x, 0.0f, 1.0f); });
}

class CMeaning {
public:
    CMeaning(const SPicture& picture, uint32_t generation)
        : picture_(picture), stages_(picture.stages), generation_(generation) {
        // Without a texture, the diffuse colour stands for it.
        for (const SStage& stage : stages_)
            texels_.push_back(SColour::Of(stage.texture ? stage.ReadTexel() : picture.diffuse));
        if (picture.modulatesAsOfOld) {
            const STexture* texture = stages_[0].texture;
            stages_[0].colour = {D3DTOP_MODULATE, {0, D3DTA_TEXTURE, D3DTA_DIFFUSE}};
            stages_[0].alpha = stages_[0].colour;
            stages_[0].alpha.operation =
                texture && !texture->hasAlpha ? D3DTOP_SELECTARG2 : D3DTOP_SELECTARG1;
        }
    }

    SColour Compute() {
        for (stage_ = 0; !IsEnd(stage_); ++stage_) {
            if (!IsLeftOut(stages_[stage_]))
                RunStage(stages_[stage_]);
        }
        const SColour specular = SColour::Of(picture_.specular);
        return picture_.addsSpecular ? (current_ + specular).WithAlpha(current_.a) : current_;
    }

private:
    // A stage that wants a texture first and has none ends the blending.
    bool IsEnd(UINT stage) const {
        if (stage == kStageCount)
            return true;
        const SFunction& colour = stages_[stage].colour;
        return colour.operation == D3DTOP_DISABLE ||
               (!stages_[stage].texture && colour.operation != D3DTOP_SELECTARG2 &&
                   colour.ReadsTexture(1));
    }
    // Later generations skip a stage that lacks its second argument.
    bool IsLeftOut(const SStage& stage) const {
        const auto lacksArgument = [](const SFunction& function) {
            return function.ReadsTexture(2) && !function.IsBump() &&
                   function.operation != D3DTOP_SELECTARG1 &&
                   function.operation != D3DTOP_PREMODULATE && function.operation != D3DTOP_DISABLE;
        };
        return generation_ > sim::kGeneration6 && !stage.texture &&
               (lacksArgument(stage.colour) || lacksArgument(stage.alpha));
    }

    void RunStage(const SStage& stage) {
        const bool isLast = IsEnd(stage_ + 1);
        hasNextTexture_ = !isLast && stages_[stage_ + 1].texture;
        if (stage.colour.operation == D3DTOP_BUMPENVMAPLUMINANCE && stage.texture &&
            hasNextTexture_) {
            texels_[stage_ + 1] =
                texels_[stage_ + 1] *
                Clamped(texels_[stage_].b * stage.luminanceScale + stage.luminanceOffset);
        }
        SColour& result = stage.writesTemporary && !isLast ? temporary_ : current_;
        const SColour colour = Evaluate(stage.colour, result),
                      alpha = Evaluate(stage.alpha, result);
        const bool isDotProduct = stage.colour.operation == D3DTOP_DOTPRODUCT3;
        result = Clamped(isDotProduct ? colour : colour.WithAlpha(alpha.a));
    }

    SColour Evaluate(const SFunction& function, const SColour& before) const {
        if (function.operation == D3DTOP_DISABLE || function.IsBump())
            return before;
        const SColour x = Read(function.arguments[1]);
        if (function.operation == D3DTOP_PREMODULATE)
            return hasNextTexture_ ? x * texels_[stage_ + 1] : x;
        const auto* entry =
            std::ranges::find(kStageOperations, function.operation, &SStageOperation::operation);
        return entry->compute({x, Read(function.arguments[2]), Read(function.arguments[0]),
            {SColour::Of(picture_.diffuse), current_, texels_[stage_],
                SColour::Of(picture_.factor)}});
    }

    SColour Read(UINT argument) const {
        const SColour registers[] = {SColour::Of(picture_.diffuse), current_, texels_[stage_],
            SColour::Of(picture_.factor), SColour::Of(picture_.specular), temporary_,
            SColour::Of(stages_[stage_].constant)};
        const SColour& value = registers[argument & D3DTA_SELECTMASK];
        const SColour read = argument & D3DTA_ALPHAREPLICATE ? SColour(value.a) : value;
        return argument & D3DTA_COMPLEMENT ? 1 - read : read;
    }

    const SPicture& picture_;
    std::array<SStage, kStageCount> stages_;
    const uint32_t generation_;
    std::vector<SColour> texels_;
    SColour current_ = SColour::Of(picture_.diffuse), temporary_ = 0;
    UINT stage_ = 0;
    bool hasNextTexture_ = false;
};

std::ostream& operator<<(std::ostream& out, const SFunction& function) {
    for (const auto& [operation, name] : kOtherOperations)
        out << (operation == function.operation ? name : "");
    for (const SStageOperation& entry : kStageOperations)
        out << (entry.operation == function.operation ? entry.name : "");
    for (const UINT number : {1, 2, 0}) {
        const UINT argument = function.arguments[number];
        out << (number == 1 ? "(" : ", ") << (argument & D3DTA_COMPLEMENT ? "1-" : "")
            << kArguments[argument & D3DTA_SELECTMASK]
            << (argument & D3DTA_ALPHAREPLICATE ? ".a" : "");
    }
    return out << ")";
}

std::ostream& operator<<(std::ostream& out, const SPicture& picture) {
    out << std::hex << "diffuse " << picture.diffuse << ", specular " << picture.specular
        << (picture.addsSpecular ? " (added)" : "") << ", factor " << picture.factor
        << (picture.modulatesAsOfOld ? ", D3DTBLEND_MODULATE" : "");
    for (const SStage& stage : picture.stages) {
        if (stage.colour.operation == D3DTOP_DISABLE && !picture.modulatesAsOfOld)
            break;
        out << "\n" << stage.colour << " | " << stage.alpha;
        if (stage.writesTemporary)
            out << " to TEMP";
        out << ", constant " << stage.constant;
        if (stage.texture)
            out << ", " << stage.texture->kind << " " << stage.ReadTexel();
    }
    return out;
}

class RandomStages : public StateTest {
protected:
    void SetUp() override {
        StateTest::SetUp();
        const auto addFlat = [&](const char* kind, D3DCOLOR texel, D3DCOLOR projected,
                                 D3DDDIFORMAT format) {
            const bool hasAlpha = format == D3DDDIFMT_A8R8G8B8;
            sim::SResource* resource = device->CreateTexture(2, 1, 1, format);
            device->Write(resource, std::array{texel, projected});
            const D3DCOLOR opaque = hasAlpha ? 0 : 0xFF000000;
            textures_.push_back({kind, hasAlpha, texel | opaque, projected | opaque, resource});
        };
        const auto addOther = [&](const char* kind, D3DCOLOR texel, sim::SResource* resource) {
            for (UINT face = 0; face < resource->subresources.size(); ++face)
                device->Write(resource, std::array{texel}, face);
            textures_.push_back({kind, true, texel, texel, resource});
        };
        addFlat("flat", 0xB0683090, 0x20B8F030, D3DDDIFMT_A8R8G8B8);
        addFlat("flat", 0x40E0A0C8, 0xC8405810, D3DDDIFMT_A8R8G8B8);
        addFlat("opaque", 0x3080D060, 0x5010E0B0, D3DDDIFMT_X8R8G8B8);
        addOther("cube", 0x90F04080, device->CreateCubeTexture(1));
        addOther("volume", 0xD820B0F0, device->CreateVolumeTexture(1, 1, 1));
        for (UINT stage = 0; stage < kStageCount; ++stage)
            SetStage(stage, {{D3DTSS_TEXCOORDINDEX, 0}});
        device->SetVertexFormat({{D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_POSITIONT},
            {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 0},
            {D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 1},
            {D3DDECLTYPE_FLOAT4, D3DDECLUSAGE_TEXCOORD}});
    }

    SPicture Choose(uint32_t seed) {
        shader_model::CChance chance(seed);
        const auto chooseColour = [&] { return D3DCOLOR{chance.Below(~0u)}; };
        SPicture picture;
        for (SStage& stage : picture.stages) {
            stage.colour = ChooseFunction(chance, true);
            stage.alpha = ChooseFunction(chance, false);
            stage.writesTemporary = chance.OneIn(5);
            stage.constant = chooseColour();
            if (!chance.OneIn(3))
                stage.texture = &textures_[chance.Below(textures_.size())];
            constexpr UINT kTransforms[] = {
                0, 2, D3DTTFF_PROJECTED, D3DTTFF_PROJECTED | 3, D3DTTFF_PROJECTED | 4};
            stage.transform = kTransforms[chance.Below(std::size(kTransforms))];
            stage.luminanceScale = chance.Below(5) / 4.0f;
            stage.luminanceOffset = chance.Below(3) / 4.0f;
        }
        picture.diffuse = chooseColour();
        picture.specular = chooseColour();
        picture.factor = chooseColour();
        picture.addsSpecular = chance.OneIn(4);
        picture.modulatesAsOfOld = chance.OneIn(8);
        return picture;
    }

    D3DCOLOR DrawWith(const SPicture& picture) {
        for (UINT i = 0; i < kStageCount; ++i) {
            const auto& [colour, alpha, writesTemporary, constant, texture, transform, scale,
                offset] = picture.stages[i];
            device->SetTexture(i, texture ? texture->resource : nullptr);
            SetStage(i,
                {{D3DTSS_COLOROP, colour.operation}, {D3DTSS_COLORARG0, colour.arguments[0]},
                    {D3DTSS_COLORARG1, colour.arguments[1]},
                    {D3DTSS_COLORARG2, colour.arguments[2]}, {D3DTSS_ALPHAOP, alpha.operation},
                    {D3DTSS_ALPHAARG0, alpha.arguments[0]}, {D3DTSS_ALPHAARG1, alpha.arguments[1]},
                    {D3DTSS_ALPHAARG2, alpha.arguments[2]},
                    {D3DTSS_RESULTARG, writesTemporary ? D3DTA_TEMP : D3DTA_CURRENT},
                    {D3DTSS_CONSTANT, constant}, {D3DTSS_TEXTURETRANSFORMFLAGS, transform},
                    {D3DTSS_BUMPENVLSCALE, std::bit_cast<UINT>(scale)},
                    {D3DTSS_BUMPENVLOFFSET, std::bit_cast<UINT>(offset)}});
        }
        Set({{D3DRS_TEXTUREFACTOR, picture.factor}, {D3DRS_SPECULARENABLE, picture.addsSpecular}});
        if (picture.modulatesAsOfOld)
            Set({{D3DRS_TEXTUREMAPBLEND, D3DTBLEND_MODULATE}});
        // Whichever coordinate divides the first, it leads to the other half of the texture.
        const struct {
            float position[4];
            D3DCOLOR diffuse, specular;
            float coordinates[4];
        } point[] = {
            {{0, 0, 0.5f, 1}, picture.diffuse, picture.specular, {0.3f, 0.5f, 0.5f, 0.5f}}};
        device->DrawPrimitiveUP(D3DPT_POINTLIST, 1, point);
        return Pixel(0, 0);
    }

    // Empty when the picture is right.
    std::string Try(const SPicture& picture) {
        const D3DCOLOR expected = CMeaning(picture, GetParam()).Compute().Packed();
        const D3DCOLOR actual = DrawWith(picture);
        if (IsColour(expected, 2).Matches(actual))
            return "";
        std::ostringstream text;
        text << std::hex << actual << ", not " << expected << ", of " << picture;
        return text.str();
    }

    // Leaves out whole stages, and then what they compute, as long as it still goes wrong.
    SPicture Shrink(SPicture picture) {
        const auto tryWithout = [&](auto leaveOut) {
            SPicture smaller = picture;
            leaveOut(smaller.stages);
            if (!Try(smaller).empty())
                picture = smaller;
        };
        for (UINT i = kStageCount; i--;) {
            tryWithout([&](auto& stages) {
                std::shift_left(stages.begin() + i, stages.end(), 1);
                stages.back() = {};
            });
        }
        const SFunction kKeep = {D3DTOP_SELECTARG1, {0, D3DTA_CURRENT, 0}};
        for (UINT i = 0; i < kStageCount; ++i) {
            if (picture.stages[i].colour.operation == D3DTOP_DISABLE)
                break;
            tryWithout([&](auto& stages) { stages[i].colour = kKeep; });
            tryWithout([&](auto& stages) { stages[i].alpha = kKeep; });
        }
        return picture;
    }

private:
    static SFunction ChooseFunction(shader_model::CChance& chance, bool isColour) {
        SFunction function;
        if (chance.OneIn(6)) {
            function.operation = kOtherOperations[chance.Below(isColour ? 4 : 2)].first;
        } else {
            const SStageOperation* entry;
            do
                entry = &kStageOperations[chance.Below(std::size(kStageOperations))];
            while (entry->isForColourOnly && !isColour);
            function.operation = entry->operation;
        }
        for (UINT& argument : function.arguments) {
            argument = chance.Below(std::size(kArguments));
            if (chance.OneIn(4))
                argument |= D3DTA_COMPLEMENT;
            if (chance.OneIn(4))
                argument |= D3DTA_ALPHAREPLICATE;
        }
        return function;
    }

    std::vector<STexture> textures_;
};
ON_EACH_GENERATION(RandomStages);

TEST_P(RandomStages, BlendAsTheyMean) {
    int failures = 0;
    for (const uint32_t seed : GetSeeds(100)) {
        const SPicture picture = Choose(seed);
        if (Try(picture).empty())
            continue;
        ADD_FAILURE() << "seed " << seed << ": " << Try(Shrink(picture));
        ASSERT_LT(++failures, 3);
    }
}

} // namespace
