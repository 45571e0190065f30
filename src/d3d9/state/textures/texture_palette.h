// The palettes through which textures are sampled.
#pragma once

#include <cstdint>

namespace Dovr3D {
class CPublicStateProcessor;
}

namespace D3d {

class D3DRESOURCE;

// There is one palette, a grey ramp, for the two formats with four bits of index. Applications can
// give none, so no two samplers ever disagree about theirs.
class CTexturePalettes {
public:
    // Loads the palette if the texture needs it and the hardware doesn't have it in that form.
    void Bind(const D3DRESOURCE& texture, Dovr3D::CPublicStateProcessor& processor);

private:
    uint32_t loadedForFormat_ = 0;
};

} // namespace D3d
