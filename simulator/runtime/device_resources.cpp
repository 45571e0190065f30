#include <algorithm>

#include "simulator/runtime/device.h"

namespace sim {
namespace {

using F = D3DDDI_RESOURCEFLAGS;

RECT WholeOf(const SResource* resource, UINT subresource) {
    const D3DDDI_SURFACEINFO& surface = resource->subresources.at(subresource);
    return {0, 0, static_cast<LONG>(surface.Width), static_cast<LONG>(surface.Height)};
}

// Calls `copy` with each row of a locked subresource, and with the row's offset in memory that has
// no padding between rows.
template <class Copy>
void ForEachRow(const SLocked& locked, const SExtent& extent, Copy copy) {
    for (size_t slice = 0; slice < extent.slices; ++slice) {
        for (size_t row = 0; row < extent.rows; ++row) {
            copy(locked.bytes + slice * locked.slicePitch + row * locked.pitch,
                (slice * extent.rows + row) * extent.rowBytes);
        }
    }
}

} // namespace

SResource* CDevice::CreateResource(const SResourceDescription& description) {
    auto resource = std::make_unique<SResource>(description);
    D3DDDIARG_CREATERESOURCE arguments = {};
    arguments.Format = description.format;
    arguments.Pool = description.pool;
    arguments.MultisampleType = description.samples;
    // The runtime takes formats that it doesn't know for formats of a byte a texel, and computes
    // the pitch accordingly.
    std::vector<D3DDDI_SURFACEINFO> surfaces = resource->subresources;
    for (D3DDDI_SURFACEINFO& surface : surfaces) {
        if (description.format == FourCc("ATI1") || description.format == FourCc("ATI2"))
            surface.SysMemPitch /= description.format == FourCc("ATI1") ? 2 : 4;
    }
    arguments.pSurfList = surfaces.data();
    arguments.SurfCount = resource->subresources.size();
    if (description.flags & (F::Texture | F::CubeMap | F::Volume))
        arguments.MipLevels = resource->description.levels;
    arguments.hResource = resource.get();
    arguments.Flags.Value = description.flags;
    arguments.Rotation = description.rotation;
    arguments.VidPnSourceId = description.display;
    Check(Call(&Funcs::pfnCreateResource, &arguments), "CreateResource");
    resource->handle = arguments.hResource;
    return resources_.emplace_back(std::move(resource)).get();
}

SResource* CDevice::CreateRenderTarget(UINT width, UINT height, D3DDDIFORMAT format, UINT samples) {
    return CreateResource({format, width, height, 1, 1, F::RenderTarget, samples});
}

SResource* CDevice::CreateDepthStencil(UINT width, UINT height, D3DDDIFORMAT format, UINT samples) {
    return CreateResource({format, width, height, 1, 1, F::ZBuffer, samples});
}

SResource* CDevice::CreateTexture(
    UINT width, UINT height, UINT levels, D3DDDIFORMAT format, UINT usage) {
    return CreateResource({format, width, height, 1, levels, F::Texture | usage});
}

SResource* CDevice::CreateCubeTexture(UINT side, UINT levels, D3DDDIFORMAT format, UINT usage) {
    return CreateResource({format, side, side, 1, levels, F::Texture | F::CubeMap | usage});
}

SResource* CDevice::CreateVolumeTexture(
    UINT width, UINT height, UINT depth, UINT levels, D3DDDIFORMAT format) {
    return CreateResource({format, width, height, depth, levels, F::Texture | F::Volume});
}

SResource* CDevice::CreateVertexBuffer(SBytes vertices, UINT usage, D3DDDI_POOL pool) {
    return CreateBuffer(vertices, D3DDDIFMT_VERTEXDATA, F::VertexBuffer | usage, pool);
}

SResource* CDevice::CreateIndexBuffer(SBytes indices, UINT usage, D3DDDI_POOL pool) {
    const D3DDDIFORMAT format = indices.stride == 4 ? D3DDDIFMT_INDEX32 : D3DDDIFMT_INDEX16;
    return CreateBuffer(indices, format, F::IndexBuffer | usage, pool);
}

SResource* CDevice::CreateBuffer(SBytes data, D3DDDIFORMAT format, UINT flags, D3DDDI_POOL pool) {
    SResource* buffer =
        CreateResource({format, static_cast<UINT>(data.size()), 1, 1, 1, flags, 0, pool});
    Write(buffer, data);
    return buffer;
}

void CDevice::Destroy(SResource* resource) {
    const HRESULT result = Call(&Funcs::pfnDestroyResource, resource->handle);
    std::erase_if(resources_, [&](const auto& kept) { return kept.get() == resource; });
    Check(result, "DestroyResource");
}

// Resources in system memory lie in the runtime's own memory; the driver is only told of the lock.
SLocked CDevice::Lock(SResource* resource, UINT subresource, UINT flags) {
    const bool isOwn = !resource->systemMemory.empty();
    D3DDDIARG_LOCK arguments = {};
    arguments.hResource = resource->handle;
    arguments.SubResourceIndex = subresource;
    arguments.Flags.Value = flags | (isOwn ? D3DDDI_LOCKFLAGS::NotifyOnly : UINT{0});
    Check(Call(&Funcs::pfnLock, &arguments), "Lock");
    if (!isOwn)
        return {static_cast<BYTE*>(arguments.pSurfData), arguments.Pitch, arguments.SlicePitch};
    const D3DDDI_SURFACEINFO& surface = resource->subresources.at(subresource);
    return {
        resource->systemMemory[subresource].data(), surface.SysMemPitch, surface.SysMemSlicePitch};
}

void CDevice::Unlock(SResource* resource, UINT subresource) {
    const UINT flags = resource->systemMemory.empty() ? UINT{0} : D3DDDI_UNLOCKFLAGS::NotifyOnly;
    Do("Unlock", &Funcs::pfnUnlock, {resource->handle, subresource, {flags}});
}

void CDevice::Write(SResource* resource, SBytes data, UINT subresource) {
    const SExtent extent = resource->ExtentOf(subresource);
    if (data.size() != extent.Size())
        throw std::logic_error("the data is not of the subresource's size");
    ForEachRow(Lock(resource, subresource), extent,
        [&](BYTE* row, size_t offset) { std::memcpy(row, &data[offset], extent.rowBytes); });
    Unlock(resource, subresource);
}

std::vector<BYTE> CDevice::ReadBytes(SResource* resource, UINT subresource) {
    const SResourceDescription& description = resource->description;
    if (description.samples) {
        SResource* plain =
            CreateRenderTarget(description.width, description.height, description.format);
        Blt(resource, plain);
        std::vector<BYTE> bytes = ReadBytes(plain);
        Destroy(plain);
        return bytes;
    }
    const SExtent extent = resource->ExtentOf(subresource);
    std::vector<BYTE> bytes(extent.Size());
    ForEachRow(Lock(resource, subresource, D3DDDI_LOCKFLAGS::ReadOnly), extent,
        [&](const BYTE* row, size_t offset) { std::memcpy(&bytes[offset], row, extent.rowBytes); });
    Unlock(resource, subresource);
    return bytes;
}

SImage CDevice::ReadPixels(SResource* resource, UINT subresource) {
    const D3DDDI_SURFACEINFO& surface = resource->subresources.at(subresource);
    const UINT size = resource->ExtentOf(subresource).rowBytes / surface.Width;
    if (size > sizeof(uint32_t) || !size)
        throw std::logic_error("these pixels must be read with Read");
    const std::vector<BYTE> bytes = ReadBytes(resource, subresource);
    SImage image = {surface.Width, surface.Height, std::vector<uint32_t>(bytes.size() / size)};
    for (size_t i = 0; i < image.pixels.size(); ++i)
        std::memcpy(&image.pixels[i], &bytes[i * size], size);
    return image;
}

void CDevice::Blt(SResource* source, SResource* destination, UINT flags) {
    Do("Blt", &Funcs::pfnBlt,
        {source->handle, 0, WholeOf(source, 0), destination->handle, 0, WholeOf(destination, 0), 0,
            {flags}});
}

void CDevice::UpdateTexture(SResource* source, SResource* destination) {
    const SResourceDescription& d = source->description;
    if (d.flags & F::Volume) {
        Do("VolBlt", &Funcs::pfnVolBlt,
            {destination->handle, source->handle, 0, 0, 0, {0, 0, d.width, d.height, 0, d.depth}});
        return;
    }
    for (UINT face = 0; face < (d.flags & F::CubeMap ? 6 : 1); ++face)
        Do("TexBlt", &Funcs::pfnTexBlt,
            {destination->handle, source->handle, face, {}, WholeOf(source, 0)});
}

void CDevice::GenerateMipSubLevels(SResource* texture, D3DDDITEXTUREFILTERTYPE filter) {
    Do("GenerateMipSubLevels", &Funcs::pfnGenerateMipSubLevels, {texture->handle, filter});
}

} // namespace sim
