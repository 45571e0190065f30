/*
 * Turns a client's request into a rendered or copied frame and answers how noisy earlier frames
 * were. Open settles the path: context_ where the adapter wants it, else passes_, and Render and
 * both queries branch on which one exists. Blt parses the filters that follow the request, refuses
 * what the device can't do and goes to FastCopy or Render. FastCopy in turn calls Render with
 * intermediate_ as the target when the frame must change before the copy. Open has to succeed
 * before a blt or a query, and Blt leaves isDenoiseAutomatic_ behind for QueryNoiseLevel.
 */
#include "media/vp/sub_device/pre_processor.h"

#include <algorithm>
#include <cstring>

#include "d3d9/resources/resource.h"
#include "d3d9/resources/resource_entries.h"
#include "media/hw/common/rectangles.h"
#include "media/vp/filter_ranges.h"
#include "media/vp/sub_device/noise_query.h"
#include "media/vp/sub_device/request_layers.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

using EDeinterlace = VpStreamFilters::EDeinterlace;

// The request's size says which version the client speaks, whatever the version bits in it say.
VpStreamFilters ReadFilters(std::span<const uint8_t> request) {
    // The fields before `extension` take 48 bytes, the whole record 64. So 47 bytes after the
    // request give version 0 and copy nothing, 48 to 63 give version 1, and 64 or more give
    // version 2. `request` must hold at least a VpExtensionRequest, or the subspan is out of
    // range.
    constexpr size_t kSizes[] = {0, offsetof(VpStreamFilters, extension), sizeof(VpStreamFilters)};
    const std::span rest = request.subspan(sizeof(VpExtensionRequest));
    const uint32_t version = std::ranges::upper_bound(kSizes, rest.size()) - kSizes - 1;
    VpStreamFilters filters{};
    std::memcpy(&filters, rest.data(), kSizes[version]);
    // Later code asks GetVersion and not the size: ReadStatusId looks at `extension` from version
    // 2 on, and just then has it been copied.
    filters.control = (filters.control & ~filters.kVersionMask) | version << filters.kVersionShift;
    return filters;
}

bool HasTwoFields(const VpSample& sample) {
    const ESampleFormat format = GetSampleFormat(sample.format);
    return format == ESampleFormat::EvenFieldFirst || format == ESampleFormat::OddFieldFirst;
}

bool CanServe(const CMediaDevice& device, const VpStreamFilters& filters, const VpSample& video) {
    const ESampleFormat format = GetSampleFormat(video.format);
    const bool isOneField =
        format == ESampleFormat::SingleEvenField || format == ESampleFormat::SingleOddField;
    return !(isOneField && filters.GetDeinterlace() == EDeinterlace::Advanced) &&
           !(filters.DetectsFilm() && !device.IsSet(EAdapterFlag::FilmModeDetection));
}

// Reads the id of a request that has an extension. False for an extension of another kind or size.
bool ReadStatusId(const VpStreamFilters& filters, std::optional<uint32_t>& id) {
    constexpr uint32_t kStatusKind = 2, kStatusSize = 8;
    // A record below version 2 has no extension, which counts as success with `id` left empty.
    if (filters.GetVersion() < filters.kStatusVersion)
        return true;
    if (filters.extensionKind != kStatusKind || filters.extensionSize != kStatusSize ||
        !filters.extension)
        return false;
    // Takes the first four of the extension's eight bytes.
    std::memcpy(&id.emplace(), filters.extension, sizeof *id);
    return true;
}

