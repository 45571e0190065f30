// What a shader says about the resources it declares.
#pragma once

#include <cstdint>

namespace Dovr3D {

enum class EResourceDimension : uint32_t {
    None,
    Buffer,
    Texture1D,
    Texture1DArray,
    Texture2D,
    Texture2DArray,
    Texture3D,
    TextureCube,
    TextureCubeArray,
};

// What a read of the resource returns. Kinds below `Raw` are typed: the resource's format says the
// rest.
enum class EResourceReturnKind : uint32_t {
    Typed = 0,
    Raw = 5,
    Structured = 6,
};

constexpr bool IsTyped(EResourceReturnKind kind) {
    return kind < EResourceReturnKind::Raw;
}

} // namespace Dovr3D
