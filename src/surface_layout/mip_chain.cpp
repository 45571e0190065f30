#include "surface_layout/mip_chain.h"

#include <algorithm>

#include "surface_layout/arithmetic.h"
#include "surface_layout/sample_footprint.h"

namespace Sarq {

SMipChain MeasureMipChain(const SarqTexInfo& tex, uint32_t samples) {
    SMipChain chain{};
    chain.base = MeasureLevel(tex, 0, samples);
    chain.columns = chain.base.columns;
    chain.rows = chain.base.rows;
    if (!tex.maxLod)
        return chain;

    const SMipLevel below = MeasureLevel(tex, 1, samples);
    chain.firstRows[1] = chain.base.rows;
    uint64_t rightRows = 0;
    for (uint32_t level = 2; level <= tex.maxLod; ++level) {
        const SMipLevel right = MeasureLevel(tex, level, samples);
        if (level == 2) {
            chain.rightColumn = below.columns;
            chain.columns = std::max(chain.columns, below.columns + right.columns);
        }
        chain.firstRows[level] = chain.base.rows + rightRows;
        rightRows += right.rows;
    }
    chain.rows += RoundUp(std::max(below.rows, rightRows), tex.verticalAlignment);
    return chain;
}

uint64_t CountElementsAndFaces(const SarqTexInfo& tex) {
    const uint64_t elements = std::max(tex.arraySize, 1u);
    return tex.type == SarqType::Cube ? elements * kSarqFaces : elements;
}

uint64_t GetChainDistance(const SarqTexInfo& tex, uint32_t samples, uint32_t smallLevels) {
    const uint64_t alignment = tex.verticalAlignment;
    const uint64_t rows = SarqAlignMsaaHeight(tex.baseHeight, tex.verticalAlignment, samples) +
                          SarqAlignMsaaHeight(tex.baseHeight / 2, tex.verticalAlignment, samples) +
                          smallLevels * alignment;
    return SarqFormat::IsBlockCompressed(tex.format) ? DivideRoundedUp(rows, alignment) : rows;
}

SarqStatus Place2D(SarqTexInfo& tex, const SMipChain& chain, uint64_t columns,
    const SSlices& slices, const SarqRestrictions& restrictions) {
    const uint64_t count = MultiplyClipped(slices.elementsAndFaces, slices.samplesApart);
    const uint64_t rows = count < 2 ? chain.rows : MultiplyClipped(count, slices.rowsApart);
    const uint64_t pitch = GetPitch(tex, columns, restrictions);

    SarqSetTilingInfo(tex);
    tex.flags.placement &= ~SarqPlacement::kMipsRight;
    tex.flags.placement |= SarqPlacement::kMipsBelow;
    const SarqStatus status = FillPitchAndSize(
        tex, RoundUp(pitch, tex.tile.width), RoundUp(rows, tex.tile.height), restrictions);
    if (status != SarqStatus::Success)
        return status;

    auto& levels = tex.offsets.levels;
    const uint64_t elementRows =
        slices.elementsAndFaces < 2 ? 0 : slices.samplesApart * slices.rowsApart;
    levels.lockArraySpacing = static_cast<uint32_t>(tex.lockPitch * elementRows);
    levels.renderArraySpacing = static_cast<uint32_t>(tex.renderPitch * elementRows);
    const auto rightOffset = static_cast<uint32_t>(GetRowBytes(tex, chain.rightColumn));
    for (uint32_t level = 0; level <= tex.maxLod; ++level) {
        levels.columns[level] = level < 2 ? 0 : rightOffset;
        levels.rows[level] = static_cast<uint32_t>(chain.firstRows[level]);
    }
    return SarqStatus::Success;
}

} // namespace Sarq
