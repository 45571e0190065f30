// One blt of a DXVA-HD processor: its arguments joined with the state that holds for them, in the
// terms that both of its renderers need.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "media/hw/layer.h"
#include "media/os/media_settings.h"
#include "media/vp/hd/hd_state.h"
#include "media/vp/picture_choice.h"

namespace Media {

constexpr ETransferMatrix GetTransferMatrix(DXVAHD_COLOR_SPACE space) {
    return space.Value & space.Matrix709 ? ETransferMatrix::Bt709 : ETransferMatrix::Bt601;
}

// A stream of the blt that is enabled.
struct SHdStream {
    bool IsVideo() const;
    // Whether the stream is drawn like video where there is no video.
    bool IsGraphics() const;
    bool IsSecondField() const { return data->OutputIndex & 1; }
    bool HasExtendedGamut() const;
    // DXVA-HD has no time stamps: fields are counted where there are any, and frames otherwise.
    int64_t GetTime(int32_t framesAhead = 0) const;
    int64_t GetTargetTime() const { return GetTime() + IsSecondField(); }
    SFrameName GetName(int32_t framesAhead = 0) const;
    ESampleFormat GetSampleFormat() const;
    // The frame so many after this one, or before it where the number is negative. Not live where
    // the stream has none.
    MediaOsSurface GetNeighbour(int32_t framesAhead) const;
    float GetAlpha() const;
    std::optional<SLumaKey> GetLumaKey() const;
    // The control panel's values where they apply always, else the stream's own. Nothing where they
    // would change nothing.
    std::optional<MediaProcAmpParams> GetProcAmp(const MediaSettings& settings) const;

    uint32_t number = 0;
    const DXVAHDDDI_STREAM_DATA* data = nullptr;
    const SHdStreamState* state = nullptr;
    MediaOsSurface surface;
    RECT sourceRect{}; // inside the surface
    RECT destinationRect{};
};

class CHdBlt {
public:
    explicit CHdBlt(const SHdBltState& state) : state_(state) {}

    // E_FAIL for an impossible number of streams; E_INVALIDARG for a stream or target that is no
    // surface, and for an empty target rectangle.
    HRESULT Read(CMediaDevice& device, const D3DDDIARG_VIDEOPROCESSBLTHD& arguments,
        std::span<const SHdStreamState, kHdStreamStateCount> states);

    const MediaOsSurface& GetTarget() const { return target_; }
    const RECT& GetTargetRect() const { return targetRect_; }
    ETransferMatrix GetTargetMatrix() const { return GetTransferMatrix(state_.colourSpace); }
    std::span<const SHdStream> GetStreams() const { return {streams_.data(), streamCount_}; }
    // The stream that is filtered: the first video, or without any the first graphics. May be null.
    const SHdStream* FindPrimary() const;
    // The background's colour, from the top byte: alpha, R, G, B. It is opaque, whatever alpha the
    // client has set: that is for a mode of filling the target's alpha that isn't offered.
    uint32_t GetBackground() const;

private:
    const SHdBltState& state_;
    MediaOsSurface target_;
    RECT targetRect_{};
    std::array<SHdStream, kHdStreamStateCount - 1> streams_;
    uint32_t streamCount_ = 0;
};

} // namespace Media
