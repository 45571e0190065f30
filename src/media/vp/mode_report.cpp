#include "media/vp/mode_report.h"

#include <utility>

#include "media/hw/common/large_frame.h"
#include "media/hw/render_results.h"
#include "media/os/dxva_registry.h"
#include "media/os/media_device.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using EClient = VpModeReport::EClient;

struct SValueNames {
    const char* scaling;
    const char* deinterlace;
    const char* enhancement;
};

SValueNames GetValueNames(EClient client) {
    if (client == EClient::PreProcessing) {
        return {"Pre-Processing Scaling Mode", "Pre-Processing Deinterlace Mode",
            "Pre-Processing IECP Mode"};
    }
    return {"Post-Processing Scaling Mode", "Post-Processing Deinterlace Mode",
        "Post-Processing IECP Mode"};
}

constexpr const char* kClientNames[] = {"DXVA VPP Mode", "DXVA-HD Mode", "Fast Compositing Mode"};

// A setting has its bits twice: for small frames, and above them for large ones.
constexpr uint32_t kLargeShift = 16;
constexpr uint32_t kAllowsScaling = 1;
constexpr uint32_t kAllowsBob = 1;
constexpr uint32_t kAllowsAdvanced = 2;

uint32_t ReadAllowed(const char* name, uint32_t forSmall, uint32_t forLarge, bool isLarge) {
    const uint32_t fallback = forSmall | forLarge << kLargeShift;
    return MediaOs_ReadRegistryDword(name, fallback, kUserKey | kMachineKey) >>
           (isLarge ? kLargeShift : 0);
}

} // namespace

SUsedModes VpReadRenderStatus(const SRenderResults& results) {
    return {results.deinterlace == EDeinterlaceMethod::None      ? EDeinterlaceMode::None
            : results.deinterlace < EDeinterlaceMethod::Adaptive ? EDeinterlaceMode::Bob
                                                                 : EDeinterlaceMode::Advanced,
        results.scalingMode == EScalingMode::Adaptive};
}

void VpModeReport::VpUpdateModeReport(const CMediaDevice& device, uint32_t width, uint32_t height) {
    if (!std::exchange(isInitialized_, true))
        ReadAllowedModes(device, IsLargeFrame(width, height));
}

void VpModeReport::ReadAllowedModes(const CMediaDevice& device, bool isLarge) {
    using enum EAdapterFlag;
    const SValueNames names = GetValueNames(client_);
    const bool scalesAll = device.IsSet(HighQualityScaling) || device.IsSet(AdaptiveScaler);
    allowsAdvancedScaling = ReadAllowed(names.scaling, scalesAll || device.IsSet(PolyphaseScaling),
                                scalesAll, isLarge) &
                            kAllowsScaling;

    const bool deinterlacesAll =
        device.IsSet(FastDeinterlace) || device.IsSet(ReferenceDeinterlace);
    const uint32_t allowed = ReadAllowed(names.deinterlace, kAllowsBob | kAllowsAdvanced,
        kAllowsBob | (deinterlacesAll ? kAllowsAdvanced : 0), isLarge);
    if (deinterlaceLevel == EDeinterlaceMode::Advanced && !(allowed & kAllowsAdvanced))
        deinterlaceLevel = EDeinterlaceMode::Bob;
    if (deinterlaceLevel == EDeinterlaceMode::Bob && !(allowed & kAllowsBob))
        deinterlaceLevel = EDeinterlaceMode::None;

    fastMode = isLarge && device.IsSet(FastDeinterlace);
    motionAdaptiveMode = device.IsSet(EdgeFilteringDeinterlace) && !fastMode;
    referenceMode = device.IsSet(ReferenceDeinterlace);
    if (device.IsSet(ColorControl))
        iecpMode = MediaOs_ReadRegistryDword(names.enhancement, 0, kUserKey | kMachineKey);
}

void VpModeReport::VpReportModes(const SUsedModes& used) {
    const auto& [deinterlaceMode, usesAdvancedScaling] = used;
    const SValueNames names = GetValueNames(client_);
    // A lower mode is not reported: it may hold for a single frame whose reference was missing.
    // Only video that is not deinterlaced at all counts.
    if (deinterlaceMode > reportedDeinterlace_ ||
        (deinterlaceMode == EDeinterlaceMode::None && deinterlaceMode != reportedDeinterlace_)) {
        MediaOs_WriteReportValue(names.deinterlace, uint32_t(deinterlaceMode));
        reportedDeinterlace_ = deinterlaceMode;
    }
    if (std::exchange(reportedScaling_, usesAdvancedScaling) != usesAdvancedScaling)
        MediaOs_WriteReportValue(names.scaling, usesAdvancedScaling);
    if (client_ != EClient::PreProcessing && !std::exchange(hasReportedClient_, true))
        MediaOs_WriteReportValue(kClientNames[uint32_t(client_)], 1);
    if (std::exchange(reportedXvyccState_, xvyccState) != xvyccState)
        MediaOs_WriteReportValue("xvYCC State", xvyccState);
    if (dualDecode && !std::exchange(hasReportedDualDecode_, true))
        MediaOs_WriteReportValue("Dual Dxva Decode", *dualDecode);
}

void VpModeReport::ReportFastCopy() {
    if (!std::exchange(hasReportedFastCopy_, true))
        MediaOs_WriteReportValue("FastCopy Mode", 1);
}

} // namespace Media
