// Turns covered blocks into colours in the targets: it fills the payload of pixel threads, runs
// them, and takes what they write through the tests and the blenders.
#pragma once

#include <optional>

#include "simulator/gpu/blender.h"
#include "simulator/gpu/fragments.h"
#include "simulator/gpu/pixel_state.h"
#include "simulator/gpu/shader_stage.h"

namespace sim {

class CPixelStage {
public:
    CPixelStage(const SDrawContext& context, const SSamplePattern& pattern);

    void Shade(const SSetup& setup, std::span<const SBlock> blocks);

private:
    static constexpr uint32_t kMostPixels = 32;

    // A block of four pixels in a thread. When shading runs for each sample, one block comes once
    // for each of them.
    struct SSlot : SBlock {
        uint32_t sample = 0;
    };
    struct SWritten {
        const CBlender* blender = nullptr;
        uint32_t pixels = 0;
        std::array<Vector4, kMostPixels> colours;
    };
    struct SThread {
        std::span<SSlot> slots;
        std::vector<SWritten> targets = {};
        uint32_t survivors = 0;
        std::array<float, kMostPixels> alphas = {}, depths = {};
        const CBlender* alphaJudge = nullptr;
    };

    bool TestsEarly() const { return !stage_ || (!state_.mayDiscard && !state_.writesDepth); }
    void Test(SBlock& block, uint32_t pixel, std::optional<float> depth);
    void ShadeSamples(const SBlock& block);
    void RunThread(uint32_t dispatch, std::span<SSlot> slots);
    SPlace PlaceOf(const SSlot& slot, uint32_t pixel, uint32_t location) const;
    uint32_t FillHalf(CPayload& payload, uint32_t header, uint32_t next,
        std::span<const SSlot> slots, uint32_t pixels) const;
    void FillAttributes(CPayload& payload, uint32_t next) const;
    const CBlender& Blender(uint32_t entry, uint32_t number);
    void Receive(const eu::SMessage& message, SThread& thread);
    void Merge(SThread& thread);

    const SDrawContext& context_;
    const SSamplePattern& pattern_;
    const SPixelState state_;
    const CDepthStencil depthStencil_;
    std::optional<CShaderStage> stage_;
    std::vector<SKernel*> kernels_;
    std::map<std::pair<uint32_t, uint32_t>, CBlender> blenders_;
    const SSetup* setup_ = nullptr;
    std::vector<SSlot> slots_;
};

} // namespace sim
