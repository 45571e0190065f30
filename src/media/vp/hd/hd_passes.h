// Deals the streams of a DXVA-HD blt out to as many compositions as they need. A pass has one place
// for each role; each pass after the first begins with what the target holds by then.
#pragma once

#include <cstdint>
#include <optional>

#include "media/vp/composition/blt_params.h"
#include "media/vp/hd/hd_blt.h"

namespace Media {

class CHdPasses {
public:
    CHdPasses(const CHdBlt& blt, const MediaSettings& settings) : blt_(blt), settings_(settings) {}

    // There is one pass even without streams.
    bool IsDone() const { return hasBegun_ && next_ == blt_.GetStreams().size(); }
    // Builds the next pass in place of the one before, which `pass` still holds as its renderer has
    // left it. Answers the stream that is the pass's video, or null.
    const SHdStream* BuildNext(VpBltParams& pass);

private:
    bool FitsConstants(const SHdStream& stream, const RECT& area) const;
    std::optional<ELayerRole> ChooseRole(const SHdStream& stream, VpBltParams& pass) const;
    VpSurface VpSetupTargetLayer() const;
    VpSurface VpSetupStreamLayer(const SHdStream& stream, ELayerRole role) const;
    void SetVideoFilters(const SHdStream& stream, VpSurface& layer, VpBltParams& pass) const;

    const CHdBlt& blt_;
    const MediaSettings& settings_;
    uint32_t passStart_ = 0;
    uint32_t next_ = 0;
    bool hasBegun_ = false;
};

} // namespace Media
