#include "d3d9/shaders/pixel/texture_blend_state.h"

#include <algorithm>

#include "services/platform_descriptor.h"

namespace D3d {

namespace {

constexpr uint32_t kArgumentModifiers = D3DTA_COMPLEMENT | D3DTA_ALPHAREPLICATE;

// Leaves the stage's destination as it is.
constexpr SBlendFunction kNoFunction;

bool SelectsTexture(uint32_t argument) {
    return (argument & D3DTA_SELECTMASK) == D3DTA_TEXTURE;
}

bool IsBump(const SBlendFunction& function) {
    return function.operation == D3DTOP_BUMPENVMAP ||
           function.operation == D3DTOP_BUMPENVMAPLUMINANCE;
}

bool ReadsOwnTexture(const SBlendFunction& function) {
    return std::ranges::any_of(function.arguments, SelectsTexture) || IsBump(function) ||
           function.operation == D3DTOP_BLENDTEXTUREALPHA ||
           function.operation == D3DTOP_BLENDTEXTUREALPHAPM;
}

bool ReadsNextTexture(const SBlendFunction& function) {
    return IsBump(function) || function.operation == D3DTOP_PREMODULATE;
}

// A stage that wants its texture first and has none ends the blending.
bool IsDisabled(const STexBlendState& state, uint32_t index) {
    if (index == kTextureStageCount)
        return true;
    const SBlendFunction& color = state.stages[index].color;
    return color.operation == D3DTOP_DISABLE ||
           (color.operation != D3DTOP_SELECTARG2 && SelectsTexture(color.arguments[1]) &&
               !state.hasTexture[index]);
}

bool SelectsTextureSecond(const SBlendFunction& function) {
    const bool readsSecondArgument = function.operation != D3DTOP_SELECTARG1 &&
                                     function.operation != D3DTOP_DISABLE &&
                                     function.operation != D3DTOP_PREMODULATE && !IsBump(function);
    return readsSecondArgument && SelectsTexture(function.arguments[2]);
}

// Keeps the arguments that the operation reads.
SBlendFunction Simplify(const SBlendFunction& function, bool hasTexture, bool textureHasAlpha) {
    std::array<uint32_t, 3> arguments = function.arguments;
    for (uint32_t& argument : arguments) {
        argument &= D3DTA_SELECTMASK | kArgumentModifiers;
        if (SelectsTexture(argument) && !hasTexture)
            argument = D3DTA_DIFFUSE | (argument & kArgumentModifiers);
    }
    const uint32_t operation = function.operation;
    switch (operation) {
    case D3DTOP_SELECTARG1:
    case D3DTOP_PREMODULATE:
        return {operation, {0, arguments[1], 0}};
    case D3DTOP_SELECTARG2:
        return {D3DTOP_SELECTARG1, {0, arguments[2], 0}};
    case kTextureAlphaOrSecondArgument:
        return {D3DTOP_SELECTARG1, {0, arguments[!hasTexture || textureHasAlpha ? 1 : 2], 0}};
    case D3DTOP_BUMPENVMAP:
    case D3DTOP_BUMPENVMAPLUMINANCE:
        return hasTexture ? SBlendFunction{operation} : kNoFunction;
    case D3DTOP_MULTIPLYADD:
    case D3DTOP_LERP:
        return {operation, arguments};
    default:
        if (operation > D3DTOP_DISABLE && operation <= D3DTOP_DOTPRODUCT3)
            return {operation, {0, arguments[1], arguments[2]}};
        return kNoFunction;
    }
}

SBlendStage NormalizeStage(const STexBlendState& state, uint32_t index, uint32_t coreGeneration) {
    const SBlendStage& live = state.stages[index];
    const bool hasTexture = state.hasTexture[index];
    SBlendStage stage{.isLast = IsDisabled(state, index + 1)};
    const bool isSkipped = coreGeneration >= Dovr3D::kGeneration7 && !hasTexture &&
                           (SelectsTextureSecond(live.color) || SelectsTextureSecond(live.alpha));
    if (!isSkipped) {
        const bool hasAlpha = state.texturesWithAlpha >> index & 1;
        stage.color = Simplify(live.color, hasTexture, hasAlpha);
        stage.alpha = Simplify(live.alpha, hasTexture, hasAlpha);
    }
    // A dot product goes into all four channels.
    if (stage.color.operation == D3DTOP_DOTPRODUCT3)
        stage.alpha = stage.color;
    else if (IsBump(stage.alpha))
        stage.alpha = kNoFunction;

    if (stage.isLast || !state.hasTexture[index + 1]) {
        for (SBlendFunction* function : {&stage.color, &stage.alpha}) {
            if (IsBump(*function))
                *function = kNoFunction;
            else if (function->operation == D3DTOP_PREMODULATE)
                function->operation = D3DTOP_SELECTARG1;
        }
    }
    stage.resultArgument =
        !stage.isLast && live.resultArgument == D3DTA_TEMP ? D3DTA_TEMP : D3DTA_CURRENT;
    return stage;
}

} // namespace

STexBlendState NormalizeBlendState(const STexBlendState& state, uint32_t coreGeneration) {
    STexBlendState key{.addsSpecular = state.addsSpecular};
    bool isReadByPrevious = false;
    for (uint32_t index = 0; !IsDisabled(state, index); ++index) {
        SBlendStage& stage = key.stages[index] = NormalizeStage(state, index, coreGeneration);
        if (state.hasTexture[index] &&
            (isReadByPrevious || ReadsOwnTexture(stage.color) || ReadsOwnTexture(stage.alpha))) {
            key.hasTexture[index] = true;
            key.samplers[index] = state.samplers[index];
            if (state.stages[index].transformFlags & D3DTTFF_PROJECTED)
                stage.transformFlags = state.stages[index].transformFlags;
        }
        isReadByPrevious = ReadsNextTexture(stage.color) || ReadsNextTexture(stage.alpha);
    }

    constexpr SBlendFunction kDiffuse{D3DTOP_SELECTARG1, {0, D3DTA_DIFFUSE, 0}};
    SBlendStage& first = key.stages[0];
    if (first.isLast && first.color == kDiffuse && first.alpha == kDiffuse)
        first = {};
    return key;
}

} // namespace D3d
