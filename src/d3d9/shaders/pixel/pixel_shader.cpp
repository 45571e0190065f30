/*
 * Keeps a pixel shader matched to the textures that it samples. The setters called before a draw
 * record facts in state_ and ask for a rebuild when a sampled one changes. Rebuild looks for a
 * variant under the present state and otherwise compiles: Build translates the program, has the
 * state processor make a handle from it and stores the variant. The result is then bound. Derived
 * classes replace the lookup, the store and the compilation, but share this sequence.
 */
#include "d3d9/shaders/pixel/pixel_shader.h"

#include "containers/release.h"
#include "d3d9/shaders/pixel/phase_reorder.h"
#include "d3d9/shaders/pixel/translator_1_3.h"
#include "d3d9/shaders/pixel/translator_1_4.h"
#include "dovr3d/runtime/context/context.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {

D3DPIXELSHADER::D3DPIXELSHADER(const SEnvironment& environment, uint32_t version)
    : CD3dShader(environment, version), variants_(kVariantTableSize) {}

// handles_ owns the handles, while the variant tables and variant_ only point to them. So each is
// destroyed once, whichever table it was stored in.
D3DPIXELSHADER::~D3DPIXELSHADER() {
    for (Dovr3D::CPixelShader* handle : handles_)
        context_->GetStateProcessor()->DestroyPixelShader(handle);
}

void D3DPIXELSHADER::OnFunctionStored() {
    for (uint32_t sampler = 0; sampler < kSamplerCount; ++sampler) {
        // Fills in the declared dimension only where none is known, so what a draw has already
        // told about a texture stays.
        if (state_.samplers[sampler].dimension == 0)
            state_.samplers[sampler].dimension = static_cast<uint8_t>(usage_.dimensions[sampler]);
    }
}

uint32_t D3DPIXELSHADER::TranslateProgram() {
    Dovr3D::CPixelShader* shader;
    const uint32_t result = Dovr3D::CPixelShader::Create(settings_.level, shader);
    if (!Dovr3D::Succeeded(result))
        return result;
    translation_ = shader;
    const auto run = [&](CPixelTranslator&& translator) {
        const uint32_t translated = translator.TranslateProgram();
        // A failed translation leaves the former inputs in place.
        if (Dovr3D::Succeeded(translated))
            inputs_ = translator.GetInputs();
        return translated;
    };
    if (settings_.coreGeneration <= kLastGenerationWithPhases &&
        GetVersion() == D3DPS_VERSION(2, 0)) {
        CTokenWriter writer(GetVersion());
        if (!PSPHASEREORDER(usage_).ReorderPhases(GetTokens(), writer))
            return Dovr3D::kInvalidRequest;
        STokenUsage usage = usage_;
        // The reordered program may use other registers than the scan counted, so the count is
        // raised to all temporaries.
        usage.temporaryCount = kTemporaryCount;
        return run(
            CPixelTranslator({writer.Finish(), usage, settings_, constants_}, state_, *shader));
    }
    const STranslationInput input{GetTokens(), usage_, settings_, constants_};
    // The versions are tested from the newest down. What falls through to the last line is below
    // 1.4, including the ps_1_3 programs of fixed-function blending.
    if (GetVersion() >= D3DPS_VERSION(2, 0))
        return run(CPixelTranslator(input, state_, *shader));
    if (GetVersion() == D3DPS_VERSION(1, 4))
        return run(CPixelTranslator1_4(input, state_, *shader));
    return run(CPixelTranslator1_3(input, state_, *shader));
}

void D3DPIXELSHADER::Build() {
    Translate();
    // Clears the handle before anything can fail, so that a failed build doesn't leave the
    // previous variant looking usable.
    variant_ = {nullptr, usage_.sampled};
    if (translation_) {
        variant_.handle = context_->GetStateProcessor()->CreatePixelShader(
            static_cast<Dovr3D::CPixelShader&>(*translation_));
        // Only the device's thread may have a handle destroyed, but nobody knows this one yet.
        if (variant_.handle && !handles_.Append(variant_.handle))
            Dovr3D::SafeRelease(variant_.handle);
        Dovr3D::SafeRelease(translation_);
    }
    if (!variant_.handle)
        return;
    retries_ = {};
    // A variant that can't be stored works all the same; it is only compiled again next time.
    StoreCompiledVariant(variant_);
}

void D3DPIXELSHADER::Rebuild() {
    // Cleared even if the build then fails; from there on, the missing handle and retries_ decide
    // when RebuildIfDirty tries again.
    isRebuildPending_ = false;
    if (FindCompiledVariant(variant_)) {
        // What became of another variant's build says nothing of this one.
        isUsable_ = true;
        retries_ = {};
    } else {
        Compile();
    }
    // usage_ may still describe the variant compiled last, not the one just found. UpdateSampler
    // and the key go by this mask, so it has to be that of the present variant.
    usage_.sampled = variant_.samplers;
    if (state_.isFixedFunction)
        usage_.samplers = variant_.samplers;
    // Without a handle this leaves the previous shader bound, and UploadConstants answers false.
    BindToStateProcessor();
}

