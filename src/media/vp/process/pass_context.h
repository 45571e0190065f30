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

// What the steps of one blt decide for those behind them. Set anew for each blt.
struct VpBltModes {
    // The best that the video can still get. It falls where surfaces or kernels are missing.
    SUsedModes used{};
    // The sampler's deinterlacer runs on every frame, for the sake of what it measures.
    bool needsStatistics = false;
    bool scalesByFields = false;
    bool isFast = false;
    bool stretches = false;
    // How the video's frame follows the one of the blt before.
    ESuccession succession = ESuccession::Break;
    // The blt before has run the same frame for its first field. All deinterlacers but the
    // motion-adaptive one have then made this picture, too.
    bool isMadeAhead = false;
    uint32_t decodeKind = 0;
    // Which of the deinterlacer's samplers the film-mode detector has chosen.
    uint32_t descriptorSet = 0;
};

enum class EDeinterlacer {
    None, // the blt shows a single field, or a progressive frame
    MotionAdaptive,
    Fast,    // makes the pictures of both fields in one run
    Sampler, // the same, and measures how the fields differ
};

struct VpPassContext {
    explicit VpPassContext(VpProcessorState& owner)
        : state(owner), engine(owner.device), surfaces(owner.device) {}

    bool IsSet(EAdapterFlag flag) const { return state.device.IsSet(flag); }
    MediaSettings& GetSettings() const { return state.settings.Get(); }
    bool Has(EKernelGroup group) const { return engine.GetKernels().GetFirstRow(group); }

    bool IsAdvanced() const { return modes.used.deinterlaceMode == EDeinterlaceMode::Advanced; }
    // Whether the adapter asks for a filter and the kernel file has it. Only older kernel files
    // have the four filters below, but later adapters may ask for them all the same.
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
    // Which deinterlacer takes the blt's frame, together with the frame before. To be asked anew at
    // each step, as the deinterlace mode may have fallen.
    EDeinterlacer GetDeinterlacer(const VpProcessBlt& blt) const;
    // Which record of the statistics belongs to the frame that is so many frames older than the
    // current one. Without a client that asks for statistics there is only one.
    uint32_t GetStatisticsRecord(uint32_t age) const {
        return modes.needsStatistics ? (frameCount - 1 - age) % SStoredStatistics::kRingSize : 0;
    }
    // `lockFlags` add to those of a lock for reading. Nothing when the memory can't be locked.
    std::optional<SStoredStatistics> ReadStatistics(uint32_t record, uint32_t lockFlags) const;

    VpProcessorState& state;
    CPassEngine engine;
    CIntermediateSurfaces surfaces;
    VpBltModes modes;
    // How many frames a client that asks for statistics has sent, with the current one.
    uint32_t frameCount = 0;
};

} // namespace Media
