/*
 * Opens a kernel file and finds single kernels in it. Open picks the name by generation and kind,
 * reads the file, has the signature checked where one is due, and splits the bytes into a table of
 * offsets and the code behind it. GetKernel then looks up two neighbouring offsets and answers a
 * view into the file's memory, so a kernel is valid only as long as the table holds that file.
 */
#include "media/os/kernel_table.h"

#include <algorithm>
#include <cstring>

#include "crypto/signed_blob.h"
#include "media/os/system_files.h"

namespace Media {

namespace {

struct SFileNames {
    const char* plain;
    const char* packed;
};

// The packed kernels have not changed since generation 6.
constexpr SFileNames kFileNames[] = {
    {"olmtab400.bin", "olmpak400.bin"},
    {"olmtab500.bin", "olmpak500.bin"},
    {"olmtab575.bin", "olmpak575.bin"},
    {"olmtab600.bin", "olmpak600.bin"},
    {"olmtab700.bin", "olmpak600.bin"},
    {"olmtab750.bin", "olmpak600.bin"},
};

// Rounds up to a multiple of 64: 65 becomes 128, and 0 stays 0. The mask is widened before it is
// inverted, or it would clear the upper half of a 64-bit size.
constexpr uint64_t Aligned(uint64_t size) {
    return (size + CKernelTable::kKernelAlignment - 1) &
           ~uint64_t{CKernelTable::kKernelAlignment - 1};
}

// One word per kernel, rounded up, and 64 bytes more: 185 kernels take 740 bytes, so 768 + 64 =
// 832.
constexpr uint64_t GetIndexSize(uint64_t kernelCount) {
    return Aligned(kernelCount * sizeof(uint32_t)) + CKernelTable::kKernelAlignment;
}

// Refuses a file with bytes behind the signed payload, for no signature vouches for them.
std::span<const uint8_t> OpenSignedTable(std::span<const uint8_t> file) {
    const auto payload = crypto::OpenSignedBlob(file);
    const bool isWhole =
        payload && std::to_address(payload->bytes.end()) == std::to_address(file.end());
    return isWhole ? payload->bytes : std::span<const uint8_t>();
}

} // namespace

const char* CKernelTable::GetFileName(EKernelTableIndex index, EKernelTableKind kind) {
    const auto row = static_cast<uint32_t>(index);
    if (row >= std::size(kFileNames))
        return nullptr;
    return kind == EKernelTableKind::Plain ? kFileNames[row].plain : kFileNames[row].packed;
}

bool CKernelTable::Open(EKernelTableIndex index, EKernelTableKind kind) {
    *this = {};
    const char* name = GetFileName(index, kind);
    if (!name)
        return false;
    file_ = MediaOs_ReadSystemFile(name);
    const std::span<const uint8_t> table = IsSigned(index, kind) ? OpenSignedTable(file_) : file_;
    const uint32_t count = kind == EKernelTableKind::Plain ? kPlainKernelCount : kPackedKernelCount;
    // A kernel ends where the next begins, so one more offset closes the last: 186 words or 744
    // bytes for a plain table.
    const size_t headerSize = (count + 1) * sizeof(uint32_t);
    // A refused signature has left an empty span, which fails here as a cut file does.
    if (table.size() < headerSize)
        return false;
    offsets_ = table.first(headerSize);
    kernels_ = table.subspan(headerSize);
    return true;
}

std::span<const uint8_t> CKernelTable::GetKernel(uint32_t kernel) const {
    uint32_t bounds[2];
    const uint64_t position = uint64_t{kernel} * sizeof(uint32_t);
    // Both offsets must lie in the header. In a plain table kernel 184 reads bytes 736 to 743, the
    // last ones, and 185 is refused. The 64-bit position keeps a number like -1 from wrapping
    // round to a small one.
    if (position + sizeof bounds > offsets_.size())
        return {};
    std::memcpy(bounds, &offsets_[position], sizeof bounds);
    // The offsets come from the file and count from the first byte behind the header. Equal ones
    // give an empty kernel.
    if (bounds[0] > bounds[1] || bounds[1] > kernels_.size())
        return {};
    return kernels_.subspan(bounds[0], bounds[1] - bounds[0]);
}

uint64_t CKernelTable::GetKernelSetSize(std::span<const uint32_t> kernels) const {
    uint64_t size = GetIndexSize(kernels.size());
    for (uint32_t kernel : kernels)
        size += Aligned(GetKernel(kernel).size());
    return size;
}

uint64_t CKernelTable::GetLeadingKernelsSize(uint32_t count) const {
    uint64_t size = GetIndexSize(count);
    for (uint32_t kernel = 0; kernel < std::min(count, kPlainKernelCount); ++kernel)
        size += Aligned(GetKernel(kernel).size());
    return size;
}

} // namespace Media
