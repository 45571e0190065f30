// The shapes of the scene and the transformations that place them. Space is left-handed: x to the
// right, y up, z away from the viewer.
#pragma once

#include <cstdint>
#include <vector>

#include "simulator/runtime/matrix.h"

namespace demo {

using sim::Matrix;

struct SVector {
    float x, y, z;

    SVector operator-(SVector other) const { return {x - other.x, y - other.y, z - other.z}; }
    float Dot(SVector other) const { return x * other.x + y * other.y + z * other.z; }
    SVector Cross(SVector other) const;
    SVector Normalised() const;
};

// Tilted about x, turned about y, then moved.
Matrix Placement(float tilt, float turn, SVector place);
Matrix LookAt(SVector eye, SVector target);
Matrix Perspective(float verticalAngle, float aspect, float nearest, float farthest);

struct SMesh {
    struct SVertex {
        SVector position, normal, tangent;
        float u, v;
    };

    std::vector<SVertex> vertices;
    std::vector<uint16_t> indices; // of triangles, clockwise from outside
};

// Both lie around the y axis, which they go round in `steps`.
SMesh Ring(float radius, float thickness, uint32_t steps);
SMesh Ball(float radius, uint32_t steps);

} // namespace demo
