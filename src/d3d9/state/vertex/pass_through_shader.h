// The vertex shader that hands pre-transformed vertices on, so that the hardware can clip them.
#pragma once

namespace D3d {

class CD3dVertexShader;
class CShaderState;
class CVertexFormat;

// Null when the format has an element that no shader can pass on, or when memory ran out.
CD3dVertexShader* CreatePassThroughShader(const CVertexFormat& format, CShaderState& shaders);

} // namespace D3d
