// What the tests of resources have in common: bytes that tell where they belong, and the entries
// with all their arguments.
#pragma once

#include <random>

#include "support/driver/driver_test.h"

// The bytes come from one generator that runs on through a test, so two surfaces filled by
// FillWithNoise differ and a copy from the wrong place shows. The helpers that wrap an entry hand
// back its HRESULT unjudged, as some tests expect refusals.
class ResourceTest : public DeviceTest {
protected:
    using Bytes = std::vector<BYTE>;
    using Funcs = D3DDDI_DEVICEFUNCS;
    using Usage = D3DDDI_RESOURCEFLAGS;
    using LockFlags = D3DDDI_LOCKFLAGS;
    using ECallback = sim::ECallback;

    // IsAmong looks for a name of four letters in these, and the spaces keep neighbours apart.
    static constexpr std::string_view kPackedVideo = "YUY2 UYVY YVYU VYUY";
    static constexpr std::string_view kPlanarVideo =
        "NV12 NV11 P208 YV12 I420 IYUV YVU9 IMC1 IMC2 IMC3 IMC4 422H 422V 411P 444P";

    Bytes Noise(size_t size) {
        Bytes bytes(size);
        for (BYTE& byte : bytes)
            byte = random_();
        return bytes;
    }

    // Answers what each subresource now holds.
    std::vector<Bytes> FillWithNoise(sim::SResource* resource) {
        std::vector<Bytes> contents;
        // emplace_back answers the new element, so the bytes that are written are the same that
        // are kept for comparing.
        for (UINT i = 0; i < resource->subresources.size(); ++i)
            device->Write(resource, contents.emplace_back(Noise(resource->ExtentOf(i).Size())), i);
        return contents;
    }
    std::vector<Bytes> Contents(sim::SResource* resource) {
        std::vector<Bytes> contents;
        for (UINT i = 0; i < resource->subresources.size(); ++i)
            contents.push_back(device->ReadBytes(resource, i));
        return contents;
    }

    sim::SResource* InSystemMemory(sim::SResourceDescription description) {
        description.pool = D3DDDIPOOL_SYSTEMMEM;
        // Flags that tell the shape have to stay, or the subresources would no longer match those
        // of the original. The rest, such as RenderTarget, and the samples are dropped for system
        // memory.
        description.flags &= Usage::Texture | Usage::CubeMap | Usage::Volume;
        description.samples = 0;
        return device->CreateResource(description);
    }
    sim::SResource* TargetWith(UINT width, const std::vector<D3DCOLOR>& pixels) {
        // The height follows from the pixels, whose number has to be a multiple of the width: 12
        // pixels at a width of 4 make 3 rows.
        sim::SResource* surface = device->CreateRenderTarget(width, pixels.size() / width);
        device->Write(surface, pixels);
        return surface;
    }
    std::vector<uint32_t> PixelsOf(sim::SResource* surface, UINT subresource = 0) {
        return device->ReadPixels(surface, subresource).pixels;
    }

    static RECT Whole(const sim::SResource* resource, UINT subresource = 0) {
        const D3DDDI_SURFACEINFO& surface = resource->subresources[subresource];
        return {0, 0, LONG(surface.Width), LONG(surface.Height)};
    }
    HRESULT Blt(sim::SResource* source, RECT from, sim::SResource* destination, RECT to,
        UINT flags = 0, UINT key = 0, UINT sourceIndex = 0) {
        // The destination is the first subresource whatever sourceIndex says.
        const D3DDDIARG_BLT blt = {
            source->handle, sourceIndex, from, destination->handle, 0, to, key, {flags}};
        return device->Call(&Funcs::pfnBlt, &blt);
    }
    // Where the two subresources differ in size this becomes a stretch.
    HRESULT BltSubresource(
        sim::SResource* source, UINT from, sim::SResource* destination, UINT to) {
        const D3DDDIARG_BLT blt = {source->handle, from, Whole(source, from), destination->handle,
            to, Whole(destination, to), 0, {}};
        return device->Call(&Funcs::pfnBlt, &blt);
    }
    HRESULT Fill(sim::SResource* surface, RECT area, D3DCOLOR colour, UINT subresource = 0) {
        const D3DDDIARG_COLORFILL fill = {surface->handle, subresource, area, colour, 0};
        return device->Call(&Funcs::pfnColorFill, &fill);
    }

    // The formats that the adapter offers for the operation. Planar video counts only among plain
    // surfaces, and codes that stand for no texels never do.
    std::vector<D3DDDIFORMAT> FormatsFor(UINT operation) {
        std::vector<D3DDDIFORMAT> formats;
        for (const FORMATOP& entry : adapter->Formats()) {
            const auto format = static_cast<D3DDDIFORMAT>(entry.Format);
            // Up to 0xFF a format is a plain number; above that it is taken as a code of four
            // letters, which counts only if it is listed.
            const bool hasTexels =
                format <= 0xFF ||
                IsAmong(
                    format, "DXT1 DXT2 DXT3 DXT4 DXT5 ATI1 ATI2 INTZ DF16 DF24 AYUV AI44 IA44") ||
                IsAmong(format, kPackedVideo) ||
                (operation == FORMATOP_OFFSCREENPLAIN && IsAmong(format, kPlanarVideo));
            if ((entry.Operations & operation) && hasTexels)
                formats.push_back(format);
        }
        return formats;
    }
    static bool IsAmong(D3DDDIFORMAT format, std::string_view names) {
        // A numbered format is never found, since its name starts with "format".
        return names.find(NameOf(format)) != names.npos;
    }
    static std::string NameOf(D3DDDIFORMAT format) {
        // The letters of a code lie in memory in reading order on a little-endian machine, the
        // lowest byte first.
        return format > 0xFF ? std::string(reinterpret_cast<const char*>(&format), 4)
                             : "format " + std::to_string(format);
    }

    // How often the callback is called while the work is done.
    template <class Work>
    uint32_t CallsOf(ECallback callback, Work work) {
        const uint32_t before = kernel.Calls(callback);
        work();
        return kernel.Calls(callback) - before;
    }

private:
    // The fixed seed gives each test the same bytes in every run, so a failure can be repeated.
    std::minstd_rand random_{7};
};
