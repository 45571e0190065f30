#include "media/vp/composition/block_grid.h"

#include <cstddef>

#include "media/hw/common/block_coverage.h"

namespace Media {

namespace {

constexpr uint32_t kInlineBytes = 64;

struct CoveredBlock {
    static constexpr uint32_t kLowerLayers = 3;

    uint16_t x;
    uint16_t y;
    uint32_t lowerCoverage[kLowerLayers];
    float firstStep;
    uint32_t unused20[3];
    uint32_t upperCoverage[kLayersInPhase - kLowerLayers];
    uint32_t unused52[3];
};
static_assert(sizeof(CoveredBlock) == kInlineBytes && offsetof(CoveredBlock, upperCoverage) == 32);

struct PositionedBlock {
    static constexpr uint32_t kLayers = 6;

    uint16_t x;
    uint16_t y;
    float sourceX[kLayers];
    float sourceY[kLayers];
    uint32_t unused52[3];
};
static_assert(sizeof(PositionedBlock) == kInlineBytes);

CoveredBlock Cover(const SCompositionGrid& grid, int32_t x, int32_t y) {
    CoveredBlock block{};
    block.x = x;
    block.y = y;
    block.firstStep = grid.firstStep;
    for (uint32_t layer = 0; layer < kLayersInPhase; ++layer) {
        (layer < block.kLowerLayers ? block.lowerCoverage[layer]
                                    : block.upperCoverage[layer - block.kLowerLayers]) =
            GetBlockCoverage(x, y, grid.layers[layer]);
    }
    return block;
}

PositionedBlock Position(const SCompositionGrid::SPositions& positions, int32_t x, int32_t y) {
    PositionedBlock block{};
    block.x = x;
    block.y = y;
    for (uint32_t layer = 0; layer < block.kLayers; ++layer) {
        block.sourceX[layer] = positions.x[layer] + x * positions.stepX[layer];
        block.sourceY[layer] = positions.y[layer] + y * positions.stepY[layer];
    }
    return block;
}

uint64_t CountBlocks(int32_t begin, int32_t end, int32_t size) {
    return (end + size - 1) / size - begin / size;
}

} // namespace

uint64_t SCompositionGrid::GetSize(const MediaPipelineRecord& pipeline) const {
    return CountBlocks(area.left, area.right, kBlockSize) *
           CountBlocks(area.top, area.bottom, blockHeight) *
           (pipeline.GetMediaObjectHeaderSize() + kInlineBytes);
}

void SCompositionGrid::Write(
    V6HDL::CCommandWriter& batch, const MediaPipelineRecord& pipeline) const {
    const uint32_t objectBytes = pipeline.GetMediaObjectHeaderSize() + kInlineBytes;
    // The newer kernels write whole blocks from the area's edge on, which only the end of the
    // surface state cuts off. The older ones have `positions`.
    const int32_t top = area.top - (positions ? area.top % blockHeight : 0);
    const int32_t left = area.left - (positions ? area.left % kBlockSize : 0);
    for (int32_t y = top; y < area.bottom; y += blockHeight) {
        for (int32_t x = left; x < area.right; x += kBlockSize) {
            pipeline.WriteMediaObject(batch, descriptor, objectBytes);
            if (positions)
                batch.Write(Position(*positions, x, y));
            else
                batch.Write(Cover(*this, x, y));
        }
    }
}

} // namespace Media
