#include <algorithm>

#include "surface_layout/arithmetic.h"
#include "surface_layout/mip_layout.h"
#include "surface_layout/mip_level.h"

// Level m keeps its depth slices in rows of 2^m, below those of the level before it.
SarqStatus SarqTexFill3D(SarqTexInfo& tex, const SarqRestrictions& restrictions) {
    tex.samples = 1;
    auto& volume = tex.offsets.volume;
    uint64_t columns = 0;
    uint64_t rows = 0;
    for (uint32_t lod = 0; lod <= tex.maxLod; ++lod) {
        const Sarq::SMipLevel level = Sarq::MeasureLevel(tex, lod, 1);
        const uint32_t slices = std::max(tex.depth >> lod, 1u);
        const uint32_t slicesPerRow = 1u << lod;
        volume.columns[lod] = 0;
        volume.rows[lod] = static_cast<uint32_t>(rows);
        columns = std::max(columns, std::min(slicesPerRow, slices) * level.columns);
        rows += Sarq::MultiplyClipped(Sarq::DivideRoundedUp(slices, slicesPerRow), level.rows);
    }
    const uint64_t pitch = Sarq::GetPitch(tex, columns, restrictions);
    SarqSetTilingInfo(tex);
    const SarqStatus status = Sarq::FillPitchAndSize(tex, Sarq::RoundUp(pitch, tex.tile.width),
        Sarq::RoundUp(rows, tex.tile.height), restrictions);
    if (status == SarqStatus::Success)
        volume.slicePitch =
            static_cast<uint32_t>(tex.renderPitch * Sarq::MeasureLevel(tex, 0, 1).rows);
    return status;
}
