#include <algorithm>

#include "surface_layout/arithmetic.h"
#include "surface_layout/mip_layout.h"
#include "surface_layout/mip_level.h"
#include "surface_layout/platform_context.h"

// Level m keeps its six faces in rows of 2^m.
SarqStatus SarqVorn4TexFillCube(SarqTexInfo& tex, const SarqRestrictions& restrictions) {
    constexpr uint64_t kSpareRows = 2;
    auto& faces = tex.offsets.faces;
    uint64_t columns = 0;
    uint64_t rows = 0;
    for (uint32_t lod = 0; lod <= tex.maxLod; ++lod) {
        const Sarq::SMipLevel level = Sarq::MeasureLevel(tex, lod, 1);
        const uint32_t facesPerRow = std::min(1u << lod, kSarqFaces);
        for (uint32_t face = 0; face < kSarqFaces; ++face) {
            faces.columns[lod][face] =
                static_cast<uint32_t>(Sarq::GetRowBytes(tex, face % facesPerRow * level.columns));
            faces.rows[lod][face] = static_cast<uint32_t>(rows + face / facesPerRow * level.rows);
        }
        columns = std::max(columns, facesPerRow * level.columns);
        rows += Sarq::DivideRoundedUp(kSarqFaces, facesPerRow) * level.rows;
    }
    const uint64_t pitch = Sarq::GetPitch(tex, columns, restrictions);
    SarqSetTilingInfo(tex);
    return Sarq::FillPitchAndSize(tex, pitch, rows + kSpareRows, restrictions);
}

SarqStatus SarqVorn5_75_TexFillCube(SarqTexInfo& tex, const SarqRestrictions& restrictions) {
    return SarqGetGlobalContext().fill2D(tex, restrictions);
}
