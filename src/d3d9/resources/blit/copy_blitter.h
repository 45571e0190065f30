// Copies elements from one place to another without looking at them.
#pragma once

#include "d3d9/resources/blit/pixel_shader_blitter.h"
#include "d3d9/resources/blit/raw_surface.h"

namespace D3d {

class CCopyBlitter final : public C3DPixelShaderBlitter {
public:
    explicit CCopyBlitter(CBlitPipeline& pipeline) : C3DPixelShaderBlitter(pipeline) {}

    // Both surfaces have elements of the same size, and areas of the same size that don't overlap.
    bool Copy(const SRawSurface& source, const SRawSurface& destination);
};

} // namespace D3d
