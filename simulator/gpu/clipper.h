// Cuts primitives to what can be seen, and brings their corners onto the screen.
#pragma once

#include "simulator/gpu/topology.h"

namespace sim {

struct SCorner {
    double x = 0, y = 0, z = 0;
    double rhw = 1;
    // The shares of the primitive's second and third vertex in this corner.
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
    // A point is inside the plane where its distance is not negative. The distance is a sum over
    // the position, or one of the vertex's own distances.
    struct SPlane {
        std::array<double, 4> factors = {};
        double constant = 0;
        int distance = -1;
        bool cuts = true; // otherwise it only rejects what lies wholly outside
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
    std::array<float, 6> viewport_ = {1, 1, 1, 0, 0, 0}; // scales and offsets
};

} // namespace sim
