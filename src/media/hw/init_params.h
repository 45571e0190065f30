// How a video processor wants its hardware context.
#pragma once

#include <cstdint>
#include <memory>

namespace Media {

class IPluginStage;
class MediaHwInterface;

struct MediaHwInitParams {
    // Bits of `veboxKernels`: the steps that a kernel takes in place of the CPU.
    static constexpr uint32_t kKernelCopiesTables = 1;
    static constexpr uint32_t kKernelReadsStatistics = 4;

    uint32_t mediaStateCount = 10;
    // Two frame ids that differ by no more than this name the same frame.
    uint32_t timeTolerance = 0;
    bool disablesDndi = false;
    bool disablesChromaDenoise = false;
    bool disablesStabilization = false;
    bool disablesFrameRate = false;
    uint32_t veboxKernels = 0;
    // Called where the adapter allows plug-ins. It may answer null.
    std::unique_ptr<IPluginStage> (*loadPlugins)(MediaHwInterface& hw) = nullptr;
};

} // namespace Media
