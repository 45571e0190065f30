/*
 * Clips primitives and maps what is left to the screen. The constructor turns the state words into
 * a list of planes; Clip sends the points of a primitive through Cut for one plane after the
 * other, then through ToScreen. A point carries its position and the weights u and v of the second
 * and third vertex, which tie new corners to the original vertices.
 */
#include "simulator/gpu/clipper.h"

#include <algorithm>
#include <cmath>

#include "simulator/gpu/vertex_stage.h"

namespace sim {
namespace {

enum EMode : uint32_t { kClip = 0, kRejectAll = 3, kAcceptAll = 4 };

constexpr uint32_t kPositionRow = 1;
constexpr uint32_t kFirstDistanceRow = 2;
// While clipping is on, this keeps W above zero, so that ToScreen can divide by it.
constexpr double kLeastW = 0x1p-40;

template <size_t kCount, size_t kAll>
std::array<float, kCount> FloatsOf(const std::array<uint32_t, kAll>& words, size_t first) {
    std::array<float, kCount> floats;
    std::transform(&words[first], &words[first] + kCount, floats.begin(), AsFloat);
    return floats;
}

// This state holds the transform in words 0 to 5 and the guard band in words 8 to 11. Generation 6
// has a separate state for each.
std::array<uint32_t, 16> SeventhViewport(const SDrawContext& context) {
    return context.DynamicState<16>(context.Get(ECommand::PointToViewports)[1], 0, "the viewport");
}

std::array<float, 6> TransformOf(const SDrawContext& context) {
    if (!context.IsSixth())
        return FloatsOf<6>(SeventhViewport(context), 0);
    return FloatsOf<6>(
        context.DynamicState<8>(context.Get(ECommand::PointToViewports, 2)[0], 0, "the viewport"),
        0);
}

std::array<float, 4> GuardBandOf(const SDrawContext& context) {
    if (!context.IsSixth())
        return FloatsOf<4>(SeventhViewport(context), 8);
    return FloatsOf<4>(
        context.DynamicState<4>(context.Get(ECommand::PointToViewports, 1)[0], 0, "the guard band"),
        0);
}

} // namespace

CClipper::CClipper(const SDrawContext& context)
    : context_(context), words_(context.Get(ECommand::ConfigureClipper)) {
    if (Bit(context.Get(ECommand::ConfigureRasterizer)[context.IsSixth() ? 2 : 1], 1))
        viewport_ = TransformOf(context);
    const uint32_t tests = words_[2];
    const uint32_t mode = Bit(tests, 31) ? Bits(tests, 15, 13) : kAcceptAll;
    rejectsAll_ = mode == kRejectAll;
    // Other modes leave the list of planes empty; for kRejectAll, Clip then takes no points at
    // all.
    if (mode != kClip)
        return;

    planes_.push_back({{0, 0, 0, 1}, -kLeastW});
    if (Bit(tests, 27)) {
        planes_.push_back({{0, 0, 1, 0}});
        planes_.push_back({{0, 0, -1, 1}});
    }
    // With a guard band, the sides of the view only discard a primitive that lies wholly beyond
    // one of them; the cut is made at the band.
    const bool hasGuardBand = Bit(tests, 26);
    if (Bit(tests, 28))
        AddSides({-1, 1, -1, 1}, !hasGuardBand);
    if (hasGuardBand)
        AddSides(GuardBandOf(context), true);
    // A distance named only in words_[1] can discard a primitive but cuts nothing.
    for (int i = 0; i < 8; ++i) {
        if (Bit(tests, 16 + i) || Bit(words_[1], i))
            planes_.push_back({.distance = i, .cuts = Bit(tests, 16 + i)});
    }
}

// The side x = b becomes x − b·W >= 0, which needs no division. Bounds come as least and greatest
// x, then least and greatest y.
void CClipper::AddSides(const std::array<float, 4>& bounds, bool cuts) {
    planes_.push_back({.factors = {1, 0, 0, -bounds[0]}, .cuts = cuts});
    planes_.push_back({.factors = {-1, 0, 0, bounds[1]}, .cuts = cuts});
    planes_.push_back({.factors = {0, 1, 0, -bounds[2]}, .cuts = cuts});
    planes_.push_back({.factors = {0, -1, 0, bounds[3]}, .cuts = cuts});
}

double CClipper::DistanceOf(
    const SPlane& plane, const SWeighted& point, const SPrimitive& primitive) {
    double sum = plane.constant;
    if (plane.distance < 0) {
        for (uint32_t i = 0; i < 4; ++i)
            sum += plane.factors[i] * point.position[i];
        return sum;
    }
    // Distances are interpolated from the original vertices, four to a row: number 5 is channel 1
    // of row 3. All three vertex pointers are read, whatever the shape.
    const double weights[] = {1 - point.u - point.v, point.u, point.v};
    for (uint32_t i = 0; i < 3; ++i)
        sum += weights[i] * RowOf(*primitive.vertices[i],
                                kFirstDistanceRow + plane.distance / 4)[plane.distance % 4];
    return sum;
}

void CClipper::Cut(
    const SPlane& plane, std::vector<SWeighted>& points, const SPrimitive& primitive) {
    const auto isInside = [&](const SWeighted& point) {
        return DistanceOf(plane, point, primitive) >= 0;
    };
    // Without a point inside, the primitive is discarded, even by a plane that does not cut. A
    // distance that is no number counts as outside.
    const size_t inside = std::ranges::count_if(points, isInside);
    if (!inside)
        points.clear();
    if (inside == points.size() || !plane.cuts)
        return;

    std::vector<SWeighted> kept;
    // A line has a single edge; going back from its second point to the first would add the same
    // cut twice.
    const size_t edges = primitive.shape == EShape::Line ? 1 : points.size();
    for (size_t i = 0; i < points.size(); ++i) {
        const SWeighted& next = points[(i + 1) % points.size()];
        if (isInside(points[i]))
            kept.push_back(points[i]);
        if (i >= edges || isInside(points[i]) == isInside(next))
            continue;
        // The edge is always cut from its inner end, so that neighbours get the same point on their
        // common edge.
        const SWeighted& from = isInside(next) ? next : points[i];
        const SWeighted& to = isInside(next) ? points[i] : next;
        const double distance = DistanceOf(plane, from, primitive);
        // Distances of 3 and −1 give 3 / 4, so the new point lies three quarters of the way from
        // the inner end.
        const double share = distance / (distance - DistanceOf(plane, to, primitive));
        SWeighted between = {{}, std::lerp(from.u, to.u, share), std::lerp(from.v, to.v, share)};
        for (uint32_t axis = 0; axis < 4; ++axis)
            between.position[axis] = std::lerp(from.position[axis], to.position[axis], share);
        kept.push_back(between);
    }
    points = std::move(kept);
}

// The position of a pre-transformed vertex has the reciprocal of W in place of W.
SCorner CClipper::ToScreen(const SWeighted& point) const {
    const bool isDivided = Bit(words_[2], 9);
    const double rhw = isDivided ? point.position[3] : 1 / point.position[3];
    const auto place = [&](uint32_t axis) {
        return point.position[axis] * (isDivided ? 1 : rhw) * viewport_[axis] + viewport_[3 + axis];
    };
    return {place(0), place(1), place(2), rhw, point.u, point.v};
}

std::vector<SCorner> CClipper::Clip(const SPrimitive& primitive) const {
    std::vector<SWeighted> points;
    for (uint32_t i = 0; i < primitive.Count() && !rejectsAll_; ++i) {
        const Vector4& p = RowOf(*primitive.vertices[i], kPositionRow);
        points.push_back({{p[0], p[1], p[2], p[3]}, double(i == 1), double(i == 2)});
    }
    if (primitive.shape != EShape::Rectangle) {
        for (const SPlane& plane : planes_)
            Cut(plane, points, primitive);
    }
    // Counts the polygon as a fan: 5 points are 3 triangles, while a point or line that is left
    // counts as 1.
    if (Bit(words_[1], 10)) {
        ++context_.counters.clipperRuns;
        context_.counters.clipperPrimitives +=
            points.size() > 2 ? points.size() - 2 : !points.empty();
    }
    std::vector<SCorner> corners;
    for (const SWeighted& point : points)
        corners.push_back(ToScreen(point));
    return corners;
}

// The slice is an integer carried in the bits of a float, so it is reinterpreted, not converted.
// It comes from the first vertex of asGiven, not of vertices.
uint32_t CClipper::SliceOf(const SPrimitive& primitive) const {
    return Bit(words_[3], 5) ? 0 : AsWord(RowOf(*primitive.asGiven[0], 0)[1]);
}

} // namespace sim
