// Kernels that come from outside: the driver's own files and the packages of plug-ins.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "crypto/signed_blob.h"
#include "media/hw/common/media_kernel.h"
#include "media/os/media_heap.h"

namespace Media {

// The kernels inside a file: signed from generation 7 on, plain before.
std::optional<crypto::SSignedPayload> UnwrapKernelFile(
    uint32_t generation, std::span<const uint8_t> file);
// The kernels inside a plug-in's package, which only generation 7 takes.
std::optional<crypto::SSignedPayload> UnwrapKernelFileHashed(
    uint32_t generation, std::span<const uint8_t> package);
// Reads a file of the system directory and unwraps it. Empty on every failure.
CHeapBlock LoadKernelFile(uint32_t generation, std::string_view name);

// A plain file of numbered kernels, anywhere on the disk. No caller reaches this.
class CKernelFileTable {
public:
    // False when a table is loaded already, or the file can't be read.
    bool LoadKernelTable(const char* path, uint32_t count, uint32_t wholeKernel);
    std::span<SMediaKernel> GetKernels() const { return {kernels_.data(), kernels_.size()}; }

private:
    CHeapBlock file_;
    CHeapArray<SMediaKernel> kernels_;
};

} // namespace Media
