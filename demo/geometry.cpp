/*
 * Builds triangle meshes by turning an arc about the y axis, and the matrices that place, view and
 * project them. Ring and Ball both come out of Revolve and differ in the distance from the axis,
 * the length of the arc and how often the texture repeats. The matrices are meant for row vectors:
 * a translation stands in the last row, and in a product the left factor acts first.
 */
#include "demo/geometry.h"

#include <cmath>
#include <numbers>

namespace demo {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;

// An arc that begins at its top, turned about the y axis. The texture repeats so often each way.
SMesh Revolve(
    float distance, float radius, float arc, uint32_t steps, float repeatsU, float repeatsV) {
    // There must be at least 2 steps, or v is divided by zero. Indices have 16 bits: 96 steps give
    // 49 rows of 97 vertices, 4753 in all.
    const uint32_t rows = steps / 2;
    SMesh mesh;
    for (uint32_t row = 0; row <= rows; ++row) {
        // One vertex more than there are steps: the last lies where the first does but has u = 1,
        // so the texture doesn't run backwards across the closing strip.
        for (uint32_t step = 0; step <= steps; ++step) {
            const float u = float(step) / steps, v = float(row) / rows;
            const float cosine = std::cos(2 * kPi * u), sine = std::sin(2 * kPi * u);
            const float outward = std::sin(arc * v), upward = std::cos(arc * v);
            const float reach = distance + radius * outward;
            mesh.vertices.push_back({{reach * cosine, radius * upward, reach * sine},
                {outward * cosine, upward, outward * sine}, {-sine, 0, cosine}, u * repeatsU,
                v * repeatsV});
            if (row == rows || step == steps)
                continue;
            // A row has steps + 1 vertices. With 96 steps, vertex 0 yields the triangles 0, 1, 97
            // and 97, 1, 98.
            const uint32_t here = mesh.vertices.size() - 1, below = here + steps + 1;
            for (const uint32_t index : {here, here + 1, below, below, here + 1, below + 1})
                mesh.indices.push_back(index);
        }
    }
    return mesh;
}

} // namespace

SVector SVector::Cross(SVector other) const {
    return {y * other.z - z * other.y, z * other.x - x * other.z, x * other.y - y * other.x};
}

SVector SVector::Normalised() const {
    // A zero vector has no direction: the division would give no numbers.
    const float length = std::sqrt(Dot(*this));
    return {x / length, y / length, z / length};
}

Matrix Placement(float tilt, float turn, SVector place) {
    const float ct = std::cos(tilt), st = std::sin(tilt), c = std::cos(turn), s = std::sin(turn);
    return sim::Multiply({{{1, 0, 0, 0}, {0, ct, st, 0}, {0, -st, ct, 0}, {0, 0, 0, 1}}},
        {{{c, 0, -s, 0}, {0, 1, 0, 0}, {s, 0, c, 0}, {place.x, place.y, place.z, 1}}});
}

Matrix LookAt(SVector eye, SVector target) {
    const SVector ahead = (target - eye).Normalised();
    // The view must not go straight up or down, where this cross product is zero.
    const SVector right = SVector{0, 1, 0}.Cross(ahead).Normalised();
    const auto axis = [&](SVector to) { return std::array{to.x, to.y, to.z, -to.Dot(eye)}; };
    return sim::Transposed({axis(right), axis(ahead.Cross(right)), axis(ahead), {0, 0, 0, 1}});
}

Matrix Perspective(float verticalAngle, float aspect, float nearest, float farthest) {
    // After the division by w, which is z itself, the nearest plane lands on depth 0 and the
    // farthest on 1.
    const float zoom = 1 / std::tan(verticalAngle / 2), depth = farthest / (farthest - nearest);
    return {
        {{zoom / aspect, 0, 0, 0}, {0, zoom, 0, 0}, {0, 0, depth, 1}, {0, 0, -nearest * depth, 0}}};
}

SMesh Ring(float radius, float thickness, uint32_t steps) {
    return Revolve(radius, thickness, 2 * kPi, steps, 14, 5);
}

SMesh Ball(float radius, uint32_t steps) {
    // Half a circle that starts on the axis, so it runs from the top pole to the bottom one.
    return Revolve(0, radius, kPi, steps, 10, 5);
}

} // namespace demo
