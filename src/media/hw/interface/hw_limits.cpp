#include "media/hw/interface/hw_limits.h"

#include "media/os/media_device.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

SMediaLimits MakeLimits(
    uint32_t scalers, uint32_t threads, uint32_t urbSize, uint32_t urbEntries, uint32_t room) {
    return {.scalerSamplers = scalers,
        .threads = threads,
        .urbSize = urbSize,
        .urbEntries = urbEntries,
        .urbEntrySize = room,
        .constantSpace = room};
}

} // namespace

std::optional<SMediaLimits> GetMediaLimits(const CMediaDevice& device) {
    const bool isHalf = device.IsSet(EAdapterFlag::HalfConfiguration);
    const bool isFull = device.IsSet(EAdapterFlag::FullConfiguration);
    switch (device.GetGeneration()) {
    case Dovr3D::kGeneration7_5:
        return MakeLimits(16, isHalf ? 36 : 160, 2048, isHalf || isFull ? 64 : 128, 1984);
    case Dovr3D::kGeneration7:
        if (isHalf || isFull)
            return MakeLimits(16, isHalf ? 36 : 128, 2048, 64, 2016);
        if (device.IsSet(EAdapterFlag::SmallestConfiguration))
            return MakeLimits(16, 16, 3040, 64, 3008);
        return std::nullopt;
    case Dovr3D::kGeneration6:
        return isHalf ? MakeLimits(4, 24, 1024, 64, 992) : MakeLimits(4, 60, 2048, 64, 2016);
    case Dovr3D::kGeneration5_75:
        return SMediaLimits{.scalerSamplers = 4, .threads = 72, .urbEntries = 3, .urbEntrySize = 1};
    default:
        return std::nullopt;
    }
}

} // namespace Media
