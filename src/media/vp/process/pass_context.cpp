#include "media/vp/process/pass_context.h"

#include <cstring>

namespace Media {

EDeinterlacer VpPassContext::GetDeinterlacer(const VpProcessBlt& blt) const {
    using enum EDeinterlacer;
    const EMediaFormat format = blt.source.format;
    if (!blt.previous.IsLive())
        return None;
    if (modes.needsStatistics)
        return Sampler;
    if (!IsAdvanced())
        return None;
    if (state.report.motionAdaptiveMode && Has(EKernelGroup::MotionAdaptive))
        return MotionAdaptive;
    if (state.report.fastMode && Has(EKernelGroup::FastDeinterlace) &&
        (HasThreePlanes(format) || format == EMediaFormat::NV12))
        return Fast;
    return state.report.referenceMode ? Sampler : None;
}

std::optional<SStoredStatistics> VpPassContext::ReadStatistics(
    uint32_t record, uint32_t lockFlags) const {
    SStoredStatistics statistics;
    const size_t offset = record % statistics.kRingSize * sizeof statistics;
    const CResourceLock lock(surfaces.statistics, D3d::kLockReadOnly | lockFlags);
    if (offset + sizeof statistics > lock.GetBytes().size())
        return std::nullopt;
    std::memcpy(&statistics, &lock.GetBytes()[offset], sizeof statistics);
    return statistics;
}

} // namespace Media
