#include "media/encode/kernels/object_lists.h"

#include <numeric>

#include "media/hw/common/wavefront.h"

namespace Media {

std::span<const uint16_t> CBlockSorter::Sort(SBlockGrid grid, EBlockOrder order) {
    if (grid.GetCount() > order_.size())
        return {};
    const std::span blocks(order_.data(), grid.GetCount());
    switch (order) {
    case EBlockOrder::Raster:
        std::iota(blocks.begin(), blocks.end(), 0);
        break;
    case EBlockOrder::Columns:
        for (uint32_t i = 0; i < blocks.size(); ++i)
            blocks[i] = i % grid.rows * grid.columns + i / grid.rows;
        break;
    case EBlockOrder::Wavefront26:
        CodecHal_WavefrontOrder26(grid.columns, grid.rows, blocks);
        break;
    case EBlockOrder::Wavefront45:
        CodecHal_WavefrontOrder45(grid.columns, grid.rows, blocks);
        break;
    case EBlockOrder::Pairs:
        CodecHal_WavefrontOrderMbaff(grid.columns, grid.rows, blocks);
        return blocks.first(grid.rows / 2 * 2 * grid.columns);
    }
    return blocks;
}

void CBlockSorter::WriteObjects(V6HDL::CCommandWriter& batch, const SObjectListShape& shape) {
    const std::span<const uint16_t> blocks = Sort(shape.grid, shape.order);
    if (blocks.empty())
        return batch.Fail();
    BlockObject object;
    object.Set(object.kUsesScoreboard, shape.usesScoreboard);
    object.Set(object.kScoreboardMask, shape.scoreboardMask);
    object.Set(object.kIndirectLength, shape.recordSize);
    for (const uint32_t block : blocks) {
        if (block >= shape.blockLimit)
            continue;
        const uint32_t inPicture = shape.firstBlock + block;
        object.Set(object.kIndirectOffset, inPicture * shape.recordSize);
        object.Set(object.kScoreboardX, inPicture % shape.grid.columns);
        object.Set(object.kScoreboardY, inPicture / shape.grid.columns);
        batch.Write(object);
    }
}

} // namespace Media
