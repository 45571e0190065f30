// The kernels that render passes run: one list for each kind of hardware, in groups by what they
// do.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "media/os/kernel_table.h"

namespace Media {

enum class EKernelGroup : int32_t {
    None = -1,
    Convert,
    ThreePlanes,
    TwoPlanes,
    Fill,
    Denoise,
    FilmMode,
    FieldCopy,
    FastDeinterlace,
    MotionAdaptive,
    DndiSampler,
    Detail,
    Bilinear,
    BilinearRgb,
    HighQuality,
    Polyphase,
    StrongReduction,
    AdaptiveScaler,
    Enhancement,
    Count,
};

enum class EKernelLoader : uint8_t { Whole, Assembled };

struct VpKernelEntry {
    static constexpr int32_t kWholeRectangle = -1;

    bool IsValid() const { return group != EKernelGroup::None; }

    uint16_t id = 0xFFFF;
    EKernelGroup group = EKernelGroup::None;
    uint32_t impliedFlags = 0; // flags that every pass with this kernel has
    // A whole kernel is found by its number in the plain table, an assembled one by its name.
    EKernelLoader loader = EKernelLoader::Assembled;
    int32_t fileIndex = -1;
    char name[64] = "INVALID_KERNEL";

    // Whether the kernel reads blocks. Otherwise it samples, and the widths of its sources count in
    // pixels.
    bool readsBlocks = false;
    uint32_t registerBlocks = 3;
    uint32_t constantRegisters = 4;
    uint32_t inlineRegisters = 1; // of 32 bytes in each media object
    uint32_t lastThread = 0;

    int32_t blockWidth = 16;
    int32_t blockHeight = 8;
    // How many blocks one media object has.
    int32_t blocksAcross = 1;
    int32_t blocksDown = 1;
    // The size of a band, in media objects.
    int32_t bandWidth = kWholeRectangle;
    int32_t bandHeight = kWholeRectangle;
};

struct VpKernelList {
    explicit VpKernelList(std::span<const VpKernelEntry> entries = {});

    // Answers 0, which is no kernel's row, when the list lacks the group.
    int32_t GetFirstRow(EKernelGroup group) const { return firstRows[uint32_t(group)]; }
    // Null for a row that has no kernel.
    const VpKernelEntry* Find(int32_t row) const {
        return uint32_t(row) < rows.size() && rows[row].IsValid() ? &rows[row] : nullptr;
    }

    std::span<const VpKernelEntry> rows;
    std::array<int32_t, uint32_t(EKernelGroup::Count)> firstRows{};
};

VpKernelList MediaOs_GetKernelList(EKernelTableIndex index);

} // namespace Media
