#include "media/hw/compositor/block_objects.h"

#include "media/hw/common/block_coverage.h"
#include "media/hw/interface/hw_interface.h"

namespace Media {

namespace {

constexpr uint32_t kLowerLayers = 3;

// What a media object of these kernels carries, cut off behind the last layer that is there.
struct BlockData {
    uint32_t& Coverage(uint32_t layer) {
        return layer < kLowerLayers ? lowerCoverage[layer] : upperCoverage[layer - kLowerLayers];
    }

    uint16_t x;
    uint16_t y;
    uint32_t lowerCoverage[kLowerLayers];
    float step;
    uint32_t unused[3];
    uint32_t upperCoverage[kLayersInPhase - kLowerLayers];
};
static_assert(sizeof(BlockData) == 52 && offsetof(BlockData, upperCoverage) == 32);

uint32_t GetBlockDataSize(uint32_t layerCount) {
    return sizeof(BlockData) -
           (kLayersInPhase - std::max(layerCount, kLowerLayers)) * sizeof(uint32_t);
}

int32_t CountBlocks(int32_t begin, int32_t end) {
    return (end + kBlockSize - 1) / kBlockSize - begin / kBlockSize;
}

} // namespace

float SBlockObjects::SStretch::GetStep(int32_t x) const {
    const int32_t column = x - left;
    const int32_t later = column & (kBlockSize - 1);
    return (curve.GetStep(std::max(column, 0)) * (kBlockSize - later) +
               curve.GetStep(std::max(column + kBlockSize, 0)) * later) *
           scale / kBlockSize;
}

uint32_t SBlockObjects::GetInlineSize() const {
    return GetBlockDataSize(layerCount) + (stretch ? sizeof(LayerFloats) : 0);
}

uint64_t SBlockObjects::GetSize(const MediaHwInterface& hw) const {
    return uint64_t{hw.GetMediaObjectHeaderSize() + GetInlineSize()} *
           CountBlocks(target.left, target.right) * CountBlocks(target.top, target.bottom);
}

void SBlockObjects::Write(V6HDL::CCommandWriter& batch, const MediaHwInterface& hw) const {
    const uint32_t objectSize = hw.GetMediaObjectHeaderSize() + GetInlineSize();
    BlockData block{};
    block.step = firstStep;
    for (int32_t row = 0; row < CountBlocks(target.top, target.bottom); ++row) {
        block.y = target.top + row * kBlockSize;
        LayerFloats positions = {stretch ? stretch->origin : 0};
        for (int32_t column = 0; column < CountBlocks(target.left, target.right); ++column) {
            block.x = target.left + column * kBlockSize;
            for (uint32_t layer = 0; layer < layerCount; ++layer)
                block.Coverage(layer) = GetBlockCoverage(block.x, block.y, layers[layer]);
            hw.WriteMediaObject(batch, descriptor, objectSize);
            if (stretch) {
                batch.Write(positions);
                block.step = stretch->GetStep(block.x);
                positions[0] += block.step * kBlockSize;
            }
            batch.WriteBytes(&block, GetBlockDataSize(layerCount));
        }
    }
}

} // namespace Media