void VpVebox_SetLayerFilters(
    const CMediaDevice& device, VpLayer& layer, const VpStreamFilters& filters) {
    using enum EAdapterFlag;
    layer.procAmp = KeepIfActive(ToProcAmp(filters.procAmp));
    // A manual level of 0 leaves the layer without noise reduction; automatic mode turns it on
    // whatever the level is.
    if (device.IsSet(SamplerDenoise) && (filters.IsDenoiseAutomatic() || filters.noiseLevel)) {
        layer.denoise = {.isAutomatic = filters.IsDenoiseAutomatic(),
            .strength = float(filters.noiseLevel),
            .isLargeFrame = IsLargeDecodedFrame(layer)};
    }
    // A level above kHighestDetailLevel is ignored, not clamped.
    if (filters.detailLevel > 0 && filters.detailLevel <= kHighestDetailLevel &&
        !filters.IsFast() && !IsRgb(layer.format) &&
        (device.IsSet(SmallFrameDetail) || device.IsSet(ScalerSharpness)))
        layer.sharpness = filters.detailLevel;
    layer.isSingleField = filters.WantsStatistics();
    layer.isScaledByFields = filters.IsFast();
}

bool VpVebox_ConvertSample(
    const SClientBlt& blt, const VpSample& sample, DXVADDI_VIDEOSAMPLE& out) {
    const MediaOsSurface surface = blt.surfaces.Find(sample.surface);
    out = {sample.start, sample.end, sample.format, 0, surface.resource, surface.subresource,
        sample.sourceRect, sample.destinationRect, {}, {}};
    if (sample.kind == EStreamKind::SubStream)
        out.SampleFormat =
            MakeSampleFormat(ESampleFormat::SubStream, GetTransferMatrix(sample.format));
    std::memcpy(out.Pal, sample.palette, sizeof out.Pal);
    return surface.IsLive();
}

HRESULT Copy(const MediaOsSurface& source, const MediaOsSurface& target, const RECT& rect) {
    // One rectangle serves both sides, so the copy neither scales nor moves the picture. FastCopy
    // therefore renders first when the rectangles differ.
    const D3DDDIARG_BLT copy = {source.resource, source.subresource, rect, target.resource,
        target.subresource, rect, 0, {}};
    return D3d::Blt(&source.device->GetDevice(), &copy);
}

EFieldOrder GetFieldOrder(EFrameKind kind) {
    if (kind == EFrameKind::Progressive)
        return EFieldOrder::Progressive;
    // Kinds from OddFirstEvenField on are taken as bottom field first, so the place of a new
    // enumerator in EFrameKind matters.
    return kind >= EFrameKind::OddFirstEvenField || kind == EFrameKind::SingleOddField
               ? EFieldOrder::BottomFirst
               : EFieldOrder::TopFirst;
}

} // namespace

HRESULT CPreProcessor::Open(const DXVADDI_VIDEODESC&) {
    // Without a wanted context, passes_ is made and context_ stays uncreated, which is what Render
    // later tests. passes_ shares state_, through which RenderInPasses hands it the target.
    if (!CContextRenderer::IsWanted(state_.device.GetAdapterInfo()))
        return VpProcessDevice::Create(state_, passes_);
    return context_.Create() ? S_OK : E_FAIL;
}

HRESULT CPreProcessor::Blt(SClientBlt& blt, std::span<uint8_t> bytes) {
    // After the end of the video its last frame stands still.
    if (!blt.video && blt.previous) {
        // Moving the pointer out of `previous` also keeps the frame from serving as its own
        // reference. The target time goes to the frame's start, so that it lies within the frame.
        blt.video = std::exchange(blt.previous, nullptr);
        blt.request.targetTime = blt.video->start;
    }
    const MediaOsSurface target = blt.surfaces.Find(blt.request.target);
    const VpStreamFilters filters = ReadFilters(bytes);
    if (!blt.video || !target.resource || !CanServe(state_.device, filters, *blt.video))
        return E_FAIL;

    const SRequest request = {blt, filters};
    isDenoiseAutomatic_ = filters.IsDenoiseAutomatic();
    // Copying comes before the PreProcessing test because it depends on a flag of its own, which
    // FastCopy checks.
    if (blt.request.flags & VpExtensionRequest::kFastCopy)
        return FastCopy(request, target);
    if (!state_.device.IsSet(EAdapterFlag::PreProcessing))
        return E_FAIL;
    return Render(request, target);
}

