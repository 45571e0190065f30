// Copies, stretches, conversions and fills, drawn by the 3D pipeline.
#pragma once

#include <cstdint>

#include "d3d9/resources/blit/color_filler.h"
#include "d3d9/resources/blit/copy_blitter.h"
#include "d3d9/resources/blit/format_transferer.h"

namespace D3d {

class LH_D3DCONTEXT;

// Owns the three blitters and the record of the state processor in which they draw, so that the
// application's state stays as it is. All surfaces that it is given are in video memory. It waits
// for other GPU contexts that use them, marks what it reads and writes, and makes up for what
// clears have left undone.
class Dovr2DContext final : public Ktl::CObject<CAllocator> {
public:
    // Called after the context's Initialize; the blit context is destroyed before the context. Null
    // when memory ran out.
    static Dovr2DContext* Create(LH_D3DCONTEXT& context);
    static void Destroy(Dovr2DContext*& blitContext);

    // E_INVALIDARG for a rectangle outside its subresource, and for formats between which there is
    // no conversion.
    [[nodiscard]] HRESULT Blt(const SBlitRequest& request);
    // `color` is A8R8G8B8; it is AYUV for video formats, and the stored value for depth.
    [[nodiscard]] HRESULT ColorFill(D3DSUBRESOURCE& target, const RECT& rectangle, uint32_t color);
    // Copies bit by bit, from one place to another of the same size.
    [[nodiscard]] HRESULT CopySurfaces(const SRawSurface& source, const SRawSurface& destination);
    // The buffer holds the rows of a surface of the destination's format and size.
    [[nodiscard]] HRESULT CopyBufferTo2D(
        D3DSUBRESOURCE& buffer, const RECT& from, D3DSUBRESOURCE& destination, const POINT& to);

private:
    explicit Dovr2DContext(LH_D3DCONTEXT& context)
        : pipeline_(context), transferer_(pipeline_), copier_(pipeline_), filler_(pipeline_) {}

    HRESULT BltWhereKeyed(const SBlitRequest& request);
    HRESULT Copy2D(const SBlitRequest& request);
    bool Fill(D3DSUBRESOURCE& target, const RECT& rectangle, uint32_t color);
    bool FillRaw(
        const D3DSUBRESOURCE& target, const RECT& rectangle, uint32_t plane, uint32_t bytes);

    CBlitPipeline pipeline_;
    CFormatTransferer transferer_;
    CCopyBlitter copier_;
    CColorFiller filler_;
};

} // namespace D3d
