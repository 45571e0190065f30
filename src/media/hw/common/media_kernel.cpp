#include "media/hw/common/media_kernel.h"

#include <cstring>

namespace Media {

std::span<const uint8_t> GetKernelOfFile(
    std::span<const uint8_t> file, uint32_t count, uint32_t kernel, uint32_t wholeKernel) {
    constexpr uint32_t kPadding = 128;
    const uint64_t headerSize = (uint64_t{count} + 1) * sizeof(uint32_t);
    if (kernel >= count || headerSize > file.size())
        return {};
    uint32_t range[2];
    std::memcpy(range, &file[kernel * sizeof(uint32_t)], sizeof range);
    if (range[1] <= range[0] || headerSize + range[1] > file.size())
        return {};
    const uint32_t size = range[1] - range[0];
    return file.subspan(
        headerSize + range[0], size > kPadding && kernel != wholeKernel ? size - kPadding : size);
}

} // namespace Media
