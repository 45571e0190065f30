// Renders the blts of DXVA-HD and of the video-processing sub-device where the processor gets no
// MediaHwContext: adapter or user may be against that. The video goes through the denoiser and
// deinterlacer, then one linked kernel draws all layers.
//
// It owns the kernel library, the state heap and the last three batches of media objects. States
// are written anew for each blt, a batch only when no kept one has the same blocks.
#pragma once

#include <memory>

#include "media/hw/common/batch_cache.h"
#include "media/hw/common/scaler_tables.h"
#include "media/hw/kernels/kernel_library.h"
#include "media/hw/renderer/dndi_renderer.h"
#include "media/hw/renderer/standalone_renderer.h"
#include "media/vp/composition/layer_setup.h"
#include "media/vp/fmd/dndi_analysis.h"
#include "media/vp/plugins/standalone_requests.h"
#include "media/vp/processor_state.h"

namespace Media {

class CCompositionRenderer final : public CMediaObject, private IKernelSource {
public:
    // E_FAIL on an unknown generation; E_OUTOFMEMORY also without a sound kernel file.
    static HRESULT Create(VpProcessorState& state, SBufferPlacement placement,
        std::unique_ptr<CCompositionRenderer>& created);

    // These values hold from the next blt on, for the layers that ask for ProcAmp.
    void SetProcAmp(const MediaProcAmpParams& values);
    void ResetFrameHistory();
    // The layers are changed into what is drawn. After any failure the composition is not
    // submitted.
    HRESULT Render(VpBltParams& blt);

    // Null where the adapter runs no standalone kernels.
    CStandaloneRenderer* GetStandaloneRenderer() const { return standalone_.get(); }
    SClientAvsState* GetAvsState();

private:
    CCompositionRenderer(
        VpProcessorState& state, const VpRenderTable& table, SBufferPlacement placement)
        : state_(state), table_(table), placement_(placement) {}

    std::span<const uint8_t> GetKernelCode(uint32_t number) const override {
        return library_->GetComponents().GetCode(number);
    }
    uint32_t GetLargestKernelSize() const override {
        return library_->GetComponents().GetLargestSize();
    }
    HRESULT Initialize();
    void FilterVideo(VpSurface& video, VpBltParams& blt);
    void TagWorkload(const VpBltParams& blt) const;
    HRESULT Compose(VpBltParams& blt);
    AvsState GetScalerTable(const VpSurface& layer);
    HRESULT Execute(const SCompositionGrid& grid);

    VpProcessorState& state_;
    const VpRenderTable& table_;
    const SBufferPlacement placement_;
    MediaProcAmpParams procAmp_;
    std::unique_ptr<MediaKernelLibrary> library_;
    MediaPipelineRecord pipeline_;
    CBatchCache<SCompositionGrid, 3> batches_;
    CScalerTables scalerTables_;
    SClientAvsState clientAvs_;
    CDndiAnalysis analysis_;
    std::unique_ptr<IDndiRenderer> dndi_;
    std::unique_ptr<CStandaloneRenderer> standalone_;
};

} // namespace Media
