// The shader of the pixel stage. While it is declared and filled it notes what the pipeline must
// know before and after the kernel runs: special inputs, depth, discards, which output feeds which
// render target, and how textures are sampled.
#pragma once

#include <array>
#include <cstdint>

#include "dovr3d/shaders/shader.h"

namespace Dovr3D {

// What the clear processors' own shaders ask of their kernel.
enum class EPixelShaderKind : uint32_t {
    Ordinary,
    ReplicatedColor, // one colour for all pixels
    FastClear,
};

enum class EEarlyDepthMode : uint32_t {
    Ordinary,
    AlwaysExecutes, // also where the depth test fails: the shader may write memory
};

// What is known of a pixel shader. The shader and its clones share it.
struct SPixelShaderInfo {
    static constexpr uint32_t kOutputCount = 10;
    static constexpr uint32_t kNoSampler = SShaderData::kSamplerCount;

    // ---- Inputs and outputs

    bool writesDepth = false;
    bool writesCoverage = false;
    bool usesDiscard = false;
    bool readsPosition = false;
    bool readsSampleIndex = false;
    // The payload has one more value for each half of the channels.
    bool hasPayloadPerHalf = false;
    // Inputs whose interpolation the pipeline state decides when the kernel is built.
    bool hasDefaultColors = false;
    bool hasDefaultFog = false; // also the secondary colour's w, which fog may come from
    bool hasDefaultTextureCoordinates = false;
    bool isPerSample = false;
    bool hasCentroidInputs = false;              // EInterpolationMode::LinearCentroid
    bool hasNoPerspectiveCentroidInputs = false; // the same without perspective
    // GreaterEqual or LessEqual when the shader changes the depth in one direction only.
    EComparison depthComparison = EComparison::None;

    // Known when the shader is finalised.
    uint32_t attributeCount = 0;     // inputs that the set-up unit computes
    uint32_t constantAttributes = 0; // those that don't change across the triangle, one bit each
    EEarlyDepthMode earlyDepthMode = EEarlyDepthMode::Ordinary;
    struct SRenderTarget {
        uint32_t target;
        uint32_t reg; // the shader's output that is written to the target
    };
    std::array<SRenderTarget, kOutputCount> renderTargets{};
    uint32_t renderTargetCount = 0;
    // Outputs that one saturating move writes whole.
    std::array<bool, kOutputCount> isOutputSaturated{};

    // ---- Instructions

    bool usesDerivatives = false; // by other instructions than samples
    bool usesCounters = false;
    bool writesMemory = false; // includes counters and atomics

    // Whether any sample has texel offsets, and how many such samples read each resource.
    bool usesTexelOffsets = false;
    std::array<uint32_t, SShaderData::kResourceCount> texelOffsetCounts{};

    // The first sample of a 2D texture that compares with a reference value, and every resource
    // that is sampled in the same way. The hardware may have a filter of its own for these.
    EShaderOpcode shadowOpcode = EShaderOpcode::None;
    uint32_t shadowSampler = kNoSampler;
    std::array<bool, SShaderData::kResourceCount> isShadowResource{};
    uint32_t highestShadowResource = 0;

    // ---- Said by those who make the shader

    EPixelShaderKind kind = EPixelShaderKind::Ordinary;
};

class CPixelShader : public CShader {
public:
    static constexpr uint32_t kInputCount = 32;
    static constexpr uint32_t kOutputCount = SPixelShaderInfo::kOutputCount;

    static uint32_t Create(uint32_t level, CPixelShader*& out) { return CreateObject(out, level); }
    explicit CPixelShader(uint32_t level) : CShader(EShaderStage::Pixel, level) {}
    uint32_t Initialize();

    CPixelShader* Clone() const override;
    // Clones a shader even after its record was finalised.
    CPixelShader* CloneUnchecked() const; // No caller reaches this.

    // Whoever makes a shader around a precompiled kernel writes here what no instruction tells.
    const SPixelShaderInfo& GetInfo() const;
    SPixelShaderInfo& GetInfo();

    // Usages that no pixel shader reads are not declared.
    void DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t usageIndex, uint32_t mask,
        EInterpolationMode interpolation);
    // Declares the input with the default interpolation.
    void DeclareInput(uint32_t reg, EShaderUsage usage, uint32_t mask) override;
    void DeclareOutput(
        uint32_t reg, EShaderUsage usage, uint32_t usageIndex, uint32_t mask) override;
    // Makes sure that the shader's payload holds the depth.
    void RequirePositionZ();

    void AnalyzeInstruction(const CShaderInstruction& instruction) override;
    uint32_t Finalize() override;

    // The resource that most samples with texel offsets read, when that is worth a kernel of its
    // own.
    bool GetMostOffsetSampledResource(uint32_t& reg) const;
    bool HasShadowSamples() const { return GetInfo().shadowOpcode != EShaderOpcode::None; }

    // Set when the front end found samples that the hardware's shadow filter may serve. Each clone
    // has a flag of its own.
    void SetUsesShadowFilter(bool on) { usesShadowFilter_ = on; }
    bool UsesShadowFilter() const { return usesShadowFilter_; } // No caller reaches this.
    // A value for whoever made the shader. No caller reaches this.
    void SetPixelValue(uint64_t value) { pixelValue_ = value; }
    uint64_t GetPixelValue() const { return pixelValue_; }

protected:
    uint32_t ValidateDeclarations() override;

private:
    struct SData;

    CPixelShader(const CPixelShader& other) : CShader(other) {}
    friend CShader;

    void NoteShadowSample(const CShaderInstruction& instruction);
    void CountTexelOffsets(const CShaderInstruction& instruction);
    void FindRenderTargets();
    void CountAttributes();

    uint64_t pixelValue_ = 0;
    bool usesShadowFilter_ = false;
};

} // namespace Dovr3D
