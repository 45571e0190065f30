#include "media/vp/process/pass_context.h"

#include <cstring>

namespace Media {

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
