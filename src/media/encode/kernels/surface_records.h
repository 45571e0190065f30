// What a kernel of an encoder reads and writes: one binding table with the state of each entry.
//
// Every entry has its own surface state, at a fixed place in the tail of the command buffer.
// Entries that are not bound travel too, without an allocation.
#pragma once

#include <array>
#include <cstdint>

#include "commands/hardware_formats.h"
#include "media/hw/common/bound_plane.h"

namespace Media {

// A table's place in the tail, and which of the 71 surface states are its own.
struct SBindingTablePlace {
    uint32_t offset;
    uint32_t firstState;
    uint32_t entryCount;
};

// The part of a picture that a plain state describes.
struct SPictureView {
    uint32_t width;
    uint32_t height; // of the frame
    EChromaSiting structure = EChromaSiting::Frame;
    bool isCached = false;

    bool IsField() const { return structure != EChromaSiting::Frame; }
};

// A buffer that kernels take for rows of bytes.
struct SRowLayout {
    uint32_t pitch;
    uint32_t rows;

    uint32_t GetSize() const { return pitch * rows; }
};

enum class EKernelAccess { Read, Write };

class CSurfaceRecords {
public:
    static constexpr uint32_t kStateCount = 71;
    // The first state's place in the tail, behind all tables.
    static constexpr uint32_t kStatesOffset = 448;

    static constexpr uint32_t kLumaFormat = V6HDL::HardwareFormat::kR8Unorm;
    static constexpr uint32_t kChromaFormat = V6HDL::HardwareFormat::kR16Uint;
    static constexpr uint32_t kFourPixelsFormat = V6HDL::HardwareFormat::kR32Unorm;
    static constexpr uint32_t kWordFormat = V6HDL::HardwareFormat::kR32Uint;

    CSurfaceRecords(uint32_t generation, const SBindingTablePlace& place)
        : generation_(generation), place_(place) {}

    // ---- A resource that is not live leaves its entry unbound.

    // Binds `count` words of a buffer. Generation 6 is told as many bytes.
    void BindWords(uint32_t entry, const MediaOsResource& buffer, uint32_t offset, uint32_t count,
        EKernelAccess access);
    // Binds `size` bytes on each generation.
    void BindBytes(uint32_t entry, const MediaOsResource& buffer, uint32_t offset, uint32_t size,
        EKernelAccess access);
    void BindRows(
        uint32_t entry, const MediaOsResource& buffer, SRowLayout layout, EKernelAccess access);
    // Binds a buffer that is told by its width and rows, as a surface is.
    void BindBufferOfRows(uint32_t entry, const MediaOsSurface& buffer, EKernelAccess access);

    void BindLuma(uint32_t entry, const MediaOsSurface& picture, const SPictureView& view,
        uint32_t offset = 0, EKernelAccess access = EKernelAccess::Read);
    void BindLumaInFours(
        uint32_t entry, const MediaOsSurface& picture, const SPictureView& view, uint32_t offset);
    // `kind` is what the kernel-mode driver is told of the plane.
    void BindChroma(uint32_t entry, const MediaOsSurface& picture, const SPictureView& view,
        EPlaneKind kind = EPlaneKind::FirstChroma);
    // Binds both planes, for the motion search unit.
    void BindForSearch(uint32_t entry, const MediaOsSurface& picture, const SPictureView& view);
    // Binds a reduced picture, which has only luma, for the motion search unit.
    void BindReducedForSearch(
        uint32_t entry, const MediaOsSurface& picture, const SPictureView& view, uint32_t offset);

    // Writes table and states as records among the commands, for generations 6 and 7.
    void Stage(CCommandBuffer& commands) const;
    // Writes table and states straight into the reserved tail, with a patch entry for each state.
    void WriteIntoTail(CCommandBuffer& commands) const;

private:
    SSurfaceDescription Describe(
        const MediaOsSurface& picture, const SPictureView& view, uint32_t format) const;
    void BindPlane(uint32_t entry, const MediaOsSurface& picture,
        const SSurfaceDescription& description, uint32_t offset, EPlaneKind kind,
        EKernelAccess access);
    void BindSearchState(uint32_t entry, const MediaOsSurface& picture, const SPictureView& view,
        uint32_t offset, uint32_t chromaRow);
    void BindPlainState(uint32_t entry, const MediaOsResource& resource, uint32_t offset,
        SurfaceState state, bool hasOneLevel, EKernelAccess access,
        EPlaneKind kind = EPlaneKind::Whole);
    uint32_t GetStateOffset(uint32_t entry) const;

    uint32_t generation_;
    SBindingTablePlace place_;
    std::array<SBoundPlane, kStateCount> entries_;
};

} // namespace Media
