/*
 * Turns a description of layers into a linked kernel, and keeps the results in a cache. GetKernel
 * asks the cache first and brings the ProcAmp coefficients up to date; on a miss, Link prepares
 * the layers, builds the coefficients, searches the rules, joins the components in the library's
 * one build buffer and hands the result to the cache. The ProcAmp versions stored with a kernel's
 * conversions tell later calls whether its coefficients still hold.
 */
#include "media/hw/kernels/kernel_library.h"

#include <algorithm>

#include "media/hw/kernels/kernel_linker.h"
#include "media/hw/kernels/rule_tables.h"
#include "services/platform_descriptor.h"

namespace Media {

std::string_view GetKernelFileName(uint32_t generation) {
    constexpr std::string_view kNames[] = {
        "fenra575m.bin", "fenra600m.bin", "fenra700m.bin", "fenra750m.bin"};
    // For a generation below 5.75 the unsigned difference wraps to a huge number, so the one
    // comparison below rejects both ends.
    const uint32_t index = generation - Dovr3D::kGeneration5_75;
    return index < std::size(kNames) ? kNames[index] : std::string_view();
}

std::unique_ptr<MediaKernelLibrary> MediaKernelLibrary::Load(
    CHeapBlock file, uint32_t generation, EKernelLibraryMode mode) {
    if (generation < Dovr3D::kGeneration5 || generation > Dovr3D::kGeneration7_5)
        return nullptr;
    if (generation >= Dovr3D::kGeneration6)
        mode = EKernelLibraryMode::OneProcAmp;
    std::unique_ptr<MediaKernelLibrary> library(new MediaKernelLibrary(generation, mode));
    if (!library || !library->components_.Load(std::move(file)) ||
        library->components_.GetNumbering() != Component::kNumbering ||
        !library->SetRules(GetKernelRules(mode)) || !library->cache_.Create())
        return nullptr;
    return library;
}

bool MediaKernelLibrary::SetRules(std::span<const MediaKernelRule> primary,
    std::span<const MediaKernelRule> secondary, const CComponentTable* secondaryComponents) {
    secondaryComponents_ = secondaryComponents;
    return rules_.Build(primary, secondary);
}

MediaKernelEntry* MediaKernelLibrary::GetKernel(std::span<const MediaKernelLayer> layers) {
    if (layers.empty() || layers.size() > SPreparedLayers::kMostLayers)
        return nullptr;
    if (MediaKernelEntry* kernel = cache_.Find(layers)) {
        if (RefreshProcAmps(*kernel))
            return kernel;
        // A heap may still hold the outdated kernel, so its code is left alone. Without its key,
        // the next Find reaches the one that Link adds for the same layers.
        cache_.Forget(*kernel);
    }
    return Link(layers);
}

MediaKernelEntry* MediaKernelLibrary::Link(std::span<const MediaKernelLayer> layers) {
    SPreparedLayers prepared;
    std::ranges::copy(layers, prepared.layers.begin());
    prepared.layerCount = layers.size();
    if (!MediaHw_PrepareKernelLayers(prepared, mode_))
        return nullptr;
    // The search copies coefficients into the recipe's patch data, so they must be complete before
    // it starts.
    for (MediaCscEntry& conversion : prepared.GetConversions())
        BuildCoefficients(conversion);

    SKernelRecipe recipe;
    if (!MediaHw_SearchKernelRules(rules_, prepared, generation_, recipe))
        return nullptr;
    // A failed build gives length 0, and Add refuses the empty code that follows from it.
    const uint32_t length =
        MediaHw_BuildKernel(recipe, {components_, secondaryComponents_}, generation_, buildBuffer_);
    // The key is the layers as they were asked for, because preparation has changed the copies.
    return cache_.Add(layers, prepared, std::span(buildBuffer_).first(length));
}

// Builds the coefficients anew whose ProcAmp has changed. False when the old ones stand in the
// kernel's code.
bool MediaKernelLibrary::RefreshProcAmps(MediaKernelEntry& kernel) const {
    for (MediaCscEntry& conversion : kernel.prepared.GetConversions()) {
        const MediaProcAmpParams* procAmp = FindProcAmp(conversion);
        if (!procAmp || procAmp->version == conversion.procAmpVersion)
            continue;
        // With one ProcAmp only slot 0 can be refreshed in place, with several the slots 0 to 2.
        if (conversion.slot >= CountProcAmps(mode_))
            return false;
        BuildCoefficients(conversion);
    }
    return true;
}

const MediaProcAmpParams* MediaKernelLibrary::FindProcAmp(const MediaCscEntry& conversion) const {
    // An index of -1 becomes the largest size_t, and so finds nothing.
    return size_t(conversion.procAmp) < procAmps_.size() ? &procAmps_[conversion.procAmp] : nullptr;
}

void MediaKernelLibrary::BuildCoefficients(MediaCscEntry& conversion) const {
    const MediaProcAmpParams* procAmp = FindProcAmp(conversion);
    conversion.procAmpVersion = procAmp ? procAmp->version : 0;
    conversion.coefficients = MediaHw_BuildLayerCsc(
        conversion.from, conversion.to, procAmp, mode_ == EKernelLibraryMode::SeveralProcAmps);
}

} // namespace Media
