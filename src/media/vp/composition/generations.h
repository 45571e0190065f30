// All in which the composition renderer differs from one generation to the next.
#pragma once

#include <cstdint>
#include <string_view>

#include "media/hw/common/media_kernel.h"
#include "media/hw/kernels/layer_preparation.h"

namespace Media {

class CMediaDevice;

struct VpRenderTable {
    // The older kernels take blocks of half the height, with each layer's position in place of its
    // coverage, and find each kind of layer at its own entry of the binding table.
    bool HasOlderKernels() const { return libraryMode == EKernelLibraryMode::SeveralProcAmps; }

    uint32_t generation;
    std::string_view kernelFile;
    EKernelLibraryMode libraryMode;
    uint32_t urbEntrySize;
    uint32_t urbEntryCount;
    uint32_t threadCount;
};

// Generation 7.5 gets the table of 7. Null for generations outside 5 to 7.5.
const VpRenderTable* VpFindRenderTable(const CMediaDevice& device);
SKernelParameters GetKernelParameters(const VpRenderTable& table);

} // namespace Media
