#include "media/vp/composition/renderer.h"

#include "media/hw/common/large_frame.h"
#include "media/hw/common/rectangles.h"
#include "media/hw/common/saturate.h"
#include "media/hw/interface/kernel_files.h"
#include "media/vp/composition/feature_selection.h"
#include "platform/results.h"
#include "services/adapter_flag.h"

namespace Media {

namespace {

uint32_t GetColourWord(EColourSpace space) {
    if (!IsYuvSpace(space))
        return 0;
    return MakeColourWord(MediaHw_ColorSpaceFamily(space) == EColourSpace::Bt709
                              ? ETransferMatrix::Bt709
                              : ETransferMatrix::Bt601,
        IsExtendedSpace(space));
}

SDndiSettings GetDndiSettings(const MediaSettings& settings, bool isHighDefinition) {
    // A stream's own noise filter has no strength, so the noise is measured.
    return {.isAutomatic = settings.NoiseReductionAutoDetectEnabledAlways ||
                           (isHighDefinition && !settings.NoiseReductionEnabledAlways),
        .strength = settings.NoiseReductionFactor,
        .saturations = {uint8_t(settings.SatFactorMagenta), uint8_t(settings.SatFactorRed),
            uint8_t(settings.SatFactorYellow), uint8_t(settings.SatFactorGreen),
            uint8_t(settings.SatFactorCyan), uint8_t(settings.SatFactorBlue)},
        .skinToneLevel = settings.SkinTone};
}

} // namespace

HRESULT CCompositionRenderer::Create(VpProcessorState& state, SBufferPlacement placement,
    std::unique_ptr<CCompositionRenderer>& created) {
    const VpRenderTable* table = VpFindRenderTable(state.device);
    if (!table)
        return E_FAIL;
    created.reset(new CCompositionRenderer(state, *table, placement));
    if (created && created->Initialize() < 0)
        created.reset();
    return created ? S_OK : E_OUTOFMEMORY;
}

HRESULT CCompositionRenderer::Initialize() {
    CMediaDevice& device = state_.device;
    library_ = MediaKernelLibrary::Load(LoadKernelFile(table_.generation, table_.kernelFile),
        device.GetGeneration(), table_.libraryMode);
    if (!library_)
        return E_FAIL;
    library_->SetProcAmpTable({&procAmp_, 1});
    const MediaStateHeapParams heap = {.isPersistent = true,
        .mediaStateCount = 10,
        .descriptorCount = 4,
        .urbEntrySize = table_.urbEntrySize,
        .urbEntryCount = table_.urbEntryCount,
        .threadCount = table_.threadCount,
        .constantBytes = 256,
        .tagAreaBytes = 2048,
        .kernelCount = 20,
        .kernelBytes = 800000,
        .kernelBlockBytes = 40000};
    if (const HRESULT result = pipeline_.Create(device, heap, {4, 32, 40}); result < 0)
        return result;

    // From generation 5.75 on the renderer works without the denoiser and deinterlacer, too.
    const HRESULT result = MediaHw_CreateDndiRenderer(device, *this, analysis_, dndi_);
    if (table_.generation == Dovr3D::kGeneration5)
        return result;
    if (table_.generation != Dovr3D::kGeneration5_75 ||
        !device.IsSet(EAdapterFlag::StandaloneKernels))
        return S_OK;
    standalone_.reset(new CStandaloneRenderer);
    return standalone_ ? standalone_->Create(device) : E_OUTOFMEMORY;
}

void CCompositionRenderer::SetProcAmp(const MediaProcAmpParams& values) {
    const MediaProcAmpParams wanted = {ClampFloat(values.brightness, -100, 100),
        ClampFloat(values.contrast, 0, 10), values.hue, ClampFloat(values.saturation, 0, 10),
        procAmp_.version};
    if (wanted == procAmp_)
        return;
    procAmp_ = wanted;
    procAmp_.version = procAmp_.version % INT32_MAX + 1;
}

void CCompositionRenderer::ResetFrameHistory() {
    if (table_.generation == Dovr3D::kGeneration5)
        dndi_->ResetHistory();
}

SClientAvsState* CCompositionRenderer::GetAvsState() {
    const bool hasScaler = table_.generation != Dovr3D::kGeneration5 &&
                           state_.device.IsSet(EAdapterFlag::AdaptiveScaler);
    return hasScaler ? &clientAvs_ : nullptr;
}

HRESULT CCompositionRenderer::Render(VpBltParams& blt) {
    VpSurface& target = blt.target;
    target.destinationRect = Intersect(target.destinationRect, GetWhole(target));
    if (IsEmpty(target.destinationRect))
        return S_OK;
    if (VpSurface* video = blt.Find(kVideoRole)) {
        pipeline_.isLargeFrame = state_.device.IsSet(EAdapterFlag::LargeVideoHandling) &&
                                 IsLargeFrame(video->width, video->height);
        FilterVideo(*video, blt);
        VpDecideAvsScaling(state_, *video, blt.used.usesAdvancedScaling);
    }
    TagWorkload(blt);
    return Compose(blt);
}

// Video that the denoiser and deinterlacer refuses is composed as it came.
void CCompositionRenderer::FilterVideo(VpSurface& video, VpBltParams& blt) {
    EDeinterlaceMode& mode = blt.used.deinterlaceMode;
    VpSurface output;
    if (dndi_) {
        dndi_->SetLargeFrame(pipeline_.isLargeFrame);
        const VpSampleSet samples = {.current = &video,
            .reference = blt.previous ? &*blt.previous : nullptr,
            .settings = GetDndiSettings(state_.settings.Get(), blt.isHighDefinition),
            .isStreamArray = blt.isHighDefinition,
            .keepsMediaObjects = true};
        if (dndi_->Render(samples, output) >= 0)
            video = output;
        else
            mode = std::min(mode, EDeinterlaceMode::Bob);
    } else if (mode == EDeinterlaceMode::None) {
        video.flags &= ~VpSurface::kFieldLayout;
    }
    if (standalone_ && !blt.isHighDefinition && standalone_->Execute(video, 0, output) >= 0)
        video = output;
}

void CCompositionRenderer::TagWorkload(const VpBltParams& blt) const {
    constexpr uint32_t kHasPrevious = 1 << kRoleCount;
    constexpr uint32_t kHighDefinitionBits = 0x3F;
    uint32_t roles = (blt.previous ? kHasPrevious : 0) | blt.namesBackground << kBackgroundRole;
    for (const std::optional<VpSurface>& layer : blt.layers)
        roles |= layer && layer->layerNumber != kBackgroundRole ? 1 << layer->layerNumber : 0;
    V6HDL::MediaWorkloadTag& tag = state_.device.workloadTag;
    tag.Set(V6HDL::EWorkload::HighDefinitionProcessing,
        blt.isHighDefinition ? roles & kHighDefinitionBits : roles);
    tag.submissionCount = 0;
}

HRESULT CCompositionRenderer::Compose(VpBltParams& blt) {
    if (!pipeline_.BeginPass())
        return E_FAIL;
    CLayerSetup setup(table_, pipeline_, blt, placement_);
    for (std::optional<VpSurface>& layer : blt.layers) {
        if (layer && !setup.SetupLayer(*layer))
            return E_FAIL;
    }
    MediaKernelEntry* kernel =
        setup.SetupRenderTarget() ? library_->GetKernel(setup.BuildFilterList()) : nullptr;
    if (!kernel)
        return E_FAIL;
    blt.target.colourWord = GetColourWord(kernel->prepared.GetLayers().back().colourSpace);

    std::optional<AvsState> scaler;
    if (const VpSurface* layer = setup.GetScaledLayer())
        scaler = GetScalerTable(*layer);
    return setup.SetupKernelState(*kernel, scaler ? &*scaler : nullptr) ? Execute(setup.GetGrid())
                                                                        : E_FAIL;
}

AvsState CCompositionRenderer::GetScalerTable(const VpSurface& layer) {
    for (const bool isVertical : {false, true}) {
        const SScalerTaps& given = isVertical ? clientAvs_.vertical : clientAvs_.horizontal;
        if (clientAvs_.hasLuma)
            scalerTables_.EditTaps(isVertical).luma = given.luma;
        if (clientAvs_.hasChroma)
            scalerTables_.EditTaps(isVertical).chroma = given.chroma;
    }
    AvsState table;
    scalerTables_.UpdateScalerState(table, layer.format,
        float(GetWidth(layer.destinationRect)) / GetWidth(layer.sourceRect),
        float(GetHeight(layer.destinationRect)) / GetHeight(layer.sourceRect),
        {clientAvs_.hasLuma, clientAvs_.hasChroma, clientAvs_.isAdaptive, clientAvs_.sharpness});
    return table;
}

HRESULT CCompositionRenderer::Execute(const SCompositionGrid& grid) {
    const uint64_t bytes = grid.GetSize(pipeline_) + sizeof(V6HDL::EndBatch) + sizeof(V6HDL::Idle);
    batches_.BeginFrame();
    CBatchBuffer* batch =
        batches_.Get(state_.device, pipeline_.heap, grid, bytes, [&](CBatchBuffer& empty) {
            grid.Write(empty, pipeline_);
            if (state_.device.IsSet(EAdapterFlag::IdleAfterMediaBatch))
                empty.Write(V6HDL::EndBatch(), V6HDL::Idle());
        });
    return batch && pipeline_.SubmitBatch(*batch) >= 0 ? S_OK : E_FAIL;
}

} // namespace Media
