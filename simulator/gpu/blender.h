// Brings a colour into one target: alpha test, coverage from alpha, blending and masks.
#pragma once

#include "simulator/gpu/draw_context.h"
#include "simulator/gpu/surface.h"

namespace sim {

class CBlender {
public:
    CBlender(const SDrawContext& context, uint32_t number, const SSurface& target);

    // Answers which of the samples are drawn for a pixel with this alpha.
    uint32_t CoverageOf(float alpha, uint32_t samples) const;
    void Write(STexel sample, Vector4 colour) const;

    // In a fast clear and its resolve, a pixel stands for a whole area, and the target's size
    // counts such pixels.
    void FastClear(uint32_t x, uint32_t y) const;
    void Resolve(uint32_t x, uint32_t y) const;

private:
    Vector4 Clamped(Vector4 colour) const;
    Vector4 Blend(const Vector4& source, const Vector4& destination) const;
    float Factor(
        uint32_t code, uint32_t channel, const Vector4& source, const Vector4& destination) const;
    void CheckAuxiliary(uint32_t bytesInRow) const;

    const SSurface& target_;
    const std::array<uint32_t, 2> state_;
    const std::array<uint32_t, 6> colourState_;
    Vector4 constant_ = {};
};

} // namespace sim
