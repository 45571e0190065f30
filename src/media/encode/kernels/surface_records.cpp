#include "media/encode/kernels/surface_records.h"

#include <algorithm>

#include "commands/media_pipeline.h"
#include "commands/vorn7_indirect_state.h"
#include "media/hw/common/hw_caps.h"
#include "surface_layout/resource_info_accessors.h"

namespace Media {

namespace {

using namespace V6HDL;

constexpr uint32_t kUnit = StagedTable::kOffsetUnit;
constexpr uint32_t kPlanar420Format = 4;
// A value of the memory control, from generation 7 on.
constexpr uint32_t kCached = 1;

// An entry that is not bound names the last state, which says "2D, bytes".
constexpr uint32_t kUnboundUnit = 84;
constexpr SurfaceState kUnboundState{{0x25000000}};

bool HasOneLevel(const MediaOsResource& resource) {
    const SarqResInfo* info = resource.GetInfo();
    return !info || SarqResIsArraySpacingSingleLod(info);
}

} // namespace

void CSurfaceRecords::BindWords(uint32_t entry, const MediaOsResource& buffer, uint32_t offset,
    uint32_t count, EKernelAccess access) {
    const uint32_t elementSize = generation_ >= Dovr3D::kGeneration7 ? sizeof(uint32_t) : 1;
    BindPlainState(entry, buffer, offset,
        EncodeBufferState(generation_, kWordFormat, count, elementSize, 0), true, access);
}

void CSurfaceRecords::BindBytes(uint32_t entry, const MediaOsResource& buffer, uint32_t offset,
    uint32_t size, EKernelAccess access) {
    const uint32_t elementSize = generation_ >= Dovr3D::kGeneration7 ? sizeof(uint32_t) : 1;
    BindWords(entry, buffer, offset, size / elementSize, access);
}

// Blocks are read and written by words, so the width counts those.
void CSurfaceRecords::BindRows(
    uint32_t entry, const MediaOsResource& buffer, SRowLayout layout, EKernelAccess access) {
    const SSurfaceDescription description{.hardwareFormat = kLumaFormat,
        .width = (layout.pitch + 3) / 4,
        .height = layout.rows,
        .pitch = layout.pitch};
    BindPlainState(entry, buffer, 0, EncodeSurfaceState(generation_, description), false, access);
}

void CSurfaceRecords::BindBufferOfRows(
    uint32_t entry, const MediaOsSurface& buffer, EKernelAccess access) {
    SurfaceState state = EncodeSurfaceState(
        generation_, Describe(buffer, {buffer.width, buffer.height}, kWordFormat));
    MarkAsBuffer(state);
    BindPlainState(entry, buffer, 0, state, HasOneLevel(buffer), access);
}

void CSurfaceRecords::BindLuma(uint32_t entry, const MediaOsSurface& picture,
    const SPictureView& view, uint32_t offset, EKernelAccess access) {
    BindPlane(
        entry, picture, Describe(picture, view, kLumaFormat), offset, EPlaneKind::Luma, access);
}

void CSurfaceRecords::BindLumaInFours(
    uint32_t entry, const MediaOsSurface& picture, const SPictureView& view, uint32_t offset) {
    SSurfaceDescription description = Describe(picture, view, kFourPixelsFormat);
    description.width = (view.width + 3) / 4;
    BindPlane(entry, picture, description, offset, EPlaneKind::Luma, EKernelAccess::Read);
}

void CSurfaceRecords::BindChroma(
    uint32_t entry, const MediaOsSurface& picture, const SPictureView& view, EPlaneKind kind) {
    SSurfaceDescription description = Describe(picture, view, kChromaFormat);
    description.height /= 2;
    description.origin.y = picture.uPlane.y / 2;
    BindPlane(entry, picture, description, picture.uPlane.offset, kind, EKernelAccess::Read);
}

void CSurfaceRecords::BindForSearch(
    uint32_t entry, const MediaOsSurface& picture, const SPictureView& view) {
    BindSearchState(entry, picture, view, 0, picture.GetRow(picture.uPlane));
}

void CSurfaceRecords::BindReducedForSearch(
    uint32_t entry, const MediaOsSurface& picture, const SPictureView& view, uint32_t offset) {
    BindSearchState(entry, picture, view, offset, view.height);
}

// A field has every second row of the frame, and so half as many.
SSurfaceDescription CSurfaceRecords::Describe(
    const MediaOsSurface& picture, const SPictureView& view, uint32_t format) const {
    return {.hardwareFormat = format,
        .width = view.width,
        .height = view.IsField() ? std::max(view.height / 2, 1u) : view.height,
        .pitch = picture.pitch,
        .tiling = picture.tiling,
        .memoryControl = view.isCached ? kCached : 0,
        .isField = view.IsField(),
        .isBottomField = view.structure == EChromaSiting::BottomField};
}

void CSurfaceRecords::BindPlane(uint32_t entry, const MediaOsSurface& picture,
    const SSurfaceDescription& description, uint32_t offset, EPlaneKind kind,
    EKernelAccess access) {
    BindPlainState(entry, picture, offset, EncodeSurfaceState(generation_, description),
        HasOneLevel(picture), access, kind);
}

void CSurfaceRecords::BindSearchState(uint32_t entry, const MediaOsSurface& picture,
    const SPictureView& view, uint32_t offset, uint32_t chromaRow) {
    const SSurfaceDescription description{.isMediaForm = true,
        .hardwareFormat = kPlanar420Format,
        .width = view.width,
        .height = view.height,
        .pitch = picture.pitch,
        .tiling = picture.tiling,
        .memoryControl = view.isCached ? kCached : 0,
        .siting = view.structure,
        .hasInterleavedChroma = true,
        .u = {.y = chromaRow}};
    entries_[entry] = {.state = EncodeSurfaceState(generation_, description),
        .allocation = picture.GetAllocationHandle(),
        .offset = offset,
        .kind = EPlaneKind::Luma,
        .isMediaForm = true};
}

void CSurfaceRecords::BindPlainState(uint32_t entry, const MediaOsResource& resource,
    uint32_t offset, SurfaceState state, bool hasOneLevel, EKernelAccess access, EPlaneKind kind) {
    if (generation_ >= Dovr3D::kGeneration7)
        state.Set(Vorn7::SurfaceFields::kPacksSlices, hasOneLevel);
    entries_[entry] = {.state = state,
        .allocation = resource.GetAllocationHandle(),
        .offset = offset,
        .kind = kind,
        .isWritten = access == EKernelAccess::Write};
}

uint32_t CSurfaceRecords::GetStateOffset(uint32_t entry) const {
    return kStatesOffset + (place_.firstState + entry) * kUnit;
}

void CSurfaceRecords::Stage(CCommandBuffer& commands) const {
    StageTableOfStates(commands, place_.offset, place_.entryCount, GetStateOffset(0));
    for (uint32_t entry = 0; entry < place_.entryCount; ++entry) {
        if (entries_[entry].allocation) {
            StagePlane(commands, entries_[entry], GetStateOffset(entry));
        } else {
            StagedMediaSurface record;
            record.Set(record.kOffsetInUnits, kUnboundUnit);
            commands.Write(record, kUnboundState);
        }
    }
}

void CSurfaceRecords::WriteIntoTail(CCommandBuffer& commands) const {
    const std::span<uint8_t> tail = commands.GetTail();
    if (tail.size() < kStatesOffset + kStateCount * kUnit)
        return commands.Fail();
    // Kept from entry to entry on purpose: behind a written surface all others are marked as
    // written, too, as the kernel-mode driver is used to. The allocation list says which ones are.
    uint32_t patchId = 0;
    for (uint32_t entry = 0; entry < place_.entryCount; ++entry) {
        const SBoundPlane& plane = entries_[entry];
        const uint32_t offset = GetStateOffset(entry);
        Emit(&tail[place_.offset + entry * sizeof offset], offset);
        if (!plane.allocation)
            continue;
        patchId |= plane.isWritten * SPatchIds::kWritten;
        WritePlaneIntoTail(commands, plane, offset, patchId);
    }
}

} // namespace Media
