/*
 * Turns primitives into blocks of covered pixels and passes these to the pixel stage. Draw clips a
 * primitive, moves its corners to the grid and fills setup_ with what holds for the whole
 * primitive; then points, lines and polygons are reduced to calls of Fill or DrawThinLine. Those
 * two first call SetGradients, which completes setup_, and then gather blocks_ for Shade. Both
 * members are reused from one shape to the next, so they are valid only until the following one.
 * The bounds, the sample pattern and the mask are worked out once, in the constructor.
 */
#include "simulator/gpu/rasterizer.h"

#include <algorithm>
#include <cmath>

#include "simulator/gpu/vertex_stage.h"

namespace sim {
namespace {

enum EFill : uint32_t { kSolid, kWire, kPoints };
enum ECull : uint32_t { kCullAll, kCullNone, kCullClockwise, kCullCounterClockwise };
// The words of the command ConfigureRasterizer, as `words_` counts them.
enum EWord : uint32_t { kFilling, kLines, kVertices, kBias, kSlopeBias, kBiasClamp };

// The corners of primitives are rounded to a grid of this many steps to a pixel, so that everything
// computed from them is exact.
constexpr double kSubpixels = 256;
// In grid steps a coordinate is at most 2^25, a difference 2^26 and a product 2^52, so the
// difference of two products in Turn stays within the 2^53 up to which a double holds whole
// numbers exactly.
constexpr double kFarthest = 1 << 17;

double Snap(double value) {
    // For example, 10.3 is 2636.8 steps, which becomes 2637 and thus 10.30078125.
    return std::nearbyint(Clamp(value, -kFarthest, kFarthest) * kSubpixels) / kSubpixels;
}

// Answers which way round three points run on the screen: a positive number means clockwise.
double Turn(const SCorner& a, const SCorner& b, SPlace c) {
    // As y grows downwards, (0, 0), (1, 0), (0, 1) give 1 and run clockwise.
    return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

// Answers twice the area, with the sign of Turn, as a fan around the first corner.
double AreaOf(std::span<const SCorner> corners) {
    double area = 0;
    for (size_t i = 2; i < corners.size(); ++i)
        area += Turn(corners[0], corners[i - 1], {corners[i].x, corners[i].y});
    return area;
}

// Whether a place is inside a polygon that runs clockwise. A sample on a top or a left edge is
// inside.
bool IsInside(std::span<const SCorner> corners, SPlace place) {
    // Starting from the last corner makes the first round test the edge that closes the polygon.
    const SCorner* from = &corners.back();
    for (const SCorner& to : corners) {
        const double turn = Turn(*from, to, place);
        // In a clockwise polygon, left edges run up and top edges run to the right. Two polygons
        // with a common edge see it in opposite directions, so a sample on it belongs to just one
        // of them.
        const bool isTopOrLeft = to.y < from->y || (to.y == from->y && to.x > from->x);
        if (turn < 0 || (turn == 0 && !isTopOrLeft))
            return false;
        from = &to;
    }
    return true;
}

SCorner Moved(SCorner corner, double x, double y) {
    corner.x = Snap(corner.x + x);
    corner.y = Snap(corner.y + y);
    return corner;
}

} // namespace

// The command's words start one place later in generation 6, and words_ skips that so the EWord
// indices fit both. It must be set before pattern_, which reads it, and pixels_ keeps a reference
// to pattern_.
CRasterizer::CRasterizer(const SDrawContext& context)
    : context_(context),
      words_(&context.Get(ECommand::ConfigureRasterizer)[context.IsSixth() ? 2 : 1]),
      clipper_(context), attributes_(context), pattern_(PatternOf(context, Bit(words_[kLines], 8))),
      sampleMask_(context.Get(ECommand::SetSampleMask)[1] & ((1 << context.Samples()) - 1)),
      pixels_(context, pattern_) {
    FindBounds();
}

SSamplePattern CRasterizer::PatternOf(const SDrawContext& context, bool usesPositions) {
    const SDrawContext::Words& w = context.Get(ECommand::SetSamplePositions);
    const uint32_t count = context.Samples();
    // A word holds the positions of four samples, starting at the third word of the command.
    if (count > 4 * (w.size() - 2))
        Refuse(count, " samples without their positions");
    const double centre = Bit(w[1], 4) ? 0 : 0.5;
    SSamplePattern pattern = {{centre, centre}, {}};
    for (uint32_t i = 0; i < count; ++i) {
        // A position is a byte with x in the high and y in the low four bits, in sixteenths of a
        // pixel: 0xE6 is (0.875, 0.375).
        const uint32_t position = w[2 + i / 4] >> 8 * (i % 4);
        pattern.samples.push_back(count > 1 && usesPositions ? SPlace{Bits(position, 7, 4) / 16.0,
                                                                   Bits(position, 3, 0) / 16.0}
                                                             : pattern.centre);
    }
    return pattern;
}

void CRasterizer::FindBounds() {
    const SDrawContext::Words& w = context_.Get(ECommand::DrawRectangle);
    origin_ = {double(SignExtend(w[3], 16)), double(SignExtend(w[3] >> 16, 16))};
    // All four bounds are inclusive: right and bottom name the last pixel that may be drawn.
    bounds_ = {Bits(w[1], 15, 0), Bits(w[1], 31, 16), Bits(w[2], 15, 0), Bits(w[2], 31, 16)};
    if (!Bit(words_[kLines], 11))
        return;
    const auto scissor = context_.DynamicState<2>(
        context_.Get(ECommand::PointToScissor)[1], 0, "the scissor rectangle");
    // The scissor rectangle is moved by the origin like the corners are, while the drawing
    // rectangle is already in target pixels. If the two do not meet, left exceeds right or top
    // exceeds bottom, and nothing is drawn.
    bounds_.left = std::max<int64_t>(bounds_.left, Bits(scissor[0], 15, 0) + origin_.x);
    bounds_.top = std::max<int64_t>(bounds_.top, Bits(scissor[0], 31, 16) + origin_.y);
    bounds_.right = std::min<int64_t>(bounds_.right, Bits(scissor[1], 15, 0) + origin_.x);
    bounds_.bottom = std::min<int64_t>(bounds_.bottom, Bits(scissor[1], 31, 16) + origin_.y);
}

const Vertex& CRasterizer::ProvokingVertex(const SPrimitive& primitive) const {
    // Lines, fans and other shapes each have a field of two bits for the vertex. A field of 3 is
    // held at 2, the last vertex there is.
    const uint32_t lowestBit = primitive.shape == EShape::Line ? 27 : primitive.isOfFan ? 25 : 29;
    return *primitive.asGiven[std::min(Bits(words_[kVertices], lowestBit + 1, lowestBit), 2u)];
}

float CRasterizer::PointWidth(const Vertex& vertex) const {
    // The width is in eighths of a pixel, so 12 means 1.5. Without the fixed width, the vertex
    // brings its own, held between the clipper's limits.
    if (Bit(words_[kVertices], 11))
        return Bits(words_[kVertices], 10, 0) / 8.0f;
    const uint32_t limits = context_.Get(ECommand::ConfigureClipper)[3];
    return Clamp(RowOf(vertex, 0)[3], Bits(limits, 27, 17) / 8.0f, Bits(limits, 16, 6) / 8.0f);
}

void CRasterizer::Draw(const SPrimitive& primitive) {
    std::vector<SCorner> corners = clipper_.Clip(primitive);
    const auto isNowhere = [](const SCorner& corner) {
        return !std::isfinite(corner.x + corner.y);
    };
    // This must come before the corners are snapped, since infinity would be clamped to an
    // ordinary place. The sum is not finite if either coordinate is not.
    if (corners.size() < primitive.Count() || std::ranges::any_of(corners, isNowhere))
        return;
    for (SCorner& corner : corners)
        corner = Moved(corner, origin_.x, origin_.y);

    setup_.attributes = attributes_.SetUp(primitive, ProvokingVertex(primitive));
    setup_.slice = clipper_.SliceOf(primitive);
    // These are reset for each primitive because only polygons set them; points, lines and
    // rectangles would otherwise take over the last polygon's values.
    setup_.isBackFace = isBiased_ = false;
    const bool isPretransformed = Bit(context_.Get(ECommand::ConfigureClipper)[2], 9);
    for (uint32_t i = 0; i < 2; ++i) {
        const double w = RowOf(*primitive.vertices[1 + i], 1)[3];
        // Pretransformed vertices carry the reciprocal of w, so it is turned round here.
        setup_.w[i] = isPretransformed ? 1 / w : w;
    }

    if (primitive.shape == EShape::Point)
        DrawPoint(corners[0], PointWidth(*primitive.vertices[0]), true);
    else if (primitive.shape == EShape::Line)
        DrawLine(corners[0], corners[1], Bit(words_[kVertices], 31) && primitive.endsStrip);
    else
        DrawPolygon(primitive, corners);
}

void CRasterizer::DrawPolygon(const SPrimitive& primitive, std::span<const SCorner> corners) {
    if (primitive.shape == EShape::Rectangle) {
        // The fourth corner completes the parallelogram: (8, 8), (0, 8) and (0, 0) give (8, 0).
        // Rectangles return before culling and depth bias.
        const SCorner fourth =
            Moved(corners[0], corners[2].x - corners[1].x, corners[2].y - corners[1].y);
        return Fill(std::array{corners[0], corners[1], corners[2], fourth});
    }
    const bool isClockwise = AreaOf(corners) > 0;
    const uint32_t cull = Bits(words_[kLines], 30, 29);
    if (cull == kCullAll || cull == (isClockwise ? kCullClockwise : kCullCounterClockwise))
        return;
    // With bit 0 set, clockwise polygons are back faces; with it clear, the others are.
    setup_.isBackFace = isClockwise == Bit(words_[kFilling], 0);
    const uint32_t fill =
        setup_.isBackFace ? Bits(words_[kFilling], 4, 3) : Bits(words_[kFilling], 6, 5);
    // The bias has a switch for each fill mode: bit 9 for solid, 8 for wire and 7 for points.
    isBiased_ = Bit(words_[kFilling], 9 - fill);
    for (size_t i = 0; i < corners.size(); ++i) {
        if (fill == kPoints)
            DrawPoint(corners[i], PointWidth(*primitive.vertices[std::min<size_t>(i, 2)]), false);
        else if (fill == kWire)
            DrawLine(corners[i], corners[(i + 1) % corners.size()], false);
        else if (i >= 2)
            Fill(std::array{corners[0], corners[i - 1], corners[i]});
    }
}

void CRasterizer::DrawPoint(const SCorner& centre, float width, bool isSprite) {
    std::array<SCorner, 4> corners;
    // The corners run clockwise from the top left. Only a sprite gets u and v of its own;
    // otherwise the four corners share the centre's values, and the gradients are flat.
    for (uint32_t i = 0; i < 4; ++i) {
        const double right = i == 1 || i == 2, down = i >= 2;
        corners[i] = Moved(centre, (right - 0.5) * width, (down - 0.5) * width);
        if (isSprite) {
            corners[i].u = right;
            corners[i].v = down;
        }
    }
    Fill(corners);
}

// Draws a line. In a target with several samples it is a rectangle; otherwise its ends are cut
// along the shorter axis.
void CRasterizer::DrawLine(const SCorner& from, const SCorner& to, bool hasLastPixel) {
    const double x = to.x - from.x, y = to.y - from.y;
    const bool isRectangle = Bit(words_[kLines], 9) || Bit(words_[kLines], 31);
    const double width = Bits(words_[kLines], 27, 18) / 128.0;
    // A line without length has no direction, and the division by its length below would fail.
    if (x == 0 && y == 0)
        return;
    if (!isRectangle && width <= 1)
        return DrawThinLine(from, to, hasLastPixel);
    const double half = std::max(width, 1.0) / 2;
    // The side is half a width across the line. From (0, 0) to (3, 4) with width 2, a rectangle
    // has the side (-0.8, 0.6), while a line cut along the shorter axis has (1, 0).
    const SPlace side = isRectangle
                            ? SPlace{-y / std::hypot(x, y) * half, x / std::hypot(x, y) * half}
                        : std::abs(x) >= std::abs(y) ? SPlace{0, half}
                                                     : SPlace{half, 0};
    Fill(std::array{Moved(from, side.x, side.y), Moved(to, side.x, side.y),
        Moved(to, -side.x, -side.y), Moved(from, -side.x, -side.y)});
}

// Draws a line one pixel wide, with one pixel for each step along the longer axis. A pixel is drawn
// if the line leaves the diamond around its centre.
void CRasterizer::DrawThinLine(const SCorner& from, const SCorner& to, bool hasLastPixel) {
    const bool isSteep = std::abs(to.y - from.y) > std::abs(to.x - from.x);
    // The third corner is one pixel beside the first and has the same values, so these change
    // along the longer axis only. Being off the line, it also gives SetGradients an area.
    if (!SetGradients(std::array{from, to, Moved(from, isSteep, !isSteep)}))
        return;
    const double centre = pattern_.centre.x;
    // From here on, x of a place runs along the longer axis and y across it, and pixel centres lie
    // at whole numbers.
    const SPlace start = {
        (isSteep ? from.y : from.x) - centre, (isSteep ? from.x : from.y) - centre};
    const SPlace end = {(isSteep ? to.y : to.x) - centre, (isSteep ? to.x : to.y) - centre};
    const double slope = (end.y - start.y) / (end.x - start.x);
    const int64_t step = end.x > start.x ? 1 : -1;
    const auto across = [&](int64_t along) { return start.y + (along - start.x) * slope; };
    // A value halfway between two pixels goes to the lower one: 2.5 becomes 2.
    const auto nearest = [](double value) { return int64_t(std::ceil(value - 0.5)); };
    // Answers the first pixel, in the line's direction, whose diamond does not lie behind a point
    // of the line.
    const auto firstAhead = [&](SPlace point) {
        const int64_t along = nearest(point.x);
        const double distance =
            std::abs(point.x - along) + std::abs(point.y - nearest(across(along)));
        // Going right, the point (2.4, 0.2) on a level line is 0.6 from pixel 2, outside its
        // diamond and past its centre, so the answer is 3. From (2.2, 0.2) the distance is 0.4 and
        // the answer is 2.
        return distance < 0.5 || (along - point.x) * step >= 0 ? along : along + step;
    };

    // The stop is not drawn: the line ends inside that diamond or before it. In a strip, the next
    // line can begin with that pixel, so it is not drawn twice.
    const int64_t stop = firstAhead(end) + (hasLastPixel ? step : 0);
    blocks_.clear();
    for (int64_t along = firstAhead(start); (stop - along) * step > 0; along += step) {
        const int64_t x = isSteep ? nearest(across(along)) : along;
        const int64_t y = isSteep ? along : nearest(across(along));
        if (x < bounds_.left || x > bounds_.right || y < bounds_.top || y > bounds_.bottom)
            continue;
        // Blocks start at even coordinates. Pixel (5, 2) lies in block (4, 2) and has index 1
        // there.
        blocks_.push_back({uint32_t(x & ~1), uint32_t(y & ~1)});
        blocks_.back().coverage[y % 2 * 2 + x % 2] = sampleMask_;
    }
    pixels_.Shade(setup_, blocks_);
}

// Lays a plane through the first three corners for each value and answers false if they lie on one
// line. Either direction of turn works, as it changes the sign of both the numerators and the
// area.
bool CRasterizer::SetGradients(std::span<const SCorner> corners) {
    const SCorner &a = corners[0], &b = corners[1], &c = corners[2];
    const double area = Turn(a, b, {c.x, c.y});
    if (area == 0)
        return false;
    const auto gradient = [&](auto valueOf) {
        const double toB = valueOf(b) - valueOf(a), toC = valueOf(c) - valueOf(a);
        return SGradient{{a.x, a.y}, valueOf(a), (toB * (c.y - a.y) - toC * (b.y - a.y)) / area,
            (toC * (b.x - a.x) - toB * (c.x - a.x)) / area};
    };
    setup_.z = gradient([](const SCorner& corner) { return corner.z; });
    setup_.rhw = gradient([](const SCorner& corner) { return corner.rhw; });
    // The product with rhw is linear on the screen, which u alone is not under perspective.
    setup_.u = gradient([](const SCorner& corner) { return corner.u * corner.rhw; });
    setup_.v = gradient([](const SCorner& corner) { return corner.v * corner.rhw; });
    if (isBiased_) {
        const double slope = std::max(std::abs(setup_.z.alongX), std::abs(setup_.z.alongY));
        const double bias = AsFloat(words_[kBias]) + AsFloat(words_[kSlopeBias]) * slope;
        const double limit = AsFloat(words_[kBiasClamp]);
        // The bias moves the plane without tilting it. A positive clamp is an upper limit, a
        // negative one a lower limit, and 0 means none: a bias of 0.5 with a clamp of 0.25 adds
        // 0.25.
        setup_.z.value += limit > 0   ? std::min(bias, limit)
                          : limit < 0 ? std::max(bias, limit)
                                      : bias;
    }
    return true;
}

// Fills a triangle, or a parallelogram that has four corners.
void CRasterizer::Fill(std::span<const SCorner> corners) {
    if (!SetGradients(corners))
        return;
    std::vector<SCorner> clockwise(corners.begin(), corners.end());
    // IsInside expects clockwise corners. The gradients above were taken from the given order,
    // where either direction will do.
    if (AreaOf(corners) < 0)
        std::ranges::reverse(clockwise);
    const auto [left, right] = std::ranges::minmax(corners, {}, &SCorner::x);
    const auto [top, bottom] = std::ranges::minmax(corners, {}, &SCorner::y);
    const SBounds area = {std::max<int64_t>(bounds_.left, std::floor(left.x)),
        std::max<int64_t>(bounds_.top, std::floor(top.y)),
        std::min<int64_t>(bounds_.right, std::floor(right.x)),
        std::min<int64_t>(bounds_.bottom, std::floor(bottom.y))};

    blocks_.clear();
    // The loops begin at an even pixel, so a block can reach beyond the area: with left at 5, the
    // first block starts at 4 and its pixels in column 4 are skipped below.
    for (int64_t blockY = area.top & ~1; blockY <= area.bottom; blockY += 2) {
        for (int64_t blockX = area.left & ~1; blockX <= area.right; blockX += 2) {
            SBlock block = {uint32_t(blockX), uint32_t(blockY)};
            for (uint32_t pixel = 0; pixel < 4; ++pixel) {
                const int64_t x = block.X(pixel), y = block.Y(pixel);
                if (x < area.left || x > area.right || y < area.top || y > area.bottom)
                    continue;
                for (uint32_t i = 0; i < pattern_.samples.size(); ++i)
                    block.coverage[pixel] |=
                        IsInside(clockwise, {x + pattern_.samples[i].x, y + pattern_.samples[i].y})
                        << i;
                // Samples that the mask leaves out are dropped before any shading, and a block
                // left with none is not passed on.
                block.coverage[pixel] &= sampleMask_;
            }
            if (!block.IsEmpty())
                blocks_.push_back(block);
        }
    }
    pixels_.Shade(setup_, blocks_);
}

} // namespace sim
