// Planar YUV: luma first, the chroma planes below or behind it.
#pragma once

#include <cstdint>

#include "surface_layout/resource_info.h"
#include "surface_layout/restrictions.h"
#include "surface_layout/texture_layout.h"

// Raises the pitch limits in `restrictions` to what the chroma planes need.
SarqStatus SarqTexFillPlanar(SarqTexInfo& tex, SarqRestrictions& restrictions);

// Whether the two fields of the picture lie apart, each an array element.
inline bool SarqHasSeparateFields(const SarqTexInfo& tex) {
    return tex.format == SarqFormat::kNv12 &&
           (tex.flags.placement & SarqPlacement::kSeparateFields);
}

// By how much the pitch of the chroma planes is smaller than that of luma.
uint32_t SarqGetChromaPitchDivisor(uint32_t format);
