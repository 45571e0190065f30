// Fills a rectangle with one colour.
#pragma once

#include "d3d9/resources/blit/pixel_shader_blitter.h"

namespace D3d {

class CColorFiller final : public C3DPixelShaderBlitter {
public:
    explicit CColorFiller(CBlitPipeline& pipeline) : C3DPixelShaderBlitter(pipeline) {}

    // `color` is A8R8G8B8.
    bool Fill(
        Dovr3D::CSurfaceState* target, const RECT& rectangle, uint32_t color, POINT origin = {});
};

} // namespace D3d
