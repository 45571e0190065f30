// A kernel file in memory: 439 small kernels, one of which is the table of the symbols that the
// others export and refer to.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/hw/common/media_kernel.h"
#include "media/os/media_heap.h"

namespace Media {

struct MediaKernelLinkEntry {
    static constexpr uint32_t kExport = 1 << 0;
    static constexpr uint32_t kOffsetMask = 0x3FFFFC;
    // The kernel that exports the symbol must be placed behind the one that has this link.
    static constexpr uint32_t kDependency = 1 << 22;

    bool IsExport() const { return bits & kExport; }
    bool IsDependency() const { return bits & kDependency; }
    uint32_t GetOffset() const { return bits & kOffsetMask; }

    uint16_t kernel = 0;
    uint16_t symbol = 0;
    uint32_t bits = 0;
};
static_assert(sizeof(MediaKernelLinkEntry) == 8);

struct SLinkTableHeader {
    static constexpr uint32_t kVersion = 0x10000;

    uint32_t version = kVersion;
    uint32_t numbering = 0; // which driver's rules know the kernels by their numbers
    uint32_t importCount = 0;
    uint32_t exportCount = 0;
};
static_assert(sizeof(SLinkTableHeader) == 16);

class CComponentTable {
public:
    static constexpr uint32_t kKernelCount = 439;
    static constexpr uint32_t kLinkTableKernel = 85;
    static constexpr uint32_t kSymbolCount = 64;

    // False for a file that is cut short or whose link table is wrong.
    bool Load(CHeapBlock file);

    uint32_t GetNumbering() const { return numbering_; }
    // Null for a kernel without code.
    SMediaKernel* GetKernel(uint32_t number);
    std::span<const uint8_t> GetCode(uint32_t number) const;
    // The size of the largest kernel's code.
    uint32_t GetLargestSize() const;
    std::span<const MediaKernelLinkEntry> GetLinks(uint32_t number) const;
    // Null for a symbol that nobody exports.
    const MediaKernelLinkEntry* FindExport(uint32_t symbol) const;

private:
    bool LoadLinks(std::span<const uint8_t> table);

    CHeapBlock file_;
    uint32_t numbering_ = 0;
    std::array<SMediaKernel, kKernelCount> kernels_;
    CHeapArray<MediaKernelLinkEntry> links_; // by kernel
    std::array<uint32_t, kKernelCount + 1> firstLink_{};
    std::array<MediaKernelLinkEntry, kSymbolCount> exports_{};
};

} // namespace Media
