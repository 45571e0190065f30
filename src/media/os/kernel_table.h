// A file of the system directory with the numbered kernels of one generation.
//
// The table reads the file once, checks its signature where the generation has one, and hands out
// kernels that lie within what was checked. Whoever loads kernels keeps it for that long.
#pragma once

#include <cstdint>
#include <span>

#include "media/os/media_heap.h"

namespace Media {

enum class EKernelTableIndex : uint32_t { Vorn4, Vorn5, Vorn5_75, Vorn6, Vorn7, Vorn7_5 };
enum class EKernelTableKind { Plain, Packed };

class CKernelTable {
public:
    static constexpr uint32_t kPlainKernelCount = 185;
    static constexpr uint32_t kPackedKernelCount = 162;
    static constexpr uint32_t kKernelAlignment = 64;

    // Null for an index that has no file of this kind.
    static const char* GetFileName(EKernelTableIndex index, EKernelTableKind kind);
    static bool IsSigned(EKernelTableIndex index, EKernelTableKind kind) {
        return kind == EKernelTableKind::Plain && index >= EKernelTableIndex::Vorn7;
    }

    // Reads the file. False, and without kernels, when the file is missing, cut or not signed as it
    // must be.
    bool Open(EKernelTableIndex index, EKernelTableKind kind);

    // The kernel's code. Empty for a number that the table doesn't have, such as -1, and for a
    // kernel that would lie outside the file.
    std::span<const uint8_t> GetKernel(uint32_t kernel) const;
    // The bytes that these kernels take together: each is aligned, and has a word in an index.
    uint64_t GetKernelSetSize(std::span<const uint32_t> kernels) const; // No caller reaches this.
    // The bytes that the first `count` kernels take, likewise with an index.
    uint64_t GetLeadingKernelsSize(uint32_t count) const; // No caller reaches this.

private:
    CHeapBlock file_;
    std::span<const uint8_t> offsets_;
    std::span<const uint8_t> kernels_;
};

} // namespace Media
