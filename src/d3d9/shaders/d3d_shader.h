// A shader as the application gave it: the base of the front end's pixel and vertex shaders.
//
// It owns a copy of the tokens, its constant map and every compiled variant that it has got from
// the state processor. On the pool's thread a build changes nothing but the shader itself. A shader
// whose build has failed is not bound. Its use tries again if memory may have been the reason.
#pragma once

#include <array>
#include <bit>
#include <cstdint>
#include <span>

#include "containers/allocator.h"
#include "containers/dynamic_array.h"
#include "d3d9/shaders/constants/constant_map.h"
#include "d3d9/shaders/shader_settings.h"
#include "d3d9/shaders/tokens/token_scan.h"
#include "platform/shader_tokens.h"

struct TP_WORK;

namespace D3d {

// When to try a build again that failed, for want of memory as far as anyone can tell: soon, and
// then ever more seldom, for it takes as long as many draws and may fail every time.
class CBuildRetries {
public:
    // Whether to try the build again now. Each draw that lacks its result asks once.
    bool IsDue() {
        ++missedDraws_;
        return std::has_single_bit(missedDraws_) || missedDraws_ % kLongestInterval == 0;
    }

private:
    static constexpr uint32_t kLongestInterval = 1024;

    uint32_t missedDraws_ = 0;
};

class CD3dShader : public Ktl::CObject<CAllocator> {
public:
    // What all shaders of a device and stage have in common; it outlives them.
    struct SEnvironment {
        const SShaderSettings& settings;
        Dovr3D::CContext* context;
        CConstantArray& constants;
    };

    ~CD3dShader() override;

    uint32_t GetVersion() const { return version_; }
    bool IsPixelStage() const { return version_ >= D3DPS_VERSION(0, 0); }
    bool IsUsable() const { return isUsable_; }
    std::span<const uint32_t> GetTokens() const { return {tokens_.begin(), tokens_.end()}; }

    // One bit for each sampler that the shader reads.
    uint32_t GetDeclaredSamplers() const { return usage_.samplers; }
    bool IsSamplerDeclared(uint32_t sampler) const {
        return sampler < kSamplerCount && (usage_.samplers >> sampler & 1);
    }

    // Copies the stream and learns what it defines and declares. False when memory ran out.
    bool StoreShaderFunction(std::span<const uint32_t> tokens);
    // Translates the tokens and has the state processor compile the result.
    virtual void Build() = 0;
    // What the pool's thread had to leave to the device's.
    virtual void FinishBuild() {}

    // Set by the asynchronous shader manager while the pool has the shader.
    TP_WORK* workItem = nullptr;

protected:
    CD3dShader(const SEnvironment& environment, uint32_t version);

    // Creates `translation_` and fills it. Answers a result word.
    virtual uint32_t TranslateProgram() = 0;
    virtual void OnFunctionStored() {}
    // Leaves `translation_` null when it fails.
    void Translate();

    const SShaderSettings& settings_;
    Dovr3D::CContext* context_;
    CConstantMap constants_;
    STokenUsage usage_;
    Dovr3D::CShader* translation_ = nullptr;
    bool isUsable_ = true;

private:
    Ktl::CDynamicArray<uint32_t, CAllocator> tokens_;
    uint32_t version_;
};

} // namespace D3d
