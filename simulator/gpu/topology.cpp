#include "simulator/gpu/topology.h"

namespace sim {
namespace {

enum ETopology : uint32_t {
    kPoints = 1,
    kLines,
    kLineStrip,
    kTriangles,
    kStrip,
    kFan,
    kReversedStrip = 0xD,
    kRectangles = 0xF,
};

EShape ShapeOf(uint32_t topology) {
    switch (topology) {
    case kPoints:
        return EShape::Point;
    case kLines:
    case kLineStrip:
        return EShape::Line;
    case kTriangles:
    case kStrip:
    case kFan:
    case kReversedStrip:
        return EShape::Triangle;
    case kRectangles:
        return EShape::Rectangle;
    default:
        Refuse("topology ", topology);
    }
}

} // namespace

std::vector<SPrimitive> Assemble(uint32_t topology, std::span<const Vertex* const> vertices) {
    SPrimitive primitive = {.shape = ShapeOf(topology), .isOfFan = topology == kFan};
    const bool isStrip = topology == kStrip || topology == kReversedStrip;
    const uint32_t count = primitive.Count();
    const uint32_t step = isStrip || topology == kFan || topology == kLineStrip ? 1 : count;
    std::vector<SPrimitive> primitives;
    for (size_t first = 0; first + count <= vertices.size(); first += step) {
        for (uint32_t i = 0; i < 3; ++i)
            primitive.asGiven[i] =
                vertices[primitive.isOfFan && !i ? 0 : first + std::min(i, count - 1)];
        primitive.vertices = primitive.asGiven;
        if (isStrip && first % 2 != (topology == kReversedStrip))
            std::swap(primitive.vertices[1], primitive.vertices[2]);
        primitive.endsStrip = topology != kLineStrip || first + count == vertices.size();
        primitives.push_back(primitive);
    }
    return primitives;
}

} // namespace sim
