// What the steps of a video-process device share, from the translation of a blt down to its passes.
#pragma once

#include <cstdint>
#include <optional>

#include "media/vp/process/frame_statistics.h"
#include "media/vp/process/intermediate_surfaces.h"
#include "media/vp/process/pass_engine.h"
#include "media/vp/process/process_blt.h"
#include "media/vp/processor_state.h"
#include "services/adapter_flag.h"

namespace Media {

// Set anew for each blt.
struct VpBltModes {
    // The best that the video still gets. Both fall where surfaces or kernels are missing.
    SUsedModes used{};
    // The deinterlacer runs on every frame, for the sake of what it measures.
    bool needsStatistics = false;
    bool scalesByFields = false;
    bool isFast = false;
    bool stretches = false;
    // How the frame follows that of the blt before.
    ESuccession succession = ESuccession::Break;
    // The run for the frame's first field has made this picture, too.
    bool isMadeAhead = false;
    uint32_t decodeKind = 0;
    // Which of the deinterlacer's samplers the film-mode detector has chosen.
    uint32_t descriptorSet = 0;
};

enum class EDeinterlacer {
    None, // a picture shows one field, or a progressive frame
    MotionAdaptive,
    Fast,    // makes both pictures of a frame at once
    Sampler, // does so, too, and measures the two frames
};

struct VpPassContext {
    explicit VpPassContext(VpProcessorState& owner)
        : state(owner), engine(owner.device), surfaces(owner.device) {}

    bool IsSet(EAdapterFlag flag) const { return state.device.IsSet(flag); }
    MediaSettings& GetSettings() const { return state.settings.Get(); }
    bool Has(EKernelGroup group) const { return engine.GetKernels().GetFirstRow(group); }

    bool IsAdvanced() const { return modes.used.deinterlaceMode == EDeinterlaceMode::Advanced; }
    // Filters that only the older kernels have. A later adapter may ask for them all the same.
    bool DenoisesByKernel() const {
        return IsSet(EAdapterFlag::SmallFrameDenoise) && Has(EKernelGroup::Denoise);
    }
    bool SharpensByKernel() const {
        return IsSet(EAdapterFlag::SmallFrameDetail) && Has(EKernelGroup::Detail);
    }
    bool HasPolyphase() const {
        return IsSet(EAdapterFlag::PolyphaseScaling) && Has(EKernelGroup::Polyphase);
    }
    bool HasHighQuality() const {
        return IsSet(EAdapterFlag::HighQualityScaling) && Has(EKernelGroup::HighQuality);
    }
    // Which one takes the blt's frame and the previous one. Ask anew for each step: the deinterlace
    // mode falls where surfaces or kernels are missing.
    EDeinterlacer GetDeinterlacer(const VpProcessBlt& blt) const;
    // The record of the statistics of the frame so many before this one.
    uint32_t GetStatisticsRecord(uint32_t age) const {
        return modes.needsStatistics ? (frameCount - 1 - age) % SStoredStatistics::kRingSize : 0;
    }
    // The flags add to those of a lock for reading.
    std::optional<SStoredStatistics> ReadStatistics(uint32_t record, uint32_t lockFlags) const;

    VpProcessorState& state;
    CPassEngine engine;
    CIntermediateSurfaces surfaces;
    VpBltModes modes;
    // The frames of a client that asks for statistics, with the current one.
    uint32_t frameCount = 0;
};

} // namespace Media