// The target may have a format that no kernel can write, so the frame is copied.
HRESULT CPreProcessor::FastCopy(const SRequest& request, const MediaOsSurface& target) {
    MediaOsSurface source = request.blt.surfaces.Find(request.blt.video->surface);
    const RECT& rect = request.blt.request.targetRect;
    if (!state_.device.IsSet(EAdapterFlag::FastCopy) || source.format != EMediaFormat::NV12)
        return E_FAIL;
    // A plain copy would carry both fields over, so deinterlacing such a frame takes a rendering
    // first.
    const bool wantsField =
        HasTwoFields(*request.blt.video) && request.filters.GetDeinterlace() != EDeinterlace::None;
    if (wantsField || request.blt.video->sourceRect != rect) {
        const auto extent = [](uint32_t size, LONG end) {
            // The intermediate surface must hold the rectangle at the target's own coordinates.
            // With a source 1920 wide, a right edge of 1280 gives a width of 1920, and an edge of
            // 2560 gives 2560 if kLargestVideoSize allows it. The clamp turns a negative edge into
            // 0 before the cast to unsigned would make it huge.
            return std::max(size, uint32_t(std::clamp<LONG>(end, 0, kLargestVideoSize)));
        };
        if (intermediate_.Reallocate(state_.device, EMediaFormat::NV12,
                extent(source.width, rect.right), extent(source.height, rect.bottom),
                kVideoTargetFlags) < 0)
            return E_OUTOFMEMORY;
        if (const HRESULT result = Render(request, intermediate_); result < 0)
            return result;
        source = intermediate_;
    }
    const HRESULT result = Copy(source, target, rect);
    if (result >= 0)
        state_.report.ReportFastCopy();
    return result;
}

HRESULT CPreProcessor::Render(const SRequest& request, const MediaOsSurface& target) {
    if (!target.IsLive())
        return E_FAIL;
    return context_ ? RenderThroughContext(request, target) : RenderInPasses(request, target);
}

HRESULT CPreProcessor::RenderThroughContext(const SRequest& request, const MediaOsSurface& target) {
    const VpStreamFilters& filters = request.filters;
    CRequestLayers layers;
    if (!ReadStatusId(filters, layers.Get().statusId))
        return E_INVALIDARG;
    if (layers.VpBuildRenderParams(request.blt) < 0 || !layers.GetVideo())
        return E_FAIL;
    // Replaces the target that VpBuildRenderParams took from the request, because FastCopy renders
    // into intermediate_ instead.
    layers.Get().target = VpFillTargetLayer(target, request.blt.request.targetRect);

    // A frame drawn for a copy goes without adaptive scaling and adaptive deinterlacing; film
    // detection stays possible.
    const bool isForCopy = target.resource == intermediate_.resource;
    VpLayer& video = *layers.GetVideo();
    state_.report.VpUpdateModeReport(state_.device, video.width, video.height);
    if (state_.report.allowsAdvancedScaling && !filters.IsFast() && !isForCopy)
        video.scalingMode = EScalingMode::Adaptive;
    const bool isAdvanced = filters.GetDeinterlace() == EDeinterlace::Advanced;
    // With deinterlacing off, both fields are shown together. A fast request is left as it is,
    // since VpVebox_SetLayerFilters marks its layer as scaled by fields.
    if (filters.GetDeinterlace() == EDeinterlace::None && !filters.IsFast())
        ShowBothFields(video);
    // No kernel here scales both fields of a frame, each by itself.
    if (filters.ScalesByFields() && IsFieldOfFrame(video.frameKind))
        return E_FAIL;
    SetDeinterlaceOptions(video, {.isAdaptive = isAdvanced && !isForCopy,
                                     .detectsFilm = isAdvanced && filters.DetectsFilm()});
    VpVebox_SetLayerFilters(state_.device, video, filters);

    // Comes after the checks, so that a refused request doesn't make the GPU wait.
    if (!Synchronize(request.blt))
        return E_OUTOFMEMORY;
    const HRESULT result = context_.Render(layers.Get());
    if (result >= 0)
        state_.report.VpReportModes(context_.GetUsedModes());
    return result;
}

