#include "d3d9/resources/blit/format_transferer.h"

#include "containers/linear_allocator.h"
#include "d3d9/resources/binding/target_bindings.h"
#include "d3d9/resources/blit/transfer_shaders.h"
#include "d3d9/resources/resource.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"
#include "platform/results.h"

namespace D3d {

using namespace Dovr3D;

namespace {

// A place in the subresource, from 0 at its top left to 1 at its bottom right.
struct SCorner {
    float u;
    float v;
};

bool IsVideo(const SFormat& format) {
    return format.IsPackedYuv() || format.IsPlanar();
}

SFloat4 GetCoordinate(const D3DSUBRESOURCE& source, SCorner corner) {
    if (source.GetResource().GetKind() != EResourceKind::Cube)
        return {corner.u, corner.v, 0.5f / source.GetDepth(), 1};
    const float s = corner.u - 0.5f;
    const float t = corner.v - 0.5f;
    const SFloat4 directions[D3DRESOURCE::kFaceCount] = {{0.5f, -t, -s, 1}, {-0.5f, -t, s, 1},
        {s, 0.5f, t, 1}, {s, -0.5f, -t, 1}, {s, -t, 0.5f, 1}, {-s, -t, -0.5f, 1}};
    return directions[source.GetCubeFace()];
}

void SetCoordinates(const SBlitRequest& request, SBlitDraw& draw) {
    const D3DSUBRESOURCE& source = *request.source;
    const RECT& area = request.sourceRectangle;
    const SBlitInset& inset = request.sourceInset;
    float left = (area.left + inset.left) / source.GetWidth(),
          right = (area.right - inset.right) / source.GetWidth();
    float top = (area.top + inset.top) / source.GetHeight(),
          bottom = (area.bottom - inset.bottom) / source.GetHeight();
    if (request.mirrorsLeftRight)
        std::swap(left, right);
    if (request.mirrorsUpDown)
        std::swap(top, bottom);

    // Anticlockwise, as the draw lists its corners; each quarter turn begins one corner earlier.
    const SCorner corners[] = {{left, top}, {left, bottom}, {right, bottom}, {right, top}};
    const uint32_t turns = request.rotation - D3DDDI_ROTATION_IDENTITY;
    for (uint32_t i = 0; i < std::size(draw.inputs); ++i)
        draw.inputs[i] = GetCoordinate(source, corners[(i - turns) % std::size(corners)]);
}

EResourceDimension GetDimension(const D3DRESOURCE& resource) {
    if (resource.GetKind() == EResourceKind::Cube)
        return EResourceDimension::TextureCube;
    return resource.GetKind() == EResourceKind::Volume ? EResourceDimension::Texture3D
                                                       : EResourceDimension::Texture2D;
}

// A format that can be drawn into, and that a texel of this size passes through unchanged.
ESurfaceFormat GetRawViewFormat(uint32_t bitsPerPixel) {
    if (bitsPerPixel == 8)
        return ESurfaceFormat::R8Unorm;
    return bitsPerPixel == 16 ? ESurfaceFormat::R8G8Unorm : ESurfaceFormat::B8G8R8A8Unorm;
}

EVideoOutput GetOutputFor(const SFormat& destination, uint32_t plane) {
    if (!destination.IsPlanar())
        return destination.IsPackedYuv() ? EVideoOutput::Packed : EVideoOutput::Rgb;
    if (plane == kLumaPlane)
        return EVideoOutput::Luma;
    if (destination.layout == EFormatLayout::TwoPlanes)
        return EVideoOutput::ChromaPair;
    return plane == kBlueChromaPlane ? EVideoOutput::BlueChroma : EVideoOutput::RedChroma;
}

RECT GetPlaneRectangle(const SFormat& format, const RECT& texels, uint32_t plane) {
    if (plane == kLumaPlane)
        return texels;
    const SByteRectangle bytes = GetBytesOf(format, texels, plane);
    const uint32_t size = format.layout == EFormatLayout::TwoPlanes ? 2 : 1;
    return {LONG(bytes.x / size), LONG(bytes.y), LONG((bytes.x + bytes.width) / size),
        LONG(bytes.y + bytes.height)};
}

// Chroma is drawn in whole texels, and may reach over the edges of the luma that it belongs to:
// what is read at the corners moves along.
void ReachOver(const RECT& luma, const SFormat& format, SBlitDraw& draw) {
    const SChromaSubsampling subsampling = GetChromaSubsampling(format.format);
    const LONG horizontal = subsampling.horizontal, vertical = subsampling.vertical;
    const RECT& chroma = draw.rectangle;
    const LONG left = chroma.left * horizontal - luma.left;
    const LONG top = chroma.top * vertical - luma.top;
    const LONG right = chroma.right * horizontal - luma.right;
    const LONG bottom = chroma.bottom * vertical - luma.bottom;
    auto& [topLeft, bottomLeft, bottomRight] = draw.inputs;
    for (size_t i = 0; i < topLeft.size(); ++i) {
        const float across = (bottomRight[i] - bottomLeft[i]) / GetWidth(luma);
        const float down = (bottomLeft[i] - topLeft[i]) / GetHeight(luma);
        topLeft[i] += left * across + top * down;
        bottomLeft[i] += left * across + bottom * down;
        bottomRight[i] += right * across + bottom * down;
    }
}

// The chroma of an odd size is larger than its luma.
void SetChromaCoordinates(const D3DSUBRESOURCE& source, SBlitDraw& draw) {
    const SChromaSubsampling subsampling = GetChromaSubsampling(source.GetFormat().format);
    const auto scale = [](uint32_t size, uint32_t divisor) {
        return float(size) / Ktl::Align(size, divisor);
    };
    for (auto& [u, v, chromaU, chromaV] : draw.inputs) {
        chromaU = u * scale(source.GetWidth(), subsampling.horizontal);
        chromaV = v * scale(source.GetHeight(), subsampling.vertical);
    }
}

} // namespace

HRESULT CFormatTransferer::Validate(const SBlitRequest& request) {
    const SFormat& from = request.source->GetFormat();
    const SFormat& to = request.destination->GetFormat();
    if (request.rotation != D3DDDI_ROTATION_IDENTITY &&
        (from.IsPackedYuv() || from.layout == EFormatLayout::ThreePlanes))
        return E_INVALIDARG;
    const bool hasYuv = IsVideo(from) || IsVideo(to) || from.format == FourCc("AYUV") ||
                        to.format == FourCc("AYUV");
    if (request.colorKey != EBlitColorKey::None && hasYuv)
        return E_NOTIMPL;
    // Nothing turns colours into video, or brings chroma planes together.
    const bool makesVideo = IsVideo(to) || to.format == FourCc("AYUV");
    if ((makesVideo && !IsVideo(from) && from.format != FourCc("AYUV")) ||
        (to.format == FourCc("AYUV") && IsVideo(from)) ||
        (to.layout == EFormatLayout::TwoPlanes && from.layout != to.layout))
        return E_OUTOFMEMORY;
    return S_OK;
}

CFormatTransferer::~CFormatTransferer() {
    for (CSamplerState* sampler : samplers_) {
        if (sampler)
            pipeline_.GetProcessor().DestroySamplerState(sampler);
    }
}

CSamplerState* CFormatTransferer::GetSampler(ESampler which) {
    if (samplers_[which])
        return samplers_[which];
    SSamplerDescription description;
    description.addressU = description.addressV = description.addressW = EAddressMode::Clamp;
    description.minFilter = description.magFilter =
        which == Linear ? EFilter::Linear : EFilter::Point;
    description.maxAnisotropy = 1;
    description.colorKeyEnable = which == Keyed;

    CSamplerState* sampler;
    if (Succeeded(CSamplerState::Create(description, sampler)))
        samplers_[which] = pipeline_.GetProcessor().CreateSamplerState(*sampler);
    SafeRelease(sampler);
    return samplers_[which];
}

HRESULT CFormatTransferer::Transfer(const SBlitRequest& request) {
    const HRESULT result = Validate(request);
    if (result < 0)
        return result;

    SBlitDraw draw;
    const SFormat& from = request.source->GetFormat();
    // There is no meaning halfway between two depths or two indices, so these are not filtered.
    const bool filters = request.filter == EBlitFilter::Linear && !from.IsDepth() &&
                         from.format != D3DDDIFMT_P8 && request.IsStretched();
    draw.sampler = GetSampler(request.colorKey == EBlitColorKey::Source ? Keyed
                              : filters                                 ? Linear
                                                                        : Point);
    if (!draw.sampler)
        return E_OUTOFMEMORY;
    SetCoordinates(request, draw);
    const bool isDrawn =
        IsVideo(from) ? TransferVideo(request, draw) : TransferTexels(request, draw);
    return isDrawn ? S_OK : E_OUTOFMEMORY;
}

bool CFormatTransferer::TransferTexels(const SBlitRequest& request, SBlitDraw draw) {
    D3DSUBRESOURCE& source = *request.source;
    D3DSUBRESOURCE& destination = *request.destination;
    CSurfaceState* textures[] = {source.GetSamplingView()};
    draw.target = destination.GetSamplingView();
    SKeyTexel key = request.keyTexel;
    CView otherSource, rawTarget;
    if (!IsCopyableFormat(destination.GetFormat().surfaceFormat)) {
        // A destination that cannot be drawn into in its own format has the format of the source.
        key.format = GetRawViewFormat(destination.GetFormat().bitsPerPixel);
        otherSource = source.CreateViewAs(key.format);
        rawTarget = destination.CreateViewAs(key.format);
        textures[0] = otherSource.Get();
        draw.target = rawTarget.Get();
    } else if (source.GetFormat().format == D3DDDIFMT_P8) {
        // Without their palette, indices are sampled as shades of grey.
        otherSource = source.CreateViewAs(ESurfaceFormat::L8Unorm);
        textures[0] = otherSource.Get();
    }
    const SColorKeyRange keyRange = ColorKeyToArgb(key.value, key.format);
    if (request.colorKey == EBlitColorKey::Source)
        draw.colorKey = &keyRange;
    draw.shader = GetShader(FindSampleShader(GetDimension(source.GetResource())));
    draw.textures = textures;
    draw.origin = GetDrawingOrigin(pipeline_.GetContext(), destination);
    draw.rectangle = request.destinationRectangle;
    return pipeline_.Draw(draw);
}

// Makes one draw for each plane of the destination.
bool CFormatTransferer::TransferVideo(const SBlitRequest& request, SBlitDraw draw) {
    const SFormat& from = request.source->GetFormat();
    const SFormat& to = request.destination->GetFormat();
    CSurfaceState* planes[kMaxPlaneCount] = {};
    for (uint32_t plane = 0; plane < from.GetPlaneCount(); ++plane)
        planes[plane] = request.source->GetPlaneView(plane);
    draw.textures = {planes, from.GetPlaneCount()};

    const RECT& area = request.destinationRectangle;
    for (uint32_t plane = 0; plane < to.GetPlaneCount(); ++plane) {
        SBlitDraw part = draw;
        part.shader = GetShader(FindVideoShader(from.layout, GetOutputFor(to, plane)));
        part.target = request.destination->GetPlaneView(plane);
        part.rectangle = GetPlaneRectangle(to, area, plane);
        if (plane != kLumaPlane)
            ReachOver(area, to, part);
        if (from.IsPlanar())
            SetChromaCoordinates(*request.source, part);
        if (!pipeline_.Draw(part))
            return false;
    }
    return true;
}

} // namespace D3d
