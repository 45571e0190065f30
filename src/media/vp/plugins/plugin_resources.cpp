#include "media/vp/plugins/plugin_resources.h"

#include "media/hw/interface/surface_planes.h"

namespace Media {

namespace {

HRESULT ConvertSampler(
    const DpiSamplerDesc& description, SPlainSampler& sampler, CPluginStatus& status) {
    using enum ESamplerFilter;
    constexpr ESamplerFilter kFilters[] = {Nearest, Linear, Anisotropic, Monochrome};
    for (const uint32_t filter : {description.magFilter, description.minFilter}) {
        if (filter - 1 >= std::size(kFilters))
            return status.Refuse("Invalid Sampler Filter %d", filter);
    }
    for (const uint32_t mode : description.addressing) {
        if (mode - 1 > uint32_t(ESamplerAddressing::Clamp))
            return status.Refuse("Invalid Address Control %d", mode);
    }
    const auto addressing = [&](int axis) {
        return ESamplerAddressing{description.addressing[axis] - 1};
    };
    sampler = {kFilters[description.minFilter - 1], kFilters[description.magFilter - 1],
        addressing(0), addressing(1), addressing(2)};
    return S_OK;
}

HRESULT CreatePluginSurface(CMediaDevice& device, const DpiSurfaceDesc& description, uint32_t index,
    VpPluginResources::SSurface& created, CPluginStatus& status) {
    using enum DpiStatusCode;
    const uint64_t size = description.initialSize ? GetPackedSize(description) : 0;
    if (GetMediaFormat(description.format) == EMediaFormat::Invalid)
        return status.Refuse("Invalid Surface Format %d", int(description.format));
    if (description.initialSize && !description.initialData)
        return status.Fail(Resource, "Surface %d: Invalid surface init values (NULL)", index);
    if (description.initialSize < size) {
        return status.Refuse("Surface %d: Invalid surface init value size %d. Must be >= %d", index,
            description.initialSize, int(size));
    }
    if (CreateClientSurface(device, description, created.surface) < 0)
        return status.Fail(Resource, "Surface %d: Unable to allocate Surface", index);
    if (!created.surface.IsLive())
        return status.Fail(Resource, "Surface %d: Unable to get resource information", index);
    if (size == 0)
        return S_OK;
    if (description.isInitializedOnce) {
        return WriteClientSurface(created.surface, description.initialData, size) < 0
                   ? status.Fail(Resource, "Surface %d: Unable to write to surface", index)
                   : S_OK;
    }
    if (!created.initialData.Allocate(size))
        return E_FAIL;
    std::memcpy(created.initialData.data(), description.initialData, size);
    return S_OK;
}

} // namespace

HRESULT VpPluginResources::Create(CMediaDevice& device, const DpiResourceNeeds& needs,
    uint32_t mostSamplers, CPluginStatus& status) {
    const uint64_t total =
        uint64_t{needs.intermediateCount} + needs.surfaceCount + needs.samplerCount;
    if (total > kMostResources)
        return status.Fail(DpiStatusCode::Resource,
            "Total number of resource (%d) must not exceed %d\n", int(total), kMostResources);
    if (needs.samplerCount > mostSamplers)
        return status.Fail(DpiStatusCode::Resource,
            "Number of Samplers %d exceeds max supported %d", needs.samplerCount, mostSamplers);
    if ((needs.samplerCount && !needs.samplers) || (needs.surfaceCount && !needs.surfaces))
        return status.Fail(DpiStatusCode::Package, "Unable to verify CFB");
    if (!samplers.Allocate(needs.samplerCount) || !surfaces.Allocate(needs.surfaceCount) ||
        !intermediates.Allocate(needs.intermediateCount))
        return E_FAIL;

    HRESULT result = S_OK;
    for (uint32_t index = 0; result >= 0 && index < samplers.size(); ++index)
        result = ConvertSampler(needs.samplers[index], samplers[index], status);
    for (uint32_t index = 0; result >= 0 && index < surfaces.size(); ++index)
        result = CreatePluginSurface(device, needs.surfaces[index], index, surfaces[index], status);
    return result;
}

HRESULT VpPluginResources::UpdateIntermediateSurfaces(
    CMediaDevice& device, const MediaOsSurface& source) {
    for (COwnedSurface& surface : intermediates) {
        if (surface.Reallocate(device, source.format, source.width, source.height) >= 0)
            continue;
        for (COwnedSurface& other : intermediates)
            other.Destroy();
        return E_FAIL;
    }
    return S_OK;
}

HRESULT VpPluginResources::UpdateOutputSurface(CMediaDevice& device, const MediaOsSurface& source) {
    return output.Reallocate(device, source.format, source.width, source.height, kVideoTargetFlags);
}

} // namespace Media
