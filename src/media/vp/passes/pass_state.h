// The constants, samplers and enhancement state of a render pass. They depend on nothing but what
// is handed in here, so equal passes get equal bytes.
#pragma once

#include "media/hw/common/denoise_state.h"
#include "media/hw/common/scaler_tables.h"
#include "media/hw/common/tone_curve.h"
#include "media/vp/passes/pass_params.h"
#include "media/vp/passes/sampling.h"
#include "media/vp/process/pass_context.h"

namespace Media {

struct SPassStateInputs {
    const VpPassContext& context;
    const VpPassParams& pass;
    const SSampling& sampling;
    // The denoiser's parameters for the noise that was measured or the strength that was chosen.
    const SDenoiseParameters& noise;
    const SToneCurve& curve;
};

void VpWritePassConstants(VpPassState& state, const SPassStateInputs& inputs);
void VpWritePassEnhancement(VpPassState& state, const SPassStateInputs& inputs);
void VpWritePassSamplers(VpPassState& state, const SPassStateInputs& inputs, CScalerTables& taps);

} // namespace Media
