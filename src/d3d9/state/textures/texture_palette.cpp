#include "d3d9/state/textures/texture_palette.h"

#include <array>

#include "d3d9/resources/resource.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {
namespace {

constexpr std::array<uint32_t, 256> kGreyRamp = [] {
    std::array<uint32_t, 256> colors{};
    for (uint32_t i = 0; i < 16; ++i)
        colors[i] = 0xFF000000 + i * 0x111111;
    return colors;
}();

} // namespace

void CTexturePalettes::Bind(const D3DRESOURCE& texture, Dovr3D::CPublicStateProcessor& processor) {
    const ESurfaceFormat format = texture.GetFormat().surfaceFormat;
    if (format != ESurfaceFormat::P4A4Unorm && format != ESurfaceFormat::A4P4Unorm)
        return;
    if (std::exchange(loadedForFormat_, uint32_t(format)) != uint32_t(format))
        processor.LoadPalette0(kGreyRamp);
}

} // namespace D3d
