// The shaders of blits that sample. Their input is the coordinate, their textures are the planes of
// the source, and one sampler serves all.
#pragma once

#include "d3d9/resources/blit/pixel_shader_blitter.h"
#include "d3d9/resources/memory_rows.h"

namespace D3d {

// The shader that writes what it samples.
ShaderWriter FindSampleShader(Dovr3D::EResourceDimension dimension);

// What a shader makes of a video texel.
enum class EVideoOutput { Rgb, Packed, Luma, BlueChroma, RedChroma, ChromaPair };
// `source` is one of the three video layouts. For planes, the chroma's coordinate is in z and w of
// the input.
ShaderWriter FindVideoShader(EFormatLayout source, EVideoOutput output);

} // namespace D3d
