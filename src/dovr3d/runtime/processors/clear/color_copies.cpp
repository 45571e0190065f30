// Copies of colours by drawing: resolves, stretches, and sample by sample.
#include <optional>

#include "dovr3d/runtime/processors/clear/vorn6_clear_processor.h"
#include "dovr3d/runtime/resources/sampler_state.h"
#include "services/adapter_flag.h"

namespace Dovr3D {
namespace {

using enum EClearPixelShader;

SSlices GetSlice(const SCopySurface& surface) {
    return {surface.resource, surface.level, surface.slice};
}

SClearRectangle GetWhole(const SCopySurface& surface) {
    return GetRectangle(GetLevelExtent(GetBaseExtent(surface.resource), surface.level));
}

// The two types order their edges differently, left, top, right, bottom against left, right, top,
// bottom. A plain copy by position would compile and swap two of them.
SClearRectangle ToFloats(const SCopyRectangle& rectangle) {
    return {static_cast<float>(rectangle.left), static_cast<float>(rectangle.right),
        static_cast<float>(rectangle.top), static_cast<float>(rectangle.bottom)};
}

// Right and bottom are exclusive, so they may equal the extent. The slice is tested first, so the
// extent is asked only for a level that exists.
bool Holds(const SCopySurface& surface, const SClearRectangle& rectangle) {
    return GetSlice(surface).Exist() && rectangle.right <= GetWhole(surface).right &&
           rectangle.bottom <= GetWhole(surface).bottom;
}

// Empty for a source with one sample, or with a count that has no resolve shader. The callers
// treat that as a case of its own.
std::optional<EClearPixelShader> GetResolveShader(const CResource& source) {
    switch (GetSamplesOf(source)) {
    case 2:
        return Resolve2;
    case 4:
        return Resolve4;
    case 8:
        return Resolve8;
    default:
        return {};
    }
}

} // namespace

// Clamping keeps the filter from mixing in texels of the opposite edge. The result of Create is
// not looked at: a sampler that is still null leads to kOutOfMemory.
uint32_t CVorn6ClearProcessor::BindCopySampler(EFilter filter) {
    constexpr EAddressMode kClamp = EAddressMode::Clamp;
    CSamplerState* sampler = nullptr;
    CSamplerState::Create({.addressU = kClamp,
                              .addressV = kClamp,
                              .addressW = kClamp,
                              .magFilter = filter,
                              .minFilter = filter},
        sampler);
    CSamplerState* handle = sampler ? state_.CreateSamplerState(*sampler) : nullptr;
    SafeRelease(sampler);
    if (!handle)
        return kOutOfMemory;
    // The binding keeps the sampler alive.
    state_.SetSamplerState(handle, EShaderStage::Pixel, 0);
    SafeRelease(handle);
    return kSuccess;
}

// The common end of the colour copies here. The callers build the views as temporaries in the
// argument list, so a view that could not be made is first noticed here and reported as lack of
// memory.
uint32_t CVorn6ClearProcessor::DrawCopy(EClearPixelShader shader, const CTemporaryView& target,
    const CTemporaryView& source, const SRectangleVertices& vertices, const CTemporaryView* second,
    SChannelMask channels) {
    if (!target || !source || (second && !*second))
        return kOutOfMemory;
    const CDrawScope scope(*this);
    state_.SetStageTexture(source.Get(), EShaderStage::Pixel, 0);
    // Texture 1 is set even without a second source, so that no texture of an earlier draw stays
    // bound there.
    state_.SetStageTexture(second ? second->Get() : nullptr, EShaderStage::Pixel, 1);
    BindTarget(*target, channels);
    uint32_t result = shaders_.Bind(shader);
    // Only these two kinds read sampler 0. A plane may be stretched and is filtered linearly,
    // while cube faces are read with the point filter.
    if (Succeeded(result) && (shader == SamplePlane || shader == SampleCube))
        result = BindCopySampler(shader == SamplePlane ? EFilter::Linear : EFilter::Point);
    if (!Succeeded(result))
        return result;
    // The geometry shader must put the slice where the pixel shader looks for it: y for CopyLine,
    // z for the resolves and the other plane copies. SampleCube needs directions instead.
    return DrawSlices(*target, vertices,
        shader == SampleCube ? EClearGeometryShader::Cube
        : shader == CopyLine ? EClearGeometryShader::LayeredLineCopy
                             : EClearGeometryShader::LayeredPlaneCopy);
}

uint32_t CVorn6ClearProcessor::CopyRectangle(EClearPixelShader shader,
    const SCopySurface& destination, const SClearRectangle& to, const SCopySurface& source,
    const SClearRectangle& from) {
    // The bounds are checked before emptiness, so an empty rectangle outside its surface is still
    // refused.
    if (!Holds(destination, to) || !Holds(source, from))
        return kInvalidRequest;
    if (IsEmpty(to))
        return kSuccess;
    // A sampler takes places from 0 to 1 instead of texels.
    const SClearRectangle unit = shader == SamplePlane ? GetWhole(source) : GetRectangle({1, 1});
    // With a source 256 texels wide, edges 64 and 128 become 0.25 and 0.5 for SamplePlane. The
    // other shaders load by texel, so their unit is 1 and the edges stay 64 and 128.
    const SClearRectangle places{from.left / unit.right, from.right / unit.right,
        from.top / unit.bottom, from.bottom / unit.bottom};
    return DrawCopy(shader, {state_, GetSlice(destination), destination.format},
        {state_, GetSlice(source), source.format}, BuildCopyVertices(to, places));
}

// A source without a resolve shader is sampled and stretched to the destination's size. Otherwise
// the samples are averaged texel by texel over the area that both levels share.
uint32_t CVorn6ClearProcessor::CopyMipLevel(
    const SCopySurface& destination, const SCopySurface& source) {
    if (!GetSlice(destination).Exist() || !GetSlice(source).Exist())
        return kInvalidRequest;
    const SClearRectangle to = GetWhole(destination), whole = GetWhole(source);
    const std::optional<EClearPixelShader> resolve = GetResolveShader(source.resource);
    if (!resolve)
        return CopyRectangle(SamplePlane, destination, to, source, whole);
    // A resolve does not stretch.
    const SClearRectangle area{
        0, std::min(to.right, whole.right), 0, std::min(to.bottom, whole.bottom)};
    SClearRectangle from = area;
    // Applies when the source is exactly one row higher than the destination. With 134 rows from
    // 135, the lower edge in the source becomes 134 * 134 / 135, about 133.01, while 134 rows are
    // still drawn.
    if (to.bottom + 1 == whole.bottom &&
        state_.GetAdapter().IsSet(EAdapterFlag::ScaleResolveOfOddHeight))
        from.bottom *= to.bottom / whole.bottom;
    return CopyRectangle(*resolve, destination, area, source, from);
}

uint32_t CVorn6ClearProcessor::StretchCopyRectangle(const SCopySurface& destination,
    const SCopyRectangle& to, const SCopySurface& source, const SCopyRectangle& from) {
    return CopyRectangle(SamplePlane, destination, ToFloats(to), source, ToFloats(from));
}

uint32_t CVorn6ClearProcessor::ResolveRectangle(const SCopySurface& destination,
    const SCopyRectangle& to, const SCopySurface& source, const SCopyRectangle& from) {
    const std::optional<EClearPixelShader> resolve = GetResolveShader(source.resource);
    // A source with one sample has nothing to average and is refused, also when
    // CopyMultisampledRectangle passes it on because the counts differ.
    return resolve ? CopyRectangle(*resolve, destination, ToFloats(to), source, ToFloats(from))
                   : kInvalidRequest;
}

uint32_t CVorn6ClearProcessor::CopyMultisampledRectangle(const SCopySurface& destination,
    const SCopyRectangle& to, const SCopySurface& source, const SCopyRectangle& from) {
    // Where the numbers of samples differ, no sample has a counterpart.
    if (GetSamplesOf(destination.resource) != GetSamplesOf(source.resource))
        return ResolveRectangle(destination, to, source, from);
    return CopyRectangle(CopyEachSample, destination, ToFloats(to), source, ToFloats(from));
}

uint32_t CVorn6ClearProcessor::CopyFirstSample(
    CResource& destination, CResource& source, ESurfaceFormat format) {
    // The destination's extent serves for both sides, so a smaller source fails the bounds check
    // in CopyRectangle.
    const SClearRectangle area = GetWhole({destination, format});
    // The enumerator needs its full name, because inside the class the plain one finds this
    // method.
    return CopyRectangle(
        EClearPixelShader::CopyFirstSample, {destination, format}, area, {source, format}, area);
}

uint32_t CVorn6ClearProcessor::CopySurface(const SCopySurface& destination,
    const SCopySurface& source, uint32_t sliceCount, bool samplesCubes) {
    // The last slice is inclusive: slice 2 with a count of 3 covers 2 to 4. The count must be at
    // least 1, as 0 would put the last slice before the first.
    const SSlices to{destination.resource, destination.level, destination.slice,
        destination.slice + sliceCount - 1};
    const SSlices from{source.resource, source.level, source.slice, source.slice + sliceCount - 1};
    if (!to.Exist() || !from.Exist() || source.resource.type == EResourceType::Surface3D)
        return kInvalidRequest;
    // Taken from the destination and used for the source too, so the two levels are expected to
    // match in size. Nothing is stretched on the paths that load texels.
    const SClearRectangle area = GetWhole(destination);
    if (samplesCubes && source.resource.type == EResourceType::Cube) {
        if (sliceCount != 1 && sliceCount != std::size(kCubeFaceCorners))
            return kInvalidRequest;
        // The source view spans the whole cube even for one face, because the sampler finds the
        // face by direction. The vertices carry the directions that belong to source.slice.
        return DrawCopy(SampleCube, {state_, to, destination.format},
            {state_, SSlices::AllOf(source.resource, source.level), source.format,
                EResourceType::Cube},
            BuildCubeFaceVertices(area, source.slice));
    }
    if (!source.resource.HasRows()) {
        // Both views are forced to lines, as CopyLine declares its source as an array of 1D
        // textures. The places have no height, since y is where the layered shader puts the slice.
        constexpr EResourceType kLine = EResourceType::Surface1D;
        return DrawCopy(CopyLine, {state_, to, destination.format, kLine},
            {state_, from, source.format, kLine}, BuildCopyVertices(area, {0, area.right, 0, 0}));
    }
    const uint32_t samples = GetSamplesOf(source.resource);
    // From 4 samples to 4 each sample is copied, from 4 to 1 the first one is taken. There is no
    // averaging, as this copy leaves values as they are.
    const EClearPixelShader shader = samples == 1 ? CopyPlane
                                     : samples == GetSamplesOf(destination.resource)
                                         ? CopyEachSample
                                         : EClearPixelShader::CopyFirstSample;
    return DrawCopy(shader, {state_, to, destination.format}, {state_, from, source.format},
        BuildCopyVertices(area, area));
}

} // namespace Dovr3D
