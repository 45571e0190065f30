#include "d3d9/resources/blit/staged_transfer.h"

#include "containers/linear_allocator.h"
#include "d3d9/device/context/device_context.h"
#include "d3d9/device/context/hardware_work.h"
#include "d3d9/device/device.h"
#include "d3d9/resources/blit/blit_context.h"
#include "d3d9/resources/locking/resource_lock.h"
#include "d3d9/resources/pending_resolves.h"
#include "d3d9/resources/resource.h"
#include "dovr3d/runtime/resources/resource_stream_manager.h"
#include "platform/results.h"
#include "services/adapter_flag.h"
#include "services/event_trace.h"

namespace D3d {

namespace {

// A view of linear memory has at most this many rows, and this many elements in a row.
constexpr uint32_t kLargestSide = 8192;
constexpr uint32_t kPieceAlignment = 64;
constexpr uint32_t kLeastPitch = 16;

uint32_t GetStagingPitch(uint32_t rowSize) {
    return std::max(Ktl::Align(rowSize, sizeof(uint32_t)), kLeastPitch);
}

SRawSurface GetRowsOf(SRawSurface surface, uint32_t first, uint32_t count) {
    surface.area.y += first;
    surface.area.height = count;
    return surface;
}

// Copies between a surface and rows in staging memory. The surface's area tells how many rows there
// are and how wide they are.
enum class EDirection { FromStaging, ToStaging };
bool CopyStaged(LH_D3DDEVICE& device, const Dovr3D::CResource& staging, uint32_t offset,
    const SRawSurface& surface, EDirection direction) {
    SRawSurface rows = SRawSurface::Over(staging, offset, GetStagingPitch(surface.area.width),
        surface.elementSize, {0, 0, surface.area.width, surface.area.height});
    Dovr2DContext& blitContext = *device.GetBlitContext();
    const HRESULT result = direction == EDirection::FromStaging
                               ? blitContext.CopySurfaces(rows, surface)
                               : blitContext.CopySurfaces(surface, rows);
    Dovr3D::SafeRelease(rows.resource);
    return result >= 0;
}

bool UploadRows(LH_D3DDEVICE& device, const SFormat& format, SRows from, const SRawSurface& to) {
    LH_D3DCONTEXT& context = *device.GetContext();
    Dovr3D::CResourceStreamManager& stream = context.GetResourceStream();
    const uint32_t pitch = GetStagingPitch(to.area.width);
    const uint32_t chunkRows = std::min(stream.GetChunkSize() / pitch, kLargestSide);
    for (uint32_t row = 0; row < to.area.height; row += chunkRows) {
        const uint32_t count = std::min(chunkRows, to.area.height - row);
        Dovr3D::SStreamPiece piece;
        const auto allocate = [&] {
            return stream.Allocate(count * pitch, kPieceAlignment, piece);
        };
        if (!Dovr3D::Succeeded(RunHardwareWork(context, allocate)))
            return false;
        CopyRows(format, {piece.data, pitch}, from.From(0, row), to.area.width, count);
        if (!CopyStaged(device, *piece.chunk, piece.offset, GetRowsOf(to, row, count),
                EDirection::FromStaging))
            return false;
    }
    return true;
}

// The GPU fills the next scratch buffers while the processor empties the oldest.
bool DownloadRows(LH_D3DDEVICE& device, const SFormat& format, const SRawSurface& from, SRows to) {
    constexpr uint32_t kBufferCount = LH_D3DCONTEXT::kScratchBufferCount;
    const uint32_t pitch = GetStagingPitch(from.area.width);
    const uint32_t chunkRows = std::min(LH_D3DCONTEXT::kScratchBufferSize / pitch, kLargestSide);
    const uint32_t chunkCount = (from.area.height + chunkRows - 1) / chunkRows;
    const auto getBuffer = [&](uint32_t chunk) -> D3DSUBRESOURCE& {
        return device.GetContext()->GetScratchBuffer(chunk % kBufferCount)->GetFirstSubresource();
    };
    const auto getRows = [&](uint32_t chunk) {
        const uint32_t first = chunk * chunkRows;
        return GetRowsOf(from, first, std::min(chunkRows, from.area.height - first));
    };

    for (uint32_t drawn = 0, copied = 0; copied < chunkCount; ++copied) {
        for (; drawn < std::min(chunkCount, copied + kBufferCount); ++drawn) {
            if (!CopyStaged(device, *getBuffer(drawn).GetDovr3DResource(), 0, getRows(drawn),
                    EDirection::ToStaging) ||
                !device.Flush())
                return false;
        }
        const CScopedLock lock(getBuffer(copied), D3DDDICB_LOCKFLAGS::ReadOnly);
        if (!lock)
            return false;
        CopyRows(format, to.From(0, copied * chunkRows), {getBuffer(copied).GetAddress(), pitch},
            from.area.width, getRows(copied).area.height);
    }
    return true;
}

// Calls `transfer` with the rows in system memory and the raw surface of each plane.
template <class Transfer>
HRESULT TransferPlanes(const SCopiedPart& system, const SCopiedPart& video, Transfer transfer) {
    const SFormat& format = video.subresource.GetFormat();
    if (!system.subresource.GetAddress() || !ResolveIntoMemory(video.subresource))
        return E_FAIL;
    for (uint32_t plane = 0; plane < format.GetPlaneCount(); ++plane) {
        const auto [inSystem, inVideo] = SCopiedBytes(system, video, plane);
        if (!inVideo.width)
            continue;
        const SRawSurface surface = SRawSurface::Of(video.subresource, inVideo, video.slice, plane);
        const SRows rows =
            system.subresource.GetRows(system.slice, plane).From(inSystem.x, inSystem.y);
        if (!surface.elementSize || !transfer(rows, surface))
            return E_FAIL;
    }
    return S_OK;
}

// Chooses the size of the elements in which the bytes of a buffer are copied: the largest that
// divides the offset and either divides the size, too, or lets the bytes fill a whole row.
uint32_t ChooseElementSize(const LH_D3DCONTEXT& context, uint32_t offset, uint32_t size) {
    uint32_t element = context.GetAdapterFlags().IsSet(EAdapterFlag::NoWideBufferElements) ? 8 : 16;
    while (offset % element || (size % element && size <= element * kLargestSide))
        element /= 2;
    return element;
}

} // namespace

HRESULT UploadSurface(const SCopiedPart& source, const SCopiedPart& destination) {
    CTraceScope trace(ETraceEvent::UploadSurface);
    D3DSUBRESOURCE& written = destination.subresource;
    HRESULT result = TransferPlanes(source, destination, [&](SRows from, const SRawSurface& to) {
        return UploadRows(written.GetResource().GetDevice(), written.GetFormat(), from, to);
    });
    written.MarkUsed(EGpuUse::Write);
    if (!NoteMemoryWritten(written))
        result = E_FAIL;
    return result;
}

HRESULT DownloadSurface(const SCopiedPart& source, const SCopiedPart& destination) {
    CTraceScope trace(ETraceEvent::DownloadSurface);
    const D3DSUBRESOURCE& read = source.subresource;
    return TransferPlanes(destination, source, [&](SRows to, const SRawSurface& from) {
        return DownloadRows(read.GetResource().GetDevice(), read.GetFormat(), from, to);
    });
}

HRESULT UploadBytes(const uint8_t* bytes, D3DSUBRESOURCE& buffer, uint32_t offset, uint32_t size) {
    LH_D3DDEVICE& device = buffer.GetResource().GetDevice();
    SRows from = {const_cast<uint8_t*>(bytes), 0};
    offset += buffer.GetRingOffset();
    while (size) {
        // The next piece: as many whole rows as there are, or else what is left as one row.
        const uint32_t element = ChooseElementSize(*device.GetContext(), offset, size);
        from.pitch = std::min(size, element * kLargestSide);
        const uint32_t rowCount = std::min(size / from.pitch, kLargestSide);
        SRawSurface to = SRawSurface::Over(*buffer.GetDovr3DResource(), offset,
            GetStagingPitch(from.pitch), element, {0, 0, from.pitch, rowCount});
        const bool isCopied = UploadRows(device, {}, from, to);
        Dovr3D::SafeRelease(to.resource);
        buffer.MarkUsed(EGpuUse::Write);
        if (!isCopied)
            return E_FAIL;
        from = from.From(0, rowCount);
        offset += from.pitch * rowCount;
        size -= from.pitch * rowCount;
    }
    return S_OK;
}

} // namespace D3d
