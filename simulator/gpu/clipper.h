// Cuts primitives to what can be seen, and brings their corners onto the screen.
#pragma once

#include "simulator/gpu/topology.h"

namespace sim {

struct SCorner {
    double x = 0, y = 0, z = 0;
    double rhw = 1;
    // How much the primitive's second and third vertex count in this corner.
    double u = 0, v = 0;
};

class CClipper {
public:
    explicit CClipper(const SDrawContext& context);

    // Answers one corner for a point, two for a line, otherwise a convex polygon, and nothing when
    // nothing is left.
    std::vector<SCorner> Clip(const SPrimitive& primitive) const;
    // Answers the slice of the targets into which the primitive goes.
    uint32_t SliceOf(const SPrimitive& primitive) const;

private:
    // A plane that bounds what can be seen: points with a negative distance from it are cut off.
    // The distance is computed from the point's position, or is one of those that the vertex
    // brings.
    struct SPlane {
        std::array<double, 4> factors = {};
        double constant = 0;
        int distance = -1;
        bool cuts = true; // whether the plane cuts primitives, or only rejects those wholly outside
    };
    struct SWeighted {
        std::array<double, 4> position;
        double u, v;
    };

    void AddSides(const std::array<float, 4>& bounds, bool cuts);
    static double DistanceOf(
        const SPlane& plane, const SWeighted& point, const SPrimitive& primitive);
    static void Cut(
        const SPlane& plane, std::vector<SWeighted>& points, const SPrimitive& primitive);
    SCorner ToScreen(const SWeighted& point) const;

    const SDrawContext& context_;
    const SDrawContext::Words& words_;
    bool rejectsAll_ = false;
    std::vector<SPlane> planes_;
    // What the viewport multiplies x, y and z by, then what it adds.
    std::array<float, 6> viewport_ = {1, 1, 1, 0, 0, 0};
};

} // namespace sim
