#include "media/vp/plugins/client_data.h"

#include <algorithm>
#include <cstdio>

namespace Media {

namespace {

constexpr uint32_t kPixelBytes = 4;

} // namespace

void MediaOs_FormatString(std::span<char> buffer, const char* format, va_list arguments) {
    std::ranges::fill(buffer, 0);
    std::vsnprintf(buffer.data(), buffer.size(), format, arguments);
}

EMediaFormat GetMediaFormat(DpiSurfaceFormat format) {
    if (format == DpiSurfaceFormat::A8R8G8B8)
        return EMediaFormat::A8R8G8B8;
    return format == DpiSurfaceFormat::X8R8G8B8 ? EMediaFormat::X8R8G8B8 : EMediaFormat::Invalid;
}

uint64_t GetPackedSize(const DpiSurfaceDesc& surface) {
    uint64_t size = kPixelBytes;
    for (const uint32_t extent : {surface.width, surface.height, surface.depth})
        size = std::min(size, uint64_t{1} << 32) * extent;
    return size;
}

HRESULT CreateClientSurface(
    CMediaDevice& device, const DpiSurfaceDesc& description, COwnedSurface& surface) {
    const EMediaFormat format = GetMediaFormat(description.format);
    if (description.depth == 1)
        return surface.Create(device, format, description.width, description.height);
    return surface.CreateVolume(
        device, format, description.width, description.height, description.depth);
}

HRESULT WriteClientSurface(const MediaOsSurface& surface, const void* data, uint32_t size) {
    return MediaOs_WriteResource(
        surface, 8 * kPixelBytes, {static_cast<const uint8_t*>(data), size});
}

void CopyCoefficients(const DpiArg& argument, SScalerTaps& horizontal, SScalerTaps& vertical) {
    const auto* bytes = static_cast<const uint8_t*>(argument.buffer);
    for (SScalerTaps* taps : {&horizontal, &vertical}) {
        const std::span<int32_t> table =
            argument.name == kDpiLumaCoefficients ? std::span<int32_t>(taps->luma) : taps->chroma;
        std::memcpy(table.data(), bytes, table.size_bytes());
        bytes += table.size_bytes();
    }
}

} // namespace Media
