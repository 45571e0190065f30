// Cuts a run of vertices into points, lines, triangles and rectangles.
#pragma once

#include <span>
#include <vector>

#include "simulator/gpu/draw_context.h"

namespace sim {

enum class EShape { Point, Line, Triangle, Rectangle };

struct SPrimitive {
    EShape shape = EShape::Point;
    // The vertices of the primitive. Those of a triangle stand in the order that gives its winding.
    std::array<const Vertex*, 3> vertices = {};
    // The same vertices in the order in which they were drawn, by which the one is chosen that
    // gives flat values.
    std::array<const Vertex*, 3> asGiven = {};
    bool isOfFan = false;
    bool endsStrip = true;

    uint32_t Count() const { return shape == EShape::Point ? 1 : shape == EShape::Line ? 2 : 3; }
};

// Refuses a topology that it doesn't know.
std::vector<SPrimitive> Assemble(uint32_t topology, std::span<const Vertex* const> vertices);

} // namespace sim