void D3DPIXELSHADER::BindToStateProcessor() {
    if (variant_.handle)
        context_->GetStateProcessor()->SetPixelShader(variant_.handle);
}

SSamplerStateKey D3DPIXELSHADER::BuildSamplerStateKey() const {
    SSamplerStateKey key{.hasCentroidTexCoords = state_.hasCentroidTexCoords};
    for (uint32_t sampler = 0; sampler < kSamplerCount; ++sampler) {
        // Samplers that the program doesn't use keep default entries, so their textures can't
        // split the variants. With the mask 0b101, a change at sampler 1 gives the same key.
        if (usage_.sampled >> sampler & 1) {
            key.dimensions[sampler] = state_.samplers[sampler].dimension;
            key.comparesShadow[sampler] = state_.samplers[sampler].comparesShadow;
            key.fetchesFour[sampler] = state_.samplers[sampler].fetchesFour;
        }
    }
    return key;
}

bool D3DPIXELSHADER::FindCompiledVariant(SCompiledVariant& variant) const {
    return variants_.Get(BuildSamplerStateKey(), variant);
}

bool D3DPIXELSHADER::StoreCompiledVariant(const SCompiledVariant& variant) {
    return variants_.Add(BuildSamplerStateKey(), variant);
}

template <class Field>
void D3DPIXELSHADER::UpdateSampler(uint32_t sampler, Field SSamplerVariant::*field, Field value) {
    // The value is recorded even for a sampler that isn't sampled, but asks for no rebuild there.
    // The flag is only ever raised here: a value that changes and changes back still leads to a
    // rebuild, which then finds the old variant.
    if (sampler < kSamplerCount && std::exchange(state_.samplers[sampler].*field, value) != value)
        isRebuildPending_ |= usage_.sampled >> sampler & 1;
}

void D3DPIXELSHADER::UpdateSamplerDimension(
    uint32_t sampler, Dovr3D::EResourceDimension dimension) {
    UpdateSampler(sampler, &SSamplerVariant::dimension, static_cast<uint8_t>(dimension));
}

void D3DPIXELSHADER::SetSamplerShadowCompare(uint32_t sampler, bool on) {
    UpdateSampler(sampler, &SSamplerVariant::comparesShadow, on);
}

void D3DPIXELSHADER::SetSamplerFetch4(uint32_t sampler, bool on) {
    UpdateSampler(sampler, &SSamplerVariant::fetchesFour, on);
}

void D3DPIXELSHADER::SetSamplerFilterFlags(uint32_t sampler, bool isEligible, bool readsOneLevel) {
    if (sampler >= kSamplerCount)
        return;
    // Replaces the sampler's bit, which is set only if both conditions hold. It is no part of the
    // key and asks for no rebuild.
    state_.shadowFilterSamplers &= ~(1u << sampler);
    state_.shadowFilterSamplers |= uint32_t{isEligible && readsOneLevel} << sampler;
}

void D3DPIXELSHADER::SetCentroidTexCoords(bool on) {
    if (GetVersion() < D3DPS_VERSION(2, 0) && !state_.isFixedFunction)
        isRebuildPending_ |= std::exchange(state_.hasCentroidTexCoords, on) != on;
}

void D3DPIXELSHADER::SetBumpEnvMatrix(uint32_t stage, float m00, float m01, float m10, float m11) {
    // The matrix is stored by columns: xy has m00 and m10, the factors of the two slopes for u,
    // and zw has m01 and m11, those for v. Each offset is thus a dot product of the slopes with
    // one half of the constant.
    if (GetVersion() < D3DPS_VERSION(2, 0) && stage < kTextureStageCount)
        constants_.SetFloatDirect(GetBumpMatrixRegister(stage), MakeConstant(m00, m10, m01, m11));
}

void D3DPIXELSHADER::SetBumpEnvLuminance(uint32_t stage, float scale, float offset) {
    if (GetVersion() < D3DPS_VERSION(2, 0) && stage < kTextureStageCount)
        constants_.SetFloatDirect(GetLuminanceRegister(stage), MakeConstant(scale, offset, 0, 0));
}

void D3DPIXELSHADER::LinkInputs(std::span<SShaderSemantic> slots) const {
    const bool isModel3 = GetVersion() >= D3DPS_VERSION(3, 0);
    for (uint32_t slot = 0; slot < slots.size(); ++slot) {
        // Only model 3 declares its own input semantics, and only for slots after the point size
        // register. The rest, and slots beyond inputs_, get the fixed ones. inputs_ is filled by a
        // successful translation, so linking before the first one finds no declarations.
        const bool isDeclared = isModel3 && slot > kPointSizeRegister && slot < inputs_.size();
        slots[slot] = isDeclared ? SShaderSemantic(inputs_[slot]) : GetFixedSemantic(slot);
    }
}

} // namespace D3d
