// Draws one render pass: works out its state, its surfaces and its media objects, and has the
// engine run them. It keeps what passes learn from frame to frame: the noise and the tone curve.
#pragma once

#include <array>
#include <cstdint>

#include "media/hw/common/denoise_state.h"
#include "media/hw/common/scaler_tables.h"
#include "media/hw/common/tone_curve.h"
#include "media/vp/passes/pass_params.h"
#include "media/vp/process/pass_context.h"

namespace Media {

class CRenderPass {
public:
    explicit CRenderPass(VpPassContext& context) : context_(context) {}

    // Answers S_OK also where there is nothing to draw, and E_FAIL for surfaces that don't fit the
    // request.
    HRESULT VpRenderPass(VpPassParams pass);

private:
    SDenoiseParameters GetNoise(const VpPassParams& pass);
    void MeasureNoise(const VpPassParams& pass);
    void UpdateToneCurve();
    HRESULT ReadBack(const VpPassParams& pass, uint32_t sampleCount);

    VpPassContext& context_;
    CScalerTables taps_;
    uint32_t averageNoise_ = 0;
    SAceCurve curve_;
};

} // namespace Media
