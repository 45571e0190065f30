// What all instructions that ask the sampler have in common: the resource and the sampler that they
// mean, and the modifiers of what they send.
//
// The first sources bring the message's parameters. Those behind them, indices and the header, have
// no modifiers.
#pragma once

#include <cstdint>

#include "dovr3d/compiler/lir/lir_instruction.h"

namespace Dovr3D {

class CSamplerInstruction : public CVorn4LIRInstruction {
public:
    // SetResourceIndex and SetSamplerIndex ignore a number that the message has no room for.
    void SetResourceIndex(uint32_t resource) {
        constexpr uint32_t kResources = 256;
        if (resource < kResources)
            resourceIndex_ = resource;
    }
    void SetSamplerIndex(uint32_t sampler) {
        constexpr uint32_t kSamplers = 16;
        if (sampler < kSamplers)
            samplerIndex_ = sampler;
    }
    uint32_t GetResourceIndex() const { return resourceIndex_; }
    uint32_t GetSamplerIndex() const { return samplerIndex_; }

    void SetSourceNegate(uint32_t source, bool negate) override {
        SetModifier(negatedSources_, source, negate);
    }
    bool IsSourceNegated(uint32_t source) const override { return negatedSources_ >> source & 1; }
    void SetSourceAbsolute(uint32_t source, bool absolute) override {
        SetModifier(absoluteSources_, source, absolute);
    }
    bool IsSourceAbsolute(uint32_t source) const override { return absoluteSources_ >> source & 1; }
    uint32_t GetMaskedPlacement(uint32_t destination) const override {
        return GetMessagePlacement(destination);
    }

protected:
    using CVorn4LIRInstruction::CVorn4LIRInstruction;

    uint32_t GetParameterCount() const { return parameterCount_; }
    void SetParameterCount(uint32_t count) { parameterCount_ = count; }
    // GetNegatedSources and its like answer a bit for each source.
    uint32_t GetNegatedSources() const { return negatedSources_; }
    uint32_t GetAbsoluteSources() const { return absoluteSources_; }

private:
    void SetModifier(uint32_t& sources, uint32_t source, bool isSet) const {
        if (source < parameterCount_)
            sources = (sources & ~(1u << source)) | uint32_t{isSet} << source;
    }

    uint32_t parameterCount_ = 0;
    uint32_t resourceIndex_ = 0;
    uint32_t samplerIndex_ = 0;
    uint32_t negatedSources_ = 0;
    uint32_t absoluteSources_ = 0;
};

} // namespace Dovr3D
