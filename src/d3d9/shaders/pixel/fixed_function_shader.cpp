/*
 * Turns the fixed-function blending of textures into a pixel shader program. Operations, arguments
 * and facts about textures gather in blend_, while colours go straight to constant registers and
 * so take no part in choosing a variant. The base class's Rebuild calls back here: BuildKey joins
 * blend_ with the base's sampler state, the lookup tries that key, and on a miss Compile writes,
 * stores and builds a program. The setters of blending state request no rebuild themselves, so
 * GenerateAndCompile has to follow them.
 */
#include "d3d9/shaders/pixel/fixed_function_shader.h"

#include "d3d9/shaders/pixel/blend_program.h"

namespace D3d {

namespace {

constexpr uint32_t kBlendTableSize = 193;
constexpr uint32_t kCoordinateCountMask = 0x7;

// The colour has alpha in its top byte, then red, green and blue; the constant has alpha last. So
// 0xFF800000 becomes (0.502, 0, 0, 1).
CConstant ColorToConstant(uint32_t color) {
    const auto channel = [&](uint32_t shift) { return (color >> shift & 0xFF) / 255.0f; };
    return MakeConstant(channel(16), channel(8), channel(0), channel(24));
}

} // namespace

DX7PIXELSHADER::DX7PIXELSHADER(const SEnvironment& environment)
    : D3DPIXELSHADER(environment, kBlendProgramVersion), blendVariants_(kBlendTableSize) {
    state_.isFixedFunction = true;
    state_.samplers.fill(
        {.dimension = static_cast<uint8_t>(Dovr3D::EResourceDimension::Texture2D)});
    constants_.DefineLiteral(kZeroRegister, MakeConstant(0, 0, 0, 0));
    // The driver supplies these constants, so that the application's of the same numbers don't
    // count.
    UpdateTextureFactor(0);
    for (uint32_t stage = 0; stage < kTextureStageCount; ++stage) {
        UpdateStageConstant(stage, 0);
        SetBumpEnvMatrix(stage, 0, 0, 0, 0);
        SetBumpEnvLuminance(stage, 0, 0);
    }
}

void DX7PIXELSHADER::SetStageState(uint32_t index, uint32_t state, uint32_t value) {
    if (index >= kTextureStageCount)
        return;
    SBlendStage& stage = blend_.stages[index];
    switch (state) {
    case D3DTSS_COLOROP:
        stage.color.operation = value;
        break;
    case D3DTSS_ALPHAOP:
        stage.alpha.operation = value;
        break;
    case D3DTSS_COLORARG0:
        stage.color.arguments[0] = value;
        break;
    case D3DTSS_COLORARG1:
    case D3DTSS_COLORARG2:
        // The two states have consecutive numbers, so argument 1 goes to slot 1 and argument 2 to
        // slot 2. Slot 0 belongs to argument 0.
        stage.color.arguments[1 + state - D3DTSS_COLORARG1] = value;
        break;
    case D3DTSS_ALPHAARG0:
        stage.alpha.arguments[0] = value;
        break;
    case D3DTSS_ALPHAARG1:
    case D3DTSS_ALPHAARG2:
        stage.alpha.arguments[1 + state - D3DTSS_ALPHAARG1] = value;
        break;
    case D3DTSS_RESULTARG:
        stage.resultArgument = value & D3DTA_SELECTMASK;
        break;
    case D3DTSS_TEXTURETRANSFORMFLAGS:
        // Other bits are dropped, so that they can't make two keys differ. D3DTTFF_PROJECTED | 3
        // is kept whole, and Compile makes a projected transform with the mask 7 of it.
        stage.transformFlags = value & (D3DTTFF_PROJECTED | kCoordinateCountMask);
        break;
    case D3DTSS_CONSTANT:
        UpdateStageConstant(index, value);
        break;
    }
}

void DX7PIXELSHADER::SetStageTexture(uint32_t stage, bool isUsable, bool hasAlpha) {
    if (stage >= kTextureStageCount)
        return;
    blend_.hasTexture[stage] = isUsable;
    blend_.texturesWithAlpha = (blend_.texturesWithAlpha & ~(1u << stage)) | uint32_t{hasAlpha}
                                                                                 << stage;
}

void DX7PIXELSHADER::UpdateTextureFactor(uint32_t color) {
    constants_.SetFloatDirect(kTextureFactorRegister, ColorToConstant(color));
}

void DX7PIXELSHADER::UpdateStageConstant(uint32_t stage, uint32_t color) {
    if (stage < kTextureStageCount)
        constants_.SetFloatDirect(stage, ColorToConstant(color));
}

// Normalises a copy: blend_ must keep what the application set, because a value that doesn't
// matter now may count again after the next change.
STexBlendState DX7PIXELSHADER::BuildKey() const {
    STexBlendState state = blend_;
    state.samplers = state_.samplers;
    return NormalizeBlendState(state, settings_.coreGeneration);
}

// The key is built afresh here and in StoreCompiledVariant, so the state must not change between a
// failed lookup and the store at the end of the build.
bool DX7PIXELSHADER::FindCompiledVariant(SCompiledVariant& variant) const {
    return blendVariants_.Get(BuildKey(), variant);
}

bool DX7PIXELSHADER::StoreCompiledVariant(const SCompiledVariant& variant) {
    return blendVariants_.Add(BuildKey(), variant);
}

void DX7PIXELSHADER::Compile() {
    // The program, the transforms and the sampler mask all come from this one key and so agree.
    // Build translates the stored program with the transforms in state_, so both must be in place
    // before it.
    const STexBlendState key = BuildKey();
    CTokenWriter writer(kBlendProgramVersion);
    WriteBlendProgram(key, writer);
    StoreShaderFunction(writer.Finish());
    for (uint32_t stage = 0; stage < kTextureStageCount; ++stage) {
        const uint32_t flags = key.stages[stage].transformFlags;
        // A count of n coordinates becomes a mask of the n lowest bits: 2 gives 3, 3 gives 7, and
        // 0 gives 0, which stands for no transform.
        state_.transforms[stage] = {
            (flags & D3DTTFF_PROJECTED) != 0, (1u << (flags & kCoordinateCountMask)) - 1};
    }
    Build();
    // The samplers are known without a program, so that the textures are bound even while a failed
    // build is tried again.
    variant_.samplers = 0;
    for (uint32_t stage = 0; stage < kTextureStageCount; ++stage)
        variant_.samplers |= key.hasTexture[stage] << stage;
}

} // namespace D3d
