// The blits that go through all levels of a texture.
#include <algorithm>
#include <array>

#include "d3d9/resources/blit/blit_context.h"
#include "d3d9/resources/blit/blt.h"
#include "d3d9/resources/blit/staged_transfer.h"
#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_entries.h"
#include "d3d9/resources/resource_entry_guard.h"

namespace D3d {

namespace {

// What a program asks for along one axis: texels of the source, and where they go.
struct SAskedSpan {
    int64_t begin;
    int64_t end;
    int64_t place;
};
using AskedBox = std::array<SAskedSpan, 3>;

// A range of texels along one axis, on both sides of a copy.
struct SSpan {
    // A part that reaches over an edge on one side is cut off on both.
    SSpan(const SAskedSpan& asked, uint32_t sourceSize, uint32_t destinationSize) {
        const auto [begin, end, place] = asked;
        const int64_t before = std::max({-begin, -place, int64_t{0}});
        const int64_t rest =
            std::min({end - begin, sourceSize - begin, destinationSize - place}) - before;
        if (rest <= 0)
            return;
        from = begin + before;
        to = place + before;
        length = rest;
    }

    // Goes on to the next level: the range becomes all texels there that the source's texels go
    // into.
    void Halve() {
        length = length ? (from + length + 1) / 2 - from / 2 : 0;
        from /= 2;
        to /= 2;
    }
    // The last texel of an odd size has no place on the next level, so the range can reach too far.
    void Clip(uint32_t sourceSize, uint32_t destinationSize) {
        from = std::min(from, sourceSize - 1);
        to = std::min(to, destinationSize - 1);
        length = std::min({length, sourceSize - from, destinationSize - to});
    }

    uint32_t from = 0;
    uint32_t to = 0;
    uint32_t length = 0;
};

struct SCopiedBox {
    SCopiedBox(
        const AskedBox& asked, const D3DSUBRESOURCE& source, const D3DSUBRESOURCE& destination)
        : x(asked[0], source.GetWidth(), destination.GetWidth()),
          y(asked[1], source.GetHeight(), destination.GetHeight()),
          z(asked[2], source.GetDepth(), destination.GetDepth()) {}

    bool IsEmpty() const { return !x.length || !y.length || !z.length; }
    void Halve() {
        for (SSpan* span : {&x, &y, &z})
            span->Halve();
    }
    void Clip(const D3DSUBRESOURCE& source, const D3DSUBRESOURCE& destination) {
        x.Clip(source.GetWidth(), destination.GetWidth());
        y.Clip(source.GetHeight(), destination.GetHeight());
        z.Clip(source.GetDepth(), destination.GetDepth());
    }
    // The rectangle on one side: `start` is SSpan::from or SSpan::to.
    RECT GetRectangle(uint32_t SSpan::*start) const {
        return {
            LONG(x.*start), LONG(y.*start), LONG(x.*start + x.length), LONG(y.*start + y.length)};
    }

