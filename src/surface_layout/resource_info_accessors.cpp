/*
 * Reports the size of a mip level as it is stored, and whether the samples of a pixel lie side by
 * side. The sample footprint functions widen and align a halved size; the factor for the samples
 * is then taken out again, so that the answer is in pixels.
 */
#include "surface_layout/resource_info_accessors.h"

#include "surface_layout/platform_context.h"
#include "surface_layout/sample_footprint.h"

namespace {

// Halves the size once for each level. A record from another process may name any level, so `times`
// may be any number.
uint32_t Halve(uint32_t size, uint32_t times) {
    // Shifting a 32-bit value by 32 or more is undefined, so such levels give 0.
    return times < 32 ? size >> times : 0;
}

} // namespace

uint32_t SarqResGetMipWidth(const SarqResInfo* info, uint32_t lod) {
    const SarqTexInfo& tex = info->tex;
    uint64_t width =
        SarqAlignMsaaWidth(Halve(tex.baseWidth, lod), tex.horizontalAlignment, tex.samples);
    if (tex.flags.usage & SarqUsage::kSeparateStencil)
        width *= 2;
    // Ten pixels at 8 samples were widened to 8 * 5 = 40 before the alignment; dividing by 4 leads
    // back to 10.
    if (tex.samples == 4 || tex.samples == 8)
        width /= tex.samples / 2;
    return static_cast<uint32_t>(width);
}

uint32_t SarqResGetMipHeight(const SarqResInfo* info, uint32_t lod) {
    const SarqTexInfo& tex = info->tex;
    uint64_t height =
        SarqAlignMsaaHeight(Halve(tex.baseHeight, lod), tex.verticalAlignment, tex.samples);
    if (tex.flags.usage & SarqUsage::kSeparateStencil)
        height /= 2;
    // Rows grow by the same factor at 4 and 8 samples: 10 rows became 20.
    if (tex.samples == 4 || tex.samples == 8)
        height /= 2;
    return static_cast<uint32_t>(height);
}

bool SarqResIsMsaaFormatDepthStencil(const SarqResInfo* info) {
    constexpr uint32_t kDepthOrStencil = SarqUsage::kDepth | SarqUsage::kSeparateStencil;
    return info->tex.samples >= 2 && (SarqGetGlobalContext().Generation() < Dovr3D::kGeneration7 ||
                                         (info->tex.flags.usage & kDepthOrStencil));
}
