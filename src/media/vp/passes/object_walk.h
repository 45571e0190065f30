// Covers the target of a render pass with media objects, band by band and row by row. Each tells
// its kernel where its blocks lie, which of their pixels count and where they come from.
#pragma once

#include <cstdint>

#include "media/vp/passes/sampling.h"
#include "media/vp/process/pass_engine.h"

namespace Media {

// What follows the header of a media object.
struct SBlockObject {
    uint16_t x;
    uint16_t y;
    union {
        float sourceX;
        uint32_t number; // for the fast deinterlacer
    };
    float sourceY;
    float subpictureX;
    float subpictureY;
    uint16_t subpictureColumns;
    uint8_t subpictureRows;
    uint8_t blocksAcross;
    uint16_t columns;
    uint8_t rows;
    uint8_t blockCount;
    float stepX;
};
static_assert(sizeof(SBlockObject) == 32);

class CObjectWalk final : public IMediaObjects {
public:
    // With `compensatesPhase` the hardware can also mask single pixels of a block.
    CObjectWalk(const VpPassParams& pass, const VpKernelEntry& kernel, const SSampling& sampling,
        bool compensatesPhase);

    void Emit(IObjectSink& sink) const override;
    std::span<const std::byte> GetKey() const override {
        return std::as_bytes(std::span(&walk_, 1));
    }

private:
    // One direction of the target.
    struct SAxis {
        int32_t begin = 0;
        int32_t end = 0;
        int32_t blockSize = 0;
        int32_t blocksInObject = 0;
        int32_t bandSize = 0;
        uint32_t firstMask = 0;
        uint32_t lastMask = 0;
        int32_t lastBlock = 0; // where the whole blocks end
        float origin = 0;
        float step = 0;
        // The subpicture's range is empty without a subpicture.
        int32_t pictureBegin = 0;
        int32_t pictureEnd = 0;
        float pictureOrigin = 0;
        float pictureStep = 0;
    };

    // All that decides the objects, in words without gaps.
    struct SWalk {
        SAxis columns;
        SAxis rows;
        uint32_t flags = 0;
        // By how many pixels the first block of a row is narrower than the others.
        int32_t firstBlockPhase = 0;
        SNonLinearStretch stretch;
        float stretchScale = 0; // 0 where the step is even
    };
    static_assert(sizeof(SWalk) == 156 && sizeof(SWalk) <= kLargestKey);

    struct SCursor;
    struct SSpan;

    static SSpan GetSpan(
        const SAxis& axis, int32_t position, int32_t bandEnd, bool mayJoin, int32_t phase);
    void EmitRow(IObjectSink& sink, SBlockObject& object, SCursor& cursor, int32_t bandBegin,
        int32_t blocksDown, uint32_t& count) const;

    SWalk walk_;
};

} // namespace Media
