// The one way in which the hardware layer and the compiler read what the kernel-mode driver says
// about its adapter: single bits and words of the information block.
#pragma once

#include <cstdint>
#include <cstring>

namespace Dovr3D {

// A flag is a bit of a 32-bit word; words count from the start of the block.
enum class EAdapterFlag : uint32_t {
    // A send whose payload was just written through an indirect source needs a thread switch.
    SwitchAfterIndirectPayload = 33 * 32 + 11,
    // Powers are computed as exp2(log2(x) * y).
    ExpandPower = 33 * 32 + 6,
    // Instructions with three sources read replicated values from registers of their own.
    KeepReplicatedOperands = 33 * 32 + 15,
    // Writes to texels go out one by one.
    TypedWritesByChannel = 33 * 32 + 20,
    // Scratch access needs the base recomputed from the thread's payload.
    RecalculateScratchBase = 33 * 32 + 30,
    // Kernels with functions begin with a call.
    CallBeforeLastInstruction = 34 * 32 + 12,
    // Sixteen channels are compared in two halves.
    SplitComparisons = 34 * 32 + 26,
    // Atomic additions of all channels to one place are made once, with their sum.
    AddUniformAtomicsOnce = 34 * 32 + 29,
    // Constants may be read through the sampler.
    SamplerConstantLoad = 34 * 32 + 30,
    // A comparison that writes the null register needs a thread switch.
    SwitchOnNullCompare = 35 * 32 + 3,
    // The binding table of a geometry shader has the entry of a stream output even without one.
    AlwaysBindStreamOutput = 37 * 32 + 14,
    // The data port reads constants through the sampler's cache: scattered ones, or all.
    ScatteredConstantsThroughSampler = 39 * 32 + 26,
    ConstantsThroughSampler = 39 * 32 + 27,
    // Binding-table entries 0, 16, 32 ... stay empty.
    SpacedBindingTable = 41 * 32 + 31,
};

class CAdapterFlags {
public:
    static constexpr uint32_t kBlockSize = 1323;

    // The block belongs to the adapter and lives as long as it.
    explicit CAdapterFlags(const void* informationBlock)
        : block_(static_cast<const uint8_t*>(informationBlock)) {}

    // Words past the end of the block read as 0.
    uint32_t GetWord(uint32_t word) const {
        uint32_t value = 0;
        if (word < kBlockSize / sizeof value)
            std::memcpy(&value, block_ + word * sizeof value, sizeof value);
        return value;
    }

    bool IsSet(EAdapterFlag flag) const {
        const auto position = static_cast<uint32_t>(flag);
        return GetWord(position / 32) >> (position % 32) & 1;
    }

private:
    const uint8_t* block_;
};

} // namespace Dovr3D
