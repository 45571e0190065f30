// The render states of fog. The hardware's fog parameters depend on several of them and wait for
// the draw.
#include <algorithm>

#include "d3d9/state/render/render_state.h"
#include "d3d9/state/render/render_state_conversions.h"
#include "dovr3d/runtime/state/processor/public_state_processor.h"

namespace D3d {
namespace {

// Fog must start so far from its end that both parameters fit the hardware's numbers.
constexpr double kLargestStartToEnd = 0.9921874403949005;
constexpr double kSteepestByZ = 127.9990234375;
constexpr double kSteepestByW = 1e10;
constexpr Dovr3D::SRange<double> kDistances = {-3.4e38, 3.4e38};

} // namespace

bool CRenderState::ProcessFogState(uint32_t state, uint32_t value) {
    switch (state) {
    case D3DRS_FOGCOLOR:
        processor_.SetFogColor(ConvertColor(value));
        return true;
    case D3DRS_FOGTABLEMODE:
    case D3DRS_FOGSTART:
    case D3DRS_FOGEND:
    case D3DRS_FOGDENSITY:
        isFogChanged_ = true;
        return true;
    default:
        return false;
    }
}

void CRenderState::Process_UpdateWInfo(float wNear, float wFar) {
    const bool isByW = wNear != 1.0f || wFar != 1.0f;
    isFogChanged_ |= std::exchange(isFogByW_, isByW) != isByW;
}

void CRenderState::ProcessFogTables() {
    const uint32_t mode = values_[D3DRS_FOGTABLEMODE];
    processor_.SetFogTableMode(ConvertFogMode(mode));
    if (mode == D3DFOG_NONE)
        return;
    processor_.SetFogVertexMode(isFogByW_ ? Dovr3D::EFogSource::W : Dovr3D::EFogSource::Depth);
    if (mode != D3DFOG_LINEAR) {
        processor_.SetFogDensity(GetFloat(D3DRS_FOGDENSITY));
        return;
    }
    const double end = kDistances.Clamp(GetFloat(D3DRS_FOGEND));
    const double least = 1 / (isFogByW_ ? kSteepestByW : kSteepestByZ);
    const double asked = kDistances.Clamp(GetFloat(D3DRS_FOGSTART));
    // Fog that starts behind its end hides what is near.
    const double start =
        kDistances.Clamp(asked > end ? std::max(asked, end + least)
                                     : std::min({asked, end * kLargestStartToEnd, end - least}));
    processor_.SetFogRange(float(end / (end - start)), float(1 / (end - start)));
}

} // namespace D3d
