// A DXVA-HD blt as a request to the hardware context.
#pragma once

#include <array>

#include "media/vp/hd/hd_blt.h"
#include "media/vp/processor_state.h"

namespace Media {

// This object owns the chain of references; the palettes stay in the streams' states.
class CHdRenderParams {
public:
    // `compressesGamut` is false for a display that knows its own gamut.
    CHdRenderParams(const VpProcessorState& state, const CHdBlt& blt, bool compressesGamut);
    CHdRenderParams(const CHdRenderParams&) = delete;

    VpRenderParams& Get() { return params_; }

private:
    void SetFilters(const SHdStream& stream, VpLayer& layer) const;
    void SetReferences(const SHdStream& stream, VpLayer& layer);

    const VpProcessorState& state_;
    VpRenderParams params_;
    std::array<VpLayer, 3> references_;
};

} // namespace Media
