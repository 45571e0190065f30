// Finds the samples that a primitive covers. It culls, fills, and keeps to the scissor rectangle;
// the blocks of pixels go to the pixel stage.
#pragma once

#include "simulator/gpu/attribute_map.h"
#include "simulator/gpu/clipper.h"
#include "simulator/gpu/pixel_stage.h"

namespace sim {

class CRasterizer {
public:
    explicit CRasterizer(const SDrawContext& context);

    void Draw(const SPrimitive& primitive);

private:
    struct SBounds {
        int64_t left, top, right, bottom; // the edges of a rectangle, which all belong to it
    };

    static SSamplePattern PatternOf(const SDrawContext& context, bool usesPositions);
    void FindBounds();
    const Vertex& ProvokingVertex(const SPrimitive& primitive) const;
    float PointWidth(const Vertex& vertex) const;

    void DrawPolygon(const SPrimitive& primitive, std::span<const SCorner> corners);
    void DrawPoint(const SCorner& centre, float width, bool isSprite);
    void DrawLine(const SCorner& from, const SCorner& to, bool hasLastPixel);
    void DrawThinLine(const SCorner& from, const SCorner& to, bool hasLastPixel);
    void Fill(std::span<const SCorner> corners);
    // Works out how values change over a primitive. Answers false when its first three corners lie
    // on one line.
    bool SetGradients(std::span<const SCorner> corners);

    const SDrawContext& context_;
    const uint32_t* words_; // the command's words, from the one with the fill modes on
    const CClipper clipper_;
    const CAttributeMap attributes_;
    const SSamplePattern pattern_;
    const uint32_t sampleMask_;
    SBounds bounds_ = {};
    SPlace origin_;
    CPixelStage pixels_;

    SSetup setup_;
    bool isBiased_ = false;
    std::vector<SBlock> blocks_;
};

} // namespace sim
