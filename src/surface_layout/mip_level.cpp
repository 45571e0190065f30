#include "surface_layout/mip_level.h"

#include <algorithm>

#include "surface_layout/arithmetic.h"
#include "surface_layout/sample_footprint.h"

namespace Sarq {

SMipLevel MeasureLevel(const SarqTexInfo& tex, uint32_t level, uint32_t samples) {
    SMipLevel size = {
        SarqAlignMsaaWidth(tex.baseWidth >> level, tex.horizontalAlignment, samples),
        SarqAlignMsaaHeight(tex.baseHeight >> level, tex.verticalAlignment, samples),
    };
    if (SarqFormat::IsBlockCompressed(tex.format)) {
        size.columns = DivideRoundedUp(size.columns, tex.horizontalAlignment);
        size.rows = DivideRoundedUp(size.rows, tex.verticalAlignment);
    }
    if (tex.flags.usage & SarqUsage::kSeparateStencil) {
        size.columns *= 2;
        size.rows /= 2;
    }
    return size;
}

uint64_t GetRowBytes(const SarqTexInfo& tex, uint64_t columns) {
    return MultiplyClipped(columns, tex.bitsPerPixel) / 8;
}

uint64_t GetPitch(const SarqTexInfo& tex, uint64_t columns, const SarqRestrictions& restrictions) {
    return RoundUp(std::max<uint64_t>(GetRowBytes(tex, columns), restrictions.minimumPitch),
        restrictions.pitchAlignment);
}

SarqStatus FillPitchAndSize(
    SarqTexInfo& tex, uint64_t pitch, uint64_t rows, const SarqRestrictions& restrictions) {
    constexpr uint64_t kSpareBytes = 16;
    if (SarqFormat::IsPackedYuv(tex.format) || tex.bitsPerPixel == 96 || tex.bitsPerPixel == 48)
        rows += DivideRoundedUp(kSpareBytes, pitch) + 1;
    return SarqTexFillPitchAndSize(tex, pitch, RoundUp(rows, 2), restrictions);
}

} // namespace Sarq
