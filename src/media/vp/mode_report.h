// Which modes a video processor may use, and the report of those that it has used, which goes to a
// key of the registry.
#pragma once

#include <cstdint>
#include <optional>

namespace Media {

class CMediaDevice;
struct SRenderResults;

enum class EDeinterlaceMode : uint32_t { None, Bob, Advanced };

// What a blt does with its video. At first the best that is allowed; its renderer lowers the two
// where formats, surfaces or kernels don't permit that.
struct SUsedModes {
    EDeinterlaceMode deinterlaceMode = EDeinterlaceMode::None;
    bool usesAdvancedScaling = false; // better than bilinear
};

// The modes of a blt that a hardware context has rendered.
SUsedModes VpReadRenderStatus(const SRenderResults& results);

class VpModeReport {
public:
    enum class EClient { VideoProcess, HighDefinition, FastCompositing, PreProcessing };

    explicit VpModeReport(EClient client) : client_(client) {}

    // To be called before each blt with video. The size of the first video settles, together with
    // the registry, what is allowed.
    void VpUpdateModeReport(const CMediaDevice& device, uint32_t width, uint32_t height);
    // To be called after each blt with video. Writes to the registry only what has changed.
    void VpReportModes(const SUsedModes& used);
    void ReportFastCopy();

    // The deinterlace level, unless the adapter can't deinterlace with a reference.
    EDeinterlaceMode GetReferenceLevel() const {
        return deinterlaceLevel == EDeinterlaceMode::Advanced && !referenceMode
                   ? EDeinterlaceMode::Bob
                   : deinterlaceLevel;
    }

    // The best deinterlace mode that any blt may use.
    EDeinterlaceMode deinterlaceLevel = EDeinterlaceMode::None;
    bool allowsAdvancedScaling = false;
    uint32_t iecpMode = 0;
    uint32_t xvyccState = 0;
    // The decode kinds of the first two streams that were composed together.
    std::optional<uint32_t> dualDecode;

    // Which advanced deinterlacers the adapter has for frames of this size.
    bool motionAdaptiveMode = false;
    bool fastMode = false;
    bool referenceMode = false;

private:
    void ReadAllowedModes(const CMediaDevice& device, bool isLarge);

    const EClient client_;
    bool isInitialized_ = false;
    bool hasReportedClient_ = false;
    bool hasReportedDualDecode_ = false;
    bool hasReportedFastCopy_ = false;
    std::optional<EDeinterlaceMode> reportedDeinterlace_;
    std::optional<bool> reportedScaling_;
    uint32_t reportedXvyccState_ = 0;
};

} // namespace Media