HRESULT CPreProcessor::RenderInPasses(const SRequest& request, const MediaOsSurface& target) {
    const SClientBlt& blt = request.blt;
    const VpStreamFilters& filters = request.filters;
    DXVADDI_VIDEOSAMPLE samples[2 + VpProcessDevice::kMostSubStreams];
    uint32_t count = 0;
    const auto add = [&](const VpSample& sample) {
        return VpVebox_ConvertSample(blt, sample, samples[count++]);
    };
    // Without a previous frame, wanted statistics are dropped, not refused, and advanced
    // deinterlacing goes ahead with the video alone.
    const bool needsStatistics = blt.previous && filters.WantsStatistics();
    const bool needsPrevious =
        needsStatistics || (blt.previous && filters.GetDeinterlace() == EDeinterlace::Advanced);
    if ((needsPrevious && !add(*blt.previous)) || !add(*blt.video))
        return E_FAIL;
    for (const VpSample& sample : blt.samples) {
        // `add` writes to the array without a check of its own, so the bound is tested first.
        if (sample.kind == EStreamKind::SubStream && count == std::size(samples))
            return E_INVALIDARG;
        if (sample.kind == EStreamKind::SubStream && !add(sample))
            return E_FAIL;
    }
    // The target travels in state_, which passes_ was created with; the arguments carry just its
    // rectangle.
    state_.target = target;
    D3DDDIARG_VIDEOPROCESSBLT arguments{};
    arguments.TargetFrame = blt.request.targetTime;
    arguments.TargetRect = blt.request.targetRect;
    arguments.BackgroundColor = blt.request.background;
    arguments.pSrcSurfaces = samples;
    arguments.NumSrcSurfaces = count;
    return passes_->Blt(arguments, &filters, needsStatistics);
}

HRESULT CPreProcessor::QueryNoiseLevel(VpNoiseQuery& query) {
    constexpr uint16_t kStrongest = 255;
    // Replaces one bit and hands the client's other flags back unchanged. The mode is that of the
    // latest blt to pass the first checks, not of the frame asked for.
    query.flags = (query.flags & ~query.kAutomatic) | (isDenoiseAutomatic_ ? query.kAutomatic : 0);
    query.chromaStrength = 0;
    // The first frame differs from all before it, so it counts as noisy.
    query.lumaStrength = query.frame == 0 ? kStrongest : query.kUnknown;
    if (query.frame == 0)
        return S_OK;

    if (context_) {
        SFrameStatistics statistics;
        const HRESULT result = context_.GetContext().GetFrameStatistics(query.frame, statistics);
        if (result >= 0 && statistics.hasValues) {
            AnswerNoiseQuery({statistics.values, 1, GetFieldOrder(statistics.frameKind),
                                 IsLaterField(statistics.frameKind)},
                query);
        }
        return result;
    }
    // The lookup may give a record of another frame, so the field's index is compared first, then
    // that of the statistics it names. On a mismatch, or with no samples, the answer stays
    // kUnknown and the call still succeeds.
    const SFieldRecord field = passes_->GetFieldRecord(query.frame);
    const auto stored =
        field.index == query.frame ? passes_->ReadStatistics(field.frame) : std::nullopt;
    if (stored && stored->index == field.frame && stored->sampleCount > 0)
        AnswerNoiseQuery(
            {stored->registers, stored->sampleCount, field.order, field.isSecondField}, query);
    return S_OK;
}

HRESULT CPreProcessor::QueryRenderStatus(std::span<SRenderStatus> entries) {
    // A request's status id is read in RenderThroughContext, so without a context there is no
    // status to tell.
    if (!context_)
        return E_FAIL;
    context_.GetContext().QueryRenderStatus(entries);
    return S_OK;
}

} // namespace Media
