// The blit that samples: it stretches, mirrors, rotates, leaves out a colour key and converts
// between colour formats and the layouts of video.
#pragma once

#include "d3d9/resources/blit/blit_request.h"
#include "d3d9/resources/blit/pixel_shader_blitter.h"

namespace D3d {

class CFormatTransferer final : public C3DPixelShaderBlitter {
public:
    explicit CFormatTransferer(CBlitPipeline& pipeline) : C3DPixelShaderBlitter(pipeline) {}
    ~CFormatTransferer();

    // Answers whether there is a transfer for the request, and the reason if not.
    static HRESULT Validate(const SBlitRequest& request);
    // The request's rectangles lie inside their subresources and don't overlap. E_OUTOFMEMORY is
    // also the answer for a pair of layouts that has no conversion.
    HRESULT Transfer(const SBlitRequest& request);

private:
    enum ESampler : uint32_t { Point, Linear, Keyed, SamplerCount };

    bool TransferTexels(const SBlitRequest& request, SBlitDraw draw);
    bool TransferVideo(const SBlitRequest& request, SBlitDraw draw);
    Dovr3D::CSamplerState* GetSampler(ESampler which);

    Dovr3D::CSamplerState* samplers_[SamplerCount] = {};
};

} // namespace D3d
