#include "d3d9/resources/blit/copy_blitter.h"

#include "dovr3d/il/il_builder.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace D3d {

using namespace Dovr3D;

namespace {

// The shader's input is a place, counted in elements.
uint32_t WriteCopyShader(CPixelShader& shader) {
    using enum EShaderOpcode;
    const IL::SOperand place = DeclareBlitShader(shader, 1);
    CILBuilder il(shader);
    il.Emit(FloatToSigned, IL::Temporary(0), place);
    il.Emit(Load, IL::Output(0), IL::Temporary(0), IL::Resource(0));
    return il.Finish();
}

ESurfaceFormat GetIntegerFormat(uint32_t elementSize) {
    switch (elementSize) {
    case 1:
        return ESurfaceFormat::R8Uint;
    case 2:
        return ESurfaceFormat::R16Uint;
    case 4:
        return ESurfaceFormat::R8G8B8A8Uint;
    case 8:
        return ESurfaceFormat::R16G16B16A16Uint;
    default:
        return ESurfaceFormat::R32G32B32A32Uint;
    }
}

} // namespace

bool CCopyBlitter::Copy(const SRawSurface& source, const SRawSurface& destination) {
    const ESurfaceFormat format = GetIntegerFormat(source.elementSize);
    const CView from = source.CreateView(pipeline_.GetProcessor(), format);
    const CView to = destination.CreateView(pipeline_.GetProcessor(), format);
    if (!from || !to)
        return false;

    const RECT area = source.GetRectangle();
    const auto corner = [](LONG x, LONG y) {
        return std::array<float, 4>{float(x), float(y), 0, 0};
    };
    CSurfaceState* const textures[] = {from.Get()};
    return pipeline_.Draw({.shader = GetShader(WriteCopyShader),
        .textures = textures,
        .target = to.Get(),
        .rectangle = destination.GetRectangle(),
        .inputs = {corner(area.left, area.top), corner(area.left, area.bottom),
            corner(area.right, area.bottom)}});
}

} // namespace D3d
