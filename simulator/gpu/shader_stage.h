// What all stages that run kernels have: constants, a table of surfaces, samplers and scratch
// memory. It runs a thread and answers its messages to the sampler and the data port; what the
// thread puts out, it leaves to its owner.
#pragma once

#include <functional>
#include <map>

#include "simulator/eu/data_port.h"
#include "simulator/gpu/draw_context.h"
#include "simulator/gpu/kernel_cache.h"
#include "simulator/gpu/sampler.h"

namespace sim {

enum class EStage { Vertex, Geometry, Pixel };

// The registers that a thread begins with.
class CPayload {
public:
    CPayload() { words_.fill(kUndefined); }

    // Answers the eight words of a register, and of those behind it up to `count`.
    uint32_t* At(uint32_t number, uint32_t count = 1);
    void SetRow(uint32_t number, uint32_t half, const Vector4& row);
    uint32_t Size() const { return size_; }
    std::span<const uint32_t> Words() const { return words_; }

private:
    std::array<uint32_t, 8 * eu::kGeneralCount> words_;
    uint32_t size_ = 0;
};

Vector4 RowOf(const eu::SMessage& message, uint32_t number, uint32_t half);

class CShaderStage {
public:
    using Output = std::function<void(const eu::SMessage&)>;

    // `words` are those of the command that configures the stage.
    CShaderStage(const SDrawContext& context, EStage stage, const SDrawContext::Words& words,
        bool hasConstants = true);

    SKernel& Kernel(uint32_t pointer) const;
    // Fills in the constants and answers the number of the register behind them.
    uint32_t PushConstants(CPayload& payload, uint32_t firstRegister) const;
    void Run(SKernel& kernel, const CPayload& payload, uint32_t channels, const Output& output);

    const SSurface& Surface(uint32_t entry, bool isTarget);

private:
    void ReadConstants();
    const SSamplerState& Sampler(uint32_t number);
    void Receive(const eu::SMessage& message, const Output& output);
    void AccessMemory(const eu::SMessage& message);
    // Answers a message to the sampler. Is implemented in sampler_messages.cpp.
    void Sample(const eu::SMessage& message);

    const SDrawContext& context_;
    const EStage stage_;
    const bool hasLegacyFloats_;
    std::vector<uint32_t> constants_;
    std::map<std::pair<uint32_t, bool>, SSurface> surfaces_;
    std::map<uint32_t, SSamplerState> samplers_;
    eu::CDataPort dataPort_;
};

} // namespace sim
