#include "media/vp/process/intermediate_surfaces.h"

#include <algorithm>
#include <cstring>

#include "media/os/media_device.h"
#include "media/vp/process/format_helpers.h"
#include "media/vp/process/frame_statistics.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using enum EMediaFormat;

constexpr uint32_t kVideoFlags =
    D3DDDI_RESOURCEFLAGS::VideoProcessRenderTarget | D3DDDI_RESOURCEFLAGS::Video;

// The byte in a motion history that stands for a pixel without history, for each deinterlacer.
constexpr uint8_t kUnknownToKernel = 0xAE;
constexpr uint8_t kUnknownToSampler = 0xFF;

constexpr SExtent kLargestFastFrame = {1920, 1088};
constexpr uint32_t kFastBlockSize = 16;

// The polyphase scaler's table: a row for each of six taps, and in it a weight for each of 32
// phases. The last two rows are empty.
constexpr uint8_t kPolyphaseTaps[8][32] = {
    {0, 2, 3, 4, 5, 6, 7, 7, 8, 8, 8, 8, 8, 7, 7, 7, 6, 6, 5, 5, 4, 3, 3, 2, 2, 1, 1, 1, 0, 0, 0,
        0},
    {0, 6, 12, 17, 22, 26, 29, 32, 34, 36, 37, 37, 38, 37, 37, 36, 35, 33, 31, 29, 27, 25, 22, 20,
        17, 15, 12, 10, 8, 6, 4, 2},
    {255, 254, 254, 252, 249, 244, 239, 235, 227, 221, 213, 205, 196, 186, 176, 166, 156, 144, 134,
        122, 111, 100, 89, 79, 68, 58, 48, 39, 30, 21, 13, 6},
    {0, 7, 14, 22, 31, 40, 49, 59, 69, 80, 90, 101, 112, 123, 135, 145, 157, 167, 177, 187, 197,
        206, 214, 222, 228, 236, 240, 245, 250, 253, 255, 255},
    {0, 2, 4, 6, 8, 10, 12, 15, 17, 20, 22, 25, 27, 29, 31, 33, 35, 36, 37, 37, 38, 37, 37, 36, 34,
        32, 29, 26, 22, 17, 12, 6},
    {0, 0, 0, 0, 0, 1, 1, 1, 2, 2, 3, 3, 4, 5, 5, 6, 6, 7, 7, 7, 8, 8, 8, 8, 8, 7, 7, 6, 5, 4, 3,
        2},
};

} // namespace

bool CIntermediateSurfaces::Reserve(COwnedSurface& intermediate, uint32_t width, uint32_t height) {
    return intermediate.Reallocate(device_, YUY2, std::max((width + 3) & ~3u, intermediate.width),
               std::max(height, intermediate.height), kVideoFlags) >= 0;
}

bool CIntermediateSurfaces::PrepareBytes(COwnedSurface& surface, uint32_t width, uint32_t height,
    uint8_t value, uint32_t flags, bool* isNew) {
    bool isCreated = false;
    surface.Reallocate(device_, P8, width, height, flags, &isCreated);
    if (isCreated && MediaOs_FillResource(surface, surface.pitch * height, value) < 0)
        surface.Destroy();
    if (isNew)
        *isNew = isCreated;
    return surface.IsLive();
}

EMediaFormat CIntermediateSurfaces::GetOutputFormat(EMediaFormat source) const {
    if (!HasThreePlanes(source) && source != NV12)
        return YUY2;
    return device_.IsSet(EAdapterFlag::DecodesToImc3) ? IMC3 : IMC4;
}

bool CIntermediateSurfaces::PrepareMotionAdaptive(const MediaOsSurface& source) {
    bool isNew = false;
    const bool isThere = PrepareBytes(motionHistory[0], (source.width + 3) / 4, source.height,
        kUnknownToKernel, kVideoFlags, &isNew);
    hasMotionHistory &= !isNew;
    return isThere;
}

bool CIntermediateSurfaces::PrepareSamplerHistory(const MediaOsSurface& source) {
    return std::ranges::all_of(motionHistory, [&](COwnedSurface& history) {
        return PrepareBytes(history, source.width, source.height, kUnknownToSampler, kVideoFlags);
    });
}

bool CIntermediateSurfaces::PrepareReferenceDeinterlace(const MediaOsSurface& source) {
    return secondField.Reallocate(device_, YUY2, source.width, source.height, kVideoFlags) >= 0 &&
           PrepareSamplerHistory(source);
}

bool CIntermediateSurfaces::PrepareFastDeinterlace(const MediaOsSurface& source) {
    constexpr auto kWidth = kLargestFastFrame.width;
    constexpr auto kHeight = kLargestFastFrame.height;
    constexpr uint32_t kBlocks = kWidth / kFastBlockSize * (kHeight / kFastBlockSize);
    return source.width <= kWidth && source.height <= kHeight &&
           fastMotion.Reallocate(device_, L8, kFastBlockSize, kBlocks) >= 0 &&
           std::ranges::all_of(fastOutputs, [&](COwnedSurface& output) {
               return output.Reallocate(device_, source.format, kWidth, kHeight, kVideoFlags) >= 0;
           });
}

bool CIntermediateSurfaces::PrepareDenoise(const MediaOsSurface& source, bool usesKernel) {
    const EMediaFormat format = usesKernel ? GetOutputFormat(source.format) : source.format;
    for (SDenoised& output : denoised) {
        bool isNew = false;
        const HRESULT result = output.surface.Reallocate(
            device_, format, source.width, source.height, kVideoFlags, &isNew);
        output.isValid &= result >= 0 && !isNew;
        if (result < 0)
            return false;
    }
    if (!usesKernel)
        return PrepareSamplerHistory(source);
    const uint32_t blocks = (source.width + 15) / 4 & ~3u;
    return PrepareBytes(blockNoise, blocks, (source.height + 7) / 8, 0) &&
           PrepareBytes(noiseHistory, blocks, (source.height + 7) / 4 & ~1u, 0);
}

bool CIntermediateSurfaces::PrepareDetail(const MediaOsSurface& source) {
    return detailOutput.Reallocate(device_, GetOutputFormat(source.format), source.width,
               source.height, kVideoFlags) >= 0;
}

bool CIntermediateSurfaces::PrepareStatistics() {
    return PrepareBytes(statistics, SStoredStatistics::kRingSize * sizeof(SStoredStatistics), 1, 0);
}

bool CIntermediateSurfaces::PrepareHistogram() {
    return PrepareBytes(histogram, sizeof(LumaHistogram), 1, 0);
}

bool CIntermediateSurfaces::PreparePolyphaseTable() {
    if (polyphaseTable.IsLive())
        return true;
    const std::span taps(reinterpret_cast<const uint8_t*>(&kPolyphaseTaps), sizeof kPolyphaseTaps);
    if (polyphaseTable.Create(
            device_, L8, std::size(kPolyphaseTaps[0]), std::size(kPolyphaseTaps)) < 0 ||
        MediaOs_WriteResource(polyphaseTable, 8, taps) < 0)
        polyphaseTable.Destroy();
    return polyphaseTable.IsLive();
}

} // namespace Media
