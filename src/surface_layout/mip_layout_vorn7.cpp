#include <algorithm>

#include "surface_layout/mip_chain.h"
#include "surface_layout/mip_layout.h"

namespace {

constexpr uint32_t kSmallLevels = 12;

} // namespace

// Samples of depth and stencil lie beside each other, those of colour in slices of their own.
SarqStatus SarqVorn7TexFill2D(SarqTexInfo& tex, const SarqRestrictions& restrictions) {
    constexpr uint32_t kDepthOrStencil = SarqUsage::kDepth | SarqUsage::kSeparateStencil;
    tex.samples = std::max(tex.samples, 1u);
    const bool apart = !(tex.flags.usage & kDepthOrStencil);
    const uint32_t samplesBeside = apart ? 1 : tex.samples;
    const Sarq::SMipChain chain = Sarq::MeasureMipChain(tex, samplesBeside);

    Sarq::SSlices slices = {
        .elementsAndFaces = Sarq::CountElementsAndFaces(tex),
        .samplesApart = apart ? tex.samples : 1,
        .rowsApart = chain.base.rows,
    };
    const bool baseLevelOnly =
        !tex.maxLod && !(tex.flags.usage & (kDepthOrStencil | SarqUsage::kHierarchicalDepth));
    if (!baseLevelOnly) {
        slices.rowsApart = Sarq::GetChainDistance(tex, samplesBeside, kSmallLevels);
        if (tex.flags.usage & SarqUsage::kSeparateStencil)
            slices.rowsApart /= 2;
    }
    tex.arraySpacingSingleLod =
        baseLevelOnly && (slices.elementsAndFaces > 1 || slices.samplesApart > 1);
    return Sarq::Place2D(tex, chain, chain.columns, slices, restrictions);
}
