#include "media/hw/interface/kernel_files.h"

#include <algorithm>

#include "media/os/system_files.h"
#include "services/platform_descriptor.h"

namespace Media {

std::optional<crypto::SSignedPayload> UnwrapKernelFile(
    uint32_t generation, std::span<const uint8_t> file) {
    if (generation >= Dovr3D::kGeneration7)
        return crypto::OpenSignedBlob(file);
    return crypto::SSignedPayload{file, 0};
}

// Generation 6 would know its packages by a list of hashes. This build has none.
std::optional<crypto::SSignedPayload> UnwrapKernelFileHashed(
    uint32_t generation, std::span<const uint8_t> package) {
    return generation == Dovr3D::kGeneration7 ? crypto::OpenSignedBlob(package) : std::nullopt;
}

CHeapBlock LoadKernelFile(uint32_t generation, std::string_view name) {
    const CHeapBlock file = MediaOs_ReadSystemFile(name);
    const auto payload = UnwrapKernelFile(generation, {file.data(), file.size()});
    CHeapBlock kernels;
    if (payload && kernels.Allocate(payload->bytes.size()))
        std::ranges::copy(payload->bytes, kernels.begin());
    return kernels;
}

bool CKernelFileTable::LoadKernelTable(const char* path, uint32_t count, uint32_t wholeKernel) {
    if (!file_.empty())
        return false;
    CHeapBlock file = MediaOs_ReadFile(path);
    if (file.empty() || !kernels_.Allocate(count))
        return false;
    for (uint32_t number = 0; number < count; ++number) {
        kernels_[number] = {GetKernelOfFile({file.data(), file.size()}, count, number, wholeKernel),
            int32_t(number)};
    }
    file_ = std::move(file);
    return true;
}

} // namespace Media