    SSpan x, y, z;
};

bool HaveSameSize(const D3DSUBRESOURCE& a, const D3DSUBRESOURCE& b) {
    return a.GetWidth() == b.GetWidth() && a.GetHeight() == b.GetHeight() &&
           a.GetDepth() == b.GetDepth();
}

// Copies each pair of levels. The box is in texels of the source's first level, which may be larger
// than the destination's. `copy` gets each pair of levels with its box.
template <class Copy>
HRESULT CopyLevels(const D3DRESOURCE& source, const D3DRESOURCE& destination, uint32_t face,
    const AskedBox& asked, Copy copy) {
    const D3DSUBRESOURCE* top = source.FindCubeSubresource(face, 0);
    const D3DSUBRESOURCE* destinationTop = destination.FindCubeSubresource(face, 0);
    if (!top || !destinationTop || source.IsBuffer() || destination.IsBuffer())
        return E_FAIL;
    uint32_t skipped = 0;
    while (source.GetMipCount() > 1 &&
           !HaveSameSize(*source.FindCubeSubresource(face, skipped), *destinationTop)) {
        if (++skipped == source.GetMipCount())
            return E_FAIL;
    }
    if (std::ranges::any_of(asked, [](const SAskedSpan& span) { return span.begin > span.end; }))
        return E_INVALIDARG;
    SCopiedBox box(asked, *top, *(skipped ? top : destinationTop));
    if (box.IsEmpty())
        return S_OK;

    for (uint32_t level = 0; level < source.GetMipCount(); ++level, box.Halve()) {
        D3DSUBRESOURCE& from = *source.FindCubeSubresource(face, level);
        if (level < skipped)
            continue;
        D3DSUBRESOURCE* to = destination.FindCubeSubresource(face, level - skipped);
        if (!to)
            break;
        box.Clip(from, *to);
        if (const HRESULT result = copy(from, *to, box); result < 0)
            return result;
    }
    return S_OK;
}

HRESULT CopyTexture(const D3DDDIARG_TEXBLT& arguments) {
    const D3DRESOURCE& source = *D3DRESOURCE::FromHandle(arguments.hSrcResource);
    D3DRESOURCE& destination = *D3DRESOURCE::FromHandle(arguments.hDstResource);
    const RECT& area = arguments.SrcRect;
    const AskedBox asked = {{{area.left, area.right, arguments.DstPoint.x},
        {area.top, area.bottom, arguments.DstPoint.y}, {0, 1, 0}}};
    const HRESULT result = CopyLevels(source, destination, arguments.CubeMapFace, asked,
        [](D3DSUBRESOURCE& from, D3DSUBRESOURCE& to, const SCopiedBox& box) {
            return BltSubresources(
                {&from, box.GetRectangle(&SSpan::from), &to, box.GetRectangle(&SSpan::to)});
        });
    if (result >= 0)
        destination.SetContentTag(source.GetContentTag());
    return result;
}

HRESULT CopyVolume(const D3DDDIARG_VOLUMEBLT& arguments) {
    const D3DRESOURCE& source = *D3DRESOURCE::FromHandle(arguments.hSrcResource);
    const D3DRESOURCE& destination = *D3DRESOURCE::FromHandle(arguments.hDstResource);
    const D3DDDIBOX& area = arguments.SrcBox;
    const AskedBox asked = {{{area.Left, area.Right, arguments.DstX},
        {area.Top, area.Bottom, arguments.DstY}, {area.Front, area.Back, arguments.DstZ}}};
    if (!source.IsInSystemMemory() || destination.IsInSystemMemory() ||
        GetOpaqueSurfaceFormat(source.GetFormat().surfaceFormat) !=
            GetOpaqueSurfaceFormat(destination.GetFormat().surfaceFormat) ||
        source.GetFormat().layout != destination.GetFormat().layout ||
        destination.GetKind() != EResourceKind::Volume || area.Left == area.Right ||
        area.Top == area.Bottom || area.Front == area.Back)
        return E_FAIL;
    return CopyLevels(source, destination, 0, asked,
        [](D3DSUBRESOURCE& from, D3DSUBRESOURCE& to, const SCopiedBox& box) {
            HRESULT result = S_OK;
            for (uint32_t slice = 0; result >= 0 && slice < box.z.length; ++slice) {
                result = UploadSurface({from, box.GetRectangle(&SSpan::from), box.z.from + slice},
                    {to, box.GetRectangle(&SSpan::to), box.z.to + slice});
            }
            return result;
        });
}

HRESULT GenerateLevels(const D3DRESOURCE& texture, EBlitFilter filter) {
    LH_D3DDEVICE& device = texture.GetDevice();
    // The levels are made even if the flush is refused: the first level may still be there to work
    // from, and the caller reports the lost batch.
    if (texture.GetMipCount() > 1 && texture.IsAnySubresourceBusy(EGpuUse::ReadOrWrite))
        (void)device.Flush();
    HRESULT result = S_OK;
    D3DSUBRESOURCE* larger = nullptr;
    for (D3DSUBRESOURCE& level : texture.GetSubresources()) {
        // When one level fails, the levels of a cube's other faces are still made.
        if (level.GetMipLevel()) {
            result = std::min(result, device.GetBlitContext()->Blt({larger, larger->GetRectangle(),
                                          &level, level.GetRectangle(), filter}));
        }
        larger = &level;
    }
    return result;
}

} // namespace

HRESULT TexBlt(HANDLE device, const D3DDDIARG_TEXBLT* arguments) {
    return RunGpuEntry(ETraceEvent::TexBlt, E_FAIL, device,
        arguments && arguments->hSrcResource && arguments->hDstResource,
        [&](LH_D3DDEVICE&) { return CopyTexture(*arguments); });
}

HRESULT VolBlt(HANDLE device, const D3DDDIARG_VOLUMEBLT* arguments) {
    return RunGpuEntry(ETraceEvent::VolBlt, E_FAIL, device,
        arguments && arguments->hSrcResource && arguments->hDstResource,
        [&](LH_D3DDEVICE&) { return CopyVolume(*arguments); });
}

HRESULT GenerateMipSubLevels(HANDLE device, const D3DDDIARG_GENERATEMIPSUBLEVELS* arguments) {
    return RunEntry(ETraceEvent::GenerateMipSubLevels, {E_INVALIDARG, false}, device,
        arguments && arguments->Filter != D3DDDITEXF_NONE && arguments->hResource,
        [&](LH_D3DCONTEXT&) {
            const D3DRESOURCE& texture = *D3DRESOURCE::FromHandle(arguments->hResource);
            if (texture.IsInSystemMemory())
                return E_FAIL;
            if (!texture.GeneratesMipmaps())
                return E_INVALIDARG;
            if (texture.GetKind() == EResourceKind::Volume)
                return E_FAIL;
            return FailIfBatchIsLost(texture.GetDevice(), [&] {
                return GenerateLevels(texture, arguments->Filter == D3DDDITEXF_POINT
                                                   ? EBlitFilter::Point
                                                   : EBlitFilter::Linear);
            });
        });
}

} // namespace D3d
