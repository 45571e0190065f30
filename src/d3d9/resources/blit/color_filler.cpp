#include "d3d9/resources/blit/color_filler.h"

#include "d3d9/resources/color_conversion.h"
#include "dovr3d/il/il_builder.h"
#include "dovr3d/shaders/pixel_shader.h"

namespace D3d {

using namespace Dovr3D;

namespace {

uint32_t WriteFillShader(CPixelShader& shader) {
    const IL::SOperand color = DeclareBlitShader(shader, 0);
    CILBuilder il(shader);
    il.Emit(EShaderOpcode::Move, IL::Output(0), color);
    return il.Finish();
}

} // namespace

bool CColorFiller::Fill(
    CSurfaceState* target, const RECT& rectangle, uint32_t color, POINT origin) {
    const std::array<float, 4> channels = ToChannels(color);
    return pipeline_.Draw({.shader = GetShader(WriteFillShader),
        .target = target,
        .origin = origin,
        .rectangle = rectangle,
        .inputs = {channels, channels, channels}});
}

} // namespace D3d
