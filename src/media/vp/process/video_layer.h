// Draws the video of each blt: chooses its filters, makes the surfaces that they need, and keeps
// what the denoiser, the deinterlacers and the film-mode detector carry from frame to frame.
#pragma once

#include <array>
#include <cstdint>

#include "media/vp/fmd/film_mode_control.h"
#include "media/vp/passes/pass_chain.h"
#include "media/vp/process/blt_layout.h"

namespace Media {

class CVideoLayer {
public:
    CVideoLayer(VpPassContext& context, CPassChain& passes)
        : context_(context), passes_(passes), filmMode_(context.engine) {}

    // Describes the layer, without drawing anything. E_INVALIDARG for a constriction that the
    // source doesn't allow.
    HRESULT VpPrepareVideoLayer(VpProcessBlt& layer, const SBltLayout& layout,
        const D3DDDIARG_VIDEOPROCESSBLT& blt, const VpStreamFilters* filters);
    HRESULT Render(VpProcessBlt& layer, const SBltLayout& layout, bool isRecorded);

    const SFieldRecord& GetFieldRecord(uint32_t index) const {
        return fields_[index % fields_.size()];
    }

private:
    // How the user wants the video denoised.
    struct SNoiseOptions {
        bool operator==(const SNoiseOptions&) const = default;

        bool isWanted = false;
        BOOL isAutomatic = false;
        float strength = 0;
    };

    void ChooseFilters(VpProcessBlt& layer, const D3DDDIARG_VIDEOPROCESSBLT& blt);
    void ChooseFilters(VpProcessBlt& layer, const VpStreamFilters& filters);
    bool CanDndiSamplerRead(const MediaOsSurface& frame) const;
    void RecordField(const VpProcessBlt& layer, int64_t start);

    bool RunsSampler(const VpProcessBlt& layer) const;
    void PrepareDeinterlacer(VpProcessBlt& layer);
    bool PrepareSurfaces(VpProcessBlt& layer);
    HRESULT Denoise(VpPassSurface& frame, uint32_t output);
    HRESULT VpRunDenoisePrepass(VpProcessBlt& layer, const SBltLayout& layout, uint32_t output);
    void DetectFilm(VpProcessBlt& layer, ESuccession succession);
    void TakeNoiseOptions(const VpProcessBlt& layer);
    HRESULT ShowSecondField(VpProcessBlt& layer);

    VpPassContext& context_;
    CPassChain& passes_;
    VpFilmMode filmMode_;

    CLastFrame last_;
    bool wasDeinterlaced_ = false; // whether the last frame was, in the advanced mode
    // The later field of the last frame, where that frame has just been run for its first field.
    // All deinterlacers but the motion-adaptive one have then made the later field's picture, too.
    std::optional<SFieldChoice> madeAhead_;
    SNoiseOptions noise_;
    uint32_t denoisedOutput_ = 0; // which of the two outputs has the last frame

    std::array<SFieldRecord, 64> fields_;
    uint32_t fieldCount_ = 0;
    std::optional<int64_t> lastStart_;
};

} // namespace Media
