// The faces of a cube map, for samples that bring their own gradients: the kernel finds the face
// and the place on it itself.
//
// With the direction P and a gradient G both divided by the magnitude of P's major component, and
// each component taken with the sign that the face gives it:
//
//     s = P[s]     ds = G[major] * s + G[s]
//     t = P[t]     dt = G[major] * t + G[t]
#pragma once

#include <cstdint>

namespace Dovr3D {

struct SCubeFace {
    struct SAxis {
        uint32_t component;
        bool isNegated;
    };
    // The axis that points to the face. It is negated for the faces on the positive side, as the
    // quotient rule subtracts.
    SAxis major;
    SAxis s;
    SAxis t;
};

// The faces by their numbers: +x, -x, +y, -y, +z, -z. Of components that are equally large the
// first is the major one.
inline constexpr SCubeFace kCubeFaces[] = {
    {{0, true}, {2, true}, {1, true}},
    {{0, false}, {2, false}, {1, true}},
    {{1, true}, {0, false}, {2, false}},
    {{1, false}, {0, false}, {2, true}},
    {{2, true}, {0, false}, {1, true}},
    {{2, false}, {0, true}, {1, true}},
};

} // namespace Dovr3D
