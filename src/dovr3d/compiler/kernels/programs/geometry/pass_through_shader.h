// The geometry shader of a stream output that has none: it emits each vertex as it came.
#pragma once

#include <cstdint>

namespace Dovr3D {

class CGeometryShader;
class CStreamOutput;
struct SProgramTarget;

// Makes the shader for primitives of one, two or three corners, ready for its kernel program. The
// caller releases it, also after a failure.
uint32_t GeneratePassThroughShader(const SProgramTarget& target, const CStreamOutput& streamOutput,
    uint32_t corners, CGeometryShader*& out);

} // namespace Dovr3D
